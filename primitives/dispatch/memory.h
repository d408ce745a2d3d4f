// This allocates and moves memory, beside the allocation entries of prim.h.
#pragma once

#include <cstdint>

#include "primitives/dispatch/entry.h"

namespace orva {

// The blocks start on a 32-byte boundary, and are counted in bytes or in elements of 16, 32 and 64 bits. The result is
// null for a count below 1, for more than 2 GiB and when memory is short. PrimAlignedFree and PrimFree release any of
// them.
void* PrimAlignedMalloc(int bytes);
void* PrimMalloc16(int count);
void* PrimMalloc32(int count);
void* PrimMalloc64(int count);
void PrimAlignedFree(void* block);

// The source and destination of a move may overlap, those of a copy may not.
using PrimMoveFunction = int(const void* src, void* dst, int count);
extern const PrimEntry<PrimMoveFunction> PrimMoveVec16, PrimMoveVec32, PrimCopyVec32;
extern const PrimEntry<int(void* dst, int count)> PrimZeroVec8u;

} // namespace orva
