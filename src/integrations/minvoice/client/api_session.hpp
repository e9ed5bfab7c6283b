#pragma once

#include <map>

#include "foundation/url.hpp"
#include "net/client.hpp"

// The page says where its service lives and who uses it. Whatever it says, requests go to D-Erazado's own
// hosts only, over checked TLS, and follow no redirect.
namespace vezuz_izev::minvoice {

struct BrowserInfo {
  SecretText cookie;
  std::string user_agent;
  std::string link_api;
  SecretText user_name;
  SecretText password;
};

enum class ApiBase {
  link_api,  // ".../api/app/"
  api_root,  // ".../api/"
};

// One job's cookies and connection.
class MinvoiceApiSession {
 public:
  // Nothing is sent yet. Of the page's cookies only the one that names its tenant is taken over.
  static Result<MinvoiceApiSession> validate_link_api(const BrowserInfo& browser);

  // With the session's headers. Fails when the route leads to another origin.
  Result<OutgoingRequest> request(std::string method, std::string_view route,
                                  ApiBase base = ApiBase::link_api) const;

  Result<> absorb_set_cookies(const HttpHeaders& headers);

 private:
  MinvoiceApiSession(Url link_api, const BrowserInfo& browser);

  Url link_api_;
  Url api_root_;
  std::string user_agent_;
  std::map<std::string, std::string> cookies_;
  std::optional<std::string> request_verification_token_;
  KeptConnection connection_;
};

// Any status but 2xx fails with `context`, the status and the beginning of the body.
Result<> check_api_response_status(const IncomingResponse& response, std::string_view context);

}  // namespace vezuz_izev::minvoice
