#include "core/feed/video_track.h"

#include "core/api/status.h"

#include <utility>

namespace orva {

bool VideoTrack::OpenEncoder(const RecordSettings& settings) {
  const FrameFormat& format = settings.video.format;
  encoder.colorSpace = format.colorSpace;
  encoder.width = format.width;
  encoder.height = format.height;
  encoder.frameRate = format.frameRate;
  if (encoder.SetVideoProperty(settings.video.encoder, nullptr, nullptr) != status::Success) return false;
  return encoder.CreateEx(settings.hdr ? settings.hdr->data() : nullptr, 0, 0) && encoder.Run();
}

void VideoTrack::Close() {
  if (!encoder.HasVideo()) return;
  for (Packet packet; encoder.DrainVideo(&packet);) Write(packet);
  encoder.Destroy(true);
}

void VideoTrack::EncodeVideo(const RawFrame& frame, const Stamp& stamp, bool makeKeyFrame) {
  const bool beginsStretch = std::exchange(latest, stamp).stretch != stamp.stretch;
  Packet packet;
  if (encoder.EncodeVideo(frame, stamp.time, makeKeyFrame || beginsStretch, &packet)) return Write(packet);
  output.ReportFailure(ORVA_RECORD_FAIL_VIDEO_ENCODER);
  MarkUnderWay();
}

void VideoTrack::WriteCompressedVideo(std::span<const uint8_t> packet, bool isKeyFrame, const Stamp& stamp) {
  output.WriteVideo({const_cast<uint8_t*>(packet.data()), uint32_t(packet.size()), isKeyFrame, stamp.time, stamp.time},
                    stamp.hostTime);
  MarkUnderWay();
}

uint32_t VideoTrack::ChangeRate(const EncoderSettings& settings) {
  return encoder.SetVideoDynamicPropertyEx(settings.mode, settings.quality, settings.bitRate, settings.gop);
}

void VideoTrack::Write(const Packet& packet) {
  if (!packet.length) return;
  output.WriteVideo(packet, latest.At(packet.presentationTime).hostTime);
  MarkUnderWay();
}

void VideoTrack::MarkUnderWay() {
  if (!isUnderWay.exchange(true)) onUnderWay();
}

} // namespace orva
