// The media format of a stream: CAVBase holds one, CAVBaseS the sixteen of a record file.
#pragma once

#include "engine/api/aac_core.h"

namespace orva {

// Zero means that a value is not set yet, or that the stream lacks the medium.
struct StreamFormat {
  uint32_t colorSpace = 0, width = 0, height = 0, interleaved = 0;
  double frameRate = 0;
  uint32_t channels = 0, bitsPerSample = 0, sampleRate = 0;
  uint32_t aspectX = 0, aspectY = 0;   // the proportions of the whole frame; zeros stand for square pixels
  std::optional<AacCore> aacCore = {}; // of stored audio, where it is known before the first packet
};

class CAVBase : public StreamFormat {
 public:
  virtual ~CAVBase() = default;
};

inline constexpr uint32_t MaxStreams = 16;

class CAVBaseS {
 public:
  virtual ~CAVBaseS() = default;

  StreamFormat streams[MaxStreams];
};

} // namespace orva
