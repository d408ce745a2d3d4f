// This makes the disk seem full to this process: no file grows beyond the limit while it lives.
#pragma once

#include <sys/resource.h>

namespace orva::test {

class FileSizeLimit {
 public:
  explicit FileSizeLimit(rlim_t bytes) {
    getrlimit(RLIMIT_FSIZE, &before);
    const rlimit limit = {bytes, before.rlim_max};
    setrlimit(RLIMIT_FSIZE, &limit);
  }
  FileSizeLimit(const FileSizeLimit&) = delete;
  ~FileSizeLimit() { setrlimit(RLIMIT_FSIZE, &before); }

 private:
  rlimit before;
};

} // namespace orva::test
