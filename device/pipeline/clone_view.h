// Clone views: second outputs of a device, which show its frames in other windows and play its audio.
#pragma once

#include "core/api/status.h"
#include "core/view/preview_output.h"
#include "core/view/window_hook.h"
#include "device/handles.h"
#include "device/hardware/card.h"

#include <atomic>
#include <mutex>
#include <vector>

namespace orva::device {

// The host calls it on its threads, the device's monitor gives it formats and the engine's threads feed it.
class CAVManagerClone : public HandleObject {
 public:
  explicit CAVManagerClone(std::weak_ptr<CAVManager> parent) : parent(std::move(parent)) {}

  Status Create(uint32_t colorSpace, const ViewWindow& view);
  void Destroy();
  void Run();
  void Stop();
  void SetFormat(const SignalFormat& format, const FrameLayout& frames);
  void Show(const SourceFrame& frame) const;
  void Play(const EngineSample& block) const;

  std::shared_ptr<CAVManager> Parent() const { return parent.lock(); }
  ViewSettings settings;

 private:
  const std::weak_ptr<CAVManager> parent;
  OwnedComponent videoDecoder, audioDecoder; // fixed by Create
  WindowHook windowHook;

  std::mutex decoderLock; // one run, stop or format change at a time; feeding doesn't take it
  std::atomic<bool> isRunning = false;
};

// The clone views of one device. A view that has been removed is not touched any more. Safe from any thread.
class CloneList {
 public:
  void AddClone(std::shared_ptr<CAVManagerClone> clone);
  void RemoveClone(const CAVManagerClone& clone);
  void Clear();

  void SetFormat(const SignalFormat& format, const FrameLayout& frames);
  void FeedClonesVideo(const SourceFrame& frame);
  void FeedClonesAudio(const EngineSample& block);

 private:
  std::mutex lock; // guards the list; alone or inside the device lock
  std::vector<std::shared_ptr<CAVManagerClone>> clones;
};

} // namespace orva::device
