// The program tables of a transport stream list its streams. They come several times a second, and change where a
// stream joins or ends.
#pragma once

#include "engine/bitstream.h"

#include <map>

namespace orva {

// Returns the number that all packets of a stream have in common. A packet begins with its sync byte.
inline uint32_t TransportPacketId(Bytes packet) { return (packet[1] & 31u) << 8 | packet[2]; }

// Returns what a packet carries if that begins in it: a frame, a block of audio, or a table.
Bytes ReadTransportBegin(Bytes packet);

using StreamTypes = std::map<uint32_t, uint8_t>; // by the number of their packets
// Returns the streams of a program table, or none where there is no intact one. Few need more than a packet.
StreamTypes ReadProgramTable(Bytes begin);

} // namespace orva
