/*
 * Packages each packet once and offers the same chunk to all viewers. Unless latency is to be low,
 * FanOut also caches what came since the last start point, so that a new viewer can begin at once.
 * A Backlog holds what one session has yet to send: Add fills it and Take empties it. One that
 * grows too large or too old is dropped whole, and flows again from the next start point.
 */
#include "companions/engine/network/fan_out.h"

#include <algorithm>
#include <utility>

namespace orva::network {
namespace {

constexpr std::chrono::seconds MaxAge{5}, MaxAgeAtLowLatency{1};
// A new viewer's backlog must have capacity for the cache and for what comes while that is sent.
constexpr size_t MaxCachedBytes = Backlog::MaxBytes * 7 / 8;
// The sound of a frame begins a little before it: by its encoder's priming.
constexpr int64_t MostPriming = 70 * TicksPerMillisecond;

size_t CostOf(const Chunk& chunk) {
  return chunk.bytes.capacity() + (chunk.frame ? chunk.frame->size() : 0) + sizeof chunk;
}

} // namespace

Backlog::Backlog(Session& session)
    : session(session), maxAge(session.delivery.isLowLatency ? MaxAgeAtLowLatency : MaxAge) {}

void Backlog::Add(const SharedChunk& chunk) {
  const Clock::time_point now = Clock::now();
  // The age is that of the oldest waiting chunk. With nothing waiting, a chunk of any size is
  // accepted.
  if (next < entries.size() && (bytes + CostOf(*chunk) > MaxBytes || now - entries[next].added > maxAge)) Drop();
  if (chunk->isStartPoint && state != State::Flowing) {
    state = State::Flowing;
    startTime = chunk->time;
  }
  // With a start at 1000 ms, sound from 930 ms still passes, and from 920 ms is left out.
  const bool isLate = state == State::Flowing && chunk->time + MostPriming < startTime;
  if (isLate || !(tracks >> chunk->track & 1)) return;
  if (state == State::Dropping) ++session.TrafficOf(chunk->track).droppedPackets;
  if (state != State::Flowing) return;
  entries.push_back({chunk, now});
  bytes += CostOf(*chunk);
}

SharedChunk Backlog::Take() {
  if (next == entries.size()) return nullptr;
  // Preambles go out first, one for each call, while the chunk stays in place. If none was sent
  // before, the preamble's own preamble precedes it.
  if (const SharedChunk& needed = entries[next].chunk->preamble; needed && needed != preamble)
    return preamble = !preamble && needed->preamble ? needed->preamble : needed;
  SharedChunk chunk = std::move(entries[next++].chunk);
  // Erasing only once half are taken keeps the cost of moving the rest low: of 10 entries, after
  // the fifth.
  if (2 * next >= entries.size())
    entries.erase(entries.begin(), entries.begin() + std::ptrdiff_t(std::exchange(next, 0)));
  // Chunks must not change while they wait, or this would not match what Add counted.
  bytes -= CostOf(*chunk);
  session.TrafficOf(chunk->track).sentBytes += chunk->Size();
  return chunk;
}

void Backlog::Drop() {
  // Entries before next have given their chunks away and are null.
  for (const Entry& entry : std::span(entries).subspan(next)) ++session.TrafficOf(entry.chunk->track).droppedPackets;
  entries.clear();
  next = bytes = 0;
  state = State::Dropping;
}

void FanOut::Send(const StreamPacket& packet) {
  const SharedChunk chunk = packager->Package(packet);
  if (!chunk) return;
  newestTime = chunk->time;
  for (Viewer* viewer : viewers) viewer->Offer(chunk);
  if (!session.delivery.isLowLatency) Cache(chunk);
}

void FanOut::Cache(const SharedChunk& chunk) {
  if (chunk->isStartPoint) {
    // The encoder may have held the frame back, so that its sound came before it.
    std::erase_if(cache,
                  [&](const SharedChunk& old) { return old->track == 0 || old->time + MostPriming < chunk->time; });
    cachedBytes = 0;
    for (const SharedChunk& sound : cache) cachedBytes += CostOf(*sound);
    // The start point goes in front of sound that came earlier, as StartTime reads cache[0].
    cache.insert(cache.begin(), chunk);
  } else if (cache.empty()) {
    return;
  } else {
    cache.push_back(chunk);
  }
  cachedBytes += CostOf(*chunk);
  // Caching then rests until the next start point.
  if (cachedBytes > MaxCachedBytes) cache.clear();
}

int64_t FanOut::StartTime(bool fromCache) const { return fromCache && !cache.empty() ? cache[0]->time : newestTime; }

void Viewer::Join(bool fromCache) {
  // Keeps a viewer from being listed twice.
  Leave();
  source.viewers.push_back(this);
  if (!fromCache) return;
  for (const SharedChunk& chunk : source.cache) Offer(chunk);
  if (source.cache.empty()) source.session.keyFrameRequest.Make();
}

void Viewer::Leave() { std::erase(source.viewers, this); }

} // namespace orva::network
