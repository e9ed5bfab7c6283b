#pragma once

#include <vector>

#include "foundation/bytes.hpp"
#include "foundation/result.hpp"
#include "remote/wire/unix_time.hpp"

// The pairing link: who asks, where to connect, whom to trust there, and for what.
namespace vezuz_izev::remote {

inline constexpr std::uint8_t PROTOCOL_VERSION = 3;
inline constexpr UnixSeconds INVITE_SECONDS = 600;
inline constexpr std::size_t CONNECT_SECRET_SIZE = 32;
inline constexpr std::string_view REQUESTER_TLS_SERVER_NAME = "vezuz-izev-requester";
inline constexpr std::string_view APPROVAL_ALGORITHM = "ES256";
inline constexpr std::string_view APPROVAL_KEY_ENCODING = "sec1_uncompressed";

struct ApprovalPublicKey {
  std::string algorithm{APPROVAL_ALGORITHM};
  std::string encoding{APPROVAL_KEY_ENCODING};
  std::string key_base64url;
  std::string authentication_label;
};

struct ShareRequestV1 {
  std::uint8_t version = PROTOCOL_VERSION;
  std::string request_id;
  std::string requester_name;
  std::string endpoint_wss;
  std::string tls_certificate_base64url;
  ApprovalPublicKey approval_key;
  std::vector<std::string> origins;
  std::uint64_t duration_seconds = 0;
  std::uint32_t max_signatures = 0;
  UnixSeconds invite_expires_at = 0;
  std::string holder_connect_secret_base64url;
};

bool is_private_address(std::uint32_t ipv4);  // 10/8, 172.16/12 and 192.168/16
bool scope_is_within_bounds(std::size_t origins, std::uint64_t duration_seconds,
                            std::uint32_t max_signatures);
std::string session_path(std::string_view request_id);
std::string session_endpoint(std::string_view host, std::uint16_t port, std::string_view request_id);

std::string serialize_share_request(const ShareRequestV1& request);

// Of the record written anew, so that both ends get the same however the link spelt it.
std::string hash_share_request(const ShareRequestV1& request);

// From the value of the link's parameter `request`.
Result<ShareRequestV1> decode_pair_request(std::string_view text);

// A request that has passed the checks, with its encoded members as bytes.
struct Invitation {
  ShareRequestV1 request;
  std::string request_hash;
  std::string host;
  std::uint16_t port = 0;
  Bytes tls_certificate;
  Bytes approval_key;
  Bytes connect_secret;
};

Result<Invitation> check_share_request(ShareRequestV1 request, UnixSeconds now);

// What people compare: "1A2B:3C4D:5E6F:7081".
std::string approval_key_fingerprint(ByteView approval_key);

}  // namespace vezuz_izev::remote
