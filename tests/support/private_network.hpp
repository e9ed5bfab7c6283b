#pragma once

namespace vezuz_izev::testing {

// Moves this process, for good, into a network with nothing but its loopback interface, and gives it mounts
// of its own. Threads that run already stay behind, so call it before any. Under with_pcscd.sh the process is
// in such a place from the start, and stays there. False where this user may not make one.
bool enter_private_network();

}  // namespace vezuz_izev::testing
