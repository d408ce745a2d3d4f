/*
 * Encodes raw pictures, or takes samples that are compressed already, and writes them to the
 * output. The encoder may hand a sample out later than its picture went in, so Write finds the
 * host time through the latest stamp, and Close drains what is left before it destroys the
 * encoder.
 */
#include "recording/video_track.h"

#include "core/status.h"

#include <utility>

namespace orva {

bool VideoTrack::OpenEncoder(const RecordSettings& settings) {
  const PictureFormat& format = settings.video.format;
  encoder.colourSpace = format.colourSpace;
  encoder.width = format.width;
  encoder.height = format.height;
  encoder.frameRate = format.frameRate;
  if (encoder.SetVideoProperty(settings.video.encoder, nullptr, nullptr) != status::Success) return false;
  return encoder.CreateEx(settings.hdr ? settings.hdr->data() : nullptr, 0, 0) && encoder.Run();
}

void VideoTrack::Close() {
  if (!encoder.HasVideo()) return;
  for (EncodedSample sample; encoder.DrainVideo(&sample);) Write(sample);
  encoder.Destroy(true);
}

void VideoTrack::EncodeVideo(const RawFrame& frame, const Stamp& stamp, bool makeKeyFrame) {
  // Stores the new stamp before Write needs it. The first picture of another stretch is made a key
  // frame, even if the host asked for none.
  const bool beginsStretch = std::exchange(latest, stamp).stretch != stamp.stretch;
  EncodedSample sample;
  if (encoder.EncodeVideo(frame, stamp.time, makeKeyFrame || beginsStretch, &sample)) return Write(sample);
  output.ReportFailure(ORVA_RECORD_FAIL_VIDEO_ENCODER);
  MarkUnderWay();
}

void VideoTrack::WriteCompressedVideo(std::span<const uint8_t> sample, bool isKeyFrame, const Stamp& stamp) {
  // Presentation and decoding time are the same here, as the host gives only one.
  output.WriteVideo({const_cast<uint8_t*>(sample.data()), uint32_t(sample.size()), isKeyFrame, stamp.time, stamp.time},
                    stamp.hostTime);
  MarkUnderWay();
}

uint32_t VideoTrack::ChangeRate(const EncoderSettings& settings) {
  return encoder.SetVideoDynamicPropertyEx(settings.mode, settings.quality, settings.bitRate, settings.gop);
}

void VideoTrack::Write(const EncodedSample& sample) {
  // The encoder can succeed without having a sample ready yet.
  if (!sample.length) return;
  output.WriteVideo(sample, latest.At(sample.presentationTime).hostTime);
  MarkUnderWay();
}

void VideoTrack::MarkUnderWay() {
  // The exchange lets onUnderWay run once only, even if two threads arrive together.
  if (!isUnderWay.exchange(true)) onUnderWay();
}

} // namespace orva
