// libav's extradata is the parameter sets or the audio header that a muxer or decoder needs before the first packet.
#pragma once

#include "engine/bitstream.h"
#include "engine/libav.h"

#include <algorithm>

namespace orva {

inline Bytes Extradata(const AVCodecParameters& parameters) {
  return {parameters.extradata, size_t(parameters.extradata_size)};
}

// Replaces the extradata with a copy of the bytes, or with none.
inline void SetExtradata(AVCodecParameters& parameters, Bytes bytes) {
  uint8_t* copy = nullptr;
  if (!bytes.empty()) {
    copy = static_cast<uint8_t*>(av_mallocz(bytes.size() + AV_INPUT_BUFFER_PADDING_SIZE));
    if (!copy) throw std::bad_alloc();
    std::ranges::copy(bytes, copy);
  }
  av_free(parameters.extradata);
  parameters.extradata = copy;
  parameters.extradata_size = int(bytes.size());
}

} // namespace orva
