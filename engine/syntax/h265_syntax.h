// Reads H.265 sequence parameter sets (section 7.3.2.2 of the standard).
#pragma once

#include "engine/syntax/bit_reader.h"

namespace orva::h265 {

void SkipSequenceSet(BitReader& bits); // up to the usability information

} // namespace orva::h265
