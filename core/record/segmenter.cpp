#include "core/record/segmenter.h"

#include "engine/containers/audio_framing.h"

#include <algorithm>
#include <ranges>
#include <utility>

namespace orva {
namespace {

constexpr int64_t LongestWaitForAudio = 3 * TicksPerSecond; // that belongs to the previous file
constexpr int64_t LongestJudged = TicksPerSecond; // the first audio behind a gap comes out later, see LateAudio

} // namespace

void Segmenter::Start(const SegmentRules& newRules) {
  rules = newRules;
  current = {.isOpen = true};
  previous = {};
  waiting = {};
  video = {};
  starts = {};
  audioEnds = {};
  cutTime = durationsBefore = 0;
  hasCut = isCutRequested = hasNewFormats = hasFailed = isGivenUp = false;
}

void Segmenter::Continue(const SegmentRules& newRules) {
  rules = newRules;
  hasNewFormats = true;
}

// ---- Packets

bool Segmenter::Assign(uint32_t index, const Packet& packet) {
  if (!starts[index]) starts[index] = int64_t(packet.dts);
  if (index < stream_index::FirstAudio) return AssignVideo(index, packet);
  if (index != stream_index::Metadata) FollowAudio(index, packet);
  if (!waiting.Oldest(index) && IsDue(index, packet)) return AssignFollower(index, {packet});
  waiting.Put(index, packet);
  return Release(index, false);
}

bool Segmenter::AssignVideo(uint32_t stream, const Packet& packet) {
  const int64_t pts = int64_t(packet.pts), dts = int64_t(packet.dts);
  VideoState& its = video[stream];
  if (its.audioTime > dts) its.audioLead = std::max(its.audioLead, its.audioTime - dts);

  const bool isOlderAudioWritten = ReleaseBefore(stream, dts);
  const bool isCut = packet.keyFrame && IsCutDue(stream, pts, packet.length);
  const bool beginsFile =
      isCut || (packet.keyFrame && IsBehind(stream) && pts >= cutTime - rules.video[stream].framePeriod);
  const bool isAudioWritten = (!beginsFile || ReleaseBefore(stream, pts)) && isOlderAudioWritten;
  const bool isPostponed = isCut && !Cut(stream, pts);
  if (hasFailed) return false;
  if (beginsFile && !isPostponed) its.fileStart = pts;
  const bool staysBehind = !beginsFile && IsBehind(stream);
  return PutAndCount(staysBehind ? SegmentPlace::Previous : SegmentPlace::Current, stream, packet) && isAudioWritten;
}

void Segmenter::FollowAudio(uint32_t index, const Packet& packet) {
  const std::optional<uint32_t> stream = VideoOf(index);
  if (!stream) return;
  VideoState& its = video[*stream];
  const int64_t begin = SpanOf(index, packet).begin;
  its.audioTime = std::max(its.audioTime, begin);
  if (its.settled != INT64_MIN) its.audioLag = std::max(its.audioLag, its.settled - begin);
}

bool Segmenter::AssignWaiting() {
  bool isWritten = true;
  for (uint32_t index = stream_index::FirstAudio; index < stream_index::Count; ++index)
    isWritten &= Release(index, true);
  return isWritten;
}

// No file can begin up to this time any more, at least not for this video stream. Metadata that come too late for a
// file are lost, but the recording has not failed.
bool Segmenter::ReleaseBefore(uint32_t videoStream, int64_t time) {
  video[videoStream].settled = std::max(video[videoStream].settled, time);
  bool isWritten = true;
  for (uint32_t index = stream_index::FirstAudio; index < stream_index::Count; ++index)
    if (VideoOf(index) == videoStream) isWritten &= Release(index, false) || index == stream_index::Metadata;
  return isWritten;
}

bool Segmenter::Release(uint32_t index, bool all) {
  bool isWritten = true;
  while (const WaitingPackets::Entry* entry = waiting.Oldest(index)) {
    if (!all && !IsDue(index, entry->packet)) break;
    isWritten &= AssignFollower(index, *entry);
    waiting.Pop(index);
  }
  return isWritten;
}

bool Segmenter::AssignFollower(uint32_t index, const WaitingPackets::Entry& entry) {
  return index == stream_index::Metadata ? AssignData(entry) : AssignAudio(index, entry.packet);
}

// PCM is divided at a cut. A compressed packet goes where most of it is heard. After a gap, audio may begin a moment
// before its key frame: the file before would last as long as the gap for that.
bool Segmenter::AssignAudio(uint32_t index, const Packet& packet) {
  const int64_t time = int64_t(packet.dts);
  const bool isAlone = std::ranges::none_of(rules.video, &SegmentRules::Video::isThere);
  const bool isCut = isAlone && IsCutDue(index, time, packet.length);
  if (isCut) Cut(index, time);
  if (hasFailed) return false;
  if (hasNewFormats) return true; // its file begins with the next key frame

  const int64_t fileStart = isCut ? INT64_MIN : StartOfFileFor(index);
  const Span span = SpanOf(index, packet);
  const int64_t earliness = Earliness(index, span);
  audioEnds[index] = span.end;
  const bool isNearer = span.begin < fileStart && fileStart < span.begin + earliness;
  if (current.hasStream[index] || isNearer) return PutAndCount(SegmentPlace::Current, index, packet);
  if (rules.audioCodec != audio::Pcm || fileStart <= span.begin || fileStart >= span.end)
    return PutAndCount(span.Middle() < fileStart ? SegmentPlace::Previous : SegmentPlace::Current, index, packet);
  const PcmFormat& pcm = rules.audioFormats[index % MaxStreams];
  Packet head = packet, rest = packet;
  head.length = uint32_t(std::min<size_t>(BytesIn(fileStart - span.begin, pcm), packet.length));
  rest.data += head.length;
  rest.length -= head.length;
  rest.dts = rest.pts = packet.dts + uint64_t(DurationOf(head.length, pcm));
  const bool isHeadWritten = PutAndCount(SegmentPlace::Previous, index, head);
  return PutAndCount(SegmentPlace::Current, index, rest) && isHeadWritten;
}

bool Segmenter::AssignData(const WaitingPackets::Entry& block) {
  constexpr uint32_t index = stream_index::Metadata;
  const bool isEarly = previous.isOpen && SpanOf(index, block.packet).begin < StartOfFileFor(index);
  File& file = isEarly ? previous : current;
  if (hasFailed) return false;
  const bool isFirst = !file.hasStream[index];
  file.hasStream.set(index);
  return output.PutIntoFile(isEarly ? SegmentPlace::Previous : SegmentPlace::Current, index, block, isFirst);
}

bool Segmenter::PutAndCount(SegmentPlace place, uint32_t index, const Packet& packet) {
  File& file = place == SegmentPlace::Current ? current : previous;
  const bool isFirst = !file.hasStream[index];
  file.hasStream.set(index);
  file.bytes += packet.length;
  if (previous.isOpen && place == SegmentPlace::Current &&
      !IsPreviousNeeded(int64_t(packet.dts), stream_index::Metadata)) {
    output.EndPrevious();
    previous = {};
  }
  return output.PutIntoFile(place, index, {packet}, isFirst);
}

// Without a new file, as at a limit of threads, the recording goes on in the current one if that can take it.
bool Segmenter::Cut(uint32_t index, int64_t time) {
  const bool isCurrentClosed = hasNewFormats || isGivenUp || hasFailed; // nothing that comes goes there
  if (!output.BeginFile(index, time)) {
    hasFailed = isCurrentClosed;
    return false;
  }
  cutTime = time;
  durationsBefore = DurationsUntil(index, time);
  previous = std::exchange(current, {.isOpen = true});
  hasCut = true;
  isCutRequested = hasNewFormats = isGivenUp = hasFailed = false;
  if (!isCurrentClosed) return true;
  output.EndPrevious();
  previous = {};
  return true;
}

// ---- Cut?

bool Segmenter::IsCutDue(uint32_t index, int64_t time, uint32_t length) const {
  if (hasFailed || hasNewFormats || isGivenUp) return true;
  if (rules.isOneFile || !current.hasStream[index]) return false;
  // Only two files are open at a time. The previous one must not be closed while packets for it may still come.
  if (IsPreviousNeeded(time, stream_index::FirstAudio) || AwaitsAudio(time) || !output.CanBeginFile()) return false;
  if (isCutRequested) return true;
  const uint64_t bytes = current.bytes + waiting.BytesBefore(time) + length;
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

// Returns whether a stream may still have packets for the previous file, when the current one is written at `time`. A
// stream that is far behind has probably ended.
bool Segmenter::IsPreviousNeeded(int64_t time, uint32_t streamsEnd) const {
  constexpr int64_t LongestWaitForKeyFrame = 20 * TicksPerSecond;
  const auto isAwaited = [&](uint32_t index) {
    const int64_t longestWait = index < stream_index::FirstAudio ? LongestWaitForKeyFrame : LongestWaitForAudio;
    const bool mayBeHeld = index >= stream_index::FirstAudio && starts[index] && !current.hasStream[index];
    return MayBegin(index, time) || (IsBehind(index) && time - cutTime <= longestWait) ||
           (mayBeHeld && time - cutTime <= LongestJudged);
  };
  return std::ranges::any_of(std::views::iota(0u, streamsEnd), isAwaited);
}

// The stream has not come to the cut yet. Its first audio may still wait for the video of its time.
bool Segmenter::IsBehind(uint32_t index) const {
  if (current.hasStream[index]) return false;
  const WaitingPackets::Entry* oldest = previous.isOpen ? waiting.Oldest(index) : nullptr;
  return previous.hasStream[index] || (oldest && SpanOf(index, oldest->packet).begin < cutTime);
}

// The first audio, or the first frame of a further video, may be fed after the first cut.
bool Segmenter::MayBegin(uint32_t index, int64_t time) const {
  if (index == stream_index::Metadata || starts[index] || time > LongestWaitForAudio) return false;
  return index < stream_index::FirstAudio ? rules.video[index].isThere : rules.audioFormats[index % MaxStreams].IsSet();
}

// Returns whether a cut must wait for audio that comes later than its video. It waits for little longer than the audio
// was late so far, because that may have ended. Its encoder then holds the last packets until its owner notices (see
// EndedAudio).
bool Segmenter::AwaitsAudio(int64_t time) const {
  constexpr int64_t Patience = TicksPerSecond / 2, LongestHeld = 5 * TicksPerSecond / 2;
  const auto isAwaited = [&](uint32_t stream) {
    const uint32_t index = stream_index::FirstAudio + stream;
    const std::optional<uint32_t> its = VideoOf(index);
    if (!its) return false;
    const int64_t usual = std::min(video[*its].audioLag, LongestWaitForAudio) + Patience;
    return (IsBehind(index) && time - cutTime <= std::max(usual, LongestHeld)) ||
           (MayBegin(index, time) && time - cutTime <= usual);
  };
  return previous.isOpen && std::ranges::any_of(std::views::iota(0u, MaxStreams), isAwaited);
}

// ---- Audio and data wait for the video of their time

// Returns the video that the audio or the data belong to, if the recording has any.
std::optional<uint32_t> Segmenter::VideoOf(uint32_t index) const {
  for (const uint32_t stream : {index % MaxStreams, 0u})
    if (rules.video[stream].isThere) return stream;
  return std::nullopt;
}

// What comes earlier belongs to the previous file, which may have been closed without it.
int64_t Segmenter::StartOfFileFor(uint32_t index) const {
  if (!previous.isOpen && !hasCut) return INT64_MIN;
  const std::optional<uint32_t> stream = VideoOf(index);
  if (!stream) return cutTime;
  return IsBehind(*stream) ? INT64_MAX : std::max(video[*stream].fileStart, cutTime);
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

// Returns by how much the time of this audio may be too early. That is 0, except after a gap, where no audio before it
// tells its true place.
int64_t Segmenter::Earliness(uint32_t index, const Span& span) const {
  constexpr int64_t Jitter = TicksPerSecond / 20;
  return std::clamp<int64_t>(span.begin - audioEnds[index].value_or(span.begin), 0, Jitter);
}

bool Segmenter::IsDue(uint32_t index, const Packet& packet) const {
  constexpr int64_t Patience = 5 * TicksPerSecond, LongestLead = 60 * TicksPerSecond;
  constexpr size_t MostBytes = 32 << 20;
  const std::optional<uint32_t> stream = VideoOf(index);
  if (!stream) return true;
  const VideoState& its = video[*stream];
  const Span span = SpanOf(index, packet);
  const int64_t end =
      std::max(rules.audioCodec == audio::Pcm ? span.end : span.Middle(), span.begin + Earliness(index, span));
  return end <= its.settled || waiting.Bytes() > MostBytes ||
         its.audioTime - span.begin > std::min(its.audioLead, LongestLead) + Patience; // the video has stopped
}

} // namespace orva
