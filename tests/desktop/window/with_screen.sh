#!/usr/bin/env bash
# Runs a command on a screen and a session bus of its own.
set -euo pipefail

scratch=$(mktemp -d)
trap 'kill "$screen" 2>/dev/null || true; wait; rm -rf "$scratch"' EXIT
export HOME=$scratch XDG_RUNTIME_DIR=$scratch LIBGL_ALWAYS_SOFTWARE=1 GTK_THEME=Adwaita NO_AT_BRIDGE=1
export XDG_DESKTOP_PORTAL_DIR=$scratch  # has none of the desktop's own dialogs, which would come in place of zenity
unset WAYLAND_DISPLAY DBUS_SESSION_BUS_ADDRESS XDG_DATA_HOME

# Without -noreset it starts over when its last client leaves, and turns away who comes just then.
Xvfb -noreset -displayfd 3 -screen 0 1366x768x24 3>"$scratch/display" 2>/dev/null &
screen=$!
until [ -s "$scratch/display" ]; do sleep 0.05; done
DISPLAY=:$(cat "$scratch/display") dbus-run-session -- "$@"
