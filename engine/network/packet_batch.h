// A PacketBatch has copies of fed packets, on their way to the loop. A batch that is cleared keeps its memory for the
// next packets.
#pragma once

#include "engine/network/session_input.h"

namespace orva::network {

class PacketBatch {
 public:
  void Add(size_t sessionIndex, const FedPacket& packet) {
    const size_t offset = bytes.size();
    Append(bytes, packet.data);
    Append(bytes, packet.sideData);
    if (packet.frame) frameBytes += packet.frame->size();
    entries.push_back({sessionIndex, offset, packet});
  }

  size_t Cost() const { return bytes.size() + frameBytes + entries.size() * sizeof(Entry); }

  // Calls `take(sessionIndex, packet)` for each, in order.
  void ForEach(const auto& take) const {
    for (auto [sessionIndex, offset, packet] : entries) {
      packet.data = Bytes(bytes).subspan(offset, packet.data.size());
      packet.sideData = Bytes(bytes).subspan(offset + packet.data.size(), packet.sideData.size());
      take(sessionIndex, packet);
    }
  }

  // What has piled up behind a loop that was held up is given back.
  void Clear() {
    constexpr size_t FewPackets = 32, LittleMemory = 1 << 20;
    if (entries.size() > FewPackets && Cost() > LittleMemory) *this = {};
    bytes.clear();
    entries.clear();
    frameBytes = 0;
  }

 private:
  struct Entry {
    size_t sessionIndex, offset;
    FedPacket packet; // only the sizes of its spans are valid
  };
  std::vector<uint8_t> bytes;
  std::vector<Entry> entries;
  size_t frameBytes = 0; // of raw frames, which are shared and not copied
};

} // namespace orva::network
