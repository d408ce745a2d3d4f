#include "companions/engine/containers/container_writer.h"

#include "companions/engine/containers/empty_tracks.h"
#include "companions/log.h"

#include <algorithm>
#include <utility>

namespace orva::containers {
namespace {

constexpr int64_t Millisecond = Second / 1000;
constexpr int64_t LongestGap = 3600 * Second; // in all tracks at once; a longer one is a clock that jumped

// How long the start of a file waits for a track. FLV files wait longer: a track that misses their start is lost.
int64_t FirstWait(const FilePlan& plan, const WriterOwner& owner) {
  const bool hasTime = plan.format.Is(Flv) && !owner.WantsBytes() && !plan.syncInterval;
  return hasTime ? 10 * Second : 2 * Second;
}

// Where the times of the first pictures can be put right, some of them must be known. Nobody reads such a file early.
int64_t LeastWait(const FilePlan& plan) { return plan.format.HasEditList() ? Second / 2 : 0; }

bool HasVideo(const Tracks& tracks) {
  return std::any_of(tracks.begin(), tracks.begin() + FirstAudioTrack, [](const auto& track) { return track; });
}

} // namespace

ContainerWriter::ContainerWriter(FilePlan wanted, platform::OutputFile file, WriterOwner& owner)
    : plan(std::move(wanted)), owner(owner), interleaver(plan.tracks, FirstWait(plan, owner), LeastWait(plan)) {
  if (plan.pieces) {
    playlist.emplace(std::move(file), *plan.pieces);
    file = {};
    Check(playlist->Begin(), playlist->File());
  } else if (file.IsOpen()) {
    Check(file.Empty(), file);
  }
  Output::Receiver receiver;
  if (owner.WantsBytes()) receiver = [this](std::span<uint8_t> bytes) { this->owner.TakeBytes(latestTime, bytes); };
  output.emplace(std::move(file), std::move(receiver), plan.key);
}

bool ContainerWriter::Check(int libavResult) {
  if (libavResult >= 0) return true;
  const std::string reason = libavResult == AVERROR(EIO) ? output->File().ErrorText() : LibavErrorText(libavResult);
  if (!std::exchange(hasFailed, true)) CompanionLog("File renderer: %s: %s", plan.path.c_str(), reason.c_str());
  return false;
}

bool ContainerWriter::Check(bool succeeded, const platform::OutputFile& file) {
  if (!succeeded && !std::exchange(hasFailed, true))
    CompanionLog("File renderer: %s: %s", plan.path.c_str(), file.ErrorText().c_str());
  return succeeded;
}

// ---- Taking samples in

bool ContainerWriter::Add(Sample sample) {
  if (hasFailed) return false;
  const Track& track = *plan.tracks[sample.track];
  std::optional<int64_t>& lastTime = states[sample.track].lastTime;
  if (track.IsPcm()) sample.data = WholePcmFrames(sample);
  if (sample.data.empty()) return true;
  if (track.kind == Track::Kind::Audio) PlaceSound(sample);
  if (track.kind == Track::Kind::Video) sample.duration = int64_t(double(Second) / track.frameRate);
  sample.decodeTime = std::max(sample.decodeTime, lastTime.value_or(sample.decodeTime));
  lastTime = sample.decodeTime;
  interleaver.Add(sample);
  return WriteWhatIsDue(false);
}

// A block may end between the channels of one moment; that rest waits for the next block.
Bytes ContainerWriter::WholePcmFrames(const Sample& sample) {
  const size_t frameBytes = plan.tracks[sample.track]->PcmFrameBytes();
  std::vector<uint8_t>& rest = states[sample.track].pcmRest;
  if (rest.empty() && sample.data.size() % frameBytes == 0) return sample.data;
  joinedPcm = rest;
  joinedPcm.insert(joinedPcm.end(), sample.data.begin(), sample.data.end());
  const size_t whole = joinedPcm.size() / frameBytes * frameBytes;
  rest.assign(joinedPcm.begin() + whole, joinedPcm.end());
  return Bytes(joinedPcm).first(whole);
}

// The stamps of sound jitter, the sound itself doesn't: a block follows the last without a seam unless its stamp is
// clearly elsewhere. PCM is played by its count alone, so it only ever gives way to a real gap beside pictures.
void ContainerWriter::PlaceSound(Sample& sample) {
  constexpr int64_t Jitter = 10 * Millisecond, PcmGap = 200 * Millisecond;
  const Track& track = *plan.tracks[sample.track];
  TrackState& state = states[sample.track];
  const int64_t stamp = sample.decodeTime - track.SoundDuration(track.PrimingSamples());
  const int64_t lateness = stamp - (state.soundOrigin + track.SoundDuration(state.soundSamples));
  const bool breaks = track.IsPcm() ? lateness > PcmGap && HasVideo(plan.tracks) : std::abs(lateness) > Jitter;
  if (breaks || !state.lastTime) {
    state.soundOrigin = stamp;
    state.soundSamples = 0;
  }
  sample.decodeTime = sample.presentationTime = state.soundOrigin + track.SoundDuration(state.soundSamples);
  state.soundSamples += track.IsPcm() ? sample.data.size() / track.PcmFrameBytes() : track.CodecFrameSamples();
  sample.duration = state.soundOrigin + track.SoundDuration(state.soundSamples) - sample.decodeTime;
}

bool ContainerWriter::WriteWhatIsDue(bool all) {
  if (!muxer && interleaver.Next(all) && !Begin()) return false;
  while (const Sample* sample = interleaver.Next(all)) {
    if (plan.format.Is(Ts)) {
      if (!WriteInTransportStream(*sample)) return false;
    } else if (muxer->Has(sample->track)) { // else the track was refused
      if (!Write(*sample)) return false;
    }
    interleaver.Pop(sample->track);
  }
  return !all || WriteEarlyBlocks();
}

// ---- The start of the file

bool ContainerWriter::Begin() {
  // Crowded times would make players and editors take the frame rate for a variable one.
  for (uint32_t place = 0; place < FirstAudioTrack && plan.format.HasEditList(); ++place)
    interleaver.SpreadFirstPictures(place);
  ChooseTracks();
  ChooseShift();
  if (playlist) {
    output->File() = playlist->OpenPiece();
    if (!Check(output->File().IsOpen(), output->File())) return false;
  }
  if (!StartMuxer() || !Check(output->Flush(), output->File())) return false;
  muxedBytes = headerBytes = output->Size();
  return true;
}

// A track that has brought nothing yet is named in the header only where it can be taken out again at the end.
void ContainerWriter::ChooseTracks() {
  const ContainerFormat& format = plan.format;
  const bool canTakeOut = output->CanSeek() && !format.Is(Ts | Flv);
  const bool isEmptyRecord = !interleaver.Next(true);
  for (uint32_t place = 0; place < TrackPlaces; ++place) {
    std::optional<Track>& track = plan.tracks[place];
    if (!track) continue;
    const Sample* first = interleaver.Oldest(place);
    if (first && track->IsCompressedVideo()) FindParameterSets(track->codec, first->data, track->parameterSets);
    const bool needsItsFirstSample = format.isFragmented && track->IsCompressedVideo();
    if (first || (canTakeOut && !needsItsFirstSample) || (isEmptyRecord && place != MetadataTrack))
      chosen.push_back(place);
    else if (!format.Is(Ts))
      owner.RefuseTrack(place);
  }
  if (format.Is(Avi)) std::ranges::stable_partition(chosen, [&](uint32_t place) { return interleaver.Oldest(place); });
}

// The file begins so early that nothing is cut off. Only an edit list can hide what decoders need beforehand; the other
// containers have all tracks moved by that much. Transport streams keep their times, to go on from file to file.
void ContainerWriter::ChooseShift() {
  const Sample* firstOfAll = interleaver.Next(true);
  if (plan.format.Is(Ts)) {
    if (firstOfAll) pieceStart = syncedAt = latestTime = endTime = firstOfAll->decodeTime;
    return;
  }
  for (const uint32_t place : chosen) {
    const Track& track = *plan.tracks[place];
    const int64_t priming = plan.isLaterSegment ? 0 : track.SoundDuration(track.PrimingSamples());
    const Sample* first = interleaver.Oldest(place);
    if (!first) continue;
    shift = std::max(shift, -(plan.format.HasEditList() ? first->presentationTime + priming : first->decodeTime));
  }
}

bool ContainerWriter::StartMuxer() {
  muxer.emplace(plan.format, *output);
  if (Check(muxer->Begin(plan.tracks, chosen, owner.TakeTags(), muxerRuns++))) return true;
  muxer.reset();
  return false;
}

// A transport stream takes a new track at any time, with a new version of its tables.
bool ContainerWriter::Join(const Sample& first) {
  Track& track = *plan.tracks[first.track];
  if (track.IsCompressedVideo()) FindParameterSets(track.codec, first.data, track.parameterSets);
  chosen.push_back(first.track);
  const bool isEnded = Check(muxer->Finish({}));
  muxer.reset();
  return isEnded && StartMuxer();
}

// Some players start their decoders anew when the tables change, and show nothing until the next key frame. So
// metadata, which is not played, waits with its first blocks for one.
bool ContainerWriter::WriteInTransportStream(const Sample& sample) {
  constexpr int64_t LongestWait = 10 * Second;
  constexpr size_t MostBytes = 16 << 20;
  const uint32_t firstTrack = std::ranges::min(chosen);
  if (sample.track == MetadataTrack && !muxer->Has(MetadataTrack)) {
    earlyBlocks.push_back({sample.decodeTime, {sample.data.begin(), sample.data.end()}});
    earlyBytes += sizeof(Block) + sample.data.size();
    return earlyBytes < MostBytes || WriteEarlyBlocks();
  }
  const bool isGoodMoment = sample.isKeyFrame && sample.track == firstTrack;
  const bool isOverdue = !earlyBlocks.empty() && sample.decodeTime - earlyBlocks[0].time > LongestWait;
  if ((isGoodMoment || isOverdue) && !WriteEarlyBlocks()) return false;
  return (muxer->Has(sample.track) || Join(sample)) && Write(sample);
}

bool ContainerWriter::WriteEarlyBlocks() {
  for (const Block& block : std::exchange(earlyBlocks, {})) {
    const Sample sample = {MetadataTrack, true, block.time, block.time, 0, block.bytes};
    if ((!muxer->Has(MetadataTrack) && !Join(sample)) || !Write(sample)) return false;
  }
  return true;
}

// ---- Writing

bool ContainerWriter::Write(Sample sample) {
  shift -= std::max<int64_t>(sample.decodeTime + shift - latestTime - LongestGap, 0);
  sample.Shift(shift);
  sample.duration = std::min(sample.duration, LongestGap);
  latestTime = std::max(latestTime, sample.decodeTime);
  if (playlist && !TurnPiece(sample)) return false;
  const Track& track = *plan.tracks[sample.track];
  if (track.IsPcm()) {
    sample.duration = track.SoundDuration(int64_t(sample.data.size() / track.PcmFrameBytes()));
    if (!FillSoundGap(sample)) return false;
  }
  return Mux(sample) && Sync(sample.decodeTime);
}

// PCM has no times of its own in a file: silence stands for its gaps, and in AVI and WAV also for a late start.
bool ContainerWriter::FillSoundGap(const Sample& sample) {
  constexpr int64_t BlockFrames = 1024;
  const Track& track = *plan.tracks[sample.track];
  const int64_t start = states[sample.track].writtenEnd.value_or(plan.format.Is(Avi | Wav) ? 0 : sample.decodeTime);
  if (sample.decodeTime - start < Millisecond) return true;
  const int64_t frames = av_rescale(sample.decodeTime - start, track.sampleRate, Second);
  const std::vector<uint8_t> silence(BlockFrames * track.PcmFrameBytes(), track.bitsPerSample == 8 ? 128 : 0);
  for (int64_t done = 0; done < frames; done += BlockFrames) {
    const int64_t count = std::min(BlockFrames, frames - done), time = start + track.SoundDuration(done);
    const Bytes data = Bytes(silence).first(size_t(count) * track.PcmFrameBytes());
    if (!Mux({sample.track, true, time, time, track.SoundDuration(count), data})) return false;
  }
  return true;
}

bool ContainerWriter::Mux(const Sample& sample) {
  // A file whose index didn't fit on the disc is lost as a whole, so a sample is only taken when both have room.
  constexpr uint64_t IndexBytes = 16 << 10, IndexBytesPerSample = 32;
  muxedBytes = std::max(muxedBytes, output->Size()) + sample.data.size();
  ++muxedSamples;
  if (plan.format.HasIndexAtEnd() && output->File().IsOpen()) {
    const uint64_t finalSize = muxedBytes + IndexBytes + muxedSamples * IndexBytesPerSample;
    if (!Check(output->File().Reserve(finalSize), output->File())) return false;
  }
  states[sample.track].writtenEnd = sample.decodeTime + sample.duration;
  endTime = std::max(endTime, sample.decodeTime + sample.duration);
  return Check(muxer->Write(sample));
}

// A piece is listed when it is complete, so its length is what a killed host loses. It ends before a key frame if one
// comes in time.
bool ContainerWriter::TurnPiece(const Sample& next) {
  constexpr int64_t UsualLength = 2 * Second - 50 * Millisecond, LongestLength = 4 * Second + 250 * Millisecond;
  const int64_t length = next.decodeTime - pieceStart;
  const bool mayBeginPiece = next.isKeyFrame && next.track == std::ranges::min(chosen);
  if (length < (mayBeginPiece ? UsualLength : LongestLength) || !muxedSamples) return true;
  if (!Check(muxer->Cut()) || !Check(output->Flush(), output->File())) return false;
  if (plan.syncInterval && !Check(output->File().Sync(), output->File())) return false;
  if (!Check(output->ContinueIn({}), output->File()) || !Check(playlist->ListPiece(length), playlist->File()))
    return false;
  pieceStart = next.decodeTime;
  output->File() = playlist->OpenPiece();
  return Check(output->File().IsOpen(), output->File());
}

bool ContainerWriter::Sync(int64_t time) {
  platform::OutputFile& file = playlist ? playlist->File() : output->File();
  if (!plan.syncInterval || time - syncedAt < plan.syncInterval || !file.IsOpen()) return true;
  syncedAt = time;
  return Check(file.Sync(), file);
}

// ---- The end of the file

bool ContainerWriter::DropEmptyTracks() {
  std::vector<bool> isEmpty;
  for (const uint32_t place : chosen) isEmpty.push_back(!states[place].writtenEnd);
  // libavformat leaves them out by itself where the list of tracks is written last.
  if (!muxedSamples || plan.format.HasHeaderAtEnd() || !std::ranges::count(isEmpty, true)) return true;
  return output->Amend(headerBytes, [&](std::span<uint8_t> header) { EraseEmptyTracks(plan.format, header, isEmpty); });
}

// Also after a failure: what was written until then is to be played.
bool ContainerWriter::Finish() {
  const bool hasTracks = std::any_of(plan.tracks.begin(), plan.tracks.begin() + MetadataTrack,
                                     [](const auto& track) { return track.has_value(); });
  if (!hasFailed && WriteWhatIsDue(true) && !muxer && hasTracks && !playlist) Begin();
  platform::OutputFile& file = output->File();
  if (muxer && Check(muxer->Finish(owner.TakeTags()))) Check(DropEmptyTracks(), file);
  if (plan.syncInterval && file.IsOpen()) Check(file.Sync(), file);
  const bool hasLastPiece = playlist && file.IsOpen() && output->Size();
  Check(file.Close(), file);
  if (hasLastPiece) Check(playlist->ListPiece(endTime - pieceStart), playlist->File());
  if (playlist) Check(playlist->Finish(), playlist->File());
  return !hasFailed;
}

} // namespace orva::containers
