// Readers may follow a GrowingFile while it grows. Its writer notes what they need, so that nobody has to read the file
// to know its packets. Each of these files is represented by a number that is never reused, so whatever a host passes
// back is only looked up, never dereferenced. Any thread may call.
#pragma once

#include "engine/stream_times.h"

#include <array>
#include <atomic>
#include <deque>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace orva::containers {

// These are the times of a file's packets: of its video, its audio and its metadata. They are the container's own, in
// ticks. They never move in memory, however many there are.
struct PacketTimes {
  struct Track {
    std::deque<int64_t> dts;
    bool isRising = true;

    void Add(int64_t time);
  };

  std::array<Track, 3> tracks;
  std::deque<int64_t> frames; // the PTS of those that are shown, in rising order
  int64_t end = NoTime;       // of the last video or audio packet
};

class GrowingFile {
 public:
  struct Packet {
    size_t kind; // 0 for video, 1 for audio and 2 for metadata, as in PacketTimes
    int64_t dts, pts, duration;
    bool beginsOpenGop = false;
    std::optional<uint64_t> entry = {}; // where reading can begin with it
  };
  struct Entry {
    int64_t time = NoTime; // of the packet there
    uint64_t position = 0;
  };

  explicit GrowingFile(std::string path) : path(std::move(path)) {}

  // ---- For its writer

  void Begin(const std::string& settledPath); // from now on the path holds this file, and no older one
  // The disk has these packets, and so many bytes. Those of the header come first.
  void Add(const std::vector<Packet>& packets, uint64_t allBytes, uint64_t bytesOfHeader);
  void Finish() { isFinished = true; }

  // ---- For its readers

  std::string Path() const;
  bool HasBegun() const { return hasBegun; }
  bool IsFinished() const { return isFinished; }
  uint64_t StoredBytes() const { return storedBytes; }
  uint64_t HeaderBytes() const { return headerBytes; }
  int64_t FirstPts(size_t kind) const;   // of a track's first packet; NoTime: it has none
  Entry EntryBefore(int64_t time) const; // or the start of the file
  // The times grow as long as the file does, so whoever reads them holds the lock.
  std::unique_lock<std::mutex> Lock() const { return std::unique_lock(lock); }
  const std::shared_ptr<PacketTimes>& Times() const { return times; }

 private:
  std::atomic<bool> hasBegun = false, isFinished = false;
  std::atomic<uint64_t> storedBytes = 0, headerBytes = 0;
  mutable std::mutex lock; // guards the rest
  std::string path;
  std::vector<Entry> entries; // half a second apart or more
  std::array<int64_t, 3> firstPts = {NoTime, NoTime, NoTime};
  int64_t shownFrom = NoTime;
  const std::shared_ptr<PacketTimes> times = std::make_shared<PacketTimes>();
};

class GrowingFiles {
 public:
  static GrowingFiles& All();

  void* Add(const std::string& path);
  void Finish(void* object);                       // those who read it may go on
  std::shared_ptr<GrowingFile> Find(void* object); // null for what isn't one, and once it is finished
  void* FindAt(const std::string& path);           // whose first packet has come

 private:
  std::mutex lock; // guards all members
  std::map<void*, std::shared_ptr<GrowingFile>> files;
  uintptr_t count = 0;
};

} // namespace orva::containers
