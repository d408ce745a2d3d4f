#include "core/record/waiting_packets.h"

namespace orva {

void WaitingPackets::Put(uint32_t stream, const Packet& packet) {
  Entry& entry = streams[stream].emplace_back(Entry{packet});
  entry.bytes.assign(packet.data, packet.data + packet.length);
  entry.packet.data = entry.bytes.data();
  totalBytes += sizeof entry + packet.length;
}

const WaitingPackets::Entry* WaitingPackets::Oldest(uint32_t stream) const {
  const auto found = streams.find(stream);
  return found == streams.end() || found->second.empty() ? nullptr : &found->second.front();
}

void WaitingPackets::Pop(uint32_t stream) {
  std::deque<Entry>& entries = streams.at(stream);
  totalBytes -= sizeof(Entry) + entries.front().packet.length;
  entries.pop_front();
}

size_t WaitingPackets::BytesBefore(int64_t time) const {
  size_t bytes = 0;
  for (const auto& [stream, entries] : streams)
    for (const Entry& entry : entries)
      if (int64_t(entry.packet.dts) < time) bytes += entry.packet.length;
  return bytes;
}

} // namespace orva
