// This function carries out edit decision lists. include/orva/editing.h describes their format.
#pragma once

#include "files/editing/operation.h"

namespace orva::editing {

Status MergeByEdl(const std::string& edlName, const Progress& progress);

} // namespace orva::editing
