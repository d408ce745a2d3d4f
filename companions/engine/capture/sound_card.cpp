// These are the sound cards of the machine. Any format can be set: what the card gives is converted to it.
#include "companions/engine/capture/capture.h"
#include "companions/engine/capture/capture_clock.h"
#include "companions/engine/capture/libav_device.h"
#include "companions/engine/output/pcm_sample.h"
#include "companions/log.h"

extern "C" {
#include <libswresample/swresample.h>
}

#include <atomic>
#include <optional>

namespace orva {
namespace {

using namespace std::chrono_literals;

constexpr uint32_t BlocksPerSecond = 50, LongestBacklogSeconds = 10;
constexpr auto RetryPause = 1s;
constexpr auto PollPause = 4ms;

// Only what ALSA lists is opened: a name of its own language could run a command.
std::optional<std::string> FindSoundCard(std::string_view name) {
  if (name == capture_device::AnySoundCard) return alsa::DefaultDevice;
  // A camera's microphone goes by the camera's name, which has the model once more behind a colon.
  const std::string_view model = name.substr(0, name.find(": "));
  std::optional<std::string> partMatch;
  for (const alsa::Device& device : alsa::ListDevices(alsa::Direction::Capture)) {
    if (device.name == name || device.id == name) return device.id;
    if (!partMatch && device.name.find(model) != std::string::npos) partMatch = device.id;
  }
  return partMatch;
}

// The card takes the nearest rate by itself, but only its own numbers of channels.
bool OpenSoundCard(LibavDevice& device, const std::string& id, const PcmFormat& wanted) {
  const alsa::Quiet quiet;
  const auto open = [&](uint32_t channels) {
    return device.Open("alsa", id,
                       {{"channels", std::to_string(channels)}, {"sample_rate", std::to_string(wanted.sampleRate)}});
  };
  return open(wanted.channels) || (wanted.channels != 2 && open(2)) || (wanted.channels != 1 && open(1));
}

// Gathers what the card gives, in the wanted channels and rate, as samples of 32 bits.
class Gatherer {
 public:
  explicit Gatherer(const PcmFormat& format) : format(format) {}

  bool Prepare(const AVCodecContext& card) {
    converter = OpenResampler({card.sample_fmt, card.ch_layout, card.sample_rate},
                              SampleFormat::Of({format.channels, 32, format.sampleRate}));
    return converter != nullptr;
  }

  void Add(const AVFrame& frame) {
    const size_t before = samples.size();
    const int capacity = std::max(0, swr_get_out_samples(converter.get(), frame.nb_samples));
    samples.resize(before + size_t(capacity) * format.channels);
    uint8_t* to = reinterpret_cast<uint8_t*>(samples.data() + before);
    const uint8_t* from = frame.data[0];
    const int made = swr_convert(converter.get(), &to, capacity, &from, frame.nb_samples);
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
  ResamplerPointer converter;
  std::vector<int32_t> samples;
};

using SharedFlag = std::shared_ptr<std::atomic<bool>>;

// Reads one card for one run. A card that fails or goes away is opened again until the run ends.
class SoundCardSource : public SampleSource {
 public:
  SoundCardSource(std::string id, const PcmFormat& format, SharedFlag isCapturing)
      : id(std::move(id)), format(format), isCapturing(std::move(isCapturing)), gatherer(format) {}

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
    device.Close();
    *isCapturing = false;
  }

 private:
  bool Gather(StopSignal& stop) {
    if (!device.IsOpen()) Open();
    // All that a card holds is taken: only then is it known how old the first sample is.
    const size_t enough = hasOwnClock ? format.sampleRate * LongestBacklogSeconds : blockFrames;
    while (device.IsOpen() && gatherer.Frames() < enough) {
      const AVFrame* frame = device.Read();
      if (!frame) break;
      gatherer.Add(*frame);
    }
    *isCapturing = device.IsOpen();
    if (gatherer.Frames() >= blockFrames) return true;
    hasOwnClock = hasOwnClock || device.IsOpen();
    stop.Sleep(device.IsOpen() ? CaptureClock::duration(PollPause) : RetryPause);
    return false;
  }

  void Open() {
    if (OpenSoundCard(device, id, format) && !gatherer.Prepare(device.Decoder())) device.Close();
    nextTime = std::max(nextTime, clock.Now());
  }

  const std::string id;
  const PcmFormat format;
  const SharedFlag isCapturing;
  const size_t blockFrames = format.sampleRate / BlocksPerSecond;
  const RunClock clock;
  LibavDevice device;
  Gatherer gatherer;
  SampleBuffers buffers;
  // A device that never keeps us waiting, such as ALSA's null and file plugins, goes by the machine's clock.
  bool hasOwnClock = false;
  double nextTime = 0;
  FollowingClock times;
};

class SoundCardCapture : public AudioCapture, public SignalLock {
 public:
  SoundCardCapture(std::string_view name, const CapturePin& pin) : AudioCapture(pin), name(name) {}

  bool Open() override {
    const auto found = FindSoundCard(name);
    if (!found) CompanionLog("Capture( %s ) FAIL!! NO SUCH SOUND CARD", name.c_str());
    LibavDevice device;
    if (!found || !OpenSoundCard(device, *found, UsualAudio)) return false;
    id = *found;
    const AVCodecContext& card = device.Decoder();
    return SetAudioFormat({uint32_t(card.ch_layout.nb_channels), 16, uint32_t(card.sample_rate)});
  }

  bool HasSignal() override { return *isCapturing || alsa::IsPresent(id); }

 private:
  std::shared_ptr<SampleSource> CreateSource(const PcmFormat& format) override {
    return std::make_shared<SoundCardSource>(id, format, isCapturing);
  }

  const std::string name;
  const SharedFlag isCapturing = std::make_shared<std::atomic<bool>>(false);
  std::string id; // set by Open
};

} // namespace

std::shared_ptr<Component> CreateSoundCardCapture(std::string_view name, const CapturePin& pin) {
  return std::make_shared<SoundCardCapture>(name, pin);
}

} // namespace orva
