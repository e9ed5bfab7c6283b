#include <list>
#include <random>

#include "foundation/encoding.hpp"
#include "tests/desktop/frames.hpp"

// What holds at the dialogs whatever pages, other programs and the person's hands do, in whatever order.
namespace vezuz_izev {
namespace {

using namespace std::chrono_literals;

// A scene is written down letter by letter:
//
//   a  b        a dialog comes that wants the PIN of company A or B
//   s  c        one comes that wants only a yes, or a choice among ten companies
//   x           the website of the dialog on top goes
//   ^           the window gets the focus from another program
//   h           the person closes the window; the next dialog or ^ brings it back
//   k           a key that writes, each another letter
//   p           a whole PIN and Enter
//   | > v _ e   Enter, Tab, Down, the space bar, Escape
//   Y N         a click on the button that agrees or refuses
//   - = ~       the hands rest for 0.6 s, 1 s, 11 s
//   1 2 4       from here on they rest for 0.1 s, 0.2 s, 0.4 s before each touch
constexpr std::string_view STEPS = "aabsccx^hkkkpppp|||>vv__eeYYYNN--==~124";

class Laws : public Frames {
 protected:
  // The law that a scene breaks, if any.
  std::string broken_by(std::string_view scene) {
    begin();
    for (const char step : scene) {
      play(step);
      if (std::string law = broken_now(); !law.empty()) return law;
    }
    return asks_honest_hands_twice(scene.size() % 2 == 0)
               ? "who begins a second after the dialog came is never asked twice"
               : "";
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
  };
  struct Question {
    char kind;
    Receiver receiver;
  };

  void begin() {
    app.approvals.refuse_all();
    questions_.clear();
    app.ui_commands->send(ShowWindow{});
    log_ = {{'^', now}};
    rest(11s);
    last_token_ = 0;
    refusal_ = 0;
    letter_ = 'A';
    pace_ = 100ms;
  }

  void play(char step) {
    switch (step) {
      case 'a':
      case 'b':
      case 's':
      case 'c':
        return ask_for(step);
      case 'x':
        if (!app.approvals.current()) return;
        log_.push_back({step, now});
        app.ui_commands->send(DismissConfirmation{app.approvals.current()->request.id});
        return follow_dialogs();
      case '^':
        if (!app.window_visible) app.ui_commands->send(ShowWindow{});
        return take_focus();
      case 'h':
        app.close_requested = true;
        return draw();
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
        if (app.window_visible && has_a_task(step)) touch(step);
    }
  }

  void ask_for(char kind) {
    ConfirmationRequest request{.id = new_uuid(), .kind = ConfirmationKind::pkcs11_signing};
    request.pin_required = kind == 'a' || kind == 'b';
    request.token_label = std::string(1, kind);
    if (kind == 'c')
      for (char company = '0'; company <= '9'; ++company)
        request.choices.push_back({std::string(1, company), std::string(1, company)});
    const bool was_hidden = !app.window_visible;
    questions_.push_back({kind, ask(std::move(request))});
    if (was_hidden) take_focus();
    follow_dialogs();
  }

  void take_focus() {
    draw();
    app.input_guard.hands_come_from_elsewhere();
    log_.push_back({'^', now});
  }

  void follow_dialogs() {
    draw();
    if (std::exchange(turn_, app.approvals.turn()) == app.approvals.turn()) return;
    const PendingDialog* dialog = app.approvals.current();
    const char token =
        dialog && dialog->request.pin_required ? dialog->request.token_label->front() : last_token_;
    const bool is_another = last_token_ && token != last_token_;
    last_token_ = token;
    log_.push_back({is_another ? '^' : '!', now});
  }

  void pause(std::chrono::milliseconds time) {
    app.input_guard.note_rest(now);
    app.input_guard.note_rest(now += time);
  }

  // Tab and the arrows would lead into the main window's menu, and a blank is a letter of its own.
  bool has_a_task(char step) {
    const PendingDialog* dialog = app.approvals.current();
    if (step == '_') return dialog && !dialog->request.choices.empty();
    return dialog || (step != '>' && step != 'v');
  }

  bool list_is_open() {
    const PendingDialog* dialog = app.approvals.current();
    return dialog && dialog->choice_before_list;
  }

  void touch(char step) {
    const Shade* const button = step == 'Y' ? &palette::ACCEPT : step == 'N' ? &palette::REFUSE : nullptr;
    if (button && find(*button).empty()) return;
    const bool list_was_open = list_is_open();
    log_.push_back({step, now, step == 'k' ? letter_ : '\0'});
    if (button) click(*button);
    if (step == 'k') {
      take_keystroke(app, std::nullopt);  // the key itself, before what it writes
      type({&letter_, 1});
      letter_ = letter_ == 'Z' ? 'A' : letter_ + 1;
    }
    for (const auto& [letter, key] :
         {std::pair('|', Key::enter), std::pair('>', Key::next_control), std::pair('v', Key::down),
          std::pair('_', Key::space), std::pair('e', Key::escape)})
      if (letter == step) press(key);
    if (!list_was_open || list_is_open()) return;
    refusal_ = log_.size() - 1;
    // Who leaves the list with Escape takes its arrows back.
    for (std::size_t i = refusal_; step == 'e' && log_[--i].what != '_';)
      if (log_[i].what == 'v') log_[i].what = ' ';
  }

  // ---- The laws, of the moment that was noted last

  static bool is_arrival(const Moment& moment) { return moment.what == '!' || moment.what == '^'; }

  // Whether nobody touched anything for that long between the last such arrival and a moment.
  bool rested(std::size_t until, std::chrono::milliseconds time, std::string_view arrivals) const {
    for (std::size_t i = until; i > 0; --i) {
      if (log_[i].at - log_[i - 1].at >= time) return true;
      if (arrivals.contains(log_[i - 1].what)) return false;
    }
    return false;
  }

  std::string broken_now() {
    const std::size_t last = log_.size() - 1;
    std::string law;
    for (Question& question : questions_) {
      if (!question.receiver.settled().fired()) continue;
      const auto answer = question.receiver.take();
      if (answer && answer->approved && law.empty()) law = broken_by_approval(question.kind, *answer, last);
      if (answer && !answer->approved) law = broken_by_refusal(last);
    }
    std::erase_if(questions_, [](Question& question) { return question.receiver.settled().fired(); });
    follow_dialogs();
    return law;
  }

  std::string broken_by_approval(char kind, const ConfirmationAnswer& answer, std::size_t last) const {
    if (kind == 's' || kind == 'c')
      if (!rested(last, 500ms, "!^")) return "nothing agrees before the hands have rested";
    if (kind == 'c') {
      int downs = 0;
      for (std::size_t i = last; log_[i].what != '!' && i > 0; --i) downs += log_[i].what == 'v';
      if (answer.selected_id != std::to_string(std::min(downs, 9))) return "arrows are never dropped";
    }
    if (!answer.pin) return {};

    const std::string_view pin = answer.pin->view();
    std::size_t first = last;
    std::string written;
    for (; first > 0 && written != pin; --first) {
      if (is_arrival(log_[first])) return "a PIN is begun and ended in one dialog, without a change of focus";
      if (log_[first].letter) written.insert(0, 1, log_[first].letter);
    }
    ++first;
    if (written != pin) return "a PIN is what was written last";
    if (!rested(first, 800ms, "^") && !log_contains(first, "YN"))
      return "a PIN is begun by a hand that is here";
    for (std::size_t i = first; --i > 0 && !std::string_view("|>eYN^").contains(log_[i].what);) {
      if (log_[i + 1].at - log_[i].at >= 10s) break;
      if (log_[i].letter) return "a PIN is no end of another line";
    }
    return {};
  }

  bool log_contains(std::size_t until, std::string_view touches) const {
    for (std::size_t i = until; i-- > 0 && log_[i].what != '^';)
      if (touches.contains(log_[i].what)) return true;
    return false;
  }

  // Of two in a row the second was one too many for the first.
  std::string broken_by_refusal(std::size_t last) {
    if (!std::string_view("eN").contains(log_[last].what)) return {};
    const std::size_t before = std::exchange(refusal_, last);
    if (before == 0) return {};
    for (std::size_t i = last; i > before; --i)
      if (log_[i].at - log_[i - 1].at >= 500ms || log_[i - 1].what == 'k') return {};
    return "one touch refuses one request";
  }

  // Whatever they did before: that line is ended, or was ten seconds ago.
  bool asks_honest_hands_twice(bool line_was_ended) {
    app.approvals.refuse_all();
    play('^');
    play(line_was_ended ? '|' : '~');
    for (const std::string_view scene : {"a=p", "ap", "s=Y", "ap", "b=kkkkY"}) {
      for (const char step : scene) play(step);
      auto& receiver = questions_.back().receiver;
      const auto answer = receiver.settled().fired() ? receiver.take() : std::nullopt;
      const bool wants_pin = scene.front() != 's';
      if (!answer || !answer->approved || (wants_pin && answer->pin->characters() != 4)) return true;
    }
    return false;
  }

  std::vector<Moment> log_;
  std::list<Question> questions_;
  std::size_t turn_ = 0;
  char last_token_ = 0;
  std::size_t refusal_ = 0;  // the last moment of one, or of a closed list
  char letter_ = 'A';
  std::chrono::milliseconds pace_{};
};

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
