#!/usr/bin/env bash
# Runs a command beside the PC/SC daemon and a software token.
#
#   with_pcscd.sh [--here] [--no-token | software-token options --] command...
#
# The command gets a network and a daemon of its own, so that several runs go side by side and nothing outside is
# touched. All that was started ends with it. Its environment names TOKEN_CONTROL, where lines such as "remove",
# "insert" or "fault wrong-signature" reach the token.
#
# --here stays in the machine's own network and uses its daemon if one runs: for a person who wants to try the program.
set -euo pipefail

if [ "${1:-}" = --here ]; then
  shift
elif [ -z "${WITH_PCSCD_INSIDE:-}" ]; then
  mapped=()
  [ "$(id -u)" = 0 ] || mapped=(--map-root-user)
  export WITH_PCSCD_INSIDE=1
  exec unshare "${mapped[@]}" --net --mount --pid --fork --kill-child --mount-proc -- "$0" "$@"
else
  unset WITH_PCSCD_INSIDE
  export IN_PRIVATE_NETWORK=1
  ip link set lo up
  mount -t tmpfs run /run  # where the daemon makes a folder for its socket
fi

token_options=()
with_token=yes
if [ "${1:-}" = --no-token ]; then
  with_token=
  shift
elif [[ "${1:-}" = --* ]]; then
  while [ $# -gt 0 ] && [ "$1" != -- ]; do token_options+=("$1"); shift; done
fi
[ "${1:-}" != -- ] || shift
[ $# -gt 0 ] || { sed -n '2,12s/^# \{0,1\}//p' "$0" >&2; exit 2; }

scratch=$(mktemp -d)
started=()
clean_up() {
  [ ${#started[@]} = 0 ] || kill "${started[@]}" 2>/dev/null || true
  exec 9>&-
  wait || true
  rm -rf "$scratch"
}
trap clean_up EXIT

wait_for() {  # wait_for <what> <test...>
  local what=$1 tries
  shift
  for tries in {1..400}; do "$@" && return; sleep 0.05; done
  echo "with_pcscd.sh: $what did not come up" >&2
  cat "$scratch"/*.log >&2
  exit 1
}

if [ ! -S /run/pcscd/pcscd.comm ]; then
  as_root=()
  if [ "$(id -u)" != 0 ]; then
    echo "The PC/SC daemon, which programs reach tokens through, is not running. Only root can start it, so sudo may ask for your password." >&2
    sudo true 2>/dev/null || { echo "Have root run 'systemctl start pcscd.socket', or 'pcscd', and try again." >&2; exit 1; }
    as_root=(sudo -n)
  fi
  # Ordinary users do not search its folder. It ends when this pipe closes: a signal would need root again.
  exec 9> >("${as_root[@]}" sh -c 'trap "" INT; /usr/sbin/pcscd --foreground --critical & read -r _; kill $!; wait' >"$scratch/pcscd.log" 2>&1)
  wait_for pcscd test -S /run/pcscd/pcscd.comm
fi

if [ -n "$with_token" ]; then
  folder=$(dirname "$0")/../..
  program=${SOFTWARE_TOKEN:-$(ls -t "$folder"/build/*/bin/software-token 2>/dev/null | head -n 1 || true)}
  [ -x "$program" ] || { echo "with_pcscd.sh: build the target software-token first, or name it in SOFTWARE_TOKEN" >&2; exit 1; }
  export TOKEN_CONTROL=$scratch/control
  mkfifo "$TOKEN_CONTROL"
  "$program" "${token_options[@]}" <>"$TOKEN_CONTROL" >"$scratch/token.log" 2>&1 9>&- &
  started+=($!)
  wait_for "the software token" grep -q '^PIN' "$scratch/token.log"
  cat "$scratch/token.log" >&2
fi

"$@" 9>&-
