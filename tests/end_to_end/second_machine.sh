#!/usr/bin/env bash
# Runs a command on a second machine: a network and a desk of its own, no PC/SC daemon, and a cable to the machine
# that this script is started on. For use inside desk.sh.
#
# The first machine is 10.77.0.1 and runs an agent; the command finds that agent's process in FIRST_MACHINE and its
# screen in FIRST_DISPLAY.
#
#   second_machine.sh <folder of the programs> command...
set -euo pipefail

if [ -n "${FIRST_MACHINE:-}" ]; then
  mount -t tmpfs no-pcscd /run/pcscd
  # As of containers, while none runs: it comes first, and leads nowhere.
  ip link add containers type veth peer name container
  ip address add 172.17.0.1/16 dev containers
  ip link set containers up
  ip link add lan type veth peer name lan netns "$FIRST_MACHINE"
  nsenter --target "$FIRST_MACHINE" --net sh -c 'ip address add 10.77.0.1/24 dev lan && ip link set lan up'
  ip address add 10.77.0.2/24 dev lan
  ip link set lan up
  ip link set lo up
  exec "$(dirname "$0")/desk.sh" "$@"
fi

programs=$1
shift
"$programs/make-local-tls"
"$programs/vezuz_izev" &
export FIRST_MACHINE=$! FIRST_DISPLAY=$DISPLAY
trap 'kill "$FIRST_MACHINE"' EXIT
unshare --net --mount -- "$0" "$@"
