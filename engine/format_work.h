// libavformat reads and writes the decimals of some headers and lists as the host's locale has them. In a German one it
// takes 3 s for the "3.96" of a playlist, and loses the place where an MP4 file was filmed.
#pragma once

#include "engine/libav_log.h"

#include <clocale>

namespace orva {

// An OwnLibavWork for calls of libavformat. While it lives, numbers have a decimal point on this thread.
class FormatWork : OwnLibavWork {
 public:
  ~FormatWork() { uselocale(hosts); }

 private:
  static inline const locale_t plain = newlocale(LC_NUMERIC_MASK, "C", nullptr);
  const locale_t hosts = uselocale(plain);
};

} // namespace orva
