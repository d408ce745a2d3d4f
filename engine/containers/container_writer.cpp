#include "engine/containers/container_writer.h"

#include "companions/log.h"
#include "engine/api/file_tracks.h"
#include "engine/containers/track_list.h"
#include "engine/stream_times.h"

#include <algorithm>
#include <filesystem>
#include <utility>

namespace orva::containers {
namespace {

constexpr int64_t LongestFirstWait = 10 * TicksPerSecond;

// Returns for how long the start of a file waits for a track. That is longer where a late track can't be added, as in
// FLV, or isn't looked for, as in a transport stream, or where late audio can't be stored beside the frames of its
// time: ASF has one order for all packets.
int64_t FirstWait(const FilePlan& plan, const WriterOwner& owner) {
  const bool needsTime = !plan.format.structure->hasIndexAtEnd || plan.format.structure->hasOneOrder;
  return needsTime && !owner.WantsBytes() && !plan.syncInterval ? LongestFirstWait : 2 * TicksPerSecond;
}

// An offline file may take its time. In ASF, packets that come too late would be crowded behind those that are there.
bool WaitsLong(const FilePlan& plan) { return plan.isOffline || plan.format.structure->hasOneOrder; }

// The DTS of the first frames, and the start of the audio, can only be corrected once several packets are known. Such
// files are not read while they grow, or not before a whole fragment is there, so the delay is harmless.
int64_t LeastWait(const FilePlan& plan) {
  return plan.format.NeedsEvenDts() || plan.format.isFragmented ? TicksPerSecond / 2 : 0;
}

} // namespace

ContainerWriter::ContainerWriter(FilePlan wanted, platform::OutputFile file, WriterOwner& owner)
    : plan(std::move(wanted)),
      owner(owner),
      interleaver(plan.tracks, FirstWait(plan, owner), LeastWait(plan), plan.segments.has_value(), WaitsLong(plan)),
      mostBytes(file.MostBytes()) {
  if (plan.segments) {
    segments.emplace(
        std::move(file), *plan.segments, plan.key,
        [this](bool succeeded, const platform::OutputFile& its) { return Check(succeeded, its); },
        [this](platform::OutputFile& its) { return Store(its); });
    file = {};
  } else if (file.IsOpen()) {
    Check(RetryBriefly([&] { return file.Empty(); }), file);
  }
  std::optional<uint64_t> start = 0;
  if (plan.dicom) Check(RetryBriefly([&] { return (start = plan.dicom->Begin(plan.tracks, file)).has_value(); }), file);
  ByteSink::Receiver receiver;
  if (owner.WantsBytes()) receiver = [this](std::span<uint8_t> bytes) { this->owner.TakeBytes(latestTime, bytes); };
  output.emplace(std::move(file), std::move(receiver), segments ? "" : plan.key, start.value_or(0));
  if (segments) segments->Attach(*output, std::filesystem::path(plan.path).parent_path());
}

bool ContainerWriter::Check(int libavResult) {
  return libavResult >= 0 ||
         Fail(libavResult == AVERROR(EIO) ? output->File().ErrorText() : LibavErrorText(libavResult));
}

bool ContainerWriter::Check(bool succeeded, const platform::OutputFile& file) {
  return succeeded || Fail(file.ErrorText());
}

bool ContainerWriter::Fail(const std::string& reason) {
  if (!std::exchange(hasFailed, true)) CompanionLog("File writer: %s: %s", plan.path.c_str(), reason.c_str());
  return false;
}

// ---- Taking packets in

bool ContainerWriter::Add(TrackPacket packet) {
  if (hasFailed && !plan.format.structure->isTransportStream) return false;
  Track& track = *plan.tracks[packet.track];
  AudioTimes& audio = states[packet.track].audio;
  std::optional<int64_t>& lastTime = states[packet.track].lastTime;
  if (track.kind == Track::Kind::Audio)
    packet.data = audio.TakeContent(track, packet.data, /*hasHeaders=*/plan.format.structure->isTransportStream);
  if (plan.isOffline && audio.HasOtherFormat())
    return Fail("its audio changes its format, which only a transport stream can hold");
  // libavformat's muxers take apart what AV1 consists of, and spoil the whole file where they can't.
  if (track.kind == Track::Kind::Video && track.codec == color::Av01 && !av1::HasWholeUnits(packet.data)) return true;
  if (packet.data.empty()) {
    if (track.kind == Track::Kind::Video) interleaver.EndLastFrame(packet.track, packet.pts);
    return true;
  }
  if (track.kind == Track::Kind::Audio)
    audio.Retime(track, packet, {plan.isOffline, /*hasBegun=*/!chosen.empty(), HasVideo(plan.tracks)});
  if (packet.data.empty()) return true;
  if (track.kind == Track::Kind::Video) packet.duration = int64_t(double(TicksPerSecond) / track.frameRate);
  if (packet.track == 0) PassHiddenFrames(packet);
  if (lastTime) packet.Shift(std::max<int64_t>(*lastTime - packet.dts, 0));
  lastTime = packet.dts;
  givenBytes += packet.data.size();
  interleaver.Add(packet);
  return ReleaseWhatIsDue(false);
}

// The first frames of a cut may only be there for others that refer to them. Where no edit list can hide them, they are
// shown within an instant.
void ContainerWriter::PassHiddenFrames(TrackPacket& packet) {
  if (!visibleFrom) {
    const bool passes = plan.format.structure->hasTimes && !plan.format.HasEditList();
    const int64_t hiddenLead = passes ? owner.TakeTags().picture.hiddenLead : 0;
    visibleFrom = hiddenLead > 0 ? packet.pts + hiddenLead : INT64_MIN;
  }
  const double pace = std::min(double(HiddenStep) / double(std::max<int64_t>(packet.duration, 1)), 1.0);
  for (int64_t* time : {&packet.dts, &packet.pts})
    if (*time < *visibleFrom) *time = *visibleFrom - int64_t(double(*visibleFrom - *time) * pace);
}

void ContainerWriter::CorrectAudioStart(uint32_t slot) {
  if (plan.isOffline) return;
  TrackState& state = states[slot];
  const int64_t correction = state.audio.CorrectStart();
  if (!correction) return;
  interleaver.Shift(slot, correction);
  if (state.lastTime) *state.lastTime += correction;
}

bool ContainerWriter::ReleaseWhatIsDue(bool all) {
  if (chosen.empty() && interleaver.Next(all) && !Begin() && !plan.format.structure->isTransportStream) return false;
  while (const TrackPacket* packet = interleaver.Next(all)) {
    if ((hasFailed || isRefused) && owner.IsOverdue()) {
      wasInterrupted = true; // A share that is away may take seconds to refuse each of thousands of packets.
    } else if (plan.format.structure->isTransportStream) {
      PlaceOrSkip(*packet);
    } else if (muxer->Has(packet->track)) { // else the track was refused
      if (!PlaceOrDrop(*packet)) return false;
    } else if (plan.isOffline &&
               packet->track != MetadataTrack) { // its feeder is a batch ahead, and may never learn it
      return Fail("a track begins too late for this container");
    }
    interleaver.Pop(packet->track);
  }
  return !hasFailed && !isRefused && !IsInterrupted() && (!all || PlaceEarlyBlocks());
}

// ---- The start of the file

bool ContainerWriter::Begin() {
  // Crowded times would make players and editors take the frame rate for a variable one.
  for (uint32_t slot = 0; slot < FirstAudioTrack && plan.format.NeedsEvenDts(); ++slot)
    interleaver.SpreadFirstFrames(slot);
  for (uint32_t slot = FirstAudioTrack; slot < MetadataTrack; ++slot) CorrectAudioStart(slot);
  ChooseTracks();
  if (chosen.empty()) return true; // an empty recording of nothing that could be described
  if (plan.format.structure->isTransportStream && !plan.isOffline)
    for (uint32_t slot = FirstAudioTrack; slot < MetadataTrack; ++slot) FillLateStart(slot);
  ChooseShift();
  if (segments && !segments->OpenSegment(latestTime)) return false;
  if (!StartMuxer()) return false;
  muxedBytes = output->Size();
  return true;
}

// Editors look at the beginning of a transport stream to learn what is in it, and lose audio that isn't there.
void ContainerWriter::FillLateStart(uint32_t slot) {
  const TrackPacket* const first = interleaver.Oldest(slot);
  if (!first) return;
  const Track& track = *plan.tracks[slot];
  const int64_t length = track.AudioDuration(track.CodecFrameSamples()), start = interleaver.Next(true)->dts;
  const std::vector<uint8_t> silence = track.SilentPacket(first->data);
  const bool isPlain = track.parameterSets.empty(); // no header says that HE-AAC follows on the silence
  if (silence.empty() || !isPlain || length <= 0 || first->dts - start > LongestFirstWait) return;
  for (int64_t time = first->dts - length; time > start - length; time -= length)
    interleaver.AddInFront({slot, true, time, time, length, silence});
}

// A track without packets so far is listed in the header only if it can be removed again at the end.
void ContainerWriter::ChooseTracks() {
  const FileStructure& structure = *plan.format.structure;
  const bool canTakeOut = output->CanSeek() && structure.eraseEmptyTracks;
  const bool isEmptyRecording = !interleaver.Next(true);
  for (uint32_t slot = 0; slot < TrackSlots; ++slot) {
    std::optional<Track>& track = plan.tracks[slot];
    if (!track) continue;
    const TrackPacket* first = interleaver.Oldest(slot);
    if (first && track->IsCompressedVideo()) FindParameterSets(track->codec, first->data, track->parameterSets);
    if (first) track->firstPacketBytes = first->data.size();
    if (isEmptyRecording) track->AssumeParameterSets();
    const bool canDescribe = first || plan.format.HasIndexAtEnd() || !track->NeedsFirstPacket() ||
                             (isEmptyRecording && track->IsCompressedVideo());
    // The audio of stored data may begin with a later piece, and nobody waits for it.
    const bool comesLater = plan.isOffline && track->kind == Track::Kind::Audio && !structure.isTransportStream;
    if (canDescribe && (first || canTakeOut || comesLater || (isEmptyRecording && slot != MetadataTrack)))
      chosen.push_back(slot);
    else if (!structure.isTransportStream)
      owner.RefuseTrack(slot);
  }
  if (structure.erasesLastTracksOnly)
    std::ranges::stable_partition(chosen, [&](uint32_t slot) { return interleaver.Oldest(slot); });
}

// The start of the file is 0, unless something would be cut off there: then all tracks are delayed by as much. Only an
// edit list can hide decoder pre-roll. Transport streams may begin before 0.
void ContainerWriter::ChooseShift() {
  const TrackPacket* firstOfAll = interleaver.Next(true);
  if (plan.format.structure->isTransportStream) {
    if (firstOfAll) syncedAt = latestTime = endTime = firstOfAll->dts + shift;
    return;
  }
  const int64_t hiddenLead = plan.format.HasEditList() ? owner.TakeTags().picture.hiddenLead : 0;
  const TrackPacket* firstFrame = interleaver.Oldest(0);
  if (firstFrame && hiddenLead > 0) {
    shift = -(firstFrame->pts + hiddenLead);
    return;
  }
  for (const uint32_t slot : chosen) {
    const Track& track = *plan.tracks[slot];
    const int64_t priming = plan.isLaterSegment ? 0 : track.AudioDuration(track.PreRollSamples());
    const TrackPacket* first = interleaver.Oldest(slot);
    if (!first) continue;
    shift = std::max(shift, -(plan.format.HasEditList() ? first->pts + priming : first->dts));
  }
  // Where frames have places and no times, those on the edge between two places would jump.
  if (!plan.isOffline || plan.format.structure->hasTimes || !firstFrame || firstFrame->duration <= 0) return;
  const int64_t beyond = (firstFrame->dts + shift) % firstFrame->duration;
  if (beyond > 0) shift += firstFrame->duration - beyond;
}

bool ContainerWriter::StartMuxer() try {
  muxer.emplace(plan.format, *output, plan.isOffline ? Muxer::Flushing::FullBuffers : Muxer::Flushing::EachPacket,
                plan.growing.get());
  if (!Check(muxer->Begin(plan.tracks, chosen, owner.TakeTags(), muxerRuns++))) {
    muxer.reset();
    return false;
  }
  if (plan.format.isFragmented && muxer->Has(MetadataTrack) && output->CanSeek())
    output->Amend(0, muxer->HeaderBytes(), HideMetadataInMp4);
  return true;
} catch (const std::bad_alloc&) {
  muxer.reset(); // without a header it can't be finished
  throw;
}

// A transport stream takes a new track at any time, with a new version of its tables.
bool ContainerWriter::Join(const TrackPacket& first) {
  Track& track = *plan.tracks[first.track];
  if (track.IsCompressedVideo()) FindParameterSets(track.codec, first.data, track.parameterSets);
  chosen.insert(std::ranges::upper_bound(chosen, first.track), first.track); // players take the first of each kind
  const bool isEnded = Check(muxer->Finish({}));
  muxer.reset();
  return isEnded && StartMuxer();
}

// Some players start their decoders again when the tables change, and show nothing until the next key frame. So
// metadata, which is not played, waits with its first blocks for one.
bool ContainerWriter::PlaceInTransportStream(const TrackPacket& packet) {
  constexpr int64_t LongestWait = 10 * TicksPerSecond;
  const bool isEarly = packet.track == MetadataTrack && !muxer->Has(MetadataTrack);
  if (isEarly) earlyBlocks.push_back({packet.dts, {packet.data.begin(), packet.data.end()}});
  const bool isOverdue = !earlyBlocks.empty() && packet.dts - earlyBlocks[0].time > LongestWait;
  if ((IsEntryPoint(packet) || isOverdue) && !PlaceEarlyBlocks()) return false;
  return isEarly || ((muxer->Has(packet.track) || Join(packet)) && Place(packet));
}

bool ContainerWriter::PlaceEarlyBlocks() {
  for (const Block& block : std::exchange(earlyBlocks, {})) {
    const TrackPacket packet = {MetadataTrack, true, block.time, block.time, 0, block.bytes};
    if ((!muxer->Has(MetadataTrack) && !Join(packet)) || !Place(packet)) return false;
  }
  return true;
}

bool ContainerWriter::IsEntryPoint(const TrackPacket& packet) const {
  return packet.isKeyFrame && packet.track == std::ranges::min(chosen);
}

// After an interruption the disk may have space for audio, and none for a frame.
bool ContainerWriter::IsInterrupted() const {
  return wasInterrupted &&
         (output->IsRefused() || (!chosen.empty() && states[std::ranges::min(chosen)].awaitsKeyFrame));
}

// ---- A full disk. What is fed meanwhile is lost, and the file goes on with the next key frame.

// The muxer has taken all that it was given, so its index stays right.
bool ContainerWriter::PlaceOrDrop(const TrackPacket& packet) {
  const bool isUseless = states[packet.track].awaitsKeyFrame && !packet.isKeyFrame;
  if (!isUseless && Place(packet)) {
    states[packet.track].awaitsKeyFrame = false;
    return true;
  }
  if (hasFailed) return false;
  if (isUseless) return true;
  wasInterrupted = true;
  for (TrackState& state : states) state.awaitsKeyFrame = true;
  return true;
}

// A transport stream has no index to keep right. It starts over, with its tables, so that no part of a packet is left.
void ContainerWriter::PlaceOrSkip(const TrackPacket& packet) {
  if (retryTime && packet.dts >= *retryTime && IsEntryPoint(packet)) Resume(packet.dts + shift);
  bool& awaitsKeyFrame = states[packet.track].awaitsKeyFrame;
  if (!hasFailed && packet.isKeyFrame) awaitsKeyFrame = false;
  if (!hasFailed && !awaitsKeyFrame) PlaceInTransportStream(packet);
  if (hasFailed && !retryTime) Interrupt(packet.dts);
}

void ContainerWriter::Interrupt(int64_t time) {
  constexpr int64_t RetryInterval = TicksPerSecond / 4; // of audio, every packet is a key frame
  retryTime = time + RetryInterval;
  wasInterrupted = true;
  output->Recover();
  muxer.reset();
  earlyBlocks.clear();
  for (TrackState& state : states) state.awaitsKeyFrame = true;
}

// Only the next write shows whether there is space again.
void ContainerWriter::Resume(int64_t time) {
  retryTime.reset();
  hasFailed = false;
  latestTime = std::max(latestTime, time);
  if (!CheckFileExists()) return;
  if (segments) AwaitDisk(segments->List(), [this] { return segments->FlushList(); });
  if (!segments || segments->Resume(endTime, time)) StartMuxer();
}

// ---- Writing

// A gap in all tracks becomes no longer than this. In stored data, a longer one is a clock that jumped. Live, the time
// has passed; but the silence that stands for it in PCM is written at once, and must not hold up the queue, nor fill
// the disk: at 48 kHz in stereo, this is 115 MB.
int64_t ContainerWriter::LongestGap() const {
  if (plan.isOffline) return 3600 * TicksPerSecond;
  const auto hasPcm = [&](uint32_t slot) { return plan.tracks[slot]->IsPcm() && states[slot].writtenEnd; };
  return std::ranges::any_of(chosen, hasPcm) ? 600 * TicksPerSecond : FarthestTime;
}

bool ContainerWriter::Place(TrackPacket packet) {
  const int64_t longestGap = LongestGap();
  shift -= std::max<int64_t>(packet.dts + shift - latestTime - longestGap, 0);
  packet.Shift(shift);
  packet.duration = std::min(packet.duration, longestGap);
  latestTime = std::max(latestTime, packet.dts);
  if (segments && !StartSegmentIfDue(packet)) return false;
  const Track& track = *plan.tracks[packet.track];
  if (track.IsPcm()) {
    packet.duration = track.AudioDuration(int64_t(packet.data.size() / track.PcmFrameBytes()));
    if (!FillAudioGap(packet)) return false;
  } else if (track.kind == Track::Kind::Audio) {
    const bool hasPlace = !plan.format.structure->hasTimes && HasVideo(plan.tracks);
    if (!(hasPlace ? FillCompressedGap(packet) : FillLostAudio(packet))) return false;
  }
  if (!Mux(packet)) return false;
  Sync(packet.dts);
  constexpr int64_t CheckInterval = TicksPerSecond / 4;
  if (latestTime - checkedAt < CheckInterval) return true;
  checkedAt = latestTime;
  return CheckFileExists();
}

// PCM has no times of its own in a file: silence stands for its gaps. It also stands for a late start where nothing has
// times, or no edit list tells of it. ASF has times, and one order, in which silence would hold up the other tracks.
bool ContainerWriter::FillAudioGap(const TrackPacket& packet) {
  constexpr int64_t BlockFrames = 1024;
  if (plan.format.structure->hasOneOrder && chosen.size() > 1) return true;
  const Track& track = *plan.tracks[packet.track];
  const bool statesStart = plan.format.structure->hasTimes && !plan.format.isFragmented;
  const int64_t start = states[packet.track].writtenEnd.value_or(statesStart ? packet.dts : 0);
  if (packet.dts - start < TicksPerMillisecond) return true;
  const int64_t frames = av_rescale(packet.dts - start, track.sampleRate, TicksPerSecond);
  const std::vector<uint8_t> silence(BlockFrames * track.PcmFrameBytes(), track.bitsPerSample == 8 ? 128 : 0);
  for (int64_t done = 0; done < frames; done += BlockFrames) {
    const int64_t count = std::min(BlockFrames, frames - done), time = start + track.AudioDuration(done);
    const Bytes data = Bytes(silence).first(size_t(count) * track.PcmFrameBytes());
    if (!Mux({packet.track, true, time, time, track.AudioDuration(count), data})) return false;
  }
  return true;
}

// AVI plays compressed audio by its place.
bool ContainerWriter::FillCompressedGap(TrackPacket& packet) {
  const Track& track = *plan.tracks[packet.track];
  packet.duration = track.AudioDuration(track.CodecFrameSamples()); // without a gap behind it
  const std::optional<int64_t> writtenEnd = states[packet.track].writtenEnd;
  // Some writers give several packets the same time. The next ones then follow without a gap.
  if (writtenEnd && packet.dts < *writtenEnd) packet.dts = packet.pts = *writtenEnd;
  const int64_t start = writtenEnd.value_or(0);
  if (2 * (packet.dts - start) <= packet.duration) return true;
  const std::vector<uint8_t> silence = track.SilentPacket(packet.data);
  if (silence.empty() || packet.duration <= 0) return true;
  for (int64_t time = start; 2 * (packet.dts - time) > packet.duration; time += packet.duration)
    if (!Mux({packet.track, true, time, time, packet.duration, silence})) return false;
  return true;
}

// Browsers play this audio by its count, as all players do where a file has no times. So all that follows a gap would
// be early. Silence of the same length, give or take half a packet, keeps it in place. Single lost packets add up until
// that would be noticed; the drift of a clock leaves no gap. An hour of silence takes a second to write, and beyond
// that a clock has jumped.
bool ContainerWriter::FillLostAudio(TrackPacket& packet) {
  constexpr int64_t Unnoticed = 50 * TicksPerMillisecond, MostFilled = 3600 * TicksPerSecond;
  const Track& track = *plan.tracks[packet.track];
  const int64_t length = track.AudioDuration(track.CodecFrameSamples());
  const FileStructure& structure = *plan.format.structure;
  if ((structure.hasTimes && !structure.playsBySampleCount) || length <= 0) return true;
  TrackState& state = states[packet.track];
  // Without an edit list, a late start is a gap, too.
  const int64_t start = state.writtenEnd.value_or(plan.format.isFragmented ? packet.dts % length : packet.dts);
  const int64_t gap = packet.dts - start;
  if (!state.writtenEnd) state.countedEnd = start;
  if (packet.dts - state.countedEnd > MostFilled) state.countedEnd = packet.dts;
  const int64_t missing = std::min(packet.dts - state.countedEnd, gap + Unnoticed);
  const bool isNoticed = missing > Unnoticed && 4 * gap > 3 * length;
  const int64_t count = isNoticed ? (missing + length / 2) / length : 0;
  state.countedEnd += (count + 1) * length;
  if (!count && packet.duration <= length) return true; // as most are
  const std::vector<uint8_t> silence = track.SilentPacket(packet.data);
  if (silence.empty()) return true;
  packet.duration = std::min(packet.duration, length); // without a gap behind it
  for (int64_t index = 0; index < count; ++index) {
    const int64_t time = start + gap * index / count;
    if (!Mux({packet.track, true, time, time, gap / count, silence})) return false;
  }
  return true;
}

// Gaps become silence, and in AVI empty frames. A small source full of long gaps must not fill the disk that way.
bool ContainerWriter::CheckProportion() {
  constexpr uint64_t FreeBytes = 256 << 20, LargestRatio = 32;
  return !plan.isOffline || output->Size() < FreeBytes + LargestRatio * givenBytes ||
         Fail("it would be nothing but gaps");
}

// Two disks are waited for longer than half a second. A full one at the end of a segment, since nothing else is held up
// by that; and a network share that is away, as long as the queue has room.
template <class Attempt>
bool ContainerWriter::AwaitDisk(const platform::OutputFile& file, Attempt attempt) const {
  constexpr std::chrono::seconds LongestAbsence{20};
  const auto end = std::chrono::steady_clock::now() + LongestAbsence;
  const auto mayWait = [&] {
    if (file.HasLostShare()) return owner.HasRoom() && std::chrono::steady_clock::now() < end;
    return file.HasMetFullDisk() && owner.HasTime();
  };
  for (bool isLast = !mayWait(); !isLast;) {
    isLast = !mayWait();
    if (RetryBriefly(attempt)) return true;
  }
  return false;
}

// A file without its index is lost entirely, so a packet is only accepted when the disk has space for both. What it has
// refused before goes first.
bool ContainerWriter::ReserveSpace(uint64_t finalSize) {
  platform::OutputFile& file = output->File();
  const bool reserves = plan.format.HasIndexAtEnd() && !plan.isOffline && file.IsOpen();
  const auto hasBoth = [&] {
    return (!output->IsRefused() || output->Flush()) && (!reserves || file.Reserve(finalSize));
  };
  const bool hasSpace = hasBoth() ||
                        (!isRefused && !wasInterrupted && RetryBriefly(hasBoth)) || // others wait in the queue
                        AwaitDisk(file, hasBoth);
  if (plan.format.structure->isTransportStream || plan.isOffline) return Check(hasSpace, file);
  if (!hasSpace && !isRefused) CompanionLog("File writer: %s: %s", plan.path.c_str(), file.ErrorText().c_str());
  isRefused = !hasSpace;
  return hasSpace;
}

bool ContainerWriter::Mux(const TrackPacket& packet) {
  if (!CheckProportion()) return false;
  constexpr uint64_t IndexBytes = 16 << 10, IndexBytesPerPacket = 32;
  const uint64_t bytes = std::max(muxedBytes, output->Size()) + packet.data.size();
  const uint64_t finalSize = bytes + IndexBytes + (muxedPackets + 1) * IndexBytesPerPacket;
  if (!ReserveSpace(finalSize)) return false;
  output->NoteWhole();
  muxedBytes = bytes;
  ++muxedPackets;
  if (plan.dicom && !plan.dicom->Admit(packet, finalSize)) {
    CompanionLog("File writer: %s: DICOM holds up to 4 GiB of video, in 4:2:0 and 8 bits, or 10 of H.265",
                 plan.path.c_str());
    hasFailed = true;
    return false;
  }
  states[packet.track].writtenEnd = packet.dts + packet.duration;
  endTime = std::max(endTime, packet.dts + packet.duration);
  return Check(muxer->Add(packet));
}

bool ContainerWriter::StartSegmentIfDue(const TrackPacket& next) {
  if (!muxedPackets || !segments->IsChangeDue(next.dts, IsEntryPoint(next))) return true;
  return Check(muxer->Cut()) && segments->ChangeSegment(next.dts);
}

// The next key frame may take a while.
bool ContainerWriter::IsFull() const { return output->Size() > mostBytes / 8 * 7; }

bool ContainerWriter::CheckFileExists() { return Check(NamedFile().HasName(), NamedFile()); }

// After a failure, the next write tries again, or is refused.
void ContainerWriter::Sync(int64_t time) {
  if (!plan.syncInterval || time - syncedAt < plan.syncInterval) return;
  syncedAt = time;
  (void)NamedFile().Sync();
}

bool ContainerWriter::Store(platform::OutputFile& file) {
  const auto sync = [&] { return file.Sync(); };
  return !file.IsOpen() || Check(RetryBriefly(sync) || AwaitDisk(file, sync), file);
}

// ---- The end of the file

bool ContainerWriter::DropEmptyTracks() {
  std::vector<bool> isEmpty;
  for (const uint32_t slot : chosen) isEmpty.push_back(!states[slot].writtenEnd);
  // libavformat leaves them out by itself where the list of tracks is written last.
  const auto erase = plan.format.HasHeaderAtEnd() ? nullptr : plan.format.structure->eraseEmptyTracks;
  if (!muxedPackets || !erase || !std::ranges::count(isEmpty, true)) return true;
  return output->Amend(0, muxer->HeaderBytes(), [&](std::span<uint8_t> header) { erase(header, isEmpty); });
}

// The list of tracks promises one set for all frames, and some players hold a file to that.
bool ContainerWriter::AllowParameterSets() {
  if (!muxer->HasChangedParameterSets() || !plan.format.structure->allowParameterSets || !output->CanSeek() ||
      !output->File().IsOpen())
    return true;
  const bool isAtEnd = plan.format.HasHeaderAtEnd();
  const uint64_t from = isAtEnd ? muxer->IndexStart() : 0;
  return output->Amend(from, isAtEnd ? output->Size() - from : muxer->HeaderBytes(),
                       plan.format.structure->allowParameterSets);
}

// The room is padding until the start of the header says otherwise. So that goes to the disk last: a power cut between
// the two costs the index, and not the file.
bool ContainerWriter::IndexFragments() {
  if (!muxer->Fragments() || output->Size() <= muxer->HeaderBytes()) return true;
  std::vector<uint8_t> filled;
  size_t startBytes = 0;
  const auto fillRoom = [&](std::span<uint8_t> header) {
    filled.assign(header.begin(), header.end());
    startBytes = muxer->Fragments()->Fill(filled, output->Size());
    std::ranges::copy(Bytes(filled).subspan(startBytes), header.begin() + ptrdiff_t(startBytes));
  };
  const auto fillStart = [&](std::span<uint8_t> start) {
    std::ranges::copy(Bytes(filled).first(startBytes), start.begin());
  };
  return output->Amend(0, muxer->HeaderBytes(), fillRoom) && Store(output->File()) &&
         output->Amend(0, startBytes, fillStart);
}

int ContainerWriter::FinishMuxer() {
  const auto flush = [this] { return output->Flush(); };
  // If the disk stays full, the file ends with a whole packet or fragment, and its header counts no more than that.
  // Space for an index was kept free.
  if (!plan.format.structure->hasIndexAtEnd && output->IsRefused() && !RetryBriefly(flush) &&
      !AwaitDisk(output->File(), flush)) {
    wasInterrupted = true;
    output->Recover();
  }
  const int result = muxer->Finish(owner.TakeTags());
  if (!output->IsRefused()) return result;
  if (AwaitDisk(output->File(), flush)) return 0;
  if (!plan.format.HasIndexAtEnd()) output->Recover();
  return result;
}

// The disk has taken a header at most.
bool ContainerWriter::HoldsNothing() {
  if (segments) return segments->IsEmpty();
  const uint64_t header = muxer && !plan.format.structure->isTransportStream ? muxer->HeaderBytes() : 0;
  return output->File().IsOpen() && (!muxedPackets || output->StoredBytes() <= header);
}

// A file without content would pass for a recording, a DICOM video even for a patient's.
bool ContainerWriter::Withdraw() {
  platform::OutputFile& file = NamedFile();
  file.Delete(plan.path);
  Check(file.Close(), file);
  CompanionLog("File writer: %s: nothing has come into it, so there is no such file", plan.path.c_str());
  return false;
}

// This is done after a failure, too, so that what has been written can be played.
bool ContainerWriter::Finish() {
  const bool hasTracks = std::any_of(plan.tracks.begin(), plan.tracks.begin() + MetadataTrack,
                                     [](const auto& track) { return track.has_value(); });
  if ((!hasFailed || plan.format.structure->isTransportStream) && ReleaseWhatIsDue(true) && !muxer && hasTracks &&
      !segments)
    Begin();
  platform::OutputFile& file = output->File();
  if (plan.dicom && !plan.dicom->HasFrames()) return Withdraw();
  if (muxer && Check(FinishMuxer())) Check(DropEmptyTracks() && AllowParameterSets(), file);
  if (muxer && !output->IsRefused()) Check(IndexFragments(), file); // also of what a full disk has left of the file
  if (plan.dicom) Check(RetryBriefly([&] { return plan.dicom->Finish(output->Size(), file); }), file);
  if (segments) segments->Finish(endTime);
  Store(file);
  CheckFileExists();
  if ((hasFailed || wasInterrupted) && HoldsNothing()) return Withdraw();
  if (!segments) {
    Check(file.Close(), file);
    return !hasFailed && !wasInterrupted;
  }
  const auto flushList = [this] { return segments->FlushList(); };
  Check(RetryBriefly(flushList) || AwaitDisk(segments->List(), flushList), segments->List());
  if (!segments->HasList()) return Withdraw();
  Store(segments->List());
  Check(segments->List().Close(), segments->List());
  return !hasFailed && !wasInterrupted;
}

} // namespace orva::containers
