// A recording that starts again under its name replaces the first file of the one before, and its numbered segments
// would look like parts of the new recording. So these get other names, which takes long for thousands of them on a
// network share.
#pragma once

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

namespace orva {

// Any thread may use it, while others do.
class OldSegments {
 public:
  static constexpr uint32_t All = UINT32_MAX;

  // `name` is that of the recording: "a.mp4". If a recording starts while an earlier start is still renaming, each
  // renames the segments that it has found.
  static std::shared_ptr<OldSegments> Of(const std::string& name);

  // Gives "a.1.mp4", "a.2.mp4" and so on names like "a.old.1.mp4" that are not in use yet, and returns once all up to
  // the number `last` have theirs. One that is being written keeps its name.
  void Rename(uint32_t last = All);
  void WaitForAll(std::chrono::milliseconds limit); // while another thread renames them

 private:
  OldSegments(std::string name, std::shared_ptr<OldSegments> earlier)
      : name(std::move(name)), earlier(std::move(earlier)) {}
  std::vector<uint32_t> Find();
  std::vector<uint32_t> FindLeft(); // the numbers of those that it will still rename
  void RenameOne(uint32_t number) const;

  const std::string name;
  const std::shared_ptr<OldSegments> earlier; // of the start before, if that is still busy
  // ---- For the thread that is busy
  uint32_t generation = 0;
  std::string label; // "old"

  std::mutex lock; // guards the others, and is not held while the disk is waited for
  std::condition_variable changed;
  bool isBusy = false; // with the disk, and only one thread at a time
  bool areFound = false;
  std::vector<uint32_t> left; // the numbers of those that still have their old names, the lowest one last
};

} // namespace orva
