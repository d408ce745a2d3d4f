// Hosts that feed for hours, do many things at random, or have shown a fault. A host that fails is printed as a line,
// which can be tried again. SimulatedHosts.AtRandom tries others with these variables:
//   ORVA_HOST="secs=7200 drift=100"   this one alone; host.h explains the words
//   ORVA_HOST=/tmp/log                what a program has fed whose log, with ORVA_LOG=times, went to this file
//   ORVA_SEED=7 ORVA_HOSTS=50000      so many random ones, in a minute
#include "core/runtime/log.h"
#include "tests/core/sync/host.h"
#include "tests/core/sync/simulation.h"

#include <cstdlib>
#include <fstream>
#include <iostream>
#include <sstream>

namespace orva::test {
namespace {

std::string Try(const std::string& line) {
  const Host host(line);
  return Try(host, CallsOf(host));
}

std::string Try(const Logged& logged) { return Try(logged.host, logged.calls); }

// A host that isn't recorded as it should be, and what is wrong then. Once that is cured, its test fails until the line
// is among the others.
struct Known {
  const char* host;
  const char* fault = nullptr; // null: there is none
};
void PrintTo(const Known& known, std::ostream* out) { *out << known.host; }
void Expect(const Known& known, const std::string& tried, const std::string& wrong) {
  if (!known.fault)
    EXPECT_TRUE(wrong.empty()) << tried << wrong;
  else
    EXPECT_NE(wrong.find(known.fault), wrong.npos) << tried << "\nis cured of \"" << known.fault << '"' << wrong;
}

class SimulatedHosts : public SimulationTest {};

int NumberIn(const char* variable, int usual) {
  const char* const value = std::getenv(variable);
  return value ? std::atoi(value) : usual;
}

// What several events at once do to a host is partly a matter of luck.
TEST_F(SimulatedHosts, AtRandom) {
  constexpr double MostFailing = 0.006;
  if (const char* const wanted = std::getenv("ORVA_HOST")) {
    std::ifstream log(wanted);
    return Expect({wanted}, wanted, log ? Try(Logged(log)) : Try(wanted));
  }
  const int seed = NumberIn("ORVA_SEED", 1), count = NumberIn("ORVA_HOSTS", 1000);
  std::string failed;
  int failures = 0;
  for (int number = 0; number < count; ++number) {
    const std::string line = RandomHost(uint32_t(seed * 1'000'000 + number)), wrong = Try(line);
    if (!wrong.empty()) ++failures, failed += "\n" + line + wrong;
  }
  std::cout << failures << " of " << count << " hosts failed" << failed << '\n';
  EXPECT_LE(failures, count * MostFailing);
}

constexpr Known reported[] = {
    // ---- A live mix behind a stall
    {"ext=stream stamps=now mix=1 insync=1 ev=stall@3:1"},
    {"ext=stream stamps=now mix=1 insync=1 ev=stall@3:0.6:4"},
    {"ext=stream stamps=now mix=1 insync=1 beside=20 ev=stall@3:1:4"},
    {"stamps=now mix=1 insync=1 shown=1 block=64 ev=pause@4:0.2 ev=stall@4:1"},
    {"stamps=now mix=1 insync=1 shown=1 block=200 ev=pause@4:0.2 ev=stall@4:1"},
    {"stamps=now mix=1 insync=1 shown=1 block=64 ev=restart@4 ev=stall@3.9:1"},
    // ---- A jingle that is added at once
    {"ext=stream stamps=now mix=1 insync=1 beside=20 secs=12 ev=astop@0:3 ev=ahead@3:3 ev=astop@6:6"},
    {"stamps=now mix=1 insync=1 beside=20 secs=12 ev=astop@0:3 ev=ahead@3:3 ev=astop@6:6"},
    // ---- A steady tone in a live mix
    {"ext=stream stamps=now mix=1 insync=1 block=20"},
    {"ext=stream stamps=now mix=1 insync=1 beside=20 block=60"},
    {"ext=stream stamps=up mix=1 insync=1 secs=2000 rate=3000 block=16.66667"},
    {"ext=stream stamps=now mix=1 insync=1 secs=30 rate=48000 block=40 alate=-0.04 vlate=0.01"},
    // ---- Files
    {"video=0 stamps=now mix=1 insync=1"},
    {"speed=20 segsec=2 secs=120"},
    {"speed=20 segsec=2 secs=120 ev=astop@20:100"},
    // ---- A program decodes a film at full speed, and the sound is ahead
    {"stamps=zero speed=100 secs=40 vlate=9"},
    {"stamps=zero speed=100 secs=40 vlate=15"},
    {"stamps=zero speed=100 secs=40 vlate=12 astart=12"},
    {"stamps=film speed=100 secs=40 vlate=9"},
    {"stamps=film speed=100 secs=40 vlate=12 astart=12", "early"}, // until the second picture, 0.0 may have meant "now"
    // ---- The last stamp before a stall is wrong, by about its length
    {"stamps=zero fps=30 block=40 ev=slip@2.5:-0.5 ev=stall@2.54:0.55"},
    // ---- The first block of a film has the time 0.0, which also means "now", and comes late
    {"stamps=film ev=stall@0.02:2"},
    {"stamps=film vstart=0.3 alate=0.8"},
    // ---- Sound that a stall has made late was in a file of PCM already
    {"stamps=now ev=skip@1:0.7 ev=burst@1:5:1"},
    {"stamps=now ev=restart@2 ev=stall@3:2 ev=burst@0.1:3:0.2"},
    // ---- The clock is set while a new recording awaits its first picture
    {"fps=30 ev=stall@0.12:0.3 ev=restart@0.4 ev=jump@0.3:7200"},
    {"alate=0.8 ev=restart@1 ev=jump@1:-30"},
    {"alate=0.5 ev=pause@1.1:0.2 ev=jump@1.3:-30"},
    // ---- A mix is only given up where the video goes on without sound
    {"stamps=now block=500 mix=1 insync=1 beside=20 ev=stall@4:2"},
    // ---- One timer alone
    {"relay=1 stamps=now vtimer=1 atimer=1 rate=48000"},
    {"relay=1 stamps=now vtimer=1 rate=48000"},
    {"relay=1 stamps=up vtimer=1 rate=48000"},
    {"relay=1 stamps=now atimer=1 rate=48000"},
};

TEST_F(SimulatedHosts, ThatWereReported) {
  for (const Known& known : reported) Expect(known, known.host, Try(known.host));
}

// Hears packets of AAC one after another, and notes when sound begins behind silence.
class Listener final : public SimulatedSink {
 public:
  static constexpr uint32_t Rate = 48000;

  Listener() { decoder.OpenAudioDecoder(audio::Aac, PcmOf(Rate)); }
  void PutVideo(const Packet&, const PacketInfo&) override {}
  void PutAudio(uint32_t, const Packet& packet, const PacketInfo&) override {
    constexpr double Rest = 0.5;
    end = std::max(end, TicksToSeconds(int64_t(packet.pts)));
    const PcmBytes pcm = decoder.DecodeAudio(BytesOf(packet));
    for (size_t at = 0; at + 4 <= pcm.size(); at += 4, end += 1. / Rate) {
      if (std::abs(int8_t(pcm[at + 1])) < 8) continue;
      if (end - latest > Rest) begins.push_back(end);
      latest = end;
    }
  }
  Output Finish() override { return {}; }

  std::vector<double> begins;

 private:
  PreviewOutput decoder;
  double end = 0, latest = 0;
};

// Clips with sound and without take turns.
TEST_F(SimulatedHosts, WhoseMixRestsAreInTimeAgain) {
  constexpr int Clip = 5, Clips = 6;
  std::vector<uint8_t> tone(Listener::Rate / 25 * 4);
  for (size_t at = 0; at < tone.size(); at += 2) tone[at + 1] = at / 4 % 96 < 48 ? 32 : 224;
  mediaClock = Start;
  Listener listener;
  Fed host(listener, {.hasAac = true, .sampleRate = Listener::Rate});
  for (int64_t time = 0; time < Clips * Clip * Second; time += Period) {
    host.PassUntil(Start + time);
    host.Show(FrameOf(1), 0);
    if (time / (Clip * Second) % 2) host.Add(0, tone), host.Mix(0);
  }
  host.End();
  ASSERT_EQ(listener.begins.size(), size_t(Clips / 2));
  const double late = listener.begins.back() - listener.begins.front() - (Clips - 2) * Clip;
  Expect({}, "clips", std::abs(late) > 0.03 ? "sound is late by " + std::to_string(late) : "");
}

TEST_F(SimulatedHosts, AreTriedAgainByTheirLog) {
  static std::stringstream log;
  for (const Known& known : {Known{"ev=alate@2:1 ev=slip@2:1", "s late"},
                             {"ext=stream stamps=now mix=1 insync=1 ev=stall@3:0.6:4"},
                             {"stamps=up ev=pause@2:1 ev=stall@5:1"}}) {
    log = {};
    SetLogReceiver([](const char* line) { log << line; });
    logsTimes = true;
    Expect(known, known.host, Try(known.host));
    logsTimes = false;
    SetLogReceiver(nullptr);
    const Logged logged(log);
    EXPECT_GT(logged.calls.size(), 400u);
    Expect(known, "the log of " + std::string(known.host), Try(logged));
  }
}

// ---- For two hours. No two crystals agree.

constexpr Known ways[] = {
    {"stamps=day"},
    {"stamps=now"},
    {"packets=1 stamps=now"},
    {"ext=avi"},
    {"segsec=600"},
    {"device=1 stamps=zero"},
    {"ext=stream"},
    {"ext=stream stamps=now"},
    {"mix=1 insync=1"},
    {"mix=1 insync=1 stamps=now"},
    {"mix=1 insync=1 stamps=now beside=40"},
    {"mix=1 insync=1 stamps=now ext=stream"},
    {"mix=1 insync=1 stamps=now ext=stream beside=20"},
    {"vtimer=1"},
    {"atimer=1"},
    {"vtimer=1 atimer=1"},
    {"vtimer=1 atimer=1 stamps=now"},
    {"mix=1 insync=1 stamps=now atimer=1"},
};

class SimulatedHours : public SimulationTest, public testing::WithParamInterface<Known> {};
INSTANTIATE_TEST_SUITE_P(Ways, SimulatedHours, testing::ValuesIn(ways));

TEST_P(SimulatedHours, PartNoSoundFromItsPicture) {
  const std::string steady = " secs=7200 fps=10 rate=1000 block=40",
                    interrupted = steady + " ev=stall@600:1 ev=skip@1200:3 ev=burst@1800:60:0.5 ev=astop@2400:10";
  std::string wrong;
  for (const std::string& more : {steady + " drift=-20", steady + " drift=100", steady + " drift=-500",
                                  interrupted + " drift=20", interrupted + " drift=-100", interrupted + " drift=500"}) {
    const std::string line = GetParam().host + more, its = Try(line);
    if (!its.empty()) wrong += "\n  " + line + its;
  }
  Expect(GetParam(), GetParam().host, wrong);
}

} // namespace
} // namespace orva::test
