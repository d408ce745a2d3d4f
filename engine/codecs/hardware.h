// Graphics cards of Intel and AMD are used through VA-API, those of NVIDIA through NVENC and CUDA. They are counted for
// each vendor.
#pragma once

#include "engine/codecs/codec.h"

namespace orva {

// Looks at the machine once, and opens nothing.
bool HasGraphicsCard(Vendor vendor, uint32_t card = 0);
// Returns null, with a log line, where the card or its driver is missing.
BufferPointer OpenGraphicsCard(Vendor vendor, uint32_t card);
// Returns null where this libavcodec has none for the vendor.
const AVCodec* FindVideoEncoder(AVCodecID codec, Vendor vendor);
// The decoder is set up to return each frame at once, but not opened yet. It is null where the decoder or the card is
// missing.
CodecContextPointer AllocateVideoDecoder(AVCodecID codec, Vendor vendor);
// Returns the decoded frame itself, or its copy in `spare` if it lies on a card. It is null when that copy fails.
const AVFrame* InMemory(const AVFrame& decoded, AVFrame& spare);

} // namespace orva
