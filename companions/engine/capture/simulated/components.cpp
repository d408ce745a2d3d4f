/*
 * Builds the components of scripted devices and passes their calls on to a shared Card. The
 * factories look the card up by kind, name and index, then choose a class by the ending of the
 * name or the callbacks in the request. CardPart joins the calls that go straight to the card with
 * the format and output handling of VideoCapture or AudioCapture. On top of that, EncodingFrames
 * runs a second output for H.264 beside the raw one, and its two subclasses assign the pins and
 * add preview counting or sound.
 */
#include "companions/engine/capture/simulated/components.h"

#include "companions/engine/capture/simulated/sources.h"

namespace orva::simulated {
namespace {

constexpr std::string_view AudioSuffix = ", Brisan WaveIn", EncoderSuffix = ", Brisan Encoder";

// The calls that every component of a card hands on to it.
template <class Base>
class CardPart : public Base {
 public:
  // The part goes along with the calls for input and properties, so that one card can answer each
  // of its components separately.
  CardPart(std::shared_ptr<Card> card, Card::Part part, const CapturePin& pin)
      : Base(pin), card(std::move(card)), part(part) {}

  // Nothing is opened here: the call succeeds if the card has this part.
  bool Open() override { return card->Has(part); }
  bool GetSignalLock(uint32_t* locked) override { return Return(locked, card->Now().signal.isOn); }
  bool GetInput(uint32_t* input) override { return Return(input, card->Input(part)); }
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

// Sound of a scripted card, camera or sound card, made as a tone in the format that is set.
class CardAudio : public CardPart<AudioCapture> {
 public:
  CardAudio(std::shared_ptr<Card> card, const CapturePin& pin) : CardPart(std::move(card), Card::Audio, pin) {}

  bool Open() override {
    FollowSignal();
    return CardPart::Open();
  }
  // Takes the sample rate from the card's present signal and the rest from UsualAudio. If
  // SetAudioFormat refuses that rate, the earlier format stays.
  void FollowSignal() {
    SetAudioFormat(UsualAudio.channels, UsualAudio.bitsPerSample, card->Now().signal.sampleRate, 0, 0);
  }

 private:
  std::shared_ptr<SampleSource> CreateSource(const HostPcm& format) override { return CreateToneSource(card, format); }
};

class CardFrames : public CardPart<VideoCapture> {
 public:
  using CardPart::CardPart;

  // The first offered format becomes the current one: Yuy2 in the size and rate that the signal
  // has at this moment. A later change of the signal does not alter it here.
  bool Open() override { return CardPart::Open() && SetFormat(OutputFormats().front()); }
  bool SetVideoFormat(uint32_t code, uint32_t width, uint32_t height, uint32_t bits, double rate) override {
    return card->Has(part) && CardPart::SetVideoFormat(code, width, height, bits, rate);
  }
  // Accepts the level without effect, as pictures have no sound; ThreeOutputCard overrides this.
  bool SetVolume(uint32_t) override { return true; }

  bool GetStandard(uint32_t* mask) override { return Return(mask, card->Standard()); }
  bool SetStandard(uint32_t mask) override {
    card->SetStandard(mask);
    return true;
  }
  bool DetectStandard(uint32_t* mask) override { return Return(mask, card->DetectStandard()); }

  // The five picture adjustments change the frame; the controls of a camera are only kept.
  bool GetControl(PictureControl kind, uint32_t property, uint32_t* value, uint32_t* flag) override {
    if (kind == PictureControl::Display) return CardPart::GetControl(kind, property, value, flag);
    if (kind == PictureControl::Compression) return false;
    if (IsPictureValue(kind, property)) return card->Now().controls.Get(property, value);
    std::lock_guard guard(lock);
    const auto found = cameraControls.find({kind, property});
    // A control that was never set reads as Neutral with flag 0.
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
    // A nonzero flag is kept beside the value, and the automatic bit is then removed from the
    // value: 0x80000005 with flag 2 is kept as 5 and 2. With flag 0 the value is kept whole, that
    // bit included.
    cameraControls[{kind, property}] = {flag ? value & ~AutomaticControl : value, flag};
    return true;
  }
  // One range serves every control, whatever kind and property are asked for, namely that of
  // Brightness.
  bool GetControlRange(PictureControl, uint32_t, uint32_t* low, uint32_t* high, uint32_t* standard) override {
    return PictureControls::GetRange(PictureControls::Brightness, low, high, standard);
  }

 protected:
  std::vector<VideoFormat> OutputFormats() override {
    // Size and rate come from a single snapshot of the signal, so they belong together in every
    // entry.
    const Signal signal = card->Now().signal;
    std::vector<VideoFormat> formats;
    for (const uint32_t colorSpace : {color::Yuy2, color::Yv12, color::Nv12, color::Mjpg})
      formats.push_back({colorSpace, signal.width, signal.height, signal.FrameRate()});
    return formats;
  }
  std::shared_ptr<SampleSource> CreateSource(const VideoFormat& format) override {
    return CreateVideoSource(card, format, part == Card::Encoder);
  }

 private:
  struct KeptControl {
    uint32_t value = PictureControls::Neutral, flag = 0;
  };
  // Decides where a control lives: picture values are held by the card and so shared by its
  // components, while others stay in this component's map.
  static bool IsPictureValue(PictureControl kind, uint32_t property) {
    return kind == PictureControl::Device && property < PictureControls::Count;
  }

  // Separate from the mutex of VideoCapture, which is private there and guards only the format.
  std::mutex lock; // guards the controls
  std::map<std::pair<PictureControl, uint32_t>, KeptControl> cameraControls;
};

// Raw frames with H.264 of the same size and rate beside them.
class EncodingFrames : public CardFrames {
 public:
  EncodingFrames(std::shared_ptr<Card> card, Card::Part part, const CapturePin& videoPin, const CapturePin& streamPin)
      : CardFrames(std::move(card), part, videoPin), stream("orva-on-board", streamPin) {}

  bool Run() override {
    // Without a valid raw format the encoded stream must not start either, because it takes its
    // size and rate from the same format.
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

  // A host may ask for H.264 by its code here. The raw output then becomes Yv12, whose chroma
  // samples cover two by two pixels, so odd sizes are cut: 721 by 577 becomes 720 by 576.
  bool SetVideoFormat(uint32_t code, uint32_t width, uint32_t height, uint32_t bits, double rate) override {
    if (code == color::H264 || code == color::X264) {
      code = color::Yv12;
      width &= ~1u;
      height &= ~1u;
    }
    if (!CardFrames::SetVideoFormat(code, width, height, bits, rate)) return false;
    // The stream has an output of its own, which the base class does not restart. This also
    // happens when the format set is the one already in use.
    stream.Restart([this] { return MakeStreamFeed(); });
    return true;
  }

  bool GetControl(PictureControl kind, uint32_t property, uint32_t* value, uint32_t* flag) override {
    if (kind == PictureControl::Compression) return controls->GetCompression(property, value);
    return CardFrames::GetControl(kind, property, value, flag);
  }
  bool SetControl(PictureControl kind, uint32_t property, uint32_t value, uint32_t flag) override {
    if (kind == PictureControl::Compression) return controls->SetCompression(property, value);
    return CardFrames::SetControl(kind, property, value, flag);
  }
  bool GetProperty(uint32_t id, void* buffer, uint32_t bytes) override {
    // The encoder's controls are asked first, and the card gets only the properties that they
    // refuse.
    return controls->GetProperty(id, buffer, bytes) || CardFrames::GetProperty(id, buffer, bytes);
  }
  bool SetProperty(uint32_t id, const void* buffer, uint32_t bytes) override {
    return controls->SetProperty(id, buffer, bytes) || CardFrames::SetProperty(id, buffer, bytes);
  }

 private:
  // This feed has a source but no step to show samples, so the encoded stream never reaches the
  // preview window.
  CaptureOutput::Feed MakeStreamFeed() { return {CreateEncodedSource(card, Format(), controls, part == Card::Video)}; }

  // Shared with each encoded source, so settings outlast a restart of the stream.
  const std::shared_ptr<EncoderControls> controls = std::make_shared<EncoderControls>();
  CaptureOutput stream;
};

// Here the first pin carries H.264 and the second the raw pictures, the reverse of the order in
// which EncodingFrames takes them.
class CardEncoder : public EncodingFrames {
 public:
  CardEncoder(std::shared_ptr<Card> card, const CaptureRecord& record)
      : EncodingFrames(std::move(card), Card::Encoder, record.pins[1], record.pins[0]),
        hasPreview(record.pins[1].callback != nullptr) {
    // The parameter of the same name has been moved from, so the member must be named through
    // this. The card counts the living encoders whose raw output has a callback; hasPreview is
    // const, so the destructor takes off exactly what was added.
    this->card->encoderPreviews += hasPreview;
  }
  ~CardEncoder() override { card->encoderPreviews -= hasPreview; }
  bool TakesWindowSlot() const override { return false; }

 private:
  const bool hasPreview;
};

// Video, audio and H.264 from one component. The audio has no format call: it is as the signal has it.
class ThreeOutputCard : public EncodingFrames {
 public:
  // The pins are raw pictures, sound and H.264, in that order.
  ThreeOutputCard(const std::shared_ptr<Card>& card, const CaptureRecord& record)
      : EncodingFrames(card, Card::Video, record.pins[0], record.pins[2]), audio(card, record.pins[1]) {}

  bool Run() override {
    // The inner audio component is never opened, so its format is set afresh from the signal
    // before each run.
    audio.FollowSignal();
    // If the pictures cannot run, the sound is not started.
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
  bool SetVolume(uint32_t level) override { return audio.SetVolume(level); }

 private:
  CardAudio audio;
};

// Changes the name only if it ends with the suffix; otherwise the caller's view stays as it was.
bool CutSuffix(std::string_view& name, std::string_view suffix) {
  if (!name.ends_with(suffix)) return false;
  name.remove_suffix(suffix.size());
  return true;
}

} // namespace

std::shared_ptr<Component> CreateCardPart(std::string_view name, const ComponentRequest& request) {
  const CaptureRecord& record = *request.capture;
  // At most one ending is cut: a name that ended as audio is not tested for the encoder. What
  // remains is the name under which the card is looked up.
  const bool isAudio = CutSuffix(name, AudioSuffix), isEncoder = !isAudio && CutSuffix(name, EncoderSuffix);
  const auto card = Card::Find(Kind::Card, name, request.index);
  if (!card) return nullptr;
  if (isAudio) return std::make_shared<CardAudio>(card, record.pins[0]);
  if (isEncoder) return std::make_shared<CardEncoder>(card, record);
  // Only a callback on the third pin makes the three-output class; otherwise the card sends
  // pictures alone, through the first pin.
  if (record.pins[2].callback) return std::make_shared<ThreeOutputCard>(card, record);
  return std::make_shared<CardFrames>(card, Card::Video, record.pins[0]);
}

std::shared_ptr<Component> CreateCamera(std::string_view name, const ComponentRequest& request) {
  const auto card = Card::Find(Kind::Camera, name, request.index);
  return card ? std::make_shared<CardFrames>(card, Card::Video, request.capture->pins[0]) : nullptr;
}

std::shared_ptr<Component> CreateSoundCard(std::string_view name, const ComponentRequest& request) {
  auto card = Card::Find(Kind::SoundCard, name, request.index);
  // A scripted camera can also supply sound under its own name, but a sound card of that name goes
  // first.
  if (!card) card = Card::Find(Kind::Camera, name, request.index);
  return card ? std::make_shared<CardAudio>(card, request.capture->pins[0]) : nullptr;
}

} // namespace orva::simulated
