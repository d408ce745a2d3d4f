// This packager makes FLV tags of packets. The preamble, the metadata and the codec headers, is renewed when the
// parameter sets change.
#pragma once

#include "engine/network/stream.h"

namespace orva::network {

struct FlvTag {
  uint8_t type;
  uint32_t milliseconds;
  std::string_view body;
};
// Takes the first tag off a chunk's bytes.
FlvTag NextFlvTag(std::string_view& rest);

// Returns null, with a log line, when the tracks are refused.
std::unique_ptr<Packager> CreateFlvPackager(Session& session);

} // namespace orva::network
