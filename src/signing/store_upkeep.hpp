#pragma once

#include "async/async.hpp"
#include "signing/store.hpp"

namespace vezuz_izev {

// Sees to it that the store is true and stays small, for as long as it runs. It fails the websites' requests
// that an earlier run left open; and since any page can ask hundreds of times a second, it keeps of the
// requests that the person has not answered only the newest 10,000.
//
// Only the one agent that answers the pages may do this: another start opens the store too, and ends.
Task<> keep_up_store(std::shared_ptr<SignerStore> store);

}  // namespace vezuz_izev
