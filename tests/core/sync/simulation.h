// The way of frames and sound from a host into a file or a stream, through the library's own classes, but without
// threads and codecs. A test sets the media clock. So an hour takes a moment.
#pragma once

#include "broadcast/server/session_clock.h"
#include "core/feed/feed.h"
#include "core/feed/feed_callbacks.h"
#include "core/record/segmenter.h"
#include "core/record/source_timeline.h"
#include "core/runtime/clock.h"
#include "engine/containers/audio_times.h"
#include "engine/network/session_input.h"

#include <cstring>
#include <deque>
#include <vector>

#include <gtest/gtest.h>

namespace orva::test {

inline constexpr int64_t Second = TicksPerSecond, Millisecond = TicksPerMillisecond;
inline constexpr int64_t Period = Second / 25;
inline constexpr int64_t Start = 1000 * Second; // on the media clock
inline int64_t mediaClock = 0;

class SimulationTest : public testing::Test {
 protected:
  SimulationTest() {
    SetClockSource([] { return mediaClock; });
  }
  ~SimulationTest() override { SetClockSource(nullptr); }
};

// ---- What is fed

// Each frame and block of sound has a number. For sound, 0 is silence.
inline constexpr int LastNumber = 32767;
inline constexpr uint32_t UsualRate = 4000;
inline constexpr PcmFormat PcmOf(uint32_t sampleRate) { return {2, 16, sampleRate}; }

inline std::vector<uint8_t> FrameOf(int number) {
  std::vector<uint8_t> content(sizeof number);
  std::memcpy(content.data(), &number, sizeof number);
  return content;
}
// The left sample is the number of the block, the right one its place in it.
inline std::vector<uint8_t> SoundOf(int number, size_t samples) {
  std::vector<uint8_t> content(4 * samples);
  for (size_t place = 0; place < samples; ++place) {
    const uint32_t both = uint32_t(uint16_t(number)) | uint32_t(place) << 16;
    std::memcpy(&content[4 * place], &both, sizeof both);
  }
  return content;
}

// ---- Where it goes

// What a player shows and plays, and when. PCM in a file can't overlap. Of compressed audio, what does is not heard.
struct Output {
  struct Shown {
    int number;
    int64_t time;
  };
  struct Heard { // samples of one block in a row
    int number;
    int64_t time, blockTime; // of the first one, and when the block would have begun
    size_t samples;
    int first, last; // their places in the block
  };
  enum class Overlap { Delays, IsHeard, IsLost };

  Overlap overlap = Overlap::Delays;
  uint32_t sampleRate = UsualRate;
  std::vector<Shown> shown = {};
  std::vector<Heard> heard = {};
  std::vector<int64_t> files = {}; // when each begins
  int64_t audioBegin = INT64_MAX, audioEnd = INT64_MIN;

  void Show(Bytes frame, int64_t time) {
    int number;
    std::memcpy(&number, frame.data(), sizeof number);
    shown.push_back({number, time});
  }
  void Play(Bytes pcm, int64_t time) {
    constexpr int64_t Unnoticed = 2 * Millisecond;
    if (overlap == Overlap::Delays) time = std::max(time, audioEnd);
    const size_t samples = pcm.size() / 4;
    const auto timeOf = [&](size_t at) { return time + int64_t(at) * Second / sampleRate; };
    size_t at = 0;
    while (overlap == Overlap::IsLost && at < samples && timeOf(at) < audioEnd - Unnoticed) ++at;
    for (size_t next = at; at < samples; at = next) {
      const int number = LeftOf(pcm, at);
      while (next < samples && LeftOf(pcm, next) == number) ++next;
      if (!number) continue;
      // Where audio is stretched, the first place may be wrong.
      const auto placeOf = [&](size_t sample) { return int16_t(LeftOf(pcm.subspan(2), sample)); };
      const size_t middle = at + (next - at) / 2;
      const int64_t blockTime = timeOf(middle) - placeOf(middle) * Second / sampleRate;
      heard.push_back({number, timeOf(at), blockTime, next - at, placeOf(at), placeOf(next - 1)});
    }
    audioBegin = std::min(audioBegin, time);
    audioEnd = std::max(audioEnd, timeOf(samples));
  }

 private:
  static int LeftOf(Bytes bytes, size_t sample) { return bytes[4 * sample] | bytes[4 * sample + 1] << 8; }
};

class SimulatedSink : public PacketSink {
 public:
  virtual Output Finish() = 0;
  virtual void Cut() {}
  void OnEncoderFailure(Medium) override { ADD_FAILURE(); }
};

// An encoder gives out its packets later: what was fed before an interruption may come behind it.
class Encoded final : public SimulatedSink {
 public:
  static constexpr size_t MostFrames = 5, MostSound = 2; // that it holds

  explicit Encoded(SimulatedSink& next) : next(next) {}

  void PutVideo(const Packet& packet, const PacketInfo&) override {
    while (TimeOf(held[1]) < packet.pts - Second) Release(true); // see EndedAudio
    Hold(false, MostFrames, packet);
  }
  void PutAudio(uint32_t, const Packet& packet, const PacketInfo&) override { Hold(true, MostSound, packet); }
  void Cut() override { next.Cut(); }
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
    const bool awaitsFrame = isAudio && !hasBegun && !held[0].empty(); // which the recording begins with
    while (held[isAudio].size() > most && !awaitsFrame) Release(isAudio);
  }
  void Release(bool isAudio) {
    const Held oldest = std::move(held[isAudio].front());
    held[isAudio].pop_front();
    hasBegun |= !isAudio;
    const Packet packet = PacketOf(oldest.bytes, true, oldest.time);
    isAudio ? next.PutAudio(0, packet, {}) : next.PutVideo(packet, {});
  }

  SimulatedSink& next;
  std::deque<Held> held[2];
  bool hasBegun = false;
};

class Recorded final : public SimulatedSink, SegmentOutput {
 public:
  enum class Form { Pcm, Packets, Avi };
  struct Options {
    int64_t segment = 0; // 0: there is one file
    Form form = Form::Pcm;
    uint32_t sampleRate = UsualRate;
    bool hasVideo = true;
    int64_t framePeriod = Period;
  };
  explicit Recorded(const Options& options) : options(options) {
    if (options.form == Form::Packets) output.overlap = Output::Overlap::IsLost; // it isn't played by its count
    output.sampleRate = options.sampleRate;
    SegmentRules rules = {.isOneFile = false, .duration = options.segment};
    rules.video[0] = {options.hasVideo, options.framePeriod};
    rules.audioFormats[0] = PcmOf(options.sampleRate);
    segmenter.Start(rules);
  }

  void PutVideo(const Packet& packet, const PacketInfo&) override { Put(0, packet); }
  void PutAudio(uint32_t, const Packet& packet, const PacketInfo&) override { Put(stream_index::FirstAudio, packet); }
  void Cut() override { segmenter.RequestCut(); }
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
  bool PutIntoFile(uint32_t index, const Packet& packet, bool) override {
    if (index < stream_index::FirstAudio) {
      int64_t time = int64_t(packet.pts);
      const int64_t period = options.framePeriod;
      if (options.form == Form::Avi) // its place says when a frame is shown
        time = std::max((time + period / 2) / period * period, std::exchange(nextPlace, 0)), nextPlace = time + period;
      output.Show(BytesOf(packet), time);
      return true;
    }
    const PcmFormat pcm = PcmOf(options.sampleRate);
    const containers::Track track = {.kind = containers::Track::Kind::Audio,
                                     .codec = audio::Pcm,
                                     .channels = pcm.channels,
                                     .bitsPerSample = pcm.bitsPerSample,
                                     .sampleRate = pcm.sampleRate};
    const int64_t time = int64_t(packet.dts);
    containers::TrackPacket block = {stream_index::FirstAudio, true, time, time, 0, BytesOf(packet)};
    if (options.form != Form::Packets)
      file.audio.Retime(track, block, {.isOffline = false, .hasBegun = true, .hasVideo = options.hasVideo});
    if (block.dts + Second / 10 > file.start) output.Play(block.data, block.dts);
    return true;
  }
  bool BeginFile(uint32_t, int64_t time) override {
    output.files.push_back(time);
    begun.push_back(mediaClock);
    return file = {time}, true;
  }
  // Each file is finished a moment after the next one has begun.
  bool CanBeginFile() const override {
    constexpr int64_t Moment = 20 * Millisecond, MostUnfinished = 12;
    return std::ranges::count_if(begun, [](int64_t time) { return mediaClock < time + Moment; }) < MostUnfinished;
  }

  const Options options;
  int64_t nextPlace = 0;
  RecordTimes times;
  Segmenter segmenter{*this};
  File file;
  std::vector<int64_t> begun; // when each file was, on the media clock
  Output output;
};

class Served final : public SimulatedSink {
 public:
  explicit Served(uint32_t sampleRate = UsualRate) {
    output.sampleRate = sampleRate;
    const PcmFormat pcm = PcmOf(sampleRate);
    session.tracks = {{.isVideo = true, .codec = network::FindStreamVideoCodec(color::Yv12), .frameRate = 25},
                      {.codec = network::FindStreamAudioCodec(audio::Pcm),
                       .channels = pcm.channels,
                       .sampleRate = pcm.sampleRate,
                       .bitsPerSample = pcm.bitsPerSample}};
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
  Output output = {.overlap = Output::Overlap::IsHeard};
  std::optional<network::SessionInput> input;
};

// ---- How it gets there

class Source {
 public:
  virtual ~Source() = default;
  // The times are seconds on the source's clock.
  virtual void Show(Bytes content, double time) = 0;
  virtual void Play(Bytes pcm, double time) = 0;
  virtual void Pause() = 0;
  virtual void Resume() = 0;
  virtual void End() = 0;
};

// A device stamps by the media clock, from the start of its run.
class Captured final : public Source, EncodedAudioSink {
 public:
  Captured(PacketSink& sink, uint32_t sampleRate)
      : sink(sink),
        format(PcmOf(sampleRate)),
        encoding(encoder, format, *this, 0, AudioEncoding::Gaps::MayBeStalls, /*followsStamps=*/true) {
    timeline.Arm();
  }

  void Show(Bytes content, double time) override {
    const auto place = timeline.PlaceVideo({1, time}, true).place;
    if (!place) return;
    if (endedAudio.TakeEndBefore({.time = place->time, .section = place->section})) encoding.Flush();
    sink.PutVideo(PacketOf(content, true, place->time), {});
  }
  void Play(Bytes pcm, double time) override {
    const int64_t duration = DurationOf(pcm.size(), format);
    const auto place = timeline.PlaceAudio({1, time}, TicksToSeconds(duration));
    if (!place) return;
    const Stamp stamp = {.time = place->time, .section = place->section};
    endedAudio.NoteAudio(stamp, duration);
    encoding.Encode(pcm, stamp);
  }
  void Pause() override { timeline.Pause(uint64_t(mediaClock)); }
  void Resume() override { timeline.Resume(uint64_t(mediaClock)); }
  void End() override { encoding.Drain(); }

 private:
  void OnEncodedAudio(const Packet& packet, const Stamp&) override { sink.PutAudio(0, packet, {}); }
  void OnAudioFailure() override { ADD_FAILURE(); }
  std::optional<AudioBalance> ReadAudioBalance() override { return std::nullopt; }

  PacketSink& sink;
  const PcmFormat format;
  SourceTimeline timeline{25, /*hasVideo=*/true};
  EndedAudio endedAudio;
  CAVEncoder encoder;
  AudioEncoding encoding;
};

// A host that feeds a recorder or a session on one thread, without a time where that is 0. Where a timer sets the pace,
// PassUntil has its ticks.
class Fed final : public Source {
 public:
  struct Way {
    bool isLive = false, countsFrames = false;
    bool hasPackets = false; // of video; else frames are raw
    bool hasVideo = true, hasVideoTimer = false, hasAudioTimer = false;
    bool isShown = false; // so that a mix may not wait
    bool hasAac = false;  // the sound is encoded
    double framesPerSecond = 25;
    uint32_t sampleRate = UsualRate;
  };

  Fed(PacketSink& sink, const Way& way, int64_t start = Start)
      : way(way),
        start(start),
        settings(SettingsOf(way)),
        recorderTimeline(settings),
        sessionClock(settings),
        feed(settings, {sink, way.isLive ? static_cast<Stamper&>(sessionClock) : recorderTimeline, callbacks, overlay,
                        snapshots, noiseRemoval, 0}) {
    EXPECT_EQ(feed.Open("Simulation"), 0u);
    recorderTimeline.Arm();
  }

  void Show(Bytes content, double time) override {
    if (way.hasPackets) return Expect(feed.video.FeedCompressed(content, true, {.hostTime = time}));
    std::ranges::copy(content, frame.begin());
    const CheckedFrame raw = {.planes = PlanesInMemory(color::Yv12, Size, Size, frame.data(), Size)};
    Expect(feed.video.FeedRaw(Eye::Left, raw, {.time = time}));
  }
  void Play(Bytes pcm, double time) override { Expect(feed.audio.FeedPcm(pcm, nullptr, time, OnBacklog::Wait)); }
  void PlayPacket(Bytes packet, double time) { Expect(feed.audio.FeedCompressed(0, packet, {.hostTime = time})); }
  void Add(uint32_t input, Bytes pcm) {
    if (!pcm.empty()) Expect(feed.audio.FeedMixingInput(0, input, pcm, nullptr));
  }
  void Mix(double time, bool keepInSync = true) { Expect(feed.audio.Mix(0, keepInSync, time)); }

  // Of the ticks, those that are due in `held` come at its end, at once.
  void PassUntil(int64_t time, int64_t heldFrom = 0, int64_t heldUntil = 0) {
    const auto arrivalOf = [&](int64_t due) { return due >= heldFrom && due < heldUntil ? heldUntil : due; };
    for (;;) {
      const int64_t due = std::min(videoTick, audioTick);
      if (due == INT64_MAX || arrivalOf(due) > time) break;
      mediaClock = arrivalOf(due);
      const double tick = TicksToSeconds(due - start), arrival = TicksToSeconds(mediaClock - start);
      if (due == videoTick)
        feed.video.VideoMediaTimerCallback(tick, arrival), videoTick += int64_t(Second / way.framesPerSecond);
      if (due == audioTick)
        feed.audio.AudioMediaTimerCallback(tick, arrival), audioTick += 1024 * Second / way.sampleRate;
    }
    mediaClock = time;
  }
  void Pause() override { recorderTimeline.Pause(uint64_t(mediaClock)); }
  void Resume() override { recorderTimeline.Resume(uint64_t(mediaClock)); }
  void End() override { feed.Stop(); }

 private:
  static constexpr uint32_t Size = 16;

  static FeedSettings SettingsOf(const Way& way) {
    FeedSettings settings;
    settings.flags.bits = ORVA_RECORD_FILE | ORVA_RECORD_ON_FEEDING_THREAD;
    if (!way.hasPackets) settings.flags.bits |= ORVA_RECORD_ENCODE;
    if (!way.hasVideo) settings.flags.bits |= ORVA_RECORD_AUDIO_ONLY;
    if (way.hasVideoTimer) settings.flags.bits |= ORVA_RECORD_VIDEO_TIMER;
    if (way.hasAudioTimer) settings.flags.bits |= ORVA_RECORD_AUDIO_TIMER;
    if (way.isShown) settings.flags.bits |= ORVA_RECORD_DECODE;
    settings.isLive = way.isLive;
    settings.countsFrames = way.countsFrames;
    settings.video.format = {color::Yv12, Size, Size, way.framesPerSecond};
    settings.video.encoder.format = video::Raw;
    settings.audio.format = PcmOf(way.sampleRate);
    if (way.hasAac) settings.audio.encoderFormat = audio::Aac;
    return settings;
  }
  static void Expect(Status status) { EXPECT_EQ(status, 0u); }

  const Way way;
  const int64_t start; // of the timers
  const FeedSettings settings;
  HostTimeline recorderTimeline;
  broadcast::SessionClock sessionClock;
  FeedCallbacks<uint32_t> callbacks{0u};
  CAVAlphaBlender overlay;
  SnapshotQueue snapshots{callbacks};
  const std::atomic<uint32_t> noiseRemoval = 0;
  Feed feed;
  std::array<uint8_t, Size* Size* 3 / 2> frame = {};
  int64_t videoTick = way.hasVideoTimer ? start : INT64_MAX, audioTick = way.hasAudioTimer ? start : INT64_MAX;
};

// A host that feeds another recorder with the packets that it gets in its callbacks, and the times that it is told.
class Relayed final : public SimulatedSink {
 public:
  Relayed(SimulatedSink& next, uint32_t sampleRate)
      : next(next), recorder(next, {.hasPackets = true, .sampleRate = sampleRate}) {}

  void PutVideo(const Packet& packet, const PacketInfo& info) override {
    recorder.Show(BytesOf(packet), info.hostTime);
  }
  void PutAudio(uint32_t, const Packet& packet, const PacketInfo& info) override {
    recorder.PlayPacket(BytesOf(packet), info.hostTime);
  }
  Output Finish() override {
    recorder.End();
    return next.Finish();
  }

 private:
  SimulatedSink& next;
  Fed recorder;
};

} // namespace orva::test
