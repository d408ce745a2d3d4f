// An input file is a regular file that is read, possibly while it grows. Any thread may use it once it is open.
#pragma once

#include <cstdint>
#include <span>
#include <string>

namespace orva::platform {

class InputFile {
 public:
  InputFile() = default;
  InputFile(const InputFile&) = delete;
  InputFile& operator=(const InputFile&) = delete;
  ~InputFile();

  bool Open(const std::string& path); // once; pipes and devices, which may block or never end, are refused
  uint64_t Size() const;
  size_t Read(uint64_t position, std::span<uint8_t> bytes) const; // fewer at the end of the file and after an error

 private:
  int descriptor = -1;
};

} // namespace orva::platform
