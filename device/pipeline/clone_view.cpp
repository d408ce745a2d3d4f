/*
 * Opens a display and an audio output for a second view, and decodes the device's frames and audio
 * into them while the view runs. Run, Stop and SetFormat take turns through a lock, whereas Show
 * and Play look only at the running flag. CloneList keeps its own lock during each call to its
 * views, so a removal waits for the feed or format change under way.
 */
#include "device/pipeline/clone_view.h"

#include "core/api/status.h"
#include "core/runtime/log.h"
#include "device/device.h"
#include "engine/api/codec.h"
#include "engine/engine.h"
#include "platform/window.h"

namespace orva::device {

Status CAVManagerClone::Create(uint32_t colorSpace, const ViewWindow& view) {
  // With color space 0 no display is created, so audio isn't tried either and the check below
  // fails with status::End.
  if (colorSpace) display = CreateDisplay(colorSpace, view);
  if (display.IsOpen()) audioOutput = CreateAudioOutput(view.handle);
  if (!audioOutput.IsOpen()) {
    // Audio is tried only after the display has opened, so an open display here means that the
    // audio output failed.
    WriteLog("CAVManagerClone::Create( %s: %08X ) FAIL!!", display.IsOpen() ? "Audio" : "Video", NoComponent);
    return Fail(status::End, "the device has no format yet, or the window or the sound card can't be opened");
  }
  if (view.handle && !platform::IsWindow(view.handle)) {
    WriteLog("CAVManagerClone::Create() FAIL!!");
    return Fail(status::InvalidArgument, "%08X is no window", view.handle);
  }
  settings.Attach({display, audioOutput});
  WriteLog("CAVManagerClone::Create() SUCCESS!!");
  return status::Success;
}

void CAVManagerClone::Destroy() {
  WriteLog("CAVManagerClone::Destroy()");
  // The parent is held weakly. Once the device is gone there is no list to leave, and nothing
  // happens.
  if (const auto device = Parent()) device->clones.RemoveClone(*this);
}

void CAVManagerClone::Run() {
  const std::lock_guard guard(outputLock);
  if (!isRunning) {
    LUMSDK_RUN(display);
    LUMSDK_RUN(audioOutput);
  }
  // The flag is set after both outputs have started, so Show and Play don't feed them earlier.
  isRunning = true;
}

void CAVManagerClone::Stop() {
  const std::lock_guard guard(outputLock);
  // The flag falls before the outputs stop, so that later calls of Show and Play feed nothing.
  isRunning = false;
  LUMSDK_STOP(display);
  LUMSDK_STOP(audioOutput);
}

void CAVManagerClone::SetFormat(const SignalFormat& format, const FrameLayout& frames) {
  const auto& [video, audio] = format;
  const std::lock_guard guard(outputLock);
  // The outputs stand still while their formats change. The flag keeps its value, so it still
  // tells below whether to start them again.
  if (isRunning) {
    LUMSDK_STOP(display);
    LUMSDK_STOP(audioOutput);
  }
  SendFrameFormat(display, frames.colorSpace, frames.size, video.frameRate);
  LUMSDK_SET_FORMAT(audioOutput, audio.channels, audio.bitsPerSample, audio.sampleRate);
  if (isRunning) {
    LUMSDK_RUN(display);
    LUMSDK_RUN(audioOutput);
  }
  WriteLog("CAVManagerClone::SetVideoFormat( %d, %d, %d, %2.3f )", video.size.width, video.size.height,
           video.interlaced, video.frameRate);
  WriteLog("CAVManagerClone::SetAudioFormat( %d, %d, %d )", audio.channels, audio.bitsPerSample, audio.sampleRate);
}

void CAVManagerClone::Show(const SourceFrame& frame) const {
  // The size travels in one number, width in the upper 16 bits and height in the lower: 1920 by
  // 1080 gives 0x07800438. The height must stay below 65536, or it would spill into the width.
  if (isRunning) LUMSDK_CODEC_DECODE(display, frame.data, frame.length, frame.width << 16 | frame.height);
}

void CAVManagerClone::Play(const EngineSample& block) const {
  // Muted audio is dropped here and not kept, so after unmuting the sound goes on with the next
  // block.
  if (isRunning && !settings.GetVolume().IsMuted()) LUMSDK_CODEC_DECODE(audioOutput, block.data, block.length, 1);
}

void CloneList::AddClone(std::shared_ptr<CAVManagerClone> clone) {
  const std::lock_guard guard(lock);
  clones.push_back(std::move(clone));
}

void CloneList::RemoveClone(const CAVManagerClone& clone) {
  const std::lock_guard guard(lock);
  // Views are compared by address, so removing one that is no longer listed changes nothing.
  std::erase_if(clones, [&](const auto& listed) { return listed.get() == &clone; });
}

void CloneList::Clear() {
  const std::lock_guard guard(lock);
  clones.clear();
}

void CloneList::SetFormat(const SignalFormat& format, const FrameLayout& frames) {
  const std::lock_guard guard(lock);
  for (const auto& clone : clones) clone->SetFormat(format, frames);
}

void CloneList::FeedClonesVideo(const SourceFrame& frame) {
  const std::lock_guard guard(lock);
  for (const auto& clone : clones) clone->Show(frame);
}

void CloneList::FeedClonesAudio(const EngineSample& block) {
  const std::lock_guard guard(lock);
  for (const auto& clone : clones) clone->Play(block);
}

} // namespace orva::device
