#include "integrations/minvoice/jobs/commands_at_work.hpp"

#include <algorithm>

namespace vezuz_izev::minvoice {

using PageGone = std::shared_ptr<CancellationSignal>;

struct CommandsAtWork::Command {
  std::vector<PageGone> pages;  // that wait for it
  const PageGone all_gone = std::make_shared<CancellationSignal>();
  std::optional<Answer> answer;
  Event ended;
};

Task<CommandsAtWork::Answer> CommandsAtWork::answer(JsonArray command, Caller caller, Work work) {
  command.emplace_back(caller.origin);
  const std::string name = write_json(std::move(command));
  while (true) {
    const auto [joined, is_new] = join(name, caller.cancellation);
    if (is_new) {
      caller.cancellation = joined->all_gone;
      co_await carry_out(name, joined, work(std::move(caller)));
      co_return *joined->answer;
    }
    co_await joined->ended.wait();
    const auto& answer = joined->answer;
    if (answer && (*answer || !joined->all_gone->fired() || caller.cancellation->fired())) co_return *answer;
  }
}

CommandsAtWork::Joined CommandsAtWork::join(const std::string& name, PageGone page_gone) {
  std::lock_guard lock(mutex_);
  const auto [entry, is_new] = commands_.try_emplace(name);
  if (is_new) entry->second = std::make_shared<Command>();
  entry->second->pages.push_back(std::move(page_gone));
  return {entry->second, is_new};
}

Task<> CommandsAtWork::carry_out(const std::string& name, std::shared_ptr<Command> command,
                                 Task<Answer> work) {
  struct End {
    CommandsAtWork& all;
    const std::string& name;
    Command& command;
    ~End() {
      std::lock_guard lock(all.mutex_);
      all.commands_.erase(name);
      command.ended.fire();
    }
  } end{*this, name, *command};
  co_await run_beside(watch(command),
                      [&](TaskHandle) { return keep_value(std::move(work), command->answer); });
}

Task<> CommandsAtWork::watch(std::shared_ptr<Command> command) {
  const auto page_that_waits = [&] {
    std::lock_guard lock(mutex_);
    const auto found = std::ranges::find_if_not(command->pages, [](auto& gone) { return gone->fired(); });
    return found == command->pages.end() ? nullptr : *found;
  };
  while (const PageGone page = page_that_waits()) co_await page->wait();
  command->all_gone->fire();
}

}  // namespace vezuz_izev::minvoice
