#include "companions/engine/capture/simulated/components.h"

#include "companions/engine/capture/simulated/sources.h"

namespace orva::simulated {
namespace {

constexpr std::string_view SoundEnding = ", Brisan WaveIn", EncoderEnding = ", Brisan Encoder";

// The calls that every component of a card hands on to it.
template <class Base>
class CardPart : public Base {
 public:
  CardPart(std::shared_ptr<Card> card, Card::Part part, const CapturePin& pin)
      : Base(pin), card(std::move(card)), part(part) {}

  bool Open() override { return card->Has(part); }
  bool GetSignalLock(uint32_t* locked) override { return Answer(locked, card->Now().signal.isOn); }
  bool GetInput(uint32_t* input) override { return Answer(input, card->Input(part)); }
  bool SetInput(uint32_t input) override { return card->SelectInput(part, input); }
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

class CardSound : public CardPart<SoundCapture> {
 public:
  CardSound(std::shared_ptr<Card> card, const CapturePin& pin) : CardPart(std::move(card), Card::Sound, pin) {}

  bool Open() override {
    FollowSignal();
    return CardPart::Open();
  }
  void FollowSignal() {
    SetAudioFormat(UsualSound.channels, UsualSound.bitsPerSample, card->Now().signal.sampleRate, 0, 0);
  }

 private:
  std::shared_ptr<SampleSource> CreateSource(const HostPcm& format) override { return CreateToneSource(card, format); }
};

class CardPictures : public CardPart<VideoCapture> {
 public:
  using CardPart::CardPart;

  bool Open() override { return CardPart::Open() && SetFormat(OutputFormats().front()); }
  bool SetVideoFormat(uint32_t code, uint32_t width, uint32_t height, uint32_t bits, double rate) override {
    return card->Has(part) && CardPart::SetVideoFormat(code, width, height, bits, rate);
  }
  bool SetVolume(uint32_t) override { return true; }

  bool GetStandard(uint32_t* mask) override { return Answer(mask, card->Standard()); }
  bool SetStandard(uint32_t mask) override {
    card->SetStandard(mask);
    return true;
  }
  bool DetectStandard(uint32_t* mask) override { return Answer(mask, card->DetectStandard()); }

  // The five picture values change the picture; the controls of a camera are only kept.
  bool GetControl(PictureControl kind, uint32_t property, uint32_t* value, uint32_t* flag) override {
    if (kind == PictureControl::Display) return CardPart::GetControl(kind, property, value, flag);
    if (kind == PictureControl::Compression) return false;
    if (IsPictureValue(kind, property)) return card->Now().controls.Get(property, value);
    std::lock_guard guard(lock);
    const auto found = cameraControls.find({kind, property});
    const KeptControl kept = found == cameraControls.end() ? KeptControl{} : found->second;
    *value = kept.value;
    if (flag) *flag = kept.flag;
    return true;
  }
  bool SetControl(PictureControl kind, uint32_t property, uint32_t value, uint32_t flag) override {
    if (kind == PictureControl::Display) return CardPart::SetControl(kind, property, value, flag);
    if (kind == PictureControl::Compression) return false;
    if (IsPictureValue(kind, property)) return card->SetControl(property, value);
    std::lock_guard guard(lock);
    cameraControls[{kind, property}] = {flag ? value & ~AutomaticControl : value, flag};
    return true;
  }
  bool GetControlRange(PictureControl, uint32_t, uint32_t* low, uint32_t* high, uint32_t* standard) override {
    return PictureControls::GetRange(PictureControls::Brightness, low, high, standard);
  }

 protected:
  std::vector<VideoFormat> OutputFormats() override {
    const Signal signal = card->Now().signal;
    std::vector<VideoFormat> formats;
    for (const uint32_t colourSpace : {colour::Yuy2, colour::Yv12, colour::Nv12, colour::Mjpg})
      formats.push_back({colourSpace, signal.width, signal.height, signal.FrameRate()});
    return formats;
  }
  std::shared_ptr<SampleSource> CreateSource(const VideoFormat& format) override {
    return CreatePictureSource(card, format, part == Card::Encoder);
  }

 private:
  struct KeptControl {
    uint32_t value = PictureControls::Neutral, flag = 0;
  };
  static bool IsPictureValue(PictureControl kind, uint32_t property) {
    return kind == PictureControl::Device && property < PictureControls::Count;
  }

  std::mutex lock; // guards the controls
  std::map<std::pair<PictureControl, uint32_t>, KeptControl> cameraControls;
};

// Raw pictures with H.264 of the same size and rate beside them.
class EncodingPictures : public CardPictures {
 public:
  EncodingPictures(std::shared_ptr<Card> card, Card::Part part, const CapturePin& picturePin,
                   const CapturePin& streamPin)
      : CardPictures(std::move(card), part, picturePin), stream("orva-on-board", streamPin) {}

  bool Run() override {
    if (!CardPictures::Run()) return false;
    stream.Run([this] { return MakeStreamFeed(); });
    return true;
  }
  void Stop() override {
    stream.Stop();
    CardPictures::Stop();
  }
  void Close() override {
    stream.Close();
    CardPictures::Close();
  }

  bool SetVideoFormat(uint32_t code, uint32_t width, uint32_t height, uint32_t bits, double rate) override {
    if (code == colour::H264 || code == colour::X264) {
      code = colour::Yv12;
      width &= ~1u;
      height &= ~1u;
    }
    if (!CardPictures::SetVideoFormat(code, width, height, bits, rate)) return false;
    stream.Restart([this] { return MakeStreamFeed(); });
    return true;
  }

  bool GetControl(PictureControl kind, uint32_t property, uint32_t* value, uint32_t* flag) override {
    if (kind == PictureControl::Compression) return controls->GetCompression(property, value);
    return CardPictures::GetControl(kind, property, value, flag);
  }
  bool SetControl(PictureControl kind, uint32_t property, uint32_t value, uint32_t flag) override {
    if (kind == PictureControl::Compression) return controls->SetCompression(property, value);
    return CardPictures::SetControl(kind, property, value, flag);
  }
  bool GetProperty(uint32_t id, void* buffer, uint32_t bytes) override {
    return controls->GetProperty(id, buffer, bytes) || CardPictures::GetProperty(id, buffer, bytes);
  }
  bool SetProperty(uint32_t id, const void* buffer, uint32_t bytes) override {
    return controls->SetProperty(id, buffer, bytes) || CardPictures::SetProperty(id, buffer, bytes);
  }

 private:
  CaptureOutput::Feed MakeStreamFeed() {
    return {CreateEncodedSource(card, Format(), controls, part == Card::Pictures)};
  }

  const std::shared_ptr<EncoderControls> controls = std::make_shared<EncoderControls>();
  CaptureOutput stream;
};

class CardEncoder : public EncodingPictures {
 public:
  CardEncoder(std::shared_ptr<Card> card, const CaptureRecord& record)
      : EncodingPictures(std::move(card), Card::Encoder, record.pins[1], record.pins[0]),
        hasPreview(record.pins[1].callback != nullptr) {
    this->card->encoderPreviews += hasPreview;
  }
  ~CardEncoder() override { card->encoderPreviews -= hasPreview; }
  bool TakesWindowSlot() const override { return false; }

 private:
  const bool hasPreview;
};

// Pictures, sound and H.264 from one component. The sound has no format call: it is as the signal has it.
class ThreeOutputCard : public EncodingPictures {
 public:
  ThreeOutputCard(const std::shared_ptr<Card>& card, const CaptureRecord& record)
      : EncodingPictures(card, Card::Pictures, record.pins[0], record.pins[2]), sound(card, record.pins[1]) {}

  bool Run() override {
    sound.FollowSignal();
    return EncodingPictures::Run() && sound.Run();
  }
  void Stop() override {
    sound.Stop();
    EncodingPictures::Stop();
  }
  void Close() override {
    sound.Close();
    EncodingPictures::Close();
  }
  bool SetVolume(uint32_t level) override { return sound.SetVolume(level); }

 private:
  CardSound sound;
};

bool CutEnding(std::string_view& name, std::string_view ending) {
  if (!name.ends_with(ending)) return false;
  name.remove_suffix(ending.size());
  return true;
}

} // namespace

std::shared_ptr<Component> CreateCardPart(std::string_view name, const ComponentRequest& request) {
  const CaptureRecord& record = *request.capture;
  const bool isSound = CutEnding(name, SoundEnding), isEncoder = !isSound && CutEnding(name, EncoderEnding);
  const auto card = Card::Find(Kind::Card, name, request.index);
  if (!card) return nullptr;
  if (isSound) return std::make_shared<CardSound>(card, record.pins[0]);
  if (isEncoder) return std::make_shared<CardEncoder>(card, record);
  if (record.pins[2].callback) return std::make_shared<ThreeOutputCard>(card, record);
  return std::make_shared<CardPictures>(card, Card::Pictures, record.pins[0]);
}

std::shared_ptr<Component> CreateCamera(std::string_view name, const ComponentRequest& request) {
  const auto card = Card::Find(Kind::Camera, name, request.index);
  return card ? std::make_shared<CardPictures>(card, Card::Pictures, request.capture->pins[0]) : nullptr;
}

std::shared_ptr<Component> CreateSoundCard(std::string_view name, const ComponentRequest& request) {
  auto card = Card::Find(Kind::SoundCard, name, request.index);
  if (!card) card = Card::Find(Kind::Camera, name, request.index);
  return card ? std::make_shared<CardSound>(card, request.capture->pins[0]) : nullptr;
}

} // namespace orva::simulated
