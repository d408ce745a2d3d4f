#include "companions/call/main_loop.h"

#include "companions/call/gstreamer.h"
#include "platform/thread.h"

#include <atomic>
#include <future>
#include <utility>

namespace orva::call {
namespace {

void Attach(GSource* source, GMainContext* context, std::function<gboolean()> handler) {
  using Handler = Closure<gboolean()>;
  g_source_set_callback(source, Handler::Call, Handler::New(std::move(handler)), Handler::Delete);
  g_source_attach(source, context);
}

} // namespace

struct MainLoop::State {
  void Run() {
    constexpr int MostLastRounds = 100; // a source may be ready for ever
    g_main_context_push_thread_default(context.get());
    while (!isEnding) g_main_context_iteration(context.get(), /*may_block=*/true);
    for (int round = 0; round < MostLastRounds && g_main_context_iteration(context.get(), /*may_block=*/false);)
      ++round;
    g_main_context_pop_thread_default(context.get());
  }

  void Post(Task task) {
    const Owned<GSource, g_source_unref> source(g_idle_source_new());
    g_source_set_priority(source.get(), G_PRIORITY_DEFAULT); // or a busy socket starves it
    Attach(source.get(), context.get(), [this, task = std::move(task)] {
      if (!isEnding) task();
      return G_SOURCE_REMOVE;
    });
  }

  std::atomic<bool> isEnding = false;
  const Owned<GMainContext, g_main_context_unref> context{g_main_context_new()};
};

MainLoop::MainLoop(const char* threadName)
    : state(std::make_shared<State>()),
      thread([state = state, threadName] {
        platform::NameThread(threadName);
        state->Run();
      }),
      threadId(thread.get_id()) {}

MainLoop::~MainLoop() {
  state->isEnding = true;
  g_main_context_wakeup(Context());
  IsCurrent() ? thread.detach() : thread.join();
}

void MainLoop::Post(Task task) { state->Post(std::move(task)); }

void MainLoop::Call(const Task& task) {
  if (IsCurrent()) return task();
  const auto work = std::make_shared<std::packaged_task<void()>>(std::cref(task));
  std::future<void> done = work->get_future();
  Post([work] { (*work)(); });
  done.get();
}

MainLoop::Poster MainLoop::MakePoster() const {
  Poster poster;
  poster.state = state;
  return poster;
}

GMainContext* MainLoop::Context() const { return state->context.get(); }

void MainLoop::Poster::Post(Task task) const {
  if (const auto loop = state.lock()) loop->Post(std::move(task));
}

void LoopTimer::Set(std::chrono::milliseconds delay, MainLoop::Task task, bool repeats) {
  Cancel();
  source = g_timeout_source_new(guint(delay.count()));
  Attach(source, context, [task = std::move(task), repeats] {
    task();
    return repeats;
  });
}

void LoopTimer::Cancel() {
  if (!source) return;
  g_source_destroy(source);
  g_source_unref(std::exchange(source, nullptr));
}

} // namespace orva::call
