/*
 * Sets up a card for a signal and reports the frames that will really arrive. ApplyVideoFormat
 * runs the steps in order: video standard, capture format, encoders, deinterlacing. A refused
 * capture format leaves the encoders and deinterlacer untouched, and the component is asked what
 * it delivers instead. The frame rate may be snapped, forced or halved on the way, so the place of
 * each change decides which components see it.
 */
#include "device/hardware/capture_format.h"

#include "device/hardware/properties.h"
#include "device/signal/signal_detection.h"
#include "engine/api/codec.h"
#include "engine/engine.h"
#include "include/orva/device.h"

#include <algorithm>
#include <numeric>

namespace orva::device {
namespace {

// A color space without a known layout counts as 24 bits.
uint32_t BitsPerPixel(uint32_t colorSpace) {
  const ColorSpaceLayout* layout = FindColorSpace(colorSpace);
  return layout ? layout->bitsPerPixel : 24;
}

void SendStandard(const Hardware& parts, uint32_t chosen, double rate) {
  if (parts.model.Is(ReportsChanges))
    return void(LUMSDK_SET_STANDARD(parts.video, chosen)); // The rate follows from it.
  // The rates are compared exactly, so one that belongs to neither group, such as 24, sends no
  // standard.
  const bool isSixty = rate == 7.5 || rate == 15 || rate == 30 || rate >= 60;
  const bool isFifty = rate == 6.25 || rate == 12.5 || rate == 25 || rate == 50;
  if (!isSixty && !isFifty) return;
  const bool fits = chosen != ORVA_STANDARD_AUTOMATIC && IsSixtyHertz(chosen) == isSixty;
  // The chosen standard is used only if it suits the rate. With a 60 Hz standard chosen and a rate
  // of 25, the general 50 Hz standard is sent.
  LUMSDK_SET_STANDARD(parts.video, fits ? chosen : isSixty ? ORVA_STANDARD_60_HZ : ORVA_STANDARD_50_HZ);
}

double PreviewRate(const Model& model, const SourceSettings& settings, double rate) {
  if (!model.Is(SkipsPreviewFrames)) return rate;
  // A frame skip takes precedence over the maximum rate. Skipping 1 frame at 60 gives 60 / 2 = 30.
  if (settings.frameSkip) return rate / (double(settings.frameSkip) + 1);
  return settings.maxFrameRate ? std::min(rate, double(settings.maxFrameRate)) : rate;
}

bool LinkIsSlow(EngineHandle video) {
  constexpr uint32_t FastestSlowLink = 3;
  return ReadProperty(video, property::LinkSpeed) <= FastestSlowLink;
}

// A component that has not been given a format, or has refused it, is asked for what it delivers.
CaptureFormat ReadCaptureFormat(EngineHandle video, bool isAccepted) {
  CaptureFormat format = {.frames = {color::Yuy2, {}}, .isAccepted = isAccepted};
  auto& [colorSpace, size] = format.frames;
  uint32_t bitsPerPixel = 0;
  LUMSDK_GET_FORMAT(video, &colorSpace, &size.width, &size.height, &bitsPerPixel, &format.frameRate);
  // The engine gives RGB as color space 0, so the bit depth has to tell the two kinds apart.
  // SendFrameFormat does the reverse.
  if (colorSpace == 0) colorSpace = bitsPerPixel == 32 ? color::Bgra32 : color::Bgr24;
  colorSpace = DeliveredColorSpace(colorSpace);
  format.shape = size.Shape();
  return format;
}

CaptureFormat SendCaptureFormat(const Hardware& parts, SourceSettings& settings, Size input, double rate) {
  const Model& model = parts.model;
  Size size = PreviewSize(model, input, settings.fieldMode);
  // A color space that the host asked for rules out the automatic choice. Otherwise the choice
  // depends on pixels per second, such as 1920 x 1080 x 60 = 124,416,000, and is written to the
  // caller's settings.
  if (const auto choice = settings.requestedColorSpace ? std::nullopt : ChooseForLink(model, input.Pixels() * rate)) {
    settings.captureColorSpace = choice->colorSpace;
    if (choice->isHalfSize) size = size.Divided(2);
    if (choice->halvesRateOnSlowLink && rate > 30 && LinkIsSlow(parts.video)) rate /= 2;
  }
  rate = PreviewRate(model, settings, rate);

  const uint32_t colorSpace = AcceptedColorSpace(model, settings.captureColorSpace);
  // Ancillary lines lengthen the frame asked of the component, but the size returned below leaves
  // them out and gives their number separately.
  const bool takesAncillary = model.Is(CapturesAncillary) && colorSpace == color::Yuy2;
  const uint32_t lines = takesAncillary ? settings.ancillaryLines : 0;
  bool isAccepted = SendFrameFormat(parts.video, colorSpace, {size.width, size.height + lines}, rate);
  // The second attempt can leave out the ancillary lines: they need Yuy2, which has 16 bits, so
  // there are none at 12. The division changes `rate` itself, so the halved rate is also the one
  // returned.
  if (!isAccepted && BitsPerPixel(colorSpace) == 12 && model.Is(UsbBridges) && model.Is(HalvesRefusedRate))
    isAccepted = SendFrameFormat(parts.video, colorSpace, size, rate /= 2);
  if (!isAccepted) return ReadCaptureFormat(parts.video, false);
  // The visible region starts below the ancillary lines. Without lines the call is still made,
  // with zeros.
  if (takesAncillary)
    LUMSDK_SET_REGION_DISPLAY(parts.video, 0, lines, lines ? size.width : 0, lines ? size.height : 0, 0);
  return {.frames = {DeliveredColorSpace(colorSpace), size},
          .frameRate = rate,
          .ancillaryLines = lines,
          .isAccepted = true};
}

bool OpenDeinterlacer(Card& card, const FrameLayout& frames, double rate, uint32_t method) {
  // The handle is read from the card after opening, as it may not exist before. If opening or the
  // format fails, the deinterlacer is closed again, so none is left half set up.
  if (card.OpenDeinterlacer() && LUMSDK_SET_FORMAT(card.Parts().deinterlacer, frames.colorSpace, frames.size.width,
                                                   frames.size.height, BitsPerPixel(frames.colorSpace), rate)) {
    LUMSDK_DI_DEINTERLACE_METHOD(card.Parts().deinterlacer, method);
    return true;
  }
  card.CloseDeinterlacer();
  return false;
}

bool SetDeinterlacing(Card& card, const SourceSettings& settings, const FrameLayout& frames, bool isInterlaced,
                      double rate) {
  const Hardware& parts = card.Parts();
  const bool isEnabled = settings.deinterlaceEnabled == 1;
  // The one from the previous format goes first, because the cases below may not need it any more.
  card.CloseDeinterlacer();
  if (const auto code = DeinterlaceCode(parts.model, isEnabled, isInterlaced, settings.deinterlaceMethod)) {
    LUMSDK_SET_CUSTOM_PROPERTY(parts.video, property::Deinterlacing, *code);
  } else if (isInterlaced && parts.model.Is(SoftwareDeinterlacer)) {
    // This is the one case that can fail. The others send a property and count as accepted.
    return OpenDeinterlacer(card, frames, rate, settings.deinterlaceMethod);
  } else if (parts.model.Is(DeinterlacesInput)) {
    const bool isWanted = isEnabled && GetInputFormat(parts, settings).video.interlaced;
    LUMSDK_SET_CUSTOM_PROPERTY(parts.video, property::Deinterlacing,
                               InputDeinterlaceCode(isWanted, settings.deinterlaceMethod));
  }
  return true;
}

// Cards don't tell the shape of their pixels. Of television it follows from the size.
double ShapeOfPicture(const Hardware& parts, Size signal, Size frames) {
  constexpr Size television[] = {{704, 480}, {704, 576}, {720, 480}, {720, 576}, {960, 480}, {960, 576}};
  // Size alone would mislead here: 720 x 480 is 1.5, but the picture is to be seen at 1.33.
  if (!parts.model.Is(ReportsChanges) && std::ranges::count(television, signal)) return 4.0 / 3;
  return frames.Shape() * PixelOf(parts, frames).Shape();
}

} // namespace

Size PixelOf(const Hardware& parts, Size frame) {
  const uint32_t proportions = ReadProperty(parts.video, property::Proportions);
  // The upper 16 bits hold the width of the picture's proportions, the lower 16 the height. For
  // 16:9 at 720 x 576 this gives 9216 by 6480, which the divisor 144 reduces to 64 by 45. A
  // missing value or an empty frame gives square pixels.
  const Size pixel = {(proportions >> 16) * frame.height, (proportions & 0xFFFF) * frame.width};
  if (!pixel.IsSet()) return {1, 1};
  constexpr uint32_t Largest = 4096; // so that those of a frame can be counted
  // The second divisor applies when the common one is too small, and keeps both sides within the
  // limit at the cost of some precision: 10000 is divided by 3.
  return pixel.Divided(
      std::max(std::gcd(pixel.width, pixel.height), std::max(pixel.width, pixel.height) / Largest + 1));
}

bool SendFrameFormat(EngineHandle component, uint32_t colorSpace, Size size, double rate) {
  // The engine identifies RGB by its bit depth alone.
  const bool isRgb = colorSpace == color::Bgr24 || colorSpace == color::Bgra32;
  return LUMSDK_SET_FORMAT(component, isRgb ? 0 : colorSpace, size.width, size.height, BitsPerPixel(colorSpace), rate);
}

CaptureFormat ApplyVideoFormat(Card& card, SourceSettings& settings, const BoardEncoder& board,
                               const VideoFormat& format) {
  const Hardware& parts = card.Parts();
  double rate = parts.model.Is(TakesAnyRate) ? format.frameRate : SnapFrameRate(format.frameRate);
  // A forced rate replaces the signal's after snapping and isn't snapped itself.
  if (parts.model.Is(TakesForcedRate) && settings.forcedVideo.frameRate > 0) rate = settings.forcedVideo.frameRate;
  SendStandard(parts, settings.videoStandard, rate);
  if (!UsualColorSpace(parts.model)) return ReadCaptureFormat(parts.video, true); // Such a component takes no format.
  // The signal's rate counts fields, so 60 becomes 30 frames. This comes after SendStandard and
  // before every step that takes frames.
  if (format.interlaced == 1) rate /= 2;

  CaptureFormat captured = SendCaptureFormat(parts, settings, format.size, rate);
  // The encoders get the input's size and this rate, without the reductions that SendCaptureFormat
  // makes for the preview. The && stops at the first refusal.
  captured.isAccepted = captured.isAccepted && board.SetFormat(parts, format.size, rate) &&
                        SetDeinterlacing(card, settings, captured.frames, format.interlaced == 1, rate);
  captured.shape = ShapeOfPicture(parts, format.size, captured.frames.size);
  captured.passesEverySecondFrame = parts.model.Is(SwitchesInputs) && !format.interlaced && format.frameRate > 30;
  // Only the reported rate is halved, as the card was already set to the full one: 60 from the
  // card means 30 for the consumers.
  if (captured.passesEverySecondFrame) captured.frameRate /= 2;
  return captured;
}

} // namespace orva::device
