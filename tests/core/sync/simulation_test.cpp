// Every way of an input's time into a recording or a stream, with everything that may interrupt it, alone and in pairs.
//
// A source is a list of pieces, each a frame or a block of audio with a number. An interruption changes the list. The
// test sets the media clock to the arrival of each piece, and passes it on. In the output, each number lies where it
// was captured, less the pauses.
#include "tests/core/sync/simulation.h"
#include "core/audio/waiting_audio.h"
#include "core/record/source_timeline.h"

#include <functional>
#include <map>
#include <random>
#include <ranges>

namespace orva::test {
namespace {

constexpr int64_t TimeOfDay = 1'800'000'000 * Second; // on the clock of the host
constexpr PcmFormat Pcm = PcmOf(UsualRate);

// ---- What is captured

struct Piece {
  int number;
  bool isAudio;
  int64_t captured, arrival;
  int64_t duration = Period; // by the clock of its source, which may drift
  int64_t clockStep = 0;     // by which the source's clock is set

  size_t Samples() const { return size_t(duration * Pcm.sampleRate / Second); }
};

struct Span {
  int64_t begin, end;
  bool Has(int64_t time) const { return time >= begin && time < end; }
};

Span timersHeld = {0, 0}; // The ticks of this time come at its end, at once.

struct Program {
  std::vector<Piece> pieces;
  std::vector<Span> pauses;
  std::vector<Span> unsettled; // until a gap has been told from a stall
  int64_t inSync = 20 * TicksPerMillisecond;

  void Remove(Span span, std::function<bool(const Piece&)> isMeant) {
    std::erase_if(pieces, [&](const Piece& piece) { return span.Has(piece.captured) && isMeant(piece); });
  }
  // Where this piece belongs, from the first one on.
  int64_t PlaceOf(int64_t captured) const {
    int64_t place = captured;
    for (const Span& pause : pauses) place -= std::clamp<int64_t>(captured - pause.begin, 0, pause.end - pause.begin);
    return place;
  }
  bool LacksFrameBehindPause() const {
    const auto frame = std::ranges::find_if(pieces | std::views::reverse, [](auto& piece) { return !piece.isAudio; });
    return std::ranges::any_of(pauses, [&](const Span& pause) { return pause.end > frame->captured; });
  }
  bool HasLateInputInPause() const {
    return std::ranges::any_of(pieces, [&](auto& piece) {
      const auto isBetween = [&](const Span& pause) {
        return piece.captured < pause.end && piece.arrival > pause.begin;
      };
      return piece.arrival - piece.captured > Second / 20 && std::ranges::any_of(pauses, isBetween);
    });
  }
  bool IsPaused(int64_t time) const {
    return std::ranges::any_of(pauses, [&](const Span& pause) { return pause.Has(time); });
  }
};

// ---- What interrupts it, for this span

struct Interruption {
  const char* name;
  int64_t length;
  void (*apply)(Program&, Span);
};

void Outage(Program& program, Span span) {
  program.Remove(span, [](const Piece&) { return true; });
}

// The source has captured everything, but the host stalls, and then feeds the backlog at once.
void Stall(Program& program, Span span) {
  constexpr int64_t Step = TicksPerMillisecond / 2;
  int64_t next = span.end;
  for (Piece& piece : program.pieces)
    if (piece.arrival >= span.begin && piece.arrival < next) piece.arrival = next, next += Step;
}

// The same, but there is room for the oldest frame and block only.
void StallWithLoss(Program& program, Span span) {
  program.Remove({span.begin + Period, span.end}, [](const Piece&) { return true; });
  Stall(program, span);
}

// The source passes on what it has captured only so often.
template <int64_t Interval>
void Bursts(Program& program, Span span) {
  for (int64_t end = span.end; end > span.begin; end -= Interval) Stall(program, {end - Interval, end});
}

void Pause(Program& program, Span span) { program.pauses.push_back(span); }

// Before a stall ends, the host pauses for a moment.
void PauseInStall(Program& program, Span span) {
  Stall(program, span);
  program.inSync = 60 * TicksPerMillisecond; // what comes at once behind the pause isn't cut more closely
  Pause(program, {span.begin + 400 * TicksPerMillisecond, span.begin + 600 * TicksPerMillisecond});
}

void CameraOff(Program& program, Span span) {
  program.Remove(span, [](const Piece& piece) { return !piece.isAudio; });
}

void CameraOffForGood(Program& program, Span span) { CameraOff(program, {span.begin, INT64_MAX}); }

void AudioOff(Program& program, Span span) {
  program.Remove(span, [](const Piece& piece) { return piece.isAudio; });
}

template <int64_t Step>
void SetClock(Program& program, Span span) {
  for (Piece& piece : program.pieces)
    if (piece.captured >= span.begin) piece.clockStep += Step;
}

template <int64_t Step>
void SetClockInPause(Program& program, Span span) {
  Pause(program, span);
  SetClock<Step>(program, span);
}

void SetClockInStall(Program& program, Span span) {
  SetClock<-700 * TicksPerMillisecond>(program, {span.begin + Second, span.end});
  Stall(program, span);
}

// The host counts what it feeds, and that is nothing in a pause.
void PauseOfClock(Program& program, Span span) {
  Pause(program, span);
  Outage(program, span);
  for (Piece& piece : program.pieces)
    if (piece.captured >= span.end) piece.clockStep -= span.end - span.begin;
}

// The audio has a clock that goes on.
void SetCameraInPause(Program& program, Span span) {
  constexpr int64_t CameraTime = 5000 * Second;
  Pause(program, span);
  program.inSync = 50 * TicksPerMillisecond; // nothing but the arrival joins two clocks
  for (Piece& piece : program.pieces)
    if (!piece.isAudio && piece.captured >= span.begin) piece.clockStep = CameraTime - TimeOfDay - span.begin;
}

// A device that has lost its signal counts from 0.0 again, which also means "now".
void Restart(Program& program, Span span) {
  Outage(program, span);
  const auto first = std::ranges::find_if(program.pieces, [&](auto& piece) { return piece.captured >= span.end; });
  if (first == program.pieces.end()) return;
  const int64_t zero = -TimeOfDay - first->captured;
  for (Piece& piece : program.pieces)
    if (piece.captured >= span.end) piece.clockStep = zero;
}

constexpr Interruption interruptions[] = {
    {"short outage", 400 * TicksPerMillisecond, Outage},
    {"outage", 3 * Second, Outage},
    {"long outage", 20 * Second, Outage},
    {"very long outage", 100 * Second, Outage},
    {"restart", 1500 * TicksPerMillisecond, Restart},
    {"long restart", 20 * Second, Restart},
    {"stall", 1500 * TicksPerMillisecond, Stall},
    {"long stall", 15 * Second, Stall},
    {"long stall with loss", 15 * Second, StallWithLoss},
    {"bursts", 6 * Second, Bursts<Second>},
    {"short bursts", 600 * TicksPerMillisecond, Bursts<200 * TicksPerMillisecond>},
    {"short pause", 100 * TicksPerMillisecond, Pause},
    {"pause", 15 * Second, Pause},
    {"pause in stall", 1500 * TicksPerMillisecond, PauseInStall},
    {"camera off", 15 * Second, CameraOff},
    {"camera off for good", 0, CameraOffForGood},
    {"sound off", 15 * Second, AudioOff},
    {"sound off for a moment", 300 * TicksPerMillisecond, AudioOff},
    {"sound off for an instant", 160 * TicksPerMillisecond, AudioOff},
    {"clock back", 0, SetClock<-3600 * Second>},
    {"clock back a little", 0, SetClock<-400 * TicksPerMillisecond>},
    {"clock ahead", 0, SetClock<7200 * Second>},
    {"stall with clock back", 1500 * TicksPerMillisecond, SetClockInStall},
    {"pause of clock", 5 * Second, PauseOfClock},
    {"pause with clock back", 15 * Second, SetClockInPause<-3600 * Second>},
    {"pause with other camera", 15 * Second, SetCameraInPause},
};

// What the devices of a host do.
struct Devices {
  int blockPeriods = 1;     // in each block of audio
  double drift = 0;         // of the sound card's clock, in millionths
  int framesPerSecond = 25; // which the host announces as 25
  int64_t audioDelay = 0;
};

// A machine is busy, so all comes a little late and unevenly.
Program MakeProgram(std::span<const Interruption* const> wanted, int64_t distance = 3 * Second,
                    const Devices& devices = {}) {
  constexpr int64_t Distance = 3 * Second, Settling = 500 * TicksPerMillisecond;
  int64_t length = 2 * Distance;
  for (const Interruption* interruption : wanted) length += interruption->length + std::max(distance, Distance);
  Program program;
  for (const bool isAudio : {false, true}) {
    const int64_t duration = isAudio ? devices.blockPeriods * Period : Second / devices.framesPerSecond;
    const int64_t distanceInTime = isAudio ? int64_t(double(duration) * (1 - devices.drift / 1e6)) : duration;
    for (int number = 1; number * distanceInTime <= length; ++number) {
      const int64_t captured = Start + number * distanceInTime,
                    lateness = (number * 7 + isAudio * 3) % 11 * TicksPerMillisecond;
      const int64_t arrival = captured + lateness + (isAudio ? devices.audioDelay : 0);
      program.pieces.push_back({number, isAudio, captured, arrival, duration});
    }
  }
  std::ranges::stable_sort(program.pieces, {}, &Piece::captured);
  // Behind a pause, a frame follows the one before, and a packet that belongs between the two can't be cut.
  if (devices.drift || devices.framesPerSecond != 25) program.inSync += Period;
  int64_t begin = Start + Distance;
  for (const Interruption* interruption : wanted) {
    const Span span = {begin, begin + interruption->length};
    interruption->apply(program, span);
    program.unsettled.push_back({span.begin - devices.blockPeriods * Period, span.end + Settling});
    begin = span.end + distance;
  }
  std::ranges::stable_sort(program.pieces, {}, &Piece::arrival);
  return program;
}

// ---- How it gets there

class Input {
 public:
  virtual ~Input() = default;
  virtual void Take(const Piece& piece) = 0;
  virtual void PassUntil(int64_t time) { mediaClock = time; } // with the ticks of the timers
  virtual void Pause() = 0;
  virtual void Resume() = 0;
  virtual void End() = 0;
};

std::vector<uint8_t> ContentOf(const Piece& piece) {
  return piece.isAudio ? SoundOf(piece.number, piece.Samples()) : FrameOf(piece.number);
}

struct FeedWay {
  enum class Clock { Own, Media };
  // The latter is beside a second mixing input, which is silent and has a clock of its own.
  enum class Audio { Pcm, Packets, Mixed, MixedWithOther };
  Clock clock;
  Audio audio = Audio::Pcm;
  bool isLive = false, countsFrames = false, hasTimers = false;
  int framesPerSecond = 25;    // as the host announces
  bool areClocksMixed = false; // the audio has the other one

  constexpr bool HasRawFrames() const { return countsFrames || hasTimers; }
};

class FedInput final : public Input {
 public:
  FedInput(PacketSink& sink, const FeedWay& way)
      : way(way),
        host(sink, {.isLive = way.isLive,
                    .countsFrames = way.countsFrames,
                    .hasPackets = !way.HasRawFrames(),
                    .hasVideoTimer = way.hasTimers,
                    .hasAudioTimer = way.hasTimers,
                    .framesPerSecond = double(way.framesPerSecond)}) {}

  void Take(const Piece& piece) override {
    const bool hasTime = (way.clock == FeedWay::Clock::Own) != (piece.isAudio && way.areClocksMixed);
    const double time = hasTime ? TicksToSeconds(TimeOfDay + piece.captured + piece.clockStep) : 0;
    const std::vector<uint8_t> content = ContentOf(piece);
    if (!piece.isAudio) return host.Show(content, time);
    if (way.audio == FeedWay::Audio::Packets) return host.PlayPacket(content, time);
    if (way.audio == FeedWay::Audio::Pcm) return host.Play(content, time);
    if (way.audio == FeedWay::Audio::MixedWithOther) {
      constexpr double Drift = 1 + 200e-6;
      const size_t due = size_t(double(mediaClock - Start) * Drift * Pcm.sampleRate / Second) * Pcm.FrameBytes();
      host.Add(1, std::vector<uint8_t>(due - std::exchange(otherBytes, due)));
    }
    host.Add(0, content);
    host.Mix(time);
  }
  void PassUntil(int64_t time) override { host.PassUntil(time, timersHeld.begin, timersHeld.end); }
  void Pause() override { host.Pause(); }
  void Resume() override { host.Resume(); }
  void End() override { host.End(); }

 private:
  const FeedWay way;
  Fed host;
  size_t otherBytes = 0; // that the second mixing input has brought
};

class CapturedInput final : public Input {
 public:
  explicit CapturedInput(PacketSink& sink) : device(sink, UsualRate) {}

  void Take(const Piece& piece) override {
    const double time = TicksToSeconds(piece.captured - Start);
    piece.isAudio ? device.Play(ContentOf(piece), time) : device.Show(ContentOf(piece), time);
  }
  void Pause() override { device.Pause(); }
  void Resume() override { device.Resume(); }
  void End() override { device.End(); }

 private:
  Captured device;
};

// A client records the packets of a stream, whose times are settled already.
class Received final : public Input {
 public:
  explicit Received(PacketSink& sink) : sink(sink) { timeline.Arm(); }

  void Take(const Piece& piece) override {
    std::vector<uint8_t> content = ContentOf(piece);
    Packet packet = PacketOf(content, true, uint64_t(piece.captured));
    if (piece.isAudio) return audio.Put(content, packet.pts), Release(0);
    const uint64_t audioEnd = WaitingAudio::EndBefore(packet);
    audio.NoteVideo();
    if (timeline.RetimeVideo(1, &packet).place) sink.PutVideo(packet, {});
    Release(audioEnd);
  }
  void Pause() override {
    if (audio.IsAlone()) Release(WaitingAudio::Always);
    timeline.Pause(uint64_t(mediaClock));
  }
  void Resume() override {
    if (audio.IsAlone()) Release(WaitingAudio::Always);
    timeline.Resume(uint64_t(mediaClock));
  }
  void End() override {
    Release(audio.IsAlone() ? WaitingAudio::Always : uint64_t(SecondsToTicks(timeline.SectionEnd())));
  }

 private:
  void Release(uint64_t end) {
    while (const auto block = audio.TakeBefore(end)) {
      Packet packet = PacketOf(block->bytes, true, block->time);
      if (timeline.RetimeAudio(1, &packet, audio.IsAlone())) sink.PutAudio(0, packet, {});
    }
  }

  PacketSink& sink;
  SourceTimeline timeline{25, /*hasVideo=*/true};
  WaitingAudio audio;
};

// ---- The trial

Output Run(const Program& program, Input& input, SimulatedSink& sink) {
  auto pauses = program.pauses;
  std::ranges::sort(pauses, {}, &Span::begin);
  size_t pause = 0;
  bool isPaused = false;
  const auto advance = [&](int64_t time) {
    for (; pause < pauses.size() && time >= (isPaused ? pauses[pause].end : pauses[pause].begin);
         isPaused = !isPaused) {
      const int64_t next = isPaused ? pauses[pause].end : pauses[pause].begin;
      input.PassUntil(next);
      isPaused ? input.Resume() : input.Pause();
      pause += isPaused;
    }
    input.PassUntil(time);
  };
  for (const Piece& piece : program.pieces) {
    advance(piece.arrival);
    input.Take(piece);
  }
  input.End();
  return sink.Finish();
}

// What a way promises.
struct Promise {
  int64_t inSync = 20 * TicksPerMillisecond;
  bool hasAllFrames = true; // else the timer or the container has a place for some of them
  bool hasLateAudio = true; // else a mix or a timer leaves out what comes too late, and what it has in hand at an end
};

// Where a frame or block lies, and how often the frame is shown, or how many samples are heard.
struct Found {
  int64_t time = 0;
  size_t count = 0;
};
void NoteFound(Found& its, int64_t time, size_t count) {
  if (!its.count) its.time = time;
  its.count += count;
}

// Returns what is wrong, in a few words, or nothing.
std::string Judge(const Program& program, const Output& output, const Promise& promise = {}) {
  constexpr int64_t InPlace = 250 * TicksPerMillisecond;
  const int64_t inHand = promise.hasLateAudio ? 0 : 3 * Period, delay = promise.hasLateAudio ? 0 : 15 * Period;
  const bool isShifted = program.HasLateInputInPause(); // that is left out, so all behind it comes earlier
  const int64_t mostSqueezed = Pcm.sampleRate / (promise.hasLateAudio ? 20 : 8); // in all
  std::optional<int64_t> origin;
  int64_t squeezed = 0;
  const auto offOf = [&](const Piece& piece, int64_t time) { return time - program.PlaceOf(piece.captured); };
  std::vector<Found> shown(size_t(LastNumber) + 1), heard(size_t(LastNumber) + 1);
  for (const Output::Shown& frame : output.shown) NoteFound(shown[size_t(frame.number)], frame.time, 1);
  // Between two blocks, a stretched sample may have any number.
  for (const Output::Heard& block : output.heard)
    if (Found& its = heard[size_t(block.number) % heard.size()]; its.count || block.samples > 1)
      NoteFound(its, block.blockTime, block.samples);
  std::map<int64_t, int64_t> frames; // by when they were captured: where they lie
  for (const Piece& piece : program.pieces)
    if (const Found& its = shown[size_t(piece.number)]; !piece.isAudio && its.count)
      frames.emplace(piece.captured, offOf(piece, its.time));
  const int64_t end = program.pieces.back().arrival - (promise.hasLateAudio ? 0 : Second / 2);
  for (const Piece& piece : program.pieces) {
    if (piece.captured < Start + Second) continue; // a stream begins with a frame
    if (piece.isAudio && piece.arrival > end) continue;
    const std::string which = (piece.isAudio ? " sound " : " frame ") + std::to_string(piece.number);
    const Found& its = (piece.isAudio ? heard : shown)[size_t(piece.number)];
    const bool isOnEdge = std::ranges::any_of(program.pauses, [&](const Span& pause) {
      return Span{pause.begin - piece.duration, pause.end + piece.duration}.Has(piece.captured);
    });
    if (isOnEdge || program.IsPaused(piece.captured) || program.IsPaused(piece.arrival)) continue;
    const bool isSettled = std::ranges::none_of(program.unsettled, [&](const Span& span) {
      return Span{span.begin - inHand, span.end + delay}.Has(piece.captured);
    });
    if (!its.count) {
      if (!isShifted && (piece.isAudio ? isSettled || promise.hasLateAudio : promise.hasAllFrames))
        return "lost" + which;
      continue;
    }
    if (!piece.isAudio && promise.hasAllFrames && its.count > 1) return "repeated" + which;
    if (!isSettled) continue;
    // A mix fades in and out, through the numbers of other blocks.
    if (piece.isAudio && its.count > piece.Samples() + 20) return "repeated" + which;
    const size_t leastPercent = promise.hasLateAudio ? 97 : 85;
    if (piece.isAudio && its.count < piece.Samples() * leastPercent / 100) return "cut" + which;
    if (piece.isAudio) squeezed += int64_t(piece.Samples()) - int64_t(its.count);
    if (std::abs(squeezed) > mostSqueezed) return "squeezed" + which;
    const int64_t off = offOf(piece, its.time);
    if (!origin) origin = off;
    if (!isShifted && std::abs(off - *origin) > InPlace)
      return "misplaced by " + std::to_string(TicksToSeconds(off - *origin)) + which;
    const auto frame = frames.lower_bound(piece.captured - Period / 2);
    if (!piece.isAudio || frame == frames.end() || frame->first - piece.captured > 3 * Period) continue;
    if (std::abs(off - frame->second) > std::max(promise.inSync, program.inSync))
      return "out of sync by " + std::to_string(TicksToSeconds(off - frame->second)) + which;
  }
  return {};
}

struct Way {
  const char* name;
  std::string (*tryOut)(const Program&);
};

// A mix has audio where it was captured, which is a block before it comes. What the host stamps by the arrival is as
// uneven as that, and so is the first block of each file. Timers and containers without times move a frame by up to
// half a period.
template <FeedWay Way, int64_t Segment = 0>
constexpr Promise PromiseOf = {.inSync = (Way.audio >= FeedWay::Audio::Mixed                        ? 120
                                          : Way.clock == FeedWay::Clock::Own && !Way.areClocksMixed ? 20
                                                                                                    : 60) *
                                             TicksPerMillisecond +
                                         (Way.HasRawFrames() ? Second / Way.framesPerSecond * 5 / 4 : 0),
                               .hasAllFrames = !Way.HasRawFrames(),
                               .hasLateAudio = Way.audio < FeedWay::Audio::Mixed && !Way.hasTimers};

// A section begins with a frame, but where a peer has switched off the camera.
template <FeedWay Way, int64_t Segment>
std::string RecordFed(const Program& program) {
  Recorded file({.segment = Segment,
                 .form = Way.audio == FeedWay::Audio::Packets ? Recorded::Form::Packets
                         : Way.countsFrames                   ? Recorded::Form::Avi
                                                              : Recorded::Form::Pcm});
  Encoded packets(file);
  FedInput input(packets, Way);
  return program.LacksFrameBehindPause() ? "" : Judge(program, Run(program, input, packets), PromiseOf<Way, Segment>);
}

template <class Source, int64_t Segment>
std::string Record(const Program& program) {
  Recorded file({.segment = Segment});
  Encoded packets(file);
  constexpr bool HasEncoder = !std::is_same_v<Source, Received>;
  Source input(HasEncoder ? static_cast<PacketSink&>(packets) : file);
  if (HasEncoder && program.LacksFrameBehindPause()) return {};
  return Judge(program, Run(program, input, packets));
}

template <FeedWay Way>
std::string ServeFed(const Program& program) {
  if (!program.pauses.empty()) return {}; // a session has none
  Served stream;
  Encoded packets(stream);
  FedInput input(packets, Way);
  return Judge(program, Run(program, input, packets), PromiseOf<Way>);
}

constexpr auto Own = FeedWay::Clock::Own, Now = FeedWay::Clock::Media;
constexpr auto Packets = FeedWay::Audio::Packets, Mixed = FeedWay::Audio::Mixed,
               MixedWithOther = FeedWay::Audio::MixedWithOther;
constexpr Way ways[] = {
    {"fed, own clock -> file", RecordFed<FeedWay{Own}, 0>},
    {"fed, own clock -> segments", RecordFed<FeedWay{Own}, 2 * Second>},
    {"fed, own clock -> stream", ServeFed<FeedWay{.clock = Own, .isLive = true}>},
    {"fed now -> file", RecordFed<FeedWay{Now}, 0>},
    {"fed now -> segments", RecordFed<FeedWay{Now}, 2 * Second>},
    {"fed now -> stream", ServeFed<FeedWay{.clock = Now, .isLive = true}>},
    {"fed now, packets -> file", RecordFed<FeedWay{Now, Packets}, 0>},
    {"fed now, packets -> segments", RecordFed<FeedWay{Now, Packets}, 2 * Second>},
    {"fed, own clock, packets -> segments", RecordFed<FeedWay{Own, Packets}, 2 * Second>},
    {"fed now, mixed -> file", RecordFed<FeedWay{Now, Mixed}, 0>},
    {"fed now, mixed with another -> file", RecordFed<FeedWay{Now, MixedWithOther}, 0>},
    {"fed, own clock, mixed with another -> segments", RecordFed<FeedWay{Own, MixedWithOther}, 2 * Second>},
    {"fed now, audio by own clock -> file", RecordFed<FeedWay{.clock = Now, .areClocksMixed = true}, 0>},
    {"fed, own clock, audio now -> file", RecordFed<FeedWay{.clock = Own, .areClocksMixed = true}, 0>},
    {"fed, own clock -> timers", RecordFed<FeedWay{.clock = Own, .hasTimers = true, .framesPerSecond = 10}, 0>},
    {"fed, own clock -> AVI", RecordFed<FeedWay{.clock = Own, .countsFrames = true}, 0>},
    {"device -> file", Record<CapturedInput, 0>},
    {"device -> segments", Record<CapturedInput, 2 * Second>},
    {"received -> file", Record<Received, 0>},
    {"received -> segments", Record<Received, 2 * Second>},
};

// These are limits of what can be known (see late_audio.h and waiting_audio.h):
// - A host without stamps is interrupted while it feeds the backlog of a long stall, and so is the input of a mix.
// - A peer switches its camera off less than a second before a pause, which costs the audio between the two.
bool IsKnown(const std::string& way, const std::string& interruptions, int64_t distance) {
  if (distance >= Second) return false;
  if (way.starts_with("received")) return interruptions.starts_with("camera off for good, pause");
  const bool isMixed = way.find("mixed") != way.npos || way.find(", audio ") != way.npos,
             hasNoTimes = way.find("now") != way.npos, isRecorded = !way.ends_with("stream");
  if (interruptions == "long stall, long stall") return isRecorded && (isMixed || hasNoTimes);
  return isRecorded && isMixed && hasNoTimes && interruptions.starts_with("long stall, ");
}

class Simulation : public SimulationTest {
 protected:
  using Row = std::vector<const Interruption*>;

  static void Try(const Row& row, int64_t distance = 3 * Second, const Devices& devices = {}) {
    std::string names;
    for (const Interruption* interruption : row) names += (names.empty() ? "" : ", ") + std::string(interruption->name);
    const Program program = MakeProgram(row, distance, devices);
    for (const Way& way : ways) {
      if (IsKnown(way.name, names, distance)) continue;
      const std::string name =
          way.name; // received packets are short, and a mix has long blocks where they were captured
      if (devices.blockPeriods > 1 && (name.starts_with("received") || name.find("mixed") != name.npos)) continue;
      if (devices.audioDelay && name.find("now") != name.npos) continue; // it would be heard as late as it comes
      const std::string fault = way.tryOut(program);
      if (!fault.empty())
        ADD_FAILURE() << way.name << ": " << names << ": " << fault << ", with blocks of " << devices.blockPeriods
                      << ", " << devices.framesPerSecond << " fps, and a drift of " << devices.drift;
    }
  }

  static void TryPairs(int64_t distance) {
    for (const Interruption& first : interruptions)
      for (const Interruption& second : interruptions) Try({&first, &second}, distance);
  }
};

TEST_F(Simulation, NothingPartsAudioFromPictureAlone) {
  Try({});
  for (const Interruption& interruption : interruptions)
    for (const Devices& devices :
         {Devices{}, {.blockPeriods = 8}, {.drift = 100}, {.drift = -100}, {.framesPerSecond = 30}})
      Try({&interruption}, 30 * Second, devices);
}

// A peer talks without a picture, or shows itself late.
TEST_F(Simulation, ACallIsRecordedWhoseCameraIsOff) {
  for (const int64_t cameraOn : {Start + 15 * Second, Start + 22 * Second, INT64_MAX}) {
    Program program = MakeProgram(Row{&interruptions[2]});
    CameraOff(program, {0, cameraOn});
    EXPECT_EQ((Record<Received, 0>(program)), "") << cameraOn;
  }
}

// The video shows the jump first, and the audio may still be from before.
TEST_F(Simulation, LateAudioFollowsAClockThatIsSetSoonAfterAPause) {
  const Interruption pause = {"pause", Second / 2, Pause}, jump = {"clock ahead", 0, SetClock<7200 * Second>};
  Try({&pause, &jump}, Second / 20, {.audioDelay = 300 * TicksPerMillisecond});
}

TEST_F(Simulation, TimersMayStandStill) {
  const Interruption hold = {"timers held up", 1500 * TicksPerMillisecond,
                             [](Program&, Span span) { timersHeld = span; }};
  Try({&hold});
  timersHeld = {Start, Start + 700 * TicksPerMillisecond};
  Try({});
  timersHeld = {0, 0};
}

TEST_F(Simulation, NothingPartsAudioFromPictureInPairs) { TryPairs(3 * Second); }
TEST_F(Simulation, NothingPartsAudioFromPictureInPairsThatOverlap) { TryPairs(Second / 5); }

FeedSettings SettingsOfPackets() {
  FeedSettings settings;
  settings.flags = {ORVA_RECORD_FILE};
  settings.video.format = {color::H264, 16, 16, 25};
  return settings;
}

TEST_F(Simulation, ATrackThatComesLateFollowsAClockThatWasSet) {
  HostTimeline timeline(SettingsOfPackets());
  timeline.Arm();
  std::vector<uint64_t> frames;
  for (int number = 0; number < 100; ++number) {
    mediaClock = Start + number * Period;
    frames.push_back(timeline.StampVideo(TicksToSeconds(mediaClock + (number < 50 ? 0 : 7200 * Second)), true)->time);
  }
  timeline.Pause(uint64_t(mediaClock));
  mediaClock += 5 * Second;
  timeline.Resume(uint64_t(mediaClock));
  ASSERT_TRUE(timeline.StampVideo(TicksToSeconds(mediaClock + 7200 * Second), true));
  for (const int number : {95, 96}) {
    const auto stamp = timeline.StampAudio(1, TicksToSeconds(Start + number * Period + 7200 * Second), Period);
    ASSERT_TRUE(stamp && stamp->IsForOutput());
    EXPECT_NEAR(double(stamp->time), double(frames[number]), TicksPerMillisecond);
  }
}

// Frames that go back so little might only jitter.
TEST_F(Simulation, SoundShowsThatAClockWasSetBackALittle) {
  HostTimeline timeline(SettingsOfPackets());
  timeline.Arm();
  for (int number = 0; number < 100; ++number) {
    mediaClock = Start + number * Period;
    const double time = TicksToSeconds(mediaClock - (number < 50 ? 0 : 270 * TicksPerMillisecond));
    const auto frame = timeline.StampVideo(time, true), sound = timeline.StampAudio(0, time, Period);
    if (number != 50) {
      EXPECT_NEAR(double(sound->time), double(frame->time), TicksPerMillisecond) << number;
    }
  }
}

TEST_F(Simulation, AWrongStampOfTheSoundShiftsNoLaterSound) {
  constexpr int Wrong = 50;
  struct Case {
    int64_t error;
    int lost = 0, held = 0; // so many frames before the stamp never come, and so many from it on come at once
    int wrong = 1;          // stamps in a row
  };
  for (const auto& [error, lost, held, wrong] : {Case{-Second / 2},
                                                 {Second / 3, 30},
                                                 {-Second, 10},
                                                 {Second / 3, 0, 30},
                                                 {-Second / 2, 0, 30},
                                                 {Second, 0, 0, 5},
                                                 {-Second / 2, 0, 0, 5}}) {
    HostTimeline timeline(SettingsOfPackets());
    timeline.Arm();
    for (int number = 0; number < 2 * Wrong; ++number) {
      if (number < Wrong && number >= Wrong - lost) continue;
      mediaClock = Start + (number < Wrong ? number : std::max(number, Wrong + held)) * Period;
      const int64_t time = Start + number * Period;
      const auto frame = timeline.StampVideo(TicksToSeconds(time), true);
      const bool isWrong = number >= Wrong && number < Wrong + wrong;
      const auto sound = timeline.StampAudio(0, TicksToSeconds(time + (isWrong ? error : 0)), Period);
      if (!isWrong) {
        ASSERT_NEAR(double(sound->time), double(frame->time), TicksPerMillisecond)
            << number << ", " << error << ", " << lost << ", " << held;
      }
    }
  }
}

// In a stream, where a leap is left out.
TEST_F(Simulation, AWrongStampShiftsNoSoundBehindALaterOutage) {
  constexpr int Wrong = 25;
  constexpr Span Lost = {50, 83}, Held = {83, 100};
  FeedSettings settings = SettingsOfPackets();
  settings.isLive = true;
  HostTimeline timeline(settings);
  timeline.Arm();
  for (int number = 0; number < 125; ++number) {
    if (Lost.Has(number)) continue;
    mediaClock = Start + (Held.Has(number) ? Held.end : number) * Period;
    const double time = TicksToSeconds(Start + number * Period);
    const auto frame = timeline.StampVideo(time, true);
    const auto sound = timeline.StampAudio(0, time + (number == Wrong), Period);
    if (number != Wrong) {
      EXPECT_NEAR(double(sound->time), double(frame->time), TicksPerMillisecond) << number;
    }
  }
}

// By as much as one stamp had been wrong before, or right behind a pause.
TEST_F(Simulation, SoundShowsThatAClockWasSetBack) {
  constexpr int Wrong = 25, Paused = 50, Set = 51;
  constexpr int64_t Step = 3 * Second / 2;
  for (const bool pauses : {false, true}) {
    HostTimeline timeline(SettingsOfPackets());
    timeline.Arm();
    uint64_t previous = 0;
    for (int number = 0; number < 2 * Paused; ++number) {
      mediaClock = Start + number * Period;
      if (pauses && number == Paused) timeline.Pause(uint64_t(mediaClock)), timeline.Resume(uint64_t(mediaClock));
      const double time = TicksToSeconds(mediaClock - (number < Set ? 0 : Step));
      if (number <= Paused) (void)timeline.StampVideo(time, true); // with it, the recording goes on
      const double heard = time + (number == Wrong ? TicksToSeconds(Step) : 0);
      const uint64_t sound = timeline.StampAudio(0, heard, Period)->time;
      if (number > Paused) (void)timeline.StampVideo(time, true);
      if (number > Wrong + 1) {
        ASSERT_NEAR(double(sound - previous), double(Period), TicksPerMillisecond) << number << ", " << pauses;
      }
      previous = sound;
    }
  }
}

// Sound is lost, and then comes late, behind frames that show a step of the clock. By its times it may be from before
// or behind that.
TEST_F(Simulation, ABacklogFromBeforeAStepOfTheClockCostsNoLaterSound) {
  HostTimeline timeline(SettingsOfPackets());
  timeline.Arm();
  const auto stampOf = [](int number) { return TicksToSeconds(Start + number * Period - (number < 50 ? 0 : Second)); };
  std::vector<uint64_t> frames;
  for (int number = 0, heard = 0; number < 100; ++number) {
    mediaClock = Start + number * Period;
    frames.push_back(timeline.StampVideo(stampOf(number), true)->time);
    if (number >= 25 && number < 63) {
      heard = 38;
      continue;
    }
    for (; heard <= number; ++heard) {
      const auto sound = timeline.StampAudio(0, stampOf(heard), Period);
      if (heard < 25 || heard >= 50) {
        EXPECT_NEAR(double(sound->time), double(frames[heard]), TicksPerMillisecond) << heard;
      }
    }
  }
}

// ORVA_SEED tries other rows. The last interruption is left out: once several clocks have started over, nothing tells
// which of them belong together.
TEST_F(Simulation, NothingPartsAudioFromPictureInRowsOfFive) {
  const char* const wanted = std::getenv("ORVA_SEED");
  const unsigned seed = wanted ? unsigned(std::atoi(wanted)) : 4;
  SCOPED_TRACE("seed " + std::to_string(seed));
  std::minstd_rand random(seed);
  for (int row = 0; row < 100; ++row) {
    Row five(5);
    for (const Interruption*& one : five) one = &interruptions[random() % (std::size(interruptions) - 1)];
    Try(five);
  }
}

} // namespace
} // namespace orva::test