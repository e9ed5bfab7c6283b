#pragma once

#include <string_view>

// Addresses of the world outside, in one place. A build for other services replaces this file.
namespace vezuz_izev::settings {

inline constexpr std::string_view BUILD_VERSION = "2026.08.02.1";

inline constexpr std::string_view TAX_PUBLIC_SERVICE_ORIGIN = "https://dichvucong.gdt.gov.vn";
inline constexpr std::string_view TAX_FILING_ORIGIN = "https://thuedientu.gdt.gov.vn";
inline constexpr std::string_view CUSTOMS_SUBDOMAINS = "https://*.customs.gov.vn";

// Services whose real addresses are not known stand under reserved names.
inline constexpr std::string_view MAKER_SUBDOMAINS = "https://*.zarvo.example";
inline constexpr std::string_view VIRI_SUBDOMAINS = "https://*.viri.example";
inline constexpr std::string_view DAZODADAR_SUBDOMAINS = "https://*.dazodadar.example";
inline constexpr std::string_view MINVOICE_NET_SUBDOMAINS = "https://*.d-erazado-net.example";
inline constexpr std::string_view MINVOICE_COM_VN_SUBDOMAINS = "https://*.d-erazado-com-vn.example";

}  // namespace vezuz_izev::settings
