#pragma once

#include "foundation/result.hpp"
#include "foundation/secret.hpp"
#include "net/http.hpp"

// Requests to outside services. Certificates are always checked, against SSL_CERT_FILE where it is set.
namespace vezuz_izev {

struct FormPart {
  std::string name;
  std::string data;
  std::optional<std::string> file_name;
  std::optional<std::string> content_type;
};

// Lets a series of requests use one connection, as long as the server keeps it open: give each of them a
// copy. They take turns. The connection closes with the last copy. Servers may hang up at any moment, and a
// request that only reads is then sent again. Any other gets a new connection: it must not fail because an
// old one has ended, nor be carried out twice.
class KeptConnection {
 public:
  KeptConnection();

  struct State;
  State& state() const { return *state_; }

 private:
  std::shared_ptr<State> state_;
};

constexpr Milliseconds NO_TIME_LIMIT{0};

struct OutgoingRequest {
  std::string method = "GET";
  std::string url;  // http or https; a user name and password in it are sent as Basic authorization
  HttpHeaders headers;
  std::string body;
  std::shared_ptr<const SecretText> secret_body;  // in place of the body; no copy of it is left in memory
  std::vector<FormPart> form;                     // multipart/form-data in place of the body

  Milliseconds connect_limit = std::chrono::seconds(10);
  Milliseconds total_limit = std::chrono::seconds(60);
  Milliseconds progress_limit = NO_TIME_LIMIT;  // without a byte in either direction; looked at once a second
  unsigned redirects = 0;  // followed at most, and only to https; 0 hands a 3xx answer to the caller
  std::vector<std::string>
      addresses;  // when given, the only ones contacted: no redirect, proxy or kept connection
  std::optional<KeptConnection> connection;

  // A successful answer above its limit fails with "response_too_large", before it is read where its length
  // is announced. Any other answer is read up to its limit and no further.
  std::size_t response_limit = 16 << 20;
  std::size_t error_body_limit = 64 << 10;

  // Status and headers are all that counts of a successful answer: its body is left out and cannot fail it.
  bool ignores_body = false;

  // Takes the body of a successful answer piece by piece, in place of `body`; false ends the request
  // ("aborted").
  std::function<bool(std::string_view)> sink;
};

struct IncomingResponse {
  unsigned status = 0;
  HttpHeaders headers;
  std::string body;

  bool succeeded() const { return status >= 200 && status < 300; }
  std::string status_text() const;  // "404 Not Found", "599 <unknown status code>"
};

// An answer that is no success always arrives with its status and headers; a body of it that breaks off is
// empty. Failures, whose message says more and holds no header nor body:
// - No answer came, or a success before the whole request had gone out: "request_invalid" (a URL or a header
//   that cannot be sent), "connect_failed" (name look-up and TLS too), "timed_out", "request_failed".
// - A successful answer came, but not its body: "response_unreadable" (it broke off, or a time limit passed),
//   "response_too_large", "aborted".
Task<Result<IncomingResponse>> fetch(OutgoingRequest request);

// Whether a failure of `fetch` is of the second kind: the service has done what it was asked.
bool was_answered(const ServiceError& error);

// The same as `fetch` from an ordinary thread, which waits.
Result<IncomingResponse> fetch_now(const OutgoingRequest& request);

// The addresses behind a name, each once.
Task<Result<std::vector<std::string>>> resolve_host(std::string host);

}  // namespace vezuz_izev
