// A StagedMediaFile is the StagedFile for the file writer: its name selects the target's container, and a playlist that
// is given up takes its segments with it. This header is free of libav, so that the library can use it too.
#pragma once

#include "platform/staged_file.h"

namespace orva::containers {

class StagedMediaFile : public platform::StagedFile {
 public:
  ~StagedMediaFile();
  bool Create(const std::string& target);
};

} // namespace orva::containers
