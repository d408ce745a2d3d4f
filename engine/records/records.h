// The file-information database has one row for each .JUX recording, in SQLite. Several processes may share it, and any
// thread may use it. Times are ticks of UTC since 1970; docs/formats/jux.md describes the table.
#pragma once

#include "engine/api/media_types.h"

#include <memory>
#include <optional>
#include <string>

namespace orva {

struct RecordEntry {
  std::string path;
  uint32_t number = 0;
  bool isBeingWritten = false;
  int64_t start = 0, stop = 0;
  uint32_t videoStreams = 0, audioStreams = 0;
  FrameFormat video = {}; // of the first stream, with the FourCC of its codec
  uint32_t audioFormat = 0;
  PcmFormat audio = {};
};

class RecordDatabase;

// A disk that hangs must not hold up who only begins or ends to use the database. So the file is opened, or created
// when there is none, at its first use, and closed with the last reference. The second function waits for that, and
// returns whether it is open.
void TYJUX_OPEN_FILE_INFO_DATABASE(const char* path);
bool AwaitFileInfoDatabase();
std::shared_ptr<RecordDatabase> TYJUX_CLOSE_FILE_INFO_DATABASE(); // returns the caller's reference to it

// Returns recording `index`, by start time, of those that reach into the time from `start` to `stop`. Asking for index
// 0 first brings those rows up to date with deleted files and crashed writers. The index after the one that this thread
// asked for last gives the row after that one.
std::optional<RecordEntry> TYJUX_ENUM_FILE_INFO_LIST(uint32_t index, int64_t start, int64_t stop);
std::optional<RecordEntry> FindRecordEntry(uint32_t number);

// A row is for a file that is being written. It keeps the database open, and may wait for the disk. Only one thread at
// a time may use it.
class RecordRow {
 public:
  RecordRow() = default;
  RecordRow(const RecordRow&) = delete;
  RecordRow& operator=(const RecordRow&) = delete;
  ~RecordRow() { Finish(); }

  // The file must exist. Without an open database, when this returns false, or before this call, the other methods do
  // nothing.
  bool Attach(const std::string& path);
  // The recording begins now. "12.JUX" gets number 12, any other name the next free one. Returns false when the row is
  // lost.
  bool Insert(RecordEntry formats);
  // What is recorded so far after its start has just come.
  void NoteArrival(int64_t position);
  void Extend(int64_t duration); // stored about once a second
  bool Finish();

 private:
  bool Store(bool isBeingWritten);

  std::shared_ptr<RecordDatabase> database;
  std::string path;
  std::optional<int64_t> start;
  int64_t insertedStart = 0, insertedAt = 0; // the same moment by the wall clock and by the steady one
  int64_t storedStart = 0, duration = 0, storedDuration = 0;
};

} // namespace orva
