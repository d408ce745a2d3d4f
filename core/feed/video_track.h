// VideoTrack: encodes the frames of one recording and hands them to its output. One thread at a time, apart from
// ChangeRate and IsUnderWay.
#pragma once

#include "core/feed/frame_queue.h"
#include "recording/record_output.h"

#include <functional>

namespace orva {

class VideoTrack {
 public:
  // `onUnderWay` is called once, on the thread that encodes, when IsUnderWay has become true.
  VideoTrack(RecordOutput& output, std::function<void()> onUnderWay)
      : output(output), onUnderWay(std::move(onUnderWay)) {}

  bool OpenEncoder(const RecordSettings& settings);
  // Writes what the encoder still holds.
  void Close();

  void EncodeVideo(const RawFrame& frame, const Stamp& stamp, bool makeKeyFrame);
  void WriteCompressedVideo(std::span<const uint8_t> packet, bool isKeyFrame, const Stamp& stamp);
  uint32_t ChangeRate(const EncoderSettings& settings); // a status code

  // The first frame has reached the output, or has failed: the audio need not wait for it any longer.
  bool IsUnderWay() const { return isUnderWay; }

 private:
  void Write(const Packet& packet);
  void MarkUnderWay();

  RecordOutput& output;
  const std::function<void()> onUnderWay;
  CAVEncoder encoder;
  Stamp latest; // of the last frame that went into the encoder
  std::atomic<bool> isUnderWay = false;
};

} // namespace orva
