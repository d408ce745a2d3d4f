/*
 * These helpers map the share that each nested step has done onto the host's single percentage,
 * and they compare and open the files of an operation.
 */
#include "files/editing/operation.h"

#include "core/api/failure.h"
#include "core/runtime/configuration.h"
#include "core/runtime/log.h"
#include "platform/staged_file.h"

#include <atomic>

namespace orva::editing {

void Progress::Reset() const {
  if (percent) std::atomic_ref(*percent).store(0, std::memory_order_relaxed);
}

void Progress::Set(double share) const {
  if (!percent) return;
  const std::atomic_ref value(*percent);
  const double reached = first + span * std::min(share, 1.0);
  // The upper limit catches sums of parts that rounding carries past 100.
  if (reached > value.load(std::memory_order_relaxed)) value.store(std::min(reached, 100.0), std::memory_order_relaxed);
}

// Parts can be nested. Part(1, 4) of the whole has a `first` of 25 and a `span` of 25, so Set(0.5)
// on it means 37.5 percent.
Progress Progress::Part(double index, double count) const {
  Progress part = *this;
  part.span = span / count;
  part.first = first + index * part.span;
  return part;
}

Status CheckIsOtherFile(const std::string& outputName, const std::string& sourceName) {
  if (!platform::IsSameFile(outputName, sourceName)) return status::Success;
  return Fail(status::InvalidArgument, "%s: the output is also a source", outputName);
}

std::optional<FileTracks> OpenSource(const std::string& name) {
  auto source = FileTracks::Open({.path = name, .segmentDirectory = configuration.PlaylistDirectory()});
  if (!source) Reject("%s can't be opened: %s", name, WhyUnreadable(name));
  return source;
}

} // namespace orva::editing
