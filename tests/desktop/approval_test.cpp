#include <fmt/format.h>
#include <gmock/gmock.h>

#include "desktop/approval_queue.hpp"
#include "tests/desktop/outcome.hpp"

namespace vezuz_izev {
namespace {

using enum ConfirmationKind;
using namespace std::chrono_literals;

const std::vector<ConfirmationChoice> THREE_CERTIFICATES = {{"a", "An"}, {"b", "Bình"}, {"c", "Chi"}};

TEST(LineEditor, takes_sixteen_characters_and_edits_between_them) {
  LineEditor pin(LONGEST_PIN);
  pin.type("12345678901234567890\n");
  EXPECT_EQ(pin.length(), 16);
  pin.edit({EditKey::home});
  pin.edit({EditKey::right});
  pin.edit({EditKey::remove});
  pin.type("ộ");
  pin.edit({EditKey::right, true});
  pin.edit({EditKey::right, true});
  pin.type("x");
  pin.edit({EditKey::end});
  pin.edit({EditKey::backspace});
  EXPECT_EQ(pin.take().view(), "1ộx56789012345");
}

TEST(LineEditor, keeps_no_trace_of_what_was_deleted) {
  LineEditor pin(LONGEST_PIN);
  for (int i = 0; i < 17; ++i) pin.type("😀");
  EXPECT_EQ(pin.length(), 16);
  pin.edit({EditKey::select_all});
  pin.type("1234");
  const SecretText text = pin.take();
  const std::string_view whole_block(&text.view().front(), SecretText::PIN_CAPACITY);
  EXPECT_EQ(whole_block, "1234" + std::string(60, '\0')) << "deleted characters are still in memory";
}

TEST(Approval, words_each_kind_by_what_it_asks_for) {
  struct Case {
    ConfirmationRequest request;
    std::string_view heading, accept;
  };
  for (const auto& [request, heading, accept] : {
           Case{{.choices = THREE_CERTIFICATES, .pin_required = true}, "XÁC NHẬN KÝ SỐ", "ĐỒNG Ý KÝ"},
           Case{{.choices = THREE_CERTIFICATES}, "CHỌN TOKEN KÝ SỐ", "ĐỒNG Ý CHỌN"},
           Case{{}, "XÁC NHẬN KẾT NỐI", "ĐỒNG Ý"},
           Case{{.kind = pkcs11_signing}, "XÁC NHẬN KÝ QUA PKCS#11", "ĐỒNG Ý KÝ"},
           Case{{.pin_required = true, .kind = remote_pin_save}, "LƯU PIN CHO CHIA SẺ TỪ XA", "LƯU PIN"},
       }) {
    EXPECT_EQ(approval_heading(request).title, heading);
    EXPECT_EQ(accept_label(request), accept);
  }
}

TEST(Approval, shows_the_program_that_a_provider_reports) {
  const std::string path = "/opt/" + std::string(200, 'x') + "/program";
  const ConfirmationRequest request{.website = "Writer",
                                    .executable_path = path,
                                    .token_label = "",
                                    .content = "Text",
                                    .kind = pkcs11_signing};
  const auto rows = request_details(request);
  ASSERT_EQ(rows.size(), 2) << "rows without a value are left out";
  EXPECT_EQ(rows[0].label, "Ứng dụng (provider báo cáo)");
  EXPECT_EQ(rows[1].text, path);
  EXPECT_EQ(request_details({.website = "https://a.vn", .executable_path = path}).size(), 1);
}

class Approvals : public testing::Test {
 protected:
  using Answer = OneShot<ConfirmationAnswer>;

  Answer::Receiver ask(ConfirmationRequest request) {
    auto [sender, receiver] = Answer::make();
    approvals.accept({std::move(request), std::move(sender)});
    calls_person = approvals.let_in();
    return std::move(receiver);
  }
  Answer::Receiver ask(const std::string& website, bool is_known) {
    return ask({.website = website, .asker_is_known = is_known});
  }
  void answer(bool approved) {
    approvals.finish_current_confirmation(approved);
    calls_person = approvals.let_in();
  }
  std::string shown() {
    return approvals.current() ? approvals.current()->request.website.value_or("") : "none";
  }
  void pass(std::chrono::milliseconds time) {
    now += time;
    calls_person = approvals.let_in();
  }

  SteadyTime now;
  ApprovalQueue approvals{[this] { return now; }};
  bool calls_person = false;
};

TEST_F(Approvals, tell_the_timestamp_of_a_document_even_when_refused) {
  const ConfirmationRequest pdf{.kind = pdf_signing, .asker_is_known = true};
  setenv("VEZUZ_IZEV_TSA_URL", "http://tsa.example", 1);
  auto with = ask(pdf);
  answer(false);
  auto without = ask(pdf);
  approvals.current()->timestamp = false;
  answer(true);
  setenv("VEZUZ_IZEV_TSA_URL", "  ", 1);
  auto unconfigured = ask(pdf);
  answer(true);
  auto no_document = ask({.asker_is_known = true});
  answer(true);
  unsetenv("VEZUZ_IZEV_TSA_URL");
  EXPECT_EQ(outcome(with), "refused with timestamp");
  EXPECT_EQ(outcome(without), "approved without timestamp");
  EXPECT_EQ(outcome(unconfigured), "approved without timestamp");
  EXPECT_EQ(outcome(no_document), "approved");
}

TEST_F(Approvals, wait_in_line_and_never_more_than_64) {
  std::map<int, Answer::Receiver> receivers;
  for (int i = 0; i < 64; ++i) receivers.emplace(i, ask({.id = std::to_string(i), .asker_is_known = true}));
  auto one_too_many = ask({});
  EXPECT_EQ(outcome(one_too_many), "unanswered");

  approvals.dismiss_confirmation_by_id("2");
  EXPECT_EQ(outcome(receivers.at(2)), "refused");
  receivers.erase(1);  // that requester has gone
  approvals.drop_abandoned();
  EXPECT_EQ(approvals.size(), 62);
  answer(true);
  EXPECT_EQ(approvals.current()->request.id, "3");
  approvals.refuse_all();
  EXPECT_EQ(outcome(receivers.at(63)), "refused");
}

TEST_F(Approvals, of_askers_we_know_stand_before_any_number_of_strangers) {
  std::vector<Answer::Receiver> strangers;
  for (int i = 0; i < 64; ++i) strangers.push_back(ask("stranger", false));
  approvals.current()->is_begun = true;
  std::vector<Answer::Receiver> known;
  for (const char* const website : {"first", "second"}) known.push_back(ask(website, true));
  EXPECT_TRUE(calls_person);
  EXPECT_EQ(approvals.size(), 64);
  EXPECT_EQ(outcome(strangers.back()), "unanswered") << "it has made room";

  std::vector<std::string> order;
  for (int i = 0; i < 4; ++i, answer(false), pass(10s)) order.push_back(shown());
  EXPECT_THAT(order, testing::ElementsAre("stranger", "first", "second", "stranger"));
}

TEST_F(Approvals, of_askers_we_know_take_the_place_of_a_strangers_that_nobody_has_touched) {
  auto stranger = ask("stranger", false);
  pass(20s);
  auto known = ask("known", true);
  EXPECT_TRUE(calls_person);
  EXPECT_EQ(shown(), "known");
  auto also_known = ask("also known", true);
  EXPECT_EQ(shown(), "known");
  answer(false);
  EXPECT_EQ(shown(), "also known");
  answer(false);
  EXPECT_EQ(outcome(stranger), "open");
  EXPECT_EQ(shown(), "none");
  pass(10s);
  EXPECT_EQ(shown(), "stranger");
}

TEST_F(Approvals, of_strangers_that_made_room_do_not_come_back_at_once) {
  auto stranger = ask("stranger", false);
  pass(20s);
  auto known = ask({.id = "known", .website = "known", .asker_is_known = true});
  approvals.dismiss_confirmation_by_id("known");
  pass(9s);
  EXPECT_EQ(shown(), "none");
  pass(1s);
  EXPECT_EQ(shown(), "stranger");
}

TEST_F(Approvals, of_strangers_call_the_person_once_in_ten_seconds) {
  auto first = ask("first", false);
  EXPECT_TRUE(calls_person);
  auto second = ask("second", false);
  EXPECT_FALSE(calls_person);
  EXPECT_EQ(approvals.next_time(), now + 10s);
  pass(10s);
  EXPECT_TRUE(calls_person) << "the dialog on screen may have been forgotten";
  pass(1s);
  EXPECT_FALSE(calls_person);
}

// Who turns to the browser between two documents of a list would else have the window come after them.
TEST_F(Approvals, call_the_person_when_they_first_may_come_and_when_they_come_on_screen) {
  const ConfirmationRequest document{.website = "list", .asker_is_known = true};
  auto first = ask(document), second = ask(document), third = ask(document);
  auto order = ask("portal", true);
  EXPECT_TRUE(calls_person) << "it was ordered just now";
  for (int documents = 0; documents < 2; ++documents) {
    answer(true);
    EXPECT_TRUE(calls_person) << "the next document is there";
    pass(3s);
    EXPECT_FALSE(calls_person) << "the order might come now, but not before the document";
  }
  answer(false);
  EXPECT_EQ(shown(), "portal");
  EXPECT_TRUE(calls_person);
}

// Who has just answered takes the next dialog for more of the same.
TEST_F(Approvals, of_other_websites_wait_after_each_answer) {
  const ConfirmationRequest page{.website = "page", .asker_is_known = true}, stranger{.website = "stranger"},
      link{.website = "portal", .kind = remote_pairing},
      program{.website = "program", .kind = pkcs11_signing, .asker_is_known = true},
      own_question{.kind = remote_pin_save, .asker_is_known = true},
      same_website{.website = "portal", .asker_is_known = true},
      same_website_elsewhere{.website = "portal"};  // in a tab that nobody has agreed to yet
  struct Case {
    const char* who;
    ConfirmationRequest request;
    std::chrono::seconds after_yes, after_refusal;
  };
  for (const auto& [who, request, after_yes, after_refusal] :
       {Case{"page", page, 3s, 0s}, Case{"stranger", stranger, 10s, 10s}, Case{"link", link, 10s, 10s},
        Case{"program", program, 0s, 0s}, Case{"own question", own_question, 0s, 0s},
        Case{"same website", same_website, 0s, 0s},
        Case{"same website elsewhere", same_website_elsewhere, 0s, 10s}})
    for (const bool approved : {true, false}) {
      SCOPED_TRACE(fmt::format("{}, after {}", who, approved ? "a yes" : "a refusal"));
      pass(10s);
      auto portal = ask("portal", true), next = ask(request);
      answer(approved);
      if (const auto wait = approved ? after_yes : after_refusal; wait > 0s) {
        EXPECT_EQ(approvals.next_time(), now + wait);
        pass(wait - 1ms);
        EXPECT_FALSE(approvals.current());
        pass(1ms);
        EXPECT_TRUE(calls_person);
      }
      ASSERT_TRUE(approvals.current());
      answer(false);
    }
}

// Neither a page that sends its documents one by one nor one that has sent all of them before keeps others
// away, also when the person orders again and again because nothing comes.
TEST_F(Approvals, of_a_page_that_we_know_wait_half_a_minute_at_most_for_anothers_list) {
  const ConfirmationRequest document{.website = "list", .pin_required = true, .asker_is_known = true},
      order{.id = "order", .website = "portal", .pin_required = true, .asker_is_known = true};
  for (const int sent_before : {1, 40}) {
    SCOPED_TRACE(sent_before);
    std::vector<Answer::Receiver> receivers;
    for (int i = 0; i < sent_before; ++i) receivers.push_back(ask(document));
    receivers.push_back(ask(order));
    pass(1min);  // the person reads the first document
    const SteadyTime begin = now;
    for (int documents = 1; shown() == "list" && now - begin < 1min; pass(2s)) {
      approvals.dismiss_confirmation_by_id(order.id);
      for (const ConfirmationRequest& next : {document, order}) receivers.push_back(ask(next));
      answer(sent_before == 1 || ++documents % 4 > 0);
    }
    EXPECT_EQ(now - begin, 32s);
    pass(1s);
    EXPECT_EQ(shown(), "portal");
    answer(true);
    EXPECT_EQ(shown(), "none");
    pass(3s);
    EXPECT_EQ(shown(), "list");
    approvals.refuse_all();
    pass(10s);
  }
}

TEST_F(Approvals, of_pages_that_we_know_do_not_wait_for_the_list_of_a_program_that_uses_the_module) {
  const ConfirmationRequest program{.website = "program", .kind = pkcs11_signing, .asker_is_known = true};
  auto first = ask(program), portal = ask("portal", true), second = ask(program);
  answer(true);
  EXPECT_EQ(shown(), "portal");
  answer(true);
  EXPECT_EQ(shown(), "program");
  auto next_document = ask("portal", true);
  answer(true);
  EXPECT_EQ(shown(), "portal") << "the program has ended the portal's list";
}

// Who has chosen a token, or agreed that a program may sign with a shared one, types the PIN next.
TEST_F(Approvals, of_other_pages_never_come_between_a_yes_and_the_pin_that_follows_it) {
  const ConfirmationRequest choice{.choices = THREE_CERTIFICATES, .website = "list", .asker_is_known = true},
      pin{.website = "list", .pin_required = true, .asker_is_known = true},
      program{.website = "program", .pin_follows_as = "list", .kind = pkcs11_signing, .asker_is_known = true};
  for (const ConfirmationRequest& question : {choice, program}) {
    std::vector<Answer::Receiver> receivers;
    receivers.push_back(ask(question));
    receivers.push_back(ask("portal", true));
    for (const SteadyTime begin = now; now - begin < 35s; pass(1s)) {
      ASSERT_EQ(shown(), question.website);
      answer(true);
      pass(1s);
      EXPECT_EQ(shown(), "none");
      receivers.push_back(ask(pin));
      EXPECT_EQ(shown(), "list");
      pass(3s);
      answer(true);
      receivers.push_back(ask(question));
    }
    pass(2s);
    EXPECT_EQ(shown(), "portal");
    approvals.refuse_all();
    pass(10s);
  }
}

TEST_F(Approvals, of_other_websites_come_no_sooner_when_a_refusal_follows_a_yes) {
  auto first = ask("portal", true), second = ask("portal", true), other = ask("page", true);
  answer(true);
  pass(1s);
  answer(false);
  EXPECT_EQ(shown(), "none");
  pass(2s);
  EXPECT_EQ(shown(), "page");
}

TEST_F(Approvals, of_a_website_that_has_just_been_let_in_take_the_pin_at_once) {
  const ConfirmationRequest signature{.website = "new", .grants_access = true, .pin_required = true},
      connection{.website = "new", .grants_access = true};
  auto first = ask(signature), connected = ask(connection), second = ask(signature);
  auto others = ask({.website = "other", .grants_access = true});
  EXPECT_FALSE(approvals.current()->takes_pin);
  answer(true);
  EXPECT_TRUE(approvals.current()->takes_pin);
  EXPECT_EQ(outcome(connected), "approved") << "whether it may connect is answered";
  EXPECT_EQ(outcome(others), "open");

  // Whoever made a link wrote its website, and a choice among tokens lets nobody in.
  for (const ConfirmationRequest& other :
       {ConfirmationRequest{.website = "new", .grants_access = true, .kind = remote_pairing},
        ConfirmationRequest{.choices = THREE_CERTIFICATES, .website = "new"}}) {
    approvals.refuse_all();
    pass(10s);
    auto agreed = ask(other), third = ask(signature);
    answer(true);
    pass(10s);
    EXPECT_FALSE(approvals.current()->takes_pin);
  }
}

TEST_F(Approvals, of_strangers_let_each_website_have_its_turn) {
  auto first = ask("flood", false);
  std::vector<Answer::Receiver> flood;
  for (int i = 0; i < 70; ++i) flood.push_back(ask("flood", false));
  auto portal = ask("portal", false);
  answer(false);
  pass(10s);
  EXPECT_EQ(shown(), "portal") << "a page that asks again and again keeps it away";
  answer(false);
  pass(10s);
  EXPECT_EQ(shown(), "flood");

  flood.clear();
  approvals.drop_abandoned();
  auto back_at_once = ask("flood", false), again = ask("portal", false);
  pass(10s);
  EXPECT_EQ(shown(), "portal");
}

}  // namespace
}  // namespace vezuz_izev
