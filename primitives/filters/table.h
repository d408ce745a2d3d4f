// The table has every name of this directory with its kernel. names.h reads it to declare the names, filters.cpp to
// bind them.
//
// A row gives a kernel, its template arguments and up to three names, without the prefix PrimFilter or PrimStat. The
// rows for several layouts append the layout to each name and pass it as the first template argument.
//
// Most kernels have a name in each of three sets. Mind the first two: in a 3-tap or box pass, "Column" of the first set
// and "Row" of the second are vertical, "Row" of the first and "Col" of the second horizontal. The third says Vert and
// Horz. Two passes that belong together must agree in their bias.

// clang-format off
#define NAME3(prefix, suffix, kernel, name)      PRIM_FILTER_ROW(prefix##name##suffix, kernel)
// A macro is not expanded again inside its own expansion, so a list of names is walked by a chain
// of different macros, one for each length. __VA_OPT__ drops the last step when no name is left;
// without it a row with one name would go on to paste a second one from the prefix and suffix
// alone.
#define NAME2(prefix, suffix, kernel, name, ...) NAME3(prefix, suffix, kernel, name) __VA_OPT__(NAME3(prefix, suffix, kernel, __VA_ARGS__))
// The head of the chain takes the first name and leaves up to two for NAME2. A fourth name would
// reach NAME3 as a fifth argument and fail to compile. Prefix and suffix may be empty, since
// pasting with an empty argument leaves the other part as it is: PrimStat, no suffix and
// FindByteRow8u give PrimStatFindByteRow8u. The kernel has to arrive as one macro argument, so one
// with commas in its template arguments needs parentheses around it.
#define NAMES(prefix, suffix, kernel, name, ...) NAME3(prefix, suffix, kernel, name) __VA_OPT__(NAME2(prefix, suffix, kernel, __VA_ARGS__))
// Takes the parentheses off an argument list. A row writes its template arguments in parentheses
// so that they pass through the macros as one argument; placed before such a list, this macro
// turns (Box3, float, float) into Box3, float, float between the angle brackets.
#define LIST(...) __VA_ARGS__
// Does the same for a list that follows another template argument, and so begins with a comma. For
// an empty list it gives nothing, not even the comma: (Smallest) makes RegionExtremes<Layout::C1,
// Smallest>, while () makes RegionRange<Layout::C1>. With LIST and a fixed comma the second would
// not compile.
#define MORE(...) __VA_OPT__(,) __VA_ARGS__
// The layout is used twice, as the end of the name and as the first template argument, so the two
// cannot disagree. For C4, the Laplace5x5Row16s32s row binds PrimFilterLaplace5x5Row16s32sC4 to
// WeighByMaskRows<Layout::C4, Laplace5, int16_t, int32_t>. The parentheses around the kernel keep
// its commas from splitting the argument. They also make decltype give a reference to the
// function, which is why names.h removes a reference before it forms the entry type.
#define IN(layout, prefix, kernel, arguments, ...) NAMES(prefix, layout, (kernel<Layout::layout MORE arguments>), __VA_ARGS__)

// For kernels without a layout parameter, and for rows that spell the layout out among the
// arguments, as Laplace5x5Column16s16s does with Layout::C1. Nothing is appended to the names, so
// the 5x5 derivative rows write the C1 at the end of their horizontal names themselves.
#define ONE(kernel, arguments, ...)              NAMES(PrimFilter, , (kernel<LIST arguments>), __VA_ARGS__)
// Unlike ONE, this passes Layout::C1 to the kernel and appends C1, so DiffRow16s becomes
// PrimFilterDiffRow16sC1. The row's arguments are put in place before IN is expanded, so they
// spread over its parameters, while the template arguments stay together in their parentheses.
#define ONLY_C1(...)                             IN(C1, PrimFilter, __VA_ARGS__)
// Serves the horizontal passes that write three work rows. They need no AC4 form, because a fourth
// element in a work row does no harm: the vertical pass for AC4 skips it when it writes the
// destination. An AC4 Gauss filter therefore runs PrimFilterGauss5x5Row8u16uC4 first and
// PrimFilterGauss5x5Column16u8uAC4 after it.
#define BUT_AC4(...)                             ONLY_C1(__VA_ARGS__) IN(C3, PrimFilter, __VA_ARGS__) IN(C4, PrimFilter, __VA_ARGS__)
// Serves box means. The AC4 form cannot stand in for C4: with a count of 8 it writes elements 0 to
// 2 and 4 to 6, and leaves 3 and 7 as they were. The bias in a row has to match the vertical pass
// that fills its work row. Sum5Column16s32s adds 5 * 32768 = 163840 to each sum, and
// Mean5x5Row32s16s takes the same amount off each of its five taps.
#define BUT_C4(...)                              ONLY_C1(__VA_ARGS__) IN(C3, PrimFilter, __VA_ARGS__) IN(AC4, PrimFilter, __VA_ARGS__)
// A row with three names yields twelve entries, as for HighPass5 on bytes. The kernel must take
// the layout as its first template parameter and handle all four values. The count of a row pass
// still includes the fourth element for AC4: ten pixels are a count of 40, of which 30 elements
// are written.
#define ALL(...)                                 BUT_AC4(__VA_ARGS__) IN(AC4, PrimFilter, __VA_ARGS__)
// For AddMaskRows, where each result depends only on the five work elements at its own index. The
// number of channels then makes no difference, and one kernel under the plain name is enough
// unless elements must be skipped. The layout is put in front of the row's own arguments, so
// (Gauss5, uint16_t, uint8_t) becomes AddMaskRows<Layout::C1, Gauss5, uint16_t, uint8_t>. The list
// must not be empty, or a comma would be left over.
#define PLAIN_AND_AC4(kernel, arguments, ...)    ONE(kernel, (Layout::C1, LIST arguments), __VA_ARGS__) IN(AC4, PrimFilter, kernel, arguments, __VA_ARGS__)
// One channel stands apart from the other layouts because the rows differ: Min8u and MinMax8u are
// bound here for C1, but Max8u is not. These kernels take a width in pixels, not a count of
// elements as the filter passes do.
#define STAT_C1(...)                             IN(C1, PrimStat, __VA_ARGS__)
// FindValue has no need of an AC4 form, since it reads just the first byte of a pixel and only the
// distance between pixels matters: for C3, pixel 2 is read at src[6], for C4 at src[8]. One
// channel is covered by FindByte, which takes its arguments in another order and returns the
// index.
#define STAT_C3_C4(...)                          IN(C3, PrimStat, __VA_ARGS__) IN(C4, PrimStat, __VA_ARGS__)
// Here AC4 differs from C4, because the kernels write one result for each channel. RegionExtremes
// scans the rectangle once per channel, so C4 takes four scans and AC4 three; the fourth channel
// is skipped before its scan starts, and its result byte stays untouched. A scan ends early after
// a row in which it met 0 for Smallest or 255 for Largest.
#define STAT_BUT_C1(...)                         STAT_C3_C4(__VA_ARGS__) IN(AC4, PrimStat, __VA_ARGS__)

// ---- 3x3, vertical passes
ONE(Vertical3, (Box3, uint8_t, uint16_t),                      Sum3Column8u16u, Box3x3Row8u16u)
ONE(Vertical3, (Box3, int8_t, int16_t),                        Sum3Column8s16s, Box3x3Row8s16s)
ONE(Vertical3, (Box3, int16_t, int32_t, bias16s),              Sum3Column16s32s, Box3x3Row16s32u)
ONE(Vertical3, (Box3, float, float),                           Sum3Column32f, Box3x3Row32f, ColumnSum3Vert32f)
ONE(Vertical3, (Binomial3, uint8_t, uint16_t),                 Gauss3x3Column8u16u, Gauss3x3Row8u16u, Gauss3x3Vert8u16u)
ONE(Vertical3, (Binomial3, int8_t, int16_t, bias8s),           BinomColumn8s16s, Binomial3x3Row8s16u)
ONE(Vertical3, (Binomial3, int8_t, int16_t),                   SobelSmoothVert8s16s)
ONE(Vertical3, (Binomial3, int16_t, int32_t, bias16s),         Gauss3x3Column16s32s, Gauss3x3Row16s32u)
ONE(Vertical3, (Binomial3, float, float),                      Gauss3x3Column32f, Gauss3x3Row32f, Gauss3x3Vert32f)
ONE(Vertical3, (LastMinusFirst3, uint8_t, int16_t),            DiffColumn8u16s, Deriv3x3RowDiff8u16s)
ONE(Vertical3, (LastMinusFirst3, int8_t, int16_t),             DiffColumn8s16s, Deriv3x3RowDiff8s16s, CentralDiffVert8s16s)
ONE(Vertical3, (LastMinusFirst3, int16_t, int32_t),            DiffColumn16s32s, Deriv3x3RowDiff16s32s)
ONE(Vertical3, (LastMinusFirst3, float, float),                DiffColumn32f, Deriv3x3RowDiff32f, CentralDiffVert32f)
ONE(Vertical3, (Scharr3, uint8_t, int16_t),                    ScharrSmoothColumn8u16s, Scharr3x3RowSmooth8u16u, ScharrSmoothVert8u16s)
ONE(Vertical3, (Scharr3, int8_t, int16_t, bias8s),             ScharrSmoothColumn8s16s, Scharr3x3RowSmooth8s16u)
ONE(Vertical3, (Scharr3, int8_t, int16_t),                     ScharrSmoothVert8s16s)
ONE(Vertical3, (Scharr3, float, float),                        ScharrSmoothColumn32f, Scharr3x3RowSmooth32f, ScharrSmoothVert32f)
ONE(Vertical3, (SecondDifference3, uint8_t, int16_t),          SecondDiffColumn8u16s, Deriv3x3RowSecondDiff8u16s, SecondDiffVert8u16s)
ONE(Vertical3, (SecondDifference3, int8_t, int16_t),           SecondDiffColumn8s16s, Deriv3x3RowSecondDiff8s16s, SecondDiffVert8s16s)
ONE(Vertical3, (SecondDifference3, float, float),              SecondDiffColumn32f, Deriv3x3RowSecondDiff32f, SecondDiffVert32f)

// ---- 3x3, horizontal passes
ALL(Mean3, (Binomial3, 16, uint16_t, uint8_t),                 Gauss3x3Row16u8u, Gauss3x3Col16u8u, Gauss3x3Horz8u)
ALL(Mean3, (Binomial3, 16, int32_t, int16_t, bias16s),         Gauss3x3Row32s16s, Gauss3x3Col32u16s)
ALL(Mean3, (Binomial3, 16, float, float),                      Gauss3x3Row32f, Gauss3x3Col32f, Gauss3x3Horz32f)
BUT_C4(Mean3, (Box3, 9, uint16_t, uint8_t),                    Mean3x3Row8u, Box3x3Col16u8u, Box3x3Horz8u)
BUT_C4(Mean3, (Box3, 9, int32_t, int16_t, bias16s),            Mean3x3Row16s, Box3x3Col32u16s, Box3x3Horz16s)
BUT_C4(Mean3, (Box3, 9, float, float),                         Mean3x3Row32f, Box3x3Col32f, Box3x3Horz32f)
ALL(Horizontal3, (Box3, int16_t, uint8_t),                     Sum3Row16s8u, Box3x3ColSum16s8u)
ALL(Horizontal3, (Box3, int32_t, int16_t),                     Sum3Row32s16s, Box3x3ColSum32s16s)
ALL(Horizontal3, (Box3, float, float),                         Sum3Row32f, Box3x3ColSum32f, PrewittSmoothHorz32f)
ALL(Horizontal3, (Binomial3, int16_t, uint8_t),                BinomRow16s8u, Binomial3x3ColSum16s8u)
ONLY_C1(Horizontal3, (Binomial3, int16_t, int16_t),            BinomRow16s, Binomial3x3ColSum16s, SobelSmoothHorz16s)
ALL(Horizontal3, (Binomial3, int32_t, int16_t),                BinomRow32s16s, Binomial3x3ColSum32s16s)
ALL(Horizontal3, (Binomial3, float, float),                    BinomRow32f, Binomial3x3ColSum32f, SobelSmoothHorz32f)
ALL(Horizontal3, (FirstMinusLastOrZero3, uint16_t, uint8_t),   DiffRow16u8u, Deriv3x3ColNegDiff16u8u)
ONLY_C1(Horizontal3, (FirstMinusLast3, int16_t, int16_t, Overflow::Saturates), DiffRow16s, Deriv3x3ColNegDiff16s, CentralDiffNegHorz16s)
ALL(Horizontal3, (FirstMinusLast3, int32_t, int16_t),          DiffRow32s16s, Deriv3x3ColNegDiff32u16s)
ALL(Horizontal3, (FirstMinusLast3, float, float),              DiffRow32f, Deriv3x3ColNegDiff32f, CentralDiffNegHorz32f)
ONLY_C1(Horizontal3, (LastMinusFirst3, int16_t, int16_t, Overflow::Saturates), DiffRevRow16s, Deriv3x3ColDiff16s, CentralDiffHorz16s)
ONLY_C1(Horizontal3, (LastMinusFirst3, float, float),          DiffRevRow32f, Deriv3x3ColDiff32f, CentralDiffHorz32f)
ONLY_C1(Horizontal3, (Scharr3, int16_t, int16_t),              ScharrSmoothRow16s, Scharr3x3ColSmooth16s, ScharrSmoothHorz16s)
ONLY_C1(Horizontal3, (Scharr3, float, float),                  ScharrSmoothRow32f, Scharr3x3ColSmooth32f, ScharrSmoothHorz32f)
ONLY_C1(Horizontal3, (SecondDifference3, int16_t, int16_t),    SecondDiffRow16s, Deriv3x3ColSecondDiff16s, SecondDiffHorz16s)
ONLY_C1(Horizontal3, (SecondDifference3, float, float),        SecondDiffRow32f, Deriv3x3ColSecondDiff32f, SecondDiffHorz32f)
ALL(CenterLessBox3, (9, uint8_t, uint16_t, uint8_t),           HighPass3x3Row8u, HighPass3x3Col16u8u)
ONLY_C1(CenterLessBox3, (9, uint8_t, uint16_t, int16_t),       HighPass3x3Row8u16s, HighPass3x3Col16u16s)
ONLY_C1(CenterLessBox3, (9, int8_t, int16_t, int16_t),         HighPass3x3Row8s16s, HighPass3x3Col16s16s)
ALL(CenterLessBox3, (9, int16_t, int32_t, int16_t, bias16s),   HighPass3x3Row16s, HighPass3x3Col32u16s)
ALL(CenterLessBox3, (9, float, float, float),                  HighPass3x3Row32f, HighPass3x3Col32f, HighPass3x3Horz32f)
ALL(CenterLessBox3, (17, uint8_t, uint16_t, uint8_t),          Sharpen3x3Row8u, Sharpen3x3Col16u8u, Sharpen3x3Horz8u)
ALL(CenterLessBox3, (17, int16_t, int32_t, int16_t, bias16s),  Sharpen3x3Row16s, Sharpen3x3Col32u16s, Sharpen3x3Horz16s)
ALL(CenterLessBox3, (17, float, float, float),                 Sharpen3x3Row32f, Sharpen3x3Col32f, Sharpen3x3Horz32f)

// ---- 3x3 Gauss, horizontal pass first
NAMES(PrimFilter, , GaussHorizontal3,                          Gauss3x3Row8u32u, Gauss3x3Horz8u32u)
NAMES(PrimFilter, , GaussVertical3,                            Gauss3x3Column32u8u, Gauss3x3Vert32u8u)

// ---- 5x5 Gauss and Laplace. Laplace5x5Row16s32s for C1 and C3 depends on the level: see names.h
BUT_AC4(WeighByMaskRows, (Gauss5, uint8_t, uint16_t),          Gauss5x5Row8u16u, Gauss5x5Horz8u)
BUT_AC4(WeighByMaskRows, (Gauss5, int16_t, int32_t),           Gauss5x5Row16s32s, Gauss5x5Horz16s)
BUT_AC4(WeighByMaskRows, (Gauss5, float, float),               Gauss5x5Row32f, Gauss5x5Horz32f)
BUT_AC4(WeighByMaskRows, (Laplace5, uint8_t, int16_t),         Laplace5x5Row8u16s, Laplace5x5Horz8u)
ONLY_C1(WeighByMaskRows, (Laplace5, int8_t, int16_t),          Laplace5x5Row8s16s, Laplace5x5Horz8s)
IN(C4, PrimFilter, WeighByMaskRows, (Laplace5, int16_t, int32_t), Laplace5x5Row16s32s)
BUT_AC4(WeighByMaskRows, (Laplace5, int16_t, int32_t),         Laplace5x5Horz16s)
BUT_AC4(WeighByMaskRows, (Laplace5, float, float),             Laplace5x5Row32f, Laplace5x5Horz32f)
PLAIN_AND_AC4(AddMaskRows, (Gauss5, uint16_t, uint8_t),        Gauss5x5Column16u8u, Gauss5x5Col16u8u, Gauss5x5Vert8u)
PLAIN_AND_AC4(AddMaskRows, (Gauss5, int32_t, int16_t),         Gauss5x5Column32s16s, Gauss5x5Col32s16s, Gauss5x5Vert16s)
PLAIN_AND_AC4(AddMaskRows, (Gauss5, float, float),             Gauss5x5Column32f, Gauss5x5Col32f, Gauss5x5Vert32f)
PLAIN_AND_AC4(AddMaskRows, (Laplace5, int16_t, uint8_t),       Laplace5x5Column16s8u, Laplace5x5Col16s8u, Laplace5x5Vert8u)
ONE(AddMaskRows, (Layout::C1, Laplace5, int16_t, int16_t),     Laplace5x5Column16s16s, Laplace5x5Col16s, Laplace5x5Vert8u16s)
PLAIN_AND_AC4(AddMaskRows, (Laplace5, int32_t, int16_t),       Laplace5x5Column32s16s, Laplace5x5Col32s16s, Laplace5x5Vert16s)
PLAIN_AND_AC4(AddMaskRows, (Laplace5, float, float),           Laplace5x5Column32f, Laplace5x5Col32f, Laplace5x5Vert32f)

// ---- 5x5 mean and high-pass
ONE(SumFiveRows, (uint8_t, uint16_t),                          Sum5Column8u16u, Box5x5RowSum8u16u, ColumnSum5Vert8u16u)
ONE(SumFiveRows, (int16_t, int32_t, bias16s),                  Sum5Column16s32s, Box5x5RowSum16s32u)
ONE(SumFiveRows, (int16_t, int32_t),                           ColumnSum5Vert16s32s)
ONE(SumFiveRows, (float, float),                               Box5x5RowSum32f, ColumnSum5Vert32f)
ONE(SlideFiveRows, (uint8_t, uint16_t),                        Sum5ColumnUpdate8u16u, Box5x5RowSlide8u16u, ColumnSum5Slide8u16u)
ONE(SlideFiveRows, (int16_t, int32_t),                         Sum5ColumnUpdate16s32s, Box5x5RowSlide16s32u, ColumnSum5Slide16s32s)
ONE(SlideFiveRows, (float, float),                             Box5x5RowSlide32f, ColumnSum5Slide32f)
BUT_C4(Mean5, (uint16_t, uint8_t),                             Mean5x5Row16u8u, Box5x5Col16u8u, Box5x5Horz8u)
BUT_C4(Mean5, (int32_t, int16_t, bias16s),                     Mean5x5Row32s16s, Box5x5Col32u16s)
BUT_C4(Mean5, (int32_t, int16_t),                              Box5x5Horz16s)
BUT_C4(Mean5, (float, float),                                  Box5x5Col32f, Box5x5Horz32f)
ALL(HighPass5, (uint8_t, uint16_t),                            HighPass5x5Row8u, HighPass5x5Col16u8u, HighPass5x5Horz8u)
ALL(HighPass5, (int16_t, int32_t, bias16s),                    HighPass5x5Row16s, HighPass5x5Col32u16s)
ALL(HighPass5, (int16_t, int32_t),                             HighPass5x5Horz16s)
ALL(HighPass5, (float, float),                                 HighPass5x5Col32f, HighPass5x5Horz32f)

// ---- 5x5 derivatives
ONE(Horizontal5, (Binomial5, uint8_t, int16_t),                Binom5Row8u16sC1, Sobel5x5RowSmooth8u16sC1, SobelSmooth5Horz8u16sC1)
ONE(Horizontal5, (Binomial5, int8_t, int16_t),                 Binom5Row8s16sC1, Sobel5x5RowSmooth8s16sC1, SobelSmooth5Horz8s16sC1)
ONE(Horizontal5, (Binomial5, float, float),                    Binom5Row32fC1, Sobel5x5RowSmooth32fC1, SobelSmooth5Horz32fC1)
ONE(Horizontal5, (FirstMinusLast5, uint8_t, int16_t),          Diff5Row8u16sC1, Sobel5x5RowDiff8u16sC1, SobelDiff5Horz8u16sC1)
ONE(Horizontal5, (FirstMinusLast5, int8_t, int16_t),           Diff5Row8s16sC1, Sobel5x5RowDiff8s16sC1, SobelDiff5Horz8s16sC1)
ONE(Horizontal5, (FirstMinusLast5, float, float),              Diff5Row32fC1, Sobel5x5RowDiff32fC1, SobelDiff5Horz32fC1)
ONE(Horizontal5, (SecondDifference5, uint8_t, int16_t),        SecondDiff5Row8u16sC1, Sobel5x5RowSecondDiff8u16sC1, SecondDiff5Horz8u16sC1)
ONE(Horizontal5, (SecondDifference5, int8_t, int16_t),         SecondDiff5Row8s16sC1, Sobel5x5RowSecondDiff8s16sC1, SecondDiff5Horz8s16sC1)
ONE(Horizontal5, (SecondDifference5, float, float),            SecondDiff5Row32fC1, Sobel5x5RowSecondDiff32fC1, SecondDiff5Horz32fC1)
ONE(Vertical5, (Binomial5, int16_t),                           Binom5Column16s, Sobel5x5ColSmooth16s, SobelSmooth5Vert16s)
ONE(Vertical5, (Binomial5, float),                             Binom5Column32f, Sobel5x5ColSmooth32f, SobelSmooth5Vert32f)
ONE(Vertical5, (LastMinusFirst5, int16_t),                     Diff5Column16s, Sobel5x5ColDiff16s, SobelDiff5Vert16s)
ONE(Vertical5, (LastMinusFirst5, float),                       Diff5Column32f, Sobel5x5ColDiff32f, SobelDiff5Vert32f)
ONE(Vertical5, (SecondDifference5, int16_t),                   SecondDiff5Column16s, Sobel5x5ColSecondDiff16s, SecondDiff5Vert16s)
ONE(Vertical5, (SecondDifference5, float),                     SecondDiff5Column32f, Sobel5x5ColSecondDiff32f, SecondDiff5Vert32f)

// ---- Whole images
ALL(SmoothImage, (Gauss3x3),                                   Gauss3x3Direct16u, Gauss3x3Roi16u)
ALL(SmoothImage, (Gauss5x5),                                   Gauss5x5Direct16u, Gauss5x5Roi16u)
BUT_C4(SmoothImage, (Box3x3),                                  Box3x3Direct16u, Box3x3Roi16u)
BUT_C4(SmoothImage, (Box5x5),                                  Box5x5Direct16u, Box5x5Roi16u)
NAMES(Prim, , EndOfRun,                                        EndKernels, FilterFinish, StoreFence)

// ---- Statistics. PrimStatMax8uC1 is on the frame path: see composition/dilate.h
STAT_C1(RegionExtremes, (Smallest),                            Min8u)
STAT_BUT_C1(RegionExtremes, (Smallest),                        Min8u)
STAT_BUT_C1(RegionExtremes, (Largest),                         Max8u)
STAT_C1(RegionRange, (),                                       MinMax8u)
STAT_BUT_C1(RegionRange, (),                                   MinMax8u)
STAT_BUT_C1(RowExtremes, (Smallest),                           MinRow8u)
STAT_BUT_C1(RowExtremes, (Largest),                            MaxRow8u)
NAMES(PrimStat, , (ExtremePosition<Smallest>),                 MinPos8uC1)
NAMES(PrimStat, , (ExtremePosition<Largest>),                  MaxPos8uC1)
STAT_C3_C4(FindValue, (),                                      FindValue8u)
NAMES(PrimStat, , FindByte,                                    FindByteRow8u)

#undef NAME3
#undef NAME2
#undef NAMES
#undef LIST
#undef MORE
#undef IN
#undef ONE
#undef ONLY_C1
#undef BUT_AC4
#undef BUT_C4
#undef ALL
#undef PLAIN_AND_AC4
#undef STAT_C1
#undef STAT_C3_C4
#undef STAT_BUT_C1
#undef PRIM_FILTER_ROW
// clang-format on
