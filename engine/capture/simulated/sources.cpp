#include "engine/capture/simulated/sources.h"

#include "engine/codecs/codec.h"

#include <cstring>
#include <span>

namespace orva::simulated {
namespace {

using namespace std::chrono_literals;

constexpr auto IdlePause = 1ms;
// A consumer that is late gets what came in this time afterwards, as from the buffers of a card.
constexpr double BufferedFrameSeconds = 0.5, BufferedAudioSeconds = 5;

SampleGrid GridOf(double rate, double bufferedSeconds) { return {rate, uint64_t(std::ceil(rate * bufferedSeconds))}; }

// At full speed the raw frames lead and the other outputs keep step.
bool Follow(Card& card, SampleGrid& grid, StopSignal& stop, SampleGrid::Slot* slot) {
  if (!card.Now().isAtFullSpeed) return grid.Wait(stop, slot);
  const bool isBehind = grid.NextTime() < card.frameTime;
  if (isBehind)
    *slot = grid.Take();
  else
    stop.Sleep(IdlePause);
  return isBehind;
}

VideoPattern::Layout LayoutOf(const FrameFormat& format, const Card::State& state) {
  const bool hasLines =
      format.colorSpace == color::Yuy2 && format.height != state.signal.height && format.height > state.ancillaryLines;
  return {format, state.signal.isInterlaced, state.hasStackedFields, hasLines ? state.ancillaryLines : 0,
          state.controls};
}

class VideoSource : public SampleSource {
 public:
  VideoSource(std::shared_ptr<Card> card, const FrameFormat& format, bool isOfEncoder)
      : card(std::move(card)), format(format), isOfEncoder(isOfEncoder) {
    this->card->frameTime = 0;
  }

  bool Read(StopSignal& stop, CapturedSample* sample) override {
    const bool isAtFullSpeed = card->Now().isAtFullSpeed;
    SampleGrid::Slot slot;
    if (!isAtFullSpeed && !grid.Wait(stop, &slot)) return false;
    const Card::State state = card->Now();
    const bool isMine = isOfEncoder || !card->encoderPreviews;
    if (!isMine || !state.signal.isOn || !card->CountFrame(slot.lostBefore)) {
      if (isAtFullSpeed) stop.Sleep(IdlePause);
      return false;
    }
    if (isAtFullSpeed) slot = grid.Take();
    card->frameTime = grid.NextTime();
    number += slot.lostBefore;
    *sample = {slot.time, buffers.Next(DeliveredBytes(format)), uint32_t(DeliveredBytes(format))};
    pattern.Draw(LayoutOf(format, state), number++, slot.time, sample->data);
    return true;
  }
  void Close() override { card.reset(); }

 private:
  std::shared_ptr<Card> card;
  const FrameFormat format;
  const bool isOfEncoder;
  SampleGrid grid = GridOf(format.frameRate, BufferedFrameSeconds);
  VideoPattern pattern;
  SampleBuffers buffers;
  uint64_t number = 0;
};

class ToneSource : public SampleSource {
 public:
  ToneSource(std::shared_ptr<Card> card, const PcmFormat& format) : card(std::move(card)), format(format) {}

  bool Read(StopSignal& stop, CapturedSample* sample) override {
    SampleGrid::Slot slot;
    if (!Follow(*card, grid, stop, &slot)) return false;
    if (const Signal signal = card->Now().signal; !signal.isOn || !signal.sampleRate) return false;
    const uint32_t bytes = blockFrames * format.FrameBytes();
    *sample = {slot.time, buffers.Next(bytes), bytes};
    tone.Copy(slot.number * blockFrames, blockFrames, sample->data);
    return true;
  }
  void Close() override { card.reset(); }

 private:
  static constexpr uint32_t BlocksPerSecond = 50;
  std::shared_ptr<Card> card;
  const PcmFormat format;
  const uint32_t blockFrames = format.sampleRate / BlocksPerSecond;
  const TonePattern tone{format};
  SampleGrid grid = GridOf(double(format.sampleRate) / blockFrames, BufferedAudioSeconds);
  SampleBuffers buffers;
};

// ---- The on-board encoder

namespace compression {
constexpr uint32_t Gop = 0, Quality = 1, KeyFrame = 2, Mode = 3, BitRate = 4, Size = 8, Skip = 9, Rate = 13;
}
namespace custom { // the first three are those of cards without compression properties
constexpr uint32_t BitRate = 403, Gop = 405, Mode = 407, Profile = 412, Aspect = 413, Level = 414, NoCabac = 415;
constexpr uint32_t Crop = 423;
} // namespace custom

// Sizes and shapes come as x << 12 | y.
std::pair<uint32_t, uint32_t> Unpack(uint32_t word) { return {word >> 12, word & 0xFFF}; }

double EncodedRate(const FrameFormat& format, const PropertyStore& requests) {
  if (const uint32_t skip = requests.Number(compression::Skip)) return format.frameRate / (skip + 1.0);
  const uint32_t rate = requests.Number(compression::Rate);
  return rate ? std::min<double>(rate, format.frameRate) : format.frameRate;
}

VideoEncoderSettings SettingsOf(const FrameFormat& format, const EncoderControls::Requests& requests) {
  constexpr uint32_t UsualGop = 30, UsualQuality = 8000, HighProfile = 2;
  constexpr uint32_t NumberedShapes[] = {0, 4 << 12 | 3, 16 << 12 | 9};
  const auto& [asked, own, revision] = requests;
  VideoEncoderSettings settings;
  settings.colorSpace = format.colorSpace;
  std::tie(settings.width, settings.height) = Unpack(asked.Number(compression::Size));
  if (!settings.width || !settings.height || settings.width > format.width || settings.height > format.height) {
    settings.width = format.width;
    settings.height = format.height;
  }
  settings.width &= ~1u;
  settings.height &= ~1u;
  settings.frameRate = EncodedRate(format, asked);
  settings.gop = asked.Number(compression::Gop, own.Number(custom::Gop, UsualGop));
  settings.mode = asked.Number(compression::Mode, own.Number(custom::Mode));
  settings.bitRate = asked.Number(compression::BitRate, own.Number(custom::BitRate));
  settings.quality = asked.Number(compression::Quality, UsualQuality);
  const uint32_t profile = own.Number(custom::Profile), shape = own.Number(custom::Aspect);
  settings.profile = profile ? profile - 1 : HighProfile;
  settings.level = own.Number(custom::Level);
  settings.entropy = !own.Number(custom::NoCabac, 1);
  std::tie(settings.aspectX, settings.aspectY) =
      Unpack(shape < std::size(NumberedShapes) ? NumberedShapes[shape] : shape);
  return settings;
}

Rect Inside(Rect crop, const FrameFormat& format) {
  crop.x = std::min(crop.x, format.width - 1);
  crop.y = std::min(crop.y, format.height - 1);
  return {crop.x, crop.y, std::min(crop.width, format.width - crop.x), std::min(crop.height, format.height - crop.y)};
}

class EncodedSource : public SampleSource {
 public:
  EncodedSource(std::shared_ptr<Card> card, const FrameFormat& format, std::shared_ptr<EncoderControls> controls,
                bool isInPieces)
      : card(std::move(card)), format(format), controls(std::move(controls)), isInPieces(isInPieces) {}

  bool Read(StopSignal& stop, CapturedSample* sample) override {
    constexpr size_t PieceBytes = 512;
    if (unsent.empty() && !EncodeNext(stop)) return false;
    const size_t length = isInPieces ? std::min(unsent.size(), PieceBytes) : unsent.size();
    *sample = {time, unsent.data(), uint32_t(length), isKeyFrame && !isInPieces};
    unsent = unsent.subspan(length);
    return true;
  }
  void Close() override {
    encoder.reset();
    card.reset();
  }

 private:
  bool EncodeNext(StopSignal& stop) {
    SampleGrid::Slot slot;
    if (!Follow(*card, grid, stop, &slot)) return false;
    const Card::State state = card->Now();
    if (controls->Update(&requests)) OpenEncoder();
    if (!state.signal.isOn || !encoder || !IsKept(slot.number)) return false;
    pixels.resize(DeliveredBytes(format));
    pattern.Draw({format, false, false, 0, state.controls}, slot.number, slot.time, pixels.data());
    FrameView frame = PackedFrame{format.colorSpace, format.width, format.height, pixels.data()}.Planes();
    if (!crop.IsEmpty()) frame = PartOf(frame, OnChromaGrid(format.colorSpace, Inside(crop, format)));
    Packet encoded;
    time = slot.time;
    if (!encoder->EncodeVideo(frame, controls->TakeKeyFrameRequest(), uint64_t(SecondsToTicks(time)), &encoded))
      return false;
    if (encoded.length) Keep(encoded);
    return encoded.length;
  }

  void OpenEncoder() {
    const VideoEncoderSettings settings = SettingsOf(format, requests);
    keptShare = settings.frameRate / format.frameRate;
    requests.custom.Get(custom::Crop, &crop, sizeof crop);
    encoder = std::dynamic_pointer_cast<EncodesVideo>(MakeVideoEncoder(AV_CODEC_ID_H264, Vendor::Software));
    if (!encoder->SetEncoderSettings(settings)) encoder.reset();
  }

  bool IsKept(uint64_t number) const {
    constexpr double Rounding = 1e-6;
    const auto keptUpTo = [&](double last) { return std::floor(last * keptShare + Rounding); };
    return keptUpTo(double(number)) > keptUpTo(double(number) - 1);
  }

  void Keep(const Packet& encoded) {
    constexpr uint8_t OnlyIntraSlices = 0x10, PredictedSlices = 0x30;
    isKeyFrame = encoded.keyFrame;
    const uint8_t delimiter[] = {0, 0, 0, 1, 9, isKeyFrame ? OnlyIntraSlices : PredictedSlices};
    const size_t lead = isInPieces ? sizeof delimiter : 0;
    unsent = {buffers.Next(lead + encoded.length), lead + encoded.length};
    std::memcpy(unsent.data(), delimiter, lead);
    std::memcpy(unsent.data() + lead, encoded.data, encoded.length);
  }

  std::shared_ptr<Card> card;
  const FrameFormat format;
  const std::shared_ptr<EncoderControls> controls;
  const bool isInPieces;
  SampleGrid grid = GridOf(format.frameRate, BufferedFrameSeconds);
  EncoderControls::Requests requests;
  std::shared_ptr<EncodesVideo> encoder;
  double keptShare = 1;
  Rect crop = {};
  VideoPattern pattern;
  std::vector<uint8_t> pixels;
  SampleBuffers buffers;
  std::span<uint8_t> unsent; // of the last frame, whose time and kind follow
  double time = 0;
  bool isKeyFrame = false;
};

} // namespace

bool EncoderControls::GetCompression(uint32_t property, uint32_t* value) {
  std::lock_guard guard(lock);
  *value = requests.compression.Number(property);
  return true;
}

bool EncoderControls::SetCompression(uint32_t property, uint32_t value) {
  if (property == compression::KeyFrame) return wantsKeyFrame = true;
  std::lock_guard guard(lock);
  requests.revision += requests.compression.Number(property, ~value) != value;
  requests.compression.SetNumber(property, value);
  return true;
}

bool EncoderControls::GetProperty(uint32_t id, void* buffer, uint32_t bytes) {
  std::lock_guard guard(lock);
  return requests.custom.Get(id, buffer, bytes);
}

bool EncoderControls::SetProperty(uint32_t id, const void* buffer, uint32_t bytes) {
  if (id < custom::BitRate || id > custom::Crop) return false;
  std::lock_guard guard(lock);
  ++requests.revision;
  return requests.custom.Set(id, buffer, bytes);
}

bool EncoderControls::Update(Requests* known) {
  std::lock_guard guard(lock);
  if (known->revision == requests.revision) return false;
  *known = requests;
  return true;
}

std::shared_ptr<SampleSource> CreateVideoSource(std::shared_ptr<Card> card, const FrameFormat& format,
                                                bool isOfEncoder) {
  return std::make_shared<VideoSource>(std::move(card), format, isOfEncoder);
}

std::shared_ptr<SampleSource> CreateToneSource(std::shared_ptr<Card> card, const PcmFormat& format) {
  return std::make_shared<ToneSource>(std::move(card), format);
}

std::shared_ptr<SampleSource> CreateEncodedSource(std::shared_ptr<Card> card, const FrameFormat& format,
                                                  std::shared_ptr<EncoderControls> controls, bool isInPieces) {
  return std::make_shared<EncodedSource>(std::move(card), format, std::move(controls), isInPieces);
}

} // namespace orva::simulated
