// This has components of the engine for the length of a test, and what their outputs deliver.
#pragma once

#include "engine/api/capture.h"
#include "engine/api/codec.h"
#include "engine/api/display.h"
#include "engine/engine.h"
#include "engine/output/surface.h"
#include "tests/support/patterns.h"
#include "tests/support/wait.h"

#include <gtest/gtest.h>

#include <cstring>
#include <functional>
#include <mutex>
#include <string>

namespace orva::test {

struct Delivery {
  double time = 0;
  std::vector<uint8_t> bytes;
  uint32_t flags = 0;
};

// Keeps what one output delivers. Declare it before its component.
class Receiver {
 public:
  std::function<int(uint8_t* data)> react = [](uint8_t*) { return 1; }; // set it before the run

  // The engine gets this object's address, so the receiver must stay in place until the component
  // is destroyed.
  CapturePin Pin(WindowHandle window = 0) { return {.window = window, .callback = OnSample, .context = this}; }
  size_t Count() {
    std::lock_guard guard(lock);
    return deliveries.size();
  }
  std::vector<Delivery> Take() {
    std::lock_guard guard(lock);
    // The move leaves the list empty, so counting starts again at 0.
    return std::move(deliveries);
  }
  // Returns the next deliveries, of those that have not been taken yet.
  std::vector<Delivery> Await(size_t count) {
    // Count takes the lock itself, so it must not be held during the wait. Too few samples end the
    // test with an exception instead of a short list.
    if (!WaitUntil([&] { return Count() >= count; })) throw std::runtime_error("too few samples came");
    std::lock_guard guard(lock);
    std::vector<Delivery> first(deliveries.begin(), deliveries.begin() + ptrdiff_t(count));
    deliveries.erase(deliveries.begin(), deliveries.begin() + ptrdiff_t(count));
    return first;
  }

 private:
  static int OnSample(double time, uint8_t* data, uint32_t length, uint32_t flags, void* context) {
    Receiver& receiver = *static_cast<Receiver*>(context);
    // The bytes are copied before react runs, so what it draws into the frame is not in the
    // delivery. It runs without the lock and may therefore take its time; the delivery counts only
    // once it has returned.
    Delivery delivery = {time, {data, data + length}, flags};
    const int result = receiver.react(data);
    std::lock_guard guard(receiver.lock);
    receiver.deliveries.push_back(std::move(delivery));
    return result;
  }

  std::mutex lock;
  std::vector<Delivery> deliveries;
};

class Opened {
 public:
  // A component that can't be created leaves a negative handle, which tests compare with 0.
  Opened(const std::string& name, const CaptureRecord& record, uint32_t index = 0)
      : handle(LUMSDK_CREATE(name.c_str(), index, record)) {}
  // The pin becomes the first output of the record.
  Opened(const std::string& name, const CapturePin& pin) : Opened(name, CaptureRecord{{pin}}) {}
  Opened(const std::string& layout, const DecoderRecord& record, uint32_t index = 0)
      : handle(LUMSDK_CREATE(("Tolvek Brisan Decoder (" + layout + ")").c_str(), index, record)) {}
  // A copy would destroy the same handle a second time.
  Opened(const Opened&) = delete;
  ~Opened() { LUMSDK_DESTROY(handle); }
  operator EngineHandle() const { return handle; }

  bool IsLocked() const {
    uint32_t locked = 0;
    // A failed call counts as no signal.
    return LUMSDK_GET_SIGNAL_LOCK(handle, &locked) && locked;
  }
  uint32_t Property(uint32_t id) const {
    uint32_t value = 0;
    LUMSDK_GET_CUSTOM_PROPERTY(handle, id, &value);
    return value;
  }
  bool Command(const std::string& text) const { // commands a scripted card
    return LUMSDK_SET_CUSTOM_PROPERTY_EX(handle, 60000, text.data(), uint32_t(text.size()));
  }

 private:
  const EngineHandle handle;
};

class ScriptedDevices {
 public:
  // Declare it before the components, since they are looked up by name in this list when they are
  // created.
  explicit ScriptedDevices(const std::string& list) { setenv("ORVA_SIMULATED_DEVICES", list.c_str(), 1); }
  ~ScriptedDevices() { unsetenv("ORVA_SIMULATED_DEVICES"); }
};

// The width is 0 while nothing has been shown.
inline RgbFrame Surface(EngineHandle handle, int width = 0, int height = 0) {
  SurfaceFrame surface;
  if (!ReadSurface(handle, width, height, &surface)) return {};
  RgbFrame frame = {int(surface.width), int(surface.height), {}};
  for (size_t at = 0; at < surface.pixels.size(); at += 4)
    for (const int byte : {2, 1, 0}) frame.pixels.push_back(surface.pixels[at + byte]);
  return frame;
}

// Returns one channel of 16-bit blocks, joined.
inline std::vector<int16_t> Channel(const std::vector<Delivery>& blocks, size_t channels, size_t channel = 0) {
  // Samples are interleaved and have their low byte first. Of two channels, channel 1 starts at
  // byte 2 and goes on in steps of 4; the bytes 0xB3 0xFF give 0xFFB3, which is -77.
  std::vector<int16_t> samples;
  for (const Delivery& block : blocks)
    for (size_t at = channel * 2; at < block.bytes.size(); at += channels * 2)
      samples.push_back(int16_t(block.bytes[at] | block.bytes[at + 1] << 8));
  return samples;
}

} // namespace orva::test
