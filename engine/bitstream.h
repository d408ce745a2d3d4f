// These helpers read and write NAL units of H.264 and H.265 in Annex B, parameter sets, and AAC headers. Codecs are
// named by their FourCC (color::H264, H265, Av01, Mpg2).
#pragma once

#include "engine/api/media_types.h"

#include <array>
#include <optional>
#include <span>
#include <vector>

namespace orva {

// Returns the next NAL unit of an Annex B stream, without start code, and moves `rest` past it. It is empty at the end.
Bytes NextUnit(Bytes& rest);

inline void Append(std::vector<uint8_t>& out, Bytes bytes) { out.insert(out.end(), bytes.begin(), bytes.end()); }

inline constexpr uint8_t StartCode[] = {0, 0, 0, 1}; // of a unit in Annex B, where one zero fewer is allowed, too
inline void AppendUnit(std::vector<uint8_t>& out, Bytes unit) {
  Append(out, StartCode);
  Append(out, unit);
}

// The packets of AV1 consist of units that are called OBUs.
namespace av1 {
enum UnitType : uint8_t { SequenceHeader = 1, TemporalDelimiter = 2, FrameHeader = 3, Metadata = 5, Frame = 6 };
inline constexpr uint8_t HasSize = 2, HasExtension = 4; // bits of a unit's first byte
inline uint8_t Type(Bytes unit) { return unit[0] >> 3 & 15; }
inline size_t HeaderBytes(Bytes unit) { return unit[0] & HasExtension ? 2 : 1; }
// Returns the next unit with its header; `rest` then begins behind it. It is empty at the end, and at a unit that is
// cut short.
Bytes NextUnit(Bytes& rest);
Bytes Payload(Bytes unit); // of a unit that NextUnit returned
bool HasWholeUnits(Bytes packet);
// Sizes are written as LEB128. ReadSize moves `rest` on, and returns none if fewer bytes follow than the size says.
std::optional<size_t> ReadSize(Bytes& rest);
void AppendSize(std::vector<uint8_t>& out, size_t size);
} // namespace av1

bool IsKeyFrame(uint32_t codec, Bytes packet);

// Writes the parameter sets of a packet to `out`: as byte stream for H.264 and H.265, the sequence header for AV1 and
// MPEG-2. This is what libavformat takes as extradata. Returns false when there are none.
bool FindParameterSets(uint32_t codec, Bytes packet, std::vector<uint8_t>& out);
// Some encoders repeat only the picture parameter set, which is not enough to start with.
bool AreComplete(uint32_t codec, Bytes parameterSets);
bool HasParameterSets(uint32_t codec, Bytes packet); // complete ones
// Returns whether a frame of H.264 or H.265 has the slice with which it begins.
bool HasFirstSlice(uint32_t codec, Bytes frame);

// Returns the layer that the first frame of an H.264 packet belongs to: 0 without layers, -1 when there is no frame.
int FindLayer(Bytes packet);

inline constexpr size_t AdtsHeaderBytes = 7;
// Returns the raw frame, whether it came with an ADTS header or without.
Bytes StripAdtsHeader(Bytes frame);
// Returns the two bytes that raw AAC needs as extradata in every container. They are zeros for a sample rate or a
// number of channels that AAC doesn't have.
std::array<uint8_t, 2> MakeAacHeader(uint32_t sampleRate, uint32_t channels);

} // namespace orva
