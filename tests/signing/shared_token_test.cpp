#include <gmock/gmock.h>

#include "foundation/encoding.hpp"
#include "signing/signing.hpp"
#include "tests/support/sample_pdf.hpp"
#include "tests/support/software_holder.hpp"

// Signing with a token that another machine holds.
namespace vezuz_izev {
namespace {

using namespace testing;
using ::testing::IsEmpty;

constexpr char ORIGIN[] = "https://hoadon.d-erazado-com-vn.example";

class SharedToken : public ::testing::Test {
 protected:
  SharedToken() {
    const TokenCertificateEntry held = setup_.token;
    holder_ = std::make_shared<SoftwareHolder>(setup_.backend);
    setup_.service->backend = std::make_shared<SoftwareBackend>("");  // nothing is plugged in here
    entry_ = {.token = held, .holder_token_id = held.token_id, .origins = {ORIGIN}, .session = holder_};
    entry_.token.token_id = "remote:1";
    entry_.token.remote = true;
    setup_.service->remote_tokens->entries["remote:1"] = entry_;
  }

  Caller caller(std::string id = "c1", std::optional<std::string> description = "Tờ khai") {
    return {.service = setup_.service, .origin = ORIGIN, .client_request_id = id, .description = description};
  }

  std::vector<SigningRequestRecord> rows() { return setup_.service->store->list_recent_requests(9).value(); }

  SigningSetup setup_;
  std::shared_ptr<SoftwareHolder> holder_;
  RemoteTokenEntry entry_;
  Runtime runtime_;
};

TEST_F(SharedToken, signs_where_it_is_plugged_in) {
  const auto digest = runtime_.run(sign_digest(caller(), base64(Sha256{}))).value();
  PdfSigningRequest document{.pdf = sample_pdf(), .signature_id = "S1", .file_name = "a.pdf"};
  const auto pdf = runtime_.run(sign_pdf_for_origin(caller("c2", {}), std::move(document))).value();
  EXPECT_EQ(pdf.field_name, "S1");
  EXPECT_THAT(holder_->asked, ::testing::ElementsAre(ORIGIN + (" " + digest.signing_request_id) + " Tờ khai",
                                                     ORIGIN + (" " + pdf.signing_request_id) + " -"));

  for (const auto& row : rows()) EXPECT_EQ(row.state, SigningRequestState::succeeded);
  EXPECT_THAT(setup_.user->dialogs(), IsEmpty());
  EXPECT_FALSE(setup_.service->store->website_is_paired(ORIGIN).value());
  EXPECT_THAT(setup_.service->tokens.pin_cache.entries, IsEmpty());
}

TEST_F(SharedToken, is_not_believed_about_who_signed) {
  const auto digest_outcome = [&] {
    const auto signature = runtime_.run(sign_digest(caller(), base64(Sha256{})));
    return signature ? "signed" : signature.error().code;
  };
  setup_.backend->tamper = [](auto& signatures) { signatures.front().signature.back() ^= 1; };
  EXPECT_EQ(digest_outcome(), "certificate_mismatch");
  setup_.backend->tamper = [](auto& signatures) { signatures.front().signer_fingerprint.back() ^= 1; };
  EXPECT_EQ(digest_outcome(), "certificate_mismatch");
  setup_.backend->tamper = nullptr;
  EXPECT_EQ(digest_outcome(), "signed");

  setup_.backend->plug_in(make_identity({.common_name = "Công ty Khác"}));
  const auto document = runtime_.run(sign_website_pdf(caller("c2"), sample_pdf(), "a.pdf"));
  EXPECT_EQ(document.error().code, "certificate_mismatch");
  EXPECT_EQ(rows().front().error_code, "certificate_mismatch");
}

TEST_F(SharedToken, is_not_believed_about_what_was_signed) {
  const Bytes pdf = sample_pdf();
  const std::function<void(Bytes&)> forgeries[] = {
      [](Bytes& answer) { answer = copy_bytes(as_bytes("this is no PDF at all")); },
      [&](Bytes& answer) { answer = pdf; },
      [](Bytes& answer) { answer[8] = ' '; },
      [](Bytes& answer) { append_bytes(answer, as_bytes("%")); },
  };
  for (const auto& forgery : forgeries) {
    holder_->tamper = forgery;
    const auto document = runtime_.run(sign_website_pdf(caller(new_uuid()), pdf, "a.pdf"));
    ASSERT_FALSE(document) << "forgery " << &forgery - forgeries;
    EXPECT_EQ(document.error().code, "document_signing_failed");
  }
}

TEST_F(SharedToken, signs_on_a_machine_without_a_smart_card_service) {
  struct NoService : SoftwareBackend {
    NoService() : SoftwareBackend("") {}
    Task<Result<std::vector<TokenCertificateEntry>>> list_tokens() override {
      co_return failure("pcsc_error", "no daemon");
    }
  };
  setup_.service->backend = std::make_shared<NoService>();
  EXPECT_TRUE(runtime_.run(sign_digest(caller(), base64(Sha256{}))));

  setup_.service->remote_tokens->entries.clear();
  EXPECT_EQ(runtime_.run(sign_digest(caller(), base64(Sha256{}))).error().code, "pcsc_error");
}

TEST_F(SharedToken, signs_no_sha1) {
  EXPECT_EQ(runtime_.run(sign_legacy_sha1_digest(caller(), Sha1{})).error().code, "sha1_remote_unsupported");
  EXPECT_EQ(runtime_.run(sign_sha1_digest_batch(caller(), {Sha1{}})).error().code, "sha1_remote_unsupported");
  EXPECT_THAT(rows(), IsEmpty());
}

TEST_F(SharedToken, signs_only_within_its_grant) {
  RemoteTokenRegistry& registry = *setup_.service->remote_tokens;
  entry_.clock = [] { return parse_rfc3339("2026-03-01T08:00:00Z").value(); };
  struct Case {
    std::string code;
    std::function<void(RemoteTokenEntry&)> change;
  };
  for (const Case& c : {
           Case{"", [](auto& entry) { entry.token.active_until = "2026-03-01T08:00:01Z"; }},
           Case{"remote_token_not_found",
                [](auto& entry) { entry.token.active_until = "2026-03-01T15:00:00+07:00"; }},
           Case{"remote_origin_denied",
                [](auto& entry) {
                  entry.origins = {"https://other.example"};
                  entry.token.status = "reconnecting";
                }},
           Case{"remote_reconnecting",
                [](auto& entry) {
                  entry.token.status = "reconnecting";
                  entry.token.quota_remaining = 0;
                }},
           Case{"remote_grant_expired", [](auto& entry) { entry.token.status = "ended"; }},
           Case{"remote_quota_exhausted", [](auto& entry) { entry.token.quota_remaining = 0; }},
           Case{"remote_disconnected", [](auto& entry) { entry.session = nullptr; }},
       }) {
    registry.entries["remote:1"] = entry_;
    c.change(registry.entries["remote:1"]);
    const auto grant = check_remote_token_grant(registry, ORIGIN, "remote:1");
    EXPECT_EQ(grant ? "" : grant.error().code, c.code);
  }

  // The holder goes after the token was chosen: the request is closed with the reason.
  registry.entries["remote:1"] = entry_;
  registry.entries["remote:1"].session = nullptr;
  EXPECT_EQ(runtime_.run(sign_digest(caller(), base64(Sha256{}))).error().code, "remote_disconnected");
  EXPECT_EQ(rows().front().error_code, "remote_disconnected");
}

}  // namespace
}  // namespace vezuz_izev
