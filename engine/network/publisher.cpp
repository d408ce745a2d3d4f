#include "engine/network/publisher.h"

#include "companions/log.h"
#include "platform/leavable_thread.h"

#include <condition_variable>
#include <mutex>

namespace orva::network {
namespace {

using namespace std::chrono_literals;

constexpr net::Milliseconds FirstRetryDelay = 250ms, LastRetryDelay = 4s;
constexpr auto StableConnection = 10s; // after one that lasted so long, the delays begin again
constexpr auto FlushLimit = 400ms;     // for the last packets, which a slow server may never take
constexpr auto AbortLimit = 300ms;     // only a name lookup takes longer, and that may be half a minute

// The sender and its thread share it.
class Link {
 public:
  Link(const SenderContext& context, PublisherSetup& setup)
      : settings{context.settings, context.sessions[0].tracks, [this] { return isAborted.load(); }},
        createUplink(std::move(setup.createUplink)),
        startsWithoutServer(setup.startsWithoutServer || context.isResumed),
        backlog(context.sessions[0]),
        isFailing(&context.isFailing) {}

  void Offer(const SharedChunk& chunk) {
    const std::lock_guard guard(lock);
    backlog->Add(chunk);
    if (!isConnected) backlog->Drop();
    changed.notify_all();
  }

  void Run(const std::function<void(bool)>& reportStart) {
    if (startsWithoutServer) reportStart(true);
    for (net::Milliseconds delay = FirstRetryDelay;; delay = std::min(delay * 2, LastRetryDelay)) {
      const auto begun = std::chrono::steady_clock::now();
      if (Publish(reportStart) && std::chrono::steady_clock::now() - begun > StableConnection) delay = FirstRetryDelay;
      std::unique_lock guard(lock);
      if (!startsWithoutServer && !hasConnected) break;
      if (changed.wait_until(guard, begun + delay, [this] { return isStopping; })) break;
    }
    reportStart(false);
  }

  void Stop(const platform::LeavableThread& thread) {
    std::unique_lock guard(lock);
    isStopping = true;
    changed.notify_all();
    const bool mustFlush = isConnected;
    guard.unlock();
    if (mustFlush) thread.Join(FlushLimit);
    isAborted = true;
    thread.Join(AbortLimit);
    // A thread that is left behind must not use anything of the sender's any more.
    guard.lock();
    backlog.reset();
    isFailing = nullptr;
  }

 private:
  // Serves one connection to its end. It is false when there was none.
  bool Publish(const std::function<void(bool)>& reportStart) {
    try {
      const std::unique_ptr<Uplink> uplink = createUplink(settings);
      if (!uplink->Connect()) {
        SetConnected(false);
        return false;
      }
      SetConnected(true);
      reportStart(true);
      while (Forward(*uplink)) continue;
    } catch (const std::exception& error) {
      CompanionLog("[NETWORK] a publisher failed: %s", error.what());
    }
    SetConnected(false);
    return true;
  }

  bool Forward(Uplink& uplink) {
    SharedChunk chunk;
    {
      std::unique_lock guard(lock);
      changed.wait_for(guard, 1s, [&] { return (backlog && (chunk = backlog->Take())) || isStopping; });
      if (isAborted || (!chunk && isStopping)) return false;
    }
    return chunk ? uplink.Write(*chunk) : uplink.Idle();
  }

  void SetConnected(bool connected) {
    const std::lock_guard guard(lock);
    isConnected = connected;
    hasConnected |= connected;
    if (!backlog) return;
    *isFailing = !connected;
    if (connected)
      backlog->BeginWithNewPeer();
    else
      backlog->Drop();
  }

  std::atomic<bool> isAborted = false;
  const UplinkSettings settings;
  const std::function<std::unique_ptr<Uplink>(const UplinkSettings&)> createUplink;
  const bool startsWithoutServer;
  std::mutex lock; // guards the rest
  std::condition_variable changed;
  std::optional<Backlog> backlog;
  std::atomic<bool>* isFailing;
  bool isConnected = false, hasConnected = false, isStopping = false;
};

class Publisher : public Sender {
 public:
  Publisher(const SenderContext& context, PublisherSetup setup)
      : link(std::make_shared<Link>(context, setup)),
        fanOut(context.sessions[0], std::move(setup.packager)),
        tap(fanOut, *link) {}

  ~Publisher() override {
    link->Stop(thread);
    reportStart(false); // a thread that is left behind would do so late
  }

  bool Start(const std::function<void(bool)>& done) override {
    reportStart = done;
    tap.Join(/*fromCache=*/false);
    thread = platform::LeavableThread("orva-publish", [link = link, done] { link->Run(done); });
    return true;
  }

  void Send(size_t /*sessionIndex*/, const StreamPacket& packet) override { fanOut.Send(packet); }
  void SendHeld() override { fanOut.SendHeld(); }

 private:
  struct Tap : Viewer {
    Tap(FanOut& source, Link& link) : Viewer(source), link(link) {}
    void Offer(const SharedChunk& chunk) override { link.Offer(chunk); }
    Link& link;
  };

  const std::shared_ptr<Link> link;
  FanOut fanOut;
  Tap tap;
  std::function<void(bool)> reportStart = [](bool) {};
  platform::LeavableThread thread;
};

} // namespace

std::unique_ptr<Sender> CreatePublisher(const SenderContext& context, PublisherSetup setup) {
  return setup.packager ? std::make_unique<Publisher>(context, std::move(setup)) : nullptr;
}

} // namespace orva::network
