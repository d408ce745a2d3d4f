/*
 * Checks how names of recordings are read and made: the container that an ending selects, the time
 * placeholders and where they begin, the number put before the extension, and the cut that keeps a
 * name within the length a file may have. Two of the tests need real folders or files, the rest
 * compare strings.
 */
#include "core/record/file_name.h"
#include "engine/containers/container.h"
#include "platform/staged_file.h"
#include "tests/support/temporary_directory.h"

#include <gtest/gtest.h>

namespace orva {
namespace {

TEST(FileName, ContainerFollowsFromTheExtension) {
  struct Case {
    const char* name;
    bool known;
    Container container;
  };
  const Case cases[] = {
      {"rec.mp4", true, Container::Mp4}, {"REC.MP4", true, Container::Mp4},  {"recmp4", true, Container::Mp4},
      {"x.fmp4", true, Container::Mp4},  {"mp4", false, Container::Avi},     {"out", false, Container::Avi},
      {"a.ts_w", true, Container::Ts},   {"a.TS+", true, Container::Ts},     {"live.m3u8", true, Container::M3u8},
      {"s.mp3", true, Container::Mp3},   {"film.mov", true, Container::Mov}, {"", false, Container::Avi},
  };
  for (const Case& c : cases) {
    // No case expects Dcm, so this start value shows that Avi is stored even when the result is
    // false.
    Container container = Container::Dcm;
    EXPECT_EQ(FindContainer(c.name, &container), c.known) << c.name;
    EXPECT_EQ(container, c.container) << c.name;
  }
}

TEST(FileName, ExpandsOnlyItsOwnPlaceholders) {
  const platform::LocalTime time = {2024, 3, 5, 10, 20, 30, 7};
  // %h stays because the sign is $ here, and $x because x is no placeholder; $i writes the 7 with
  // three digits.
  EXPECT_EQ(ExpandTime("clip_$Y$M$D_$h$m$s$i_%h$x$.ts", '$', time), "clip_20240305_102030007_%h$x$.ts");
  EXPECT_EQ(ExpandTime("clip_%h%m%s.mp4", '%', time), "clip_102030.mp4");
}

TEST(FileName, HasTimesBehindTheFoldersThatExistAsTheyAreWritten) {
  const test::TemporaryDirectory directory;
  std::filesystem::create_directories(directory.File("Ke$ha/100%ige"));
  for (const auto& [path, times] : {std::pair("$M-$D/$h.ts", "$M-$D/$h.ts"),
                                    {"Ke$ha/$M-$D/$h.ts", "$M-$D/$h.ts"},
                                    {"Ke$ha/100%ige/%m.ts", "%m.ts"}}) {
    EXPECT_EQ(std::string(path).substr(FindTimes(path, directory.Path())), times);
    // The same folders in an absolute path: the position then counts the directory's prefix too,
    // which is subtracted.
    EXPECT_EQ(std::string(path).substr(FindTimes(directory.File(path)) - directory.File("").size()), times);
  }
}

TEST(FileName, NumbersGoInFrontOfTheExtension) {
  EXPECT_EQ(NumberedName("/a.b/rec.mp4", 2), "/a.b/rec.2.mp4");
  EXPECT_EQ(NumberedName("/a.b/rec", 1), "/a.b/rec.1");
}

TEST(FileName, StaysShortEnoughForAFile) {
  const std::string letters(250, 'x'), umlauts = std::string(1, 'x') + [] {
    std::string text;
    for (int count = 0; count < 125; ++count) text += "\u00fc";
    return text;
  }();
  // 248 letters and the 7 bytes of .12.mp4 make 255, the longest file name on common Linux file
  // systems. The umlauts take two bytes each, so the cut at 249 = 1 + 124 * 2 falls between
  // characters.
  EXPECT_EQ(NumberedName("/a/" + letters + ".mp4", 12), "/a/" + letters.substr(0, 248) + ".12.mp4");
  EXPECT_EQ(NumberedName(umlauts + ".mp4", 1), umlauts.substr(0, 249) + ".1.mp4");

  const test::TemporaryDirectory directory;
  platform::StagedFile staged;
  ASSERT_TRUE(staged.Create(directory.File(umlauts + ".mp4")));
  const std::string name = directory.Names().at(0);
  EXPECT_EQ(name.substr(0, name.find('.')), umlauts.substr(0, 199)) << "whole characters";
}

} // namespace
} // namespace orva
