// A PacketForm brings the packets of one stream from the form of their container into the library's: H.264 and H.265 as
// Annex B, and every video key frame with the parameter sets or the sequence header that it needs; G.726 with the first
// sample in the high bits of a byte; PCM with the low byte of a sample first. Other codecs pass unchanged.
#pragma once

#include "engine/source/stream_info.h"

namespace orva::source {

inline constexpr int G726Bits = 4; // in a sample of the one kind that has a code

class PacketForm {
 public:
  explicit PacketForm(const AVCodecParameters& container);

  // These are the parameters of the converted packets. They are another object once a packet has brought a new audio
  // header.
  const std::shared_ptr<const AVCodecParameters>& Parameters() const { return parameters; }
  void Convert(SourcePacket& packet);

 private:
  void ReadVideoHeader(Bytes extradata);
  void ConvertVideo(SourcePacket& packet);
  void AddParameterSets(SourcePacket& packet);
  void ReverseSamples(SourcePacket& packet);

  std::shared_ptr<const AVCodecParameters> parameters;
  uint32_t videoCodec = 0; // FourCC; 0 for what has none
  size_t lengthBytes = 0;  // in front of each NAL unit; 0: the container has Annex B
  bool swapsNibbles = false;
  size_t reversedBytes = 0;           // in each sample of PCM; 0: the order is right
  std::vector<uint8_t> parameterSets; // the latest
  std::vector<uint8_t> scratch;
};

} // namespace orva::source
