// Makes the files and directories of conversions and downloads.
#pragma once

#include "companions/medical/medical.h"
#include "platform/output_file.h"

#include <filesystem>
#include <vector>

namespace orva::medical {

// A new file gets its name only when it is whole. Until then, and after a failure, an older file of that name is
// untouched.
class NewFile {
 public:
  explicit NewFile(std::string path);
  ~NewFile();
  NewFile(const NewFile&) = delete;
  NewFile& operator=(const NewFile&) = delete;

  bool Append(std::string_view bytes); // after a failure it does nothing, and Commit fails
  // Once all is appended, Commit waits for the disk. Not so after a Close: that is for copies of what an archive keeps,
  // and for many files that are synced together.
  bool Close();
  Result Commit();

  const std::string& Path() const { return path; }
  bool IsGood() const { return isGood; }                             // nothing has failed so far
  const std::string& TemporaryPath() const { return temporaryPath; } // holds what was appended so far

 private:
  const std::string path, temporaryPath;
  platform::OutputFile file;
  uint64_t size = 0;
  bool isGood;
};

Result WriteNewFile(const std::string& path, std::string_view bytes);
Result MakeDirectory(const std::string& path); // makes missing parents too

// Lists the regular files, sorted by path. Links to directories are not followed.
Result ListFiles(const std::string& directory, bool isRecursive, std::vector<std::filesystem::path>* files);

} // namespace orva::medical
