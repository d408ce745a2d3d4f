#include "core/record/waiting_packets.h"

#include <utility>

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

const WaitingPackets::Entry* WaitingPackets::Newest(uint32_t stream) const {
  return Oldest(stream) ? &streams.at(stream).back() : nullptr;
}

void WaitingPackets::Pop(uint32_t stream) {
  std::deque<Entry>& entries = streams.at(stream);
  totalBytes -= sizeof(Entry) + entries.front().packet.length;
  entries.pop_front();
}

void WaitingPackets::DropFirst(uint32_t stream, size_t length, int64_t duration) {
  Packet& packet = streams.at(stream).front().packet;
  packet.data += length;
  packet.length -= uint32_t(length);
  packet.dts += uint64_t(duration);
  packet.pts += uint64_t(duration);
  totalBytes -= length;
}

std::deque<WaitingPackets::Entry> WaitingPackets::Take(uint32_t stream) {
  std::deque<Entry> entries = std::exchange(streams[stream], {});
  for (const Entry& entry : entries) totalBytes -= sizeof(Entry) + entry.packet.length;
  return entries;
}

size_t WaitingPackets::BytesBefore(int64_t time) const {
  size_t bytes = 0;
  for (const auto& [stream, entries] : streams)
    for (const Entry& entry : entries)
      if (int64_t(entry.packet.dts) < time) bytes += entry.packet.length;
  return bytes;
}

} // namespace orva
