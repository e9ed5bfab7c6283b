#pragma once

#include "async/async.hpp"
#include "foundation/url.hpp"
#include "verification/path_certificate.hpp"

// The servers that a certificate names, and the one way to ask them. Any web page can make us read a
// certificate, so these addresses must not lead into the machine or its local network.
namespace vezuz_izev::verification {

// Of each kind the first three that are http or https, carry no user name or password, and have at most 4
// KiB.
std::vector<Url> ocsp_urls(const PathCertificate& certificate);
std::vector<Url> ca_issuers_urls(const PathCertificate& certificate);
std::vector<Url> crl_urls(const PathCertificate& certificate);

// For messages: without the query, and with the port if the certificate wrote one.
std::string endpoint_url_text(const Url& url);

bool is_public_address(const std::string& address);

struct FetchRequest {
  Url url;
  std::size_t limit;   // of the answer, in bytes
  Bytes ocsp_request;  // posted, if there is one
};

// Only from a host whose addresses are all public, and only from those very addresses.
Task<Outcome<std::string>> fetch_revocation_data(FetchRequest request);

}  // namespace vezuz_izev::verification
