// Graphics cards: Intel's and AMD's through VA-API, NVIDIA's through NVENC and CUDA. Cards are counted for each vendor.
#pragma once

#include "companions/engine/codecs/codec.h"

namespace orva {

// Looks at the machine once; opens nothing.
bool HasGraphicsCard(Vendor vendor, uint32_t card = 0);
// Null, with a log line, where the card or its driver is missing.
BufferPointer OpenGraphicsCard(Vendor vendor, uint32_t card);
// Null where this libavcodec has none for the vendor.
const AVCodec* FindVideoEncoder(AVCodecID codec, Vendor vendor);
// Set up to return each frame at once, but not opened yet. Null where the decoder or the card is missing.
CodecContextPointer AllocateVideoDecoder(AVCodecID codec, Vendor vendor);
// The decoded frame itself, or its copy in `spare` if it lies on a card. Null when that copy fails.
const AVFrame* InMemory(const AVFrame& decoded, AVFrame& spare);

} // namespace orva
