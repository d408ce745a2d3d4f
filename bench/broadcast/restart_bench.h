// Measures what starts and stops leave behind, and how long a stop takes.
#pragma once

#include <functional>
#include <string>

namespace orva::bench {

// Prints, without a line end, what `rounds` calls after a first one add to the process.
void PrintGrowth(const std::string& name, int rounds, const std::function<void()>& round);
void MeasureRestarts();
void MeasureStopsAgainstFrozenPeers();

} // namespace orva::bench
