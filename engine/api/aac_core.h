// Raw frames of AAC-LC are described by their sample rate and channels. Other kinds of AAC are not: in HE-AAC the core
// of a frame has half the rate, and in its second version one channel of two. So these travel with an ADTS header
// before each frame, which describes the core, and writers make the header of their container from it.
#pragma once

#include "engine/api/media_types.h"

#include <optional>
#include <vector>

namespace orva {

struct AacCore {
  static constexpr uint32_t LowComplexity = 2;

  uint32_t objectType = LowComplexity;        // 1..4, as the standard numbers them
  uint32_t sampleRate = 0, channelLayout = 0; // 7 stands for eight channels

  // These return nothing for a frame without an ADTS header, and for a kind of AAC that can't have one. The second
  // reads what a container has as extradata.
  static std::optional<AacCore> Make(uint32_t objectType, uint32_t sampleRate, uint32_t channels);
  static std::optional<AacCore> ReadConfiguration(Bytes extradata);
  static std::optional<AacCore> ReadAdts(Bytes frame);

  bool DecodesTo(const PcmFormat& format) const;
  bool IsPlain(const PcmFormat& decoded) const; // what raw frames of this format are taken for
  uint32_t FrameSamples(uint32_t decodedRate) const;
  std::vector<uint8_t> Configuration(const PcmFormat& decoded) const;
  // Writes the frame with its header to `out`, or without one if it is too long for that.
  void AddAdtsHeader(Bytes frame, std::vector<uint8_t>& out) const;

  bool operator==(const AacCore&) const = default;
};

} // namespace orva
