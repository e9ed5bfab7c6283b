#include "remote/wire/share_request.hpp"

#include <arpa/inet.h>
#include <fmt/format.h>

#include <algorithm>

#include "foundation/crypto.hpp"
#include "foundation/encoding.hpp"
#include "foundation/json_members.hpp"
#include "foundation/text.hpp"
#include "foundation/url.hpp"
#include "remote/wire/approval_key.hpp"
#include "remote/wire/messages.hpp"
#include "signing/origins.hpp"

namespace vezuz_izev {

using namespace remote;

template <>
struct JsonMembers<ApprovalPublicKey> {
  static void of(auto& key, auto& member) {
    member("algorithm", key.algorithm);
    member("encoding", key.encoding);
    member("keyBase64url", key.key_base64url);
    member("authenticationLabel", key.authentication_label);
  }
};

template <>
struct JsonMembers<ShareRequestV1> {
  static void of(auto& request, auto& member) {
    member("version", request.version);
    member("requestId", request.request_id);
    member("requesterName", request.requester_name);
    member("endpointWss", request.endpoint_wss);
    member("tlsCertificateBase64url", request.tls_certificate_base64url, READ_WHOLE);
    member("approvalKey", request.approval_key);
    member("origins", request.origins);
    member("durationSeconds", request.duration_seconds);
    member("maxSignatures", request.max_signatures);
    member("inviteExpiresAt", request.invite_expires_at);
    member("holderConnectSecretBase64url", request.holder_connect_secret_base64url);
  }
};

}  // namespace vezuz_izev

namespace vezuz_izev::remote {
namespace {

constexpr std::size_t MAX_PAIR_REQUEST_TEXT_BYTES = 32768;
constexpr std::size_t MAX_PAIR_REQUEST_BYTES = 16384;
constexpr std::size_t MAX_TLS_CERTIFICATE_BYTES = 16384;
constexpr std::size_t MAX_SHARE_ORIGINS = 32;
constexpr std::size_t LONGEST_NAME = 128;
constexpr std::uint64_t MAX_SHARE_DURATION_SECONDS = 28800;
constexpr std::uint32_t MAX_SHARE_SIGNATURES = 10000;
constexpr UnixSeconds MAX_INVITE_LEAD_SECONDS = INVITE_SECONDS + 30;  // the two clocks may differ

std::unexpected<ServiceError> bad_link(std::string message) {
  return failure("invalid_link", std::move(message));
}

bool has_valid_scope(const ShareRequestV1& request, UnixSeconds now) {
  return request.version == PROTOCOL_VERSION && is_identifier(request.request_id) &&
         !request.requester_name.empty() && character_count(request.requester_name) <= LONGEST_NAME &&
         scope_is_within_bounds(request.origins.size(), request.duration_seconds, request.max_signatures) &&
         request.invite_expires_at >= now && request.invite_expires_at <= now + MAX_INVITE_LEAD_SECONDS &&
         request.approval_key.algorithm == APPROVAL_ALGORITHM &&
         request.approval_key.encoding == APPROVAL_KEY_ENCODING;
}

Result<Url> read_endpoint(const ShareRequestV1& request) {
  auto url = parse_url(request.endpoint_wss);
  if (!url) return bad_link("endpoint requester không hợp lệ");
  if (url->scheme != "wss" || !url->port) return bad_link("endpoint requester phải là WSS và có port cụ thể");
  if (url->path != session_path(request.request_id) || url->query || url->fragment)
    return bad_link("endpoint requester không khớp request id");

  in_addr address{};
  if (inet_pton(AF_INET, url->host.c_str(), &address) != 1)
    return bad_link("endpoint requester phải dùng địa chỉ IP LAN");
  if (!is_private_address(ntohl(address.s_addr)))
    return bad_link("endpoint requester phải là địa chỉ IP LAN riêng tư");
  return std::move(*url);
}

Result<> check_origins(const std::vector<std::string>& origins) {
  for (auto origin = origins.begin(); origin != origins.end(); ++origin) {
    auto canonical = validate_origin(*origin);
    if (!canonical) return pass_on(canonical);
    if (*canonical != *origin || std::find(origins.begin(), origin, *origin) != origin)
      return bad_link("origin phải canonical, chính xác và không trùng lặp");
  }
  return {};
}

}  // namespace

bool is_private_address(std::uint32_t ipv4) {
  return ipv4 >> 24 == 10 || ipv4 >> 20 == (172 << 4 | 1) || ipv4 >> 16 == (192 << 8 | 168);
}

bool scope_is_within_bounds(std::size_t origins, std::uint64_t duration_seconds,
                            std::uint32_t max_signatures) {
  return origins >= 1 && origins <= MAX_SHARE_ORIGINS && duration_seconds >= 1 &&
         duration_seconds <= MAX_SHARE_DURATION_SECONDS && max_signatures >= 1 &&
         max_signatures <= MAX_SHARE_SIGNATURES;
}

std::string session_path(std::string_view request_id) {
  return fmt::format("/remote/v2/{}", request_id);
}

std::string session_endpoint(std::string_view host, std::uint16_t port, std::string_view request_id) {
  return fmt::format("wss://{}:{}{}", host, port, session_path(request_id));
}

std::string serialize_share_request(const ShareRequestV1& request) {
  return write_json_record(request);
}

std::string hash_share_request(const ShareRequestV1& request) {
  return hex_upper(sha256(as_bytes(serialize_share_request(request))));
}

Result<ShareRequestV1> decode_pair_request(std::string_view text) {
  if (text.empty() || text.size() > MAX_PAIR_REQUEST_TEXT_BYTES)
    return bad_link("pair request is empty or too large");
  const auto bytes = decode_base64url(text);
  if (!bytes) return bad_link("pair request is not valid base64url");
  if (bytes->size() > MAX_PAIR_REQUEST_BYTES) return bad_link("pair request exceeds 16 KiB");

  constexpr JsonMemberRules RULES{.records = {.takes_arrays = true, .skips_unknown = false},
                                  .longest_text = LONGEST_READ_TEXT};
  const auto json = parse_json(as_text(*bytes));
  auto request = json ? read_json_record<ShareRequestV1>(*json, RULES) : pass_on(json);
  if (!request) return bad_link("pair request is not valid JSON");
  return std::move(*request);
}

Result<Invitation> check_share_request(ShareRequestV1 request, UnixSeconds now) {
  if (!has_valid_scope(request, now))
    return bad_link("yêu cầu ghép nối có phạm vi hoặc phiên bản không hợp lệ");
  auto endpoint = read_endpoint(request);
  if (!endpoint) return pass_on(endpoint);
  if (auto origins = check_origins(request.origins); !origins) return pass_on(origins);

  auto certificate = decode_base64url(request.tls_certificate_base64url);
  if (!certificate) return bad_link("certificate WSS không phải base64url");
  if (certificate->empty() || certificate->size() > MAX_TLS_CERTIFICATE_BYTES)
    return bad_link("certificate WSS có kích thước không hợp lệ");
  auto key = decode_base64url(request.approval_key.key_base64url);
  if (!key) return bad_link("approval public key không phải base64url");
  if (!is_uncompressed_point(*key)) return bad_link("approval public key không phải SEC1 P-256");
  auto secret = decode_base64url(request.holder_connect_secret_base64url);
  if (!secret) return bad_link("holder secret không phải base64url");
  if (secret->size() != CONNECT_SECRET_SIZE) return bad_link("holder secret phải có 256 bit");

  std::string request_hash = hash_share_request(request);
  return Invitation{.request = std::move(request),
                    .request_hash = std::move(request_hash),
                    .host = std::move(endpoint->host),
                    .port = *endpoint->port,
                    .tls_certificate = std::move(*certificate),
                    .approval_key = std::move(*key),
                    .connect_secret = std::move(*secret)};
}

std::string approval_key_fingerprint(ByteView approval_key) {
  const std::string digits = hex_upper(sha256(approval_key));
  return fmt::format("{}:{}:{}:{}", digits.substr(0, 4), digits.substr(4, 4), digits.substr(8, 4),
                     digits.substr(12, 4));
}

}  // namespace vezuz_izev::remote
