#!/usr/bin/env bash
# The window (the program given) under a compositor that has no tray: it takes keys, its buttons follow the pointer,
# and GTK has nothing to complain of. For use inside with_screen.sh, whose screen shows the compositor and gives it a
# keyboard.
set -euo pipefail

scratch=$(mktemp -d)
started=()
trap 'kill "${started[@]}" 2>/dev/null || true; wait; rm -rf "$scratch"' EXIT

await() {
  for _ in $(seq 600); do "$@" && return; sleep 0.1; done
  echo "waited in vain: $*" >&2
  return 1
}

weston --backend=x11-backend.so --use-pixman --width=1600 --height=900 --socket=screen --log="$scratch/weston.log" &
started+=($!)
await test -S "$XDG_RUNTIME_DIR/screen"

mkfifo "$scratch/orders"
env -u DISPLAY WAYLAND_DISPLAY=screen "$1" <"$scratch/orders" >"$scratch/said" 2>&1 &
started+=($!)
exec 3>"$scratch/orders"
echo "ask 0" >&3

# The place of the first 200 pixels in that button's colour.
refuse_button_is_dark() {
  import -window root -depth 8 rgb:- | LC_ALL=C grep -obUaP '(\xC4\x30\x30){200}' | cut -d: -f1 >"$scratch/places"
}
refuse_button_is_lit() { ! refuse_button_is_dark; }
await refuse_button_is_dark
read -r place <"$scratch/places"
xdotool mousemove $((place / 3 % 1600 + 60)) $((place / 3 / 1600 + 20))
await refuse_button_is_lit
xdotool mousemove 800 5  # above the window
await refuse_button_is_dark

refused() { xdotool key Escape && grep -q "1 refused" "$scratch/said"; }
await refused
sleep 2 # the tray's library looks for a tray for a moment before it helps itself
if grep CRITICAL "$scratch/said"; then exit 1; fi
