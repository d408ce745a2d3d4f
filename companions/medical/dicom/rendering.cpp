/*
 * Reads the size of a DICOM image and renders one of its frames as 8-bit BGR pixels. Both start
 * with OpenImage, which loads the file and turns away what has no pixels or too many. RenderFrame
 * then makes sure that a decoder exists before DCMTK decodes the frame.
 */
#include "companions/images/images.h"
#include "companions/medical/dicom/compressed_pixels.h"
#include "companions/medical/dicom/toolkit_version.h"
#include "companions/medical/dicom_files.h"

#include <algorithm>

#include <dcmtk/dcmdata/dccodec.h>
#include <dcmtk/dcmimage/diregist.h> // color images
#include <dcmtk/dcmimgle/dcmimage.h>

namespace orva::medical {
namespace {

constexpr int OutputBits = 8;

Result OpenImage(const std::string& path, DcmFileFormat& file, Image* image) {
  if (const OFCondition read = LoadFile(path, file); read.bad()) return Fail(Result::Unreadable, path, read.text());
  DcmDataset& dataset = *file.getDataset();
  // A missing attribute leaves its zero, which is refused below.
  Uint16 columns = 0, rows = 0;
  dataset.findAndGetUint16(DCM_Columns, columns);
  dataset.findAndGetUint16(DCM_Rows, rows);
  if (!columns || !rows || !dataset.tagExists(DCM_PixelData)) return Fail(Result::NotSupported, path, "it is no image");
  if (uint64_t(columns) * rows > images::MaxPixels) return Fail(Result::NotSupported, path, "the image is too large");
  *image = {columns, rows};
  return Result::Done;
}

// Uses the file's own window. Without one, deep images are spread over the values that they use, and shallow ones over
// those that they can have: DCMTK would show the white of a mask as gray.
void ChooseWindow(DicomImage& image) {
  // For a mask of one bit the possible values are 0 and 1, which gives the center 1 and the width
  // 2. Images of exactly 8 bits without a window keep DCMTK's default.
  if (image.getWindowCount())
    image.setWindow(0);
  else if (image.getVoiLutCount())
    image.setVoiLut(0);
  else if (image.getDepth() > OutputBits)
    image.setMinMaxWindow();
  else if (double least = 0, most = 0; image.getDepth() < OutputBits && image.getMinMaxValues(least, most, /*mode=*/1))
    image.setWindow((least + most + 1) / 2, most - least + 1);
}

} // namespace

Result ReadImageSize(const std::string& path, Image* image) {
  DcmFileFormat file;
  return OpenImage(path, file, image);
}

Result RenderFrame(const std::string& path, uint32_t frame, Image* bgr) {
  DcmFileFormat file;
  if (const Result result = OpenImage(path, file, bgr); result != Result::Done) return result;
  DcmDataset& dataset = *file.getDataset();
  const DcmXfer syntax(dataset.getOriginalXfer());
  if (IsEncapsulated(syntax.getXfer()) && !DcmCodecList::canChangeCoding(syntax.getXfer(), EXS_LittleEndianExplicit))
    return Fail(Result::NotSupported, path, std::string("no decoder for ") + syntax.getXferName());
  Sint32 frames = 1;
  dataset.findAndGetSint32(DCM_NumberOfFrames, frames);
  // Frames count from 0. A missing, zero or negative number of frames is taken as one.
  if (frame >= uint32_t(std::max(frames, 1))) return Fail(Result::InvalidArgument, path, "it has no such frame");
  if (!PrepareToDecode(dataset)) return Fail(Result::Unreadable, path, "its pixel data is damaged");

  // Only the wanted frame is processed, so a long film costs no more than it must. The image
  // refers to `dataset`, so `file` has to outlive it.
  DicomImage image(&dataset, dataset.getOriginalXfer(), CIF_UsePartialAccessToPixelData, frame, /*fcount=*/1);
  if (image.getStatus() != EIS_Normal) return Fail(Result::Unreadable, path, DicomImage::getString(image.getStatus()));
  const bool isGray = image.isMonochrome();
  if (isGray) ChooseWindow(image);
  const size_t count = size_t(bgr->width) * bgr->height;
  const auto* from = static_cast<const uint8_t*>(image.getOutputData(OutputBits));
  // The loop below relies on the size from the header, so the rendered data must have exactly one
  // byte per pixel for gray or three for color.
  if (!from || image.getOutputDataSize(OutputBits) != count * (isGray ? 1 : 3))
    return Fail(Result::Unreadable, path, "the frame can't be rendered");
  bgr->pixels.resize(count * 3);
  uint8_t* to = bgr->pixels.data();
  // Gray values are written three times, and RGB is reversed to BGR. Both calls return the end of
  // what they wrote, which is where the next pixel goes.
  for (size_t i = 0; i < count; ++i)
    to = isGray ? std::fill_n(to, 3, from[i]) : std::reverse_copy(from + 3 * i, from + 3 * i + 3, to);
  return Result::Done;
}

} // namespace orva::medical
