// These exports draw overlay objects on the frames of a recorder.
#include "core/api/overlay_family.h"
#include "include/orva/overlay.h"
#include "recording/pool.h"

using namespace orva;

uint32_t ORVA_MOVE_OSD_SHARE_RECORD_OBJECT(uint32_t recorder, uint32_t object, int32_t x, int32_t y, uint32_t stage,
                                           double duration) {
  // Recorder and object are both plain numbers of one type, so exchanging them would still compile
  // and address something else. RecorderOf looks up the first, which must be 0 to 63; the object
  // number is passed on as it came.
  return osd::MoveObject(RecorderOf(recorder), object, x, y, stage, duration);
}

uint32_t ORVA_GET_OSD_SHARE_RECORD_TEXT_BOUNDARY(uint32_t recorder, uint32_t object, const char* text,
                                                 const char* fontName, uint32_t fontStyle, uint32_t fontSize,
                                                 uint32_t* width, uint32_t* height) {
  // No position, colour or duration is taken, just text, font, style and size. The result comes
  // back through the two pointers, so a host can measure a text first and then choose the box that
  // it passes to ORVA_SET_OSD_SHARE_RECORD_TEXT.
  return osd::GetTextBoundary(RecorderOf(recorder), object, text, fontName, fontStyle, fontSize, width, height);
}

uint32_t ORVA_GET_OSD_SHARE_RECORD_TEXT_BOUNDARY_W(uint32_t recorder, uint32_t object, const char16_t* text,
                                                   const char16_t* fontName, uint32_t fontStyle, uint32_t fontSize,
                                                   uint32_t* width, uint32_t* height) {
  // Word for word the call of the narrow export: the char16_t pointers alone select the other
  // overload. Text and font name must therefore both be wide, and no conversion takes place here.
  return osd::GetTextBoundary(RecorderOf(recorder), object, text, fontName, fontStyle, fontSize, width, height);
}

uint32_t ORVA_SET_OSD_SHARE_RECORD_TEXT(uint32_t recorder, uint32_t object, int32_t x, int32_t y, int32_t width,
                                        int32_t height, const char* text, const char* fontName, uint32_t fontStyle,
                                        uint32_t fontSize, uint32_t textColor, uint32_t backgroundColor,
                                        uint32_t transparency, int32_t textX, int32_t textY, uint32_t stage,
                                        double duration) {
  // Two positions go in: x and y belong to the box with its width and height, textX and textY to
  // the text. All of them are signed, so negative values pass through unchanged. This form has 17
  // arguments, without outline and alignment.
  return osd::SetText(RecorderOf(recorder), object, x, y, width, height, text, fontName, fontStyle, fontSize, textColor,
                      backgroundColor, transparency, textX, textY, stage, duration);
}

uint32_t ORVA_SET_OSD_SHARE_RECORD_TEXT_W(uint32_t recorder, uint32_t object, int32_t x, int32_t y, int32_t width,
                                          int32_t height, const char16_t* text, const char16_t* fontName,
                                          uint32_t fontStyle, uint32_t fontSize, uint32_t textColor,
                                          uint32_t backgroundColor, uint32_t transparency, int32_t textX, int32_t textY,
                                          uint32_t stage, double duration) {
  // Must list the same arguments in the same order as the narrow export above, or the same
  // settings would give a different overlay depending on the kind of string.
  return osd::SetText(RecorderOf(recorder), object, x, y, width, height, text, fontName, fontStyle, fontSize, textColor,
                      backgroundColor, transparency, textX, textY, stage, duration);
}

uint32_t ORVA_SET_OSD_SHARE_RECORD_TEXT_EX(uint32_t recorder, uint32_t object, int32_t x, int32_t y, int32_t width,
                                           int32_t height, const char* text, const char* fontName, uint32_t fontStyle,
                                           uint32_t fontSize, uint32_t textColor, uint32_t backgroundColor,
                                           uint32_t outlineColor, uint32_t outlineWidth, uint32_t transparency,
                                           int32_t textX, int32_t textY, uint32_t alignment, uint32_t stage,
                                           double duration) {
  // The 20 arguments of the longer form. The three extra ones aren't appended at the end: outline
  // colour and width stand before the transparency, and the alignment stands before the stage.
  // Most neighbours are plain integers, so a value in the wrong place would compile and merely
  // draw something else.
  return osd::SetText(RecorderOf(recorder), object, x, y, width, height, text, fontName, fontStyle, fontSize, textColor,
                      backgroundColor, outlineColor, outlineWidth, transparency, textX, textY, alignment, stage,
                      duration);
}

uint32_t ORVA_SET_OSD_SHARE_RECORD_TEXT_EX_W(uint32_t recorder, uint32_t object, int32_t x, int32_t y, int32_t width,
                                             int32_t height, const char16_t* text, const char16_t* fontName,
                                             uint32_t fontStyle, uint32_t fontSize, uint32_t textColor,
                                             uint32_t backgroundColor, uint32_t outlineColor, uint32_t outlineWidth,
                                             uint32_t transparency, int32_t textX, int32_t textY, uint32_t alignment,
                                             uint32_t stage, double duration) {
  // Again the character type makes the choice between the overloads, while the number of arguments
  // separates this form from the shorter one without an outline.
  return osd::SetText(RecorderOf(recorder), object, x, y, width, height, text, fontName, fontStyle, fontSize, textColor,
                      backgroundColor, outlineColor, outlineWidth, transparency, textX, textY, alignment, stage,
                      duration);
}

uint32_t ORVA_SET_OSD_SHARE_RECORD_PICTURE(uint32_t recorder, uint32_t object, int32_t x, int32_t y, int32_t width,
                                           int32_t height, const char* fileName, uint32_t transparency, uint32_t stage,
                                           double duration) {
  // Unlike the buffer exports below, this one takes no size of the source: width and height are
  // the place on the frame. Unlike the texts, the file name has no char16_t variant here.
  return osd::SetImage(RecorderOf(recorder), object, x, y, width, height, fileName, transparency, stage, duration);
}

uint32_t ORVA_SET_OSD_SHARE_RECORD_BUFFER(uint32_t recorder, uint32_t object, int32_t x, int32_t y, int32_t targetWidth,
                                          int32_t targetHeight, uint32_t colorSpace, const uint8_t* buffer,
                                          uint32_t width, uint32_t height, uint32_t stride, uint32_t alpha,
                                          uint32_t keyColor, int32_t keyThreshold, uint32_t cleanUpLevel,
                                          uint32_t removeSpill, int32_t spillThreshold, const uint8_t* mask,
                                          uint32_t stage, double duration) {
  // Two sizes that are easily confused: the signed targetWidth and targetHeight go with x and y on
  // the frame, while the unsigned width and height describe the buffer. No byte count is passed
  // for buffer or mask, so the host must provide all that the description implies: 50 rows with a
  // stride of 400 make 20000 bytes in a packed format.
  return osd::SetBuffer(RecorderOf(recorder), object, x, y, targetWidth, targetHeight, colorSpace, buffer, width,
                        height, stride, alpha, keyColor, keyThreshold, cleanUpLevel, removeSpill, spillThreshold, mask,
                        stage, duration);
}

uint32_t ORVA_SET_OSD_SHARE_RECORD_BUFFER_EX(uint32_t recorder, uint32_t object, int32_t x, int32_t y,
                                             int32_t targetWidth, int32_t targetHeight, uint32_t colorSpace,
                                             const uint8_t* buffer, uint32_t width, uint32_t height, uint32_t stride,
                                             uint32_t cropX, uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight,
                                             uint32_t borderColor, uint32_t borderWidth, uint32_t alpha,
                                             uint32_t keyColor, int32_t keyThreshold, uint32_t cleanUpLevel,
                                             uint32_t removeSpill, int32_t spillThreshold, const uint8_t* mask,
                                             uint32_t stage, double duration) {
  // Six more arguments than the shorter form, 26 instead of 20, all inserted between stride and
  // alpha: the four crop values as origin and size, then border colour before border width. The
  // rest keeps its order, so an argument added to one form has to be placed with care in the
  // other.
  return osd::SetBuffer(RecorderOf(recorder), object, x, y, targetWidth, targetHeight, colorSpace, buffer, width,
                        height, stride, cropX, cropY, cropWidth, cropHeight, borderColor, borderWidth, alpha, keyColor,
                        keyThreshold, cleanUpLevel, removeSpill, spillThreshold, mask, stage, duration);
}
