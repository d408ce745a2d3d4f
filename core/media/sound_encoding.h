// SoundEncoding: takes one stream of PCM through an encoder, and keeps it in step with the pictures of its record
// across pauses and drifting clocks. One thread at a time.
#pragma once

#include "core/encoder.h"
#include "core/media/pcm.h"

#include <optional>

namespace orva {

// What a writer has got, where both streams take their times from counts.
struct SoundBalance {
  double videoSeconds = 0;
  uint64_t dueBytes = 0, writtenBytes = 0;
};

class SoundEncoding {
 public:
  class Output {
   public:
    virtual void WriteEncodedSound(const EncodedSample& sample, const Stamp& stamp) = 0;
    virtual void OnSoundFailure() = 0;
    virtual std::optional<SoundBalance> ReadSoundBalance() = 0; // nothing: no correction now

   protected:
    ~Output() = default;
  };

  // The PCM has the encoder's format. `record` is the number that log lines show.
  SoundEncoding(CAVEncoder& encoder, const PcmFormat& format, Output& output, uint32_t record)
      : encoder(encoder), format(format), output(output), record(record) {}

  void Encode(PcmBytes pcm, Stamp stamp);
  void Drain(); // at the end of the record: writes what the encoder still holds

 private:
  enum class Drift { None, Ahead, Behind };

  void CloseSeam(PcmBytes* pcm, Stamp* stamp);
  Drift MeasureDrift(size_t blockBytes);
  void EncodeBlocks(PcmBytes pcm, Stamp start);
  void Write(const EncodedSample& sample);

  CAVEncoder& encoder;
  const PcmFormat format;
  Output& output;
  const uint32_t record;
  Stamp end; // of the sound that has gone into the encoder
  std::optional<int64_t> driftBase;
};

} // namespace orva
