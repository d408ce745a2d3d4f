// From the handles of devices and clone views to the objects behind them. Safe from any thread.
#pragma once

#include "core/api/locator.h"

namespace orva::device {

class CAVManager;
class CAVManagerClone;

// A clone view stands for its device. Null for any other handle, and once the device is destroyed.
std::shared_ptr<CAVManager> FindDevice(void* handle);
inline Locator<CAVManager> DeviceOf(void* handle) { return {FindDevice(handle), {.handle = handle}}; }

} // namespace orva::device
