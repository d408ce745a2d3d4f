// This encoder makes H.264 with temporal layers. Without the frames of the upper layers, it is an intact video of a
// lower rate. Each frame names its layer in a prefix unit.
#include "companions/log.h"
#include "engine/codecs/video_setup.h"
#include "engine/libav_frame.h"

#include <algorithm>
#include <span>
#include <utility>

#include <wels/codec_api.h>

namespace orva {
namespace {

constexpr uint32_t MostLayers = 4;
constexpr double FastestRate = 30; // its rate control takes a faster stream for one of this rate

// This also runs for an encoder whose initialization failed, since OpenEncoder owns it from its
// creation on.
struct CloseEncoder {
  void operator()(ISVCEncoder* encoder) const {
    encoder->Uninitialize();
    WelsDestroySVCEncoder(encoder);
  }
};
using EncoderPointer = std::unique_ptr<ISVCEncoder, CloseEncoder>;

void SetFormat(SSpatialLayerConfig& layer, const AVCodecContext& stream) {
  layer.iVideoWidth = stream.width;
  layer.iVideoHeight = stream.height;
  // Colors are only announced in the stream when the matrix is known; the values below are set
  // either way.
  layer.bVideoSignalTypePresent = layer.bColorDescriptionPresent = stream.colorspace != AVCOL_SPC_UNSPECIFIED;
  layer.uiVideoFormat = VF_UNDEF;
  layer.uiColorPrimaries = uint8_t(stream.color_primaries);
  layer.uiTransferCharacteristics = uint8_t(stream.color_trc);
  layer.uiColorMatrix = uint8_t(stream.colorspace);
  const auto [aspectX, aspectY] = stream.sample_aspect_ratio;
  // A ratio of 0 means unknown in libavcodec, and then none is written.
  layer.bAspectRatioPresent = aspectX > 0;
  layer.eAspectRatio = ASP_EXT_SAR;
  layer.sAspectRatioExtWidth = uint16_t(aspectX);
  layer.sAspectRatioExtHeight = uint16_t(aspectY);
}

// Serves both a new encoder and FollowPace. Above 30 frames a second the bit rate shrinks with the
// declared frame rate: 4,000,000 at 60 becomes 2,000,000 at 30, and as 60 frames still arrive each
// second, about 4,000,000 come out. Without any bit rate, rate control is off and the quantizer of
// the layer decides.
void SetRate(SEncParamExt& parameters, const AVCodecContext& stream, const VideoSetup& setup, int finestQuantizer) {
  const int64_t bitRate = stream.bit_rate ? stream.bit_rate : stream.rc_max_rate;
  SSpatialLayerConfig& layer = parameters.sSpatialLayers[0];
  parameters.iRCMode = bitRate ? RC_BITRATE_MODE : RC_OFF_MODE;
  parameters.fMaxFrameRate = layer.fFrameRate = float(std::min(setup.settings.frameRate, FastestRate));
  parameters.iTargetBitrate = layer.iSpatialBitrate =
      int(double(bitRate) * std::min(1.0, FastestRate / setup.settings.frameRate));
  layer.iDLayerQp = std::max(Quantizer(setup), finestQuantizer);
  parameters.iMinQp = finestQuantizer;
  // Rate control must not drop frames, as EncodeVideo reports a frame without a packet as a
  // failure.
  parameters.bEnableFrameSkip = false;
}

// Returns null when the encoder can't be made or refuses the parameters. `finestQuantizer` is the
// lowest quantizer it may use; StartCoarser raises it.
EncoderPointer OpenEncoder(const VideoSetup& setup, int finestQuantizer) {
  ISVCEncoder* created = nullptr;
  if (WelsCreateSVCEncoder(&created) || !created) return nullptr;
  EncoderPointer encoder(created);
  int quiet = WELS_LOG_QUIET;
  encoder->SetOption(ENCODER_OPTION_TRACE_LEVEL, &quiet);
  SEncParamExt parameters;
  encoder->GetDefaultParams(&parameters);
  const CodecContextPointer stream = DescribeStream(setup);
  parameters.iUsageType = CAMERA_VIDEO_REAL_TIME;
  parameters.iPicWidth = stream->width;
  parameters.iPicHeight = stream->height;
  parameters.iTemporalLayerNum = int(std::min(setup.settings.layers, MostLayers));
  parameters.bPrefixNalAddingCtrl = true;
  // The parameter sets keep their ids from one key frame to the next.
  parameters.eSpsPpsIdStrategy = CONSTANT_ID;
  parameters.iEntropyCodingModeFlag = int(setup.settings.entropy);
  parameters.uiIntraPeriod = 0; // key frames are asked for
  // It would add key frames of its own, which KeyFrames wouldn't know of.
  parameters.bEnableSceneChangeDetect = false;
  parameters.iMultipleThreadIdc = 1; // with more it writes past its buffers where the picture is mere noise
  SetFormat(parameters.sSpatialLayers[0], *stream);
  SetRate(parameters, *stream, setup, finestQuantizer);
  if (const int error = encoder->InitializeExt(&parameters)) {
    CompanionLog("LayeredEncoder( %u x %u ) FAIL!! error %d", setup.settings.width, setup.settings.height, error);
    return nullptr;
  }
  return encoder;
}

// A null `encoder` means that no frame can be taken, after bad settings or a failed reopening;
// only new settings get it out of that state. The public methods that touch the state hold the
// lock, and the private ones rely on it.
class LayeredEncoder : public CodecComponent, public EncodesVideo {
 public:
  bool SetEncoderSettings(const VideoEncoderSettings& settings) override {
    const std::lock_guard guard(lock);
    // A width of 0 means that only the rate changes: size and input frame stay. The encoder is
    // opened anew in either case. If no full settings came before, there is no input frame and the
    // call fails.
    if (settings.width) {
      setup.Take(settings);
      const auto [width, height] = std::pair(setup.settings.width, setup.settings.height);
      // An unusable size leaves `input` null, which keeps the encoder closed below.
      input = FrameBytes(color::Yv12, width, height) ? AllocateFrame(AV_PIX_FMT_YUV420P, width, height) : nullptr;
    } else {
      setup.TakeRate(settings);
    }
    finestQuantizer = Finest;
    encoder = input ? OpenEncoder(setup, finestQuantizer) : nullptr;
    keyFrames.Restart();
    return encoder != nullptr;
  }

  void Stop() override {
    const std::lock_guard guard(lock);
    keyFrames.Restart();
  }

  // The order matters: LearnColor may replace the encoder, so the key frame and the new rate must
  // be asked of the encoder that is there afterwards. IsDue is asked before Count records this
  // frame.
  bool EncodeVideo(const FrameView& frame, bool makeKeyFrame, uint64_t time, Packet* out) override {
    const std::lock_guard guard(lock);
    const LibavFrame view = DescribeChecked(frame);
    if (!encoder || view.format == AV_PIX_FMT_NONE) return false;
    if (!LearnColor(frame) || !ConvertForCodec(setup, scaler, view, *input)) return false;
    const bool isKey = makeKeyFrame || keyFrames.IsDue(setup, int64_t(time));
    keyFrames.Count(setup, int64_t(time), isKey);
    if (isKey) encoder->ForceIntraFrame(true);
    if (paceMeter.Follow(setup, int64_t(time))) FollowPace();
    return Encode(time, out);
  }

  bool Drain(Packet*) override { return false; } // it holds nothing back

 private:
  // The stream's header says whether it comes from RGB.
  bool LearnColor(const FrameView& frame) {
    const bool isFromRgb = frame.isFromRgb || IsPackedRgb(frame.colorSpace);
    // Only a change of the flag reopens the encoder, since the header is written from the setup
    // when it opens. The new encoder starts with a key frame of its own.
    if (std::exchange(setup.isFromRgb, isFromRgb) != isFromRgb) encoder = OpenEncoder(setup, finestQuantizer);
    return encoder != nullptr;
  }

  void FollowPace() {
    // These parameters are scratch: only the target bit rate is taken from them, with the same
    // scaling as at opening. Without a bit rate there is nothing to adjust.
    SEncParamExt parameters = {};
    SetRate(parameters, *DescribeStream(setup), setup, finestQuantizer);
    SBitrateInfo rate = {SPATIAL_LAYER_ALL, parameters.iTargetBitrate};
    if (parameters.iTargetBitrate) encoder->SetOption(ENCODER_OPTION_BITRATE, &rate);
  }

  bool Encode(uint64_t time, Packet* out) {
    SSourcePicture picture{};
    picture.iColorFormat = videoFormatI420;
    picture.iPicWidth = input->width;
    picture.iPicHeight = input->height;
    // The picture only borrows the planes of `input`, which must stay unchanged until EncodeFrame
    // returns.
    std::copy_n(input->linesize, 3, picture.iStride);
    std::copy_n(input->data, 3, picture.pData);
    picture.uiTimeStamp = int64_t(time / TicksPerMillisecond);
    SFrameBSInfo result{};
    // Each failure opens a coarser encoder and tries the same picture again, until one succeeds or
    // StartCoarser gives up.
    while (const int error = encoder->EncodeFrame(&picture, &result))
      if (!StartCoarser(error)) return false;
    packet.clear();
    // The units of a part lie one after another in its buffer. With lengths of 10, 20 and 300,
    // `at` is 0, 10 and 30. The key frame flag below comes from the result and not from the
    // request, because a reopened encoder makes a key frame unasked.
    for (const SLayerBSInfo& part : std::span(result.sLayerInfo, size_t(result.iLayerNum)))
      for (int unit = 0, at = 0; unit < part.iNalCount; at += part.pNalLengthInByte[unit++])
        packet.insert(packet.end(), part.pBsBuf + at, part.pBsBuf + at + part.pNalLengthInByte[unit]);
    *out = {packet.data(), uint32_t(packet.size()), result.eFrameType == videoFrameTypeIDR, time, time};
    return !packet.empty();
  }

  // After a frame that didn't fit its buffers it takes no other.
  bool StartCoarser(int error) {
    constexpr int Coarsest = 51, Step = 6; // which halves the details that are kept
    // With a quantizer of 30 in the setup and 12 as the finest, the limit goes to 36, 42, 48 and
    // then 51, where it ends. It stays raised for later frames, until new settings reset it.
    if (finestQuantizer < Coarsest) {
      finestQuantizer = std::min(std::max(finestQuantizer, Quantizer(setup)) + Step, Coarsest);
      encoder = OpenEncoder(setup, finestQuantizer);
      if (encoder) return true;
    }
    CompanionLog("LayeredEncoder FAIL!! error %d", error);
    return false;
  }

  static constexpr int Finest = 12; // of its rate control
  VideoSetup setup{.codec = AV_CODEC_ID_H264, .vendor = Vendor::Software};
  EncoderPointer encoder;
  FramePointer input;
  FrameScaler scaler;
  int finestQuantizer = Finest;
  KeyFrames keyFrames;
  PaceMeter paceMeter;
  // Holds the bytes that the last Packet points to; the next frame overwrites them.
  std::vector<uint8_t> packet;
};

} // namespace

std::shared_ptr<Component> MakeLayeredEncoder() { return std::make_shared<LayeredEncoder>(); }

} // namespace orva
