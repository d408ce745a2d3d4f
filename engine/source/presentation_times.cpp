#include "engine/source/presentation_times.h"

#include "engine/stream_times.h"

#include <algorithm>

namespace orva::source {
namespace {

// The B-frames of these codecs come just before the last other frame.
bool HasTypeOrder(AVCodecID codec) {
  return codec == AV_CODEC_ID_MPEG1VIDEO || codec == AV_CODEC_ID_MPEG2VIDEO || codec == AV_CODEC_ID_MPEG4;
}

} // namespace

bool PresentationTimes::AreMissingIn(std::string_view format, const StreamInfo& stream) {
  if (format.starts_with("matroska")) return stream.parameters->codec_tag;
  constexpr std::string_view formats[] = {"avi",  "asf",  "mpeg",
                                          "h264", "hevc", "mpegvideo"}; // the last three have no container
  return std::ranges::count(formats, format) > 0 || (format == "mpegts" && HasTypeOrder(stream.parameters->codec_id));
}

bool PresentationTimes::CanBeFound(const StreamInfo& stream) {
  const AVCodecID codec = stream.parameters->codec_id;
  return stream.parameters->video_delay > 0 &&
         (codec == AV_CODEC_ID_H264 || codec == AV_CODEC_ID_HEVC || HasTypeOrder(codec));
}

PresentationTimes::PresentationTimes(const StreamInfo& stream)
    : delay(std::min(stream.parameters->video_delay, MostReordered)),
      parser(av_parser_init(stream.parameters->codec_id), av_parser_close) {
  if (!parser) throw std::bad_alloc();
  parser->flags |= PARSER_FLAG_COMPLETE_FRAMES;
  context->codec_id = stream.parameters->codec_id;
  if (context->codec_id != AV_CODEC_ID_MPEG4) return;
  AVBSFContext* filter = nullptr;
  const int error = av_bsf_alloc(av_bsf_get_by_name("mpeg4_unpack_bframes"), &filter);
  unpacker.reset(filter);
  if (error < 0 || avcodec_parameters_copy(filter->par_in, stream.parameters.get()) < 0 || av_bsf_init(filter) < 0)
    throw std::bad_alloc();
}

// Old AVI files have packets with two frames of MPEG-4, each followed by an empty one. Returns false for those, and for
// the packets of a single byte that are written while the encoder holds its first frames back.
bool PresentationTimes::Unpack(SourcePacket& packet) {
  return packet.Data().size() > 1 && av_bsf_send_packet(unpacker.get(), packet.libav.get()) >= 0 &&
         av_bsf_receive_packet(unpacker.get(), packet.libav.get()) >= 0;
}

int64_t PresentationTimes::OrderNext(const SourcePacket& packet) {
  uint8_t* parsed = nullptr;
  int parsedSize = 0;
  av_parser_parse2(parser.get(), context.get(), &parsed, &parsedSize, packet.libav->data, packet.libav->size, 0, 0, 0);
  if (HasTypeOrder(context->codec_id))
    return parser->pict_type == AV_PICTURE_TYPE_B ? highestOrder - 1 : highestOrder += 2;
  // The count may start over at a key frame, which is shown after all that was decoded before it.
  if (packet.IsKeyFrame() && orderBase + parser->output_picture_number <= highestOrder)
    orderBase = highestOrder + INT16_MAX - parser->output_picture_number;
  const int64_t order = orderBase + parser->output_picture_number;
  highestOrder = std::max(highestOrder, order);
  return order;
}

// Where two small frames begin in one packet of a program stream, libavformat gives the times of the second to both.
void PresentationTimes::ForgetTimesOfLast() {
  const SourcePacket& before = held[held.size() - 2].packet;
  AVPacket& last = *held.back().packet.libav;
  if (last.pts == NoTime) return;
  last.pts = NoTime;
  last.dts = std::min(last.dts, before.Dts() + before.Duration());
}

void PresentationTimes::Add(const SourcePacket& added) {
  SourcePacket packet = added.Share();
  if (unpacker && !Unpack(packet)) return;
  if (held.size() > 1 && held.back().packet.libav->pts == packet.libav->pts) ForgetTimesOfLast();
  const int64_t order = OrderNext(packet);
  Held last = {std::move(packet), order, delay};
  for (Held& earlier : held)
    if (earlier.order > order) ++earlier.lead, --last.lead;
  held.push_back(std::move(last));
}

// When the next frame that is no B-frame comes, all B-frames that are shown before the last one have come.
bool PresentationTimes::IsOldestPlaced() const {
  constexpr int NeededToAdd = 2;
  if (!HasTypeOrder(context->codec_id)) return held.size() > size_t(MostReordered + delay);
  return held.size() > size_t(std::max(NeededToAdd, held[0].lead)) && held[0].order < highestOrder;
}

bool PresentationTimes::Take(SourcePacket& packet, bool isAtEnd) {
  if (held.empty() || !(isAtEnd || IsOldestPlaced())) return false;
  Held& oldest = held.front();
  if (oldest.packet.libav->pts == NoTime) {
    const size_t place = size_t(std::max(oldest.lead, 0)), known = std::min(place, held.size() - 1);
    const SourcePacket& later = held[known].packet;
    oldest.packet.libav->pts = later.Dts() + int64_t(place - known) * std::min(later.Duration(), longestStep);
  }
  // The last frame of a file may stand for longer.
  if (oldest.packet.Duration() > 0) longestStep = std::min(oldest.packet.Duration(), TicksPerSecond);
  packet = std::move(oldest.packet);
  held.pop_front();
  return true;
}

} // namespace orva::source
