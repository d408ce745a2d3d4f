#include "platform/whole_file.h"

#include <cstdio>
#include <fcntl.h>
#include <memory>
#include <sys/stat.h>
#include <unistd.h>

namespace orva::platform {

FileRead ReadWholeFile(const std::string& path, size_t maxBytes, std::string* contents) {
  // Without O_NONBLOCK the opening of a pipe would wait for its writer.
  const int descriptor = open(path.c_str(), O_RDONLY | O_NONBLOCK | O_NOCTTY | O_CLOEXEC);
  if (descriptor < 0) return FileRead::Unreadable;
  const std::unique_ptr<FILE, int (*)(FILE*)> file(fdopen(descriptor, "rb"), fclose);
  if (!file) {
    close(descriptor);
    return FileRead::Unreadable;
  }
  struct stat facts;
  if (fstat(descriptor, &facts) != 0 || !S_ISREG(facts.st_mode)) return FileRead::Unreadable;
  if (size_t(facts.st_size) > maxBytes) return FileRead::TooLong;
  contents->resize(size_t(facts.st_size));
  const size_t bytes = fread(contents->data(), 1, contents->size(), file.get());
  return bytes == contents->size() ? FileRead::Done : FileRead::Unreadable;
}

} // namespace orva::platform
