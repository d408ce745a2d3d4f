// Images become Secondary Capture objects. An upright baseline JPEG is kept as it is; all else is stored as plain RGB.
#include "companions/ascii.h"
#include "companions/bytes.h"
#include "companions/images/images.h"
#include "companions/medical/dicom/compressed_pixels.h"
#include "companions/medical/dicom/instance.h"
#include "companions/medical/dicom_files.h"
#include "companions/medical/new_file.h"
#include "platform/whole_file.h"

#include <algorithm>
#include <fstream>
#include <set>

namespace orva::medical {
namespace {

namespace fs = std::filesystem;

constexpr char JpegMethod[] = "ISO_10918_1";
constexpr size_t RgbBytes = 3;

// Goes by the first two bytes, not by the extension. A file that is missing, too short or not a
// regular one leaves zeros there and counts as no JPEG.
bool IsJpeg(const std::string& path) {
  std::error_code ignored;
  char start[2] = {};
  if (fs::is_regular_file(path, ignored)) std::ifstream(path, std::ios::binary).read(start, sizeof start);
  return start[0] == '\xFF' && start[1] == '\xD8';
}

Result Decode(const std::string& path, Image* rgb, bool* wasTurned = nullptr) {
  images::Bitmap bitmap;
  const images::Result loaded = images::Load(path, &bitmap);
  if (loaded == images::Result::Unreadable) return Fail(Result::Unreadable, path, "missing, or no intact BMP or JPEG");
  if (loaded != images::Result::Loaded) return Fail(Result::NotSupported, path, "too large, or a BMP with a palette");
  if (wasTurned) *wasTurned = bitmap.WasTurned();
  *rgb = {bitmap.Width(), bitmap.Height()};
  rgb->pixels.resize(size_t(rgb->width) * rgb->height * RgbBytes);
  // With 32 bits per pixel the step is 4: the first three bytes are copied in reverse, which turns
  // BGR into RGB, and the fourth is skipped.
  const size_t step = bitmap.BitsPerPixel() / 8;
  uint8_t* to = rgb->pixels.data();
  for (uint32_t y = 0; y < rgb->height; ++y)
    for (const uint8_t *from = bitmap.RowFromTop(y), *end = from + rgb->width * step; from < end; from += step)
      to = std::reverse_copy(from, from + RgbBytes, to);
  return Result::Done;
}

// Returns null for a JPEG that DICOM's baseline syntax can't hold: progressive, RGB or CMYK.
const char* PhotometricOfBaseline(const JpegHeader& jpeg) {
  constexpr uint8_t Baseline = 0xC0;
  // A transform of 0 in the Adobe marker means that the colors are stored as RGB or CMYK, and
  // component names that start with R also point to RGB.
  if (jpeg.process != Baseline || jpeg.adobeTransform == 0 || jpeg.components.starts_with('R')) return nullptr;
  return jpeg.components.size() == 1 ? "MONOCHROME2" : jpeg.components.size() == 3 ? "YBR_FULL_422" : nullptr;
}

std::string_view BytesOf(const Image& image) { return AsText(image.pixels); }

Result OpenCapture(Instance& instance, Examination& examination) {
  const Result result = instance.Open(examination, "OT");
  // This goes in after Open, which replaces the whole dataset.
  Put(instance.dataset, {{DCM_ConversionType, "DV"}}); // digitized video
  return result;
}

std::string NativeFile(Instance& instance, const Image& rgb) {
  const size_t bytes = rgb.pixels.size();
  // Describe must come before Header, which writes the dataset as it is then. A 3 x 3 picture has
  // 27 bytes, so its length is given as 28 and one zero byte follows.
  instance.Describe(UID_SecondaryCaptureImageStorage, rgb.width, rgb.height, "RGB");
  return (instance.Header(UID_LittleEndianExplicitTransferSyntax) + NativePixelsStart(bytes)).append(BytesOf(rgb)) +
         NativePixelsEnd(bytes);
}

Result Import(Instance& instance, const std::string& imagePath, const std::string& path) {
  Image rgb;
  bool wasTurned = false;
  // Even a JPEG that is kept gets decoded first: this shows that it is readable and yields its
  // size, and a failure returns before anything is written.
  if (const Result result = Decode(imagePath, &rgb, &wasTurned); result != Result::Done) return result;
  std::string jpeg;
  if (IsJpeg(imagePath)) {
    // This holds for decoded pixels too, since decoding doesn't bring back what JPEG has lost.
    instance.MarkLossy(JpegMethod);
    if (platform::ReadWholeFile(imagePath, images::MaxFileBytes, &jpeg) != platform::FileRead::Done) jpeg.clear();
  }
  const JpegHeader header = ReadJpegHeader(
      [&](size_t position, size_t count) { return jpeg.substr(std::min(position, jpeg.size()), count); });
  // The bytes of a turned picture still hold it unturned, and only the decoded pixels are upright.
  const char* photometric = wasTurned ? nullptr : PhotometricOfBaseline(header);
  if (!photometric) return WriteNewFile(path, NativeFile(instance, rgb));
  // Phones keep a short video or more pictures behind the end of a photo. In an archive nobody would see them, and
  // DICOM allows nothing there.
  constexpr std::string_view EndOfImage = "\xFF\xD9";
  // The search starts at the scan, past any thumbnail in the header with an end marker of its own.
  // Found at 1000, the marker makes the size 1002; if there is none, npos gives way to size - 2,
  // and the size stays as it is.
  jpeg.resize(std::min(jpeg.find(EndOfImage, header.scanAt), jpeg.size() - EndOfImage.size()) + EndOfImage.size());
  instance.Describe(UID_SecondaryCaptureImageStorage, rgb.width, rgb.height, photometric);
  return WriteNewFile(path, instance.Header(UID_JPEGProcess1TransferSyntax) + FragmentStart(jpeg.size()) + jpeg +
                                FragmentEnd(jpeg.size()));
}

Result ListImages(const std::string& directory, std::vector<fs::path>* files) {
  const Result result = ListFiles(directory, /*isRecursive=*/false, files);
  std::erase_if(*files, [](const fs::path& file) {
    const std::string extension = UpperCase(file.extension().string());
    return extension != ".BMP" && extension != ".JPG" && extension != ".JPEG";
  });
  return result;
}

std::string MultiFrameHeader(Instance& instance, const Image& first, const std::vector<fs::path>& files) {
  instance.Describe(UID_MultiframeTrueColorSecondaryCaptureImageStorage, first.width, first.height, "RGB");
  // One JPEG among the files marks the whole object as lossy.
  if (std::ranges::any_of(files, [](const fs::path& file) { return IsJpeg(file); })) instance.MarkLossy(JpegMethod);
  Put(instance.dataset, {{DCM_NumberOfFrames, std::to_string(files.size())}, {DCM_BurnedInAnnotation, "YES"}});
  if (files.size() > 1) { // the frames have an order, but no times
    std::string pages = "1";
    for (size_t page = 2; page <= files.size(); ++page) pages.append("\\").append(std::to_string(page));
    instance.dataset.putAndInsertTagKey(DCM_FrameIncrementPointer, DCM_PageNumberVector);
    Put(instance.dataset, {{DCM_PageNumberVector, pages}});
  }
  return instance.Header(UID_LittleEndianExplicitTransferSyntax);
}

} // namespace

Result EncodeImage(const Image& rgb, Examination& examination, std::string* file) {
  // Rows and Columns are 16-bit attributes.
  if (rgb.width > UINT16_MAX || rgb.height > UINT16_MAX) return Fail(Result::NotSupported, "image", "too large");
  Instance instance;
  const Result result = OpenCapture(instance, examination);
  if (result != Result::Done) return result;
  instance.JoinRecording(examination);
  *file = NativeFile(instance, rgb);
  return result;
}

Result ImportImage(const std::string& imagePath, const std::string& path, Examination& examination) {
  Instance instance;
  const Result result = OpenCapture(instance, examination);
  return result == Result::Done ? Import(instance, imagePath, path) : result;
}

// One Instance and one Examination serve all files, so that they form one series. Open has already
// prepared the first object, and BecomeNext prepares another after each file. It also removes the
// lossy marks of a JPEG before a BMP follows.
Result ImportSeries(const std::string& source, const std::string& directory, const ImportProgress& progress) {
  std::vector<fs::path> files;
  Instance instance;
  Examination examination;
  Result result = ListImages(source, &files);
  if (result == Result::Done) result = OpenCapture(instance, examination);
  if (result == Result::Done) result = MakeDirectory(directory);
  if (result != Result::Done) return result;
  progress(0, files.size());
  std::set<std::string> names;
  for (size_t i = 0; i < files.size(); ++i, instance.BecomeNext()) {
    // With a.bmp listed before a.jpg, the outputs are a.DCM and a.jpg.DCM.
    std::string name = files[i].stem();
    while (!names.insert(name).second) name += files[i].extension(); // a.bmp and a.jpg
    const Result imported = Import(instance, files[i], fs::path(directory) / (name + ".DCM"));
    // A file that fails doesn't stop the others, and the caller gets the first failure.
    if (result == Result::Done) result = imported;
    progress(i + 1, files.size());
  }
  return result;
}

Result ImportFrames(const std::string& source, const std::string& path, const ImportProgress& progress) {
  // The numbers 1 to 10000 have 38894 digits, which with 9999 separators make 48893 bytes. In
  // explicit VR the length of such an attribute has only 16 bits.
  constexpr size_t MaxFrames = 10000; // their page numbers must fit one attribute
  std::vector<fs::path> files;
  if (const Result result = ListImages(source, &files); result != Result::Done) return result;
  progress(0, files.size());
  if (files.empty()) return Fail(Result::NothingFound, source, "no BMP or JPEG files");
  std::error_code ignored;
  // This must come before the new file is made. Where the target doesn't exist yet, equivalent
  // returns false.
  if (std::ranges::any_of(files, [&](const fs::path& file) { return fs::equivalent(file, path, ignored); }))
    return Fail(Result::InvalidArgument, path, "it would replace one of its sources");
  Instance instance;
  Examination examination;
  Image frame;
  if (const Result result = OpenCapture(instance, examination); result != Result::Done) return result;
  if (const Result result = Decode(files[0], &frame); result != Result::Done) return result;
  const Image size = {frame.width, frame.height};
  // The length stands before the pixels, so it must be known before the later frames are decoded.
  // Frames of 1920 x 1080 have 6220800 bytes each: 690 of them stay below MaxValueBytes, 691
  // don't.
  const uint64_t bytes = frame.pixels.size() * files.size();
  if (bytes > MaxValueBytes || files.size() > MaxFrames)
    return Fail(Result::NotSupported, source, "too much for one file");

  // The returns inside the loop never reach Commit. A failed Append does, and the result then
  // comes from there.
  NewFile file(path);
  file.Append(MultiFrameHeader(instance, frame, files) + NativePixelsStart(bytes));
  for (size_t i = 0; i < files.size(); ++i) {
    if (const Result result = i ? Decode(files[i], &frame) : Result::Done; result != Result::Done) return result;
    // The total was computed from the first frame, so a frame of another size would contradict the
    // length already written.
    if (frame.width != size.width || frame.height != size.height)
      return Fail(Result::NotSupported, files[i], "its size differs from that of the first frame");
    if (!file.Append(BytesOf(frame))) break;
    progress(i + 1, files.size());
  }
  file.Append(NativePixelsEnd(bytes));
  return file.Commit();
}

} // namespace orva::medical
