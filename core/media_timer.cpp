#include "core/media_timer.h"

#include "core/log.h"

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>

namespace orva {
namespace {

using Clock = std::chrono::steady_clock;

double Seconds(Clock::duration duration) { return std::chrono::duration<double>(duration).count(); }

} // namespace

// The running half of a timer. It is shared with its thread, so that a timer may be stopped from its own tick.
class CAVTimer::Clockwork {
 public:
  static std::unique_ptr<Clockwork> Start(CAVTimer* timer) {
    auto clockwork = std::make_unique<Clockwork>();
    clockwork->state = std::make_shared<State>();
    clockwork->thread = std::thread(Run, clockwork->state, timer, double(timer->numerator) / timer->denominator);
    return clockwork;
  }

  ~Clockwork() {
    {
      const std::lock_guard guard(state->lock);
      state->stop = true;
    }
    state->changed.notify_all();
    thread.get_id() == std::this_thread::get_id() ? thread.detach() : thread.join();
  }

 private:
  struct State {
    std::mutex lock; // guards stop
    std::condition_variable changed;
    bool stop = false;
  };

  // Each tick has its place in the raster of the start, so that nothing adds up; ticks that come late follow at once.
  static void Run(std::shared_ptr<State> state, CAVTimer* timer, double period) {
    const Clock::time_point start = Clock::now();
    for (uint64_t number = 0;; ++number) {
      const double time = double(number) * period;
      const auto due = start + std::chrono::duration_cast<Clock::duration>(std::chrono::duration<double>(time));
      {
        std::unique_lock guard(state->lock);
        if (state->changed.wait_until(guard, due, [&] { return state->stop; })) return;
      }
      const Registration registration = timer->registration.load();
      if (registration.tick) registration.tick(timer, time, Seconds(Clock::now() - start), registration.context);
    }
  }

  std::shared_ptr<State> state;
  std::thread thread;
};

CAVTimer::CAVTimer() = default;
CAVTimer::~CAVTimer() { clockwork.reset(); }

uint32_t CAVTimer::Create(uint32_t newNumerator, uint32_t newDenominator) {
  numerator = newNumerator;
  denominator = newDenominator;
  period = double(numerator) / denominator;
  WriteLog("CAVTimer::Create( %2.6f )", period);
  return 0;
}

void CAVTimer::SetCallback(Tick tick, void* context) { registration.store({tick, context}); }

uint32_t CAVTimer::Start() {
  if (!numerator || !denominator) return 2;
  clockwork.reset(); // a start while running begins anew
  clockwork = Clockwork::Start(this);
  WriteLog("CAVTimer::Start( %2.6f )", period);
  return 0;
}

uint32_t CAVTimer::Stop() {
  WriteLog("CAVTimer::Stop()");
  clockwork.reset();
  return 0;
}

uint32_t CAVTimer::Destroy() {
  WriteLog("CAVTimer::Destroy()");
  Stop();
  numerator = denominator = 0;
  period = 0;
  SetCallback(nullptr, nullptr);
  return 0;
}

} // namespace orva
