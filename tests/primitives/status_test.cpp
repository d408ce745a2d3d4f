// This tests what entries return for bad arguments, where the order of the checks matters.
#include <climits>
#include <cmath>

#include "primitives/composition/names.h"
#include "primitives/filters/names.h"
#include "tests/primitives/resize8u_filters.h"

namespace orva::test {
namespace {

using namespace filters;

// Calls entries with arguments that are wrong in one or more ways and compares the status, which
// shows the check that comes first. The simple entries have a table of complete calls, each a
// lambda without captures, which is why their images, planes and masks are globals here. The
// resize entries have a table of changes instead: each test starts from a good call, spoils it,
// and runs it on four entries. Both tables are run through AtEveryLevel, so the order of the
// checks may not depend on the level.
uint8_t bytes[256];
int16_t samples[8];
// The planes may share their memory, because only the status is looked at and not what a
// successful call writes.
uint8_t* const planes[4] = {bytes, bytes, bytes, bytes};
uint8_t* const noSecond[4] = {bytes, nullptr, bytes, bytes};
// The missing plane is an error for an entry with four planes, but one with three must not look at
// it.
uint8_t* const noFourth[4] = {bytes, bytes, bytes, nullptr};
const int steps[3] = {16, 16, 16};
// Swaps the first and third channel and keeps the fourth, so it is a valid order for three
// channels as well as for four.
const int redBlue[4] = {2, 1, 0, 3};
// The 3 is already wrong where three channels can be chosen from. With four it is allowed, and the
// 4 at the very end has to be found.
const int wrongOrder[4] = {3, 1, 0, 4};
// The empty mask has a size but no element that is set, which is a different fault from a mask
// without a size.
const uint8_t emptyMask[1] = {0}, mask[1] = {1}, wideMask[2] = {1, 1};

struct Fault {
  const char* what;
  int expected;
  // A plain function pointer takes only lambdas that capture nothing.
  int (*call)();
};

// A call often has two faults, and the expected status tells which is found first: a null source
// with width 0 gives PrimNullPointer. Some expect PrimOk and show what is no fault, such as a step
// of -1 for a single row. Where 1 << 30 pixels have four samples each, the count is 2^32, which 32
// bits would turn into 0, so PrimNoMemory is expected.
const Fault faults[] = {
    {"null before size", PrimNullPointer, [] { return PrimCopy8uC1(nullptr, 1, bytes, 1, 0, 1); }},
    {"no width", PrimBadSize, [] { return PrimCopy8uC1(bytes, 1, bytes, 1, 0, 1); }},
    {"fill nothing", PrimBadSize, [] { return PrimSet16uC1(1, bytes, 1, 1, 0); }},
    {"fourth plane missing", PrimNullPointer, [] { return PrimCopy8uC4P4(bytes, 4, noFourth, 1, 0, 1); }},
    {"fourth plane not needed", PrimOk, [] { return PrimCopy8uC3P3(bytes, 3, noFourth, 1, 1, 1); }},
    {"four channels: step before size", PrimBadStep, [] { return PrimSwapChannels8uC4I(bytes, 0, 0, 1, redBlue); }},
    {"three channels: size before step", PrimBadSize, [] { return PrimSwapChannels8uC3I(bytes, 0, 0, 1, redBlue); }},
    {"negative step", PrimBadStep, [] { return PrimSwapChannels8uC3(bytes, 3, bytes, -3, 1, 1, redBlue); }},
    {"order beyond three", PrimBadOrder, [] { return PrimSwapChannels8uAC4(bytes, 4, bytes, 4, 1, 1, wrongOrder); }},
    {"order beyond four", PrimBadOrder, [] { return PrimSwapChannels8uC4I(bytes, 4, 1, 1, wrongOrder); }},
    {"any step will do", PrimOk, [] { return PrimMulConst8uC1I(2, bytes, -1, 1, 1, 1); }},
    {"scale without step", PrimBadStep, [] { return PrimScale8u16sC1(bytes, 0, samples, 2, 1, 1); }},
    {"scale: size before step", PrimBadSize, [] { return PrimScale16s8uC1(samples, 0, bytes, 1, 0, 1, 2); }},
    {"mirror: size before axis", PrimBadSize, [] { return PrimMirror8uC1I(bytes, 1, 0, 1, 3); }},
    {"mirror: wrong axis", PrimBadAxis, [] { return PrimMirror8uC1I(bytes, 1, 1, 1, 3); }},
    {"one column left to right", PrimBadSize, [] { return PrimMirror8uC1I(bytes, 1, 1, 2, PrimMirrorLeftRight); }},
    {"one column top to bottom", PrimOk, [] { return PrimMirror8uC1I(bytes, 1, 1, 2, PrimMirrorTopBottom); }},
    {"RGB: plane before size", PrimNullPointer, [] { return PrimRgbToYCbCr8uAC4P3(bytes, 4, noSecond, 1, 0, 1); }},
    {"YCbCr: size before plane", PrimBadSize, [] { return PrimYCbCrToRgb8uP3(planes, 1, noSecond, 1, 0, 1); }},
    {"YCrCb: size before plane", PrimBadSize, [] { return PrimYCrCb422ToRgb8uC2P3(bytes, 2, noSecond, 1, 0, 1); }},
    {"BGRA: plane before size", PrimNullPointer, [] { return PrimYCbCrToBgr8uP3C4(noSecond, 1, bytes, 4, 0, 1, 0); }},
    {"unpack: plane before size", PrimNullPointer, [] { return PrimYCbCr422_8uC2P3(bytes, 4, noSecond, steps, 0, 1); }},
    {"4:2:0 needs two rows", PrimBadSize, [] { return PrimYCbCr422ToYCbCr420_8uC2P3(bytes, 4, planes, steps, 2, 1); }},
    {"NV12: empty before plane", PrimBadSize,
     [] { return PrimYCbCr420_8uP2P3(bytes, 1, bytes, 1, noSecond, steps, 0, 1); }},
    {"NV12: plane before pair", PrimNullPointer,
     [] { return PrimYCbCr420_8uP2P3(bytes, 1, bytes, 1, noSecond, steps, 1, 1); }},
    {"compose: plane first", PrimNullPointer,
     [] { return PrimAlphaComposite8uP4(planes, 1, planes, 1, noFourth, 1, 0, 1, 12); }},
    {"compose: size before type", PrimBadSize,
     [] { return PrimAlphaComposite8uP4(planes, 1, planes, 1, planes, 1, 0, 1, 12); }},
    {"compose: wrong type", PrimBadComposition,
     [] { return PrimAlphaComposite8uP4(planes, 1, planes, 1, planes, 1, 1, 1, -1); }},
    {"dilate: step before size", PrimBadStep,
     [] { return PrimDilate8uC1(bytes, 0, bytes, 1, 0, 1, mask, 1, 1, 0, 0); }},
    {"dilate: no mask size", PrimBadMask, [] { return PrimDilate8uC1(bytes, 1, bytes, 1, 1, 1, mask, 0, 1, 0, 0); }},
    {"dilate: empty before anchor", PrimEmptyMask,
     [] { return PrimDilate8uC1(bytes, 1, bytes, 1, 1, 1, emptyMask, 1, 1, 9, 0); }},
    {"dilate: anchor before step", PrimBadAnchor,
     [] { return PrimDilate8uC1(bytes, 1, bytes, 1, 2, 1, mask, 1, 1, 1, 0); }},
    {"dilate: rows overlap", PrimStepTooSmall,
     [] { return PrimDilate8uC1(bytes, 1, bytes, 1, 2, 1, mask, 1, 1, 0, 0); }},
    {"gauss: size before step", PrimBadSize, [] { return PrimFilterGauss8uC1(bytes, 0, bytes, 1, 0, 1, 35); }},
    {"gauss: step before mask", PrimBadStep, [] { return PrimFilterGauss8uC1(bytes, 0, bytes, 1, 1, 1, 35); }},
    {"gauss: wrong mask", PrimBadMask, [] { return PrimFilterGauss8uC1(bytes, 1, bytes, 1, 1, 1, 35); }},
    {"dilate: width that overflows", PrimStepTooSmall,
     [] { return PrimDilate8uC1(bytes, INT_MAX, bytes, INT_MAX, INT_MAX, 1, wideMask, 2, 1, 0, 0); }},
    {"largest: null before size", PrimNullPointer, [] { return PrimMax8uC1(bytes, 1, 0, 1, nullptr); }},
    {"largest of nothing", PrimBadSize, [] { return PrimMax8uC1(bytes, 1, 0, 1, bytes); }},
    {"filter without a kernel", PrimBadMask,
     [] { return PrimFilterGauss3x3(bytes, 1, bytes, 1, 1, 1, 9, PrimFilterC1); }},
    {"filter of no layout", PrimBadMask, [] { return PrimFilterGauss3x3(bytes, 1, bytes, 1, 1, 1, PrimFilter8u, 0); }},
    {"filter of no kind", PrimBadMask,
     [] { return PrimFilterFixed5x5(bytes, 1, bytes, 1, 1, 1, 2, PrimFilter8u, PrimFilterC1); }},
    {"filter: Gauss to wider samples", PrimBadMask,
     [] { return PrimFilterFixed5x5(bytes, 1, bytes, 1, 1, 1, PrimFilterGauss, PrimFilter8uTo16s, PrimFilterC1); }},
    {"filter: three channels to wider samples", PrimBadMask,
     [] { return PrimFilterFixed5x5(bytes, 1, bytes, 1, 1, 1, PrimFilterLaplace, PrimFilter8uTo16s, PrimFilterC3); }},
    {"filter: count that overflows", PrimNoMemory,
     [] { return PrimFilterGauss3x3(bytes, 1, bytes, 1, 1 << 30, 1, PrimFilter8u, PrimFilterC4); }},
    {"filter: work size beyond 32 bits", PrimNoMemory,
     [] { return PrimFilterFixed5x5(bytes, 1, bytes, 1, 89478496, 1, PrimFilterGauss, PrimFilter32f, PrimFilterC1); }},
    {"multiply: null before size", PrimNullPointer, [] { return PrimMulConst8uC1I(0, nullptr, 1, 0, 1, 0); }},
    {"multiply: size before nothing to do", PrimBadSize, [] { return PrimMulConst8uC1I(1, bytes, 1, 1, 0, 0); }},
    {"merge: plane before size", PrimNullPointer, [] { return PrimCopy8uP3C3(noSecond, 1, bytes, 3, 0, 1); }},
    {"pack: no steps", PrimNullPointer, [] { return PrimYCbCr422_8uP3C2(planes, nullptr, bytes, 4, 0, 1); }},
    {"mirror: null before axis", PrimNullPointer, [] { return PrimMirror16uC1(bytes, 2, nullptr, 2, 1, 1, 3); }},
};

// This is a resize of 8 x 8 pixels to half their size, with something wrong.
struct ResizeFault {
  const char* what;
  // The first status is for the entries with whole pixels, the second for the 4:2:2 entry. That
  // one works on pairs of columns and so also refuses odd places and widths.
  int ofPixels, ofPairs;
  // Gets the good call and the interpolation by reference and changes them in place; what it
  // leaves alone stays valid.
  void (*spoil)(ResizeCall& call, int& interpolation);
};

// A result's size is rounded: 8 rows at 0.06 make 0.48 and so none, and 8 columns at 0.18 make
// 1.44 and so one, which is enough for pixels but not for a pair. Regions beyond the source are
// cut and not refused, even where 2 + (INT_MAX - 1) no longer fits an int.
const ResizeFault resizeFaults[] = {
    {"null before size", PrimNullPointer, PrimNullPointer,
     [](auto& call, int&) { call.dst = nullptr, call.width = 0; }},
    {"size before place", PrimBadSize, PrimBadSize, [](auto& call, int&) { call.y = -1, call.x = 8; }},
    {"place before destination", PrimOutsideSource, PrimOutsideSource,
     [](auto& call, int&) { call.x = 9, call.dstWidth = 0; }},
    {"destination before factor", PrimBadSize, PrimBadSize,
     [](auto& call, int&) { call.dstHeight = 0, call.xFactor = 0; }},
    {"odd place before factor", PrimBadFactor, PrimBadSize, [](auto& call, int&) { call.x = 1, call.xFactor = 0; }},
    {"odd width", PrimOk, PrimBadSize, [](auto& call, int&) { call.width = 7; }},
    {"one column of capacity", PrimOk, PrimBadSize, [](auto& call, int&) { call.dstWidth = 1; }},
    {"factor before interpolation", PrimBadFactor, PrimBadFactor,
     [](auto& call, int& how) { call.yFactor = -1, how = 3; }},
    {"factor is no number", PrimBadFactor, PrimBadFactor, [](auto& call, int&) { call.yFactor = std::nan(""); }},
    {"factor without end", PrimOk, PrimOk, [](auto& call, int&) { call.xFactor = call.yFactor = HUGE_VAL; }},
    {"interpolation before result", PrimBadInterpolation, PrimBadInterpolation,
     [](auto& call, int& how) { call.xFactor = 0.01, how = 3; }},
    {"Lanczos", PrimOk, PrimBadInterpolation, [](auto&, int& how) { how = PrimLanczos; }},
    {"under half a row", PrimEmptyResult, PrimEmptyResult, [](auto& call, int&) { call.yFactor = 0.06; }},
    {"one column", PrimOk, PrimEmptyResult, [](auto& call, int&) { call.xFactor = 0.18; }},
    {"enlarging by means", PrimBadInterpolation, PrimBadFactor,
     [](auto& call, int& how) { call.yFactor = 1.01, how = PrimSuperSampling; }},
    {"means of nothing", PrimBadFactor, PrimBadFactor,
     [](auto& call, int& how) { call.xFactor = 0, how = PrimSuperSampling; }},
    {"region that overflows", PrimOk, PrimOk,
     [](auto& call, int&) { call.x = call.y = 2, call.width = call.height = INT_MAX - 1; }},
    {"rows beyond 32 bits", PrimNoMemory, PrimNoMemory,
     [](auto& call, int&) { call.dstWidth = INT_MAX, call.xFactor = 1e9; }},
};

TEST(PrimStatus, FirstFaultOfAResizeDecides) {
  AtEveryLevel([](PrimLevel) {
    for (const ResizeFault& fault : resizeFaults)
      for (const auto& [entry, pixelBytes] :
           {std::pair{&PrimResize8uC1, 1}, {&PrimResize8uC3, 3}, {&PrimResize8uC4, 4}, {&PrimResizeYCbCr422_8u, 2}}) {
        // The images are made anew for each fault and entry, with widths in samples, so a pixel of
        // four channels takes four columns.
        const Image src(8 * pixelBytes, 8);
        // The copy has to be taken before the call, as it is what the destination is compared with
        // afterwards.
        Image dst(4 * pixelBytes, 4), before = dst;
        // The good call takes all 8 x 8 pixels at factor 0.5, which fills the 4 x 4 destination
        // exactly.
        ResizeCall call{src.Data(), 8, 8, src.Step(), 0, 0, 8, 8, dst.Data(), dst.Step(), 4, 4, 0.5, 0.5};
        int interpolation = PrimLinear;
        // This must come after the call and the interpolation have their good values, or these
        // would overwrite the fault.
        fault.spoil(call, interpolation);
        const int status = Resize(*entry, call, interpolation);
        // Two bytes a pixel occur only for the 4:2:2 entry, so this number also picks the column
        // of the table.
        EXPECT_EQ(status, pixelBytes == 2 ? fault.ofPairs : fault.ofPixels) << entry->name << ": " << fault.what;
        // This works both ways: a refused call must leave the destination alone, and a successful
        // one must have changed it.
        EXPECT_EQ(bool(Same(dst, before)), status != PrimOk) << entry->name << ": " << fault.what;
      }
  });
}

TEST(PrimStatus, FirstFaultDecides) {
  AtEveryLevel([](PrimLevel) {
    // EXPECT and not ASSERT lets the remaining faults run after a failure, and the text names the
    // one that failed.
    for (const Fault& fault : faults) EXPECT_EQ(fault.call(), fault.expected) << fault.what;
  });
}

} // namespace
} // namespace orva::test
