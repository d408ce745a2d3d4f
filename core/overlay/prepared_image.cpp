/*
 * Turns an image into samples that lie as those of a frame layout do, and blends them into frames.
 * Prepare takes the image one chroma group of rows at a time: Lines::Load converts and
 * premultiplies the rows, HalveChroma averages them if the layout shares chroma between columns,
 * and PackLines writes them into the planes. FindVisibleRuns then notes which samples of a row
 * matter. Apply needs nothing but these planes and runs, so one prepared image serves many frames,
 * as long as layout and chroma phase stay the same.
 */
#include "core/overlay/prepared_image.h"

#include "primitives/prim.h"

#include <algorithm>
#include <cstring>

// The loops over samples are written so that the compiler can turn them into vector code.
namespace orva::overlay {
namespace {

constexpr int RoundUp(int value, int multiple) { return (value + multiple - 1) / multiple * multiple; }

// Runs of visible samples begin and end on whole blocks of samples.
constexpr int Block = 16;

bool IsTransparent(const uint8_t* keptBlock) {
  uint64_t words[2];
  static_assert(sizeof words == Block);
  std::memcpy(words, keptBlock, Block);
  // The AND of both words has all bits set only if each of the 16 bytes is 255, that is, if the
  // whole block keeps the frame as it is.
  return (words[0] & words[1]) == UINT64_MAX;
}

// Averaged chroma may round both terms up, so the sum has to be limited.
void Blend8(uint8_t* __restrict frame, const uint8_t* added, const uint8_t* kept, int count) {
  for (int i = 0; i < count; ++i) {
    const uint8_t rest = DivideBy255(frame[i] * kept[i]);
    // For a chroma of 255 and alphas of 101 and 100, the means round up to 101 added and 155 kept.
    // Over a frame sample of 255 that would make 256 and wrap to 0. The rest is limited to 254 -
    // 100 = 154, which gives 255.
    frame[i] = std::min<uint8_t>(rest, 255 - added[i]) + added[i];
  }
}

void Blend16(uint8_t* __restrict frame, const uint8_t* added, const uint8_t* kept, int count, int bits) {
  const uint16_t usedBits = uint16_t(0xFFFF << (16 - bits));
  for (int i = 0; i < count; ++i) {
    uint16_t sample;
    std::memcpy(&sample, frame + 2 * i, sizeof sample);
    // The used bits are the upper ones, so an 8-bit value moves up by 8. With 10 bits, 128 added
    // and 127 kept, a sample of 32768 becomes 32768 + 16319 = 49087, and the mask 0xFFC0 makes
    // that 49024.
    const uint16_t blended = uint16_t(std::min<uint32_t>((added[i] << 8) + uint32_t(sample) * kept[i] / 255, 0xFFFF));
    // Where all is kept, the sample passes through with even its unused low bits unchanged.
    sample = kept[i] == 255 ? sample : blended & usedBits;
    std::memcpy(frame + 2 * i, &sample, sizeof sample);
  }
}

void Invert(const uint8_t* from, uint8_t* __restrict to, int count) {
  for (int i = 0; i < count; ++i) to[i] = 255 - from[i];
}

// This takes the mean of two pixels, or of four in two rows.
void HalveColumns(const Plane& lines, uint8_t* __restrict to) {
  // With a single line both pointers name the same row, and each pixel counts twice: 10 and 11
  // give (42 + 2) >> 2 = 11, their mean rounded up.
  const uint8_t *upper = lines.Row(0), *lower = lines.Row(lines.height - 1);
  for (int x = 0, pairs = lines.width / 2; x < pairs; ++x)
    to[x] = uint8_t(uint16_t(upper[2 * x] + upper[2 * x + 1] + lower[2 * x] + lower[2 * x + 1] + 2) >> 2);
}

void Interleave(const uint8_t* even, const uint8_t* odd, uint8_t* __restrict to, int pairs) {
  for (int i = 0; i < pairs; ++i) {
    to[2 * i] = even[i];
    to[2 * i + 1] = odd[i];
  }
}

// These are the components of one row of `added` or of `kept`.
struct Components {
  const uint8_t *first, *second, *third; // Y, Cb, Cr or R, G, B
  const uint8_t* alpha;                  // values for the fourth sample of a pixel
  uint8_t* spare;                        // scratch space for a row
};

// This makes `count` samples of a plane's row.
void Pack(Samples samples, const Components& row, uint8_t* to, int count) {
  using Rows = std::array<const uint8_t*, 4>;
  // `count` is in samples and not in pixels, which is why the packed formats below divide it by
  // their samples per pixel or per pair.
  const std::array strides{count, count, count}; // Strides don't matter for a single row.
  switch (samples) {
    case Samples::None:
      break;
    case Samples::Y:
      std::copy_n(row.first, count, to);
      break;
    case Samples::Cb:
      std::copy_n(row.second, count, to);
      break;
    case Samples::Cr:
      std::copy_n(row.third, count, to);
      break;
    case Samples::CbCr:
      Interleave(row.second, row.third, to, count / 2);
      break;
    case Samples::YCbYCr:
      PrimYCbCr422_8uP3C2(Rows{row.first, row.second, row.third}.data(), strides.data(), to, count, count / 2, 1);
      break;
    case Samples::CbYCrY:
      // Cb and Cr are paired first, and the pairs are then mixed with Y, so that two pixels come
      // out as Cb Y Cr Y.
      Interleave(row.second, row.third, row.spare, count / 4);
      Interleave(row.spare, row.first, to, count / 2);
      break;
    case Samples::CbYCrX:
      PrimCopy8uP4C4(Rows{row.second, row.first, row.third, row.alpha}.data(), count, to, count, count / 4, 1);
      break;
    case Samples::Bgr:
      PrimCopy8uP3C3(Rows{row.third, row.second, row.first}.data(), count, to, count, count / 3, 1);
      break;
    case Samples::Bgra:
      PrimCopy8uP4C4(Rows{row.third, row.second, row.first, row.alpha}.data(), count, to, count, count / 4, 1);
      break;
  }
}

} // namespace

ChromaPhase ChromaPhase::At(const ColorSpaceLayout& layout, int64_t x, int64_t y) {
  // The mask needs group sizes that are powers of two. It also works left of the frame, where x =
  // -1 gives phase 1 in groups of two; a remainder would give -1.
  return {int(x & (layout.chromaColumns - 1)), int(y & (layout.chromaRows - 1))};
}

void PreparedImage::PreparedPlane::Reserve(int samples, int rows) {
  // `added` takes the upper half of the memory and `kept` the lower. Rows are padded to whole
  // blocks because FindVisibleRuns reads and fills them to the end of the last block.
  const Plane both = memory.Reserve(RoundUp(samples, Block), 2 * rows);
  added = both.Part({0, 0, samples, rows});
  kept = both.Part({0, rows, samples, rows});
  visibleRuns.clear();
}

void PreparedImage::PreparedPlane::FindVisibleRuns(int row) {
  uint8_t* samples = kept.Row(row);
  // The padding counts as transparent, so it can't make the last block visible. In a row of 40
  // samples whose middle block is transparent, the runs are 0 to 16 and 32 to 40: the loop's own
  // step skips the block that ended the first run.
  std::fill(samples + kept.width, samples + RoundUp(kept.width, Block), 255);
  for (int at = 0; at < kept.width; at += Block) {
    const int begin = at;
    while (at < kept.width && !IsTransparent(samples + at)) at += Block;
    if (at > begin) visibleRuns.push_back({row, begin, std::min(at, kept.width)});
  }
}

void PreparedImage::Prepare(const Image& image, const ColorSpaceLayout& layout, ChromaPhase newPhase, Matrix matrix) {
  phase = newPhase;
  const int lineCount = int(layout.chromaRows);
  // The image is padded to whole chroma groups on both sides: 5 columns at phase 1 in groups of
  // two make 6.
  const int width = RoundUp(phase.x + image.Width(), int(layout.chromaColumns));
  const int height = RoundUp(phase.y + image.Height(), lineCount);
  for (uint32_t i = 0; i < layout.planeCount; ++i)
    planes[i].Reserve(int(layout.planes[i].SamplesBeside(width)), height / int(layout.planes[i].rows));
  lines.Reserve(width, lineCount, IsPackedRgb(layout.code) ? ColorModel::Rgb : ColorModel::YCbCr, matrix);

  for (int y = 0; y < height; y += lineCount) {
    for (int line = 0; line < lineCount; ++line) lines.Load(line, image, y + line - phase.y, phase.x);
    if (layout.chromaColumns == 2) lines.HalveChroma();
    PackLines(layout, y);
  }
}

void PreparedImage::Lines::Reserve(int width, int count, ColorModel model, Matrix matrix) {
  added.Reserve(width, count, model, matrix);
  // Load writes only the columns of the image, so the padding beside them keeps the alpha of 0
  // from here and leaves the frame unchanged.
  for (const Plane& plane : added.planes) FillPlane(plane, 0);
  uint8_t** const singleRows[] = {&halfCb, &halfCr, &halfKept, &zeros, &full, &spare};
  const Plane all = memory.Reserve(width, count + int(std::size(singleRows)));
  kept = all.Part({0, 0, width, count});
  int next = count;
  for (uint8_t** row : singleRows) *row = all.Row(next++);
  std::fill_n(zeros, width, 0);
  std::fill_n(full, width, 255);
}

void PreparedImage::Lines::Load(int line, const Image& image, int y, int left) {
  const Image inside = added.Part({left, line, image.Width(), 1});
  if (y >= 0 && y < image.Height()) {
    const Image row = image.Part({0, y, image.Width(), 1});
    ConvertColors(row, inside);
    CopyPlane(row.Alpha(), inside.Alpha());
  } else {
    // A row above or below the image still has the colors of an earlier one. The multiplication by
    // this alpha turns them into 0.
    FillPlane(inside.Alpha(), 0);
  }
  const uint8_t* alpha = added.Alpha().Row(line);
  MultiplyByAlpha(added.Part({0, line, added.Width(), 1}));
  Invert(alpha, kept.Row(line), kept.width);
}

void PreparedImage::Lines::HalveChroma() {
  // Colors are averaged after the multiplication, together with `kept`, so that a transparent
  // pixel doesn't tint its neighbor. An opaque Cb of 200 beside a transparent pixel gives 100
  // added and 128 kept, and over a frame value of 100 that makes 150.
  HalveColumns(added.planes[1], halfCb);
  HalveColumns(added.planes[2], halfCr);
  HalveColumns(kept, halfKept);
}

void PreparedImage::PackLines(const ColorSpaceLayout& layout, int y) {
  for (int line = 0; line < lines.kept.height; ++line) {
    const std::array<uint8_t*, 4> colors = lines.added.Rows(line);
    const uint8_t* keptRow = lines.kept.Row(line);
    Components added{colors[0], colors[1], colors[2], colors[3], lines.spare};
    Components kept{keptRow, keptRow, keptRow, lines.zeros, lines.spare};
    if (layout.chromaColumns == 2) {
      added.second = lines.halfCb;
      added.third = lines.halfCr;
      kept.second = kept.third = lines.halfKept;
    }
    // The fourth byte of an RGB pixel takes the image's alpha, and that of a YCbCr pixel stays as it is.
    if (!IsPackedRgb(layout.code)) {
      added.alpha = lines.zeros;
      kept.alpha = lines.full;
    }
    // `kept` needs no exchange, because its second and third components are the same row.
    if (layout.hasCrFirst && layout.planeCount == 2) std::swap(added.second, added.third); // in each pair
    for (uint32_t i = 0; i < layout.planeCount; ++i) {
      // A plane with half the rows is written on the first line only; a second pass would also
      // list its runs twice. For y = 4, luma fills rows 4 and 5, and chroma fills row 2.
      if (line && layout.planes[i].rows == 2) continue;
      const int row = (y + line) / int(layout.planes[i].rows);
      Pack(layout.planes[i].samples, added, planes[i].added.Row(row), planes[i].added.width);
      Pack(layout.planes[i].samples, kept, planes[i].kept.Row(row), planes[i].kept.width);
      planes[i].FindVisibleRuns(row);
    }
  }
}

void PreparedImage::Apply(const FramePlanes& frame, int64_t x, int64_t y) const {
  const ColorSpaceLayout& layout = *frame.layout;
  const int sampleBytes = int(layout.BytesPerSample());
  for (uint32_t i = 0; i < layout.planeCount; ++i) {
    const Plane& target = frame.planes[i];
    const int64_t left = layout.planes[i].SamplesBeside(x - phase.x);
    // Without the phase, the corner lies on a whole chroma group, so the division is exact even
    // for negative values: y = -3 with phase 1 gives -4, and two rows of a half-height plane lie
    // above the frame.
    const int64_t top = (y - phase.y) / int64_t(layout.planes[i].rows);
    const int64_t firstInside = -left;
    const int64_t endInside = target.width / sampleBytes - left;
    for (const VisibleRun& run : planes[i].visibleRuns) {
      // Runs are clipped in the prepared plane's own coordinates: if `left` is -2, sample 2 is the
      // first inside the frame. A run that lies wholly outside ends up with a count below 1.
      const int64_t begin = std::max<int64_t>(run.begin, firstInside);
      const int64_t row = top + run.row;
      const int64_t count = std::min<int64_t>(run.end, endInside) - begin;
      if (row < 0 || row >= target.height || count < 1) continue;
      uint8_t* samples = target.Row(int(row)) + (left + begin) * sampleBytes;
      const uint8_t* added = planes[i].added.Row(run.row) + begin;
      const uint8_t* kept = planes[i].kept.Row(run.row) + begin;
      if (sampleBytes == 1)
        Blend8(samples, added, kept, int(count));
      else
        Blend16(samples, added, kept, int(count), int(layout.bitsPerSample));
    }
  }
}

} // namespace orva::overlay
