#include <gmock/gmock.h>

#include <future>
#include <random>

#include "remote/link.hpp"
#include "signing/token_choice.hpp"
#include "tests/remote/cable.hpp"
#include "tests/support/paired_machines.hpp"
#include "tests/support/private_network.hpp"
#include "tests/support/raw_client.hpp"
#include "tests/support/sample_pdf.hpp"

// A real holder and a real requester, and what can happen to them.
namespace vezuz_izev::remote {
namespace {

using namespace testing;
using namespace share_event;
using namespace std::chrono_literals;
using ::testing::AnyOf;
using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::SizeIs;
using ::testing::StartsWith;

struct Surroundings {
  Cable cable;
  std::atomic<std::uint32_t> signatures_made = 0;
};

class Sharing : public ::testing::Test, protected Surroundings, protected PairedMachines {
 protected:
  Sharing() {
    holder.state->network.dial = cable.dial();
    holder.backend->when_signing = [this] { ++signatures_made; };
  }

  // Returns when the requester's person has the PIN dialog before them.
  std::future<std::string> sign_slowly(Caller who) {
    const std::size_t dialogs = requester.user->dialogs().size();
    requester.user->follow([](auto&) { return std::nullopt; });
    auto outcome = std::async(std::launch::async, [this, who] { return sign(who); });
    EXPECT_TRUE(requester.user->wait_for_dialogs(dialogs + 1));
    return outcome;
  }

  void type_the_pin() {
    requester.user->answer(requester.user->dialogs().back().id, approval(requester.PIN));
  }
  void approve_from_now_on() {
    requester.user->follow([](auto&) { return approval(SigningSetup::PIN); });
  }

  Result<PdfSigningResult> sign_document(std::size_t size, std::string name = "Tờ khai.pdf") {
    return runtime.run(sign_website_pdf(caller(), large_pdf(size), std::move(name)));
  }
  // "signed", or the error's code.
  std::future<std::string> sign_document_meanwhile(std::size_t size) {
    return std::async(std::launch::async, [this, size] {
      const auto document = sign_document(size);
      return document ? "signed" : document.error().code;
    });
  }

  bool holder_notices_silence() {
    return soon([this] {
      holder.link_time += 45;
      return holder.shared_machines().at(0).reconnection_attempt.has_value();
    });
  }
  bool requester_notices_silence() {
    return soon([this] {
      requester.link_time += 45;
      return requester.borrowed_tokens().at(0).status == "reconnecting";
    });
  }

  // Whether or not it keeps the old one. The holder's kernel may take 200 ms to acknowledge what it was sent.
  bool requester_looks_for_another_link() {
    return soon([this] {
      std::this_thread::sleep_for(250ms);
      const auto news = requester.state->board.take_events();
      if (!news.empty() && std::holds_alternative<Reconnecting>(news.back())) return true;
      requester.link_time += 45;
      return false;
    });
  }
};

TEST_F(Sharing, signs_digests_and_the_largest_document_until_the_quota_is_used) {
  pair(2);
  const TokenCertificateEntry token = requester.borrowed_tokens().at(0);
  EXPECT_EQ(token.certificate_der, holder.token.certificate_der);
  EXPECT_EQ(token.authentication_label, "PIN tạm của phiên chia sẻ");
  EXPECT_EQ(parse_rfc3339(token.active_until.value()), holder.service->clock() + 1h);

  EXPECT_EQ(sign(), "signed");
  const auto document = sign_document(25 << 20);
  ASSERT_TRUE(document) << document.error().message;
  EXPECT_GT(document->pdf.size(), 25 << 20);
  EXPECT_EQ(sign(), "no_eligible_token");

  EXPECT_EQ(holder.shared_machines().at(0).remaining_signatures, 0);
  EXPECT_THAT(holder.user->dialogs(), SizeIs(2));  // consent and PIN, and never again
  EXPECT_EQ(holder.user->dialogs().back().token_label, token_label(*holder.service, holder.token));
  EXPECT_THAT(*requester.user->dialogs().back().content, HasSubstr("ký PDF từ xa"));
  for (const std::size_t signature : {1, 2})
    EXPECT_EQ(requester.user->dialogs().at(signature).token_label, token_label(*requester.service, token));
  EXPECT_THAT(requester.user->dialogs(), Each(::testing::Field(&ConfirmationRequest::asker_is_known, true)));
  const SigningRequestRecord row = holder.service->store->list_recent_requests(1).value().at(0);
  EXPECT_EQ(row.origin, SHARED_ORIGIN);
  EXPECT_EQ(row.description, "Remote sign PDF Tờ khai.pdf");
  EXPECT_EQ(row.state, SigningRequestState::succeeded);
}

TEST_F(Sharing, finishes_a_document_while_strangers_have_theirs_read) {
  pair();
  std::promise<void> may_end;
  requester.user->follow([&](auto&) {
    runtime.spawn(run_blocking([ended = may_end.get_future().share()] { ended.wait(); }));
    return approval(SigningSetup::PIN);
  });
  auto document = sign_document_meanwhile(2000);
  EXPECT_EQ(document.wait_for(1min), std::future_status::ready);
  may_end.set_value();
  EXPECT_EQ(document.get(), "signed");
}

Task<bool> is_known_after_signing(Caller caller) {
  const auto signature = co_await sign_digest(std::move(caller), base64(Sha256{}));
  const bool is_known = signature && is_trusted(co_await asio::this_coro::executor);
  co_return is_known;
}

TEST_F(Sharing, keeps_a_page_apart_from_strangers_once_the_person_has_agreed) {
  pair();
  EXPECT_TRUE(runtime.run(is_known_after_signing(caller())));
}

TEST_F(Sharing, signs_no_document_while_the_holder_signs_one_but_a_strangers) {
  pair();
  for (const bool is_known : {true, false}) {
    const auto other = PdfSigningLock::take({.service = holder.service}, is_known);
    const auto document = sign_document(2000);
    EXPECT_EQ(document ? "signed" : document.error().code, is_known ? "token_busy" : "signed");
  }
}

TEST_F(Sharing, puts_only_the_beginning_of_a_long_file_name_into_the_history) {
  pair();
  std::string name, beginning;
  for (int i = 0; i < 300; ++i) (i < 255 ? beginning : name) += "ệ";
  ASSERT_TRUE(sign_document(2000, beginning + name));
  const SigningRequestRecord row = holder.service->store->list_recent_requests(1).value().at(0);
  EXPECT_EQ(row.description, "Remote sign PDF " + beginning);
  EXPECT_LT(row.result_json->size(), 1000);
}

TEST_F(Sharing, asks_for_the_temporary_pin_each_time_and_goes_on_after_a_wrong_one) {
  pair();
  const std::pair<ScriptedUser::Script, const char*> cases[] = {
      {[](auto&) { return refusal(); }, "remote_approval_rejected"},
      {[](auto&) { return approval(); }, "remote_approval_invalid"},
      {[](auto&) { return approval(SigningSetup::PIN.substr(0, 4)); }, "remote_approval_incorrect_pin"},
      {[](auto&) { return approval(SigningSetup::PIN); }, "signed"},
  };
  for (const auto& [person, outcome] : cases) {
    requester.user->follow(person);
    EXPECT_EQ(sign(), outcome);
  }
  requester.user->close_window();
  EXPECT_EQ(sign(), "remote_approval_unavailable");
  EXPECT_EQ(signatures_made, 1);
}

TEST_F(Sharing, makes_every_signature_once_however_often_the_link_is_cut) {
  constexpr std::uint32_t QUOTA = 10000;
  pair(QUOTA);
  const auto seed = std::random_device()();
  SCOPED_TRACE(seed);
  std::mt19937 chance(seed);

  // An operation is four pieces and a resume some ten, so that cuts fall into every step of both.
  std::jthread saboteur([&](const std::stop_token& stop) {
    while (cable.cuts() < 1000 && !stop.stop_requested()) {
      const int cuts = cable.cuts();
      cable.cut_after(std::uniform_int_distribution(0, 24)(chance));
      soon([&] { return cable.cuts() > cuts || stop.stop_requested(); });
    }
  });
  std::uint32_t received = 0;
  while (cable.cuts() < 1000) {
    ASSERT_TRUE(soon([&] { return requester.can_sign_remotely(); }));
    const std::string outcome = sign();
    ASSERT_THAT(outcome, AnyOf("signed", "no_eligible_token", "remote_reconnecting", "remote_disconnected"));
    received += outcome == "signed";
    ASSERT_EQ(signatures_made, received);
  }

  ASSERT_TRUE(soon([&] { return requester.can_sign_remotely(); }));
  EXPECT_GT(received, 100);
  EXPECT_EQ(requester.borrowed_tokens().at(0).quota_remaining, QUOTA - received);
  EXPECT_EQ(holder.shared_machines().at(0).remaining_signatures, QUOTA - received);
  EXPECT_THAT(holder.service->store->list_recent_requests(QUOTA).value(), SizeIs(received));
}

TEST_F(Sharing, hears_the_holder_while_the_person_takes_their_time) {
  pair();
  auto outcome = sign_slowly(caller());
  share_another_token("2");
  ASSERT_TRUE(soon([&] { return requester.borrowed_tokens().size() == 2; }));

  cable.cut_after(0);
  holder.link_time += 15;  // for a ping, which is lost
  requester.next<Reconnecting>();
  requester.next<Connected>();
  type_the_pin();
  EXPECT_EQ(outcome.get(), "signed");
}

TEST_F(Sharing, spends_nothing_on_a_caller_that_has_gone) {
  pair();
  const Caller first = caller(), second = caller(), third = caller();
  auto in_the_dialog = sign_slowly(first);
  auto in_the_queue = std::async(std::launch::async, [&] { return sign(second); });
  ASSERT_TRUE(soon([&] { return requester.service->store->list_recent_requests(9)->size() == 2; }));
  second.cancellation->fire();
  first.cancellation->fire();
  EXPECT_EQ(in_the_dialog.get(), "request_cancelled");
  EXPECT_EQ(in_the_queue.get(), "request_cancelled");
  EXPECT_TRUE(soon([&] { return requester.user->open_dialogs() == 0; }));

  requester.user->follow([&](auto&) {
    third.cancellation->fire();
    return approval(requester.PIN);
  });
  EXPECT_EQ(sign(third), "request_cancelled");

  approve_from_now_on();
  EXPECT_EQ(sign(), "signed");
  EXPECT_EQ(signatures_made, 1);
  EXPECT_THAT(requester.user->dialogs(), SizeIs(4));  // the set-up, and none for the second
}

TEST_F(Sharing, takes_one_operation_at_a_time) {
  pair();
  std::promise<void> token_may_answer;
  holder.backend->when_signing = [this, may = token_may_answer.get_future().share()] {
    ++signatures_made;
    may.wait();
  };
  auto first = std::async(std::launch::async, [this] { return sign(); });
  EXPECT_TRUE(soon([&] { return signatures_made == 1; }));
  EXPECT_EQ(sign(), "remote_busy");
  token_may_answer.set_value();
  EXPECT_EQ(first.get(), "signed");
}

TEST_F(Sharing, a_message_that_is_too_large_either_way_fails_its_request_only) {
  pair();
  Caller talkative = caller();
  talkative.description = std::string(REMOTE_MESSAGE_MAX_BYTES, 'x');
  EXPECT_EQ(sign(talkative), MESSAGE_TOO_LARGE);
  holder.backend->tamper = [](auto& signatures) {
    signatures.front().algorithm.resize(REMOTE_MESSAGE_MAX_BYTES, 'x');
  };
  EXPECT_EQ(sign(), MESSAGE_TOO_LARGE);
  holder.backend->tamper = nullptr;
  EXPECT_EQ(sign(), "signed");
  EXPECT_EQ(requester.borrowed_tokens().at(0).quota_remaining, 18);
}

TEST_F(Sharing, works_with_any_difference_of_clocks_that_pairs) {
  for (const int lead : {-30, -6, 5}) {
    holder.time = requester.time + lead;
    pair();
    ASSERT_TRUE(soon([&] { return requester.borrowed_tokens().size() == 1; }));
    EXPECT_EQ(sign(), "signed") << lead;
    holder.state->board.request_share_disconnect(holder.shared_machines().at(0).key);
    requester.next<Ended>();
    holder.next<Ended>();
  }
  holder.time = requester.time - 31;
  ASSERT_TRUE(accept(invite()));
  EXPECT_EQ(requester.next<ShareFailed>().text, "không xác thực được holder hoặc challenge đã hết hạn");
}

TEST_F(Sharing, keeps_its_time_when_somebody_sets_a_clock) {
  pair();
  holder.clock_set_by = -7200;
  EXPECT_EQ(sign(), "signed");
  EXPECT_EQ(holder.shared_machines().at(0).expires_at, holder.time - 7200 + 3600);
  requester.clock_set_by = 7200;
  EXPECT_EQ(sign(), "signed");
  EXPECT_THAT(requester.borrowed_tokens(), SizeIs(1));

  holder.time += 3600;
  EXPECT_EQ(holder.next<Ended>().text, "Phiên token từ xa đã kết thúc");
}

TEST_F(Sharing, ends_on_both_machines_when_its_time_is_over) {
  pair();
  auto outcome = sign_slowly(caller());
  requester.time += 3600;
  EXPECT_EQ(outcome.get(), "remote_grant_expired");
  EXPECT_EQ(requester.next<Ended>().text, "Phiên chia sẻ đã hết hạn");
  EXPECT_EQ(holder.next<Ended>().text, "Phiên chia sẻ đã hết hạn");
  EXPECT_TRUE(soon([&] { return requester.user->open_dialogs() == 0; }));

  holder.time = requester.time.load();
  approve_from_now_on();
  pair();
  holder.time += 3600;
  EXPECT_THAT(holder.shared_machines(), IsEmpty());
  EXPECT_EQ(holder.next<Ended>().text, "Phiên token từ xa đã kết thúc");
  EXPECT_EQ(requester.next<Ended>().text, "Phiên chia sẻ đã hết hạn");
  EXPECT_THAT(requester.borrowed_tokens(), IsEmpty());
}

TEST_F(Sharing, signs_nothing_between_its_end_and_the_holders_next_look_at_the_clock) {
  holder.state->limits.look_around = 1h;
  start_share_request(requester.state, {{SHARED_ORIGIN}, 60, 1}).value();
  accept(loopback_invitation(requester.next<LinkReady>().link, requester.time)).value();
  ASSERT_TRUE(soon([this] { return requester.can_sign_remotely(); }));
  requester.user->follow([this](auto&) {
    holder.time += 60;
    return approval(requester.PIN);
  });
  EXPECT_EQ(sign(), "remote_disconnected");
  EXPECT_EQ(requester.next<Ended>().text, "Phiên chia sẻ đã hết hạn");
  EXPECT_EQ(signatures_made, 0);
}

TEST_F(Sharing, the_holder_gives_up_a_link_on_which_its_answer_is_not_read) {
  pair();
  holder.backend->when_signing = [this] { cable.stall(); };
  auto document = sign_document_meanwhile(12 << 20);
  ASSERT_TRUE(soon([&] { return holder.shared_machines().at(0).remaining_signatures == 19; }));
  EXPECT_TRUE(holder_notices_silence());
  requester.time += 3600;
  EXPECT_EQ(document.get(), "remote_grant_expired");
}

TEST_F(Sharing, the_holders_person_ends_it_although_nobody_reads_the_document_on_its_way) {
  holder.state->limits.last_words = 10ms;
  pair();
  holder.backend->when_signing = [this] { cable.stall(); };
  auto document = sign_document_meanwhile(12 << 20);
  ASSERT_TRUE(soon([&] { return holder.shared_machines().at(0).remaining_signatures == 19; }));

  EXPECT_TRUE(holder.state->board.request_share_disconnect(holder.shared_machines().at(0).key));
  EXPECT_THAT(holder.next<Ended>().text, StartsWith("Máy giữ USB Token đã ngắt kết nối chia sẻ với "));
  EXPECT_THAT(holder.shared_machines(), IsEmpty());
  requester.time += 3600;
  EXPECT_EQ(document.get(), "remote_grant_expired");
}

TEST_F(Sharing, a_link_that_falls_silent_is_replaced) {
  pair();
  ASSERT_EQ(sign(), "signed");  // the requester is no longer busy with that
  cable.stall();
  EXPECT_TRUE(requester_notices_silence());
  EXPECT_TRUE(holder_notices_silence());
  EXPECT_TRUE(soon([&] { return sign() == "signed"; }));
}

TEST_F(Sharing, goes_on_with_a_holder_that_was_silent_while_its_token_signed) {
  requester.state->limits.absence = 1h * 24 * 365;  // time moves on until the silence is noticed
  pair();
  holder.backend->when_signing = [this] {
    ++signatures_made;
    cable.hold(true);
    EXPECT_TRUE(requester_looks_for_another_link());
    cable.hold(false);
  };
  EXPECT_EQ(sign(), "signed");
  EXPECT_EQ(cable.connections(), 1);
  EXPECT_TRUE(requester.can_sign_remotely());

  holder.backend->when_signing = [this] {
    ++signatures_made;
    cable.stall();
    EXPECT_TRUE(requester_looks_for_another_link());
  };
  auto outcome = std::async(std::launch::async, [this] { return sign(); });
  ASSERT_TRUE(soon([&] { return signatures_made == 2; }));
  EXPECT_TRUE(holder_notices_silence());
  EXPECT_EQ(outcome.get(), "signed");
  EXPECT_EQ(cable.connections(), 2);
  EXPECT_EQ(signatures_made, 2);
}

TEST_F(Sharing, gives_up_a_holder_that_stays_silent) {
  requester.state->limits.absence = requester.state->limits.silence;  // the rest would pass in real time
  pair();
  holder.backend->when_signing = [this] {
    cable.stall();
    ++signatures_made;
  };
  auto outcome = std::async(std::launch::async, [this] { return sign(); });
  ASSERT_TRUE(soon([&] { return signatures_made == 1; }));
  EXPECT_TRUE(requester_notices_silence());
  EXPECT_EQ(outcome.get(), "remote_disconnected");
}

struct OwnNetwork {
  const bool is_there = enter_private_network();
};
class SharingInOwnNetwork : protected OwnNetwork, public Sharing {};

// After a long break the kernel would be slow to try the old one again.
TEST_F(SharingInOwnNetwork, goes_on_by_a_new_link_when_the_line_is_back) {
  if (!is_there) GTEST_SKIP() << "no private network here";
  requester.state->limits.absence = 1h * 24 * 365;
  pair();
  requester.user->follow([](auto&) {
    EXPECT_EQ(std::system("ip link set lo down"), 0);
    return approval(SigningSetup::PIN);
  });
  auto outcome = std::async(std::launch::async, [this] { return sign(); });
  EXPECT_TRUE(requester.user->wait_for_dialogs(2));
  EXPECT_TRUE(requester_looks_for_another_link());
  EXPECT_EQ(requester.borrowed_tokens().at(0).status, "reconnecting") << "the old one was kept";
  EXPECT_EQ(std::system("ip link set lo up"), 0);
  EXPECT_TRUE(holder_notices_silence());
  EXPECT_EQ(outcome.get(), "signed");
}

TEST_F(Sharing, hears_the_other_machine_behind_a_large_document_on_a_slow_line) {
  for (Machine* machine : {&holder, &requester})
    machine->state->limits.clock = [this] { return cable.time(); };
  pair();
  cable.slow_down();
  const SteadyTime before = cable.time();
  auto document = sign_document_meanwhile(12 << 20);
  ASSERT_TRUE(soon([&] { return cable.time() > before + 2s; }));       // it is on its way
  for (const char* name : {"2", "3", "4"}) share_another_token(name);  // which nobody reads till then
  soon([&] { return cable.connections() > 1 || document.wait_for(0s) == std::future_status::ready; });
  EXPECT_EQ(cable.connections(), 1);
  if (cable.connections() > 1) requester.time += 3600;  // ends every wait
  EXPECT_EQ(document.get(), "signed");
}

TEST_F(Sharing, signs_a_large_document_although_the_holder_loses_its_network_meanwhile) {
  requester.state->limits.absence = 1h * 24 * 365;  // time moves on until the silence is noticed
  pair();
  std::atomic<bool> is_lost = false;
  requester.user->follow([&](auto&) {
    cable.stall();
    is_lost = true;
    return approval(requester.PIN);
  });
  auto document = sign_document_meanwhile(12 << 20);
  ASSERT_TRUE(soon([&] { return is_lost.load(); }));
  EXPECT_TRUE(requester_notices_silence());
  EXPECT_TRUE(holder_notices_silence());
  EXPECT_EQ(document.get(), "signed");
}

TEST_F(Sharing, a_new_link_replaces_the_share_which_then_says_nothing_more) {
  pair();
  auto outcome = sign_slowly(caller());
  requester.events.clear();
  ASSERT_TRUE(start_share_request(requester.state, {{SHARED_ORIGIN}, 60, 1}));
  EXPECT_EQ(outcome.get(), "remote_disconnected");
  EXPECT_TRUE(soon([&] { return requester.borrowed_tokens().empty(); }));

  EXPECT_EQ(holder.next<Ended>().text, "Phiên token từ xa đã kết thúc");
  const auto events = requester.state->board.take_events();
  ASSERT_THAT(events, SizeIs(1));
  EXPECT_EQ(std::get<Ended>(events[0]).text, "Phiên ghép nối trước đã được dừng để tạo phiên mới");
}

TEST(Quitting, either_machine_tells_the_other) {
  const auto quit = [](PairedMachines& machines, Machine& machine) {
    machines.pair();
    std::make_unique<PairingReady>(machine.state, machines.runtime.executor()).reset();
    machines.runtime.run(shares_to_end(machine.state));
  };
  PairedMachines first, second;
  quit(first, first.holder);
  EXPECT_THAT(first.requester.next<Ended>().text,
              StartsWith("Máy giữ USB Token đã ngắt kết nối chia sẻ với "));
  quit(second, second.requester);
  EXPECT_EQ(second.holder.next<Ended>().text, "Phiên token từ xa đã kết thúc");
}

TEST_F(Sharing, a_link_that_has_served_is_not_put_to_the_person_again) {
  const Invitation invitation = invite();
  accept(invitation).value();
  holder.next<Connected>();
  EXPECT_TRUE(accept(invitation)) << "it is being served";
  holder.state->board.request_share_disconnect(holder.shared_machines().at(0).key);
  holder.next<Ended>();
  EXPECT_EQ(accept(invitation).error().message, "link ghép nối này đã được dùng; hãy xin một link mới");
  EXPECT_THAT(holder.user->dialogs(), SizeIs(2));
}

TEST_F(Sharing, does_not_begin_with_another_server_or_with_tokens_that_changed) {
  const Bytes other_certificate = invite().tls_certificate;
  Invitation invitation = invite();
  invitation.tls_certificate = other_certificate;
  ASSERT_TRUE(accept(invitation));
  EXPECT_THAT(holder.next<Ended>().text, StartsWith("requester không khớp TLS pin: "));
  EXPECT_THAT(requester.next<ShareFailed>().text, StartsWith("holder không vượt qua TLS pinning: "));

  holder.user->follow([this](const ConfirmationRequest& request) {
    if (request.pin_required) invalidate_token_registry(holder.service->tokens);
    return approval(holder.PIN);
  });
  ASSERT_TRUE(accept(invite()));
  EXPECT_THAT(holder.next<Ended>().text,
              EndsWith("(remote_pin_state_changed): USB Token đã thay đổi trong lúc xác nhận chia sẻ"));
  EXPECT_THAT(holder.service->tokens.pin_cache.entries, IsEmpty());
}

TEST_F(Sharing, a_request_that_cannot_become_a_link_says_why) {
  const auto failure_of = [this](ShareRequestInput input) {
    start_share_request(requester.state, std::move(input)).value();
    return requester.next<ShareFailed>().text;
  };
  EXPECT_EQ(failure_of({{}, 60, 1}), "origin, thời gian hoặc quota không hợp lệ");
  EXPECT_EQ(failure_of({{"a b"}, 0, 1}), "Origin không hợp lệ: a b");
  EXPECT_EQ(failure_of({{"https://a.vn/?"}, 60, 1}),
            "Origin phải ở dạng scheme://host[:port]: https://a.vn/?");
  EXPECT_EQ(failure_of({{"https://a.vn", "https://A.vn:443/"}, 60, 1}),
            "Origin bị trùng sau khi chuẩn hóa: https://a.vn");
  EXPECT_THAT(requester.user->dialogs(), IsEmpty());

  const std::uint16_t port = invite().port;
  requester.time += 600;
  EXPECT_EQ(requester.next<ShareFailed>().text, "link kết nối token từ xa đã hết hạn");
  EXPECT_FALSE(RawClient(port).connected());

  requester.user->follow([](auto&) { return refusal(); });
  EXPECT_EQ(failure_of({{SHARED_ORIGIN}, 60, 1}), "đã hủy thiết lập PIN tạm cho phiên chia sẻ");
  requester.user->follow([](auto&) { return std::nullopt; });
  requester.service->confirmation_timeout = 1ms;
  EXPECT_EQ(failure_of({{SHARED_ORIGIN}, 60, 1}), "đã hết thời gian thiết lập PIN tạm cho phiên chia sẻ");
  EXPECT_EQ(requester.user->open_dialogs(), 0);
  EXPECT_EQ(start_share_request(holder.state, {}).error().message,
            "dịch vụ ghép nối localhost:20002 chưa sẵn sàng");
}

TEST_F(Sharing, every_site_on_offer_makes_a_link_that_a_holder_takes_and_its_maker_knows_again) {
  ShareRequestInput input{.duration_seconds = 28800, .max_signatures = 10000};
  for (const ShareableSite& site : shareable_sites()) input.origins.push_back(site.origin_pattern);
  ASSERT_TRUE(start_share_request(requester.state, input));
  const std::string link = requester.next<LinkReady>().link;
  EXPECT_THAT(link, StartsWith("http://127.0.0.1:20002/pair?request="));

  const Invitation invitation = loopback_invitation(link, holder.time);
  EXPECT_EQ(invitation.request.origins, input.origins);
  EXPECT_TRUE(requester.state->issued_links.contain(invitation.request_hash, requester.time));
}

}  // namespace
}  // namespace vezuz_izev::remote
