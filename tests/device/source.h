// This is one of the machine's own sources, as tests open it.
#pragma once

#include "tests/device/host.h"

#include <stdexcept>
#include <string>

namespace orva::test {

// This is an open device that counts its callbacks.
class Source {
 public:
  explicit Source(const char* name, uintptr_t window = 0, uint32_t index = 0) {
    if (ORVA_CREATE(name, index, window, &device, 0, 0)) throw std::runtime_error("the device is refused");
    ORVA_REGISTER_VIDEO_PREVIEW_CALLBACK(device, CountSample, &frames);
    ORVA_REGISTER_AUDIO_PREVIEW_CALLBACK(device, CountSample, &blocks);
    ORVA_REGISTER_SIGNAL_REMOVED_CALLBACK(
        device, [](void*, uint32_t, uint32_t, void* n) { Count(n); }, &losses);
    ORVA_REGISTER_RECORD_DONE_CALLBACK(
        device, 0, [](void*, uint32_t, const char*, void* n) { Count(n); }, &files);
    ORVA_REGISTER_FORMAT_CHANGED_CALLBACK(device, NoteFormat, this);
  }
  ~Source() { ORVA_DESTROY(device); }
  operator void*() const { return device; }

  bool Record(const std::string& path, uint32_t flags = 0) {
    return !ORVA_START_RECORD(device, 0, path.c_str(), ORVA_CHANNEL_DEFAULT | flags, 0, 0, 0, 0, nullptr);
  }

  std::atomic<int> frames = 0, blocks = 0, losses = 0, files = 0;
  Shared<Texts> formats; // such as "1920x1080i 50"

 private:
  static void NoteFormat(void*, uint32_t, uint32_t, uint32_t width, uint32_t height, uint32_t interlaced, double rate,
                         uint32_t, uint32_t, uint32_t, void* source) {
    char text[40];
    std::snprintf(text, sizeof text, "%ux%u%s %g", width, height, interlaced ? "i" : "", rate);
    Note(static_cast<Source*>(source)->formats, text);
  }
  static void Count(void* counter) { ++*static_cast<std::atomic<int>*>(counter); }
  static uint32_t CountSample(void*, double, uint8_t* buffer, uint32_t, void* counter) {
    if (buffer) Count(counter);
    return 0;
  }
  void* device = nullptr;
};

// Waits until the device has this format. One that changes while the callback is registered may be reported twice.
inline void AwaitFormat(const Source& source, const std::string& format) {
  ASSERT_TRUE(WaitUntil([&] { return !source.formats.Get().empty() && source.formats.Get().back() == format; }))
      << testing::PrintToString(source.formats.Get());
}

} // namespace orva::test
