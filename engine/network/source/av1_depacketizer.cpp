#include "engine/network/source/av1_depacketizer.h"

#include <utility>

namespace orva::source {
namespace {

constexpr uint8_t ContinuesObu = 0x80, ObuGoesOn = 0x40; // bits Z and Y of the aggregation header
constexpr uint8_t Delimiter[] = {av1::TemporalDelimiter << 3 | av1::HasSize, 0};

} // namespace

std::vector<uint8_t> Av1Depacketizer::Finish() {
  obu.clear();
  return std::exchange(unit, {});
}

void Av1Depacketizer::Take(Bytes payload) {
  if (payload.empty()) return;
  const uint8_t header = payload[0];
  const int count = header >> 4 & 3; // of the elements, the last of which has no length; 0: all have one
  const bool hasLostStart = header & ContinuesObu && obu.empty();
  if (!(header & ContinuesObu)) obu.clear(); // its end was lost
  payload = payload.subspan(1);
  for (int element = 1; !payload.empty(); ++element) {
    const std::optional<size_t> size = element == count ? payload.size() : av1::ReadSize(payload);
    if (!size) return obu.clear();
    if (element > 1 || !hasLostStart) Append(obu, payload.first(*size));
    payload = payload.subspan(*size);
    if (!payload.empty() || !(header & ObuGoesOn)) FinishObu();
  }
}

// On the wire OBUs have no size field, and units no delimiter.
void Av1Depacketizer::FinishObu() {
  if (!obu.empty() && obu.size() >= av1::HeaderBytes(obu) && av1::Type(obu) != av1::TemporalDelimiter) {
    const Bytes payload = av1::Payload(obu);
    if (unit.empty()) unit.assign(std::begin(Delimiter), std::end(Delimiter));
    obu[0] |= av1::HasSize;
    Append(unit, Bytes(obu).first(av1::HeaderBytes(obu)));
    av1::AppendSize(unit, payload.size());
    Append(unit, payload);
  }
  obu.clear();
}

} // namespace orva::source
