// This is the part of CAVFileWriter that writes sound and timed data. Both wait for the video of their time, which
// shows into which file they belong.
#include "companions/engine/containers/audio_framing.h"
#include "companions/engine/containers/container.h"
#include "core/audio/pcm.h"
#include "core/record/file_writer.h"
#include "core/runtime/log.h"

#include <algorithm>
#include <utility>

namespace orva {

// Returns the video that the sound or the data belong to, if the file has any.
std::optional<uint32_t> CAVFileWriter::VideoOf(uint32_t index) const {
  if (IsAudioOnly()) return std::nullopt;
  for (const uint32_t stream : {index % MaxStreams, 0u})
    if (stream < record.request.videoStreams && streams[stream].width) return stream;
  return std::nullopt;
}

// What comes earlier belongs to the previous file, which may have been closed without it.
int64_t CAVFileWriter::StartOfFileFor(uint32_t index) const {
  if (!record.previous.file && !record.segmentNumber) return INT64_MIN;
  const std::optional<uint32_t> video = VideoOf(index);
  if (!video || HasFlag(record_flag::AudioDecidesSegments)) return record.cutTime;
  return IsBehind(*video) ? INT64_MAX : std::max(record.video[*video].fileStart, record.cutTime);
}

CAVFileWriter::Span CAVFileWriter::SpanOf(uint32_t index, const Packet& packet) const {
  const int64_t offset = OffsetOf(index) - OffsetOf(VideoOf(index).value_or(index));
  const int64_t time = int64_t(packet.decodeTime) + offset;
  const PcmFormat pcm = PcmOf(index % MaxStreams);
  if (index == stream_index::Metadata || !pcm.IsSet()) return {time, time};
  const uint32_t format = record.request.audioFormat;
  if (format == audio::Pcm) return {time, time + DurationOf(packet.length, pcm)};
  const auto durationOf = [&](int64_t samples) { return samples * TicksPerSecond / pcm.sampleRate; };
  const int64_t begin = time - durationOf(audio::PrimingSamples(format));
  return {begin, begin + durationOf(audio::FrameSamples(format, pcm.sampleRate))};
}

// PCM is divided at a cut. A compressed packet goes where most of it is heard.
bool CAVFileWriter::IsDue(uint32_t index, const Packet& packet) const {
  constexpr int64_t Patience = 5 * TicksPerSecond, LongestLead = 60 * TicksPerSecond;
  constexpr size_t MostBytes = 32 << 20;
  const std::optional<uint32_t> stream = VideoOf(index);
  if (!stream) return true;
  const VideoStream& video = record.video[*stream];
  const Span span = SpanOf(index, packet);
  const int64_t end = record.request.audioFormat == audio::Pcm ? span.end : span.Middle();
  return end <= video.settled || record.waiting.Bytes() > MostBytes ||
         video.soundTime - span.begin > std::min(video.soundLead, LongestLead) + Patience; // the video has stopped
}

bool CAVFileWriter::WriteWhenDue(uint32_t index, const Packet& packet, uint32_t metadataType) {
  if (const std::optional<uint32_t> video = VideoOf(index); video && index != stream_index::Metadata) {
    VideoStream& its = record.video[*video];
    const int64_t begin = SpanOf(index, packet).begin;
    its.soundTime = std::max(its.soundTime, begin);
    if (its.settled != INT64_MIN) its.soundLag = std::max(its.soundLag, its.settled - begin);
  }
  if (!record.waiting.Oldest(index) && IsDue(index, packet)) return WriteEntry(index, {packet, metadataType});
  record.waiting.Put(index, packet, metadataType);
  return WriteWaiting(index, false);
}

bool CAVFileWriter::WriteWaiting(uint32_t index, bool all) {
  bool isWritten = true;
  while (const WaitingPackets::Entry* entry = record.waiting.Oldest(index)) {
    if (!all && !IsDue(index, entry->packet)) break;
    isWritten &= WriteEntry(index, *entry);
    record.waiting.Pop(index);
  }
  return isWritten;
}

bool CAVFileWriter::WriteEntry(uint32_t index, const WaitingPackets::Entry& entry) {
  const bool isData = index == stream_index::Metadata;
  const bool isWritten = isData ? WriteMetadata(entry) : WriteAudio(index % MaxStreams, entry.packet);
  if (isData && !isWritten && !std::exchange(record.hasLoggedLostData, true))
    WriteLog("CAVFileWriter: %s has no place for metadata that come after its start", record.name);
  return isWritten;
}

void CAVFileWriter::WriteAllWaiting() {
  for (uint32_t stream = 0; stream < MaxStreams; ++stream) WriteCountedFrames(stream, true);
  for (uint32_t index = stream_index::FirstAudio; index < stream_index::Count; ++index) WriteWaiting(index, true);
}

// No file can begin up to this time any more, at least not for this video stream. Metadata that come too late for a
// file are lost, but the recording has not failed.
bool CAVFileWriter::WriteWhatPrecedes(uint32_t videoStream, int64_t time) {
  record.video[videoStream].settled = std::max(record.video[videoStream].settled, time);
  bool isWritten = true;
  for (uint32_t index = stream_index::FirstAudio; index < stream_index::Count; ++index)
    if (VideoOf(index) == videoStream) isWritten &= WriteWaiting(index, false) || index == stream_index::Metadata;
  return isWritten;
}

bool CAVFileWriter::WriteAudio(uint32_t stream, Packet packet) {
  const uint32_t index = stream_index::FirstAudio + stream;
  const int64_t time = int64_t(packet.decodeTime);
  const bool isCut =
      (HasFlag(record_flag::AudioDecidesSegments) || IsAudioOnly()) && IsSegmentDue(index, time, packet.length);
  if (isCut) ContinueInNextSegment("SetAudioStreamBuffer", index, time);
  if (record.hasNewFormats) return true; // its file begins with the next key frame
  if (record.hasSegmentFailed) return false;

  const int64_t fileStart = isCut ? INT64_MIN : StartOfFileFor(index);
  const Span span = SpanOf(index, packet);
  if (record.request.audioFormat != audio::Pcm || fileStart <= span.begin || fileStart >= span.end)
    return WriteAudioTo(span.Middle() < fileStart ? record.previous : record.current, index, packet);
  Packet head = packet;
  head.length = uint32_t(std::min<size_t>(BytesIn(fileStart - span.begin, PcmOf(stream)), packet.length));
  packet.data += head.length;
  packet.length -= head.length;
  packet.decodeTime = packet.presentationTime = packet.decodeTime + uint64_t(DurationOf(head.length, PcmOf(stream)));
  const bool isHeadWritten = WriteAudioTo(record.previous, index, head);
  return WriteAudioTo(record.current, index, packet) && isHeadWritten;
}

// Sound that comes seconds after the end of its file is lost, but the recording has not failed.
bool CAVFileWriter::WriteAudioTo(Segment& segment, uint32_t index, const Packet& packet) {
  if (segment.file) return Write(segment, index, packet);
  if (!std::exchange(record.hasLoggedLostSound, true))
    WriteLog("CAVFileWriter: sound is left out before %s, because it came after the file before that was closed",
             record.name);
  return true;
}

bool CAVFileWriter::WriteMetadata(const WaitingPackets::Entry& block) {
  constexpr uint32_t index = stream_index::Metadata;
  constexpr uint8_t Filler[4] = {};
  const bool isEarly = record.previous.file && SpanOf(index, block.packet).begin < StartOfFileFor(index);
  Segment& segment = isEarly ? record.previous : record.current;
  if (!segment.file) return !record.hasSegmentFailed;
  const bool isFirst = !segment.hasStream[index];
  segment.hasStream.set(index);
  const int64_t time = std::max(int64_t(block.packet.decodeTime) + OffsetOf(index), segment.start);
  const EngineHandle renderer = segment.file->Renderer();
  // The track begins with the file, except in a transport stream, whose tracks come as they like.
  if (isFirst && time > segment.start && !FormatOf(container).structure->isTransportStream)
    LUMSDK_FILE_SET_METADATA(renderer, Filler, sizeof Filler, segment.start, block.metadataType);
  return LUMSDK_FILE_SET_METADATA(renderer, block.packet.data, block.packet.length, time, block.metadataType);
}

} // namespace orva
