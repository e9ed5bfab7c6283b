#pragma once

#include "async/async.hpp"
#include "foundation/result.hpp"

namespace vezuz_izev::remote {

// A link is put to the person once, however many pages open it: a second tab, or a browser that comes back
// with its old ones.
class OpenedLinks {
 public:
  struct Decision {
    Event settled;
    std::optional<Result<>> outcome;  // none when it was given up, and may be asked for again
  };
  struct Opening {
    std::shared_ptr<Decision> decision;
    bool is_first;
  };

  // Whoever is first settles the decision and holds it until the share is over. The others only wait for it.
  Opening open(const std::string& request_hash);

 private:
  struct Known {
    std::mutex mutex;
    std::map<std::string, std::shared_ptr<Decision>> decisions;
  };
  const std::shared_ptr<Known> known_ = std::make_shared<Known>();
};

}  // namespace vezuz_izev::remote
