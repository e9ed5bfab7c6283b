#!/usr/bin/env bash
# Runs a command on a desktop of its own: a screen and a home that nobody else sees. For use inside
# the namespaces of tests/support/with_pcscd.sh, so that all of it is gone afterwards.
set -euo pipefail

scratch=$(mktemp -d)
started=()
trap 'kill "${started[@]}" 2>/dev/null || true; wait; rm -rf "$scratch"' EXIT

# Started as root, the agent would have the whole system trust its local authority. Here it may not, as for any user.
authorities=/usr/local/share/ca-certificates
mkdir -p "$authorities"
mount --bind "$authorities" "$authorities"
mount -o remount,bind,ro "$authorities"

export HOME=$scratch/home TMPDIR=$scratch/temporary XDG_RUNTIME_DIR=$scratch/runtime LIBGL_ALWAYS_SOFTWARE=1
unset XDG_DATA_HOME XDG_CONFIG_HOME XDG_STATE_HOME WAYLAND_DISPLAY DBUS_SESSION_BUS_ADDRESS
# Who plays the maker's services takes these back.
export VEZUZ_IZEV_TELEMETRY_DISABLED=1 VEZUZ_IZEV_AUTO_UPDATE_DISABLED=1
mkdir -m 700 "$HOME" "$TMPDIR" "$XDG_RUNTIME_DIR"

# Without -noreset it starts over when its last client leaves, and turns away who comes just then.
Xvfb -noreset -displayfd 3 -screen 0 1280x900x24 3>"$scratch/display" 2>/dev/null &
started+=($!)
until [ -s "$scratch/display" ]; do sleep 0.05; done
DISPLAY=:$(cat "$scratch/display")
export DISPLAY

"$@"
