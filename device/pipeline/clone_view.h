// A clone view is a second output of a device. It shows the device's frames in another window and plays its audio.
#pragma once

#include "core/api/status.h"
#include "core/view/preview_output.h"
#include "device/handles.h"
#include "device/hardware/card.h"

#include <atomic>
#include <mutex>
#include <vector>

namespace orva::device {

// The host calls a clone view on its own threads, the device's monitor gives it formats, and the engine's threads feed
// it.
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
  OwnedComponent display, audioOutput; // Create sets both, and they don't change afterwards.

  std::mutex outputLock; // It allows one run, stop or format change at a time. Feeding doesn't take it.
  std::atomic<bool> isRunning = false;
};

// CloneList holds the clone views of one device. A view that has been removed is not touched any more. All functions
// are safe from any thread.
class CloneList {
 public:
  void AddClone(std::shared_ptr<CAVManagerClone> clone);
  void RemoveClone(const CAVManagerClone& clone);
  void Clear();

  void SetFormat(const SignalFormat& format, const FrameLayout& frames);
  void FeedClonesVideo(const SourceFrame& frame);
  void FeedClonesAudio(const EngineSample& block);

 private:
  std::mutex lock; // It guards the list, and is taken alone or inside the device lock.
  std::vector<std::shared_ptr<CAVManagerClone>> clones;
};

} // namespace orva::device
