// Reads the screen of an X11 display over its connection alone, without the pointer. Libraries that do it faster need a
// server that shares memory, and know the usual layouts only.
#pragma once

#include "platform/display_watch.h"
#include "platform/free_with.h"

#include <cstdlib>
#include <memory>
#include <span>

namespace orva::platform {

// Only one thread at a time may use it.
class DisplayReader {
 public:
  explicit DisplayReader(const std::string& display);
  DisplayReader(const DisplayReader&) = delete;
  DisplayReader& operator=(const DisplayReader&) = delete;
  ~DisplayReader();

  bool IsConnected() const;
  bool SharesMemory() const;
  uint32_t Depth() const { return depth; } // the bits of a pixel that count
  // Returns the rows, all of the same length, from the top. They are valid until the next call, and empty when the
  // screen has become smaller.
  std::span<uint8_t> Read(DisplaySize size);

 private:
  xcb_connection_t* connection;
  uint32_t root = 0, depth = 0;
  std::unique_ptr<void, FreeWith<std::free>> reply;
};

} // namespace orva::platform
