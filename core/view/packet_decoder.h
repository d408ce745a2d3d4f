// These decoders are for packets that the library already holds, such as a host's compressed input. Only one thread may
// use a decoder at a time.
#pragma once

#include "core/frame_planes.h"
#include "core/view/owned_component.h"

#include <optional>
#include <span>
#include <vector>

namespace orva {

class VideoPacketDecoder {
 public:
  // `videoFormat` and `vendor` are numbered as for encoders. The result is false when there is no such decoder.
  bool Open(uint32_t videoFormat, uint32_t vendor, const FrameFormat& format);
  void Close() { decoder = {}; }
  // The result is YV12 of the format's size, which is valid until the next call. It is empty while the decoder has no
  // frame.
  std::optional<PackedFrame> Decode(std::span<const uint8_t> packet);

 private:
  OwnedComponent decoder;
  FrameBuffer memory;
  PackedFrame frame;
};

class AudioPacketDecoder {
 public:
  bool Open(uint32_t audioFormat, const PcmFormat& format);
  void Close() { decoder = {}; }
  std::span<const uint8_t> Decode(std::span<const uint8_t> packet); // PCM, valid until the next call

 private:
  OwnedComponent decoder;
  std::vector<uint8_t> pcm;
};

} // namespace orva
