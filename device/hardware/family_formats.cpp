// This file holds the rules of the family table for video, streams and audio.
#include "device/hardware/family_table.h"
#include "engine/api/color_space.h"

#include <algorithm>
#include <limits>

namespace orva::device {
namespace {

using namespace color;

// ---- Layouts

struct LayoutRule {
  Layouts layouts;
  uint32_t usual;
  uint32_t others[9]; // The rest is filled up with 0, which no card captures.
};
constexpr LayoutRule layoutRules[] = {
    {Layouts::None, 0, {}},
    {Layouts::Yuy2, Yuy2, {}},
    {Layouts::Yv12, Yv12, {}},
    {Layouts::Basic, Yuy2, {Bgr24, Bgra32, Yv12}},
    {Layouts::Wide, Yuy2, {Bgr24, Bgra32, Yv24, Yv12, I420, Nv12, P010, P210, Y416}},
    {Layouts::Planar, Yv12, {Yuy2, Bgr24, Bgra32, Nv12, I420}},
    {Layouts::Usb, Yuy2, {Mjpg, Nv12, I420, Yv12, P010}},
    {Layouts::MotionJpeg, Yuy2, {Mjpg}},
    {Layouts::Reported, Yv12, {Bgr24, Bgra32, Yuy2, I420, Nv12, Mjpg}},
};

const LayoutRule& LayoutsOf(const Model& model) {
  return *std::ranges::find(layoutRules, FindFamily(model.family).layouts, &LayoutRule::layouts);
}

// ---- USB links, with rates in pixels a second

constexpr double FullHdAt100 = 207'360'000, UltraHdAt50 = 414'720'000, UltraHdAt100 = 829'440'000;
constexpr double MostInYuy2 = 2'800'000'000 / 16.0, Never = std::numeric_limits<double>::infinity();
constexpr double MostEncoded = 69'120'000;

constexpr FamilySet CompressesFastFormats = {Ye4261};

constexpr Product SlowLinkBridges[] = {
    {0x6A3C0702, AnyRevision}, {0x6A3C0703, AnyRevision}, {0x6A3C070A, AnyRevision}, {0x6A3C070E, AnyRevision}};
constexpr Product ScalingNv12Bridges[] = {{0x6A3C0569, AnyRevision}};
// clang-format off
constexpr Product ScalingI420Bridges[] = {
    {0x05CA0901}, {0x05CA0903}, {0x05CA0904}, {0x03F00E67}, {0x03F04384}, {0x03F009B7}, {0x0711F57E},
    {0x12090572, AnyRevision}, {0x12090573, AnyRevision}, {0x1209057E, AnyRevision}, {0x6A3C0572, AnyRevision},
    {0x6A3C0573, AnyRevision}, {0x6A3C0574, AnyRevision}, {0x6A3C057D, AnyRevision}, {0x6A3C057E, AnyRevision},
    {0x6A3C0580, AnyRevision}, {0x6A3C0581, AnyRevision}, {0x6A3C0583, AnyRevision}, {0x6A3C0584, AnyRevision},
    {0x6A3C0589, AnyRevision}, {0x6A3C058D, AnyRevision}, {0x6A3C058E, AnyRevision}};
constexpr Product Nv12Bridges[] = {
    {0x1209056E, AnyRevision}, {0x6A3C0562, AnyRevision}, {0x6A3C0563, AnyRevision}, {0x6A3C056A, AnyRevision},
    {0x6A3C056E, AnyRevision}, {0x6A3C0561, AnyRevision}, {0x6A3C056C, AnyRevision}, {0x0FD9008A, AnyRevision},
    {0x04BB0609}};
// clang-format on
constexpr Product Yuy2Bridges[] = {{0x0FD9008C}};
constexpr Product MixedBridges[] = {{0x04BB060D}};
constexpr Product NarrowBridges[] = {{0x03F00E67}, {0x03F04384}, {0x03F009B7},
                                     {0x17EF722F}, {0x17EF7237}, {0x17EF723A}};
constexpr Product HalvesAboveUltraHd[] = {{0x04BB0609}, {0x04BB060D}};

struct LinkRule {
  Products products;
  uint32_t whenFast; // color space for rates above MostInYuy2
  double halfSizeFrom;
  uint32_t atHalfSize;
};
constexpr LinkRule linkRules[] = { // The last match holds.
    {SlowLinkBridges, Nv12, UltraHdAt100, Nv12},    {ScalingNv12Bridges, Nv12, UltraHdAt100, Nv12},
    {ScalingI420Bridges, I420, UltraHdAt100, I420}, {Nv12Bridges, Nv12, Never, 0},
    {Yuy2Bridges, Yuy2, UltraHdAt50, Yuy2},         {MixedBridges, Nv12, UltraHdAt50, Yuy2},
    {NarrowBridges, I420, FullHdAt100, Yuy2}};

// ---- Scalers and encoders

constexpr FamilySet AlwaysHalfSize = {Zo3517}, ScalesAllSizes = {Nm3127}, ScalesLargeSizes = {Nm5342};
constexpr FamilySet SlowEncoders = {Ej2461, Nm5342, Dk5916, Dk5917};
constexpr Product SlowProducts[] = {{0x4D2F0540, AnyModel}};
// These are the lowest bytes of their identities.
constexpr uint8_t FastAmongSlowProducts[] = {0x42, 0x43, 0x45, 0x48, 0x49, 0x4A, 0x4B, 0x4D};
constexpr FamilySet FixedUltraHd = {Gu3615};

constexpr Size scalerSizes[] = {
    {352, 240},  {352, 288},   {720, 240},   {720, 288},   {640, 384},   {640, 400},   {640, 480},  {720, 400},
    {720, 480},  {720, 576},   {768, 576},   {800, 600},   {832, 624},   {1024, 600},  {1024, 768}, {1064, 600},
    {1152, 864}, {1280, 720},  {1280, 768},  {1280, 800},  {1280, 960},  {1280, 1024}, {1360, 768}, {1400, 1050},
    {1440, 900}, {1440, 1080}, {1680, 1050}, {1920, 1080}, {1920, 1200}, {2560, 800},  {3840, 1024}};
// These are tried after scalerSizes, and only for planar color spaces.
constexpr Size planarScalerSizes[] = {{640, 360}, {960, 540}};

// ---- Deinterlacers

constexpr FamilySet SwitchedDeinterlacer = {Nm3127, Oy7125}, TwoMethodDeinterlacer = {Ej2461};
constexpr FamilySet FirstBridge = {Ke6532}, SecondBridge = {Ke6632}, OldestCard = {Lr4627};
constexpr Product FirstBridgeDeinterlacers[] = {{0x6A3C0000, AnyProduct}};
constexpr Product SecondBridgeDeinterlacers[] = {
    {0x6A3C0000, AnyProduct}, {0x12090000, AnyProduct}, {0x2B770000, AnyProduct}, {0x0FD90000, AnyProduct},
    {0x17EF0000, AnyProduct}, {0x0B8C0000, AnyProduct}, {0x03F00000, AnyProduct}, {0x07110000, AnyProduct}};
constexpr Product OldestCardDeinterlacers[] = {{0x6A3C6524}};

// ---- Audio

constexpr uint32_t AsForced = 0, AsFound = 0;
constexpr Product AnyCard[] = {{0, 0}};
constexpr Product StereoTelevision[] = {{0x4D2F2303}, {0x4D2F4300}, {0x4D2FF300}};
constexpr Product SpeechTelevision[] = {{0x4D2F02A0, AnyModel}, {0x4D2F03A0, AnyModel}};
constexpr Product TwoInputTelevision[] = {{0x4D2F0350, AnyModel}};
constexpr FamilySet AudioByProduct = {Lr4627, Ke213r, Pj8562, Ej2461, Bj6723,    Dk5916,  Dk5917, Oy7125,
                                      Ke6732, Gu3615, Ke5832, Camera, SoundCard, Desktop, Kvm,    Hid};

struct AudioRule {
  FamilySet families;
  Products products;
  uint32_t channels, sampleRate;
};
constexpr AudioRule audioRules[] = { // The first match holds. Without one, the audio is stereo at the rate found.
    {{Nm1475, Bj7046}, StereoTelevision, 2, 48000},
    {{Nm1475, Bj7046}, AnyCard, 1, AsFound},
    {{Wu2893, Gu3915, Gu3925, Gu3935}, AnyCard, AsForced, AsFound},
    {{Nm5342}, AnyCard, 1, 48000},
    {{Zo3517}, AnyCard, 1, 8000},
    {{Nm3127}, AnyCard, 1, 16000},
    {AudioByProduct, SpeechTelevision, 1, 16000},
    {AudioByProduct, TwoInputTelevision, 2, 48000},
    {AudioByProduct, WideTelevision, 1, 48000},
    {{Oy7125}, AnyCard, AsForced, AsFound}};

} // namespace

double SnapFrameRate(double rate) {
  for (const double slow : {6.25, 7.5, 12.5, 15.0})
    if (rate == slow) return rate;
  for (const double known : {25, 30, 50, 60, 75, 85, 100, 120, 144, 165, 200, 240})
    if (rate <= known) return known;
  return 60;
}

std::optional<VideoFormat> FixedFormatOf(const Model& model) {
  if (model.Is(FixedUltraHd)) return VideoFormat{{3840, 2160}, 0, 60};
  if (FindFamily(model.family).layouts == Layouts::None) return VideoFormat{{320, 240}, 0, 60};
  return std::nullopt;
}

uint32_t UsualColorSpace(const Model& model) { return LayoutsOf(model).usual; }

uint32_t AcceptedColorSpace(const Model& model, uint32_t wanted) {
  const LayoutRule& rule = LayoutsOf(model);
  return wanted && std::ranges::count(rule.others, wanted) ? wanted : rule.usual;
}

std::optional<LinkChoice> ChooseForLink(const Model& model, double pixelRate) {
  if (model.Is(CompressesFastFormats)) return LinkChoice{pixelRate >= FullHdAt100 ? Mjpg : Yuy2};
  std::optional<LinkChoice> choice;
  if (!model.Is(UsbBridges)) return choice;
  for (const LinkRule& rule : linkRules) {
    if (!model.Is(rule.products)) continue;
    if (pixelRate >= rule.halfSizeFrom)
      choice = LinkChoice{rule.atHalfSize, true, model.Is(SlowLinkBridges)};
    else
      choice = LinkChoice{pixelRate > MostInYuy2 ? rule.whenFast : Yuy2};
  }
  return choice;
}

Size PreviewSize(const Model& model, Size input, uint32_t fieldMode) {
  constexpr uint32_t Quarter = 3, LargestUnscaledWidth = 1280;
  if (model.Is(AlwaysHalfSize) || (model.Is(ScalesAllSizes) && fieldMode)) return input.Divided(2);
  if (model.Is(ScalesLargeSizes) && fieldMode && input.width > LargestUnscaledWidth)
    return input.Divided(fieldMode == Quarter ? 4 : 2);
  return input;
}

Size LinkSize(const Model& model, const VideoFormat& format) {
  const bool isHalved = (model.Is(HalvesAboveUltraHd) && format.PixelRate() > UltraHdAt50) ||
                        (model.Is(NarrowBridges) && format.PixelRate() >= FullHdAt100);
  return format.size.Divided(isHalved ? 2 : 1);
}

bool HalvesFrameRate(const Model& model, bool hasSecondEncoder, double pixelRate) {
  if (pixelRate <= MostEncoded) return false;
  if (model.Is(SlowProducts)) return !std::ranges::count(FastAmongSlowProducts, uint8_t(model.identity));
  return model.Is(SlowEncoders) || (model.Is(SwitchableEncoders) && hasSecondEncoder);
}

std::optional<Size> SizeByLength(uint32_t colorSpace, size_t length) {
  const bool isPlanar = colorSpace == Yv12 || colorSpace == I420 || colorSpace == Nv12;
  const auto fits = [&](Size size) { return FrameBytes(colorSpace, size.width, size.height) == length; };
  if (!isPlanar && colorSpace != Yuy2) return std::nullopt;
  for (const Size size : scalerSizes)
    if (fits(size)) return size;
  for (const Size size : planarScalerSizes)
    if (isPlanar && fits(size)) return size;
  return std::nullopt;
}

Size Scaled(Size size, uint32_t scale) {
  if (scale == 1) return {size.width * 2 / 3, size.height * 2 / 3};
  return size.Divided(scale == 0 ? 1 : scale == 2 ? 2 : 4);
}

Size StreamInputSize(const Model& model, uint32_t stream, Size input) {
  return stream == 0 || model.Is(FullSizeSecondStream) ? input : input.Divided(2);
}

StreamSize ScaleStream(const Model& model, uint32_t stream, Size input, uint32_t scale, Size destination) {
  constexpr const char* labels[] = {"OFF", "2/3", "1/2", "1/4"};
  const Size most = StreamInputSize(model, stream, input);
  if (destination.IsSet())
    return {{std::min(destination.width, most.width), std::min(destination.height, most.height)}, "DST"};
  scale = std::clamp(scale, most == input ? 0u : 2u, 3u);
  return {Scaled(input, scale), labels[scale]};
}

Size CorrectStreamWidth(const Model& model, Size size) {
  if (model.Is(EncodesMacroblocks) && (size.width == 360 || size.width == 180)) size.width = size.width / 16 * 16;
  return size;
}

uint32_t BitRateForQuality(uint32_t width, uint32_t quality) {
  constexpr uint32_t bitRates[3][11] = {
      {524288, 1048576, 1572864, 2097152, 2621440, 3145728, 4194304, 5242880, 6000000, 7340032, 8388608},
      {1048576, 2097152, 3145728, 4194304, 5242880, 6291456, 7340032, 8388608, 9000000, 10485760, 12582912},
      {1048576, 2097152, 3145728, 4194304, 5242880, 6291456, 8388608, 10485760, 12000000, 14680064, 16777216}};
  return bitRates[width <= 720 ? 0 : width <= 1360 ? 1 : 2][std::min(quality / 1000, 10u)];
}

std::optional<uint32_t> DeinterlaceCode(const Model& model, bool isEnabled, bool isInterlaced, uint32_t method) {
  const bool isWanted = isEnabled && isInterlaced;
  if (model.Is(RestartsToDeinterlace)) return isEnabled ? method + 1 : 0;
  if (model.Is(SwitchedDeinterlacer) || (model.Is(FirstBridge) && model.Is(FirstBridgeDeinterlacers)) ||
      (model.Is(SecondBridge) && model.Is(SecondBridgeDeinterlacers)))
    return isWanted;
  if (model.Is(TwoMethodDeinterlacer)) return !isWanted ? 0 : method == 1 ? 4 : 7;
  if (model.Is(OldestCard) && model.Is(OldestCardDeinterlacers))
    return InputDeinterlaceCode(isWanted, method <= 2 ? method : 0);
  return std::nullopt;
}

uint32_t InputDeinterlaceCode(bool isWanted, uint32_t method) {
  constexpr uint32_t Off = 1, byMethod[] = {3, 2, 0, 0};
  return isWanted ? byMethod[method < std::size(byMethod) ? method : 0] : Off;
}

PcmFormat ChooseAudioFormat(const Model& model, const PcmFormat& forced, bool isSoundCard, uint32_t detectedRate) {
  if (!detectedRate) return {};
  const uint32_t forcedChannels = forced.channels ? std::min(forced.channels, PcmFormat::MostChannels) : 2;
  if (isSoundCard) return {forcedChannels, forced.bitsPerSample ? forced.bitsPerSample : 16, detectedRate};
  for (const AudioRule& rule : audioRules)
    if (model.Is(rule.families) && model.Is(rule.products))
      return {rule.channels == AsForced ? forcedChannels : rule.channels, 16,
              rule.sampleRate == AsFound ? detectedRate : rule.sampleRate};
  return {2, 16, detectedRate};
}

} // namespace orva::device
