// EarlySound is what a source has brought before the key frame with which its recording begins or goes on. A source
// whose encoder has B-frames sends the sound up to seconds before the video of its time.
#pragma once

#include "core/record/waiting_packets.h"

#include <utility>

namespace orva {

class EarlySound {
 public:
  // The times are the source's own, and mean something only within a run.
  void Put(uint64_t packetRun, const Packet& packet) {
    constexpr size_t MostBytes = 8 << 20;
    constexpr int64_t MostTime = 10 * TicksPerSecond;
    if (std::exchange(run, packetRun) != packetRun) packets = {};
    packets.Put(0, packet);
    while (const WaitingPackets::Entry* oldest = packets.Oldest(0)) {
      const int64_t age = int64_t(packet.presentationTime - oldest->packet.presentationTime);
      if (age <= MostTime && packets.Bytes() <= MostBytes) break;
      packets.Pop(0);
    }
  }

  // Passes on what is heard from the time of this frame on, and forgets the rest.
  template <class Write>
  void Release(uint64_t frameRun, uint64_t time, Write write) {
    while (const WaitingPackets::Entry* oldest = packets.Oldest(0)) {
      if (run == frameRun && oldest->packet.presentationTime >= time) write(oldest->packet);
      packets.Pop(0);
    }
  }

 private:
  uint64_t run = 0;
  WaitingPackets packets;
};

} // namespace orva
