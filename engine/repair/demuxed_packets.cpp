#include "companions/bytes.h"
#include "companions/log.h"
#include "engine/api/color_space.h"
#include "engine/extradata.h"
#include "engine/file/continuity.h"
#include "engine/file/source_file.h"
#include "engine/repair/continuous_times.h"
#include "engine/repair/element_rows.h"
#include "engine/repair/stored_packets.h"
#include "engine/source/copied_audio.h"
#include "engine/source/decode_times.h"
#include "engine/source/read_tags.h"

extern "C" {
#include <libavformat/avformat.h>
}

#include <algorithm>
#include <set>

namespace orva::repair {
namespace {

using namespace containers;
using namespace source;

// Raw frames have no code; in AVI their tag or their depth tells the layout.
std::optional<uint32_t> CodeOf(const StreamInfo& stream, std::string_view format) {
  const AVCodecParameters& codec = *stream.parameters;
  if (stream.kind == StreamKind::Audio) return CodeOfCopies(stream);
  if (codec.codec_id != AV_CODEC_ID_RAWVIDEO || format != "avi") return stream.code;
  const uint32_t layout = codec.codec_tag                     ? codec.codec_tag
                          : codec.bits_per_coded_sample == 32 ? color::Bgra32
                                                              : color::Bgr24;
  return FindColorSpace(layout) ? std::optional(layout) : std::nullopt;
}

// AVI has the rows of RGB padded, and in either order. The library has them without padding and bottom-up.
void PackRows(const StreamInfo& stream, uint32_t layout, SourcePacket& packet) {
  constexpr std::string_view IsBottomUp("BottomUp", 9);
  if (stream.parameters->codec_id != AV_CODEC_ID_RAWVIDEO || !IsPackedRgb(layout)) return;
  const size_t rowBytes = FrameBytes(layout, stream.width, 1), stride = packet.Data().size() / stream.height;
  const bool isBottomUp = AsText(Extradata(*stream.parameters)).ends_with(IsBottomUp);
  if (stride < rowBytes || (isBottomUp && stride == rowBytes)) return;
  std::vector<uint8_t> rows;
  for (size_t row = 0; row < stream.height; ++row)
    Append(rows, packet.Data().subspan((isBottomUp ? row : stream.height - 1 - row) * stride, rowBytes));
  packet.SetData(rows);
}

// An edit list may end a track before its packets end. Returns the DTS behind which no packet is shown, or needed by
// one that is.
int64_t LastVisibleDts(const Demuxer& demuxer, AVStream& stream) {
  const int count = avformat_index_get_entries_count(&stream);
  int last = count - 1;
  while (last >= 0 && demuxer.IsHidden(*avformat_index_get_entry(&stream, last))) --last;
  if (last < 0 || last == count - 1) return INT64_MAX;
  return ToTicks(avformat_index_get_entry(&stream, last)->timestamp, stream.time_base);
}

class DemuxedPackets final : public StoredPackets {
 public:
  explicit DemuxedPackets(std::shared_ptr<SourceFile> opened) : file(std::move(opened)), input(file->Bytes()) {}

  bool Open();
  std::optional<Packet> Next() override;

 private:
  struct Lane {
    std::optional<uint32_t> slot;
    int64_t lastVisible = INT64_MAX;                  // see LastVisibleDts
    std::set<int64_t> lost = {};                      // see FindLostPackets; their DTS
    bool wasMarked = false;                           // the last packet
    int64_t lastDts = -FarthestTime;                  // as libavformat has it
    std::optional<DecodeTimes> joined = std::nullopt; // see CorrectDts
    EditedPieces::Joint joint = std::nullopt;
  };

  std::optional<uint32_t> AddTrack(const StreamInfo& stream, double frameRate);
  void ReadTags();
  void FindLostPackets();
  void CorrectDts(Lane& lane, const StreamInfo& stream);
  bool Read();
  bool BreaksOff() const;
  bool CountWithoutTrack(size_t index);
  bool TakeLoss(Lane& lane);
  bool TakeBreak(const StreamInfo& stream);
  bool PlaceIfShown(Lane& lane);

  const std::shared_ptr<SourceFile> file;
  FileInput input;
  std::vector<Lane> lanes; // of each stream
  ContinuousTimes times;
  Continuity continuity;
  SourcePacket packet;
  bool isBehindLoss = false;
  uint32_t missingSegments = 0;
  uint32_t withoutTrack[2] = {}; // packets of video and of audio, since the last one that has a track
  int64_t end = 0;               // of the last packet
};

bool DemuxedPackets::Open() {
  if (!file->OpenInput(input, {.readsBehindEnd = true})) return false;
  // libavformat mixes the fragments of joined files by their times, unless it can only read on.
  const bool hasFragments = input.demuxer.HasFragments();
  if (hasFragments && !file->OpenInput(input, {.splice = Splice(), .readsBehindEnd = true})) return false;
  const std::vector<StreamInfo>& streams = input.demuxer.Streams();
  for (size_t index = 0; index < streams.size(); ++index) {
    const double rate = streams[index].kind == StreamKind::Video ? input.demuxer.FrameRateOf(int(index)) : 0;
    lanes.push_back(
        {AddTrack(streams[index], rate), LastVisibleDts(input.demuxer, *input.demuxer.Context().streams[index])});
    const StreamInfo& stream = streams[index];
    hasVideo |= stream.kind == StreamKind::Video;
    if (lanes.back().slot) continue;
    CompanionLog("Repair: %s: its stream of %s is left out", file->Bytes()->Location().path.c_str(),
                 stream.CodecName());
    // Phones store their audio a second time, in a codec of their own.
    const bool isKnown = stream.width || (stream.pcm.IsSet() && stream.parameters->codec_id != AV_CODEC_ID_NONE);
    lacksTrack |= isKnown;
  }
  ReadTags();
  if (input.Format() == "mov") FindLostPackets();
  gaps = FindBreaks(*file->Bytes(), input.Format());
  for (const Patch& patch : file->Bytes()->Patches())
    if (const auto box = mp4::ReadBox(*file->Bytes(), patch.start); box && input.Format() == "mov")
      gaps.push_back(box->End());
  std::ranges::sort(gaps);
  return true;
}

std::optional<uint32_t> DemuxedPackets::AddTrack(const StreamInfo& stream, double frameRate) {
  if (stream.parameters->codec_id == AV_CODEC_ID_BIN_DATA && !tracks[MetadataTrack]) {
    tracks[MetadataTrack].emplace();
    return MetadataTrack;
  }
  const bool isVideo = stream.kind == StreamKind::Video && stream.width && stream.height;
  const bool isAudio = stream.kind == StreamKind::Audio && stream.pcm.IsSet();
  const std::optional<uint32_t> code =
      isVideo || isAudio ? CodeOf(stream, input.demuxer.Context().iformat->name) : std::nullopt;
  if (!code) return std::nullopt;
  const auto first = tracks.begin() + (isVideo ? 0 : FirstAudioTrack), end = first + StreamsOfAKind;
  const auto track = std::find(first, end, std::nullopt);
  if (track == end) return std::nullopt;
  *track = {isVideo ? Track::Kind::Video : Track::Kind::Audio,
            *code,
            stream.width,
            stream.height,
            frameRate,
            stream.pcm.channels,
            stream.pcm.bitsPerSample,
            stream.pcm.sampleRate};
  if (isVideo) std::tie((*track)->aspectX, (*track)->aspectY) = stream.AspectOf(stream.width, stream.height);
  if (const std::optional<AacCore> core = isAudio ? CoreOfCopies(stream) : std::nullopt)
    (*track)->parameterSets = core->Configuration(stream.pcm);
  return uint32_t(track - tracks.begin());
}

void DemuxedPackets::ReadTags() {
  const FileHeader& header = file->Header();
  tags.thumbnail = header.thumbnail;
  tags.picture = header.picture;
  tags.origin = header.origin;
  for (size_t index = 0; index < lanes.size(); ++index)
    if (lanes[index].slot >= FirstAudioTrack && lanes[index].slot < MetadataTrack)
      if (const std::string language = ReadLanguage(*input.demuxer.Context().streams[index]); !language.empty())
        tags.origin.languages[*lanes[index].slot - FirstAudioTrack] = language;
}

// The index of an MP4 file may be damaged. It then leads behind the end of the file, or has no size for a frame whose
// bytes are there. One without bytes is a frame that a camera has dropped.
void DemuxedPackets::FindLostPackets() {
  const uint64_t size = file->Bytes()->Size();
  const auto forEachEntry = [&](const auto& visit) {
    for (size_t index = 0; index < lanes.size(); ++index) {
      AVStream* const stream = input.demuxer.Context().streams[index];
      for (int i = 0; const AVIndexEntry* entry = avformat_index_get_entry(stream, i); ++i)
        visit(lanes[index], *entry, ToTicks(entry->timestamp, stream->time_base));
    }
  };
  std::set<int64_t> places; // of packets without a size
  forEachEntry([&](const Lane&, const AVIndexEntry& entry, int64_t) {
    if (!entry.size) places.insert(entry.pos);
  });
  forEachEntry([&](const Lane&, const AVIndexEntry& entry, int64_t) {
    if (entry.size) places.erase(entry.pos);
  });
  std::erase_if(places, [&](int64_t place) { // where there is only padding
    uint8_t start[4] = {};
    return !file->Bytes()->Read(uint64_t(place), start) || std::ranges::count(start, 0) == sizeof start;
  });
  forEachEntry([&](Lane& lane, const AVIndexEntry& entry, int64_t dts) {
    if (entry.size ? uint64_t(entry.pos) + uint64_t(entry.size) > size : places.contains(entry.pos))
      lane.lost.insert(dts);
  });
}

// Matroska has no DTS. Behind a step back, as in joined files, libavformat derives them from the times before it.
void DemuxedPackets::CorrectDts(Lane& lane, const StreamInfo& stream) {
  const int64_t last = std::exchange(lane.lastDts, packet.Dts());
  if (packet.Dts() < last - MostStepBack)
    lane.joined = DecodeTimes(packet.Pts(), stream.parameters->video_delay, packet.Duration());
  if (lane.joined) packet.libav->dts = lane.joined->Next(packet.Pts());
}

// Returns false at the end. Behind an error, a demuxer goes on where it can.
bool DemuxedPackets::Read() {
  constexpr int MostErrors = 1000;
  for (int errors = 0; errors < MostErrors; ++errors) {
    const int error = input.demuxer.Read(packet);
    isBehindLoss |= input.demuxer.TakeHole() || input.MissingSegments() > missingSegments;
    missingSegments = input.MissingSegments();
    if (!error) return true;
    if (error == AVERROR_EOF) break;
    isBehindLoss = true;
  }
  isIncomplete = isBehindLoss || BreaksOff();
  if (input.Format() == "mpegts") continuity.Check(*file->Bytes(), file->Bytes()->Size());
  changesTracks |= continuity.HasOtherCodec();
  return false;
}

// The header of a finished file says how long it is, which some muxers count from 0, whenever it begins. Others have an
// estimate.
bool DemuxedPackets::BreaksOff() const {
  const AVFormatContext& context = input.demuxer.Context();
  const bool isStated = context.duration_estimation_method == AVFMT_DURATION_FROM_STREAM && context.duration > 0;
  const bool hasSizes = input.Format() == "mov" || input.Format() == "flv"; // and any duration
  return isStated && !hasSizes && ToTicks(context.duration, {1, AV_TIME_BASE}) > end + TicksPerSecond;
}

// Media without a track is left out only where it accompanies others of its kind, as a second language may do that
// begins late. Otherwise it comes from another recording.
bool DemuxedPackets::CountWithoutTrack(size_t index) {
  constexpr uint32_t Interleaved = 24; // packets of a stream, at most, between those of another
  const StreamInfo& stream = input.demuxer.Streams()[index];
  const bool isAudio = stream.kind == StreamKind::Audio;
  if (lacksTrack || (!isAudio && stream.kind != StreamKind::Video) || stream.parameters->codec_id == AV_CODEC_ID_NONE)
    return false;
  const bool hasTrack = index < lanes.size() && lanes[index].slot;
  withoutTrack[isAudio] = hasTrack ? 0 : withoutTrack[isAudio] + 1;
  return withoutTrack[isAudio] > Interleaved;
}

// Returns whether this packet is lost itself, and not only some before it.
bool DemuxedPackets::TakeLoss(Lane& lane) {
  const auto passed = lane.lost.upper_bound(packet.Dts());
  if (passed == lane.lost.begin()) return false;
  isBehindLoss = true;
  const bool isLost = *std::prev(passed) == packet.Dts();
  lane.lost.erase(lane.lost.begin(), passed);
  return isLost;
}

// In a transport stream, libavformat marks nothing where whole frames were lost.
bool DemuxedPackets::TakeBreak(const StreamInfo& stream) {
  constexpr uint64_t LargestPrefix = 16; // of a packet
  if (input.Format() != "mpegts" || packet.libav->pos < 0) return false;
  const uint64_t position = uint64_t(packet.libav->pos);
  continuity.Check(*file->Bytes(), position + 1);
  return continuity.TakeBreakBefore(uint32_t(stream.id), position + LargestPrefix);
}

// Keeps only as much hidden audio as a decoder needs to settle. Any more would be heard if the video has no hidden
// start.
bool DemuxedPackets::PlaceIfShown(Lane& lane) {
  const int64_t longestPreRoll = std::max(TicksPerSecond / 10, packet.Duration()); // One of 8 kHz is longer.
  const bool isHidden = packet.libav->flags & AV_PKT_FLAG_DISCARD;
  if (!file->Pieces() && packet.Dts() + file->Origin() > lane.lastVisible) return false;
  if (isHidden && lane.slot >= FirstAudioTrack && packet.Pts() < -longestPreRoll) return false;
  return !file->Pieces() || file->Pieces()->Place(packet, lane.joint);
}

std::optional<StoredPackets::Packet> DemuxedPackets::Next() {
  while (Read()) {
    end = std::max(end, packet.Pts() + packet.Duration());
    changesTracks |= CountWithoutTrack(size_t(packet.Stream()));
    if (size_t(packet.Stream()) >= lanes.size() || !lanes[size_t(packet.Stream())].slot) continue;
    if (packet.libav->pos > 0) mediaEnd = std::max(mediaEnd, uint64_t(packet.libav->pos) + packet.Data().size());
    Lane& lane = lanes[size_t(packet.Stream())];
    if (TakeLoss(lane)) continue;
    packet.Shift(-file->Origin());
    if (!PlaceIfShown(lane)) continue;
    const StreamInfo& stream = input.demuxer.Streams()[size_t(packet.Stream())];
    const Track& track = *tracks[*lane.slot];
    if (track.kind == Track::Kind::Audio) MakeSelfContained(stream, packet);
    if (track.kind == Track::Kind::Video && input.Format() == "matroska") CorrectDts(lane, stream);
    if (track.kind == Track::Kind::Video && input.Format() == "avi") PackRows(stream, track.codec, packet);
    if (track.kind == Track::Kind::Video) isBehindLoss |= TakeBreak(stream);
    const bool isMarked = packet.libav->flags & AV_PKT_FLAG_CORRUPT,
               wasMarked = std::exchange(lane.wasMarked, isMarked);
    Packet next = {{*lane.slot, packet.IsKeyFrame() || track.kind != Track::Kind::Video, packet.Dts(), packet.Pts(),
                    packet.Duration(), packet.Data()},
                   input.Format() == "mpegts" ? wasMarked : isMarked, // There, the mark is on the frame before.
                   std::exchange(isBehindLoss, false),
                   uint64_t(std::max<int64_t>(packet.libav->pos, 0))};
    if (track.kind == Track::Kind::Metadata)
      times.Follow(next);
    else
      times.Place(next);
    return next;
  }
  return std::nullopt;
}

} // namespace

std::unique_ptr<StoredPackets> ReadDemuxedPackets(std::shared_ptr<FileBytes> bytes) {
  const std::shared_ptr<SourceFile> file = SourceFile::Open(std::move(bytes));
  auto packets = file ? std::make_unique<DemuxedPackets>(file) : nullptr;
  return packets && packets->Open() ? std::move(packets) : nullptr;
}

} // namespace orva::repair
