// The tables of an MP4 file's index tell for each track how many bytes a sample has, how many samples lie in a row, a
// chunk, and where each chunk begins. Nearly all writers put the chunks of all tracks one behind the other, so two of
// these tables tell what is wrong in the third.
#pragma once

#include "companions/engine/file/file_bytes.h"
#include "companions/mp4/boxes.h"

namespace orva::repair {

// Returns the index as it has to be, or nothing where no fault is found, or none that can be cured.
std::optional<source::Patch> MendTables(const source::FileBytes& bytes, const mp4::Box& index,
                                        const std::vector<mp4::Box>& media);

} // namespace orva::repair
