// AudioTranscoding passes the decoded audio of a file through an encoder, as one unbroken track from time 0. Gaps
// become silence and overlaps are cut, so that the count of samples is the time.
#pragma once

#include "core/audio/audio_encoding.h"
#include "engine/api/file_tracks.h"

namespace orva {

class AudioTranscoding final : private EncodedAudioSink {
 public:
  // `origin` is the time in the source that becomes 0.
  AudioTranscoding(DecodingReader& reader, int64_t origin, CAVEncoder& encoder, const PcmFormat& format,
                   PacketSink& sink)
      : reader(reader),
        origin(origin),
        format(format),
        sink(sink),
        encoding(encoder, format, *this, /*logNumber=*/0, AudioEncoding::Gaps::ArePauses) {}

  void EncodeUntil(int64_t time); // This may go on for up to one block after `time`.
  void Drain() { encoding.Drain(); }

 private:
  int64_t End() const { return samples * TicksPerSecond / format.sampleRate; }
  void Encode(PcmBytes pcm);
  void EncodeSilence(int64_t duration);

  void OnEncodedAudio(const Packet& packet, const Stamp&) override { sink.PutAudio(0, packet, {}); }
  void OnAudioFailure() override { sink.OnEncoderFailure(Medium::Audio); }
  std::optional<AudioBalance> ReadAudioBalance() override { return std::nullopt; }

  DecodingReader& reader;
  const int64_t origin;
  const PcmFormat format;
  PacketSink& sink;
  AudioEncoding encoding;
  int64_t samples = 0;    // samples of each channel that have been encoded
  bool isRunning = false; // true: the last of them came from the source
};

} // namespace orva
