#include "core/api/overlay_family.h"

#include "core/runtime/services.h"

namespace orva::osd {
namespace {

// Rendering needs the library's services. An object with a handle holds them for its whole life, but a recorder only
// while it runs.
template <class Operation>
Status OnObject(const Target& target, uint32_t object, Operation operation) {
  return Export(target, [&](CAVAlphaBlender& overlay) {
    if (!IsBelow("the overlay object", object, OverlayObjects)) return status::InvalidArgument;
    return target.address.handle || LibraryServicesCount()
               ? operation(overlay)
               : Fail(status::NotUsable,
                      "a recorder takes overlays only after its start, or while a device, server or file exists");
  });
}

} // namespace

Status MoveObject(const Target& target, uint32_t object, int32_t x, int32_t y, uint32_t stage, double duration) {
  return OnObject(target, object, [&](CAVAlphaBlender& overlay) {
    return overlay.MoveObject(object, x, y, {stage, duration});
  });
}

template <class Letter>
Status GetTextBoundary(const Target& target, uint32_t object, const Letter* text, const Letter* fontName,
                       uint32_t fontStyle, uint32_t fontSize, uint32_t* width, uint32_t* height) {
  const OverlayTextOf<Letter> content = {text, fontName, fontStyle, fontSize};
  return OnObject(target, object, [&](CAVAlphaBlender& overlay) {
    if constexpr (std::is_same_v<Letter, char>)
      return overlay.GetTextBoundary(content, width, height);
    else
      return overlay.GetTextBoundaryW(content, width, height);
  });
}

template <class Letter>
Status SetText(const Target& target, uint32_t object, int32_t x, int32_t y, int32_t width, int32_t height,
               const Letter* text, const Letter* fontName, uint32_t fontStyle, uint32_t fontSize, uint32_t textColor,
               uint32_t backgroundColor, uint32_t outlineColor, uint32_t outlineWidth, uint32_t transparency,
               int32_t textX, int32_t textY, uint32_t alignment, uint32_t stage, double duration) {
  const OverlayTextOf<Letter> content = {text, fontName, fontStyle, fontSize};
  const OverlayTextLook look = {textColor,    backgroundColor, outlineColor, outlineWidth,
                                transparency, textX,           textY,        alignment};
  return OnObject(target, object, [&](CAVAlphaBlender& overlay) {
    if constexpr (std::is_same_v<Letter, char>)
      return overlay.SetText(object, {x, y, width, height}, content, look, {stage, duration});
    else
      return overlay.SetTextW(object, {x, y, width, height}, content, look, {stage, duration});
  });
}

template Status GetTextBoundary(const Target&, uint32_t, const char*, const char*, uint32_t, uint32_t, uint32_t*,
                                uint32_t*);
template Status GetTextBoundary(const Target&, uint32_t, const char16_t*, const char16_t*, uint32_t, uint32_t,
                                uint32_t*, uint32_t*);
template Status SetText(const Target&, uint32_t, int32_t, int32_t, int32_t, int32_t, const char*, const char*, uint32_t,
                        uint32_t, uint32_t, uint32_t, uint32_t, uint32_t, uint32_t, int32_t, int32_t, uint32_t,
                        uint32_t, double);
template Status SetText(const Target&, uint32_t, int32_t, int32_t, int32_t, int32_t, const char16_t*, const char16_t*,
                        uint32_t, uint32_t, uint32_t, uint32_t, uint32_t, uint32_t, uint32_t, int32_t, int32_t,
                        uint32_t, uint32_t, double);

Status SetImage(const Target& target, uint32_t object, int32_t x, int32_t y, int32_t width, int32_t height,
                const char* fileName, uint32_t transparency, uint32_t stage, double duration) {
  return OnObject(target, object, [&](CAVAlphaBlender& overlay) {
    return overlay.SetPicture(object, {x, y, width, height}, fileName, transparency, {stage, duration});
  });
}

Status SetBuffer(const Target& target, uint32_t object, int32_t x, int32_t y, int32_t targetWidth, int32_t targetHeight,
                 uint32_t colorSpace, const uint8_t* buffer, uint32_t width, uint32_t height, uint32_t stride,
                 uint32_t cropX, uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight, uint32_t borderColor,
                 uint32_t borderWidth, uint32_t alpha, uint32_t keyColor, int32_t keyThreshold, uint32_t cleanUpLevel,
                 uint32_t removeSpill, int32_t spillThreshold, const uint8_t* mask, uint32_t stage, double duration) {
  const OverlayBuffer request{{x, y, targetWidth, targetHeight},
                              {colorSpace, buffer, width, height, stride},
                              {cropX, cropY, cropWidth, cropHeight},
                              {borderColor, borderWidth},
                              alpha,
                              {keyColor, keyThreshold, cleanUpLevel, removeSpill, spillThreshold},
                              mask};
  return OnObject(target, object, [&](CAVAlphaBlender& overlay) {
    return overlay.SetBuffer(object, request, {stage, duration});
  });
}

Status SetBuffer(const Target& target, uint32_t object, int32_t x, int32_t y, int32_t targetWidth, int32_t targetHeight,
                 uint32_t colorSpace, const uint8_t* buffer, uint32_t width, uint32_t height, uint32_t stride,
                 uint32_t alpha, uint32_t keyColor, int32_t keyThreshold, uint32_t cleanUpLevel, uint32_t removeSpill,
                 int32_t spillThreshold, const uint8_t* mask, uint32_t stage, double duration) {
  constexpr uint32_t NoCrop = 0, NoBorder = 0;
  return SetBuffer(target, object, x, y, targetWidth, targetHeight, colorSpace, buffer, width, height, stride, NoCrop,
                   NoCrop, NoCrop, NoCrop, NoBorder, NoBorder, alpha, keyColor, keyThreshold, cleanUpLevel, removeSpill,
                   spillThreshold, mask, stage, duration);
}

} // namespace orva::osd
