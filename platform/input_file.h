// An input file is a regular file that is read, possibly while it grows. Any thread may use it once it is open.
#pragma once

#include <atomic>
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

  // From now on, a block that a dying disk can't read is zeros. With very many, the disk or the way to it is gone.
  void BridgeUnreadable() { bridgesUnreadable = true; }
  bool HasMetUnreadable() const { return unreadableBlocks > 0; }
  bool IsGone() const { return unreadableBlocks >= MostUnreadable; }

 private:
  static constexpr uint32_t MostUnreadable = 4096;

  int descriptor = -1;
  bool bridgesUnreadable = false;
  mutable std::atomic<uint32_t> unreadableBlocks = 0; // each time that it was tried
};

} // namespace orva::platform
