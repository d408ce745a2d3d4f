// The deinterlacer works in place and only down the columns, so it need not know how a row is packed.
#include "engine/codecs/codec.h"
#include "engine/frame_shape.h"
#include "engine/libav_frame.h"

extern "C" {
#include <libavutil/pixdesc.h>
}

#include <algorithm>
#include <vector>

namespace orva {
namespace {

enum class Method : uint32_t {
  Blend,          // both fields mixed: calm, a little soft
  MotionAdaptive, // the bottom field is interpolated where it makes combs, and stays elsewhere
  Interpolate,    // the top field alone, its rows interpolated
  Double,         // the top field alone, each row twice
};

template <class Sample>
struct Plane {
  uint8_t* first;
  ptrdiff_t stride;
  size_t samples; // of a row
  int rows;

  // Beyond an edge, this is the nearest row of the same field.
  Sample* Row(int y) const { return reinterpret_cast<Sample*>(first + (y < 0 ? 1 : y < rows ? y : y - 2) * stride); }
};

template <class Sample>
Sample Mean(Sample a, Sample b) {
  return Sample((a + b + 1) >> 1);
}
template <class Sample>
Sample Distance(Sample a, Sample b) {
  return Sample(std::max(a, b) - std::min(a, b));
}

// `above` keeps each row as it was, for the next one.
template <class Sample>
void Blend(const Plane<Sample>& plane, Sample* __restrict above) {
  const size_t samples = plane.samples;
  std::copy_n(plane.Row(1), samples, above);
  for (int y = 0; y < plane.rows - 1; ++y) {
    Sample* __restrict row = plane.Row(y);
    const Sample* __restrict below = plane.Row(y + 1);
    for (size_t x = 0; x < samples; ++x) {
      const Sample own = row[x];
      row[x] = Sample((above[x] + 2 * own + below[x] + 2) >> 2);
      above[x] = own;
    }
  }
  Sample* last = plane.Row(plane.rows - 1);
  for (size_t x = 0; x < samples; ++x) last[x] = Mean(last[x], above[x]);
}

template <class Sample>
void Interpolate(const Plane<Sample>& plane) {
  for (int y = 1; y < plane.rows; y += 2)
    std::transform(plane.Row(y - 1), plane.Row(y - 1) + plane.samples, plane.Row(y + 1), plane.Row(y), Mean<Sample>);
}

template <class Sample>
void Double(const Plane<Sample>& plane) {
  for (int y = 1; y < plane.rows; y += 2) std::copy_n(plane.Row(y - 1), plane.samples, plane.Row(y));
}

// Films and many programs on television have both fields of a frame from the same instant. Then each row is more like
// the one above it than like the one above that, which is of its own field. Only what moves counts.
template <class Sample>
bool HasCombs(const Plane<Sample>& now, const Plane<Sample>& before, int firstRow, int end) {
  constexpr int FirstWithOwnFieldAbove = 3;
  int64_t excess = 0;
  for (int y = std::max(firstRow, FirstWithOwnFieldAbove); y < end; y += 2) {
    const Sample *row = now.Row(y), *oldRow = before.Row(y), *above = now.Row(y - 1), *ownField = now.Row(y - 2);
    uint32_t toAbove = 0, toOwnField = 0;
    for (size_t x = 0; x < now.samples; ++x) {
      const Sample motion = Distance(row[x], oldRow[x]);
      toAbove += std::min(motion, Distance(row[x], above[x]));
      toOwnField += std::min(motion, Distance(row[x], ownField[x]));
    }
    excess += int64_t(toAbove) - toOwnField;
  }
  return excess > 0;
}

// A sample goes towards the mean of its neighbours as far as its place has changed since the frame before.
template <class Sample>
void FollowMotion(const Plane<Sample>& plane, const Plane<Sample>& now, const Plane<Sample>& before, int firstRow,
                  int end) {
  const size_t samples = plane.samples;
  for (int y = firstRow; y < end; y += 2) {
    Sample* __restrict row = plane.Row(y);
    const Sample *above = now.Row(y - 1), *below = now.Row(y + 1);
    const Sample *oldAbove = before.Row(y - 1), *oldRow = before.Row(y), *oldBelow = before.Row(y + 1);
    for (size_t x = 0; x < samples; ++x) {
      const Sample own = row[x], mean = Mean(above[x], below[x]);
      const Sample around = std::max(Distance(above[x], oldAbove[x]), Distance(below[x], oldBelow[x]));
      const Sample way = std::min(Distance(own, mean), std::max(around, Distance(own, oldRow[x])));
      row[x] = Sample(mean > own ? own + way : own - way);
    }
  }
}

class Deinterlacer : public CodecComponent, public TakesVideoFormat {
 public:
  explicit Deinterlacer(bool isTurned) : isTurned(isTurned) {}

  bool SetVideoFormat(const FrameFormat& given) override {
    constexpr uint32_t leastHeight = 4; // two rows of chroma
    const std::lock_guard guard(lock);
    FrameFormat format = given;
    if (isTurned) std::swap(format.width, format.height);
    if (!IsFrameFormat(format.colorSpace, format.width, format.height) || format.height < leastHeight ||
        (isTurned && format.colorSpace != color::Yv12 && format.colorSpace != color::P010))
      return false;
    colorSpace = format.colorSpace;
    width = format.width;
    height = format.height;
    before.clear();
    return true;
  }

  bool SetDeinterlaceMethod(uint32_t number) {
    const std::lock_guard guard(lock);
    if (number > uint32_t(Method::Double)) return false;
    method = Method(number);
    before.clear();
    return true;
  }

  void Stop() override {
    const std::lock_guard guard(lock);
    before.clear();
  }

  bool Deinterlace(uint8_t* frame, uint32_t length) {
    const std::lock_guard guard(lock);
    const size_t bytes = FrameBytes(colorSpace, width, height);
    if (!frame || !bytes || length < bytes) return false;
    if (!isTurned) {
      Treat(frame, bytes);
      return true;
    }
    constexpr FrameShape QuarterTurn = {.isTransposed = true};
    stored.resize(bytes);
    QuarterTurn.Turn(frame, height, width, stored.data(), colorSpace);
    Treat(stored.data(), bytes);
    QuarterTurn.Turn(stored.data(), width, height, frame, colorSpace);
    return true;
  }

 private:
  void Treat(uint8_t* frame, size_t bytes) {
    if (method == Method::MotionAdaptive) now.assign(frame, frame + bytes);
    const AVPixelFormat format = DescribeFrame(colorSpace, width, height, frame).format;
    const bool hasWords = av_pix_fmt_desc_get(format)->comp[0].depth > 8;
    for (int plane = 0; plane < av_pix_fmt_count_planes(format); ++plane) {
      if (hasWords)
        TreatPlane<uint16_t>(frame, plane);
      else
        TreatPlane<uint8_t>(frame, plane);
    }
    if (method == Method::MotionAdaptive) now.swap(before);
  }

  template <class Sample>
  Plane<Sample> PlaneOf(uint8_t* frame, int index) const {
    const LibavFrame view = DescribeFrame(colorSpace, width, height, frame);
    const int rows = int(height) >> (index ? av_pix_fmt_desc_get(view.format)->log2_chroma_h : 0);
    return {view.planes[index], view.strides[index], size_t(std::abs(view.strides[index])) / sizeof(Sample), rows};
  }

  template <class Sample>
  void TreatPlane(uint8_t* frame, int index) {
    const Plane<Sample> plane = PlaneOf<Sample>(frame, index);
    if (method == Method::Blend) {
      row.resize(plane.samples);
      Blend(plane, reinterpret_cast<Sample*>(row.data()));
    } else if (method == Method::Double) {
      Double(plane);
    } else if (method == Method::MotionAdaptive && !before.empty()) {
      constexpr int BandRows = 16; // A line of moving text may lie over a film.
      const Plane<Sample> current = PlaneOf<Sample>(now.data(), index), old = PlaneOf<Sample>(before.data(), index);
      for (int y = 1; y < plane.rows; y += BandRows) {
        const int end = std::min(y + BandRows, plane.rows);
        if (HasCombs(current, old, y, end)) FollowMotion(plane, current, old, y, end);
      }
    } else {
      Interpolate(plane);
    }
  }

  const bool isTurned;
  uint32_t colorSpace = 0, width = 0, height = 0; // of the stored frame
  Method method = Method::Blend;
  std::vector<uint16_t> row;
  std::vector<uint8_t> stored;      // a turned frame as it was before
  std::vector<uint8_t> now, before; // frames as they came; `before` is empty when there was none
};

std::shared_ptr<Component> CreateDeinterlacer(const ComponentRequest& request, const DeinterlacerRecord& record) {
  return request.name == DeinterlacerName ? std::make_shared<Deinterlacer>(record.isTurned) : nullptr;
}

} // namespace

EngineHandle LUMSDK_CREATE(const char* name, uint32_t index, const DeinterlacerRecord& record) {
  return CreateComponent(name, index, record, CreateDeinterlacer);
}

bool LUMSDK_DI_DEINTERLACE_METHOD(EngineHandle handle, uint32_t method) {
  return With<Deinterlacer>(handle, [&](auto& deinterlacer) { return deinterlacer.SetDeinterlaceMethod(method); });
}

bool LUMSDK_DI_DEINTERLACE(EngineHandle handle, uint8_t* frame, uint32_t length) {
  return With<Deinterlacer>(handle, [&](auto& deinterlacer) { return deinterlacer.Deinterlace(frame, length); });
}

} // namespace orva
