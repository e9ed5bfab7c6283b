#include "async/async.hpp"

#include <fmt/format.h>

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/bind_cancellation_slot.hpp>
#include <boost/asio/dispatch.hpp>
#include <boost/asio/post.hpp>

#include <condition_variable>
#include <csignal>
#include <cstdio>
#include <deque>
#include <thread>
#include <unordered_map>

#include "async/turns.hpp"

namespace vezuz_izev {

// Hangs one bell on several events and takes it down again on every way out.
class EventWaiter {
 public:
  EventWaiter(const asio::any_io_executor& executor, std::vector<Event*> events)
      : bell_(std::make_shared<Event::Bell>(executor, 1)) {
    for (Event* event : events) {
      std::lock_guard lock(event->state_->mutex);
      if (event->fired()) bell_->try_send(boost::system::error_code());
      event->state_->bells.push_back(bell_);
      states_.push_back(event->state_);
    }
  }

  ~EventWaiter() {
    for (const auto& state : states_) {
      std::lock_guard lock(state->mutex);
      std::erase(state->bells, bell_);
    }
  }

  Task<> rung() {
    // A receive that was taken back says so in the channel's own code; the rest of the house knows one code
    // for it.
    const auto [error] = co_await bell_->async_receive(asio::as_tuple(asio::use_awaitable));
    if (error) throw boost::system::system_error(asio::error::operation_aborted);
  }

 private:
  std::shared_ptr<Event::Bell> bell_;
  std::vector<std::shared_ptr<Event::State>> states_;
};

Event::Event() : state_(std::make_shared<State>()) {}

void Event::fire() {
  const auto state = state_;  // a woken waiter may destroy this event
  std::lock_guard lock(state->mutex);
  if (state->fired.exchange(true)) return;
  for (const auto& bell : state->bells) bell->try_send(boost::system::error_code());
}

void Event::clear() {
  std::lock_guard lock(state_->mutex);
  state_->fired = false;
}

Task<> Event::wait() {
  std::vector<Event*> only(1, this);
  co_await first_of(std::move(only));
}

Task<std::size_t> first_of(std::vector<Event*> events) {
  const auto executor = co_await asio::this_coro::executor;
  EventWaiter waiter(executor, events);
  while (true) {
    for (std::size_t i = 0; i < events.size(); ++i)
      if (events[i]->fired()) co_return i;
    co_await waiter.rung();
  }
}

Deadline::Deadline(const asio::any_io_executor& executor, std::chrono::nanoseconds after)
    : passed_(std::make_shared<Event>()),
      timer_(std::make_shared<asio::steady_timer>(strand_of(executor), after)) {
  timer_->async_wait([passed = passed_](boost::system::error_code error) {
    if (!error) passed->fire();
  });
}

Deadline::~Deadline() {
  // Timers are not safe to touch from two threads; their strand is where they may be cancelled.
  asio::dispatch(timer_->get_executor(), [timer = timer_] { timer->cancel(); });
}

Task<> sleep_for(std::chrono::nanoseconds duration) {
  const auto executor = co_await asio::this_coro::executor;
  asio::steady_timer timer(executor, duration);
  co_await timer.async_wait(asio::use_awaitable);
}

namespace {

class GrowingPool {
 public:
  void set_limits(PoolLimits limits) {
    std::lock_guard lock(mutex_);
    limits_ = limits;
  }

  void submit(std::function<void()> job) {
    std::lock_guard lock(mutex_);
    if (stopping_) return;  // whoever waits for it is being ended too
    // First the thread: when there can be none, the caller fails, and so must its job.
    if (jobs_.size() >= idle_ && threads_.size() < limits_.threads) threads_.emplace_back([this] { work(); });
    jobs_.push_back(std::move(job));
    work_.notify_one();
  }

  // Drops the jobs that have not begun, and waits for the others.
  void join() {
    std::deque<std::function<void()>> dropped;
    std::vector<std::jthread> threads;
    {
      std::lock_guard lock(mutex_);
      stopping_ = true;
      dropped.swap(jobs_);
      threads.swap(threads_);
      threads.push_back(std::move(retired_));
    }
    work_.notify_all();
  }

 private:
  void work() {
    std::unique_lock lock(mutex_);
    while (true) {
      ++idle_;
      work_.wait_for(lock, limits_.idle_time, [this] { return stopping_ || !jobs_.empty(); });
      --idle_;
      if (stopping_) return;
      if (jobs_.empty()) return retire(lock);
      auto job = std::move(jobs_.front());
      jobs_.pop_front();
      lock.unlock();
      job();
      job = nullptr;
      lock.lock();
    }
  }

  // No thread can join itself, so each joins the one that retired before it.
  void retire(std::unique_lock<std::mutex>& lock) {
    const auto own = std::ranges::find(threads_, std::this_thread::get_id(), &std::jthread::get_id);
    const std::jthread before = std::exchange(retired_, std::move(*own));
    threads_.erase(own);
    lock.unlock();
  }

  std::mutex mutex_;
  std::condition_variable work_;
  PoolLimits limits_;
  std::deque<std::function<void()>> jobs_;
  std::vector<std::jthread> threads_;
  std::jthread retired_;
  std::size_t idle_ = 0;
  bool stopping_ = false;
};

// The pool hangs on the I/O context, so that a task finds it without being handed it.
class PoolService final : public asio::execution_context::service, public BlockingPool {
 public:
  using key_type = PoolService;
  static inline asio::execution_context::id id;

  explicit PoolService(asio::execution_context& context) : service(context) {}

  Task<std::shared_ptr<void>> take_turn(Line line, bool is_trusted) override {
    if (line == Line::none) co_return nullptr;
    Lines& lines = is_trusted ? known_ : strangers_;
    auto turn = co_await (line == Line::peers ? lines.peers : lines.computing).take();
    co_return std::make_shared<Turns::Turn>(std::move(turn));
  }

  void submit(std::function<void()> job) override { pool_.submit(std::move(job)); }
  void set_limits(PoolLimits limits) { pool_.set_limits(limits); }
  void join() { pool_.join(); }

 private:
  struct Lines {
    Turns computing, peers;
  };

  void shutdown() override { pool_.join(); }

  // Together they leave some of the pool's threads to the tokens.
  Lines strangers_{.computing = Turns(1), .peers = Turns(8)};
  Lines known_{.computing = Turns(8), .peers = Turns(24)};
  GrowingPool pool_;
};

// Every running task, so that the runtime can end them in order: by cancelling them while its threads still
// run.
class TaskRegistry final : public asio::execution_context::service {
 public:
  using key_type = TaskRegistry;
  static inline asio::execution_context::id id;

  explicit TaskRegistry(asio::execution_context& context) : service(context) {}

  static TaskRegistry& of(const asio::any_io_executor& executor) {
    return asio::use_service<TaskRegistry>(asio::query(executor, asio::execution::context));
  }

  // False when no task may start any more.
  bool add(const void* key, TaskHandle task) {
    std::lock_guard lock(mutex_);
    if (ending_) return false;
    tasks_.emplace(key, std::move(task));
    return true;
  }

  void remove(const void* key) {
    std::lock_guard lock(mutex_);
    tasks_.erase(key);
    if (tasks_.empty()) none_left_.notify_all();
  }

  bool is_ending() const { return ending_; }

  // However long it takes: tasks that are destroyed with the I/O context would still wake each other through
  // it.
  void end_all() {
    std::unique_lock lock(mutex_);
    ending_ = true;
    for (auto& [key, task] : tasks_) task.cancel();
    none_left_.wait(lock, [this] { return tasks_.empty(); });
  }

 private:
  void shutdown() override {
    std::lock_guard lock(mutex_);
    tasks_.clear();
  }

  std::mutex mutex_;
  std::condition_variable none_left_;
  std::unordered_map<const void*, TaskHandle> tasks_;
  std::atomic<bool> ending_ = false;
};

}  // namespace

BlockingPool& BlockingPool::of(const asio::any_io_executor& executor) {
  return asio::use_service<PoolService>(asio::query(executor, asio::execution::context));
}

using Strand = asio::strand<asio::any_io_executor>;

namespace {

// The runtime's executor, as the tasks of one strand know it: with a note on whom they work for. All but the
// note is handed on.
class AskersExecutor {
 public:
  explicit AskersExecutor(asio::any_io_executor runtime) : runtime_(std::move(runtime)) {}

  const asio::any_io_executor& runtime() const { return runtime_; }
  std::atomic<bool>& is_trusted() const { return *is_trusted_; }

  template <class Function>
  void execute(Function&& function) const {
    runtime_.execute(std::forward<Function>(function));
  }
  template <class Property>
    requires asio::can_query_v<const asio::any_io_executor&, Property>
  decltype(auto) query(const Property& property) const {
    return asio::query(runtime_, property);
  }
  template <class Property>
    requires asio::can_require_v<const asio::any_io_executor&, Property>
  AskersExecutor require(const Property& property) const {
    return {asio::require(runtime_, property), is_trusted_};
  }
  template <class Property>
    requires asio::can_prefer_v<const asio::any_io_executor&, Property>
  AskersExecutor prefer(const Property& property) const {
    return {asio::prefer(runtime_, property), is_trusted_};
  }
  friend bool operator==(const AskersExecutor&, const AskersExecutor&) noexcept = default;

 private:
  AskersExecutor(asio::any_io_executor runtime, std::shared_ptr<std::atomic<bool>> is_trusted)
      : runtime_(std::move(runtime)), is_trusted_(std::move(is_trusted)) {}

  asio::any_io_executor runtime_;
  std::shared_ptr<std::atomic<bool>> is_trusted_ = std::make_shared<std::atomic<bool>>(false);
};

// None outside a task.
const AskersExecutor* askers_executor(const asio::any_io_executor& executor) {
  const Strand* const own = executor.target<Strand>();
  return own ? own->get_inner_executor().target<AskersExecutor>() : nullptr;
}

}  // namespace

Strand strand_of(const asio::any_io_executor& executor) {
  const Strand* const own = executor.target<Strand>();
  return own ? *own : Strand(asio::any_io_executor(AskersExecutor(executor)));
}

asio::any_io_executor runtime_of(const asio::any_io_executor& executor) {
  const AskersExecutor* const own = askers_executor(executor);
  return own ? own->runtime() : executor;
}

void trust(const asio::any_io_executor& executor, bool is_trusted) {
  if (const AskersExecutor* const own = askers_executor(executor)) own->is_trusted() = is_trusted;
}

bool is_trusted(const asio::any_io_executor& executor) {
  const AskersExecutor* const own = askers_executor(executor);
  return own && own->is_trusted();
}

void TaskHandle::cancel() {
  asio::post(state_->strand,
             [state = state_] { state->cancellation.emit(asio::cancellation_type::terminal); });
}

Task<> TaskHandle::stop(CancellationSignal& signal, std::chrono::nanoseconds patience) {
  signal.fire();
  const auto executor = co_await asio::this_coro::executor;
  Deadline deadline(executor, patience);
  if (co_await first_of(finished(), deadline.passed()) == 0) co_return;
  cancel();
  co_await finished().wait();
}

namespace {

void report_failure(std::exception_ptr error) {
  if (!error) return;
  try {
    std::rethrow_exception(error);
  } catch (const boost::system::system_error& failure) {
    if (failure.code() != asio::error::operation_aborted)
      fmt::print(stderr, "task failed: {}\n", failure.what());
  } catch (const std::exception& failure) {
    fmt::print(stderr, "task failed: {}\n", failure.what());
  }
}

}  // namespace

TaskHandle spawn(const asio::any_io_executor& executor, Task<> task) {
  TaskHandle handle;
  handle.state_ = std::make_shared<TaskHandle::State>(executor);
  const auto state = handle.state_;
  TaskRegistry& registry = TaskRegistry::of(executor);
  if (!registry.add(state.get(), handle)) {
    state->finished.fire();
    return handle;
  }
  auto ended = [state, &registry](std::exception_ptr error) {
    state->finished.fire();
    registry.remove(state.get());
    report_failure(error);
  };
  // Posted, since it would otherwise run at once, inside the caller and under the caller's locks.
  asio::post(state->strand, [state, task = std::move(task), ended = std::move(ended)]() mutable {
    asio::co_spawn(state->strand, std::move(task),
                   asio::bind_cancellation_slot(state->cancellation.slot(), std::move(ended)));
  });
  if (registry.is_ending()) handle.cancel();  // which may have been said before there was anything to cancel
  return handle;
}

Task<> run_beside(Task<> child, std::function<Task<>(TaskHandle)> body) {
  const auto executor = co_await asio::this_coro::executor;
  TaskHandle running = spawn(executor, std::move(child));
  std::exception_ptr leaving;
  try {
    Task<> watching = body(running);
    co_await std::move(watching);
  } catch (...) {
    leaving = std::current_exception();
  }
  if (!running.finished().fired()) {
    // A cancelled task can wait for nothing more, and a cancellation that comes now would be forgotten; hence
    // this.
    auto cancelled = std::make_shared<std::atomic<bool>>(false);
    auto take_note = [cancelled](asio::cancellation_type) {
      *cancelled = true;
      return asio::cancellation_type::none;
    };
    co_await asio::this_coro::reset_cancellation_state(take_note);
    running.cancel();
    co_await running.finished().wait();
    co_await asio::this_coro::reset_cancellation_state(asio::enable_terminal_cancellation());
    if (*cancelled && !leaving)
      leaving = std::make_exception_ptr(boost::system::system_error(asio::error::operation_aborted));
  }
  if (leaving) std::rethrow_exception(leaving);
}

Task<bool> wait_for_end(std::chrono::nanoseconds limit, TaskHandle task) {
  const auto executor = co_await asio::this_coro::executor;
  Deadline deadline(executor, limit);
  co_return co_await first_of(task.finished(), deadline.passed()) == 0;
}

namespace {

Task<bool> true_at_the_end_of(Task<> task) {
  co_await std::move(task);
  co_return true;
}

}  // namespace

Task<bool> end_within(std::chrono::nanoseconds limit, Task<> task) {
  const auto ended = co_await with_limit(limit, true_at_the_end_of(std::move(task)));
  co_return ended.has_value();
}

struct Runtime::State {
  asio::io_context context;
  asio::executor_work_guard<asio::io_context::executor_type> work = asio::make_work_guard(context);
  std::vector<std::thread> workers;
};

Runtime::Runtime(unsigned workers, PoolLimits pool) : state_(std::make_unique<State>()) {
  asio::use_service<PoolService>(state_->context).set_limits(pool);
  std::signal(SIGPIPE, SIG_IGN);  // a peer that leaves while it is written to must not end this process
  for (unsigned i = 0; i < workers; ++i) state_->workers.emplace_back([this] { state_->context.run(); });
}

Runtime::~Runtime() {
  TaskRegistry::of(executor()).end_all();
  state_->context.stop();
  for (std::thread& worker : state_->workers) worker.join();
  asio::use_service<PoolService>(state_->context).join();
}

asio::any_io_executor Runtime::executor() {
  return state_->context.get_executor();
}

}  // namespace vezuz_izev
