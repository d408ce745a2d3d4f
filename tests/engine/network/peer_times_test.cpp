// A simulation of cameras and callers whose clocks and sender reports are as wrong as real ones.
#include "engine/network/peer_times.h"

#include <cmath>
#include <functional>
#include <random>
#include <utility>

#include <gtest/gtest.h>

namespace orva::network {
namespace {

// All times are seconds. "Moments" are those of the capture.
using Function = std::function<double(double)>;

struct Medium {
  double period;
  double delay; // from the capture to the sending
  Function stamp = [](double moment) { return moment; };
  Function report = nullptr;            // the peer's wall clock, as it says
  bool saysStart = false;               // how the streams begin together
  Function reportStamp = nullptr;       // what is reported for that moment; null: its stamp
  std::pair<double, double> pause = {}; // nothing is sent between these
  double chunk = 0;                     // is sent in pieces of this length
  double start = 0;                     // of the capture; older packets are sent at once
  Function late = nullptr;              // by how much longer it takes to send that moment
};

struct Case {
  const char* name;
  Medium video = {0.04, 0.1}, audio = {0.02, 0.03};
  double settled = 0.5; // from when on the two are in sync
  double apart = 0.15;
  double recovery = 0;                         // after the fault, for which that doesn't hold
  Function heldUp = [](double) { return 0.; }; // by the network, when it was sent then
  double jitter = 0.003;
  double busy = 0;      // the receiver gets to read so much later at times
  double loss = 0;      // the share of packets that UDP loses
  double reconnect = 0; // when all begins again, with other RTP times
  double end = 40;
  bool isCall = false; // else it comes over TCP
};

constexpr double Fault = 20;
double Wall(double moment) { return moment + 1.7e9; }
Function Times(double rate) {
  return [rate](double moment) { return moment * rate; };
}
Function Leaps(double leap, double end = INFINITY) {
  return [=](double moment) { return moment + (moment > Fault && moment < end ? leap : 0); };
}
constexpr double Sleep = 15;
double Sleeps(double moment) { return moment - std::clamp(moment - Fault, 0., Sleep); }
// For one second in seven.
Function AtTimes(double late) {
  return [late](double moment) { return std::clamp(1 + late - std::fmod(moment, 7), 0., late); };
}

const Case cases[] = {
    {.name = "all is right"},
    // ---- Clocks
    {.name = "stamps 25 frames a second and sends 21", .video = {1 / 21., 0.1, Times(21 / 25.)}},
    {.name = "stamps 25 and sends 30", .video = {1 / 30., 0.1, Times(30 / 25.)}},
    {.name = "stamps 25 and sends 12", .video = {1 / 12., 0.1, Times(12 / 25.)}, .settled = 1, .apart = 0.3},
    {.name = "sends fewer frames once it is dark",
     .video = {1 / 25., 0.1, [](double moment) { return std::min(moment, Fault) + std::max(moment - Fault, 0.) / 2; }},
     .apart = 0.4},
    {.name = "counts milliseconds as 90000 a second", .video = {0.04, 0.1, Times(1 / 90.)}, .settled = 1},
    {.name = "has no clock", .video = {0.04, 0.1, Times(0)}, .settled = 1},
    {.name = "the video's clock leaps", .video = {0.04, 0.1, Leaps(5000)}},
    {.name = "it leaps by little", .video = {0.04, 0.1, Leaps(-0.8)}},
    {.name = "the audio's clock leaps", .audio = {0.02, 0.03, Leaps(-3)}},
    {.name = "a single frame has a wrong time", .video = {0.04, 0.1, Leaps(3, Fault + 0.05)}},
    {.name = "the audio's clock stands still in an outage",
     .audio = {.period = 0.02, .delay = 0.03, .stamp = Leaps(-3), .pause = {Fault, Fault + 3}},
     .recovery = 3.6},
    {.name = "the peer sleeps, and its clocks stand still",
     .video = {.period = 0.04, .delay = 0.1, .stamp = Sleeps, .pause = {Fault, Fault + Sleep}},
     .audio = {.period = 0.02, .delay = 0.03, .stamp = Sleeps, .pause = {Fault, Fault + Sleep}},
     .recovery = Sleep + 0.35},
    {.name = "it does so in a call",
     .video = {.period = 0.04, .delay = 0.1, .stamp = Sleeps, .pause = {Fault, Fault + Sleep}},
     .audio = {.period = 0.02, .delay = 0.03, .stamp = Sleeps, .pause = {Fault, Fault + Sleep}},
     .recovery = Sleep,
     .isCall = true},
    {.name = "the network of a call stalls",
     .heldUp = [](double sent) { return sent > Fault ? std::max(Fault + 2.5 - sent, 0.) : 0; },
     .isCall = true},
    {.name = "it reports its wall clock, too",
     .video = {.period = 0.04, .delay = 0.1, .stamp = Sleeps, .report = Wall, .pause = {Fault, Fault + Sleep}},
     .audio = {.period = 0.02, .delay = 0.03, .stamp = Sleeps, .report = Wall, .pause = {Fault, Fault + Sleep}},
     .recovery = Sleep + 0.35},
    {.name = "only its sound card sleeps that long",
     .video = {.period = 0.04, .delay = 0.1, .pause = {Fault, Fault + Sleep}},
     .audio = {.period = 0.02, .delay = 0.03, .stamp = Sleeps, .pause = {Fault, Fault + Sleep}},
     .recovery = Sleep + 0.35},
    {.name = "the audio's clock is 1 % slow", .audio = {0.02, 0.03, Times(0.99)}},
    {.name = "the audio has twice the rate that was announced", .audio = {0.02, 0.03, Times(2)}, .settled = 1.5},
    {.name = "it has half the rate", .audio = {0.02, 0.03, Times(0.5)}, .settled = 2},
    {.name = "the audio's clock is 5 % slow", .audio = {0.02, 0.03, Times(0.95)}, .apart = 0.2},
    {.name = "the video's clock is 5 % fast", .video = {0.04, 0.1, Times(1.05)}},
    {.name = "both clocks are fast for hours",
     .video = {0.2, 0.1, Times(1.0003)},
     .audio = {0.1, 0.03, Times(1.0003)},
     .end = 20000},
    // ---- Reports
    {.name = "the sound is late, as the reports say",
     .video = {.period = 0.04, .delay = 0.1, .report = Wall},
     .audio = {.period = 0.02, .delay = 0.6, .report = Wall},
     .settled = 15,
     .apart = 0.03},
    {.name = "the video is late by seconds, as all say",
     .video = {.period = 0.04, .delay = 2.1, .report = Wall, .saysStart = true},
     .audio = {.period = 0.02, .delay = 0.03, .report = Wall, .saysStart = true},
     .settled = 4,
     .apart = 0.03},
    {.name = "a busy machine begins with what the server has kept",
     .video = {.period = 0.04, .delay = 1.6, .report = Wall, .saysStart = true, .start = -1.6, .late = AtTimes(0.7)},
     .audio = {.period = 0.02, .delay = 0.03, .report = Wall, .saysStart = true, .start = -1.6},
     .settled = 0,
     .apart = 0.03,
     .heldUp = [](double sent) { return std::max(2.0 - sent, 0.) * 0.7; },
     .end = 6},
    {.name = "the first report is wrong, but not the start",
     .video = {.period = 0.04, .delay = 0.1, .report = Wall, .saysStart = true},
     .audio = {.period = 0.02,
               .delay = 0.5,
               .report = [](double moment) { return Wall(moment) + (moment < 2) * 1.2; },
               .saysStart = true},
     .apart = 0.03},
    {.name = "only the video is reported", .video = {.period = 0.04, .delay = 0.1, .report = Wall}},
    {.name = "the media have two wall clocks",
     .video = {.period = 0.04, .delay = 0.1, .report = Wall},
     .audio = {.period = 0.02, .delay = 0.03, .report = [](double moment) { return moment + 3600; }}},
    {.name = "the reports have another RTP clock",
     .video = {.period = 0.04, .delay = 0.1, .report = Wall, .reportStamp = [](double) { return 5.; }},
     .audio = {.period = 0.02, .delay = 0.03, .report = Wall}},
    {.name = "all reports are wrong by the same",
     .video = {.period = 0.04, .delay = 0.1, .report = Wall},
     .audio = {.period = 0.02, .delay = 0.03, .report = [](double moment) { return Wall(moment) + 2.5; }}},
    {.name = "one report is wrong",
     .video = {.period = 0.04, .delay = 0.1, .report = Wall},
     .audio = {.period = 0.02,
               .delay = 0.03,
               .report = [](double moment) { return Wall(moment) + (moment < 6) * 0.4; }},
     .apart = 0.45},
    {.name = "the peer sets its wall clock",
     .video = {.period = 0.04, .delay = 0.1, .report = Leaps(0.8)},
     .audio = {.period = 0.02, .delay = 0.03, .report = Leaps(0.8)}},
    {.name = "the reports count the frames that should have come",
     .video = {.period = 1 / 21., .delay = 0.1, .stamp = Times(21 / 25.), .report = Wall, .reportStamp = Times(1)},
     .audio = {.period = 0.02, .delay = 0.03, .report = Wall},
     .apart = 0.45},
    {.name = "the start is reported for these, too",
     .video = {.period = 1 / 21.,
               .delay = 0.1,
               .stamp = Times(21 / 25.),
               .report = Wall,
               .saysStart = true,
               .reportStamp = Times(1)},
     .audio = {.period = 0.02, .delay = 0.03, .report = Wall, .saysStart = true},
     .apart = 0.5},
    {.name = "the reports are right where few frames come",
     .video = {.period = 1 / 12., .delay = 0.1, .stamp = Times(12 / 25.), .report = Wall},
     .audio = {.period = 0.02, .delay = 0.03, .report = Wall},
     .settled = 1,
     .apart = 0.3},
    {.name = "the reports jump",
     .video = {.period = 0.04,
               .delay = 0.1,
               .report = [](double moment) { return Wall(moment) + 0.5 * std::sin(1000 * moment); }},
     .audio = {.period = 0.02, .delay = 0.03, .report = Wall}},
    {.name = "no more than the start is said",
     .video = {.period = 0.04, .delay = 0.1, .saysStart = true},
     .audio = {.period = 0.02, .delay = 0.5, .saysStart = true},
     .apart = 0.03},
    {.name = "a busy server sends the sound ever later before its first report",
     .video = {.period = 0.04, .delay = 0.1, .saysStart = true},
     .audio = {.period = 0.02,
               .delay = 0.03,
               .saysStart = true,
               .late = [](double moment) { return std::clamp(std::min(moment - 0.3, 2.8 - moment) * 0.9, 0., 1.); }},
     .settled = 0,
     .apart = 0.03,
     .end = 2.8},
    {.name = "the start is right, but then 24 frames are sent for 25",
     .video = {.period = 1 / 24., .delay = 0.1, .stamp = Times(24 / 25.), .saysStart = true},
     .audio = {.period = 0.02, .delay = 0.03, .saysStart = true},
     .apart = 0.2},
    {.name = "the start is right, but the audio has half the rate",
     .video = {.period = 0.04, .delay = 0.1, .saysStart = true},
     .audio = {.period = 0.02, .delay = 0.03, .stamp = Times(0.5), .saysStart = true},
     .settled = 4},
    // ---- Packets
    {.name = "begins with old frames", .video = {.period = 0.04, .delay = 0.1, .start = -3}},
    {.name = "sends the audio once a second", .audio = {.period = 0.02, .delay = 0.03, .chunk = 1}},
    {.name = "does so, and stamps 25 frames and sends 21",
     .video = {1 / 21., 0.1, Times(21 / 25.)},
     .audio = {.period = 0.02, .delay = 0.03, .chunk = 1},
     .apart = 0.25},
    {.name = "sends all once a second, and sleeps for 3 s",
     .video = {.period = 0.04, .delay = 0.1, .stamp = Leaps(-3), .pause = {Fault, Fault + 3}, .chunk = 1},
     .audio = {.period = 0.02, .delay = 0.03, .stamp = Leaps(-3), .pause = {Fault, Fault + 3}, .chunk = 1},
     .recovery = 70,
     .end = 150},
    {.name = "sends a frame every 2 seconds", .video = {2, 0.1}},
    {.name = "the audio pauses",
     .video = {1 / 21., 0.1, Times(21 / 25.)},
     .audio = {.period = 0.02, .delay = 0.03, .pause = {Fault, Fault + 10}}},
    {.name = "the network stalls",
     .heldUp = [](double sent) { return sent > Fault ? std::max(Fault + 4 - sent, 0.) : 0; }},
    {.name = "it does so for long, and then delivers three times as fast as it plays",
     .heldUp = [](double sent) { return sent > Fault ? std::max(Fault + 15 - sent + (sent - Fault) / 3, 0.) : 0; },
     .end = 60},
    {.name = "the network is slow for a while",
     .heldUp = [](double sent) { return std::clamp(std::min(sent - Fault, Fault + 15 - sent) * 0.6, 0., 3.); }},
    {.name = "Wi-Fi", .apart = 0.3, .jitter = 0.05},
    {.name = "UDP", .video = {1 / 21., 0.1, Times(21 / 25.)}, .jitter = 0.01, .loss = 0.3},
    {.name = "the encoder is busy at times",
     .video = {.period = 0.04, .delay = 0.1, .report = Wall, .late = AtTimes(0.25)},
     .audio = {.period = 0.02, .delay = 0.03, .report = Wall},
     .apart = 0.01},
    {.name = "a busy receiver of few frames",
     .video = {1 / 12., 0.1, Times(12 / 25.)},
     .settled = 1,
     .apart = 0.35,
     .busy = 0.5,
     .end = 300},
    {.name = "the audio begins later", .audio = {.period = 0.02, .delay = 0.03, .start = 10}, .settled = 11},
    {.name = "it does so after a reconnection",
     .audio = {.period = 0.02, .delay = 0.03, .pause = {Fault, Fault + 2}},
     .reconnect = Fault},
};

struct Packet {
  bool isVideo;
  double moment, arrival;
  bool isReport = false;
};

std::vector<Packet> PacketsOf(const Case& test) {
  constexpr double ReportPeriod = 3;
  std::vector<Packet> packets; // with the time at which they are sent
  for (const bool isVideo : {true, false}) {
    const Medium& medium = isVideo ? test.video : test.audio;
    for (int number = 0; medium.start + number * medium.period < test.end; ++number) {
      const double moment = medium.start + number * medium.period;
      const double late = medium.late ? medium.late(moment) : 0;
      const double sent = std::max(moment + medium.delay + late, 0.);
      if (moment > medium.pause.first && moment < medium.pause.second) continue;
      packets.push_back({isVideo, moment, medium.chunk ? std::ceil(sent / medium.chunk) * medium.chunk : sent});
    }
    for (double moment = medium.start; medium.report && moment < test.end; moment += ReportPeriod)
      packets.push_back({isVideo, moment, moment + medium.delay, /*isReport=*/true});
  }
  std::ranges::stable_sort(packets, {}, &Packet::arrival);
  std::mt19937 random; // the same each time
  std::exponential_distribution<double> jitter(1 / test.jitter);
  std::uniform_real_distribution<double> any;
  double last = 0; // TCP keeps the order
  for (Packet& packet : packets) {
    packet.arrival = last = std::max(last, packet.arrival + test.heldUp(packet.arrival) + jitter(random));
    if (any(random) < 0.01) last += test.busy * any(random);
  }
  std::erase_if(packets, [&](const Packet&) { return any(random) < test.loss; });
  return packets;
}

struct Played {
  double moment, time, arrival;
};

std::array<std::vector<Played>, 2> Play(const Case& test) { // the audio, and the video
  constexpr double Begin = 1000, StartDelay = 0.3;
  constexpr uint32_t ClockRates[] = {48000, 90000};
  PeerTimes times(test.isCall ? 3 * TicksPerSecond : INT64_MAX);
  std::shared_ptr<PeerTimes::Stream> streams[] = {times.AddStream(), times.AddStream()};
  int64_t firstRtpTime = 4'294'900'000;
  const auto rtpTimeOf = [&](int kind, double stamp) {
    return uint32_t(std::llround(stamp * ClockRates[kind]) + firstRtpTime);
  };
  for (const int kind : {0, 1})
    if (test.video.saysStart) times.TakeStart(*streams[kind], rtpTimeOf(kind, 0));
  std::array<std::vector<Played>, 2> played;
  std::vector<uint32_t> stamps[2];
  size_t next[2] = {};
  uint16_t numbers[2] = {65500, 7};
  const auto play = [&](double now) {
    for (const int kind : {0, 1})
      for (size_t& at = next[kind]; at < stamps[kind].size() && now >= played[kind][0].arrival + StartDelay; ++at) {
        Played& packet = played[kind][at];
        packet.time =
            TicksToSeconds(times.Stamp(*streams[kind], stamps[kind][at], SecondsToTicks(Begin + packet.arrival))) -
            Begin;
      }
  };
  for (const Packet& packet : PacketsOf(test)) {
    play(packet.arrival);
    if (test.reconnect && packet.arrival > test.reconnect && std::exchange(firstRtpTime, 1) != 1) {
      play(INFINITY);
      for (auto& stream : streams) stream = times.AddStream();
    }
    const int kind = packet.isVideo;
    const Medium& medium = packet.isVideo ? test.video : test.audio;
    const Function& stamp = packet.isReport && medium.reportStamp ? medium.reportStamp : medium.stamp;
    const uint32_t rtpTime = rtpTimeOf(kind, stamp(packet.moment));
    if (packet.isReport) {
      times.TakeReport(*streams[kind], rtpTime, SecondsToTicks(medium.report(packet.moment)));
      continue;
    }
    stamps[kind].push_back(times.TakePacket(*streams[kind],
                                            {numbers[kind]++, rtpTime, ClockRates[kind], !packet.isVideo},
                                            SecondsToTicks(Begin + packet.arrival)));
    played[kind].push_back({packet.moment, NAN, packet.arrival});
  }
  play(INFINITY);
  return played;
}

TEST(PeerTimes, KeepAudioAndVideoTogetherWhateverTheirClocksAndReportsSay) {
  for (const Case& test : cases) {
    const auto [audio, video] = Play(test);
    const auto counts = [&test = test](const Played& packet) {
      return packet.arrival > test.settled && (packet.arrival < Fault || packet.arrival > Fault + test.recovery);
    };
    double apart = 0, longestStep = 0, audioStep = 0; // the latter two: by how much they differ from the true ones
    const auto stretched = [](const Played& packet, const Played& before) {
      return packet.time - before.time - (packet.moment - before.moment);
    };
    size_t block = 0;
    for (size_t frame = 1; frame < video.size(); ++frame) {
      const Played& shown = video[frame];
      EXPECT_GE(shown.time, video[frame - 1].time) << test.name << " at " << shown.moment;
      while (block + 1 < audio.size() && audio[block + 1].moment <= shown.moment) ++block;
      if (!counts(shown) || shown.moment - audio[block].moment > 0.1) continue;
      longestStep = std::max(longestStep, stretched(shown, video[frame - 1]));
      apart = std::max(apart, std::abs(shown.time - shown.moment - (audio[block].time - audio[block].moment)));
    }
    for (size_t at = 1; at < audio.size(); ++at)
      if (counts(audio[at]) && audio[at].moment - audio[at - 1].moment < 1)
        audioStep = std::max(audioStep, std::abs(stretched(audio[at], audio[at - 1])));
    EXPECT_LT(apart, test.apart) << test.name;
    EXPECT_LT(longestStep, 0.2) << test.name;
    EXPECT_LT(audioStep, 0.01) << test.name;
    const auto before = std::ranges::upper_bound(audio, Fault, {}, &Played::moment) - 1;
    EXPECT_NEAR(audio.back().time - audio.back().moment, before->time - before->moment, 0.5) << test.name;
  }
}

} // namespace
} // namespace orva::network
