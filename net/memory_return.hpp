#pragma once

namespace vezuz_izev {

// The allocator keeps freed pages that lie between used ones, so a flood of small blocks would stay with us.
// A few seconds after the last call they go back to the system. Cheap, and safe from any thread.
void return_free_memory_soon();

}  // namespace vezuz_izev
