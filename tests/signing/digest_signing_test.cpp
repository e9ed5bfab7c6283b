#include <gmock/gmock.h>

#include "foundation/encoding.hpp"
#include "signing/permissions.hpp"
#include "signing/signing.hpp"
#include "signing/token_choice.hpp"
#include "tests/support/signing_setup.hpp"

namespace vezuz_izev {
namespace {

using namespace testing;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::SizeIs;

constexpr char ORIGIN[] = "https://portal.example";
constexpr char INVOICE_PORTAL[] = "https://hoadon.d-erazado-com-vn.example";

class DigestSigning : public ::testing::Test {
 protected:
  Caller caller(std::string origin, std::optional<std::string> description = {}) {
    return {.service = setup_.service,
            .origin = std::move(origin),
            .client_request_id = "c1",
            .description = std::move(description),
            .cancellation = gone_};
  }

  Result<SignedDigest> sign(std::string digest = base64(Sha256{1, 2, 3})) {
    return runtime_.run(sign_digest(caller("HTTPS://Portal.example:443", "Tờ khai"), std::move(digest)));
  }

  std::string code(std::vector<Sha1> digests, std::string origin = INVOICE_PORTAL) {
    const auto result = runtime_.run(sign_sha1_digest_batch(caller(std::move(origin)), std::move(digests)));
    return result ? "signed" : result.error().code;
  }

  SigningRequestRecord row() { return setup_.service->store->list_recent_requests(1).value().at(0); }
  std::string dialog_content() { return setup_.user->dialogs().back().content.value_or("-"); }

  SigningSetup setup_;
  std::shared_ptr<CancellationSignal> gone_ = std::make_shared<CancellationSignal>();
  Runtime runtime_;
};

TEST_F(DigestSigning, reads_only_canonical_digests) {
  const std::string digest = base64(Sha256{});
  EXPECT_TRUE(decode_digest(digest));
  for (const std::string& text :
       {digest.substr(0, 43), digest + "\n", " " + digest, base64url(Sha256{0xFF, 0xFF}) + "="})
    EXPECT_EQ(decode_digest(text).error().message, "digestBase64 is invalid") << text;
  for (const std::size_t size : {0, 31, 33})
    EXPECT_EQ(decode_digest(base64(Bytes(size))).error().message,
              "digest must decode to exactly 32 SHA-256 bytes");
  EXPECT_EQ(sign("?").error().code, "invalid_digest");
}

TEST_F(DigestSigning, gives_a_signature_that_the_certificate_proves) {
  const auto signed_digest = sign().value();
  const auto signature = decode_base64(signed_digest.signature_base64).value();
  EXPECT_TRUE(make_identity().certificate.verifies(DigestKind::sha256, Sha256{1, 2, 3}, signature));

  const SigningRequestRecord stored = row();
  EXPECT_EQ(stored.id, signed_digest.signing_request_id);
  EXPECT_EQ(stored.origin, ORIGIN);
  EXPECT_EQ(stored.digest_sha256, hex_upper(Sha256{1, 2, 3}));
  EXPECT_EQ(stored.result_json, signed_digest_json(signed_digest));
}

TEST_F(DigestSigning, shows_an_endless_description_whole_but_stores_only_its_beginning) {
  const std::string beginning = std::string(4095, 'a') + "₫";
  const std::string description = beginning + std::string(1 << 20, 'b');
  ASSERT_TRUE(runtime_.run(sign_digest(caller(ORIGIN, description), base64(Sha256{}))));
  EXPECT_EQ(dialog_content().size(), description.size());
  EXPECT_TRUE(row().description == beginning);
}

TEST_F(DigestSigning, binds_an_endless_identifier_without_storing_it_whole) {
  const auto outcome = [&](char ending, Sha256 digest) {
    Caller page = caller(ORIGIN);
    page.client_request_id = std::string(1 << 20, 'a') + ending;
    const auto result = runtime_.run(sign_digest(std::move(page), base64(digest)));
    return result ? "signed" : result.error().code;
  };
  EXPECT_EQ(outcome('1', Sha256{1}), "signed");
  EXPECT_LT(row().client_request_id.size(), 1024);
  EXPECT_EQ(outcome('1', Sha256{2}), "request_id_conflict");
  EXPECT_EQ(outcome('2', Sha256{2}), "signed");
}

TEST_F(DigestSigning, asks_for_missing_permissions_once) {
  setup_.user->follow([](auto&) { return approval("0000"); });
  EXPECT_EQ(sign().error().code, "pin_incorrect");
  EXPECT_EQ(dialog_content(), "Tờ khai");
  EXPECT_THAT(
      setup_.user->dialogs().back().grant_notes,
      ::testing::ElementsAre(
          "Phê duyệt này sẽ ghép nối website với ứng dụng ký số.",
          "Phê duyệt này cho phép website dùng token trong tương lai; mỗi chữ ký vẫn phải nhập PIN."));

  // What was approved stays approved although the PIN was wrong.
  EXPECT_EQ(sign().error().code, "pin_incorrect");
  EXPECT_THAT(setup_.user->dialogs().back().grant_notes, ::testing::IsEmpty());

  const ConfirmationRequest dialog = setup_.user->dialogs().back();
  EXPECT_EQ(dialog.id, row().id);
  EXPECT_EQ(dialog.title, "Website yêu cầu ký số");
  EXPECT_EQ(dialog.website, ORIGIN);
  EXPECT_EQ(dialog.token_label, token_label(*setup_.service, setup_.token));
  EXPECT_EQ(dialog.technical_details, hex_upper(Sha256{1, 2, 3}));
  EXPECT_TRUE(dialog.pin_required);
}

TEST_F(DigestSigning, keeps_the_pin_only_while_the_tokens_stay) {
  PinCache& cache = setup_.service->tokens.pin_cache;
  cache.next_sequence = std::numeric_limits<std::uint64_t>::max() - 1;
  for (const std::uint64_t sequence : {std::numeric_limits<std::uint64_t>::max(), std::uint64_t{1}}) {
    ASSERT_TRUE(sign());
    const CachedPin& kept = cache.entries.at(setup_.token.token_id);
    EXPECT_EQ(kept.pin.view(), SigningSetup::PIN);
    EXPECT_EQ(kept.certificate_fingerprint, setup_.token.certificate_fingerprint);
    EXPECT_EQ(kept.sequence, sequence);
  }

  setup_.backend->when_signing = [this] { invalidate_token_registry(setup_.service->tokens); };
  ASSERT_TRUE(sign());
  EXPECT_THAT(cache.entries, IsEmpty());
}

TEST_F(DigestSigning, binds_a_sha1_digest_by_its_sha256) {
  const auto signed_digest = runtime_.run(sign_legacy_sha1_digest(caller(ORIGIN), Sha1{})).value();
  EXPECT_EQ(signed_digest.algorithm, "RSASSA-PKCS1-v1_5/SHA-1");
  EXPECT_TRUE(make_identity().certificate.verifies(DigestKind::sha1, Sha1{},
                                                   decode_base64(signed_digest.signature_base64).value()));
  EXPECT_EQ(row().digest_sha256, "DE47C9B27EB8D300DBB5F2C353E632C393262CF06340C4FA7F1B40C4CBD36F90");
  EXPECT_EQ(row().description, std::nullopt);
  EXPECT_THAT(dialog_content(),
              ::testing::EndsWith("D-Erazado legacy SHA-1 digest:\n" + std::string(40, '0')));
}

TEST_F(DigestSigning, signs_a_batch_in_its_order) {
  Sha1 ones;
  ones.fill(0xFF);
  std::vector<std::string> stages;
  const StageReport report = [&](auto stage, auto outcome, auto) {
    stages.push_back(std::string(stage) + " " + std::string(outcome));
  };
  const auto batch =
      runtime_.run(sign_sha1_digest_batch(caller(INVOICE_PORTAL), {Sha1{}, ones}, report)).value();

  ASSERT_THAT(batch.signatures_base64, SizeIs(2));
  EXPECT_TRUE(make_identity().certificate.verifies(DigestKind::sha1, ones,
                                                   decode_base64(batch.signatures_base64[1]).value()));
  EXPECT_EQ(row().digest_sha256,
            "BATCH-SHA1:SHA256:D36AB31191A4B56747C29A269F5D025E3425FFD7EFEE5447B9EF2E537F259B20");
  EXPECT_EQ(row().result_json, write_batch_signature_result(batch));
  EXPECT_EQ(setup_.user->dialogs().back().grant_notes.at(0),
            "D-Erazado yêu cầu ký 2 hóa đơn trong cùng một phiên PIN.");
  EXPECT_THAT(stages, ElementsAre("pre_sign_token_rescan ok", "wait_for_pin_confirmation approved",
                                  "usb_signing ok"));
}

TEST_F(DigestSigning, serves_batches_of_up_to_256_to_the_invoice_websites) {
  EXPECT_EQ(code({}), "invalid_digest_count");
  EXPECT_EQ(code(std::vector<Sha1>(257)), "invalid_digest_count");
  EXPECT_EQ(code(std::vector<Sha1>(256)), "signed");
  for (const auto& [origin, outcome] : {std::pair{"https://a.d-erazado-net.example", "signed"},
                                        {"https://other.d-erazado-com-vn.example", "origin_not_allowed"}}) {
    EXPECT_EQ(code({Sha1{}}, origin), outcome) << origin;
  }
}

TEST_F(DigestSigning, accepts_a_batch_only_whole_and_from_one_certificate) {
  using Signatures = std::vector<TokenSignature>;
  struct Case {
    std::function<void(Signatures&)> tamper;
    std::string message;
  };
  for (const Case& c : {
           Case{[](Signatures& all) { all.clear(); },
                "USB token returned no signatures for the D-Erazado batch"},
           Case{[](Signatures& all) { all.pop_back(); },
                "USB token returned an unexpected number of signatures"},
           Case{[](Signatures& all) { all.push_back(all.back()); },
                "USB token returned an unexpected number of signatures"},
           Case{[](Signatures& all) { all.back().signer_serial = "1"; },
                "USB token changed certificate during D-Erazado batch signing"},
       }) {
    setup_.backend->tamper = c.tamper;
    EXPECT_EQ(runtime_.run(sign_sha1_digest_batch(caller(INVOICE_PORTAL), {Sha1{}, Sha1{1}})).error().message,
              c.message);
    EXPECT_EQ(row().state, SigningRequestState::failed);
  }
  setup_.backend->tamper = [this](Signatures&) { gone_->fire(); };
  EXPECT_EQ(code({Sha1{}, Sha1{1}}), "request_cancelled");
}

TEST(ResultJson, is_compact_and_in_order) {
  const CertificateIdentity certificate{"CN=Công ty \"A\"", "5404", "AB"};
  EXPECT_EQ(
      signed_digest_json({"id", "c2ln", certificate, "a\\\n\x01"}),
      R"({"signingRequestId":"id","signatureBase64":"c2ln","certificate":{"subject":"CN=Công ty \"A\"",)"
      R"("serial":"5404","sha256Fingerprint":"AB"},"algorithm":"a\\\n\u0001"})");
  EXPECT_EQ(
      write_batch_signature_result({"id", {"a", "b"}, {}, "x"}),
      R"({"signingRequestId":"id","signaturesBase64":["a","b"],"certificate":{"subject":"","serial":"",)"
      R"("sha256Fingerprint":""},"algorithm":"x"})");
}

template <class T>
Task<bool> makes_known(Task<Result<T>> request) {
  co_await std::move(request);
  co_return is_trusted(co_await asio::this_coro::executor);
}

TEST_F(DigestSigning, takes_a_page_for_a_stranger_until_the_person_agrees_to_something) {
  const auto pairing = [this] { return confirm_website_pairing(*setup_.service, ORIGIN, *gone_); };
  const auto signing = [this] { return sign_digest(caller(INVOICE_PORTAL), base64(Sha256{})); };
  setup_.user->follow([](auto&) { return refusal(); });
  EXPECT_FALSE(runtime_.run(makes_known(pairing())));
  EXPECT_FALSE(runtime_.run(makes_known(signing())));
  setup_.user->follow([](auto&) { return approval(SigningSetup::PIN); });
  EXPECT_TRUE(runtime_.run(makes_known(pairing())));
  EXPECT_TRUE(runtime_.run(makes_known(signing())));
}

}  // namespace
}  // namespace vezuz_izev
