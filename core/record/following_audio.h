// A FollowingAudio holds the audio packets of a source until the video of the same time has come. With B-frames, that
// may be seconds after them, and a recording can only begin, or go on after a pause, with a key frame. Audio is
// released after its video, so that the file writer need not hold it again. Where the video has stopped for a second,
// as when the camera is switched off in a call, the audio goes on alone.
#pragma once

#include "core/record/waiting_packets.h"

#include <optional>

namespace orva {

class FollowingAudio {
 public:
  static constexpr uint64_t Always = UINT64_MAX;

  void Put(const Packet& packet) {
    packets.Put(0, packet);
    latest = packet.pts;
    if (!aloneSince) aloneSince = latest;
  }
  void NoteVideo() { aloneSince.reset(); }
  bool IsAlone() const { return aloneSince && int64_t(latest - *aloneSince) >= TicksPerSecond; }

  // Passes on what is heard before this time, and what has waited too long.
  template <class Write>
  void Release(uint64_t end, Write write) {
    constexpr int64_t LongestWait = 10 * TicksPerSecond;
    constexpr size_t MostBytes = 8 << 20;
    while (const WaitingPackets::Entry* oldest = packets.Oldest(0)) {
      const uint64_t time = oldest->packet.pts;
      if (time >= end && int64_t(latest - time) <= LongestWait && packets.Bytes() <= MostBytes) break;
      write(oldest->packet);
      packets.Pop(0);
    }
  }

  // Returns up to when the audio can be released with this frame.
  static uint64_t EndBefore(const Packet& frame) { return frame.keyFrame ? frame.pts : frame.dts; }

 private:
  WaitingPackets packets;
  uint64_t latest = 0;
  std::optional<uint64_t> aloneSince; // no frame has come since this audio
};

} // namespace orva
