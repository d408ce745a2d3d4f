#include "companions/net/event_loop.h"

#include "companions/log.h"
#include "platform/thread.h"

#include <future>

#include <asio/executor_work_guard.hpp>
#include <asio/io_context.hpp>
#include <asio/post.hpp>
#include <asio/steady_timer.hpp>

namespace orva::net {

struct EventLoop::State {
  asio::io_context context{1};

  void Run() {
    const auto work = asio::make_work_guard(context);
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
    : state(std::make_shared<State>()),
      thread([state = state, threadName] {
        platform::NameThread(threadName);
        state->Run();
      }),
      threadId(thread.get_id()) {}

EventLoop::~EventLoop() {
  state->context.stop();
  IsCurrent() ? thread.detach() : thread.join();
}

void EventLoop::Post(Task task) { asio::post(state->context, std::move(task)); }

void EventLoop::Call(const Task& task) {
  if (IsCurrent()) return task();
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
  ++state->generation;
  state->timer.cancel();
}

} // namespace orva::net
