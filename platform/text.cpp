#include "platform/text.h"

#include "platform/program.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <mutex>
#include <pango/pangocairo.h>

namespace orva::platform {
namespace {

constexpr double DotsPerInch = 96;
constexpr uint32_t MaxPoints = 4096;
constexpr size_t MaxTextBytes = 16384; // more than any box shows

template <auto Free>
struct Release {
  template <class T>
  void operator()(T* object) const {
    Free(object);
  }
};
using Surface = std::unique_ptr<cairo_surface_t, Release<cairo_surface_destroy>>;
using Canvas = std::unique_ptr<cairo_t, Release<cairo_destroy>>;
using Context = std::unique_ptr<PangoContext, Release<g_object_unref>>;
using Layout = std::unique_ptr<PangoLayout, Release<g_object_unref>>;
using Font = std::unique_ptr<PangoFontDescription, Release<pango_font_description_free>>;
using Attributes = std::unique_ptr<PangoAttrList, Release<pango_attr_list_unref>>;

std::string CutText(const std::string& text) {
  std::string valid = Utf8(Utf16(text));
  if (valid.size() <= MaxTextBytes) return valid;
  size_t end = MaxTextBytes;
  while (end && (uint8_t(valid[end]) & 0xC0) == 0x80) --end; // not inside a character
  valid.resize(end);
  return valid;
}

// Pango would build and cache a list of fonts for every thread of the host that draws a text. One list serves them all.
std::mutex fontsMutex;
PangoFontMap* Fonts() {
  static PangoFontMap* const fonts = pango_cairo_font_map_new(); // never freed: Pango's own threads may still use it
  return fonts;
}

// Glyph outlines without hinting: a text measures the same as it draws, at every place in the box.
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
  const Context context = MakeContext();
  Layout layout(pango_layout_new(context.get()));
  const Font font(pango_font_description_new());
  const std::string families = CutText(line.fontName) + (line.fontName.empty() ? "Sans" : ",Sans");
  pango_font_description_set_family(font.get(), families.c_str());
  pango_font_description_set_size(font.get(), int(std::min(line.points, MaxPoints)) * PANGO_SCALE);
  pango_font_description_set_weight(font.get(), line.isBold ? PANGO_WEIGHT_BOLD : PANGO_WEIGHT_NORMAL);
  pango_font_description_set_style(font.get(), line.isItalic ? PANGO_STYLE_ITALIC : PANGO_STYLE_NORMAL);
  pango_layout_set_font_description(layout.get(), font.get());

  const Attributes attributes(pango_attr_list_new());
  if (line.isUnderlined) pango_attr_list_insert(attributes.get(), pango_attr_underline_new(PANGO_UNDERLINE_SINGLE));
  if (line.isStruckOut) pango_attr_list_insert(attributes.get(), pango_attr_strikethrough_new(true));
  pango_layout_set_attributes(layout.get(), attributes.get());

  const std::string text = CutText(line.text);
  pango_layout_set_text(layout.get(), text.data(), int(text.size()));
  return layout;
}

struct Bounds {
  double left, top, right, bottom;
};

// The line's own box, widened where letters reach beyond it.
Bounds MeasureLayout(PangoLayout* layout) {
  PangoRectangle ink, line;
  pango_layout_get_extents(layout, &ink, &line);
  const auto pixels = [](int units) { return double(units) / PANGO_SCALE; };
  return {pixels(std::min(ink.x, line.x)), pixels(std::min(ink.y, line.y)),
          std::max(pixels(ink.x) + pixels(ink.width), pixels(line.x) + pixels(line.width)),
          std::max(pixels(ink.y) + pixels(ink.height), pixels(line.y) + pixels(line.height))};
}

void SetColour(cairo_t* canvas, const Colour& colour) {
  cairo_set_source_rgba(canvas, colour.red / 255.0, colour.green / 255.0, colour.blue / 255.0, colour.alpha / 255.0);
}

// A text that starts at the very edge of the box moves in so far that its outline isn't cut.
double Inset(double distance, const TextBox& box) {
  return distance >= 0 ? std::max(distance, box.outlineWidth / 2.0) : distance;
}

double LeftOfText(const TextBox& box, double textWidth) {
  switch (box.alignment) {
    case TextAlignment::Centre:
      return double(box.textX) + box.width / 2 - textWidth / 2;
    case TextAlignment::Far:
      return box.width - Inset(-double(box.textX), box) - textWidth;
    default:
      return Inset(box.textX, box);
  }
}

// How several lines stand to each other. Pango takes "left" as the side where a paragraph begins.
void AlignLines(PangoLayout* layout, TextAlignment alignment) {
  constexpr PangoAlignment alignments[] = {PANGO_ALIGN_LEFT, PANGO_ALIGN_CENTER, PANGO_ALIGN_RIGHT};
  pango_layout_set_alignment(layout, alignments[int(alignment)]);
}

// Makes the letters the canvas's path. The baseline lies between two rows of pixels, which keeps small letters sharp.
void TraceText(cairo_t* canvas, const TextLine& line, const TextBox& box) {
  const std::lock_guard lock(fontsMutex);
  const Layout layout = MakeLayout(line);
  AlignLines(layout.get(), box.alignment);
  const Bounds bounds = MeasureLayout(layout.get());
  const double baseline = double(pango_layout_get_baseline(layout.get())) / PANGO_SCALE;
  const double x = LeftOfText(box, bounds.right - bounds.left) - bounds.left;
  const double y = std::round(Inset(box.textY, box) - bounds.top + baseline) - baseline;
  // Cairo's coordinates wrap around far outside the box.
  if (x + bounds.left > box.width || x + bounds.right < 0 || y + bounds.top > box.height || y + bounds.bottom < 0)
    return;
  cairo_move_to(canvas, x, y);
  pango_cairo_layout_path(canvas, layout.get());
}

void StrokeOutline(cairo_t* canvas, const TextBox& box) {
  if (!box.outlineWidth || !box.outline.alpha) return;
  SetColour(canvas, box.outline);
  cairo_set_line_join(canvas, CAIRO_LINE_JOIN_ROUND);
  // One stroke for each pixel of width: a translucent outline grows denser towards the letters. Of an opaque one only
  // the widest stroke shows.
  for (uint32_t width = box.outline.alpha == 255 ? box.outlineWidth : 1; width <= box.outlineWidth; ++width) {
    cairo_set_line_width(canvas, width);
    cairo_stroke_preserve(canvas);
  }
}

// From the canvas's 0xAARRGGBB words, which are multiplied by their alpha, to plain bytes R, G, B, A.
void MakePlain(std::vector<uint8_t>& pixels) {
  for (size_t at = 0; at < pixels.size(); at += 4) {
    uint8_t* pixel = &pixels[at];
    std::swap(pixel[0], pixel[2]);
    const int alpha = pixel[3];
    if (alpha == 0 || alpha == 255) continue;
    for (int c = 0; c < 3; ++c) pixel[c] = uint8_t(std::min((pixel[c] * 255 + alpha / 2) / alpha, 255));
  }
}

bool Paint(const TextLine& line, const TextBox& box, uint8_t* pixels) {
  const int width = int(box.width), height = int(box.height);
  const Surface surface(cairo_image_surface_create_for_data(pixels, CAIRO_FORMAT_ARGB32, width, height, width * 4));
  const Canvas canvas(cairo_create(surface.get()));
  if (line.points) TraceText(canvas.get(), line, box);
  StrokeOutline(canvas.get(), box);
  SetColour(canvas.get(), box.background);
  cairo_paint(canvas.get());
  SetColour(canvas.get(), box.text);
  cairo_fill(canvas.get());
  return cairo_status(canvas.get()) == CAIRO_STATUS_SUCCESS;
}

} // namespace

TextSize MeasureText(const TextLine& line) {
  if (line.text.empty() || !line.points) return {};
  const std::lock_guard lock(fontsMutex);
  const Bounds bounds = MeasureLayout(MakeLayout(line).get());
  return {uint32_t(std::ceil(bounds.right - bounds.left)), uint32_t(std::ceil(bounds.bottom - bounds.top))};
}

std::vector<uint8_t> DrawText(const TextLine& line, const TextBox& box) {
  std::vector<uint8_t> pixels(size_t(box.width) * box.height * 4);
  if (pixels.empty() || !Paint(line, box, pixels.data())) return {};
  MakePlain(pixels);
  return pixels;
}

} // namespace orva::platform
