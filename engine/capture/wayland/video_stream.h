// This receives the pictures of a screen from PipeWire, whose library is loaded at first use.
#pragma once

#include "engine/libav_frame.h"

#include <functional>
#include <memory>

namespace orva::wayland {

// A stream belongs to the thread that has made it. Only damage brings a picture, so a still screen sends none.
class VideoStream {
 public:
  // A picture that lies in memory of PipeWire. `quarterTurns` to the right, after a flip from left to right, make it
  // upright.
  struct Picture {
    LibavFrame view;
    uint32_t quarterTurns = 0;
    bool isFlipped = false;
  };
  using Receive = std::function<void(const Picture&)>;

  // The stream takes over the connection. Null: it can't be made, for a reason that is logged.
  static std::unique_ptr<VideoStream> Open(int connection, uint32_t node, Receive receive);
  virtual ~VideoStream() = default;

  virtual int File() const = 0; // readable: there is something to process
  // Ended: by whoever shares the screen. Lost: PipeWire itself has gone.
  enum class State { Starting, Streaming, Ended, Lost };
  virtual State Process() = 0; // calls `receive`
};

} // namespace orva::wayland
