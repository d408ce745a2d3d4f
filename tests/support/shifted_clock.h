// Sets the wall clock of this process, and only of it. The steady clocks run on, as they do when the machine's time is
// set. Link shifted_clock.cpp into the test.
#pragma once

namespace orva::test {

void ShiftWallClock(double seconds); // from the true time

} // namespace orva::test
