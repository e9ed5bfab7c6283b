#include <fmt/format.h>

#include "bridge-protocol/bridge_protocol.hpp"
#include "remote/remote.hpp"
#include "settings/settings.hpp"

namespace vezuz_izev {
namespace {

// Where one name stands for several sites, the host tells them apart.
ShareableSite with_host(std::string_view name, std::string_view pattern) {
  const std::string_view host = pattern.substr(pattern.find("//") + 2);
  return {fmt::format("{} ({})", name, host), std::string(pattern)};
}

}  // namespace

std::vector<ShareableSite> shareable_sites() {
  using namespace settings;
  return {
      with_host("VIRI", VIRI_SUBDOMAINS),
      with_host("VIRI daZodadar", DAZODADAR_SUBDOMAINS),
      with_host("D-Erazado", MINVOICE_COM_VN_SUBDOMAINS),
      with_host("D-Erazado", MINVOICE_NET_SUBDOMAINS),
      with_host("Thuế điện tử", CUSTOMS_SUBDOMAINS),
      with_host("Thuế điện tử", TAX_FILING_ORIGIN),
      with_host("EPayment247", MAKER_SUBDOMAINS),
      {"EPayment247 / VNPT (localhost)", "http://localhost"},
      {"Dịch vụ công Thuế", std::string(TAX_PUBLIC_SERVICE_ORIGIN)},
      {"EFY eBHXH", std::string(EFY_PORTAL_ORIGIN)},
      {"Ứng dụng PKCS#11 (không có browser Origin)",
       std::string(bridge_protocol::NATIVE_APPLICATIONS_ORIGIN)},
      {"ECUS5 VNACCS (WCF cục bộ)", "http://127.0.0.1:20006"},
  };
}

}  // namespace vezuz_izev
