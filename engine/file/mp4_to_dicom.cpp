/*
 * Imports the first video stream of an MP4 file as DICOM, with the channels of its first audio
 * stream. The format comes from the analysis, and is then corrected by the timestamps in
 * libavformat's index. Frames have to be counted before that, since reading the packets of a
 * fragmented file is what fills its index. ImportVideo then gets the path and opens nothing of
 * this demuxer.
 */
#include "engine/api/dicom.h"
#include "engine/containers/dicom.h"
#include "engine/libav_log.h"
#include "engine/source/demuxer.h"

#include <algorithm>
#include <filesystem>

extern "C" {
#include <libavformat/avformat.h>
}

namespace orva {
namespace {

using medical::Result;

// A fragmented file doesn't state how many frames it has, so its packets are counted.
uint32_t CountFrames(source::Demuxer& demuxer, int stream) {
  if (const int64_t stated = demuxer.Context().streams[stream]->nb_frames; stated > 0) return uint32_t(stated);
  uint32_t frames = 0;
  // This leaves the demuxer at the end of the file. Packets of other streams are read too but add
  // nothing, and an error ends the count like the end does.
  for (source::SourcePacket packet; demuxer.Read(packet) == 0;) frames += packet.Stream() == stream;
  return frames;
}

// The index has all frames once they are counted.
containers::UsualRate RateOf(AVStream& stream) {
  containers::UsualRate rate;
  for (int i = 0; i < avformat_index_get_entries_count(&stream); ++i)
    rate.Add(source::ToTicks(avformat_index_get_entry(&stream, i)->timestamp, stream.time_base));
  return rate;
}

} // namespace

Result ConvertMp4ToDicom(const std::string& mp4Path, const std::string& path,
                         const std::function<void(double)>& progress) {
  const OwnLibavWork work;
  source::Demuxer demuxer;
  std::error_code ignored;
  // With an error code, a path that can't be examined gives false and doesn't throw. The prefix
  // "file:" keeps libavformat from taking a name with a colon for a protocol.
  if (!std::filesystem::is_regular_file(mp4Path, ignored) ||
      demuxer.Open({.url = "file:" + mp4Path, .format = "mp4"}) < 0 || demuxer.Analyze() < 0)
    return medical::Fail(Result::Unreadable, mp4Path, "missing, or no intact MP4 file");
  const std::vector<source::StreamInfo> streams = demuxer.Streams();
  const auto video = std::ranges::find(streams, source::StreamKind::Video, &source::StreamInfo::kind);
  const auto audio = std::ranges::find(streams, source::StreamKind::Audio, &source::StreamInfo::kind);
  // Stays empty without a video stream as well as for a codec that DICOM doesn't take, so one test
  // covers both.
  std::optional<medical::VideoFormat> format;
  if (video != streams.end())
    format = containers::DicomFormatOf(video->code.value_or(0), video->width, video->height, video->FrameRate());
  if (!format) return medical::Fail(Result::NotSupported, mp4Path, "it has no H.264 or H.265 video");
  containers::SetDepthAndLevel(video->parameters->format, video->parameters->level, *format);
  const AVRational shape = video->parameters->sample_aspect_ratio;
  containers::SetPixelShape(shape.num, shape.den, *format);
  if (audio != streams.end()) format->audioChannels = audio->pcm.channels;
  // The position in the list also serves as libavformat's stream index below.
  const int stream = int(video - streams.begin());
  const uint32_t frames = CountFrames(demuxer, stream);
  RateOf(*demuxer.Context().streams[stream]).Correct(*format);
  return medical::ImportVideo(mp4Path, *format, frames, path, progress);
}

} // namespace orva
