// A StreamMuxer is a muxer of libavformat that writes to memory, and each packet at once.
#pragma once

#include "engine/libav.h"
#include "engine/network/stream.h"

#include <functional>

struct AVFormatContext;
struct AVIOContext;

namespace orva::network {

struct MuxerSetup {
  const char* name;
  std::string options = {};      // "key=value:key=value"
  std::span<const int> ids = {}; // of the tracks, in transport streams
  int packetBytes = 0;           // for muxers of datagrams: the output gets each by itself
  bool needsOneOrder = false;    // DTS must rise over all tracks, not only in each
};

class StreamMuxer {
 public:
  using Output = std::function<void(std::string_view bytes)>;

  // Writes the header. Returns null, with a log line, when the muxer refuses the tracks.
  static std::unique_ptr<StreamMuxer> Open(const MuxerSetup& setup, std::span<const Track> tracks, Output output);
  ~StreamMuxer();

  bool Write(const StreamPacket& packet);
  void SetOption(const char* key, const char* value);

 private:
  explicit StreamMuxer(Output output) : output(std::move(output)) {}
  int Begin(const MuxerSetup& setup, std::span<const Track> tracks);

  Output output;
  AVFormatContext* context = nullptr;
  AVIOContext* io = nullptr;
  const PacketPointer avPacket = Own(av_packet_alloc());
  std::vector<int64_t> nextTimes; // the earliest DTS for each track, in its own unit
  std::vector<uint8_t> padded;
  bool needsOneOrder = false, hasHeader = false;
};

} // namespace orva::network
