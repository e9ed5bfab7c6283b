#include "verification/sources.hpp"

#include <arpa/inet.h>
#include <fmt/format.h>

#include "net/client.hpp"

namespace vezuz_izev::verification {
namespace {

constexpr std::size_t MAX_URLS_PER_SOURCE = 3;
constexpr std::size_t LONGEST_URL = 4096;  // bytes
constexpr std::chrono::seconds FETCH_CONNECT_TIMEOUT{4}, FETCH_TIMEOUT{8};

using Address = std::array<std::uint8_t, 16>;  // one of IPv4 fills the first four

struct Range {
  Address start;
  std::size_t bits;

  bool holds(ByteView address) const {
    for (std::size_t bit = 0; bit < bits; ++bit)
      if ((address[bit / 8] ^ start[bit / 8]) & (0x80 >> bit % 8)) return false;
    return true;
  }
};

constexpr Range NON_PUBLIC_IPV4[] = {
    {{0}, 8},         {{10}, 8},       {{100, 64}, 10},      {{127}, 8},
    {{169, 254}, 16}, {{172, 16}, 12}, {{192, 0, 0}, 24},    {{192, 0, 2}, 24},
    {{192, 168}, 16}, {{198, 18}, 15}, {{198, 51, 100}, 24}, {{203, 0, 113}, 24},
    {{224}, 3},
};
constexpr Range NON_PUBLIC_IPV6[] = {
    {{0xFF}, 8}, {{0xFC}, 7}, {{0xFE, 0x80}, 9}, {{0x20, 0x01, 0x0D, 0xB8}, 32}};

// What follows these prefixes is the IPv4 address where the packets end up.
constexpr Range IPV4_INSIDE[] = {
    {{}, 96},                                          // with :: and ::1
    {{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xFF, 0xFF}, 96},  // mapped
    {{0x00, 0x64, 0xFF, 0x9B}, 96},                    // NAT64
    {{0x20, 0x02}, 16},                                // 6to4
};

bool is_outside(std::span<const Range> ranges, ByteView address) {
  return std::ranges::none_of(ranges, [&](const Range& range) { return range.holds(address); });
}

void add_usable_url(std::vector<Url>& urls, const GENERAL_NAME* location) {
  if (urls.size() == MAX_URLS_PER_SOURCE || location->type != GEN_URI) return;
  const std::string_view text = as_text(content_of(location->d.uniformResourceIdentifier));
  if (text.size() > LONGEST_URL) return;
  auto url = parse_url(text);
  if (url && (url->scheme == "http" || url->scheme == "https") && !url->has_credentials)
    urls.push_back(std::move(*url));
}

std::vector<Url> access_urls(const PathCertificate& certificate, int method) {
  std::vector<Url> urls;
  for (const auto& list :
       certificate.extensions<AUTHORITY_INFO_ACCESS, AUTHORITY_INFO_ACCESS_free>(NID_info_access))
    for (int i = 0; i < sk_ACCESS_DESCRIPTION_num(list.get()); ++i) {
      const ACCESS_DESCRIPTION* access = sk_ACCESS_DESCRIPTION_value(list.get(), i);
      if (OBJ_obj2nid(access->method) == method) add_usable_url(urls, access->location);
    }
  return urls;
}

std::string without_brackets(const std::string& host) {
  return host.starts_with('[') ? host.substr(1, host.size() - 2) : host;
}

OutgoingRequest outgoing(const FetchRequest& request, std::vector<std::string> addresses) {
  OutgoingRequest sent{.url = request.url.text(),
                       .connect_limit = FETCH_CONNECT_TIMEOUT,
                       .total_limit = FETCH_TIMEOUT,
                       .addresses = std::move(addresses),
                       .response_limit = request.limit};
  if (request.ocsp_request.empty()) return sent;
  sent.method = "POST";
  sent.headers = {{"content-type", "application/ocsp-request"}, {"accept", "application/ocsp-response"}};
  sent.body = as_text(request.ocsp_request);
  return sent;
}

std::string failure_text(const ServiceError& error) {
  if (error.code == "response_too_large") return error.message;
  return (error.code == "response_unreadable" ? "could not read response: " : "request failed: ") +
         error.message;
}

}  // namespace

std::vector<Url> ocsp_urls(const PathCertificate& certificate) {
  return access_urls(certificate, NID_ad_OCSP);
}

std::vector<Url> ca_issuers_urls(const PathCertificate& certificate) {
  return access_urls(certificate, NID_ad_ca_issuers);
}

std::vector<Url> crl_urls(const PathCertificate& certificate) {
  std::vector<Url> urls;
  for (const auto& name : certificate.distribution_point_names()) add_usable_url(urls, name.get());
  return urls;
}

std::string endpoint_url_text(const Url& url) {
  const std::string port = url.port_is_written ? fmt::format(":{}", url.effective_port()) : "";
  return fmt::format("{}://{}{}{}", url.scheme, url.host, port, url.path);
}

bool is_public_address(const std::string& address) {
  Address bytes{};
  if (::inet_pton(AF_INET, address.c_str(), bytes.data()) == 1) return is_outside(NON_PUBLIC_IPV4, bytes);
  if (::inet_pton(AF_INET6, address.c_str(), bytes.data()) != 1) return false;  // "fe80::1%eth0"
  for (const Range& prefix : IPV4_INSIDE)
    if (prefix.holds(bytes)) return is_outside(NON_PUBLIC_IPV4, ByteView(bytes).subspan(prefix.bits / 8));
  return is_outside(NON_PUBLIC_IPV6, bytes);
}

Task<Outcome<std::string>> fetch_revocation_data(FetchRequest request) {
  auto addresses = co_await resolve_host(without_brackets(request.url.host));
  if (!addresses) co_return std::unexpected("DNS lookup failed: " + addresses.error().message);
  if (addresses->empty() || !std::ranges::all_of(*addresses, is_public_address))
    co_return std::unexpected("destination resolves to a non-public network address");

  auto response = co_await fetch(outgoing(request, std::move(*addresses)));
  if (!response) co_return std::unexpected(failure_text(response.error()));
  if (response->status / 100 == 3) co_return std::unexpected("HTTP redirects are not followed");
  if (!response->succeeded()) co_return std::unexpected("server returned HTTP " + response->status_text());
  co_return std::move(response->body);
}

}  // namespace vezuz_izev::verification
