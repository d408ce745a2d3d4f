// A LibavDevice is an input device of libavdevice with its decoder. It gives raw video or audio, whatever the device
// sends.
#pragma once

#include "engine/libav.h"

#include <map>
#include <string>

struct AVFormatContext;

namespace orva {

class LibavDevice {
 public:
  using Options = std::map<const char*, std::string>;

  LibavDevice() = default;
  LibavDevice(const LibavDevice&) = delete;
  LibavDevice& operator=(const LibavDevice&) = delete;
  ~LibavDevice() { Close(); }

  // `kind` is the device class as libavdevice calls it. A refusal is logged.
  bool Open(const char* kind, const std::string& device, const Options& options);
  void Close();
  bool IsOpen() const { return input != nullptr; }

  // Does not wait for a sample, unless the device class can't do otherwise. A device that has failed closes itself.
  const AVFrame* Read(); // valid until the next call; null: none yet

 private:
  int OpenDecoder();

  AVFormatContext* input = nullptr;
  CodecContextPointer decoder;
  const PacketPointer packet = Own(av_packet_alloc());
  const FramePointer frame = Own(av_frame_alloc());
};

} // namespace orva
