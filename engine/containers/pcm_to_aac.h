// PcmToAac encodes a recording's PCM on the way into a file that has no room for it.
#pragma once

#include "engine/codecs/codec.h"
#include "engine/containers/container.h"
#include "engine/containers/track.h"

#include <functional>

namespace orva::containers {

// Returns the tracks as a file of this format has them: with AAC where PCM finds no room beside the video.
Tracks StoredTracks(const ContainerFormat& format, Tracks tracks);

class PcmToAac {
 public:
  using Sink = std::function<bool(const TrackPacket&)>;

  // The PCM tracks of `given` that are not PCM in `stored` are encoded.
  PcmToAac(const Tracks& given, const Tracks& stored);
  bool IsNeeded() const { return !encoders.empty(); }

  bool Add(const TrackPacket& packet, const Sink& sink); // the packets of other tracks pass
  bool Drain(const Sink& sink);                          // false: not all audio could be encoded and passed on

 private:
  struct TrackEncoder {
    uint32_t slot;
    Track pcm;
    std::shared_ptr<EncodesAudio> encoder;
  };

  bool Encode(const TrackEncoder& track, const TrackPacket& packet, const Sink& sink);

  std::vector<TrackEncoder> encoders;
  bool hasFailed = false;
};

} // namespace orva::containers
