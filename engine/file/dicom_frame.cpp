#include "engine/api/dicom.h"
#include "engine/file/track_reader.h"
#include "engine/libav_log.h"
#include "engine/source/decoders.h"
#include "platform/free_with.h"

extern "C" {
#include <libswscale/swscale.h>
}

namespace orva {
namespace {

using medical::Image;
using medical::Result;
using namespace source;

// The colors are those that players show: the stream names their matrix and range.
bool Convert(const AVFrame& frame, Image& bgr) {
  const std::unique_ptr<SwsContext, FreeWith<sws_freeContext>> context(sws_getContext(
      frame.width, frame.height, AVPixelFormat(frame.format), int(bgr.width), int(bgr.height), AV_PIX_FMT_BGR24,
      SWS_BICUBIC | SWS_ACCURATE_RND | SWS_FULL_CHR_H_INT | SWS_FULL_CHR_H_INP, nullptr, nullptr, nullptr));
  if (!context) return false;
  constexpr int Neutral = 1 << 16;
  const bool isFullRange = frame.color_range == AVCOL_RANGE_JPEG;
  sws_setColorspaceDetails(context.get(),
                           sws_getCoefficients(TagOf(MatrixOf(frame.colorspace, frame.width, frame.height))),
                           isFullRange, sws_getCoefficients(SWS_CS_DEFAULT), /*dstRange=*/1, 0, Neutral, Neutral);
  const int stride = int(bgr.width) * 3;
  // libswscale writes whole vectors, so it writes a little past the end.
  constexpr size_t Margin = 64;
  bgr.pixels.resize(size_t(stride) * bgr.height + Margin);
  uint8_t* const planes[] = {bgr.pixels.data()};
  const int rows = sws_scale(context.get(), frame.data, frame.linesize, 0, frame.height, planes, &stride);
  bgr.pixels.resize(bgr.pixels.size() - Margin);
  return rows == int(bgr.height);
}

Result RenderVideoFrame(const std::string& path, uint32_t number, Image* bgr) {
  if (const Result result = medical::ReadImageSize(path, bgr); result != Result::Done) return result;
  const OwnLibavWork work;
  const std::shared_ptr<SourceFile> file = SourceFile::Open({.path = path});
  VideoDecoder decoder;
  if (!file || !file->Video() || !decoder.Open(*file->Video(), Vendor::Software, VideoDecoder::Threads::Slices))
    return medical::Fail(Result::Unreadable, path, "its video can't be decoded");
  if (number >= file->PacketCount(StreamKind::Video))
    return medical::Fail(Result::InvalidArgument, path, "it has no such frame");
  TrackReader reader(file, StreamKind::Video);
  SourcePacket packet;
  // A bare stream has no times, so its frames are counted.
  const bool hasTimes = reader.Read(packet) && packet.libav->pts != NoTime;
  const int64_t time = hasTimes && number ? file->FrameTime(number).value_or(0) : 0;
  uint32_t framesBefore = hasTimes ? 0 : number;
  if (time > 0)
    reader.Seek(time + TimeTolerance);
  else
    reader.Rewind();
  while (reader.Decode(decoder)) {
    if (framesBefore ? framesBefore-- : time > 0 && decoder.Time() < time - TimeTolerance) continue;
    if (!Convert(decoder.Frame(), *bgr)) return medical::Fail(Result::Failed, path, "the frame can't be converted");
    return Result::Done;
  }
  return medical::Fail(Result::Unreadable, path, "the frame is damaged");
}

} // namespace

Result RenderDicomFrame(const std::string& path, uint32_t frame, Image* bgr) {
  platform::InputFile file;
  const bool isVideo = file.Open(path) && !medical::FindVideo(path, file).empty();
  return (isVideo ? RenderVideoFrame : medical::RenderFrame)(path, frame, bgr);
}

} // namespace orva
