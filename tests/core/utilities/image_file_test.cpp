/*
 * Takes snapshots of a generated frame, reads the written files back and compares picture, size
 * and bytes with what went in. Snap turns an Order into one exported call and Look decodes the
 * resulting file from the same temporary directory, so the name links the two. The completion
 * callback collects file names in done, which lives as long as one test. Loading is tested on
 * files that the snapshots themselves produced.
 */
#include "engine/api/color_space.h"
#include "include/orva/utilities.h"
#include "tests/support/media_file.h"
#include "tests/support/temporary_directory.h"

#include <gtest/gtest.h>

namespace orva::test {
namespace {

class ImageFile : public testing::Test {
 protected:
  static constexpr uint32_t Width = 192, Height = 96, Number = 0xA53C;
  // Tests fill this by position as well as by name, so the field order matters: {colorSpace, 131,
  // 41, 61, 55} is a crop. A crop of zeros takes the whole frame, and null pointers ask for no
  // copy in memory.
  struct Order {
    uint32_t colorSpace = color::Yv12;
    uint32_t cropX = 0, cropY = 0, cropWidth = 0, cropHeight = 0, width = 0, height = 0, quality = 80;
    uint8_t* buffer = nullptr;
    uint32_t* size = nullptr;
    uint32_t pitch = 0;
  };

  uint32_t Snap(const std::string& name, const Order& o) {
    // A refused color space may have no layout to paint with, so the frame is then painted as Yv12
    // while the call still gets the refused code.
    const auto frame = NumberedFrame(FindColorSpace(o.colorSpace) ? o.colorSpace : color::Yv12, Width, Height, Number);
    const auto tell = [](void*, const char* fileName, void* user) {
      static_cast<ImageFile*>(user)->done.push_back(fileName ? fileName : "");
    };
    const std::string path = directory.File(name);
    // An empty name means no file at all, only the buffer if there is one.
    const char* fileName = name.empty() ? nullptr : path.c_str();
    // Only bmp names take the BMP call, which has no quality; the other types go through the JPG
    // call and are told apart by their extension.
    if (name.ends_with("bmp"))
      return ORVA_SNAPSHOT_BUFFER_TO_BMP_EX(fileName, o.colorSpace, frame.data(), Width, Height, o.pitch, o.cropX,
                                            o.cropY, o.cropWidth, o.cropHeight, o.width, o.height, 0, 0, o.buffer,
                                            o.size, tell, this);
    return ORVA_SNAPSHOT_BUFFER_TO_JPG_EX(fileName, o.colorSpace, frame.data(), Width, Height, o.pitch, o.cropX,
                                          o.cropY, o.cropWidth, o.cropHeight, o.width, o.height, o.quality, 0, 0,
                                          o.buffer, o.size, tell, this);
  }
  VideoTrack Look(const std::string& name) {
    const MediaFile file = ReadMediaFile(directory.File(name));
    EXPECT_EQ(file.errors, std::vector<std::string>{});
    return file.video.empty() ? VideoTrack{} : file.video[0];
  }

  const TemporaryDirectory directory;
  std::vector<std::string> done;
};

TEST_F(ImageFile, EveryTypeShowsTheFrameUprightInItsColors) {
  // The extension decides, in either case of letters: jpg.PNG has to become a PNG although its
  // name begins like another type.
  const std::pair<std::string, std::string> types[] = {
      {"a.bmp", "bmp"}, {"a.jpg", "mjpeg"}, {"jpg.PNG", "png"}, {"a.webp", "webp"}, {"dcm.jpeg", "mjpeg"}};
  for (const auto& [name, codec] : types) {
    for (const uint32_t colorSpace : {color::Yv12, color::Yuy2, color::Bgr24, color::Bgra32, color::P010}) {
      SCOPED_TRACE(name + " from " + FindColorSpace(colorSpace)->name);
      ASSERT_EQ(Snap(name, {colorSpace}), 0u);
      const VideoTrack image = Look(name);
      EXPECT_EQ(image.codec, codec);
      EXPECT_EQ(image.Numbers(), std::vector<int>{Number});
      EXPECT_TRUE(HasBars(image.first, 8));
      // Emptying the list each time shows that a snapshot reports its file exactly once.
      EXPECT_EQ(std::exchange(done, {}), std::vector{directory.File(name)});
    }
  }
}

TEST_F(ImageFile, CropsFromTheTopLeftAndScalesToAnySize) {
  for (const uint32_t colorSpace : {color::Yv12, color::Bgr24}) {
    for (const char* name : {"a.bmp", "a.jpg"}) {
      // The crop ends exactly on the last column and row, 131 + 61 = 192 and 41 + 55 = 96, so a
      // limit that is off by one would refuse it.
      ASSERT_EQ(Snap(name, {colorSpace, 131, 41, 61, 55}), 0u);
      const RgbFrame blue = Look(name).first;
      ASSERT_EQ(std::pair(blue.width, blue.height), std::pair(61, 55));
      for (const Color& corner : {blue.At(0, 0), blue.At(60, 54)})
        EXPECT_TRUE(IsNear(corner, BarColors[2]))
            << name << ": " << corner.red << " " << corner.green << " " << corner.blue;
      ASSERT_EQ(Snap(name, {.colorSpace = colorSpace, .width = 301, .height = 77}), 0u);
      EXPECT_EQ(Look(name).width, 301);
      EXPECT_EQ(Look(name).Numbers(), std::vector<int>{Number});
      // With the height alone, the width follows from the shape of the frame: 48 rows of a 192 by
      // 96 frame make 96 columns.
      ASSERT_EQ(Snap(name, {.colorSpace = colorSpace, .height = Height / 2}), 0u);
      EXPECT_EQ(Look(name).width, int(Width / 2));
    }
  }
  constexpr uint32_t X = 3, Y = 5, PartWidth = 101, PartHeight = 51; // the corner lies between chroma samples
  ASSERT_EQ(Snap("whole.bmp", {}), 0u);
  ASSERT_EQ(Snap("part.bmp", {color::Yv12, X, Y, PartWidth, PartHeight}), 0u);
  const RgbFrame whole = Look("whole.bmp").first, part = Look("part.bmp").first;
  for (int x = 0; x < int(PartWidth); ++x)
    EXPECT_TRUE(IsNear(part.At(x, x / 2), whole.At(int(X) + x, int(Y) + x / 2))) << x;
}

TEST_F(ImageFile, TheBufferGetsTheSameBytesAndNeverMoreThanItsCapacity) {
  std::vector<uint8_t> buffer(Width * Height * 4);
  uint32_t size = uint32_t(buffer.size());
  ASSERT_EQ(Snap("a.jpg", {.buffer = buffer.data(), .size = &size}), 0u);
  buffer.resize(size);
  EXPECT_EQ(buffer, ReadFile(directory.File("a.jpg")));

  // size is lowered along with the vector, so the capacity is one byte short; the call answers 10
  // and puts the needed size back into it.
  std::vector<uint8_t> small(--size);
  EXPECT_EQ(Snap("", {.buffer = small.data(), .size = &size}), 10u);
  EXPECT_EQ(size, buffer.size());
  // size now holds the need and not the capacity, so it has to be set again.
  size = uint32_t(small.size());
  EXPECT_EQ(Snap("", {.quality = 10, .buffer = small.data(), .size = &size}), 0u);
  EXPECT_LT(size, small.size());
}

TEST_F(ImageFile, AFailedSnapshotSaysSoAndLeavesNoFile) {
  EXPECT_EQ(Snap("missing/a.jpg", {}), 1u);
  // Among these, 100 + 100 passes the width of 192, and ~0u + 10 would wrap round to 9 and look
  // valid if it were added in 32 bits.
  const Order refused[] = {{color::Mjpg},
                           {color::Yv12, 100, 0, 100, 10},
                           {color::Yv12, 0, ~0u, 10, 10},
                           {.width = 30000, .height = 30000},
                           {.width = 30000},
                           {.quality = 101}};
  for (const Order& order : refused) EXPECT_EQ(Snap("a.jpg", order), 5u);
  EXPECT_EQ(Snap("", {}), 5u);
  EXPECT_TRUE(directory.Names().empty() && done.empty());
}

TEST_F(ImageFile, LoadsWhatASnapshotWroteAndTellsTheSizeFirst) {
  uint32_t colorSpace = 9, size = 0, width = 0, height = 0, pitch = 0;
  const auto load = [&](const std::string& path, uint8_t* buffer) {
    return ORVA_LOAD_PICTURE_BUFFER(path.c_str(), &colorSpace, buffer, &size, &width, &height, &pitch);
  };
  const auto frame = NumberedFrame(color::Bgr24, Width, Height, Number);
  for (const char* name : {"a.bmp", "a.png", "a.tiff"}) {
    ASSERT_EQ(Snap(name, {color::Bgr24}), 0u);
    ASSERT_EQ(load(directory.File(name), nullptr), 10u);
    // The vector gets the full size before size drops by one, so the next call must refuse with 10
    // and restore it for the last one.
    std::vector<uint8_t> buffer(size--);
    ASSERT_EQ(load(directory.File(name), buffer.data()), 10u);
    ASSERT_EQ(load(directory.File(name), buffer.data()), 0u);
    EXPECT_EQ(std::tuple(colorSpace, width, height, pitch), std::tuple(color::Bgr24, Width, Height, 3 * Width));
    EXPECT_EQ(buffer, frame) << name;
  }
  EXPECT_EQ(load("", nullptr), 1u);
  EXPECT_EQ(load(directory.Write("a.gif", "GIF89a"), nullptr), 6u);
  EXPECT_EQ(load(directory.Write("cut.png", "\x89PNG\r\n"), nullptr), 1u);
  EXPECT_EQ(ORVA_LOAD_PICTURE_BUFFER("a.png", &colorSpace, nullptr, nullptr, &width, &height, &pitch), 5u);
}

TEST_F(ImageFile, APitchOfAFrameWithoutPaddingHasNoEffect) {
  for (const uint32_t colorSpace : {color::Yv12, color::Bgr24}) {
    ASSERT_EQ(Snap("plain.bmp", {.colorSpace = colorSpace}), 0u);
    // The rows really lie 192 bytes apart in Yv12 and 576 in Bgr24; a pitch taken at its word
    // would skew the picture or read beyond the frame.
    for (const uint32_t pitch : {Width, Width * 3 / 2, Width * 3, Width * 4, ~0u}) {
      ASSERT_EQ(Snap("a.bmp", {.colorSpace = colorSpace, .pitch = pitch}), 0u);
      EXPECT_EQ(Look("a.bmp").first.pixels, Look("plain.bmp").first.pixels) << pitch;
    }
  }
}

TEST_F(ImageFile, APhotoOfAnyWidthIsSavedAsItWasLoaded) {
  // Rows of 189 to 192 pixels take 567, 570, 573 and 576 bytes, which covers each remainder of a
  // division by four and so each amount of padding to that boundary.
  for (uint32_t cropWidth = 189; cropWidth <= 192; ++cropWidth) {
    ASSERT_EQ(Snap("photo.png", {.colorSpace = color::Bgr24, .cropWidth = cropWidth, .cropHeight = Height}), 0u);
    uint32_t colorSpace = 0, size = 4 * Width * Height, width = 0, height = 0, pitch = 0;
    std::vector<uint8_t> photo(size);
    ASSERT_EQ(ORVA_LOAD_PICTURE_BUFFER(directory.File("photo.png").c_str(), &colorSpace, photo.data(), &size, &width,
                                       &height, &pitch),
              0u);
    ASSERT_EQ(
        ORVA_SNAPSHOT_BUFFER_TO_JPG_EX(directory.File("copy.png").c_str(), colorSpace, photo.data(), width, height,
                                       pitch, 0, 0, 0, 0, 0, 0, 80, 0, 0, nullptr, nullptr, nullptr, nullptr),
        0u);
    EXPECT_EQ(Look("copy.png").first.pixels, Look("photo.png").first.pixels) << cropWidth;
  }
}

} // namespace
} // namespace orva::test
