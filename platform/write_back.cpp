/*
 * Add collects what was written, BeginStep has the disk start on it, and Finish waits until it is
 * stored. Two steps are kept because the disk may still fail the one before. Their bytes are held
 * only for files that don't seem to lie on this machine, so that Finish can write them again.
 */
#include "platform/write_back.h"

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <sys/vfs.h>
#include <unistd.h>
#include <utility>

namespace orva::platform {
namespace {

// Some file systems have nothing between them and their disk, and answer that.
bool IsSync(int result) { return !result || errno == EINVAL || errno == ENOSYS || errno == EOPNOTSUPP; }

// Major number 0 means that no block device is behind the file, as with a network share. The file
// systems listed below have it too, though they are local. If neither call succeeds, the file
// counts as remote.
bool LiesOnThisMachine(int file) {
  struct stat facts;
  if (fstat(file, &facts) == 0 && major(facts.st_dev)) return true;
  constexpr unsigned long WithoutDevice[] = {BTRFS_SUPER_MAGIC, OVERLAYFS_SUPER_MAGIC, TMPFS_MAGIC};
  struct statfs system;
  return fstatfs(file, &system) == 0 && std::ranges::count(WithoutDevice, system.f_type);
}

} // namespace

WriteBack::WriteBack(int file) : file(file), keepsBytes(!LiesOnThisMachine(file)) {}

void WriteBack::Add(uint64_t position, std::span<const uint8_t> bytes) {
  // Smaller steps would cost a hard disk with many recordings much of its time.
  constexpr uint64_t StepBytes = 2 << 20;
  constexpr std::chrono::seconds LongestStep{5};
  latest.size += bytes.size();
  if (keepsBytes) {
    // After a piece of 100 bytes at 0 is cut to 60, a write at 60 follows it in the file but not
    // in `bytes`, which still has 100. It gets a piece of its own.
    const auto goesOn = [&](const Piece& last) { // It may have been cut.
      return last.at + last.size == position && last.begin + last.size == latest.bytes.size();
    };
    if (latest.pieces.empty() || !goesOn(latest.pieces.back()))
      latest.pieces.push_back({position, latest.bytes.size(), 0});
    latest.pieces.back().size += bytes.size();
    latest.bytes.insert(latest.bytes.end(), bytes.begin(), bytes.end());
  }
  if (latest.size >= StepBytes || std::chrono::steady_clock::now() - began >= LongestStep) BeginStep();
}

void WriteBack::BeginStep() {
  began = std::chrono::steady_clock::now();
  // This waits for the step before and starts the new one, so after success the bytes in `storing`
  // can go.
  if (!IsSync(sync_file_range(file, 0, 0, SYNC_FILE_RANGE_WAIT_BEFORE | SYNC_FILE_RANGE_WRITE))) {
    failure = errno;
    return;
  }
  std::swap(latest, storing);
  latest.pieces.clear(); // its memory is used again
  latest.bytes.clear();
  latest.size = 0;
}

void WriteBack::Cut(uint64_t size) {
  // The inner min keeps the subtraction from wrapping. Of 50 bytes at 100, a cut to 120 leaves 20,
  // and a cut to 80 leaves 0.
  for (Step* step : {&storing, &latest})
    for (Piece& piece : step->pieces) piece.size = std::min<uint64_t>(piece.size, size - std::min(size, piece.at));
}

bool WriteBack::WriteAgain(const Step& step) const {
  return std::ranges::all_of(step.pieces, [&](const Piece& piece) {
    for (size_t done = 0; done < piece.size;) {
      const ssize_t written = pwrite(file, &step.bytes[piece.begin + done], piece.size - done, off_t(piece.at + done));
      if (written <= 0) return false;
      done += size_t(written);
    }
    return true;
  });
}

int WriteBack::Finish() {
  if (failure && !keepsBytes) loss = failure;
  // The older step goes first, so that where both wrote the same place, the later bytes win.
  // Without kept bytes there are no pieces, and only fdatasync has work to do.
  if ((failure && !(WriteAgain(storing) && WriteAgain(latest))) || !IsSync(fdatasync(file))) return failure = errno;
  storing = latest = {};
  return failure = 0;
}

} // namespace orva::platform
