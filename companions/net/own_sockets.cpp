#include "companions/net/own_sockets.h"

#include "companions/net/encoding.h"

#include <filesystem>
#include <map>
#include <mutex>

#include <fcntl.h>
#include <pthread.h>
#include <sys/stat.h>
#include <unistd.h>

namespace orva::net {
namespace {

// A descriptor may have been closed, and its number belong to another file now.
ino_t FileOf(int descriptor) {
  struct stat file = {};
  return fstat(descriptor, &file) ? 0 : file.st_ino;
}

std::mutex lock;                  // guards the sockets; held during a fork
std::map<int, ino_t> keptSockets; // by descriptor. Only a child looks whether they are still open

// The number stays taken, since objects that the child has copied may close it.
void CloseInChild() {
  const int nothing = open("/dev/null", O_RDWR | O_CLOEXEC);
  for (const auto& [descriptor, file] : keptSockets)
    if (FileOf(descriptor) == file) dup3(nothing, descriptor, O_CLOEXEC);
  close(nothing);
  lock.unlock();
}

} // namespace

std::vector<OwnSocket> OwnSockets() {
  std::vector<OwnSocket> found;
  std::error_code error;
  for (std::filesystem::directory_iterator entry("/proc/self/fd", error), end; entry != end; entry.increment(error)) {
    OwnSocket each = {ParseNumber<int>(entry->path().filename().native()).value_or(-1), 0, {}, {}};
    socklen_t localSize = sizeof each.local, remoteSize = sizeof each.remote, typeSize = sizeof each.type;
    if (getsockname(each.descriptor, reinterpret_cast<sockaddr*>(&each.local), &localSize) ||
        (each.local.sin_family != AF_INET && each.local.sin_family != AF_INET6) ||
        getsockopt(each.descriptor, SOL_SOCKET, SO_TYPE, &each.type, &typeSize))
      continue;
    getpeername(each.descriptor, reinterpret_cast<sockaddr*>(&each.remote), &remoteSize);
    found.push_back(each);
  }
  return found;
}

bool KeepPortFromForks(int type, uint16_t port) {
  static std::once_flag once;
  std::call_once(once, [] { pthread_atfork([] { lock.lock(); }, [] { lock.unlock(); }, CloseInChild); });
  std::vector<OwnSocket> own = OwnSockets();
  std::erase_if(own, [&](const OwnSocket& each) { return each.type != type || each.local.sin_port != htons(port); });
  const std::lock_guard guard(lock);
  for (const OwnSocket& socket : own) {
    fcntl(socket.descriptor, F_SETFD, FD_CLOEXEC);
    keptSockets[socket.descriptor] = FileOf(socket.descriptor);
  }
  return !own.empty();
}

} // namespace orva::net
