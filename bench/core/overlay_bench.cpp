// Measures the overlay engine on frames of 1920 x 1080: blending side by side with libavfilter's overlay, what setting
// an object costs, and the chroma key on all cores. The machine may be busy: contenders take turns and medians count.
#include "bench/checks.h"
#include "core/overlay/alpha_blender.h"
#include "core/overlay/text_object.h"
#include "engine/api/color_space.h"
#include "engine/libav.h"
#include "include/orva/overlay.h"
#include "tests/support/patterns.h"

extern "C" {
#include <libavfilter/buffersink.h>
#include <libavfilter/buffersrc.h>
}

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <ctime>
#include <stdexcept>
#include <thread>

using namespace orva;
using bench::Require;

namespace {

// Draws a caption and a round logo, gives both engines the same objects, and times repeated
// blending into a frame that each side keeps. The work is handed over as closures that share their
// state by reference, and Medians runs them in turn. When blending is compared, the objects are
// set once before the clock starts. When setting is measured, setting and blending are two
// contenders in the same round, so their order matters.
constexpr int Width = 1920, Height = 1080;
// An odd number has a true middle: index 50 of the sorted series has 50 values on either side.
constexpr int Rounds = 101;

double Milliseconds(clockid_t clock) {
  timespec now;
  clock_gettime(clock, &now);
  return now.tv_sec * 1e3 + now.tv_nsec / 1e6;
}

// Each round runs the contenders in the order given, so a later one can build on what an earlier
// one did in that round. The default clock adds up the CPU time of all threads of the process, so
// work spread over several cores is not made to look cheaper. CLOCK_MONOTONIC gives the elapsed
// time instead.
std::vector<double> Medians(const std::vector<std::function<void()>>& contenders,
                            clockid_t clock = CLOCK_PROCESS_CPUTIME_ID) {
  std::vector<std::vector<double>> times(contenders.size());
  for (int round = 0; round < Rounds; ++round)
    for (size_t i = 0; i < contenders.size(); ++i) {
      const double start = Milliseconds(clock);
      contenders[i]();
      times[i].push_back(Milliseconds(clock) - start);
    }
  std::vector<double> medians;
  for (std::vector<double>& series : times) {
    std::ranges::sort(series);
    medians.push_back(series[Rounds / 2]);
  }
  return medians;
}

// The pixels take four bytes each and the rows follow one another without padding, so rgba must
// hold width * height * 4 bytes.
struct Sticker {
  int x, y, width, height;
  std::vector<uint8_t> rgba;
};

const OverlayText Caption{"Camera 1 - North gate - 12:34:56", "DejaVu Sans", ORVA_FONT_BOLD, 48};
constexpr OverlayTextLook CaptionLook{.outlineColor = 0xFF000000, .outlineWidth = 6};
constexpr SignedRect CaptionArea{80, 940, 1280, 84};

Sticker CaptionSticker() {
  // The drawn pixels are stored under the size of CaptionArea, so the box of the design has to
  // match it; otherwise the rows would be read at the wrong offsets.
  const overlay::TextDesign design = overlay::DesignText(CaptionArea, Caption, CaptionLook, 1);
  return {CaptionArea.x, CaptionArea.y, CaptionArea.width, CaptionArea.height,
          platform::DrawText(design.line, design.box).pixels};
}

Sticker LogoSticker() {
  constexpr int Side = 256;
  Sticker logo{1600, 60, Side, Side, {}};
  for (int y = 0; y < Side; ++y)
    for (int x = 0; x < Side; ++x) {
      // The alpha rises by 16 for each pixel inwards from a circle of radius 128, up to 200. Five
      // pixels inside the rim it is 80, at the centre 2048 is cut to 200, and outside the circle
      // it is 0. So the logo has a soft rim and is translucent throughout, which leaves no opaque
      // pixels that could simply be copied.
      const double alpha = std::clamp((Side / 2 - std::hypot(x - Side / 2, y - Side / 2)) * 16, 0.0, 200.0);
      logo.rgba.insert(logo.rgba.end(), {uint8_t(x), uint8_t(y), 200, uint8_t(alpha)});
    }
  return logo;
}

// The format and the size must be set before av_frame_get_buffer, which derives the planes from
// them. An alignment of 0 lets libav choose, so a row may be longer than its pixels need.
FramePointer NewFrame(AVPixelFormat format, int width, int height) {
  FramePointer frame = Own(av_frame_alloc());
  frame->format = format;
  frame->width = width;
  frame->height = height;
  frame->pts = 0;
  Require(av_frame_get_buffer(frame.get(), 0) >= 0, "no frame");
  return frame;
}

// This is libavfilter at its best: the stickers are converted once, and the one frame goes round and is blended in
// place.
class FilterOverlay {
 public:
  FilterOverlay(AVPixelFormat format, const char* formatName, const std::vector<Sticker>& stickers)
      : frame(NewFrame(format, Width, Height)) {
    // The thread count has to be set before filters are added to the graph.
    graph->nb_threads = 1;
    const auto source = [](const std::string& name, int width, int height, int pixels) {
      return "buffer@" + name + "=width=" + std::to_string(width) + ":height=" + std::to_string(height) +
             ":pix_fmt=" + std::to_string(pixels) + ":time_base=1/60[" + name + "];";
    };
    std::string text = source("in0", Width, Height, format);
    for (size_t i = 0; const Sticker& sticker : stickers) {
      // The increment happens between the two strings, so the first sticker gets number 0 and next
      // 1. Its overlay reads [in0] and [sticker0] and writes [in1], which the second sticker reads
      // in turn. After two stickers the sink takes [in2].
      const std::string number = std::to_string(i), next = std::to_string(++i);
      text += source("sticker" + number, sticker.width, sticker.height, AV_PIX_FMT_RGBA) + "[in" + number +
              "][sticker" + number + "]overlay=" + std::to_string(sticker.x) + ":" + std::to_string(sticker.y) +
              ":eval=init:format=" + formatName + "[in" + next + "];";
    }
    text += "[in" + std::to_string(stickers.size()) + "]buffersink@out";
    AVFilterInOut *inputs = nullptr, *outputs = nullptr;
    Require(avfilter_graph_parse2(graph, text.c_str(), &inputs, &outputs) >= 0, "no graph");
    Require(avfilter_graph_config(graph, nullptr) >= 0, "graph refused");
    for (size_t i = 0; i < stickers.size(); ++i) Send(stickers[i], Filter("buffer@sticker" + std::to_string(i)));
    in = Filter("buffer@in0");
    out = Filter("buffersink@out");
  }
  // The graph is held by a plain pointer, so a copy would free it twice.
  FilterOverlay(const FilterOverlay&) = delete;
  ~FilterOverlay() { avfilter_graph_free(&graph); }

  void Blend() {
    // Sending the frame gives its reference to the graph and leaves the frame empty, and the sink
    // fills the same object again. The address of the pixels therefore tells whether they were
    // copied on the way. The first round may copy, for frameCount is 1 by then; later rounds must
    // return the same memory.
    const uint8_t* pixels = frame->data[0];
    // The overlay filter matches its inputs by time, so the stamps must keep rising.
    frame->pts = frameCount++;
    Require(av_buffersrc_add_frame(in, frame.get()) >= 0 && av_buffersink_get_frame(out, frame.get()) >= 0, "no blend");
    Require(frame->data[0] == pixels || frameCount == 1, "libavfilter copied the frame");
  }

 private:
  AVFilterContext* Filter(const std::string& name) { return avfilter_graph_get_filter(graph, name.c_str()); }

  static void Send(const Sticker& sticker, AVFilterContext* source) {
    const FramePointer image = NewFrame(AV_PIX_FMT_RGBA, sticker.width, sticker.height);
    // The rows are copied singly because linesize may exceed width * 4.
    for (int y = 0; y < sticker.height; ++y)
      std::copy_n(&sticker.rgba[y * sticker.width * 4], sticker.width * 4, image->data[0] + y * image->linesize[0]);
    // The null frame ends the sticker's stream. By default, overlay then repeats the last picture,
    // so one sticker serves for all later frames.
    Require(av_buffersrc_add_frame(source, image.get()) >= 0 && av_buffersrc_add_frame(source, nullptr) >= 0,
            "no sticker");
  }

  AVFilterGraph* graph = avfilter_graph_alloc();
  AVFilterContext *in = nullptr, *out = nullptr;
  FramePointer frame;
  int64_t frameCount = 0;
};

struct Frame {
  explicit Frame(uint32_t colorSpace)
      : colorSpace(colorSpace), bytes(test::NumberedFrame(colorSpace, Width, Height, 1)) {}
  void Blend(CAVAlphaBlender& overlay) {
    const auto result =
        overlay.BlendFrame({colorSpace, Width, Height, bytes.data(), uint32_t(bytes.size())}, nullptr, false, 0, 0);
    // A blend that left the frame alone would look very fast, so anything but a result in place
    // fails.
    Require(result == CAVAlphaBlender::Blended::InPlace, "nothing was blended");
  }

  uint32_t colorSpace;
  std::vector<uint8_t> bytes;
};

// libavfilter does not blend into packed 4:2:2. It gets the planar form and is not charged for the conversions.
void CompareBlending(uint32_t colorSpace, AVPixelFormat rivalFormat, const char* rivalFormatName) {
  const std::vector<Sticker> stickers = {CaptionSticker(), LogoSticker()};
  FilterOverlay rival(rivalFormat, rivalFormatName, stickers);
  CAVAlphaBlender overlay;
  const Sticker& logo = stickers[1];
  (void)overlay.SetText(0, CaptionArea, Caption, CaptionLook, {});
  (void)overlay.SetBuffer(
      1, {{logo.x, logo.y}, {color::Rgba32, logo.rgba.data(), uint32_t(logo.width), uint32_t(logo.height)}}, {});
  Frame frame(colorSpace);
  const std::vector<double> times = Medians({[&] { frame.Blend(overlay); }, [&] { rival.Blend(); }});
  std::printf("text and logo into %s: %.3f ms, libavfilter %.3f ms, ratio %.2f\n", FindColorSpace(colorSpace)->name,
              times[0], times[1], times[0] / times[1]);
}

void MeasureSetting() {
  CAVAlphaBlender overlay;
  Frame frame(color::Yv12), camera(color::Yv12);
  const auto report = [&](const char* what, const std::function<uint32_t()>& set) {
    // Blending follows setting in the same round, so work that a setting leaves for the next blend
    // shows in the second figure.
    const std::vector<double> times = Medians({[&] { Require(set() == 0, what); }, [&] { frame.Blend(overlay); }});
    std::printf("%s: set %.3f ms, blend %.3f ms\n", what, times[0], times[1]);
  };
  std::string letters = Caption.text;
  const OverlayText clock{letters.c_str(), Caption.fontName, Caption.fontStyle, Caption.fontSize};
  report("the same text for every frame", [&] { return overlay.SetText(0, CaptionArea, clock, CaptionLook, {}); });
  report("a new text for every frame", [&] {
    // This turns the last character from 6 into 7 and back, so the text differs from the one
    // before. The length stays the same and the string keeps its buffer, on which the pointer in
    // clock depends.
    letters.back() ^= 1;
    return overlay.SetText(0, CaptionArea, clock, CaptionLook, {});
  });
  report("a second camera, scaled to 640 x 360", [&] {
    return overlay.SetBuffer(0, {{1200, 60, 640, 360}, {color::Yv12, camera.bytes.data(), Width, Height}}, {});
  });
}

void MeasureChromaKey() {
  // The subject is a disc of radius 540 around (960, 756), cut off by the lower edge. The green of
  // the backdrop runs from 170 to 209 and that of the subject from 150 to 189, so neither area is
  // flat.
  const std::vector<uint8_t> studio = test::PaintFrame(color::Yv12, Width, Height, [](int x, int y) {
    const bool isSubject = std::hypot(x - Width / 2, y - Height * 0.7) < Height / 2;
    return isSubject ? test::Color{200, 150 + x * y % 40, 130} : test::Color{20, 170 + x * y % 40, 60};
  });
  Frame frame(color::Yv12);
  std::vector<uint8_t> alpha(Width * Height), bgra(4 * Width * Height);
  const auto key = [&] {
    const uint32_t result =
        ORVA_CALCULATE_CHROMAKEY_MT(0, color::Yv12, studio.data(), Width, Height, 0, 0, 0, 0, 0, alpha.data(), nullptr,
                                    nullptr, nullptr, bgra.data(), 0, 0, 0, 255, ORVA_KEY_GREEN, 32, 2, 1, 8,
                                    frame.colorSpace, frame.bytes.data(), frame.bytes.size(), 0);
    Require(result == 0, "no chroma key");
  };
  // The work runs through two separate series, one for each clock. With several cores at work, the
  // elapsed time can be well below the CPU time.
  const double cpu = Medians({key})[0], elapsed = Medians({key}, CLOCK_MONOTONIC)[0];
  std::printf(
      "chroma key with clean-up, spill, all outputs and blending on %u cores: %.2f ms of CPU time, %.2f ms "
      "elapsed, %.0f a second\n",
      std::thread::hardware_concurrency(), cpu, elapsed, 1000 / elapsed);
}

} // namespace

int main() {
  CompareBlending(color::Yv12, AV_PIX_FMT_YUV420P, "yuv420");
  CompareBlending(color::Yuy2, AV_PIX_FMT_YUV422P, "yuv422");
  MeasureSetting();
  MeasureChromaKey();
}
