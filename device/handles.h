// These functions find the object behind the handle of a device or clone view. They are safe from any thread.
#pragma once

#include "core/api/locator.h"

namespace orva::device {

class CAVManager;
class CAVManagerClone;

// The handle of a clone view leads to its device. The result is null for any other handle, and once the device is
// destroyed.
std::shared_ptr<CAVManager> FindDevice(void* handle);
inline Locator<CAVManager> DeviceOf(void* handle) { return {FindDevice(handle), {.handle = handle}}; }

} // namespace orva::device
