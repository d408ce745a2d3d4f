#include "platform/input_file.h"

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace orva::platform {

InputFile::~InputFile() {
  if (descriptor >= 0) close(descriptor);
}

bool InputFile::Open(const std::string& path) {
  // Without O_NONBLOCK the opening of a pipe would wait for its writer.
  descriptor = open(path.c_str(), O_RDONLY | O_NONBLOCK | O_NOCTTY | O_CLOEXEC);
  struct stat facts;
  return descriptor >= 0 && fstat(descriptor, &facts) == 0 && S_ISREG(facts.st_mode);
}

uint64_t InputFile::Size() const {
  struct stat facts;
  return fstat(descriptor, &facts) == 0 ? uint64_t(facts.st_size) : 0;
}

size_t InputFile::Read(uint64_t position, std::span<uint8_t> bytes) const {
  constexpr size_t BlockBytes = 4096;
  size_t done = 0;
  while (done < bytes.size()) {
    ssize_t count = pread(descriptor, &bytes[done], bytes.size() - done, off_t(position + done));
    if (count < 0 && errno == EINTR) continue;
    if (count < 0 && errno == EIO && !IsGone()) ++unreadableBlocks;
    if (count < 0 && errno != EIO && errno != EINVAL) unreadableBlocks = MostUnreadable;
    if (count < 0 && errno == EIO && bridgesUnreadable && !IsGone()) {
      const size_t left = BlockBytes - (position + done) % BlockBytes;
      count = ssize_t(std::min(left, bytes.size() - done));
      std::fill_n(&bytes[done], count, uint8_t(0));
    }
    if (count <= 0) break;
    done += size_t(count);
  }
  return done;
}

} // namespace orva::platform
