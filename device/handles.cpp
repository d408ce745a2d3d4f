#include "device/handles.h"

#include "core/runtime/background.h"
#include "core/runtime/services.h"
#include "device/device.h"

namespace orva::device {
namespace {

void CloseDevicesAtUnload() {
  for (const auto& device : Handles<CAVManager>().All())
    if (Handles<CAVManager>().Remove(device->Handle())) device->Abandon();
}
const LoadStep closeAtUnload(UnloadWaitOrder - 1, nullptr, CloseDevicesAtUnload);

} // namespace

std::shared_ptr<CAVManager> FindDevice(void* handle) {
  if (auto device = Handles<CAVManager>().Find(handle)) return device;
  const auto clone = Handles<CAVManagerClone>().Find(handle);
  const auto parent = clone ? clone->Parent() : nullptr;
  // The device may already be closing, and is then no longer found.
  return parent ? Handles<CAVManager>().Find(parent->Handle()) : nullptr;
}

} // namespace orva::device
