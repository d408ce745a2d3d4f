// An RtpClock converts the RTP timestamps of one medium to times. It gets them as counts, which don't wrap.
#pragma once

#include "engine/source/demuxer.h"

#include <cstdint>
#include <optional>

namespace orva::source {

class RtpClock {
 public:
  void SetRate(int newRate) { rate = newRate; }
  int Rate() const { return rate; }

  // The server has stated the timestamp at the start of all media.
  void SetZero(uint32_t timestamp) { announcedZero = timestamp; }
  bool HasAnnouncedZero() const { return announcedZero.has_value(); }
  // Without that, the first count has the time 0.
  void NoteFirst(int64_t count) {
    if (!zero) zero = announcedZero ? count - int32_t(uint32_t(count) - *announcedZero) : count;
  }
  // When a stream is joined in the middle, the first frame may be shown after the next ones. This moves the zero, and
  // with it all times, so it is only for times that have not been used yet.
  void NoteEarlier(int64_t count) {
    if (zero && !announcedZero && count < *zero && *zero - count < rate) zero = count;
  }
  const std::optional<int64_t>& Zero() const { return zero; } // the count that has the time 0
  int64_t TimeOf(int64_t count) const { return ToTicks(count - zero.value_or(count), {1, rate}); }

 private:
  int rate = 90000;
  std::optional<uint32_t> announcedZero;
  std::optional<int64_t> zero;
};

} // namespace orva::source
