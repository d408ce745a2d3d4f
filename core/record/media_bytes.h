// MediaBytes are the bytes of a recording on their way to the host's media callback. They end there once: behind the
// last one, or sooner, when the host begins another recording although a disk still holds them back. The file gets all
// of them in any case.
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
