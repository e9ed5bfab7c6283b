#pragma once

#include "remote/share_board.hpp"
#include "remote/share_tasks.hpp"

namespace vezuz_izev::remote {

// A share is known by the signal that stops it.
using ShareStopSignal = std::shared_ptr<CancellationSignal>;

// A machine asks for one share at a time. All that a share tells the window goes through here, so that one
// that was replaced says nothing more, however late it ends.
class RequesterShareSlot {
 public:
  RequesterShareSlot(ShareBoard& board, ShareTasks& tasks) : board_(board), tasks_(tasks) {}

  // Shares can begin only in between. Closing stops the current one without a word.
  void open(asio::any_io_executor runtime);
  void close();

  // Stops the current share and runs the one that `begin` makes in its place. False while closed.
  bool replace(const std::function<Task<>(ShareStopSignal)>& begin);

  void report(const ShareStopSignal& share, RemoteShareEvent event);
  void finish(const ShareStopSignal& share, RemoteShareEvent last_event);

 private:
  ShareBoard& board_;
  ShareTasks& tasks_;
  std::mutex mutex_;
  std::optional<asio::any_io_executor> runtime_;
  ShareStopSignal current_;
};

}  // namespace vezuz_izev::remote
