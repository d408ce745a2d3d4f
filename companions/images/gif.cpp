// Reads animated GIF files. FreeImage can't tell the sizes in a GIF without decoding it, and it plays the file from the
// start for every frame it is asked for. So the blocks of the file are walked here, FreeImage decodes each frame as a
// file of its own, and the frames are laid over each other here.
#include "companions/images/decode.h"

#include <algorithm>
#include <utility>
#include <vector>

namespace orva::images {
namespace {

constexpr size_t MaxFrames = 65536;
constexpr size_t HeaderBytes = 13, ScreenSizeAt = 6, ScreenFlagsAt = 10;
constexpr uint8_t ExtensionBlock = 0x21, ImageBlock = 0x2C, Trailer = 0x3B, ControlLabel = 0xF9;
// The first two lie in the flags of the screen and of a frame, the others in those of a control block.
constexpr uint8_t HasPalette = 0x80, PaletteSizeBits = 0x07;
constexpr uint8_t HasTransparentIndex = 0x01, DisposalBits = 0x1C, DisposalShift = 2;

// Says what becomes of a frame's rectangle before the next frame is drawn; any other value leaves it.
enum Disposal { Clear = 2, Restore = 3 };

struct Control {
  int disposal = 0;
  int transparentIndex = -1;
};

struct Frame {
  Control control;
  uint32_t left = 0, top = 0, width = 0, height = 0;
  std::string_view block; // descriptor, palette and compressed pixels
};

struct Gif {
  uint32_t width = 0, height = 0;
  std::string_view header; // with the common palette
  std::vector<Frame> frames;
};

// A cursor reads zeros beyond the end of the data, and a zero ends every list of blocks.
struct Cursor {
  std::string_view data;
  size_t position = 0;

  uint8_t Byte() { return ++position <= data.size() ? uint8_t(data[position - 1]) : 0; }
  uint32_t Word() {
    const uint32_t low = Byte();
    return low | Byte() << 8;
  }
  void SkipPalette(uint8_t flags) {
    const size_t colors = flags & HasPalette ? 2 << (flags & PaletteSizeBits) : 0;
    position += 3 * colors;
  }
  void SkipSubBlocks() {
    while (const uint8_t bytes = Byte()) position += bytes;
  }
};

void ReadExtension(Cursor& cursor, Control* control) {
  if (cursor.Byte() == ControlLabel) {
    Cursor fields = cursor;
    fields.Byte(); // length
    const uint8_t flags = fields.Byte();
    fields.Word(); // delay
    control->disposal = (flags & DisposalBits) >> DisposalShift;
    control->transparentIndex = flags & HasTransparentIndex ? fields.Byte() : -1;
  }
  cursor.SkipSubBlocks();
}

Frame ReadFrame(Cursor& cursor, const Control& control) {
  const size_t start = cursor.position - 1;
  Frame frame{control, cursor.Word(), cursor.Word(), cursor.Word(), cursor.Word(), {}};
  cursor.SkipPalette(cursor.Byte());
  cursor.Byte(); // size of the first codes
  cursor.SkipSubBlocks();
  frame.block = cursor.data.substr(start, cursor.position - start);
  return frame;
}

Result ReadBlocks(std::string_view file, Gif* gif) {
  if (!file.starts_with("GIF8") || file.size() < HeaderBytes) return Result::Unreadable;
  Cursor cursor{file, ScreenSizeAt};
  gif->width = cursor.Word();
  gif->height = cursor.Word();
  if (IsTooLarge(gif->width, gif->height)) return Result::TooLarge;
  cursor.position = HeaderBytes;
  cursor.SkipPalette(uint8_t(file[ScreenFlagsAt]));
  gif->header = file.substr(0, cursor.position);

  Control control;
  // Some programs leave out the trailer.
  for (uint8_t kind; cursor.position != file.size() && (kind = cursor.Byte()) != Trailer;) {
    if (kind == ExtensionBlock) {
      ReadExtension(cursor, &control);
      continue;
    }
    if (kind != ImageBlock) return Result::Unreadable;
    const Frame& frame = gif->frames.emplace_back(ReadFrame(cursor, std::exchange(control, {})));
    if (gif->frames.size() > MaxFrames || frame.width > gif->width || frame.height > gif->height)
      return Result::TooLarge;
  }
  return gif->width && gif->height && !gif->frames.empty() ? Result::Loaded : Result::Unreadable;
}

// Calls change(pixel, x, y), with x and y counted inside the frame, for what the frame covers of the screen.
template <class Change>
void ForEachCovered(const Bitmap& screen, const Frame& frame, Change change) {
  const uint32_t right = std::min(frame.left + frame.width, screen.Width());
  const uint32_t bottom = std::min(frame.top + frame.height, screen.Height());
  for (uint32_t y = frame.top; y < bottom; ++y) {
    RGBQUAD* row = reinterpret_cast<RGBQUAD*>(screen.RowFromTop(y));
    for (uint32_t x = frame.left; x < right; ++x) change(row[x], x - frame.left, y - frame.top);
  }
}

bool DrawFrame(const Gif& gif, const Frame& frame, const Bitmap& screen) {
  const std::string alone = std::string(gif.header).append(frame.block) + char(Trailer);
  const Bitmap indexes = Decode(alone, FIF_GIF, GIF_LOAD256);
  if (!indexes || indexes.BitsPerPixel() != 8 || indexes.Width() != frame.width || indexes.Height() != frame.height)
    return false;
  const RGBQUAD* palette = FreeImage_GetPalette(indexes.Handle());
  const uint8_t* topRow = indexes.RowFromTop(0);
  const ptrdiff_t stride = -ptrdiff_t(indexes.Pitch());
  ForEachCovered(screen, frame, [&](RGBQUAD& pixel, uint32_t x, uint32_t y) {
    const uint8_t index = topRow[y * stride + x];
    if (index == frame.control.transparentIndex) return;
    pixel = palette[index];
    pixel.rgbReserved = 255;
  });
  return true;
}

} // namespace

Result LoadGif(const std::string& fileName, const std::function<Result(const Bitmap&, size_t)>& take) {
  std::string file;
  Gif gif;
  Result result = ReadFile(fileName, &file);
  if (result == Result::Loaded) result = ReadBlocks(file, &gif);
  if (result != Result::Loaded) return result;

  Bitmap screen = OwnOrThrow(FreeImage_Allocate(int(gif.width), int(gif.height), 32));
  for (const Frame& frame : gif.frames) {
    Bitmap before = frame.control.disposal == Restore ? OwnOrThrow(FreeImage_Clone(screen.Handle())) : Bitmap();
    result = DrawFrame(gif, frame, screen) ? take(screen, gif.frames.size()) : Result::Unreadable;
    if (result != Result::Loaded) break;
    if (before) screen = std::move(before);
    if (frame.control.disposal == Clear)
      ForEachCovered(screen, frame, [](RGBQUAD& pixel, uint32_t, uint32_t) { pixel = {}; });
  }
  return result;
}

} // namespace orva::images
