/*
 * Maps the packets of a file to numbers, decoding times and shown frames, for each kind of stream.
 * The maps are filled from an MP4 file's tables or by a scan of all packets, which also keeps PTS
 * and marks if the media is read. With these, NumberOf recognizes a packet after a seek, and
 * Identify gives it the times of the scan. Free functions measure where a file ends and its shown
 * frames start. Those that read packets move the demuxer, so its position afterwards is another.
 */
#include "engine/file/packet_index.h"

#include "engine/api/color_space.h"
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
  // One index serves for both lists, so they have to keep the same order.
  for (int index = 0; index < int(demuxer.Streams().size()); ++index)
    if (streams.Includes(index, demuxer.Streams()[index]))
      visit(demuxer.Streams()[index].kind, *demuxer.Context().streams[index]);
}

uint64_t MarkOf(const SourcePacket& packet) {
  const Bytes data = packet.Data();
  // The size fills the upper 32 bits and a CRC-32 of the data the lower ones. Packets with the
  // same bytes thus get the same mark, so a mark alone doesn't tell where a packet belongs.
  return uint64_t(data.size()) << 32 | av_crc(av_crc_get_table(AV_CRC_32_IEEE_LE), 0, data.data(), data.size());
}

// MPEG-1 has the same groups as MPEG-2.
uint32_t CodecOfGroups(const StreamInfo& stream) {
  return stream.parameters->codec_id == AV_CODEC_ID_MPEG1VIDEO ? color::Mpg2 : stream.code.value_or(0);
}

// The media of a fragment ends with its last packet. A few small boxes may come before the next one.
bool IsFollowedByFragment(const FileBytes& bytes, uint64_t position) {
  constexpr int MostBoxesBetween = 8;
  // Reads up to nine boxes, so that eight may precede the "moof". Where no further box can be
  // read, as at the end of the file, no fragment follows.
  for (int boxes = 0; boxes <= MostBoxesBetween; ++boxes) {
    const std::optional<mp4::Box> box = mp4::ReadBox(bytes, position);
    if (!box || box->type == "moof") return box.has_value();
    position = box->End();
  }
  return false;
}

uint64_t EndOfKnownPackets(const AVFormatContext& context) {
  // A stream without entries is asked for entry -1, for which libavformat returns null, and is
  // passed over. The result is 0 if no stream has any.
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
  // An empty index gives -1. Entry 0 is returned even if it is hidden.
  int number = avformat_index_get_entries_count(&stream) - 1;
  while (number > 0 && demuxer.IsHidden(*avformat_index_get_entry(&stream, number))) --number;
  return number;
}

// Where an edit list begins with an empty piece, libavformat's duration includes that, unless the media is shorter.
int64_t EndOfTrack(AVStream& stream, int lastVisible) {
  const int64_t stated = av_sat_add64(stream.start_time, stream.duration);
  // Without a start after zero no empty piece was included, so the stated end holds.
  if (stream.start_time <= 0) return ToTicks(stated, stream.time_base);
  // `next` is the entry behind the last visible one, if there is any. With 100 entries and 97 as
  // the last visible, the duration is the distance from 97 to 98. With 99 as the last visible,
  // that from 98 to 99 stands in for it.
  const int count = avformat_index_get_entries_count(&stream), next = std::min(lastVisible + 1, count - 1);
  const int64_t last = avformat_index_get_entry(&stream, lastVisible)->timestamp;
  const int64_t duration = next > 0 ? avformat_index_get_entry(&stream, next)->timestamp -
                                          avformat_index_get_entry(&stream, next - 1)->timestamp
                                    : stream.duration;
  // Say a track starts at 1000 and states a duration of 6000 that includes this. Its stated end is
  // 7000, but if its last frame is at 5960 and lasts 40, the result is 6000.
  return ToTicks(std::min(stated, av_sat_add64(last, duration)), stream.time_base);
}

} // namespace

std::optional<FileExtent> ExtentOfTables(const Demuxer& demuxer, const ChosenStreams& streams, const FileBytes& bytes) {
  constexpr int64_t LongestLastPacket = 2 * TicksPerSecond;
  const uint64_t fileBytes = bytes.Size();
  FileExtent extent;
  // A fragment behind the last known packet has packets that the tables lack, so they can't cover
  // the file.
  bool isCovered = !IsFollowedByFragment(bytes, EndOfKnownPackets(demuxer.Context()));
  ForEachChosen(demuxer, streams, [&](StreamKind kind, AVStream& stream) {
    const int count = avformat_index_get_entries_count(&stream);
    // Counted before the checks, and added up, since several data streams may be chosen. Data has
    // no part in the end or in the checks.
    extent.packets[size_t(kind)] += CountPackets(stream);
    if (kind == StreamKind::Data) return;
    const AVIndexEntry* last = avformat_index_get_entry(&stream, count - 1);
    // A last packet that reaches beyond the file shows that the file was cut off, though its
    // tables are complete.
    if (!last || stream.start_time == NoTime || stream.duration <= 0 || uint64_t(last->pos) + last->size > fileBytes) {
      isCovered = false;
      return;
    }
    const int lastVisible = LastVisible(demuxer, stream);
    const int64_t end = EndOfTrack(stream, lastVisible);
    last = avformat_index_get_entry(&stream, lastVisible);
    // If a track from zero states 60 seconds but its last visible entry is at 10, the gap of 50
    // shows that entries are missing.
    isCovered = isCovered && std::abs(end - ToTicks(last->timestamp, stream.time_base)) < LongestLastPacket;
    extent.end = std::max(extent.end, end);
  });
  return isCovered ? std::optional(extent) : std::nullopt;
}

// The header's duration adds up DTS. With B-frames and a variable rate the last frame may be shown after it.
int64_t EndOfLastFrame(Demuxer& demuxer, int videoStream) {
  constexpr int LongestReordering = 17;
  AVStream& stream = *demuxer.Context().streams[videoStream];
  // With entry 99 as the last visible, reading starts at 83, which makes 17 packets up to it. A
  // short track is read from its first entry, and an empty one has none and gives NoTime.
  const AVIndexEntry* entry =
      avformat_index_get_entry(&stream, std::max(LastVisible(demuxer, stream) + 1 - LongestReordering, 0));
  // Other streams would use up the packets that are counted below. This choice remains in the
  // demuxer after the return.
  for (int index = 0; index < int(demuxer.Streams().size()); ++index) demuxer.SetWanted(index, index == videoStream);
  int64_t end = NoTime;
  // AVSEEK_FLAG_ANY lets the seek land on frames that aren't key frames. Nothing is decoded here,
  // so that is enough.
  if (!entry || av_seek_frame(&demuxer.Context(), videoStream, entry->timestamp, AVSEEK_FLAG_ANY) < 0) return end;
  SourcePacket packet;
  // Twice the reordering leaves room for a seek that lands earlier. The maximum is needed because
  // the last packet in the file isn't always the last one shown.
  for (int packets = 0; packets < 2 * LongestReordering && ReadPastErrors(demuxer, packet); ++packets)
    if (!(packet.libav->flags & AV_PKT_FLAG_DISCARD)) end = std::max(end, packet.Pts() + packet.Duration());
  return end;
}

int64_t EndOfNextPackets(Demuxer& demuxer, const ChosenStreams& streams) {
  // Reading goes on from where the demuxer stands, so packets that were read before don't count.
  // NoTime has to be below all real times for the maximum to work.
  int64_t end = NoTime;
  for (SourcePacket packet; ReadPastErrors(demuxer, packet);)
    if (streams.Includes(packet.Stream(), demuxer.Streams()[packet.Stream()]))
      end = std::max(end, packet.Pts() + packet.Duration());
  return end;
}

int64_t StartOfShownFrames(Demuxer& demuxer, const ChosenStreams& streams) {
  for (SourcePacket packet; ReadPastErrors(demuxer, packet);) {
    if (packet.Stream() != streams.video) continue;
    // The first packet of the chosen video decides. If it is no key frame, or its codec is
    // unknown, the result is NoTime as for a closed GOP.
    const uint32_t codec = packet.IsKeyFrame() ? CodecOfGroups(demuxer.Streams()[packet.Stream()]) : 0;
    return codec && !BeginsClosedGop(codec, packet.Data()) ? packet.Pts() : NoTime;
  }
  return NoTime;
}

void PacketIndex::ReadTables(const Demuxer& demuxer, const ChosenStreams& streams) {
  ForEachChosen(demuxer, streams, [&](StreamKind kind, AVStream& stream) {
    for (int i = 0; const AVIndexEntry* entry = avformat_index_get_entry(&stream, i); ++i) {
      // Entries without bytes yield no packet, so counting them would shift the numbers of all
      // later ones. Hidden entries do yield packets: they get a number, but no frame.
      if (!entry->size) continue;
      const int64_t time = ToTicks(entry->timestamp, stream.time_base);
      times->tracks[size_t(kind)].Add(time);
      if (kind == StreamKind::Video && !demuxer.IsHidden(*entry)) times->frames.push_back(time);
    }
  });
}

void PacketIndex::Scan(FileInput& input, const ChosenStreams& streams, const StreamClock& clock, int64_t shownFrom) {
  constexpr int64_t LongestStep = 10 * TicksPerSecond;
  Demuxer& demuxer = input.demuxer;
  std::array<int64_t, TrackKinds> positions = {};
  int64_t& end = times->end;
  int64_t endBeforeStep = NoTime;
  for (SourcePacket packet; ReadPastErrors(demuxer, packet);) {
    const StreamInfo& stream = demuxer.Streams()[packet.Stream()];
    if (!streams.Includes(packet.Stream(), stream)) continue;
    clock.Correct(packet, positions[size_t(stream.kind)]);
    containers::PacketTimes::Track& track = times->tracks[size_t(stream.kind)];
    // Measured in DTS within the same kind of stream, since PTS go back and forth where frames are
    // reordered.
    const int64_t step = track.dts.empty() ? 0 : packet.Dts() - track.dts.back();
    if (stream.kind == StreamKind::Video && packet.IsKeyFrame()) {
      // A recording may begin anywhere in a broadcast. Frames that are decoded or shown before its first key frame then
      // refer to others that it doesn't have, and aren't shown.
      const bool isFirst = keyFrames.empty() && !input.SkipsMedia(); // A list of key frames may lack the first one.
      // If the key frame of an open group has PTS 120, and frames with PTS 40 and 80 follow it in
      // the file, these two are packets but not shown frames.
      if (const uint32_t codec = isFirst ? CodecOfGroups(stream) : 0) {
        times->frames.clear();
        if (!BeginsClosedGop(codec, packet.Data())) shownFrom = packet.Pts();
      }
      // The packet is added below, so the present size is its number.
      keyFrames.push_back(track.dts.size());
    }
    track.Add(packet.Dts());
    // Added along with the DTS, so both lists have the same numbers. Without the media there are
    // no bytes to mark, and the details stay empty.
    if (!input.SkipsMedia()) details[size_t(stream.kind)].push_back({packet.Pts(), MarkOf(packet)});
    const bool isShown = !(packet.libav->flags & AV_PKT_FLAG_DISCARD) && packet.Pts() >= shownFrom;
    if (stream.kind == StreamKind::Video && isShown) times->frames.push_back(packet.Pts());
    // Damage may give some packets any time. Then the next ones are earlier again.
    if (step > LongestStep) endBeforeStep = end;
    // Say the end is at 100 seconds and a damaged packet claims 5000. The end follows it, but 100
    // is kept, and when the next packet is back near 100, the end returns to that. A jump that
    // isn't taken back stays.
    if (step < -LongestStep && endBeforeStep != NoTime) end = std::exchange(endBeforeStep, NoTime);
    if (stream.kind != StreamKind::Data)
      end = std::max(end, packet.Pts() + (packet.Duration() ? packet.Duration() : step));
  }
  // Packets come in decoding order. FrameTime and FrameAt need the order in which frames are
  // shown.
  std::ranges::sort(times->frames);
}

std::optional<int64_t> PacketIndex::KeyFrameBefore(int64_t time) const {
  const std::vector<Details>& video = details[size_t(StreamKind::Video)];
  const auto isShown = [&](size_t number) { return number < video.size() && video[number].pts <= time; };
  // This search expects the PTS of key frames to rise. Numbers without details count as later, so
  // an index from tables gives no key frame. With key frames at 0, 2 and 4 seconds, a time of 3
  // gives the DTS of the one at 2.
  const auto later = std::partition_point(keyFrames.begin(), keyFrames.end(), isShown);
  return later == keyFrames.begin() ? std::nullopt : Dts(StreamKind::Video, later[-1]);
}

FileExtent PacketIndex::Extent() const {
  const auto& tracks = times->tracks;
  return {{tracks[0].dts.size(), tracks[1].dts.size(), tracks[2].dts.size()}, times->end};
}

std::optional<int64_t> PacketIndex::Dts(StreamKind kind, uint64_t number) const {
  const std::deque<int64_t>& dts = times->tracks[size_t(kind)].dts;
  return number < dts.size() ? std::optional(dts[number]) : std::nullopt;
}

// After a seek, DTS may be wrong by the frames that are reordered. Those of a transport stream are counted within a
// group of audio packets, and so differ a little from what the writer has noted.
std::optional<uint64_t> PacketIndex::NumberOf(StreamKind kind, const SourcePacket& packet) const {
  constexpr ptrdiff_t Farthest = 64;
  constexpr int64_t Rounding = TicksPerMillisecond / 2;
  const std::deque<int64_t>& dts = times->tracks[size_t(kind)].dts;
  // The binary search below needs DTS in order.
  if (!times->tracks[size_t(kind)].isRising) return std::nullopt;
  const auto distance = [&](ptrdiff_t number) { return std::abs(dts[size_t(number)] - packet.Dts()); };
  ptrdiff_t nearest = std::ranges::lower_bound(dts, packet.Dts()) - dts.begin();
  // The search gives the first DTS that isn't earlier, so the one before it may be nearer. Among
  // 0, 40 and 80, a packet with 50 first gets number 2, and then 1, which is 10 away instead of
  // 30.
  if (nearest > 0 && (nearest == std::ssize(dts) || distance(nearest - 1) < distance(nearest))) --nearest;
  const bool isExact = nearest < std::ssize(dts) && distance(nearest) <= Rounding;
  const std::vector<Details>& known = details[size_t(kind)];
  // Without marks the time alone has to decide, so it must match up to rounding.
  if (known.empty()) return isExact ? std::optional(uint64_t(nearest)) : std::nullopt;
  const uint64_t mark = MarkOf(packet);
  if (isExact && known[size_t(nearest)].mark == mark) return uint64_t(nearest);
  // The packets of a still picture are alike, so the nearest one counts.
  std::optional<uint64_t> found;
  const ptrdiff_t last = std::min(nearest + Farthest, std::ssize(dts));
  // The window reaches from 64 packets before the nearest one to 63 behind it, within the track.
  // Of two matches at the same distance the earlier one is kept. If no mark matches, the packet
  // stays unknown, even where its time fits.
  for (ptrdiff_t number = std::max<ptrdiff_t>(nearest - Farthest, 0); number < last; ++number)
    if (known[size_t(number)].mark == mark &&
        (!found || std::abs(number - nearest) < std::abs(ptrdiff_t(*found) - nearest)))
      found = uint64_t(number);
  return found;
}

bool PacketIndex::Identify(StreamKind kind, uint64_t number, SourcePacket& packet) const {
  const std::optional<int64_t> dts = Dts(kind, number);
  const std::vector<Details>& known = details[size_t(kind)];
  // Without details the packet keeps its own times, and the answer just tells whether the index
  // has this number.
  if (number >= known.size()) return dts.has_value();
  // Both times are written before the marks are compared, so the packet is changed even if the
  // result is false.
  packet.libav->dts = *dts;
  packet.libav->pts = known[number].pts;
  return known[number].mark == MarkOf(packet);
}

std::optional<int64_t> PacketIndex::FrameTime(uint64_t number) const {
  const std::deque<int64_t>& frames = times->frames;
  // Checked first, since size() - 1 would wrap around for an empty list.
  if (frames.empty()) return std::nullopt;
  return frames[std::min<uint64_t>(number, frames.size() - 1)];
}

uint64_t PacketIndex::FrameAt(int64_t time) const {
  const std::deque<int64_t>& frames = times->frames;
  const auto later = std::partition_point(frames.begin(), frames.end(), [&](int64_t pts) { return pts <= time; });
  // The frame shown at a time is the last one that began by then: with frames at 0, 40 and 80, a
  // time of 50 gives number 1. Times before the first frame give 0, and so does an index without
  // frames.
  return uint64_t(std::max<ptrdiff_t>(later - frames.begin() - 1, 0));
}

} // namespace orva::source
