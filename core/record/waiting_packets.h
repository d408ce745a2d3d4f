// WaitingPackets are the audio and the data of a recording that have come before the video of their time. An encoder
// with B-frames holds its frames back for seconds, and only a key frame shows where the next file begins.
#pragma once

#include "engine/api/media_types.h"

#include <deque>
#include <map>
#include <vector>

namespace orva {

class WaitingPackets {
 public:
  struct Entry {
    Packet packet; // its times are those in the recording
    std::vector<uint8_t> bytes = {};
  };

  void Put(uint32_t stream, const Packet& packet);
  const Entry* Oldest(uint32_t stream) const; // null: none of this stream waits
  const Entry* Newest(uint32_t stream) const;
  void Pop(uint32_t stream);
  void DropFirst(uint32_t stream, size_t length, int64_t duration); // of the oldest packet
  std::deque<Entry> Take(uint32_t stream);                          // all

  size_t Bytes() const { return totalBytes; }
  size_t BytesBefore(int64_t time) const;

 private:
  std::map<uint32_t, std::deque<Entry>> streams;
  size_t totalBytes = 0;
};

} // namespace orva
