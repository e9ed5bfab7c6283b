#include <cmath>
#include <list>
#include <random>

#include "foundation/encoding.hpp"
#include "tests/desktop/frames.hpp"

// What holds at the dialogs whatever pages, other programs and the person's hands do, in whatever order.
namespace vezuz_izev {
namespace {

using namespace std::chrono_literals;
using std::chrono::milliseconds;

// A scene is written down letter by letter:
//
//   a  b        a dialog comes that wants the PIN of company A or B, for a portal that the person knows
//   q           one comes that wants A's for another website that they know
//   n           one comes that wants A's for a website that nobody has paired
//   s  c        a program wants only a yes, or the portal a choice among ten companies
//   l           a stranger's link, which names the portal, wants to share the tokens
//   x           the website of the dialog on top goes
//   ^           the window gets the focus from another program
//   o           the pointer is over the window, since what lay above has gone
//   h           the person closes the window and may type on; the next dialog or ^ brings it back
//   k           a key that writes, each another letter
//   p  P        a whole PIN and Enter, or the same behind a click into the field
//   | > < v _ e Enter, Tab, Shift+Tab, Down, the space bar, Escape
//   Y N i f     a click on the button that agrees or refuses, into the PIN's field, or on the heading
//   r           a click where the pointer rests
//   - = ~       the hands rest for 0.6 s, 1 s, 11 s
//   1 2 4       from here on they rest for 0.1 s, 0.2 s, 0.4 s before each touch
constexpr std::string_view STEPS = "aabqqnnsclxx^ohkkkppppPPP|||><<vv__eeYYYNNiifrr--==~124";
constexpr std::string_view KEYS = "k|><v_e", CLICKS = "YNifr";

class Laws : public Frames {
 protected:
  // The law that a scene breaks, if any.
  std::string broken_by(std::string_view scene) {
    begin();
    for (const char step : scene) {
      play(step);
      if (!law_.empty()) return law_;
    }
    return asks_honest_hands_twice() ? "who looks at a dialog for a second is never asked twice" : "";
  }

  std::string without_needless_steps(std::string scene) {
    for (std::size_t at = 0; at < scene.size();) {
      std::string shorter = scene;
      shorter.erase(at, 1);
      if (broken_by(shorter).empty())
        ++at;
      else
        scene = shorter, at = 0;
    }
    return scene;
  }

 private:
  struct Moment {
    char what;  // as in a scene; "!" when another dialog is on top, "^" also when it wants another PIN
    SteadyTime at;
    char letter = 0;
    ImVec2 pointer = ImGui::GetIO().MousePos;
  };
  struct Question {
    char kind;
    std::string id;
    Receiver receiver;
  };

  void begin() {
    app.appearance = Appearance::light;  // else the desktop is asked every 15 seconds
    app.approvals.refuse_all();
    questions_.clear();
    app.ui_commands->send(ShowWindow{});
    ImGui::GetIO().MousePos = {0, 0};
    log_ = {{'^', now}};
    pause(11s);
    last_refusal_ = last_answer_ = SteadyTime();
    letter_ = 'A';
    pace_ = 100ms;
    law_.clear();
  }

  void play(char step) {
    switch (step) {
      case 'a':
      case 'b':
      case 'q':
      case 'n':
      case 's':
      case 'c':
      case 'l':
        return ask_for(step);
      case 'x':
        if (!app.approvals.current()) return;
        log_.push_back({step, now});
        app.ui_commands->send(DismissConfirmation{app.approvals.current()->request.id});
        draw();
        return take_answers();
      case '^':
        if (!app.window_visible) app.ui_commands->send(ShowWindow{});
        return bring_window();
      case 'o':
        app.input_guard.note_uncovered();
        return log_.push_back({step, now});
      case 'h':
        return close_window();
      case 'P':
        play('i');
        [[fallthrough]];
      case 'p':
        for (const char key : std::string_view("kkkk|")) play(key);
        return;
      case '1':
      case '2':
      case '4':
        pace_ = (step - '0') * 100ms;
        return;
      case '-':
      case '=':
      case '~':
        return pause(step == '-' ? 600ms : step == '=' ? 1000ms : 11000ms);
      default:
        pause(pace_);
        if (has_a_task(step)) touch(step);
    }
  }

  static std::string website_of(char kind) {
    return kind == 'n' ? "https://new.vn" : kind == 'q' ? "https://other.vn" : "https://portal.vn";
  }

  void ask_for(char kind) {
    ConfirmationRequest request{.id = new_uuid()};
    if (kind == 's') request.kind = ConfirmationKind::pkcs11_signing;
    request.asker_is_known = kind != 'n' && kind != 'l';
    request.website = website_of(kind);
    request.grants_access = !request.asker_is_known;
    request.pin_required = std::string_view("abqn").contains(kind);
    request.token_label = kind == 'b' ? "B" : "A";
    if (kind == 'l') request.kind = ConfirmationKind::remote_pairing;
    if (kind == 'c')
      for (char company = '0'; company <= '9'; ++company)
        request.choices.push_back({std::string(1, company), std::string(1, company)});
    const std::string id = request.id;
    const bool was_hidden = !app.window_visible;
    questions_.push_back({kind, id, ask_as_it_is(std::move(request))});
    if (was_hidden && app.window_visible) bring_window();
    follow_dialogs();
  }

  void bring_window() {
    draw();
    take_focus();
    log_.push_back({'^', now});
  }

  void close_window() {
    const PendingDialog* dialog = app.approvals.current();
    const std::string id = dialog ? dialog->request.id : "";
    log_.push_back({'h', now});
    app.close_requested = true;
    draw();
    take_answers();
    const bool is_open = std::ranges::any_of(questions_, [&](const Question& one) { return one.id == id; });
    const bool was_seen = now - std::max(last_refusal_, came_) >= 500ms;
    if (is_open && was_seen) law_ = "who closes a question refuses it";
  }

  void follow_dialogs() {
    draw();
    if (std::exchange(turn_, app.approvals.turn()) == app.approvals.turn()) return;
    const PendingDialog* dialog = app.approvals.current();
    const auto question = std::ranges::find_if(
        questions_, [&](const Question& one) { return dialog && one.id == dialog->request.id; });
    const bool wants_another_pin = dialog && dialog->takes_pin && question->kind != pin_owner_;
    if (wants_another_pin) log_.push_back({'^', now});
    log_.push_back({'!', now});
    came_ = now;
  }

  void pause(milliseconds time) {
    app.input_guard.note_rest(now);
    app.input_guard.note_rest(now += time);
    follow_dialogs();
    app.input_guard.note_rest(now);
  }

  // Tab and the arrows would lead into the main window's menu, and a blank is a letter of its own.
  bool has_a_task(char step) {
    const PendingDialog* dialog = app.approvals.current();
    if (step == '_') return dialog && !dialog->request.choices.empty();
    if (step == 'i') return dialog && dialog->request.pin_required;
    return dialog || std::string_view("k|e").contains(step);
  }

  bool list_is_open() {
    const PendingDialog* dialog = app.approvals.current();
    return dialog && dialog->choice_before_list;
  }

  void touch(char step) {
    const bool list_was_open = list_is_open();
    log_.push_back({step, now, step == 'k' ? letter_ : '\0'});
    for (const auto& [letter, place] :
         {std::pair('Y', palette::ACCEPT), std::pair('N', palette::REFUSE), std::pair('i', palette::FIELD),
          std::pair('f', palette::DIALOG_HEADING)})
      if (letter == step) click(place);
    if (step == 'r') click_at(ImGui::GetIO().MousePos);
    if (step == 'k') {
      take_keystroke(app, std::nullopt);  // the key itself, before what it writes
      type({&letter_, 1});
      letter_ = letter_ == 'Z' ? 'A' : letter_ + 1;
    }
    for (const auto& [letter, key] : {std::pair('|', Key::enter), std::pair('>', Key::next_control),
                                      std::pair('<', Key::previous_control), std::pair('v', Key::down),
                                      std::pair('_', Key::space), std::pair('e', Key::escape)})
      if (letter == step) press(key);
    log_.back().pointer = ImGui::GetIO().MousePos;
    if (list_was_open && !list_is_open()) {
      last_refusal_ = now;
      // Who leaves the list with Escape takes its arrows back.
      for (std::size_t i = log_.size() - 1; step == 'e' && log_[--i].what != '_';)
        if (log_[i].what == 'v') log_[i].what = ' ';
    }
    take_answers();
  }

  void take_answers() {
    for (Question& question : questions_) {
      if (!question.receiver.settled().fired()) continue;
      const auto answer = question.receiver.take();
      if (!answer) continue;
      if (std::string law =
              answer->approved ? broken_by_approval(question.kind, *answer) : broken_by_refusal();
          !law.empty())
        law_ = law;
    }
    std::erase_if(questions_, [](Question& question) { return question.receiver.settled().fired(); });
    follow_dialogs();
  }

  // ---- The laws, of the moment that was noted last

  // Whether one hand touched nothing for that long between the last such arrival and a moment.
  bool rested(std::size_t until, milliseconds time, std::string_view arrivals, std::string_view hand) const {
    SteadyTime end = log_[until].at;
    for (std::size_t i = until; i-- > 0;) {
      const bool arrives = arrivals.contains(log_[i].what);
      if (!arrives && !hand.contains(log_[i].what)) continue;
      if (end - log_[i].at >= time) return true;
      if (arrives) return false;
      end = log_[i].at;
    }
    return false;
  }

  std::string broken_by_approval(char kind, const ConfirmationAnswer& answer) {
    const std::size_t last = log_.size() - 1;
    const bool clicked = CLICKS.contains(log_[last].what);
    if (clicked) last_refusal_ = now;
    const bool has_rested = clicked ? rested(last, 500ms, "!^", CLICKS)
                                    : was_clicked_into(last, "!^") ||
                                          (rested(last, 700ms, "^", KEYS) && rested(last, 500ms, "!", KEYS));
    if (!answer.pin && !has_rested) return "nothing agrees before the hand has rested";
    if (!answer.pin && (!clicked || kind == 'l') && ends_text(last))
      return "what ends a text agrees to nothing";
    if (kind == 'l' && clicked && !has_moved(last) && !rested(last, 2s, "!o^", CLICKS))
      return "a hand that stays gives no access";
    const auto since_answer = now - std::exchange(last_answer_, now);
    const char answered = std::exchange(last_answered_, kind);
    if (kind != 's' && (kind == 'l' || website_of(kind) != website_of(answered)) &&
        since_answer < (std::string_view("ln").contains(kind) ? 10s : 3s))
      return "who has just agreed is asked by no other website";
    if (kind == 'c') {
      int downs = 0;
      bool picked = false;  // by a click into the open list
      for (std::size_t i = last; log_[i].what != '!' && i > 0; --i) {
        downs += log_[i].what == 'v';
        picked |= std::string_view("fr").contains(log_[i].what);
      }
      if (!picked && answer.selected_id != std::to_string(std::min(downs, 9)))
        return "arrows are never dropped";
    }
    const bool is_let_in = kind != 'n' || answered == 'n';
    return answer.pin ? broken_by_pin(kind, is_let_in, answer.pin->view()) : "";
  }

  // Since something came or went under it.
  bool has_moved(std::size_t until) const {
    const ImVec2 end = log_[until].pointer;
    for (std::size_t i = until; i-- > 0;) {
      if (std::hypot(log_[i].pointer.x - end.x, log_[i].pointer.y - end.y) > 24) return true;
      if (std::string_view("!o^").contains(log_[i].what)) return false;
    }
    return false;
  }

  // Whoever it was written for, and wherever it went.
  bool ends_text(std::size_t last) const {
    for (std::size_t i = last; i-- > 0 && now - log_[i].at < 10s;) {
      if (log_[i].letter) return true;
      if (KEYS.contains(log_[i].what) || CLICKS.contains(log_[i].what)) return false;
    }
    return false;
  }

  std::string broken_by_pin(char kind, bool is_let_in, std::string_view pin) {
    std::size_t first = log_.size() - 1;
    std::string written;
    for (; first > 0 && written != pin; --first) {
      if (std::string_view("!^").contains(log_[first].what))
        return "a PIN is begun and ended in one dialog, without a change of focus";
      if (log_[first].letter) written.insert(0, 1, log_[first].letter);
    }
    ++first;
    if (written != pin) return "a PIN is what was written last";
    pin_owner_ = kind;
    if (!is_let_in && !has_gone_to_field(first)) return "a new website gets no PIN by habit";
    if (!rested(first, 700ms, "^", KEYS) && !was_clicked_into(first, "^"))
      return "a PIN is begun by a hand that is here";
    for (std::size_t i = first; --i > 0 && !std::string_view("|<>eh^").contains(log_[i].what);) {
      if (log_[i + 1].at - log_[i].at >= 700ms || CLICKS.contains(log_[i].what)) break;
      if (log_[i].letter) return "a PIN is no end of another line";
    }
    return {};
  }

  bool has_gone_to_field(std::size_t until) const {
    for (std::size_t i = until; i-- > 0 && !std::string_view("!^").contains(log_[i].what);) {
      if (CLICKS.contains(log_[i].what)) return true;
      if (std::string_view("<>").contains(log_[i].what) && rested(i, 500ms, "!^", KEYS)) return true;
    }
    return false;
  }

  bool was_clicked_into(std::size_t until, std::string_view arrivals) const {
    for (std::size_t i = until; i-- > 0 && !arrivals.contains(log_[i].what);)
      if (CLICKS.contains(log_[i].what)) return true;
    return false;
  }

  // Of two in a row the second was one too many for the first, unless something was written between them.
  std::string broken_by_refusal() {
    if (log_.back().what == 'x') return {};
    const SteadyTime before = std::exchange(last_refusal_, now);
    for (std::size_t i = log_.size(); log_[--i].at > before;)
      if (now - before >= 500ms || log_[i].what == 'k') return {};
    return "one touch refuses one request";
  }

  // Whatever happened before, and whatever the mouse does meanwhile.
  bool asks_honest_hands_twice() {
    app.approvals.refuse_all();
    ImGui::GetIO().MousePos = {0, 0};
    play('2');
    for (const std::string_view scene :
         {"a=p", "ap", "ao-f1-2p", "^=p", "s=Y", "s=|", "ap", "b=kkkkY", "s=kkkkY", "c=kkkkY", "q=P", "n=<p",
          "n=ip", "n=p=<p", "n=kkkk=<p", "n=p=ip"}) {
      pause(scene.front() == 'n' ? ApprovalQueue::BETWEEN_STRANGERS : ApprovalQueue::BETWEEN_PAGES);
      if (scene.front() == '^') ask_for('a');
      for (const char step : scene) play(step);
      if (app.approvals.current()) return true;
    }
    return false;
  }

  std::vector<Moment> log_;
  std::list<Question> questions_;
  std::size_t turn_ = 0;
  char pin_owner_ = 0;
  SteadyTime came_;          // the dialog on top
  SteadyTime last_refusal_;  // a closed list and a click that agreed are like one
  SteadyTime last_answer_;   // a yes
  char last_answered_ = 0;
  char letter_ = 'A';
  milliseconds pace_{};
  std::string law_;
};

// Another website asks just after the person has signed at the portal.
TEST_F(Laws, hold_where_chance_seldom_leads) {
  for (const char* const scene : {"a=Pq=P", "a=Pn=P", "a=Pl=Y"}) EXPECT_EQ(broken_by(scene), "") << scene;
}

TEST_F(Laws, hold_in_any_scene) {
  std::mt19937 chance(7);
  std::uniform_int_distribution<std::size_t> any_step(0, STEPS.size() - 1);
  for (std::size_t i = 0; i < 400; ++i) {
    std::string scene;
    for (std::size_t length = 2 + i / 25; length > 0; --length) scene += STEPS[any_step(chance)];
    if (broken_by(scene).empty()) continue;
    scene = without_needless_steps(scene);
    FAIL() << scene << " breaks a law: " << broken_by(scene);
  }
}

}  // namespace
}  // namespace vezuz_izev
