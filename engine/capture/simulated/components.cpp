#include "engine/capture/simulated/components.h"

#include "engine/capture/simulated/sources.h"

namespace orva::simulated {
namespace {

// This class has the calls that every component of a card hands on to it.
template <class Base>
class CardPart : public Base, public SignalLock, public InputSelector, public CustomProperties {
 public:
  CardPart(std::shared_ptr<Card> card, Card::Part part, const CapturePin& pin)
      : Base(pin), card(std::move(card)), part(part) {}

  bool Open() override { return card->Has(part); }
  bool HasSignal() override { return card->Now().signal.isOn; }
  uint32_t Input() override { return card->Input(part); }
  bool SelectInput(uint32_t input) override { return card->SelectInput(part, input); }
  bool GetProperty(uint32_t id, void* buffer, uint32_t bytes) override {
    return card->GetProperty(part, id, buffer, bytes);
  }
  bool SetProperty(uint32_t id, const void* buffer, uint32_t bytes) override {
    return card->SetProperty(part, id, buffer, bytes);
  }

 protected:
  const std::shared_ptr<Card> card;
  const Card::Part part;
};

class CardAudio : public CardPart<AudioCapture> {
 public:
  CardAudio(std::shared_ptr<Card> card, const CapturePin& pin) : CardPart(std::move(card), Card::Audio, pin) {}

  bool Open() override {
    FollowSignal();
    return CardPart::Open();
  }
  void FollowSignal() {
    SetAudioFormat({UsualAudio.channels, UsualAudio.bitsPerSample, card->Now().signal.sampleRate});
  }

 private:
  std::shared_ptr<SampleSource> CreateSource(const PcmFormat& format) override {
    return CreateToneSource(card, format);
  }
};

class CardFrames : public CardPart<VideoCapture>, public AnalogStandards {
 public:
  using CardPart::CardPart;

  bool Open() override { return CardPart::Open() && SetFormat(OutputFormats().front()); }
  bool SetVideoFormat(const FrameFormat& wanted) override { return card->Has(part) && SetFormat(wanted); }

  uint32_t Standard() override { return card->Standard(); }
  void SetStandard(uint32_t mask) override { card->SetStandard(mask); }
  uint32_t DetectStandard() override { return card->DetectStandard(); }

  // The five picture adjustments change the frame; the controls of a camera are only kept.
  bool GetControl(ControlGroup group, uint32_t property, uint32_t* value, uint32_t* flag) override {
    if (group == ControlGroup::Compression) return false;
    if (IsPictureValue(group, property)) return card->Now().controls.Get(property, value);
    std::lock_guard guard(lock);
    const auto found = cameraControls.find({group, property});
    const KeptControl kept = found == cameraControls.end() ? KeptControl{} : found->second;
    *value = kept.value;
    if (flag) *flag = kept.flag;
    return true;
  }
  bool SetControl(ControlGroup group, uint32_t property, uint32_t value, uint32_t flag) override {
    if (group == ControlGroup::Compression) return false;
    if (IsPictureValue(group, property)) return card->SetControl(property, value);
    std::lock_guard guard(lock);
    cameraControls[{group, property}] = {flag ? value & ~AutomaticControl : value, flag};
    return true;
  }
  bool GetControlRange(ControlGroup, uint32_t, uint32_t* low, uint32_t* high, uint32_t* standard) override {
    return PictureControls::GetRange(PictureControls::Brightness, low, high, standard);
  }

 protected:
  std::vector<FrameFormat> OutputFormats() override {
    const Signal signal = card->Now().signal;
    std::vector<FrameFormat> formats;
    for (const uint32_t colorSpace : {color::Yuy2, color::Yv12, color::Nv12, color::Mjpg})
      formats.push_back({colorSpace, signal.width, signal.height, signal.FrameRate()});
    return formats;
  }
  std::shared_ptr<SampleSource> CreateSource(const FrameFormat& format) override {
    return CreateVideoSource(card, format, part == Card::Encoder);
  }

 private:
  struct KeptControl {
    uint32_t value = PictureControls::Neutral, flag = 0;
  };
  static bool IsPictureValue(ControlGroup group, uint32_t property) {
    return group == ControlGroup::ProcAmp && property < PictureControls::Count;
  }

  std::mutex lock; // guards the controls
  std::map<std::pair<ControlGroup, uint32_t>, KeptControl> cameraControls;
};

// This component sends raw frames with H.264 of the same size and rate beside them.
class EncodingFrames : public CardFrames {
 public:
  EncodingFrames(std::shared_ptr<Card> card, Card::Part part, const CapturePin& videoPin, const CapturePin& streamPin)
      : CardFrames(std::move(card), part, videoPin), stream("orva-on-board", streamPin) {}

  bool Run() override {
    if (!CardFrames::Run()) return false;
    stream.Run([this] { return MakeStreamFeed(); });
    return true;
  }
  void Stop() override {
    stream.Stop();
    CardFrames::Stop();
  }
  void Close() override {
    stream.Close();
    CardFrames::Close();
  }

  bool SetVideoFormat(const FrameFormat& wanted) override {
    const bool isCompressed = wanted.colorSpace == color::H264 || wanted.colorSpace == color::X264;
    const FrameFormat raw = {color::Yv12, wanted.width & ~1u, wanted.height & ~1u, wanted.frameRate};
    if (!CardFrames::SetVideoFormat(isCompressed ? raw : wanted)) return false;
    stream.Restart([this] { return MakeStreamFeed(); });
    return true;
  }

  bool GetControl(ControlGroup group, uint32_t property, uint32_t* value, uint32_t* flag) override {
    if (group == ControlGroup::Compression) return controls->GetCompression(property, value);
    return CardFrames::GetControl(group, property, value, flag);
  }
  bool SetControl(ControlGroup group, uint32_t property, uint32_t value, uint32_t flag) override {
    if (group == ControlGroup::Compression) return controls->SetCompression(property, value);
    return CardFrames::SetControl(group, property, value, flag);
  }
  bool GetProperty(uint32_t id, void* buffer, uint32_t bytes) override {
    return controls->GetProperty(id, buffer, bytes) || CardFrames::GetProperty(id, buffer, bytes);
  }
  bool SetProperty(uint32_t id, const void* buffer, uint32_t bytes) override {
    return controls->SetProperty(id, buffer, bytes) || CardFrames::SetProperty(id, buffer, bytes);
  }

 private:
  CaptureOutput::Feed MakeStreamFeed() { return {CreateEncodedSource(card, Format(), controls, part == Card::Video)}; }

  const std::shared_ptr<EncoderControls> controls = std::make_shared<EncoderControls>();
  CaptureOutput stream;
};

class CardEncoder : public EncodingFrames {
 public:
  CardEncoder(std::shared_ptr<Card> card, const CaptureRecord& record)
      : EncodingFrames(std::move(card), Card::Encoder, record.pins[1], record.pins[0]),
        hasPreview(record.pins[1].callback != nullptr) {
    this->card->encoderPreviews += hasPreview;
  }
  ~CardEncoder() override { card->encoderPreviews -= hasPreview; }

 private:
  const bool hasPreview;
};

// This component sends video, audio and H.264. The audio has no format call: it is as the signal has it.
class ThreeOutputCard : public EncodingFrames, public PlaysAudio {
 public:
  ThreeOutputCard(const std::shared_ptr<Card>& card, const CaptureRecord& record)
      : EncodingFrames(card, Card::Video, record.pins[0], record.pins[2]), audio(card, record.pins[1]) {}

  bool Run() override {
    audio.FollowSignal();
    return EncodingFrames::Run() && audio.Run();
  }
  void Stop() override {
    audio.Stop();
    EncodingFrames::Stop();
  }
  void Close() override {
    audio.Close();
    EncodingFrames::Close();
  }
  AudioOutput* AudioOutputOf(uint32_t stream) override { return audio.AudioOutputOf(stream); }

 private:
  CardAudio audio;
};

} // namespace

std::shared_ptr<Component> CreateCardPart(const CaptureName& name, uint32_t index, const CaptureRecord& record) {
  const auto card = Card::Find(Kind::Card, name.device, index);
  if (!card) return nullptr;
  if (name.part == CaptureName::CardAudio) return std::make_shared<CardAudio>(card, record.pins[0]);
  if (name.part == CaptureName::CardEncoder) return std::make_shared<CardEncoder>(card, record);
  if (record.pins[2].callback) return std::make_shared<ThreeOutputCard>(card, record);
  return std::make_shared<CardFrames>(card, Card::Video, record.pins[0]);
}

std::shared_ptr<Component> CreateCamera(std::string_view name, uint32_t index, const CaptureRecord& record) {
  const auto card = Card::Find(Kind::Camera, name, index);
  return card ? std::make_shared<CardFrames>(card, Card::Video, record.pins[0]) : nullptr;
}

std::shared_ptr<Component> CreateSoundCard(std::string_view name, uint32_t index, const CaptureRecord& record) {
  auto card = Card::Find(Kind::SoundCard, name, index);
  if (!card) card = Card::Find(Kind::Camera, name, index);
  return card ? std::make_shared<CardAudio>(card, record.pins[0]) : nullptr;
}

} // namespace orva::simulated
