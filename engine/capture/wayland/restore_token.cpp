/*
 * Stores the portal's token in one file for each host program, under the user's state directory,
 * and makes processes of the same program take turns with it. The constructor takes a lock on a
 * separate file and the destructor gives it up, so Read and Keep on one object form a single turn.
 * Without a usable directory there is no lock, Read gives an empty token and Keep does nothing.
 */
#include "engine/capture/wayland/restore_token.h"

#include "companions/log.h"
#include "platform/staged_file.h"
#include "platform/whole_file.h"

#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

namespace orva::wayland {
namespace {

namespace fs = std::filesystem;

// Empty: the user has no directory for such files.
fs::path Directory() {
  // Only absolute paths count. With XDG_STATE_HOME unset or relative and HOME=/home/u, the result
  // is /home/u/.local/state/orva.
  const char *state = std::getenv("XDG_STATE_HOME"), *home = std::getenv("HOME");
  if (state && *state == '/') return fs::path(state) / "orva";
  return home && *home == '/' ? fs::path(home) / ".local/state/orva" : fs::path();
}

// A name like "recorder.screen". Empty: there is no place for it.
fs::path FileOfProgram(const char* kind) {
  const fs::path directory = Directory();
  return directory.empty() ? directory : directory / (std::string(program_invocation_short_name) + "." + kind);
}

} // namespace

// It is the token's own file that is replaced, so another one is locked. A process that dies releases it.
RestoreToken::RestoreToken(const platform::Interruption& stop) {
  constexpr std::chrono::milliseconds Pause{50};
  const fs::path file = FileOfProgram("lock");
  std::error_code error;
  if (file.empty()) return;
  // create_directories returns true only if it has made the directory, so the permissions of an
  // existing one stay as they are.
  if (fs::create_directories(file.parent_path(), error))
    fs::permissions(file.parent_path(), fs::perms::owner_all, error);
  // The lock is tried without blocking every 50 ms, so that a stop is noticed. After a stop, or
  // another error, the object exists without the lock.
  turn = open(file.c_str(), O_CREAT | O_RDWR | O_CLOEXEC, 0600);
  while (turn >= 0 && flock(turn, LOCK_EX | LOCK_NB) && errno == EWOULDBLOCK && stop.Wait(Pause)) continue;
}

RestoreToken::~RestoreToken() {
  if (turn >= 0) close(turn);
}

std::string RestoreToken::Read() const {
  constexpr size_t LongestToken = 1024;
  std::string token;
  const fs::path file = FileOfProgram("screen");
  if (file.empty() || platform::ReadWholeFile(file, LongestToken, &token) != platform::FileRead::Done) return {};
  return token;
}

void RestoreToken::Keep(const std::string& token) const {
  const fs::path file = FileOfProgram("screen");
  if (file.empty() || token.empty()) return;
  std::error_code error;
  platform::StagedFile staged;
  // The order matters: permissions are narrowed before the token is written, and Commit comes only
  // after a successful flush.
  const bool isKept = staged.Create(file) &&
                      (fs::permissions(staged.Path(), fs::perms::owner_read | fs::perms::owner_write, error), !error) &&
                      std::ofstream(staged.Path()).write(token.data(), std::streamsize(token.size())).flush() &&
                      staged.Commit();
  if (!isKept)
    CompanionLog("Capture( Desktop ) THE NEXT START WILL ASK AGAIN: %s TAKES NO FILE", file.parent_path().c_str());
}

} // namespace orva::wayland
