/*
 * Downloads a web resource and serves first its beginning, then either the whole or a stream with
 * seeking. Start runs on the caller's thread; after it, ReadAll takes the rest, or the first Read
 * moves the beginning into `chunks` and starts a thread that runs Load. Load and Read share
 * `chunks`, `position` and `end` under `lock`, and wake each other through `changed`. That thread
 * holds a reference to the object, so Close is needed to end it.
 */
#include "engine/network/source/web_bytes.h"

#include "companions/net/encoding.h"
#include "engine/api/network_source.h"

#include <algorithm>
#include <utility>

extern "C" {
#include <libavformat/avio.h>
#include <libavutil/error.h>
}

namespace orva::source {
namespace {

using namespace std::chrono_literals;

constexpr uint64_t MostAhead = 16 << 20, MostBehind = 2 << 20; // containers have audio and video some way apart
constexpr auto PausePatience = 60s;
constexpr auto PollPeriod = 50ms; // of the interrupt

// A camera sends the header of its first image only with that. A list may begin with comments.
bool TellsFormat(std::string_view start) {
  constexpr size_t Enough = 16, LongestHeader = 1 << 10;
  const std::string_view text = net::Trim(start);
  const bool isWhole = (!text.starts_with("--") && !text.starts_with('#')) || start.find("\r\n\r\n") != start.npos;
  return start.size() >= (isWhole ? Enough : LongestHeader);
}

} // namespace

int32_t StatusOf(const http_client::Download& failed) {
  constexpr int32_t Final[] = {network_status::Unauthorized, network_status::Forbidden, network_status::NotFound};
  if (failed.Result() == http_client::Download::End::TooLarge) return network_status::TooMuchData;
  return std::ranges::count(Final, failed.Status()) ? failed.Status() : 0;
}

WebBytes::WebBytes(const std::string& url, bool isLocal, std::shared_ptr<http_client::DownloadSession> given)
    : url(url),
      session(given ? std::move(given) : std::make_shared<http_client::DownloadSession>(url)),
      download(session, [this] { return IsStopped(); }) {
  download.Begin({.url = url, .mayBeEndless = true, .mayBeLocal = isLocal, .pausePatience = PausePatience});
}

std::string_view WebBytes::Start(const Interrupt& isClosedNow) {
  isClosedOutside = isClosedNow;
  uint8_t part[1 << 10];
  for (size_t count; !TellsFormat(start) && (count = download.Read(part));)
    start.append(reinterpret_cast<const char*>(part), count);
  return start;
}

std::optional<std::string> WebBytes::ReadAll(size_t limit) { return download.ReadRest(std::move(start), limit); }

bool WebBytes::IsStopped() const {
  if (isClosedOutside) return isClosedOutside();
  const std::lock_guard guard(lock);
  return isClosed || MustSeek();
}

// Returns whether the reader is at a position that the download won't reach soon.
bool WebBytes::MustSeek() const {
  // The caller holds the lock. If the last chunk ends at 10 MiB, a position at 11 MiB waits for
  // the download, while 13 MiB, or a place in front of the first chunk, needs a new one.
  return !chunks.empty() && (position < chunks.front().start || position > chunks.back().End() + MostBehind);
}

void WebBytes::Load() try {
  std::string part(64 << 10, '\0');
  std::unique_lock guard(lock);
  while (!isClosed) {
    if (MustSeek()) {
      // The empty chunk marks where the new download begins, so that chunks.back() stays valid and
      // gives the next start.
      chunks.assign(1, {position, ""});
      download.Begin({.url = url, .start = position, .isPersistent = true, .patience = PausePatience});
      end = End::None;
    }
    while (chunks.size() > 1 && chunks.front().End() + MostBehind < position) chunks.pop_front();
    if (end != End::None || chunks.back().End() > position + MostAhead) {
      changed.wait(guard);
      continue;
    }
    // The lock is free during the read, because IsStopped, which the download was given, takes it,
    // and Read and Seek must be able to go on meanwhile.
    guard.unlock();
    const size_t count = download.Read({reinterpret_cast<uint8_t*>(part.data()), part.size()});
    guard.lock();
    // No bytes can also mean that IsStopped broke off the read for a seek, which is not the end of
    // the data.
    if (count)
      chunks.push_back({chunks.back().End(), part.substr(0, count)});
    else if (!MustSeek())
      end = download.Result();
    changed.notify_all();
  }
} catch (const std::exception&) { // as a rule, there is no memory for more
  // Unwinding has already released the guard of the function's body, so the lock can be taken
  // again.
  const std::lock_guard guard(lock);
  isClosed = true;
  changed.notify_all();
}

int WebBytes::Read(std::span<uint8_t> out, const Interrupt& isInterrupted) {
  std::unique_lock guard(lock);
  if (!thread) {
    size = download.Size();
    chunks.push_back({0, std::move(start)});
    // From here on IsStopped has to look at isClosed and MustSeek, so this is cleared before the
    // thread starts.
    isClosedOutside = nullptr;
    thread = platform::LeavableThread("orva-http", [self = shared_from_this()] { self->Load(); });
  }
  for (;;) {
    // The chunk before the first one that starts after `position` is the one that may hold it.
    // With starts at 0 and 65536, position 70000 is at 4464 in the second.
    const auto next = std::ranges::upper_bound(chunks, position, {}, &Chunk::start);
    if (next != chunks.begin() && position < std::prev(next)->End()) {
      const Chunk& chunk = *std::prev(next);
      const size_t count = chunk.bytes.copy(reinterpret_cast<char*>(out.data()), out.size(), position - chunk.start);
      position += count;
      changed.notify_all();
      return int(count);
    }
    if (isInterrupted && isInterrupted()) return AVERROR_EXIT;
    if (isClosed) return AVERROR(EIO);
    // While a seek is pending, `end` still belongs to the old download.
    if (end != End::None && !MustSeek()) return end == End::Complete ? AVERROR_EOF : AVERROR(EIO);
    changed.wait_for(guard, PollPeriod);
  }
}

int64_t WebBytes::Seek(int64_t offset, int whence) {
  const std::lock_guard guard(lock);
  const int64_t known = thread ? size : download.Size();
  if (whence == AVSEEK_SIZE) return known < 0 ? AVERROR(ENOSYS) : known;
  if ((whence & ~AVSEEK_FORCE) != SEEK_SET || offset < 0) return AVERROR(EINVAL);
  // Without a known size, a seek may go back as far as the first chunk that is kept, and not
  // forward.
  const bool isBehind = known < 0 && !chunks.empty() && uint64_t(offset) < chunks.front().start;
  if (isBehind || (known < 0 && uint64_t(offset) > position))
    return AVERROR(EINVAL); // a live stream has no other place
  position = uint64_t(offset);
  changed.notify_all();
  return offset;
}

void WebBytes::Close() {
  std::unique_lock guard(lock);
  isClosed = true;
  changed.notify_all();
  // The handle is copied under the lock but joined without it, as Load needs the lock to see
  // isClosed and leave.
  const platform::LeavableThread last = thread;
  guard.unlock();
  last.Join();
}

} // namespace orva::source
