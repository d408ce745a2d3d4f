// The imaging primitives are the kernels that run on every frame.
//
// Every entry is called like a function, PrimCopy8uC1(src, srcStep, ...), and runs the variant made for this CPU,
// which InitCpuDispatch chooses once when the library is loaded; before that the generic variant runs. An entry
// takes no lock and shares nothing with other threads, so any number of them may call it at once; work memory is the
// calling thread's own and is used again by its next call. Source and destination must not overlap except where an
// entry works in place.
//
// An image is a pointer to its first pixel, a step (bytes from one row to the next) and a width and height in pixels.
// Steps may be negative unless an entry refuses them with PrimBadStep. Planes come as an array of pointers. Names end
// in element type and layout: 8u and 16u unsigned, 16s signed; C3 three interleaved channels, AC4 four of which the
// last is left alone, P3 three planes, C2 packed 4:2:2, I in place.
//
// To find the code of a name, look for its line PRIM_BIND(name, code). dispatch/ has the binding (bind.h), vectors and
// shared helpers; pixel/, composition/, filters/, resize8u/ and resize16s/ each list in names.h what stands behind
// their entries.
#pragma once

#include <cstdint>

#include "primitives/dispatch/entry.h"

namespace orva {

// Every entry returns one of these. On an error nothing has been written.
enum PrimStatus : int {
  PrimOk = 0,
  PrimNothingToResize = 1, // the source region does not reach the destination region
  PrimOutsideSource = 29,  // the source region starts outside the image
  PrimBadSize = -6,
  PrimNullPointer = -8,
  PrimNoMemory = -9,
  PrimBadStep = -14,
  PrimBadAxis = -21,
  PrimBadInterpolation = -22,
  PrimBadFactor = -23,
  PrimBadMask = -33,
  PrimBadAnchor = -34,
  PrimStepTooSmall = -37,
  PrimBadComposition = -50,
  PrimBadChannels = -53,
  PrimEmptyMask = -59,
  PrimBadOrder = -60,
  PrimEmptyResult = -201,
};

enum PrimMirrorAxis : int { PrimMirrorTopBottom = 0, PrimMirrorLeftRight = 1, PrimMirrorBoth = 2 };

enum PrimMaskSize : int { PrimMask3x3 = 33, PrimMask5x5 = 55 };

// The first six take colors as they are and multiply them by their alpha, the others are multiplied already.
enum PrimAlphaType : int {
  PrimAlphaOver,
  PrimAlphaIn,
  PrimAlphaOut,
  PrimAlphaATop,
  PrimAlphaXor,
  PrimAlphaPlus,
  PrimAlphaOverPremul,
  PrimAlphaInPremul,
  PrimAlphaOutPremul,
  PrimAlphaATopPremul,
  PrimAlphaXorPremul,
  PrimAlphaPlusPremul,
};

enum PrimInterpolation : int {
  PrimNearest = 1,
  PrimLinear = 2,
  PrimCubic = 4,
  PrimCubicBSpline = 5, // this and the next two: PrimResizeShift16sC1 only
  PrimCubicCatmullRom = 6,
  PrimCubicB05C03 = 7,
  PrimSuperSampling = 8, // for making images smaller
  PrimLanczos = 16,
  // PrimResizeShift16sC1 takes one of these on top, for the pixels that its result covers only in part:
  PrimFadeEdges = 1 << 30,    // the pixels get their part of the result
  PrimBlendEdges = INT32_MIN, // they also keep the other part of what they hold
};

// Chooses the variants for this CPU. This is called once, when the library is loaded.
int InitCpuDispatch();

// ---- Memory for images: blocks start on a 32-byte boundary ----------------------------------------------------------

void* PrimMalloc(int bytes); // returns null when bytes is below 1 or memory is short
void PrimFree(void* block);
uint8_t* PrimImageMalloc8uC1(int width, int height, int* step); // gives null and a step of 0 on failure
void PrimImageFree(void* image);

// ---- Copies and fills -----------------------------------------------------------------------------------------------

using PrimCopyFunction = int(const uint8_t* src, int srcStep, uint8_t* dst, int dstStep, int width, int height);
extern const PrimEntry<PrimCopyFunction> PrimCopy8uC1;
extern const PrimEntry<PrimCopyFunction> PrimCopy8uC3;
extern const PrimEntry<PrimCopyFunction> PrimCopy8uC4;
extern const PrimEntry<PrimCopyFunction> PrimCopy16uC1;

extern const PrimEntry<int(uint8_t value, uint8_t* dst, int dstStep, int width, int height)> PrimSet8uC1;
extern const PrimEntry<int(uint16_t value, uint8_t* dst, int dstStep, int width, int height)> PrimSet16uC1;

// ---- Channels -------------------------------------------------------------------------------------------------------

using PrimSplitFunction = int(const uint8_t* src, int srcStep, uint8_t* const* dstPlanes, int dstStep, int width,
                              int height);
extern const PrimEntry<PrimSplitFunction> PrimCopy8uC3P3;
extern const PrimEntry<PrimSplitFunction> PrimCopy8uC4P4;

using PrimMergeFunction = int(const uint8_t* const* srcPlanes, int srcStep, uint8_t* dst, int dstStep, int width,
                              int height);
extern const PrimEntry<PrimMergeFunction> PrimCopy8uP3C3;
extern const PrimEntry<PrimMergeFunction> PrimCopy8uP4C4;

// Channel c of the result is channel order[c] of the source.
using PrimSwapInPlaceFunction = int(uint8_t* image, int step, int width, int height, const int* order);
extern const PrimEntry<PrimSwapInPlaceFunction> PrimSwapChannels8uC3I;
extern const PrimEntry<PrimSwapInPlaceFunction> PrimSwapChannels8uC4I;

using PrimSwapFunction = int(const uint8_t* src, int srcStep, uint8_t* dst, int dstStep, int width, int height,
                             const int* order);
extern const PrimEntry<PrimSwapFunction> PrimSwapChannels8uC3;
extern const PrimEntry<PrimSwapFunction> PrimSwapChannels8uAC4;

// ---- Mirrors --------------------------------------------------------------------------------------------------------

using PrimMirrorInPlaceFunction = int(uint8_t* image, int step, int width, int height, int axis);
extern const PrimEntry<PrimMirrorInPlaceFunction> PrimMirror8uC1I;
extern const PrimEntry<PrimMirrorInPlaceFunction> PrimMirror16uC1I;
extern const PrimEntry<PrimMirrorInPlaceFunction> PrimMirror8uC3I;

using PrimMirrorFunction = int(const uint8_t* src, int srcStep, uint8_t* dst, int dstStep, int width, int height,
                               int axis);
extern const PrimEntry<PrimMirrorFunction> PrimMirror8uC1;
extern const PrimEntry<PrimMirrorFunction> PrimMirror16uC1;

// ---- Arithmetic on samples ------------------------------------------------------------------------------------------

// Every byte becomes byte * value / 2^scaleFactor, to nearest with ties to even, at most 255.
extern const PrimEntry<int(uint8_t value, uint8_t* image, int step, int width, int height, int scaleFactor)>
    PrimMulConst8uC1I;

// These map the whole range of one type onto the whole range of the other. A roundHint of 2 rounds to nearest.
extern const PrimEntry<int(const uint8_t* src, int srcStep, int16_t* dst, int dstStep, int width, int height)>
    PrimScale8u16sC1;
extern const PrimEntry<int(const int16_t* src, int srcStep, uint8_t* dst, int dstStep, int width, int height,
                           int roundHint)>
    PrimScale16s8uC1;

// ---- RGB and YCbCr, BT.601 video range ------------------------------------------------------------------------------

extern const PrimEntry<PrimSplitFunction> PrimRgbToYCbCr8uAC4P3;
extern const PrimEntry<PrimSplitFunction> PrimRgbToYCbCr8uC3P3;
extern const PrimEntry<PrimCopyFunction> PrimRgbToYCbCr8uC3;

extern const PrimEntry<PrimSplitFunction> PrimYCrCb422ToRgb8uC2P3; // bytes Y Cr Y Cb

extern const PrimEntry<int(const uint8_t* const* srcPlanes, int srcStep, uint8_t* const* dstPlanes, int dstStep,
                           int width, int height)>
    PrimYCbCrToRgb8uP3;
extern const PrimEntry<int(const uint8_t* const* srcPlanes, int srcStep, uint8_t* dst, int dstStep, int width,
                           int height, uint8_t alpha)>
    PrimYCbCrToBgr8uP3C4;

// Brings the planes Y, Cb, Cr to another matrix, where columns x rows lumas share their chroma: 1 or 2 each. Cb and Cr,
// counted from 128, are added to Y with the first two weights, to Cb with the next two and to Cr with the last two, in
// units of 1/512. A weight is below 1/4. The destination may be the source.
extern const PrimEntry<int(const uint8_t* const* srcPlanes, const int* srcSteps, uint8_t* const* dstPlanes,
                           const int* dstSteps, int width, int height, int columns, int rows, const int16_t* weights)>
    PrimChangeMatrix8uP3;

// ---- 4:2:2 and 4:2:0 layouts; packed 4:2:2 is Y Cb Y Cr. An odd last column or row is left out ---------------------

using PrimUnpackYCbCrFunction = int(const uint8_t* src, int srcStep, uint8_t* const* dstPlanes, const int* dstSteps,
                                    int width, int height);
extern const PrimEntry<PrimUnpackYCbCrFunction> PrimYCbCr422_8uC2P3;
extern const PrimEntry<PrimUnpackYCbCrFunction> PrimYCbCr422ToYCbCr420_8uC2P3; // keeps the chroma of the even rows

using PrimPackYCbCrFunction = int(const uint8_t* const* srcPlanes, const int* srcSteps, uint8_t* dst, int dstStep,
                                  int width, int height);
extern const PrimEntry<PrimPackYCbCrFunction> PrimYCbCr422_8uP3C2;
extern const PrimEntry<PrimPackYCbCrFunction> PrimYCrCb420ToYCbCr422_8uP3C2; // planes Y, Cr, Cb

extern const PrimEntry<int(const uint8_t* srcY, int srcYStep, const uint8_t* srcCbCr, int srcCbCrStep, uint8_t* dst,
                           int dstStep, int width, int height)>
    PrimYCbCr420ToYCbCr422_8uP2C2;
extern const PrimEntry<int(const uint8_t* srcY, int srcYStep, const uint8_t* srcCbCr, int srcCbCrStep,
                           uint8_t* const* dstPlanes, const int* dstSteps, int width, int height)>
    PrimYCbCr420_8uP2P3;

// ---- Composition and neighborhoods ---------------------------------------------------------------------------------

// Plane 3 is alpha. The destination may be exactly one of the sources.
extern const PrimEntry<int(const uint8_t* const* src1Planes, int src1Step, const uint8_t* const* src2Planes,
                           int src2Step, uint8_t* const* dstPlanes, int dstStep, int width, int height, int type)>
    PrimAlphaComposite8uP4;

// Gives the largest byte under the non-zero bytes of the mask. It reads as far around the image as the mask reaches.
extern const PrimEntry<int(const uint8_t* src, int srcStep, uint8_t* dst, int dstStep, int width, int height,
                           const uint8_t* mask, int maskWidth, int maskHeight, int anchorX, int anchorY)>
    PrimDilate8uC1;

// This reads one pixel (PrimMask3x3) or two (PrimMask5x5) around the image, so it can't work in place.
extern const PrimEntry<int(const uint8_t* src, int srcStep, uint8_t* dst, int dstStep, int width, int height,
                           int maskSize)>
    PrimFilterGauss8uC1;

// ---- Resize: factors are destination / source -----------------------------------------------------------------------

using PrimResizeFunction = int(const uint8_t* src, int srcWidth, int srcHeight, int srcStep, int roiX, int roiY,
                               int roiWidth, int roiHeight, uint8_t* dst, int dstStep, int dstWidth, int dstHeight,
                               double xFactor, double yFactor, int interpolation);
extern const PrimEntry<PrimResizeFunction> PrimResize8uC1;
extern const PrimEntry<PrimResizeFunction> PrimResize8uC3;
extern const PrimEntry<PrimResizeFunction> PrimResize8uC4;
extern const PrimEntry<PrimResizeFunction> PrimResizeYCbCr422_8u; // packed Y Cb Y Cr

// This resize can also shift the image. It needs a work buffer, whose size the query gives.
extern const PrimEntry<int(int srcX, int srcY, int srcRoiWidth, int srcRoiHeight, int dstX, int dstY, int dstRoiWidth,
                           int dstRoiHeight, int channels, int interpolation, int* size)>
    PrimResizeShiftGetBufferSize;
extern const PrimEntry<int(const int16_t* src, int srcWidth, int srcHeight, int srcStep, int srcX, int srcY,
                           int srcRoiWidth, int srcRoiHeight, int16_t* dst, int dstStep, int dstX, int dstY,
                           int dstRoiWidth, int dstRoiHeight, double xFactor, double yFactor, double xShift,
                           double yShift, int interpolation, uint8_t* buffer)>
    PrimResizeShift16sC1;

} // namespace orva
