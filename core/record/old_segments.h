// A recording that starts again under its name replaces the first file of the one before, whose numbered segments would
// look like parts of the new recording. So these get other names, which takes long for thousands of them on a network
// share.
#pragma once

#include "core/open_files.h"

#include <chrono>
#include <cstdint>
#include <future>
#include <map>
#include <mutex>
#include <optional>
#include <string>

namespace orva {

// Any thread may use it, while others do.
class OldSegments {
 public:
  explicit OldSegments(std::string name) : name(std::move(name)) {} // of the recording: "a.mp4"

  // Gives "a.1.mp4", "a.2.mp4" and so on names like "a.old.1.mp4", up to the number `last`. One that is being written
  // keeps its name.
  void Rename(uint32_t last);
  void RenameAll(); // once
  void WaitForAll(std::chrono::milliseconds limit) const { finished.wait_for(limit); }

 private:
  void Find();
  void RenameOne(uint32_t number) const;

  const std::string name;
  std::once_flag search;                      // It comes first, and settles the next three.
  std::optional<FileClaim> turn;              // Until all are renamed, a later recording of this name doesn't search.
  std::string label;                          // "old."
  std::map<uint32_t, std::once_flag> renamed; // by number: whoever comes first renames it
  std::promise<void> finishing;
  const std::shared_future<void> finished = finishing.get_future();
};

} // namespace orva
