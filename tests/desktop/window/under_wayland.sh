#!/usr/bin/env bash
# The window (the program given) under a compositor that has no tray: it takes keys, its buttons follow the pointer,
# and GTK has nothing to complain of. For use inside with_screen.sh, whose screen shows the compositor and gives it a
# keyboard.
. "$(dirname "$0")/stage.sh"

weston --backend=x11-backend.so --use-pixman --width=1366 --height=768 --socket=screen --log="$scratch/weston.log" &
started+=($!)
await test -S "$XDG_RUNTIME_DIR/screen"

open_window env -u DISPLAY WAYLAND_DISPLAY=screen "$1"
echo "ask 0" >&3

# The place of the first 200 pixels in that button's colour.
refuse_button_is_dark() {
  import -window root -depth 8 rgb:- | LC_ALL=C grep -obUaP '(\xC4\x30\x30){200}' | cut -d: -f1 >"$scratch/places"
}
refuse_button_is_lit() { ! refuse_button_is_dark; }
await refuse_button_is_dark
read -r place <"$scratch/places"
xdotool mousemove $((place / 3 % 1366 + 60)) $((place / 3 / 1366 + 20))
await refuse_button_is_lit
xdotool mousemove 683 5  # above the window
await refuse_button_is_dark

refused() { xdotool key Escape && grep -q "1 refused" "$scratch/said"; }
await refused
sleep 2 # the tray's library looks for a tray for a moment before it helps itself
if grep CRITICAL "$scratch/said"; then exit 1; fi

# Where there is X11 as well, the window takes that, and its scale with it: here all is twice as large.
echo "Xft.dpi: 192" >"$HOME/.Xdefaults"
WAYLAND_DISPLAY=screen "$1" </dev/null &
started+=($!)
selected_tab_is_large() {
  import -window root -depth 8 rgb:- | LC_ALL=C grep -cUaP '(\x90\xD1\xFF){150}' >"$scratch/rows"
}
await selected_tab_is_large
