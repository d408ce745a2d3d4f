/*
 * Renders one frame of a DICOM file as packed BGR. Files with a video inside are decoded in
 * software up to the wanted frame, and all others go to medical::RenderFrame. A decoded frame is
 * converted directly if it is upright and not HDR, and otherwise passes through an upright YV12
 * copy first.
 */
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
bool Convert(const LibavFrame& frame, Image& bgr) {
  const std::unique_ptr<SwsContext, FreeWith<sws_freeContext>> context(sws_getContext(
      int(frame.width), int(frame.height), frame.format, int(bgr.width), int(bgr.height), AV_PIX_FMT_BGR24,
      SWS_BICUBIC | SWS_ACCURATE_RND | SWS_FULL_CHR_H_INT | SWS_FULL_CHR_H_INP, nullptr, nullptr, nullptr));
  if (!context) return false;
  constexpr int Neutral = 1 << 16;
  // The source takes its own matrix and range, while BGR gets the full range. Brightness 0 and a
  // factor of 1.0 in 16.16 fixed point, for contrast and saturation, change nothing.
  sws_setColorspaceDetails(context.get(), sws_getCoefficients(TagOf(frame.matrix)), frame.isFullRange,
                           sws_getCoefficients(SWS_CS_DEFAULT), /*dstRange=*/1, 0, Neutral, Neutral);
  const int stride = int(bgr.width) * 3;
  // libswscale writes whole vectors, so it writes a little past the end.
  constexpr size_t Margin = 64;
  bgr.pixels.resize(size_t(stride) * bgr.height + Margin);
  uint8_t* const planes[] = {bgr.pixels.data()};
  const int rows = sws_scale(context.get(), frame.planes, frame.strides, 0, int(frame.height), planes, &stride);
  // Without the margin, the image holds exactly three bytes for each pixel, with no gap between
  // rows.
  bgr.pixels.resize(bgr.pixels.size() - Margin);
  return rows == int(bgr.height);
}

// Videos of phones may lie on their side or be HDR, and get what the player does with them. All others are converted
// only once.
bool ConvertUpright(const SourceFile& file, VideoDecoder& decoder, Image& bgr) {
  const FrameFormat& stored = file.Description().video;
  const FrameShape shape = ShapeOf(file.Header(), stored);
  // On this path bgr keeps the size it came with, and Convert scales to it.
  if (!shape.IsTurned() && !file.Description().isHdr) return Convert(DescribeFrame(decoder.Frame()), bgr);
  if (shape.isTransposed) decoder.ExpectQuarterTurn();
  const std::span<const uint8_t> pixels = decoder.Yv12(stored.width, stored.height);
  if (pixels.empty()) return false;
  std::vector<uint8_t> upright(pixels.size());
  shape.Turn(pixels.data(), stored.width, stored.height, upright.data());
  const FrameFormat shown = shape.Upright(stored);
  // A quarter turn swaps width and height, so the size is set anew. It equals that of the upright
  // copy, and Convert changes only the colors.
  bgr = {shown.width, shown.height};
  return Convert(DescribeFrame(color::Yv12, shown.width, shown.height, upright.data()), bgr);
}

Result RenderVideoFrame(const std::string& path, uint32_t number, Image* bgr) {
  if (const Result result = medical::ReadImageSize(path, bgr); result != Result::Done) return result;
  const OwnLibavWork work;
  const std::shared_ptr<SourceFile> file = SourceFile::Open({.path = path});
  VideoDecoder decoder;
  if (!file || !file->Video() || !decoder.Open(*file->Video(), Vendor::Software, VideoDecoder::Threads::Slices))
    return medical::Fail(Result::Unreadable, path, "its video can't be decoded");
  // Frames are numbered from 0, so the count itself is already out of range.
  if (number >= file->PacketCount(StreamKind::Video))
    return medical::Fail(Result::InvalidArgument, path, "it has no such frame");
  TrackReader reader(file, StreamKind::Video);
  SourcePacket packet;
  // A bare stream has no times, so its frames are counted.
  const bool hasTimes = reader.Read(packet) && packet.libav->pts != NoTime;
  const int64_t time = hasTimes && number ? file->FrameTime(number).value_or(0) : 0;
  uint32_t framesBefore = hasTimes ? 0 : number;
  // The packet read above is gone from the reader, so even the first frame needs a rewind.
  if (time > 0)
    reader.Seek(time + file->TimeTolerance());
  else
    reader.Rewind();
  while (reader.Decode(decoder)) {
    // With times, the frames from the key frame up to the wanted one are decoded and dropped.
    // Without them, number 2 drops two frames and the third is converted.
    if (framesBefore ? framesBefore-- : time > 0 && decoder.Time() < time - file->TimeTolerance()) continue;
    if (!ConvertUpright(*file, decoder, *bgr))
      return medical::Fail(Result::Failed, path, "the frame can't be converted");
    return Result::Done;
  }
  return medical::Fail(Result::Unreadable, path, "the frame is damaged");
}

} // namespace

Result RenderDicomFrame(const std::string& path, uint32_t frame, Image* bgr) {
  platform::InputFile file;
  // A file that can't be opened counts as one without video, so medical::RenderFrame reports the
  // result.
  const bool isVideo = file.Open(path) && !medical::FindVideo(path, file).empty();
  return (isVideo ? RenderVideoFrame : medical::RenderFrame)(path, frame, bgr);
}

} // namespace orva
