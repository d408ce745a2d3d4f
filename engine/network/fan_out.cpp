#include "engine/network/fan_out.h"

#include <algorithm>
#include <numeric>
#include <utility>

namespace orva::network {
namespace {

constexpr std::chrono::seconds MaxAge{5}, MaxAgeAtLowLatency{1};
constexpr std::chrono::seconds LongestFrame{5}; // A narrow link may take so long for one, and audio waits behind it.
// A new viewer's backlog must have room for the cache and for the packets that come while that is sent.
constexpr size_t MaxCachedBytes = Backlog::MaxBytes * 7 / 8;
// The audio of a frame begins a little before it: by its encoder's priming.
constexpr int64_t MostPriming = 70 * TicksPerMillisecond;

// The picture stands still where so much time passes without a frame. From then on it is moved as often as this.
constexpr int64_t LongestStep = 1500 * TicksPerMillisecond, MoveStep = 300 * TicksPerMillisecond;
constexpr int64_t StillLength = 1200 * TicksPerMillisecond; // VLC begins after a second.

bool IsFrame(const SharedChunk& chunk) { return chunk->track == 0 || chunk->isMixed; }

size_t CostOf(const Chunk& chunk) {
  return chunk.bytes.capacity() + (chunk.frame ? chunk.frame->size() : 0) + sizeof chunk;
}

size_t CostOf(const std::vector<SharedChunk>& chunks) {
  return std::accumulate(chunks.begin(), chunks.end(), size_t{0},
                         [](size_t sum, const SharedChunk& chunk) { return sum + CostOf(*chunk); });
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
  if (chunk->isAlone) state = State::OnlyAudio;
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

// A slide show isn't away between its pictures, nor is a picture that is fed once.
bool FanOut::IsAway() const {
  const auto pause = std::chrono::steady_clock::now() - newestArrival;
  return pause > MaxAge && pause > 3 * latestStep;
}

void FanOut::Send(const SharedChunk& chunk) {
  if (!chunk) return;
  newestTime = chunk->time;
  const auto now = std::chrono::steady_clock::now();
  latestStep = now - std::exchange(newestArrival, now);
  for (Viewer* viewer : viewers)
    if (!viewer->awaitsReturn) viewer->Offer(chunk);
  if (session.delivery.isLowLatency) return;
  const bool stoodStill = standsStill;
  const SharedChunk first = cache.empty() ? nullptr : cache[0];
  Cache(CanMove() ? InStep(chunk) : chunk);
  // The first chunks after a return are often old ones, which the encoder has held back. And where only the sound has
  // returned, some players need it to begin before the last frame.
  if (!cache.empty() && (standsStill == stoodStill ? cache[0] == first : standsStill)) return;
  for (Viewer* viewer : viewers)
    if (std::exchange(viewer->awaitsReturn, false)) viewer->OfferCache();
}

void FanOut::Cache(const SharedChunk& chunk) {
  if (chunk->isStartPoint) {
    // The encoder may have held the frame back, so that its audio came before it. After a change of the format, that
    // audio would bring the old preamble along.
    std::erase_if(cache, [&](const SharedChunk& old) {
      return IsFrame(old) || old->time + MostPriming < chunk->time || old->preamble != chunk->preamble;
    });
    cache.insert(cache.begin(), chunk);
    cachedBytes = CostOf(cache);
  } else if (!HasStart()) {
    return;
  } else {
    cache.push_back(chunk);
    cachedBytes += CostOf(*chunk);
  }
  if (cachedBytes <= MaxCachedBytes || standsStill) return;
  // Copies of the key frame go first.
  const auto keyFrame =
      std::ranges::find_if(cache.rbegin(), cache.rend(), &Chunk::isStartPoint, &SharedChunk::operator*);
  cache.erase(cache.begin(), keyFrame.base() - 1);
  cachedBytes = CostOf(cache);
  if (cachedBytes > MaxCachedBytes) KeepKeyFrame();
}

void FanOut::KeepKeyFrame() {
  const auto keyFrame = std::make_shared<Chunk>(*cache[0]);
  keyFrame->isAlone = true;
  cachedBytes = CostOf(*keyFrame);
  cache.clear();
  if (CanMove() && cachedBytes < MaxCachedBytes) cache.push_back(keyFrame);
}

SharedChunk FanOut::InStep(const SharedChunk& chunk) {
  const bool isFrame = IsFrame(chunk);
  if (!isFrame) soundTime = chunk->time;
  const int64_t time = isFrame ? chunk->time : soundTime - soundLead;
  const bool isMoved = !chunk->isStartPoint && time - frameTime > (standsStill ? MoveStep : LongestStep);
  if (isMoved) MovePicture(time);
  standsStill = !isFrame && (standsStill || isMoved);
  if (!isFrame) return chunk;
  // The encoder may have held the frame back for as long as the picture was away.
  const bool isLate = chunk->time < frameTime && !chunk->isStartPoint;
  if (!isLate) frameTime = chunk->time;
  soundLead = std::max(soundTime - frameTime, chunk->isStartPoint ? 0 : soundLead);
  return isLate ? Moved(*chunk, frameTime) : chunk;
}

SharedChunk FanOut::Moved(const Chunk& frame, int64_t time, size_t copies) const {
  const auto moved = std::make_shared<Chunk>(frame);
  packager->Move(*moved, time, copies);
  moved->time = time;
  return moved;
}

// Players would wait between the last frames and what comes now for as long as the picture has been away. So these
// frames are moved to shortly before that, behind copies of the key frame if they are too few.
void FanOut::MovePicture(int64_t end) {
  frameTime = end;
  auto count = size_t(std::stable_partition(cache.begin(), cache.end(), IsFrame) - cache.begin());
  if (!count) return;
  const size_t room = (MaxCachedBytes - std::min(cachedBytes, MaxCachedBytes)) / CostOf(*cache[0]);
  const size_t copies = std::min(room, packager->framesToBegin - std::min(count, packager->framesToBegin));
  cache.insert(cache.begin(), copies, SharedChunk(cache[0]));
  count += copies;
  for (size_t i = 0; i < count; ++i) {
    const int64_t time = end - StillLength * int64_t(count - i) / int64_t(count);
    cache[i] = Moved(*cache[i], time, copies - std::min(i, copies));
  }
  std::erase_if(cache, [&](const SharedChunk& old) { return old->time + MostPriming < cache[0]->time; });
  std::stable_sort(cache.begin() + 1, cache.end(), [](const auto& a, const auto& b) { return a->time < b->time; });
  cachedBytes = CostOf(cache);
}

int64_t FanOut::StartTime(bool fromCache) const {
  return fromCache && HasStart() && !IsAway() ? cache[0]->time : newestTime;
}

void Viewer::Join(bool fromCache) {
  Leave();
  source.viewers.push_back(this);
  if (!fromCache) return;
  // Players would wait between these frames and those of the source's return for as long as it has been away by now.
  const bool isAway = source.IsAway();
  if (isAway && !source.CanMove()) source.cache.clear();
  awaitsReturn = isAway && !source.cache.empty();
  if (awaitsReturn || !source.HasStart()) source.session.keyFrameRequest.Make();
  if (!awaitsReturn) OfferCache();
}

void Viewer::OfferCache() {
  if (!source.HasStart()) return;
  for (const SharedChunk& chunk : source.cache) Offer(chunk);
}

void Viewer::Leave() { std::erase(source.viewers, this); }

} // namespace orva::network
