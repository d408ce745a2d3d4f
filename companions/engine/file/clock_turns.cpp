#include "companions/engine/file/clock_turns.h"

#include "companions/engine/transport_packet.h"

#include <algorithm>
#include <array>

namespace orva::source {
namespace {

// Returns the clock reference of a packet that has one.
std::optional<int64_t> ClockOf(std::span<const uint8_t> packet) {
  constexpr uint8_t HasAdaptation = 0x20, HasClock = 0x10;
  constexpr size_t ClockAt = 6, ClockBytes = 6;
  if (!(packet[3] & HasAdaptation) || packet[4] <= ClockBytes || !(packet[5] & HasClock)) return std::nullopt;
  int64_t count = 0; // of 33 bits
  for (size_t i = 0; i < 4; ++i) count = count << 8 | packet[ClockAt + i];
  count = count << 1 | packet[ClockAt + 4] >> 7;
  return count * TicksPerSecond / 90'000;
}

// From one reading to a later one, less than a turn lies between.
int64_t Elapsed(int64_t from, int64_t to) {
  const int64_t difference = (to - from) % ClockTurns::Turn;
  return difference < 0 ? difference + ClockTurns::Turn : difference;
}

} // namespace

// The clock comes at least every tenth of a second.
std::optional<int64_t> ClockTurns::ReadClock(const FileBytes& bytes, uint64_t position) {
  constexpr size_t MostBytes = 4 << 20;
  std::vector<uint8_t> block(64 << 10);
  for (const uint64_t end = position + MostBytes; position < end;) {
    const size_t size = bytes.Read(position, block);
    if (size <= 3 * LargestTransportPacketBytes) return std::nullopt;
    const std::span<const uint8_t> read(block.data(), size);
    size_t at = 0;
    while (at + 3 * LargestTransportPacketBytes < size) {
      const size_t distance = TransportPacketDistance(read.subspan(at));
      if (const auto clock = distance ? ClockOf(read.subspan(at)) : std::nullopt) return clock;
      at += distance ? distance : 1;
    }
    position += at;
  }
  return std::nullopt;
}

// A stream that was cut, or captured anew, also has a lower reading behind a higher one. But only at the end of a turn
// it goes from the highest to the lowest.
bool ClockTurns::StartsOverBetween(const FileBytes& bytes, Place before, Place after) {
  constexpr uint64_t Closest = 2 * LargestTransportPacketBytes;
  constexpr int64_t LongestGap = 600 * TicksPerSecond;
  int64_t low = before.time % Turn, high = after.time % Turn;
  while (after.position - before.position > Closest) {
    const uint64_t middle = before.position + (after.position - before.position) / 2;
    const std::optional<int64_t> clock = ReadClock(bytes, middle);
    if (!clock) return false;
    const bool isBeforeTurn = *clock >= low;
    (isBeforeTurn ? before : after).position = middle;
    (isBeforeTurn ? low : high) = *clock;
  }
  return Elapsed(low, high) < LongestGap;
}

ClockTurns::ClockTurns(const FileBytes& bytes, int64_t origin) {
  constexpr uint64_t Places = 32; // a turn is longer than the time between two of them, in files of up to a month
  bool hasTurned = false;
  for (uint64_t number = 0; number <= Places; ++number) {
    const uint64_t size = bytes.Size(), last = std::min<uint64_t>(size, 64 << 10);
    const uint64_t position = (size - last) / Places * number;
    const std::optional<int64_t> clock = ReadClock(bytes, position);
    if (!clock) continue;
    if (places.empty()) {
      // The clock may still be at the end of a turn when the first packet's time has begun the next.
      const int64_t lead = Elapsed(*clock, origin);
      places.push_back({position, lead < Turn / 2 ? origin - lead : origin + Turn - lead});
      continue;
    }
    const Place before = places.back();
    const Place place = {position, before.time + Elapsed(before.time, *clock)};
    if (*clock < (before.time % Turn + Turn) % Turn) {
      if (!StartsOverBetween(bytes, before, {position, *clock})) break; // The times that follow aren't known.
      hasTurned = true;
    }
    places.push_back(place);
  }
  if (!hasTurned) places.clear();
}

uint64_t ClockTurns::PositionBefore(const FileBytes& bytes, int64_t time) const {
  constexpr uint64_t Closest = 64 << 10;
  const auto later = std::ranges::upper_bound(places, time, {}, &Place::time);
  if (later == places.begin()) return 0;
  Place before = later[-1];
  uint64_t after = later == places.end() ? bytes.Size() : later->position;
  while (after - before.position > Closest) {
    const uint64_t middle = before.position + (after - before.position) / 2;
    const std::optional<int64_t> clock = ReadClock(bytes, middle);
    const int64_t reached = clock ? before.time + Elapsed(before.time, *clock) : INT64_MAX;
    if (reached > time)
      after = middle;
    else
      before = {middle, reached};
  }
  return before.position;
}

} // namespace orva::source
