#pragma once

#include "async/async.hpp"

namespace vezuz_izev::remote {

// The tasks of all shares, of both roles, for whoever has to wait until they have said goodbye.
class ShareTasks {
 public:
  void start(const asio::any_io_executor& runtime, Task<> share);
  Task<> all_ended();

 private:
  std::mutex mutex_;
  std::vector<std::shared_ptr<Event>> ends_;  // and no handles, since the runtime may end before this
};

}  // namespace vezuz_izev::remote
