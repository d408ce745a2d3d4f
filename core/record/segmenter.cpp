#include "core/record/segmenter.h"

#include "core/runtime/clock.h"
#include "core/runtime/log.h"
#include "engine/containers/audio_framing.h"

#include <algorithm>
#include <ranges>
#include <utility>

namespace orva {

void Segmenter::Start(const SegmentRules& newRules) {
  rules = newRules;
  waiting = {};
  video = {};
  starts = {};
  arrivals = {};
  activeTime = 0;
  audioEnds = {};
  cut.reset();
  inFile.reset();
  fileBytes = 0;
  durationsBefore = 0;
  refusedCut = INT64_MIN;
  isCutRequested = hasNewFormats = hasFailed = isGivenUp = hasLoggedLateAudio = false;
}

void Segmenter::Continue(const SegmentRules& newRules) {
  rules = newRules;
  hasNewFormats = true;
}

// ---- Packets

// Metadata that come too late for a file are lost, but the recording has not failed.
bool Segmenter::Assign(uint32_t index, const Packet& packet) {
  lost.reset();
  if (!starts[index]) starts[index] = int64_t(packet.pts);
  NoteArrival(index, int64_t(packet.dts));
  if (index < stream_index::FirstAudio) {
    AssignVideo(index, packet);
  } else {
    if (index != stream_index::Metadata) FollowAudio(index, packet);
    waiting.Put(index, packet);
    Release(index, false);
  }
  while (cut && IsCutComplete()) BeginFile();
  if (index != stream_index::Metadata) lost.reset(stream_index::Metadata);
  return lost.none() && !hasFailed;
}

bool Segmenter::AssignWaiting() {
  lost.reset();
  for (ReleaseAll(); cut; ReleaseAll()) BeginFile();
  return lost.none();
}

void Segmenter::AssignVideo(uint32_t stream, const Packet& packet) {
  const int64_t pts = int64_t(packet.pts), dts = int64_t(packet.dts);
  VideoState& its = video[stream];
  if (its.audioTime > dts) its.audioLead = std::max(its.audioLead, its.audioTime - dts);
  Settle(stream, dts);
  if (!cut && packet.keyFrame && IsCutDue(stream, pts, packet.length)) OpenCut(stream, pts);
  if (cut && packet.keyFrame && !cut->hasCome[stream] && pts >= cut->time - rules.video[stream].framePeriod) {
    cut->hasCome.set(stream);
    cut->starts[stream] = pts;
    Settle(stream, pts);
  }
  if (cut && cut->hasCome[stream]) return waiting.Put(stream, packet);
  const bool canBegin = packet.keyFrame || its.fileStart == INT64_MIN; // else it refers to frames of the file before
  if (inFile[stream] || canBegin) Put(stream, packet);
}

void Segmenter::NoteArrival(uint32_t index, int64_t time) {
  constexpr int64_t LongestStep = TicksPerSecond / 2;
  const int64_t now = int64_t(ORVA_QUERY_SYSTEM_TIME());
  activeTime += std::min(now - std::exchange(latestArrival, now), LongestStep);
  arrivals[index] = {activeTime, time};
}

void Segmenter::FollowAudio(uint32_t index, const Packet& packet) {
  const std::optional<uint32_t> stream = VideoOf(index);
  if (!stream) return;
  video[*stream].audioTime = std::max(video[*stream].audioTime, SpanOf(index, packet).begin);
}

// No file can begin up to this time any more, at least not for this video stream.
void Segmenter::Settle(uint32_t videoStream, int64_t time) {
  video[videoStream].settled = std::max(video[videoStream].settled, time);
  for (uint32_t index = stream_index::FirstAudio; index < stream_index::Count; ++index)
    if (VideoOf(index) == videoStream) Release(index, false);
}

void Segmenter::ReleaseAll() {
  for (uint32_t index = stream_index::FirstAudio; index < stream_index::Count; ++index) Release(index, true);
}

void Segmenter::Release(uint32_t index, bool all) {
  const bool mayCut = !VideoOf(index) && index != stream_index::Metadata;
  while (const WaitingPackets::Entry* oldest = waiting.Oldest(index)) {
    const Packet& packet = oldest->packet;
    const int64_t time = int64_t(packet.dts);
    if (mayCut && !cut && IsCutDue(index, time, packet.length)) {
      OpenCut(index, time);
      cut->hasCome.set(index);
    }
    if (cut && cut->hasCome[index]) return;
    const std::optional<int64_t> border = CutFor(index);
    const size_t length = border ? LengthBefore(index, packet, *border) : packet.length;
    if (border && !length) return void(cut->hasCome.set(index));
    if (!border && !all && !IsDue(index, packet)) return;
    PutFirst(index, length);
  }
}

// PCM is divided at a cut.
void Segmenter::PutFirst(uint32_t index, size_t length) {
  Packet packet = waiting.Oldest(index)->packet;
  const bool isWhole = length == packet.length;
  packet.length = uint32_t(length);
  const std::optional<uint32_t> stream = VideoOf(index);
  const bool mayBeLate = stream && !inFile[index] && index != stream_index::Metadata;
  const bool isLate = mayBeLate && LengthBefore(index, packet, video[*stream].fileStart) > length / 2;
  if (isLate && !std::exchange(hasLoggedLateAudio, true))
    WriteLog("Sound is left out of the recording, because it came after the end of its file");
  if (!isLate) Put(index, packet);
  audioEnds[index] = SpanOf(index, packet).end;
  isWhole ? waiting.Pop(index)
          : waiting.DropFirst(index, length, DurationOf(length, rules.audioFormats[index % MaxStreams]));
}

void Segmenter::Put(uint32_t index, const Packet& packet) {
  const bool isOfNextFile = hasNewFormats && index >= stream_index::FirstAudio; // which begins with a key frame
  if (hasFailed || isOfNextFile) return;
  const bool isFirst = !inFile[index];
  inFile.set(index);
  if (index != stream_index::Metadata) fileBytes += packet.length;
  if (!output.PutIntoFile(index, packet, isFirst)) lost.set(index);
}

// ---- Cuts

void Segmenter::OpenCut(uint32_t index, int64_t time) {
  cut = Cut{.index = index, .time = time, .starts = {}, .isRequested = std::exchange(isCutRequested, false)};
  cut->starts.fill(time);
}

bool Segmenter::IsCutComplete() const {
  const auto isAwaited = [this](uint32_t index) { return IsAwaited(index); };
  return IsFileClosed() || std::ranges::none_of(std::views::iota(0u, stream_index::Metadata), isAwaited);
}

// A stream that is far behind, and brings nothing, has probably ended. The encoder of audio holds the last packets
// until its owner notices (see EndedAudio). Of a stall's backlog, all video may come before the audio, faster than it
// plays.
bool Segmenter::IsAwaited(uint32_t index) const {
  constexpr int64_t LongestForAudio = 5 * TicksPerSecond / 2, LongestForVideo = 20 * TicksPerSecond;
  constexpr size_t MostBytes = 64 << 20;
  const bool isVideo = index < stream_index::FirstAudio;
  const bool isThere = isVideo ? rules.video[index].isThere : rules.audioFormats[index % MaxStreams].IsSet();
  const int64_t newest = int64_t(waiting.Newest(cut->index)->packet.dts);
  const auto& [arrival, latest] = arrivals[index];
  const int64_t passed = AsPlayed(activeTime - arrival, latest - starts[index].value_or(latest), arrival);
  const int64_t waited = std::min(newest - cut->time, passed);
  const bool mayCome = !isVideo || (starts[index] ? inFile[index] : newest < LongestForAudio);
  return isThere && mayCome && !cut->hasCome[index] && waited < (isVideo ? LongestForVideo : LongestForAudio) &&
         waiting.Bytes() < MostBytes;
}

// Without a new file, as at a limit of threads, the recording goes on in the one that it has if that can take it.
void Segmenter::BeginFile() {
  const Cut its = *std::exchange(cut, std::nullopt);
  const bool wasClosed = IsFileClosed();
  if (output.BeginFile(its.index, its.time)) {
    inFile.reset();
    fileBytes = 0;
    durationsBefore = DurationsUntil(its.index, its.time);
    hasNewFormats = hasFailed = isGivenUp = false;
    for (uint32_t stream = 0; stream < MaxStreams; ++stream) video[stream].fileStart = its.starts[stream];
  } else {
    hasFailed = wasClosed;
    refusedCut = its.time;
    isCutRequested |= its.isRequested;
  }
  for (uint32_t stream = 0; stream < MaxStreams; ++stream)
    if (its.hasCome[stream]) video[stream].settled = its.starts[stream];
  AssignVideoAgain();
  for (uint32_t index = stream_index::FirstAudio; index < stream_index::Count; ++index) Release(index, false);
}

// One of the frames that have waited may begin the next file but one.
void Segmenter::AssignVideoAgain() {
  std::array<std::deque<WaitingPackets::Entry>, MaxStreams> held;
  for (uint32_t stream = 0; stream < MaxStreams; ++stream) held[stream] = waiting.Take(stream);
  const auto timeOf = [](const auto& entries) {
    return entries.empty() ? INT64_MAX : int64_t(entries.front().packet.dts);
  };
  for (;;) {
    const auto next = std::ranges::min_element(held, {}, timeOf);
    if (next->empty()) return;
    AssignVideo(uint32_t(next - held.begin()), next->front().packet);
    next->pop_front();
  }
}

bool Segmenter::IsCutDue(uint32_t index, int64_t time, uint32_t length) const {
  if (time <= refusedCut) return false;
  if (IsFileClosed()) return true;
  if (rules.isOneFile || !inFile[index] || !output.CanBeginFile()) return false;
  if (isCutRequested) return true;
  const uint64_t bytes = fileBytes + waiting.BytesBefore(time) + length;
  if (rules.mostBytes && bytes >= rules.mostBytes) return true;
  if (rules.bytes) return bytes >= rules.bytes;
  return DurationsUntil(index, time) > durationsBefore;
}

// Files are cut at whole multiples of their duration from the start of the recording, so that their lengths don't add
// up to a drift. A cut on request and a gap in the times change nothing about that. A key frame that is early by less
// than half a frame begins the file all the same: its time may have been rounded to a clock of 90 kHz or to
// milliseconds.
int64_t Segmenter::DurationsUntil(uint32_t index, int64_t time) const {
  constexpr int64_t MostRounding = 20 * TicksPerMillisecond;
  const int64_t halfFrame = index < stream_index::FirstAudio ? rules.video[index].framePeriod / 2 : 0;
  const int64_t rounding = std::clamp(halfFrame, TicksPerMillisecond, MostRounding);
  return rules.duration > 0 ? (time + rounding - starts[index].value_or(0)) / rules.duration : 0;
}

// ---- Audio and data wait for the video of their time

// Returns the video that the audio or the data belong to, if the recording has any.
std::optional<uint32_t> Segmenter::VideoOf(uint32_t index) const {
  for (const uint32_t stream : {index % MaxStreams, 0u})
    if (rules.video[stream].isThere) return stream;
  return std::nullopt;
}

// Returns where the next file begins for audio or data, if that is known already.
std::optional<int64_t> Segmenter::CutFor(uint32_t index) const {
  if (!cut) return std::nullopt;
  const std::optional<uint32_t> stream = VideoOf(index);
  if (!stream) return cut->time;
  return cut->hasCome[*stream] ? std::optional(cut->starts[*stream]) : std::nullopt;
}

// Returns how much of the packet belongs before this time. Of a compressed packet that is all, if most of it is heard
// before. After a gap, audio may begin a moment before its key frame: the file before would last as long as the gap for
// that.
size_t Segmenter::LengthBefore(uint32_t index, const Packet& packet, int64_t time) const {
  const Span span = SpanOf(index, packet);
  if (time <= span.begin + TimestampSlack(index, span)) return 0;
  if (index == stream_index::Metadata || rules.audioCodec != audio::Pcm)
    return span.Middle() < time ? packet.length : 0;
  return std::min<size_t>(BytesIn(time - span.begin, rules.audioFormats[index % MaxStreams]), packet.length);
}

Segmenter::Span Segmenter::SpanOf(uint32_t index, const Packet& packet) const {
  const int64_t time = int64_t(packet.dts);
  const PcmFormat& pcm = rules.audioFormats[index % MaxStreams];
  if (index == stream_index::Metadata || !pcm.IsSet()) return {time, time};
  if (rules.audioCodec == audio::Pcm) return {time, time + DurationOf(packet.length, pcm)};
  const auto durationOf = [&](int64_t samples) { return samples * TicksPerSecond / pcm.sampleRate; };
  const int64_t begin = time - durationOf(audio::PrimingSamples(rules.audioCodec));
  return {begin, begin + durationOf(audio::FrameSamples(rules.audioCodec, pcm.sampleRate))};
}

// Returns by how much the timestamp of this audio may be too early. That is 0, except after a gap, where no audio
// before it tells its true place.
int64_t Segmenter::TimestampSlack(uint32_t index, const Span& span) const {
  constexpr int64_t MostSlack = TicksPerSecond / 20;
  return std::clamp<int64_t>(span.begin - audioEnds[index].value_or(span.begin), 0, MostSlack);
}

bool Segmenter::IsDue(uint32_t index, const Packet& packet) const {
  constexpr int64_t LongestWithoutVideo = 5 * TicksPerSecond, LongestLead = 60 * TicksPerSecond;
  constexpr size_t MostBytes = 32 << 20;
  const std::optional<uint32_t> stream = VideoOf(index);
  if (!stream) return true;
  const VideoState& its = video[*stream];
  const Span span = SpanOf(index, packet);
  const int64_t end =
      std::max(rules.audioCodec == audio::Pcm ? span.end : span.Middle(), span.begin + TimestampSlack(index, span));
  return end <= its.settled || waiting.Bytes() > MostBytes ||
         its.audioTime - span.begin > std::min(its.audioLead, LongestLead) + LongestWithoutVideo;
}

} // namespace orva
