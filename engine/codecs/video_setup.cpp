#include "engine/codecs/video_setup.h"

#include "engine/codecs/hardware.h"
#include "engine/libav_versions.h"

extern "C" {
#include <libavutil/hwcontext.h>
#include <libavutil/mathematics.h>
#include <libavutil/opt.h>
}

#include <algorithm>
#include <cmath>
#include <cstring>
#include <tuple>
#include <utility>

namespace orva {
namespace {

constexpr uint32_t SeveralThreads = 0x80000000;
constexpr uint32_t BestQuality = 10000;
constexpr int FarthestKeyFrame = 600; // the most that MPEG-2 allows, and farther than any distance a host can ask for

// ---- Rate control

// A mode that needs a bit rate and has none goes by quality.
uint32_t RateMode(const VideoEncoderSettings& settings) {
  return settings.bitRate || settings.mode == rate::Quantizer ? settings.mode : rate::Quality;
}

bool GoesByBitRate(const VideoEncoderSettings& settings) {
  return RateMode(settings) == rate::Constant || RateMode(settings) == rate::Average;
}

// The codecs share the bits of a second among as many frames as they expect in it.
void SetBitRates(AVCodecContext& context, const VideoSetup& setup) {
  constexpr int64_t lowest = 10'000, highest = 400'000'000; // what every codec takes, and twice that at peaks
  const VideoEncoderSettings& settings = setup.settings;
  const auto atPace = [&](int64_t bitRate) {
    return std::clamp(int64_t(double(bitRate) / setup.pace), lowest, 2 * highest);
  };
  const uint32_t mode = RateMode(settings);
  const int64_t bitRate = std::clamp<int64_t>(settings.bitRate, lowest, highest);
  context.bit_rate = GoesByBitRate(settings) ? atPace(bitRate) : 0;
  if (mode == rate::Quality || mode == rate::Quantizer) return;
  int64_t highestRate = mode == rate::Average ? 2 * bitRate : bitRate;
  if (settings.vbv[1] && mode != rate::Constant) highestRate = std::clamp<int64_t>(settings.vbv[1], bitRate, highest);
  context.rc_max_rate = atPace(highestRate);
  // The buffer holds one second unless the host says otherwise, and never less than two frames.
  const int64_t twoFrames = std::llround(2 * double(context.rc_max_rate) / settings.frameRate);
  const int64_t bufferBits = std::max<int64_t>(settings.vbv[0] ? settings.vbv[0] : highestRate, twoFrames);
  context.rc_buffer_size = int(std::clamp(bufferBits, lowest, 2 * highest));
}

std::pair<uint32_t, uint32_t> QuantizerRange(const VideoSetup& setup) {
  const uint32_t highest = setup.codec == AV_CODEC_ID_AV1 ? 63 : setup.codec == AV_CODEC_ID_MPEG2VIDEO ? 31 : 51;
  const auto [low, high] = setup.settings.qp;
  const uint32_t upper = high ? std::min(high, highest) : highest;
  return {std::clamp(low, 1u, upper), upper};
}

void SetQuantizerRange(AVCodecContext& context, const VideoSetup& setup) {
  if (!setup.settings.qp[0] && !setup.settings.qp[1]) return;
  std::tie(context.qmin, context.qmax) = QuantizerRange(setup);
}

// An encoder that is given a single quantizer doesn't look at the range.
int QuantizerInRange(const VideoSetup& setup) {
  const auto [low, high] = QuantizerRange(setup);
  return int(std::clamp(uint32_t(Quantizer(setup)), low, high));
}

// This is for the codecs that name their two modes without a bit rate alike.
void SetQualityOptions(CodecOptions& options, const VideoSetup& setup, const char* evenQuality) {
  if (GoesByBitRate(setup.settings)) return;
  if (setup.settings.mode == rate::Quantizer)
    options.Set("qp", QuantizerInRange(setup));
  else
    options.Set(evenQuality, Quantizer(setup));
}

bool HoldsRateWithFiller(const VideoEncoderSettings& settings) {
  return settings.cbr && RateMode(settings) == rate::Constant;
}

// ---- Color

// The stream names its matrix, since some players assume BT.601 where none is named. Only stored video that names none
// stays so.
void SetColor(AVCodecContext& context, const VideoSetup& setup) {
  context.color_range = AVCOL_RANGE_MPEG;
  if (setup.infoFrame.IsHighDynamicRange()) {
    context.color_primaries = AVCOL_PRI_BT2020;
    context.color_trc = setup.infoFrame.HasPq() ? AVCOL_TRC_SMPTE2084 : AVCOL_TRC_ARIB_STD_B67;
  } else if (setup.isFromRgb) {
    context.color_primaries = AVCOL_PRI_BT709;
    context.color_trc = AVCOL_TRC_BT709;
  }
  if (setup.IsMatrixGiven() || !setup.isStored) context.colorspace = TagOf(setup.MatrixOfStream());
  if (setup.color.primaries != ColorTags::Unknown) context.color_primaries = AVColorPrimaries(setup.color.primaries);
  if (setup.color.transfer != ColorTags::Unknown)
    context.color_trc = AVColorTransferCharacteristic(setup.color.transfer);
  if (setup.color.matrix != ColorTags::Unknown) context.colorspace = AVColorSpace(setup.color.matrix);
}

// ---- The codecs

uint32_t Speed(const VideoSetup& setup) { return setup.settings.profileCode & ~SeveralThreads; }

const char* PresetName(const VideoSetup& setup) {
  constexpr const char* names[] = {"ultrafast", "ultrafast", "superfast", "veryfast",
                                   "faster",    "fast",      "medium",    "slow"};
  return names[std::min<size_t>(Speed(setup), std::size(names) - 1)];
}

// Returns the lowest level from the wanted one on that holds the stream.
int H264Level(const AVCodecContext& context, const VideoSetup& setup) {
  struct Level {
    uint32_t number;
    int64_t blocksPerSecond, blocks, kilobits;
  };
  constexpr Level levels[] = {
      {10, 1485, 99, 64},           {11, 3000, 396, 192},          {12, 6000, 396, 384},
      {13, 11880, 396, 768},        {20, 11880, 396, 2000},        {21, 19800, 792, 4000},
      {22, 20250, 1620, 4000},      {30, 40500, 1620, 10000},      {31, 108000, 3600, 14000},
      {32, 216000, 5120, 20000},    {40, 245760, 8192, 20000},     {41, 245760, 8192, 50000},
      {42, 522240, 8704, 50000},    {50, 589824, 22080, 135000},   {51, 983040, 36864, 240000},
      {52, 2073600, 36864, 240000}, {60, 4177920, 139264, 240000}, {61, 8355840, 139264, 480000}};
  constexpr int highestLevel = 62;
  const int64_t blocks = int64_t((context.width + 15) / 16) * ((context.height + 15) / 16);
  for (const Level& level : levels)
    if (level.number >= setup.settings.level && blocks <= level.blocks &&
        double(context.rc_max_rate) * setup.pace <= double(level.kilobits * 1000) &&
        double(blocks) * av_q2d(context.framerate) <= double(level.blocksPerSecond))
      return int(level.number);
  return highestLevel;
}

const char* H264Profile(const VideoEncoderSettings& settings) {
  if (settings.profile >= 2) return "high";
  return settings.profile || settings.entropy || settings.bFrames || settings.interleaved ? "main" : "baseline";
}

void SetUpX264(AVCodecContext& context, CodecOptions& options, const VideoSetup& setup) {
  const VideoEncoderSettings& settings = setup.settings;
  options.Set("preset", PresetName(setup));
  if (!settings.bFrames) options.Set("tune", "zerolatency");
  context.thread_type = settings.bFrames ? FF_THREAD_FRAME : FF_THREAD_SLICE;
  // Without B-frames each of several threads codes one slice, which x264 wants to be so high at least.
  constexpr int linesOfAThread = 64;
  if (settings.slices && !settings.bFrames && context.thread_count != 1)
    context.thread_count = context.slices * linesOfAThread <= context.height ? context.slices : 1;
  context.level = H264Level(context, setup);
  options.Set("profile", H264Profile(settings));
  options.Set("coder", settings.entropy ? "cabac" : "cavlc");
  options.Set("8x8dct", settings.profile >= 2);
  options.Set("sc_threshold", int64_t(0));
  options.Set("forced-idr", 1);
  // x264 calls a stream that uses none of the tools of the main profile baseline.
  if (settings.profile == 1 && Speed(setup) <= 1) options.Set("weightp", 1);
  if (settings.mostSliceBytes) options.Set("slice-max-size", settings.mostSliceBytes);
  SetQualityOptions(options, setup, "crf");
  // With "stitchable" the parameter sets stay the same when the encoder starts again in the middle of a file.
  options.Set("x264-params", std::string("force-cfr=1:stitchable=1:min-keyint=1") +
                                 (HoldsRateWithFiller(settings) ? ":filler=1" : "") +
                                 (setup.isSideBySide ? ":frame-packing=3" : "") +
                                 setup.infoFrame.EncoderParameters("mastering-display", "cll"));
}

void SetUpX265(AVCodecContext& context, CodecOptions& options, const VideoSetup& setup) {
  const VideoEncoderSettings& settings = setup.settings;
  options.Set("preset", PresetName(setup));
  if (!settings.bFrames) options.Set("tune", "zerolatency");
  options.Set("forced-idr", 1);
  SetQualityOptions(options, setup, "crf");
  // x265 has no log but standard error.
  std::string text =
      "log-level=none:info=0:open-gop=0:min-keyint=1:scenecut=0:bframes=" + std::to_string(context.max_b_frames);
  text += settings.bFrames ? ":rc-lookahead=" + std::to_string(context.max_b_frames + 2) : ":frame-threads=1";
  // Single B-frames make no pyramid, but it would still count on one and decode a frame too early.
  if (context.max_b_frames == 1) text += ":b-pyramid=0";
  // It isn't asked for several slices: in some sizes it then writes past its buffers.
  if (context.thread_count == 1) text += ":pools=none";
  if (std::min(context.width, context.height) < 64) text += ":ctu=16"; // a frame holds one unit at least
  if (context.width <= 48) text += ":cutree=0"; // it writes past its buffer unless a row has four blocks of 16
  if (HoldsRateWithFiller(settings)) text += ":strict-cbr=1";
  options.Set("x265-params", text + setup.infoFrame.EncoderParameters("master-display", "max-cll"));
}

// With the defaults of libaom a key frame can take seconds of the rate, and so can the first noise after a still scene.
void HoldAv1Rate(AVCodecContext& context, CodecOptions& options) {
  constexpr int finestUsefulQuantizer = 8;
  context.rc_min_rate = context.bit_rate;
  if (context.qmin < 0) context.qmin = finestUsefulQuantizer;
  options.Set("aq-mode", 3);
  options.Set("aom-params", "max-intra-rate=300"); // in percent of a frame's share
}

// What other codecs call slices are rows of tiles here, each of 64 lines at least. Very large frames need columns too,
// and are left to the encoder.
void SetAv1Tiles(const AVCodecContext& context, CodecOptions& options) {
  constexpr int lines = 64, widest = 4096, largest = 4096 * 2304;
  if (!context.slices || context.width > widest || context.width * context.height > largest) return;
  options.Set("tiles", "1x" + std::to_string(std::min(context.slices, (context.height + lines - 1) / lines)));
}

void SetUpAv1(AVCodecContext& context, CodecOptions& options, const VideoSetup& setup) {
  constexpr uint32_t fastest = 8, slowestInRealTime = 5;
  options.Set("usage", "realtime");
  options.Set("cpu-used", std::max(fastest - std::min(Speed(setup) / 2, fastest), slowestInRealTime));
  options.Set("lag-in-frames", int64_t(0));
  options.Set("row-mt", 1);
  context.max_b_frames = 0;
  if (setup.settings.frameRate < 1) context.time_base = {1, 1}; // its longest tick
  context.keyint_min = context.gop_size;
  if (RateMode(setup.settings) == rate::Constant) HoldAv1Rate(context, options);
  SetAv1Tiles(context, options);
  if (context.qmax == 1) context.qmax = 2; // with less, its rate control aborts the process
  if (GoesByBitRate(setup.settings)) return;
  context.bit_rate = context.rc_max_rate;      // beside a quality, the limit
  options.Set("crf", QuantizerInRange(setup)); // one outside the range is refused
}

// Each step of the speed preset adds a tool, which costs time and improves the picture.
void SetMpeg2Tools(CodecOptions& options, uint32_t speed) {
  constexpr std::pair<const char*, const char*> tools[] = {
      {"subcmp", "satd"}, {"cmp", "satd"}, {"trellis", "1"}, {"dia_size", "4"}, {"mbd", "rd"}, {"mpv_flags", "+qp_rd"}};
  for (size_t i = 0; i + 1 < speed && i < std::size(tools); ++i) options.Set(tools[i].first, tools[i].second);
}

void SetUpMpeg2(AVCodecContext& context, CodecOptions& options, const VideoSetup& setup) {
  const AVRational* rates = libav::FrameRates(*context.codec);
  context.framerate = rates[av_find_nearest_q_idx(context.framerate, rates)];
  context.time_base = av_inv_q(context.framerate);
  context.thread_type = FF_THREAD_SLICE;
  context.slices = 0; // every row of blocks is one
  context.flags |= setup.settings.bFrames ? AV_CODEC_FLAG_CLOSED_GOP : AV_CODEC_FLAG_LOW_DELAY;
  options.Set("sc_threshold", INT32_MAX);
  SetMpeg2Tools(options, Speed(setup));
  constexpr double rawBitsPerPixel = 12; // its packets hold no more
  const double rawBitRate = rawBitsPerPixel * context.width * context.height * av_q2d(context.framerate);
  if (HoldsRateWithFiller(setup.settings) && double(context.bit_rate) < rawBitRate)
    context.rc_min_rate = context.bit_rate;
  if (RateMode(setup.settings) == rate::CappedQuality) {
    context.bit_rate = context.rc_max_rate;
    context.qmin = QuantizerInRange(setup);
  } else if (!GoesByBitRate(setup.settings)) {
    context.flags |= AV_CODEC_FLAG_QSCALE;
    context.global_quality = Quantizer(setup) * FF_QP2LAMBDA;
  }
  context.bit_rate_tolerance = std::max(context.bit_rate_tolerance, context.rc_buffer_size);
}

void SetUpSoftware(AVCodecContext& context, CodecOptions& options, const VideoSetup& setup) {
  if (setup.codec == AV_CODEC_ID_H264) SetUpX264(context, options, setup);
  if (setup.codec == AV_CODEC_ID_HEVC) SetUpX265(context, options, setup);
  if (setup.codec == AV_CODEC_ID_AV1) SetUpAv1(context, options, setup);
  if (setup.codec == AV_CODEC_ID_MPEG2VIDEO) SetUpMpeg2(context, options, setup);
}

void SetUpNvenc(AVCodecContext& context, CodecOptions& options, const VideoSetup& setup) {
  constexpr uint32_t slowest = 7;
  const uint32_t mode = RateMode(setup.settings);
  options.Set("gpu", setup.settings.gpu);
  options.Set("preset", "p" + std::to_string(std::min(Speed(setup) + 1, slowest)));
  options.Set("rc", mode == rate::Constant ? "cbr" : mode == rate::Quantizer ? "constqp" : "vbr");
  options.Set("forced-idr", 1);
  options.Set("delay", int64_t(0));
  options.Set("zerolatency", !setup.settings.bFrames);
  SetQualityOptions(options, setup, "cq");
  if (context.codec_id == AV_CODEC_ID_H264) options.Set("profile", H264Profile(setup.settings));
}

// VA-API takes only frames in GPU memory.
bool SetUpVaapi(AVCodecContext& context, CodecOptions& options, const VideoSetup& setup) {
  const BufferPointer card = OpenGraphicsCard(setup.vendor, setup.settings.gpu);
  if (!card) return false;
  BufferPointer pool = Own(av_hwframe_ctx_alloc(card.get()));
  auto& frames = *reinterpret_cast<AVHWFramesContext*>(pool->data);
  frames.format = AV_PIX_FMT_VAAPI;
  frames.sw_format = context.pix_fmt;
  frames.width = context.width;
  frames.height = context.height;
  if (av_hwframe_ctx_init(pool.get()) < 0) return false;
  context.pix_fmt = AV_PIX_FMT_VAAPI;
  context.hw_frames_ctx = pool.release();
  options.Set("async_depth", 1);
  if (RateMode(setup.settings) == rate::CappedQuality) context.bit_rate = context.rc_max_rate;
  if (!GoesByBitRate(setup.settings)) context.global_quality = Quantizer(setup);
  return true;
}

void SetUpFrameFormat(AVCodecContext& context, const VideoSetup& setup) {
  constexpr uint32_t mostBFrames = 16;
  const VideoEncoderSettings& settings = setup.settings;
  context.width = int(settings.width);
  context.height = int(settings.height);
  context.pix_fmt = setup.PixelFormat();
  context.framerate = av_d2q(settings.frameRate, 240'000);
  context.time_base = av_inv_q(context.framerate);
  if (settings.aspectX && settings.aspectY)
    av_reduce(&context.sample_aspect_ratio.num, &context.sample_aspect_ratio.den,
              int64_t(settings.aspectX) * context.height, int64_t(settings.aspectY) * context.width, 255);
  if (setup.CodesFields()) {
    context.flags |= AV_CODEC_FLAG_INTERLACED_DCT | AV_CODEC_FLAG_INTERLACED_ME;
    context.field_order = AV_FIELD_TT;
  }
  context.gop_size = FarthestKeyFrame;
  context.max_b_frames = int(std::min(settings.bFrames, mostBFrames));
  context.slices = int(settings.slices);
  context.thread_count = settings.profileCode & SeveralThreads ? 0 : 1;
}

CodecContextPointer MakeContext(const VideoSetup& setup, const AVCodec* codec) {
  CodecContextPointer context = Own(avcodec_alloc_context3(codec));
  SetUpFrameFormat(*context, setup);
  SetColor(*context, setup);
  SetBitRates(*context, setup);
  SetQuantizerRange(*context, setup);
  return context;
}

} // namespace

int Quantizer(const VideoSetup& setup) {
  // These quantizers stand for the qualities 0 and 10000.
  struct {
    int worst, best;
  } scale = {45, 15};
  if (setup.codec == AV_CODEC_ID_AV1) scale = {60, 15};
  if (setup.codec == AV_CODEC_ID_MPEG2VIDEO) scale = {20, 1};
  const double share = double(std::min(setup.settings.quality, BestQuality)) / BestQuality;
  return int(std::lround(std::lerp(scale.worst, scale.best, share)));
}

bool VideoSetup::CodesFields() const {
  const bool hasFields = codec == AV_CODEC_ID_H264 || codec == AV_CODEC_ID_MPEG2VIDEO;
  return settings.interleaved && hasFields && vendor == Vendor::Software && settings.height % 4 == 0;
}

void VideoSetup::Take(const VideoEncoderSettings& wanted) {
  constexpr double lowestRate = 0.01, highestRate = 1000, usualRate = 30;
  settings = wanted;
  pace = 1;
  settings.width &= ~1u; // 4:2:0 has no odd sizes
  settings.height &= ~1u;
  settings.frameRate = wanted.frameRate > 0 ? std::clamp(wanted.frameRate, lowestRate, highestRate) : usualRate;
  settings.colorMetadata = nullptr;
  infoFrame = {};
  if (wanted.colorMetadata) std::memcpy(infoFrame.bytes.data(), wanted.colorMetadata, InfoFrame::Length);
  isFromRgb = IsPackedRgb(wanted.colorSpace);
  settings.picture = nullptr;
  isStored = wanted.picture != nullptr;
  color = isStored ? wanted.picture->color : ColorTags();
  if (wanted.picture) infoFrame = InfoFrame::Of(*wanted.picture);
}

void VideoSetup::TakeRate(const VideoEncoderSettings& wanted) {
  settings.mode = wanted.mode;
  settings.bitRate = wanted.bitRate;
  settings.quality = wanted.quality;
  settings.gop = wanted.gop;
}

AVPixelFormat VideoSetup::PixelFormat() const {
  const uint32_t source = settings.colorSpace;
  const ColorSpaceLayout* layout = FindColorSpace(source);
  const bool isDeep = layout && layout->bitsPerSample > 8 && (codec == AV_CODEC_ID_HEVC || codec == AV_CODEC_ID_AV1);
  if (vendor != Vendor::Software) return isDeep ? AV_PIX_FMT_P010LE : AV_PIX_FMT_NV12;
  if (isDeep) return AV_PIX_FMT_YUV420P10LE;
  return codec == AV_CODEC_ID_H264 && source == color::Nv12 ? AV_PIX_FMT_NV12 : AV_PIX_FMT_YUV420P;
}

bool VideoSetup::IsMatrixGiven() const { return color.matrix != ColorTags::Unknown || infoFrame.IsHighDynamicRange(); }

Matrix VideoSetup::MatrixOfStream() const {
  if (color.matrix == ColorTags::Unknown && infoFrame.IsHighDynamicRange()) return Matrix::Bt2020;
  return MatrixOf(AVColorSpace(color.matrix), settings.width, settings.height);
}

uint32_t KeyFrames::Distance(const VideoSetup& setup) {
  return setup.settings.gop ? setup.settings.gop : uint32_t(FarthestKeyFrame);
}

bool KeyFrames::IsDue(const VideoSetup& setup, int64_t time) const {
  constexpr int64_t UsualDistance = 2 * TicksPerSecond;
  const auto jitter = int64_t(TicksPerSecond / setup.settings.frameRate / 4);
  return !left || (!setup.settings.gop && std::abs(time - latest) >= UsualDistance - jitter);
}

void KeyFrames::Count(const VideoSetup& setup, int64_t time, bool isKeyFrame) {
  if (isKeyFrame) latest = time;
  left = (isKeyFrame ? Distance(setup) : left) - 1;
}

bool PaceMeter::Follow(VideoSetup& setup, int64_t time) {
  constexpr int LeastSteps = 4;
  constexpr double Unnoticed = 1.25;
  const auto expected = int64_t(TicksPerSecond / setup.settings.frameRate);
  const int64_t before = std::exchange(latest, time).value_or(time);
  passed += std::clamp<int64_t>(time - before, 0, std::max(expected, TicksPerSecond));
  if (++steps < LeastSteps || passed < TicksPerSecond) return false;
  const double measured = double(expected) * steps / double(passed);
  passed = steps = 0;
  const double pace = std::max(measured, std::exchange(latestPace, measured)); // one low value may come from a pause
  if (pace < setup.pace * Unnoticed && pace > setup.pace / Unnoticed) return false;
  setup.pace = pace;
  return true;
}

CodecContextPointer DescribeStream(const VideoSetup& setup) { return MakeContext(setup, nullptr); }

LibavFrame DescribeChecked(const FrameView& frame) {
  if (!frame.planes[0] || !IsFrameFormat(frame.colorSpace, frame.width, frame.height)) return {};
  const BytePlane first = PlaneOf(frame, 0);
  return std::abs(int64_t(first.stride)) >= first.rowBytes ? DescribePlanes(frame) : LibavFrame{};
}

bool ConvertForCodec(const VideoSetup& setup, FrameScaler& scaler, LibavFrame view, const AVFrame& to) {
  LibavFrame target = DescribeFrame(to);
  target.matrix = setup.MatrixOfStream();
  if (setup.IsMatrixGiven()) view.matrix = target.matrix;
  return scaler.Convert(view, target);
}

CodecContextPointer OpenVideoEncoder(const VideoSetup& setup) {
  const AVCodec* codec = FindVideoEncoder(setup.codec, setup.vendor);
  if (!codec) return nullptr;
  CodecContextPointer context = MakeContext(setup, codec);
  CodecOptions options;
  if (setup.vendor == Vendor::Nvidia) {
    SetUpNvenc(*context, options, setup);
  } else if (setup.vendor != Vendor::Software) {
    if (!SetUpVaapi(*context, options, setup)) return nullptr;
  } else {
    SetUpSoftware(*context, options, setup);
  }
  return options.Open(*context) ? std::move(context) : nullptr;
}

// Only x264 looks at these values again with every frame. It can't leave its mode or its level, and its average bit
// rate stays what it was unless it is the peak rate too.
bool ChangeRate(AVCodecContext& context, const VideoSetup& setup) {
  const uint32_t mode = RateMode(setup.settings);
  if (!setup.IsForX264() || mode == rate::Average || mode == rate::Quantizer) return false;
  SetBitRates(context, setup);
  if (!GoesByBitRate(setup.settings)) av_opt_set_double(context.priv_data, "crf", Quantizer(setup), 0);
  return H264Level(context, setup) <= context.level;
}

} // namespace orva
