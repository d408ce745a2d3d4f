#include "companions/bytes.h"
#include "companions/engine/file/edited_pieces.h"
#include "companions/engine/libav_log.h"
#include "companions/engine/repair/frame_ends.h"
#include "companions/engine/repair/frame_order.h"
#include "companions/engine/repair/salvage.h"
#include "companions/engine/repair/structure.h"
#include "companions/engine/source/copied_audio.h"
#include "companions/engine/source/read_picture_tags.h"
#include "companions/engine/stream_times.h"
#include "companions/engine/syntax/closed_gop.h"

extern "C" {
#include <libavformat/avformat.h>
}

#include <algorithm>
#include <deque>
#include <filesystem>
#include <utility>

namespace orva::repair {
namespace {

using namespace containers;
using namespace source;

// Raw frames have no code; in AVI their tag or their depth tells the layout.
std::optional<uint32_t> CodeOf(const StreamInfo& stream, const std::string& format) {
  const AVCodecParameters& codec = *stream.parameters;
  if (stream.kind == StreamKind::Audio) return CodeOfCopies(stream);
  if (codec.codec_id != AV_CODEC_ID_RAWVIDEO || format != "avi") return stream.code;
  const uint32_t layout = codec.codec_tag                     ? codec.codec_tag
                          : codec.bits_per_coded_sample == 32 ? color::Bgra32
                                                              : color::Bgr24;
  return FindColorSpace(layout) ? std::optional(layout) : std::nullopt;
}

// AVI has the rows of RGB padded, and in either order. The library has them without padding and bottom-up.
void PackRows(const StreamInfo& stream, uint32_t code, SourcePacket& packet) {
  constexpr std::string_view IsBottomUp("BottomUp", 9);
  if (stream.parameters->codec_id != AV_CODEC_ID_RAWVIDEO || !IsPackedRgb(code)) return;
  const size_t rowBytes = FrameBytes(code, stream.width, 1), stride = packet.Data().size() / stream.height;
  const bool isBottomUp = AsText(Extradata(*stream.parameters)).ends_with(IsBottomUp);
  if (stride < rowBytes || (isBottomUp && stride == rowBytes)) return;
  std::vector<uint8_t> rows;
  for (size_t row = 0; row < stream.height; ++row)
    Append(rows, packet.Data().subspan((isBottomUp ? row : stream.height - 1 - row) * stride, rowBytes));
  packet.SetData(rows);
}

// An edit list may end a track before its packets end. What lies behind the result is never shown, nor needed by what
// is.
int64_t LastVisibleDecodeTime(AVStream& stream) {
  const int count = avformat_index_get_entries_count(&stream);
  int last = count - 1;
  while (last >= 0 && avformat_index_get_entry(&stream, last)->flags & AVINDEX_DISCARD_FRAME) --last;
  if (last < 0 || last == count - 1) return INT64_MAX;
  return ToTicks(avformat_index_get_entry(&stream, last)->timestamp, stream.time_base);
}

class DemuxedPackets final : public Salvage {
 public:
  explicit DemuxedPackets(const std::shared_ptr<FileBytes>& bytes) : bytes(bytes), input(bytes) {}

  // `isPatient`: also looks for the first packets of tracks that begin late.
  bool Open(bool isPatient);
  // Returns whether the file may have a track that isn't described yet.
  bool LacksTrack() const {
    const bool listsTracks = input.Format() != "flv" && input.Format() != "mpeg";
    return lacksTrack || (!listsTracks && !(videoTracks && audioTracks));
  }
  std::optional<TrackPacket> Next() override;

 private:
  struct Lane {
    std::optional<uint32_t> slot;
    int64_t lastTime = NoTime, end = 0; // of what was returned: the last decode time, and when the last frame is over
    int64_t shift = 0;
    int64_t lastVisible = INT64_MAX;
    int64_t lastDecodeTime = NoTime, lastStep = 0; // in the file's times
    std::deque<int64_t> shown = {};                // when the last frames are, in the file's times
    bool isDoubtful = false, followsLoss = false, awaitsKeyFrame = false, wasMarked = false;
    int64_t keyFrameTime = NoTime;               // of the last one since the damage
    int64_t leadEnd = NoTime;                    // frames that are shown before this refer to what was lost
    std::unique_ptr<FrameOrder> order = nullptr; // of video in a transport stream
    int64_t groupStart = 0;                      // decode time of the last key frame, as it is returned
    EditedPieces::Joint joint = std::nullopt;
    size_t patchesPassed = 0;
  };
  struct Coming {
    SourcePacket packet;
    bool followsDamage = false;
  };
  // Decode times rise, but for the guesses of some demuxers.
  static constexpr int64_t FarthestBack = TicksPerSecond / 2;
  static constexpr int64_t Interleaving = 2 * TicksPerSecond;

  std::optional<uint32_t> AddTrack(int index);
  bool MayLoseFramesUnseen(size_t index) const;
  bool ReadAhead();
  bool Read();
  void MeetDamage();
  void PassPatches(Lane& lane);
  void PassLosses();
  bool FollowsGap(Lane& lane) const;
  void FindMissingFrames(Lane& lane);
  void MeetIncompleteGroup(const Lane& lane, int64_t groupEnd);
  bool HasJudge(const Lane& lane) const;
  void FollowDoubt(Lane& lane, bool isKeyFrame);
  void LeaveOutLead(Lane& lane) const;
  bool MayBeDamaged(Lane& lane) const;
  bool IsOfUse(Lane& lane, bool isKeyFrame);
  bool IsLostKeyFrame(const Lane& lane) const;
  bool HasOwnEnd();
  bool IsCutOff(const Lane& lane) const;
  bool HasGuessedTimes(const Lane& lane) const;
  bool IsTimeWrong(const Lane& lane);
  bool Jumps(const Lane& lane, const SourcePacket& next) const;
  int64_t ShiftBehindJump();
  void CloseJump(Lane& lane);

  const std::shared_ptr<FileBytes> bytes;
  FileInput input;
  std::optional<EditedPieces> pieces; // of a file whose middle is cut out
  std::optional<FrameEnds> frameEnds; // of a transport stream, like the next one
  std::optional<LostPackets> lostPackets;
  std::vector<Lane> lanes;
  std::deque<Coming> coming; // packets that were read ahead
  SourcePacket packet;
  uint32_t videoTracks = 0, audioTracks = 0;
  bool lacksTrack = false;
  int64_t newestShift = 0, end = 0;
  std::optional<int64_t> lastDamage; // how far the file had been read then
};

bool DemuxedPackets::Open(bool isPatient) {
  if (input.Open({})) return false;
  {
    // The analysis reads ahead. Of its messages only this one is surely about damage: it also tries decoders.
    const LibavMessageTap tap([this](std::string_view message) {
      if (message.starts_with("Packet mismatch")) MeetDamage();
    });
    // What this finds despite an error is worth a try.
    (void)(isPatient ? input.demuxer.AnalyzePatiently() : input.demuxer.Analyze());
  }
  const AVFormatContext& context = input.demuxer.Context();
  if (context.start_time != NoTime) newestShift = -ToTicks(context.start_time, {1, AV_TIME_BASE});
  if (input.Format() == "mov" && EditedPieces::IsIn(input.demuxer)) pieces.emplace(bytes, input.Format(), /*origin=*/0);
  for (int index = 0; index < int(input.demuxer.Streams().size()); ++index)
    lanes.push_back({.slot = AddTrack(index),
                     .shift = newestShift,
                     .lastVisible = pieces ? INT64_MAX : LastVisibleDecodeTime(*context.streams[index])});
  for (size_t index = 0; index < lanes.size(); ++index)
    if (MayLoseFramesUnseen(index)) lanes[index].order = std::make_unique<FrameOrder>(input.demuxer.Streams()[index]);
  findsIncompleteGroups = input.Format() == "mpegts";
  hasTimes = input.Format() != "avi";
  if (findsIncompleteGroups) frameEnds.emplace(*bytes), lostPackets.emplace(*bytes);
  mayHaveParts = videoTracks > 1 || audioTracks > 1;
  for (size_t i = 0; i < std::size(tags.texts); ++i)
    if (const AVDictionaryEntry* tag = av_dict_get(context.metadata, FileTags::Names[i], nullptr, 0))
      tags.texts[i] = tag->value;
  for (size_t index = lanes.size(); index-- > 0;)
    if (lanes[index].slot == 0u) tags.picture = ReadPictureTags(*context.streams[index]);
  return videoTracks || audioTracks || !isComplete;
}

std::optional<uint32_t> DemuxedPackets::AddTrack(int index) {
  const StreamInfo& stream = input.demuxer.Streams()[size_t(index)];
  const bool isVideo = stream.kind == StreamKind::Video && stream.width && stream.height;
  const bool isAudio = stream.kind == StreamKind::Audio && stream.pcm.IsSet();
  if (stream.parameters->codec_id == AV_CODEC_ID_BIN_DATA && !tracks[MetadataTrack]) {
    tracks[MetadataTrack].emplace();
    return MetadataTrack;
  }
  hasSubtitles |= stream.parameters->codec_type == AVMEDIA_TYPE_SUBTITLE;
  if (!isVideo && !isAudio) {
    lacksTrack = lacksTrack || stream.kind == StreamKind::Video || stream.kind == StreamKind::Audio;
    return std::nullopt;
  }
  uint32_t& count = isVideo ? videoTracks : audioTracks;
  const std::optional<uint32_t> code = CodeOf(stream, input.Format());
  if (!code) isComplete = false;
  if (count == StreamsOfAKind) {
    isComplete = false;
    return std::nullopt;
  }
  const uint32_t slot = count++ + (isVideo ? 0 : FirstAudioTrack);
  tracks[slot] = {isVideo ? Track::Kind::Video : Track::Kind::Audio,
                  code.value_or(0),
                  stream.width,
                  stream.height,
                  isVideo ? input.demuxer.FrameRateOf(index) : 0,
                  stream.pcm.channels,
                  stream.pcm.bitsPerSample,
                  stream.pcm.sampleRate};
  if (isVideo) {
    const Bytes sets = Extradata(*stream.parameters);
    tracks[slot]->parameterSets.assign(sets.begin(), sets.end());
    std::tie(tracks[slot]->aspectX, tracks[slot]->aspectY) = stream.AspectOf(stream.width, stream.height);
  }
  return slot;
}

// A program stream doesn't count its packets, and those next to a loss may fit. It has no times for some frames, which
// can only be derived for sure for MPEG-1 and MPEG-2.
bool DemuxedPackets::MayLoseFramesUnseen(size_t index) const {
  const std::optional<uint32_t> slot = lanes[index].slot;
  const AVCodecID codec = input.demuxer.Streams()[index].parameters->codec_id;
  if (!slot) return false;
  return input.Format() == "mpegts"
             ? tracks[*slot]->IsCompressedVideo()
             : input.Format() == "mpeg" && (codec == AV_CODEC_ID_MPEG1VIDEO || codec == AV_CODEC_ID_MPEG2VIDEO);
}

// Some demuxers skip damage with nothing but a message.
bool DemuxedPackets::ReadAhead() {
  Coming next;
  const LibavMessageTap tap([&](std::string_view) { next.followsDamage = true; });
  const int error = input.demuxer.Read(next.packet);
  next.followsDamage |= error && error != AVERROR_EOF;
  if (error == AVERROR_EOF || (error && !ReadPastErrors(input.demuxer, next.packet))) {
    if (next.followsDamage) MeetDamage();
    return false;
  }
  coming.push_back(std::move(next));
  return true;
}

bool DemuxedPackets::Read() {
  if (coming.empty() && !ReadAhead()) return false;
  packet = std::move(coming.front().packet);
  if (coming.front().followsDamage) MeetDamage();
  coming.pop_front();
  return true;
}

// Some containers have no times for their video, whose packets then come later than others from the same place.
void DemuxedPackets::PassPatches(Lane& lane) {
  const std::vector<uint64_t>& patches = bytes->PatchPositions();
  for (; lane.patchesPassed < patches.size() && packet.libav->pos >= int64_t(patches[lane.patchesPassed]);
       ++lane.patchesPassed)
    MeetDamage();
}

void DemuxedPackets::PassLosses() {
  if (!lostPackets || packet.libav->pos < 0) return;
  const uint32_t id = uint32_t(input.demuxer.Streams()[packet.Stream()].id);
  if (lostPackets->PassTo(uint64_t(packet.libav->pos), id)) MeetDamage();
}

void DemuxedPackets::MeetDamage() {
  hasMetDamage = true;
  lastDamage = end;
  for (Lane& lane : lanes) {
    lane.isDoubtful = lane.followsLoss = true;
    lane.keyFrameTime = NoTime;
  }
}

// What a demuxer skips is missing without a mark. Only near damage is a longer step a sign of that: elsewhere the frame
// rate varies.
bool DemuxedPackets::FollowsGap(Lane& lane) const {
  constexpr int64_t Near = 2 * TicksPerSecond;
  const int64_t time = packet.DecodeTime(), previous = std::exchange(lane.lastDecodeTime, time);
  const int64_t step = previous == NoTime ? 0 : time - previous;
  const int64_t usual = std::max(packet.Duration(), std::exchange(lane.lastStep, step));
  return lastDamage && end - *lastDamage < Near && usual && step > usual + usual / 2;
}

void DemuxedPackets::FindMissingFrames(Lane& lane) {
  if (!lane.order) return;
  lane.order->Add(packet, std::exchange(lane.followsLoss, false));
  const int64_t time = packet.DecodeTime() + lane.shift;
  if (lane.order->IsFrameMissing(/*isAtEnd=*/false)) MeetIncompleteGroup(lane, time);
  if (packet.IsKeyFrame()) lane.groupStart = time;
}

void DemuxedPackets::MeetIncompleteGroup(const Lane& lane, int64_t groupEnd) {
  MeetDamage();
  const std::optional<int64_t> headless = lane.order->HeadlessGroup();
  incompleteGroups[*lane.slot].push_back({lane.groupStart, groupEnd, headless ? *headless + lane.shift : INT64_MAX});
}

// Of these codecs it is known which frames are damaged, and which refer to one that is missing.
bool DemuxedPackets::HasJudge(const Lane& lane) const {
  const std::optional<Track>& track = tracks[*lane.slot];
  if (track->kind == Track::Kind::Audio) return !track->IsPcm();
  return track->codec == color::H264 || track->codec == color::H265 || track->codec == color::Mpg2;
}

// All is well again with the next key frame and what is shown after it.
void DemuxedPackets::FollowDoubt(Lane& lane, bool isKeyFrame) {
  const int64_t time = packet.PresentationTime();
  if (isKeyFrame) lane.keyFrameTime = lane.isDoubtful ? time : NoTime;
  isDoubtful = lane.isDoubtful;
  if (lane.keyFrameTime != NoTime && time > lane.keyFrameTime) lane.isDoubtful = false;
}

// What is shown before this packet refers to frames that are not there, unless its GOP is closed.
void DemuxedPackets::LeaveOutLead(Lane& lane) const {
  if (!BeginsClosedGop(tracks[*lane.slot]->codec, packet.Data())) lane.leadEnd = packet.PresentationTime();
}

// The mark of a damaged packet passes to each frame that ends in it, and an end shows only where the next frame begins.
// In a transport stream that is the frame before the damaged one. In a program stream only the last packet may have a
// mark, because the file was cut in it: all video frames that end there are whole, and the cut one follows.
bool DemuxedPackets::MayBeDamaged(Lane& lane) const {
  const bool isMarked = packet.libav->flags & AV_PKT_FLAG_CORRUPT, wasMarked = std::exchange(lane.wasMarked, isMarked);
  if (input.Format() == "mpegts") return isMarked || wasMarked;
  return input.Format() == "mpeg" && *lane.slot < FirstAudioTrack ? wasMarked && !isMarked : isMarked;
}

// Where damage has hit its header, a key frame looks like any other. The index of the file still knows it.
bool DemuxedPackets::IsLostKeyFrame(const Lane& lane) const {
  const uint32_t codec = *lane.slot < FirstAudioTrack ? tracks[*lane.slot]->codec : 0;
  const bool isSound = !(packet.libav->flags & AV_PKT_FLAG_CORRUPT) && HasFirstSlice(codec, packet.Data());
  if ((codec != color::H264 && codec != color::H265) || isSound) return false;
  AVStream& stream = *input.demuxer.Context().streams[packet.Stream()];
  const int64_t time = HasGuessedTimes(lane) ? packet.PresentationTime() : packet.DecodeTime(),
                count = av_rescale_q(time, TickBase, stream.time_base);
  const AVIndexEntry* const entry = avformat_index_get_entry_from_timestamp(&stream, count, AVSEEK_FLAG_BACKWARD);
  return entry && entry->timestamp == count;
}

// Returns false for a frame without its end. From others it takes off what belongs to the next one.
bool DemuxedPackets::HasOwnEnd() {
  if (packet.libav->pos < 0) return true;
  const uint32_t id = uint32_t(input.demuxer.Streams()[packet.Stream()].id);
  const Bytes data = packet.Data();
  const std::optional<size_t> size = frameEnds->OwnBytes(uint64_t(packet.libav->pos), id, data);
  if (size && *size < data.size()) packet.SetData(data.first(*size));
  return size.has_value();
}

// A transport stream also has marks where two of its parts were joined and nothing is missing. So a decoder has to
// tell. For codecs that have no such decoder, what follows is lost up to the next key frame and what is shown after it.
bool DemuxedPackets::IsOfUse(Lane& lane, bool isKeyFrame) {
  const bool isCorrupt = MayBeDamaged(lane), isMpegStream = input.Format() == "mpegts" || input.Format() == "mpeg";
  if (isCorrupt) MeetDamage();
  isDamaged = isCorrupt && lane.order && frameEnds && !HasOwnEnd();
  FollowDoubt(lane, isKeyFrame);
  const bool hasGap = FollowsGap(lane);
  if (HasJudge(lane)) {
    const bool isLost = isCorrupt && !isMpegStream;
    // What refers to a key frame that nobody behind this gets to see may seem to refer to another.
    if (isKeyFrame && std::exchange(lane.awaitsKeyFrame, isLost) && !isLost) LeaveOutLead(lane);
    return !isLost && !lane.awaitsKeyFrame && packet.PresentationTime() >= lane.leadEnd;
  }
  const bool followsLoss = hasGap || lane.awaitsKeyFrame;
  lane.awaitsKeyFrame = isCorrupt || (followsLoss && !isKeyFrame);
  if (isKeyFrame && followsLoss) LeaveOutLead(lane);
  return !lane.awaitsKeyFrame && packet.PresentationTime() >= lane.leadEnd;
}

// Matroska has no decode times. What libavformat guesses may go back at the start, by several frames.
bool DemuxedPackets::HasGuessedTimes(const Lane& lane) const {
  return input.Format() == "matroska" && lane.slot < FirstAudioTrack;
}

// Behind a damaged stamp the track soon goes on from before, so that there is a step back. That must move nothing that
// follows against the other tracks. Several packets of audio may share a stamp.
bool DemuxedPackets::IsTimeWrong(const Lane& lane) {
  constexpr size_t MostAhead = 500; // packets of all tracks
  constexpr int64_t MostWrong = 16, Tolerance = FarthestBack / 2;
  const int64_t time = packet.DecodeTime();
  const int64_t usual = HasGuessedTimes(lane) ? std::max(FarthestBack, MostReordered * lane.lastStep) : FarthestBack;
  if (lane.lastStep <= 0 || std::abs(time - lane.lastDecodeTime) <= usual) return false;
  int64_t steps = 1;
  for (size_t i = 0; i < MostAhead && steps <= MostWrong; ++i) {
    if (i == coming.size() && !ReadAhead()) return false;
    const SourcePacket& next = coming[i].packet;
    if (next.Stream() != packet.Stream()) continue;
    const bool goesOn = std::abs(next.DecodeTime() - lane.lastDecodeTime - ++steps * lane.lastStep) < Tolerance;
    if (goesOn && (time < lane.lastDecodeTime || next.DecodeTime() < time)) return true;
  }
  return false;
}

// No frame is shown before all of those that came last, however slow they are. Video without audio may be a time lapse.
bool DemuxedPackets::Jumps(const Lane& lane, const SourcePacket& next) const {
  const int64_t time = next.DecodeTime() + lane.shift, farthestAhead = (audioTracks ? 60 : 3600) * TicksPerSecond;
  const bool goesBack =
      HasGuessedTimes(lane)
          ? lane.shown.size() > MostReordered && next.PresentationTime() < std::ranges::min(lane.shown) - FarthestBack
          : time < lane.lastTime - FarthestBack;
  return goesBack || time > end + farthestAhead;
}

// All tracks go on together, as soon as each of them can. Packets from before the jump may still be to come, and frames
// that are shown before the first one.
int64_t DemuxedPackets::ShiftBehindJump() {
  constexpr size_t EnoughAhead = 100; // packets of all tracks
  std::vector<int64_t> ends, shifts;
  for (const Lane& lane : lanes) {
    const bool hasTime = lane.slot && lane.slot != MetadataTrack && lane.lastTime != NoTime;
    ends.push_back(lane.end);
    shifts.push_back(hasTime ? NoTime : -FarthestTime);
  }
  const auto pass = [&](const SourcePacket& next) {
    const size_t index = size_t(next.Stream());
    if (index >= lanes.size() || shifts[index] == -FarthestTime) return;
    if (shifts[index] != NoTime || Jumps(lanes[index], next))
      shifts[index] = std::max(shifts[index], ends[index] - next.PresentationTime());
    else
      ends[index] = std::max(ends[index], next.PresentationTime() + lanes[index].shift + next.Duration());
  };
  pass(packet);
  for (size_t i = 0; i < EnoughAhead && (i < coming.size() || ReadAhead()); ++i) pass(coming[i].packet);
  return std::ranges::count(shifts, NoTime) ? end - packet.DecodeTime() : std::ranges::max(shifts);
}

// The others follow the first track to jump, and so stay in sync.
void DemuxedPackets::CloseJump(Lane& lane) {
  if (lane.lastTime == NoTime) return;
  if (IsTimeWrong(lane)) {
    MeetDamage();
    packet.Shift(lane.lastDecodeTime + lane.lastStep - packet.DecodeTime());
    return;
  }
  const bool isNewest = lane.shift == newestShift;
  const bool hasJumped = Jumps(lane, packet);
  if (hasJumped) lane.shown.clear();
  if (HasGuessedTimes(lane)) lane.shown.push_back(packet.PresentationTime());
  if (lane.shown.size() > MostReordered + 1) lane.shown.pop_front();
  if (!hasJumped) return;
  MeetDamage();
  if (isNewest || std::abs(packet.DecodeTime() + newestShift - end) > Interleaving) newestShift = ShiftBehindJump();
  lane.shift = newestShift;
  if (!HasJudge(lane)) LeaveOutLead(lane);
}

// Only as much hidden audio is needed as a decoder takes to settle. All else would be heard if the video has nothing to
// hide at its start.
bool DemuxedPackets::IsCutOff(const Lane& lane) const {
  constexpr int64_t LongestPreRoll = TicksPerSecond / 10;
  const bool isHiddenAudio = lane.slot >= FirstAudioTrack && packet.libav->flags & AV_PKT_FLAG_DISCARD;
  return packet.DecodeTime() > lane.lastVisible || (isHiddenAudio && packet.PresentationTime() < -LongestPreRoll);
}

std::optional<TrackPacket> DemuxedPackets::Next() {
  while (Read()) {
    if (size_t(packet.Stream()) >= lanes.size()) {
      // Another recording begins here, whose packets have other numbers.
      const StreamKind kind = input.demuxer.Streams()[packet.Stream()].kind;
      if (kind == StreamKind::Video || kind == StreamKind::Audio) {
        MeetDamage();
        mayHaveParts = true;
      }
      continue;
    }
    if (!lanes[packet.Stream()].slot) continue;
    Lane& lane = lanes[packet.Stream()];
    PassPatches(lane);
    PassLosses();
    if (packet.libav->pos >= 0 && bytes->IsMissing(uint64_t(packet.libav->pos))) continue;
    if (IsCutOff(lane) || (pieces && !pieces->Place(packet, lane.joint))) continue;
    const bool isKeyFrame = packet.IsKeyFrame() || lane.slot >= FirstAudioTrack || IsLostKeyFrame(lane);
    if (isKeyFrame) lane.leadEnd = NoTime;
    if (lane.slot == MetadataTrack)
      lane.shift = newestShift; // it may be rare, and says nothing about jumps
    else
      CloseJump(lane);
    FindMissingFrames(lane);
    if (lane.slot != MetadataTrack && !IsOfUse(lane, isKeyFrame)) continue;
    if (*lane.slot >= FirstAudioTrack && *lane.slot < MetadataTrack)
      MakeSelfContained(input.demuxer.Streams()[packet.Stream()], packet);
    if (*lane.slot < FirstAudioTrack && input.Format() == "avi")
      PackRows(input.demuxer.Streams()[packet.Stream()], tracks[*lane.slot]->codec, packet);
    TrackPacket found = {*lane.slot,        isKeyFrame,   packet.DecodeTime(), packet.PresentationTime(),
                         packet.Duration(), packet.Data()};
    found.Shift(lane.shift);
    lane.lastTime = found.decodeTime;
    const int64_t duration = std::min(packet.Duration(), TicksPerSecond);
    lane.end = std::max(lane.end, found.presentationTime + duration);
    if (lane.slot != MetadataTrack) end = std::max(end, found.decodeTime + duration);
    return found;
  }
  if (!bytes->PatchPositions().empty()) MeetDamage();
  for (const Lane& lane : lanes)
    if (lane.order && lane.order->IsFrameMissing(/*isAtEnd=*/true)) MeetIncompleteGroup(lane, INT64_MAX);
  return std::nullopt;
}

} // namespace

std::unique_ptr<Salvage> ReadDemuxedPackets(const std::string& name, const FilePart& part) {
  std::error_code ignored;
  const std::shared_ptr<FileBytes> bytes = FileBytes::Open({std::filesystem::absolute(name, ignored)});
  if (!bytes) return nullptr;
  bytes->ShowPart(part.start, part.end - part.start);
  for (const auto mend : {MendMatroska, MendMp4, MendFlv, MendAvi})
    if (std::vector<Patch> patches = mend(*bytes); !patches.empty()) {
      bytes->Mend(std::move(patches));
      break;
    }
  auto packets = std::make_unique<DemuxedPackets>(bytes);
  const bool hasTracks = packets->Open(/*isPatient=*/false);
  if (!packets->LacksTrack()) return hasTracks ? std::move(packets) : nullptr;
  packets = std::make_unique<DemuxedPackets>(bytes);
  return packets->Open(/*isPatient=*/true) ? std::move(packets) : nullptr;
}

} // namespace orva::repair
