/*
 * Writes the log lines of failed calls and works out why a file could not be read or written. The
 * logging half formats in fixed buffers on the stack. The file half examines the path again after
 * the failed attempt, so it sees the state at that later moment.
 */
#include "core/api/failure.h"

#include "platform/output_file.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <filesystem>
#include <string_view>

namespace orva {

void failure_detail::Log(Status failure, const char* reason,
                         std::initializer_list<log_detail::Argument> values) noexcept try {
  if (isQuiet || !log_detail::IsListening()) return;
  // `reason` is copied in with its placeholders intact, and Write fills them from `values`. A
  // longer text is cut to 399 characters.
  char format[400];
  if (failure)
    std::snprintf(format, sizeof format, "FAIL!! (status %u) %s", unsigned(failure), reason);
  else
    std::snprintf(format, sizeof format, "FAIL!! %s", reason);
  log_detail::Write(format, values.begin(), values.size());
} catch (...) { // The host's log receiver may throw.
}

// `names` is the text of the arguments, such as "buffer, size", or a pack such as "results...".
void failure_detail::LogUnset(const char* names, size_t index, bool isPointer) noexcept {
  std::string_view name = names;
  if (name.ends_with("...")) return Log(status::Success, "out-parameter %d is null", {index + 1});
  // For "data, info->size" and index 1, this drops "data, ", and the steps below reduce
  // "info->size" to "size". Without any of the characters sought, npos + 1 is 0 and the name stays
  // whole.
  for (; index; --index) name.remove_prefix(name.find(", ") + 2);
  name = name.substr(0, name.find(','));
  name.remove_prefix(name.find_last_of("*.>") + 1); // The host knows a member by its own name.
  char text[64] = {};
  name.copy(text, sizeof text - 1);
  Log(status::Success, "%s is %s", {text, isPointer ? "null" : "0"});
}

std::string WhyUnreadable(const std::string& path) {
  std::error_code error;
  if (!std::filesystem::is_regular_file(path, error)) return error ? error.message() : "it is no regular file";
  std::FILE* const file = std::fopen(path.c_str(), "rbe");
  // errno must be read before another call can change it.
  if (!file) return std::generic_category().message(errno);
  std::fclose(file);
  // The file could be opened, so only its content is left to blame.
  return "it is damaged, incomplete or of another format";
}

std::string WhyUnwritable(const std::string& path) {
  std::error_code error;
  // A bare file name has an empty parent path, so the path is made absolute first.
  const std::filesystem::path directory = std::filesystem::absolute(path, error).parent_path();
  if (!std::filesystem::is_directory(directory, error)) return error ? error.message() : "its directory is a file";
  if (std::filesystem::is_directory(path, error)) return "it is a directory";
  if (platform::IsLocked(path)) return "it is being recorded";
  return "it or its directory is write-protected, the name is too long, or the disk is full";
}

} // namespace orva
