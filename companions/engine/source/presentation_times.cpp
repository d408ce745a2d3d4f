/*
 * Works out when frames are shown from the order that libavcodec's parser finds in them. Add gives
 * each packet an order and shifts the `lead` of those held; Take hands out the oldest with the
 * decode time of the packet `lead` places later. At the end of the stream, Take has to be called
 * with isAtEnd until it returns false, or the last packets stay here.
 */
#include "companions/engine/source/presentation_times.h"

#include "companions/engine/stream_times.h"

#include <algorithm>

namespace orva::source {
namespace {

// Old AVI files have packets with two frames of MPEG-4, followed by empty ones.
bool IsPacked(Bytes packet) {
  constexpr uint8_t FrameCode = 0xB6;
  int frames = 0;
  for (Bytes unit = NextUnit(packet); !unit.empty(); unit = NextUnit(packet)) frames += unit[0] == FrameCode;
  return frames > 1;
}

// The B-frames of these codecs come just before the last other frame.
bool HasTypeOrder(AVCodecID codec) {
  return codec == AV_CODEC_ID_MPEG1VIDEO || codec == AV_CODEC_ID_MPEG2VIDEO || codec == AV_CODEC_ID_MPEG4;
}

} // namespace

bool PresentationTimes::AreMissing(std::string_view format, const StreamInfo& stream) {
  constexpr std::string_view formats[] = {"avi", "asf", "mpeg", "h264", "hevc"}; // the last two have no container
  const AVCodecID codec = stream.parameters->codec_id;
  // Without a delay nothing is reordered, and the decode times will do.
  return stream.parameters->video_delay > 0 && std::ranges::count(formats, format) &&
         (codec == AV_CODEC_ID_H264 || codec == AV_CODEC_ID_HEVC || HasTypeOrder(codec));
}

PresentationTimes::PresentationTimes(const StreamInfo& stream)
    : delay(std::min(stream.parameters->video_delay, MostReordered)),
      parser(av_parser_init(stream.parameters->codec_id), av_parser_close) {
  if (!parser) throw std::bad_alloc();
  parser->flags |= PARSER_FLAG_COMPLETE_FRAMES;
  context->codec_id = stream.parameters->codec_id;
}

int64_t PresentationTimes::OrderOf(const SourcePacket& packet) {
  uint8_t* parsed = nullptr;
  int parsedSize = 0;
  av_parser_parse2(parser.get(), context.get(), &parsed, &parsedSize, packet.libav->data, packet.libav->size, 0, 0, 0);
  // Frames of the types I, P, B, B, P get the orders 2, 4, 3, 3, 6.
  if (HasTypeOrder(context->codec_id))
    return parser->pict_type == AV_PICTURE_TYPE_B ? highestOrder - 1 : highestOrder += 2;
  // The count may begin anew at a key frame, which is shown after all that was decoded before it.
  if (packet.IsKeyFrame() && orderBase + parser->output_picture_number <= highestOrder)
    orderBase = highestOrder + INT16_MAX - parser->output_picture_number;
  const int64_t order = orderBase + parser->output_picture_number;
  highestOrder = std::max(highestOrder, order);
  return order;
}

void PresentationTimes::Add(const SourcePacket& packet) {
  isPacked = isPacked || (context->codec_id == AV_CODEC_ID_MPEG4 && IsPacked(packet.Data()));
  Held added = {packet.Share(), OrderOf(packet), delay};
  // Orders of 2, 4, 3 with a delay of 1 end with leads of 1, 2, 0: counted from 0, the frames are
  // shown when packets 1, 3 and 2 are decoded. Equal orders shift nothing and so stay in decode
  // order.
  for (Held& earlier : held)
    if (earlier.order > added.order) ++earlier.lead, --added.lead;
  held.push_back(std::move(added));
}

bool PresentationTimes::Take(SourcePacket& packet, bool isAtEnd) {
  // A packet that has left can't be shifted any more, so it waits until enough later ones are
  // here.
  if (held.size() <= (isAtEnd ? 0 : size_t(MostReordered + delay))) return false;
  Held& oldest = held.front();
  if (oldest.packet.libav->pts == NoTime && !isPacked) {
    // Near the end there may be no packet so many places later. Then the last one's time is
    // carried on by its duration, at most a second for each place.
    const size_t place = size_t(std::max(oldest.lead, 0)), known = std::min(place, held.size() - 1);
    const SourcePacket& later = held[known].packet;
    oldest.packet.libav->pts = later.DecodeTime() + int64_t(place - known) * std::min(later.Duration(), TicksPerSecond);
  }
  packet = std::move(oldest.packet);
  held.pop_front();
  return true;
}

} // namespace orva::source
