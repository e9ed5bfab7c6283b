#!/usr/bin/env bash
# The window (the program given) on a desktop that lets no window take the keyboard from who types elsewhere. A dialog
# has to come to them all the same, wherever the window is. For use inside with_screen.sh.
. "$(dirname "$0")/stage.sh"

has_keyboard() { [ "$(xdotool getwindowfocus getwindowname)" = "$1" ]; }

metacity 2>/dev/null &
started+=($!)
await xdotool get_num_desktops >/dev/null
open_window "$1"
await has_keyboard Direr
window=$(xdotool getwindowfocus)
zenity --entry --title=Browser &
started+=($!)
await has_keyboard Browser
browser=$(xdotool getwindowfocus)

dialogs=0
is_minimised() { xprop -id "$window" WM_STATE | grep -q Iconic; }
is_hidden() { xprop -id "$window" WM_STATE | grep -q Withdrawn; }
is_closed() { is_minimised || is_hidden; }

for place in behind minimised closed_without_a_tray closed_into_a_tray on_another_workspace; do
  # Again where a window went while xdotool looked at it, which ends that.
  await xdotool windowactivate --sync "$window" key Tab
  case $place in
    minimised) xdotool windowminimize "$window" ;;
    closed_without_a_tray)
      xdotool key alt+F4
      await is_minimised
      ;;
    closed_into_a_tray)
      trayer --widthtype request &
      started+=($!)
      # Until the tray is there, the window is minimised. A second Alt+F4 before either has happened closes the browser.
      closes_into_tray() { xdotool windowactivate --sync "$window" key alt+F4 && await is_closed && is_hidden; }
      await closes_into_tray
      ;;
    on_another_workspace) xdotool set_desktop_for_window "$browser" 1 set_desktop 1 ;;
  esac
  await xdotool windowactivate --sync "$browser" type "thuedientu"
  echo "ask 0" >&3
  echo "the window is $place"
  await has_keyboard Direr
  echo "dismiss $((++dialogs))" >&3
done

# The browser that opens a share's link comes to the front just after the question, and covers it once. A slow machine
# gets more than one try.
question_comes_back() {
  xdotool windowactivate --sync "$browser"
  echo "dismiss $dialogs" >&3
  echo "ask 2" >&3
  dialogs=$((dialogs + 1))
  await has_keyboard Direr
  xdotool windowactivate "$browser"
  sleep 1
  has_keyboard Direr
}
await question_comes_back
xdotool windowactivate --sync "$browser" sleep 1
has_keyboard Browser

# A panel leaves less of the screen than the window needed until now.
xprop -id "$browser" -f _NET_WM_STRUT 32c -set _NET_WM_STRUT "0, 0, 0, 300"
fits_above_the_panel() {
  eval "$(xdotool getwindowgeometry --shell "$window")"
  [ "$HEIGHT" -le 468 ]
}
await fits_above_the_panel
