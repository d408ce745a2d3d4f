#include "engine/api/call_link.h"

#include "engine/ticks.h"

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <map>
#include <mutex>
#include <utility>

namespace orva::call {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
using Sessions = std::vector<SessionFormat>;

// A key frame costs as much as ten others, and a lossy path asks for one after each.
constexpr auto LeastKeyFrameDistance = 300ms;
// A browser sends key frames only on request, but recordings, snapshots and hosts that pass packets on begin at one.
constexpr auto MostKeyFrameDistance = 3s, AskAgainAfter = 1s;
constexpr size_t MostInboxBytes = 16 << 20, EntryBytes = 128;

bool HasTrack(const Sessions& sessions, const MediaPacket& packet) {
  if (packet.session >= sessions.size()) return false;
  return packet.isVideo ? sessions[packet.session].video.has_value() : sessions[packet.session].audio.has_value();
}

// How long after their time packets are passed on. Retransmitted ones come later than others. If all wait for as long
// as these, the picture moves evenly, and the audio stays in sync.
class PlayoutDelay {
 public:
  void Add(int64_t lateness, int64_t now) {
    constexpr int64_t Most = TicksPerSecond * 4 / 10, FadeShare = 50;
    ticks = std::clamp<int64_t>(std::max(lateness, ticks - (now - latest) / FadeShare), 0, Most);
    latest = now;
  }
  int64_t Ticks() const { return ticks; }

 private:
  int64_t ticks = 0, latest = 0;
};

// A backlog has the packets that wait for one receiver, and its need for key frames. The link's `incomingLock` guards
// it.
class Backlog {
 public:
  struct Entry {
    CallInbox::Arrival arrival;
    std::vector<uint8_t> bytes;
    int64_t order, latestDue; // ticks
  };

  // A receiver that joins a running call has missed its first key frames.
  explicit Backlog(const Sessions& running) : videos(running.size()) {
    for (size_t session = 0; session < running.size(); ++session)
      videos[session].isFlowing = running[session].video.has_value();
  }

  void Add(const std::shared_ptr<const Sessions>& sessions, const MediaPacket& packet) {
    if (hasEnded) return;
    if (bytes > MostInboxBytes) DropAll();
    if (packet.isVideo && !Admit(packet)) return;
    const int64_t now = NowInTicks(), order = OrderNext(packet);
    delay.Add(now - packet.time, now);
    entries.insert(std::ranges::upper_bound(entries, order, {}, &Entry::order),
                   {{sessions, packet}, {packet.data.begin(), packet.data.end()}, order, now + TicksPerSecond});
    bytes += packet.data.size() + EntryBytes;
  }

  bool IsEmpty() const { return entries.empty(); }
  // Returns when the first packet is to be taken.
  Clock::time_point Due() const {
    const int64_t due = std::min(entries.front().order + delay.Ticks(), entries.front().latestDue);
    return hasEnded ? Clock::time_point() : Clock::now() + std::chrono::microseconds((due - NowInTicks()) / 10);
  }
  Entry Take() {
    Entry entry = std::move(entries.front());
    entries.pop_front();
    bytes -= entry.bytes.size() + EntryBytes;
    return entry;
  }

  // Returns a session for which the peer is to be asked now.
  std::optional<uint32_t> TakeKeyFrameNeed() {
    const Clock::time_point now = Clock::now();
    for (uint32_t session = 0; session < videos.size(); ++session) {
      Video& video = videos[session];
      if (!video.isFlowing || now < video.nextRequest) continue;
      video.isFlowing = false;
      video.nextRequest = now + AskAgainAfter;
      return session;
    }
    return std::nullopt;
  }

  bool hasEnded = false;

 private:
  // Some peers send B-frames, which must stay behind the frames that they refer to.
  int64_t OrderNext(const MediaPacket& packet) {
    int64_t& latest = latestOrders[{packet.session, packet.isVideo}];
    const bool hasRestarted = packet.time < latest - TicksPerSecond;
    return latest = hasRestarted ? packet.time : std::max(latest, packet.time);
  }

  struct Video {
    bool awaitsKeyFrame = true;
    bool isFlowing = false; // since the last request: a peer that sends nothing is left alone
    Clock::time_point nextRequest = {};
  };

  bool Admit(const MediaPacket& frame) {
    if (frame.session >= videos.size()) videos.resize(frame.session + 1);
    Video& video = videos[frame.session];
    if (frame.isKeyFrame) video = {.awaitsKeyFrame = false, .nextRequest = Clock::now() + MostKeyFrameDistance};
    video.isFlowing = true;
    return !video.awaitsKeyFrame;
  }

  void DropAll() {
    entries.clear();
    bytes = 0;
    std::ranges::fill(videos, Video());
  }

  std::deque<Entry> entries; // in the order of their times
  PlayoutDelay delay;
  std::map<std::pair<uint32_t, bool>, int64_t> latestOrders; // by session and medium
  size_t bytes = 0;
  std::vector<Video> videos; // by session
};

class Link final : public CallLink {
 public:
  Sessions OutgoingSessions() const override {
    const std::lock_guard guard(outgoingLock);
    return outgoing;
  }

  void Connect(CallOutlet* next) override {
    const std::lock_guard guard(outletLock);
    outlet = next;
    if (outlet) SetIsCalling(true);
    Announce();
  }

  void RequestKeyFrame(uint32_t session) override {
    const std::lock_guard guard(outgoingLock);
    if (session < encoders.size()) encoders[session].isRequested = true;
  }

  bool StartSending(Sessions sessions) override {
    const std::lock_guard guard(outletLock);
    if (std::exchange(hasSender, true)) return false;
    SetOutgoing(std::move(sessions));
    return true;
  }

  void StopSending() override {
    const std::lock_guard guard(outletLock);
    hasSender = false;
    SetOutgoing({});
  }

  Outcome Send(const MediaPacket& packet) override {
    const std::lock_guard guard(outletLock);
    if (!outlet) return Outcome::NoCall;
    if (!Admit(packet)) return Outcome::Dropped;
    outlet->OnPacket(packet);
    return Outcome::Sent;
  }

  // A request that comes too soon after the last one is put off, not forgotten.
  bool TakeKeyFrameRequest(uint32_t session) override {
    const std::lock_guard guard(outgoingLock);
    if (session >= encoders.size()) return false;
    Encoder& encoder = encoders[session];
    if (!encoder.isRequested || Clock::now() < encoder.nextKeyFrame) return false;
    encoder.isRequested = false;
    encoder.nextKeyFrame = Clock::now() + LeastKeyFrameDistance;
    return true;
  }

  void SetIncomingSessions(const Sessions& sessions) override {
    SetIsCalling(!sessions.empty());
    const std::lock_guard guard(incomingLock);
    if (sessions == *incoming) return;
    incoming = std::make_shared<const Sessions>(sessions);
    if (!sessions.empty()) return;
    for (Backlog* backlog : backlogs) backlog->hasEnded = true;
    hasVideoBegun = false;
    arrived.notify_all();
  }

  void Deliver(const MediaPacket& packet) override {
    const std::lock_guard guard(incomingLock);
    if (packet.data.empty() || !HasTrack(*incoming, packet)) return;
    for (Backlog* backlog : backlogs) backlog->Add(incoming, packet);
    arrived.notify_all();
  }

  std::weak_ptr<const void> RunningCall() override {
    const std::lock_guard guard(incomingLock);
    return call;
  }

  std::atomic<bool>& HasVideoBegun() override { return hasVideoBegun; }

  void SetKeyFrameNeeded(std::function<void(uint32_t)> next) override {
    const std::lock_guard guard(askLock);
    askPeer.swap(next);
  }

  std::unique_ptr<CallInbox> OpenInbox() override {
    const std::lock_guard guard(incomingLock);
    return std::make_unique<Inbox>(std::static_pointer_cast<Link>(shared_from_this()));
  }

 private:
  struct Encoder {
    bool awaitsKeyFrame = true, isRequested = true;
    Clock::time_point nextKeyFrame = {};
  };

  class Inbox final : public CallInbox {
   public:
    // The caller holds the link's `incomingLock`.
    explicit Inbox(std::shared_ptr<Link> owner) : link(std::move(owner)), backlog(*link->incoming) {
      link->backlogs.push_back(&backlog);
    }
    ~Inbox() override {
      const std::lock_guard guard(link->incomingLock);
      std::erase(link->backlogs, &backlog);
    }

    Result Take(std::chrono::milliseconds longestWait, Arrival* arrival) override {
      std::unique_lock guard(link->incomingLock);
      if (const std::optional<uint32_t> session = backlog.hasEnded ? std::nullopt : backlog.TakeKeyFrameNeed()) {
        guard.unlock();
        link->AskPeer(*session);
        guard.lock();
      }
      const Clock::time_point limit = Clock::now() + longestWait;
      while (backlog.IsEmpty() ? !backlog.hasEnded : backlog.Due() > Clock::now()) {
        const Clock::time_point due = backlog.IsEmpty() ? limit : std::min(limit, backlog.Due());
        if (link->arrived.wait_until(guard, due) == std::cv_status::timeout && Clock::now() >= limit)
          return Result::NothingYet;
      }
      if (backlog.IsEmpty()) return Result::CallEnded;
      taken = backlog.Take();
      *arrival = taken.arrival;
      arrival->packet.data = taken.bytes;
      return Result::Taken;
    }

   private:
    const std::shared_ptr<Link> link;
    Backlog backlog;
    Backlog::Entry taken;
  };

  // These two are called with `outletLock` held.
  void SetOutgoing(Sessions sessions) {
    {
      const std::lock_guard guard(outgoingLock);
      outgoing = std::move(sessions);
    }
    Announce();
  }

  void Announce() {
    std::unique_lock guard(outgoingLock);
    const Sessions sessions = outgoing;
    encoders.assign(outlet ? sessions.size() : 0, Encoder());
    guard.unlock();
    if (outlet) outlet->OnSessions(sessions);
  }

  // A call begins with its outlet or with its incoming tracks, whichever comes first, and ends without tracks.
  void SetIsCalling(bool isCalling) {
    const std::lock_guard guard(incomingLock);
    if (!isCalling)
      call.reset();
    else if (!call)
      call = std::make_shared<char>();
  }

  bool Admit(const MediaPacket& packet) {
    const std::lock_guard guard(outgoingLock);
    if (!HasTrack(outgoing, packet)) return false;
    Encoder& encoder = encoders[packet.session];
    if (packet.isVideo && packet.isKeyFrame) encoder.awaitsKeyFrame = encoder.isRequested = false;
    return !packet.isVideo || !encoder.awaitsKeyFrame;
  }

  void AskPeer(uint32_t session) {
    const std::lock_guard guard(askLock);
    if (askPeer) askPeer(session);
  }

  std::mutex outletLock; // guards the next two, and is held while the outlet is called
  CallOutlet* outlet = nullptr;
  bool hasSender = false;

  mutable std::mutex outgoingLock; // guards the next two; the outlet may take it
  Sessions outgoing;
  std::vector<Encoder> encoders; // by session, while there is an outlet

  std::mutex incomingLock; // guards the next four, and the backlogs; taken after `outletLock`
  std::condition_variable arrived;
  std::shared_ptr<const void> call; // null without one
  std::shared_ptr<const Sessions> incoming = std::make_shared<const Sessions>();
  std::vector<Backlog*> backlogs;

  std::atomic<bool> hasVideoBegun = false;

  std::mutex askLock; // guards `askPeer`, and is held while that is called
  std::function<void(uint32_t)> askPeer;
};

} // namespace

std::shared_ptr<CallLink> MakeCallLink() { return std::make_shared<Link>(); }

} // namespace orva::call
