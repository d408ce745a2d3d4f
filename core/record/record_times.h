// Timestamps of a recording, in 100 ns. Packets may be stamped by any clock: RecordTimes rebases all streams onto one
// timeline that starts with the recording, and FileTimes maps that timeline to one file (segment).
#pragma once

#include "companions/engine/media_types.h"
#include "core/media_format.h"

#include <optional>

namespace orva {

// One index space for all streams of a recording: video, audio, metadata.
namespace stream_index {
inline constexpr uint32_t FirstAudio = MaxStreams, Metadata = 2 * MaxStreams, Count = Metadata + 1;
}

class RecordTimes {
 public:
  // Media-clock time of the start request: video and audio stream `stream` are delayed by as much as their first packet
  // came after it.
  void SetStartReference(uint32_t stream, uint64_t time) { startReferences[stream] = int64_t(time); }

  // A stream that gets further ahead of all others than this has jumped: its clock was set, or one stamp is wrong.
  void SetLongestGap(int64_t gap) { longestGap = gap; }

  // Returns the packet's decode time on the recording's timeline, from which jumps are left out.
  int64_t Take(uint32_t index, int64_t presentationStamp, int64_t decodeStamp);
  bool HasBegun(uint32_t index) const { return streams[index].origin.has_value(); }
  int64_t Start(uint32_t index) const { return streams[index].start; } // what Take gave first

 private:
  struct Stream {
    std::optional<int64_t> origin; // the stamp that is 0 in the recording
    int64_t start = 0, last = 0, step = 0;
    int64_t skipped = 0, skippedBefore = 0; // of its stamps: by all jumps, and by all but the latest
  };

  void FollowJump(uint32_t index, int64_t time);
  int64_t ChooseOrigin(uint32_t index, int64_t stamp);
  int64_t Joining(int64_t origin, int64_t stamp) const;

  Stream streams[stream_index::Count];
  int64_t startReferences[MaxStreams] = {};
  std::optional<int64_t> firstOrigin; // of the first video or audio stream
  int64_t newest = 0;
  int64_t longestGap = 3600 * TicksPerSecond, latestSkipped = 0;
};

class FileTimes {
 public:
  FileTimes() = default;
  // `start`: the time in the recording that is 0 in this file.
  explicit FileTimes(int64_t start) : start(start) {}

  // In the renderer's terms: the time since the stream's first packet, and the delay of that first packet.
  struct Placed {
    int64_t time, delay;
  };
  // `base`: the time that counts as the stream's first, if not that of its first packet in this file. `offset` moves
  // the whole stream.
  Placed Place(uint32_t index, int64_t time, std::optional<int64_t> base, int64_t offset);

  bool Has(uint32_t index) const { return streams[index].has_value(); }
  int64_t End(uint32_t index) const; // where the stream's last packet is in the file

 private:
  struct Stream {
    int64_t base, delay, last;
  };

  int64_t start = 0;
  std::optional<Stream> streams[stream_index::Count];
};

} // namespace orva
