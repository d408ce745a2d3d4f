/*
 * Compares the size that a file reports with the limit before memory is taken for it, then reads
 * it in one call.
 */
#include "platform/whole_file.h"

#include "platform/input_file.h"

namespace orva::platform {

FileRead ReadWholeFile(const std::string& path, size_t maxBytes, std::string* contents) {
  InputFile file;
  if (!file.Open(path)) return FileRead::Unreadable;
  const uint64_t size = file.Size();
  if (size > maxBytes) return FileRead::TooLong;
  contents->resize(size);
  // A file that has shrunk since Size gives fewer bytes and is Unreadable, although contents has
  // been resized by then.
  return file.Read(0, {reinterpret_cast<uint8_t*>(contents->data()), size}) == size ? FileRead::Done
                                                                                    : FileRead::Unreadable;
}

} // namespace orva::platform
