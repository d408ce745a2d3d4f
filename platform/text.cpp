#include "platform/text.h"

#include "platform/free_with.h"
#include "platform/headroom.h"
#include "platform/program.h"
#include "platform/utf8.h"

#include <algorithm>
#include <cmath>
#include <hb-ot.h>
#include <memory>
#include <mutex>
#include <pango/pangocairo.h>
#include <set>
#include <span>
#include <utility>
#include <vector>

namespace orva::platform {
namespace {

constexpr double DotsPerInch = 96;
constexpr uint32_t MaxPoints = 4096;
constexpr size_t MaxTextBytes = 16384; // more than any box shows
// These look for the fonts of a text. Fontconfig never looks again where it couldn't open a file.
constexpr size_t PangoThreads = 8, PangoFiles = 16;

using Surface = std::unique_ptr<cairo_surface_t, FreeWith<cairo_surface_destroy>>;
using Cairo = std::unique_ptr<cairo_t, FreeWith<cairo_destroy>>;
using Context = std::unique_ptr<PangoContext, FreeWith<g_object_unref>>;
using Layout = std::unique_ptr<PangoLayout, FreeWith<g_object_unref>>;
using Lines = std::unique_ptr<PangoLayoutIter, FreeWith<pango_layout_iter_free>>;
using Font = std::unique_ptr<PangoFontDescription, FreeWith<pango_font_description_free>>;
using Metrics = std::unique_ptr<PangoFontMetrics, FreeWith<pango_font_metrics_unref>>;
using Pattern = std::unique_ptr<cairo_pattern_t, FreeWith<cairo_pattern_destroy>>;
using Path = std::unique_ptr<cairo_path_t, FreeWith<cairo_path_destroy>>;
using ScaledFont = std::unique_ptr<cairo_scaled_font_t, FreeWith<cairo_scaled_font_destroy>>;
using Blob = std::unique_ptr<hb_blob_t, FreeWith<hb_blob_destroy>>;

std::string CutText(const std::string& text) {
  std::string valid = Utf8(Utf16(text));
  valid.resize(CutBetweenCharacters(valid, MaxTextBytes).size());
  return valid;
}

// Pango would build and cache a list of fonts for every thread of the host that draws a text. One list serves them all.
std::mutex fontsMutex;
PangoFontMap* Fonts() {
  static PangoFontMap* const fonts = pango_cairo_font_map_new(); // never freed: Pango's own threads may still use it
  return fonts;
}

// Pango looks for fonts on threads of its own, and ends the process without them. It needs some for every new font, and
// for the first letters of another script. What it has found it remembers, so a running clock costs no thread.
void RequireRoomForSearch(const TextLine& line) {
  constexpr size_t MostFonts = 16; // It remembers more than these.
  struct Shown {
    TextLine font; // without a text
    std::set<gunichar> letters;
  };
  static std::vector<Shown> shown;
  TextLine font = line;
  font.text.clear();
  std::set<gunichar> letters;
  const std::string text = CutText(line.text);
  for (const char* at = text.c_str(); *at; at = g_utf8_next_char(at)) letters.insert(g_utf8_get_char(at));

  const auto known = std::ranges::find(shown, font, &Shown::font);
  if (known != shown.end() && std::ranges::includes(known->letters, letters)) return;
  RequireRoomFor(PangoThreads, PangoFiles);
  if (known != shown.end()) return known->letters.merge(letters);
  if (shown.size() == MostFonts) shown.clear();
  shown.push_back({std::move(font), std::move(letters)});
}

// Glyph outlines have no hinting, so a text measures the same as it draws, at every place in the box.
Context MakeContext() {
  Context context(pango_font_map_create_context(Fonts()));
  pango_context_set_round_glyph_positions(context.get(), false);
  pango_cairo_context_set_resolution(context.get(), DotsPerInch);
  cairo_font_options_t* options = cairo_font_options_create();
  cairo_font_options_set_antialias(options, CAIRO_ANTIALIAS_GRAY);
  cairo_font_options_set_hint_style(options, CAIRO_HINT_STYLE_NONE);
  cairo_font_options_set_hint_metrics(options, CAIRO_HINT_METRICS_OFF);
  pango_cairo_context_set_font_options(context.get(), options);
  cairo_font_options_destroy(options);
  return context;
}

Layout MakeLayout(const TextLine& line) {
  RequireRoomForSearch(line);
  const Context context = MakeContext();
  Layout layout(pango_layout_new(context.get()));
  const Font font(pango_font_description_new());
  const std::string families = CutText(line.fontName) + (line.fontName.empty() ? "Sans" : ",Sans");
  pango_font_description_set_family(font.get(), families.c_str());
  pango_font_description_set_size(font.get(), int(std::min(line.points, MaxPoints)) * PANGO_SCALE);
  pango_font_description_set_weight(font.get(), line.isBold ? PANGO_WEIGHT_BOLD : PANGO_WEIGHT_NORMAL);
  pango_font_description_set_style(font.get(), line.isItalic ? PANGO_STYLE_ITALIC : PANGO_STYLE_NORMAL);
  pango_layout_set_font_description(layout.get(), font.get());

  const std::string text = CutText(line.text);
  pango_layout_set_text(layout.get(), text.data(), int(text.size()));
  return layout;
}

struct Bounds {
  double left, top, right, bottom;
};

double Pixels(int pangoUnits) { return double(pangoUnits) / PANGO_SCALE; }

// Returns the box that the font gives a text, widened where letters reach beyond it.
Bounds Enclose(const PangoRectangle& ink, const PangoRectangle& logical) {
  return {Pixels(std::min(ink.x, logical.x)), Pixels(std::min(ink.y, logical.y)),
          std::max(Pixels(ink.x) + Pixels(ink.width), Pixels(logical.x) + Pixels(logical.width)),
          std::max(Pixels(ink.y) + Pixels(ink.height), Pixels(logical.y) + Pixels(logical.height))};
}

Bounds MeasureLayout(PangoLayout* layout) {
  PangoRectangle ink, logical;
  pango_layout_get_extents(layout, &ink, &logical);
  return Enclose(ink, logical);
}

// Measures a line from the start of its baseline.
Bounds MeasureLine(PangoLayoutLine* line) {
  PangoRectangle ink, logical;
  pango_layout_line_get_extents(line, &ink, &logical);
  return Enclose(ink, logical);
}

// Pango's sums wrap around for texts of millions of pixels, and may come out below 0.
uint32_t WholePixels(double length) { return uint32_t(std::ceil(std::abs(length))); }

void SetColor(cairo_t* canvas, const Color& color) {
  cairo_set_source_rgba(canvas, color.red / 255.0, color.green / 255.0, color.blue / 255.0, color.alpha / 255.0);
}

// A text that starts at the very edge of the box moves in so far that its outline isn't cut.
double Inset(double distance, const TextBox& box) {
  return distance >= 0 ? std::max(distance, box.outlineWidth / 2.0) : distance;
}

double LeftOfText(const TextBox& box, double textWidth) {
  switch (box.alignment) {
    case TextAlignment::Center:
      return double(box.textX) + box.width / 2 - textWidth / 2;
    case TextAlignment::Far:
      return box.width - Inset(-double(box.textX), box) - textWidth;
    default:
      return Inset(box.textX, box);
  }
}

// A rule is an underline or a strikeout, in whole pixels from the baseline down.
struct Rule {
  double top, thickness;
};

std::vector<Rule> RulesOf(const TextLine& text, PangoLayout* layout) {
  if (!text.isUnderlined && !text.isStruckOut) return {};
  const Metrics metrics(
      pango_context_get_metrics(pango_layout_get_context(layout), pango_layout_get_font_description(layout), nullptr));
  const auto rule = [&](auto heightOf, auto thicknessOf) {
    return Rule{-std::round(Pixels(heightOf(metrics.get()))),
                std::max(std::round(Pixels(thicknessOf(metrics.get()))), 1.0)};
  };
  std::vector<Rule> rules;
  if (text.isUnderlined)
    rules.push_back(rule(pango_font_metrics_get_underline_position, pango_font_metrics_get_underline_thickness));
  if (text.isStruckOut)
    rules.push_back(
        rule(pango_font_metrics_get_strikethrough_position, pango_font_metrics_get_strikethrough_thickness));
  return rules;
}

// These are glyphs with colors of their own, such as emoji.
struct ColorGlyphs {
  ScaledFont font;
  std::vector<cairo_glyph_t> glyphs;
};

// The rules stay apart from the letters: fonts differ in which way round their contours run, and in one path a rule
// would cut holes into the letters of some.
struct Shapes {
  Path letters;
  std::vector<cairo_rectangle_t> rules;
  std::vector<ColorGlyphs> colorGlyphs;
  char32_t letterWithoutFont = 0;
};

bool HasColors(hb_font_t* font, hb_codepoint_t glyph) {
  return hb_ot_color_glyph_get_layers(hb_font_get_face(font), glyph, 0, nullptr, nullptr) ||
         hb_blob_get_length(Blob(hb_ot_color_glyph_reference_png(font, glyph)).get());
}

// Cairo would trace the image of such a glyph pixel by pixel: that takes seconds, and gigabytes with an outline. So
// they leave the line here, and are drawn as they are.
void TakeColorGlyphs(PangoLayoutLine* line, double x, double baseline, const TextBox& box, Shapes& shapes) {
  for (const GSList* at = line->runs; at; at = at->next) {
    const PangoGlyphItem& run = *static_cast<const PangoGlyphItem*>(at->data);
    PangoFont* font = run.item->analysis.font;
    ColorGlyphs found;
    for (PangoGlyphInfo& glyph : std::span(run.glyphs->glyphs, size_t(run.glyphs->num_glyphs))) {
      const PangoGlyphGeometry& place = glyph.geometry;
      if (glyph.glyph & PANGO_GLYPH_UNKNOWN_FLAG) {
        shapes.letterWithoutFont = glyph.glyph & ~PANGO_GLYPH_UNKNOWN_FLAG;
      } else if (glyph.glyph != PANGO_GLYPH_EMPTY && HasColors(pango_font_get_hb_font(font), glyph.glyph)) {
        const double left = x + Pixels(place.x_offset), reach = 2 * Pixels(place.width);
        if (left > -reach && left < box.width + reach)
          found.glyphs.push_back({glyph.glyph, left, baseline + Pixels(place.y_offset)});
        glyph.glyph = PANGO_GLYPH_EMPTY;
      }
      x += Pixels(place.width);
    }
    if (found.glyphs.empty()) continue;
    found.font.reset(cairo_scaled_font_reference(pango_cairo_font_get_scaled_font(PANGO_CAIRO_FONT(font))));
    shapes.colorGlyphs.push_back(std::move(found));
  }
}

// The letters are also left as the canvas's path. Each line is aligned here, since Pango would exchange left and right
// for right-to-left text.
Shapes TraceText(cairo_t* canvas, const TextLine& text, const TextBox& box) {
  const std::lock_guard lock(fontsMutex);
  const Layout layout = MakeLayout(text);
  const std::vector<Rule> rules = RulesOf(text, layout.get());
  const double top = Inset(box.textY, box) - MeasureLayout(layout.get()).top;
  const Lines lines(pango_layout_get_iter(layout.get()));
  Shapes shapes;
  do {
    PangoLayoutLine* line = pango_layout_iter_get_line(lines.get());
    const Bounds bounds = MeasureLine(line);
    const double width = bounds.right - bounds.left, left = LeftOfText(box, width);
    // The baseline lies between two rows of pixels, which keeps small letters sharp.
    const double baseline = std::round(top + Pixels(pango_layout_iter_get_baseline(lines.get())));
    // Cairo's coordinates wrap around far outside the box.
    if (left > box.width || left + width < 0 || baseline + bounds.top > box.height || baseline + bounds.bottom < 0)
      continue;
    TakeColorGlyphs(line, left - bounds.left, baseline, box, shapes);
    cairo_move_to(canvas, left - bounds.left, baseline);
    pango_cairo_layout_line_path(canvas, line);
    for (const Rule& rule : rules)
      if (width > 0) shapes.rules.push_back({left, baseline + rule.top, width, rule.thickness});
  } while (pango_layout_iter_next_line(lines.get()));
  shapes.letters.reset(cairo_copy_path(canvas));
  return shapes;
}

void AddRules(cairo_t* canvas, const Shapes& shapes) {
  for (const cairo_rectangle_t& rule : shapes.rules) cairo_rectangle(canvas, rule.x, rule.y, rule.width, rule.height);
}

void DrawColorGlyphs(cairo_t* canvas, const Shapes& shapes, uint8_t alpha) {
  if (shapes.colorGlyphs.empty()) return;
  cairo_push_group(canvas);
  cairo_set_source_rgb(canvas, 0, 0, 0);
  for (const ColorGlyphs& each : shapes.colorGlyphs) {
    cairo_set_scaled_font(canvas, each.font.get());
    // Cairo draws none of several when one lies outside the box.
    for (const cairo_glyph_t& glyph : each.glyphs) cairo_show_glyphs(canvas, &glyph, 1);
  }
  cairo_pop_group_to_source(canvas);
  cairo_paint_with_alpha(canvas, alpha / 255.0);
}

// Sets the color that a translucent one shows on top of another.
void SetColorOver(cairo_t* canvas, const Color& top, const Color& bottom) {
  const double share = top.alpha / 255.0, rest = (1 - share) * bottom.alpha / 255.0, alpha = share + rest;
  if (!alpha) return SetColor(canvas, {});
  const auto mix = [&](uint8_t above, uint8_t below) { return (above * share + below * rest) / alpha / 255; };
  cairo_set_source_rgba(canvas, mix(top.red, bottom.red), mix(top.green, bottom.green), mix(top.blue, bottom.blue),
                        alpha);
}

// Letters and rules become one mask, or a translucent color would be denser where they cross.
void FillText(cairo_t* canvas, const Shapes& shapes, const TextBox& box) {
  cairo_new_path(canvas);
  cairo_push_group_with_content(canvas, CAIRO_CONTENT_ALPHA);
  cairo_set_source_rgb(canvas, 0, 0, 0);
  cairo_append_path(canvas, shapes.letters.get());
  cairo_fill(canvas);
  AddRules(canvas, shapes);
  cairo_fill(canvas);
  const Pattern mask(cairo_pop_group(canvas));
  // The inner half of the outline lies under the letters. It must not show through them while a text fades.
  if (box.outlineWidth) {
    SetColorOver(canvas, box.text, box.background);
    cairo_set_operator(canvas, CAIRO_OPERATOR_SOURCE);
  } else {
    SetColor(canvas, box.text);
  }
  cairo_mask(canvas, mask.get());
}

void StrokeOutline(cairo_t* canvas, const TextBox& box) {
  if (!box.outlineWidth || !box.outline.alpha) return;
  SetColor(canvas, box.outline);
  cairo_set_line_join(canvas, CAIRO_LINE_JOIN_ROUND);
  // Each pixel of width has a stroke, so that a translucent outline grows denser towards the letters. Of an opaque one
  // only the widest stroke shows.
  for (uint32_t width = box.outline.alpha == 255 ? box.outlineWidth : 1; width <= box.outlineWidth; ++width) {
    cairo_set_line_width(canvas, width);
    cairo_stroke_preserve(canvas);
  }
}

// Turns the canvas's 0xAARRGGBB words, which are multiplied by their alpha, into plain bytes R, G, B, A.
void MakePlain(std::vector<uint8_t>& pixels) {
  for (size_t at = 0; at < pixels.size(); at += 4) {
    uint8_t* pixel = &pixels[at];
    std::swap(pixel[0], pixel[2]);
    const int alpha = pixel[3];
    if (alpha == 0 || alpha == 255) continue;
    for (int c = 0; c < 3; ++c) pixel[c] = uint8_t(std::min((pixel[c] * 255 + alpha / 2) / alpha, 255));
  }
}

bool Paint(const TextLine& line, TextBox box, cairo_surface_t* surface, TextImage& image) {
  const Cairo canvas(cairo_create(surface));
  const Shapes shapes = line.points ? TraceText(canvas.get(), line, box) : Shapes();
  image.letterWithoutFont = shapes.letterWithoutFont;
  AddRules(canvas.get(), shapes);
  StrokeOutline(canvas.get(), box);
  SetColor(canvas.get(), box.background);
  cairo_paint(canvas.get());
  DrawColorGlyphs(canvas.get(), shapes, box.text.alpha);
  if (shapes.letters) FillText(canvas.get(), shapes, box);
  return cairo_status(canvas.get()) == CAIRO_STATUS_SUCCESS;
}

// Glyphs with colors of their own can't be drawn in another shape, so all is painted with square pixels first.
bool PaintInShape(const TextLine& line, TextBox box, cairo_surface_t* surface, TextImage& image) {
  const uint32_t width = std::exchange(box.width, std::max(uint32_t(std::lround(box.width * line.pixelAspect)), 1u));
  box.textX = int32_t(std::lround(box.textX * line.pixelAspect));
  const Surface square(cairo_image_surface_create(CAIRO_FORMAT_ARGB32, int(box.width), int(box.height)));
  if (!Paint(line, box, square.get(), image)) return false;
  const Cairo canvas(cairo_create(surface));
  cairo_scale(canvas.get(), double(width) / box.width, 1);
  cairo_set_source_surface(canvas.get(), square.get(), 0, 0);
  cairo_pattern_set_extend(cairo_get_source(canvas.get()), CAIRO_EXTEND_PAD);
  cairo_paint(canvas.get());
  return cairo_status(canvas.get()) == CAIRO_STATUS_SUCCESS;
}

} // namespace

bool HasFonts() {
  static bool wereFound = false;
  const std::lock_guard lock(fontsMutex);
  if (wereFound) return true;
  RequireRoomFor(PangoThreads, PangoFiles);
  const Context context = MakeContext();
  const std::unique_ptr<PangoFont, FreeWith<g_object_unref>> font(
      pango_context_load_font(context.get(), pango_context_get_font_description(context.get())));
  return wereFound = font != nullptr;
}

TextSize MeasureText(const TextLine& line) {
  if (line.text.empty() || !line.points) return {};
  const std::lock_guard lock(fontsMutex);
  const Bounds bounds = MeasureLayout(MakeLayout(line).get());
  return {WholePixels((bounds.right - bounds.left) / line.pixelAspect), WholePixels(bounds.bottom - bounds.top)};
}

TextImage DrawText(const TextLine& line, const TextBox& box) {
  TextImage image{std::vector<uint8_t>(size_t(box.width) * box.height * 4)};
  if (image.pixels.empty()) return {};
  const int width = int(box.width), height = int(box.height);
  const Surface surface(
      cairo_image_surface_create_for_data(image.pixels.data(), CAIRO_FORMAT_ARGB32, width, height, width * 4));
  const auto paint = line.pixelAspect == 1 ? Paint : PaintInShape;
  if (!paint(line, box, surface.get(), image)) return {};
  cairo_surface_flush(surface.get());
  MakePlain(image.pixels);
  return image;
}

} // namespace orva::platform
