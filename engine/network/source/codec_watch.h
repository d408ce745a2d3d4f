// libavformat 5.1 keeps the first codec of a PID for good, whatever later PMTs say. A CodecWatch reads the bytes
// between a transport stream's protocol and its demuxer, and ends the stream when a sender comes back with other
// codecs.
#pragma once

#include "engine/bitstream.h"

#include <map>

struct AVFormatContext;
struct AVIOContext;

namespace orva::source {

class CodecWatch {
 public:
  explicit CodecWatch(AVFormatContext& context); // which is open, and is not closed before this ends
  ~CodecWatch();
  CodecWatch(const CodecWatch&) = delete;
  CodecWatch& operator=(const CodecWatch&) = delete;

  bool HasSeenChange() const { return hasSeenChange; }

 private:
  int Read(uint8_t* buffer, int capacity);
  void InspectPacket(Bytes packet);
  void InspectPmt(Bytes section);

  AVFormatContext& context;
  AVIOContext* const protocol;
  std::vector<uint8_t> pending;                       // the beginning of a packet
  std::map<std::pair<int, int>, uint8_t> streamTypes; // by program and PID
  bool hasSeenChange = false;
};

} // namespace orva::source
