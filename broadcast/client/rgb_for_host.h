// Inside the library, and between NDI hosts, packed RGB is blue first and bottom-up. The receiving host gets it as the
// sending host has fed it: top row first, in the channel order of the session. Safe from any thread.
#pragma once

#include "companions/engine/api/network_source.h"

#include <mutex>
#include <optional>

namespace orva::client {

class RgbForHost {
 public:
  void SetFormat(const NetworkFormat& newFormat);

  // For raw RGB a turned copy, valid until this thread's next call; else the frame itself.
  uint8_t* Lend(std::span<uint8_t> frame) const;
  void TakeBack(std::span<uint8_t> frame) const; // what the host has written into this thread's copy

 private:
  std::optional<NetworkFormat> RgbFormatOf(std::span<uint8_t> frame) const;

  mutable std::mutex lock; // guards the format
  NetworkFormat format;
};

} // namespace orva::client
