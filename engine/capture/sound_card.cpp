// These are the sound cards of the machine. Any format can be set: what the card gives is converted to it.
#include "companions/ascii.h"
#include "companions/log.h"
#include "engine/capture/capture.h"
#include "engine/capture/capture_clock.h"
#include "engine/capture/followed_camera.h"
#include "engine/codecs/audio_format.h"
#include "engine/output/alsa.h"
#include "engine/pcm_sample.h"

extern "C" {
#include <libswresample/swresample.h>
}

#include <algorithm>
#include <atomic>
#include <optional>

namespace orva {
namespace {

using namespace std::chrono_literals;

constexpr uint32_t BlocksPerSecond = 50, LongestBacklogSeconds = 10;
constexpr auto RetryPause = 1s;
constexpr auto PollPause = 4ms;

// Users name a card by its numbers as `arecord -l` shows them: "hw:1,0".
bool IsHardwareName(std::string_view name) {
  const auto isPlain = [](char letter) {
    const char upper = ToUpper(letter);
    return (upper >= 'A' && upper <= 'Z') || (letter >= '0' && letter <= '9') || letter == '_' || letter == ',';
  };
  const size_t colon = name.find(':');
  const std::string_view kind = name.substr(0, colon);
  return colon != name.npos && (kind == "hw" || kind == "plughw") &&
         std::ranges::all_of(name.substr(colon + 1), isPlain);
}

// Besides that only what is listed is opened: a name of ALSA's own language could run a command.
std::optional<std::string> FindSoundCard(std::string_view name) {
  if (name == capture_device::AnySoundCard) return sound::DefaultDevice;
  if (IsHardwareName(name) && alsa::IsPresent(std::string(name))) return std::string(name);
  return sound::FindInput(name);
}

// Gathers what the card gives, in the wanted channels and rate, as samples of 32 bits.
class Gatherer {
 public:
  explicit Gatherer(const PcmFormat& format) : format(format) {}

  bool Prepare(const PcmFormat& card) {
    channels = card.channels;
    converter = OpenResampler(SampleFormat::Of(card), SampleFormat::Of({format.channels, 32, format.sampleRate}));
    return converter != nullptr;
  }

  void Add(std::span<const int32_t> block) {
    const size_t before = samples.size();
    const int count = int(block.size() / channels);
    const int capacity = std::max(0, swr_get_out_samples(converter.get(), count));
    samples.resize(before + size_t(capacity) * format.channels);
    uint8_t* to = reinterpret_cast<uint8_t*>(samples.data() + before);
    const uint8_t* from = reinterpret_cast<const uint8_t*>(block.data());
    const int made = swr_convert(converter.get(), &to, capacity, &from, count);
    samples.resize(before + size_t(std::max(0, made)) * format.channels);
  }

  size_t Frames() const { return samples.size() / format.channels; }

  void Take(size_t frames, uint8_t* to) {
    const size_t count = frames * format.channels;
    for (size_t i = 0; i < count; ++i) StoreSample(samples[i], to + i * format.SampleBytes(), format.SampleBytes());
    samples.erase(samples.begin(), samples.begin() + ptrdiff_t(count));
  }

 private:
  const PcmFormat format;
  size_t channels = 1; // of the card
  ResamplerPointer converter;
  std::vector<int32_t> samples;
};

// Whether a card is there, as the component and the source of its present run know it together.
class Presence {
 public:
  void NoteAudio() {
    if (state != Lost) state = Delivering; // One that is soon back is told as lost, too.
  }
  void NoteLoss() {
    if (state == Delivering) state = Lost;
    if (state == Unknown) state = ToldAsLost;
  }
  void Forget() { state = Unknown; }

  template <class Look>
  bool Tell(Look isPresent) {
    State lost = Lost;
    if (state == Unknown) return isPresent();
    return !state.compare_exchange_strong(lost, ToldAsLost) && lost == Delivering;
  }

 private:
  enum State { Unknown, Delivering, Lost, ToldAsLost };
  std::atomic<State> state = Unknown;
};
using SharedPresence = std::shared_ptr<Presence>;
using FindDevice = std::function<std::optional<std::string>(const std::string& before)>; // its id

// Reads one card for one run. A card that fails or goes away is opened again until the run ends.
class SoundCardSource : public SampleSource {
 public:
  SoundCardSource(std::string id, FindDevice findMicrophone, const PcmFormat& format, SharedPresence presence)
      : id(std::move(id)),
        findMicrophone(std::move(findMicrophone)),
        format(format),
        presence(std::move(presence)),
        gatherer(format) {}

  bool Read(StopSignal& stop, CapturedSample* sample) override {
    if (!Gather(stop)) return false;
    const double duration = double(blockFrames) / format.sampleRate;
    if (!hasOwnClock && !clock.SleepUntil(stop, nextTime + duration)) return false;
    const double arrival = clock.Now() - double(gatherer.Frames()) / format.sampleRate;
    sample->time = hasOwnClock ? times.Stamp(arrival, duration) : nextTime;
    nextTime = sample->time + duration;
    sample->length = uint32_t(blockFrames * format.FrameBytes());
    sample->data = buffers.Next(sample->length);
    gatherer.Take(blockFrames, sample->data);
    return true;
  }
  void Close() override {
    device.reset();
    presence->Forget();
  }

 private:
  bool Gather(StopSignal& stop) {
    if (!IsOpen()) Open();
    const bool wasOpen = IsOpen();
    // All that a card holds is taken: only then is it known how old the first sample is.
    const size_t enough = hasOwnClock ? format.sampleRate * LongestBacklogSeconds : blockFrames;
    while (IsOpen() && gatherer.Frames() < enough) {
      const std::span<const int32_t> block = device->Read();
      if (block.empty()) break;
      presence->NoteAudio();
      gatherer.Add(block);
    }
    if (wasOpen && !IsOpen()) presence->NoteLoss();
    if (gatherer.Frames() >= blockFrames) return true;
    hasOwnClock = hasOwnClock || IsOpen();
    stop.Sleep(IsOpen() ? CaptureClock::duration(PollPause) : RetryPause);
    return false;
  }

  bool IsOpen() const { return device && device->IsOpen(); }

  void Open() {
    const alsa::Quiet quiet;
    const std::optional<std::string> found = findMicrophone ? findMicrophone(id) : id;
    device.reset(); // some can't be opened twice
    std::string failure = "it is not there";
    if (found) device = sound::OpenInput(*found, format, failure);
    if (std::exchange(lastFailure, failure) != failure && !device)
      CompanionLog("Capture( %s ) FAIL!! %s", id.c_str(), failure.c_str());
    if (device && !gatherer.Prepare(device->Format())) device.reset();
    if (!device) presence->NoteLoss();
    nextTime = std::max(nextTime, clock.Now());
  }

  const std::string id;
  const FindDevice findMicrophone; // null for other sound cards
  const PcmFormat format;
  const SharedPresence presence;
  const size_t blockFrames = format.sampleRate / BlocksPerSecond;
  const RunClock clock;
  std::unique_ptr<sound::Input> device;
  std::string lastFailure; // is logged once, however long the card stays away
  Gatherer gatherer;
  SampleBuffers buffers;
  // A device that never keeps us waiting, such as ALSA's null and file plugins, goes by the machine's clock.
  bool hasOwnClock = false;
  double nextTime = 0;
  FollowingClock times;
};

class SoundCardCapture : public AudioCapture, public SignalLock {
 public:
  // A camera's microphone is found anew whenever it is opened: ALSA names equal ones by the order in which they were
  // plugged in.
  SoundCardCapture(std::string_view name, const CapturePin& pin, FindDevice findMicrophone = nullptr)
      : AudioCapture(pin), name(name), findMicrophone(std::move(findMicrophone)) {}

  // One that another program has, such as a call, is there as well. It has no signal until it is free.
  bool Open() override {
    const auto found = findMicrophone ? findMicrophone(id) : FindSoundCard(name);
    const alsa::Quiet quiet;
    std::string failure = "NO SUCH SOUND CARD";
    const std::unique_ptr<sound::Input> device = found ? sound::OpenInput(*found, UsualAudio, failure) : nullptr;
    if (!device) {
      if (alsa::IsForbidden()) failure = "NO PERMISSION FOR /dev/snd/*";
      CompanionLog("Capture( %s ) FAIL!! %s", name.c_str(), failure.c_str());
      if (!found || !sound::IsPresent(*found)) return false;
      presence->NoteLoss();
    }
    id = *found;
    return !device || SetAudioFormat({device->Format().channels, 16, device->Format().sampleRate});
  }

  bool HasSignal() override {
    return presence->Tell([this] { return sound::IsPresent(id); });
  }

 private:
  bool IsHeardAlready() const override { return sound::IsMonitor(id); }
  std::shared_ptr<SampleSource> CreateSource(const PcmFormat& format) override {
    return std::make_shared<SoundCardSource>(id, findMicrophone, format, presence);
  }

  const std::string name;
  const FindDevice findMicrophone;
  const SharedPresence presence = std::make_shared<Presence>();
  std::string id; // set by Open
};

} // namespace

std::shared_ptr<Component> CreateSoundCardCapture(std::string_view name, const CapturePin& pin) {
  return std::make_shared<SoundCardCapture>(name, pin);
}

std::shared_ptr<Component> CreateMicrophoneCapture(const platform::CameraEntry& camera, const CapturePin& pin) {
  return std::make_shared<SoundCardCapture>(
      camera.name, pin, [followed = std::make_shared<FollowedCamera>(camera)](const std::string& before) {
        return MicrophoneOf(followed->Path(), before);
      });
}

} // namespace orva
