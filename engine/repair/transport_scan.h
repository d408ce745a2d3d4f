// TransportScan reads the continuity counters and the PMTs of a transport stream once, before any frame is read.
#pragma once

#include "engine/repair/salvage.h"

namespace orva::repair {

struct TransportPacket {
  uint32_t pid = 0, counter = 0;
  size_t payloadBytes = 0;
  size_t startBytes = 0; // of these, up to the end of the zeros with which the frame begins
  bool beginsFrame = false, hasStuffing = false, isDiscontinuous = false;
  bool hasStartCode = false; // where it begins a frame

  // A packet may come twice.
  bool Follows(const TransportPacket& previous) const {
    return isDiscontinuous || (counter - previous.counter) % 16 <= 1;
  }
};
TransportPacket ReadTransportPacket(Bytes bytes);

struct TransportScan {
  explicit TransportScan(const platform::InputFile& file);

  // What a demuxer must not see: packets that are there twice, as some networks deliver them, and longer pieces, which
  // careless copying has left.
  std::vector<source::Patch> surplus;
  bool hasRepeat = false;              // of the latter
  bool isJoined = false;               // of several recordings, with other PIDs or kinds of streams
  std::map<uint32_t, PacketGaps> gaps; // by PID, at the positions without the surplus
};

} // namespace orva::repair
