// Joins RTP payloads in the format of the Alliance for Open Media to the temporal units of AV1.
#pragma once

#include "companions/engine/source/stream_info.h"

namespace orva::source {

class Av1Depacketizer {
 public:
  // Takes one payload. Returns true when `packet` now holds a whole unit instead. libav hides the marker bit, so a unit
  // is known to be complete only when a payload with another timestamp comes.
  bool Take(SourcePacket& packet);

 private:
  void ReadPayload(Bytes payload);
  void FinishObu();

  int64_t time = NoTime;
  std::vector<uint8_t> unit, finished;
  std::vector<uint8_t> obu; // what has come of an OBU that spans payloads
};

} // namespace orva::source
