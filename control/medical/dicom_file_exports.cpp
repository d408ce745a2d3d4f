// These are the exports for DICOM files.
#include "companions/medical/dicom_files.h"
#include "companions/medical/new_file.h"
#include "control/medical/partner.h"
#include "control/medical/result_memory.h"
#include "core/runtime/background.h"
#include "engine/api/dicom.h"
#include "engine/api/images.h"
#include "include/orva/dicom.h"
#include "platform/program.h"

#include <algorithm>

using namespace orva;
using medical::CharacterSet;
using medical::Result;

namespace {

// The host gets a pointer into `result`, with no copy, so a text that isn't empty must outlive the
// export. An empty one gives null and 0, which is why a temporary may be passed to clear the
// outputs. The length counts code units: two bytes each for UTF-16.
template <class Text>
void HandOut(const Text& result, const typename Text::value_type** text, uint32_t* length) {
  Put(text, result.empty() ? nullptr : result.c_str());
  Put(length, uint32_t(result.size()));
}

// The exit waits for the work, since DCMTK then frees its data.
template <class Work>
Status ExportOnFiles(Work work) {
  // The HostWork has a name so that it lives until work() has returned; an unnamed one would be
  // gone before the work began.
  return Export([&] {
    const HostWork untilItIsDone;
    return work();
  });
}

// Runs a conversion from one file into another.
template <class Conversion>
Status Convert(const char* source, const char* destination, Conversion conversion) {
  if (!AreSet(source, destination)) return status::InvalidArgument;
  return ExportOnFiles([&] {
    std::error_code ignored;
    // This compares the files and not their names, so "a.dcm" and "./a.dcm" count as one, as do
    // links. A destination that doesn't exist yet gives false and an ignored error, and the
    // conversion goes on.
    if (std::filesystem::equivalent(source, destination, ignored))
      return PlainStatus(medical::Fail(Result::InvalidArgument, destination, "it would replace its source"));
    return PlainStatus(conversion());
  });
}

void FlipRows(medical::Image& image) {
  // The rows are packed, three bytes a pixel. Of five rows, 0 and 4 are swapped, then 1 and 3, and
  // row 2 stays.
  const size_t stride = size_t(image.width) * 3;
  const auto row = [&](size_t y) { return image.pixels.data() + y * stride; };
  for (size_t y = 0; y < image.height / 2; ++y) std::swap_ranges(row(y), row(y + 1), row(image.height - 1 - y));
}

// The image goes through memory, since the engine would choose the type of a file by its name.
Result ExportFrame(const char* path, uint32_t frame, decltype(LUMSDK_OTHER_SNAPSHOT_BMP_EX)* encode, uint32_t quality,
                   const char* imagePath) {
  medical::Image image;
  if (const Result result = RenderDicomFrame(path, frame, &image); result != Result::Done) return result;
  FlipRows(image); // the engine has the bottom row of RGB first
  constexpr size_t HeaderBytes = 4096, BlockSide = 16;
  // The sides are enlarged by a block and each pixel gets four bytes: 512 x 512 pixels give 4096 +
  // 528 * 528 * 4 = 1119232 bytes, where the raw pixels take 786432.
  std::string encoded(HeaderBytes + (image.width + BlockSide) * (image.height + BlockSide) * 4, '\0');
  // This goes in as the capacity and comes back as the length of the encoded image, to which the
  // text is cut below.
  uint32_t length = uint32_t(encoded.size());
  const SnapshotRequest request = {.frame = {color::Bgr24, image.width, image.height, image.pixels.data()},
                                   .quality = quality,
                                   .buffer = reinterpret_cast<uint8_t*>(encoded.data()),
                                   .bufferLength = &length};
  if (!encode(NoComponent, request)) return Result::Failed;
  return medical::WriteNewFile(imagePath, std::string_view(encoded).substr(0, length));
}

Status ImportImage(const char* imagePath, const char* path) {
  return Convert(imagePath, path, [&] {
    medical::Examination examination;
    // The import fills the examination that AnnotateImage needs, so the order is fixed. Any
    // failure of the second step is returned as InvalidArgument.
    if (const Result result = medical::ImportImage(imagePath, path, examination); result != Result::Done) return result;
    if (medical::AnnotateImage(path, examination) == Result::Done) return Result::Done;
    WriteLog("EXPORT::CreateGSPSInstance( KWNewDcmGspsFormatInstance( %s ) ) ERROR!!", path);
    return Result::InvalidArgument;
  });
}

// The host watches the value from another thread.
void SetPercent(double* percent, double value) {
  // Relaxed order is enough, as the host reads no other data on the strength of this value.
  if (percent) std::atomic_ref(*percent).store(value, std::memory_order_relaxed);
}

} // namespace

uint32_t ORVA_GET_DICOM_FILE_INFO_100(const char* path, const char** json, uint32_t* length,
                                      const char** annotationsJson, uint32_t* annotationsLength) {
  if (!AreSet(path, json, length)) return status::InvalidArgument;
  // Clears the outputs first, so that a failure doesn't leave the host with an old pointer.
  HandOut(std::string(), json, length);
  return ExportOnFiles([&] {
    // The texts are kept beyond this call, since the host gets pointers into them. A later call
    // that writes the same fields makes those pointers invalid.
    const auto results = ResultsOfThisThread();
    const Result result = medical::ReadAttributes(path, CharacterSet::Latin1, &results->fileInfo);
    if (result == Result::Done) HandOut(results->fileInfo, json, length);
    // The annotations are read even if the attributes failed. Their own failure doesn't change the
    // status, and leaves their two outputs untouched.
    if (medical::ReadAnnotations(path, CharacterSet::Latin1, &results->annotations) == Result::Done)
      HandOut(results->annotations, annotationsJson, annotationsLength);
    return PlainStatus(result);
  });
}

uint32_t ORVA_GET_DICOM_FILE_INFO_192(const char16_t* path, const char16_t** json, uint32_t* length) {
  if (!AreSet(path, json, length)) return status::InvalidArgument;
  HandOut(std::u16string(), json, length);
  return ExportOnFiles([&] {
    std::string utf8;
    const Result result = medical::ReadAttributes(platform::Utf8(path), CharacterSet::Unicode, &utf8);
    const auto results = ResultsOfThisThread();
    results->wideFileInfo = platform::Utf16(utf8);
    // Unlike the Latin-1 export, this hands out the text whatever the result; if it is empty, the
    // host gets null and 0.
    HandOut(results->wideFileInfo, json, length);
    return PlainStatus(result);
  });
}

uint32_t ORVA_DICOM_DCM_TO_BMP(const char* path, const char* bmpPath, uint32_t frame) {
  return Convert(path, bmpPath,
                 [&] { return ExportFrame(path, frame, LUMSDK_OTHER_SNAPSHOT_BMP_EX, /*quality=*/0, bmpPath); });
}

uint32_t ORVA_DICOM_DCM_TO_JPG(const char* path, const char* jpegPath, uint32_t quality, uint32_t frame) {
  // Refuses a bad quality before any file is touched.
  if (!IsInRange("quality", quality, 0, 100)) return status::InvalidArgument;
  return Convert(path, jpegPath,
                 [&] { return ExportFrame(path, frame, LUMSDK_OTHER_SNAPSHOT_JPG_EX, quality, jpegPath); });
}

uint32_t ORVA_DICOM_DCM_TO_BUF(const char* path, uint8_t* buffer, uint32_t* size, uint32_t* width, uint32_t* height,
                               uint32_t frame) {
  if (!AreSet(path, size)) return status::InvalidArgument;
  return ExportOnFiles([&] {
    medical::Image image;
    const auto checkCapacity = [&] {
      const uint32_t needed = image.width * image.height * 3;
      if (*size >= needed) return status::Success;
      // The exchange leaves the needed size in *size and passes on the old one. So a host can ask
      // with a size of 0, then allocate and call again.
      return TooSmall(buffer, std::exchange(*size, needed), needed);
    };
    if (const Status failure = PlainStatus(medical::ReadImageSize(path, &image))) return failure;
    if (const Status failure = checkCapacity()) return failure;
    // The buffer is checked only now, so that the question for the size may come with a null
    // buffer.
    if (!AreSet(buffer)) return status::InvalidArgument;
    if (const Status failure = PlainStatus(RenderDicomFrame(path, frame, &image))) return failure;
    if (const Status failure = checkCapacity()) return failure; // the file may have been replaced meanwhile
    std::ranges::copy(image.pixels, buffer);
    *size = uint32_t(image.pixels.size());
    Put(width, image.width);
    Put(height, image.height);
    return status::Success;
  });
}

uint32_t ORVA_DICOM_BMP_TO_DCM(const char* imagePath, const char* path) { return ImportImage(imagePath, path); }
uint32_t ORVA_DICOM_JPG_TO_DCM(const char* imagePath, const char* path) { return ImportImage(imagePath, path); }

uint32_t ORVA_DICOM_MP4_TO_DCM(const char* mp4Path, const char* path, double* percent) {
  const Status result = Convert(mp4Path, path, [&] {
    return ConvertMp4ToDicom(mp4Path, path, [&](double part) { SetPercent(percent, 100 * part); });
  });
  // This stands outside Convert, so it also runs when the arguments were refused.
  SetPercent(percent, result == status::Success ? 100 : 0);
  return result;
}

uint32_t ORVA_DICOM_FOLDER_TO_DCM(const char* directory, const char* destination, double* percent,
                                  uint32_t isMultiFrame) {
  const Status result = ExportOnFiles([&] {
    if (!AreSet(directory, destination)) return status::InvalidArgument;
    const auto progress = [&](size_t done, size_t total) {
      // The last step isn't reported, so 100 appears only after all is written. The condition also
      // keeps a total of 0 from the division. Whole numbers are divided: 1 of 3 gives 33.
      if (done < total) SetPercent(percent, double(done * 100 / total));
    };
    return PlainStatus(
        (isMultiFrame ? medical::ImportFrames : medical::ImportSeries)(directory, destination, progress));
  });
  SetPercent(percent, 100); // also after a failure: a thread of the host's may wait for it
  return result;
}

uint32_t ORVA_DICOM_DCM_TO_DICOMDIR(const char* directory, const char* destination, const char* fileSetId) {
  if (!AreSet(directory, destination, fileSetId)) return status::InvalidArgument;
  return ExportOnFiles([&] { return PlainStatus(medical::PackFileSet(directory, destination, fileSetId)); });
}
