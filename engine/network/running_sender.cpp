/*
 * Packets that are fed from outside get queued, and one sender on the event loop sends them. Feed
 * checks a packet, adds it to waiting under the lock and posts SendWaiting, which takes the whole
 * batch and passes it through the inlets to the sender. Start posts Open, which begins the sender
 * and sets a timer that measures bit rates and replaces the sender when its adapter's address
 * changes. The sender is created, used and destroyed on the loop.
 */
#include "engine/network/running_sender.h"

#include "companions/log.h"
#include "companions/net/adapters.h"
#include "engine/api/color_space.h"
#include "engine/ticks.h"

#include <algorithm>
#include <utility>

namespace orva::network {
namespace {

using Clock = std::chrono::steady_clock;

constexpr size_t MaxWaitingBytes = 32 << 20; // between the feeders and a loop that a disk or the CPU holds up

// Answers false when it is destroyed without an answer.
class StartResult {
 public:
  // If all copies of the callback are dropped unanswered, this still completes the future. Give
  // takes only the first answer, as a second set_value would throw.
  ~StartResult() { Give(false); }
  std::future<bool> Future() { return promise.get_future(); }
  void Give(bool answer) {
    if (!isGiven.exchange(true)) promise.set_value(answer);
  }

 private:
  std::promise<bool> promise;
  std::atomic<bool> isGiven = false;
};

} // namespace

// Sessions without tracks are left out, but the others keep their numbers: if the second of three
// is empty, indexes 0 and 1 have the numbers 0 and 2. Meters point into the sessions, so these
// must not move in memory. The adapter member must be initialized before settings, which moves
// from the parameter it reads.
RunningSender::RunningSender(const SenderKind& kind, SenderSettings settings, std::span<const SessionSettings> wanted,
                             const NetworkServerCallbacks& callbacks)
    : kind(kind),
      adapter(settings.adapter.empty() ? settings.url.host : settings.adapter),
      settings(std::move(settings)),
      host(callbacks) {
  for (uint32_t number = 0; number < wanted.size(); ++number) {
    if (wanted[number].tracks.empty()) continue;
    Session& session = sessions.emplace_back();
    session.number = number;
    session.name = wanted[number].name.empty() ? std::to_string(number) : wanted[number].name;
    session.tracks = wanted[number].tracks;
    session.delivery = wanted[number].delivery;
    inlets.emplace_back(
        SessionInput(session, [this, index = inlets.size()](auto& packet) { sender->Send(index, packet); }));
    meters.insert(meters.end(), {{&session.video}, {&session.audio}});
  }
}

RunningSender::~RunningSender() {
  loop.Call([this] {
    meterTimer.reset();
    sender.reset();
  });
}

std::future<bool> RunningSender::Start() {
  const auto result = std::make_shared<StartResult>();
  std::future<bool> future = result->Future();
  loop.Post([this, result] { Open([result](bool hasStarted) { result->Give(hasStarted); }); });
  return future;
}

void RunningSender::Open(std::function<void(bool)> done) {
  if (!CanServe(kind, settings, sessions)) return done(false);
  if (!net::AdapterAddress(settings.adapter)) {
    CompanionLog("[NETWORK] %s: there is no adapter %s", kind.name, adapter.c_str());
    return done(false);
  }
  lastMeasured = Clock::now();
  meterTimer.emplace(loop).Repeat(std::chrono::seconds(1), [this] {
    Measure();
    FollowAdapter();
    if (sender) sender->SendHeld();
  });
  if (!Begin(/*isResumed=*/false, done)) done(false);
}

// The adapter member keeps the name, while settings.adapter gets its present address.
// FollowAdapter can thus look up the name again and compare the result with bound.
bool RunningSender::Begin(bool isResumed, const std::function<void(bool)>& done) {
  bound = net::AdapterAddress(adapter).value_or("");
  if (!settings.adapter.empty()) settings.adapter = bound;
  sender = kind.create({loop, settings, sessions, host, isFailing, isResumed});
  if (sender && !sender->Start(done)) sender.reset();
  return sender != nullptr;
}

// An adapter that was chosen by its name may get another address. A socket that is bound to the old one receives
// nothing any more.
void RunningSender::FollowAdapter() {
  if (sender && bound.empty()) return; // it listens everywhere, or the URL has a peer's name
  const std::optional<std::string> address = net::AdapterAddress(adapter);
  if (!address) return; // for now
  if (sender) {
    if (*address == bound) return;
    const std::vector<net::Adapter> adapters = net::ListAdapters();
    // The adapter may have several addresses. While the old one still exists, the sender stays.
    if (std::ranges::count(adapters, bound, &net::Adapter::address)) return;
    CompanionLog("[NETWORK] %s: its adapter has another address", kind.name);
  }
  // The old sender goes first, so that its ports are free for the next one. The flag is cleared
  // before Begin because the new sender gets it, too.
  sender.reset();
  isFailing = false;
  if (!Begin(/*isResumed=*/true, [](bool) {})) {
    isFailing = true; // until it can
    return;
  }
  // The new sender has none of the earlier packets, so each input waits for a start point, and the
  // key frame requests shorten that wait.
  for (Inlet& inlet : inlets) inlet.input.AwaitStartPoint();
  for (Session& session : sessions) session.keyFrameRequest.Make();
}

void RunningSender::Measure() {
  const Clock::time_point now = Clock::now();
  // The measured period is used, as the timer may be late: 250,000 bytes in 1.25 seconds are
  // 1,600,000 bits per second.
  const std::chrono::duration<double> period = now - std::exchange(lastMeasured, now);
  for (Meter& meter : meters) {
    const uint64_t bytes = meter.traffic->sentBytes;
    const auto sent = int64_t(bytes - std::exchange(meter.lastBytes, bytes)); // negative if bytes were refused later
    meter.traffic->bitRate = uint32_t(std::clamp<double>(double(sent) * 8 / period.count(), 0, UINT32_MAX));
  }
}

// An unknown number gives sessions.size(), which callers must check before they use the index.
size_t RunningSender::IndexOf(uint32_t sessionNumber) const {
  return size_t(std::ranges::find(sessions, sessionNumber, &Session::number) - sessions.begin());
}

bool RunningSender::Feed(uint32_t sessionNumber, bool isVideo, FedPacket packet) {
  const size_t index = IndexOf(sessionNumber);
  if (index == sessions.size()) return true;
  Session& session = sessions[index];
  // Callers count audio tracks from 0, but in tracks they follow the video. With video and two
  // audio tracks, audio 1 passes because 1 < 2, and becomes index 2. A packet for an unknown
  // session or track is ignored and doesn't count as a failure.
  if (isVideo ? !session.HasVideo() : packet.track >= session.tracks.size() - session.HasVideo()) return true;
  if (!isVideo) packet.track += session.HasVideo();
  if (const Track& track = session.tracks[packet.track];
      packet.frame &&
      (!track.codec || packet.frame->size() != FrameBytes(track.codec->code, track.width, track.height))) {
    CompanionLog("[NETWORK] %s: %zu bytes are not one frame", kind.name, packet.frame->size());
    return false;
  }

  Inlet& inlet = inlets[index];
  std::unique_lock guard(lock);
  // The check precedes the addition, so the queue may exceed the limit by one packet. Once a video
  // packet is dropped, the following ones can't be decoded, so they are dropped until a key frame
  // comes while there is room. Audio is dropped only while the queue is full.
  const bool isFull = waiting.Cost() > MaxWaitingBytes;
  if (isVideo && (isFull || inlet.awaitsKeyFrame))
    inlet.awaitsKeyFrame = isFull || !(packet.isKeyFrame || IsKeyFrame(session.tracks[0].codec->code, packet.data));
  if (isFull || (isVideo && inlet.awaitsKeyFrame)) return ++session.TrafficOf(packet.track).droppedPackets, false;

  waiting.Add(index, packet);
  guard.unlock();
  loop.Post(sendWaiting);
  return !isFailing;
}

void RunningSender::SendWaiting() {
  // Without this, the swap would give old packets back to waiting, to be sent again. Swapping
  // keeps the lock short, so feeders don't wait while the batch is packaged.
  sending.Clear(); // it is still full if a packager has thrown
  std::unique_lock guard(lock);
  std::swap(waiting, sending);
  guard.unlock();
  if (sender) sending.ForEach([this](size_t index, const FedPacket& packet) { inlets[index].input.Add(packet); });
  sending.Clear();
}

bool RunningSender::TakeKeyFrameRequest(uint32_t sessionNumber) {
  const size_t index = IndexOf(sessionNumber);
  return index < sessions.size() && sessions[index].keyFrameRequest.Take();
}

const Traffic* RunningSender::FindTraffic(uint32_t sessionNumber, bool isVideo) {
  const size_t index = IndexOf(sessionNumber);
  if (index == sessions.size()) return nullptr;
  return isVideo ? &sessions[index].video : &sessions[index].audio;
}

} // namespace orva::network
