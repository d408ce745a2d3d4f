#include "device/record/channel_recording.h"

#include "core/runtime/log.h"
#include "core/api/status.h"
#include "core/runtime/background.h"

#include <algorithm>

namespace orva::device {
namespace {

std::atomic<uint64_t> recordsStarted = 0;

double Seconds(uint64_t time) { return double(time) / Stamp::Second; }

} // namespace

Recording::Recording(std::shared_ptr<HostCallbacks> host, uint32_t channel, const RecordPlan& plan)
    : host(host),
      channel(channel),
      serial(++recordsStarted),
      plan(plan),
      timeline(plan.format.frameRate, plan.format.width != 0),
      files(host, channel),
      audioEncoding(encoder, plan.Audio(), *this, channel) {}

// ---- Start and control

uint32_t Recording::Open(const RecordRequest& request) {
  if (!IsCopy()) files.CheckNames(request, &plan);
  if (!IsCopy() && plan.flags & ORVA_RECORD_ENCODE && !OpenEncoder()) return status::NoEncoder;
  if (!files.Open(request, plan)) return status::NoWriter;
  if (!request.waitsForGroup && !(plan.flags & ORVA_CHANNEL_START_PAUSED)) timeline.Arm();
  return status::Success;
}

bool Recording::OpenEncoder() {
  const CAVBaseS::StreamFormat& format = plan.format;
  encoder.colorSpace = format.colorSpace;
  encoder.width = format.width;
  encoder.height = format.height;
  encoder.interleaved = format.interleaved;
  encoder.frameRate = format.frameRate;
  encoder.channels = format.channels;
  encoder.bitsPerSample = format.bitsPerSample;
  encoder.sampleRate = format.sampleRate;
  encoder.pacingThreshold = plan.sourceRate;
  encoder.pacingStep = std::min(plan.encoder.targetFrameRate, plan.sourceRate);
  encoder.pacingCounter = encoder.pacingThreshold - encoder.pacingStep; // the first frame is taken
  encoder.SetVideoPropertyEx(plan.encoder, nullptr, nullptr);
  encoder.SetAudioPropertyEx(0, 0, 0, plan.audioFormat, plan.audioBitRate);
  return encoder.CreateEx(plan.colorMetadata ? plan.colorMetadata->data() : nullptr, 0, 0) && encoder.Run();
}

void Recording::AddCopy(std::shared_ptr<Recording> copy) {
  const std::lock_guard guard(lock);
  copies[copy->channel] = copy;
  copyWantsKeyFrame = true;
}

void Recording::Arm(uint64_t now) {
  files.SetStartReference(now);
  timeline.Arm();
}

void Recording::Resume(uint64_t now) {
  if (plan.flags & ORVA_CHANNEL_START_PAUSED && !timeline.IsArmed()) return Arm(now);
  timeline.Resume(now);
}

void Recording::WriteMetadata(const uint8_t* data, uint32_t length, uint64_t time, uint32_t type) {
  if (timeline.IsArmed()) files.WriteMetadata(data, length, time - std::min(time, timeline.PausedTotal()), type);
}

void Recording::SetDynamicProperties(const EncoderSettings& values) {
  encoder.SetVideoDynamicPropertyEx(values.mode, values.quality, values.bitRate, values.gop);
}

// ---- Video

bool Recording::TakeFrame(uint64_t run, const SourceFrame& frame, bool makeKeyFrame) {
  if (plan.IsOnBoard() || IsCopy()) return false;
  const auto place = timeline.PlaceVideo({run, frame.time}, true).place;
  if (!place) return false;
  job = {.frame = {.data = frame.data, .colorSpace = frame.colorSpace, .width = frame.width, .height = frame.height},
         .time = place->time,
         .makeKeyFrame = copyWantsKeyFrame.exchange(false) || makeKeyFrame || place->isFirst,
         .result = {}};
  job.frame.isFromRgb = plan.isFromRgb;
  if (CropFits(plan.encoder, {frame.width, frame.height})) { // it may not, once the format has changed
    job.frame.cropX = plan.encoder.cropX;
    job.frame.cropY = plan.encoder.cropY;
    job.frame.cropWidth = plan.encoder.cropWidth;
    job.frame.cropHeight = plan.encoder.cropHeight;
  }
  return true;
}

void Recording::BeginEncoding() try {
  if (!sideThread) sideThread.emplace("orva-channel", [this] { EncodeFrame(); });
  sideThread->Begin();
} catch (const std::exception&) {
  EncodeFrame(); // no thread available: the channels encode one after the other
}

// Nothing may be thrown here: other channels are still reading the frame.
void Recording::EncodeFrame() noexcept try {
  job.isEncoded = job.frame.width && encoder.EncodeVideo(job.frame, job.time, job.makeKeyFrame, &job.result);
} catch (const std::exception&) {
  job.isEncoded = false;
}

void Recording::EndEncoding() {
  if (sideThread) sideThread->Wait();
}

void Recording::WriteFrame() {
  if (job.isEncoded)
    DeliverVideo(job.result);
  else
    files.ReportFailure(ORVA_RECORD_FAIL_VIDEO_ENCODER);
}

bool Recording::WriteOnBoardVideo(uint64_t run, const EngineSample& sample) {
  if (!plan.IsOnBoard() || IsCopy() || !sample.length) return false;
  const auto [place, wantsKeyFrame] = timeline.PlaceVideo({run, sample.time}, sample.keyFrame & 1);
  if (place) DeliverVideo({sample.data, sample.length, sample.keyFrame & 1, place->time, place->time});
  return copyWantsKeyFrame.exchange(false) || wantsKeyFrame;
}

void Recording::DeliverVideo(const Packet& sample) {
  if (!sample.length || host->Call(host->channels[channel].video, channel, Seconds(sample.presentationTime),
                                   sample.data, sample.length, sample.keyFrame))
    return;
  files.WriteVideo(sample);
  ForEachCopy([&](const Visit& copy) {
    if (copy->CopyVideo(serial, sample)) copyWantsKeyFrame = true;
  });
}

// ---- Audio

void Recording::WriteAudio(uint64_t run, const EngineSample& block, const PcmFormat& format) {
  if (IsCopy() || !plan.Audio().IsSet()) return;
  const auto place = timeline.PlaceAudio({run, block.time}, double(block.length) / BytesPerSecond(format));
  if (!place) return;
  PcmBytes pcm(block.data, block.length);
  if (converter.Convert(&pcm, format, plan.Audio()) != status::Success) return OnAudioFailure(); // for kept recordings
  audioEncoding.Encode(pcm, {.time = place->time, .stretch = place->stretch});
}

void Recording::WriteEncodedAudio(const Packet& sample, const Stamp&) {
  if (host->Call(host->channels[channel].audio, channel, Seconds(sample.presentationTime), sample.data, sample.length))
    return;
  files.WriteAudio(sample);
  ForEachCopy([&](const Visit& copy) { copy->CopyAudio(serial, sample); });
}

// ---- Fail-safe copies. To a copy each source recording is a run of its own, so its file goes on when the source is
// restarted.

template <class Write>
void Recording::ForEachCopy(Write write) {
  std::unique_lock guard(lock);
  const Copies now = copies;
  guard.unlock();
  for (const auto& copy : now) {
    if (!copy) continue;
    if (const Visit visit(copy); visit) write(visit);
  }
}

bool Recording::CopyVideo(uint64_t source, Packet sample) {
  const uint64_t shownLater = sample.presentationTime - sample.decodeTime;
  const auto [place, wantsKeyFrame] =
      timeline.PlaceVideo({source, Seconds(sample.decodeTime)}, sample.keyFrame, Seconds(shownLater));
  if (!place) return wantsKeyFrame;
  sample.presentationTime = place->time + shownLater;
  sample.decodeTime = place->time;
  files.WriteVideo(sample);
  return false;
}

void Recording::CopyAudio(uint64_t source, Packet sample) {
  constexpr double UsualBlockSeconds = 0.025; // only counts where the copy goes on with another source
  const auto place = timeline.PlaceAudio({source, Seconds(sample.presentationTime)}, UsualBlockSeconds);
  if (!place) return;
  sample.presentationTime = place->time;
  files.WriteAudio(sample);
}

// ---- End

void Recording::End() {
  samples.Close();
  RunInBackground([self = shared_from_this()] { self->Finish(); });
}

// The files are closed even when draining the encoder fails.
void Recording::DrainEncoder() noexcept try {
  for (Packet sample; encoder.HasVideo() && encoder.DrainVideo(&sample);) DeliverVideo(sample);
  audioEncoding.Drain();
} catch (const std::exception& error) {
  WriteLog("Recording::DrainEncoder() FAIL!! %s", error.what());
}

void Recording::Finish() {
  const CallbackScope finishing(this);
  samples.WaitForOthers(WithoutLimit);
  sideThread.reset();
  DrainEncoder();
  encoder.Destroy(true);

  const auto closes = files.Close();
  for (const auto& close : closes) CAVFileWriter::WaitForClose(close, true, 0); // for the last bytes to the host
  files.ReportEnd();
  Reach(Stage::HandedOff);
  for (const auto& close : closes)
    if (close && close->WaitForStatus(NoTimeLimit) == status::Failed) hasFailed = true;
  Reach(Stage::Reported);
}

void Recording::Reach(Stage next) {
  const std::lock_guard guard(lock);
  stage = next;
  changed.notify_all();
}

bool Recording::IsInside() const { return samples.IsInside() || files.IsReporting() || CallbackScope::IsInside(this); }

bool Recording::WaitFor(Stage wanted, std::chrono::milliseconds limit) {
  std::unique_lock guard(lock);
  return changed.wait_for(guard, limit, [&] { return stage >= wanted; });
}

bool Recording::WaitPatiently(Stage wanted, std::chrono::milliseconds limit) {
  constexpr std::chrono::milliseconds Glance{100};
  if (IsInside()) return true;
  for (; !WaitFor(wanted, std::min(limit, Glance)); limit -= Glance)
    if (limit <= Glance || host->calls.IsAnotherStuck()) return false;
  return true;
}

// The callbacks of two recordings may each be waiting for the end of the other.
bool Recording::Wait(uint32_t milliseconds) {
  const auto limit = milliseconds == NoTimeLimit ? WithoutLimit : std::chrono::milliseconds(milliseconds);
  if (CallbackScope::IsInsideAny()) return WaitPatiently(Stage::Reported, limit);
  return WaitFor(Stage::Reported, limit);
}

bool Recording::IsReported() { return WaitFor(Stage::Reported, {}); }

} // namespace orva::device
