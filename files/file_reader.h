// Files that the host has opened. CAVFileReader opens the files of a synchronized recording
// as a set and reports their formats. It doesn't play them yet. An open reader never changes, so any thread may ask it.
#pragma once

#include "companions/engine/containers/file_description.h"
#include "core/services.h"

#include <vector>

namespace orva {

class CAVFileReader {
 public:
  static constexpr uint32_t MostFiles = 16;

  virtual ~CAVFileReader() = default;

  // A status code.
  uint32_t CreateSynchronized(const std::vector<std::string>& fileNames, uint32_t decoderType);
  const FileDescription* GetSynchronizedFileInfo(uint32_t index) const; // null past the set
  uint32_t VideoFormat() const;                                         // of the first file, as an encoder's number
  double Seconds() const;                                               // of the longest file

 private:
  LibraryServices services;
  std::vector<FileDescription> files;
};

} // namespace orva
