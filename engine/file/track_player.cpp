#include "engine/file/track_player.h"

#include "companions/log.h"
#include "engine/stream_times.h"

#include <cmath>
#include <utility>

namespace orva::source {

TrackPlayer::TrackPlayer(const TrackSetup& setup, StreamKind kind)
    : setup(setup),
      tolerance(setup.file->TimeTolerance()),
      track(setup.clock.AddTrack(/*showsStart=*/kind == StreamKind::Video)),
      kind(kind),
      reader(setup.file, kind,
             {.isInterrupted = [this] { return IsOver(); },
              .waitForMore = [this] { return this->setup.clock.WaitAtLiveEdge(track, pass.number); }}) {}

void TrackPlayer::Run() {
  while (const std::optional<PlayClock::Pass> next = setup.clock.WaitForPassAfter(pass.number)) {
    pass = *next;
    end.reset();
    try {
      PlayPass();
    } catch (const std::exception& error) {
      CompanionLog("File source: %s", error.what());
    }
    setup.clock.WaitAtEnd(track, pass.number, end.value_or(0));
  }
}

void TrackPlayer::BeginDecoding(Decoder& decoder, int64_t time) {
  if (pass.start > 0)
    reader.Seek(time);
  else
    reader.Rewind();
  decoder.Flush();
  nearestStart = NoTime;
  end.reset();
  shift = 0;
}

// The pass before may have been on its way to a later start, and have left out the frame that is wanted now.
bool TrackPlayer::ContinueDecoding() {
  return !shift && nearestStart <= pass.start + tolerance && reader.IsKeyFrameBehind(pass.start);
}

// After a seek only one frame is shown of all that lead to the new position. Of the others the decoder needs those
// that later ones refer to.
bool TrackPlayer::TakeIfNeeded(const SourcePacket& frame) {
  if (kind != StreamKind::Video) return true;
  // An edit list hides it. But while libavcodec skips frames behind an open GOP, it loses those that it still holds
  // back.
  if (frame.libav->flags & AV_PKT_FLAG_DISCARD) return true;
  const int64_t time = frame.Pts();
  if (time > pass.start + tolerance) return true;
  const bool isNearest = nearestStart == NoTime || time >= nearestStart;
  if (isNearest) nearestStart = time;
  return isNearest;
}

std::optional<int64_t> TrackPlayer::DecodeNext(Decoder& decoder) {
  const auto prepare = [&](const SourcePacket& packet) { decoder.SkipUnlessReferred(!TakeIfNeeded(packet)); };
  if (!decoder.IsOpen() || !reader.Decode(decoder, prepare)) return std::nullopt;
  const int64_t time = KeepContinuous(decoder.Time());
  end = time + std::clamp<int64_t>(decoder.Duration(), 0, 10 * TicksPerSecond);
  return time;
}

// Damage and joined transport streams make timestamps jump: back, or far past the end. Playback just goes on there.
int64_t TrackPlayer::KeepContinuous(int64_t stamped) {
  constexpr int64_t LongestStep = 10 * TicksPerSecond, FarthestBack = TicksPerSecond / 2;
  stamped = std::clamp(stamped, -FarthestTime, FarthestTime);
  const int64_t time = stamped + shift, expected = end.value_or(pass.start);
  const bool jumpsBack = end && time < expected - FarthestBack;
  const bool jumpsOut = time > expected + LongestStep && !setup.file->IsGrowing() && time > setup.file->Duration();
  if (jumpsBack || jumpsOut) shift = expected - stamped;
  return stamped + shift;
}

void TrackPlayer::Deliver(int64_t time, std::span<uint8_t> bytes, uint32_t flags) const {
  if (setup.callback) setup.callback(TicksToSeconds(time), bytes.data(), uint32_t(bytes.size()), flags, setup.context);
}

namespace {

class VideoPlayer : public TrackPlayer {
 public:
  VideoPlayer(const TrackSetup& setup, Vendor vendor, VideoDecoder::Threads threads, bool isStereo)
      : TrackPlayer(setup, StreamKind::Video), vendor(vendor), threads(threads), isStereo(isStereo) {
    if (setup.shape.isTransposed) decoder.ExpectQuarterTurn();
  }

 private:
  void PlayPass() override {
    if (!decoder.IsOpen()) decoder.Open(*setup.file->Video(), vendor, threads);
    // This is how a slider that is dragged forward gets from frame to frame.
    const bool goesOn = earlierTime && *earlierTime <= pass.start + tolerance && ContinueDecoding();
    std::optional<int64_t> time = goesOn ? DecodeUntilStart() : SeekStart();
    // Two frames may have the same time. A host that steps through the file sees one after the other.
    const bool isSecond = time == earlierTime && !isEarlierShown;
    bool isAtStart = time && *time <= pass.start + tolerance && !isSecond;
    if (earlierTime && !isAtStart && !IsOver()) Present(*earlier, {.time = *earlierTime, .isAtStart = true});
    bool isFirst = !earlierTime && !isAtStart;
    for (; time; time = DecodeNext(decoder), isAtStart = isFirst = false) {
      Keep(*time);
      const int64_t rounding = isAtStart ? 0 : tolerance;
      Present(decoder.Frame(), {.time = *time, .rounding = rounding, .isAtStart = isAtStart, .isFirst = isFirst});
    }
  }

  // Which frame is visible at the start is only known once the one after it has been decoded.
  std::optional<int64_t> DecodeUntilStart() {
    std::optional<int64_t> time;
    while ((time = DecodeNext(decoder)) && *time < pass.start - tolerance) Keep(*time);
    return time;
  }

  // Where a stream is refreshed in parts and not by key frames, it takes frames from further back to complete a
  // picture.
  std::optional<int64_t> SeekStart() {
    for (int64_t lead = 0;; lead = 2 * lead + TicksPerSecond) {
      BeginDecoding(decoder, pass.start + tolerance - lead);
      earlierTime.reset();
      const std::optional<int64_t> time = DecodeUntilStart();
      const bool isFound = earlierTime || (time && *time <= pass.start + tolerance);
      if (isFound || lead >= pass.start || IsOver()) return time;
    }
  }

  void Keep(int64_t time) {
    av_frame_unref(earlier.get());
    if (av_frame_ref(earlier.get(), &decoder.Frame()) < 0) throw std::bad_alloc();
    earlierTime = time;
    isEarlierShown = false;
  }

  // The frame has been kept.
  void Present(const AVFrame& frame, const PlayClock::Item& item) {
    if (!WaitUntilDue(item)) return;
    isEarlierShown = true;
    if (!isStereo) return Show(frame, item.time, Eye::Both, setup.fileIndex);
    Show(frame, item.time, Eye::Left, 0);
    Show(frame, item.time, Eye::Right, 1);
  }

  // The frame is converted only now: an unused conversion would overwrite the buffer that the library still holds.
  void Show(const AVFrame& frame, int64_t time, Eye eye, uint32_t flags) {
    const FrameFormat &stored = setup.file->Description().video, shown = setup.shape.Upright(stored);
    std::span<uint8_t> pixels = decoder.Yv12(frame, stored.width, stored.height, eye);
    if (pixels.empty()) return;
    if (setup.shape.IsTurned()) {
      uint8_t* const upright = turned.Next(pixels.size());
      setup.shape.Turn(pixels.data(), stored.width, stored.height, upright);
      pixels = {upright, pixels.size()};
    }
    Deliver(time, pixels, flags);
    setup.presenter.Show(shown.width, shown.height, pixels.data(), eye);
  }

  const Vendor vendor;
  const VideoDecoder::Threads threads;
  const bool isStereo;
  VideoDecoder decoder;
  SampleBuffers turned;
  const FramePointer earlier = Own(av_frame_alloc()); // the last one that was decoded, but for the current one
  std::optional<int64_t> earlierTime;
  bool isEarlierShown = false;
};

class AudioPlayer : public TrackPlayer {
 public:
  explicit AudioPlayer(const TrackSetup& setup) : TrackPlayer(setup, StreamKind::Audio) {}

 private:
  static constexpr int64_t PlaybackDelay = int64_t(sound::PlaybackDelay * TicksPerSecond);

  void PlayPass() override {
    constexpr int64_t PreRoll = TicksPerSecond / 5; // a decoder needs earlier packets to produce the first one right
    if (!decoder.IsOpen()) decoder.Open(*setup.file->Audio());
    setup.presenter.audio->Restart(); // what is left of the pass before would delay all that follows
    bool isFirst = true;
    BeginDecoding(decoder, pass.start - PreRoll);
    while (const std::optional<int64_t> time = DecodeNext(decoder)) {
      if (*time + decoder.Duration() <= pass.start) continue;
      if (std::exchange(isFirst, false)) PrepareDevice();
      PlayBlock(*time);
    }
  }

  // The clock of the pass begins only after this. A paused file opens no sound card.
  void PrepareDevice() {
    if (!setup.clock.WaitUntilRunning(pass.number)) return;
    if (const PcmFormat heard = HeardFormat(); heard.sampleRate) setup.presenter.audio->Prepare(heard);
  }

  // The block is cut to the sample at the start of the pass and at the stop of the range. The rest follows if the range
  // is lifted.
  void PlayBlock(int64_t blockTime) {
    const int64_t blockEnd = blockTime + decoder.Duration();
    std::span<uint8_t> pcm;
    const auto offsetOf = [&](int64_t time) {
      if (time >= blockEnd) return pcm.size();
      return std::min(size_t(av_rescale(time - blockTime, format.sampleRate, TicksPerSecond)) * format.FrameBytes(),
                      pcm.size());
    };
    for (int64_t time = std::max(blockTime, pass.start); time < blockEnd;) {
      const int64_t delay = int64_t(setup.presenter.audio->DeviceDelay() * TicksPerSecond);
      const std::optional<int64_t> stop = WaitUntilDue({.time = time, .lead = PlaybackDelay, .soundDelay = delay});
      if (!stop) return;
      if (pcm.empty()) pcm = decoder.Pcm(format);
      const size_t from = offsetOf(time), to = offsetOf(*stop);
      if (from < to) Play(time, pcm.subspan(from, to - from));
      time = *stop;
    }
  }

  void Play(int64_t time, std::span<uint8_t> pcm) {
    Deliver(time, pcm, setup.fileIndex);
    if (const PcmFormat heard = HeardFormat(); heard.sampleRate)
      setup.presenter.audio->Play(heard, pcm.data(), pcm.size());
  }

  // The sample rate is 0 while the file plays too slowly or too fast to be heard.
  PcmFormat HeardFormat() const {
    constexpr double SlowestHeard = 0.5;
    const double rate = setup.clock.Rate();
    const bool isHeard = rate >= SlowestHeard && rate <= PlayClock::FastestHeard;
    return {format.channels, format.bitsPerSample, isHeard ? uint32_t(std::lround(format.sampleRate * rate)) : 0};
  }

  const PcmFormat format = setup.file->Description().audio;
  AudioDecoder decoder;
};

} // namespace

std::unique_ptr<TrackPlayer> MakeVideoPlayer(const TrackSetup& setup, Vendor vendor, VideoDecoder::Threads threads,
                                             bool isStereo) {
  return std::make_unique<VideoPlayer>(setup, vendor, threads, isStereo);
}

std::unique_ptr<TrackPlayer> MakeAudioPlayer(const TrackSetup& setup) { return std::make_unique<AudioPlayer>(setup); }

} // namespace orva::source
