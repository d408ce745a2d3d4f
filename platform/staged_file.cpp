#include "platform/staged_file.h"

#include "platform/output_file.h"

#include <fcntl.h>
#include <filesystem>
#include <random>
#include <unistd.h>

namespace orva::platform {

namespace fs = std::filesystem;

StagedFile::~StagedFile() {
  if (!path.empty()) unlink(path.c_str());
}

bool StagedFile::Create(const std::string& wanted, std::string_view suffix) {
  constexpr size_t LongestStem = 200; // a name has at most 255 bytes
  std::error_code error;
  const fs::path resolved = fs::weakly_canonical(fs::absolute(wanted, error), error);
  if (error || !resolved.has_filename()) return false;
  const fs::file_status older = fs::status(resolved, error);
  if (fs::exists(older) &&
      (!fs::is_regular_file(older) || faccessat(AT_FDCWD, resolved.c_str(), W_OK, AT_EACCESS) || IsLocked(resolved)))
    return false;

  const std::string name = resolved.stem().string().substr(0, LongestStem) + ".partial-" +
                           std::to_string(std::random_device()()) + "-" + std::string(suffix);
  if (!OutputFile().OpenNew(resolved.parent_path() / name)) return false;
  path = resolved.parent_path() / name;
  target = resolved;
  if (fs::exists(older)) fs::permissions(path, older.permissions() & fs::perms::all, error); // private stays private
  return true;
}

bool StagedFile::Commit() {
  if (path.empty() || IsLocked(target) || std::rename(path.c_str(), target.c_str())) return false;
  path.clear();
  return true;
}

bool IsSameFile(const std::string& first, const std::string& second) {
  std::error_code error;
  return fs::equivalent(first, second, error);
}

} // namespace orva::platform
