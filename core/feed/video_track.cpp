#include "core/feed/video_track.h"

#include "core/api/status.h"
#include "core/runtime/log.h"

#include <algorithm>
#include <utility>

namespace orva {

namespace {

constexpr int64_t LongestStepBack = TicksPerSecond / 4; // which is no jump of the clock

// Whatever card the host names, the software encoder codes stereo: only it can say that a frame holds two eyes.
EncoderSettings EncoderOf(const FeedSettings& settings) {
  EncoderSettings encoder = settings.video.encoder;
  if (encoder.format != video::H264Stereo) return encoder;
  encoder.type = uint32_t(EncoderType::Software);
  encoder.multiThread = 1;
  if (!settings.IsStereo()) encoder.format = video::H264;
  return encoder;
}

} // namespace

bool VideoTrack::OpenEncoder(const FeedSettings& settings) {
  const FrameFormat& frames = settings.video.format;
  const bool isOpen = encoder.Create({.format = {.colorSpace = frames.colorSpace,
                                                 .width = frames.width,
                                                 .height = frames.height,
                                                 .frameRate = frames.frameRate},
                                      .settings = EncoderOf(settings),
                                      .colorMetadata = settings.hdr,
                                      .mostSliceBytes = settings.mostSliceBytes,
                                      .takesAnyRawLayout = settings.takesAnyRawLayout});
  if (!isOpen) return false;
  if (frames.frameRate > 0) longestStep = std::max(longestStep, int64_t(2 * TicksPerSecond / frames.frameRate));
  if (settings.countsFrames && frames.frameRate > 0) slotPeriod = int64_t(TicksPerSecond / frames.frameRate);
  encoder.Run();
  return true;
}

// A camera may be faster than its rate, and after a standstill a host feeds its backlog at once. With those frames all
// later ones would be late.
bool VideoTrack::TakePlaceFor(const Stamp& stamp) {
  if (!slotPeriod) return true;
  const int64_t time = int64_t(stamp.time);
  const bool hasPlace = !slotsEnd || slotsEnd - time <= slotPeriod;
  if (!hasPlace && !std::exchange(hasLoggedSurplus, true))
    WriteLog("CH%02d: frames are left out that come faster than the frame rate, because the file has no place for them",
             parts.logNumber);
  if (hasPlace) slotsEnd = std::max(slotsEnd, time) + slotPeriod;
  return hasPlace;
}

void VideoTrack::Close() {
  if (!encoder.HasVideo()) return;
  Drain();
  encoder.Destroy(true);
}

void VideoTrack::Drain() {
  for (Packet packet; encoder.DrainVideo(&packet);) OfferWithSideData(packet);
}

void VideoTrack::EncodeVideo(const FrameView& frame, const Stamp& given, bool makeKeyFrame, Bytes sideData) {
  needsKeyFrame |= makeKeyFrame;
  needsKeyFrame |= parts.sink.TakeKeyFrameRequest();
  if (!TakePlaceFor(given)) return;
  // The encoder is emptied before a jump of the clock. With B-frames, a packet would otherwise have a DTS from before
  // the jump and a PTS from behind it.
  const int64_t step = int64_t(given.time - latest.time);
  const bool follows = encoder.HasVideo() && latest.IsForOutput();
  if (follows && (step > longestStep || step < -LongestStepBack)) Drain();
  // Frames keep their order where the times of the host go back a little.
  const Stamp stamp = follows && step < 0 && step >= -LongestStepBack ? given.Later(1 - step) : given;
  const bool beginsSection = std::exchange(latest, stamp).section != stamp.section;
  pendingSideData.Put(stamp.time, sideData);
  makeKeyFrame = std::exchange(needsKeyFrame, false) || beginsSection;
  Packet packet;
  if (encoder.EncodeVideo(frame, stamp.time, makeKeyFrame, &packet)) return OfferWithSideData(packet);
  if (!encoder.HasVideo()) LogMissingEncoder();
  parts.sink.OnEncoderFailure(Medium::Video);
  MarkUnderWay();
}

void VideoTrack::EncodePair(const FrameView& left, const FrameView& right, const Stamp& stamp, bool makeKeyFrame) {
  PackedFrame joined = joinedEyes.Hold(left.colorSpace, left.width, left.height);
  fitter.JoinEyes(left, right, StereoLayout::SideBySide, joined.Planes());
  joined.isFromRgb = left.isFromRgb;
  EncodeVideo(joined.Planes(), stamp, makeKeyFrame);
}

void VideoTrack::OfferWithSideData(const Packet& packet) {
  if (!packet.length) return;
  const uint64_t time = packet.pts;
  Offer(packet, {.hostTime = latest.At(time).hostTime, .sideData = pendingSideData.Take(time)}, latest);
}

void VideoTrack::Offer(const Packet& packet, const PacketInfo& info, const Stamp& newest) {
  if (!parts.observer.OnVideoPacket(info.hostTime, packet)) parts.sink.PutVideo(packet, info);
  MarkUnderWay();
  onPacket(newest);
}

Status VideoTrack::ChangeRate(const EncoderSettings& settings) {
  return encoder.SetVideoDynamicPropertyEx(settings.mode, settings.quality, settings.bitRate, settings.gop);
}

void VideoTrack::LogMissingEncoder() {
  if (!std::exchange(hasLoggedMissingEncoder, true))
    WriteLog(
        "CH%02d: raw frames are not encoded, because the start had no flag for that (ORVA_RECORD_ENCODE, of a "
        "session ORVA_BROADCAST_FLAG_ENCODE)",
        parts.logNumber);
}

void VideoTrack::MarkUnderWay() {
  if (!isUnderWay.exchange(true)) onUnderWay();
}

} // namespace orva
