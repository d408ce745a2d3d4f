/*
 * Tells what state a media file is in, and copies what can still be decoded of a broken one into a
 * new file. A diagnosis goes from the outer structure of the container to its packets and ends at
 * the first verdict. A repair reads the packets twice: FindDamage goes through them first and
 * notes the damaged ones by number, then Rewriter copies them and drops these, along with the
 * video frames that depend on them. Both passes must therefore yield the same packets in the same
 * order. The copy goes to a staged file, and Commit comes last, when all else has succeeded.
 */
#include "engine/api/file_repair.h"

#include "companions/bytes.h"
#include "companions/log.h"
#include "companions/medical/examination.h"
#include "engine/api/color_space.h"
#include "engine/api/file_writer.h"
#include "engine/api/staged_media_file.h"
#include "engine/component_names.h"
#include "engine/containers/container.h"
#include "engine/engine.h"
#include "engine/libav_log.h"
#include "engine/repair/damage.h"
#include "engine/repair/joined_files.h"
#include "engine/repair/mp4_repair.h"
#include "engine/syntax/h264_restart.h"
#include "engine/syntax/h265_link.h"

extern "C" {
#include <libavutil/intreadwrite.h>
}

#include <algorithm>
#include <filesystem>
#include <utility>

namespace orva {
namespace {

using namespace containers;
using namespace repair;

using source::FileBytes;

// The result is false in each case, so a caller can log the reason and fail in a single return,
// also behind an ||.
bool Refuse(const std::string& name, const char* reason) {
  CompanionLog("Repair: %s: %s", name.c_str(), reason);
  return false;
}

// The overload with an error code doesn't throw. The result may be null, which both callers check
// before anything else.
std::shared_ptr<FileBytes> OpenBytes(const std::string& name) {
  std::error_code ignored;
  std::shared_ptr<FileBytes> bytes = FileBytes::Open({std::filesystem::absolute(name, ignored)});
  if (bytes) bytes->BridgeUnreadable();
  return bytes;
}

// ---- Copying

// Chooses the packets of a video that can be decoded without the damaged ones, and joins those behind a gap to the ones
// before it.
class VideoFilter {
 public:
  // With only one key frame, the stream refreshes its picture in parts, or has nothing else to go on with.
  VideoFilter(uint32_t codec, bool hasOneKeyFrame, std::span<const uint64_t> gaps)
      : codec(codec), hasOneKeyFrame(hasOneKeyFrame), gaps(gaps) {}

  // Waits for the next key frame, except in a video that has just one: there, waiting would drop
  // the whole rest.
  void MeetLoss() { awaitsKeyFrame = !hasOneKeyFrame; }

  // The data of the packet is then valid until the next call.
  bool Take(StoredPackets::Packet& packet, bool isDamaged) {
    // Each filter uses up its own view of the gaps, in rising order. With a gap at 1000 and
    // packets at 900 and 1200, the loss is met just before the second.
    for (; !gaps.empty() && gaps.front() <= packet.place; gaps = gaps.subspan(1)) MeetLoss();
    // No frame that is shown behind the key frame needs one that is shown before it.
    const bool isLeading = !packet.isKeyFrame && packet.pts < keyFrameTime;
    // A damaged leading frame costs less than another one. Behind a key frame shown at 100, damage
    // to the frame at 60 also drops the one at 80 that follows it, but the one at 120 stays.
    if (isDamaged && isLeading)
      isBehindGap = true; // The other leading frames may refer to it.
    else if (isDamaged)
      MeetLoss();
    // A damaged key frame doesn't end the wait. What is dropped here never gets to Join, unlike
    // the frames that are left out below.
    if (awaitsKeyFrame && (isDamaged || !packet.isKeyFrame)) return false;
    // The exchange ends the wait and remembers that there was one, because the leading frames of
    // this key frame may refer to frames in front of the gap.
    if (packet.isKeyFrame) {
      isBehindGap = std::exchange(awaitsKeyFrame, false);
      keyFrameTime = packet.pts;
    }
    const bool isLeftOut = isDamaged || (isLeading && isBehindGap);
    // Join gets the frames that are left out, too, because the H.264 restart is told of them.
    Join(packet, isLeftOut);
    return !isLeftOut;
  }

 private:
  // Points the packet to data that fits behind the gap. For H.264, each packet from the first such
  // key frame on is rewritten; for H.265, only the key frame itself is changed.
  void Join(StoredPackets::Packet& packet, bool isLeftOut) {
    if (packet.isKeyFrame && isBehindGap && codec == color::H264) restart.emplace();
    joined = {.data = packet.data, .pts = packet.pts};
    if (restart) restart->Rewrite(joined, isLeftOut);
    if (packet.isKeyFrame && isBehindGap && codec == color::H265) {
      // The mark is set in place, so it goes into a copy. `joined` shares the ownership of that
      // copy and keeps it alive until the next packet.
      const auto bytes = std::make_shared<std::vector<uint8_t>>(packet.data.begin(), packet.data.end());
      h265::MarkBrokenLink(*bytes);
      joined = {.data = *bytes, .owner = bytes};
    }
    packet.data = joined.data;
  }

  const uint32_t codec;
  const bool hasOneKeyFrame;
  std::span<const uint64_t> gaps;                   // in the file, which are still to come
  bool awaitsKeyFrame = false, isBehindGap = false; // the latter: the last key frame
  int64_t keyFrameTime = INT64_MIN;
  std::optional<h264::Restart> restart;
  StoredPacket joined;
};

// This writes stored packets into a file.
class Rewriter {
 public:
  // A DICOM file stays that of its patient. Without `examination`, a new one gets what the settings say.
  Rewriter(const std::string& path, std::shared_ptr<medical::Examination> examination)
      : writer(LUMSDK_CREATE(FileWriterName{path}.Text().c_str(), 0,
                             FileWriterRecord{.isOffline = true, .examination = std::move(examination)})) {}
  // Behind a complete Copy, this gets NoComponent, because the writer was already closed there.
  ~Rewriter() { LUMSDK_DESTROY(writer); }

  bool Copy(StoredPackets& file, const Damage& damage);
  bool HasFrame() const { return hasFrame; }

 private:
  // One millisecond. Smaller differences between times are taken for rounding.
  static constexpr int64_t Rounding = TicksPerSecond / 1000;

  bool Describe(const StoredPackets& file) const;
  bool SetHeader(const FileTags& tags) const;
  bool Write(const Track& track, const TrackPacket& packet);
  bool WriteEnds(const Tracks& tracks) const;

  EngineHandle writer;
  std::array<TrackPacket, StreamsOfAKind> last; // of each video, as it is shown
  bool hasFrame = false;
};

// Slots hold the videos first, then the audio tracks. The writer counts audio streams from 0,
// hence the subtraction of FirstAudioTrack.
bool Rewriter::Describe(const StoredPackets& file) const {
  for (uint32_t slot = 0; slot < MetadataTrack; ++slot) {
    const std::optional<Track>& track = file.tracks[slot];
    if (!track) continue;
    if (!(slot < FirstAudioTrack
              ? LUMSDK_FILE_SET_VIDEO_STREAM_FORMAT_EX(writer, slot, track->codec, track->width, track->height,
                                                       track->frameRate)
              : LUMSDK_FILE_SET_AUDIO_STREAM_FORMAT_EX(writer, slot - FirstAudioTrack, track->codec, track->channels,
                                                       track->bitsPerSample, track->sampleRate)))
      return false;
    if (slot < FirstAudioTrack)
      LUMSDK_FILE_SET_VIDEO_ASPECT(writer, slot, track->aspectX, track->aspectY);
    else if (const std::optional<AacCore> core = AacCore::ReadConfiguration(track->parameterSets))
      LUMSDK_FILE_SET_AAC_CORE(writer, slot - FirstAudioTrack, *core);
  }
  return SetHeader(file.tags);
}

// Describe calls this before any packet is written, and Copy calls it again if the first video
// turns out to begin before 0.
bool Rewriter::SetHeader(const FileTags& tags) const {
  return LUMSDK_FILE_SET_METADATA_HEADER(writer,
                                         {.picture = tags.picture, .origin = tags.origin, .thumbnail = tags.thumbnail});
}

bool Rewriter::Write(const Track& track, const TrackPacket& packet) {
  Packet written = {const_cast<uint8_t*>(packet.data.data()), uint32_t(packet.data.size()), packet.isKeyFrame,
                    uint64_t(packet.pts), uint64_t(packet.dts)}; // its data is only read
  if (track.kind == Track::Kind::Video) {
    hasFrame |= packet.isKeyFrame; // The file leaves out what comes before.
    // Packets come in decode order, so the latest one isn't always shown last: of frames at 0,
    // 120, 40 and 80, the one at 120 stays. WriteEnds needs only its times.
    if (packet.pts >= last[packet.track].pts) last[packet.track] = packet;
    return LUMSDK_FILE_SET_VIDEO_STREAM_BUFFER_EX(writer, packet.track, written);
  }
  if (track.kind == Track::Kind::Audio) {
    // Audio isn't reordered, so the DTS, moved by the duration of the priming samples, serves as
    // the PTS, too.
    written.dts += uint64_t(track.AudioDuration(track.PrimingSamples()));
    written.pts = written.dts;
    return LUMSDK_FILE_SET_AUDIO_STREAM_BUFFER_EX(writer, packet.track - FirstAudioTrack, written);
  }
  // Not every container has such a track.
  LUMSDK_FILE_SET_METADATA(writer, written.data, written.length, written.dts);
  return true;
}

// A recording of a still screen may have one frame for minutes.
bool Rewriter::WriteEnds(const Tracks& tracks) const {
  // An empty packet states where a long last frame ends. At 25 frames per second, one of up to 41
  // ms needs none; one that is shown at 10 s for 60 s gets it at 70 s.
  for (uint32_t track = 0; track < FirstAudioTrack; ++track) {
    if (!tracks[track] || last[track].duration <= SecondsToTicks(1 / tracks[track]->frameRate) + Rounding) continue;
    const uint64_t end = uint64_t(last[track].pts + last[track].duration);
    if (!LUMSDK_FILE_SET_VIDEO_STREAM_BUFFER_EX(writer, track, {nullptr, 0, 0, end, end})) return false;
  }
  return true;
}

bool Rewriter::Copy(StoredPackets& file, const Damage& damage) {
  if (!Describe(file)) return false;
  std::vector<VideoFilter> filters;
  // A slot without a track gets a filter as well, so that the number of a track is also the index
  // of its filter.
  for (uint32_t slot = 0; slot < FirstAudioTrack; ++slot)
    filters.emplace_back(file.tracks[slot] ? file.tracks[slot]->codec : 0, damage.videos[slot].keyFrames == 1,
                         damage.gaps);
  auto damaged = damage.packets.begin();
  bool isFirstFrame = true;
  // Numbers count the packets of all tracks together, including those that are dropped. Both they
  // and the damaged ones rise, so a single pass will do: with 3 and 7 damaged, the iterator waits
  // at 7 while 4 to 6 are copied.
  for (uint64_t number = 0; std::optional<StoredPackets::Packet> packet = file.Next(); ++number) {
    while (damaged != damage.packets.end() && *damaged < number) ++damaged;
    const bool isDamaged = damaged != damage.packets.end() && *damaged == number;
    // The lost part may have held packets of any video, so all filters hear of it, even when this
    // packet is audio.
    if (packet->isBehindLoss) std::ranges::for_each(filters, &VideoFilter::MeetLoss);
    const Track& track = *file.tracks[packet->track];
    if (track.kind == Track::Kind::Video) {
      if (!filters[packet->track].Take(*packet, isDamaged)) continue;
      // Only the first frame of the first video that is kept counts. If it is shown at -200 ms,
      // the header gets a hidden lead of 200 ms before that frame is written.
      if (packet->track == 0 && std::exchange(isFirstFrame, false) && packet->pts < -Rounding) {
        file.tags.picture.hiddenLead = -packet->pts;
        if (!SetHeader(file.tags)) return false;
      }
    } else if (isDamaged) {
      continue;
    }
    if (!Write(track, *packet)) return false;
  }
  // Closing the writer here instead of in the destructor makes its result part of that of the
  // copy.
  return WriteEnds(file.tracks) && LUMSDK_DESTROY(std::exchange(writer, NoComponent));
}

// The demuxer is preferred unless it fails, lacks a track or `goesByNotes` is set. Even then, its
// tags are used if there are any. Each call makes new readers.
std::unique_ptr<StoredPackets> ReadPackets(const std::shared_ptr<FileBytes>& bytes, bool goesByNotes) {
  std::unique_ptr<StoredPackets> noted = ReadNotedPackets(bytes), demuxed = ReadDemuxedPackets(bytes);
  if (!noted || (!goesByNotes && demuxed && !demuxed->lacksTrack)) return demuxed;
  if (demuxed) noted->tags = demuxed->tags;
  return noted;
}

// An AVI file is a row of lists, which state their sizes once they are finished.
Diagnosis DiagnoseAvi(const FileBytes& bytes) {
  constexpr uint64_t HeaderBytes = 8;
  uint8_t head[12];
  for (uint64_t position = 0; bytes.Read(position, head) == sizeof head;) {
    // Three letters are compared, so the further "AVIX" lists of a large file are followed, too.
    if (!AsText(head).starts_with("RIFF") || AsText(head).substr(HeaderBytes, 3) != "AVI") break;
    const uint32_t size = AV_RL32(&head[4]);
    if (!size || size == UINT32_MAX) return Diagnosis::Unfinished;
    position += HeaderBytes + size;
    // If 1008 bytes state a size of 1008 instead of 1000, the position becomes 1016, which is just
    // allowed.
    if (position > bytes.Size() + HeaderBytes) return Diagnosis::Damaged; // Some writers count the header twice.
    // Lists begin at even places: behind a size of 1001, the next is at 1010, not 1009. This comes
    // after the check, so a missing last padding byte is no damage.
    position += size % 2;
  }
  // Files of other kinds get here at once, and the caller goes on with its other checks.
  return Diagnosis::Intact;
}

} // namespace

Diagnosis LUMSDK_FILE_DIAGNOSIS(const std::string& name) {
  const OwnLibavWork work;
  const std::shared_ptr<FileBytes> bytes = OpenBytes(name);
  if (!bytes) return Diagnosis::Unreadable;
  const Mp4Boxes boxes = FindMp4Boxes(*bytes);
  // This has to come before the next check, or an unfinished file that isn't whole either would be
  // called damaged.
  if (boxes.media && !boxes.index) return Diagnosis::Unfinished;
  if (!boxes.isWhole) return Diagnosis::Damaged;
  if (const Diagnosis avi = DiagnoseAvi(*bytes); avi != Diagnosis::Intact) return avi;
  const std::unique_ptr<StoredPackets> packets = ReadDemuxedPackets(bytes);
  if (!packets) return boxes.media ? Diagnosis::Damaged : Diagnosis::Unreadable;
  // FindDamage has to run first, since it reads the packets and may meet unreadable places on the
  // way.
  const bool isDamaged = FindDamage(*packets).isThere || bytes->HasMetUnreadable();
  return isDamaged || HidesAnother(bytes, packets->mediaEnd) ? Diagnosis::Damaged : Diagnosis::Intact;
}

bool LUMSDK_FILE_REPAIR(const std::string& source, const std::string& output) {
  const OwnLibavWork work;
  const std::shared_ptr<FileBytes> bytes = OpenBytes(source);
  if (!bytes) return Refuse(source, "no file that can be read");
  const Mp4Boxes boxes = FindMp4Boxes(*bytes);
  // The patches must be in place before packets are read. The diagnosis below opens the file anew,
  // and so judges it without them.
  bytes->Mend(boxes.patches);
  // Our own notes outlive an index, but don't tell all that it does.
  const bool goesByNotes = ReadNotedPackets(bytes) && LUMSDK_FILE_DIAGNOSIS(source) != Diagnosis::Intact;
  std::unique_ptr<StoredPackets> packets = ReadPackets(bytes, goesByNotes);
  if (!packets) return Refuse(source, "nothing in it can be read");
  if (packets->lacksTrack) return Refuse(source, "it has video or audio that can't be copied");
  const Damage damage = FindDamage(*packets);
  if (packets->changesTracks || HidesAnother(bytes, packets->mediaEnd))
    return Refuse(source, "it is joined from files whose tracks don't go together");
  // With a damaged index, the video may not show up among the tracks. The repair then must not
  // pass for a success when no frame was saved.
  const bool isIndexDamaged = boxes.index && !mp4::IsFilled(*bytes, *boxes.index); // and may hide video
  const bool mayHaveVideo = packets->hasVideo || isIndexDamaged;
  // The first reader was used up in the search for damage. `goesByNotes` has to be the same again,
  // or the numbers in `damage` would mean other packets.
  packets = ReadPackets(bytes, goesByNotes);
  if (!packets) return Refuse(source, "its disk can't be read any more");
  // Where a container has no times, only the frame rate says when a frame is shown. It has to be
  // set before Copy, which hands it to the writer.
  const bool needsEvenRates = !FindContainerFormat(output).structure->hasTimes;
  for (uint32_t track = 0; track < StreamsOfAKind; ++track)
    if (std::optional<Track>& video = packets->tracks[track]) {
      const source::FramePace& pace = damage.videos[track].pace;
      video->frameRate = needsEvenRates ? pace.EvenRateFor(video->frameRate) : pace.RateFor(video->frameRate);
    }

  StagedMediaFile staged;
  if (!staged.Create(output)) return Refuse(output, "the file could not be written");
  Rewriter rewriter(staged.Path(), bytes->IsInDicom() ? medical::Examination::Of(source) : nullptr);
  const bool isWritten = rewriter.Copy(*packets, damage);
  // This is asked before the result of the copy counts, so that a source that vanished meanwhile
  // is neither committed nor blamed on the output.
  if (bytes->IsGone()) return Refuse(source, "its disk can't be read any more");
  if (isWritten && mayHaveVideo && !rewriter.HasFrame()) return Refuse(source, "no frame of its video can be saved");
  return (isWritten && staged.Commit()) || Refuse(output, "the file could not be written");
}

} // namespace orva
