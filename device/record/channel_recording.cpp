#include "device/record/channel_recording.h"

#include "core/api/failure.h"
#include "core/api/status.h"
#include "core/runtime/clock.h"
#include "core/runtime/configuration.h"
#include "core/runtime/log.h"
#include "engine/api/shapes.h"
#include "include/orva/device_recording.h"
#include "include/orva/media.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace orva::device {
namespace {

// A stop inside these callbacks must not wait for `recording`, which lasts until they have returned.
FileSink::Callbacks FileCallbacks(const std::shared_ptr<HostCallbacks>& host, uint32_t channel, const void* recording) {
  const auto done = [=](const char* fileName) {
    const CallbackScope reporting(recording);
    host->CallEvenWhenClosed(host->channels[channel].done, channel, fileName);
  };
  const auto failure = [=](const char* fileName, uint32_t code) {
    const CallbackScope reporting(recording);
    host->Call(host->channels[channel].fail, channel, fileName, code);
  };
  const auto lost = [=](const char* fileName) {
    const CallbackScope reporting(recording);
    host->CallEvenWhenClosed(host->channels[channel].fail, channel, fileName, uint32_t(ORVA_RECORD_FAIL_WRITE));
  };
  return {done, failure, lost};
}

} // namespace

ChannelRecording::ChannelRecording(std::shared_ptr<HostCallbacks> host, uint32_t channel, const RecordPlan& plan,
                                   std::weak_ptr<StagedRecording> earlier)
    : StagedRecording(FileCallbacks(host, channel, static_cast<StagedRecording*>(this)), std::move(earlier)),
      host(host),
      channel(channel),
      plan(plan),
      timeline(plan.format.frameRate, plan.format.width != 0),
      audioEncoding(
          encoder, plan.Audio(), *this, channel,
          plan.flags & ORVA_RECORD_AUDIO_IDEAL_TIME ? AudioEncoding::Gaps::ArePauses : AudioEncoding::Gaps::MayBeStalls,
          !(plan.flags & ORVA_RECORD_AUDIO_IDEAL_TIME) && (plan.format.width || plan.audioFormat != audio::Pcm)) {}

// ---- Start and control

MediaCallback ChannelRecording::MediaCallbackFor(const FileTarget& target) const {
  if (!host->channels[channel].media.IsSet()) return nullptr;
  // The device doesn't finish the group's file, so the device's end also ends the file's bytes for the host.
  if (target.group.writer)
    return [host = host, channel = channel](double time, uint8_t* data, uint32_t length) {
      host->Call(host->channels[channel].media, channel, time, data, length);
    };
  return [host = host, channel = channel](double time, uint8_t* data, uint32_t length) {
    host->CallEvenWhenClosed(host->channels[channel].media, channel, time, data, length);
  };
}

Status ChannelRecording::Open(const FileTarget& target) {
  const MediaCallback media = MediaCallbackFor(target);
  if (!(plan.flags & ORVA_RECORD_FILE) && !target.file.name.empty() && !media)
    WriteLog("\"%s\" is not written, because the start had no flag ORVA_RECORD_FILE", target.file.name);
  if (!IsCopy() && plan.flags & ORVA_RECORD_ENCODE) {
    if (plan.flags & ORVA_RECORD_FILE || media)
      plan.audioFormat = FileSink::FitAudioFormat(target, plan.encoder.format, plan.audioFormat);
    if (!OpenEncoder())
      return Fail(status::NoEncoder, "no encoder of type %u takes video format %u at %u x %u and audio format %u",
                  plan.encoder.type, plan.encoder.format, plan.format.width, plan.format.height, plan.audioFormat);
  }
  const FileStreams streams = {
      .flags = plan.flags, .format = plan.format, .videoFormat = plan.encoder.format, .audioFormat = plan.audioFormat};
  if (!OpenFiles(target, streams, media))
    return Fail(status::NoWriter, "the file \"%s\" can't be created", target.file.name);
  return status::Success;
}

Status ChannelRecording::Begin(const FileTarget& target) {
  if (!files.WaitUntilOpen(target.fileLimit))
    return Fail(status::NoWriter, "the file \"%s\" can't be created", target.file.name);
  if (!target.groupClock && !(plan.flags & ORVA_CHANNEL_START_PAUSED)) timeline.Arm();
  return status::Success;
}

void ChannelRecording::Drop() {
  samples.Close();
  samples.WaitForOthers(WithoutLimit);
}

bool ChannelRecording::OpenEncoder() {
  const uint32_t outputRate = std::min(plan.encoder.targetFrameRate, plan.sourceRate);
  const uint32_t creditForFirstFrame = plan.sourceRate - outputRate;
  const bool isOpen = encoder.Create({.format = plan.format,
                                      .settings = plan.encoder,
                                      .audio = {plan.audioFormat, plan.audioBitRate},
                                      .colorMetadata = plan.colorMetadata,
                                      .pacing = {plan.sourceRate, outputRate, creditForFirstFrame}});
  if (!isOpen) return false;
  encoder.Run();
  return true;
}

void ChannelRecording::Arm(uint64_t now) {
  if (configuration.usesWallClock)
    files.SetStartReference(now);
  else
    start = now;
  timeline.Arm();
}

// Unless it goes by the media clock, a device counts from its run, and its first sample shows when the start was by
// that count. Its packet would show it too late, since an encoder may hold it for a second.
void ChannelRecording::SetStart(uint64_t placed) {
  const uint64_t started = start;
  if (!started) return;
  files.SetStartReference(placed - (ORVA_QUERY_SYSTEM_TIME() - started));
  start = 0;
}

void ChannelRecording::Resume(uint64_t now) {
  if (plan.flags & ORVA_CHANNEL_START_PAUSED && !timeline.IsArmed()) return Arm(now);
  timeline.Resume(now);
}

void ChannelRecording::TakeMetadata(const uint8_t* data, uint32_t length, uint64_t time) {
  if (timeline.IsArmed()) files.PutMetadata({data, length}, time - std::min(time, timeline.PausedTotal()));
}

void ChannelRecording::SetDynamicProperties(const EncoderSettings& values) {
  // These values need no check, since the channel's settings have accepted them.
  (void)encoder.SetVideoDynamicPropertyEx(values.mode, values.quality, values.bitRate, values.gop);
}

// ---- Video

bool ChannelRecording::TakeFrame(uint64_t run, const SourceFrame& frame, double shape, bool makeKeyFrame) {
  if (plan.IsOnBoard() || IsCopy()) return false;
  const auto place = timeline.PlaceVideo({run, frame.time}, true).place;
  if (!place) return false;
  SetStart(place->time);
  // The source doesn't tell of frames that came while this thread was busy, but they leave a gap in its times.
  const double periods = (frame.time - latestFrame) * plan.sourceRate;
  if (!place->isFirst && periods > 1.5) {
    const uint64_t missed = uint64_t(std::llround(periods)) - 1;
    missedFrames += missed;
    encoder.NoteMissedFrames(missed);
  }
  latestFrame = frame.time;
  job = {.frame = frame.width ? frame.Packed().Planes() : FrameView(),
         .shape = 0,
         .stamp = {.time = TimeOfFrame(place->time, takenFrames++ + missedFrames), .section = place->section},
         .makeKeyFrame = files.copies.TakeKeyFrameRequest() || makeKeyFrame || place->isFirst,
         .result = {}};
  job.frame.isFromRgb = plan.isFromRgb;
  const Rect crop = encoder.CropInForce();
  if (!crop.IsEmpty() && LiesWithin(crop, frame.width, frame.height)) // it may not, once the format has changed
    job.frame = PartOf(job.frame, OnChromaGrid(frame.colorSpace, crop));
  if (frame.width) job.shape = shape * job.frame.width / frame.width * frame.height / job.frame.height;
  return true;
}

// The host may want the times to follow from the count. The encoder has a lower rate than the source where it leaves
// out frames on purpose.
uint64_t ChannelRecording::TimeOfFrame(uint64_t captured, uint64_t number) {
  const double rate = plan.format.frameRate;
  if (!(plan.flags & ORVA_RECORD_VIDEO_IDEAL_TIME) || !(rate > 0)) return captured;
  if (!firstFrame) firstFrame = captured;
  const EncoderSettings& encoding = plan.encoder;
  if (!plan.IsOnBoard() && encoding.frameSkip)
    number /= encoding.frameSkip + 1;
  else if (!plan.IsOnBoard() && encoding.targetFrameRate && encoding.targetFrameRate < plan.sourceRate)
    number = number * encoding.targetFrameRate / plan.sourceRate;
  return *firstFrame + uint64_t(double(number) / rate * TicksPerSecond);
}

void ChannelRecording::BeginEncoding() try {
  if (!worker.HasStarted()) worker.Start("orva-channel", [this] { EncodeFrame(); });
  worker.Wake();
} catch (const std::exception&) {
  EncodeFrame(); // There is no thread to be had, so the channels encode one after the other.
}

// After a change of the format the frames may have another shape, which they keep between black edges.
FrameView ChannelRecording::InShapeOfRecording() {
  if (AreAlike(job.shape, plan.shape)) return job.frame;
  FrameView frame = fitted.Hold(job.frame.colorSpace, plan.format.width, plan.format.height).Planes();
  frame.isFromRgb = job.frame.isFromRgb;
  const double shape = job.shape / plan.shape * frame.width / frame.height;
  return fitter.FitWithBorders(job.frame, shape, frame) ? frame : FrameView();
}

// An exception must not leave this function, since other channels are still reading the frame.
void ChannelRecording::EncodeFrame() noexcept try {
  job.isEncoded =
      job.frame.width && encoder.EncodeVideo(InShapeOfRecording(), job.stamp.time, job.makeKeyFrame, &job.result);
} catch (const std::exception&) {
  job.isEncoded = false;
}

void ChannelRecording::EndEncoding() { worker.Wait(); }

void ChannelRecording::DeliverFrame() {
  FollowVideo(job.stamp);
  if (job.isEncoded)
    DeliverVideo(job.result);
  else
    ReportFailedFrame();
}

void ChannelRecording::ReportFailedFrame() {
  if (!encoder.HasVideo() && !std::exchange(hasLoggedMissingEncoder, true))
    WriteLog("CH%02d: the device's frames are dropped, because the start had no flag ORVA_RECORD_ENCODE", channel);
  files.OnEncoderFailure(Medium::Video);
}

// Only the log tells the host of these frames.
void ChannelRecording::LogMissedFrames() const {
  if (missedFrames)
    WriteLog(
        "CH%02d: %lld of %lld frames were left out: by the source, or because an earlier one was still being encoded "
        "or was with a callback. Smaller frames, fewer channels or a lower complexity take less time",
        channel, missedFrames, missedFrames + takenFrames);
}

bool ChannelRecording::TakeOnBoardVideo(uint64_t run, const EngineSample& sample) {
  if (!plan.IsOnBoard() || IsCopy() || !sample.length) return false;
  const auto [place, wantsKeyFrame] = timeline.PlaceVideo({run, sample.time}, sample.keyFrame & 1);
  if (place) {
    SetStart(place->time);
    const uint64_t time = TimeOfFrame(place->time, takenFrames++);
    FollowVideo({.time = time, .section = place->section});
    DeliverVideo({sample.data, sample.length, sample.keyFrame & 1, time, time});
  }
  return files.copies.TakeKeyFrameRequest() || wantsKeyFrame;
}

void ChannelRecording::DeliverVideo(const Packet& sample) {
  if (!sample.length || host->Call(host->channels[channel].video, channel, TicksToSeconds(sample.pts), sample.data,
                                   sample.length, sample.keyFrame))
    return;
  files.PutVideo(sample);
}

// ---- Audio

// The first frame of a section may still be on its way when the audio of its time comes.
void ChannelRecording::TakeAudio(uint64_t run, const EngineSample& block, const PcmFormat& format) {
  if (IsCopy() || !plan.Audio().IsSet()) return;
  const std::lock_guard guard(audioLock);
  if (std::exchange(audioRun, run) != run) earlyAudio.Clear(); // its times and its format are those of another run
  pcmFormat = format;
  earlyAudio.Put({block.data, block.length}, uint64_t(SecondsToTicks(block.time)));
  ReleaseAudio();
}

void ChannelRecording::ReleaseAudio() {
  const std::optional<double> start = timeline.SectionStart(audioRun);
  while (const auto block = earlyAudio.TakeBefore(start ? WaitingAudio::Always : 0)) {
    const int64_t lead = LeadOverVideo(int64_t(block->time), SecondsToTicks(start.value_or(0)));
    const PcmBytes pcm = PcmBytes(block->bytes).subspan(std::min(BytesIn(lead, pcmFormat), block->bytes.size()));
    if (pcm.empty()) continue;
    const double time = TicksToSeconds(int64_t(block->time) + lead);
    const auto place = timeline.PlaceAudio({audioRun, time}, double(pcm.size()) / BytesPerSecond(pcmFormat));
    if (place) EncodeAudio(pcm, *place);
  }
}

void ChannelRecording::EncodeAudio(PcmBytes pcm, const SourceTimeline::Place& place) {
  SetStart(place.time);
  // A recording that is kept over a change of the signal may get audio that can't be converted.
  if (converter.Convert(&pcm, pcmFormat, plan.Audio()) != status::Success) return OnAudioFailure();
  const Stamp stamp = {.time = place.time, .section = place.section};
  endedAudio.NoteAudio(stamp, DurationOf(pcm.size(), plan.Audio()));
  audioEncoding.Encode(pcm, stamp);
}

// With counted times nothing may be added to the audio.
void ChannelRecording::FollowVideo(const Stamp& latest) {
  if (plan.flags & ORVA_RECORD_AUDIO_IDEAL_TIME || !endedAudio.TakeEndBefore(latest)) return;
  const std::unique_lock guard(audioLock, std::try_to_lock);
  if (guard) audioEncoding.Flush(); // else the audio has just come back
}

void ChannelRecording::OnEncodedAudio(const Packet& sample, const Stamp&) {
  if (host->Call(host->channels[channel].audio, channel, TicksToSeconds(sample.pts), sample.data, sample.length))
    return;
  files.PutAudio(0, sample);
}

// ---- As a fail-safe copy

bool ChannelRecording::CopyVideo(uint64_t run, Packet packet) {
  const ThreadGate::Scope visit(samples);
  if (!visit) return false;
  const auto [place, wantsKeyFrame] = timeline.RetimeVideo(run, &packet);
  if (place) files.PutVideo(packet);
  return wantsKeyFrame;
}

void ChannelRecording::CopyAudio(uint64_t run, Packet packet) {
  const ThreadGate::Scope visit(samples);
  if (visit && timeline.RetimeAudio(run, &packet)) files.PutAudio(0, packet);
}

// ---- End

void ChannelRecording::Drain() {
  samples.Close();
  samples.WaitForOthers(WithoutLimit);
  worker.Stop();
  LogMissedFrames();
  ReleaseAudio();
  for (Packet sample; encoder.HasVideo() && encoder.DrainVideo(&sample);) DeliverVideo(sample);
  audioEncoding.Drain();
  encoder.Destroy(true);
}

void ChannelRecording::AnnounceEnd(FileSink::MediaRoute route) {
  using End = HostCallbacks::EndOfBytes; // The bytes of a group's file end when the group closes it.
  host->ReportEndOfRecord(channel, route == FileSink::MediaRoute::GroupFile ? End::Later : End::OfOwnFile);
}

} // namespace orva::device
