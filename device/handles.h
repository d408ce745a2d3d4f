// From the handles that hosts hold to the objects behind them. Whoever works on a device holds a reference to it, so a
// destroy on another thread or inside a callback never frees what is in use. Safe from any thread.
#pragma once

#include "core/overlay.h"

#include <memory>

namespace orva::device {

class CAVManager;
class CAVManagerClone;

// The common head of devices and clone views; its address is the handle.
class CAVManagerBase {
 public:
  enum class Kind : uint32_t { Device, Clone };
  explicit CAVManagerBase(Kind kind) : kind(kind) {}
  virtual ~CAVManagerBase() = default;
  CAVManagerBase(const CAVManagerBase&) = delete;
  CAVManagerBase& operator=(const CAVManagerBase&) = delete;

  virtual void Destroy() = 0; // the host has given it up; it is freed when nobody works on it any more
  void* Handle() { return this; }
  const Kind kind;
};

void AddHandle(std::shared_ptr<CAVManagerBase> object);
std::shared_ptr<CAVManagerBase> RemoveHandle(void* handle);

// Null for a handle that is none, or no longer one.
std::shared_ptr<CAVManagerClone> FindClone(void* handle);
std::shared_ptr<CAVManager> FindDevice(void* handle); // a clone view stands for its device

} // namespace orva::device

namespace orva {
// The overlay engine of a device, or of a clone view's device; null for any other handle.
std::shared_ptr<CAVAlphaBlender> FindDeviceOverlay(void* handle);
} // namespace orva
