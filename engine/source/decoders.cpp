/*
 * Runs packets through libavcodec and turns what comes out into packed pictures or PCM. Send notes
 * where the latest packet ends, and Receive falls back on that note, or on the frame before, when
 * a frame has no time of its own. Each Receive overwrites the one frame that the decoder holds, so
 * Pack and Pcm must have used it by then, unless the caller kept a reference. Pack then crops,
 * scales and maps colors in an order that matters.
 */
#include "engine/source/decoders.h"

#include "companions/color_fix/color_fix.h"
#include "companions/log.h"
#include "engine/black_edges.h"
#include "engine/codecs/hardware.h"
#include "engine/fast_frames.h"
#include "engine/frame_shape.h"
#include "engine/libav_log.h"
#include "engine/libav_versions.h"

extern "C" {
#include <libavutil/hwcontext.h>
#include <libavutil/imgutils.h>
#include <libavutil/pixdesc.h>
}

namespace orva::source {
namespace {

LibavFrame PartOfEye(const LibavFrame& whole, const std::optional<AVStereo3D>& mark, Eye eye) {
  if (!mark || eye == Eye::Both) return whole;
  const AVStereo3D& stereo = *mark;
  // The second half is the right or the lower one. It holds the right eye, unless the mark is
  // inverted: then the left eye gets it.
  const bool isSecond = (eye == Eye::Right) != bool(stereo.flags & AV_STEREO3D_FLAG_INVERT);
  const uint32_t halfWidth = whole.width / 2, halfHeight = whole.height / 2;
  if (stereo.type == AV_STEREO3D_SIDEBYSIDE)
    return CropFrame(whole, isSecond ? halfWidth : 0, 0, halfWidth, whole.height);
  if (stereo.type == AV_STEREO3D_TOPBOTTOM)
    return CropFrame(whole, 0, isSecond ? halfHeight : 0, whole.width, halfHeight);
  return whole;
}

std::optional<HdrCurve> HdrCurveOf(const AVFrame& frame) {
  if (frame.color_trc == AVCOL_TRC_SMPTE2084) return HdrCurve::Pq;
  if (frame.color_trc == AVCOL_TRC_ARIB_STD_B67) return HdrCurve::Hlg;
  return std::nullopt;
}

// The usual decoder of AV1 doesn't notice damaged data. This one checks the end of each tile, where damage shows.
CodecContextPointer AllocateStrictAv1Decoder() {
  // A libavcodec that was built without libaom has none. The null pointer then makes Decoder::Open
  // fail with its log line.
  const AVCodec* const codec = avcodec_find_decoder_by_name("libaom-av1");
  return codec ? Own(avcodec_alloc_context3(codec)) : nullptr;
}

} // namespace

bool Decoder::Open(const StreamInfo& stream, CodecContextPointer allocated) {
  const OwnLibavWork work;
  // The old context goes first and the new one is stored only once it has opened, so a failure
  // leaves the decoder closed.
  context.reset();
  packing = stream.packing;
  if (!allocated) {
    CompanionLog("OpenDecoder( %s ) FAIL!! NO DECODER FOR IT", stream.CodecName());
    return false;
  }
  if (avcodec_parameters_to_context(allocated.get(), stream.parameters.get()) < 0) return false;
  allocated->pkt_timebase = TickBase;
  if (CodecOptions().Open(*allocated)) context = std::move(allocated);
  return IsOpen();
}

void Decoder::Send(const SourcePacket& packet) {
  // libavcodec takes an empty packet for the end of the stream, and would refuse those after it
  // until a flush.
  if (!context || packet.Data().empty()) return;
  sentUntil = av_sat_add64(packet.Dts(), packet.Duration());
  const int result = avcodec_send_packet(context.get(), packet.libav.get());
  // EAGAIN is no damage: it says that frames must be received before another packet is accepted.
  if (result < 0 && result != AVERROR(EAGAIN)) error = result;
}

void Decoder::ShowDamagedFrames() {
  if (!context) return;
  showsDamagedFrames = true;
  context->flags |= AV_CODEC_FLAG_OUTPUT_CORRUPT;
  context->flags2 |= AV_CODEC_FLAG2_SHOW_ALL;
}

void Decoder::SkipUnlessReferred(bool isSkipping) {
  if (context) context->skip_frame = isSkipping ? AVDISCARD_NONREF : AVDISCARD_DEFAULT;
}

void Decoder::Drain(bool showsAll) {
  if (!context) return;
  if (showsAll) context->flags |= AV_CODEC_FLAG_OUTPUT_CORRUPT;
  avcodec_send_packet(context.get(), nullptr);
}

void Decoder::Flush() {
  if (context) avcodec_flush_buffers(context.get());
  // This undoes what Drain( true ) has set, but not a lasting wish from ShowDamagedFrames.
  if (context && !showsDamagedFrames) context->flags &= ~AV_CODEC_FLAG_OUTPUT_CORRUPT;
  time = NoTime;
}

bool Decoder::Receive() {
  constexpr int MostErrors = 32; // each stands for one packet; a decoder that is stuck would report them for ever
  for (int errors = 0; context && errors < MostErrors; ++errors) {
    const int result = avcodec_receive_frame(context.get(), frame.get());
    if (result == AVERROR(EAGAIN) || result == AVERROR_EOF) break;
    if (result < 0) {
      error = result;
      continue;
    }
    // This must be found before the next lines overwrite time and duration, which still belong to
    // the previous frame. After a Flush there is none, so sentUntil serves.
    const int64_t next = time == NoTime ? sentUntil : av_sat_add64(time, duration);
    time = frame->best_effort_timestamp == NoTime ? next : frame->best_effort_timestamp;
    // Audio frames last as long as their samples: 1024 of them at 48000 Hz make 21.3 ms.
    duration = frame->sample_rate > 0 ? av_rescale(frame->nb_samples, TicksPerSecond, frame->sample_rate)
                                      : libav::Duration(*frame);
    if (const AVFrameSideData* mark = av_frame_get_side_data(frame.get(), AV_FRAME_DATA_STEREO3D))
      packing = *reinterpret_cast<const AVStereo3D*>(mark->data);
    return true;
  }
  return false;
}

bool VideoDecoder::Open(const StreamInfo& stream, Vendor vendor, Threads threads) {
  return Open(stream, threads, AllocateVideoDecoder(stream.parameters->codec_id, vendor));
}

bool VideoDecoder::OpenStrictly(const StreamInfo& stream) {
  const AVCodecID codec = stream.parameters->codec_id;
  CodecContextPointer allocated =
      codec == AV_CODEC_ID_AV1 ? AllocateStrictAv1Decoder() : AllocateVideoDecoder(codec, Vendor::Software);
  // The decoder of H.264 would also refuse intact frames of broadcasts.
  if (allocated && codec == AV_CODEC_ID_HEVC) allocated->err_recognition |= AV_EF_EXPLODE;
  // With several threads libavcodec doesn't look for holes in a frame of H.264.
  return Open(stream, Threads::One, std::move(allocated));
}

bool VideoDecoder::Open(const StreamInfo& stream, Threads threads, CodecContextPointer allocated) {
  if (allocated && threads == Threads::One) allocated->thread_count = 1;
#ifdef __SANITIZE_THREAD__
  // The threads of libavcodec hand frames over through atomics that the sanitizer cannot see.
  if (allocated) allocated->thread_count = 1;
#endif
  // After a flush, the threads of libavcodec's Theora decoder filter with the settings of the frames before it.
  const bool mayThreadFrames = stream.parameters->codec_id != AV_CODEC_ID_THEORA;
  // libavcodec uses no frame threads while the low-delay flag is set, so both settings change
  // together.
  if (allocated && mayThreadFrames && threads == Threads::Frames) {
    allocated->thread_type |= FF_THREAD_FRAME;
    allocated->flags &= ~AV_CODEC_FLAG_LOW_DELAY;
  }
  firstWidth = EvenSize(stream.width);
  firstHeight = EvenSize(stream.height);
  firstPixelAspect = stream.parameters->sample_aspect_ratio;
  return Decoder::Open(stream, std::move(allocated));
}

// Phones are turned while they record, and television goes from 4:3 to 16:9. What a container says about the shape of
// pixels holds for the beginning, so only the changes count.
double VideoDecoder::Widening(const AVFrame& frame) const {
  if (!firstWidth || !firstHeight) return 1;
  // Above 1 the picture has become wider in shape, below 1 narrower. From 1920x1080 to 1080x1920
  // gives 1080 * 1080 / (1920 * 1920), about 0.32. At an unchanged 720x576, pixels that go from
  // 16:15 to 64:45 give 1.33.
  const double bySize =
      double(EvenSize(uint32_t(frame.width))) * firstHeight / (double(EvenSize(uint32_t(frame.height))) * firstWidth);
  const AVRational now = frame.sample_aspect_ratio;
  return now.num > 0 && firstPixelAspect.num > 0 ? bySize * av_q2d(now) / av_q2d(firstPixelAspect) : bySize;
}

int VideoDecoder::BitsPerSample() const {
  // A frame on the card has an opaque format without a depth of its own. Its frames context names
  // the layout of the pixels behind it.
  const AVBufferRef* const onCard = Frame().hw_frames_ctx;
  const int format = onCard ? reinterpret_cast<AVHWFramesContext*>(onCard->data)->sw_format : Frame().format;
  const AVPixFmtDescriptor* const layout = av_pix_fmt_desc_get(AVPixelFormat(format));
  return layout ? layout->comp[0].depth : 0;
}

double VideoDecoder::PixelAspect() const { return PlausiblePixelAspect(av_q2d(Frame().sample_aspect_ratio)); }

std::span<uint8_t> VideoDecoder::Pack(uint32_t colorSpace, const AVFrame& received, uint32_t width, uint32_t height,
                                      Eye eye) {
  if (!IsFrameFormat(colorSpace, width, height)) return {};
  const AVFrame* decoded = InMemory(received, *fromCard);
  if (!decoded) return {};
  LibavFrame picture = PartOfEye(DescribeFrame(*decoded), Packing(), eye);
  // An odd size loses its last column or row here instead of being scaled: 1081 rows for a height
  // of 1080 are cut, and each remaining pixel keeps its place.
  if (picture.width == width + 1) picture.width = width;
  if (picture.height == height + 1) picture.height = height;
  const size_t bytes = FrameBytes(colorSpace, width, height);
  uint8_t* const pixels = buffers[eye == Eye::Right].Next(bytes);
  LibavFrame target = DescribeFrame(colorSpace, width, height, pixels);
  // The sizes are swapped because the matrix must suit the picture as it will be after the turn.
  if (isTurned) target.matrix = MatrixOfSize(height, width);
  const std::optional<HdrCurve> hdr = keepsColors ? std::nullopt : HdrCurveOf(received);
  // When colors are kept, source and target name the same matrix, so the scaler has no reason to
  // convert between them.
  picture.matrix = keepsColors ? target.matrix : MatrixOf(received.colorspace, picture.width, picture.height);
  LibavFrame place = WithBlackEdges(target, Widening(received));
  if (hdr) place.matrix = Matrix::Bt2020;
  if (!scaler.Convert(picture, place)) return {};
  if (hdr) {
    // The mapping works in place and reads the pixels as YV12. P010 doesn't get here, as its
    // callers keep the colors and hdr is empty then. The scaler had to leave the picture in
    // BT.2020 for this step.
    MapHdrToSdr(PlanesInMemory(color::Yv12, width, height, pixels), *hdr);
    place = target;
    place.matrix = Matrix::Bt709;
    // The mapped picture is in BT.709, black edges included, so the whole target is converted if
    // its size or turn calls for another matrix.
    if (target.matrix != place.matrix) ChangeMatrix(place, target.matrix);
  }
  return {pixels, bytes};
}

bool AudioDecoder::Open(const StreamInfo& stream) {
  const AVCodec* codec = avcodec_find_decoder(stream.parameters->codec_id);
  return Decoder::Open(stream, codec ? Own(avcodec_alloc_context3(codec)) : nullptr);
}

std::span<uint8_t> AudioDecoder::Pcm(const PcmFormat& format) {
  const std::span<const uint8_t> samples = converter.Convert(Frame(), format);
  if (samples.empty()) return {};
  uint8_t* const kept = buffers.Next(samples.size());
  // std::copy returns the end of what it wrote, which closes the span.
  return {kept, std::copy(samples.begin(), samples.end(), kept)};
}

} // namespace orva::source
