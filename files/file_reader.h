// Files that the host has opened. CAVFileReader opens the files of a synchronized recording
// as a set and reports their formats. It doesn't play them yet. An open reader never changes, so any thread may ask it.
#pragma once

#include "companions/engine/containers/file_description.h"
#include "core/api/handle_table.h"
#include "core/api/status.h"
#include "core/runtime/services.h"

#include <vector>

namespace orva {

class CAVFileReader : public HandleObject {
 public:
  static constexpr uint32_t MostFiles = 16;

  Status CreateSynchronized(const std::vector<std::string>& fileNames, uint32_t decoderType);
  const FileDescription* GetSynchronizedFileInfo(uint32_t index) const; // null past the set
  uint32_t VideoFormat() const;                                         // of the first file, as an encoder's number
  double Seconds() const;                                               // of the longest file

 private:
  LibraryServices services;
  std::vector<FileDescription> files;
};

} // namespace orva
