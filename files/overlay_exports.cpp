// These exports draw overlay objects on the frames of a player or a virtual camera.
#include "core/api/overlay_family.h"
#include "files/overlay_owner.h"
#include "include/orva/overlay.h"

using namespace orva;

uint32_t ORVA_MOVE_OSD_FILE_OBJECT(void* owner, uint32_t object, int32_t x, int32_t y, uint32_t stage,
                                   double duration) {
  return osd::MoveObject(Locate<OverlayOwner>(owner), object, x, y, stage, duration);
}

uint32_t ORVA_GET_OSD_FILE_TEXT_BOUNDARY(void* owner, uint32_t object, const char* text, const char* fontName,
                                         uint32_t fontStyle, uint32_t fontSize, uint32_t* width, uint32_t* height) {
  return osd::GetTextBoundary(Locate<OverlayOwner>(owner), object, text, fontName, fontStyle, fontSize, width, height);
}

uint32_t ORVA_GET_OSD_FILE_TEXT_BOUNDARY_W(void* owner, uint32_t object, const char16_t* text, const char16_t* fontName,
                                           uint32_t fontStyle, uint32_t fontSize, uint32_t* width, uint32_t* height) {
  return osd::GetTextBoundary(Locate<OverlayOwner>(owner), object, text, fontName, fontStyle, fontSize, width, height);
}

uint32_t ORVA_SET_OSD_FILE_TEXT(void* owner, uint32_t object, int32_t x, int32_t y, int32_t width, int32_t height,
                                const char* text, const char* fontName, uint32_t fontStyle, uint32_t fontSize,
                                uint32_t textColor, uint32_t backgroundColor, uint32_t transparency, int32_t textX,
                                int32_t textY, uint32_t stage, double duration) {
  return osd::SetText(Locate<OverlayOwner>(owner), object, x, y, width, height, text, fontName, fontStyle, fontSize,
                      textColor, backgroundColor, transparency, textX, textY, stage, duration);
}

uint32_t ORVA_SET_OSD_FILE_TEXT_W(void* owner, uint32_t object, int32_t x, int32_t y, int32_t width, int32_t height,
                                  const char16_t* text, const char16_t* fontName, uint32_t fontStyle, uint32_t fontSize,
                                  uint32_t textColor, uint32_t backgroundColor, uint32_t transparency, int32_t textX,
                                  int32_t textY, uint32_t stage, double duration) {
  return osd::SetText(Locate<OverlayOwner>(owner), object, x, y, width, height, text, fontName, fontStyle, fontSize,
                      textColor, backgroundColor, transparency, textX, textY, stage, duration);
}

uint32_t ORVA_SET_OSD_FILE_TEXT_EX(void* owner, uint32_t object, int32_t x, int32_t y, int32_t width, int32_t height,
                                   const char* text, const char* fontName, uint32_t fontStyle, uint32_t fontSize,
                                   uint32_t textColor, uint32_t backgroundColor, uint32_t outlineColor,
                                   uint32_t outlineWidth, uint32_t transparency, int32_t textX, int32_t textY,
                                   uint32_t alignment, uint32_t stage, double duration) {
  return osd::SetText(Locate<OverlayOwner>(owner), object, x, y, width, height, text, fontName, fontStyle, fontSize,
                      textColor, backgroundColor, outlineColor, outlineWidth, transparency, textX, textY, alignment,
                      stage, duration);
}

uint32_t ORVA_SET_OSD_FILE_TEXT_EX_W(void* owner, uint32_t object, int32_t x, int32_t y, int32_t width, int32_t height,
                                     const char16_t* text, const char16_t* fontName, uint32_t fontStyle,
                                     uint32_t fontSize, uint32_t textColor, uint32_t backgroundColor,
                                     uint32_t outlineColor, uint32_t outlineWidth, uint32_t transparency, int32_t textX,
                                     int32_t textY, uint32_t alignment, uint32_t stage, double duration) {
  return osd::SetText(Locate<OverlayOwner>(owner), object, x, y, width, height, text, fontName, fontStyle, fontSize,
                      textColor, backgroundColor, outlineColor, outlineWidth, transparency, textX, textY, alignment,
                      stage, duration);
}

uint32_t ORVA_SET_OSD_FILE_PICTURE(void* owner, uint32_t object, int32_t x, int32_t y, int32_t width, int32_t height,
                                   const char* fileName, uint32_t transparency, uint32_t stage, double duration) {
  return osd::SetImage(Locate<OverlayOwner>(owner), object, x, y, width, height, fileName, transparency, stage,
                       duration);
}

uint32_t ORVA_SET_OSD_FILE_BUFFER(void* owner, uint32_t object, int32_t x, int32_t y, int32_t targetWidth,
                                  int32_t targetHeight, uint32_t colorSpace, const uint8_t* buffer, uint32_t width,
                                  uint32_t height, uint32_t stride, uint32_t alpha, uint32_t keyColor,
                                  int32_t keyThreshold, uint32_t cleanUpLevel, uint32_t removeSpill,
                                  int32_t spillThreshold, const uint8_t* mask, uint32_t stage, double duration) {
  return osd::SetBuffer(Locate<OverlayOwner>(owner), object, x, y, targetWidth, targetHeight, colorSpace, buffer, width,
                        height, stride, alpha, keyColor, keyThreshold, cleanUpLevel, removeSpill, spillThreshold, mask,
                        stage, duration);
}

uint32_t ORVA_SET_OSD_FILE_BUFFER_EX(void* owner, uint32_t object, int32_t x, int32_t y, int32_t targetWidth,
                                     int32_t targetHeight, uint32_t colorSpace, const uint8_t* buffer, uint32_t width,
                                     uint32_t height, uint32_t stride, uint32_t cropX, uint32_t cropY,
                                     uint32_t cropWidth, uint32_t cropHeight, uint32_t borderColor,
                                     uint32_t borderWidth, uint32_t alpha, uint32_t keyColor, int32_t keyThreshold,
                                     uint32_t cleanUpLevel, uint32_t removeSpill, int32_t spillThreshold,
                                     const uint8_t* mask, uint32_t stage, double duration) {
  return osd::SetBuffer(Locate<OverlayOwner>(owner), object, x, y, targetWidth, targetHeight, colorSpace, buffer, width,
                        height, stride, cropX, cropY, cropWidth, cropHeight, borderColor, borderWidth, alpha, keyColor,
                        keyThreshold, cleanUpLevel, removeSpill, spillThreshold, mask, stage, duration);
}

// The same functions are exported under second names for virtual cameras.
extern "C" {
[[gnu::alias("ORVA_MOVE_OSD_FILE_OBJECT")]] decltype(ORVA_MOVE_OSD_FILE_OBJECT) ORVA_MOVE_OSD_VIRTUAL_CAMERA_OBJECT;
[[gnu::alias("ORVA_GET_OSD_FILE_TEXT_BOUNDARY")]] decltype(ORVA_GET_OSD_FILE_TEXT_BOUNDARY)
    ORVA_GET_OSD_VIRTUAL_CAMERA_TEXT_BOUNDARY;
[[gnu::alias("ORVA_GET_OSD_FILE_TEXT_BOUNDARY_W")]] decltype(ORVA_GET_OSD_FILE_TEXT_BOUNDARY_W)
    ORVA_GET_OSD_VIRTUAL_CAMERA_TEXT_BOUNDARY_W;
[[gnu::alias("ORVA_SET_OSD_FILE_TEXT")]] decltype(ORVA_SET_OSD_FILE_TEXT) ORVA_SET_OSD_VIRTUAL_CAMERA_TEXT;
[[gnu::alias("ORVA_SET_OSD_FILE_TEXT_W")]] decltype(ORVA_SET_OSD_FILE_TEXT_W) ORVA_SET_OSD_VIRTUAL_CAMERA_TEXT_W;
[[gnu::alias("ORVA_SET_OSD_FILE_TEXT_EX")]] decltype(ORVA_SET_OSD_FILE_TEXT_EX) ORVA_SET_OSD_VIRTUAL_CAMERA_TEXT_EX;
[[gnu::alias(
    "ORVA_SET_OSD_FILE_TEXT_EX_W")]] decltype(ORVA_SET_OSD_FILE_TEXT_EX_W) ORVA_SET_OSD_VIRTUAL_CAMERA_TEXT_EX_W;
[[gnu::alias("ORVA_SET_OSD_FILE_PICTURE")]] decltype(ORVA_SET_OSD_FILE_PICTURE) ORVA_SET_OSD_VIRTUAL_CAMERA_PICTURE;
[[gnu::alias("ORVA_SET_OSD_FILE_BUFFER")]] decltype(ORVA_SET_OSD_FILE_BUFFER) ORVA_SET_OSD_VIRTUAL_CAMERA_BUFFER;
[[gnu::alias(
    "ORVA_SET_OSD_FILE_BUFFER_EX")]] decltype(ORVA_SET_OSD_FILE_BUFFER_EX) ORVA_SET_OSD_VIRTUAL_CAMERA_BUFFER_EX;
}
