// Every way of an input's time into a recording or a stream, with everything that may interrupt it, alone and in pairs.
//
// A source is a list of pieces, each a frame or a block of audio with a number. An interruption changes the list. The
// test sets the media clock to the arrival of each piece, and passes it to the library's own classes, without threads
// and codecs. So an hour takes a moment. In the output, each number lies where it was captured, less the pauses.
#include "broadcast/server/session_clock.h"
#include "core/feed/feed.h"
#include "core/feed/feed_callbacks.h"
#include "core/record/following_audio.h"
#include "core/record/segmenter.h"
#include "core/record/source_timeline.h"
#include "core/runtime/clock.h"
#include "engine/containers/audio_times.h"
#include "engine/network/session_input.h"

#include <deque>
#include <functional>
#include <map>
#include <random>
#include <ranges>

#include <gtest/gtest.h>

namespace orva::test {
namespace {

constexpr int64_t Period = TicksPerSecond / 25, Second = TicksPerSecond;
constexpr int64_t Start = 1000 * Second;              // on the media clock
constexpr int64_t TimeOfDay = 1'800'000'000 * Second; // on that of the host
constexpr PcmFormat Pcm = {2, 16, 8000}; // the left sample is the number of the block, the right one its place in it

int64_t mediaClock = 0;

// ---- What is captured

struct Piece {
  int number;
  bool isAudio;
  int64_t captured, arrival;
  int64_t duration = Period;
  int64_t clockStep = 0; // by which the source's clock is set

  size_t Samples() const { return size_t(duration * Pcm.sampleRate / Second); }
};

struct Span {
  int64_t begin, end;
  bool Has(int64_t time) const { return time >= begin && time < end; }
};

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
      return piece.arrival - piece.captured > Second / 20 && IsPaused(piece.arrival) && !IsPaused(piece.captured);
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

// The source passes on what it has captured once a second.
void Bursts(Program& program, Span span) {
  for (int64_t end = span.end; end > span.begin; end -= Second) Stall(program, {end - Second, end});
}

void Pause(Program& program, Span span) { program.pauses.push_back(span); }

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
    {"bursts", 6 * Second, Bursts},
    {"short pause", 100 * TicksPerMillisecond, Pause},
    {"pause", 15 * Second, Pause},
    {"camera off", 15 * Second, CameraOff},
    {"camera off for good", 0, CameraOffForGood},
    {"sound off", 15 * Second, AudioOff},
    {"clock back", 0, SetClock<-3600 * Second>},
    {"clock back a little", 0, SetClock<-700 * TicksPerMillisecond>},
    {"clock ahead", 0, SetClock<7200 * Second>},
    {"pause with clock back", 15 * Second, SetClockInPause<-3600 * Second>},
    {"pause with other camera", 15 * Second, SetCameraInPause},
};

// A machine is busy, so all comes a little late and unevenly.
Program MakeProgram(std::span<const Interruption* const> wanted, int64_t distance = 3 * Second, int blockPeriods = 1) {
  constexpr int64_t Distance = 3 * Second, Settling = 500 * TicksPerMillisecond;
  int64_t length = 2 * Distance;
  for (const Interruption* interruption : wanted) length += interruption->length + std::max(distance, Distance);
  Program program;
  for (int number = 1; number <= length / Period; ++number)
    for (const bool isAudio : {false, true}) {
      if (isAudio && number % blockPeriods) continue;
      const int64_t captured = Start + number * Period,
                    lateness = (number * 7 + isAudio * 3) % 11 * TicksPerMillisecond;
      program.pieces.push_back({number, isAudio, captured, captured + lateness, (isAudio ? blockPeriods : 1) * Period});
    }
  int64_t begin = Start + Distance;
  for (const Interruption* interruption : wanted) {
    const Span span = {begin, begin + interruption->length};
    interruption->apply(program, span);
    program.unsettled.push_back({span.begin - blockPeriods * Period, span.end + Settling});
    begin = span.end + distance;
  }
  std::ranges::stable_sort(program.pieces, {}, &Piece::arrival);
  return program;
}

// ---- Where it goes

struct Heard {
  int64_t time;
  size_t frames;
};

// What a player shows and plays, and when. PCM in a file can't overlap. Of compressed audio, what does is not heard.
struct Output {
  enum class Overlap { Delays, IsHeard, IsLost };
  Overlap overlap = Overlap::Delays;
  std::map<int, std::vector<int64_t>> shown;
  std::map<int, Heard> heard;
  int64_t audioEnd = INT64_MIN;

  void Show(Bytes frame, int64_t time) { shown[ReadNumber(frame, 0)].push_back(time); }
  void Play(Bytes pcm, int64_t time) {
    constexpr int64_t Unnoticed = 2 * TicksPerMillisecond;
    if (overlap == Overlap::Delays) time = std::max(time, audioEnd);
    for (size_t at = 0; at + 4 <= pcm.size(); at += 4) {
      // Where audio is stretched, the place before the first one may lie below 0.
      const int number = ReadNumber(pcm, at), place = int16_t(ReadNumber(pcm, at + 2));
      const int64_t begin = time + int64_t(at / 4) * Second / Pcm.sampleRate - place * Second / Pcm.sampleRate;
      const bool isBetweenBlocks = at + 8 <= pcm.size() && ReadNumber(pcm, at + 4) != number; // and may be stretched
      const bool isLost = overlap == Overlap::IsLost && begin + place * Second / Pcm.sampleRate < audioEnd - Unnoticed;
      if (number && !isBetweenBlocks && !isLost) ++heard.try_emplace(number, Heard{begin, 0}).first->second.frames;
    }
    audioEnd = std::max(audioEnd, time + DurationOf(pcm.size(), Pcm));
  }
  static int ReadNumber(Bytes bytes, size_t at) { return bytes[at] | bytes[at + 1] << 8; }
};

class SimulatedSink : public PacketSink {
 public:
  virtual Output Finish() = 0;
  void OnEncoderFailure(Medium) override { ADD_FAILURE(); }
};

// An encoder gives out its packets later: what was fed before an interruption may come behind it.
class Encoded final : public SimulatedSink {
 public:
  explicit Encoded(SimulatedSink& next) : next(next) {}

  void PutVideo(const Packet& packet, const PacketInfo&) override {
    while (TimeOf(held[1]) < packet.pts - Second) Release(true); // see EndedAudio
    Hold(false, 5, packet);
  }
  void PutAudio(uint32_t, const Packet& packet, const PacketInfo&) override { Hold(true, 2, packet); }
  Output Finish() override {
    while (!held[0].empty() || !held[1].empty()) Release(held[0].empty() || held[0][0].time > TimeOf(held[1]));
    return next.Finish();
  }

 private:
  struct Held {
    std::vector<uint8_t> bytes;
    uint64_t time;
  };
  static uint64_t TimeOf(const std::deque<Held>& packets) { return packets.empty() ? UINT64_MAX : packets[0].time; }

  void Hold(bool isAudio, size_t most, const Packet& packet) {
    held[isAudio].push_back({{packet.data, packet.data + packet.length}, packet.pts});
    if (held[isAudio].size() > most) Release(isAudio);
  }
  void Release(bool isAudio) {
    const Held oldest = std::move(held[isAudio].front());
    held[isAudio].pop_front();
    const Packet packet = PacketOf(oldest.bytes, true, oldest.time);
    isAudio ? next.PutAudio(0, packet, {}) : next.PutVideo(packet, {});
  }

  SimulatedSink& next;
  std::deque<Held> held[2];
};

class Recorded final : public SimulatedSink, SegmentOutput {
 public:
  explicit Recorded(int64_t segment, bool hasTimes = false) : hasTimes(hasTimes) {
    if (hasTimes) output.overlap = Output::Overlap::IsLost;
    SegmentRules rules = {.isOneFile = !segment, .duration = segment};
    rules.video[0] = {true, Period};
    rules.audioFormats[0] = Pcm;
    segmenter.Start(rules);
  }

  void PutVideo(const Packet& packet, const PacketInfo&) override { Put(0, packet); }
  void PutAudio(uint32_t, const Packet& packet, const PacketInfo&) override { Put(stream_index::FirstAudio, packet); }
  Output Finish() override {
    segmenter.AssignWaiting();
    return std::move(output);
  }

 private:
  struct File {
    int64_t start = 0; // it has no audio from before
    containers::AudioTimes audio = {};
  };

  void Put(uint32_t index, Packet packet) {
    times.Place(index, std::nullopt, &packet);
    segmenter.Assign(index, packet);
  }
  bool PutIntoFile(SegmentPlace place, uint32_t index, const WaitingPackets::Entry& entry, bool) override {
    const Packet& packet = entry.packet;
    if (index < stream_index::FirstAudio) {
      output.Show(BytesOf(packet), int64_t(packet.pts));
      return true;
    }
    File& file = files.at(files.size() - (place == SegmentPlace::Current ? 1 : 2));
    const containers::Track track = {.kind = containers::Track::Kind::Audio,
                                     .codec = audio::Pcm,
                                     .channels = Pcm.channels,
                                     .bitsPerSample = Pcm.bitsPerSample,
                                     .sampleRate = Pcm.sampleRate};
    const int64_t time = int64_t(packet.dts);
    containers::TrackPacket block = {stream_index::FirstAudio, true, time, time, 0, BytesOf(packet)};
    if (!hasTimes) file.audio.Retime(track, block, {.isOffline = false, .hasBegun = true, .hasVideo = true});
    if (block.dts + Second / 10 > file.start) output.Play(block.data, block.dts);
    return true;
  }
  bool BeginFile(uint32_t, int64_t time) override { return files.push_back({time}), true; }
  void EndPrevious() override {}
  bool CanBeginFile() const override { return true; }

  const bool hasTimes; // of compressed audio, which isn't played by its count
  RecordTimes times;
  Segmenter segmenter{*this};
  std::vector<File> files = std::vector<File>(1);
  Output output;
};

class Served final : public SimulatedSink {
 public:
  Served() {
    session.tracks = {{.isVideo = true, .codec = network::FindStreamVideoCodec(color::Yv12), .frameRate = 25},
                      {.codec = network::FindStreamAudioCodec(audio::Pcm),
                       .channels = Pcm.channels,
                       .sampleRate = Pcm.sampleRate,
                       .bitsPerSample = Pcm.bitsPerSample}};
    input.emplace(session, [this](const network::StreamPacket& packet) {
      if (packet.track)
        output.Play(packet.data, packet.pts);
      else
        output.Show(packet.data, packet.pts);
    });
  }
  void PutVideo(const Packet& packet, const PacketInfo&) override {
    const auto frame = std::make_shared<const std::vector<uint8_t>>(packet.data, packet.data + packet.length);
    Put(0, packet, frame);
  }
  void PutAudio(uint32_t, const Packet& packet, const PacketInfo&) override { Put(1, packet); }
  Output Finish() override { return std::move(output); }

 private:
  void Put(uint32_t track, const Packet& packet, network::SharedFrame frame = nullptr) {
    input->Add({.track = track,
                .data = BytesOf(packet),
                .isKeyFrame = packet.keyFrame != 0,
                .pts = int64_t(packet.pts),
                .dts = int64_t(packet.dts),
                .frame = std::move(frame)});
  }

  network::Session session;
  Output output = {.overlap = Output::Overlap::IsHeard, .shown = {}, .heard = {}};
  std::optional<network::SessionInput> input;
};

// ---- How it gets there

std::vector<uint8_t> ContentOf(const Piece& piece) {
  std::vector<uint8_t> content;
  for (size_t place = 0; place < (piece.isAudio ? piece.Samples() : 1); ++place)
    for (const size_t value : {size_t(piece.number), place})
      content.insert(content.end(), {uint8_t(value), uint8_t(value >> 8)});
  return content;
}

class Input {
 public:
  virtual ~Input() = default;
  virtual void Take(const Piece& piece) = 0;
  virtual void Pause() = 0;
  virtual void Resume() = 0;
  virtual void End() = 0;
};

// A host feeds packets of video, and PCM or packets of audio, on one thread.
class Fed final : public Input {
 public:
  enum class Clock { Own, Media };
  enum class Audio { Pcm, Packets };
  Fed(PacketSink& sink, Clock clock, Audio audio, bool isLive)
      : clock(clock),
        audio(audio),
        settings(SettingsOf(isLive)),
        recorderTimeline(settings),
        sessionClock(settings),
        feed(settings, {sink, isLive ? static_cast<Stamper&>(sessionClock) : recorderTimeline, callbacks, overlay,
                        snapshots, noiseRemoval, 0}) {
    recorderTimeline.Arm();
  }

  void Take(const Piece& piece) override {
    const double time = clock == Clock::Media ? 0 : TicksToSeconds(TimeOfDay + piece.captured + piece.clockStep);
    const std::vector<uint8_t> content = ContentOf(piece);
    if (piece.isAudio && audio == Audio::Pcm)
      EXPECT_EQ(feed.audio.FeedPcm(content, nullptr, time, OnBacklog::Wait), 0u);
    else if (piece.isAudio)
      EXPECT_EQ(feed.audio.FeedCompressed(0, content, {.hostTime = time}), 0u);
    else
      EXPECT_EQ(feed.video.FeedCompressed(content, true, {.hostTime = time}), 0u);
  }
  void Pause() override { recorderTimeline.Pause(uint64_t(mediaClock)); }
  void Resume() override { recorderTimeline.Resume(uint64_t(mediaClock)); }
  void End() override { feed.Stop(); }

 private:
  static FeedSettings SettingsOf(bool isLive) {
    FeedSettings settings;
    settings.flags = {ORVA_RECORD_FILE | ORVA_RECORD_ON_FEEDING_THREAD};
    settings.isLive = isLive;
    settings.video.format = {color::H264, 16, 16, 25};
    settings.audio.format = Pcm;
    return settings;
  }

  const Clock clock;
  const Audio audio;
  const FeedSettings settings;
  HostTimeline recorderTimeline;
  broadcast::SessionClock sessionClock;
  FeedCallbacks<uint32_t> callbacks{0u};
  CAVAlphaBlender overlay;
  SnapshotQueue snapshots{callbacks};
  const std::atomic<uint32_t> noiseRemoval = 0;
  Feed feed;
};

// Timers set the pace, and go by the line of the input.
class Paced final : public Input {
 public:
  explicit Paced(Output& output) : output(output) { timeline.Arm(); }

  void Take(const Piece& piece) override {
    const double time = TicksToSeconds(TimeOfDay + piece.captured + piece.clockStep);
    const std::optional<Stamp> stamp =
        piece.isAudio ? timeline.StampAudio(0, time, piece.duration) : timeline.StampVideo(time, true);
    if (!stamp || !stamp->IsForOutput()) return;
    piece.isAudio ? output.Play(ContentOf(piece), int64_t(stamp->time))
                  : output.Show(ContentOf(piece), int64_t(stamp->time));
  }
  void Pause() override { timeline.Pause(uint64_t(mediaClock)); }
  void Resume() override { timeline.Resume(uint64_t(mediaClock)); }
  void End() override {}

 private:
  static FeedSettings Settings() {
    FeedSettings settings;
    settings.flags = {ORVA_RECORD_FILE | ORVA_RECORD_VIDEO_TIMER | ORVA_RECORD_AUDIO_TIMER};
    settings.video.format = {color::H264, 16, 16, 25};
    settings.audio.format = Pcm;
    return settings;
  }

  Output& output;
  HostTimeline timeline{Settings()};
};

// A device stamps by the media clock, from the start of its run.
class Captured final : public Input, EncodedAudioSink {
 public:
  explicit Captured(PacketSink& sink) : sink(sink) { timeline.Arm(); }

  void Take(const Piece& piece) override {
    const SampleTime time = {1, TicksToSeconds(piece.captured - Start)};
    std::vector<uint8_t> content = ContentOf(piece);
    if (piece.isAudio) {
      const auto place = timeline.PlaceAudio(time, TicksToSeconds(piece.duration));
      if (!place) return;
      const Stamp stamp = {.time = place->time, .section = place->section};
      endedAudio.NoteAudio(stamp, piece.duration);
      encoding.Encode(content, stamp);
    } else if (const auto place = timeline.PlaceVideo(time, true).place) {
      if (endedAudio.HasEndedBefore({.time = place->time, .section = place->section})) encoding.Flush(place->time);
      sink.PutVideo(PacketOf(content, true, place->time), {});
    }
  }
  void Pause() override { timeline.Pause(uint64_t(mediaClock)); }
  void Resume() override { timeline.Resume(uint64_t(mediaClock)); }
  void End() override { encoding.Drain(); }

 private:
  void OnEncodedAudio(const Packet& packet, const Stamp&) override { sink.PutAudio(0, packet, {}); }
  void OnAudioFailure() override { ADD_FAILURE(); }
  std::optional<AudioBalance> ReadAudioBalance() override { return std::nullopt; }

  PacketSink& sink;
  SourceTimeline timeline{25, /*hasVideo=*/true};
  EndedAudio endedAudio{TicksPerSecond};
  CAVEncoder encoder;
  AudioEncoding encoding{encoder, Pcm, *this, 0, AudioEncoding::Gaps::MayBeStalls};
};

// A client records the packets of a stream, whose times are settled already.
class Received final : public Input {
 public:
  explicit Received(PacketSink& sink) : sink(sink) { timeline.Arm(); }

  void Take(const Piece& piece) override {
    std::vector<uint8_t> content = ContentOf(piece);
    Packet packet = PacketOf(content, true, uint64_t(piece.captured));
    if (piece.isAudio) return audio.Put(packet), Release(0);
    const uint64_t audioEnd = FollowingAudio::EndBefore(packet);
    audio.NoteVideo();
    if (timeline.RetimeVideo(1, &packet).place) sink.PutVideo(packet, {});
    Release(audioEnd);
  }
  void Pause() override {
    if (audio.IsAlone()) Release(FollowingAudio::Always);
    timeline.Pause(uint64_t(mediaClock));
  }
  void Resume() override {
    if (audio.IsAlone()) Release(FollowingAudio::Always);
    timeline.Resume(uint64_t(mediaClock));
  }
  void End() override {
    Release(audio.IsAlone() ? FollowingAudio::Always : uint64_t(SecondsToTicks(timeline.SectionEnd())));
  }

 private:
  void Release(uint64_t end) {
    audio.Release(end, [&](Packet packet) {
      if (timeline.RetimeAudio(1, &packet, audio.IsAlone())) sink.PutAudio(0, packet, {});
    });
  }

  PacketSink& sink;
  SourceTimeline timeline{25, /*hasVideo=*/true};
  FollowingAudio audio;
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
      mediaClock = isPaused ? pauses[pause].end : pauses[pause].begin;
      isPaused ? input.Resume() : input.Pause();
      pause += isPaused;
    }
    mediaClock = time;
  };
  for (const Piece& piece : program.pieces) {
    advance(piece.arrival);
    input.Take(piece);
  }
  input.End();
  return sink.Finish();
}

// Returns what is wrong, in a few words, or nothing.
std::string Judge(const Program& program, const Output& output, int64_t inSync = 0) {
  constexpr int64_t InPlace = 250 * TicksPerMillisecond;
  if (program.HasLateInputInPause()) return {};         // it is left out, so all behind it comes earlier
  constexpr int64_t MostSqueezed = Pcm.sampleRate / 20; // in all
  std::optional<int64_t> origin;
  int64_t squeezed = 0;
  for (const Piece& piece : program.pieces) {
    if (piece.captured < Start + Second) continue; // a stream begins with a frame
    const std::string which = (piece.isAudio ? " sound " : " frame ") + std::to_string(piece.number);
    const auto shown = output.shown.find(piece.number);
    const auto heard = output.heard.find(piece.number);
    const bool isOnEdge = std::ranges::any_of(program.pauses, [&](const Span& pause) {
      return Span{pause.begin - piece.duration, pause.end + piece.duration}.Has(piece.captured);
    });
    if (isOnEdge || program.IsPaused(piece.captured) || program.IsPaused(piece.arrival)) continue;
    if (piece.isAudio ? heard == output.heard.end() : shown == output.shown.end()) return "lost" + which;
    if (piece.isAudio ? heard->second.frames > piece.Samples() + 9 : shown->second.size() > 1)
      return "repeated" + which;
    if (std::ranges::any_of(program.unsettled, [&](const Span& span) { return span.Has(piece.captured); })) continue;
    if (piece.isAudio && heard->second.frames < piece.Samples() - 9) return "cut" + which;
    if (piece.isAudio) squeezed += int64_t(piece.Samples()) - int64_t(heard->second.frames);
    if (std::abs(squeezed) > MostSqueezed) return "squeezed" + which;
    const int64_t time = piece.isAudio ? heard->second.time : shown->second[0];
    if (!origin) origin = time - program.PlaceOf(piece.captured);
    const int64_t off = time - program.PlaceOf(piece.captured) - *origin;
    if (std::abs(off) > InPlace) return "misplaced by " + std::to_string(TicksToSeconds(off)) + which;
    if (!piece.isAudio || shown == output.shown.end()) continue;
    const int64_t lag = time - shown->second[0];
    if (std::abs(lag) > std::max(inSync, program.inSync))
      return "out of sync by " + std::to_string(TicksToSeconds(lag)) + which;
  }
  return {};
}

struct Way {
  const char* name;
  std::string (*tryOut)(const Program&);
};

// What the host stamps by the arrival is as uneven as that, and so is the first block of each file.
template <Fed::Clock Clock, int64_t Segment = 0>
constexpr int64_t InSync = (Clock == Fed::Clock::Own ? 20
                            : Segment                ? 40
                                                     : 30) *
                           TicksPerMillisecond;

// A section begins with a frame, but where a peer has switched off the camera.
template <Fed::Clock Clock, int64_t Segment, Fed::Audio Audio = Fed::Audio::Pcm>
std::string RecordFed(const Program& program) {
  Recorded file(Segment, Audio == Fed::Audio::Packets);
  Encoded packets(file);
  Fed input(packets, Clock, Audio, false);
  return program.LacksFrameBehindPause() ? "" : Judge(program, Run(program, input, packets), InSync<Clock, Segment>);
}

std::string RecordPaced(const Program& program) {
  struct : SimulatedSink {
    void PutVideo(const Packet&, const PacketInfo&) override {}
    void PutAudio(uint32_t, const Packet&, const PacketInfo&) override {}
    Output Finish() override { return std::move(output); }
    Output output = {.overlap = Output::Overlap::IsHeard, .shown = {}, .heard = {}};
  } sink;
  Paced input(sink.output);
  return Judge(program, Run(program, input, sink));
}

template <class Source, int64_t Segment>
std::string Record(const Program& program) {
  Recorded file(Segment);
  Encoded packets(file);
  constexpr bool HasEncoder = !std::is_same_v<Source, Received>;
  Source input(HasEncoder ? static_cast<PacketSink&>(packets) : file);
  if (HasEncoder && program.LacksFrameBehindPause()) return {};
  return Judge(program, Run(program, input, packets));
}

template <Fed::Clock Clock>
std::string ServeFed(const Program& program) {
  if (!program.pauses.empty()) return {}; // a session has none
  Served stream;
  Encoded packets(stream);
  Fed input(packets, Clock, Fed::Audio::Pcm, true);
  return Judge(program, Run(program, input, packets), InSync<Clock>);
}

constexpr Way ways[] = {
    {"fed, own clock -> file", RecordFed<Fed::Clock::Own, 0>},
    {"fed, own clock -> segments", RecordFed<Fed::Clock::Own, 2 * Second>},
    {"fed, own clock -> stream", ServeFed<Fed::Clock::Own>},
    {"fed now -> file", RecordFed<Fed::Clock::Media, 0>},
    {"fed now -> segments", RecordFed<Fed::Clock::Media, 2 * Second>},
    {"fed now -> stream", ServeFed<Fed::Clock::Media>},
    {"fed now, packets -> file", RecordFed<Fed::Clock::Media, 0, Fed::Audio::Packets>},
    {"fed now, packets -> segments", RecordFed<Fed::Clock::Media, 2 * Second, Fed::Audio::Packets>},
    {"fed, own clock, packets -> segments", RecordFed<Fed::Clock::Own, 2 * Second, Fed::Audio::Packets>},
    {"fed, own clock -> timers", RecordPaced},
    {"device -> file", Record<Captured, 0>},
    {"device -> segments", Record<Captured, 2 * Second>},
    {"received -> file", Record<Received, 0>},
    {"received -> segments", Record<Received, 2 * Second>},
};

// This fails as yet, and the list only shrinks:
// - A host without stamps stalls again before it has fed much of its backlog, or has lost some of that.
// - A peer switches its camera off less than a second before a pause, which costs the audio between the two.
bool IsKnown(const std::string& way, const std::string& interruptions, int64_t distance) {
  if (distance >= Second) return false;
  if (way.starts_with("received")) return interruptions.starts_with("camera off for good, pause");
  const bool isDivided = way.ends_with("segments");
  const std::string second = interruptions.substr(std::min(interruptions.find(','), interruptions.size()));
  return way.starts_with("fed now") && !way.ends_with("stream") && interruptions.starts_with("long stall") &&
         (isDivided || interruptions != "long stall, stall") &&
         (second.find("stall") != second.npos || second == ", bursts");
}

class Simulation : public testing::Test {
 protected:
  using Row = std::vector<const Interruption*>;

  Simulation() {
    static constexpr ClockSource simulated = {[] { return mediaClock; }, 0, [] { return uint64_t(0); }};
    SetClockSource(&simulated);
  }
  ~Simulation() override { SetClockSource(nullptr); }

  static void Try(const Row& row, int64_t distance = 3 * Second, int blockPeriods = 1) {
    std::string names;
    for (const Interruption* interruption : row) names += (names.empty() ? "" : ", ") + std::string(interruption->name);
    const Program program = MakeProgram(row, distance, blockPeriods);
    for (const Way& way : ways) {
      if (IsKnown(way.name, names, distance)) continue;
      if (blockPeriods > 1 && std::string(way.name).starts_with("received")) continue; // its packets are short
      const std::string fault = way.tryOut(program);
      if (!fault.empty()) ADD_FAILURE() << way.name << ": " << names << ": " << fault;
    }
  }
};

TEST_F(Simulation, NothingPartsAudioFromPictureAlone) {
  Try({});
  for (const Interruption& interruption : interruptions)
    for (const int blockPeriods : {1, 8}) Try({&interruption}, 30 * Second, blockPeriods);
}

// A peer talks without a picture, or shows itself late.
TEST_F(Simulation, ACallIsRecordedWhoseCameraIsOff) {
  for (const int64_t cameraOn : {Start + 15 * Second, Start + 22 * Second, INT64_MAX}) {
    Program program = MakeProgram(Row{&interruptions[2]});
    CameraOff(program, {0, cameraOn});
    EXPECT_EQ((Record<Received, 0>(program)), "") << cameraOn;
  }
}

TEST_F(Simulation, NothingPartsAudioFromPictureInPairs) {
  for (const Interruption& first : interruptions)
    for (const Interruption& second : interruptions)
      for (const int64_t distance : {3 * Second, Second / 5}) Try({&first, &second}, distance);
}

TEST_F(Simulation, ATrackThatComesLateFollowsAClockThatWasSet) {
  FeedSettings settings;
  settings.flags = {ORVA_RECORD_FILE};
  settings.video.format = {color::H264, 16, 16, 25};
  HostTimeline timeline(settings);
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

// ORVA_SEED tries other rows. The last interruption is left out: once several clocks have started over, nothing tells
// which of them belong together.
TEST_F(Simulation, NothingPartsAudioFromPictureInRowsOfFive) {
  const char* const wanted = std::getenv("ORVA_SEED");
  const unsigned seed = wanted ? unsigned(std::atoi(wanted)) : 3;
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
