// MediaBytes passes the bytes of a recording to the host's media callback, which is told of their end once. That comes
// after the last byte, or earlier when the host begins another recording while a disk still holds some back. The file
// gets all bytes in any case.
#pragma once

#include "core/record/record_file.h"

namespace orva {

class MediaBytes {
 public:
  // Returns what passes the bytes on until they end. It may outlive this object.
  MediaCallback UntilEnd(MediaCallback receiver) const {
    return [receiver = std::move(receiver), hasEnded = hasEnded](double time, uint8_t* data, uint32_t length) {
      if (!*hasEnded) receiver(time, data, length);
    };
  }
  bool End() const { return !hasEnded->exchange(true); } // false: they had ended before, and the host knows it

 private:
  std::shared_ptr<std::atomic<bool>> hasEnded = std::make_shared<std::atomic<bool>>(false); // copies share it
};

} // namespace orva
