// A staged file is written under a temporary name beside its target, and replaces the target only when it is complete.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

namespace orva::platform {

class StagedFile {
 public:
  StagedFile() = default;
  StagedFile(const StagedFile&) = delete;
  StagedFile& operator=(const StagedFile&) = delete;
  ~StagedFile(); // removes a file that was not committed

  // Creates an empty file. Its name has the target's stem and ends in `suffix`, which has no dot. A link as target is
  // followed. Returns false when the directory takes no file, or the target is write-protected, being recorded or no
  // regular file.
  // One that `hasParts` lists other files, which only its writer can remove. So the exit leaves it alone.
  bool Create(const std::string& target, std::string_view suffix = {}, bool hasParts = false);
  const std::string& Path() const { return path; } // absolute; empty unless it is created and not yet committed
  bool Commit();                                   // false also when a recording has begun under the target's name
  // The exit ends threads of the host's that are still writing.
  static void RemoveAllAtExit();

 private:
  std::string path, target;
};

// Writes the whole file and waits until the disk has it, or leaves an older one as it was. Where a directory takes no
// file, the older one is written in place. Returns why it has failed, or nothing.
std::string ReplaceFile(const std::string& path, std::span<const uint8_t> bytes);

// Two paths may lead to the same file by whatever names and links.
bool IsSameFile(const std::string& first, const std::string& second);

} // namespace orva::platform
