#include "files/editing/splicer.h"

#include "core/api/failure.h"
#include "core/video_format.h"
#include "engine/containers/container.h"
#include "files/player/file_reader.h"

namespace orva::editing {
namespace {

// The video and the audio of a file rarely begin and end at the same instant. Within this distance the video decides
// where the seam is, and so keeps its rate across it.
constexpr int64_t LongestOverhang = TicksPerSecond / 5;

auto AudioOf(const FileDescription& file) { return std::tie(file.audioFormat, file.audio, file.aacCore); }

// The result counts as the packets of the source do.
TimeRange VisiblePart(const TimeRange& range, const FileTracks& source) {
  return {source.PacketTime(range.start),
          std::min(source.PacketTime(range.stop), source.HiddenFrom().value_or(Forever))};
}

// A piece can only begin with a key frame, and some recordings have one every ten seconds.
std::string NoKeyFrame(const TimeRange& range) {
  const std::string stop = range.stop >= Forever ? "the end" : std::to_string(TicksToSeconds(range.stop)) + " s";
  return "no key frame from " + std::to_string(TicksToSeconds(range.start)) + " s to " + stop +
         ": begin the range earlier, at a key frame";
}

bool HasMissedPart(const std::unique_ptr<PacketReader>& reader) { return reader && reader->HasMissedPart(); }

// Returns how much an edit list hides at the start.
int64_t HiddenSound(PacketReader* audio) {
  if (!audio) return 0;
  audio->Seek(-Forever);
  const std::optional<StoredPacket> first = audio->Read();
  return first ? std::max<int64_t>(-first->pts, 0) : 0;
}

Status FailToRead(const FileTracks& source) {
  return Fail(status::Failed, "%s: a part of it is missing or can't be read: repair it first", source.Path());
}

void Report(const Progress& progress, const TimeRange& range, int64_t time) {
  progress.Set(double(time - range.start) / double(std::max<int64_t>(range.stop - range.start, 1)));
}

} // namespace

Status Splicer::Announce(const FileTracks& source) {
  const FileDescription& own = source.Description();
  if (!firstHeader) {
    firstHeader = source.Header();
    formats = own;
  } else if (!formats.audio.IsSet()) {
    std::tie(formats.audioFormat, formats.audio, formats.aacCore) = AudioOf(own);
  }
  if (const Status failure = Check(source)) return failure;
  if (source.HasVideo() && !FindContainerFormat(outputName).structure->hasTimes)
    formats.video.frameRate = std::max(formats.video.frameRate, source.EvenFrameRate());
  return status::Success;
}

Status Splicer::Open() {
  audio.emplace(output.Sink(), formats);
  const auto& [fourCc, width, height, frameRate] = formats.video;
  const auto& [channels, bitsPerSample, sampleRate] = formats.audio;
  FileStreams streams = {.format = {fourCc, width, height, 0, frameRate, channels, bitsPerSample, sampleRate},
                         .videoFormat = VideoFormatOf(fourCc),
                         .audioFormat = formats.audioFormat};
  streams.format.aspectX = firstHeader->aspectX;
  streams.format.aspectY = firstHeader->aspectY;
  streams.format.aacCore = formats.aacCore;
  if (const Status failure = output.Open(outputName, streams)) return failure;
  output.SetHeader(header = *firstHeader);
  return status::Success;
}

// Returns what keeps a source from following the first one, or null. A file has one rotation and one look for all of
// its video. Only the frames of a transport stream tell their own.
const char* Splicer::DifferenceOf(const FileTracks& source) const {
  const FileDescription& own = source.Description();
  if (own.video.colorSpace != formats.video.colorSpace) return "codec";
  if (own.video.width != formats.video.width || own.video.height != formats.video.height) return "size";
  if (!source.HasSameRotation(*firstHeader)) return "rotation";
  const bool isTransportStream = FindContainerFormat(outputName).structure->isTransportStream;
  if (!isTransportStream && !source.HasSameLook(*firstHeader)) return "pixel aspect or color range";
  const bool hasBoth = own.audio.IsSet() && formats.audio.IsSet();
  return hasBoth && AudioOf(own) != AudioOf(formats) ? "audio format" : nullptr;
}

Status Splicer::Check(const FileTracks& source) const {
  const FileDescription& own = source.Description();
  if (const Status failure = CheckIsOtherFile(outputName, source.Path())) return failure;
  if (!own.isVideoCopyable || !own.isAudioCopyable)
    return Fail(status::NotSupported, "%s: its codec can be played, but not copied", source.Path());
  if (const char* const difference = DifferenceOf(source))
    return Fail(status::InvalidArgument, "%s: its %s is not the first source's", source.Path(), difference);
  return status::Success;
}

Status Splicer::Use(const FileTracks& source) {
  if (current && current->file == source) return status::Success;
  lastRange.reset();
  current = {source, source.ReadVideo(), source.ReadAudio()};
  return Check(source);
}

Splicer::Placement Splicer::Place(const TimeRange& range, int64_t outputTime, const Progress& progress) const {
  const int64_t duration = current->file.Length(MediaLength::Duration);
  return {outputTime - range.start, {range.start, std::min(range.stop, duration)}, progress};
}

// The frames that an edit list hides at the start of a piece are needed by those that follow. But an output can hide
// frames only at its own start, if at all. Elsewhere they pass within an instant, before the piece begins.
Splicer::Placement Splicer::Place(const VideoCut& cut, const TimeRange& range, const Progress& progress) const {
  Placement placement = Place(range, end, progress);
  const ContainerFormat& format = FindContainerFormat(outputName);
  const bool canHide = !end && format.HasEditList();
  if (range.start >= 0 || !cut.HasHiddenFrames() || canHide || !format.structure->hasTimes) return placement;
  placement.hiddenPace = TicksToSeconds(HiddenStep) * current->file.Description().video.frameRate;
  placement.shift = end - int64_t(double(range.start) * placement.hiddenPace);
  return placement;
}

Status Splicer::Result() const {
  if (HasMissedPart(current->video) || HasMissedPart(current->audio)) return FailToRead(current->file);
  return SuccessIf(!output.HasFailed(), "%s could not be written", outputName);
}

// ---- Pieces

// Where a recording was split at a key frame, a part has the sound from when that frame is decoded. With B-frames, and
// in broadcasts, this is before the frame is shown at `start`, and the part before lacks just as much. So the result is
// how long a source is heard under the piece before it, or nothing if it isn't to. An edit list may hide that sound,
// which then only fills what is missing. What somebody has cut away stays hidden.
std::optional<int64_t> Splicer::SoundAhead(int64_t start) const {
  constexpr int64_t Tolerance = 20 * TicksPerMillisecond;
  const int64_t missing = std::max<int64_t>(end - audio->End().value_or(0), 0), shown = std::max<int64_t>(start, 0);
  if (!end || (start > LongestOverhang && std::abs(start - missing) > LongestOverhang)) return std::nullopt;
  if (missing <= shown) return missing;
  const bool mayBePart = start >= -Rounding && missing <= shown + LongestOverhang;
  return mayBePart && std::abs(shown + HiddenSound(current->audio.get()) - missing) <= Tolerance ? missing : shown;
}

Status Splicer::AppendRange(const FileTracks& source, const TimeRange& range, const Progress& progress) {
  if (const Status failure = Use(source)) return failure;
  if (range.start >= range.stop) {
    WriteLog("%s: the range from %f to %f s is empty", source.Path(), TicksToSeconds(range.start),
             TicksToSeconds(range.stop));
    return Result();
  }
  if (!current->video) return CopyAudioAlone(Place({std::max<int64_t>(range.start, 0), range.stop}, end, progress));
  const TimeRange visible = VisiblePart(range, source);
  int64_t start = lastRange && !lastRange->IsEmpty() ? lastRange->End() : 0;
  if (!lastRange || !lastRange->ContinueWith(visible)) {
    if (lastRange.emplace(*current->video, formats.video, visible, CutEnd::Late).IsEmpty())
      return Fail(status::InvalidArgument, "%s: there is %s", source.Path(), NoKeyFrame(range));
    if (end) lastRange->IncludeLeadingFrames();
    start = lastRange->Start();
  }
  VideoCut& cut = *lastRange;
  const Placement placement = Place(cut, {start, visible.stop}, progress);
  const int64_t lead = range.start > 0 ? 0 : SoundAhead(start).value_or(0);
  audio->Begin(current->audio.get(), placement.shift, end - lead);
  if (const Status failure = CopyVideo(cut, placement)) return failure;
  // Where the video ends before the range, its last frame stands as long as there is audio.
  const int64_t stop = source.PacketTime(range.stop);
  EndPiece(cut, placement, cut.HasEnded() || stop > visible.stop ? stop + placement.shift : -Forever);
  return Result();
}

Status Splicer::AppendFile(const FileTracks& source, const Progress& progress) {
  if (const Status failure = Use(source)) return failure;
  if (!current->video) return CopyAudioAlone(Place({}, end, progress));
  VideoCut cut(*current->video, source.Description().video, VisiblePart({}, source), CutEnd::Late);
  if (cut.IsEmpty()) return Fail(status::Failed, "%s: its video has no key frame", source.Path());
  if (end) cut.IncludeLeadingFrames();
  const std::optional<int64_t> lead = SoundAhead(cut.Start());
  const Placement placement = Place(cut, {lead ? cut.Start() : std::min<int64_t>(cut.Start(), 0)}, progress);
  audio->Begin(current->audio.get(), placement.shift, end - lead.value_or(0));
  if (const Status failure = CopyVideo(cut, placement)) return failure;
  EndPiece(cut, placement, Forever);
  return Result();
}

void Splicer::EndPiece(const VideoCut& cut, const Placement& placement, int64_t audioEnd) {
  end = cut.End() + placement.shift;
  audio->EndAt(std::max(end, audioEnd));
  if (audio->End() > end + LongestOverhang) end = *audio->End();
}

void Splicer::KeepAudioOf(const FileTracks& base) {
  baseAudio = base.ReadAudio();
  audio->Begin(baseAudio.get(), 0, 0);
}

Status Splicer::PlaceVideo(const FileTracks& source, const TimeRange& range, int64_t outputTime,
                           const Progress& progress) {
  if (const Status failure = Use(source)) return failure;
  if (range.start >= range.stop || !current->video) return status::Success;
  const TimeRange visible = VisiblePart(range, source);
  VideoCut cut(*current->video, source.Description().video, visible, CutEnd::Early);
  if (cut.IsEmpty()) WriteLog("%s: the frame before stands still, as there is %s", source.Path(), NoKeyFrame(range));
  // Frames that an edit list hid can only lie before the start of the output.
  const int64_t lead = outputTime && !cut.IsEmpty() ? std::max<int64_t>(visible.start - cut.Start(), 0) : 0;
  if (lead > Rounding) return PlaceVideo(source, {1, range.stop}, outputTime, progress);
  return CopyVideo(cut, Place(visible, outputTime, progress));
}

Status Splicer::Finish() {
  if (baseAudio) audio->EndAt(Forever);
  if (!lastDts && !audio->End()) return Fail(status::InvalidArgument, "%s: there is nothing to copy", outputName);
  if (HasMissedPart(baseAudio)) return FailToRead(current->file); // The base was placed last.
  return output.Finish();
}

// ---- Packets

Status Splicer::CopyVideo(VideoCut& cut, const Placement& placement) {
  constexpr int64_t FarthestBack = TicksPerSecond / 2;
  if (lastDts && !cut.CanFollowOtherVideo())
    return Fail(status::NotSupported, "%s: its H.264 can't be joined without an IDR frame", current->file.Path());
  std::optional<int64_t> previous;
  while (const std::optional<StoredPacket> packet = output.HasFailed() ? std::nullopt : cut.Next()) {
    const int64_t step = packet->dts - previous.value_or(packet->dts);
    if (step < -FarthestBack || step > LongestPause)
      return Fail(status::Failed, "%s: its timestamps jump: repair it first", current->file.Path());
    previous = packet->dts;
    // A piece with B-frames is decoded ahead of its time, and so before the end of a piece without them.
    const int64_t dts = std::max(placement.OutputTime(packet->dts), lastDts.value_or(-Forever) + Rounding);
    if (!lastDts && packet->pts < -Rounding && placement.hiddenPace == 1) {
      header.picture.hiddenLead = -packet->pts;
      output.SetHeader(header);
    }
    const int64_t pts = placement.OutputTime(packet->pts);
    // The first packet begins the time of the file. What the decoder of the audio needs before that stays hidden.
    if (lastDts || pts > Rounding) audio->WriteUntil(dts);
    lastDts = dts;
    Packet written = PacketOf(packet->data, packet->isKeyFrame, uint64_t(dts));
    written.pts = uint64_t(pts);
    output.Sink().PutVideo(written, {});
    Report(placement.progress, placement.range, packet->dts);
  }
  if (!cut.IsEmpty() && cut.IsLastFrameLong())
    output.Sink().PutVideo(PacketOf({}, false, uint64_t(cut.End() + placement.shift)), {});
  return Result();
}

Status Splicer::CopyAudioAlone(const Placement& placement) {
  constexpr int64_t Step = 10 * TicksPerSecond;
  const int64_t stop = placement.range.stop + placement.shift;
  if (stop <= end) return Result();
  audio->Begin(current->audio.get(), placement.shift, end);
  for (std::optional<int64_t> time; (time = audio->NextTime()) && *time + Step < stop && !output.HasFailed();) {
    audio->WriteUntil(*time + Step);
    if (audio->NextTime() == time) break; // This happens when one packet is longer than the step.
    Report(placement.progress, placement.range, *time - placement.shift);
  }
  audio->EndAt(stop);
  end = stop;
  return Result();
}

} // namespace orva::editing
