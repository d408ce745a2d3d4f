// Reads H.265 sequence parameter sets (section 7.3.2.2 of the standard).
#pragma once

#include "engine/syntax/bit_reader.h"

namespace orva::h265 {

// Reads up to the usability information. Returns how many frames may be decoded before one that is shown earlier.
uint32_t ReadSequenceSet(BitReader& bits);

} // namespace orva::h265
