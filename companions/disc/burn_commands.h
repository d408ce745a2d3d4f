// Does all work on drives with libisoburn, which stands on libburn and libisofs. It takes the commands of the program
// xorriso, whose manual page describes them. It is loaded at first use, and stays loaded.
#pragma once

#include <string>
#include <vector>

namespace orva::optical {

struct BurnResult {
  bool isDone = false;
  std::string output; // of commands that report something
};

bool HasBurnLibrary();
// Runs the commands, and logs why one fails. The library has one state for the whole process, so a call
// waits until the one before it has ended.
BurnResult RunBurnCommands(std::vector<std::string> commands);

} // namespace orva::optical
