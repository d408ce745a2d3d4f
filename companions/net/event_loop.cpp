/*
 * Runs an Asio context on one thread and brings tasks and timers to it. The thread's function
 * shares the State with the EventLoop, so the context can outlast that object until Run returns. A
 * Poster holds the State weakly, which is how it notices that the loop has gone. A timer's pending
 * wait shares its state in the same way, and a generation number tells whether the wait still
 * counts.
 */
#include "companions/net/event_loop.h"

#include "companions/log.h"

#include <future>

#include <asio/bind_allocator.hpp>
#include <asio/executor_work_guard.hpp>
#include <asio/io_context.hpp>
#include <asio/post.hpp>
#include <asio/steady_timer.hpp>

namespace orva::net {
namespace {

// This allocator always hands out the same place. Asio has given it back by the time it calls the handler.
template <class Value, size_t PlaceBytes>
struct OnePlace {
  using value_type = Value;
  // Asio allocates a type of its own through this. It has to be spelled out, since the standard's
  // default can't rebind a template that has a number among its parameters.
  template <class Other>
  struct rebind {
    using other = OnePlace<Other, PlaceBytes>;
  };

  explicit OnePlace(void* place) : place(place) {}
  template <class Other>
  OnePlace(const OnePlace<Other, PlaceBytes>& other) : place(other.place) {}
  bool operator==(const OnePlace&) const = default;

  Value* allocate(size_t /*count*/) {
    static_assert(sizeof(Value) <= PlaceBytes);
    return static_cast<Value*>(place);
  }
  void deallocate(Value* /*value*/, size_t /*count*/) {}

  void* place;
};

} // namespace

struct EventLoop::State {
  asio::io_context context{1};

  void Run() {
    // Without the guard, run() would return as soon as nothing waits.
    const auto work = asio::make_work_guard(context);
    // An exception leaves run() without stopping the context, so the loop enters it again and the
    // tasks behind the failed one still run.
    while (!context.stopped()) {
      try {
        context.run();
      } catch (const std::exception& error) {
        CompanionLog("[NET] a handler failed: %s", error.what());
      }
    }
  }
};

EventLoop::EventLoop(const char* threadName)
    : state(std::make_shared<State>()), thread(threadName, [state = state] { state->Run(); }) {}

EventLoop::~EventLoop() {
  // The work guard keeps run() going until this, so the join must come second.
  state->context.stop();
  thread.Join(platform::WithoutLimit);
}

void EventLoop::Post(Task task) { asio::post(state->context, std::move(task)); }

void EventLoop::Post(StandingTask& standing) {
  // While a post waits, its record fills `operation`, so a second one must not be made.
  if (standing.isWaiting.exchange(true)) return;
  const OnePlace<std::byte, sizeof standing.operation> allocator(standing.operation);
  asio::post(state->context, asio::bind_allocator(allocator, [&standing] {
               // This is cleared before the task runs, so that a post made meanwhile leads to
               // another run and isn't lost.
               standing.isWaiting = false;
               standing.task();
             }));
}

void EventLoop::Call(const Task& task) {
  // Waiting for the loop on its own thread would never end.
  if (IsCurrent()) return task();
  // The packaged task carries an exception over to get(), which throws it to the caller. It can't
  // be copied, as a Task must be, hence the shared pointer.
  const auto work = std::make_shared<std::packaged_task<void()>>(std::cref(task));
  std::future<void> done = work->get_future();
  Post([work] { (*work)(); });
  done.get();
}

EventLoop::Poster EventLoop::MakePoster() const {
  Poster poster;
  poster.state = state;
  return poster;
}

asio::io_context& EventLoop::Context() { return state->context; }

void EventLoop::Poster::Post(Task task) const {
  if (const auto loop = state.lock()) asio::post(loop->context, std::move(task));
}

struct Timer::State : std::enable_shared_from_this<State> {
  explicit State(asio::io_context& context) : timer(context) {}

  void Wait(Milliseconds delay, bool repeats, Task task) {
    timer.expires_after(delay);
    timer.async_wait([self = shared_from_this(), expected = ++generation, delay, repeats,
                      task = std::move(task)](const asio::error_code&) {
      if (self->generation != expected) return;
      // The next wait is set before the task runs, so the task can still cancel or replace it.
      if (repeats) self->Wait(delay, repeats, task);
      task();
    });
  }

  asio::steady_timer timer;
  uint64_t generation = 0; // Asio can't cancel a wait that has already expired
};

Timer::Timer(EventLoop& loop) : state(std::make_shared<State>(loop.Context())) {}
Timer::~Timer() { Cancel(); }
void Timer::Start(Milliseconds delay, Task task) { state->Wait(delay, /*repeats=*/false, std::move(task)); }
void Timer::Repeat(Milliseconds period, Task task) { state->Wait(period, /*repeats=*/true, std::move(task)); }

void Timer::Cancel() {
  // A handler that is already queued finds another number than it expects and returns.
  ++state->generation;
  state->timer.cancel();
}

} // namespace orva::net
