# What the scripts beside this one begin with: a scratch folder, and an end for all that they have started.
set -euo pipefail

scratch=$(mktemp -d)
started=()
trap 'kill "${started[@]}" 2>/dev/null || true; wait; rm -rf "$scratch"' EXIT

await() {
  for _ in $(seq 600); do "$@" 2>/dev/null && return; sleep 0.1; done
  echo "waited in vain: $*" >&2
  return 1
}

# The window (the command given) takes its orders from descriptor 3 and says its answers in a file.
open_window() {
  mkfifo "$scratch/orders"
  "$@" <"$scratch/orders" >"$scratch/said" 2>&1 &
  started+=($!)
  exec 3>"$scratch/orders"
}
