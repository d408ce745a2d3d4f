/*
 * Draws short texts onto a canvas and judges them by the extent of what differs from it, by colors
 * at chosen points and, for styles and scripts, by a reference picture. ShowText gives each text a
 * blender of its own and blends one frame, so its results do not depend on earlier calls. Tests
 * that keep a blender do so to measure a text, to show several objects at once, or to see what a
 * call leaves behind for the next.
 */
#include "include/orva/overlay.h"
#include "tests/core/overlay/canvas.h"
#include "tests/support/library_log.h"
#include "tests/support/temporary_directory.h"

#include <climits>
#include <thread>

namespace orva::test {
namespace {

constexpr OverlayTextLook Outlined{.outlineColor = 0xFF000000, .outlineWidth = 3};

// An area without a size makes the box fit the text. The text must be accepted, so cases that
// expect a refusal call SetText themselves.
RgbFrame ShowText(const SignedRect& area, const OverlayText& text, const OverlayTextLook& look) {
  CAVAlphaBlender overlay;
  EXPECT_EQ(overlay.SetText(0, area, text, look, {}), 0u);
  return Blend(overlay, {color::Bgr24, 240, 80});
}

TEST(OverlayText, StylesAndScripts) {
  const struct {
    OverlayText text;
    OverlayTextLook look;
  } lines[] = {
      {{"Regular, 10 points: the quick brown fox", TestFont, ORVA_FONT_REGULAR, 10}, {}},
      {{"fjord, bold serif Åf", "DejaVu Serif", ORVA_FONT_BOLD, 16}, Outlined},
      {{"Underlined gypsy", TestFont, ORVA_FONT_UNDERLINE | ORVA_FONT_BOLD, 16}, {.textColor = 0xFFFFFF00}},
      {{"Struck out", TestFont, ORVA_FONT_STRIKEOUT, 16}, {.textColor = 0xFF000000, .backgroundColor = 0x80FFFFFF}},
      {{"שלום עולם 123", TestFont, 0, 16}, Outlined},
      {{"مرحبا بالعالم", TestFont, 0, 16}, Outlined},
      {{"日本語 中文 한국어", "WenQuanYi Micro Hei", 0, 16}, Outlined},
      {{"two lines,\ncentred", TestFont, 0, 12}, {.backgroundColor = 0xFF203060, .alignment = ORVA_TEXT_ALIGN_CENTER}},
  };
  CAVAlphaBlender overlay;
  for (int i = 0; const auto& line : lines) {
    EXPECT_EQ(overlay.SetText(i, {5, 3 + 28 * i}, line.text, line.look, {}), 0u);
    ++i;
  }
  EXPECT_TRUE(LooksLike(Blend(overlay, {color::Bgr24, 280, 244, Landscape}), "text", 12));
}

TEST(OverlayText, ItalicsLeanAndAreNotCutWhereTheyReachOut) {
  const OverlayText text{"ff", "DejaVu Serif", ORVA_FONT_ITALIC, 40};
  // The second box leaves 50 pixels free on the left and plenty on the right, so nothing is cut
  // there. Equal widths mean that the measured box cuts nothing either.
  const Extent tight = ExtentOf(ShowText({}, text, {})), larger = ExtentOf(ShowText({0, 0, 200}, text, {.textX = 50}));
  EXPECT_EQ(tight.width, larger.width);
  EXPECT_GT(tight.width, ExtentOf(ShowText({}, {"ff", "DejaVu Serif", ORVA_FONT_REGULAR, 40}, {})).width);
}

// The contours of the second font run the other way round.
TEST(OverlayText, ARuleCrossesTheLettersInOneEvenColor) {
  for (const char* font : {TestFont, "Cantarell"}) {
    const OverlayTextLook look{.textColor = 0x80FFFFFF};
    // Spaces have no ink, so the extent is that of the rule alone and gives the row to look at
    // below.
    const Extent rule = ExtentOf(ShowText({}, {"    ", font, ORVA_FONT_STRIKEOUT, 40}, look));
    const RgbFrame shown = ShowText({}, {"llll", font, ORVA_FONT_STRIKEOUT, 40}, look);
    ASSERT_GT(rule.width, 40) << font;
    // Half opaque white on a gray of 128 gives about 191. Where rule and letter overlap, painting
    // twice would give about 223, and contours that cancel each other would leave 128.
    for (int x = 1; x < 40; ++x) ASSERT_TRUE(Shows(shown, x, rule.top + 1, {191, 191, 191})) << font;
  }
}

TEST(OverlayText, TheBoxIsTheMeasuredTextAndItsOutlineUnlessGiven) {
  // The last letter lies beyond 16 bits and takes two units in UTF-16, so both widths agree only
  // if the pair is read as one letter.
  const OverlayText text{"Grüße 𝟙", TestFont, ORVA_FONT_BOLD, 18};
  uint32_t width = 0, height = 0, wideWidth = 0;
  const CAVAlphaBlender overlay;
  ASSERT_EQ(overlay.GetTextBoundary(text, &width, &height), 0u);
  EXPECT_EQ(height, 28u); // 18 points are 24 pixels, and the font's line is 1.164 of that
  EXPECT_EQ(overlay.GetTextBoundaryW({u"Grüße 𝟙", u"DejaVu Sans", ORVA_FONT_BOLD, 18}, &wideWidth, nullptr),
            status::Success);
  EXPECT_EQ(wideWidth, width);

  OverlayTextLook look{.backgroundColor = 0xFF000000};
  EXPECT_EQ(ExtentOf(ShowText({3, 4}, text, look)), (Extent{3, 4, int(width), 28}));
  EXPECT_EQ(ExtentOf(ShowText({3, 4, 200, -1}, text, look)), (Extent{3, 4, 200, 28}));
  look.outlineWidth = 3;
  // An outline of 3 adds 3 to the width and height as a whole, not on each side: 28 + 3 = 31.
  EXPECT_EQ(ExtentOf(ShowText({3, 4}, text, look)), (Extent{3, 4, int(width) + 3, 31}));
}

TEST(OverlayText, AlignsAndMovesInsideTheBox) {
  const struct {
    uint32_t alignment;
    // The middle of the H is expected 12 pixels from the edge it is aligned to: 12 on the left,
    // 200 - 12 = 188 on the right. textX is added to that, as in 188 - 20 = 168, and the unknown
    // alignment 9 acts as 0.
    int textX, middle;
  } cases[] = {{0, 0, 12}, {0, 30, 42}, {1, 0, 100}, {1, 10, 110}, {2, 0, 188}, {2, -20, 168}, {9, 0, 12}};
  for (const auto& c : cases) {
    const OverlayTextLook look{.textX = c.textX, .textY = 20, .alignment = c.alignment};
    const Extent ink = ExtentOf(ShowText({0, 0, 200, 80}, {"H", TestFont, 0, 24}, look));
    EXPECT_NEAR(ink.left + ink.width / 2, c.middle, 1) << c.alignment << " " << c.textX;
    EXPECT_NEAR(ink.top, 26, 1);
  }
  // Adding to such offsets could overflow. The text must be accepted and simply lie outside the
  // box.
  for (int far : {INT_MIN, 1 << 24, INT_MAX})
    EXPECT_EQ(ExtentOf(ShowText({}, {"H", TestFont, 0, 24}, {.textX = far, .textY = far})), Extent{});
}

TEST(OverlayText, EachLineIsAlignedWhicheverWayItIsWritten) {
  for (const char* text : {"a much longer line\nHH", "שלום עולם שלום עולם\nםם"})
    for (const auto& [alignment, middle] : {std::pair{0u, 12}, {1u, 100}, {2u, 188}}) {
      // 12 points are 16 pixels, and 16 * 1.164 is about 19. Moving the text up by this much
      // pushes the first line out of the box, so the extent is that of the second alone.
      constexpr int FirstLineHeight = 19;
      const OverlayTextLook look{.textY = -FirstLineHeight, .alignment = alignment};
      const Extent secondLine = ExtentOf(ShowText({0, 0, 200, 40}, {text, TestFont, 0, 12}, look));
      EXPECT_NEAR(secondLine.left + secondLine.width / 2, middle, 2) << text << " " << alignment;
    }
}

TEST(OverlayText, TransparencyScalesTextAndBackgroundButNotTheOutline) {
  const OverlayText block{"█", TestFont, 0, 24};
  // In order: text color, background, outline color, outline width, transparency, textX and textY.
  // The block begins at column 20, so column 18 is in the outline and 32 is in the letter.
  OverlayTextLook look{0xFFFF0000, 0, 0xFF0000FF, 8, 255, 20, 20};
  const RgbFrame opaque = ShowText({0, 0, 80, 80}, block, look);
  EXPECT_TRUE(Shows(opaque, 32, 38, {255, 0, 0}));
  EXPECT_TRUE(Shows(opaque, 18, 38, {255, 0, 0})); // the outline has its red in the low byte
  look.transparency = 128;
  const RgbFrame half = ShowText({0, 0, 80, 80}, block, look);
  EXPECT_TRUE(Shows(half, 32, 38, {191, 64, 64}));
  EXPECT_TRUE(Shows(half, 18, 38, {255, 0, 0}));
  look.outlineColor = 0xFF00FF00;
  // At transparency 128, red on gray gives 191, 64, 64. Any green in this point, close to the edge
  // of the letter, would come from an outline drawn beneath it.
  EXPECT_TRUE(Shows(ShowText({0, 0, 80, 80}, block, look), 22, 38, {191, 64, 64})) << "the outline shines through";
  look.backgroundColor = 0xFF0000FF;
  EXPECT_TRUE(Shows(ShowText({0, 0, 80, 80}, block, look), 70, 70, {64, 64, 191}));
}

TEST(OverlayText, EmojiKeepTheirColorsAndHaveNoOutline) {
  constexpr Color Yellow{254, 219, 44};
  for (const uint32_t outlineWidth : {0, 8}) {
    const OverlayTextLook look{.outlineColor = 0x80000000, .outlineWidth = outlineWidth, .textX = 10, .textY = 10};
    const RgbFrame shown = ShowText({0, 0, 120, 80}, {"😀", TestFont, 0, 36}, look);
    const Extent face = ExtentOf(shown);
    EXPECT_GT(face.width, 40);
    EXPECT_TRUE(Shows(shown, face.left + face.width / 2, face.top + face.height / 8, Yellow, 30)) << outlineWidth;
    EXPECT_TRUE(Shows(shown, face.left + 3, face.top + face.height / 2, Yellow, 60)) << outlineWidth;
    // Six faces do not fit into 100 pixels. The ink must run from the first face to the very edge
    // of the box, so the last one is cut and not left out.
    const RgbFrame cut = ShowText({0, 0, 100, 80}, {"😀😀😀😀😀😀", TestFont, 0, 36}, look);
    EXPECT_EQ(ExtentOf(cut), (Extent{face.left, face.top, 100 - face.left, face.height})) << "as much as the box holds";
  }
}

TEST(OverlayText, RefusalsKeepTheObjectAndNothingToShowHidesIt) {
  const OverlayText good{"Text", TestFont, 5, 12};
  const char* none = nullptr;
  const struct {
    const char* what;
    SignedRect area;
    OverlayText text;
    OverlayTextLook look;
    uint32_t stage, result;
    // A refused call leaves the good text on the screen. A text with nothing to show succeeds and
    // hides it, while an unknown font or invalid bytes still give something visible.
    bool isShown;
  } cases[] = {
      {"style", {}, {"Text", TestFont, 9, 12}, {}, 0, status::InvalidArgument, true},
      {"stage", {}, good, {}, 3, status::InvalidArgument, true},
      {"outline",
       {0, 0, 9, 9},
       good,
       {.outlineColor = 0x80000000, .outlineWidth = UINT_MAX},
       0,
       status::InvalidArgument,
       true},
      {"box", {0, 0, 30000, 30000}, good, {}, 0, status::End, true},
      {"size", {}, {"A very large text", TestFont, 0, UINT_MAX}, {}, 0, status::End, true},
      {"unknown font", {}, {"Text", "No Such Font", 0, 12}, {}, 0, 0, true},
      {"invalid bytes", {}, {"\xFF\xC3(", "\xFE", 0, 12}, {}, 0, 0, true},
      {"empty", {0, 0, 9, 9}, {"", TestFont, 0, 12}, {.backgroundColor = 0xFF000000}, 0, 0, false},
      {"null", {}, {none, none, 0, 12}, {}, 0, 0, false},
      {"no size", {}, {"Text", TestFont, 0, 0}, {}, 0, 0, false},
      {"transparent", {}, good, {.transparency = 0}, 0, 0, false},
  };
  CAVAlphaBlender overlay;
  for (const auto& c : cases) {
    ASSERT_EQ(overlay.SetText(0, {}, good, {}, {}), 0u);
    ASSERT_NE(ExtentOf(Blend(overlay)), Extent{}) << "before " << c.what;
    EXPECT_EQ(overlay.SetText(0, c.area, c.text, c.look, {c.stage}), c.result) << c.what;
    EXPECT_EQ(ExtentOf(Blend(overlay)) != Extent{}, c.isShown) << c.what;
  }
}

TEST(OverlayText, WithoutFontsItFailsAndTheLogSaysWhy) {
  GTEST_FLAG_SET(death_test_style,
                 "threadsafe"); // A process reads the list of fonts once, so this needs one of its own.
  const TemporaryDirectory directory;
  // A configuration that names no directory leaves no font to be found. The variable has to be set
  // before the library first asks for fonts.
  directory.Write("fonts.conf", "<fontconfig></fontconfig>");
  setenv("FONTCONFIG_FILE", directory.File("fonts.conf").c_str(), 1);
  const auto showAndExit = [] {
    const LibraryLog log;
    CAVAlphaBlender overlay;
    const bool hasFailed = overlay.SetText(0, {}, {"Text", TestFont, 0, 12}, {}, {}) == status::End;
    const bool hasBox = overlay.SetText(0, {0, 0, 9, 9}, {" ", TestFont, 0, 12}, {}, {}) == status::Success;
    // The parent sees only the exit code, so all conditions go into it. Without fonts a text that
    // has to be measured fails, but a blank one in a given box succeeds.
    std::_Exit(hasFailed && hasBox && log.Has("no font is installed") ? 0 : 1);
  };
  EXPECT_EXIT(showAndExit(), testing::ExitedWithCode(0), "");
  unsetenv("FONTCONFIG_FILE");
}

TEST(OverlayText, AnUnchangedTextTakesItsNewPlaceAlsoAfterSomethingElse) {
  CAVAlphaBlender overlay;
  const auto show = [&](int x) {
    EXPECT_EQ(overlay.SetText(0, {x, 1, 20, 10}, {".", TestFont, 0, 8}, {.backgroundColor = 0xFF000000}, {}),
              status::Success);
    return ExtentOf(Blend(overlay));
  };
  EXPECT_EQ(show(2), (Extent{2, 1, 20, 10}));
  EXPECT_EQ(show(9), (Extent{9, 1, 20, 10}));
  // The picture takes the place of the text on object 0. The next call repeats the last text and
  // place exactly, and must still bring the text back instead of being skipped as unchanged.
  EXPECT_EQ(overlay.SetBuffer(0, {.target = {}, .source = Logo(40).Source()}, {}), status::Success);
  EXPECT_EQ(show(9), (Extent{9, 1, 20, 10}));
}

TEST(OverlayText, ThreadsRenderSideBySide) {
  const auto run = [](const char* font) {
    for (uint32_t size = 10; size < 30; ++size) {
      // The remainder runs through the styles 0 to 3 as the size grows. Each text is drawn twice
      // and compared with itself, so disturbance by another thread shows as a difference.
      const OverlayText text{"Side by side", font, size % 4, size};
      EXPECT_TRUE(ShowText({}, text, Outlined).pixels == ShowText({}, text, Outlined).pixels);
    }
  };
  const std::jthread first(run, TestFont), second(run, TestFont), third(run, "DejaVu Serif");
}

} // namespace
} // namespace orva::test
