#include "companions/images/images.h"

#include "companions/ascii.h"
#include "companions/bytes.h"
#include "companions/images/decode.h"
#include "platform/whole_file.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <mutex>
#include <optional>
#include <span>
#include <tiffio.h>

namespace orva::images {
namespace {

// Browsers and phones save images under names of other formats, so the first bytes tell.
FREE_IMAGE_FORMAT FormatOf(std::string_view file) {
  constexpr std::pair<std::string_view, FREE_IMAGE_FORMAT> starts[] = {
      {"B", FIF_BMP}, {"\xFF\xD8", FIF_JPEG}, {"\x89PNG", FIF_PNG}, {"II", FIF_TIFF}, {"MM", FIF_TIFF}};
  for (const auto& [start, format] : starts)
    if (file.starts_with(start)) return format;
  return FIF_UNKNOWN;
}

struct Library {
  Library() { FreeImage_Initialise(); }
  ~Library() { FreeImage_DeInitialise(); }
};

// Through libtiff, FreeImage writes sixty lines to the host's standard error for every valid TIFF file. The handlers
// belong to the whole process, so they are only taken away while a file is decoded, one at a time.
class QuietTiff {
 public:
  QuietTiff() = default;
  ~QuietTiff() {
    TIFFSetErrorHandler(onError);
    TIFFSetWarningHandler(onWarning);
  }

 private:
  static inline std::mutex mutex; // guards libtiff's handlers
  const std::lock_guard<std::mutex> lock{mutex};
  const TIFFErrorHandler onError = TIFFSetErrorHandler(nullptr), onWarning = TIFFSetWarningHandler(nullptr);
};

// The decoders read a file from memory. Some of them fill in what a cut file lacks and report success, so a source
// notes a read beyond the end.
struct Source {
  std::string_view data;
  size_t position = 0;
  bool ranDry = false;

  static unsigned Read(void* to, unsigned itemBytes, unsigned items, fi_handle handle) {
    Source& source = *static_cast<Source*>(handle);
    if (!itemBytes || !items) return 0;
    const size_t left = source.data.size() - std::min(source.position, source.data.size());
    const size_t found = std::min<size_t>(items, left / itemBytes);
    if (!found) {
      source.ranDry = true;
      return 0;
    }
    std::memcpy(to, source.data.data() + source.position, found * itemBytes);
    source.position += found * itemBytes;
    return unsigned(found);
  }
  static int Seek(fi_handle handle, long offset, int origin) {
    Source& source = *static_cast<Source*>(handle);
    const long base = origin == SEEK_SET ? 0 : long(origin == SEEK_CUR ? source.position : source.data.size());
    if (offset < -base || offset > long(MaxFileBytes)) return -1;
    source.position = size_t(base + offset);
    return 0;
  }
  static long Tell(fi_handle handle) { return long(static_cast<Source*>(handle)->position); }
};

using Tiff = std::unique_ptr<TIFF, decltype(&TIFFClose)>;

Tiff OpenTiff(Source* source) {
  const TIFFReadWriteProc read = [](thandle_t handle, void* to, tmsize_t bytes) -> tmsize_t {
    return Source::Read(to, 1, unsigned(std::min<size_t>(bytes, MaxFileBytes)), handle);
  };
  const TIFFReadWriteProc write = [](thandle_t, void*, tmsize_t) -> tmsize_t { return 0; };
  const TIFFSeekProc seek = [](thandle_t handle, toff_t offset, int origin) -> toff_t {
    return Source::Seek(handle, long(offset), origin) == 0 ? Source::Tell(handle) : -1;
  };
  const TIFFCloseProc close = [](thandle_t) { return 0; };
  const TIFFSizeProc size = [](thandle_t handle) -> toff_t { return static_cast<Source*>(handle)->data.size(); };
  return {TIFFClientOpen("picture", "r", source, read, write, seek, close, size, nullptr, nullptr), TIFFClose};
}

// This checks what FreeImage does not tell of a TIFF header: it takes memory by the size of a tile and by the samples
// of a pixel, however small the image is, and it garbles gray that has an alpha, unless both have 8 bits.
Result CheckTiffLayout(std::string_view file) {
  constexpr uint16_t GrayAndAlpha = 2, InksAndAlpha = 5;
  const QuietTiff quiet;
  Source source{file};
  const Tiff tiff = OpenTiff(&source);
  if (!tiff) return Result::Unreadable;
  uint32_t tileWidth = 0, tileHeight = 0;
  uint16_t samples = 1, bits = 1;
  TIFFGetField(tiff.get(), TIFFTAG_TILEWIDTH, &tileWidth);
  TIFFGetField(tiff.get(), TIFFTAG_TILELENGTH, &tileHeight);
  TIFFGetField(tiff.get(), TIFFTAG_SAMPLESPERPIXEL, &samples);
  TIFFGetField(tiff.get(), TIFFTAG_BITSPERSAMPLE, &bits);
  if (IsTooLarge(tileWidth, tileHeight)) return Result::TooLarge;
  return samples > InksAndAlpha || (samples == GrayAndAlpha && bits != 8) ? Result::UnsupportedDepth : Result::Loaded;
}

// Photoshop and macOS store colors multiplied by their alpha, and say so.
bool HasWeightedColors(std::string_view file) {
  const QuietTiff quiet;
  Source source{file};
  const Tiff tiff = OpenTiff(&source);
  uint16_t count = 0;
  const uint16_t* kinds = nullptr;
  return tiff && TIFFGetField(tiff.get(), TIFFTAG_EXTRASAMPLES, &count, &kinds) && count &&
         kinds[0] == EXTRASAMPLE_ASSOCALPHA;
}

// The decoder would unpack and keep all compressed texts and color profiles: gigabytes from a small file. None of them
// changes a pixel.
std::string WithoutCompressedMetadata(std::string_view png) {
  constexpr size_t SignatureBytes = 8, FieldBytes = 4; // a chunk is length, kind, data and checksum
  std::string kept(png.substr(0, SignatureBytes));
  png.remove_prefix(kept.size());
  while (png.size() >= 2 * FieldBytes) {
    const size_t length = ReadBigEndian(png.substr(0, FieldBytes));
    const std::string_view kind = png.substr(FieldBytes, FieldBytes), chunk = png.substr(0, length + 3 * FieldBytes);
    if (kind != "zTXt" && kind != "iTXt" && kind != "iCCP") kept += chunk;
    png.remove_prefix(chunk.size());
  }
  return kept;
}

// The decoder knows only the first of the Windows headers, and takes any 32 bits for B, G, R, A. The later headers
// begin with the same fields, and then have the color masks where they follow the first.
Result PrepareBmp(std::string* file) {
  constexpr size_t SizeField = 14, DepthField = 28, CompressionField = 30, MasksField = 54, FieldBytes = 4;
  constexpr uint32_t FirstHeader = 40, LaterHeaders[] = {52, 56, 108, 124}, Masks = 3;
  constexpr uint32_t BgrMasks[] = {0xFF0000, 0xFF00, 0xFF};
  if (file->size() < MasksField + sizeof BgrMasks) return Result::Loaded; // left to the decoder
  const auto field = [&](size_t position) {
    uint32_t value;
    std::memcpy(&value, file->data() + position, FieldBytes);
    return value;
  };
  if (std::ranges::find(LaterHeaders, field(SizeField)) != std::end(LaterHeaders))
    std::memcpy(file->data() + SizeField, &FirstHeader, FieldBytes);
  const bool hasMasks = field(SizeField) == FirstHeader && field(CompressionField) == Masks;
  const bool isOfOtherOrder = hasMasks && (field(DepthField) & 0xFFFF) == 32 &&
                              std::memcmp(file->data() + MasksField, BgrMasks, sizeof BgrMasks) != 0;
  return isOfOtherOrder ? Result::UnsupportedDepth : Result::Loaded;
}

std::span<RGBQUAD> PixelsOf32Bits(const Bitmap& image) {
  return {reinterpret_cast<RGBQUAD*>(image.Bits()), size_t(image.Width()) * image.Height()};
}

void DivideByAlpha(const Bitmap& image) {
  for (RGBQUAD& pixel : PixelsOf32Bits(image)) {
    const int alpha = pixel.rgbReserved;
    if (alpha == 0 || alpha == 255) continue;
    for (BYTE* value : {&pixel.rgbRed, &pixel.rgbGreen, &pixel.rgbBlue})
      *value = BYTE(std::min((*value * 255 + alpha / 2) / alpha, 255));
  }
}

// Most programs that write BMP files of 32 bits leave the fourth byte 0 and do not mean it as alpha.
void FillUnusedAlpha(const Bitmap& image) {
  const std::span<RGBQUAD> pixels = PixelsOf32Bits(image);
  if (std::ranges::any_of(pixels, &RGBQUAD::rgbReserved)) return;
  for (RGBQUAD& pixel : pixels) pixel.rgbReserved = 255;
}

bool IsTrueColor(const Bitmap& image) {
  const uint32_t bits = image.BitsPerPixel();
  return FreeImage_GetImageType(image.Handle()) == FIT_BITMAP && (bits == 24 || bits == 32);
}

// A BMP file is taken only as it is. In the other formats a palette, gray or 16 bits a sample are the choice of the
// program that wrote the file, which its user rarely knows of.
bool HasSupportedDepth(const Bitmap& image, FREE_IMAGE_FORMAT format) {
  if (format == FIF_BMP) return IsTrueColor(image);
  const FREE_IMAGE_TYPE type = FreeImage_GetImageType(image.Handle());
  return type == FIT_BITMAP || type == FIT_UINT16 || type == FIT_RGB16 || type == FIT_RGBA16;
}

// Where gray or a palette has an alpha or other samples beside it, FreeImage gives all pixels of one value the alpha of
// the last one. libtiff doesn't.
Bitmap DecodeWithLibtiff(std::string_view file, uint32_t width, uint32_t height) {
  const QuietTiff quiet;
  Source source{file};
  const Tiff tiff = OpenTiff(&source);
  Bitmap image = OwnOrThrow(FreeImage_Allocate(int(width), int(height), 32));
  const std::span<RGBQUAD> pixels = PixelsOf32Bits(image);
  constexpr int StopsAtErrors = 1;
  if (!tiff || !TIFFReadRGBAImage(tiff.get(), width, height, reinterpret_cast<uint32_t*>(pixels.data()), StopsAtErrors))
    return Bitmap();
  for (RGBQUAD& pixel : pixels) std::swap(pixel.rgbRed, pixel.rgbBlue);
  return image;
}

// The result has 32 bits a pixel where the image has transparency, else 24.
Bitmap ToTrueColor(Bitmap image) {
  if (IsTrueColor(image)) return image;
  const FREE_IMAGE_TYPE type = FreeImage_GetImageType(image.Handle());
  if (type == FIT_UINT16) return ToTrueColor(OwnOrThrow(FreeImage_ConvertTo8Bits(image.Handle())));
  const bool hasAlpha = type == FIT_RGBA16 || FreeImage_IsTransparent(image.Handle());
  return OwnOrThrow(hasAlpha ? FreeImage_ConvertTo32Bits(image.Handle()) : FreeImage_ConvertTo24Bits(image.Handle()));
}

} // namespace

std::string_view ExtensionOf(std::string_view fileName) {
  for (size_t dot = fileName.size(); dot-- > 0;)
    for (const std::string_view extension : {".BMP", ".JPG", ".PNG", ".TIF", ".GIF", ".INI"})
      if (ContainsIgnoringCase(fileName.substr(dot, extension.size()), extension)) return extension;
  return {};
}

bool IsStillName(std::string_view fileName) {
  const std::string_view extension = ExtensionOf(fileName);
  return !extension.empty() && extension != ".GIF" && extension != ".INI";
}

void Bitmap::Unload::operator()(FIBITMAP* bitmap) const { FreeImage_Unload(bitmap); }
uint32_t Bitmap::Width() const { return FreeImage_GetWidth(Handle()); }
uint32_t Bitmap::Height() const { return FreeImage_GetHeight(Handle()); }
uint32_t Bitmap::BitsPerPixel() const { return FreeImage_GetBPP(Handle()); }
uint32_t Bitmap::Pitch() const { return FreeImage_GetPitch(Handle()); }
uint8_t* Bitmap::Bits() const { return FreeImage_GetBits(Handle()); }

bool Bitmap::WasTurned() const {
  FITAG* tag = nullptr;
  FreeImage_GetMetadata(FIMD_EXIF_MAIN, Handle(), "Orientation", &tag);
  if (!tag || FreeImage_GetTagLength(tag) != sizeof(uint16_t)) return false;
  const uint16_t orientation = *static_cast<const uint16_t*>(FreeImage_GetTagValue(tag));
  return orientation >= 2 && orientation <= 8; // 1 is upright, and cameras that can't tell write 0
}

Bitmap Bitmap::Scaled(uint32_t width, uint32_t height) const {
  const auto scale = [&](const Bitmap& from) {
    return OwnOrThrow(FreeImage_Rescale(from.Handle(), int(width), int(height), FILTER_BICUBIC));
  };
  if (BitsPerPixel() != 32) return scale(*this);
  const Bitmap weighted = OwnOrThrow(FreeImage_Clone(Handle()));
  FreeImage_PreMultiplyWithAlpha(weighted.Handle());
  Bitmap scaled = scale(weighted);
  DivideByAlpha(scaled);
  return scaled;
}

Result ReadFile(const std::string& fileName, std::string* contents) {
  const platform::FileRead read = platform::ReadWholeFile(fileName, MaxFileBytes, contents);
  if (read == platform::FileRead::TooLong) return Result::TooLarge;
  return read == platform::FileRead::Done ? Result::Loaded : Result::Unreadable;
}

Bitmap Decode(std::string_view data, FREE_IMAGE_FORMAT format, int flags) {
  static const Library library;
  std::optional<QuietTiff> quiet;
  if (format == FIF_TIFF) quiet.emplace();
  FreeImageIO calls{Source::Read, nullptr, Source::Seek, Source::Tell};
  Source source{data};
  Bitmap image(FreeImage_LoadFromHandle(format, &calls, &source, flags));
  return source.ranDry ? Bitmap() : std::move(image);
}

Result Load(const std::string& fileName, Bitmap* image) {
  std::string file;
  if (const Result read = ReadFile(fileName, &file); read != Result::Loaded) return read;
  const FREE_IMAGE_FORMAT format = FormatOf(file);
  if (format == FIF_PNG) file = WithoutCompressedMetadata(file);
  const Result layout = format == FIF_UNKNOWN ? Result::Unreadable
                        : format == FIF_TIFF  ? CheckTiffLayout(file)
                        : format == FIF_BMP   ? PrepareBmp(&file)
                                              : Result::Loaded;
  if (layout != Result::Loaded) return layout;

  const Bitmap header = Decode(file, format, FIF_LOAD_NOPIXELS);
  if (!header) return Result::Unreadable;
  if (IsTooLarge(header.Width(), header.Height())) return Result::TooLarge;
  if (!HasSupportedDepth(header, format)) return Result::UnsupportedDepth;

  // Without the first flag, blocks of pixels share one color value.
  Bitmap decoded = Decode(file, format, format == FIF_JPEG ? JPEG_ACCURATE | JPEG_EXIFROTATE : 0);
  if (!decoded || !decoded.Bits() || !HasSupportedDepth(decoded, format)) return Result::Unreadable;
  if (format == FIF_BMP && decoded.BitsPerPixel() == 32) FillUnusedAlpha(decoded);
  if (format == FIF_TIFF && decoded.BitsPerPixel() == 8 && FreeImage_IsTransparent(decoded.Handle()))
    decoded = DecodeWithLibtiff(file, decoded.Width(), decoded.Height());
  if (!decoded) return Result::UnsupportedDepth;
  *image = ToTrueColor(std::move(decoded));
  if (format == FIF_TIFF && image->BitsPerPixel() == 32 && HasWeightedColors(file)) DivideByAlpha(*image);
  return Result::Loaded;
}

} // namespace orva::images
