// A CameraStream gets the frames of a camera or a video card from Video4Linux.
#pragma once

#include "engine/capture/camera_layouts.h"
#include "platform/camera.h"

#include <array>
#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <vector>

namespace orva {

class CameraStream {
 public:
  CameraStream() = default;
  CameraStream(const CameraStream&) = delete;
  CameraStream& operator=(const CameraStream&) = delete;
  ~CameraStream() { Stop(); }

  // Sets all that another program may have left otherwise. A refusal is returned as errno has it, and leaves the device
  // closed.
  int Start(const std::string& path, const platform::CameraMode& mode, uint32_t input);
  void Stop();
  bool IsRunning() const { return camera != nullptr; }
  double FrameRate() const { return frameRate; } // what the device has settled on

  // Hands the newest frame over, with its time by the steady clock, and returns what the consumer does. It waits for
  // one only for so many milliseconds, and returns false when none came or it was damaged. A device that has gone stops
  // the stream.
  using Consumer = std::function<bool(const LibavFrame& frame, std::chrono::steady_clock::time_point time)>;
  bool TakeNewest(int longestWait, const Consumer& consume);

 private:
  // Most drivers have the whole frame in one plane of memory, whatever its layout. Some have one for each color plane.
  static constexpr size_t MostPlanes = 3;
  using Planes = std::array<std::span<uint8_t>, MostPlanes>;
  struct Buffer {
    uint32_t index, length; // the length counts for compressed frames, which have one plane
    Planes memory;          // from the first byte of the frame on
    bool isDamaged;
    std::chrono::steady_clock::time_point time;
  };
  int SetFormat(const platform::CameraMode& mode);
  void SetRate(double rate);
  int ShareBuffers();
  bool Map(uint32_t index);
  std::optional<Buffer> Dequeue();
  bool Enqueue(uint32_t index);
  bool Consume(const Buffer& buffer, const Consumer& consume);
  LibavFrame DescribeRaw(const Planes& memory) const;
  LibavFrame ToKnownLayout(const LibavFrame& frame);
  LibavFrame SplitChroma(const LibavFrame& frame);
  LibavFrame ToEightBits(const LibavFrame& gray);
  LibavFrame NameRange(const LibavFrame& frame);
  LibavFrame Decode(const Buffer& buffer);
  void Skip(const Buffer& buffer);

  std::unique_ptr<platform::Camera> camera; // open while it runs
  uint32_t bufferType = 0;
  std::vector<Planes> buffers; // memory of the driver
  const CameraLayout* layout = nullptr;
  uint32_t width = 0, height = 0, planeCount = 1;
  std::array<uint32_t, MostPlanes> rowBytes = {};
  size_t frameBytes = 0;    // in the first plane of memory
  Matrix matrix = {};       // of raw frames
  bool isFullRange = false; // likewise
  double frameRate = 0;
  bool hasDroppedOld = false; // of the frames that came last
  CodecContextPointer decoder;
  FramePointer regrouped, fullRange; // only for layouts that libswscale misreads, and for frames of the full range
  FrameScaler regrouper;
  const PacketPointer packet = Own(av_packet_alloc());
  const FramePointer decoded = Own(av_frame_alloc());
};

} // namespace orva
