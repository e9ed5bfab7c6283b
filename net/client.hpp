#pragma once

#include "foundation/result.hpp"
#include "net/http.hpp"

// Requests to outside services. Certificates are always checked, against SSL_CERT_FILE where it is set.
namespace vezuz_izev {

struct FormPart {
  std::string name;
  std::string data;
  std::optional<std::string> file_name;
  std::optional<std::string> content_type;
};

struct OutgoingRequest {
  std::string method = "GET";
  std::string url;  // http or https
  HttpHeaders headers;
  std::string body;
  std::vector<FormPart> form;  // multipart/form-data in place of the body

  Milliseconds connect_limit = std::chrono::seconds(10);
  Milliseconds total_limit = std::chrono::seconds(60);
  unsigned redirects = 0;              // followed at most; 0 hands a 3xx answer to the caller
  std::vector<std::string> addresses;  // when given, the only ones that are contacted; no redirects then

  // A successful answer above the limit fails with "response_too_large", before it is read where its length
  // is announced; the body of any other answer is cut there.
  std::size_t response_limit = 16 << 20;

  // Takes the body of a successful answer piece by piece, in place of `body`; false ends the request
  // ("aborted").
  std::function<bool(std::string_view)> sink;
};

struct IncomingResponse {
  unsigned status = 0;
  HttpHeaders headers;
  std::string body;

  bool succeeded() const { return status >= 200 && status < 300; }
  std::string status_text() const;  // "404 Not Found"
};

// Failures: "timed_out", "connect_failed" (name look-up too), "response_too_large", "aborted",
// "request_invalid" (a URL or a header that cannot be sent), "request_failed"; the message says more and
// holds no header nor body.
Task<Result<IncomingResponse>> fetch(OutgoingRequest request);

// The same from an ordinary thread, which waits.
Result<IncomingResponse> fetch_now(const OutgoingRequest& request);

// The addresses behind a name, each once.
Task<Result<std::vector<std::string>>> resolve_host(std::string host);

}  // namespace vezuz_izev
