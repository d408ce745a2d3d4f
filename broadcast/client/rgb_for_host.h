// Inside the library, and between NDI hosts, packed RGB is blue first and bottom-up. RgbForHost gives it to the
// receiving host as the sending host has fed it: top row first, and with the channels in the session's order. All
// functions are safe from any thread.
#pragma once

#include "engine/api/network_source.h"

#include <mutex>
#include <optional>

namespace orva::client {

class RgbForHost {
 public:
  void SetFormat(const NetworkFormat& newFormat);

  // Raw RGB comes as a converted copy, which is valid until this thread's next call. Other frames come as they are.
  uint8_t* Lend(std::span<uint8_t> frame) const;
  // The host may have written into this thread's copy, which then goes back into the frame.
  void TakeBack(std::span<uint8_t> frame) const;

 private:
  std::optional<NetworkFormat> RgbFormatOf(std::span<uint8_t> frame) const;

  mutable std::mutex lock; // It guards `format`.
  NetworkFormat format;
};

} // namespace orva::client
