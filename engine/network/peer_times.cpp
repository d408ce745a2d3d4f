#include "engine/network/peer_times.h"

#include <algorithm>
#include <cstdlib>
#include <deque>
#include <optional>
#include <utility>

namespace orva::network {
namespace {

constexpr int64_t Period = TicksPerSecond / 4;         // after which the streams are compared
constexpr double MostGrowth = 0.9;                     // of the delay; beyond it a clock tells nothing
constexpr double FollowingSpeed = 0.01;                // what lasts is no jam, and a call must not fall behind
constexpr int64_t MostConfirmed = 12 * TicksPerSecond; // by which a video is late, such as a whole GOP

// Returns what two changes have in common.
template <class Number>
Number CommonOf(Number one, Number other) {
  if ((one < 0) != (other < 0)) return 0;
  return std::abs(one) < std::abs(other) ? one : other;
}

} // namespace

struct PeerTimes::Stream {
  struct Point {
    int64_t arrival = 0, delay = 0;
  };
  struct Statement {
    uint32_t rtpTime;
    int64_t peerTime;
    bool isNoted = false; // by NoteClock
  };

  int64_t TimeAt(uint32_t rtpTime) const {
    return latest + int64_t(int32_t(rtpTime - latestRtpTime)) * TicksPerSecond / clockRate;
  }
  int64_t DelayAt(int64_t arrival) const { return line.delay + int64_t(growth * double(arrival - line.arrival)); }
  // Returns when the packet of that time comes if it isn't held up.
  int64_t DueAt(int64_t time) const {
    const double growing = isRight ? 0 : std::min(growth, MostGrowth);
    return line.arrival + int64_t(double(time + line.delay - line.arrival) / (1 - growing));
  }
  int64_t DueAt(int64_t time, int64_t arrival) const { return StandsStill() ? arrival : DueAt(time); }
  bool StandsStill() const { return !isRight && growth > MostGrowth; }
  int64_t ClockAt(const Statement& said) const { return TimeAt(said.rtpTime + leap) - said.peerTime; }
  int64_t SinceCapture(const Statement& said) const { return DueAt(TimeAt(said.rtpTime + leap)) - said.peerTime; }
  bool Fits(uint32_t rtpTime, int64_t arrival, int64_t longestBacklog) const;
  bool MayHaveSlept(int64_t time, int64_t arrival) const;
  bool CatchesUp() const;
  void NoteDelay(const Point& point);
  void FindLine();
  bool Believe(int64_t stated, bool isStart, bool isKnownWell);
  void NoteClock(int64_t clock, int64_t audioClock, bool isStart, bool counts);
  int64_t LongerThan(const Stream& audio);

  // ---- The clock, without its leaps
  bool isAudio = false;
  uint32_t clockRate = 0; // 0: nothing has come yet
  uint16_t latestNumber = 0;
  int64_t firstPacket = 0, latestPacket = 0; // their arrivals
  uint32_t latestRtpTime = 0;
  int64_t latest = 0, step = 0; // the latter is usual from one time to the next
  uint32_t leap = 0, leapBefore = 0;

  // ---- The delay of its packets
  int64_t heardSince = 0;     // in this period
  std::optional<Point> least; // in this period
  std::deque<Point> points;   // the least of the latest periods
  Point line;                 // on which those lie that weren't held up
  double growth = 0;          // of that line, per tick
  std::optional<int64_t> compared;
  std::optional<int64_t> leastBefore; // the delay in the last period, while the peer may have slept

  // ---- What the peer has said
  std::optional<Statement> start, report;
  std::optional<int64_t> longerAtStart, longerBefore; // by how much longer the video takes than the audio, as it says
  int64_t longer = 0;                                 // the same, as we believe
  int64_t earlier = 0;                                // by how much the times are earlier for that
  struct Lead {                                       // of the video's clock before the audio's
    int64_t ticks, since;
    bool isLikely, isConfirmed, isAsAtStart; // isLikely: and nothing else has been said yet
    std::optional<int64_t> clock = {};       // of the video, before the peer's wall clock
  };
  std::optional<Lead> lead;
  std::optional<int64_t> leadAtStart;
  bool isRight = false; // The clock keeps its rate, whatever the delay of its packets does.

  // ---- What Stamp has returned
  struct Played {
    int64_t time, arrival, result;
  };
  std::optional<Played> played;
  int64_t latestResult = 0; // also of frames that share their time
};

std::shared_ptr<PeerTimes::Stream> PeerTimes::AddStream() {
  const auto stream = std::make_shared<Stream>();
  const std::lock_guard guard(lock);
  std::erase_if(streams, [](const std::weak_ptr<Stream>& each) { return each.expired(); });
  streams.push_back(stream);
  return stream;
}

std::vector<std::shared_ptr<PeerTimes::Stream>> PeerTimes::Streams() const {
  std::vector<std::shared_ptr<Stream>> all;
  for (const std::weak_ptr<Stream>& each : streams)
    if (auto stream = each.lock(); stream && stream->clockRate) all.push_back(std::move(stream));
  return all;
}

// ---- Arrivals

// A packet can't come before its time, and frames are reordered by a few at most. One that is later than the network
// can make it was sent by a peer that has slept.
bool PeerTimes::Stream::Fits(uint32_t rtpTime, int64_t arrival, int64_t longestBacklog) const {
  const int64_t margin = TicksPerSecond / 4 + 2 * step, time = TimeAt(rtpTime);
  const int64_t late = arrival - time - DelayAt(arrival);
  return time >= latest - margin && late >= -margin && std::min(late, arrival - latestPacket) <= longestBacklog;
}

uint32_t PeerTimes::TakePacket(Stream& stream, const RtpStamp& packet, int64_t arrival) {
  constexpr int MostMisorder = 100; // packets
  const std::lock_guard guard(lock);
  const int behind = int16_t(stream.latestNumber - packet.number);
  if (!stream.clockRate) {
    stream.isAudio = packet.isAudio;
    stream.clockRate = std::max(packet.clockRate, 1u);
    stream.latestRtpTime = packet.time;
    stream.line = {arrival, arrival};
    stream.firstPacket = arrival;
    if (!periodStart) periodStart = latestArrival = arrival;
  } else if (!packet.isFirst && behind > 0 && behind < MostMisorder) {
    return packet.time + stream.leap; // it was sent again, or overtaken
  }
  Compare(arrival);
  const auto fits = [&] { return stream.Fits(packet.time + stream.leap, arrival, longestBacklog); };
  // After a single wrong time, the clock is as it was before.
  if (!fits()) std::swap(stream.leap, stream.leapBefore);
  if (!fits()) {
    const int64_t passed = std::max(stream.step, arrival - stream.latestPacket);
    stream.leap = stream.latestRtpTime + uint32_t(passed * stream.clockRate / TicksPerSecond) - packet.time;
  }
  const uint32_t rtpTime = packet.time + stream.leap;
  const int64_t time = stream.TimeAt(rtpTime);
  if (time > stream.latest) stream.step = std::min(time - stream.latest, TicksPerSecond);
  if (stream.MayHaveSlept(time, arrival)) {
    FindDelaysAnew(arrival);
    stream.leastBefore = arrival - time;
  }
  stream.latest = time;
  stream.latestRtpTime = rtpTime;
  stream.latestNumber = packet.number;
  stream.latestPacket = arrival;
  stream.NoteDelay({arrival, arrival - time});
  return rtpTime;
}

// A late packet behind a pause may also be the first of a backlog.
bool PeerTimes::Stream::MayHaveSlept(int64_t time, int64_t arrival) const {
  constexpr int64_t Pause = TicksPerSecond / 2;
  return compared && !leastBefore && arrival - latestPacket > Pause && arrival - time > DelayAt(arrival) + Pause;
}

// A backlog comes faster than it plays. Behind a sleep, the delay stays.
bool PeerTimes::Stream::CatchesUp() const {
  constexpr int64_t Noticed = TicksPerSecond / 20;
  return !least || (leastBefore && least->delay < *leastBefore - Noticed);
}

void PeerTimes::Stream::NoteDelay(const Point& point) {
  if (!least) heardSince = point.arrival;
  if (!least || point.delay < least->delay) least = point;
  if (!compared) line = *least;
  line.delay += std::min<int64_t>(point.delay - DelayAt(point.arrival), 0);
}

// Some cameras stamp their frames at a rate that they don't keep. A single change of the delay is no such rate.
void PeerTimes::Stream::FindLine() {
  constexpr size_t Kept = 3;
  constexpr double LeastGrowth = 0.05; // jitter causes less
  points.push_back(*std::exchange(least, std::nullopt));
  if (points.size() > Kept) points.pop_front();
  const auto growthBefore = [&](size_t at) {
    const Point &before = points[at - 1], &after = points[at];
    return double(after.delay - before.delay) / double(std::max(after.arrival - before.arrival, Period / 4));
  };
  if (points.size() == Kept) growth = CommonOf(growthBefore(1), growthBefore(Kept - 1));
  if (std::abs(growth) < LeastGrowth) growth = 0;
  line = std::ranges::min(points, {}, [&](const Point& each) {
    return each.delay - int64_t(growth * double(each.arrival - points[0].arrival));
  });
}

// What has come so far tells nothing about the delay from now on.
void PeerTimes::FindDelaysAnew(int64_t now) {
  periodStart = now;
  for (const auto& stream : Streams()) {
    stream->least.reset();
    stream->points.clear();
    stream->leastBefore = INT64_MAX;
  }
}

// Some cameras send their audio once a second, so a period lasts until that has come, with all its packets.
void PeerTimes::Compare(int64_t now) {
  constexpr int64_t Burst = TicksPerSecond / 16, LongestPeriod = 2 * TicksPerSecond;
  // Nobody's clock stands still while the network or this machine holds up everything.
  if (const int64_t silence = now - std::exchange(latestArrival, now); silence > Burst) periodStart += silence;
  if (now < periodStart + Period) return;
  const std::vector<std::shared_ptr<Stream>> all = Streams();
  const auto hasCome = [&](const auto& each) { return each->least && now > each->heardSince + Burst; };
  if (now < periodStart + LongestPeriod && !std::ranges::all_of(all, hasCome)) return;
  const int64_t passed = now - std::exchange(periodStart, now);
  if (std::ranges::all_of(all, &Stream::CatchesUp)) {
    for (const auto& stream : all)
      if (stream->least) stream->leastBefore = std::exchange(stream->least, std::nullopt)->delay;
    return;
  }
  std::optional<int64_t> change;
  std::optional<double> growth;
  bool lacksAudio = false;
  for (const auto& stream : all) {
    const std::optional<int64_t> before = std::exchange(stream->compared, std::nullopt);
    stream->leastBefore.reset();
    if (!stream->least) {
      stream->points.clear(); // the clock may stand still now
      lacksAudio |= stream->isAudio;
      continue;
    }
    const auto expected = int64_t(stream->growth * double(now - stream->line.arrival));
    stream->FindLine();
    stream->compared = stream->DelayAt(now);
    stream->line = {now, *stream->compared};
    growth = growth ? CommonOf(*growth, stream->growth) : stream->growth;
    if (!before) continue;
    const int64_t own = *stream->compared - *before - expected;
    change = change ? CommonOf(*change, own) : own;
  }
  // While the audio pauses, the video alone doesn't tell whether its clock is wrong.
  if (!lacksAudio) {
    for (const auto& stream : all)
      if (stream->compared) stream->growth -= growth.value_or(0);
    // While packets come, a jam can't delay them by more than the time that passes. More than that has come in a
    // silence. If it stays, the peer has slept.
    const auto followed = int64_t(FollowingSpeed * double(passed));
    if (change < passed) network = std::max<int64_t>(network + change.value_or(0) - followed, 0);
  }
}

// ---- Reports

void PeerTimes::TakeReport(Stream& stream, uint32_t rtpTime, int64_t peerTime) {
  const std::lock_guard guard(lock);
  stream.report = {rtpTime, peerTime};
}

void PeerTimes::TakeStart(Stream& stream, uint32_t rtpTime) {
  const std::lock_guard guard(lock);
  stream.start = {rtpTime, 0};
}

void PeerTimes::Align() {
  const std::vector<std::shared_ptr<Stream>> all = Streams();
  const auto found = std::ranges::find(all, true, &Stream::isAudio);
  if (found == all.end()) return;
  Stream& audio = **found;
  for (const auto said : {&Stream::start, &Stream::report}) {
    bool isCounted = false;
    for (const auto& stream : all) {
      if (stream == *found || !(*stream.*said) || !(audio.*said)) continue;
      const bool isKnownWell = !stream->points.empty() && !audio.points.empty();
      const bool counts = stream->Believe(stream->SinceCapture(*(*stream.*said)) - audio.SinceCapture(*(audio.*said)),
                                          said == &Stream::start, isKnownWell);
      if (!std::exchange((*stream.*said)->isNoted, true))
        stream->NoteClock(stream->ClockAt(*(*stream.*said)), audio.ClockAt(*(audio.*said)), said == &Stream::start,
                          counts);
      if (isKnownWell) (*stream.*said).reset();
      isCounted |= isKnownWell;
    }
    if (isCounted) (audio.*said).reset();
  }
  audio.isRight = false;
  // The video is moved to its audio, unless only the audio has yet to begin.
  for (const auto& stream : all) {
    if (stream == *found) continue;
    const int64_t longer = stream->LongerThan(audio);
    audio.isRight |= stream->isRight;
    if (stream->played && !audio.played)
      audio.earlier = stream->earlier - longer;
    else
      stream->earlier = audio.earlier + longer;
  }
  if (!audio.played) return;
  const int64_t wanted = audio.DueAt(audio.played->time, audio.played->arrival) - network - audio.earlier;
  audioError = audio.played->result - wanted;
}

// A statement counts if the one before has said the same. The first one counts if it is likely.
bool PeerTimes::Stream::Believe(int64_t stated, bool isStart, bool isKnownWell) {
  constexpr int64_t Alike = TicksPerSecond / 10, Likely = TicksPerSecond / 2, MostReported = TicksPerSecond;
  const auto isAlike = [&](std::optional<int64_t> other) { return other && std::abs(*other - stated) < Alike; };
  const int64_t most = !longerBefore            ? Likely
                       : isAlike(longerAtStart) ? MostConfirmed
                       : isAlike(longerBefore)  ? MostReported
                                                : 0;
  const bool counts = std::abs(stated) < most;
  if (counts) longer = stated;
  if (isKnownWell) {
    longerBefore = stated;
    if (isStart) longerAtStart = stated;
  }
  return counts;
}

void PeerTimes::Stream::NoteClock(int64_t clock, int64_t audioClock, bool isStart, bool counts) {
  constexpr int64_t Alike = TicksPerSecond / 50;
  const int64_t aheadOfAudio = clock - audioClock;
  const auto isAlike = [&](int64_t other) { return std::abs(other - aheadOfAudio) < Alike; };
  const bool hasRun = lead && lead->clock.value_or(clock) - clock < TicksPerSecond; // else both have slept
  lead = {aheadOfAudio, latest, !lead && counts, hasRun && isAlike(lead->ticks), leadAtStart && isAlike(*leadAtStart)};
  if (!isStart) lead->clock = clock;
  if (isStart) leadAtStart = aheadOfAudio;
}

// Two clocks that are right tell exactly what belongs together. An encoder that is busy delays its packets, and the
// arrivals would part the streams by that. But some cameras report what their wrong clock says, so this holds only near
// the arrivals. Those tell nothing yet while a busy machine reads what the server had kept for it. Until then, clocks
// that agree with what the server has said about the start decide alone.
//
// What has been said only once tells nothing about the rates, but most clocks keep theirs. So it counts at the
// beginning while the packets don't show a wrong clock. Audio that comes ever later may be that of a busy server, and
// shows none.
int64_t PeerTimes::Stream::LongerThan(const Stream& audio) {
  constexpr int64_t Beginning = 3 * TicksPerSecond, Outdated = 15 * TicksPerSecond,
                    MostHeldUp = TicksPerSecond * 4 / 10;
  isRight = false;
  if (!lead || latest - lead->since > Outdated) return longer;
  const int64_t exact = lead->ticks + line.delay - audio.line.delay;
  const bool begins = latestPacket - firstPacket < Beginning;
  const bool decidesAlone = lead->isAsAtStart && begins && std::abs(exact) < MostConfirmed;
  if (decidesAlone && !growth && !audio.growth) longer = exact;
  const bool isLikely = lead->isLikely && begins && !growth && exact - longer < MostHeldUp;
  isRight = decidesAlone || isLikely || (lead->isConfirmed && std::abs(exact - longer) < MostHeldUp);
  return isRight ? exact : longer;
}

// ---- Times

int64_t PeerTimes::Stamp(Stream& stream, uint32_t rtpTime, int64_t arrival) {
  constexpr int64_t FarOff = TicksPerSecond / 2; // is corrected at once, and so is all behind a gap
  // Smaller corrections shorten or lengthen what is being played, ever more slowly towards their end. In audio that is
  // soon heard. A frame that lasts a little longer disturbs less than lips that are out of sync. A shorter one must
  // still come after the B-frames before it.
  struct Limits {
    int64_t unnoticed;
    double shorter, longer, share; // the first two: at most, of the time since the last packet; the third: of the error
  };
  // With a clock that is right, audio has no error and is only late, by however much. Its video may come seconds later,
  // and must find it at the same place.
  constexpr Limits OfAudio = {200 * TicksPerMillisecond, 0.1, 0.1, 1.0 / 32},
                   OfRightAudio = {200 * TicksPerMillisecond, 0.002, FollowingSpeed, 1.0 / 32},
                   OfVideo = {10 * TicksPerMillisecond, 0.25, 1, 1.0 / 4};
  const std::lock_guard guard(lock);
  Align();
  const bool standsStill = stream.StandsStill();
  const int64_t time = stream.TimeAt(rtpTime), due = stream.DueAt(time, arrival);
  const int64_t wanted = due - network - stream.earlier + (stream.isAudio ? 0 : audioError);
  int64_t result = wanted;
  if (stream.played) {
    const Stream::Played& last = *stream.played;
    const int64_t waited = std::max<int64_t>(arrival - last.arrival, 0);
    // Two frames share it. More do so while the clock stands still.
    if (time == last.time && !standsStill && !stream.isAudio) {
      const int64_t later = stream.latestResult == last.result ? std::min(waited, stream.step) : waited;
      return stream.latestResult = std::max(stream.latestResult, last.result + later);
    }
    const int64_t step = due - (standsStill ? last.arrival : stream.DueAt(last.time));
    const int64_t even = last.result + step, error = wanted - even;
    if (time < last.time) return even; // a B-frame
    const bool isOnlyLate = stream.isAudio && stream.isRight;
    if (isOnlyLate || (error < FarOff && step < FarOff)) {
      const Limits& limits = !stream.isAudio ? OfVideo : isOnlyLate ? OfRightAudio : OfAudio;
      const auto noticed = double(error - std::clamp(error, -limits.unnoticed, limits.unnoticed));
      result = even + int64_t(std::clamp(limits.share * noticed, -limits.shorter * double(step),
                                         limits.longer * double(std::max(step, waited))));
    }
    result = std::max(result, stream.latestResult + 1);
  }
  stream.played = {time, arrival, result};
  return stream.latestResult = result;
}

} // namespace orva::network
