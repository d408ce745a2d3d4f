// The index of an MP4 file says most things twice: how many numbers a table has, how many samples there are, how long
// all of them take. Nearly all writers also put the chunks, which hold some samples each, one behind the other. So
// where one number is damaged, the others tell what it was.
#pragma once

#include "companions/mp4/boxes.h"
#include "engine/file/file_bytes.h"

namespace orva::repair {

// Returns the index as it has to be, or nothing where no fault is found, or none that can be cured.
std::optional<source::Patch> MendTables(const source::FileBytes& bytes, const mp4::Box& index,
                                        const std::vector<mp4::Box>& media);

} // namespace orva::repair
