/*
 * Takes each recording from its start to its last file. A start opens the recording and installs
 * it as the channel's current one, and Begin completes it; ending it moves it to the channel's
 * finishing list, so that later calls can still wait for its files. Samples reach a recording
 * through a pointer fetched under the lock and a Visit around its use, so encoding and callbacks
 * run without the lock. A fail-safe copy has a channel of its own but is fed by the recording of
 * its source channel, and Install joins it to that channel's next recording if it can go on in the
 * same file.
 */
#include "device/record/record_channels.h"

#include "core/api/failure.h"
#include "core/api/status.h"
#include "include/orva/device_recording.h"
#include "include/orva/media.h"
#include "platform/time_until.h"

#include <algorithm>
#include <chrono>
#include <utility>

namespace orva::device {
namespace {

constexpr uint32_t OnBoard = uint32_t(EncoderType::Device);

// If this is true, one file can hold the packets of both recordings.
bool HaveSameStreams(const RecordPlan& a, const RecordPlan& b) {
  // Frame rate and bit rate are not compared, so a copy goes on in its file when just these
  // change.
  return a.encoder.format == b.encoder.format && a.audioFormat == b.audioFormat && a.Audio() == b.Audio() &&
         a.format.colorSpace == b.format.colorSpace && a.format.width == b.format.width &&
         a.format.height == b.format.height;
}

} // namespace

// ---- Settings

void RecordChannels::Preset(const Model& model) {
  // The preset depends on the stream, not the channel, so channels 2 and 3 start with the same
  // scale as 0 and 1.
  for (uint32_t channel = 0; channel < RecordChannelCount; ++channel)
    if (IsChannelOnBoard(model, channel))
      (void)channels[channel].settings.SetVideoProperty(
          {.type = OnBoard, .deviceEncoderMode = PresetScale(channel % StreamCount)});
}

Status RecordChannels::SetVideoProperty(const PathSetup& source, uint32_t channel, EncoderSettings values,
                                        bool isExtended) {
  const Model& model = source.parts.model;
  // On a channel that the card encodes, the type is overwritten whatever the caller asked for. On
  // the others, asking for the card's encoder is an error and leaves the settings as they were.
  if (channel < EncoderStreams(model) && !model.Is(NoEncoder))
    values.type = OnBoard;
  else if (values.type == OnBoard)
    return Fail(status::InvalidArgument, "channel %u has no hardware encoder", channel);
  CheckedEncoderSettings& settings = channels[channel].settings;
  if (isExtended) return settings.SetVideoPropertyEx(values, source.format.video.EffectiveFrameRate());
  return settings.SetVideoProperty(values);
}

Status RecordChannels::SetVideoDynamicProperty(uint32_t channel, const EncoderSettings& values) {
  const Status result =
      channels[channel].settings.SetVideoDynamicPropertyEx(values.mode, values.quality, values.bitRate, values.gop);
  // The stored settings check the values first. A running recording gets them only if they were
  // accepted, so the two don't drift apart.
  if (const auto recording = Current(channel); recording && result == status::Success)
    recording->SetDynamicProperties(values);
  return result;
}

Status RecordChannels::SetAudioProperty(uint32_t channel, uint32_t format, uint32_t bitRate) {
  return channels[channel].settings.SetAudioPropertyEx(format, bitRate);
}

// ---- Start

Status RecordChannels::StartRecord(uint32_t channel, const RecordPlan& plan, const FileTarget& request,
                                   std::shared_ptr<ChannelRecording>* started) {
  // `started` is set before Open can fail. The caller then holds the failed recording and can
  // destroy it outside the device lock.
  const auto recording = *started = std::make_shared<ChannelRecording>(host, channel, plan, LatestEnded(channel));
  if (const Status result = recording->Open(request)) return result;
  // The host can read back which audio format its container has required.
  if (plan.flags & ORVA_RECORD_ENCODE) (void)SetAudioProperty(channel, recording->Plan().audioFormat, Keep);
  // This is where an earlier recording of the channel ends. A start that fails to open has
  // returned before and doesn't touch it.
  Install(channel, recording, channel);
  return status::Success;
}

Status RecordChannels::StartFailsafeRecord(uint32_t channel, uint32_t sourceChannel, const FileTarget& request,
                                           std::shared_ptr<ChannelRecording>* started) {
  const auto source = Current(sourceChannel);
  // A copy can't be the source of another copy, so each one hangs directly on a recording that
  // encodes.
  if (!source || source->IsCopy())
    return Fail(status::NoFormat, "channel %u encodes no recording to follow", sourceChannel);
  if (Current(channel)) return Fail(status::NoFormat, "channel %u is recording already", channel);
  RecordPlan plan = source->Plan();
  // The copy takes over the source's plan because it gets the source's packets. It differs in its
  // flags: it doesn't start paused even if the source did, and it writes a file even if the source
  // has none.
  plan.flags = (plan.flags & ~ORVA_CHANNEL_START_PAUSED) | ORVA_RECORD_FILE | PassThroughFlag;
  const auto copy = *started = std::make_shared<ChannelRecording>(host, channel, plan, LatestEnded(channel));
  FileTarget ofSamePatient = request;
  // The source's examination replaces the one in the request, also when it is null, because the
  // pictures are the source's.
  ofSamePatient.file.examination = source->Files().Examination();
  if (const Status result = copy->Open(ofSamePatient)) return result;
  Install(channel, copy, sourceChannel);
  // The copy joins its source last, when its file is open and the channel knows it.
  source->Files().copies.Add(copy);
  return status::Success;
}

Status RecordChannels::Begin(uint32_t channel, const std::shared_ptr<ChannelRecording>& started,
                             const FileTarget& request) {
  const Status result = started->Begin(request);
  if (result == status::Success) return result;
  std::unique_lock guard(lock);
  // Another thread may have put a newer recording here since the start, and that one must stay.
  // The failed one doesn't go to the finishing list, so no later stop waits for it.
  if (channels[channel].current == started) channels[channel].current = nullptr;
  guard.unlock();
  started->Drop();
  return result;
}

void RecordChannels::Install(uint32_t channel, const std::shared_ptr<ChannelRecording>& recording,
                             uint32_t sourceChannel) {
  const bool isDicom = recording->Files().Examination() != nullptr;
  const std::lock_guard guard(lock);
  EndCurrent(channels[channel]); // Another thread may have started a recording at the same time.
  // Looks for copies that follow this channel. This channel's own entry is skipped, as EndCurrent
  // has just emptied it. If channel 2 copies channel 0 and channel 0 starts again with the same
  // streams, the copy goes on in its file. If the width has changed from 1920 to 1280, the copy
  // stays open without packets, but keeps its source channel and can join a later recording that
  // fits.
  for (Channel& other : channels) {
    if (!other.current || !other.current->IsCopy() || other.sourceChannel != channel || recording->IsCopy()) continue;
    if (other.isDicom) // The next recording may show another patient.
      other.sourceChannel.reset();
    else if (HaveSameStreams(other.current->Plan(), recording->Plan()))
      recording->Files().copies.Add(other.current);
  }
  channels[channel].current = recording;
  channels[channel].sourceChannel = sourceChannel;
  channels[channel].isDicom = isDicom;
}

std::shared_ptr<ChannelRecording> RecordChannels::Current(uint32_t channel) const {
  // The pointer is copied under the lock, so the recording lives on for the caller even if another
  // thread ends it right afterwards.
  const std::lock_guard guard(lock);
  return channels[channel].current;
}

std::shared_ptr<ChannelRecording> RecordChannels::CurrentOfSource(uint32_t channel) const {
  const std::lock_guard guard(lock);
  const std::optional<uint32_t> source = channels[channel].sourceChannel;
  // For a recording that is not a copy, the source is the channel itself, so this is simply its
  // current recording. A copy counts only while its source channel is recording.
  return source && channels[*source].current ? channels[channel].current : nullptr;
}

// A copy may stay open for long after what it has followed, while the device shows the next patients.
std::shared_ptr<medical::Examination> RecordChannels::Examination() const {
  // The lowest channel with an examination wins. The lock is taken anew for each channel, so this
  // is not one snapshot of them all.
  for (uint32_t channel = 0; channel < RecordChannelCount; ++channel)
    if (const auto recording = CurrentOfSource(channel))
      if (auto examination = recording->Files().Examination()) return examination;
  return nullptr;
}

// ---- Stop

bool RecordChannels::EndCurrent(Channel& channel) {
  // The caller holds the lock. Reported recordings leave the list here, even if the channel is
  // idle, and the one that ends goes to the back, where LatestEnded looks for it.
  std::erase_if(channel.finishing, [](const auto& recording) { return recording->IsReported(); });
  if (!channel.current) return false;
  channel.current->End();
  channel.finishing.push_back(std::move(channel.current));
  return true;
}

std::shared_ptr<ChannelRecording> RecordChannels::LatestEnded(uint32_t channel) const {
  const std::lock_guard guard(lock);
  const auto& finishing = channels[channel].finishing;
  return finishing.empty() ? nullptr : finishing.back();
}

std::shared_ptr<ChannelRecording> RecordChannels::StopRecord(uint32_t channel, std::chrono::milliseconds limitForDisk,
                                                             std::chrono::milliseconds limit) {
  std::unique_lock guard(lock);
  const bool wasRecording = EndCurrent(channels[channel]);
  // LatestEnded takes the same lock, which is not recursive, and the wait below can be long.
  guard.unlock();
  // An earlier recording is not waited for inside a callback, because that callback may belong to it.
  const auto latest = wasRecording || !host->calls.IsInside() ? LatestEnded(channel) : nullptr;
  if (latest) latest->WaitUntilHandedOff(limitForDisk, limit);
  // A recording makes its end-of-stream calls itself.
  if (!wasRecording) host->ReportEndOfRecord(channel, HostCallbacks::EndOfBytes::OfNothing);
  return latest;
}

void RecordChannels::EndRecord(uint32_t channel, const std::shared_ptr<ChannelRecording>& recording) {
  const std::lock_guard guard(lock);
  // A late call for an old recording finds another pointer here and changes nothing.
  if (channels[channel].current == recording) EndCurrent(channels[channel]);
}

void RecordChannels::EndRunning(uint32_t channel) {
  std::unique_lock guard(lock);
  EndCurrent(channels[channel]);
  guard.unlock();
  // This also reaches a recording that had ended before this call and is still in the list.
  if (const auto latest = LatestEnded(channel)) latest->GiveWay();
}

// Copies are stopped last, because they still get what the encoders of their sources hold.
void RecordChannels::StopAllRecords(bool sparesKept, std::chrono::milliseconds limitForDisk) {
  const auto end = std::chrono::steady_clock::now() + limitForDisk; // for all together
  // Each stop gets what is left of the common time: if the first uses 2 of 5 seconds, the next may
  // wait for 3.
  const auto stop = [&](uint32_t channel) { StopRecord(channel, platform::TimeUntil(end)); };
  std::vector<uint32_t> copies;
  for (uint32_t channel = 0; channel < RecordChannelCount; ++channel) {
    const auto recording = Current(channel);
    if (recording && sparesKept && recording->Plan().flags & ORVA_CHANNEL_KEEP) continue;
    // Idle channels are stopped as well. StopRecord then makes their end-of-stream calls and,
    // outside a callback, waits for an earlier recording that is still finishing.
    if (recording && recording->IsCopy())
      copies.push_back(channel);
    else
      stop(channel);
  }
  std::ranges::for_each(copies, stop);
}

void RecordChannels::WaitForFiles() {
  for (Channel& channel : channels) {
    std::unique_lock guard(lock);
    // The list is taken out under the lock and waited for without it, so other threads can go on
    // using the channels. Current recordings are not in it and have to be stopped first.
    const auto finishing = std::exchange(channel.finishing, {});
    guard.unlock();
    for (const auto& recording : finishing) recording->WaitUntilReported();
  }
}

// ---- Samples

// The channels encode the one frame side by side, the first of them on this thread, so nobody needs a copy of it. The
// host's callbacks come afterwards, in the order of the channels and on this thread. The price is that the slowest
// channel holds up all others.
void RecordChannels::RecordVideoFrame(uint64_t run, const SourceFrame& frame, double shape, Steering steering) {
  // The visits that took the frame are packed at the front: if channels 0 and 3 take it, they are
  // visits 0 and 1. A refused visit is reset at once and its place is used again. The others last
  // until the function returns, so they span encoding and delivery.
  std::array<std::optional<ChannelRecording::Visit>, RecordChannelCount> visits;
  size_t count = 0;
  for (uint32_t channel = 0; channel < RecordChannelCount; ++channel) {
    auto recording = steering.Skips(channel) ? nullptr : Current(channel);
    if (!recording) continue;
    const ChannelRecording::Visit& visit = visits[count].emplace(std::move(recording));
    if (visit && visit->TakeFrame(run, frame, shape, steering.WantsKeyFrame(channel)))
      ++count;
    else
      visits[count].reset();
  }
  if (!count) return;
  const auto encoding = std::span(visits).first(count);
  // The others must begin before the first one encodes on this thread, or the channels would
  // encode one after another.
  for (const auto& visit : encoding.subspan(1)) (*visit)->BeginEncoding();
  (*encoding[0])->EncodeFrame();
  // This goes through all channels before the first delivery, so that a host callback runs when
  // none of them is still encoding the frame.
  for (const auto& visit : encoding) (*visit)->EndEncoding();
  for (const auto& visit : encoding) (*visit)->DeliverFrame();
}

void RecordChannels::RecordAudioBlock(uint64_t run, const EngineSample& block, const PcmFormat& format,
                                      Steering steering) {
  for (uint32_t channel = 0; channel < RecordChannelCount; ++channel) {
    auto recording = steering.Skips(channel) ? nullptr : Current(channel);
    if (!recording) continue;
    // Unlike video, audio is taken by one channel after the other, each within its own visit.
    if (const ChannelRecording::Visit visit(std::move(recording)); visit) visit->TakeAudio(run, block, format);
  }
}

// Channels 2 and 3 of a card with an encoder record the same streams as channels 0 and 1, until they get other
// settings.
bool RecordChannels::TakeOnBoardVideo(uint32_t stream, uint64_t run, const EngineSample& sample) {
  bool wantsKeyFrame = false;
  for (uint32_t channel = stream; channel < RecordChannelCount; channel += StreamCount) {
    auto recording = Current(channel);
    if (!recording) continue;
    const ChannelRecording::Visit visit(std::move(recording));
    // There is no early return, because each channel must get the sample. One request is enough
    // for both, as they share the card's stream: stream 1 serves channels 1 and 3.
    if (visit && visit->TakeOnBoardVideo(run, sample)) wantsKeyFrame = true;
  }
  return wantsKeyFrame;
}

} // namespace orva::device
