#include "foundation/text.hpp"
#include "telemetry/telemetry.hpp"
#include "tests/pkcs11/bridge_test.hpp"
#include "tests/support/software_holder.hpp"

namespace vezuz_izev {
namespace {

using namespace testing;
using namespace std::chrono_literals;
using ::testing::ElementsAre;
using ::testing::EndsWith;
using ::testing::IsEmpty;
using ::testing::StartsWith;
using State = SigningRequestState;

const Sha256 DIGEST = sha256(as_bytes("hóa đơn"));

class BridgeLease : public BridgeTest {
 protected:
  LoginRequest login_without_pin(const TokenCertificateEntry& token) {
    return {1, "login-1", caller, token.token_id, ascii_lower(token.certificate_fingerprint)};
  }

  LoginRequest login_request(std::string_view pin = SigningSetup::PIN) {
    LoginRequest request = login_without_pin(bridge.token);
    const SealedPin sealed =
        seal_pin(key, {request.request_id, request.token_id, request.certificate_fingerprint},
                 SecretText::copy_of(pin));
    request.pin_nonce_base64url = base64url(sealed.nonce);
    request.encrypted_pin_base64url = base64url(sealed.ciphertext);
    return request;
  }

  AgentSignRequest sign_request(const LoginRequest& login) {
    const auto lease = record_in<LoginResponse>(post(LOGIN_PATH, login));
    EXPECT_EQ(lease.expires_in_seconds, 28800);
    return {1, "sign-1", lease.lease_id, caller, "CKM_SHA256_RSA_PKCS", base64url(DIGEST)};
  }
  AgentSignRequest sign_request() { return sign_request(login_request()); }

  bool is_signed(const std::string& reply) {
    const auto signature = decode_base64url(record_in<SignResponse>(reply).signature_base64url);
    return Certificate::parse(bridge.token.certificate_der)->verifies(DigestKind::sha256, DIGEST, *signature);
  }
};

TEST_F(BridgeLease, signs_what_the_person_confirms_and_records_it) {
  std::vector<std::string> events;
  const AgentSignRequest request = sign_request();
  EXPECT_THAT(bridge.user->dialogs(), IsEmpty());
  set_telemetry_sender([&](const TelemetryEvent& sent) { events.push_back(sent.event + " " + sent.origin); });
  const std::string reply = post(SIGN_PATH, request);
  set_telemetry_sender(nullptr);
  ASSERT_TRUE(is_signed(reply));

  const ConfirmationRequest dialog = bridge.user->dialogs().at(0);
  EXPECT_EQ(dialog.kind, ConfirmationKind::pkcs11_signing);
  EXPECT_EQ(dialog.website, "PKCS#11 · hoadon (PID 4711, do provider báo cáo)");
  EXPECT_EQ(dialog.executable_path, "/opt/hoadon");
  EXPECT_EQ(dialog.token_label, token_label(*bridge.service, bridge.token));
  EXPECT_EQ(dialog.technical_details, hex_upper(DIGEST));
  EXPECT_FALSE(dialog.pin_required);
  EXPECT_TRUE(dialog.asker_is_known) << "it must not stand behind websites";

  const SigningRequestRecord row = bridge.history().at(0);
  const auto signature = decode_base64url(record_in<SignResponse>(reply).signature_base64url);
  EXPECT_EQ(row.id, dialog.id);
  EXPECT_EQ(row.origin, dialog.website);
  EXPECT_EQ(row.state, State::succeeded);
  EXPECT_THAT(*row.description, StartsWith("Đường dẫn provider báo cáo: /opt/hoadon. Token: FPT-CA"));
  EXPECT_EQ(row.result_json, fmt::format(R"({{"interface":"PKCS#11","signatureSha256":"{}"}})",
                                         hex_upper(sha256(*signature))));
  EXPECT_THAT(events, ElementsAre("signing_requested pkcs11", "signing_succeeded pkcs11"));
}

TEST_F(BridgeLease, is_given_only_for_a_sound_request_with_the_right_pin) {
  const std::pair<void (*)(LoginRequest&), const char*> cases[] = {
      {[](auto& login) { login.protocol_version = 2; }, "400 invalid_request"},
      {[](auto& login) { login.request_id = "a b"; }, "400 invalid_request"},
      {[](auto& login) { login.caller.process_id = 0; }, "400 invalid_request"},
      {[](auto& login) { login.caller.application_name = "bank\nPID 1"; }, "400 invalid_request"},
      {[](auto& login) { login.caller.executable_path = ""; }, "400 invalid_request"},
      {[](auto& login) { login.pin_nonce_base64url.reset(); }, "400 invalid_request"},
      {[](auto& login) { login.trusted_pin_entry = true; }, "400 invalid_request"},
      {[](auto& login) { login.token_id += "0"; }, "404 token_not_present"},
      {[](auto& login) { login.certificate_fingerprint = "00"; }, "404 token_not_present"},
      {[](auto& login) { login.pin_nonce_base64url = login.encrypted_pin_base64url = {}; },
       "400 pin_required"},
      {[](auto& login) { login.pin_nonce_base64url = "="; }, "400 invalid_pin_ciphertext"},
      {[](auto& login) { login.pin_nonce_base64url = base64url(Bytes(16)); }, "400 invalid_pin_ciphertext"},
      {[](auto& login) { login.request_id = "login-2"; }, "400 invalid_pin_ciphertext"},
  };
  for (const auto& one : cases) {
    LoginRequest request = login_request();
    one.first(request);
    EXPECT_EQ(post(LOGIN_PATH, request), one.second) << "case " << &one - cases;
  }
  EXPECT_EQ(post(LOGIN_PATH, login_request("")), "400 invalid_pin_ciphertext");
  EXPECT_EQ(post(LOGIN_PATH, login_request("99999999")), "401 pin_incorrect");
}

TEST_F(BridgeLease, serves_only_its_own_caller_and_only_sound_requests) {
  const AgentSignRequest sound = sign_request();
  const std::pair<void (*)(AgentSignRequest&), const char*> cases[] = {
      {[](auto& sign) { sign.mechanism = "CKM_RSA_PKCS"; }, "400 invalid_request"},
      {[](auto& sign) { sign.digest_base64url += "="; }, "400 invalid_digest"},
      {[](auto& sign) { sign.digest_base64url = base64url(Bytes(33)); }, "400 invalid_digest"},
      {[](auto& sign) { sign.lease_id = "guessed"; }, "401 login_required"},
      {[](auto& sign) { ++sign.caller.process_id; }, "403 caller_mismatch"},
      {[](auto& sign) { sign.caller.application_name = "other"; }, "403 caller_mismatch"},
      {[](auto& sign) { sign.caller.executable_path.reset(); }, "403 caller_mismatch"},
  };
  for (const auto& one : cases) {
    AgentSignRequest request = sound;
    one.first(request);
    EXPECT_EQ(post(SIGN_PATH, request), one.second) << "case " << &one - cases;
  }
  EXPECT_THAT(bridge.history(), IsEmpty());

  EXPECT_EQ(post(LOGOUT_PATH, LogoutRequest{1, sound.lease_id, 1}), R"(200 {"loggedOut":false})");
  EXPECT_TRUE(is_signed(post(SIGN_PATH, sound)));
  EXPECT_EQ(post(LOGOUT_PATH, LogoutRequest{1, sound.lease_id, 4711}), R"(200 {"loggedOut":true})");
  EXPECT_EQ(post(SIGN_PATH, sound), "401 login_required");
}

TEST_F(BridgeLease, lasts_eight_hours_and_is_one_of_128) {
  caller.process_id = getpid();
  const AgentSignRequest first = sign_request();
  now = SteadyTime(8h - 1ns);
  for (int i = 1; i < 128; ++i) sign_request();
  EXPECT_EQ(post(LOGIN_PATH, login_request()), "429 too_many_sessions");
  EXPECT_TRUE(is_signed(post(SIGN_PATH, first)));
  now = SteadyTime(8h);
  EXPECT_EQ(post(SIGN_PATH, first), "401 login_required");
  EXPECT_THAT(post(LOGIN_PATH, login_request()), StartsWith("200"));
}

TEST_F(BridgeLease, of_a_program_that_has_ended_makes_room) {
  caller.process_id = getpid();
  const AgentSignRequest of_the_living = sign_request();
  caller.process_id = 5'000'000;  // more than Linux gives
  for (int i = 1; i < 128; ++i) sign_request();
  EXPECT_THAT(post(LOGIN_PATH, login_request()), StartsWith("200"));
  EXPECT_TRUE(is_signed(post(SIGN_PATH, of_the_living)));
}

TEST_F(BridgeLease, is_forgotten_at_its_time_although_nobody_calls) {
  const AgentSignRequest request = sign_request();
  now = SteadyTime(8h);
  const int readings = clock_readings;
  ASSERT_TRUE(wait_until([&] { return clock_readings > readings + 1; }));
  now = SteadyTime();  // a lease that was still kept would be good again
  EXPECT_EQ(post(SIGN_PATH, request), "401 login_required");
}

TEST_F(BridgeLease, ends_when_its_pin_or_token_is_no_longer_good) {
  for (const auto& [code, reply, lease_stays] : {std::tuple{"pin_incorrect", "401 pin_incorrect", false},
                                                 {"pin_blocked", "401 pin_locked", false},
                                                 {"pin_retries_low", "401 pin_locked", false},
                                                 {"token_not_found", "404 token_not_present", false},
                                                 {"token_unavailable", "400 token_unavailable", true}}) {
    const AgentSignRequest request = sign_request();
    bridge.backend->signing_failure = ServiceError{code, "says the driver"};
    EXPECT_EQ(post(SIGN_PATH, request), reply);
    EXPECT_THAT(reply, EndsWith(bridge.history().at(0).error_code.value_or("no code")));
    bridge.backend->signing_failure.reset();
    EXPECT_THAT(post(SIGN_PATH, request), StartsWith(lease_stays ? "200" : "401 login_required")) << code;
  }

  const AgentSignRequest first = sign_request(), second = sign_request();
  bridge.backend->tamper = [](auto& signatures) { signatures[0].signer_fingerprint = "00"; };
  EXPECT_EQ(post(SIGN_PATH, first), "400 certificate_mismatch");
  EXPECT_EQ(post(SIGN_PATH, first), "401 login_required");
  bridge.backend->plug_in(make_identity({}, 1));  // another certificate on the same token
  EXPECT_EQ(post(SIGN_PATH, second), "404 token_not_present");
  EXPECT_EQ(post(SIGN_PATH, second), "401 login_required");
}

// Somebody has changed the PIN with other software.
TEST_F(BridgeLease, is_closed_when_the_token_refuses_the_pin_of_another_one) {
  const AgentSignRequest first = sign_request(), second = sign_request();
  bridge.backend->signing_failure = ServiceError{"pin_incorrect", "says the driver"};
  EXPECT_EQ(post(SIGN_PATH, first), "401 pin_incorrect");
  bridge.backend->when_signing = [] { ADD_FAILURE() << "it cost another try"; };
  EXPECT_EQ(post(SIGN_PATH, second), "401 login_required");
}

TEST_F(BridgeLease, signs_nothing_without_the_persons_approval) {
  const AgentSignRequest request = sign_request();
  bridge.backend->when_signing = [] { ADD_FAILURE() << "the token was asked"; };
  bridge.user->follow([](const auto&) { return refusal(); });
  EXPECT_EQ(post(SIGN_PATH, request), "403 signing_rejected");
  EXPECT_EQ(bridge.history().at(0).state, State::rejected);

  leave_dialogs_open();
  RawClient leaving(port);
  leaving.send(request_text("POST", SIGN_PATH, write_record(request)));
  ASSERT_TRUE(bridge.user->wait_for_dialogs(2));
  leaving.leave();
  EXPECT_TRUE(wait_until([&] { return bridge.history().at(0).error_code == "request_cancelled"; }));
  EXPECT_EQ(bridge.user->open_dialogs(), 0);

  bridge.service->confirmation_timeout = 1ms;
  EXPECT_EQ(post(SIGN_PATH, request), "408 signing_timeout");
  bridge.service->confirmation_timeout = 1min;
  bridge.user->close_window();
  EXPECT_EQ(post(SIGN_PATH, request), "503 confirmation_unavailable");
  EXPECT_EQ(bridge.history().at(0).state, State::failed);
}

TEST_F(BridgeLease, whose_pin_was_typed_into_our_window_asks_no_more) {
  LoginRequest login = login_without_pin(bridge.token);
  login.trusted_pin_entry = true;
  EXPECT_TRUE(is_signed(post(SIGN_PATH, sign_request(login))));
  ASSERT_EQ(bridge.user->dialogs().size(), 1);
  EXPECT_EQ(bridge.user->dialogs()[0].kind, ConfirmationKind::windows_app_pin);
  EXPECT_EQ(bridge.user->dialogs()[0].token_label, token_label(*bridge.service, bridge.token));
  EXPECT_EQ(bridge.history().at(0).state, State::succeeded);

  bridge.user->follow([](const auto&) { return approval("99999999"); });
  EXPECT_EQ(post(LOGIN_PATH, login), "400 pin_incorrect");
  bridge.user->follow([](const auto&) { return refusal(); });
  EXPECT_EQ(post(LOGIN_PATH, login), "403 user_rejected");
}

TEST_F(BridgeLease, of_a_shared_token_takes_no_pin_and_still_asks_here) {
  const auto holder = std::make_shared<SoftwareHolder>(bridge.backend);
  const std::string programs(NATIVE_APPLICATIONS_ORIGIN);
  LoginRequest login = login_without_pin(share_token({programs}, holder));
  login.trusted_pin_entry = true;  // must not buy the caller out of the dialog
  const AgentSignRequest request = sign_request(login);
  EXPECT_TRUE(is_signed(post(SIGN_PATH, request)));
  EXPECT_EQ(bridge.user->dialogs().at(0).kind, ConfirmationKind::pkcs11_signing);
  EXPECT_EQ(bridge.user->dialogs().at(0).pin_follows_as, programs);
  EXPECT_THAT(holder->asked, ElementsAre(StartsWith(programs + " " + bridge.history().at(0).id)));

  LoginRequest with_pin = login_request();
  with_pin.token_id = login.token_id;
  EXPECT_EQ(post(LOGIN_PATH, with_pin), "400 protected_authentication_path");

  share_token({"https://portal.example"}, holder);
  EXPECT_EQ(post(SIGN_PATH, request), "404 no_eligible_token");
  EXPECT_EQ(post(LOGIN_PATH, login), "404 token_not_present");
}

// The question for the share's temporary PIN comes after the program's own.
TEST_F(BridgeLease, of_a_shared_token_tells_a_refused_pin_from_a_wrong_one) {
  const auto holder = std::make_shared<SoftwareHolder>(bridge.backend);
  const auto token = share_token({std::string(NATIVE_APPLICATIONS_ORIGIN)}, holder);
  const AgentSignRequest request = sign_request(login_without_pin(token));
  std::vector<std::string> events;
  set_telemetry_sender([&](const TelemetryEvent& sent) { events.push_back(sent.event); });

  bridge.backend->signing_failure = ServiceError{"remote_approval_rejected", "refused"};
  EXPECT_EQ(post(SIGN_PATH, request), "403 signing_rejected");
  EXPECT_EQ(bridge.history().at(0).state, State::rejected);
  EXPECT_EQ(bridge.history().at(0).error_code, std::nullopt);
  EXPECT_THAT(bridge.user->errors(), IsEmpty());

  bridge.backend->signing_failure = ServiceError{"remote_approval_incorrect_pin", "the holder's words"};
  EXPECT_EQ(post(SIGN_PATH, request), "400 remote_approval_incorrect_pin");
  EXPECT_EQ(bridge.history().at(0).state, State::failed);
  EXPECT_THAT(bridge.user->errors(), ElementsAre("PIN tạm của phiên chia sẻ không đúng"));

  set_telemetry_sender(nullptr);
  EXPECT_THAT(events,
              ElementsAre("signing_requested", "signing_cancelled", "signing_requested", "signing_failed"));
}

}  // namespace
}  // namespace vezuz_izev
