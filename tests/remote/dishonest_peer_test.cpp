#include <gmock/gmock.h>

#include <future>

#include "net/self_signed.hpp"
#include "remote/holder/handshake.hpp"
#include "remote/requester/handshake.hpp"
#include "remote/wire/proofs.hpp"
#include "tests/remote/sample_link.hpp"
#include "tests/support/paired_machines.hpp"
#include "tests/support/raw_client.hpp"

// One real end, and the other played by hand.
namespace vezuz_izev::remote {
namespace {

using namespace testing;
using namespace share_event;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::SizeIs;

class PlayedPeer : public ::testing::Test, protected PairedMachines {
 protected:
  // The other end may hang up on it before the send has returned.
  void say(RemoteMessage message) { std::ignore = runtime.run(link->send(std::move(message))); }
  Result<RemoteMessage> listen() { return runtime.run(link->receive(std::chrono::seconds(60))); }

  template <class Kind>
  Kind hear() {
    return std::get<Kind>(listen().value());
  }

  std::string farewell() {
    std::string reason = hear<Close>().reason;
    link.reset();
    return reason;
  }

  std::optional<Link> link;
};

class PlayedRequester : public PlayedPeer {
 protected:
  PlayedRequester() {
    holder.backend->when_signing = [this] { ++signatures_made; };
    share.request.max_signatures = 3;
  }

  HolderChallenge be_challenged() {
    Invitation invitation = check_share_request(share.request, holder.time).value();
    invitation.host = "127.0.0.1";
    invitation.port = port;
    invitation.tls_certificate = server.certificate;
    invitation.approval_key = share.approval_key.public_key();
    accept(std::move(invitation)).value();
    take_connection();
    return hear<HolderChallenge>();
  }

  void take_connection() {
    link.reset();
    link.emplace(runtime.run(with_limit(std::chrono::seconds(60), receive_holder())).value().value());
  }

  Task<Result<Link>> receive_holder() {
    co_return co_await accept_holder_connection(requester.state->limits, share.identity,
                                                co_await share.listener->accept());
  }

  RequesterProof proof_for(const HolderChallenge& challenge) const {
    return {challenge.request_id, challenge.session_id, base64url(session_key.public_key()),
            share.approval_key.sign_transcript(
                delegated_session_proof_transcript(challenge, session_key.public_key()))};
  }

  void begin() {
    say(proof_for(be_challenged()));
    session_id = hear<SessionAccepted>().session_id;
    hear<TokenSnapshot>();  // a holder that is hung up on before this has no session to resume
  }

  HolderResume answer_resume_with(const ApprovalKey& key, std::optional<HolderResume> signed_one = {}) {
    take_connection();
    const auto resume = hear<HolderResume>();
    say(RequesterResumeProof{session_id, resume.nonce_base64url, resume.expected_sequence,
                             key.sign_transcript(requester_resume_transcript(signed_one.value_or(resume)))});
    return resume;
  }

  // Returns when the holder has taken it.
  void announce_silence(UnixSeconds until) {
    say(RequesterBusy{session_id, until});
    share_another_token(new_uuid());
    hear<TokenSnapshot>();
  }

  SignDigest operation(
      std::uint64_t sequence, const std::function<void(SignDigest&)>& change = [](auto&) {}) {
    const Sha256 digest = sha256(as_bytes("hóa đơn"));
    SignDigest message{{3, session_id, sequence, "r" + std::to_string(sequence), SHARED_ORIGIN,
                        holder.token.token_id, "sign_digest", digest_payload_hash(digest), holder.time},
                       base64(digest)};
    change(message);
    message.approval_signature_base64url =
        session_key.sign_transcript(operation_approval_transcript(message.envelope));
    return message;
  }

  // "signed" or the code, and the sequence number where one was used up.
  std::string ask(RemoteMessage message) {
    say(std::move(message));
    RemoteMessage answer = listen().value();
    while (std::holds_alternative<TokenSnapshot>(answer)) answer = listen().value();
    if (const auto* result = std::get_if<DigestResult>(&answer))
      return "signed " + std::to_string(result->sequence);
    const Error& error = std::get<Error>(answer);
    return error.sequence ? error.code + " " + std::to_string(*error.sequence) : error.code;
  }

  SelfSignedServer server = make_self_signed_server(std::string(REQUESTER_TLS_SERVER_NAME)).value();
  BoundSocket socket = BoundSocket::open("127.0.0.1", 0).value();
  const std::uint16_t port = socket.port();
  IssuedShare share{.request = sample_link(holder.time),
                    .approval_key = ApprovalKey::generate(),
                    .identity = server.identity,
                    .listener = std::make_unique<TcpAcceptor>(runtime.executor(), std::move(socket))};
  ApprovalKey session_key = ApprovalKey::generate();
  std::string session_id;
  std::atomic<int> signatures_made = 0;
};

TEST_F(PlayedRequester, without_the_links_key_gets_no_session_and_leaves_no_pin) {
  static constexpr const char* UNPROVEN = "không chứng minh được private key";
  const std::string other_key = base64url(ApprovalKey::generate().public_key());
  const RequesterProof earlier = proof_for(be_challenged());
  link.reset();
  holder.next<Ended>();

  const std::pair<std::function<void(RequesterProof&)>, const char*> cases[] = {
      {[&](auto& proof) { proof = earlier; }, "không trả proof đúng giao thức"},
      {[&](auto& proof) { proof.signature_base64url = earlier.signature_base64url; }, UNPROVEN},
      {[&](auto& proof) { proof.signature_base64url = "AAAA"; }, UNPROVEN},
      {[&](auto& proof) { proof.session_approval_key_base64url = other_key; }, UNPROVEN},
      {[&](auto& proof) { proof.session_approval_key_base64url.reset(); }, UNPROVEN},
      {[&](auto& proof) { proof.session_approval_key_base64url = "AAAA"; }, "không phải SEC1 P-256"},
      {[&](auto&) { holder.time += 31; }, UNPROVEN},
  };
  for (const auto& [spoil, text] : cases) {
    RequesterProof proof = proof_for(be_challenged());
    spoil(proof);
    say(proof);
    EXPECT_THAT(holder.next<Ended>().text, HasSubstr(text));
  }
  EXPECT_THAT(holder.service->tokens.pin_cache.entries, IsEmpty());
}

TEST_F(PlayedRequester, gets_nothing_and_uses_no_number_outside_its_grant) {
  begin();
  const std::function<void(SignDigest&)> outside[] = {
      [](auto& message) { message.envelope.protocol_version = 2; },
      [](auto& message) { message.envelope.session_id = "other"; },
      [](auto& message) { message.envelope.sequence = 2; },
      [](auto& message) { message.envelope.operation = "sign_pdf"; },
      [](auto& message) { message.envelope.request_id.resize(129, 'r'); },
      [](auto& message) { message.envelope.token_id.resize(257, 't'); },
      [](auto& message) { message.envelope.origin.insert(std::size("https://"), 2048, 'a'); },
      [](auto& message) { message.envelope.origin = "https://portal.example"; },
      [](auto& message) { message.envelope.origin = "HTTPS://a.portal.example:8443"; },
      [](auto& message) { message.envelope.created_at -= 121; },
      [](auto& message) { message.envelope.created_at = std::numeric_limits<UnixSeconds>::min(); },
  };
  for (const auto& change : outside)
    EXPECT_EQ(ask(operation(1, change)), "remote_policy_denied") << "case " << &change - outside;

  SignDigest forged = operation(1);
  forged.envelope.origin = "http://localhost";
  EXPECT_EQ(ask(forged), "invalid_remote_signature");
  forged.approval_signature_base64url =
      share.approval_key.sign_transcript(operation_approval_transcript(forged.envelope));
  EXPECT_EQ(ask(forged), "invalid_remote_signature");  // the link's key has handed its right over
  EXPECT_EQ(ask(SessionAccepted{}), "invalid_remote_message");
  EXPECT_EQ(signatures_made, 0);

  EXPECT_EQ(ask(operation(1, [](auto& message) { message.envelope.created_at += 120; })), "signed 1");
  EXPECT_EQ(ask(operation(1)), "remote_policy_denied");
  EXPECT_EQ(signatures_made, 1);
}

TEST_F(PlayedRequester, uses_a_number_for_each_approved_operation_and_quota_for_new_signatures_only) {
  begin();
  const auto again = [](const char* id) {
    return [id](SignDigest& message) { message.envelope.request_id = id; };
  };
  EXPECT_EQ(ask(operation(1, [](auto& message) { message.digest_base64 = base64(Bytes(31)); })),
            "invalid_digest 1");
  EXPECT_EQ(ask(operation(2, [](auto& message) { message.digest_base64 = base64(Sha256{}); })),
            "payload_mismatch 2");
  EXPECT_EQ(ask(operation(3, [](auto& message) { message.envelope.token_id = "gone:1"; })),
            "token_not_found 3");
  EXPECT_EQ(ask(operation(4, [](auto& message) { message.description = std::string(1023, 'x') + "ệệ"; })),
            "signed 4");
  EXPECT_EQ(holder.service->store->list_recent_requests(1)->at(0).description, std::string(1023, 'x') + "ệ");
  EXPECT_EQ(ask(operation(5,
                          [](auto& message) {
                            message.envelope.request_id = "r4";
                            message.digest_base64 = base64(Sha256{});
                            message.envelope.payload_sha256 = digest_payload_hash({});
                          })),
            "request_id_conflict 5");
  EXPECT_EQ(ask(operation(6)), "signed 6");
  EXPECT_EQ(ask(operation(7)), "signed 7");
  EXPECT_EQ(ask(operation(8, again("r7"))), "signed 8");
  EXPECT_EQ(ask(operation(9)), "remote_quota_exhausted 9");
  EXPECT_EQ(signatures_made, 3);

  const SignDigest approved = operation(10, [](auto& message) {
    message.envelope.operation = "sign_pdf";
    message.envelope.payload_sha256 = pdf_payload_hash(as_bytes("%PDF-"), VisualSignatureMode::manual, "");
    message.envelope.created_at -= 180;  // a mebibyte may be on its way for a minute
  });
  EXPECT_EQ(ask(SignPdf{.envelope = approved.envelope,
                        .pdf_base64 = std::make_shared<std::string>(base64(Bytes(1 << 20))),
                        .approval_signature_base64url = approved.approval_signature_base64url}),
            "payload_mismatch 10");
}

TEST_F(PlayedRequester, cannot_use_up_the_tokens_tries) {
  begin();
  holder.backend->signing_failure = service_error("token_busy", "");
  EXPECT_EQ(ask(operation(1)), "token_busy 1");
  holder.backend->signing_failure = service_error("pin_incorrect", "");
  EXPECT_EQ(ask(operation(2)), "pin_incorrect 2");
  EXPECT_THAT(hear<TokenSnapshot>().tokens, IsEmpty());
  EXPECT_EQ(ask(operation(3)), "remote_pin_required 3");
}

TEST_F(PlayedRequester, resumes_only_with_the_sessions_key_and_is_not_busy_for_ever) {
  begin();
  const HolderResume earlier = answer_resume_with(share.approval_key);
  EXPECT_FALSE(listen());
  answer_resume_with(session_key, earlier);
  EXPECT_FALSE(listen());
  answer_resume_with(session_key);
  hear<SessionResumed>();

  say(RequesterBusy{session_id, holder.time + 155});
  EXPECT_EQ(ask(operation(1)), "signed 1");
  hear<TokenSnapshot>();
  say(RequesterBusy{session_id, holder.time + 156});
  EXPECT_EQ(farewell(), "requester gửi trạng thái busy không hợp lệ");
  EXPECT_EQ(holder.next<Ended>().text, "requester gửi trạng thái busy không hợp lệ");
}

// The holder's machine stood still, and takes the message when all that is over.
TEST_F(PlayedRequester, is_no_longer_busy_once_its_time_has_passed) {
  begin();
  for (const UnixSeconds until : {holder.time - 1, std::numeric_limits<UnixSeconds>::min()}) {
    announce_silence(until);
    holder.link_time += 45;
    holder.next<Reconnecting>();
    answer_resume_with(session_key);
    hear<SessionResumed>();
    hear<TokenSnapshot>();
  }
}

TEST_F(PlayedRequester, may_be_silent_for_as_long_as_it_has_said) {
  begin();
  announce_silence(holder.time + 150);
  holder.link_time += 150;
  holder.next<Reconnecting>();
  answer_resume_with(session_key);
  hear<SessionResumed>();
  hear<TokenSnapshot>();

  announce_silence(holder.time + 150);
  const SteadyTime before = link->last_heard();
  ++requester.link_time;
  holder.link_time += 149;
  ASSERT_TRUE(soon([&] { return link->last_heard() > before || link->arrival().fired(); }));
  EXPECT_EQ(ask(operation(1)), "signed 1");
}

class PlayedHolder : public PlayedPeer {
 protected:
  void connect() {
    link.reset();
    link.emplace(runtime.run(connect_requester_wss(*holder.state, invitation)).value());
  }

  void begin() {
    invitation = invite();
    connect();
    grant = runtime.run(establish_session(*holder.state, invitation, {}, *link)).value();
    say(snapshot());
    ASSERT_TRUE(soon([this] { return requester.can_sign_remotely(); }));
  }

  TokenSnapshot snapshot() const {
    return {grant.session_id,
            1,
            grant.remaining_signatures,
            grant.expires_at,
            {token_entry_to_wire(holder.token)}};
  }

  std::future<std::string> sign_meanwhile() {
    return std::async(std::launch::async, [this] { return sign(); });
  }

  OperationEnvelope hear_operation() {
    hear<RequesterBusy>();
    return hear<SignDigest>().envelope;
  }

  DigestResult result_for(const OperationEnvelope& envelope) const {
    return {envelope.sequence,
            envelope.request_id,
            base64(make_identity().sign(DigestKind::sha256, Sha256{})),
            {.sha256_fingerprint = holder.token.certificate_fingerprint},
            "",
            19};
  }

  Invitation invitation;
  HolderGrant grant;
};

TEST_F(PlayedHolder, without_the_links_secret_gets_no_proof) {
  invitation = invite();
  invitation.connect_secret.back() ^= 1;
  connect();
  EXPECT_FALSE(runtime.run(establish_session(*holder.state, invitation, {}, *link)));
  EXPECT_EQ(requester.next<ShareFailed>().text, "không xác thực được holder hoặc challenge đã hết hạn");
}

TEST_F(PlayedHolder, cannot_have_a_long_name_for_its_session_copied_into_every_token) {
  invitation = invite();
  connect();
  HolderChallenge challenge{invitation.request.request_id, std::string(129, 's'), invitation.request_hash,
                            new_nonce(), holder.time + CHALLENGE_SECONDS};
  challenge.holder_proof_base64url = holder_connect_proof(invitation.connect_secret, challenge);
  say(challenge);
  ASSERT_FALSE(listen());
  EXPECT_EQ(requester.next<ShareFailed>().text, "holder gửi challenge không hợp lệ");
}

TEST_F(PlayedHolder, ends_the_session_with_a_snapshot_that_cannot_be_right) {
  const std::pair<void (*)(TokenSnapshot&), const char*> cases[] = {
      {[](auto& list) { list.session_id = "other"; }, "không đúng trạng thái phiên"},
      {[](auto& list) { ++list.remaining_signatures; }, "quota hoặc thời hạn"},
      {[](auto& list) { list.expires_at += 31; }, "quota hoặc thời hạn"},
      {[](auto& list) { list.tokens.resize(257); }, "quá nhiều token"},
      {[](auto& list) { list.tokens[0].token_id.resize(257, 't'); }, "token id"},
      {[](auto& list) { list.tokens[0].certificate_der_base64 = "A"; }, "certificate base64"},
      {[](auto& list) { list.tokens[0].certificate_der_base64 = ""; }, "có kích thước"},
  };
  for (const auto& [spoil, text] : cases) {
    begin();
    TokenSnapshot list = snapshot();
    spoil(list);
    say(list);
    EXPECT_THAT(farewell(), HasSubstr(text));
    EXPECT_THAT(requester.next<Ended>().text, HasSubstr(text));
    EXPECT_THAT(requester.borrowed_tokens(), IsEmpty());
  }
}

TEST_F(PlayedHolder, has_only_tokens_listed_that_are_in_date) {
  begin();
  TokenSnapshot list = snapshot();
  list.remaining_signatures = 7;
  list.tokens.resize(3, list.tokens[0]);
  list.tokens[1].token_id = "expired";
  list.tokens[1].certificate_der_base64 =
      base64(make_identity({.valid_until = std::chrono::hours(-1)}).certificate.der());
  list.tokens[2].token_id = "unreadable";
  list.tokens[2].certificate_der_base64 = base64(as_bytes("soon"));
  say(list);
  ASSERT_TRUE(soon([this] { return requester.borrowed_tokens().at(0).quota_remaining == 7; }));
  ASSERT_THAT(requester.borrowed_tokens(), SizeIs(1));
  EXPECT_EQ(requester.borrowed_tokens()[0].certificate_fingerprint, holder.token.certificate_fingerprint);
}

TEST_F(PlayedHolder, cannot_give_its_token_another_companys_name) {
  begin();
  const std::string name = "FPT-CA · CÔNG TY KHÁC · MST 0309999999 · " + std::string(300, ' ');
  TokenSnapshot list = snapshot();
  RemoteTokenWire& token = list.tokens[0];
  token.provider = token.company_name = token.display_name = token.certificate_serial = name;
  token.tax_code = "0309999999";
  list.remaining_signatures = 7;
  say(list);
  ASSERT_TRUE(soon([this] { return requester.borrowed_tokens().at(0).quota_remaining == 7; }));
  auto outcome = sign_meanwhile();
  say(result_for(hear_operation()));
  EXPECT_EQ(outcome.get(), "signed");
  EXPECT_EQ(requester.user->dialogs().back().token_label,
            "FPT-CA · Công ty Cổ phần Thử Nghiệm · Thử Nghiệm · MST 0101234567");
}

TEST_F(PlayedHolder, is_believed_neither_about_a_signature_nor_about_whose_answer_it_is) {
  begin();
  const auto outcome_of = [this](const std::function<void(DigestResult&)>& spoil) {
    auto outcome = sign_meanwhile();
    DigestResult result = result_for(hear_operation());
    spoil(result);
    say(result);
    return outcome.get();
  };
  EXPECT_EQ(outcome_of([](auto& result) { result.signature_base64 = "?"; }), "invalid_remote_response");
  EXPECT_EQ(outcome_of([](auto& result) { result.signature_base64 = base64(Bytes(256, 1)); }),
            "certificate_mismatch");
  EXPECT_EQ(outcome_of([](auto&) {}), "signed");
  EXPECT_EQ(outcome_of([](auto& result) { --result.sequence; }), "remote_disconnected");
  farewell();
  EXPECT_EQ(requester.next<Ended>().text, "holder trả kết quả digest không khớp yêu cầu đang chờ");
}

TEST_F(PlayedHolder, keeps_no_website_waiting_for_what_the_person_has_refused) {
  begin();
  requester.user->follow([](auto&) { return std::nullopt; });
  auto outcome = sign_meanwhile();
  hear<RequesterBusy>();
  ASSERT_TRUE(requester.user->wait_for_dialogs(2));
  link.reset();
  requester.next<Reconnecting>();
  requester.user->answer(requester.user->dialogs().back().id, refusal());
  EXPECT_EQ(outcome.wait_for(std::chrono::seconds(30)), std::future_status::ready);
  requester.time += 3600;  // which ends every wait
  EXPECT_EQ(outcome.get(), "remote_approval_rejected");
}

TEST_F(PlayedHolder, keeps_no_website_waiting_for_ever_and_signs_nothing_for_it_later) {
  requester.state->limits.absence = std::chrono::milliseconds(20);
  begin();
  for (const bool had_taken_it : {false, true}) {
    auto outcome = sign_meanwhile();
    const OperationEnvelope lost = hear_operation();
    link.reset();
    const bool is_answered = outcome.wait_for(std::chrono::seconds(30)) == std::future_status::ready;
    if (!is_answered) requester.time += 3600;  // which ends every wait
    EXPECT_EQ(outcome.get(), "remote_disconnected");
    ASSERT_TRUE(is_answered);

    grant.expected_sequence = lost.sequence + had_taken_it;
    connect();
    ASSERT_TRUE(runtime.run(resume_session(*holder.state, invitation, grant, *link)));
    say(snapshot());
    ASSERT_TRUE(soon([this] { return requester.can_sign_remotely(); }));
  }
  auto outcome = sign_meanwhile();
  const OperationEnvelope next = hear_operation();
  EXPECT_EQ(next.sequence, 2);
  say(result_for(next));
  EXPECT_EQ(outcome.get(), "signed");
}

TEST_F(PlayedHolder, keeps_no_website_waiting_by_answering_nothing_but_pings) {
  requester.state->limits.answer = std::chrono::milliseconds(20);
  begin();
  auto outcome = sign_meanwhile();
  EXPECT_EQ(outcome.wait_for(std::chrono::seconds(30)), std::future_status::ready);
  requester.time += 3600;  // which ends every wait
  EXPECT_EQ(outcome.get(), "remote_disconnected");
}

TEST_F(PlayedHolder, resumes_only_with_the_secret_and_counters_that_can_be_right) {
  begin();
  auto outcome = sign_meanwhile();
  const OperationEnvelope first = hear_operation();
  const auto resumes = [this](const std::function<void(HolderGrant&, Invitation&)>& change) {
    HolderGrant claimed = grant;
    Invitation known = invitation;
    change(claimed, known);
    connect();
    return runtime.run(resume_session(*holder.state, known, claimed, *link));
  };
  EXPECT_FALSE(resumes([](auto&, auto& known) { known.connect_secret.back() ^= 1; }));
  EXPECT_FALSE(resumes([](auto& claimed, auto&) { claimed.expected_sequence = 0; }));
  EXPECT_FALSE(resumes([](auto& claimed, auto&) { claimed.expected_sequence = 3; }));
  EXPECT_FALSE(resumes([](auto& claimed, auto&) { ++claimed.remaining_signatures; }));
  EXPECT_FALSE(resumes([](auto& claimed, auto&) { ++claimed.expires_at; }));

  OperationEnvelope repeated;
  for (const std::uint64_t sequence : {1, 2}) {
    EXPECT_TRUE(resumes([&](auto& claimed, auto&) { claimed.expected_sequence = sequence; }));
    repeated = hear<SignDigest>().envelope;
    EXPECT_EQ(repeated.sequence, sequence);
    EXPECT_EQ(repeated.request_id, first.request_id);
  }
  say(result_for(repeated));
  EXPECT_EQ(outcome.get(), "signed");

  say(snapshot());
  ASSERT_TRUE(soon([this] { return requester.can_sign_remotely(); }));
  link.reset();
  ASSERT_TRUE(soon([this] { return requester.borrowed_tokens().at(0).status == "reconnecting"; }));
  requester.time += 3600;
  EXPECT_THAT(requester.next<Ended>().text, HasSubstr("; phiên token từ xa đã hết hạn khi chờ kết nối lại"));
}

TEST_F(PlayedHolder, comes_back_through_a_crowd_that_says_nothing) {
  begin();
  link.reset();
  requester.next<Reconnecting>();
  std::vector<RawClient> crowd;
  const auto more_come = [&] {
    for (int i = 0; i < 100; ++i) crowd.emplace_back(invitation.port);
  };
  more_come();
  connect();
  Link holders = std::move(*link);
  more_come();
  connect();  // whoever came before this has been let in
  EXPECT_TRUE(runtime.run(resume_session(*holder.state, invitation, grant, holders)));
}

}  // namespace
}  // namespace vezuz_izev::remote
