#include "engine/api/file_repair.h"

#include "companions/log.h"
#include "companions/medical/dicom_video.h"
#include "engine/api/file_writer.h"
#include "engine/api/staged_recording.h"
#include "engine/component_names.h"
#include "engine/containers/container.h"
#include "engine/engine.h"
#include "engine/libav_log.h"
#include "engine/repair/salvage.h"
#include "engine/repair/structure.h"
#include "engine/source/frame_pace.h"

extern "C" {
#include <libavutil/intreadwrite.h>
}

#include <algorithm>
#include <functional>
#include <utility>

namespace orva {

using namespace containers;
using namespace repair;

Bytes FileWindow::From(uint64_t position, size_t count) {
  constexpr size_t Ahead = 1 << 20;
  if (position >= fileSize) return {};
  if (position < start || std::min(position + count, fileSize) > start + bytes.size()) {
    start = position;
    bytes.resize(std::min<uint64_t>(count + Ahead, fileSize - position));
    bytes.resize(read(position, bytes));
  }
  return Bytes(bytes).subspan(position - start);
}

uint64_t FileWindow::CountZeros(uint64_t position) {
  uint64_t zeros = 0;
  for (Bytes rest; !(rest = From(position + zeros, 1)).empty();) {
    const auto other = std::ranges::find_if(rest, std::identity());
    zeros += uint64_t(other - rest.begin());
    if (other != rest.end()) break;
  }
  return zeros;
}

namespace {

// ---- DICOM

// A DICOM video is an MP4 file in an envelope. A byte behind it may make its length even.
bool Unwrap(const std::string& name, platform::InputFile& file) {
  const std::vector<medical::FilePart> parts = medical::FindVideo(name, file);
  if (parts.size() != 1) return !parts.empty();
  const auto [start, bytes] = parts[0];
  file.ShowPart(start, bytes - std::min<uint64_t>(bytes, 1));
  if (!mp4::ReadLayout(file).isWhole) file.ShowPart(start, bytes);
  return true;
}

// ---- Diagnosis

// Cameras put notes of their own behind the boxes, and tools fill up the last block of a disk. That isn't the file's,
// but behind the media it may be what these have too much.
bool HasOnlySurplus(const platform::InputFile& file, const mp4::Layout& layout) {
  if (layout.hasFragments || !layout.media) return false;
  const bool endsWithIndex = layout.index->start > layout.media->start;
  const uint64_t end = endsWithIndex ? layout.index->End() : layout.media->End();
  uint8_t head[16] = {};
  if (end >= file.Size() || !file.Read(end, head)) return false;
  const std::optional<mp4::Box> box = mp4::ParseBox(head, file.Size() - end);
  const bool isMedia = box && (box->type == "mdat" || box->type == "moof");
  return endsWithIndex ? !isMedia : !std::ranges::any_of(head, std::identity());
}

// The sizes in a container's headers tell this, before any packet is read.
Diagnosis DiagnoseFraming(const platform::InputFile& file) {
  const uint64_t size = file.Size();
  if (const mp4::Layout layout = mp4::ReadLayout(file); layout.media || layout.index) {
    if (!layout.index) return Diagnosis::Unfinished;
    return layout.isWhole || HasOnlySurplus(file, layout) ? Diagnosis::Intact : Diagnosis::Damaged;
  }
  if (!FindEnd(file) || IsProgramStreamBroken(file)) return Diagnosis::Damaged;
  // A long AVI file is a row of RIFF chunks.
  uint8_t head[8] = {};
  for (uint64_t position = 0; file.Read(position, head) == sizeof head && AV_RL32(head) == FourCc("RIFF");) {
    const uint32_t stated = AV_RL32(head + 4);
    if (stated == 0 || stated == UINT32_MAX) return Diagnosis::Unfinished;
    if ((position += 8 + uint64_t(stated)) > size) return Diagnosis::Damaged;
  }
  return Diagnosis::Intact;
}

// ---- Repair

// This is a file renderer for the packets of a Salvage.
class Rewriter {
 public:
  // A DICOM file stays that of its patient. Without `examination`, a new one gets what the settings say.
  Rewriter(const std::string& path, std::shared_ptr<medical::Examination> examination)
      : renderer(LUMSDK_CREATE(FileRendererName{path}.Text().c_str(), 0,
                               RendererRecord{.isOffline = true, .examination = std::move(examination)})) {}
  ~Rewriter() { LUMSDK_DESTROY(renderer); }

  bool Copy(Salvage& salvage, TrackPacket first) {
    if (!Describe(salvage)) return false;
    bool isFirstFrame = true;
    for (std::optional packet = first; packet; packet = salvage.Next()) {
      if (packet->track == 0 && std::exchange(isFirstFrame, false) && packet->pts < -Rounding) {
        salvage.tags.picture.hiddenLead = -packet->pts;
        if (!SetHeader(salvage.tags)) return false;
      }
      if (!Write(*salvage.tracks[packet->track], *packet)) return false;
    }
    if (!WriteEnds(salvage.tracks)) return false;
    return LUMSDK_DESTROY(std::exchange(renderer, NoComponent));
  }

 private:
  static constexpr int64_t Rounding = TicksPerSecond / 1000;

  bool Describe(const Salvage& salvage) const {
    for (uint32_t slot = 0; slot < MetadataTrack; ++slot) {
      const std::optional<Track>& track = salvage.tracks[slot];
      if (!track) continue;
      if (!(slot < FirstAudioTrack
                ? LUMSDK_FILE_SET_VIDEO_STREAM_FORMAT_EX(renderer, slot, track->codec, track->width, track->height,
                                                         track->frameRate)
                : LUMSDK_FILE_SET_AUDIO_STREAM_FORMAT_EX(renderer, slot - FirstAudioTrack, track->codec,
                                                         track->channels, track->bitsPerSample, track->sampleRate)))
        return false;
      if (slot < FirstAudioTrack)
        LUMSDK_FILE_SET_VIDEO_ASPECT(renderer, slot, track->aspectX, track->aspectY);
      else if (const std::optional<AacCore> core = AacCore::ReadConfiguration(track->parameterSets))
        LUMSDK_FILE_SET_AAC_CORE(renderer, slot - FirstAudioTrack, *core);
    }
    return SetHeader(salvage.tags);
  }

  bool SetHeader(const FileTags& tags) const {
    MetadataHeader header = {.picture = tags.picture, .origin = tags.origin};
    std::ranges::transform(tags.texts, header.values, [](const std::string& text) { return uintptr_t(text.c_str()); });
    return LUMSDK_FILE_SET_METADATA_HEADER(renderer, header);
  }

  bool Write(const Track& track, const TrackPacket& packet) {
    Packet written = {const_cast<uint8_t*>(packet.data.data()), uint32_t(packet.data.size()), packet.isKeyFrame,
                      uint64_t(packet.pts), uint64_t(packet.dts)}; // its data is only read
    if (track.kind == Track::Kind::Video) {
      hasKeyFrame[packet.track] |= packet.isKeyFrame; // The file leaves out what comes before.
      if (hasKeyFrame[packet.track] && packet.pts >= last[packet.track].pts) last[packet.track] = packet;
      return LUMSDK_FILE_SET_VIDEO_STREAM_BUFFER_EX(renderer, packet.track, written);
    }
    if (track.kind == Track::Kind::Audio) {
      written.dts += uint64_t(track.AudioDuration(track.PrimingSamples()));
      written.pts = written.dts;
      return LUMSDK_FILE_SET_AUDIO_STREAM_BUFFER_EX(renderer, packet.track - FirstAudioTrack, written);
    }
    // Not every container has such a track.
    LUMSDK_FILE_SET_METADATA(renderer, written.data, written.length, written.dts);
    return true;
  }

  // A recording of a still screen may have one frame for minutes.
  bool WriteEnds(const Tracks& tracks) const {
    for (uint32_t track = 0; track < FirstAudioTrack; ++track) {
      if (!tracks[track] || last[track].duration <= SecondsToTicks(1 / tracks[track]->frameRate) + Rounding) continue;
      const uint64_t end = uint64_t(last[track].pts + last[track].duration);
      if (!LUMSDK_FILE_SET_VIDEO_STREAM_BUFFER_EX(renderer, track, {nullptr, 0, 0, end, end})) return false;
    }
    return true;
  }

  EngineHandle renderer;
  std::array<TrackPacket, StreamsOfAKind> last; // of each video, as it is shown
  std::array<bool, StreamsOfAKind> hasKeyFrame = {};
};

// Returns the first packet that a file can begin with.
std::optional<TrackPacket> FirstPacket(Salvage& salvage) {
  std::optional<TrackPacket> packet;
  while ((packet = salvage.Next()) && !packet->isKeyFrame) continue;
  return packet;
}

void ChooseEvenRates(Salvage& reading, Tracks& tracks) {
  std::array<source::FramePace, StreamsOfAKind> paces;
  while (const std::optional<TrackPacket> packet = reading.Next())
    if (packet->track < FirstAudioTrack) paces[packet->track].Add(packet->dts);
  for (uint32_t track = 0; track < FirstAudioTrack; ++track)
    if (tracks[track]) tracks[track]->frameRate = paces[track].RateFor(tracks[track]->frameRate);
}

constexpr std::pair<Finding, const char*> refusals[] = {
    {Finding::OtherTrack, "it has video or audio that can't be copied"},
    {Finding::LostVideo, "no frame of its video is whole"},
    {Finding::LostAudio, "its sound can't be decoded"}};
constexpr std::pair<Finding, const char*> remarks[] = {
    {Finding::HiddenAudio, "its index is damaged, and sound is lost"},
    {Finding::Subtitles, "its subtitles are left out"},
    {Finding::OtherData, "its tracks of other data are left out"},
    {Finding::Chapters, "its chapters are left out"},
    {Finding::UnknownAudio, "one of its sound tracks has an unknown codec and is left out"}};

bool Refuse(const std::string& name, const char* reason) {
  CompanionLog("Repair: %s: %s", name.c_str(), reason);
  return false;
}

// Returns false, with a log line, where a part that counts would be missing.
bool MayCopy(const std::string& name, const Findings& findings) {
  const auto reason = std::ranges::find_if(refusals, [&](const auto& refusal) { return findings.Have(refusal.first); });
  return reason == std::end(refusals) || Refuse(name, reason->second);
}

} // namespace

Diagnosis LUMSDK_FILE_DIAGNOSIS(const std::string& name) {
  const OwnLibavWork work;
  platform::InputFile file;
  if (!file.Open(name)) return Diagnosis::Unreadable;
  file.BridgeUnreadable();
  Unwrap(name, file);
  if (const Diagnosis framing = DiagnoseFraming(file); framing != Diagnosis::Intact) return framing;
  const FileContent content = FindContent(file);
  if (content.isJoined || content.start) return Diagnosis::Damaged;
  const std::unique_ptr<Salvage> packets = ReadDemuxedPackets(name, content);
  if (!packets) return mp4::ReadLayout(file).media ? Diagnosis::Damaged : Diagnosis::Unreadable;
  if (HasLostBegin(file) || IsMatroskaCutOff(file)) return Diagnosis::Damaged;
  while (packets->Next() && !packets->findings.Have(Finding::Damage)) continue;
  return packets->findings.Have(Finding::Damage) ? Diagnosis::Damaged : Diagnosis::Intact;
}

bool LUMSDK_FILE_REPAIR(const std::string& source, const std::string& output) {
  const OwnLibavWork work;
  const auto file = std::make_shared<platform::InputFile>();
  if (!file->Open(source)) return Refuse(source, "no file that can be read");
  file->BridgeUnreadable();
  const auto examination = Unwrap(source, *file) ? medical::Examination::Of(source) : nullptr;
  const std::optional<mp4::Box> media = mp4::ReadLayout(*file).media;
  const FileContent content = FindContent(*file);
  if (content.isJoined) return Refuse(source, "several recordings were put together in it; divide them first");
  const auto readNotes = [&] {
    auto noted = media ? ReadNotedSamples(file, *media) : nullptr;
    const auto demuxed = noted ? ReadDemuxedPackets(source, {}) : nullptr;
    if (demuxed) noted->tags = demuxed->tags;
    return noted;
  };
  Findings found;            // on the ways that led nowhere
  std::vector<Track> videos; // which the index describes, but doesn't lead to
  std::optional<FileTags> tags;
  const std::function<std::unique_ptr<Salvage>()> ways[] = {
      readNotes, [&] { return ReadDemuxedPackets(source, content); },
      [&] { return media ? ReadBareVideo(file, *media, videos) : nullptr; }};
  for (const auto& open : ways) {
    std::unique_ptr<Salvage> salvage = open();
    if (!salvage) continue;
    if (salvage->findings.Have(Finding::HiddenVideo)) {
      found.Add(Finding::HiddenAudio); // What finds the video without the index finds no audio.
      if (salvage->tracks[0]) videos.push_back(*salvage->tracks[0]);
      tags = salvage->tags;
      continue;
    }
    if (tags) salvage->tags = *tags;
    salvage = CheckPackets(std::move(salvage));
    const bool needsEvenRates = !FindContainerFormat(output).structure->hasTimes;
    if (const auto paced = needsEvenRates ? open() : nullptr) ChooseEvenRates(*paced, salvage->tracks);
    const std::optional<TrackPacket> first = FirstPacket(*salvage);
    if (!first) continue;
    if (!MayCopy(source, salvage->findings)) return false;
    StagedRecording staged;
    if (!staged.Create(output)) return Refuse(output, "the file could not be written");
    const bool isWritten = Rewriter(staged.Path(), examination).Copy(*salvage, *first);
    if (file->IsGone() || std::ranges::any_of(salvage->files, &source::FileBytes::IsGone))
      return Refuse(source, "its disk can't be read any more");
    found.Add(salvage->findings);
    if (isWritten && !MayCopy(source, found)) return false;
    for (const auto& [finding, text] : remarks)
      if (found.Have(finding)) CompanionLog("Repair: %s: %s", source.c_str(), text);
    return (isWritten && staged.Commit()) || Refuse(output, "the file could not be written");
  }
  return Refuse(source,
                found.Have(Finding::HiddenAudio) ? "its index has lost the video" : "nothing in it can be saved");
}

} // namespace orva
