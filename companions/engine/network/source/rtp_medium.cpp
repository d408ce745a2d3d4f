/*
 * Turns the RTP datagrams of one medium into packets whose times count from one zero. Take gives a
 * datagram to the receiver; Next draws payloads from it and, except for AV1, lends them to libav
 * through the payload member. Audio and containers leave as libav cuts them, while other media are
 * gathered until the timestamp changes or a marker ends the frame. A damaged frame is dropped, and
 * the next one passed on remembers that. Open must succeed before Take or Next, since it makes the
 * receiver, and SetZero must come before the first payload, which fixes the zero.
 */
#include "companions/engine/network/source/rtp_medium.h"

#include "companions/bytes.h"
#include "companions/engine/containers/track.h"
#include "companions/engine/libav_log.h"

extern "C" {
#include <libavformat/avformat.h>
}

#include <algorithm>
#include <utility>

namespace orva::source {
namespace {

constexpr size_t MostFrameBytes = 32 << 20;
constexpr int MostPacketBytes = 64 << 10;
constexpr uint8_t TransportStreamType = 33;

// The buffer must come from libav's allocator, because libav may replace it and CloseIo frees it
// with av_freep. Until the context exists nobody owns it, so a failure frees it here.
AVIOContext* MakeIo(void* self, int (*read)(void*, uint8_t*, int), decltype(AVIOContext::write_packet) write) {
  auto* buffer = static_cast<uint8_t*>(av_malloc(MostPacketBytes));
  AVIOContext* io =
      buffer ? avio_alloc_context(buffer, MostPacketBytes, write != nullptr, self, read, write, nullptr) : nullptr;
  if (!io) av_free(buffer), throw std::bad_alloc();
  return io;
}

// The line keeps its '\n', so lines can be joined again as they were. Callers loop until the text
// is empty, so it has to end in a line break.
std::string_view TakeLine(std::string_view& text) {
  const std::string_view line = text.substr(0, text.find('\n') + 1);
  text.remove_prefix(line.size());
  return line;
}

// The description of this medium alone, as RTP, with nothing that is about a place in a file. libav would lose memory
// for each codec that is named besides the one.
std::string Describe(const SdpSession& session, const SdpMedium& medium) {
  // The space at the end keeps type 9 from matching "a=rtpmap:96 ".
  const std::string type = std::to_string(medium.formats[0]), codec = "a=rtpmap:" + type + " ";
  std::string text;
  for (std::string_view rest = session.lines; !rest.empty();)
    if (const std::string_view line = TakeLine(rest); !line.starts_with("a=range") && !line.starts_with("a=control"))
      text += line;
  std::string_view rest = medium.lines;
  const std::string_view first = TakeLine(rest);
  // A raw medium is declared as RTP because Take puts an RTP header before each of its datagrams.
  text += medium.isRaw ? "m=" + medium.kind + " 0 RTP/AVP " + type + "\r\n" : std::string(first);
  for (bool hasCodec = false; !rest.empty();) {
    const std::string_view line = TakeLine(rest);
    const bool namesCodec = line.starts_with("a=rtpmap:");
    if (namesCodec && (hasCodec || !line.starts_with(codec))) continue;
    hasCodec |= namesCodec;
    text += line;
  }
  return text;
}

bool IsContainer(const SdpMedium& medium) {
  return medium.encoding == "MP2T" || medium.encoding == "X-ASF-PF" ||
         (medium.encoding.empty() && !medium.formats.empty() && medium.formats[0] == TransportStreamType);
}

} // namespace

// avio_context_free leaves the buffer alone, so that goes first, and by way of the context, since
// libav may have exchanged it.
void RtpMedium::CloseIo::operator()(AVIOContext* io) const {
  av_freep(&io->buffer);
  avio_context_free(&io);
}

// The check for formats comes first because Describe reads formats[0]. The receiver comes last
// because OpenDemuxer finds its clock rate.
std::unique_ptr<RtpMedium> RtpMedium::Open(const SdpSession& session, const SdpMedium& description,
                                           Ticks reorderLimit) {
  auto medium = std::make_unique<RtpMedium>(description, reorderLimit);
  if (description.formats.empty() || !medium->OpenDemuxer(session)) return nullptr;
  medium->receiver.emplace(medium->clockRate, reorderLimit);
  return medium;
}

bool RtpMedium::OpenDemuxer(const SdpSession& session) {
  hasOwnTimes = IsContainer(description);
  isAv1 = description.encoding == "AV1";
  // Whatever is neither audio nor a container is put together here, even if it isn't video.
  hasFrames = !hasOwnTimes && description.kind != "audio";
  std::string text = Describe(session, description);
  // While the demuxer opens, this is the text of the description; later it is one RTP packet at a
  // time.
  payload = text;
  const auto readText = [](void* self, uint8_t* buffer, int capacity) {
    std::string_view& rest = static_cast<RtpMedium*>(self)->payload;
    const size_t size = std::min(rest.size(), size_t(capacity));
    std::copy_n(rest.data(), size, buffer);
    rest.remove_prefix(size);
    return size ? int(size) : AVERROR_EOF;
  };
  const std::unique_ptr<AVIOContext, CloseIo> textIo(MakeIo(this, readText, nullptr));
  Demuxer::Request request = {.url = "", .io = textIo.get(), .format = "sdp", .protocols = "none"};
  // Order and turns of the timestamp are the receiver's business, so libav must neither queue
  // packets nor correct overflows.
  request.options = {{"sdp_flags", "custom_io"}, {"reorder_queue_size", "0"}, {"correct_ts_overflow", "0"}};
  if (hasFrames) request.options["fflags"] = "noparse+nofillin"; // whole frames are made here
  if (demuxer.Open(std::move(request)) < 0) return false;
  // libav would send its own reports through it.
  io.reset(MakeIo(this, ReadPayload, [](void*, auto*, int size) { return size; }));
  // textIo ends with this function, so the context has to let go of it before.
  demuxer.Context().pb = io.get();
  if (hasOwnTimes) return true;
  if (demuxer.Streams().empty()) return false;
  const AVStream& stream = *demuxer.Context().streams[0];
  clockRate = uint32_t(std::max(stream.time_base.den, 1));
  return hasFrames ? OpenFrames() : stream.codecpar->codec_id != AV_CODEC_ID_NONE;
}

bool RtpMedium::OpenFrames() {
  const AVCodecParameters& described = *demuxer.Context().streams[0]->codecpar;
  const AVCodecID codec = isAv1 ? AV_CODEC_ID_AV1 : described.codec_id; // older versions of libav don't know it here
  const bool isVideo = described.codec_type == AVMEDIA_TYPE_VIDEO;
  if (isVideo && codec == AV_CODEC_ID_NONE) return false;
  // Video waits for the next timestamp until FinishFrame has seen that its markers can be relied
  // on.
  endsAtMarker = !isVideo;
  own = demuxer.Streams();
  SetCodec(codec);
  // Without a parser, IsKeyFrame can only go by the codec's properties.
  parser.reset(isVideo && !isAv1 ? av_parser_init(codec) : nullptr);
  if (!parser) return true;
  parser->flags |= PARSER_FLAG_COMPLETE_FRAMES;
  parserCodec = Own(avcodec_alloc_context3(nullptr));
  return avcodec_parameters_to_context(parserCodec.get(), &described) >= 0;
}

// Works on a copy, so the demuxer keeps the codec it was opened with. FinishFrame calls this again
// when the parser has found another codec.
void RtpMedium::SetCodec(AVCodecID codec) {
  const std::shared_ptr<AVCodecParameters> parameters = CopyParameters(*demuxer.Context().streams[0]->codecpar);
  parameters->codec_id = codec;
  form.emplace(*parameters);
  own[0].parameters = form->Parameters();
  own[0].code = containers::FindVideoCode(codec);
}

int RtpMedium::ReadPayload(void* self, uint8_t* buffer, int capacity) {
  // The payload is emptied even if it doesn't fit, so no packet is read twice. EAGAIN says that
  // there is nothing now, where an end of file would be final.
  const std::string_view packet = std::exchange(static_cast<RtpMedium*>(self)->payload, {});
  if (packet.empty() || packet.size() > size_t(capacity)) return AVERROR(EAGAIN);
  std::copy_n(packet.data(), packet.size(), buffer);
  return int(packet.size());
}

void RtpMedium::Take(std::string_view datagram, std::string_view sender, int64_t now) {
  if (!description.isRaw) return receiver->Take(datagram, sender, now);
  // Twelve bytes of RTP header: version 2, the type, a sequence number, timestamp 0 and source 1.
  // The numbers count arrivals, so a loss on the way leaves no gap in them.
  const std::string header = BigEndian(0x80, 1) + BigEndian(uint64_t(description.formats[0]), 1) +
                             BigEndian(rawSequence++, 2) + BigEndian(0, 4) + BigEndian(1, 4);
  receiver->Take(header + std::string(datagram), sender, now);
}

bool RtpMedium::Next(SourcePacket& packet, int64_t now) {
  const OwnLibavWork work;
  return hasFrames ? NextOfFrames(packet, now) : NextOfOthers(packet, now);
}

// At a clock rate of 90000, a count 180000 past zero is 2 seconds. Before there is a zero, the
// result is 0.
int64_t RtpMedium::TimeOf(int64_t count) const { return ToTicks(count - zero.value_or(count), {1, int(clockRate)}); }

int64_t RtpMedium::SenderZero() const {
  const std::optional<RtpReceiver::ClockReport>& report = receiver->Report();
  // If a report gives the wall clock 100 s for a count that lies 2 s after zero, the sender's time
  // at 0 is 98 s.
  return report && zero && !description.isEncrypted ? report->wallClock - TimeOf(report->count) : NoTime;
}

bool RtpMedium::NextOfOthers(SourcePacket& packet, int64_t now) {
  // One payload may hold several packets, so the demuxer is drained before it gets the next.
  while (demuxer.Read(packet) < 0) {
    const std::optional<RtpPayload> received = receiver->Next(now);
    if (!received) return false;
    payload = received->packet;
    if (!zero) zero = FindZero(received->count);
    // libav doesn't take 0 for the first timestamp.
    if (!libavZero && uint32_t(received->count)) libavZero = received->count;
  }
  // libav counts from its own first timestamp. If that is 8000 past zero at a rate of 8000, its
  // packets move by 1 second.
  if (!hasOwnTimes) packet.Shift(TimeOf(libavZero.value_or(*zero)));
  return true;
}

int64_t RtpMedium::FindZero(int64_t count) const {
  // The signed 32-bit difference finds the nearest turn: for a count of 2^32 + 100 and an
  // announced 2^32 - 100 it is 200, which gives 2^32 - 100.
  return announcedZero ? count - int32_t(uint32_t(count) - *announcedZero) : count;
}

bool RtpMedium::NextOfFrames(SourcePacket& packet, int64_t now) {
  for (;;) {
    const std::optional<RtpPayload> next = held ? std::exchange(held, {}) : receiver->Next(now);
    if (!next) return false;
    if (!std::ranges::count(description.formats, next->type)) continue;
    if (frame && frame->count != next->count) {
      // What is missing between two frames may belong to either.
      frame->isDamaged |= next->followsLoss && !frame->hasMarker;
      // This payload already belongs to the next frame, and FinishFrame may end the call, so it
      // waits here for the next round.
      held = next;
      if (FinishFrame(packet)) return true;
      continue;
    }
    AddToFrame(*next);
    if (frame->hasMarker && endsAtMarker) {
      // A marker saves the wait for the next frame. The count is kept so that AddToFrame notices a
      // piece that comes after all.
      finishedByMarker = frame->count;
      if (FinishFrame(packet)) return true;
    }
  }
}

void RtpMedium::AddToFrame(const RtpPayload& next) {
  if (!zero) zero = FindZero(next.count);
  const bool isFirst = !frame;
  if (isFirst) frame.emplace(Frame{.count = next.count});
  // Some senders mark each slice. The first time, that has cost the frame.
  if (frame->hasMarker || finishedByMarker == next.count) marksPieces = true;
  // marksPieces is never taken back, so from here on only a new timestamp ends a frame.
  if (marksPieces) endsAtMarker = false;
  (isFirst ? frame->isAfterLoss : frame->isDamaged) |= next.followsLoss;
  // The frame with this count is already finished, so this is just its remainder.
  frame->isDamaged |= finishedByMarker == next.count;
  frame->hasMarker = next.marker;
  if (isAv1) return av1.Take(AsBytes(next.data));
  payload = next.packet;
  // A payload may complete no piece or several, so this reads until ReadPayload has nothing left.
  while (av_read_frame(&demuxer.Context(), piece.get()) >= 0) {
    piece->pts = next.count;
    if (parameterSets.Apply(*piece, demuxer.Context().streams[0]->codecpar->codec_id))
      Append(frame->data, Bytes(piece->data, size_t(piece->size)));
    av_packet_unref(piece.get());
  }
  hasHadTooMuch |= frame->data.size() > MostFrameBytes;
}

// Returns false when there is nothing to pass on.
bool RtpMedium::FinishFrame(SourcePacket& packet) {
  // Empties frame on every path, so the next payload begins a new one even if this one is dropped.
  Frame done = std::move(*std::exchange(frame, {}));
  if (isAv1) done.data = av1.Finish();
  done.isDamaged |= done.isAfterLoss && !HasBeginning(done);
  // Stays set over all dropped frames until one is passed on.
  followsLoss |= done.isDamaged || done.isAfterLoss;
  if (done.isDamaged || done.data.empty()) return false;
  av_packet_unref(packet.libav.get());
  packet.SetData(done.data);
  packet.libav->stream_index = 0;
  packet.libav->pts = packet.libav->dts = TimeOf(done.count);
  // Must run before the codec is compared below, since the parser may correct parserCodec, and
  // before Convert, while the data are still as they came.
  const bool isKeyFrame = IsKeyFrame(packet);
  if (isKeyFrame) packet.libav->flags |= AV_PKT_FLAG_KEY;
  if (isKeyFrame) repeatsSets = HasParameterSets(done);
  // MPEG-1 and MPEG-2 have one name in RTP.
  if (parserCodec && parserCodec->codec_id != form->Parameters()->codec_id) SetCodec(parserCodec->codec_id);
  form->Convert(packet);
  // A key frame needs nothing from before, so it clears the loss without counting as a break.
  // brokenSince keeps the time of the first break.
  if (std::exchange(followsLoss, false) && !packet.IsKeyFrame()) {
    packet.libav->flags |= AV_PKT_FLAG_CORRUPT;
    ++breaks;
    if (!brokenSince) brokenSince = NowInTicks();
  }
  if (packet.IsKeyFrame()) brokenSince.reset();
  // Markers count once they have ended all frames up to the first key frame.
  endsAtMarker |= !marksPieces && done.hasMarker && packet.IsKeyFrame();
  return true;
}

bool RtpMedium::HasParameterSets(const Frame& whole) {
  const uint32_t codec = own[0].code.value_or(0);
  return FindParameterSets(codec, whole.data, sets) && AreComplete(codec, sets);
}

// A key frame that comes whole ends the trouble, even if the packet before it is lost.
bool RtpMedium::HasBeginning(const Frame& whole) {
  const uint32_t codec = own[0].code.value_or(0);
  // For other codecs a loss just before the frame always costs it. If the last key frame brought
  // its parameter sets, their absence means that the beginning is lost.
  return (codec == color::H264 || codec == color::H265) && HasFirstSlice(codec, whole.data) &&
         (!repeatsSets || HasParameterSets(whole));
}

bool RtpMedium::IsKeyFrame(const SourcePacket& packet) {
  if (!parser) {
    const AVCodecDescriptor* codec = avcodec_descriptor_get(form->Parameters()->codec_id);
    return codec && codec->props & AV_CODEC_PROP_INTRA_ONLY;
  }
  uint8_t* data = nullptr;
  int size = 0;
  // Clears the answer for the previous frame. A parser that leaves -1 has no opinion, and then the
  // picture type decides; a 0 overrules it.
  parser->key_frame = -1;
  av_parser_parse2(parser.get(), parserCodec.get(), &data, &size, packet.libav->data, packet.libav->size, NoTime,
                   NoTime, 0);
  return parser->key_frame == 1 || (parser->key_frame < 0 && parser->pict_type == AV_PICTURE_TYPE_I);
}

} // namespace orva::source
