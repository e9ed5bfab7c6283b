#!/usr/bin/env bash
# The window (the program given) beside an input method that makes "đươ" of "dduwow": a PIN stays what was typed, and
# the programs that the window starts keep the input method. For use inside with_screen.sh.
. "$(dirname "$0")/stage.sh"

export XMODIFIERS=@im=ibus
ibus-daemon --xim --panel disable &
started+=($!)
unikey_is_on() { ibus engine Unikey || [ "$(ibus engine)" = Unikey ]; }  # the command wants a keyboard layout as well
await unikey_is_on

open_window "$1"
window=${started[-1]}
echo "ask 0" >&3
await xdotool search --onlyvisible --class "${1##*/}" windowfocus --sync
# The ring around what takes the keys, in its dark or its light colour.
takes_keys() {
  import -window root -depth 8 "rgb:$scratch/screen"
  LC_ALL=C grep -qUaP '(\x70\xC4\xFE|\x0E\x68\xD6){100}' "$scratch/screen"
}
await takes_keys
xdotool type --delay 50 dduwow
xdotool key Return
await grep "1 approved with a PIN of 6" "$scratch/said"

echo choose-file >&3
await pgrep -P $window zenity
started+=($(pgrep -P $window zenity))
grep -qz "^XMODIFIERS=@im=ibus" "/proc/${started[-1]}/environ"
