// This tests image files, sequences and GIF animations, valid and hostile.
#include "tests/core/overlay/canvas.h"
#include "tests/support/media_file.h"
#include "tests/support/paths.h"
#include "tests/support/temporary_directory.h"

#include <FreeImage.h>
#include <map>
#include <sys/resource.h>
#include <sys/stat.h>

namespace orva::test {
namespace {

using namespace std::string_literals;

// Three fields in three colors reveal a flip, a turn or swapped channels: (8, 8) is red, (8, 24)
// green and (24, 24) blue.
Color Flag(int x, int y) { return y < 16 ? Red : x < 16 ? Green : Blue; }
Color Noise(int x, int y) { return {x * y * 37 % 256, (x * 91 + y * y) % 256, (x * x + y * 53) % 256}; }

std::string Contents(const std::string& path) {
  const std::vector<uint8_t> bytes = ReadFile(path);
  return {bytes.begin(), bytes.end()};
}

// The low byte comes first: 20000 is 0x4E20 and becomes 20 4E. Bits above the sixteenth are
// dropped, so a 32-bit field takes a second Word.
std::string Word(int value) { return {char(value), char(value >> 8)}; }

// These GIFs have rectangles in the colors red, green, blue and, as index 3, transparent.
struct GifFrame {
  Extent place;
  // The color is an index into the table that Gif writes. Disposal 1 leaves the frame in place, 2
  // clears its rectangle before the next frame, and 3 brings back what was there before.
  int color, disposal = 1;
};
std::string Gif(int width, int height, const std::vector<GifFrame>& frames) {
  std::string file = "GIF89a" + Word(width) + Word(height) + "\x81\0\0"s;
  for (Color c : {Red, Green, Blue, White}) file += {char(c.red), char(c.green), char(c.blue)};
  for (const GifFrame& frame : frames) {
    const Extent& place = frame.place;
    // The packed byte holds the disposal from bit 2 on and the flag for transparency in bit 0:
    // disposal 3 gives 3 << 2 | 1 = 13. The next two zeros are the delay, and 3 is the transparent
    // index.
    file += "\x21\xF9\x04"s + char(frame.disposal << 2 | 1) + "\0\0\x03\0"s;
    // The 7 is the smallest code size, so codes start with 8 bits: 0x80 clears the table, 0x81
    // ends the data, and a color index fills a byte of its own.
    file += "," + Word(place.left) + Word(place.top) + Word(place.width) + Word(place.height) + "\0\x07"s;
    // The codes have one byte. The table is cleared before each, so that they stay so.
    for (int i = 0; i < std::min(place.width, 64) * std::min(place.height, 64); ++i)
      file += "\x02\x80"s + char(frame.color);
    // A frame gets at most 64 * 64 = 4096 pixels, however large its place claims to be, so a file
    // with an absurd size stays small.
    file += "\x01\x81\0"s;
  }
  return file + ";";
}

// Returns the header of a TIFF file of 8 bits a sample, with further tags by their numbers.
std::string Tiff(int width, int height, std::map<int, int> tags) {
  // An insert leaves a key that is already there, so the caller's tags win: with {277, 30000} the
  // file claims 30000 samples a pixel, not 3. The map also keeps the ascending order that TIFF
  // asks for.
  tags.insert({{256, width}, {257, height}, {258, 8}, {262, 2}, {277, 3}});
  std::string file = "II*\0\x08\0\0\0"s + Word(int(tags.size()));
  // An entry has 12 bytes: the tag, type 3 for 16 bits, a count of 1 in 32 bits, and the value
  // padded to 32. The zeros appended below also say that no other directory follows.
  for (const auto& [tag, value] : tags) file += Word(tag) + Word(3) + Word(1) + Word(0) + Word(value) + Word(0);
  return file + std::string(1000, 0);
}

// Returns a text chunk of a PNG file that unpacks to seven megabytes.
std::string PackedNote(const std::string& key) {
  const auto number = [](uint32_t value) {
    return std::string{char(value >> 24), char(value >> 16), char(value >> 8), char(value)};
  };
  static const std::string packed = [] {
    std::vector<BYTE> text(7'000'000, 'a'), capacity(10'000);
    const DWORD bytes = FreeImage_ZLibCompress(capacity.data(), capacity.size(), text.data(), text.size());
    return std::string(capacity.begin(), capacity.begin() + bytes);
  }();
  std::string chunk = "zTXt" + key + "\0\0"s + packed;
  // The checksum covers the type and the data, but the length counts the data alone, hence the
  // four bytes of "zTXt" taken off below.
  const uint32_t checksum = FreeImage_ZLibCRC32(0, reinterpret_cast<BYTE*>(chunk.data()), chunk.size());
  return number(chunk.size() - 4) + chunk + number(checksum);
}

// This is the highest memory use of the process so far, which never falls. The difference of two
// calls shows only growth beyond the earlier peak, so files for a test are to be made before the
// first call.
long PeakKilobytes() {
  rusage usage;
  getrusage(RUSAGE_SELF, &usage);
  return usage.ru_maxrss;
}

class OverlayImage : public testing::Test {
 protected:
  uint32_t Set(const std::string& path, SignedRect area = {}, uint32_t transparency = 255) {
    return overlay.SetPicture(0, area, path.c_str(), transparency, {});
  }
  std::string Square(const char* name, Color color, int side = 8, int bits = 24) {
    return RgbaImage(side, side, Plain(color)).Save(directory.File(name), bits);
  }
  // Returns the first letter of the color that each of the next frames has in its corner, or '-' for none.
  std::string Play(int frames, int x = 0) {
    std::string played;
    while (frames--) {
      // Each Blend moves a sequence on by one frame, so a later Play goes on where the last one
      // stopped. Gray is the bare canvas, hence '-'.
      const Color c = Blend(overlay, {color::Yv12, 16, 16}).At(x, 0);
      played += IsNear(c, Red) ? 'r' : IsNear(c, Green) ? 'g' : IsNear(c, Blue) ? 'b' : IsNear(c, Gray) ? '-' : '?';
    }
    return played;
  }

  TemporaryDirectory directory;
  CAVAlphaBlender overlay;
};

TEST_F(OverlayImage, EveryFormatIsUprightAndInItsColors) {
  const std::pair<const char*, int> files[] = {{"a.bmp", 24}, {"B.BMP", 32}, {"a.jpg", 24},  {"a.png", 24},
                                               {"b.Png", 32}, {"a.tif", 24}, {"b.tiff", 32}, {"scan.jpg.png", 24}};
  for (const auto& [name, bits] : files) {
    SCOPED_TRACE(name);
    // Width and height differ, so a turned picture has another extent. The odd width gives a
    // 24-bit BMP row of 99 bytes, which the format pads to 100.
    ASSERT_EQ(Set(RgbaImage(33, 32, Flag).Save(directory.File(name), bits), {5, 3}), 0u);
    const RgbFrame shown = Blend(overlay);
    EXPECT_EQ(ExtentOf(shown), (Extent{5, 3, 33, 32}));
    for (auto [x, y] : {std::pair{8, 8}, {8, 24}, {24, 24}}) EXPECT_TRUE(Shows(shown, 5 + x, 3 + y, Flag(x, y), 10));
  }
  // Here the fourth byte of each pixel is zero. Taken as alpha, it would hide the whole picture,
  // so red must still appear.
  const RgbaImage withoutAlpha(8, 8, Plain(Red), [](int, int) { return 0; });
  ASSERT_EQ(Set(withoutAlpha.Save(directory.File("unused fourth byte.bmp"), 32)), 0u);
  EXPECT_EQ(Play(1), "r");
}

TEST_F(OverlayImage, AFileMayHaveTheNameOfAnotherFormat) {
  for (const auto& [name, other] :
       {std::pair{"a.bmp", "b.png"}, {"a.jpg", "b.bmp"}, {"a.png", "b.jpg"}, {"a.tif", "b.png"}}) {
    ASSERT_EQ(Set(directory.Write(other, Contents(Square(name, Red)))), 0u) << name;
    EXPECT_EQ(Play(1), "r") << name;
  }
}

TEST_F(OverlayImage, APhotoIsShownAsThePhoneWasHeld) {
  // The stored picture lies on its side: pixel (0, 32), at its bottom left, has the color of
  // Flag(0, 0), the top left. A quarter turn clockwise brings back the flag of 33 x 32.
  const RgbaImage sensor(32, 33, [](int x, int y) { return Flag(32 - y, x); });
  const std::string photo = sensor.Save(directory.File("photo.jpg"), 24);
  SetQuarterTurn(photo);
  ASSERT_EQ(Set(photo, {5, 3}), 0u);
  const RgbFrame shown = Blend(overlay);
  EXPECT_EQ(ExtentOf(shown), (Extent{5, 3, 33, 32}));
  for (auto [x, y] : {std::pair{8, 8}, {8, 24}, {24, 24}}) EXPECT_TRUE(Shows(shown, 5 + x, 3 + y, Flag(x, y), 10));
}

// So do ImageMagick and GIMP write them.
TEST_F(OverlayImage, BmpFilesWithLaterHeadersAreTakenUnlessTheirBytesAreOfAnotherOrder) {
  const std::string bmp = Contents(Square("a.bmp", Red, 8, 32));
  // Joins the 14 + 40 bytes of the old headers, the masks, zeros up to the new header size, and
  // the last 8 * 8 * 4 = 256 bytes, which are the pixels. A header of 56 bytes needs no zeros, one
  // of 124 needs 68.
  const auto save = [&](char headerBytes, const std::string& masks) {
    const std::string later = std::string(size_t(headerBytes) - 40 - masks.size(), '\0');
    std::string file = bmp.substr(0, 54) + masks + later + bmp.substr(bmp.size() - 8 * 8 * 4);
    file[10] = char(14 + headerBytes); // where the pixels begin
    file[14] = headerBytes;
    file[30] = 3; // there are masks
    return directory.Write("later.bmp", file);
  };
  // These are masks for red, green, blue and alpha, low byte first. Red is 0x00FF0000 in the first
  // set, the third byte of a pixel, and 0x000000FF in the second, the first byte.
  const std::string bgra = "\0\0\xFF\0\0\xFF\0\0\xFF\0\0\0\0\0\0\xFF"s,
                    rgba = "\xFF\0\0\0\0\xFF\0\0\0\0\xFF\0\0\0\0\xFF"s;
  for (const char headerBytes : {56, 108, 124}) {
    ASSERT_EQ(Set(save(headerBytes, bgra)), 0u);
    EXPECT_EQ(Play(1), "r");
    EXPECT_EQ(Set(save(headerBytes, rgba)), status::NotSupported);
  }
}

// Each file has three columns: a color, white that is half transparent, and transparent black.
TEST_F(OverlayImage, PalettesGrayAndDeepSamplesAreTakenWithTheirTransparency) {
  // Half transparent white lies midway between canvas and white: over a gray of 128 that is (128 +
  // 255) / 2, about 191. Where White and Black are expected, those columns come out opaque.
  constexpr Color Dark{64, 64, 64}, Veiled{191, 191, 191};
  const struct {
    const char* name;
    Color shown[3];
  } cases[] = {{"palette8.png", {Red, Veiled, Gray}},      {"palette2.png", {Red, Veiled, Gray}},
               {"rgba16.png", {Red, Veiled, Gray}},        {"grey_alpha.png", {Dark, Veiled, Gray}},
               {"palette4.png", {Red, White, Black}},      {"grey16.png", {Dark, White, Black}},
               {"grey8.tif", {Dark, White, Black}},        {"grey_alpha.tif", {Dark, Veiled, Gray}},
               {"weighted.tif", {Red, Veiled, Gray}},      {"weighted16.tif", {Red, Veiled, Gray}},
               {"weighted_grey.tif", {Dark, Veiled, Gray}}};
  for (const auto& c : cases) {
    ASSERT_EQ(Set(SourcePath("tests/core/overlay/images/depths/"s + c.name)), 0u) << c.name;
    const RgbFrame shown = Blend(overlay);
    for (int x = 0; x < 3; ++x) EXPECT_TRUE(Shows(shown, x, 0, c.shown[x], 1)) << c.name;
  }
  EXPECT_EQ(Set(SourcePath("tests/core/overlay/images/depths/float.tif")), status::NotSupported);
}

TEST_F(OverlayImage, ATransparentPngScalesWithoutADarkFringe) {
  const std::string logo = Logo(48).Save(directory.File("logo.png"), 32);
  const SignedRect areas[] = {{3, 3}, {55, 3, 90, 90}, {13, 63, 25, 25}, {149, 3, 30, 0}};
  for (uint32_t i = 0; i < 4; ++i) ASSERT_EQ(overlay.SetPicture(i, areas[i], logo.c_str(), i < 3 ? 255 : 128, {}), 0u);
  EXPECT_TRUE(LooksLike(Blend(overlay, {color::Yuy2, 184, 96, Landscape}), "logo"));

  const auto isInside = [](int x, int) { return x < 4; };
  // Opaque white borders on transparent black and is enlarged fivefold. Mixing color and alpha
  // separately would give half opaque gray at the border, about 191 on the white canvas. Weighted
  // by alpha, the black counts for nothing and no pixel differs from white.
  const RgbaImage hardEdge(
      8, 8, [&](int x, int y) { return isInside(x, y) ? White : Black; },
      [&](int x, int y) { return isInside(x, y) * 255; });
  CAVAlphaBlender other;
  EXPECT_EQ(other.SetPicture(0, {0, 0, 40, 40}, hardEdge.Save(directory.File("edge.png"), 32).c_str(), 255, {}),
            status::Success);
  EXPECT_EQ(ExtentOf(Blend(other, {color::Bgr24, 40, 40, Plain(White)}), White), Extent{});
}

TEST_F(OverlayImage, SequencesKeepTheirPace) {
  const std::string r = Square("r.png", Red), g = Square("g.bmp", Green), b = Square("b.tif", Blue, 20);
  const std::string palette = Square("palette.bmp", Red, 8, 8), missing = directory.File("missing.png");
  // LENGTH counts the pictures, and SPEED is the number of frames that each stays, with 0 acting
  // as 1. With LOOP=0 the object ends when the last picture's turn comes, so the red fourth one is
  // not seen. An unusable picture leaves a gap in a list of three, but in a list of two nothing is
  // shown.
  const struct {
    std::string settings;
    std::vector<std::string> files;
    uint32_t result;
    std::string played;
  } cases[] = {
      {"LENGTH=3\nSPEED=2", {r, g, b}, 0, "rrggbbrr"},
      {"LENGTH=4\nSPEED=2\nLOOP=0", {r, g, b, r}, 0, "rrggbb----"},
      {"; LENGTH=1\r\n length = 2 frames\r\nSpeed=0\r\n", {'"' + r + '"', g}, 0, "rgrg"},
      {"LENGTH=0", {g, r}, 0, "ggg"},
      {"LENGTH=3", {missing, g, b}, status::Failed, "-gb-g"},
      {"LENGTH=3", {r, palette, b}, status::NotSupported, "r-br"},
      {"LENGTH=2", {g, palette}, status::NotSupported, "---"},
      {"LENGTH=1", {g}, 0, "gg"},
      {"LENGTH=3", {r, g}, status::Failed, "---"},
  };
  for (const auto& c : cases) {
    std::string list = "[Other]\nLENGTH=9\n[Outline]\n" + c.settings + "\n";
    for (size_t i = 0; i < c.files.size(); ++i) list += "FILENAME." + std::to_string(i) + "=" + c.files[i] + "\n";
    EXPECT_EQ(Set(directory.Write("list.ini", list)), c.result) << c.settings;
    EXPECT_EQ(Play(int(c.played.size())), c.played) << c.settings;
    // Column 10 is outside the pictures of 8 pixels but inside the blue one of 20, so blue here
    // would mean that a later picture had kept its own size.
    EXPECT_EQ(Play(3, 10), "---") << "all frames have the size of the first";
  }
}

TEST_F(OverlayImage, AnIniFileMayBeInUtf16) {
  std::string wide = "\xFF\xFE";
  for (char letter : "[OUTLINE]\r\nFILENAME.0=" + Square("g.png", Green)) wide += {letter, 0};
  ASSERT_EQ(Set(directory.Write("list.png.INI", wide)), 0u);
  EXPECT_EQ(Play(1), "g");
}

TEST_F(OverlayImage, GifFramesLieOverEachOtherAndTakeTheirPaceFromAnIniFile) {
  const Extent left{0, 0, 4, 4}, right{4, 0, 4, 4}, whole{0, 0, 8, 4};
  // In column 0 red is covered by green, returns through disposal 3 and stays under the
  // transparent frame: r, g, r, r. In column 6 green goes likewise and blue is cleared by disposal
  // 2: -, g, b, -.
  const std::string contents = Gif(8, 4, {{left, 0}, {whole, 1, 3}, {right, 2, 2}, {whole, 3}});
  const std::string gif = directory.Write("anim.ini.gif", contents);
  for (const std::string& path : {directory.Write("no trailer.gif", contents.substr(0, contents.size() - 1)), gif}) {
    ASSERT_EQ(Set(path), 0u) << path;
    EXPECT_EQ(Play(8), "rgrrrgrr");
    EXPECT_EQ(Play(4, 6), "-gb-");
  }

  directory.Write("anim.ini.INI", "[OUTLINE]\nSPEED=2\nLOOP=0\nLENGTH=1\n");
  // The INI file beside the GIF sets its pace and loop, but LENGTH=1 does not shorten it. At
  // double size, column 14 is column 7 of the file, which the red frame does not reach.
  ASSERT_EQ(Set(gif, {0, 0, 16, 8}), 0u);
  EXPECT_EQ(Play(8, 14), "--ggbb--");
}

TEST_F(OverlayImage, NamesAndDepthsThatAreRefusedChangeNothing) {
  const std::string red = Square("red.png", Red);
  // A refused name or depth leaves the red picture in place. A missing file takes it away with a
  // failure, an empty path with success.
  const struct {
    std::string path;
    uint32_t result;
    const char* played;
  } cases[] = {{Square("a.jpeg", Blue), status::NotSupported, "r"},
               {Square("palette.bmp", Blue, 8, 8), status::NotSupported, "r"},
               {directory.File("missing.png"), status::Failed, "-"},
               {"", 0, "-"}};
  for (const auto& c : cases) {
    ASSERT_EQ(Set(red), 0u);
    EXPECT_EQ(Set(c.path), c.result) << c.path;
    EXPECT_EQ(Play(1), c.played) << c.path;
  }
  EXPECT_EQ(Set(red, {0, 0, 1 << 30, 1 << 30}), status::InvalidArgument);
  EXPECT_EQ(overlay.SetPicture(0, {}, red.c_str(), 255, {3}), status::InvalidArgument);
  EXPECT_EQ(overlay.SetPicture(0, {}, nullptr, 255, {}), 0u);
}

TEST_F(OverlayImage, FilesThatAreCutShortGiveAStatus) {
  std::vector<std::pair<std::string, std::string>> files = {
      {"a.gif", Gif(8, 8, {{{0, 0, 8, 8}, 0}, {{0, 0, 8, 8}, 1}})}};
  for (const char* name : {"a.bmp", "a.jpg", "a.png", "a.tif"})
    files.emplace_back(name, Contents(RgbaImage(64, 64, Noise).Save(directory.File(name), 24)));
  for (const auto& [name, whole] : files)
    for (size_t percent = 0; percent < 100; percent += 7) {
      // The last cut is at 98 percent, where the GIF of 429 bytes loses nine: the trailer, three
      // around the end code and five of pixels. So even then a frame is incomplete.
      EXPECT_EQ(Set(directory.Write(name, whole.substr(0, whole.size() * percent / 100))), status::Failed)
          << name << " " << percent;
      EXPECT_FALSE(overlay.HasActiveObjects(0));
    }
}

TEST_F(OverlayImage, FilesThatNeverEndAreNotRead) {
  for (const std::string extension : {".png", ".gif", ".ini"}) {
    // Opening a pipe that has no writer would block, /dev/zero has no end, and the sparse file
    // claims 8 GiB without taking that room on the disk.
    ASSERT_EQ(mkfifo(directory.File("pipe" + extension).c_str(), 0600), 0);
    std::filesystem::create_symlink("/dev/zero", directory.File("zeros" + extension));
    std::filesystem::resize_file(directory.Write("sparse" + extension, ""), 1ull << 33);
    for (const char* name : {"pipe", "zeros", "sparse"}) EXPECT_NE(Set(directory.File(name + extension)), 0u) << name;
  }
  EXPECT_EQ(Set(directory.Write("self.ini", "[OUTLINE]\nFILENAME.0=" + directory.File("self.ini"))), status::Failed);
}

TEST_F(OverlayImage, AbsurdSizesAreRefusedBeforeMemoryIsSpent) {
  std::string bmp = Contents(Square("a.bmp", Red)), jpeg = Contents(Square("a.jpg", Red));
  bmp.replace(18, 8, Word(20000) + Word(0) + Word(20000) + Word(0));
  // The height and width come five bytes after the start of the marker: two of the marker, two of
  // the length and one of the sample depth. The high byte is first, so 50 00 is 20480.
  jpeg.replace(jpeg.rfind("\xFF\xC0") + 5, 4, "\x50\0\x50\0"s);
  const std::string frame = "\nFILENAME.0=" + Square("frame.png", Red, 512);
  // Each file is small but claims much, such as a tile of 16384 x 16384 for a picture of 16 x 16,
  // or 1000 frames of one pixel on a screen of a million. 5000 frames of 512 x 512 at 3 bytes a
  // pixel make 3.9 GB.
  const std::pair<const char*, std::string> files[] = {
      {"a.bmp", bmp},
      {"a.jpg", jpeg},
      {"tiles.tif", Tiff(16, 16, {{322, 16384}, {323, 16384}, {324, 200}, {325, 100}})},
      {"samples.tif", Tiff(100, 100, {{273, 200}, {277, 30000}, {279, 100}})},
      {"screen.gif", Gif(30000, 30000, {{{0, 0, 1, 1}, 0}})},
      {"frame.gif", Gif(8, 8, {{{0, 0, 30000, 30000}, 0}})},
      {"frames.gif", Gif(1000, 1000, std::vector<GifFrame>(1000, {{0, 0, 1, 1}, 0}))},
      {"length.ini", "[OUTLINE]\nLENGTH=99999999999999999999999" + frame},
      {"memory.ini", "[OUTLINE]\nLENGTH=5000" + frame},
  };
  const long before = PeakKilobytes();
  for (const auto& [name, contents] : files)
    EXPECT_EQ(Set(directory.Write(name, contents)), status::NotSupported) << name;
  EXPECT_LT(PeakKilobytes() - before, 100'000);
}

TEST_F(OverlayImage, ThePackedNotesOfAPngAreNotUnpacked) {
  // The signature has 8 bytes and the header chunk 4 + 4 + 13 + 4 = 25, so the notes go right
  // behind them.
  constexpr size_t AfterHeader = 33;
  std::string png = Contents(Square("a.png", Red));
  // Unpacked, the 30 notes would take 210 MB, more than twice the growth allowed below.
  for (int i = 0; i < 30; ++i) png.insert(AfterHeader, PackedNote(std::to_string(i)));
  const long before = PeakKilobytes();
  EXPECT_EQ(Set(directory.Write("a.png", png)), 0u);
  EXPECT_LT(PeakKilobytes() - before, 100'000);
  EXPECT_EQ(Play(1), "r");
}

} // namespace
} // namespace orva::test
