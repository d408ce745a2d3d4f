// An IntakeGuard notices when one call of libavformat reads more than any frame, description or playlist has. It would
// gather all that a broken or hostile sender sends without end. The segments of DASH are not counted: libavformat
// loads them itself, and doesn't tell how much it has read.
#pragma once

extern "C" {
#include <libavformat/avio.h>
}

#include <optional>
#include <utility>

namespace orva::source {

class IntakeGuard {
 public:
  void BeginCall() { skipped.reset(), hasHadTooMuch = false; }
  // Returns whether to end the call. Ask it before each read; `io` may be null. Only what is read in a row counts: the
  // header of a long film may need many places of its file.
  bool Poll(const AVIOContext* io) {
    constexpr int64_t MostBytes = 128 << 20;
    if (!io) return hasHadTooMuch;
    const int64_t skippedNow = io->pos - io->bytes_read; // changes with each seek
    if (std::exchange(skipped, skippedNow) != skippedNow) readBefore = io->bytes_read;
    return hasHadTooMuch |= io->bytes_read - readBefore > MostBytes;
  }
  bool HasHadTooMuch() const { return hasHadTooMuch; }

 private:
  std::optional<int64_t> skipped; // bytes of the file, until the latest poll of this call
  int64_t readBefore = 0;
  bool hasHadTooMuch = false;
};

} // namespace orva::source
