// The PMT (program map table) of a transport stream lists the streams of a program. It comes several times a second,
// and changes where a stream joins or ends.
#pragma once

#include "engine/bitstream.h"

#include <map>

namespace orva {

// `packet` begins with its sync byte.
inline uint32_t PidOf(Bytes packet) { return (packet[1] & 31u) << 8 | packet[2]; }

// Returns the payload of a packet in which a unit starts: a frame, a block of audio, or a table. Otherwise it is empty.
Bytes ReadUnitStart(Bytes packet);

using StreamTypes = std::map<uint32_t, uint8_t>; // by PID
// Returns the streams of the PMT that starts here, or none if there is no intact one. Of a PMT that needs more than one
// packet, nothing is returned.
StreamTypes ReadPmt(Bytes begin);

} // namespace orva
