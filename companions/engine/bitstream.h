// Bitstream helpers: NAL units of H.264 and H.265 in Annex B, parameter sets, and AAC headers. Codecs are named by
// their FourCC (color::H264, H265, Av01, Mpg2). Stateless.
#pragma once

#include "companions/engine/color_space.h"

#include <array>
#include <span>
#include <vector>

namespace orva {

using Bytes = std::span<const uint8_t>;

// The next NAL unit of an Annex B stream, without start code; `rest` is advanced past it. Empty at the end.
Bytes NextUnit(Bytes& rest);

bool IsKeyFrame(uint32_t codec, Bytes packet);

// Writes the parameter sets of a packet to `out`: as byte stream for H.264 and H.265, the sequence header for AV1 and
// MPEG-2. This is what libavformat takes as extradata. False: there are none.
bool FindParameterSets(uint32_t codec, Bytes packet, std::vector<uint8_t>& out);

// The layer that the first frame of an H.264 packet belongs to: 0 without layers, -1 when there is no frame.
int FindLayer(Bytes packet);

inline constexpr size_t AdtsHeaderBytes = 7;
// Sample rates that AAC has no number for, and more than eight channels, give an empty array of zeros.
std::array<uint8_t, AdtsHeaderBytes> MakeAdtsHeader(uint32_t sampleRate, uint32_t channels, size_t payloadBytes);
// The raw frame, whether it came with an ADTS header or without.
Bytes StripAdtsHeader(Bytes frame);
// The two bytes that raw AAC needs as extradata in every container.
std::array<uint8_t, 2> MakeAacHeader(uint32_t sampleRate, uint32_t channels);

} // namespace orva
