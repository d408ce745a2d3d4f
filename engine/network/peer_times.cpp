#include "engine/network/peer_times.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace orva::network {
namespace {

constexpr int64_t Period = TicksPerSecond / 4; // after which the streams are compared
constexpr size_t KeptPeriods = 4, KeptOwnDelays = 20;

// Returns what two changes have in common.
template <class Number>
Number CommonOf(Number one, Number other) {
  if ((one < 0) != (other < 0)) return 0;
  return std::abs(one) < std::abs(other) ? one : other;
}

} // namespace

struct PeerTimes::Stream {
  struct Least {
    int64_t delay, arrival;
  };

  int64_t TimeAt(uint32_t rtpTime) const {
    return latest + int64_t(int32_t(rtpTime - latestRtpTime)) * TicksPerSecond / clockRate;
  }
  bool Fits(uint32_t rtpTime, int64_t arrival) const;
  void EndPeriod(int64_t now);
  int64_t OwnDelay(const Line& network, int64_t time) const;
  std::optional<int64_t> Longer() const;
  bool IsBelieved(int64_t wanted, double growth);
  bool Approach(int64_t wanted, int64_t time, double waited, double growth);

  // ---- The clock, without its leaps
  bool isAudio = false;
  uint32_t clockRate = 0; // 0: nothing has come yet
  uint16_t latestNumber = 0;
  uint32_t latestRtpTime = 0;
  int64_t latest = 0, step = 0; // the latter is usual from one time to the next
  uint32_t leap = 0, leapBefore = 0;

  // ---- The delay of its packets
  Line delay;
  std::optional<Least> least; // in this period
  bool isAwaited = false;     // something came in the one before
  std::deque<Least> periods;
  std::deque<int64_t> ownDelays; // beside the network's, at the latest comparisons
  int64_t compared = 0;          // the delay when the streams were last compared

  // ---- What the peer has said
  struct Statement {
    std::optional<uint32_t> rtpTime = {}; // until it is on the stream's clock
    int64_t peerTime = 0;
    std::optional<int64_t> time = {};
    int64_t sinceCapture = 0; // the delay from the peer's time on
    bool isCounted = false;
  };
  void Read(Statement& statement, const Line& network, int64_t now) const;
  Statement start, report;
  std::optional<int64_t> longerAtStart; // by how much that delay is longer than that of the audio
  std::deque<int64_t> longer;           // the same, by the latest reports
  int64_t alignment = 0;                // by how much its times are earlier for that
  bool isAligned = false;               // by what the peer has said
  bool isFollowing = false;             // the arrivals, or a new report
  int64_t fromAudio = 0;                // to the offset that this one is to have

  // ---- What TimeOf has returned
  std::optional<int64_t> offset; // from its clock to the steady one
  int64_t latestPlayed = 0, latestArrival = 0, latestTime = 0;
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

// A packet can't come before its time, and frames are reordered by a few at most.
bool PeerTimes::Stream::Fits(uint32_t rtpTime, int64_t arrival) const {
  const int64_t margin = TicksPerSecond / 4 + 2 * step, time = TimeAt(rtpTime);
  return time >= latest - margin && arrival - time >= delay.At(arrival) - margin;
}

uint32_t PeerTimes::TakePacket(Stream& stream, const RtpStamp& packet, int64_t arrival) {
  constexpr int MostMisorder = 100; // packets
  const std::lock_guard guard(lock);
  const int behind = int16_t(stream.latestNumber - packet.number);
  if (!stream.clockRate) {
    stream.isAudio = packet.isAudio;
    stream.clockRate = std::max(packet.clockRate, 1u);
    stream.latestRtpTime = packet.time;
    stream.delay = {.delay = arrival, .since = arrival};
    if (!periodStart) periodStart = arrival;
  } else if (behind > 0 && behind < MostMisorder) {
    return packet.time + stream.leap; // it was sent again, or overtaken
  }
  Compare(arrival);
  // After a single wrong time, the clock is as it was before.
  if (!stream.Fits(packet.time + stream.leap, arrival)) std::swap(stream.leap, stream.leapBefore);
  if (!stream.Fits(packet.time + stream.leap, arrival)) {
    const int64_t due = std::max(stream.step, arrival - stream.delay.At(arrival) - stream.latest);
    stream.leap = stream.latestRtpTime + uint32_t(due * stream.clockRate / TicksPerSecond) - packet.time;
  }
  const uint32_t rtpTime = packet.time + stream.leap;
  const int64_t time = stream.TimeAt(rtpTime);
  if (time > stream.latest) stream.step = std::min(time - stream.latest, TicksPerSecond);
  stream.latest = time;
  stream.latestRtpTime = rtpTime;
  stream.latestNumber = packet.number;
  const int64_t delay = arrival - time;
  if (!stream.least || delay < stream.least->delay) stream.least = {delay, arrival};
  stream.delay.delay += std::min<int64_t>(delay - stream.delay.At(arrival), 0);
  return rtpTime;
}

void PeerTimes::Stream::EndPeriod(int64_t now) {
  constexpr int64_t LeastGrowth = TicksPerSecond / 50; // jitter causes less
  periods.push_back(*std::exchange(least, std::nullopt));
  if (periods.size() > KeptPeriods) periods.pop_front();
  delay = {std::ranges::min(periods, {}, &Least::delay).delay, now};
  if (periods.size() < 3) return;
  const auto growthBefore = [&](auto later) {
    const auto earlier = std::next(later);
    return double(later->delay - earlier->delay) / double(std::max(later->arrival - earlier->arrival, Period / 4));
  };
  const double growth = CommonOf(growthBefore(periods.rbegin()), growthBefore(std::next(periods.rbegin())));
  if (std::abs(growth) * Period > LeastGrowth) delay = {periods.back().delay, periods.back().arrival, growth};
}

// What comes ever later has a slow clock, or a busy sender. Cameras stamp their frames at a rate that they don't keep,
// but audio has a clock of its own, and is believed for longer.
int64_t PeerTimes::Stream::OwnDelay(const Line& network, int64_t time) const {
  const int64_t present = delay.At(time) - network.At(time);
  return isAudio && !ownDelays.empty() ? std::min(present, std::ranges::min(ownDelays)) : present;
}

// Some cameras send their audio once a second, so a period lasts until that has come.
void PeerTimes::Compare(int64_t now) {
  constexpr int64_t LongestPeriod = 2 * TicksPerSecond, MostOfNetwork = 5 * TicksPerSecond;
  if (now < periodStart + Period) return;
  const std::vector<std::shared_ptr<Stream>> all = Streams();
  const auto isMissing = [](const auto& each) { return each->isAudio && each->isAwaited && !each->least; };
  if (now < periodStart + LongestPeriod && std::ranges::any_of(all, isMissing)) return;
  const auto followed = int64_t(followingSpeed * double(now - std::exchange(periodStart, now)));
  std::optional<Line> shared;
  for (const auto& stream : all) {
    const bool wasAwaited = std::exchange(stream->isAwaited, stream->least.has_value());
    if (!stream->isAwaited) stream->ownDelays.clear(); // the clock may stand still now
    if (!stream->isAwaited) continue;
    if (!wasAwaited) stream->periods.clear();
    stream->EndPeriod(now);
    const int64_t delay = stream->delay.At(now), change = delay - std::exchange(stream->compared, delay);
    if (stream->periods.size() == 1) continue; // there is nothing to compare it with
    shared = shared ? Line{CommonOf(shared->delay, change), now, CommonOf(shared->growth, stream->delay.growth)}
                    : Line{change, now, stream->delay.growth};
  }
  // While the audio pauses, the video alone doesn't tell whether its clock is wrong.
  if (std::ranges::any_of(all, [](const auto& each) { return each->isAudio && !each->isAwaited; })) return Align(now);
  if (!shared) return;
  // What goes on for ever is no network.
  const int64_t delay = network.delay + shared->delay - std::clamp(network.delay, -followed, followed);
  const int64_t possible = std::clamp(delay, -MostOfNetwork, MostOfNetwork);
  network = {possible, now, delay == possible ? shared->growth : 0};
  for (const auto& stream : all) {
    if (!stream->isAwaited) continue;
    stream->ownDelays.push_back(stream->delay.At(now) - possible);
    if (stream->ownDelays.size() > KeptOwnDelays) stream->ownDelays.pop_front();
  }
  Align(now);
}

// ---- Reports

void PeerTimes::TakeReport(Stream& stream, uint32_t rtpTime, int64_t peerTime) {
  const std::lock_guard guard(lock);
  stream.report = {.rtpTime = rtpTime, .peerTime = peerTime};
}

void PeerTimes::TakeStart(Stream& stream, uint32_t rtpTime) {
  const std::lock_guard guard(lock);
  stream.start = {.rtpTime = rtpTime};
}

// The delay of the stream becomes known better for a while.
void PeerTimes::Stream::Read(Statement& statement, const Line& network, int64_t now) const {
  const int64_t longest = (delay.growth == 0 ? 10 : 2) * TicksPerSecond;
  if (statement.rtpTime) statement.time = TimeAt(*std::exchange(statement.rtpTime, std::nullopt) + leap);
  if (!statement.time) return;
  const int64_t arrival = *statement.time + delay.delay;
  const auto grown = int64_t((delay.growth - network.growth) * double(now - arrival));
  if (now - arrival < longest || !statement.isCounted)
    statement.sinceCapture = *statement.time + OwnDelay(network, now) - grown - statement.peerTime;
}

// The video is moved to its audio, unless only the audio has yet to begin.
void PeerTimes::Align(int64_t now) {
  constexpr size_t MostReports = 5;
  const std::vector<std::shared_ptr<Stream>> all = Streams();
  const auto found = std::ranges::find(all, true, &Stream::isAudio);
  if (found == all.end()) return;
  Stream& audio = **found;
  for (const auto& stream : all) {
    stream->Read(stream->start, network, now);
    stream->Read(stream->report, network, now);
  }
  const bool wasCounted = audio.report.isCounted;
  for (const auto& stream : all) {
    if (stream == *found) continue;
    if (stream->start.time && audio.start.time)
      stream->longerAtStart = stream->start.sinceCapture - audio.start.sinceCapture;
    if (stream->report.time && audio.report.time && stream->report.isCounted == wasCounted) {
      if (!wasCounted) stream->longer.push_back(0);
      stream->isFollowing |= !wasCounted;
      if (stream->longer.size() > MostReports) stream->longer.pop_front();
      stream->longer.back() = stream->report.sinceCapture - audio.report.sinceCapture;
      stream->report.isCounted = audio.report.isCounted = true;
    }
    const std::optional<int64_t> longer = stream->Longer();
    stream->isAligned = longer.has_value();
    if (longer && stream->offset && !audio.offset) audio.alignment = stream->alignment - *longer;
    if (longer && (!stream->offset || audio.offset)) stream->alignment = audio.alignment + *longer;
    const int64_t behindAudio = stream->OwnDelay(network, now) - audio.OwnDelay(network, now);
    stream->fromAudio = behindAudio - stream->alignment + audio.alignment;
  }
}

// Returns what most of the statements say, unless that is unlikely.
std::optional<int64_t> PeerTimes::Stream::Longer() const {
  constexpr int64_t Alike = TicksPerSecond / 10, Likely = TicksPerSecond / 2, MostReported = TicksPerSecond;
  constexpr int64_t MostConfirmed = 12 * TicksPerSecond; // such as a whole GOP
  std::vector<int64_t> all(longer.begin(), longer.end());
  if (longerAtStart) all.insert(all.begin(), *longerAtStart);
  if (all.empty()) return std::nullopt;
  std::vector<int64_t> sorted(all.begin(), all.end() - (all.size() % 2 == 0));
  std::ranges::sort(sorted);
  const int64_t middle = sorted[sorted.size() / 2];
  const auto isAlike = [&](int64_t each) { return std::abs(each - middle) < Alike; };
  const auto agreeing = size_t(std::ranges::count_if(all, isAlike));
  const bool isConfirmed = longerAtStart && isAlike(*longerAtStart) && agreeing > 1;
  const int64_t most = isConfirmed ? MostConfirmed : agreeing > 1 ? MostReported : Likely;
  if (2 * agreeing < all.size() || std::abs(middle) > most) return std::nullopt;
  return middle;
}

// ---- Times

int64_t PeerTimes::TimeOf(Stream& stream, uint32_t rtpTime, int64_t arrival) {
  const std::lock_guard guard(lock);
  if (!stream.offset) Align(arrival);
  const int64_t time = stream.TimeAt(rtpTime);
  int64_t wanted = stream.OwnDelay(network, arrival) - stream.alignment;
  double growth = stream.delay.growth - network.growth;
  if (!stream.isAudio && audioOffset) // an even clock keeps its distance until the streams are compared again
    wanted = growth == 0 ? *audioOffset + stream.fromAudio : wanted - audioError;
  const auto waited = double(std::max<int64_t>(arrival - std::exchange(stream.latestArrival, arrival), 0));
  if (!stream.isAudio && stream.offset &&
      time == stream.latestPlayed) { // two frames share it, or the clock stands still
    stream.latestTime += int64_t(waited);
    stream.offset = std::max(*stream.offset, stream.latestTime - stream.step - time);
    return stream.latestTime;
  }
  if (stream.IsBelieved(wanted, growth)) growth = 0, wanted = *stream.offset;
  const bool hasJumped = stream.Approach(wanted, time, waited, growth);
  if (stream.isAudio) audioOffset = stream.offset, audioError = wanted - *stream.offset;
  if (stream.isAudio && hasJumped) Align(arrival);
  stream.latestPlayed = std::max(stream.latestPlayed, time);
  stream.latestTime = std::max(stream.latestTime, time + *stream.offset);
  return time + *stream.offset;
}

// A busy sender or machine delays packets, too. So where the peer has said how the streams belong together, the
// arrivals count once they contradict that clearly, and then until all is right again.
bool PeerTimes::Stream::IsBelieved(int64_t wanted, double growth) {
  constexpr int64_t Clearly = 3 * TicksPerSecond / 10, Right = TicksPerSecond / 100;
  if (isAudio || !offset || !isAligned) return false;
  const int64_t error = std::abs(wanted - *offset);
  if (error > Clearly) isFollowing = true;
  if (error < Right && growth == 0) isFollowing = false;
  return !isFollowing;
}

// Moves the offset towards the one that is wanted. `growth` is that of the latter. Returns whether it is there at once.
bool PeerTimes::Stream::Approach(int64_t wanted, int64_t time, double waited, double growth) {
  constexpr int64_t FarOff = TicksPerSecond / 2; // is corrected at once, and so is all behind a gap
  constexpr double StandsStill = 0.9;
  // Smaller corrections shorten or lengthen what is being played, ever more slowly towards their end. In audio that is
  // soon heard. A frame that lasts a little longer disturbs less than lips that are out of sync. A shorter one must
  // still come after the B-frames before it.
  struct Limits {
    int64_t unnoticed;
    double shorter, longer, share; // the first two: at most, of the time since the last packet; the third: of the error
  };
  constexpr Limits OfAudio = {200 * TicksPerMillisecond, 0.1, 0.1, 1.0 / 32},
                   OfVideo = {10 * TicksPerMillisecond, 0.25, 0.75, 1.0 / 8};
  const auto played = double(std::max<int64_t>(time - latestPlayed, 0));
  if (!offset || wanted - *offset > FarOff || played > FarOff) {
    offset = std::max(wanted, latestTime + 1 - time);
    return true;
  }
  // A clock that runs at a wrong rate needs no correction but that of its rate.
  const double grown = growth * (growth < StandsStill ? played / (1 - growth) : waited);
  *offset += CommonOf(int64_t(grown), wanted - *offset);
  const Limits& limits = isAudio ? OfAudio : OfVideo;
  const int64_t error = wanted - *offset, noticed = error - std::clamp(error, -limits.unnoticed, limits.unnoticed);
  *offset += int64_t(
      std::clamp(limits.share * double(noticed), -limits.shorter * played, limits.longer * std::max(played, waited)));
  return false;
}

} // namespace orva::network
