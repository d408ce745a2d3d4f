// The exports of this module share these helpers.
#pragma once

#include "core/api/export.h"
#include "device/device.h"
#include "device/hardware/properties.h"

namespace orva::device {

// The export works on the device behind the handle. The handle of a clone view leads to its device.
template <class Body>
Status OnDevice(void* handle, Body body) {
  return Export(DeviceOf(handle), body);
}

// The export works on something that a device and a clone view each have.
template <class DeviceBody, class CloneBody>
Status OnDeviceOrClone(void* handle, DeviceBody onDevice, CloneBody onClone) {
  const auto clone = Locate<CAVManagerClone>(handle);
  return clone ? Export(clone, onClone) : OnDevice(handle, onDevice);
}

} // namespace orva::device
