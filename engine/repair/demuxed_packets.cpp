#include "engine/bitstream.h"
#include "engine/file/edited_pieces.h"
#include "engine/file/late_tracks.h"
#include "engine/repair/continuous_times.h"
#include "engine/repair/frame_order.h"
#include "engine/repair/loss_trail.h"
#include "engine/repair/packet_losses.h"
#include "engine/repair/structure.h"
#include "engine/repair/track_list.h"
#include "engine/source/copied_audio.h"
#include "engine/source/read_tags.h"
#include "engine/stream_times.h"

extern "C" {
#include <libavformat/avformat.h>
#include <libavutil/intreadwrite.h>
}

#include <algorithm>
#include <filesystem>
#include <span>
#include <utility>

namespace orva::repair {
namespace {

using namespace containers;
using namespace source;

// An edit list may end a track before its packets end. Returns the DTS behind which no packet is shown, or needed by
// one that is.
int64_t LastVisibleDts(const Demuxer& demuxer, AVStream& stream) {
  const int count = avformat_index_get_entries_count(&stream);
  int last = count - 1;
  while (last >= 0 && demuxer.IsHidden(*avformat_index_get_entry(&stream, last))) --last;
  if (last < 0 || last == count - 1) return INT64_MAX;
  return ToTicks(avformat_index_get_entry(&stream, last)->timestamp, stream.time_base);
}

TimeFaults FindTimeFaults(const std::shared_ptr<FileBytes>& bytes) {
  FileInput input(bytes);
  if (input.Open({})) return {};
  (void)input.demuxer.Analyze();
  const std::vector<StreamInfo>& streams = input.demuxer.Streams();
  const auto video = std::ranges::find(streams, StreamKind::Video, &StreamInfo::kind);
  if (video == streams.end()) return {};
  const bool isEdited = input.Format() == "mov" && EditedPieces::IsIn(input.demuxer);
  return source::FindTimeFaults(input.demuxer, int(video - streams.begin()), isEdited);
}

// Where a container has lost its begin, libavformat finds start codes in the media, and takes all for bare video. That
// begins with one, unless it was cut off itself.
bool HasLostContainer(const FileBytes& bytes, const std::string& format) {
  constexpr std::string_view bareVideo[] = {"mpegvideo", "h264", "hevc", "m4v"};
  uint8_t start[4] = {};
  bytes.Read(0, start);
  const bool beginsWithCode = AV_RB24(start) == 1 || AV_RB32(start) == 1;
  return std::ranges::count(bareVideo, format) && !beginsWithCode &&
         !av_match_ext(bytes.Location().path.c_str(), "m1v,m2v,mpv,mpg,mpeg,264,h264,avc,265,h265,hevc");
}

class DemuxedPackets final : public Salvage {
 public:
  DemuxedPackets(const std::shared_ptr<FileBytes>& bytes, const FileContent& content)
      : bytes(bytes), content(content), input(bytes) {
    files = {bytes};
    findings.Add(Finding::Damage, content.hasRepeat);
  }

  // `isPatient`: also looks for the first packets of tracks that begin late.
  bool Open(bool isPatient);
  bool MayLackTrack() const { return mayLackTrack; } // that isn't described yet
  const IncompleteGroups& Groups() const { return incompleteGroups; }
  bool CountsFrames() const { // so that it knows their incomplete groups once these have ended
    return std::ranges::any_of(lanes, [](const Lane& lane) { return lane.order != nullptr; });
  }
  uint64_t BytesToLastFrame() const; // from the end of the file; 0: its index leads to none behind it
  std::optional<TrackPacket> Next() override;

 private:
  struct Lane {
    std::optional<uint32_t> slot;
    int64_t lastVisible = INT64_MAX;
    std::unique_ptr<FrameOrder> order = nullptr; // of video that may lose frames without a mark
    LossTrail trail = {};
    EditedPieces::Joint joint = std::nullopt;
    std::optional<bool> hasParameterSets = std::nullopt; // of H.264 and H.265 that has frames

    bool IsVideo() const { return slot && *slot < FirstAudioTrack; }
    bool IsAudio() const { return slot >= FirstAudioTrack && slot < MetadataTrack; }
  };

  void ReadTags();
  void FollowTimes(const TimeFaults& faults);
  bool MayLoseFramesUnseen(const Lane& lane, AVCodecID codec) const;
  void MeetDamage();
  void MeetIncompleteGroup(const Lane& lane, const GroupTimes& group);
  bool IsNearDamage() const;
  bool IsShown(Lane& lane);
  bool HasGuessedTimes(const Lane& lane) const;
  bool IsKeyFrame(const Lane& lane) const;
  bool LacksFrame(const Lane& lane, bool hasJumped) const;
  TrackPacket Take(Lane& lane);

  const StreamInfo& Stream() const { return input.demuxer.Streams()[size_t(packet.Stream())]; }

  const std::shared_ptr<FileBytes> bytes;
  const FileContent content;
  FileInput input;
  PacketsAhead packets = PacketsAhead(input.demuxer);
  std::optional<ContinuousTimes> times;
  std::optional<EditedPieces> pieces; // of a file whose middle is cut out
  std::optional<PacketLosses> losses;
  std::vector<Lane> lanes; // of each stream
  IncompleteGroups incompleteGroups;
  SourcePacket packet;
  bool mayLackTrack = false;
  uint64_t unknownAudioBytes = 0;
  std::optional<int64_t> lastDamage; // how far the file had been read then
};

bool DemuxedPackets::Open(bool isPatient) {
  const TimeFaults faults = FindTimeFaults(bytes);
  if (input.Open({.faults = faults})) return false;
  // What this finds despite an error is worth a try.
  (void)(isPatient ? input.demuxer.AnalyzePatiently() : input.demuxer.Analyze());
  const std::string& format = input.Format();
  if (format == "mpegts") DescribeLateTracks(bytes, input.demuxer);
  TrackList list(input.demuxer);
  const size_t videoTracks = list.Count(Track::Kind::Video), audioTracks = list.Count(Track::Kind::Audio);
  const bool listsTracks = format != "flv" && format != "mpeg";
  mayLackTrack = list.lacksFormat || (!listsTracks && !(videoTracks && audioTracks));
  tracks = std::move(list.tracks);
  const bool hasLostContainer = HasLostContainer(*bytes, format);
  findings.Add(list.findings);
  findings.Add(Finding::OtherTrack, hasLostContainer);
  findings.Add(Finding::Chapters, input.demuxer.Context().nb_chapters > 0);
  hasTimes = format != "avi";
  if (format == "mov" && EditedPieces::IsIn(input.demuxer)) pieces.emplace(bytes, format, /*origin=*/0);
  losses.emplace(*bytes, input, content, packets);
  for (size_t index = 0; index < list.slots.size(); ++index) {
    const StreamInfo& stream = input.demuxer.Streams()[index];
    AVStream& source = *input.demuxer.Context().streams[index];
    Lane& lane = lanes.emplace_back(Lane{list.slots[index]});
    if (!pieces) lane.lastVisible = LastVisibleDts(input.demuxer, source);
    if (MayLoseFramesUnseen(lane, stream.parameters->codec_id)) lane.order = std::make_unique<FrameOrder>(stream);
  }
  const auto hidden = {Finding::HiddenVideo, Finding::HiddenAudio};
  findings.Add(Finding::Damage,
               hasLostContainer || std::ranges::any_of(hidden, [&](Finding each) { return findings.Have(each); }));
  FollowTimes(faults);
  ReadTags();
  return videoTracks || audioTracks || findings.Have(Finding::OtherTrack);
}

uint64_t DemuxedPackets::BytesToLastFrame() const {
  uint64_t last = 0;
  const AVFormatContext& context = input.demuxer.Context();
  for (AVStream* stream : std::span(context.streams, input.Format() == "mov" ? context.nb_streams : 0))
    for (int i = 0; const AVIndexEntry* entry = avformat_index_get_entry(stream, i); ++i)
      last = std::max(last, uint64_t(std::max<int64_t>(entry->pos, 0)));
  return last > bytes->Size() ? last - bytes->Size() : 0;
}

void DemuxedPackets::ReadTags() {
  const AVFormatContext& context = input.demuxer.Context();
  ReadTexts(context, tags.texts);
  tags.origin = ReadOriginTags(context);
  for (size_t index = 0; index < lanes.size(); ++index)
    if (const std::string language = ReadLanguage(*context.streams[index]); lanes[index].IsAudio() && !language.empty())
      tags.origin.languages[*lanes[index].slot - FirstAudioTrack] = language;
  const auto first = std::ranges::find(lanes, std::optional(0u), &Lane::slot);
  if (first != lanes.end()) tags.picture = ReadPictureTags(*context.streams[first - lanes.begin()]);
}

void DemuxedPackets::FollowTimes(const TimeFaults& faults) {
  using Role = ContinuousTimes::Role;
  std::vector<ContinuousTimes::Track> followed;
  for (const Lane& lane : lanes) {
    const Role role = !lane.slot ? Role::Ignored : lane.slot == MetadataTrack ? Role::Follows : Role::Leads;
    followed.push_back({role, HasGuessedTimes(lane)});
  }
  const int64_t stated = input.demuxer.Context().start_time;
  const int64_t start = faults.StartOf(stated == NoTime ? 0 : ToTicks(stated, {1, AV_TIME_BASE}));
  times.emplace(packets, followed, -start);
}

// A program stream doesn't count its packets, and those next to a loss may fit. It has no times for some frames, which
// can only be derived for sure for MPEG-1 and MPEG-2.
bool DemuxedPackets::MayLoseFramesUnseen(const Lane& lane, AVCodecID codec) const {
  if (!lane.IsVideo()) return false;
  return input.Format() == "mpegts"
             ? tracks[*lane.slot]->IsCompressedVideo()
             : input.Format() == "mpeg" && (codec == AV_CODEC_ID_MPEG1VIDEO || codec == AV_CODEC_ID_MPEG2VIDEO);
}

void DemuxedPackets::MeetDamage() {
  findings.Add(Finding::Damage);
  lastDamage = times->End();
  for (Lane& lane : lanes) {
    lane.trail.MeetDamage();
    if (lane.order) lane.order->MeetLoss();
  }
}

void DemuxedPackets::MeetIncompleteGroup(const Lane& lane, const GroupTimes& group) {
  MeetDamage();
  incompleteGroups[*lane.slot].push_back(group);
}

bool DemuxedPackets::IsNearDamage() const {
  constexpr int64_t Near = 2 * TicksPerSecond;
  return lastDamage && times->End() - *lastDamage < Near;
}

// Keeps only as much hidden audio as a decoder needs to settle. Any more would be heard if the video has no hidden
// start.
bool DemuxedPackets::IsShown(Lane& lane) {
  const int64_t longestPreRoll = std::max(TicksPerSecond / 10, packet.Duration()); // One of 8 kHz is longer.
  const bool isHiddenAudio = lane.slot >= FirstAudioTrack && packet.libav->flags & AV_PKT_FLAG_DISCARD;
  if (packet.Dts() > lane.lastVisible) return false;
  if (isHiddenAudio && packet.Pts() < -longestPreRoll) return false;
  return !pieces || pieces->Place(packet, lane.joint);
}

bool DemuxedPackets::HasGuessedTimes(const Lane& lane) const { return input.Format() == "matroska" && lane.IsVideo(); }

// With a damaged header, a key frame looks like any other. Then the index of the file tells; and where that is damaged,
// the frame itself.
bool DemuxedPackets::IsKeyFrame(const Lane& lane) const {
  if (packet.IsKeyFrame() || !lane.IsVideo()) return true;
  const uint32_t codec = tracks[*lane.slot]->codec;
  if (losses->HasPatches() && orva::IsKeyFrame(codec, packet.Data())) return true;
  const bool isIntact = !(packet.libav->flags & AV_PKT_FLAG_CORRUPT) && HasFirstSlice(codec, packet.Data());
  if ((codec != color::H264 && codec != color::H265) || isIntact) return false;
  AVStream& stream = *input.demuxer.Context().streams[packet.Stream()];
  const int64_t time = HasGuessedTimes(lane) ? packet.Pts() : packet.Dts(),
                count = av_rescale_q(time, TickBase, stream.time_base);
  const AVIndexEntry* const entry = avformat_index_get_entry_from_timestamp(&stream, count, AVSEEK_FLAG_BACKWARD);
  return entry && entry->timestamp == count;
}

// Frames that a demuxer skips are missing without a mark. Near damage, a longer step shows that; elsewhere it is a
// variable frame rate. Some codecs name the references of each frame, which is more reliable.
bool DemuxedPackets::LacksFrame(const Lane& lane, bool hasJumped) const {
  constexpr uint32_t NamingCodecs[] = {color::H264, color::H265, color::Mpg2, color::Av01};
  if (!lane.IsVideo() || std::ranges::count(NamingCodecs, tracks[*lane.slot]->codec)) return false;
  return (times->IsBehindGap() && IsNearDamage()) || (hasJumped && packet.IsKeyFrame());
}

TrackPacket DemuxedPackets::Take(Lane& lane) {
  const bool isKeyFrame = IsKeyFrame(lane);
  // A recorder may have had no input for long. Where something is lost, that is rather a piece that was cut out, unless
  // there is no audio: then it may be a time lapse.
  const int64_t longestPause = tracks[FirstAudioTrack] && IsNearDamage() ? 60 : 3600;
  const bool hasJumped = times->Place(packet, longestPause * TicksPerSecond);
  if (hasJumped) MeetDamage();
  if (const auto group = lane.order ? lane.order->Add(packet) : std::nullopt) MeetIncompleteGroup(lane, *group);
  condition = {};
  if (lane.slot != MetadataTrack) {
    const PacketLosses::Finding finding = losses->Judge(packet, *tracks[*lane.slot]);
    if (finding != PacketLosses::Finding::Nothing) MeetDamage();
    condition.isCut = finding == PacketLosses::Finding::Cut;
    condition.isDamaged = finding == PacketLosses::Finding::Damaged;
    lane.trail.Take(packet, isKeyFrame, LacksFrame(lane, hasJumped));
    condition.isDamaged |= lane.trail.LacksReference();
    condition.isDoubtful = lane.trail.IsDoubtful();
  }
  const uint32_t codec = tracks[*lane.slot]->codec;
  if (lane.IsVideo() && (codec == color::H264 || codec == color::H265) && !lane.hasParameterSets.value_or(false))
    lane.hasParameterSets = HasParameterSets(codec, packet.Data());
  if (lane.IsAudio()) MakeSelfContained(Stream(), packet);
  if (lane.IsVideo() && input.Format() == "avi") PackRows(Stream(), codec, packet);
  return {*lane.slot, isKeyFrame, packet.Dts(), packet.Pts(), packet.Duration(), packet.Data()};
}

std::optional<TrackPacket> DemuxedPackets::Next() {
  while (packets.Next(packet)) {
    if (packets.FollowsDamage()) MeetDamage();
    const bool isKnown = size_t(packet.Stream()) < lanes.size();
    // Another recording begins here, whose packets have other numbers.
    if (!isKnown && (Stream().kind == StreamKind::Video || Stream().kind == StreamKind::Audio)) MeetDamage();
    const bool isEncrypted = av_packet_get_side_data(packet.libav.get(), AV_PKT_DATA_ENCRYPTION_INFO, nullptr);
    if (!isKnown || !lanes[packet.Stream()].slot || isEncrypted) {
      findings.Add(Finding::UnknownVideo, Stream().kind == StreamKind::Video);
      // A file that was cut off early may have only a piece of a packet. This much shows that a whole track is lost.
      constexpr uint64_t EnoughToHear = 16 << 10;
      const bool isAudio =
          isKnown && Stream().kind == StreamKind::Audio && Stream().parameters->codec_id != AV_CODEC_ID_NONE;
      unknownAudioBytes += isAudio ? packet.Data().size() : 0;
      findings.Add(Finding::UnknownAudio, unknownAudioBytes >= EnoughToHear);
      findings.Add(Finding::Damage, findings.Have(Finding::UnknownVideo) && !HasVideo(tracks));
      continue;
    }
    Lane& lane = lanes[packet.Stream()];
    if (losses->IsBehindLoss(packet)) MeetDamage();
    const bool isPatch = packet.libav->pos >= 0 && bytes->IsMissing(uint64_t(packet.libav->pos));
    if (!isPatch && IsShown(lane)) return Take(lane);
  }
  if (packets.FollowsDamage() || losses->HasPatches() || bytes->HasMetUnreadable()) MeetDamage();
  // Nobody can decode it without them.
  const auto lacksSets = [](const Lane& lane) { return !lane.hasParameterSets.value_or(true); };
  findings.Add(Finding::Damage, std::ranges::any_of(lanes, lacksSets));
  for (Lane& lane : lanes)
    if (const auto group = lane.order ? lane.order->End() : std::nullopt) MeetIncompleteGroup(lane, *group);
  return std::nullopt;
}

} // namespace

std::unique_ptr<Salvage> ReadDemuxedPackets(const std::string& name, const FileContent& content) {
  std::error_code ignored;
  const std::shared_ptr<FileBytes> bytes = FileBytes::Open({std::filesystem::absolute(name, ignored)});
  if (!bytes) return nullptr;
  bytes->BridgeUnreadable();
  bytes->ShowPart(content.start, content.end - content.start);
  const uint64_t end = bytes->Size();
  std::vector<Patch> patches = content.patches;
  for (const auto mend : {MendMatroska, MendMp4, MendFlv, MendAvi, MendWav, MendProgramStream})
    if (patches.empty()) patches = mend(*bytes);
  std::ranges::copy(ListLateTracks(*bytes), std::back_inserter(patches));
  std::ranges::stable_sort(patches, {}, &Patch::start);
  if (!patches.empty()) bytes->Mend(patches);
  auto packets = std::make_unique<DemuxedPackets>(bytes, content);
  bool hasTracks = packets->Open(/*isPatient=*/false);
  // Where a damaged index leads behind the end, libavformat would take that for the end of everything.
  if (const uint64_t missing = hasTracks ? packets->BytesToLastFrame() : 0) {
    patches.push_back({end, end, {}, missing + 1});
    bytes->Mend(std::move(patches));
    packets = std::make_unique<DemuxedPackets>(bytes, content);
    hasTracks = packets->Open(/*isPatient=*/false);
  }
  if (packets->MayLackTrack()) {
    packets = std::make_unique<DemuxedPackets>(bytes, content);
    hasTracks = packets->Open(/*isPatient=*/true);
  }
  if (!hasTracks || !packets->CountsFrames()) return hasTracks ? std::move(packets) : nullptr;
  const IncompleteGroups& groups = packets->Groups();
  return AwaitGroups(std::move(packets), groups);
}

} // namespace orva::repair
