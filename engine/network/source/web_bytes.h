// WebBytes is what a web server has for one URL: a file, or a live stream without end. A thread loads it some megabytes
// ahead, so that a viewer doesn't notice when the network pauses.
#pragma once

#include "companions/http_client/download.h"
#include "platform/leavable_thread.h"

#include <condition_variable>
#include <deque>
#include <mutex>
#include <optional>

namespace orva::source {

class WebBytes : public std::enable_shared_from_this<WebBytes> {
 public:
  using Interrupt = std::function<bool()>;

  // Without a session it begins one.
  WebBytes(const std::string& url, bool isLocal, std::shared_ptr<http_client::DownloadSession> session = nullptr);
  // These two are for the time before the first Read. `Start` returns the first bytes, or none after a failure.
  std::string_view Start(const Interrupt& isClosed);
  std::optional<std::string> ReadAll(size_t limit); // of a text that has an end; nothing: see Download's
  const http_client::Download& Loading() const { return download; }
  const std::shared_ptr<http_client::DownloadSession>& Session() const { return session; }

  // As libavformat wants them: the results are errors below 0, and AVSEEK_SIZE asks for the size.
  int Read(std::span<uint8_t> out, const Interrupt& isInterrupted);
  int64_t Seek(int64_t offset, int whence);
  void Close();

 private:
  struct Chunk {
    uint64_t start;
    std::string bytes;
    uint64_t End() const { return start + bytes.size(); }
  };
  using End = http_client::Download::End;
  bool IsStopped() const;
  void Load();
  bool MustSeek() const;

  const std::string url; // where that redirects to may soon expire
  const std::shared_ptr<http_client::DownloadSession> session;
  Interrupt isClosedOutside; // until the thread runs
  http_client::Download download;
  std::string start;

  mutable std::mutex lock; // guards the rest
  std::condition_variable changed;
  std::deque<Chunk> chunks; // without gaps
  uint64_t position = 0;    // of the reader
  int64_t size = -1;
  End end = End::None; // of the load
  bool isClosed = false;
  platform::LeavableThread thread; // starts with the first Read
};

// Returns the network_status of a load that has failed, or 0 where another attempt may succeed: a server that is busy
// or restarts refuses, too.
int32_t StatusOf(const http_client::Download& failed);

} // namespace orva::source
