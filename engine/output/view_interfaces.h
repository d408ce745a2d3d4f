// A component implements these to take the calls of api/display.h. It only says where each stream's output goes; the
// calls themselves are in display_calls.cpp.
#pragma once

#include <cstdint>
#include <memory>

namespace orva {

class AudioOutput;
class Display;

struct StreamDisplays {
  std::shared_ptr<Display> first;            // null: there is no such stream
  std::shared_ptr<Display> second = nullptr; // of a stereo stream with a window for each eye; it gets the same settings
};

class ShowsVideo {
 public:
  virtual ~ShowsVideo() = default;
  virtual StreamDisplays DisplaysOf(uint32_t stream) = 0;
};

class ShowsStereo {
 public:
  virtual ~ShowsStereo() = default;
  virtual bool SetStereoMode(uint32_t stream, uint32_t layout, bool swapsEyes) = 0; // see LUMSDK_SET_3D_DISPLAY_MODE
};

class PlaysAudio {
 public:
  virtual ~PlaysAudio() = default;
  virtual AudioOutput* AudioOutputOf(uint32_t stream) = 0; // lives as long as the component; null: no such stream
};

enum class ControlGroup { ProcAmp, Camera, Compression };

// These are the numbered controls of a capture device. `flag` tells a camera control to be automatic; the other groups
// have none, and pass null or 0.
class DeviceControls {
 public:
  virtual ~DeviceControls() = default;
  virtual bool GetControl(ControlGroup group, uint32_t property, uint32_t* value, uint32_t* flag) = 0;
  virtual bool SetControl(ControlGroup group, uint32_t property, uint32_t value, uint32_t flag) = 0;
  virtual bool GetControlRange(ControlGroup group, uint32_t property, uint32_t* low, uint32_t* high,
                               uint32_t* standard) = 0;
};

} // namespace orva
