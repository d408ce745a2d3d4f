#include "files/camera/virtual_camera.h"

#include "core/api/export.h"
#include "core/audio/audio_mixer.h"
#include "core/feed/frame_fitter.h"
#include "core/frame_checks.h"
#include "core/runtime/clock.h"
#include "core/view/owned_component.h"
#include "engine/api/codec.h"
#include "engine/api/virtual_camera.h"
#include "engine/component_names.h"
#include "files/camera/ring.h"
#include "primitives/prim.h"

#include <utility>

namespace orva {
namespace {

using camera::Ring;

constexpr uint32_t Stages[] = {0, 1, 2};

bool IsCameraFormat(const FrameFormat& format) {
  constexpr uint32_t yuv[] = {color::Yv12, color::I420, color::Nv12, color::Yuy2, color::Uyvy};
  if (!IsPackedRgb(format.colorSpace) && !std::ranges::count(yuv, format.colorSpace))
    return Reject("a camera has packed RGB, YV12, I420, NV12, YUY2 or UYVY, not color space %08X", format.colorSpace);
  return CheckFrameFormat(format.colorSpace, format.width, format.height);
}

void SwapRedAndBlue(const PackedFrame& frame) {
  constexpr int order[] = {2, 1, 0, 3};
  const auto& swap = frame.colorSpace == color::Rgb24 ? PrimSwapChannels8uC3I : PrimSwapChannels8uC4I;
  swap(frame.data, int(frame.Length() / frame.height), int(frame.width), int(frame.height), order);
}

struct Timestamp {
  int64_t onHostClock, sinceBase;
};

Status NotRunning(const char* stream) { return Fail(status::NotUsable, "the camera is not started with %s", stream); }

bool IsCameraFormat(const PcmFormat& format) {
  return format.IsValid() || Reject("%u channels of %u bits at %u Hz are no PCM format", format.channels,
                                    format.bitsPerSample, format.sampleRate);
}

struct Workspace {
  FrameFitter fitter;
  FrameBuffer buffer;
};

} // namespace

struct CAVVirtualCamera::Run {
  explicit Run(const Formats& formats) : formats(formats), mixer(formats.audio) {}

  camera::SlotHeader Header() const {
    const FrameFormat& f = formats.video;
    const ColorSpaceLayout* layout = f.width && f.height ? FindColorSpace(f.colorSpace) : nullptr;
    return {.colorSpace = f.colorSpace,
            .width = f.width,
            .height = f.height,
            .bitsPerPixel = layout ? layout->bitsPerPixel : 0,
            .frameRate = f.frameRate,
            .frameNumber = video.Count(),
            .videoTime = video.Time(),
            .videoCapacity = uint32_t(FrameBytes(f.colorSpace, f.width, f.height)),
            .channels = formats.audio.channels,
            .bitsPerSample = formats.audio.bitsPerSample,
            .sampleRate = formats.audio.sampleRate,
            .blockNumber = audio.Count(),
            .audioTime = audio.Time(),
            .audioCapacity = BytesPerSecond(formats.audio),
            .length = 0,
            .holdsData = 0};
  }

  // The time is taken before any work on the data. If the first write set the base, audio could overtake the frame that
  // is being converted, and give it a time below 0.
  Timestamp Stamp(double seconds) {
    const std::lock_guard guard(timeLock);
    int64_t time = SecondsToTicks(seconds);
    if (!time) time = int64_t(ORVA_QUERY_SYSTEM_TIME());
    if (!timeBase) timeBase = time;
    return {time, time - timeBase};
  }

  void Write(Ring& ring, std::span<const uint8_t> data, int64_t time) {
    ring.Write(data, time, [this] { return Header(); });
  }

  // A slot holds one second of audio, so a longer block takes several.
  void WriteAudio(PcmBytes pcm, int64_t time) {
    LUMSDK_CODEC_DECODE(microphone, pcm.data(), uint32_t(pcm.size()), 1);
    const size_t second = BytesPerSecond(formats.audio);
    for (size_t done = 0; done < pcm.size(); done += second, time += TicksPerSecond)
      Write(audio, pcm.subspan(done, std::min(second, pcm.size() - done)), time);
  }

  // A feeding thread takes the workspace out while it uses it. A second thread at the same time makes its own.
  std::unique_ptr<Workspace> SwapWorkspace(std::unique_ptr<Workspace> other) {
    const std::lock_guard guard(workspaceLock);
    return std::exchange(workspace, std::move(other));
  }

  const Formats formats;
  Ring video{Ring::Video}, audio{Ring::Audio};
  // It closes before the rings: while they are open, no other run of this camera begins.
  OwnedComponent device, microphone;

  std::mutex timeLock;  // It guards the next member.
  int64_t timeBase = 0; // time of the first data of either stream

  std::mutex workspaceLock; // It guards the next member.
  std::unique_ptr<Workspace> workspace;

  std::mutex audioLock; // It guards the members below.
  PcmConverter converter;
  AudioMixer mixer;
};

// ---- Properties, start and stop

Status CAVVirtualCamera::SetVideoProperty(const FrameFormat& format) {
  const std::lock_guard guard(lock);
  formats.video = format;
  if (!IsCameraFormat(format)) return status::InvalidArgument;
  return format.frameRate != 0 ? status::Success : Fail(status::InvalidArgument, "the frame rate is 0");
}

Status CAVVirtualCamera::SetAudioProperty(const PcmFormat& format) {
  const std::lock_guard guard(lock);
  formats.audio = format;
  return SuccessIf(IsCameraFormat(format), status::InvalidArgument);
}

CAVVirtualCamera::Formats CAVVirtualCamera::GetFormats() const {
  const std::lock_guard guard(lock);
  return formats;
}

Status CAVVirtualCamera::Start() {
  const Formats wanted = GetFormats();
  const bool hasVideo = wanted.video.width && wanted.video.height, hasAudio = wanted.audio.IsSet();
  snapshots.SetOwner(weak_from_this());
  std::unique_lock guard(lock);
  run.reset(); // Its rings would be in the way of the new ones.
  guard.unlock();
  snapshots.Clear();
  if ((hasVideo && !IsCameraFormat(wanted.video)) || (hasAudio && !IsCameraFormat(wanted.audio)))
    return status::InvalidArgument;
  const auto next = std::make_shared<Run>(wanted);
  const camera::SlotHeader empty = next->Header();
  if ((hasVideo && !next->video.Open(number, empty.videoCapacity, empty)) ||
      (hasAudio && !next->audio.Open(number, empty.audioCapacity, empty))) {
    if (next->video.IsTaken() || next->audio.IsTaken())
      return Fail(status::NotUsable, "another camera with number %u is running", number);
    return Fail(status::NoMemory, "the shared memory of camera %u can't be created", number);
  }
  const VirtualCameraRecord record = {wanted.video, wanted.audio};
  if (hasVideo) next->device = {VirtualCameraName, number, record};
  if (hasAudio) next->microphone = {VirtualMicrophoneName, number, record};
  guard.lock();
  run = next;
  return status::Success;
}

void CAVVirtualCamera::Destroy() {
  {
    const std::lock_guard guard(lock);
    run.reset();
    formats = {};
  }
  snapshots.Clear();
  snapshots.WaitForServed();
}

std::shared_ptr<CAVVirtualCamera::Run> CAVVirtualCamera::VideoRun() const {
  const std::lock_guard guard(lock);
  return run && run->video.IsOpen() ? run : nullptr;
}

std::shared_ptr<CAVVirtualCamera::Run> CAVVirtualCamera::AudioRun() const {
  const std::lock_guard guard(lock);
  return run && run->audio.IsOpen() ? run : nullptr;
}

// ---- Video

bool CAVVirtualCamera::HasOverlays() const {
  return std::ranges::any_of(Stages, [this](uint32_t stage) { return HasActiveObjects(stage); });
}

// The overlay engine takes every RGB frame for blue first.
void CAVVirtualCamera::BlendOverlays(const PackedFrame& frame, double time) {
  const bool isRedFirst = BlueFirst(frame.colorSpace) != frame.colorSpace;
  if (isRedFirst) SwapRedAndBlue(frame);
  for (const uint32_t stage : Stages) Blend(frame, stage, time);
  if (isRedFirst) SwapRedAndBlue(frame);
}

Status CAVVirtualCamera::SetVideoUncompressionBuffer(const FedFrame& fed, double seconds) {
  const uint64_t snapshotRun = snapshots.Run();
  const std::shared_ptr<Run> current = VideoRun();
  if (!current) return NotRunning("video");
  CheckedFrame source;
  if (!CheckFedFrame(fed, &source)) return status::InvalidArgument;
  const Timestamp time = current->Stamp(seconds);
  const FrameFormat& format = current->formats.video;
  PackedFrame frame = {format.colorSpace, format.width, format.height, const_cast<uint8_t*>(fed.data)};
  const bool isReady = source.IsPlain() && fed.colorSpace == format.colorSpace && source.planes.width == format.width &&
                       source.planes.height == format.height && fed.length == frame.Length();
  std::unique_ptr<Workspace> work;
  if (!isReady || HasOverlays()) {
    if (!(work = current->SwapWorkspace(nullptr))) work = std::make_unique<Workspace>();
    frame = work->buffer.Hold(format.colorSpace, format.width, format.height);
    // From RGB to RGB the rows keep their order in memory, as they do for a frame that needs no conversion.
    const FrameView target = IsPackedRgb(fed.colorSpace)
                                 ? PlanesInMemory(frame.colorSpace, frame.width, frame.height, frame.data)
                                 : frame.Planes();
    if (!work->fitter.Fit(source, target))
      return Fail(status::Failed, "color space %08X can't be converted to %08X", fed.colorSpace, frame.colorSpace);
    if (HasOverlays()) BlendOverlays(frame, TicksToSeconds(time.onHostClock));
  }
  snapshots.Serve(snapshotRun, frame);
  current->Write(current->video, {frame.data, frame.Length()}, time.sinceBase);
  LUMSDK_CODEC_DECODE(current->device, frame.data, frame.Length(), 1);
  if (work) current->SwapWorkspace(std::move(work));
  return status::Success;
}

// Unlike other sources, a camera serves all requests with its next frame, also those that nobody waits for.
Status CAVVirtualCamera::Snapshot(SnapshotJob job) {
  job.run = snapshots.Run();
  if (std::exchange(job.oneAFrame, false)) job.waitMilliseconds = 0;
  return VideoRun() ? snapshots.Order(job) : NotRunning("video");
}

// ---- Audio

Status CAVVirtualCamera::SetAudioUncompressionBuffer(const PcmFormat* format, PcmBytes pcm, double seconds) {
  const std::shared_ptr<Run> current = AudioRun();
  if (!current) return NotRunning("audio");
  if (!CheckFedPcm(pcm, format)) return status::InvalidArgument;
  const PcmFormat& own = current->formats.audio;
  const std::lock_guard guard(current->audioLock);
  if (const Status failure = current->converter.Convert(&pcm, format ? *format : own, own)) return failure;
  current->WriteAudio(pcm, current->Stamp(seconds).sinceBase);
  return status::Success;
}

Status CAVVirtualCamera::SetAudioMxMixingUncompressionBuffer(uint32_t input, const PcmFormat* format, PcmBytes pcm) {
  const std::shared_ptr<Run> current = AudioRun();
  if (!current) return NotRunning("audio");
  if (!CheckFedPcm(pcm, format) || !IsBelow("the mixer input", input, AudioMixer::Inputs))
    return status::InvalidArgument;
  const std::lock_guard guard(current->audioLock);
  return current->mixer.Add(input, pcm, format ? *format : current->formats.audio);
}

Status CAVVirtualCamera::SetAudioMxUncompressionBuffer(double seconds) {
  const std::shared_ptr<Run> current = AudioRun();
  if (!current) return NotRunning("audio");
  const std::lock_guard guard(current->audioLock);
  current->WriteAudio(current->mixer.Mix(), current->Stamp(seconds).sinceBase);
  return status::Success;
}

} // namespace orva
