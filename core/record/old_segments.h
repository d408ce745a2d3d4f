// A recording that starts again under its name replaces the first file of the one before, and its numbered segments
// would look like parts of the new recording. So these get other names, which takes long for thousands of them on a
// network share.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <string>
#include <vector>

namespace orva {

// Any thread may use it, while others do.
class OldSegments {
 public:
  static constexpr uint32_t All = UINT32_MAX;

  explicit OldSegments(std::string name) : name(std::move(name)) {} // of the recording: "a.mp4"
  // Gives "a.1.mp4", "a.2.mp4" and so on names like "a.old.1.mp4" that are not in use yet, and returns once all up to
  // the number `last` have theirs. One that is being written keeps its name.
  void Rename(uint32_t last = All);

 private:
  std::vector<uint32_t> Find();
  void RenameOne(uint32_t number) const;

  const std::string name;
  std::string label; // "old"; for the thread that is busy

  std::mutex lock; // guards the others, and is not held while the disk is waited for
  std::condition_variable changed;
  bool isBusy = false; // with the disk, and only one thread at a time
  bool areFound = false;
  std::vector<uint32_t> left; // the numbers of those that still have their old names, the lowest one last
};

} // namespace orva
