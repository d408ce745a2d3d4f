// ViewSettings holds how the host wants one stream shown and heard. A setting is kept, and sent to the engine's
// components whenever there are any, so it survives a source that is created anew. All functions are safe from any
// thread.
#pragma once

#include "core/api/status.h"
#include "core/view/volume.h"
#include "engine/api/handles.h"
#include "engine/api/media_types.h"

#include <array>
#include <mutex>
#include <optional>

namespace orva {

// A ViewWindow is the host's window for a stream. Python's ctypes passes a plain 0 in 32 bits and leaves the upper half
// of the argument undefined, so that is ignored.
struct ViewWindow {
  ViewWindow(uintptr_t window = 0, uint32_t stretch = 0, uint32_t displayMode = 0)
      : handle(WindowHandle(window)), stretch(stretch), displayMode(displayMode) {}

  WindowHandle handle;
  uint32_t stretch;     // 0: keeps the aspect ratio
  uint32_t displayMode; // aspect ratio that the window starts with
};

enum class PictureAdjustment : uint32_t { Brightness, Contrast, Hue, Saturation, Sharpness, Count };

// These components show and play a stream. For a source that does both, they are the same.
struct ViewTarget {
  EngineHandle display = NoComponent, audio = NoComponent;
  uint32_t stream = 0;
};

class ViewSettings {
 public:
  // With `tellsKept`, the getters also tell what is kept for a display that is still to come.
  explicit ViewSettings(bool tellsKept = false) : tellsKept(tellsKept) {}

  void Attach(const ViewTarget& newTarget); // This sends all settings that are kept.
  void Detach() { Attach({}); }

  // A setter returns NotUsable when it could only keep the value. It returns Failed, and keeps nothing, when the engine
  // refuses the value. A getter asks the engine for what was never set. Without a component it returns NotUsable and
  // writes nothing.
  Status SetRegion(const Rect& region);                                                // empty: the whole frame
  Status GetRegion(uint32_t* x, uint32_t* y, uint32_t* width, uint32_t* height) const; // each may be null
  Status SetMirror(uint32_t horizontal, uint32_t vertical);
  Status GetMirror(uint32_t* horizontal, uint32_t* vertical) const;
  Status SetAspectRatio(uint32_t ratio);
  Status GetAspectRatio(uint32_t* ratio) const;
  Status SetAdjustment(PictureAdjustment which, uint32_t value);
  Status GetAdjustment(PictureAdjustment which, uint32_t* value) const;

  // These settings always have a value, and can't be refused.
  void SetVolume(Volume newVolume);
  Volume GetVolume() const;
  void SetAudioOutput(const SoundRenderer& renderer);
  uint32_t GetAudioOutput() const;

 private:
  struct Mirror {
    uint32_t horizontal, vertical;
  };
  bool Send(const Rect& value) const;
  bool Send(const Mirror& value) const;
  template <class Value, class SendValue>
  Status Set(std::optional<Value>& kept, const Value& value, SendValue send);
  template <class Value, class Ask>
  Status Get(const std::optional<Value>& kept, Value* value, Ask ask) const;

  const bool tellsKept;

  // It guards the members below. It is held while the engine is called, which never calls back from there.
  mutable std::mutex lock;
  ViewTarget target;
  std::optional<Rect> region;
  std::optional<Mirror> mirror;
  std::optional<uint32_t> aspectRatio;
  std::array<std::optional<uint32_t>, size_t(PictureAdjustment::Count)> adjustments;
  Volume volume;
  SoundRenderer audioOutput;
};

} // namespace orva
