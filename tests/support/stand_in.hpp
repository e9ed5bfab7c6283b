#pragma once

#include "net/server.hpp"

// Outside services, played under their real names in the network of `enter_private_network`. The code under
// test needs no setting to reach them, nor does a program that is started after the first one was made.
//
//   if (!StandIn::is_possible()) GTEST_SKIP();
//   StandIn releases("releases.example", {get("/latest", json_response(200, "{}"))});
//   fetch_now({.url = "https://releases.example/latest"});
namespace vezuz_izev::testing {

// One host, with a public address of its own. It serves its routes on port 80, and on 443 with a certificate
// that stands in SSL_CERT_FILE. Name and certificate go with it.
class StandIn {
 public:
  // Enters the private network, so it comes before any thread: before a `Runtime` above all.
  static bool is_possible();

  StandIn(std::string host, std::vector<Route> routes);
  ~StandIn();

  const std::string& address() const;
  std::vector<HttpRequest> requests() const;  // what has reached its routes so far, in order

 private:
  struct State;
  std::unique_ptr<State> state_;
};

// Gives a name one more address while it lives, whether or not anybody listens there.
class HostName {
 public:
  HostName(const std::string& host, const std::string& address);
  ~HostName();
  HostName(const HostName&) = delete;
  HostName& operator=(const HostName&) = delete;
};

// Routes that need not wait. An answer is called on the stand-in's one thread.
using Answer = std::function<HttpResponse(const HttpRequest&)>;
Route get(std::string path, Answer answer);
Route get(std::string path, HttpResponse always);
Route post(std::string path, Answer answer);
Route post(std::string path, HttpResponse always);

}  // namespace vezuz_izev::testing
