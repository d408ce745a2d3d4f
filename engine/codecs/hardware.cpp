/*
 * Finds the graphics cards of the machine and opens devices, encoders and decoders on them. The
 * list of cards is made at the first question and then kept, and the other functions look cards up
 * in it by vendor and by a number that counts within that vendor. Encoders are found by name in a
 * table, and support for one is tested by opening it. Decoders get their device here, and InMemory
 * fetches their frames back from the card.
 */
#include "engine/codecs/hardware.h"

#include "companions/log.h"
#include "engine/codecs/video_setup.h"
#include "engine/libav_log.h"

extern "C" {
#include <libavutil/hwcontext.h>
}

#include <filesystem>
#include <fstream>
#include <vector>

namespace orva {
namespace {

struct GraphicsCard {
  Vendor vendor;
  std::string device; // as av_hwdevice_ctx_create takes it
};

// NVIDIA cards are named by a running count and not by their device file: with only /dev/nvidia0
// and /dev/nvidia2 there, they become "0" and "1". The others keep the path of their render node,
// renderD128 to renderD143.
std::vector<GraphicsCard> FindGraphicsCards() {
  constexpr int mostCards = 16, firstRenderNode = 128;
  std::vector<GraphicsCard> cards;
  // With an error code, exists() returns false instead of throwing where a path can't be looked
  // at.
  std::error_code ignored;
  for (int number = 0, nvidiaCards = 0; number < mostCards; ++number) {
    if (std::filesystem::exists("/dev/nvidia" + std::to_string(number), ignored))
      cards.push_back({Vendor::Nvidia, std::to_string(nvidiaCards++)});
    const std::string node = "renderD" + std::to_string(firstRenderNode + number);
    if (!std::filesystem::exists("/dev/dri/" + node, ignored)) continue;
    // If the file can't be read, this stays empty and matches neither vendor, so the node is left
    // out.
    std::string pciVendor;
    std::ifstream("/sys/class/drm/" + node + "/device/vendor") >> pciVendor;
    if (pciVendor == "0x8086") cards.push_back({Vendor::Intel, "/dev/dri/" + node});
    if (pciVendor == "0x1002") cards.push_back({Vendor::Amd, "/dev/dri/" + node});
  }
  return cards;
}

// `number` goes down only at cards of the right vendor. With an NVIDIA card followed by two of
// Intel, Intel number 1 skips the first, counts down at the second and returns the third. The
// pointer stays valid because the list is static and constant; a card added later isn't seen until
// the process restarts.
const GraphicsCard* FindGraphicsCard(Vendor vendor, uint32_t number) {
  static const std::vector<GraphicsCard> cards = FindGraphicsCards();
  for (const GraphicsCard& card : cards)
    if (card.vendor == vendor && number-- == 0) return &card;
  return nullptr;
}

struct EncoderNames {
  AVCodecID codec;
  const char *software, *vaapi, *nvenc;
};
constexpr EncoderNames encoderNames[] = {{AV_CODEC_ID_H264, "libx264", "h264_vaapi", "h264_nvenc"},
                                         {AV_CODEC_ID_HEVC, "libx265", "hevc_vaapi", "hevc_nvenc"},
                                         {AV_CODEC_ID_MPEG2VIDEO, "mpeg2video", "mpeg2_vaapi", ""},
                                         {AV_CODEC_ID_AV1, "libaom-av1", "av1_vaapi", "av1_nvenc"}};

struct HardwareCodec {
  uint32_t number;
  Vendor vendor;
  AVCodecID codec;
};
constexpr HardwareCodec hardwareCodecs[] = {
    {hardware::IntelH264, Vendor::Intel, AV_CODEC_ID_H264},  {hardware::CudaH264, Vendor::Nvidia, AV_CODEC_ID_H264},
    {hardware::NvEncH264, Vendor::Nvidia, AV_CODEC_ID_H264}, {hardware::NvEncH265, Vendor::Nvidia, AV_CODEC_ID_HEVC},
    {hardware::AmdH264, Vendor::Amd, AV_CODEC_ID_H264},      {hardware::AmdH265, Vendor::Amd, AV_CODEC_ID_HEVC},
    {hardware::NvidiaAv1, Vendor::Nvidia, AV_CODEC_ID_AV1},  {hardware::AmdAv1, Vendor::Amd, AV_CODEC_ID_AV1}};

} // namespace

bool HasGraphicsCard(Vendor vendor, uint32_t card) { return FindGraphicsCard(vendor, card) != nullptr; }

BufferPointer OpenGraphicsCard(Vendor vendor, uint32_t number) {
  const GraphicsCard* card = FindGraphicsCard(vendor, number);
  const AVHWDeviceType type = vendor == Vendor::Nvidia ? AV_HWDEVICE_TYPE_CUDA : AV_HWDEVICE_TYPE_VAAPI;
  AVBufferRef* device = nullptr;
  // A card that isn't in the list becomes ENODEV, so both kinds of failure share the log line, and
  // `device` stays null.
  const int error = card ? av_hwdevice_ctx_create(&device, type, card->device.c_str(), nullptr, 0) : AVERROR(ENODEV);
  if (error < 0) CompanionLog("OpenGraphicsCard( %u ) FAIL!! %s", number, LibavErrorText(error).c_str());
  return BufferPointer(device);
}

const AVCodec* FindVideoEncoder(AVCodecID codec, Vendor vendor) {
  for (const EncoderNames& names : encoderNames) {
    if (names.codec != codec) continue;
    if (vendor == Vendor::Software) return avcodec_find_encoder_by_name(names.software);
    // Vendors other than NVIDIA and Software get the VA-API name.
    return avcodec_find_encoder_by_name(vendor == Vendor::Nvidia ? names.nvenc : names.vaapi);
  }
  return nullptr;
}

// Only the driver knows what a card supports, so a small trial encoder is opened.
bool LUMSDK_CODEC_IS_HARDWARE_ACCELERATION_SUPPORT(uint32_t card, uint32_t codec) {
  const OwnLibavWork work;
  for (const HardwareCodec& known : hardwareCodecs) {
    // `card` counts within the vendor of the codec, so the same number can mean different cards
    // for different codecs.
    if (known.number != codec || !HasGraphicsCard(known.vendor, card)) continue;
    VideoSetup trial{.codec = known.codec, .vendor = known.vendor};
    trial.Take({.colorSpace = color::Nv12, .width = 640, .height = 480, .quality = 5000, .gpu = card});
    // The trial encoder is a temporary and is closed again before the answer is returned.
    return OpenVideoEncoder(trial) != nullptr;
  }
  return false;
}

CodecContextPointer AllocateVideoDecoder(AVCodecID codec, Vendor vendor) {
  constexpr int64_t mostPixels = 16384 * 8192; // a damaged header must not take all memory
  // The first AV1 decoder of libavcodec works in software only, the one called "av1" on cards only.
  const bool isAv1OnCard = codec == AV_CODEC_ID_AV1 && vendor != Vendor::Software;
  const AVCodec* decoder = isAv1OnCard ? avcodec_find_decoder_by_name("av1") : avcodec_find_decoder(codec);
  if (!decoder) return nullptr;
  CodecContextPointer context = Own(avcodec_alloc_context3(decoder));
  context->thread_type = FF_THREAD_SLICE; // frame threads would hold frames back
  // Zero lets libavcodec choose the number of threads.
  context->thread_count = 0;
  context->max_pixels = mostPixels;
  if (codec == AV_CODEC_ID_AV1) context->flags |= AV_CODEC_FLAG_LOW_DELAY;
  // The context takes over the device reference and frees it with itself. Decoders always use the
  // vendor's card 0. On failure the context is freed by its owner on return.
  if (vendor != Vendor::Software && !(context->hw_device_ctx = OpenGraphicsCard(vendor, 0).release())) return nullptr;
  return context;
}

const AVFrame* InMemory(const AVFrame& decoded, AVFrame& spare) {
  if (!decoded.hw_frames_ctx) return &decoded;
  // The spare frame must be empty, so that the transfer allocates buffers of the right size and
  // format instead of writing into those of the last frame. The result is good until the next call
  // with the same spare.
  av_frame_unref(&spare);
  return av_hwframe_transfer_data(&spare, &decoded, 0) < 0 ? nullptr : &spare;
}

} // namespace orva
