#include "engine/network/fan_out.h"

#include <algorithm>
#include <utility>

namespace orva::network {
namespace {

constexpr std::chrono::seconds MaxAge{5}, MaxAgeAtLowLatency{1};
constexpr std::chrono::seconds LongestFrame{5}; // A narrow link may take so long for one, and audio waits behind it.
// A new viewer's backlog must have room for the cache and for the packets that come while that is sent.
constexpr size_t MaxCachedBytes = Backlog::MaxBytes * 7 / 8;
// The audio of a frame begins a little before it: by its encoder's priming.
constexpr int64_t MostPriming = 70 * TicksPerMillisecond;

size_t CostOf(const Chunk& chunk) {
  return chunk.bytes.capacity() + (chunk.frame ? chunk.frame->size() : 0) + sizeof chunk;
}

} // namespace

Backlog::Backlog(Session& session)
    : session(session), maxAge(session.delivery.isLowLatency ? MaxAgeAtLowLatency : MaxAge) {}

void Backlog::Add(const SharedChunk& chunk) {
  const Clock::time_point now = Clock::now();
  MakeRoom(now);
  if (chunk->isStartPoint && state != State::Flowing) {
    if (state != State::OnlyAudio) startTime = chunk->time;
    state = State::Flowing;
  }
  const bool hasBegun = state == State::Flowing || state == State::OnlyAudio;
  const bool isLate = hasBegun && !chunk->isMixed && chunk->time + MostPriming < startTime;
  if (isLate || !(tracks >> chunk->track & 1)) return;
  if (state == State::Dropping || (state == State::OnlyAudio && IsFrame(*chunk)))
    ++session.TrafficOf(chunk->track).droppedPackets;
  else if (hasBegun)
    entries.push_back({chunk, now}), bytes += CostOf(*chunk);
}

// Only the packets that wait are measured, and not the next one: a raw frame may be larger than the limit.
void Backlog::MakeRoom(Clock::time_point now) {
  const auto isTooMuch = [&](const Entry& oldest, Clock::duration limit) {
    return bytes > MaxBytes || now - oldest.added > limit;
  };
  for (auto frame = FirstFrame(); frame != entries.end() && isTooMuch(*frame, maxAge); frame = FirstFrame())
    DropFrames(frame);
  if (next < entries.size() && isTooMuch(entries[next], maxAge + LongestFrame)) Drop();
}

Backlog::Entries::iterator Backlog::FirstFrame() {
  return std::find_if(entries.begin() + std::ptrdiff_t(next), entries.end(),
                      [this](const Entry& entry) { return IsFrame(*entry.chunk); });
}

void Backlog::DropFrames(Entries::iterator first) {
  const auto keyFrame = std::find_if(first + 1, entries.end(), [this](const Entry& entry) {
    return IsFrame(*entry.chunk) && entry.chunk->isStartPoint;
  });
  if (keyFrame == entries.end()) state = State::OnlyAudio;
  const auto audio = std::remove_if(first, keyFrame, [this](const Entry& entry) {
    if (!IsFrame(*entry.chunk)) return false;
    ++session.TrafficOf(entry.chunk->track).droppedPackets;
    bytes -= CostOf(*entry.chunk);
    return true;
  });
  entries.erase(audio, keyFrame);
}

SharedChunk Backlog::Take() {
  if (next == entries.size()) return nullptr;
  if (const SharedChunk& needed = entries[next].chunk->preamble; needed && needed != preamble)
    return preamble = !preamble && needed->preamble ? needed->preamble : needed;
  SharedChunk chunk = std::move(entries[next++].chunk);
  if (2 * next >= entries.size())
    entries.erase(entries.begin(), entries.begin() + std::ptrdiff_t(std::exchange(next, 0)));
  bytes -= CostOf(*chunk);
  session.TrafficOf(chunk->track).sentBytes += chunk->Size();
  return chunk;
}

void Backlog::Drop() {
  for (const Entry& entry : std::span(entries).subspan(next)) ++session.TrafficOf(entry.chunk->track).droppedPackets;
  entries.clear();
  next = bytes = 0;
  state = State::Dropping;
}

void Backlog::CountAsDropped(const Chunk& taken) {
  Traffic& traffic = session.TrafficOf(taken.track);
  traffic.sentBytes -= taken.Size();
  ++traffic.droppedPackets;
}

void FanOut::Send(const SharedChunk& chunk) {
  if (!chunk) return;
  newestTime = chunk->time;
  const auto now = std::chrono::steady_clock::now();
  latestStep = now - std::exchange(newestArrival, now);
  for (Viewer* viewer : viewers) viewer->Offer(chunk);
  if (!session.delivery.isLowLatency) Cache(chunk);
}

void FanOut::Cache(const SharedChunk& chunk) {
  if (chunk->isStartPoint) {
    // The encoder may have held the frame back, so that its audio came before it. After a change of the format, that
    // audio would bring the old preamble along.
    std::erase_if(cache, [&](const SharedChunk& old) {
      return old->track == 0 || old->isMixed || old->time + MostPriming < chunk->time ||
             old->preamble != chunk->preamble;
    });
    cachedBytes = 0;
    for (const SharedChunk& audio : cache) cachedBytes += CostOf(*audio);
    cache.insert(cache.begin(), chunk);
  } else if (cache.empty()) {
    return;
  } else {
    cache.push_back(chunk);
  }
  cachedBytes += CostOf(*chunk);
  if (cachedBytes > MaxCachedBytes) cache.clear();
}

int64_t FanOut::StartTime(bool fromCache) const { return fromCache && !cache.empty() ? cache[0]->time : newestTime; }

void Viewer::Join(bool fromCache) {
  Leave();
  source.viewers.push_back(this);
  if (!fromCache) return;
  // Players would wait between these frames and those of the source's return for as long as it has been away by now.
  // A slide show isn't away between its pictures, nor is a picture that is fed once.
  const auto pause = std::chrono::steady_clock::now() - source.newestArrival;
  if (pause > MaxAge && pause > 3 * source.latestStep) source.cache.clear();
  for (const SharedChunk& chunk : source.cache) Offer(chunk);
  if (source.cache.empty()) source.session.keyFrameRequest.Make();
}

void Viewer::Leave() { std::erase(source.viewers, this); }

} // namespace orva::network
