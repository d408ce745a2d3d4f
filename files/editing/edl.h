// Edit decision lists. The file format is described in include/orva/editing.h.
#pragma once

#include "files/editing/operation.h"

namespace orva::editing {

Status MergeByEdl(const std::string& edlName, const Progress& progress);

} // namespace orva::editing
