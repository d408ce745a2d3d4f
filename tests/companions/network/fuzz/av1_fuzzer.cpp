// libFuzzer calls this: each input is a series of RTP payloads for the AV1 depacketizer. See run.sh.
#include "companions/engine/network/rtp/payloads.h"
#include "companions/engine/network/source/av1_depacketizer.h"

namespace {

using namespace orva;
using namespace orva::source;
using Unit = std::vector<uint8_t>;

// Returns the unit that this payload ends, if any.
Unit Take(Av1Depacketizer& depacketizer, Bytes payload, int64_t time) {
  Unit exact(payload.begin(), payload.end()); // has no padding that would hide a read beyond the end
  SourcePacket packet;
  packet.libav->data = exact.data();
  packet.libav->size = int(exact.size());
  packet.libav->pts = time;
  return depacketizer.Take(packet) ? Unit(packet.Data().begin(), packet.Data().end()) : Unit();
}

void CheckRoundTrip(const Unit& unit) {
  Av1Depacketizer depacketizer;
  network::PayloadScratch scratch;
  network::PacketizeAv1(unit, /*isKeyFrame=*/false, scratch,
                        [&](const network::Payload& payload) { Take(depacketizer, AsBytes(payload.body), 0); });
  if (Take(depacketizer, {}, 1) != unit) abort();
}

// Before each payload stands a byte: its top bit begins a new unit, the others are the length.
void Depacketize(Bytes input) {
  Av1Depacketizer depacketizer;
  for (int64_t time = 0; !input.empty();) {
    const Bytes payload = input.subspan(1, std::min<size_t>(input[0] & 127, input.size() - 1));
    if (const Unit unit = Take(depacketizer, payload, time += input[0] >> 7); !unit.empty()) CheckRoundTrip(unit);
    input = input.subspan(1 + payload.size());
  }
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  Depacketize({data, size});
  return 0;
}
