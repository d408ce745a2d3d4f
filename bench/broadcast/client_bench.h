// Measures our server and our client together, in this process.
#pragma once

namespace orva::bench {

void MeasureEndToEndDelay();
void MeasureManyClients();

} // namespace orva::bench
