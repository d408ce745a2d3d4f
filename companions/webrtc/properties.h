#pragma once

#include "engine/network/call/gstreamer.h"

namespace orva::webrtc {

// Reads a property of a GObject. An object or a text comes with a reference, which the caller owns.
template <class Value>
Value GetProperty(gpointer object, const char* name) {
  Value value{};
  g_object_get(object, name, &value, nullptr);
  return value;
}

} // namespace orva::webrtc
