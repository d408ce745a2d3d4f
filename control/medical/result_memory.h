// Keeps the texts that exports hand to the host. Each thread has its own, so that no call ends the result of another
// thread.
#pragma once

#include <memory>
#include <string>

namespace orva {

struct ThreadResults {
  std::string fileInfo, annotations;
  std::u16string wideFileInfo;
  std::string patientInfo;
};

// They outlast the thread, which may have passed them on, until a new thread gets its ID.
std::shared_ptr<ThreadResults> ResultsOfThisThread();

} // namespace orva
