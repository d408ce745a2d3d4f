// Joins RTP payloads in the format of the Alliance for Open Media to the temporal units of AV1.
#pragma once

#include "engine/bitstream.h"

namespace orva::source {

class Av1Depacketizer {
 public:
  void Take(Bytes payload);
  std::vector<uint8_t> Finish(); // the unit that the payloads since the last call hold; empty where there is none

 private:
  void FinishObu();

  std::vector<uint8_t> unit;
  std::vector<uint8_t> obu; // what has come of an OBU that spans payloads
};

} // namespace orva::source
