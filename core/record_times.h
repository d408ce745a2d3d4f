// The times of a record, in 100 ns. Owners stamp their samples by any clock; RecordTimes puts all streams on one line
// that begins with the record, and FileTimes says where on it a sample lies for one file.
#pragma once

#include "core/media_format.h"

#include <optional>

namespace orva {

inline constexpr int64_t TicksPerSecond = 10'000'000;

// Every stream of a record has its place: video, audio, metadata.
namespace stream_place {
inline constexpr uint32_t FirstAudio = MaxStreams, Metadata = 2 * MaxStreams, Count = Metadata + 1;
}

class RecordTimes {
 public:
  // The media clock's time of the request to start: video and audio stream `stream` begin as late as they came after
  // it.
  void SetStartReference(uint32_t stream, uint64_t time) { startReferences[stream] = int64_t(time); }

  // The time in the record at which a sample is decoded.
  int64_t Take(uint32_t place, int64_t presentationStamp, int64_t decodeStamp);
  bool HasBegun(uint32_t place) const { return streams[place].origin.has_value(); }
  int64_t Start(uint32_t place) const { return streams[place].start; } // what Take gave first

 private:
  struct Stream {
    std::optional<int64_t> origin; // the stamp that is 0 in the record
    int64_t start = 0;
  };

  int64_t ChooseOrigin(uint32_t place, int64_t stamp);
  int64_t Joining(int64_t origin, int64_t stamp) const;

  Stream streams[stream_place::Count];
  int64_t startReferences[MaxStreams] = {};
  std::optional<int64_t> firstOrigin; // of the first video or audio stream
  int64_t newest = 0;
};

class FileTimes {
 public:
  FileTimes() = default;
  // `start`: the time in the record that is 0 in this file.
  explicit FileTimes(int64_t start) : start(start) {}

  // As the renderer takes them: from the stream's own first sample, and how late that one is.
  struct Placed {
    int64_t time, delay;
  };
  // `base`: the time that counts as the stream's first, if not that of its first sample in this file. `offset` moves
  // the whole stream.
  Placed Place(uint32_t place, int64_t time, std::optional<int64_t> base, int64_t offset);

  bool Has(uint32_t place) const { return streams[place].has_value(); }
  int64_t End(uint32_t place) const; // where the stream's last sample lies in the file

 private:
  struct Stream {
    int64_t base, delay, last;
  };

  int64_t start = 0;
  std::optional<Stream> streams[stream_place::Count];
};

} // namespace orva
