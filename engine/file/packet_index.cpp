#include "engine/file/packet_index.h"

#include "engine/syntax/closed_gop.h"

extern "C" {
#include <libavformat/avformat.h>
#include <libavutil/crc.h>
}

#include <algorithm>

namespace orva::source {
namespace {

// Calls visit(kind, stream) for each chosen stream.
template <class Visit>
void ForEachChosen(const Demuxer& demuxer, const ChosenStreams& streams, Visit visit) {
  for (int index = 0; index < int(demuxer.Streams().size()); ++index)
    if (streams.Includes(index, demuxer.Streams()[index]))
      visit(demuxer.Streams()[index].kind, *demuxer.Context().streams[index]);
}

// These containers can be entered at any fragment or key frame, since their packets carry absolute times.
bool HasEntryPoints(const Demuxer& demuxer) {
  const std::string_view name = demuxer.Context().iformat->name;
  return name.starts_with("mov") || name == "mpegts" || name == "flv";
}

uint64_t MarkOf(const SourcePacket& packet) {
  const Bytes data = packet.Data();
  return uint64_t(data.size()) << 32 | av_crc(av_crc_get_table(AV_CRC_32_IEEE_LE), 0, data.data(), data.size());
}

// MPEG-1 has the same groups as MPEG-2.
uint32_t CodecOfGroups(const StreamInfo& stream) {
  return stream.parameters->codec_id == AV_CODEC_ID_MPEG1VIDEO ? color::Mpg2 : stream.code.value_or(0);
}

// The media of a fragment ends with its last packet. A few small boxes may come before the next one.
bool IsFollowedByFragment(const FileBytes& bytes, uint64_t position) {
  constexpr int MostBoxesBetween = 8;
  const uint64_t size = bytes.Size();
  uint8_t head[16];
  for (int boxes = 0; boxes <= MostBoxesBetween && position < size; ++boxes) {
    const std::optional<mp4::Box> box = mp4::ParseBox({head, bytes.Read(position, head)}, size - position);
    if (!box || box->type == "moof") return box.has_value();
    position += box->size;
  }
  return false;
}

uint64_t EndOfKnownPackets(const AVFormatContext& context) {
  uint64_t end = 0;
  for (AVStream* stream : std::span(context.streams, context.nb_streams))
    if (const AVIndexEntry* last = avformat_index_get_entry(stream, avformat_index_get_entries_count(stream) - 1))
      end = std::max(end, uint64_t(last->pos) + uint64_t(last->size));
  return end;
}

// Cameras list a frame that they have dropped without any bytes, and the demuxer passes over it.
uint64_t CountPackets(AVStream& stream) {
  uint64_t count = 0;
  for (int i = 0; const AVIndexEntry* entry = avformat_index_get_entry(&stream, i); ++i) count += entry->size > 0;
  return count;
}

int LastVisible(const Demuxer& demuxer, AVStream& stream) {
  int number = avformat_index_get_entries_count(&stream) - 1;
  while (number > 0 && demuxer.IsHidden(*avformat_index_get_entry(&stream, number))) --number;
  return number;
}

// Where an edit list begins with an empty piece, libavformat's duration includes that, unless the media is shorter.
int64_t EndOfTrack(AVStream& stream, int lastVisible) {
  const int64_t stated = av_sat_add64(stream.start_time, stream.duration);
  if (stream.start_time <= 0) return ToTicks(stated, stream.time_base);
  const int count = avformat_index_get_entries_count(&stream), next = std::min(lastVisible + 1, count - 1);
  const int64_t last = avformat_index_get_entry(&stream, lastVisible)->timestamp;
  const int64_t duration = next > 0 ? avformat_index_get_entry(&stream, next)->timestamp -
                                          avformat_index_get_entry(&stream, next - 1)->timestamp
                                    : stream.duration;
  return ToTicks(std::min(stated, av_sat_add64(last, duration)), stream.time_base);
}

} // namespace

std::optional<FileExtent> ExtentOfTables(const Demuxer& demuxer, const ChosenStreams& streams, const FileBytes& bytes) {
  constexpr int64_t LongestLastPacket = 2 * TicksPerSecond;
  const uint64_t fileBytes = bytes.Size();
  FileExtent extent;
  bool isCovered = !IsFollowedByFragment(bytes, EndOfKnownPackets(demuxer.Context()));
  ForEachChosen(demuxer, streams, [&](StreamKind kind, AVStream& stream) {
    const int count = avformat_index_get_entries_count(&stream);
    extent.packets[size_t(kind)] += CountPackets(stream);
    if (kind == StreamKind::Data) return;
    const AVIndexEntry* last = avformat_index_get_entry(&stream, count - 1);
    if (!last || stream.start_time == NoTime || stream.duration <= 0 || uint64_t(last->pos) + last->size > fileBytes) {
      isCovered = false;
      return;
    }
    const int lastVisible = LastVisible(demuxer, stream);
    const int64_t end = EndOfTrack(stream, lastVisible);
    last = avformat_index_get_entry(&stream, lastVisible);
    isCovered = isCovered && std::abs(end - ToTicks(last->timestamp, stream.time_base)) < LongestLastPacket;
    extent.end = std::max(extent.end, end);
  });
  return isCovered ? std::optional(extent) : std::nullopt;
}

// The header's duration adds up DTS. With B-frames and a variable rate the last frame may be shown after it.
int64_t EndOfLastFrame(Demuxer& demuxer, int videoStream) {
  constexpr int LongestReordering = 17;
  AVStream& stream = *demuxer.Context().streams[videoStream];
  const AVIndexEntry* entry =
      avformat_index_get_entry(&stream, std::max(LastVisible(demuxer, stream) + 1 - LongestReordering, 0));
  for (int index = 0; index < int(demuxer.Streams().size()); ++index) demuxer.SetWanted(index, index == videoStream);
  int64_t end = NoTime;
  if (!entry || av_seek_frame(&demuxer.Context(), videoStream, entry->timestamp, AVSEEK_FLAG_ANY) < 0) return end;
  SourcePacket packet;
  for (int packets = 0; packets < 2 * LongestReordering && ReadPastErrors(demuxer, packet); ++packets)
    if (!(packet.libav->flags & AV_PKT_FLAG_DISCARD)) end = std::max(end, packet.Pts() + packet.Duration());
  return end;
}

int64_t EndBehindLastKeyFrame(Demuxer& demuxer, const ChosenStreams& streams) {
  const int stream = streams.video >= 0 ? streams.video : streams.audio;
  int64_t end = NoTime;
  if (av_seek_frame(&demuxer.Context(), stream, INT64_MAX / 2, AVSEEK_FLAG_BACKWARD) < 0) return end;
  for (SourcePacket packet; ReadPastErrors(demuxer, packet);)
    if (streams.Includes(packet.Stream(), demuxer.Streams()[packet.Stream()]))
      end = std::max(end, packet.Pts() + packet.Duration());
  return end;
}

void PacketIndex::Track::Add(int64_t time) {
  isRising = isRising && (dts.empty() || time > dts.back());
  dts.push_back(time);
}

void PacketIndex::ReadTables(const Demuxer& demuxer, const ChosenStreams& streams) {
  ForEachChosen(demuxer, streams, [&](StreamKind kind, AVStream& stream) {
    for (int i = 0; const AVIndexEntry* entry = avformat_index_get_entry(&stream, i); ++i) {
      if (!entry->size) continue;
      const int64_t time = ToTicks(entry->timestamp, stream.time_base);
      tracks[size_t(kind)].Add(time);
      if (kind == StreamKind::Video && !demuxer.IsHidden(*entry)) frameTimes.push_back(time);
    }
  });
}

void PacketIndex::Scan(FileInput& input, const ChosenStreams& streams, const StreamClock& clock,
                       const FileBytes* growing) {
  constexpr int64_t LongestStep = 10 * TicksPerSecond;
  Demuxer& demuxer = input.demuxer;
  const Splice splice = LastEntry();
  const size_t knownFrames = frameTimes.size();
  std::array<int64_t, TrackKinds> knownUpTo;
  for (size_t kind = 0; kind < TrackKinds; ++kind)
    knownUpTo[kind] = tracks[kind].dts.empty() ? NoTime : tracks[kind].dts.back();

  std::array<int64_t, TrackKinds> positions = {};
  int64_t endBeforeStep = NoTime, firstPts = NoTime;
  for (SourcePacket packet; ReadPastErrors(demuxer, packet);) {
    const StreamInfo& stream = demuxer.Streams()[packet.Stream()];
    if (!streams.Includes(packet.Stream(), stream)) continue;
    clock.Correct(packet, positions[size_t(stream.kind)]);
    if (packet.Dts() <= knownUpTo[size_t(stream.kind)]) continue;
    Track& track = tracks[size_t(stream.kind)];
    const int64_t step = track.dts.empty() ? 0 : packet.Dts() - track.dts.back();
    if (stream.kind == StreamKind::Video && packet.IsKeyFrame()) {
      // A recording may begin anywhere in a broadcast. Frames that are decoded or shown before its first key frame then
      // refer to others that it doesn't have, and aren't shown.
      const bool isFirst = keyFrames.empty() && !input.SkipsMedia(); // A list of key frames may lack the first one.
      if (const uint32_t codec = isFirst ? CodecOfGroups(stream) : 0) {
        frameTimes.resize(knownFrames);
        if (!BeginsClosedGop(codec, packet.Data())) firstPts = packet.Pts();
      }
      keyFrames.push_back(track.dts.size());
    }
    track.Add(packet.Dts());
    if (!input.SkipsMedia()) track.details.push_back({packet.Pts(), MarkOf(packet)});
    const bool isShown = !(packet.libav->flags & AV_PKT_FLAG_DISCARD) && packet.Pts() >= firstPts;
    if (stream.kind == StreamKind::Video && isShown) frameTimes.push_back(packet.Pts());
    // Damage may give some packets any time. Then the next ones are earlier again.
    if (step > LongestStep) endBeforeStep = end;
    if (step < -LongestStep && endBeforeStep != NoTime) end = std::exchange(endBeforeStep, NoTime);
    if (stream.kind != StreamKind::Data)
      end = std::max(end, packet.Pts() + (packet.Duration() ? packet.Duration() : step));
    if (!growing || packet.libav->pos < 0 || !HasEntryPoints(demuxer)) continue;
    const bool isLeading = stream.kind == (streams.video >= 0 ? StreamKind::Video : StreamKind::Audio);
    AddEntry(packet, isLeading && packet.IsKeyFrame(),
             growing->EntryBefore(splice.InFile(uint64_t(packet.libav->pos))));
  }
  const auto added = frameTimes.begin() + ptrdiff_t(knownFrames);
  std::sort(added, frameTimes.end());
  if (added != frameTimes.end())
    std::inplace_merge(std::upper_bound(frameTimes.begin(), added, *added), added, frameTimes.end());
}

void PacketIndex::AddEntry(const SourcePacket& packet, bool mayBeginHere, uint64_t position) {
  headerBytes = headerBytes ? std::min(headerBytes, position) : position;
  const bool isNew = entries.empty() || (position > entries.back().position && packet.Pts() > entries.back().time);
  if (mayBeginHere && isNew) entries.push_back({packet.Pts(), position});
}

std::optional<int64_t> PacketIndex::KeyFrameBefore(int64_t time) const {
  const Track& video = tracks[size_t(StreamKind::Video)];
  const auto isShown = [&](size_t number) {
    return number < video.details.size() && video.details[number].pts <= time;
  };
  const auto later = std::partition_point(keyFrames.begin(), keyFrames.end(), isShown);
  return later == keyFrames.begin() ? std::nullopt : std::optional(video.dts[later[-1]]);
}

// This is one entry further back than the time asks for, since audio may be stored a little ahead of the key frame of
// its time.
Splice PacketIndex::EntryBefore(int64_t time) const {
  const auto later = std::ranges::upper_bound(entries, time, {}, &Entry::time);
  return later - entries.begin() <= 2 ? Splice() : Splice{headerBytes, later[-2].position};
}

FileExtent PacketIndex::Extent() const {
  return {{tracks[0].dts.size(), tracks[1].dts.size(), tracks[2].dts.size()}, end};
}

std::optional<int64_t> PacketIndex::Dts(StreamKind kind, uint64_t number) const {
  const std::vector<int64_t>& times = tracks[size_t(kind)].dts;
  return number < times.size() ? std::optional(times[number]) : std::nullopt;
}

// After a seek, DTS may be wrong by the frames that are reordered.
std::optional<uint64_t> PacketIndex::NumberOf(StreamKind kind, const SourcePacket& packet) const {
  constexpr ptrdiff_t Farthest = 64;
  const Track& track = tracks[size_t(kind)];
  const std::vector<int64_t>& times = track.dts;
  if (!track.isRising) return std::nullopt;
  const ptrdiff_t nearest = std::ranges::lower_bound(times, packet.Dts()) - times.begin();
  const bool isExact = nearest < std::ssize(times) && times[size_t(nearest)] == packet.Dts();
  if (track.details.empty()) return isExact ? std::optional(uint64_t(nearest)) : std::nullopt;
  const uint64_t mark = MarkOf(packet);
  if (isExact && track.details[size_t(nearest)].mark == mark) return uint64_t(nearest);
  // The packets of a still picture are alike, so the nearest one counts.
  std::optional<uint64_t> found;
  const ptrdiff_t last = std::min(nearest + Farthest, std::ssize(times));
  for (ptrdiff_t number = std::max<ptrdiff_t>(nearest - Farthest, 0); number < last; ++number)
    if (track.details[size_t(number)].mark == mark &&
        (!found || std::abs(number - nearest) < std::abs(ptrdiff_t(*found) - nearest)))
      found = uint64_t(number);
  return found;
}

bool PacketIndex::Identify(StreamKind kind, uint64_t number, SourcePacket& packet) const {
  const Track& track = tracks[size_t(kind)];
  if (number >= track.details.size()) return number < track.dts.size();
  const Track::Details& details = track.details[number];
  packet.libav->dts = track.dts[number];
  packet.libav->pts = details.pts;
  return details.mark == MarkOf(packet);
}

std::optional<int64_t> PacketIndex::FrameTime(uint64_t number) const {
  if (frameTimes.empty()) return std::nullopt;
  return frameTimes[std::min<uint64_t>(number, frameTimes.size() - 1)];
}

uint64_t PacketIndex::FrameAt(int64_t time) const {
  const auto later =
      std::partition_point(frameTimes.begin(), frameTimes.end(), [&](int64_t pts) { return pts <= time; });
  return uint64_t(std::max<ptrdiff_t>(later - frameTimes.begin() - 1, 0));
}

} // namespace orva::source
