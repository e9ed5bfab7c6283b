#pragma once

#include "foundation/json.hpp"
#include "signing/caller.hpp"

namespace vezuz_izev::minvoice {

// People click twice, and pages ask again when an answer takes long. So whoever sends a command that is at
// work for the same website waits for its answer, and nobody is asked twice. Safe from any thread.
class CommandsAtWork {
 public:
  using Answer = Result<std::string>;
  using Work = std::function<Task<Answer>(Caller caller)>;

  // `command` holds all that tells it from another one. The caller that `work` gets is cancelled when every
  // page that waits has gone. What fails then is begun anew for a page that has asked since.
  Task<Answer> answer(JsonArray command, Caller caller, Work work);

 private:
  struct Command;
  struct Joined {
    std::shared_ptr<Command> command;
    bool is_new;  // so the one who joined does the work
  };

  Joined join(const std::string& name, std::shared_ptr<CancellationSignal> page_gone);
  Task<> carry_out(const std::string& name, std::shared_ptr<Command> command, Task<Answer> work);
  Task<> watch(std::shared_ptr<Command> command);

  std::mutex mutex_;
  std::map<std::string, std::shared_ptr<Command>> commands_;
};

}  // namespace vezuz_izev::minvoice
