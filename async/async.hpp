#pragma once

#include <atomic>
#include <boost/asio/awaitable.hpp>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/experimental/concurrent_channel.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/asio/strand.hpp>
#include <boost/asio/this_coro.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <chrono>
#include <concepts>
#include <deque>
#include <expected>
#include <functional>
#include <future>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "foundation/wanted_work.hpp"

// Tasks, the runtime that runs them, and the few things they wait for.
//
// A task that nobody waits for any more is cancelled: it unwinds from where it waits by an exception, and its
// destructors clean up. Never catch that exception and go on.
namespace vezuz_izev {

namespace asio = boost::asio;

template <class T = void>
using Task = asio::awaitable<T>;

using Milliseconds = std::chrono::milliseconds;

// Something that happens once. Any thread may fire it, any number of tasks may wait for it.
class Event {
 public:
  Event();
  Event(const Event&) = delete;
  Event& operator=(const Event&) = delete;

  void fire();
  bool fired() const { return state_->fired.load(); }
  Task<> wait();

 private:
  friend class EventWaiter;
  template <class T>
  friend class Channel;
  void clear();  // a channel's events happen again and again
  using Bell = asio::experimental::concurrent_channel<void(boost::system::error_code)>;
  struct State {
    std::atomic<bool> fired{false};
    std::mutex mutex;
    std::vector<std::shared_ptr<Bell>> bells;
  };
  std::shared_ptr<State> state_;
};

// Wakes at the first of several events and says which, as an index. When more than one has happened by then,
// the one named first wins: `first_of(cancelled, deadline, answered)` never returns an answer after a
// cancellation.
Task<std::size_t> first_of(std::vector<Event*> events);

template <std::same_as<Event>... More>
Task<std::size_t> first_of(Event& first, More&... more) {
  std::vector<Event*> events{&first, &more...};
  return first_of(std::move(events));
}

// The calling connection's signal that its client has gone. The endpoint fires it; flows test and await it.
class CancellationSignal : public Event {};

// Fires `passed` when the time is up; the destructor takes the timer back.
class Deadline {
 public:
  Deadline(const asio::any_io_executor& executor, std::chrono::nanoseconds after);
  ~Deadline();
  Deadline(const Deadline&) = delete;
  Deadline& operator=(const Deadline&) = delete;

  Event& passed() { return *passed_; }

 private:
  std::shared_ptr<Event> passed_;
  std::shared_ptr<asio::steady_timer> timer_;
};

Task<> sleep_for(std::chrono::nanoseconds duration);

// A value that travels once, from any thread to one waiting task. A sender that is destroyed without sending,
// or a receiver that is gone, ends the exchange for the other side.
template <class T>
class OneShot {
  struct State {
    std::mutex mutex;
    std::optional<T> value;
    bool receiver_gone = false;
    Event settled;
  };

 public:
  class Sender {
   public:
    Sender() = default;
    explicit Sender(std::shared_ptr<State> state) : state_(std::move(state)) {}
    Sender(Sender&&) = default;
    Sender& operator=(Sender&& other) {
      close();
      state_ = std::move(other.state_);
      return *this;
    }
    ~Sender() { close(); }

    // False when nobody will receive the value, which is then released here.
    bool send(T value) {
      const auto state = std::exchange(state_, nullptr);
      if (!state) return false;
      {
        std::lock_guard lock(state->mutex);
        if (state->receiver_gone) return false;
        state->value.emplace(std::move(value));
      }
      state->settled.fire();
      return true;
    }

    bool abandoned() const {
      if (!state_) return true;
      std::lock_guard lock(state_->mutex);
      return state_->receiver_gone;
    }

   private:
    void close() {
      if (const auto state = std::exchange(state_, nullptr)) state->settled.fire();
    }
    std::shared_ptr<State> state_;
  };

  class Receiver {
   public:
    explicit Receiver(std::shared_ptr<State> state) : state_(std::move(state)) {}
    Receiver(Receiver&&) = default;
    Receiver& operator=(Receiver&&) = delete;
    ~Receiver() {
      if (!state_) return;
      std::optional<T> unclaimed;
      std::lock_guard lock(state_->mutex);
      state_->receiver_gone = true;
      unclaimed.swap(state_->value);
    }

    Event& settled() { return state_->settled; }  // a value has come, or never will
    std::optional<T> take() {
      std::lock_guard lock(state_->mutex);
      return std::exchange(state_->value, std::nullopt);
    }
    Task<std::optional<T>> receive() {
      co_await settled().wait();
      co_return take();
    }

   private:
    std::shared_ptr<State> state_;
  };

  static std::pair<Sender, Receiver> make() {
    auto state = std::make_shared<State>();
    return {Sender(state), Receiver(state)};
  }
};

// A queue with room for `capacity` values, between tasks and threads.
template <class T>
class Channel {
 public:
  explicit Channel(std::size_t capacity) : capacity_(capacity) { room_.fire(); }

  // For `first_of`: fired while a value waits, or the channel is closed.
  Event& ready() { return ready_; }

  // Waits for room. False when the channel is closed.
  Task<bool> send(T value) {
    while (!push(value)) {
      if (closed()) co_return false;
      co_await room_.wait();
    }
    co_return true;
  }

  std::optional<T> take() {
    std::lock_guard lock(mutex_);
    if (values_.empty()) return std::nullopt;
    std::optional<T> value(std::move(values_.front()));
    values_.pop_front();
    if (values_.empty() && !closed_) ready_.clear();
    room_.fire();
    return value;
  }

  // None when the channel is closed and everything in it was received.
  Task<std::optional<T>> receive() {
    while (true) {
      co_await ready_.wait();
      std::optional<T> value = take();
      if (value || drained()) co_return value;
    }
  }

  void close() {
    std::lock_guard lock(mutex_);
    closed_ = true;
    ready_.fire();
    room_.fire();
  }

  bool closed() const {
    std::lock_guard lock(mutex_);
    return closed_;
  }

 private:
  bool drained() const {
    std::lock_guard lock(mutex_);
    return closed_ && values_.empty();
  }

  bool push(T& value) {
    std::lock_guard lock(mutex_);
    if (closed_ || values_.size() >= capacity_) return false;
    values_.push_back(std::move(value));
    if (values_.size() == capacity_) room_.clear();
    ready_.fire();
    return true;
  }

  mutable std::mutex mutex_;
  std::deque<T> values_;
  std::size_t capacity_;
  bool closed_ = false;
  Event ready_, room_;
};

// ---- For whom a task works

// Any page reaches us. So a task works for a stranger until somebody vouches for whoever it serves: the store
// for a paired website, or the person who has just agreed to a request. It holds for all tasks that take
// turns on one strand.
void trust(const asio::any_io_executor& executor, bool is_trusted = true);
bool is_trusted(const asio::any_io_executor& executor);

// ---- Calls that block

// What a call waits for before it gets a thread. Waiting takes none.
enum class Line {
  // Computing on what somebody has sent: strangers' one at a time, whatever its size, and that of people we
  // know beside it. A call that names no line stands here.
  computing,
  peers,  // servers that may take their time: a few at a time, strangers' apart
  none,   // for what has an order of its own, as the tokens have
};

// Threads for calls that block. They come with demand and go when they have been idle for a while.
class BlockingPool {
 public:
  static BlockingPool& of(const asio::any_io_executor& executor);

  // The turn lasts until it is let go of, on any thread.
  virtual Task<std::shared_ptr<void>> take_turn(Line line, bool is_trusted) = 0;
  virtual void submit(std::function<void()> job) = 0;

 protected:
  ~BlockingPool() = default;
};

template <class Value>
struct BlockingOutcome {
  std::optional<Value> value;
  std::exception_ptr error;
  Event done;

  Value take() {
    if (error) std::rethrow_exception(error);
    return std::move(*value);
  }
};

template <>
struct BlockingOutcome<void> {
  std::exception_ptr error;
  Event done;

  void take() {
    if (error) std::rethrow_exception(error);
  }
};

// Runs `call` on the blocking pool, when its turn has come. If the waiting task is cancelled, a call that has
// not begun is dropped; one that has ends where it next looks (`foundation/wanted_work.hpp`), and keeps its
// turn until then. So it must own all that it touches.
template <class Call, class Value = std::invoke_result_t<Call&>>
Task<Value> run_blocking(Call call, Line line = Line::computing) {
  auto outcome = std::make_shared<BlockingOutcome<Value>>();
  const auto wanted = std::make_shared<std::optional<Call>>(std::move(call));
  const auto executor = co_await asio::this_coro::executor;
  BlockingPool& pool = BlockingPool::of(executor);
  auto turn = co_await pool.take_turn(line, is_trusted(executor));
  struct Waiting {
    std::stop_source gone;
    ~Waiting() { gone.request_stop(); }
  } waiting;
  auto job = [outcome, queued = std::weak_ptr(wanted), gone = waiting.gone.get_token(),
              turn = std::move(turn)]() mutable {
    const auto begun = queued.lock();
    if (!begun) return;
    const WantedWork work(std::move(gone));
    try {
      if constexpr (std::is_void_v<Value>)
        (**begun)();
      else
        outcome->value.emplace((**begun)());
    } catch (...) {
      outcome->error = std::current_exception();
    }
    begun->reset();
    turn.reset();
    outcome->done.fire();
  };
  pool.submit(std::move(job));
  co_await outcome->done.wait();
  co_return outcome->take();
}

// A task's executor is a strand: what runs on it takes turns. These give that strand, or a new one on a
// runtime's executor, for a stranger; and the runtime's executor, also from inside a task.
asio::strand<asio::any_io_executor> strand_of(const asio::any_io_executor& executor);
asio::any_io_executor runtime_of(const asio::any_io_executor& executor);

// A running task. Dropping the handle lets the task go on.
class TaskHandle {
 public:
  TaskHandle() = default;

  Event& finished() { return state_->finished; }
  void cancel();  // the task unwinds at its next wait

  // Fires `signal`, waits for the task to end by itself for at most `patience`, then cancels it.
  Task<> stop(CancellationSignal& signal, std::chrono::nanoseconds patience = std::chrono::seconds(2));

 private:
  friend class Runtime;
  friend TaskHandle spawn(const asio::any_io_executor& executor, Task<> task);
  struct State {
    explicit State(const asio::any_io_executor& executor) : strand(strand_of(executor)) {}
    asio::strand<asio::any_io_executor> strand;
    asio::cancellation_signal cancellation;
    Event finished;
  };
  std::shared_ptr<State> state_;
};

// Starts a task beside the others. On a runtime's executor it may run at the same moment as any other; on the
// executor of a task it takes turns with that one. An exception that leaves it is a bug and is reported on
// standard error; the unwinding of a cancelled task is not. While the runtime ends, the task is dropped
// unstarted.
TaskHandle spawn(const asio::any_io_executor& executor, Task<> task);

// Starts `child`, runs `body` beside it, and ends the child before it returns, also when the caller is
// cancelled. So the child may use what the caller owns, which a spawned task may not.
Task<> run_beside(Task<> child, std::function<Task<>(TaskHandle)> body);

template <class T>
Task<> keep_value(Task<T> task, std::optional<T>& value) {
  value.emplace(co_await std::move(task));
}

// Runs a task beside its watcher, and cancels it when that ends first. Then the task's value, if it has one
// and the watcher says that it counts.
template <class T>
Task<std::optional<T>> run_watched(Task<T> task, std::function<Task<bool>(TaskHandle)> watcher) {
  std::optional<T> value;
  std::optional<bool> counts;
  auto watch = [&](TaskHandle running) { return keep_value(watcher(std::move(running)), counts); };
  co_await run_beside(keep_value(std::move(task), value), std::move(watch));
  if (!*counts) co_return std::nullopt;
  co_return std::move(value);
}

// False when the limit passes first.
Task<bool> wait_for_end(std::chrono::nanoseconds limit, TaskHandle task);

// The task's value, or none when it was cancelled at its limit.
template <class T>
Task<std::optional<T>> with_limit(std::chrono::nanoseconds limit, Task<T> task) {
  return run_watched<T>(std::move(task), std::bind_front(wait_for_end, limit));
}

// False when the task was cancelled at its limit.
Task<bool> end_within(std::chrono::nanoseconds limit, Task<> task);

struct PoolLimits {
  std::size_t threads = 64;
  Milliseconds idle_time = std::chrono::seconds(10);
};

// Two worker threads and the blocking pool. The destructor cancels every task and waits until they have
// unwound, then for the calls that have begun on the blocking pool.
class Runtime {
 public:
  explicit Runtime(unsigned workers = 2, PoolLimits pool = {});
  ~Runtime();
  Runtime(const Runtime&) = delete;
  Runtime& operator=(const Runtime&) = delete;

  asio::any_io_executor executor();
  TaskHandle spawn(Task<> task) { return vezuz_izev::spawn(executor(), std::move(task)); }

  // Runs a task from an ordinary thread and waits for its value.
  template <class T>
  T run(Task<T> task) {
    std::promise<T> promise;
    auto future = promise.get_future();
    spawn([](Task<T> task, std::promise<T> promise) -> Task<> {
      try {
        if constexpr (std::is_void_v<T>) {
          co_await std::move(task);
          promise.set_value();
        } else {
          promise.set_value(co_await std::move(task));
        }
      } catch (...) {
        promise.set_exception(std::current_exception());
      }
    }(std::move(task), std::move(promise)));
    return future.get();
  }

 private:
  struct State;
  std::unique_ptr<State> state_;
};

}  // namespace vezuz_izev
