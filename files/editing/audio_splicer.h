// An AudioSplicer joins pieces of audio tracks into one without decoding. Many players count samples and ignore
// timestamps, so packets follow each other seamlessly, and at each seam the piece begins with the packet that keeps it
// closest to its video. The error stays below half a packet however many seams there are, and PCM is cut to the sample.
#pragma once

#include "core/packet_sink.h"
#include "engine/api/file_tracks.h"

namespace orva::editing {

class AudioSplicer {
 public:
  AudioSplicer(PacketSink& sink, const FileDescription& formats);

  // The piece begins at `outputTime`, which is the source's time and `shift`. `reader` may be null, and must last until
  // the next call.
  void Begin(PacketReader* reader, int64_t shift, int64_t outputTime);
  void WriteUntil(int64_t outputTime); // This writes the packets that lie mostly before `outputTime`.
  void EndAt(int64_t outputTime);      // This writes the rest of the piece.

  std::optional<int64_t> NextTime() const; // time in the output of the piece's next packet
  std::optional<int64_t> End() const;      // end of what has been written

 private:
  int64_t SamplesOf(const StoredPacket& packet) const;
  int64_t DurationOf(int64_t samples) const;
  Bytes PcmBefore(const StoredPacket& packet, int64_t outputTime) const;
  void Write(StoredPacket packet);

  PacketSink& sink;
  const uint32_t format;
  const PcmFormat pcm;
  PacketReader* reader = nullptr;
  std::optional<StoredPacket> next;
  int64_t shift = 0, pieceStart = 0;
  bool isAtSeam = false; // true: nothing of the piece is written yet
  // The output has run without a gap since `runStart`, for `runSamples` samples.
  std::optional<int64_t> runStart;
  int64_t runSamples = 0;
};

} // namespace orva::editing
