// These are the parts of the shifted resize behind PrimResizeShift16sC1, from the outside in:
//
//   plan.cpp          checks a call and decides which destination pixels it writes
//   shift.cpp         the main pass: maps rows and columns to the source (mapping.h, tables.h) and picks the kernels
//   *_border.cpp      write the pixels that have a tap outside the image
//   interior.cpp      writes the others, with the passes of cubic.cpp and resize8u/, which has the linear row loop too
//   linear_words.h    the path of audio, in vectors
//   super.cpp         super-sampling, which has no border; blocks.cpp has its special cases
//   rim.cpp           on request, the pixels around the result that it covers in part
//
// Below the entry everything exists for all sample types, and nothing checks its arguments or allocates. Where a family
// has a name without a layout, that one is for pixels of three or four channels, and C1 for one channel and for planes.
#pragma once

#include <cstdint>

#include "primitives/dispatch/entry.h"
#include "primitives/resize16s/jobs.h"
#include "primitives/resize16s/plan.h"
#include "primitives/resize8u/names.h"

namespace orva {

// ---- The stages of a call -------------------------------------------------------------------------------------------

extern const PrimEntry<decltype(resize::PlanShift)> PrimResizeShiftCheck;

enum PrimSampleType : int { PrimSamples8u, PrimSamples16u, PrimSamples32f, PrimSamples16s };

// `src` and `dst` are whole images, or if `planar` arrays of `channels` planes; the numbers from `dstX` to
// `interpolation` are those of the plan. With an unknown interpolation or type nothing is written.
extern const PrimEntry<int(const void* src, int srcWidth, int srcHeight, int srcStep, void* dst, int dstStep, int dstX,
                           int dstY, int width, int height, double xRatio, double yRatio, double xOffset,
                           double yOffset, double areaFactor, int interpolation, void* buffer, int stride, int channels,
                           int sampleType, bool planar)>
    PrimResizeShiftMain;

// `dst` is the first of width x height whole pixels; the edges are those of the plan.
using PrimShiftRim = PrimEntry<void(int16_t* dst, int dstStep, int width, int height, double edgeLeft, double edgeRight,
                                    double edgeTop, double edgeBottom)>;

extern const PrimShiftRim PrimResizeShiftEdgeBlend, PrimResizeShiftEdgeScale;

// ---- Tables ---------------------------------------------------------------------------------------------------------

inline constexpr int shiftCubicTaps = 4; // they stand at -1 to 2

// This table serves integer samples.
extern const PrimEntry<resize::ShiftTable<uint16_t>(const resize::ShiftAxis& axis, int stride,
                                                    resize::WorkBlocks& work)>
    PrimResizeShiftLinearColumns;

using PrimTapWeights = PrimEntry<resize::WeightsKernel>;

extern const PrimTapWeights PrimResizeShiftCubicWeightsLagrange, PrimResizeShiftCubicWeightsBSpline,
    PrimResizeShiftCubicWeightsCatmullRom, PrimResizeShiftCubicWeightsB05C03;

// ---- Borders --------------------------------------------------------------------------------------------------------

template <class Sample>
using PrimLinearBorder = PrimEntry<void(const resize::LinearShiftJob<Sample>& job)>;
template <class Sample>
using PrimFilterBorder = PrimEntry<void(const resize::ShiftJob<Sample>& job)>;

extern const PrimLinearBorder<uint8_t> PrimResizeShiftLinearBorder8uC1, PrimResizeShiftLinearBorder8u;
extern const PrimLinearBorder<uint16_t> PrimResizeShiftLinearBorder16uC1, PrimResizeShiftLinearBorder16u;
extern const PrimLinearBorder<int16_t> PrimResizeShiftLinearBorder16sC1, PrimResizeShiftLinearBorder16s;
extern const PrimLinearBorder<float> PrimResizeShiftLinearBorder32fC1, PrimResizeShiftLinearBorder32f;

extern const PrimFilterBorder<uint8_t> PrimResizeShiftCubicBorder8uC1, PrimResizeShiftCubicBorder8u;
extern const PrimFilterBorder<uint16_t> PrimResizeShiftCubicBorder16uC1, PrimResizeShiftCubicBorder16u;
extern const PrimFilterBorder<int16_t> PrimResizeShiftCubicBorder16sC1, PrimResizeShiftCubicBorder16s;
extern const PrimFilterBorder<float> PrimResizeShiftCubicBorder32fC1, PrimResizeShiftCubicBorder32f;

extern const PrimFilterBorder<uint8_t> PrimResizeShiftLanczosBorder8uC1, PrimResizeShiftLanczosBorder8u;
extern const PrimFilterBorder<uint16_t> PrimResizeShiftLanczosBorder16uC1, PrimResizeShiftLanczosBorder16u;
extern const PrimFilterBorder<int16_t> PrimResizeShiftLanczosBorder16sC1, PrimResizeShiftLanczosBorder16s;
extern const PrimFilterBorder<float> PrimResizeShiftLanczosBorder32fC1, PrimResizeShiftLanczosBorder32f;

// ---- Interiors: every row and column has a weight for each tap ------------------------------------------------------

template <class Sample>
using PrimFilterDown = PrimDown<Sample, const float*>;

extern const PrimAcross<uint8_t> PrimResizeShiftCubicHorz8uC1, PrimResizeShiftCubicHorz8uC3,
    PrimResizeShiftCubicHorz8uC4;
extern const PrimAcross<uint16_t> PrimResizeShiftCubicHorz16uC1, PrimResizeShiftCubicHorz16uC3,
    PrimResizeShiftCubicHorz16uC4;
extern const PrimAcross<int16_t> PrimResizeShiftCubicHorz16sC1, PrimResizeShiftCubicHorz16sC3,
    PrimResizeShiftCubicHorz16sC4;
extern const PrimAcross<float> PrimResizeShiftCubicHorz32fC1, PrimResizeShiftCubicHorz32fC3,
    PrimResizeShiftCubicHorz32fC4;

extern const PrimFilterDown<uint8_t> PrimResizeShiftCubicVert8u, PrimResizeShiftCubicVert8uAC4;
extern const PrimFilterDown<uint16_t> PrimResizeShiftCubicVert16u, PrimResizeShiftCubicVert16uAC4;
extern const PrimFilterDown<int16_t> PrimResizeShiftCubicVert16s, PrimResizeShiftCubicVert16sAC4;
extern const PrimFilterDown<float> PrimResizeShiftCubicVert32f, PrimResizeShiftCubicVert32fAC4;

extern const PrimRows<uint8_t> PrimResizeShiftCubicInterior8uC1, PrimResizeShiftCubicInterior8u;
extern const PrimRows<uint16_t> PrimResizeShiftCubicInterior16uC1, PrimResizeShiftCubicInterior16u;
extern const PrimRows<int16_t> PrimResizeShiftCubicInterior16sC1, PrimResizeShiftCubicInterior16s;
extern const PrimRows<float> PrimResizeShiftCubicInterior32fC1, PrimResizeShiftCubicInterior32f;

extern const PrimRows<uint8_t> PrimResizeShiftLanczosInterior8uC1, PrimResizeShiftLanczosInterior8u;
extern const PrimRows<uint16_t> PrimResizeShiftLanczosInterior16uC1, PrimResizeShiftLanczosInterior16u;
extern const PrimRows<int16_t> PrimResizeShiftLanczosInterior16sC1, PrimResizeShiftLanczosInterior16s;
extern const PrimRows<float> PrimResizeShiftLanczosInterior32fC1, PrimResizeShiftLanczosInterior32f;

// ---- Super-sampling -------------------------------------------------------------------------------------------------

template <class Sample>
using PrimShiftSuper = PrimEntry<void(const resize::AreaJob<Sample>& job)>;

// These take jobs whose cells are whole pixels in both directions.
extern const PrimShiftSuper<uint8_t> PrimResizeShiftSuper8uC1, PrimResizeShiftSuper8uC3, PrimResizeShiftSuper8uC4;
extern const PrimShiftSuper<uint16_t> PrimResizeShiftSuper16uC1, PrimResizeShiftSuper16uC3, PrimResizeShiftSuper16uC4;
extern const PrimShiftSuper<int16_t> PrimResizeShiftSuper16sC1, PrimResizeShiftSuper16sC3, PrimResizeShiftSuper16sC4;
extern const PrimShiftSuper<float> PrimResizeShiftSuper32fC1, PrimResizeShiftSuper32fC3, PrimResizeShiftSuper32fC4;

// These take any job.
extern const PrimShiftSuper<uint8_t> PrimResizeShiftSuperEdge8uC1, PrimResizeShiftSuperEdge8uC3,
    PrimResizeShiftSuperEdge8uC4;
extern const PrimShiftSuper<uint16_t> PrimResizeShiftSuperEdge16uC1, PrimResizeShiftSuperEdge16uC3,
    PrimResizeShiftSuperEdge16uC4;
extern const PrimShiftSuper<int16_t> PrimResizeShiftSuperEdge16sC1, PrimResizeShiftSuperEdge16sC3,
    PrimResizeShiftSuperEdge16sC4;
extern const PrimShiftSuper<float> PrimResizeShiftSuperEdge32fC1, PrimResizeShiftSuperEdge32fC3,
    PrimResizeShiftSuperEdge32fC4;

// The names give the columns and then the rows of a block.
using PrimShiftBlocks = PrimEntry<void(const resize::BlockJob& job)>;

extern const PrimShiftBlocks PrimResizeShiftSuper32fC1X2Y2, PrimResizeShiftSuper32fC1X2Y4,
    PrimResizeShiftSuper32fC1X2Y8, PrimResizeShiftSuper32fC1X2Y16;
extern const PrimShiftBlocks PrimResizeShiftSuper32fC1X4Y2, PrimResizeShiftSuper32fC1X4Y4,
    PrimResizeShiftSuper32fC1X4Y8, PrimResizeShiftSuper32fC1X4Y16;
extern const PrimShiftBlocks PrimResizeShiftSuper32fC1X8Y2, PrimResizeShiftSuper32fC1X8Y4,
    PrimResizeShiftSuper32fC1X8Y8, PrimResizeShiftSuper32fC1X8Y16;
extern const PrimShiftBlocks PrimResizeShiftSuper32fC1X16Y2, PrimResizeShiftSuper32fC1X16Y4,
    PrimResizeShiftSuper32fC1X16Y8, PrimResizeShiftSuper32fC1X16Y16;

// Moves the `count` pixels of a row of 32-bit sums up by `left`, and repeats its ends `left` and `right` times.
using PrimShiftReplicate = PrimEntry<void(uint32_t* row, int count, int left, int right, int stride)>;

extern const PrimShiftReplicate PrimResizeShiftReplicateEdgesC1, PrimResizeShiftReplicateEdgesC3,
    PrimResizeShiftReplicateEdgesC4;

} // namespace orva
