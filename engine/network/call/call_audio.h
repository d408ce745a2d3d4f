// Brings a session's audio into the form that a call sends. Audio that is in that form already is not coded again.
#pragma once

#include "engine/api/call_link.h"
#include "engine/codecs/codec.h"
#include "engine/network/audio_clock.h"
#include "engine/source/decoders.h"

namespace orva::network {

class CallAudio {
 public:
  using Output = std::function<void(Bytes block, int64_t time)>;

  CallAudio(const call::AudioFormat& fed, const call::AudioFormat& sent) : fed(fed), sent(sent) {}

  bool Open();
  void Add(Bytes packet, int64_t time, const Output& output);

 private:
  bool IsInForm() const;
  void Encode(Bytes pcm, int64_t time, const Output& output);
  void Pass(Bytes block, int64_t time, const Output& output);

  const call::AudioFormat fed, sent;
  source::AudioDecoder decoder; // open where the audio is converted
  source::SourcePacket input;
  std::shared_ptr<EncodesAudio> encoder; // null where it is converted to PCM
  uint32_t frameSamples = 0;
  AudioClock clock;
};

} // namespace orva::network
