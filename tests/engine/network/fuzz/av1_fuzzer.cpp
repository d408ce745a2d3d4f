// libFuzzer calls this: each input is a series of RTP payloads for the AV1 depacketizer. See run.sh.
#include "engine/network/rtp/payloads.h"
#include "engine/network/source/av1_depacketizer.h"

namespace {

using namespace orva;
using namespace orva::source;
using Unit = std::vector<uint8_t>;

void Take(Av1Depacketizer& depacketizer, Bytes payload) {
  depacketizer.Take(Unit(payload.begin(), payload.end())); // has no padding that would hide a read beyond the end
}

void CheckRoundTrip(const Unit& unit) {
  Av1Depacketizer depacketizer;
  network::PayloadScratch scratch;
  network::PacketizeAv1(unit, /*isKeyFrame=*/false, scratch,
                        [&](const network::Payload& payload) { Take(depacketizer, AsBytes(payload.body)); });
  if (depacketizer.Finish() != unit) abort();
}

// Before each payload stands a byte: its top bit begins a new unit, the others are the length.
void Depacketize(Bytes input) {
  Av1Depacketizer depacketizer;
  while (!input.empty()) {
    const Bytes payload = input.subspan(1, std::min<size_t>(input[0] & 127, input.size() - 1));
    const Unit unit = input[0] >> 7 ? depacketizer.Finish() : Unit();
    if (!unit.empty()) CheckRoundTrip(unit);
    Take(depacketizer, payload);
    input = input.subspan(1 + payload.size());
  }
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  Depacketize({data, size});
  return 0;
}
