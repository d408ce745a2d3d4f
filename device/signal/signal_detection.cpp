/*
 * Turns what the engine reports about an input into a video and audio format. A Reading comes from
 * a format known in advance, from the digital input, or from a television standard that is chosen,
 * current or searched for. VideoOf then turns field sizes into frame sizes, and DetectInputFormat
 * lays forced values over the result. A reading that lacks a size, a rate or a sample rate becomes
 * zeros, which stand for no signal. Only a query that is given a `wait` may set another standard
 * on the card.
 */
#include "device/signal/signal_detection.h"

#include "device/hardware/properties.h"
#include "include/orva/device.h"

#include <algorithm>
#include <cmath>

namespace orva::device {
namespace {

using Wait = std::function<void(std::chrono::milliseconds)>;

constexpr uint32_t UsualSampleRate = 48000;
constexpr std::chrono::milliseconds TimeToLock{500};

// A card reports these values. For an interlaced signal it reports the height of one field, and whether that is so can
// be seen from the size alone, unless `isInterlaced` says it.
struct Reading {
  Size size;
  double frameRate = 0;
  uint32_t sampleRate = 0;
  // Zero is an answer too: it says progressive and keeps VideoOf from judging by the size. Only an
  // empty value leaves the matter to its tables.
  std::optional<uint32_t> isInterlaced = {}; // The size is then that of a whole frame.
  bool IsValid() const { return size.IsSet() && frameRate >= 0.5 && sampleRate; }
};

uint32_t ChosenSampleRate(const SourceSettings& settings) {
  return settings.forcedAudio.sampleRate ? settings.forcedAudio.sampleRate : UsualSampleRate;
}

// The width is in the upper half: 0x07800438 gives 1920 by 1080.
Size SizeOfWord(uint32_t word) { return {word >> 16, word & 0xFFFF}; }

// With the flag set, the rate is multiplied by 1000/1001 and cut to three decimals: 60 becomes
// 59940.05, then 59940, then 59.94, and 24 becomes 23.976.
double DetectedRate(EngineHandle video) {
  const double rate = ReadProperty(video, property::DetectedRate);
  return ReadProperty(video, property::RateIsFractional) == 1 ? std::floor(rate * 1'000'000 / 1001) / 1000 : rate;
}

// ---- Sources without a signal to measure

bool IsGone(const Hardware& parts) {
  uint32_t locked = 1;
  LUMSDK_GET_SIGNAL_LOCK(parts.Main(), &locked);
  return !(locked & 1);
}

// A screen may change its size, or be there only after the creation. A card that the system has a driver for may get
// another signal.
VideoFormat ReportedFormat(const Hardware& parts, const SourceSettings& settings) {
  const Size size = SizeOfWord(parts.model.Is(ReportsChanges) ? ReadProperty(parts.video, property::DetectedSize) : 0);
  if (!size.IsSet()) return settings.reportedVideo;
  const uint32_t isInterlaced = ReadProperty(parts.video, property::SignalIsInterlaced) == 1;
  // The flag is 0 or 1 and serves as the shift: 540 lines of a field become 1080 of the frame,
  // while 1080 progressive lines stay. The rate is not halved and still counts fields.
  return {{size.width, size.height << isInterlaced}, isInterlaced, DetectedRate(parts.video)};
}

std::optional<VideoFormat> KnownFormat(const Hardware& parts, const SourceSettings& settings) {
  if (!parts.model.Is(FormatIsReported)) return FixedFormatOf(parts.model);
  const VideoFormat &forced = settings.forcedVideo, reported = ReportedFormat(parts, settings);
  if (!forced.size.IsSet() && forced.frameRate <= 0) return reported;
  // A forced size or rate makes the result progressive, so a reported rate that counts fields is
  // halved: 59.94 interlaced gives 29.97 frames.
  const double frames = reported.frameRate / (reported.interlaced ? 2 : 1);
  return VideoFormat{forced.size.IsSet() ? forced.size : reported.size, 0,
                     forced.frameRate > 0 ? forced.frameRate : frames};
}

// ---- Television standards

bool IsTelevision(const Model& model, const SourceSettings& settings) {
  return !model.Is(AlwaysDigital) && settings.videoInput <= 1;
}

uint32_t TelevisionWidth(const Hardware& parts, bool isSixtyHertz) {
  constexpr uint32_t Usual = 1, SquarePixels = 2;
  if (!parts.model.Is(WideTelevision)) return parts.model.Is(NarrowTelevision) ? 704 : 720;
  const uint32_t kind = ReadProperty(parts.video, property::TelevisionWidth);
  if (kind == SquarePixels) return isSixtyHertz ? 640 : 768;
  return kind == Usual ? 720 : 960;
}

Reading ReadingOfStandard(const Hardware& parts, const SourceSettings& settings, uint32_t standard) {
  const bool isSixty = IsSixtyHertz(standard);
  // The height is that of one field and `isInterlaced` stays empty, so VideoOf finds 720 by 288 in
  // its table and makes it 720 by 576 interlaced.
  Reading reading = {{TelevisionWidth(parts, isSixty), isSixty ? 240u : 288u},
                     isSixty ? 59.94 : 50,
                     parts.model.Is(TelevisionRateIsChosen) ? ChosenSampleRate(settings) : UsualSampleRate};
  const bool isChosen = settings.videoStandard != ORVA_STANDARD_AUTOMATIC;
  if (isChosen && (parts.model.Is(WideTelevision) || parts.model.Is(NarrowTelevision))) return reading;
  const VideoFormat& forced = settings.forcedVideo;
  if (forced.size.IsSet()) reading.size = {forced.size.width, forced.size.height / (forced.interlaced ? 2 : 1)};
  if (forced.frameRate > 0) reading.frameRate = forced.frameRate;
  return reading;
}

uint32_t CurrentStandard(const Hardware& parts) {
  uint32_t standard = 0;
  LUMSDK_GET_STANDARD(parts.video, &standard);
  return standard;
}

// A card without detection of its own is tried as it stands, then at the other rate. From 50 Hz
// without a lock it is set to 60, given 500 ms and asked again; if that fails too, it is set back
// to 50 and the result is empty.
Reading SearchStandard(const Hardware& parts, const SourceSettings& settings, const Wait& wait) {
  const bool detectsItself = parts.model.Is(DetectsStandardItself);
  for (int attempt = 0; attempt < (detectsItself ? 1 : 2); ++attempt) {
    if (attempt) wait(TimeToLock);
    uint32_t standard = 0;
    if (detectsItself) LUMSDK_AUTO_STANDARD_DETECTION(parts.video, &standard);
    const bool isLocked = detectsItself ? standard != 0 : IsSignalLocked(parts);
    if (!detectsItself) standard = CurrentStandard(parts);
    if (isLocked) return ReadingOfStandard(parts, settings, standard);
    LUMSDK_SET_STANDARD(parts.video, IsSixtyHertz(standard) ? ORVA_STANDARD_50_HZ : ORVA_STANDARD_60_HZ);
  }
  return {};
}

// ---- Digital inputs

Reading ReadDigital(EngineHandle video) {
  uint32_t locked = 0;
  LUMSDK_GET_SIGNAL_LOCK(video, &locked);
  if (!(locked & 1)) return {};
  const uint32_t size = ReadProperty(video, property::DetectedSize);
  return {SizeOfWord(size), DetectedRate(video), ReadProperty(video, property::DetectedSampleRate)};
}

// ---- From a reading to a format

constexpr Size fieldSizes[] = {{640, 240}, {640, 288}, {704, 240}, {704, 288},  {720, 240},  {720, 288},
                               {960, 240}, {960, 288}, {768, 288}, {1440, 540}, {1920, 540}, {3840, 540}};
constexpr Size doubledPixels[] = {{1440, 240}, {1440, 288}, {1920, 240}, {1920, 288}, {1280, 240},
                                  {1280, 288}, {1408, 240}, {1408, 288}, {1536, 288}};

// An explicit flag wins over the tables. Without it 1920 by 540 becomes 1920 by 1080 interlaced,
// 1440 by 240 becomes 720 by 240 progressive, and 1280 by 720 passes as it is. The rate is not
// altered, so for interlaced video it counts fields.
VideoFormat VideoOf(const Reading& reading) {
  const Size size = reading.size;
  if (reading.isInterlaced) return {size, *reading.isInterlaced, reading.frameRate};
  if (std::ranges::count(fieldSizes, size)) return {{size.width, size.height * 2}, 1, reading.frameRate};
  if (std::ranges::count(doubledPixels, size)) return {{size.width / 2, size.height}, 0, reading.frameRate};
  return {size, 0, reading.frameRate};
}

// `wait` is null when the card has to stay as it is set.
Reading Read(const Hardware& parts, const SourceSettings& settings, const Wait& wait) {
  Reading reading;
  const bool canGo = parts.model.Is(MachineSources) && !parts.model.Is(KeepsItsFormat);
  if (canGo && IsGone(parts)) return {}; // Asking for the signal also measures it.
  if (const auto known = KnownFormat(parts, settings)) {
    // `interlaced` fills the optional even when it is 0, so a known progressive format of 720 by
    // 240 is not doubled.
    reading = {known->size, known->frameRate, ChosenSampleRate(settings), known->interlaced};
  } else if (!IsTelevision(parts.model, settings)) {
    reading = ReadDigital(parts.video);
  } else if (settings.videoStandard != ORVA_STANDARD_AUTOMATIC) {
    reading = ReadingOfStandard(parts, settings, settings.videoStandard);
  } else {
    // Without `wait` the current standard is taken without a test for a lock, so this path can
    // give a format even when nothing comes in.
    reading = wait ? SearchStandard(parts, settings, wait) : ReadingOfStandard(parts, settings, CurrentStandard(parts));
  }
  // With a sound card the input's own sample rate doesn't matter. Replacing it before the validity
  // check lets a signal without sound pass.
  if (input::IsSoundCard(settings.audioInput)) reading.sampleRate = ChosenSampleRate(settings);
  return reading.IsValid() ? reading : Reading{};
}

PcmFormat AudioOf(const Hardware& parts, const SourceSettings& settings, uint32_t sampleRate) {
  return ChooseAudioFormat(parts.model, settings.forcedAudio, input::IsSoundCard(settings.audioInput), sampleRate);
}

// The fields of interlaced Ultra HD have the size of a progressive format, so the size alone doesn't show it.
bool IsInterlacedUltraHd(const Hardware& parts, Size size) {
  return size == Size{3840, 1080} && ReadProperty(parts.video, property::SignalIsInterlaced) == 1 &&
         ReadProperty(parts.video, property::SignalIsUltraHd) >= 1;
}

} // namespace

DetectedFormat DetectInputFormat(const Hardware& parts, const SourceSettings& settings, const Wait& wait) {
  Reading reading = Read(parts, settings, wait);
  VideoFormat video = VideoOf(reading);
  if (IsInterlacedUltraHd(parts, video.size)) video = {{3840, 2160}, 1, video.frameRate};
  // Read takes a known format before it considers the chosen standard, so the standard fixes the
  // format only when none was known.
  bool isFixed =
      parts.model.Is(KeepsItsFormat) || (!KnownFormat(parts, settings) && IsTelevision(parts.model, settings) &&
                                         settings.videoStandard != ORVA_STANDARD_AUTOMATIC);

  const VideoFormat& forced = settings.forcedVideo;
  if (parts.model.Is(FormatCanBeForced) && forced.size.IsSet()) {
    isFixed = true;
    // What is not forced stays as measured. With size, rate and sample rate all forced, the
    // reading is valid even without a signal, hence `isFixed`. With only a size forced and nothing
    // measured, the rate stays 0 and the format comes back empty.
    reading.size = forced.size;
    if (forced.frameRate > 0) reading.frameRate = forced.frameRate;
    if (settings.forcedAudio.sampleRate) reading.sampleRate = settings.forcedAudio.sampleRate;
    if (!reading.IsValid()) return {{}, isFixed};
    video = {forced.size, forced.interlaced, reading.frameRate};
  }
  return {{video, AudioOf(parts, settings, reading.sampleRate)}, isFixed};
}

SignalFormat GetInputFormat(const Hardware& parts, const SourceSettings& settings) {
  const Reading reading = Read(parts, settings, nullptr);
  return {VideoOf(reading), AudioOf(parts, settings, reading.sampleRate)};
}

VideoFormat AskedFormat(const Hardware& parts, const SourceSettings& settings) {
  const bool hasOwn = parts.model.Is(FormatIsReported) && !settings.isVideoAskedFor;
  return hasOwn ? ReportedFormat(parts, settings) : settings.forcedVideo;
}

bool IsSignalLocked(const Hardware& parts) {
  if (parts.model.Is(AlwaysLocked)) return true;
  // These models are asked through Main(), where a value that the call leaves alone counts as
  // locked; for the others below it counts as not locked.
  if (parts.model.Is(MachineSources)) return !IsGone(parts);
  uint32_t locked = 0;
  LUMSDK_GET_SIGNAL_LOCK(parts.video, &locked);
  return locked & 1;
}

PcmFormat ToldAudio(const Hardware& parts, const PcmFormat& audio) { return parts.HasAudio() ? audio : PcmFormat{}; }

double GetEffectiveFrameRate(const Hardware& parts, const VideoFormat& format) {
  // Only progressive video is halved: 60 frames become 30 when the card halves at that pixel rate,
  // while an interlaced format keeps its rate.
  return !format.interlaced && parts.HalvesFrameRate(format.PixelRate()) ? format.frameRate / 2 : format.frameRate;
}

} // namespace orva::device
