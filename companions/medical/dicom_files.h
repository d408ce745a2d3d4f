// Reads and writes DICOM files. New ones take their patient, study and series from [DCM_INFO] in the DICOM.INI beside
// the host program.
#pragma once

#include "companions/medical/examination.h"

#include <vector>

namespace orva::medical {

enum class CharacterSet { Latin1, Unicode };

// ---- Reading

// Writes the attributes as DICOM JSON, without bulk data. For Latin1 it is plain ASCII, with JSON's escapes for the
// rest.
Result ReadAttributes(const std::string& path, CharacterSet characterSet, std::string* json);
// Does the same for the annotations in the presentation state beside an image. Returns NothingFound, and logs nothing,
// when there are none, or they are another image's.
Result ReadAnnotations(const std::string& imagePath, CharacterSet characterSet, std::string* json);

struct Image {
  uint32_t width = 0, height = 0;
  std::vector<uint8_t> pixels = {}; // three bytes each, top row first, without padding
};
Result ReadImageSize(const std::string& path, Image* image); // leaves the pixels empty
// As a viewer first shows it. Videos are for RenderDicomFrame of the engine.
Result RenderFrame(const std::string& path, uint32_t frame, Image* bgr);

// ---- Writing. A file that fails is not left behind.

// Makes a Secondary Capture file in memory.
Result EncodeImage(const Image& rgb, Examination& examination, std::string* file);

// The image is a BMP or JPEG, whatever its name says.
Result ImportImage(const std::string& imagePath, const std::string& path, Examination& examination);
// Stores the annotations of the METADATA setting, if there are any, in a presentation state beside the image.
Result AnnotateImage(const std::string& path, Examination& examination);

// These two import the BMP and JPEG files of a directory in the order of their names: as one series, or as the frames
// of one file.
using ImportProgress = std::function<void(size_t done, size_t total)>;
Result ImportSeries(const std::string& source, const std::string& directory, const ImportProgress& progress);
Result ImportFrames(const std::string& source, const std::string& path, const ImportProgress& progress);

// Copies the DICOM files below `source` into the file-set in `directory`, and writes its DICOMDIR.
Result PackFileSet(const std::string& source, const std::string& directory, const std::string& fileSetId);

} // namespace orva::medical
