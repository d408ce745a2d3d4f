// An RtpPackager makes RTP of packets. A chunk holds it as it travels inside an RTSP connection: each RTP packet after
// '$', a channel and a length. The channel is twice the number of the medium.
#pragma once

#include "engine/network/stream.h"

namespace orva::network {

inline constexpr size_t FramePrefixBytes = 4, RtpHeaderBytes = 12;
inline constexpr size_t MaxRtpPayloadBytes = 1400 - RtpHeaderBytes;
inline constexpr uint8_t TsPayloadType = 33;

void AppendFrame(std::string& out, uint8_t channel, std::string_view packet);
// Takes the first packet off a chunk's bytes.
std::string_view NextFramedPacket(std::string_view& rest);
inline uint32_t MediumOf(const Chunk& chunk) { return uint8_t(chunk.bytes[1]) / 2; }

uint32_t RtpClockOf(const Track& track);
uint8_t PayloadTypeOf(const Track& track);

// An RtpSource is one medium's numbering of packets and time.
class RtpSource {
 public:
  RtpSource(uint32_t medium, uint8_t payloadType, uint32_t clock);

  // The payload is the two parts together.
  void AppendPacket(std::string& out, int64_t time, bool marker, std::string_view header, std::string_view body);
  uint32_t Timestamp(int64_t time) const;
  std::string SenderReport(int64_t time, uint64_t ntpTime, std::string_view canonicalName) const;

 private:
  const uint8_t channel, payloadType;
  const uint32_t clock, ssrc, firstTimestamp;
  uint16_t sequence;
  uint32_t packets = 0, payloadBytes = 0;
};

class RtpPackager : public Packager {
 public:
  SharedChunk Package(const StreamPacket& packet) final;
  void Move(Chunk& frame, int64_t time, size_t copies) const final;

  const std::vector<RtpSource>& Sources() const { return sources; } // by medium
  // This RTCP ties the medium's timestamps to a wall clock that all media share, which is how players synchronize them.
  std::string SenderReport(uint32_t medium, int64_t time) const;

 protected:
  RtpPackager();
  virtual void Packetize(const StreamPacket& packet, std::string& out) = 0;

  std::vector<RtpSource> sources;

 private:
  const std::string canonicalName;
  int64_t clockAtZero = 0, latestTime = 0; // the steady clock at time 0 of the stream; the latest packet's time
  std::string framed;                      // kept for its capacity
};

// There is a medium for each track. Returns null, with a log line, when a track is refused.
std::unique_ptr<RtpPackager> CreateRtpPackager(const std::vector<Track>& tracks);

} // namespace orva::network
