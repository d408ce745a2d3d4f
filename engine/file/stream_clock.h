// The times in a transport or program stream go by its clock, which counts to 26.5 hours and starts over. Where
// recordings were joined it jumps, forward or back. So the same reading may come several times, and the last one
// doesn't tell the duration. StreamClock reads the clock at some places of the file, looks for the jumps between them,
// and so knows the time at each.
#pragma once

#include "engine/file/file_bytes.h"
#include "engine/source/stream_info.h"

#include <functional>
#include <vector>

namespace orva::source {

class StreamClock {
 public:
  static constexpr int64_t Turn = (int64_t(1) << 33) * TicksPerSecond / 90'000;

  StreamClock() = default; // of a file whose times need no correction
  // `origin` is the container's time of the first packet, in ticks.
  StreamClock(const FileBytes& bytes, bool isProgramStream, int64_t origin);

  explicit operator bool() const { return !places.empty(); }
  // Changes the times of a packet from those of the container to those at which it comes when the whole file is played.
  // `position` is that of the last packet of its track that had one, and is updated.
  void Correct(SourcePacket& packet, int64_t& position) const;
  int64_t TimeOf(int64_t counted, uint64_t position) const; // the same for one time
  // The same for the end that libavformat has measured. It looks at some of the last packets, and a jump misleads it.
  int64_t TimeOfEnd(const FileBytes& bytes, int64_t measured) const;
  // Returns a place in the file shortly before `time`, or nothing where the demuxer can find it.
  std::optional<uint64_t> PositionBefore(const FileBytes& bytes, int64_t time) const;

 private:
  struct Reading {
    uint64_t position;
    int64_t clock;
    uint32_t program = 0; // Each program of a transport stream has a clock.
    double pace = 0;      // from here to the next reading, in ticks a byte
  };
  struct Interval {
    Reading from, to;
    int64_t elapsed;
    bool isJump = false, isSearched = false;
    bool isEven = false; // half of one in which the clock went far, but steadily

    uint64_t Length() const { return to.position - from.position; }
  };
  struct Place : Reading {
    int64_t time; // it rises from place to place, but for a little at jumps
    bool isJump = false;
  };

  std::optional<Reading> ReadingIn(std::span<const uint8_t> bytes, size_t& size) const;
  std::vector<Reading> ReadClocks(const FileBytes& bytes, uint64_t position, uint64_t end,
                                  const std::function<bool(const std::vector<Reading>&)>& isEnough = nullptr) const;
  std::optional<Reading> ReadClock(const FileBytes& bytes, uint64_t position, uint32_t program) const;
  std::vector<Interval> ReadPlaces(const FileBytes& bytes) const;
  static std::pair<uint64_t, uint64_t> RunOf(const Reading& reading, const std::vector<Reading>& readings);
  int64_t StepOver(const FileBytes& bytes, const Reading& before, const Reading& after) const;
  static std::vector<Reading> OfProgram(uint32_t program, const std::vector<Reading>& readings);
  std::vector<Interval> Search(const FileBytes& bytes, const Interval& interval) const;
  std::vector<Interval> Halve(const FileBytes& bytes, const Interval& whole) const;
  static uint64_t ShortestPart(const std::vector<Interval>& intervals);
  bool FindJumps(const FileBytes& bytes, std::vector<Interval>& intervals) const;

  bool isProgramStream = false, hasJumps = false;
  std::vector<Place> places;
};

} // namespace orva::source
