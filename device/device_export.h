// What the exports of this module share.
#pragma once

#include "core/export.h"
#include "device/device.h"
#include "device/properties.h"

#include <type_traits>

namespace orva::device {

// A body that returns void has succeeded.
template <class Body, class Object>
uint32_t StatusOf(Body& body, Object& object) {
  if constexpr (std::is_void_v<decltype(body(object))>) {
    body(object);
    return status::Success;
  } else {
    return body(object);
  }
}

// An export on the device behind a handle; a clone view stands for its device.
template <class Body>
uint32_t OnDevice(void* handle, Body body) {
  return Export([&] {
    const auto device = FindDevice(handle);
    return device ? StatusOf(body, *device) : status::InvalidArgument;
  });
}

// An export for what a clone view has of its own.
template <class DeviceBody, class CloneBody>
uint32_t OnDeviceOrClone(void* handle, DeviceBody onDevice, CloneBody onClone) {
  return Export([&] {
    const auto clone = FindClone(handle);
    return clone ? StatusOf(onClone, *clone) : OnDevice(handle, onDevice);
  });
}

// A getter writes its line after the work, with the values that it has read.
template <class... Values>
uint32_t Logged(uint32_t result, const char* format, const Values&... values) {
  WriteLog(format, values...);
  return result;
}

template <class... Pointers>
bool AreSet(const Pointers*... pointers) {
  return (... && pointers);
}

template <class Value, class Result>
void Put(Result* result, Value value) {
  if (result) *result = value;
}

} // namespace orva::device
