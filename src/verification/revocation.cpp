#include "verification/revocation.hpp"

#include <fmt/format.h>

#include "foundation/text.hpp"
#include "verification/computing.hpp"
#include "verification/sources.hpp"

namespace vezuz_izev::verification {
namespace {

struct RevocationMethod {
  const char* name;
  std::vector<Url> (*urls)(const PathCertificate&);
  Bytes (*build_request)(const RevocationQuestion&);
  std::size_t response_limit;
  Outcome<RevocationStatus> (*check)(ByteView, const RevocationQuestion&);
  const char* revoked_detail;
};

constexpr RevocationMethod METHODS[] = {
    {"OCSP", ocsp_urls, build_ocsp_request, 1 << 20, check_ocsp_response,
     "OCSP responder reports that the certificate is revoked"},
    {"CRL", crl_urls, nullptr, 16 << 20, check_crl, "the certificate serial number is present in the CRL"},
};

Task<Outcome<RevocationStatus>> ask(RevocationMethod method, Url url, RevocationQuestion question) {
  auto body =
      co_await fetch_revocation_data({std::move(url), method.response_limit,
                                      method.build_request ? method.build_request(question) : Bytes()});
  if (!body) co_return pass_on(body);
  // Not before: an answer that was made for this very question would lie in the future.
  question.now = std::chrono::floor<std::chrono::seconds>(system_time());
  co_return co_await compute(
      [method, question, body = std::move(*body)] { return method.check(as_bytes(body), question); });
}

RevocationResult answered(RevocationStatus status, const RevocationMethod& method, const Url& url) {
  RevocationResult result{status, ascii_lower(method.name), endpoint_url_text(url)};
  if (status == RevocationStatus::revoked) result.detail = method.revoked_detail;
  return result;
}

}  // namespace

Task<RevocationResult> check_revocation(RevocationQuestion question) {
  std::vector<std::string> attempts;
  for (const RevocationMethod& method : METHODS)
    for (const Url& url : method.urls(question.end_entity)) {
      const auto status = co_await ask(method, url, question);
      if (status) co_return answered(*status, method, url);
      attempts.push_back(fmt::format("{} {}: {}", method.name, endpoint_url_text(url), status.error()));
    }
  if (attempts.empty()) attempts.emplace_back("certificate has no usable HTTP(S) OCSP or CRL endpoint");
  co_return RevocationResult{.status = RevocationStatus::unknown,
                             .detail = fmt::format("{}", fmt::join(attempts, "; "))};
}

}  // namespace vezuz_izev::verification
