// These are the parts of the resize behind PrimResize8uC1, C3, C4 and PrimResizeYCbCr422_8u, from the outside in:
//
//   resize.cpp, yuv422.cpp    check the call and work out where every destination row and column comes from (axis.h)
//   row loops                 make a whole image: each source row is filtered once, into a window of rows (window.h)
//   passes                    filter one source row along itself (Horz), or combine the window into one row (Vert)
//
// Row loops and passes stand in the file of their interpolation and exist for all sample types: the shifted resize uses
// them too. They check nothing, and do nothing for a count below 1. The frame path runs on linear_bytes.h.
#pragma once

#include <cstdint>
#include <type_traits>

#include "primitives/dispatch/entry.h"

namespace orva {

// ---- Passes ---------------------------------------------------------------------------------------------------------

// Filters `count` pixels into `out`, whose values stand without gaps. Source pixels are `stride` samples apart: 1 for
// C1, 4 for C4, and 3 or 4 for C3. offsets[i] is the sample at which the tap 0 of pixel i begins.
template <class Sample, class Weight = float, class Value = float>
using PrimAcross =
    PrimEntry<void(const Sample* row, int count, int stride, const int* offsets, const Weight* weights, Value* out)>;

// Makes `count` samples from the rows of the window, top to bottom. The AC4 forms count pixels, and put their three
// values into pixels of four samples.
template <class Sample, class Weight = float, class Value = float>
using PrimDown = PrimEntry<void(Sample* dst, int count, Weight weight, const Value* const* rows)>;

// Linear interpolation has the taps 0 and 1. A row has the weight of tap 1; a column those of both taps, or for floats
// that of tap 1 alone. Integer weights are units of 1/16384. Filtered bytes keep six fraction bits.
template <class Sample>
using LinearWeight = std::conditional_t<std::is_same_v<Sample, float>, float, uint16_t>;
template <class Sample>
using LinearValue = std::conditional_t<std::is_same_v<Sample, uint8_t>, uint16_t, Sample>;
template <class Sample>
using PrimLinearAcross = PrimAcross<Sample, LinearWeight<Sample>, LinearValue<Sample>>;
template <class Sample>
using PrimLinearDown = PrimDown<Sample, LinearWeight<Sample>, LinearValue<Sample>>;

extern const PrimLinearAcross<uint8_t> PrimResizeLinearHorz8uC1, PrimResizeLinearHorz8uC3, PrimResizeLinearHorz8uC4;
extern const PrimLinearAcross<uint16_t> PrimResizeLinearHorz16uC1, PrimResizeLinearHorz16uC3, PrimResizeLinearHorz16uC4;
extern const PrimLinearAcross<int16_t> PrimResizeLinearHorz16sC1, PrimResizeLinearHorz16sC3, PrimResizeLinearHorz16sC4;
extern const PrimLinearAcross<float> PrimResizeLinearHorz32fC1, PrimResizeLinearHorz32fC3, PrimResizeLinearHorz32fC4;
extern const PrimLinearDown<uint8_t> PrimResizeLinearVert8u, PrimResizeLinearVert8uAC4;
extern const PrimLinearDown<uint16_t> PrimResizeLinearVert16u, PrimResizeLinearVert16uAC4;
extern const PrimLinearDown<int16_t> PrimResizeLinearVert16s, PrimResizeLinearVert16sAC4;
extern const PrimLinearDown<float> PrimResizeLinearVert32f, PrimResizeLinearVert32fAC4;

// Cubic interpolation has the taps -1 to 2. The one weight of a row or column is its position, counted from tap 0. The
// Vec forms take whole groups of four values, and count values also for AC4.
extern const PrimAcross<uint8_t> PrimResizeCubicHorz8uC1, PrimResizeCubicHorz8uC3, PrimResizeCubicHorz8uC4;
extern const PrimAcross<uint16_t> PrimResizeCubicHorz16uC1, PrimResizeCubicHorz16uC3, PrimResizeCubicHorz16uC4;
extern const PrimAcross<float> PrimResizeCubicHorz32fC1, PrimResizeCubicHorz32fC3, PrimResizeCubicHorz32fC4;
extern const PrimAcross<uint8_t> PrimResizeCubicHorz8uC1Vec;
extern const PrimAcross<uint16_t> PrimResizeCubicHorz16uC1Vec;
extern const PrimAcross<float> PrimResizeCubicHorz32fC1Vec;
extern const PrimDown<uint8_t> PrimResizeCubicVert8u, PrimResizeCubicVert8uAC4;
extern const PrimDown<uint16_t> PrimResizeCubicVert16u, PrimResizeCubicVert16uAC4;
extern const PrimDown<float> PrimResizeCubicVert32f, PrimResizeCubicVert32fAC4;
extern const PrimDown<uint8_t> PrimResizeCubicVert8uVec, PrimResizeCubicVert8uAC4Vec;
extern const PrimDown<uint16_t> PrimResizeCubicVert16uVec, PrimResizeCubicVert16uAC4Vec;
extern const PrimDown<float> PrimResizeCubicVert32fVec;

// Lanczos interpolation has the taps -2 to 3, with six weights for every row and column. The Edge forms repeat the
// image's outermost pixels: `left` pixels stand before the one at `row`, and `available` from there on.
template <class Sample>
using PrimLanczosEdgeAcross = PrimEntry<void(const Sample* row, int count, int stride, const int* offsets,
                                             const float* weights, float* out, int left, int available)>;
template <class Sample>
using PrimLanczosDown = PrimDown<Sample, const float*>;

extern const PrimEntry<void(const float* fractions, int count, float* weights)> PrimResizeLanczosWeights;
extern const PrimAcross<uint8_t> PrimResizeLanczosHorz8uC1, PrimResizeLanczosHorz8uC3, PrimResizeLanczosHorz8uC4;
extern const PrimAcross<uint16_t> PrimResizeLanczosHorz16uC1, PrimResizeLanczosHorz16uC3, PrimResizeLanczosHorz16uC4;
extern const PrimAcross<int16_t> PrimResizeLanczosHorz16sC1, PrimResizeLanczosHorz16sC3, PrimResizeLanczosHorz16sC4;
extern const PrimAcross<float> PrimResizeLanczosHorz32fC1, PrimResizeLanczosHorz32fC3, PrimResizeLanczosHorz32fC4;
extern const PrimLanczosEdgeAcross<uint8_t> PrimResizeLanczosHorzEdge8uC1, PrimResizeLanczosHorzEdge8uC3,
    PrimResizeLanczosHorzEdge8uC4;
extern const PrimLanczosEdgeAcross<uint16_t> PrimResizeLanczosHorzEdge16uC1, PrimResizeLanczosHorzEdge16uC3,
    PrimResizeLanczosHorzEdge16uC4;
extern const PrimLanczosEdgeAcross<float> PrimResizeLanczosHorzEdge32fC1, PrimResizeLanczosHorzEdge32fC3,
    PrimResizeLanczosHorzEdge32fC4;
extern const PrimLanczosDown<uint8_t> PrimResizeLanczosVert8u, PrimResizeLanczosVert8uAC4;
extern const PrimLanczosDown<uint16_t> PrimResizeLanczosVert16u, PrimResizeLanczosVert16uAC4;
extern const PrimLanczosDown<int16_t> PrimResizeLanczosVert16s, PrimResizeLanczosVert16sAC4;
extern const PrimLanczosDown<float> PrimResizeLanczosVert32f, PrimResizeLanczosVert32fAC4;

// ---- Row loops ------------------------------------------------------------------------------------------------------

// These are the outermost pixels of an image, counted from the first pixel of a region in it.
struct ImageEdges {
  int left, top, right, bottom;
};

template <class Sample, class Weight = float, class Value = float>
struct RowJob {
  const Sample* src;
  int srcStep; // bytes
  Sample* dst;
  int dstStep;
  int width, height;    // pixels to write
  int stride, channels; // samples of a pixel, and how many are resized: 1 and 1, 3 and 3, 4 and 4, or 4 and 3
  const int* rows;      // for each destination row the source row of its tap 0
  const int* columns;   // the offsets of the passes
  // Nearest neighbor needs none of the rest.
  const Weight *rowWeights = nullptr, *columnWeights = nullptr;
  Value* window = nullptr; // capacity for width * channels values for each tap
  ImageEdges edges = {};   // Lanczos only: the taps of the others must lie in the image
};

template <class Sample>
using LinearJob = RowJob<Sample, LinearWeight<Sample>, LinearValue<Sample>>;
template <class Sample>
using PrimRows = PrimEntry<void(const RowJob<Sample>& job)>;
template <class Sample>
using PrimLinearRows = PrimEntry<void(const LinearJob<Sample>& job)>;

// Nearest neighbor copies bits: the 16u forms serve signed samples too.
extern const PrimRows<uint8_t> PrimResizeRowsNearest8uC1, PrimResizeRowsNearest8uC3, PrimResizeRowsNearest8uC4;
extern const PrimRows<uint16_t> PrimResizeRowsNearest16uC1, PrimResizeRowsNearest16uC3, PrimResizeRowsNearest16uC4;
extern const PrimRows<float> PrimResizeRowsNearest32fC1, PrimResizeRowsNearest32fC3, PrimResizeRowsNearest32fC4;
extern const PrimLinearRows<uint8_t> PrimResizeRowsLinear8uC1, PrimResizeRowsLinear8uCn;
extern const PrimLinearRows<uint16_t> PrimResizeRowsLinear16uC1, PrimResizeRowsLinear16uCn;
extern const PrimLinearRows<int16_t> PrimResizeRowsLinear16sC1, PrimResizeRowsLinear16sCn;
extern const PrimLinearRows<float> PrimResizeRowsLinear32fC1, PrimResizeRowsLinear32fCn;
extern const PrimRows<uint8_t> PrimResizeRowsCubic8uC1, PrimResizeRowsCubic8uCn;
extern const PrimRows<uint16_t> PrimResizeRowsCubic16uC1, PrimResizeRowsCubic16uCn;
extern const PrimRows<float> PrimResizeRowsCubic32fC1, PrimResizeRowsCubic32fCn;
extern const PrimRows<uint8_t> PrimResizeRowsLanczos8uC1, PrimResizeRowsLanczos8uCn;
extern const PrimRows<uint16_t> PrimResizeRowsLanczos16uC1, PrimResizeRowsLanczos16uCn;
extern const PrimRows<float> PrimResizeRowsLanczos32fC1, PrimResizeRowsLanczos32fCn;

// ---- Super-sampling -------------------------------------------------------------------------------------------------

template <class Sample>
using SuperSum = std::conditional_t<std::is_same_v<Sample, float>, float,
                                    std::conditional_t<std::is_signed_v<Sample>, int32_t, uint32_t>>;

// Sums `rows` rows into one that is laid out like a row. The generic level adds them to what is there, the others
// replace it.
template <class Sample>
using PrimAddRows =
    PrimEntry<void(const Sample* src, int srcStep, int width, int rows, SuperSum<Sample>* sums, int stride)>;

extern const PrimAddRows<uint8_t> PrimResizeSuperAddRows8uC1, PrimResizeSuperAddRows8uC3, PrimResizeSuperAddRows8uC4;
extern const PrimAddRows<uint16_t> PrimResizeSuperAddRows16uC1, PrimResizeSuperAddRows16uC3,
    PrimResizeSuperAddRows16uC4;
extern const PrimAddRows<int16_t> PrimResizeSuperAddRows16sC1, PrimResizeSuperAddRows16sC3, PrimResizeSuperAddRows16sC4;
extern const PrimAddRows<float> PrimResizeSuperAddRows32fC1, PrimResizeSuperAddRows32fC3, PrimResizeSuperAddRows32fC4;

// The mode says which ratios are no whole numbers: none, one of these or both.
enum SuperMode : int { SuperWhole = 0, SuperFractionalRows = 1, SuperFractionalColumns = 2, SuperFractional = 3 };

template <class Sample>
struct SuperJob {
  const Sample* src;
  Sample* dst;
  int srcStep, dstStep;
  int srcWidth; // columns after these count nothing; all rows that the cells cover must exist
  int dstWidth, dstHeight;
  double xRatio, yRatio; // source / destination, at least 1
  double scale;          // turns the sum of a cell into its mean
  int stride;
  int mode; // with any other than a SuperMode nothing is done
};

// Returns PrimOk or PrimNoMemory.
template <class Sample>
using PrimSuper = PrimEntry<int(const SuperJob<Sample>& job)>;

extern const PrimSuper<uint8_t> PrimResizeSuper8uC1, PrimResizeSuper8uC3, PrimResizeSuper8uC4;
extern const PrimSuper<uint16_t> PrimResizeSuper16uC1, PrimResizeSuper16uC3, PrimResizeSuper16uC4;
extern const PrimSuper<float> PrimResizeSuper32fC1, PrimResizeSuper32fC3, PrimResizeSuper32fC4;

// ---- Whole calls ----------------------------------------------------------------------------------------------------

// This has the arguments of an entry, in its order.
struct ResizeCall {
  const uint8_t* src;
  int srcWidth, srcHeight, srcStep;
  int x, y, width, height;
  uint8_t* dst;
  int dstStep, dstWidth, dstHeight;
  double xFactor, yFactor;
};

extern const PrimEntry<int(ResizeCall call, int channels, int interpolation)> PrimResizeMain;
extern const PrimEntry<int(ResizeCall call, int channels)> PrimResizeSuperMain;

// ---- Packed 4:2:2. Widths and counts are pairs of pixels, and filtered rows keep the order Y Cb Y Cr ----------------

// This takes a call that has been checked: its region lies in the image, and its destination size is the size to write.
extern const PrimEntry<int(const ResizeCall& call, int interpolation)> PrimResizeYCbCr422Interp_8u;
extern const PrimSuper<uint8_t> PrimResizeYCbCr422Super_8u;

// Luma has an offset and weights for each pixel, chroma for each pair; its offsets are those of the pair's first byte.
template <class Weight>
struct PairColumns {
  const int *luma, *chroma;
  const Weight *lumaWeights, *chromaWeights;
};

template <class Weight, class Value>
using PrimPairsAcross = PrimEntry<void(const uint8_t* row, int pairs, const PairColumns<Weight>& columns, Value* out)>;

// The cubic kernels take an even number of pairs, the forms with _8u any.
extern const PrimPairsAcross<uint16_t, uint16_t> PrimResizeYCbCr422LinearHorz;
extern const PrimPairsAcross<float, float> PrimResizeYCbCr422CubicHorz, PrimResizeYCbCr422CubicHorz_8u;
extern const PrimLinearDown<uint8_t> PrimResizeYCbCr422LinearVert;
extern const PrimDown<uint8_t> PrimResizeYCbCr422CubicVert, PrimResizeYCbCr422CubicVert_8u;

// The job takes a pair as a pixel of four channels; its own columns are not used.
extern const PrimEntry<void(const LinearJob<uint8_t>& job, const PairColumns<uint16_t>& columns)>
    PrimResizeYCbCr422LinearRows_8u;
extern const PrimEntry<void(const RowJob<uint8_t>& job, const PairColumns<float>& columns)>
    PrimResizeYCbCr422CubicRows_8u;

} // namespace orva
