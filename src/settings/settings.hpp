#pragma once

#include <array>
#include <string_view>

#include "viri-token/start_keys.hpp"

// What the world outside decides: addresses, and the keys of its tokens. A build for other services replaces
// this file.
namespace vezuz_izev::settings {

inline constexpr std::string_view BUILD_VERSION = "2026.08.02.1";
inline constexpr std::string_view BUILD_TIME = "02/08/2026 07:00:00 +07:00";
inline constexpr std::string_view BUILD_STAMP =
    "2026.08.02.070000";  // the same moment, as telemetry writes it

// The maker's own services: where usage is reported, and where releases are published.
inline constexpr std::string_view TELEMETRY_HOST = "telemetry.zarvo.example";
inline constexpr std::string_view RELEASE_API_HOST = "api.releases.example";
inline constexpr std::string_view RELEASE_DOWNLOAD_HOST = "releases.example";
inline constexpr std::string_view RELEASE_ORGANISATION = "zarvo";
inline constexpr std::string_view RELEASE_REPOSITORY = "vezuz-izev";

// Public authorities.
inline constexpr std::string_view TAX_PUBLIC_SERVICE_ORIGIN = "https://dichvucong.gdt.gov.vn";
inline constexpr std::string_view TAX_FILING_ORIGIN = "https://thuedientu.gdt.gov.vn";
inline constexpr std::string_view CUSTOMS_SUBDOMAINS = "https://*.customs.gov.vn";
inline constexpr std::string_view CUSTOMS_PAYMENT_ORIGIN = "https://epayment.customs.gov.vn";

// Services whose real addresses are not known stand under reserved names.
inline constexpr std::string_view MAKER_SUBDOMAINS = "https://*.zarvo.example";
inline constexpr std::string_view VIRI_SUBDOMAINS = "https://*.viri.example";
inline constexpr std::string_view DAZODADAR_SUBDOMAINS = "https://*.dazodadar.example";
inline constexpr std::string_view EFY_PORTAL_ORIGIN = "https://ebhxh.efy.example";
inline constexpr std::string_view MINVOICE_NET_SUBDOMAINS = "https://*.d-erazado-net.example";
inline constexpr std::string_view MINVOICE_COM_VN_SUBDOMAINS = "https://*.d-erazado-com-vn.example";
inline constexpr std::string_view MINVOICE_PORTAL_ORIGIN = "https://hoadon.d-erazado-com-vn.example";

// The namespace in which the EFY portal looks for the time of a signature.
inline constexpr std::string_view EFY_SIGNING_TIME_NAMESPACE =
    "http://ebhxh.efy.example/#signatureProperties";

// The websites that an integration serves.
inline constexpr std::array TAX_PORTAL_ORIGINS{TAX_PUBLIC_SERVICE_ORIGIN, CUSTOMS_SUBDOMAINS,
                                               TAX_FILING_ORIGIN};
inline constexpr std::array VIRI_ORIGINS{VIRI_SUBDOMAINS, DAZODADAR_SUBDOMAINS};
inline constexpr std::array EPAYMENT247_ORIGINS{CUSTOMS_SUBDOMAINS, TAX_FILING_ORIGIN, MAKER_SUBDOMAINS,
                                                std::string_view("http://localhost")};
inline constexpr std::array MINVOICE_NET_ORIGINS{MINVOICE_NET_SUBDOMAINS, MINVOICE_PORTAL_ORIGIN};

// Where the agent may send an accountant's password: these hosts, and what these patterns cover.
inline constexpr std::array MINVOICE_API_HOSTS{std::string_view("api.d-erazado-com-vn.example")};
inline constexpr std::array MINVOICE_API_PARENT_DOMAINS{MINVOICE_COM_VN_SUBDOMAINS, MINVOICE_NET_SUBDOMAINS};

// What the secure channel to a token starts from.
inline constexpr StartKeys TOKEN_START_KEYS = {};

}  // namespace vezuz_izev::settings
