// A CallOpusDecoder decodes the Opus of a call and leaves no holes where packets were lost. The last lost packet is
// restored from the error correction data (FEC) in the next one, if the peer sends it. libopus conceals the others.
#pragma once

#include "engine/sample_buffers.h"
#include "engine/source/stream_info.h"

#include <memory>
#include <optional>

struct OpusDecoder;

namespace orva::source {

class CallOpusDecoder {
 public:
  // Returns the audio as 16-bit PCM in stereo at 48 kHz, in which calls carry Opus, with replacements for lost packets
  // before it. For a damaged packet the result is empty. The audio may be written, and stays intact over the next call.
  std::span<uint8_t> Decode(const SourcePacket& packet);
  int64_t Time() const { return time; } // of the audio that was returned last
  void Close() { decoder.reset(), next.reset(); }

 private:
  struct Free {
    void operator()(OpusDecoder* made) const;
  };
  std::unique_ptr<OpusDecoder, Free> decoder;
  std::optional<int64_t> next; // when the next packet is due
  int64_t time = 0;
  SampleBuffers buffers;
};

} // namespace orva::source
