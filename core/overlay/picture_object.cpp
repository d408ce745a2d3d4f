/*
 * Loads the frames of a picture object from a single picture, a GIF or an INI file that lists
 * pictures. LoadPictures picks the loader by the file name, and each loader hands its decoded
 * bitmaps to a FrameCollector. The first bitmap that gets there settles the object's size, and the
 * others are scaled to it. The limits on memory and on decoded pixels are checked there too, so
 * they hold for all three kinds of file.
 */
#include "core/overlay/picture_object.h"

#include "companions/pictures/pictures.h"
#include "core/status.h"
#include "platform/ini_file.h"

#include <algorithm>

namespace orva::overlay {
namespace {

using pictures::Result;

// All frames are held ready, at four bytes a pixel: 512 MiB are 64 frames of 1920 x 1080.
constexpr uint64_t MaxAnimationBytes = 512 << 20;
constexpr uint64_t MaxDecodedPixels = 1 << 30; // of all frames before scaling: some seconds of work
constexpr int64_t MaxSequenceLength = 65536;
constexpr char Section[] = "OUTLINE";

uint32_t StatusOf(Result result) {
  if (result == Result::Loaded) return status::Success;
  return result == Result::Unreadable ? status::Failed : status::NotSupported;
}

// Brings pictures to one size and adds them to a layer.
class FrameCollector {
 public:
  // An empty box in the layer means that the size isn't settled yet, so the layer has to come
  // without one.
  FrameCollector(const PictureRequest& request, Layer& layer) : request(request), layer(layer) {}

  Result Add(const pictures::Bitmap& bitmap, size_t frameCount) {
    if (layer.box.IsEmpty() && !SettleSize(bitmap, frameCount)) return Result::TooLarge;
    decodedPixels += uint64_t(bitmap.Width()) * bitmap.Height();
    // This counts the pixels of the files and not those of the object: at 1920 x 1080 the 518th
    // picture exceeds the limit, however small it would be after scaling.
    if (decodedPixels > MaxDecodedPixels) return Result::TooLarge;
    const uint32_t width = layer.box.width, height = layer.box.height;
    if (bitmap.Width() == width && bitmap.Height() == height)
      Store(bitmap);
    else
      Store(bitmap.Scaled(width, height));
    return Result::Loaded;
  }

  Result AddFile(const std::string& fileName, size_t frameCount) {
    const std::optional<pictures::Format> format = pictures::FormatOfName(fileName);
    pictures::Bitmap bitmap;
    const Result result = format ? pictures::Load(fileName, *format, &bitmap) : Result::Unreadable;
    return result == Result::Loaded ? Add(bitmap, frameCount) : result;
  }

 private:
  bool SettleSize(const pictures::Bitmap& first, size_t frameCount) {
    constexpr int RowAlignment = 32;
    // The two sides fall back separately: a request of 200 by 0 gives a width of 200 and the first
    // picture's own height.
    const int width = request.width > 0 ? request.width : int(first.Width());
    const int height = request.height > 0 ? request.height : int(first.Height());
    if (!FitsInObject(width, height)) return false;
    // Rows count with their padding to 32 pixels, so 100 x 100 pixels take 128 * 100 * 4 = 51200
    // bytes. The first picture is checked for the whole animation, before any frame is stored.
    const uint64_t frameBytes = uint64_t(width + RowAlignment - 1) / RowAlignment * RowAlignment * height * 4;
    if (frameBytes * frameCount > MaxAnimationBytes) return false;
    layer.box = {0, 0, width, height};
    return true;
  }

  void Store(const pictures::Bitmap& bitmap) {
    const int bytesPerPixel = int(bitmap.BitsPerPixel() / 8);
    StoredPicture& picture = layer.frames.emplace_back();
    picture.Reserve(layer.box.width, layer.box.height, ColourModel::Rgb);
    // The walk starts at the top row and has a negative pitch, because the bitmap's rows lie in
    // memory from the bottom up.
    Split({bitmap.RowFromTop(0), -int(bitmap.Pitch()), bytesPerPixel, /*isBlueFirst=*/true}, picture);
    if (bytesPerPixel == 4)
      ScaleAlpha(picture.Alpha(), request.transparency);
    else
      FillPlane(picture.Alpha(), request.transparency);
  }

  const PictureRequest& request;
  Layer& layer;
  uint64_t decodedPixels = 0;
};

void ReadPace(const platform::IniFile& settings, Layer* layer) {
  // Object divides its count of blends by the speed, so a 0 in the file must become 1.
  layer->speed = uint32_t(std::clamp<int64_t>(settings.Number(Section, "SPEED", 1), 1, UINT32_MAX));
  layer->loops = settings.Number(Section, "LOOP", 1) != 0;
}

// A frame whose file fails stays in its place and shows nothing.
Result LoadSequence(const PictureRequest& request, Layer* layer) {
  const std::optional<platform::IniFile> list = platform::IniFile::Read(request.fileName);
  if (!list) return Result::Unreadable;
  const int64_t length = std::max<int64_t>(list->Number(Section, "LENGTH", 1), 1);
  if (length > MaxSequenceLength) return Result::TooLarge;
  ReadPace(*list, layer);

  FrameCollector collector(request, *layer);
  Result worst = Result::Loaded;
  for (int64_t i = 0; i < length; ++i) {
    const Result result = collector.AddFile(list->Text(Section, "FILENAME." + std::to_string(i)), size_t(length));
    if (result == Result::Loaded) continue;
    // NotTrueColour stays once it has been met. Otherwise the latest failure is the one reported.
    if (worst != Result::NotTrueColour) worst = result;
    if (result == Result::TooLarge || i == length - 1) {
      layer->frames.clear(); // an object is shown once its last frame is there
      return worst;
    }
    // The empty frame keeps later pictures at their own index. If the second of three files is
    // unreadable, the layer has three frames and the result is still Unreadable.
    layer->frames.emplace_back();
  }
  return worst;
}

// "anim.gif" takes its pace from "anim.INI" or "anim.ini".
platform::IniFile SettingsOfGif(const std::string& fileName) {
  constexpr size_t ExtensionLength = 4;
  // The search runs from the end, so that "a.gif.gif" leads to "a.gif.INI" and a folder with such
  // a name is left alone.
  for (size_t dot = fileName.size(); dot-- > 0;) {
    if (!pictures::NameContains(std::string_view(fileName).substr(dot, ExtensionLength), ".GIF")) continue;
    for (const char* extension : {".INI", ".ini"})
      if (auto settings = platform::IniFile::Read(std::string(fileName).replace(dot, ExtensionLength, extension)))
        return std::move(*settings);
    break;
  }
  return {};
}

Result LoadGif(const PictureRequest& request, Layer* layer) {
  ReadPace(SettingsOfGif(request.fileName), layer);
  FrameCollector collector(request, *layer);
  const Result result = pictures::LoadGif(
      request.fileName, [&](const pictures::Bitmap& frame, size_t count) { return collector.Add(frame, count); });
  // A GIF that fails partway keeps none of its frames, whereas a sequence can go on with gaps.
  if (result != Result::Loaded) layer->frames.clear();
  return result;
}

} // namespace

bool IsKnownPictureFile(const std::string& fileName) {
  return pictures::FormatOfName(fileName) || pictures::NameContains(fileName, ".INI") ||
         pictures::NameContains(fileName, ".GIF");
}

uint32_t LoadPictures(const PictureRequest& request, Layer* layer) {
  if (pictures::FormatOfName(request.fileName))
    return StatusOf(FrameCollector(request, *layer).AddFile(request.fileName, 1));
  // LoadGif takes every name that is left, so IsKnownPictureFile should have accepted the name
  // before.
  return StatusOf(pictures::NameContains(request.fileName, ".INI") ? LoadSequence(request, layer)
                                                                   : LoadGif(request, layer));
}

} // namespace orva::overlay
