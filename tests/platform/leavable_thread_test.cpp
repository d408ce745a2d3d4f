/*
 * Runs threads whose work keeps the object that owns them alive, and joins them from outside, from
 * inside, with a time limit and in a forked child. Each test steers its thread with promises, so
 * that the moment of the join is known. The destructor of the object fulfils another promise,
 * which shows when the last reference has gone.
 */
#include "platform/leavable_thread.h"

#include <future>

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

namespace orva::test {
namespace {

using namespace std::chrono_literals;
using platform::LeavableThread;
using platform::WithoutLimit;

using Signal = std::shared_ptr<std::promise<void>>;

// An object of the library: its thread keeps it alive and calls the host.
struct Object : std::enable_shared_from_this<Object> {
  explicit Object(Signal destroyed = nullptr) : destroyed(std::move(destroyed)) {}
  ~Object() {
    if (destroyed) destroyed->set_value();
  }
  void Start(std::function<void()> callHost) {
    // The work holds a reference to the object, and the object holds the thread. This circle lasts
    // until the work is released, which must not wait for the object to be destroyed.
    thread = LeavableThread("orva-test", [self = shared_from_this(), callHost] { callHost(); });
  }

  const Signal destroyed;
  LeavableThread thread;
};

TEST(LeavableThread, IsNotAwaitedFromInsideButByALaterStop) {
  const auto object = std::make_shared<Object>();
  std::promise<void> started;
  bool wasCurrent = false, hadEnded = true, isOver = false;
  object->Start([&] {
    // The thread may run before Start has assigned the member that it is about to use, so it waits
    // until Start has returned.
    started.get_future().wait();
    wasCurrent = object->thread.IsCurrent();
    hadEnded = object->thread.Join(WithoutLimit);
    isOver = true;
  });
  started.set_value();
  EXPECT_TRUE(object->thread.Join(WithoutLimit));
  // The plain bools may be read here because the join came after the last write to them.
  EXPECT_TRUE(wasCurrent && !hadEnded && isOver);
  EXPECT_FALSE(object->thread.IsCurrent());
  EXPECT_EQ(object.use_count(), 1) << "the work is released before the join returns";
  EXPECT_TRUE(object->thread.Join()) << "a second stop finds nothing to wait for";
}

TEST(LeavableThread, ThatIsStuckInTheHostIsLeftBehindWithAllThatItUses) {
  std::promise<void> entered, released;
  const Signal destroyed = std::make_shared<std::promise<void>>();
  auto object = std::make_shared<Object>(destroyed);
  object->Start([&] {
    entered.set_value();
    released.get_future().wait();
  });
  entered.get_future().wait();
  EXPECT_FALSE(object->thread.Join(1ms));
  // From here on the work holds the last reference, so the destructor can't run before the host
  // call returns.
  object.reset();
  std::future<void> isDestroyed = destroyed->get_future();
  EXPECT_EQ(isDestroyed.wait_for(0s), std::future_status::timeout);
  released.set_value();
  isDestroyed.wait(); // on its own thread
}

// Odd rounds join without patience and even rounds just drop the object, so the last reference
// goes at varying moments of the start.
TEST(LeavableThread, MayLoseItsObjectWhileItStarts) {
  for (int round = 0; round < 200; ++round) {
    const Signal destroyed = std::make_shared<std::promise<void>>();
    // This lives outside the inner block because the thread may write it after the object has left
    // that block.
    bool hasRun = false;
    {
      const auto object = std::make_shared<Object>(destroyed);
      object->Start([&] { hasRun = true; });
      if (round % 2) object->thread.Join(0ms);
    }
    destroyed->get_future().wait();
    EXPECT_TRUE(hasRun);
  }
}

// A host may destroy its objects, or exit, in a process that was forked while they had threads.
TEST(LeavableThread, IsNotAwaitedInTheChildOfAFork) {
  std::promise<void> released;
  const LeavableThread thread("orva-test", [&] { released.get_future().wait(); });
  const pid_t child = fork();
  // Only the forking thread exists in the child, and nobody there fulfils the promise, so a real
  // wait would never end. _exit skips the exit handlers that belong to the parent.
  if (!child) _exit(thread.Join(WithoutLimit) ? 0 : 1);
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
  released.set_value();
  EXPECT_TRUE(thread.Join(WithoutLimit));
}

} // namespace
} // namespace orva::test
