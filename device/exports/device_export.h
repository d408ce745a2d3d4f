// What the exports of this module share.
#pragma once

#include "core/api/export.h"
#include "device/device.h"
#include "device/hardware/properties.h"

namespace orva::device {

// An export on the device behind a handle; a clone view stands for its device.
template <class Body>
Status OnDevice(void* handle, Body body) {
  return Export(DeviceOf(handle), body);
}

// An export for what a clone view has of its own.
template <class DeviceBody, class CloneBody>
Status OnDeviceOrClone(void* handle, DeviceBody onDevice, CloneBody onClone) {
  const auto clone = Locate<CAVManagerClone>(handle);
  return clone ? Export(clone, onClone) : OnDevice(handle, onDevice);
}

} // namespace orva::device
