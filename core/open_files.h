// The record files that this process is writing or finishing, by name, so that no two writers ever share one.
#pragma once

#include <string>

namespace orva::open_files {

// Takes a name for writing. Waits while an earlier file of that name is being finished; false while it is being
// written.
bool Claim(const std::string& name);
void MarkFinishing(const std::string& name);
void Release(const std::string& name);
bool IsTaken(const std::string& name);

} // namespace orva::open_files
