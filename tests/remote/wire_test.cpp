#include <gmock/gmock.h>

#include "foundation/encoding.hpp"
#include "remote/wire/approval_key.hpp"
#include "remote/wire/proofs.hpp"
#include "tests/remote/sample_link.hpp"

namespace vezuz_izev::remote {
namespace {

using namespace std::string_literals;
using ::testing::HasSubstr;

const std::string ENVELOPE =
    R"({"protocolVersion":3,"sessionId":"S","sequence":18446744073709551615,"requestId":"R","origin":"O",)"
    R"("tokenId":"T","operation":"sign_digest","payloadSha256":"H","createdAt":-5})";
const std::string CERTIFICATE = R"({"subject":"CN=Công ty/₫","serial":"01","sha256Fingerprint":"F"})";
const std::string TOKEN =
    R"({"tokenId":"t","provider":"p","companyName":"c","displayName":"d","certificateSubject":"s",)"
    R"("certificateSerial":"1","certificateFingerprint":"f","certificateDerBase64":"AA==","status":"ready"})";

std::string written_again(std::string_view text) {
  const auto message = deserialize_remote_message(text);
  return message ? serialize_remote_message(*message) : "refused";
}

std::string pdf_operation(const std::string& mode) {
  return R"({"type":"sign_pdf","envelope":)" + ENVELOPE +
         R"(,"file_name":"f","pdf_base64":"p","description":"d",)" + mode +
         R"("signature_id":"i","approval_signature_base64url":"a"})";
}

TEST(RemoteMessages, of_every_kind_are_written_as_they_were_read) {
  for (const std::string& text : std::vector<std::string>{
           R"({"type":"holder_challenge","request_id":"r","session_id":"s","request_hash":"h",)"
           R"("nonce_base64url":"n","expires_at":1,"holder_proof_base64url":"p"})",
           R"({"type":"requester_proof","request_id":"r","session_id":"s",)"
           R"("session_approval_key_base64url":"k","signature_base64url":"g"})",
           R"({"type":"requester_proof","request_id":"r","session_id":"s","signature_base64url":"g"})",
           R"({"type":"session_accepted","session_id":"s","expires_at":1,"max_signatures":4294967295})",
           R"({"type":"holder_resume","request_id":"r","session_id":"s","request_hash":"h",)"
           R"("nonce_base64url":"n","expected_sequence":1,"remaining_signatures":2,"expires_at":3,)"
           R"("holder_proof_base64url":"p"})",
           R"({"type":"requester_resume_proof","session_id":"s","nonce_base64url":"n",)"
           R"("expected_sequence":1,"signature_base64url":"g"})",
           R"({"type":"session_resumed","session_id":"s","expected_sequence":1,)"
           R"("remaining_signatures":2,"expires_at":3})",
           R"({"type":"token_snapshot","session_id":"s","revision":1,"remaining_signatures":2,)"
           R"("expires_at":3,"tokens":[)" +
               TOKEN + "," + TOKEN + "]}",
           R"({"type":"requester_busy","session_id":"s","until":-5})",
           R"({"type":"sign_digest","envelope":)" + ENVELOPE +
               R"(,"digest_base64":"d","description":null,"approval_signature_base64url":"a"})",
           pdf_operation(R"("visual_signature_mode":"manual",)"),
           R"({"type":"digest_result","sequence":1,"request_id":"r","signature_base64":"g","certificate":)" +
               CERTIFICATE + R"(,"algorithm":"a","remaining_signatures":2})",
           R"({"type":"pdf_result","sequence":1,"request_id":"r","pdf_base64":"p","file_name":"f",)"
           R"("company_name":"c","page_number":2,"field_name":"n","certificate":)" +
               CERTIFICATE + R"(,"algorithm":"a","remaining_signatures":3})",
           R"({"type":"error","sequence":1,"request_id":"r","code":"c","message":"m"})",
           R"({"type":"error","request_id":null,"code":"c","message":"m"})",
           R"({"type":"close","reason":"{\"\\\n\u001f{"})",
       })
    EXPECT_EQ(written_again(text), text);
}

TEST(RemoteMessages, are_read_by_their_shape) {
  const std::string close = R"({"type":"close","reason":"a"})";
  const auto nested = [](std::size_t depth) {
    return R"({"type":"close","reason":"a","x":)" + std::string(depth, '[') + std::string(depth, ']') + "}";
  };
  const std::string automatic = pdf_operation(R"("visual_signature_mode":"automatic",)");
  const std::string manual = pdf_operation(R"("visual_signature_mode":"manual",)");
  const std::pair<std::string, std::string> cases[] = {
      {R"( {"note":1,"reason":"a","note":{"until":[]},"type":"close"} )", close},
      {nested(126), close},
      {nested(127), "refused"},
      {close + "}", "refused"},
      {R"(["close","a"])", "refused"},
      {R"({"type":"close"})", "refused"},
      {R"({"type":"Close","reason":"a"})", "refused"},
      {R"({"type":"close","type":"close","reason":"a"})", "refused"},
      {R"({"type":"close","reason":"a","reason":"a"})", "refused"},
      {R"({"type":"requester_busy","session_id":"s","until":5.0})", "refused"},
      {R"({"type":"session_accepted","session_id":"s","expires_at":1,"max_signatures":4294967296})",
       "refused"},
      {pdf_operation(""), automatic},
      {pdf_operation(R"("visual_signature_mode":{"manual":null},)"), manual},
      {pdf_operation(R"("visual_signature_mode":{"manual":{}},)"), manual},
      {pdf_operation(R"("visual_signature_mode":{"manual":1},)"), "refused"},
      {pdf_operation(R"("visual_signature_mode":null,)"), "refused"},
  };
  for (const auto& [text, expected] : cases) EXPECT_EQ(written_again(text), expected) << text;
}

TEST(RemoteMessages, bring_whole_documents_and_certificates_and_the_beginning_of_other_texts) {
  const std::string long_text(100'000, 'A');
  const auto close = deserialize_remote_message(serialize_remote_message(Close{"ệ" + long_text})).value();
  EXPECT_EQ(std::get<Close>(close).reason, "ệ" + long_text.substr(0, 2047));

  const TokenSnapshot tokens{.tokens = {{.company_name = long_text, .certificate_der_base64 = long_text}}};
  const auto token =
      std::get<TokenSnapshot>(deserialize_remote_message(serialize_remote_message(tokens)).value())
          .tokens.at(0);
  EXPECT_EQ(token.company_name.size(), 2048);
  EXPECT_EQ(token.certificate_der_base64, long_text);

  const SignPdf pdf{.pdf_base64 = std::make_shared<std::string>(long_text)};
  EXPECT_EQ(*std::get<SignPdf>(deserialize_remote_message(serialize_remote_message(pdf)).value()).pdf_base64,
            long_text);
}

// The expected values were worked out with Python's hmac and hashlib.
TEST(Proofs, cover_their_fields_byte_for_byte) {
  const Bytes secret(32, 7);
  const HolderChallenge challenge{
      .session_id = "S", .request_hash = "H", .nonce_base64url = "N", .expires_at = 1};
  const HolderResume resume{"", "S", "H", "N", 9, 5, -2};
  EXPECT_EQ(holder_connect_proof(secret, challenge), "ORLYEAjcb-lrAM3fB15MDIpYywbe1eM09jO6ffgPV_I");
  EXPECT_EQ(holder_resume_proof(secret, resume), "zGIcuCEnM-WdGP299RijzAVzM7llHLI3SUpCcGElTlU");
  EXPECT_EQ(pdf_payload_hash(as_bytes("%PDF-"), VisualSignatureMode::manual, "a\"\n"),
            "317A7DFA10FECDFB4C4FF5C9E0899B9FB2177A84FF445F2493A194F8A44D24E9");
  EXPECT_EQ(digest_payload_hash({}), "66687AADF862BD776C8FC18B8E9F8E20089714856EE233B3902A591D0D5F2925");

  const std::string names = "\0\0\0\0\1H\0\0\0\1S\0\0\0\1N"s;
  const std::string expiry = "\0\0\0\10\0\0\0\0\0\0\0\1"s;
  EXPECT_EQ(as_text(session_proof_transcript(challenge)), "vezuz-izev/session-proof/v3" + names + expiry);
  EXPECT_EQ(as_text(delegated_session_proof_transcript(challenge, as_bytes("K"))),
            "vezuz-izev/delegated-session-proof/v3" + names + expiry + "\0\0\0\1K"s);
  EXPECT_EQ(as_text(requester_resume_transcript(resume)),
            "vezuz-izev/requester-resume/v3" + names +
                "\0\0\0\10\0\0\0\0\0\0\0\11\0\0\0\4\0\0\0\5\0\0\0\10"s + std::string(7, '\xFF') + '\xFE');
  const auto operation = std::get<SignPdf>(deserialize_remote_message(pdf_operation("")).value());
  EXPECT_EQ(as_text(operation_approval_transcript(operation.envelope)),
            "vezuz-izev/operation/v3\0\0\0\0"s + static_cast<char>(ENVELOPE.size()) + ENVELOPE);
}

TEST(ApprovalKey, signs_as_rfc_6979_says_and_nothing_else_verifies) {
  const ApprovalKey key(
      SecretBytes::copy_of(*decode_hex("C9AFA9D845BA75166B5C215767B1D6934E50C3DB36E89B127B8A622B120F6721")));
  const Bytes signature = decode_base64url(key.sign_transcript(as_bytes("sample"))).value();
  EXPECT_EQ(hex_upper(signature),
            "3046022100EFD48B2AACB6A8FD1140DD9CD45E81D69D2C877B56AAF991C34D0EA84EAF3716"
            "022100F7CB1C942D657C41D436C7A1B6E29F65F3E900DBB9AFF4064DC4AB2F843ACDA8");

  const auto verifies = [](ByteView point, ByteView der) {
    return verify_approval_signature(point, as_bytes("sample"), der);
  };
  Bytes off_the_curve = key.public_key();
  off_the_curve.back() ^= 1;
  EXPECT_TRUE(verifies(key.public_key(), signature));
  EXPECT_FALSE(verify_approval_signature(key.public_key(), as_bytes("simple"), signature));
  EXPECT_FALSE(verifies(ApprovalKey::generate().public_key(), signature));
  EXPECT_FALSE(verifies(off_the_curve, signature));
  for (const Bytes& bad :
       {Bytes{}, Bytes{1, 2, 3}, joined({signature, Bytes{0}}), *decode_hex("3006020101020100")})
    EXPECT_FALSE(verifies(key.public_key(), bad)) << hex_upper(bad);
}

TEST(PairingLink, is_read_strictly_and_hashed_as_written_anew) {
  const auto hash_of = [](const std::string& json) {
    const auto request = decode_pair_request(base64url(as_bytes(json)));
    return request ? hash_share_request(*request) : request.error().message;
  };
  const std::string json =
      R"({"version":3,"requestId":"i","requesterName":"é","endpointWss":"e","tlsCertificateBase64url":"c",)"
      R"("approvalKey":{"algorithm":"a","encoding":"n","keyBase64url":"k","authenticationLabel":"l"},)"
      R"("origins":["o","p"],"durationSeconds":1,"maxSignatures":2,"inviteExpiresAt":-3,)"
      R"("holderConnectSecretBase64url":"s"})";
  const std::string hash = hex_upper(sha256(as_bytes(json)));
  EXPECT_EQ(hash_of(json + std::string(16384 - json.size(), ' ')), hash);
  EXPECT_EQ(hash_of(R"([3,"i","\u00e9","e","c",["a","n","k","l"],["o","p"],1,2,-3,"s"])"), hash);

  EXPECT_EQ(hash_of(json + std::string(16385 - json.size(), ' ')), "pair request exceeds 16 KiB");
  for (const std::size_t place : {std::size_t{1}, json.find("\"algorithm")})
    EXPECT_EQ(hash_of(std::string(json).insert(place, R"("x":1,)")), "pair request is not valid JSON");
  EXPECT_EQ(decode_pair_request("e30=").error().message, "pair request is not valid base64url");
  EXPECT_EQ(decode_pair_request(std::string(32769, 'A')).error().message,
            "pair request is empty or too large");
}

TEST(PairingLink, is_checked_before_anybody_is_asked) {
  constexpr UnixSeconds NOW = 1000;
  static constexpr const char *SOUND = "sound", *SCOPE = "phạm vi hoặc phiên bản",
                              *PRIVATE = "IP LAN riêng tư";
  static constexpr auto at = [](std::string server) { return server + "/remote/v2/r-1"; };
  const std::pair<void (*)(ShareRequestV1&), const char*> cases[] = {
      {[](auto& link) { link.version = 2; }, SCOPE},
      {[](auto& link) { link.request_id = "a/b"; }, SCOPE},
      {[](auto& link) { link.requester_name = std::string(127, 'a') + "ệ"; }, SOUND},
      {[](auto& link) { link.requester_name = std::string(129, 'a'); }, SCOPE},
      {[](auto& link) { link.origins.resize(33); }, SCOPE},
      {[](auto& link) { link.duration_seconds = 28801; }, SCOPE},
      {[](auto& link) { link.max_signatures = 0; }, SCOPE},
      {[](auto& link) { link.invite_expires_at = NOW - 1; }, SCOPE},
      {[](auto& link) { link.invite_expires_at = NOW + 630; }, SOUND},
      {[](auto& link) { link.invite_expires_at = NOW + 631; }, SCOPE},
      {[](auto& link) { link.approval_key.algorithm = "es256"; }, SCOPE},
      {[](auto& link) { link.endpoint_wss = "wss://"; }, "endpoint requester không hợp lệ"},
      {[](auto& link) { link.endpoint_wss = at("ws://10.0.0.1:4000"); }, "phải là WSS"},
      {[](auto& link) { link.endpoint_wss = at("wss://10.0.0.1:443"); }, "phải là WSS"},
      {[](auto& link) { link.endpoint_wss += "?"; }, "không khớp request id"},
      {[](auto& link) { link.endpoint_wss = at("wss://10.0.0.1.lan:4000"); }, "phải dùng địa chỉ IP LAN"},
      {[](auto& link) { link.endpoint_wss = at("wss://[fd00::1]:4000"); }, "phải dùng địa chỉ IP LAN"},
      {[](auto& link) { link.endpoint_wss = at("wss://172.31.255.255:4000"); }, SOUND},
      {[](auto& link) { link.endpoint_wss = at("wss://172.32.0.1:4000"); }, PRIVATE},
      {[](auto& link) { link.endpoint_wss = at("wss://127.0.0.1:4000"); }, PRIVATE},
      {[](auto& link) { link.endpoint_wss = at("wss://010.0.0.1:4000"); }, PRIVATE},
      {[](auto& link) { link.origins.push_back("https://A.example"); }, "origin phải canonical"},
      {[](auto& link) { link.origins.push_back(link.origins.front()); }, "origin phải canonical"},
      {[](auto& link) { link.origins.push_back("ftp://a.example"); }, "must use HTTP or HTTPS"},
      {[](auto& link) { link.tls_certificate_base64url = ""; }, "có kích thước không hợp lệ"},
      {[](auto& link) { link.approval_key.key_base64url = base64url(Bytes(65, 2)); }, "không phải SEC1"},
      {[](auto& link) { link.holder_connect_secret_base64url = base64url(Bytes(31)); }, "256 bit"},
  };
  for (const auto& one : cases) {
    ShareRequestV1 link = sample_link(NOW);
    one.first(link);
    const auto checked = check_share_request(link, NOW);
    EXPECT_THAT(checked ? SOUND : checked.error().message, HasSubstr(one.second)) << "case " << &one - cases;
  }
}

}  // namespace
}  // namespace vezuz_izev::remote
