#include "engine/capture/capture_output.h"

#include "companions/log.h"
#include "platform/leavable_thread.h"

#include <condition_variable>
#include <mutex>

namespace orva {

// Runs are numbered; the thread serves the one that is wanted and ends when none is.
class CaptureOutput::Deliverer : public StopSignal, public std::enable_shared_from_this<Deliverer> {
 public:
  Deliverer(const char* threadName, const CapturePin& pin)
      : threadName(threadName), callback(pin.callback), context(pin.context) {}

  void Start(const FeedMaker& makeFeed, bool whileRunning) {
    std::lock_guard guard(lock);
    if (isClosed || (wantedRun != NoRun) != whileRunning) return;
    Feed feed = makeFeed();
    if (!isServing) {
      thread.Join(platform::WithoutLimit); // it is past its last use of the lock
      thread = platform::LeavableThread(threadName, [self = shared_from_this()] { self->Serve(); });
      isServing = true;
    }
    wantedFeed = std::move(feed);
    wantedRun = ++runs;
    changed.notify_all();
  }

  void Stop(bool forGood) {
    std::unique_lock guard(lock);
    if (isClosed) return;
    isClosed = forGood;
    wantedRun = NoRun;
    wantedFeed = {};
    changed.notify_all();
    // Another thread may begin a run meanwhile, which keeps the thread, so this waits for the end of the run.
    const uint64_t stopped = runs;
    if (!thread.IsCurrent())
      changed.wait_for(guard, platform::Patience, [&] { return !isServing || servedRun > stopped; });
    if (!isServing) thread.Join(platform::WithoutLimit);
  }

  bool SleepUntil(CaptureClock::time_point time) override {
    std::unique_lock guard(lock);
    return !changed.wait_until(guard, time, [this] { return wantedRun != servedRun; });
  }

 private:
  static constexpr uint64_t NoRun = 0;

  void Serve() {
    for (Feed feed; TakeRun(&feed); feed.source->Close()) Deliver(feed);
  }

  bool TakeRun(Feed* feed) {
    *feed = {};
    const std::lock_guard guard(lock);
    servedRun = wantedRun;
    *feed = std::move(wantedFeed);
    changed.notify_all();
    return isServing = servedRun != NoRun;
  }

  bool IsWanted() {
    std::lock_guard guard(lock);
    return wantedRun == servedRun;
  }

  void Deliver(const Feed& feed) {
    while (IsWanted()) {
      try {
        DeliverSample(feed);
      } catch (const std::exception& error) { // There may be memory again soon.
        CompanionLog("CaptureOutput( %s ) FAIL!! %s", threadName, error.what());
        Sleep(std::chrono::seconds(1));
      }
    }
  }

  void DeliverSample(const Feed& feed) {
    CapturedSample sample;
    if (!feed.source->Read(*this, &sample) || !IsWanted()) return;
    const bool isLetThrough = !callback || callback(sample.time, sample.data, sample.length, sample.flags, context);
    if (lastSource != feed.source) lastSource = feed.source;
    if (isLetThrough && feed.consume && IsWanted()) feed.consume(sample);
  }

  const char* const threadName;
  const SampleCallback callback;
  void* const context;
  // Only the thread uses it. The library keeps the address of the last sample until it gets another, also over a stop.
  std::shared_ptr<SampleSource> lastSource;

  std::mutex lock; // guards the rest; never held during a callback
  std::condition_variable changed;
  uint64_t runs = 0, wantedRun = NoRun, servedRun = NoRun;
  Feed wantedFeed;
  bool isServing = false, isClosed = false;
  platform::LeavableThread thread;
};

CaptureOutput::CaptureOutput(const char* threadName, const CapturePin& pin)
    : deliverer(std::make_shared<Deliverer>(threadName, pin)) {}

void CaptureOutput::Run(const FeedMaker& makeFeed) { deliverer->Start(makeFeed, false); }
void CaptureOutput::Restart(const FeedMaker& makeFeed) { deliverer->Start(makeFeed, true); }
void CaptureOutput::Stop() { deliverer->Stop(false); }
void CaptureOutput::Close() { deliverer->Stop(true); }

} // namespace orva
