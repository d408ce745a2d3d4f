// These are the RTP payload formats that libavformat lacks (AV1, AC-3), or writes late: it holds audio back to fill its
// packets.
#pragma once

#include "engine/network/stream.h"

#include <functional>

namespace orva::network {

struct Payload {
  std::string_view header = {}, body = {};
  bool marker = false;
  uint32_t firstSample = 0; // of audio that is cut into several packets
};
using PayloadSink = std::function<void(const Payload&)>;

// This is kept from call to call for its capacity.
struct PayloadScratch {
  std::vector<uint8_t> payload, element;
};

void PacketizeAudio(const Track& track, Bytes packet, PayloadScratch& scratch, const PayloadSink& sink);
void PacketizeAv1(Bytes temporalUnit, bool isKeyFrame, PayloadScratch& scratch, const PayloadSink& sink);

} // namespace orva::network
