#include "engine/file/stream_clock.h"

#include "engine/file/continuity.h"
#include "engine/pmt.h"
#include "engine/transport_packet.h"

#include <algorithm>
#include <map>
#include <utility>

namespace orva::source {
namespace {

constexpr int64_t LongestStep = 10 * TicksPerSecond; // from one reading to the next; streams have several a second
constexpr size_t BytesToTell = 3 * LargestTransportPacketBytes;

int64_t TicksOf(uint64_t count) { return int64_t(count) * TicksPerSecond / 90'000; }

struct TransportClock {
  uint32_t program;
  int64_t clock;
};

// Returns the clock reference of a packet that has one.
std::optional<TransportClock> ClockOfTransportPacket(std::span<const uint8_t> packet) {
  constexpr uint8_t HasAdaptation = 0x20, HasClock = 0x10;
  constexpr size_t ClockAt = 6, ClockBytes = 6;
  if (!(packet[3] & HasAdaptation) || packet[4] <= ClockBytes || !(packet[5] & HasClock)) return std::nullopt;
  uint64_t count = 0; // of 33 bits
  for (size_t i = 0; i < 4; ++i) count = count << 8 | packet[ClockAt + i];
  return TransportClock{uint32_t(packet[1] & 0x1f) << 8 | packet[2], TicksOf(count << 1 | packet[ClockAt + 4] >> 7)};
}

// Returns the clock reference of a pack of a program stream, of MPEG-2 or MPEG-1.
std::optional<int64_t> ClockOfPack(std::span<const uint8_t> pack) {
  constexpr uint8_t Start[] = {0, 0, 1, 0xba};
  if (!std::ranges::equal(pack.first(sizeof(Start)), Start)) return std::nullopt;
  const uint64_t a = pack[4], b = pack[5], c = pack[6], d = pack[7], e = pack[8];
  if (a >> 6 == 1)
    return TicksOf((a >> 3 & 7) << 30 | (a & 3) << 28 | b << 20 | (c >> 3) << 15 | (c & 3) << 13 | d << 5 | e >> 3);
  if (a >> 4 == 2) return TicksOf((a >> 1 & 7) << 30 | b << 22 | (c >> 1) << 15 | d << 7 | e >> 1);
  return std::nullopt;
}

constexpr size_t FrameHeaderBytes = 32; // as many as are needed to find the time

constexpr uint8_t FirstAudio = 0xc0, FirstVideo = 0xe0, LastVideo = 0xef;

// Returns the time of an audio or video packet that begins here, if it has one. Video itself has no such bytes.
std::optional<int64_t> TimeOfFrame(std::span<const uint8_t> header) {
  constexpr uint8_t HasTime = 0x80, Stuffing = 0xff;
  if (header[0] || header[1] || header[2] != 1 || header[3] < FirstAudio || header[3] > LastVideo) return std::nullopt;
  size_t at = 6;
  if (header[at] >> 6 == 2) { // MPEG-2
    if (!(header[at + 1] & HasTime)) return std::nullopt;
    at += 3;
  } else {
    while (at < 22 && header[at] == Stuffing) ++at;
    if (header[at] >> 6 == 1) at += 2; // the size of a buffer
    if (header[at] >> 5 != 1) return std::nullopt;
  }
  const uint64_t a = header[at], b = header[at + 1], c = header[at + 2], d = header[at + 3], e = header[at + 4];
  return TicksOf((a >> 1 & 7) << 30 | b << 22 | (c >> 1) << 15 | d << 7 | e >> 1);
}

// Returns the time from one reading to a later one, if the counter has started over at most once.
int64_t Elapsed(int64_t from, int64_t to) {
  const int64_t difference = (to - from) % StreamClock::Turn;
  return difference < 0 ? difference + StreamClock::Turn : difference;
}

// Returns the time from a reading to a time near it, which may lie before it.
int64_t Distance(int64_t clock, int64_t counted) {
  const int64_t elapsed = Elapsed(clock, counted);
  return elapsed < StreamClock::Turn / 2 ? elapsed : elapsed - StreamClock::Turn;
}

// Returns the times of the video frames that begin in this part of the file, or else of the audio. They count from the
// clock, in rising order.
std::vector<int64_t> ReadFrameTimes(const FileBytes& bytes, uint64_t start, uint64_t end, int64_t clock) {
  std::vector<uint8_t> part(end - std::min(start, end)); // The file may have been cut off meanwhile.
  part.resize(bytes.Read(start, part));
  std::vector<int64_t> video, audio;
  for (size_t at = 0; at + FrameHeaderBytes <= part.size(); at += part[at + 2] > 1 ? 3 : 1) {
    const std::optional<int64_t> time = TimeOfFrame({part.data() + at, FrameHeaderBytes});
    if (time && std::abs(Distance(clock, *time)) < LongestStep)
      (part[at + 3] < FirstVideo ? audio : video).push_back(Distance(clock, *time));
  }
  std::vector<int64_t>& times = video.empty() ? audio : video;
  std::ranges::sort(times);
  return times;
}

// Returns whether the continuity counters rise without a break between these places of a transport stream, and around
// them. Then the recorder had nothing to write for a while, and time has passed. Where recordings were joined, the
// counters jump.
bool CountsOn(const FileBytes& bytes, uint64_t from, uint64_t to) {
  constexpr uint64_t Around = 64 << 10;
  Continuity continuity(from - std::min(from, Around));
  continuity.Check(bytes, to + Around);
  return continuity.IsWhole();
}

} // namespace

// ---- Readings

std::optional<StreamClock::Reading> StreamClock::ReadingIn(std::span<const uint8_t> bytes, size_t& size) const {
  size = 1;
  if (isProgramStream) {
    if (bytes[2] > 1) size = 3; // Each code begins with 0, 0, 1.
    const std::optional<int64_t> clock = ClockOfPack(bytes);
    return clock ? std::optional(Reading{0, *clock}) : std::nullopt;
  }
  const size_t distance = TransportPacketDistance(bytes);
  if (!distance) return std::nullopt;
  size = distance;
  const std::optional<TransportClock> found = ClockOfTransportPacket(bytes);
  return found ? std::optional(Reading{0, found->clock, found->program}) : std::nullopt;
}

std::vector<StreamClock::Reading> StreamClock::ReadClocks(
    const FileBytes& bytes, uint64_t position, uint64_t end,
    const std::function<bool(const std::vector<Reading>&)>& isEnough) const {
  constexpr size_t MostReadings = 1 << 14;
  std::vector<Reading> readings;
  std::vector<uint8_t> block(64 << 10);
  while (position < end && readings.size() < MostReadings) {
    const size_t size = bytes.Read(position, block);
    if (size <= BytesToTell) break;
    size_t at = 0;
    for (size_t step; at + BytesToTell < size; at += step) {
      const std::optional<Reading> reading = ReadingIn({block.data() + at, size - at}, step);
      if (!reading) continue;
      readings.push_back({position + at, reading->clock, reading->program});
      if (isEnough && isEnough(readings)) return readings;
    }
    position += at;
  }
  return readings;
}

// Damage may give any reading, so the next one has to agree. Where the program's own clock can't be found, that of
// another program serves.
std::optional<StreamClock::Reading> StreamClock::ReadClock(const FileBytes& bytes, uint64_t position,
                                                           uint32_t program) const {
  constexpr uint64_t MostBytes = 4 << 20, BytesForOwn = 512 << 10;
  constexpr int64_t FarthestNext = 600 * TicksPerSecond;
  std::optional<Reading> found;
  ReadClocks(bytes, position, position + MostBytes, [&](const std::vector<Reading>& readings) {
    const Reading& last = readings.back();
    if (program && last.program != program && last.position < position + BytesForOwn) return false;
    const auto before = std::find_if(readings.rbegin() + 1, readings.rend(),
                                     [&](const Reading& reading) { return reading.program == last.program; });
    if (before == readings.rend() || Elapsed(before->clock, last.clock) >= FarthestNext) return false;
    found = *before;
    found->pace = double(Elapsed(before->clock, last.clock)) / double(last.position - before->position);
    return true;
  });
  return found;
}

// ---- Jumps

std::vector<StreamClock::Interval> StreamClock::ReadPlaces(const FileBytes& bytes) const {
  constexpr uint64_t Places = 32; // a turn is longer than the time between two of them, in files of up to a month
  constexpr uint64_t SmallFile = 4 << 20;
  const uint64_t size = bytes.Size(), last = std::min<uint64_t>(size, 64 << 10);
  const std::vector<Reading> end = ReadClocks(bytes, size <= SmallFile ? 0 : size - last, size);
  std::optional<Reading> before = ReadClock(bytes, 0, 0);
  if (!before || end.empty()) return {};
  if (size <= SmallFile) return Search(bytes, {*before, end.back(), 0});
  // The distances vary: joined parts of the same length would show the same time at equal ones.
  const auto place = [&](uint64_t number) {
    const double share = double(number) / Places;
    return uint64_t(double(size - last) * share * (0.9 + 0.1 * share));
  };
  std::vector<Interval> intervals;
  for (uint64_t number = 1; number <= Places; ++number) {
    const std::optional<Reading> reading = ReadClock(bytes, place(number), before->program);
    if (!reading || reading->position <= before->position) continue;
    intervals.push_back({*before, *reading, Elapsed(before->clock, reading->clock)});
    before = reading;
  }
  if (end.back().position > before->position && end.back().program == before->program)
    intervals.push_back({*before, end.back(), Elapsed(before->clock, end.back().clock)});
  return intervals;
}

// Returns the part of the file around this reading in which the clock doesn't jump, as far as `readings` reach.
std::pair<uint64_t, uint64_t> StreamClock::RunOf(const Reading& reading, const std::vector<Reading>& readings) {
  const auto isJump = [](const Reading& from, const Reading& to) {
    return from.program == to.program && Elapsed(from.clock, to.clock) >= LongestStep;
  };
  const auto next = std::ranges::upper_bound(readings, reading.position, {}, &Reading::position);
  const auto first = std::adjacent_find(std::reverse_iterator(next), readings.rend(),
                                        [&](const Reading& to, const Reading& from) { return isJump(from, to); });
  const auto last = std::adjacent_find(next == readings.begin() ? next : next - 1, readings.end(), isJump);
  return {first == readings.rend() ? 0 : first->position, last == readings.end() ? UINT64_MAX : last[1].position};
}

// Returns by how much the clock must step at a jump, so that the first frame after it follows the last one before it.
// Multiplexers send frames ahead of their time, and more so at the start.
int64_t StreamClock::StepOver(const FileBytes& bytes, const Reading& before, const Reading& after) const {
  constexpr uint64_t Around = 1 << 20;
  uint64_t start = before.position - std::min(before.position, Around), end = after.position + Around;
  const std::vector<Reading> readings = ReadClocks(bytes, start, end);
  start = std::max(start, RunOf(before, readings).first); // The parts may be shorter than that.
  end = std::min(end, RunOf(after, readings).second);
  const std::vector<int64_t> last = ReadFrameTimes(bytes, start, after.position, before.clock),
                             next = ReadFrameTimes(bytes, after.position, end, after.clock);
  if (last.size() < 2 || next.empty()) return 0;
  const int64_t period = last[last.size() - 1] - last[last.size() - 2];
  return last.back() + std::min(period, LongestStep) - next.front();
}

// The programs of a broadcast have a clock each, and send them in turn. Another program only counts from where it takes
// the place of this one.
std::vector<StreamClock::Reading> StreamClock::OfProgram(uint32_t program, const std::vector<Reading>& readings) {
  constexpr ptrdiff_t MostInTurn = 32;
  const auto occurs = [](uint32_t wanted, auto from, auto to) {
    return std::any_of(from, to, [&](const Reading& reading) { return reading.program == wanted; });
  };
  std::vector<Reading> found;
  for (auto reading = readings.begin(); reading != readings.end(); ++reading) {
    const auto before = reading - std::min(MostInTurn, reading - readings.begin()),
               behind = reading + std::min(MostInTurn, readings.end() - reading);
    if (reading->program != program && (occurs(program, reading, behind) || occurs(reading->program, before, reading)))
      continue;
    program = reading->program;
    found.push_back(*reading);
  }
  return found;
}

// Reads all of a short interval. Where the clock goes on behind a reading that is off, that one is damaged.
std::vector<StreamClock::Interval> StreamClock::Search(const FileBytes& bytes, const Interval& interval) const {
  const std::vector<Reading> readings =
      OfProgram(interval.from.program, ReadClocks(bytes, interval.from.position, interval.to.position + (64 << 10)));
  std::vector<Interval> parts;
  if (readings.size() < 2) return {};
  std::vector<int64_t> steps;
  for (size_t i = 1; i < readings.size(); ++i) steps.push_back(Elapsed(readings[i - 1].clock, readings[i].clock));
  std::ranges::nth_element(steps, steps.begin() + std::ssize(steps) / 2);
  const int64_t usual = steps[steps.size() / 2];
  Reading start = interval.from, last = start;
  const auto follows = [&](const Reading& reading) {
    return Elapsed(last.clock, reading.clock) < std::max(LongestStep, 4 * usual);
  };
  const auto isStray = [&](auto reading) {
    return std::any_of(reading, reading + std::min<ptrdiff_t>(4, readings.end() - reading), follows);
  };
  const auto close = [&] {
    if (last.position > start.position)
      parts.push_back({start, last, Elapsed(start.clock, last.clock), false, /*isSearched=*/true});
  };
  for (auto reading = readings.begin(); reading != readings.end(); ++reading) {
    if (reading->position <= last.position) continue;
    if (reading->position > interval.to.position) break;
    if (!follows(*reading)) {
      if (isStray(reading)) continue;
      close();
      const bool isPause = !isProgramStream && CountsOn(bytes, last.position, reading->position);
      const int64_t elapsed = isPause ? Elapsed(last.clock, reading->clock) : StepOver(bytes, last, *reading);
      parts.push_back({last, *reading, elapsed, /*isJump=*/!isPause, /*isSearched=*/true});
      start = *reading;
    }
    last = *reading;
  }
  close();
  return parts;
}

// In a still scene, the clock also goes further within the same number of bytes. But it does so in both halves.
std::vector<StreamClock::Interval> StreamClock::Halve(const FileBytes& bytes, const Interval& whole) const {
  constexpr double ShareOfJump = 0.7;
  const uint64_t middle = whole.from.position + (whole.to.position - whole.from.position) / 2;
  const std::optional<Reading> reading = ReadClock(bytes, middle, whole.from.program);
  if (!reading || reading->position >= whole.to.position) return {};
  const int64_t first = Elapsed(whole.from.clock, reading->clock), second = Elapsed(reading->clock, whole.to.clock);
  const bool isEven = double(std::max(first, second)) < ShareOfJump * double(whole.elapsed) && whole.elapsed < Turn / 4;
  return {{.from = whole.from, .to = *reading, .elapsed = first, .isEven = isEven},
          {.from = *reading, .to = whole.to, .elapsed = second, .isEven = isEven}};
}

// Returns the bytes of the shortest of several parts that were joined.
uint64_t StreamClock::ShortestPart(const std::vector<Interval>& intervals) {
  uint64_t shortest = UINT64_MAX, start = 0;
  for (const Interval& interval : intervals) {
    if (!interval.isJump) continue;
    shortest = std::min(shortest, interval.from.position - start);
    start = interval.to.position;
  }
  return start ? std::min(shortest, intervals.back().to.position - start) : shortest;
}

// A jump shows as an interval in which the clock goes much further than elsewhere. Between two places there may also be
// several, which hide each other, so the places get closer until each part has some. The result is false where not all
// is clear.
bool StreamClock::FindJumps(const FileBytes& bytes, std::vector<Interval>& intervals) const {
  constexpr int MostSteps = 1024;
  constexpr uint64_t ShortInterval = 512 << 10, PlacesInPart = 4;
  std::vector<double> paces, closePaces; // the latter vary with the sizes of frames, but few contain a jump
  for (const Interval& interval : intervals) {
    paces.push_back(double(interval.elapsed) / double(interval.Length()));
    closePaces.push_back(interval.from.pace);
  }
  std::ranges::sort(paces);
  std::ranges::sort(closePaces);
  const double usual = std::min(paces[paces.size() / 4], 4 * closePaces[closePaces.size() / 2]);
  const auto excess = [&](const Interval& interval) {
    if (interval.isSearched || interval.isEven) return 0.0;
    return double(interval.elapsed) - 3 * usual * double(interval.Length());
  };
  const auto unsearched = [](const Interval& interval) { return interval.isSearched ? 0 : interval.Length(); };
  bool hasExcess = true;
  for (int step = 0; step < MostSteps; ++step) {
    auto next = std::ranges::max_element(intervals, {}, excess);
    hasExcess = excess(*next) >= double(LongestStep);
    if (!hasExcess) next = std::ranges::max_element(intervals, {}, unsearched);
    if (!hasExcess && unsearched(*next) <= ShortestPart(intervals) / PlacesInPart) return true;
    const std::vector<Interval> parts = next->Length() > ShortInterval ? Halve(bytes, *next) : Search(bytes, *next);
    if (parts.empty()) {
      if (next->elapsed > Turn / 4) return false;
      next->isSearched = true;
      continue;
    }
    const auto behind = intervals.insert(intervals.erase(next), parts.begin(), parts.end()) + std::ssize(parts);
    if (behind == intervals.end() || behind->from.position == parts.back().to.position) continue;
    behind->from = parts.back().to; // The reading between them was damaged.
    behind->elapsed = Elapsed(behind->from.clock, behind->to.clock);
  }
  return !hasExcess;
}

StreamClock::StreamClock(const FileBytes& bytes, bool isProgramStream, int64_t origin)
    : isProgramStream(isProgramStream) {
  std::vector<Interval> intervals = ReadPlaces(bytes);
  if (intervals.empty() || !FindJumps(bytes, intervals)) return;
  const Reading& first = intervals[0].from;
  // The time of the first packet may have started over already when the clock has not.
  places.push_back({first, origin - Distance(first.clock, origin)});
  bool hasTurned = false;
  for (const Interval& interval : intervals) {
    places.push_back({interval.to, places.back().time + interval.elapsed, interval.isJump});
    hasJumps |= interval.isJump;
    hasTurned |= interval.to.clock < interval.from.clock;
  }
  if (!hasJumps && !hasTurned) places.clear();
}

// ---- Times

// What comes before the first reading after a jump may belong to either side.
int64_t StreamClock::TimeOf(int64_t counted, uint64_t position) const {
  const auto timeFrom = [&](const Place& place) { return place.time + Distance(place.clock, counted); };
  const auto later = std::ranges::upper_bound(places, position, {}, &Place::position);
  const auto own = later == places.begin() ? later : later - 1;
  const int64_t time = timeFrom(*own);
  if (later == places.end() || !later->isJump) return time;
  const int64_t timeBehind = timeFrom(*later);
  return std::abs(timeBehind - later->time) < std::abs(time - later->time) ? timeBehind : time;
}

int64_t StreamClock::TimeOfEnd(const FileBytes& bytes, int64_t measured) const {
  constexpr uint64_t LastPart = 1 << 20;
  const int64_t time = TimeOf(measured, bytes.Size());
  if (!hasJumps) return time;
  const auto jump = std::ranges::find(places.rbegin(), places.rend(), true, &Place::isJump);
  const uint64_t start = std::max(jump->position, bytes.Size() - std::min(bytes.Size(), LastPart));
  const std::vector<int64_t> frames = ReadFrameTimes(bytes, start, bytes.Size(), places.back().clock);
  const int64_t lastFrame = places.back().time + (frames.empty() ? 0 : frames.back());
  return std::abs(time - lastFrame) < TicksPerSecond ? time : lastFrame;
}

void StreamClock::Correct(SourcePacket& packet, int64_t& position) const {
  if (places.empty()) return;
  position = std::max(position, packet.libav->pos);
  for (int64_t* time : {&packet.libav->dts, &packet.libav->pts})
    if (*time != NoTime) *time = TimeOf(*time, uint64_t(position));
  // A frame without a time may have got one from those after the jump.
  int64_t& pts = packet.libav->pts;
  if (hasJumps && pts != NoTime && std::abs(pts - packet.Dts()) > LongestStep) pts = packet.Dts();
}

std::optional<uint64_t> StreamClock::PositionBefore(const FileBytes& bytes, int64_t time) const {
  constexpr uint64_t Closest = 64 << 10;
  if (places.empty()) return std::nullopt;
  const auto found =
      std::find_if(places.rbegin(), places.rend(), [&](const Place& place) { return place.time <= time; });
  if (found == places.rend()) return 0;
  Place before = *found;
  uint64_t after = found == places.rbegin() ? bytes.Size() : found.base()->position;
  while (after - before.position > Closest) {
    const uint64_t middle = before.position + (after - before.position) / 2;
    const std::optional<Reading> reading = ReadClock(bytes, middle, before.program);
    const int64_t reached = reading ? before.time + Elapsed(before.clock, reading->clock) : INT64_MAX;
    if (reached > time)
      after = middle;
    else
      before = {{middle, reading->clock, reading->program}, reached};
  }
  return before.position;
}

} // namespace orva::source
