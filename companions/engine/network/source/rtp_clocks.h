// RtpClocks keeps apart what libav mixes: the RTP timestamps of a session, and what its sender reports say about them.
//
// Of several streams libav returns the times that the last report gives. A report may be false: that of a server whose
// pipeline has only just started is off by the pipeline's latency, often for one stream and not for the other. By then
// the timestamps can't be told any more, and they are the only thing that always counts evenly.
#pragma once

#include "companions/engine/network/source/parameter_set_filter.h"

extern "C" {
#include <libavformat/avformat.h>
}

#include <string_view>
#include <vector>

namespace orva::source {

class RtpClocks {
 public:
  // Give it libav's messages of all levels while a session is opened: only they have the reply to PLAY.
  void ReadMessage(std::string_view message);
  // From here on the packets of an open session have the times that their timestamps count. Call it before the first is
  // read; this object must outlive the context.
  void Attach(AVFormatContext& context);

  // Returns the sender's time where the stream's times have their 0, in ticks, or NoTime before the first report.
  int64_t SenderZero(int stream) const;
  // The server has told the timestamps of one moment, and the times of all streams count from there.
  // Nearly all do, so it is assumed where the host keeps libav's messages to itself.
  bool HaveCommonZero() const { return !streams.empty() && (hasReply ? announcedZeros >= streams.size() : isServed); }

 private:
  struct Format : AVInputFormat {
    RtpClocks* owner;
  };
  struct Stream {
    int64_t senderZero = NoTime, turns = 0; // the latter are whole turns of the timestamp, in its own unit
    bool isKnown = false;
    ParameterSetFilter parameterSets;
  };
  static int ReadPacket(AVFormatContext* context, AVPacket* packet);
  void Note(const AVStream& stream, AVPacket& packet);

  bool isServed = false; // by an RTSP server; a session may also be described by a file
  bool hasReply = false; // of the server's could be read
  size_t announcedZeros = 0;
  decltype(AVInputFormat::read_packet) readPacket = nullptr; // libav's own
  Format format = {};
  std::vector<Stream> streams;
};

} // namespace orva::source
