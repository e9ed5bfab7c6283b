#include "tests/desktop/frames.hpp"

// What hands do before, in and after a dialog, at their own rhythm.
namespace vezuz_izev {
namespace {

using namespace std::chrono_literals;

// Plays a scene that is written down letter by letter:
//
//   digits      typed, as "<" (Backspace), ">" (Tab) and "|" (Enter) are
//   .  -  =     the hands rest for 0.25 s, 0.6 s, 2 s
//   ?           a dialog comes that wants a PIN
//   ^           the same, and its window takes the focus from another program
//   !           a dialog comes that wants no PIN
//   n           one comes that wants the PIN for a new website
//   @           a click from another program into the window
//   x           the website of the dialog on top goes
//   h           the person closes the window, and may type on; the next dialog brings it back
class Typing : public Frames {
 protected:
  void play(std::string_view scene) {
    constexpr auto BETWEEN_KEYS = 80ms;
    for (const char step : scene) switch (step) {
        case '.':
        case '-':
        case '=':
          rest(step == '.' ? 250ms : step == '-' ? 600ms : 2000ms);
          break;
        case '^':
          take_focus();
          [[fallthrough]];
        case '?':
        case '!':
        case 'n':
          asked_.push_back(ask({.id = std::to_string(asked_.size()),
                                .grants_access = step == 'n',
                                .pin_required = step != '!',
                                .kind = ConfirmationKind::pkcs11_signing}));
          break;
        case '@':
          take_focus();
          rest(70ms);
          takes_click(app);
          break;
        case 'h':
          app.close_requested = true;
          draw();
          break;
        case 'x':
          app.ui_commands->send(DismissConfirmation{app.approvals.current()->request.id});
          draw();
          break;
        case '|':
        case '<':
        case '>':
          rest(BETWEEN_KEYS);
          take_keystroke(app, step == '<'   ? Keystroke(Edit{EditKey::backspace})
                              : step == '>' ? Key::next_control
                                            : Key::enter);
          draw();
          break;
        default:
          rest(BETWEEN_KEYS);
          take_keystroke(app, std::nullopt);  // the key itself, before what it writes
          type({&step, 1});
      }
  }

  // What was agreed to, in the order of the dialogs.
  std::string approvals() {
    std::string approvals;
    for (Receiver& receiver : std::exchange(asked_, {}))
      if (const std::string end = outcome(receiver); end.starts_with("approved"))
        approvals += (approvals.empty() ? "" : ", ") + end;
    draw();
    return approvals;
  }

 private:
  std::vector<Receiver> asked_;
};

TEST_F(Typing, agrees_to_what_it_was_meant_for_and_costs_no_try_elsewhere) {
  struct Scene {
    const char* what;
    const char* steps;
    const char* approvals;
  };
  const Scene scenes[] = {
      {"a PIN, calmly, in a dialog that has just come", "^=1234-5678|", "approved 12345678"},
      {"a PIN as soon as the dialog is there", "?12345678|", "approved 12345678"},
      {"PINs for a line of dialogs, at any rhythm", "???12345678|.1234-5678|12345678|",
       "approved 12345678, approved 12345678, approved 12345678"},
      {"a PIN begun before the dialog, then once more", "123?45678|=12345678|", "approved 12345678"},
      {"a PIN begun before the dialog, with a rest", "1234?.5678|=12345678|", "approved 12345678"},
      {"a PIN typed whole before the dialog, then once more", "12345678|?12345678|", "approved 12345678"},
      {"a PIN after text that was long ago", "12^=12345678|", "approved 12345678"},
      {"a PIN after a form that was left with Tab", "12>|?12345678|", "approved 12345678"},
      {"a PIN begun in a dialog that has gone", "??12x345678|=12345678|", "approved 12345678"},
      {"lines for another program", "^67890|12345|-12345|.1-2-3-4-5|", ""},
      {"a line for another program that is too long for a PIN", "^=12345678901234567890|", ""},
      {"lines for another program, with a rest in the first", "^678=90|12345|", ""},
      {"a line for another program, with a rest", "^67=890|", ""},
      {"a PIN after what was meant for another program", "^67=<<12345678|", "approved 12345678"},
      {"a PIN, when the window takes the focus in the middle", "?=1234^5678|", ""},
      {"a PIN, but Enter for another program", "?=1234^|", ""},
      {"a PIN after a click on a dialog that had been in sight", "?=@12345678|", "approved 12345678"},
      {"text after a click that was aimed at another program", "^@12345678|", ""},
      {"a PIN whose first part was typed before a look elsewhere, then once more",
       "?=12@=12345678|=12345678|", "approved 12345678"},
      {"a PIN after the window was closed with digits in it", "?=12h?=12345678|", "approved 12345678"},
      {"a PIN that goes on while its window closes and the next dialog comes", "?=12h34?5678|=12345678|",
       "approved 12345678"},
      {"a PIN after a text that was too long for one, then once more",
       "?=1234567890123456789012345=12345678|=12345678|", "approved 12345678"},
      {"a PIN by habit, or a code for its page, for a new website", "n=12345678|=12345678|", ""},
      {"a PIN for a new website, whose field was gone to", "n=12345678|=>>12345678|", "approved 12345678"},
      {"a code for the page of a new website after a look at its dialog", "n=>>^=12345678|", ""},
      {"Enter, calmly", "!=|", "approved"},
      {"Enter too early, and again", "!.|-|", "approved"},
      {"Enter too early, and at once again", "!.|.|", ""},
      {"Enter after a line that was begun before the dialog", "12!=|", ""},
      {"Enter after a line that was begun in the dialog", "!=12=|", ""},
  };
  for (const auto& [what, steps, expected] : scenes) {
    play(steps);
    EXPECT_EQ(approvals(), expected) << what << ": " << steps;
    press(Key::enter);
    rest(2s);
  }
}

TEST_F(Typing, says_why_the_field_is_empty_again) {
  play("12?345678");
  EXPECT_FALSE(shows("nhập lại cả mã"));
  play("|");
  EXPECT_TRUE(shows("Mã PIN có thể thiếu phần đầu, hãy chờ một giây rồi nhập lại cả mã."));
}

}  // namespace
}  // namespace vezuz_izev
