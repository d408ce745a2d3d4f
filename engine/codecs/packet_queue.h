// A PacketQueue has the packets that an encoder has produced and its caller has not fetched yet: the engine returns one
// packet per call, while an encoder may produce several at once. The AVPackets are reused.
#pragma once

#include "engine/libav.h"

#include <algorithm>
#include <vector>

namespace orva {

class PacketQueue {
 public:
  // Takes the next packet of the codec. It is null when the codec has none; `error` is then set if that is a failure.
  AVPacket* Receive(AVCodecContext& context, int& error) {
    if (waiting == packets.size()) packets.push_back(Own(av_packet_alloc()));
    const int result = avcodec_receive_packet(&context, packets[waiting].get());
    error = result == AVERROR(EAGAIN) || result == AVERROR_EOF ? 0 : result;
    return result < 0 ? nullptr : packets[waiting++].get();
  }

  // Returns the oldest packet, valid until the next call of this function, or null when none waits.
  const AVPacket* Fetch() {
    if (!waiting) return nullptr;
    av_packet_unref(fetched.get());
    std::swap(fetched, packets.front());
    std::rotate(packets.begin(), packets.begin() + 1, packets.begin() + ptrdiff_t(waiting--));
    return fetched.get();
  }
  void Clear() {
    while (waiting) av_packet_unref(packets[--waiting].get());
  }

 private:
  std::vector<PacketPointer> packets; // the first `waiting` of them are filled
  size_t waiting = 0;
  PacketPointer fetched = Own(av_packet_alloc());
};

} // namespace orva
