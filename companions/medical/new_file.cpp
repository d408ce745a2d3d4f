/*
 * Writes a file under a random temporary name and moves it to its real name at the end. Append,
 * Close and Commit share one success flag, so the first failure sticks and Commit reports it.
 * WriteNewFile runs that sequence for bytes at hand, while MakeDirectory and ListFiles turn file
 * system errors into logged results.
 */
#include "companions/medical/new_file.h"

#include "companions/bytes.h"
#include "companions/net/encoding.h"

#include <algorithm>

namespace orva::medical {
namespace fs = std::filesystem;
namespace {

std::string TemporaryPathBeside(const std::string& path) {
  return fs::path(path).replace_filename("." + net::ToHex(net::RandomBytes(8)) + ".part");
}

} // namespace

NewFile::NewFile(std::string name)
    : path(std::move(name)), temporaryPath(TemporaryPathBeside(path)), isGood(file.OpenNew(temporaryPath)) {}

// After a successful Commit the temporary name is gone and this removes nothing; otherwise it
// discards the partial file.
NewFile::~NewFile() { std::remove(temporaryPath.c_str()); }

bool NewFile::Append(std::string_view bytes) {
  isGood = isGood && file.Write(size, AsBytes(bytes));
  size += bytes.size();
  return isGood;
}

bool NewFile::Close() {
  isGood = isGood && file.Close();
  return isGood;
}

// A success may cost the source of the file, so the disk has to have all of it by then.
Result NewFile::Commit() {
  const bool mustLast = file.IsOpen();
  // The data has to be on the disk before the rename, or a power cut could leave the final name on
  // an incomplete file.
  isGood = isGood && (!mustLast || file.Sync());
  if (!Close()) return Fail(Result::Unwritable, path, file.ErrorText());
  std::error_code error;
  if (fs::is_other(path, error)) return Fail(Result::Unwritable, path, "a device or pipe has this name");
  if (platform::IsLocked(path)) return Fail(Result::Unwritable, path, "it is being recorded");
  fs::rename(temporaryPath, path, error);
  if (error) return Fail(Result::Unwritable, path, error.message());
  // The new name is an entry of the directory, which needs a sync of its own.
  if (mustLast) platform::SyncDirectory(fs::absolute(path).parent_path());
  return Result::Done;
}

Result WriteNewFile(const std::string& path, std::string_view bytes) {
  NewFile file(path);
  file.Append(bytes);
  return file.Commit();
}

Result MakeDirectory(const std::string& path) {
  return platform::MakeWritableDirectory(path) ? Result::Done : Fail(Result::Unwritable, path, "no writable directory");
}

Result ListFiles(const std::string& directory, bool isRecursive, std::vector<fs::path>* files) {
  std::error_code error, ignored;
  for (fs::recursive_directory_iterator entry(directory, error), end; !error && entry != end; entry.increment(error)) {
    if (!isRecursive) entry.disable_recursion_pending();
    if (entry->is_regular_file(ignored)) files->push_back(entry->path());
  }
  // This sorts the whole list, with whatever the caller had in it before.
  std::ranges::sort(*files);
  return error ? Fail(Result::Unreadable, directory, error.message()) : Result::Done;
}

} // namespace orva::medical
