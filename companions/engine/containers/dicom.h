// A DICOM recording is an MP4 stream with a header before it and a trailer behind it, written in place. DICOM allows no
// PCM in MP4, so the recording's audio is encoded to AAC on the way.
#pragma once

#include "companions/engine/codecs/codec.h"
#include "companions/engine/containers/track.h"
#include "companions/medical/dicom_video.h"
#include "platform/output_file.h"

namespace orva::containers {

bool FitsDicom(const Track& track); // as far as can be told before its first packet

class DicomEnvelope {
 public:
  bool Open(); // false: the settings are invalid

  // Writes a provisional header, and returns where the stream begins.
  std::optional<uint64_t> Begin(const Tracks& tracks, platform::OutputFile& file);
  // Takes note of a packet, with which the stream may grow to `streamBytes`. Returns false when DICOM can't hold that.
  bool Admit(const TrackPacket& packet, uint64_t streamBytes);
  bool Finish(uint64_t streamBytes, platform::OutputFile& file);

 private:
  medical::VideoEnvelope envelope;
  medical::VideoFormat format;
  uint32_t frames = 0;
};

class PcmToAac {
 public:
  using Sink = std::function<bool(const TrackPacket&)>;

  explicit PcmToAac(Tracks& tracks);                     // makes an AAC track of the one PCM track, if there is one
  bool Add(const TrackPacket& packet, const Sink& sink); // the packets of other tracks pass
  bool Drain(const Sink& sink);

 private:
  bool Pass(const Packet& encoded, const Sink& sink) const;

  uint32_t slot = TrackSlots;
  Track pcm;
  std::shared_ptr<EncodesAudio> encoder;
  std::vector<uint8_t> pending; // a block may end in the middle of a sample frame
};

} // namespace orva::containers
