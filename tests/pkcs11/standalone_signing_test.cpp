#include "tests/pkcs11/bridge_test.hpp"

namespace vezuz_izev {
namespace {

using namespace testing;
using State = SigningRequestState;

class StandaloneSigning : public BridgeTest {
 protected:
  std::string prepare() { return record_in<PrepareResponse>(post(PREPARE_PATH, sound)).signing_request_id; }
  std::string report_success(const std::string& id) {
    return post(COMPLETE_PATH, CompleteRequest{1, id, true, std::string(64, 'c'), {}});
  }
  std::string report_failure(const std::string& id) {
    return post(COMPLETE_PATH, CompleteRequest{1, id, false, {}, "pin_incorrect"});
  }

  const PrepareRequest sound{
      1, "prepare-1", caller, "CKM_RSA_PKCS", "Token", "54", std::string(64, 'a'), std::string(64, 'b')};
};

TEST_F(StandaloneSigning, is_confirmed_before_and_recorded_once_afterwards) {
  const std::string id = prepare();
  const ConfirmationRequest dialog = bridge.user->dialogs().at(0);
  EXPECT_EQ(dialog.website, "PKCS#11 · hoadon (PID 4711)");
  EXPECT_EQ(dialog.token_label, "Token · 54");
  const SigningRequestRecord row = bridge.history().at(0);
  EXPECT_EQ(std::tie(row.id, row.origin, row.token_id, row.digest_sha256, row.state),
            std::tuple(id, "PKCS#11 · hoadon", "pkcs11:" + std::string(32, 'a'), std::string(64, 'B'),
                       State::signing));

  EXPECT_EQ(report_success(id), R"(200 {"updated":true})");
  EXPECT_EQ(report_success(id), R"(200 {"updated":false})");
  EXPECT_EQ(report_failure(id), "400 invalid_request_state");
  EXPECT_EQ(bridge.history().at(0).state, State::succeeded);

  const std::string other = prepare();
  EXPECT_EQ(report_failure(other), R"(200 {"updated":true})");
  EXPECT_EQ(report_success(other), "400 invalid_request_state");
  EXPECT_EQ(bridge.history().at(0).error_code, "pin_incorrect");
}

TEST_F(StandaloneSigning, cannot_make_a_success_of_what_was_not_approved_for_it) {
  bridge.user->follow([](const auto&) { return refusal(); });
  EXPECT_EQ(post(PREPARE_PATH, sound), "403 signing_rejected");
  EXPECT_EQ(report_success(bridge.history().at(0).id), "400 invalid_request_state");

  ASSERT_TRUE(bridge.service->store->insert_signing_request(
      {.id = "of-a-website", .origin = "https://portal.example", .state = State::signing}));
  EXPECT_EQ(report_success("of-a-website"), "400 request_not_found");
  EXPECT_EQ(message, "signing request does not belong to the PKCS#11 bridge");
  EXPECT_EQ(report_success("unknown"), "400 request_not_found");
}

TEST_F(StandaloneSigning, refuses_unsound_requests) {
  const std::pair<void (*)(PrepareRequest&), const char*> cases[] = {
      {[](auto& prepare) { prepare.protocol_version = 2; }, "400 unsupported_protocol"},
      {[](auto& prepare) { prepare.mechanism = "ckm_rsa_pkcs"; }, "400 invalid_request"},
      {[](auto& prepare) { prepare.token_label = ""; }, "400 invalid_request"},
      {[](auto& prepare) { prepare.token_serial = "\u0085"; }, "400 invalid_request"},
      {[](auto& prepare) { prepare.key_id_sha256 = "aa"; }, "400 invalid_request"},
      {[](auto& prepare) { prepare.payload_sha256[0] = 'x'; }, "400 invalid_request"},
  };
  for (const auto& one : cases) {
    PrepareRequest request = sound;
    one.first(request);
    EXPECT_EQ(post(PREPARE_PATH, request), one.second) << "case " << &one - cases;
  }

  const std::string id = prepare(), digest(64, 'c');
  for (const CompleteRequest& request : {CompleteRequest{2, id, true, digest, {}},
                                         {1, id, true, {}, "cancelled"},
                                         {1, id, false, digest, {}},
                                         {1, id, true, "cc", {}},
                                         {1, id, false, {}, std::string(65, 'e')}})
    EXPECT_EQ(post(COMPLETE_PATH, request), "400 invalid_request") << write_record(request);
}

}  // namespace
}  // namespace vezuz_izev
