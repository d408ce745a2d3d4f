/*
 * Turns the text of a clip file into a ClipFile and checks each value against its limits on the
 * way. The stage comes first, since its size, frame count and number of sprites are needed to read
 * the sprites. Then each sprite gets its image, style and keys, and the first sprite that fails
 * ends the reading. The clip may be partly filled after a failure, so only a result of Done makes
 * it usable. The checks of boxes and styles also serve later changes to a loaded clip.
 */
#include "companions/animation/clip_file.h"

#include "companions/log.h"
#include "platform/ini_file.h"

#include <cctype>
#include <charconv>
#include <filesystem>
#include <sstream>

namespace orva::animation {
namespace {

using platform::IniFile;

constexpr uint32_t MostSprites = 256, MostSlices = 4096, LongestSide = 8192;

constexpr std::pair<std::string_view, uint32_t> colorSpaces[] = {
    {"YUY2", color::Yuy2},   {"UYVY", color::Uyvy},     {"YV12", color::Yv12},
    {"I420", color::I420},   {"NV12", color::Nv12},     {"RGB24", color::Rgb24},
    {"BGR24", color::Bgr24}, {"RGBA32", color::Rgba32}, {"BGRA32", color::Bgra32}};

// Ties a key of the file to the field of Style that it sets and the highest value it may have, so
// that one loop reads them all.
struct StyleKey {
  const char* name;
  uint32_t Style::*member;
  uint32_t highest;
};
constexpr StyleKey styleKeys[] = {{"Z.ORDER", &Style::zOrder, UINT32_MAX},
                                  {"SCALE.STYLE", &Style::scaleStyle, Fill},
                                  {"MIRROR", &Style::mirrorAxis, LeftRight | TopBottom},
                                  {"BLINDS.TYPE", &Style::blindsType, VerticalSlats},
                                  {"BLINDS.SLICES", &Style::blindsSlices, MostSlices},
                                  {"BLINDS.DIRECTION", &Style::blindsDirection, UINT32_MAX}};

bool Reject(const std::string& section, const std::string& what) {
  CompanionLog("Clip file: [%s] has no usable %s", section.c_str(), what.c_str());
  return false;
}

bool ReadStage(const IniFile& file, ClipFile& clip) {
  const auto count = [&](const char* key, int64_t most) {
    const int64_t value = file.Number("STAGE", key, 0);
    // Reject logs and returns false, so a value out of range becomes 0, which the check below
    // takes as failure. All four are read before that check, so each bad one is logged.
    return (value >= 1 && value <= most) || Reject("STAGE", key) ? uint32_t(value) : 0;
  };
  clip.width = count("WIDTH", LongestSide);
  clip.height = count("HEIGHT", LongestSide);
  clip.frames = count("FRAMES", INT32_MAX);
  clip.sprites.resize(count("SPRITES", MostSprites));
  if (!clip.width || !clip.height || !clip.frames || clip.sprites.empty()) return false;

  const std::string name = file.Text("STAGE", "COLOR.SPACE"), background = file.Text("STAGE", "BACKGROUND");
  const auto known = std::ranges::find(colorSpaces, name, &std::pair<std::string_view, uint32_t>::first);
  if (known == std::end(colorSpaces)) return Reject("STAGE", "COLOR.SPACE");
  clip.colorSpace = known->second;
  // Formats with subsampled chroma share color samples between neighboring pixels, so an odd side
  // would leave a pixel without a partner.
  if (!IsPackedRgb(clip.colorSpace) && (clip.width % 2 || clip.height % 2)) return Reject("STAGE", "even size");
  const char* const end = background.data() + background.size();
  const auto [readTo, error] = std::from_chars(background.data(), end, clip.background, 16);
  // The whole text must be hexadecimal: "FF8000" passes, but "0x10" stops at the x. Nine digits
  // such as "1FF000000" are read to the end yet overflow, hence the second test. An empty text
  // leaves the background at 0 and passes.
  return (readTo == end && error != std::errc::result_out_of_range) || Reject("STAGE", "BACKGROUND");
}

// A key reads "frame x y width height alpha", as in "10 0 0 320 240 0.5". The sprite changes only
// once all six are valid, and a second key for the same frame replaces the first.
bool ReadKey(const std::string& text, uint32_t frames, Sprite& sprite) {
  std::istringstream values(text);
  values.imbue(std::locale::classic());
  uint32_t frame = 0;
  Transform box = {};
  float alpha = 0;
  values >> frame >> box[0] >> box[1] >> box[2] >> box[3] >> alpha;
  // After "0,5" the alpha would be 0 with a comma left over, so the number must end at the end of
  // the text or at a space.
  const bool isWhole = values && (values.eof() || std::isspace(values.peek())); // "0,5" isn't 0
  if (!isWhole || frame >= frames || !IsTransform(box) || !IsAlpha(alpha)) return false;
  sprite.transform.keys[frame] = box;
  sprite.alpha.keys[frame] = {alpha};
  return true;
}

bool ReadMotion(const IniFile& file, const std::string& section, const ClipFile& clip, Sprite& sprite) {
  for (const auto& [key, member, highest] : styleKeys) {
    // The value stays in 64 bits until it is checked; narrowed sooner, a negative or too large one
    // could wrap into the range.
    const int64_t value = file.Number(section, key, sprite.style.*member);
    if (value < 0 || value > highest) return Reject(section, key);
    sprite.style.*member = uint32_t(value);
  }
  if (!IsStyle(sprite.style)) return Reject(section, "BLINDS.SLICES"); // none, but there are blinds
  // Without keys, a sprite covers the whole stage.
  sprite.transform.withoutKeys = {0, 0, float(clip.width), float(clip.height)};
  // Keys are numbered without gaps: after KEY.0 and KEY.1, a missing KEY.2 ends the list, and
  // KEY.3 is not read.
  for (int index = 0;; ++index) {
    const std::string key = "KEY." + std::to_string(index), text = file.Text(section, key);
    if (text.empty()) return true;
    if (!ReadKey(text, clip.frames, sprite)) return Reject(section, key);
  }
}

// All images of a clip together may have as many pixels as the largest single one.
bool ReadImage(const std::filesystem::path& path, uint64_t& pixels, Sprite& sprite) {
  images::Bitmap bitmap;
  if (!images::IsStillName(path.filename().native()) || images::Load(path, &bitmap) != images::Result::Loaded)
    return false;
  // `pixels` runs on from sprite to sprite, so many small images can reach the limit as one large
  // one does.
  if ((pixels += uint64_t(bitmap.Width()) * bitmap.Height()) > images::MaxPixels) return false;
  (sprite.image = std::make_shared<Image>())->Assign(bitmap);
  return true;
}

} // namespace

bool IsTransform(const Transform& transform) {
  // NaN fails this comparison, as infinity does, so neither gets into a track. The position may be
  // negative, which puts a sprite partly or wholly off the stage; the size may not.
  return std::ranges::all_of(transform, [](float value) { return std::abs(value) <= FarthestCoordinate; }) &&
         transform[2] >= 0 && transform[3] >= 0;
}

bool IsStyle(const Style& style) {
  return style.scaleStyle <= Fill && style.mirrorAxis <= (LeftRight | TopBottom) && style.blindsType <= VerticalSlats &&
         style.blindsSlices <= MostSlices && (style.blindsSlices >= 1 || style.blindsType == NoBlinds);
}

Result ReadClipFile(const std::string& path, ClipFile* clip) {
  if (path.empty()) return BadArgument;
  const std::optional<IniFile> file = IniFile::Read(path);
  if (!file) return Unreadable;
  if (!ReadStage(*file, *clip)) return BadClip;
  uint64_t pixels = 0;
  for (size_t index = 0; index < clip->sprites.size(); ++index) {
    const std::string section = "SPRITE." + std::to_string(index), image = file->Text(section, "IMAGE");
    Sprite& sprite = clip->sprites[index];
    const bool hasImage = image.empty() ||
                          ReadImage(std::filesystem::path(path).parent_path() / image, pixels, sprite) ||
                          Reject(section, "IMAGE");
    if (!hasImage || !ReadMotion(*file, section, *clip, sprite)) return BadClip;
  }
  return Done;
}

} // namespace orva::animation
