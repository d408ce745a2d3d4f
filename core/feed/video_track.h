// A VideoTrack encodes the frames of a feed, and passes the packets to the observer and the sink. Raw frames come from
// one thread at a time, and packets from one; ChangeRate and IsUnderWay are for any thread.
#pragma once

#include "core/encoder.h"
#include "core/feed/feed_parts.h"
#include "core/feed/feed_settings.h"
#include "core/feed/frame_fitter.h"
#include "core/feed/side_data.h"

#include <functional>

namespace orva {

class VideoTrack {
 public:
  // Both are called on the thread that encodes: once, when IsUnderWay has become true, and behind each packet, with
  // the stamp of the latest frame.
  VideoTrack(const FeedParts& parts, std::function<void()> onUnderWay, std::function<void(const Stamp&)> onPacket)
      : parts(parts), onUnderWay(std::move(onUnderWay)), onPacket(std::move(onPacket)) {}

  bool OpenEncoder(const FeedSettings& settings);
  void Close(); // writes what the encoder still holds

  void EncodeVideo(const FrameView& frame, const Stamp& stamp, bool makeKeyFrame, Bytes sideData = {});
  void EncodePair(const FrameView& left, const FrameView& right, const Stamp& stamp, bool makeKeyFrame);
  void Offer(const Packet& packet, const PacketInfo& info, const Stamp& newest); // of the frames so far
  Status ChangeRate(const EncoderSettings& settings);

  // This is true once the first frame has reached the output, or has failed: the audio need not wait for it any longer.
  bool IsUnderWay() const { return isUnderWay; }

 private:
  bool TakePlaceFor(const Stamp& stamp);
  void Drain();
  void OfferWithSideData(const Packet& packet);
  void MarkUnderWay();
  void LogMissingEncoder();

  const FeedParts parts;
  const std::function<void()> onUnderWay;
  const std::function<void(const Stamp&)> onPacket;
  CAVEncoder encoder;
  Stamp latest;                         // of the last frame that went into the encoder
  int64_t longestStep = SameClock;      // from frame to frame, without a jump
  int64_t slotPeriod = 0, slotsEnd = 0; // where frames are counted: for how long each is shown, and all so far
  bool hasLoggedSurplus = false, needsKeyFrame = false;
  PendingSideData pendingSideData;
  FrameFitter fitter;
  FrameBuffer joinedEyes;
  std::atomic<bool> isUnderWay = false;
  bool hasLoggedMissingEncoder = false;
};

} // namespace orva
