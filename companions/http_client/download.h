// A Download loads one resource after the other for a player, which gets the bytes as they come.
//
// When a link has failed for some seconds, TCP waits for about as long again before it retransmits, and a lost SYN
// costs a second. So when no data comes, a Download opens another connection beside the first, from the position that
// it has reached. The one that answers first is used, and the others are closed. Only one thread at a time may use it.
#pragma once

#include "companions/net/authentication.h"

#include <chrono>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <vector>

namespace orva::http_client {

// The downloads of one stream have their cookies and their login in common. One that has begun at a public address goes
// to no internal one, whatever its server's redirects and playlists name: they could have the host's process call the
// services of its machine and its network. Any thread may use it.
class DownloadSession {
 public:
  explicit DownloadSession(const std::string& url); // its login also holds for other resources of the same server
  ~DownloadSession();

 private:
  friend class Download;
  struct State;
  const std::unique_ptr<State> state;
};

struct DownloadRequest {
  std::string url = {};           // "http:" and "https:"; also where it is redirected to
  uint64_t start = 0, length = 0; // the part that is wanted; a length of 0: to the end
  bool isText = false;            // the server may compress it
  bool mayBeEndless = false; // without a size it is a live stream, which goes on elsewhere when it is asked for again
  bool mayBeLocal = false;   // "file:" is allowed, too
  bool isPersistent = false; // a server that refuses connections is asked again until `patience` has run out
  std::chrono::milliseconds patience = std::chrono::seconds(10); // until the first bytes, and for some kilobytes each
  std::chrono::milliseconds pausePatience = patience;            // the same after the first ones
};

class Download {
 public:
  enum class End { None, Complete, Refused, Failed, TimedOut, Canceled, TooLarge };

  // `isCanceled` is asked at least every 50 ms while a call waits.
  Download(std::shared_ptr<DownloadSession> session, std::function<bool()> isCanceled);
  ~Download();

  void Begin(DownloadRequest request); // ends what was loaded before; connects at the first Read
  size_t Read(std::span<uint8_t> out); // waits for bytes; 0: see Result
  // Returns all of a resource, or nothing when it can't be loaded. What compressed text becomes counts for the limit.
  std::optional<std::string> ReadAll(DownloadRequest request, size_t limit);
  std::optional<std::string> ReadRest(std::string begin, size_t limit); // which follows what was read already

  End Result() const { return end; }
  int Status() const { return status; }              // of a refusal: 404
  const std::string& Error() const { return error; } // of a failure
  const std::string& Url() const { return url; }     // where the redirects have led to
  int64_t Size() const { return size; }              // of the whole resource; -1: not known

 private:
  struct Attempt;
  void Work();
  bool IsLive() const;
  bool PrepareAttempt(); // returns false while none is due
  void StartAttempt();
  void TakeBytes(Attempt& attempt);
  void Finish(Attempt& attempt, int code);
  void Stop(End reason);

  struct Multi;
  const std::shared_ptr<DownloadSession> session;
  const std::function<bool()> isCanceled;
  const std::unique_ptr<Multi> multi;
  std::vector<std::unique_ptr<Attempt>> attempts; // the latest last
  DownloadRequest request;
  End end = End::Complete;
  int status = 0;
  std::string error, url, buffer;
  size_t limit = SIZE_MAX;
  size_t taken = 0;      // of the buffer
  uint64_t position = 0; // in the resource, behind the buffer
  int64_t size = -1;
  std::chrono::steady_clock::time_point lastStart;
  // How long a caller has waited since the last renewal, and how much data has come since.
  std::chrono::steady_clock::duration waited = {};
  size_t arrived = 0;
};

// Returns the URL that a resource names by `reference`, or an empty text.
std::string ResolveUrl(const std::string& base, const std::string& reference);
std::string LocalUrl(const std::string& path);

} // namespace orva::http_client
