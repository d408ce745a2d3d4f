// A SegmentFeed follows one media playlist, and loads its segments one after the other. It recovers from a failed link,
// from a restart of the server, and from segments that have expired. It is used from one thread, which it blocks.
#pragma once

#include "companions/http_client/download.h"
#include "engine/api/network_source.h"
#include "engine/network/source/hls/decipher.h"
#include "engine/network/source/hls/playlist.h"

#include <deque>

namespace orva::source::hls {

// A place in a stream, for another rendition to go on from.
struct Place {
  int64_t number = -1; // of the segment; -1: none, begin where players begin
  int64_t time = 0;    // at which it begins in a complete playlist
  bool isInComplete = false;
};

class SegmentFeed {
 public:
  struct Context {
    std::shared_ptr<http_client::DownloadSession> session;
    std::shared_ptr<NetworkMemory> memory;
    std::function<bool()> isCanceled;
    std::function<void(std::chrono::steady_clock::time_point)> sleepUntil; // ends early when it is canceled
    std::function<std::string()> findUrl; // returns where the playlist is now, or nothing
    std::function<void()> onIdle;         // the server answers, but has had nothing new for longer than it should
    size_t mostPlaylistBytes;             // with the segments that it lists
  };
  SegmentFeed(Context context, std::string url);

  void UsePlaylist(std::string text, std::string loadedFrom); // which the caller has loaded already
  void Begin(const Place& place);
  // Goes to the next segment, and waits for it in a live playlist. Returns false at the end, and when the server seems
  // to have gone for good.
  bool Next();
  // Waits for bytes of the segment, behind the header that it needs. 0: it has ended.
  size_t Read(std::span<uint8_t> out);
  void PutBack(Bytes bytes);                               // what the latest Read has returned
  bool IsCutShort() const { return isBroken && received; } // it has ended in the middle

  const Segment& Current() const { return segment; }
  const Place& CurrentPlace() const { return place; }
  // Segments with the same number have their times from one clock.
  int64_t ClockId() const { return epoch << 32 | (segment.discontinuity & UINT32_MAX); }
  bool IsContinued() const { return isContinued; }  // the bytes of the segment follow those of the one before
  int64_t LostBefore() const { return lostBefore; } // about so many ticks are lost before the segment
  int32_t Status() const { return status; }         // network_status of a refusal

 private:
  using Time = std::chrono::steady_clock::time_point;
  bool Reload();
  void Follow(MediaPlaylist fresh);
  int64_t FirstOf(const MediaPlaylist& list) const;
  int64_t FirstNewOf(const MediaPlaylist& list) const;
  void Enter(int64_t number);
  bool Open();
  bool TryAgain();
  bool LoadHeader();
  std::unique_ptr<Decipher> MakeDecipher(const Resource& resource);
  void NoteRefusedKey();
  http_client::DownloadRequest RequestFor(const Resource& resource) const;
  bool IsGivenUp() const;
  void NoteIdleAnswer();

  const Context context;
  std::string url;
  const bool isLocal;
  http_client::Download download;
  std::optional<std::pair<std::string, std::string>> given; // the text and the URL of the first playlist

  std::optional<MediaPlaylist> playlist;
  int64_t unseen = 0; // ticks between the latest two changes of the playlist
  Time loadedAt, changedAt, lastProgress;
  std::optional<Time> idleSince;   // the answers of the server have had nothing new since then
  std::optional<Time> behindSince; // the server has shown an older playlist since then
  bool hasChanged = true, mustReload = false;
  Place start;
  const int64_t seenBefore; // the newest segment that another source of the stream has received
  int64_t next = 0, newestEnd = 0;
  int64_t epoch = 0; // counts the restarts of the server
  int32_t status = 0;

  // These are about the current segment.
  Segment segment;
  Place place;
  int64_t lostBefore = 0;
  bool isContinued = false, isBroken = false, isOpen = false, hasEnded = true;
  int refusals = 0;
  uint64_t received = 0; // bytes, as the server has them
  std::unique_ptr<Decipher> decipher;
  std::vector<uint8_t> ready; // the header, and what has been decrypted
  size_t readyRead = 0;

  std::shared_ptr<const Resource> loadedHeader;
  std::vector<uint8_t> header;                              // the bytes that it stands for
  std::deque<std::pair<std::string, Decipher::Block>> keys; // by URL
  bool hasHadKey = false;                                   // a later refusal may pass
};

} // namespace orva::source::hls
