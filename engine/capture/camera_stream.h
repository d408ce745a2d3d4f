// A CameraStream gets the frames of a camera or a video card from Video4Linux.
#pragma once

#include "engine/capture/camera_layouts.h"
#include "platform/camera.h"

#include <chrono>
#include <functional>
#include <mutex>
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

  // These return a refusal as errno has it. Open lets no other stream of this process near the camera until Stop.
  int Open(const std::string& path);
  int Start(const platform::CameraMode& mode);
  void Stop();
  bool IsRunning() const { return isRunning; }
  const platform::Camera& Device() const { return *camera; } // while it is open
  double FrameRate() const { return frameRate; }             // what the device has settled on

  // Hands the newest frame over, with its time by the steady clock, and returns what the consumer does. It waits for
  // one only for so many milliseconds, and returns false when none came or it was damaged. A device that has gone, or
  // has sent nothing for seconds, stops the stream.
  using Consumer = std::function<bool(const LibavFrame& frame, std::chrono::steady_clock::time_point time)>;
  bool TakeNewest(int longestWait, const Consumer& consume);

 private:
  using Memory = std::span<uint8_t>;
  struct Buffer {
    uint32_t index;
    Memory frame; // empty: it is damaged
    std::chrono::steady_clock::time_point time;
  };
  enum class Fields { Together, TopFirst, BottomFirst }; // the last two: one field lies behind the other

  int SetFormat(const platform::CameraMode& mode);
  int ShareBuffers();
  void ReleaseBuffers();
  bool Map(uint32_t index);
  std::optional<Buffer> Dequeue();
  bool Enqueue(uint32_t index);
  bool IsSilent() const;
  bool Consume(const Buffer& buffer, const Consumer& consume);
  LibavFrame DescribeRaw(Memory memory) const;
  LibavFrame Regroup(const LibavFrame& frame);
  LibavFrame ToUsualGray(const LibavFrame& gray);
  LibavFrame Weave(const LibavFrame& fields);
  LibavFrame Decode(Memory memory);
  void Skip(const Buffer& buffer);

  std::optional<platform::Camera> camera;
  std::unique_lock<std::mutex> capture;
  bool isRunning = false;
  std::vector<Memory> buffers; // of the driver
  const CameraLayout* layout = nullptr;
  uint32_t width = 0, height = 0, rowBytes = 0;
  Fields fields = Fields::Together;
  Matrix matrix = {}; // of raw frames
  double frameRate = 0;
  std::chrono::steady_clock::time_point lastArrival; // of a frame, damaged ones included
  bool hasDroppedOld = false;                        // The frames that came last were too old to be shown.
  CodecContextPointer decoder;
  FramePointer regrouped; // only for frames that the library doesn't know in this form
  const PacketPointer packet = Own(av_packet_alloc());
  const FramePointer decoded = Own(av_frame_alloc());
};

} // namespace orva
