/*
 * Turns a still image, a GIF or a sequence listed in an INI file into a Layer of RGB frames of one
 * size, and decides whether the object keeps what it has, hides, or shows the new layer.
 * LoadImages picks the route by extension, and each route hands its bitmaps to a FrameCollector.
 * The first bitmap that loads settles the size in the layer's box, and later ones are scaled to
 * it. Outcomes travel up as a Result and become a logged Status only at the end.
 */
#include "core/overlay/image_object.h"

#include "companions/ascii.h"
#include "companions/images/images.h"
#include "core/overlay/image_failure.h"
#include "platform/ini_file.h"

#include <algorithm>
#include <cmath>

namespace orva::overlay {
namespace {

using images::Result;

// All frames are held in memory, at four bytes a pixel. 512 MiB are 64 frames of 1920 x 1080.
constexpr uint64_t MaxAnimationBytes = 512 << 20;
// This counts the pixels of all frames before scaling, which are some seconds of work.
constexpr uint64_t MaxDecodedPixels = 1 << 30;
// Files that can't be loaded count toward no pixel limit, so the loop over the list needs a bound
// of its own.
constexpr int64_t MaxSequenceLength = 65536;
constexpr char Section[] = "OUTLINE";

Status StatusOf(Result result, const std::string& fileName) {
  if (result == Result::Loaded) return status::Success;
  return FailToLoad(result == Result::Unreadable ? status::Failed : status::NotSupported, fileName, result);
}

// A FrameCollector brings images to one size and adds them to a layer.
class FrameCollector {
 public:
  FrameCollector(const ImageRequest& request, Layer& layer) : request(request), layer(layer) {}

  Result Add(const images::Bitmap& bitmap, size_t frameCount) {
    // An empty box means that no bitmap has settled the size yet, even if failed files have
    // already added frames.
    if (layer.box.IsEmpty() && !SettleSize(bitmap, frameCount)) return Result::TooLarge;
    // SettleSize limits only the scaled frames. Large sources shown small pass it, and this sum
    // stops them: at 1920 x 1080 the 518th is refused.
    decodedPixels += uint64_t(bitmap.Width()) * bitmap.Height();
    if (decodedPixels > MaxDecodedPixels) return Result::TooLarge;
    const uint32_t width = layer.box.width, height = layer.box.height;
    if (bitmap.Width() == width && bitmap.Height() == height)
      Store(bitmap);
    else
      Store(bitmap.Scaled(width, height));
    return Result::Loaded;
  }

  // A file that fails keeps its place with a frame that has no pixels.
  Result AddFile(const std::string& fileName, size_t frameCount) {
    images::Bitmap bitmap;
    const Result result = images::IsStillName(fileName) ? images::Load(fileName, &bitmap) : Result::Unreadable;
    if (result == Result::Loaded) return Add(bitmap, frameCount);
    layer.frames.emplace_back();
    return result;
  }

 private:
  bool SettleSize(const images::Bitmap& first, size_t frameCount) {
    constexpr int RowAlignment = 32;
    const int ownWidth = std::max(int(std::lround(first.Width() / request.pixelAspect)), 1);
    const int width = request.width > 0 ? request.width : ownWidth;
    const int height = request.height > 0 ? request.height : int(first.Height());
    if (!FitsInObject(width, height)) return false;
    // The row is rounded up to whole blocks of 32, so a width of 100 counts as 128. The check
    // covers all frames before the first is allocated.
    const uint64_t frameBytes = uint64_t(width + RowAlignment - 1) / RowAlignment * RowAlignment * height * 4;
    if (frameBytes * frameCount > MaxAnimationBytes) return false;
    layer.box = {0, 0, width, height};
    return true;
  }

  void Store(const images::Bitmap& bitmap) {
    const int bytesPerPixel = int(bitmap.BitsPerPixel() / 8);
    StoredImage& image = layer.frames.emplace_back();
    image.Reserve(layer.box.width, layer.box.height, ColorModel::Rgb);
    // The bitmap's rows lie bottom-up, so going down from the top row takes a negative stride.
    Split({bitmap.RowFromTop(0), -int(bitmap.Pitch()), bytesPerPixel, /*isBlueFirst=*/true}, image);
    // Split leaves alpha alone for three bytes a pixel, and Reserve leaves it undefined, so it
    // must be filled here.
    if (bytesPerPixel == 4)
      ScaleAlpha(image.Alpha(), request.transparency);
    else
      FillPlane(image.Alpha(), request.transparency);
  }

  const ImageRequest& request;
  Layer& layer;
  uint64_t decodedPixels = 0;
};

void ReadPace(const platform::IniFile& settings, Layer* layer) {
  layer->speed = uint32_t(std::clamp<int64_t>(settings.Number(Section, "SPEED", 1), 1, UINT32_MAX));
  layer->loops = settings.Number(Section, "LOOP", 1) != 0;
}

Result LoadSequence(const ImageRequest& request, Layer* layer, std::string* failedFile) {
  const std::optional<platform::IniFile> list = platform::IniFile::Read(request.fileName);
  if (!list) return Result::Unreadable;
  const int64_t length = std::max<int64_t>(list->Number(Section, "LENGTH", 1), 1);
  if (length > MaxSequenceLength) return Result::TooLarge;
  ReadPace(*list, layer);

  FrameCollector collector(request, *layer);
  Result worst = Result::Loaded;
  for (int64_t i = 0; i < length; ++i) {
    const std::string name = list->Text(Section, "FILENAME." + std::to_string(i));
    const Result result = collector.AddFile(name, size_t(length));
    if (result == Result::TooLarge) return result;
    // The first unsupported file is reported in preference to unreadable ones; without one, the
    // last unreadable file is. Both kinds let the loop go on.
    if (result != Result::Loaded && worst != Result::UnsupportedDepth) {
      worst = result;
      *failedFile = name;
    }
  }
  return worst;
}

// "anim.gif" takes its pace from "anim.INI" or "anim.ini".
platform::IniFile SettingsOfGif(const std::string& fileName) {
  constexpr std::string_view Gif = ".GIF";
  // The upper-case copy only serves the search, and the position is then used in the original
  // name. Without a match, replace would throw std::out_of_range.
  const size_t dot = UpperCase(fileName).rfind(Gif);
  for (const char* extension : {".INI", ".ini"})
    if (auto settings = platform::IniFile::Read(std::string(fileName).replace(dot, Gif.size(), extension)))
      return std::move(*settings);
  return {};
}

Result LoadGif(const ImageRequest& request, Layer* layer) {
  ReadPace(SettingsOfGif(request.fileName), layer);
  FrameCollector collector(request, *layer);
  return images::LoadGif(request.fileName,
                         [&](const images::Bitmap& frame, size_t count) { return collector.Add(frame, count); });
}

} // namespace

bool IsKnownImageFile(const std::string& fileName) { return !images::ExtensionOf(fileName).empty(); }

LoadedImages LoadImages(const ImageRequest& request) {
  const bool isSingle = images::IsStillName(request.fileName);
  const bool isSequence = images::ExtensionOf(request.fileName) == ".INI";
  Layer layer;
  std::string failedFile = request.fileName; // of a sequence: the image that has failed
  const Result result = isSingle     ? FrameCollector(request, layer).AddFile(request.fileName, 1)
                        : isSequence ? LoadSequence(request, &layer, &failedFile)
                                     : LoadGif(request, &layer);
  const bool hasAnyPixels = !layer.box.IsEmpty();
  // On Keep the partial layer is dropped. An unreadable file doesn't end here but hides the
  // object.
  if (result == Result::TooLarge || (result == Result::UnsupportedDepth && !hasAnyPixels))
    return {StatusOf(result, failedFile), LoadedImages::Keep};
  // A sequence goes on without the frames that fail, but is only shown once its last frame is there.
  const bool isShown = result == Result::Loaded || (isSequence && hasAnyPixels && layer.frames.back().Width());
  // If only the second of three files is missing, the sequence is shown with a failure status; if
  // the third is, it is hidden.
  return {StatusOf(result, failedFile), isShown ? LoadedImages::Show : LoadedImages::Hide, std::move(layer)};
}

} // namespace orva::overlay
