#include "engine/output/alsa.h"

#include "companions/log.h"
#include "engine/codecs/audio_format.h"
#include "engine/pcm_sample.h"
#include "platform/free_with.h"
#include "platform/leavable_thread.h"

extern "C" { // the header leaves snd_lib_error_set_local outside its own
#include <alsa/asoundlib.h>
#include <libswresample/swresample.h>
}

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <numbers>
#include <numeric>
#include <system_error>

#include <unistd.h>

namespace orva::alsa {

using sound::Device, sound::Direction, sound::PlaybackDelay;

namespace {

constexpr unsigned LatencyMicroseconds = unsigned(PlaybackDelay * 1e6);
constexpr int SpaceWaitMilliseconds = 20;
constexpr unsigned MostChannels = 256; // a plugin names no limit

void IgnoreMessage(const char*, int, const char*, int, const char*, va_list) {}

std::string ReadHint(const void* hint, const char* key) {
  const std::unique_ptr<char, void (*)(void*)> text(snd_device_name_get_hint(hint, key), std::free);
  return text ? text.get() : "";
}

std::string NameForPeople(const std::string& id, std::string description) {
  for (size_t at; (at = description.find('\n')) != std::string::npos;) description.replace(at, 1, ", ");
  return description.empty() ? id : description + " (" + id + ")";
}

// A card by its own name ("hw:...") has its own formats only. This plugin of ALSA's converts them.
std::string ConvertingDevice(const std::string& id) { return "plug:SLAVE='" + id + "'"; }

// ---- A card's own format

constexpr unsigned ReadsPerSecond = 100;

std::unique_ptr<snd_pcm_hw_params_t, FreeWith<snd_pcm_hw_params_free>> NewParameters() {
  snd_pcm_hw_params_t* parameters = nullptr;
  if (snd_pcm_hw_params_malloc(&parameters) < 0) throw std::bad_alloc();
  return std::unique_ptr<snd_pcm_hw_params_t, FreeWith<snd_pcm_hw_params_free>>(parameters);
}

// The card takes the first layout that it has.
int SetLayout(snd_pcm_t* device, snd_pcm_hw_params_t* parameters) {
  int error = -EINVAL;
  for (const snd_pcm_format_t layout :
       {SND_PCM_FORMAT_S16_LE, SND_PCM_FORMAT_S32_LE, SND_PCM_FORMAT_S24_LE, SND_PCM_FORMAT_S24_3LE, SND_PCM_FORMAT_U8})
    if ((error = snd_pcm_hw_params_set_format(device, parameters, layout)) >= 0) break;
  return error;
}

// A card with more channels than are wanted is better than one with fewer.
int SetChannels(snd_pcm_t* device, snd_pcm_hw_params_t* parameters, uint32_t wanted) {
  unsigned least = 1, most = wanted;
  snd_pcm_hw_params_get_channels_min(parameters, &least);
  snd_pcm_hw_params_get_channels_max(parameters, &most);
  most = std::min(most, MostChannels);
  int error = -EINVAL;
  for (unsigned channels = wanted; error < 0 && channels <= most; ++channels)
    error = snd_pcm_hw_params_set_channels(device, parameters, channels);
  for (unsigned channels = wanted - 1; error < 0 && channels >= least && channels; --channels)
    error = snd_pcm_hw_params_set_channels(device, parameters, channels);
  return error;
}

// A device that has a larger buffer than it was asked for would start late.
int StartWhenFull(snd_pcm_t* device, snd_pcm_uframes_t wantedSamples) {
  snd_pcm_sw_params_t* parameters = nullptr;
  if (snd_pcm_sw_params_malloc(&parameters) < 0) throw std::bad_alloc();
  const std::unique_ptr<snd_pcm_sw_params_t, FreeWith<snd_pcm_sw_params_free>> owner(parameters);
  snd_pcm_uframes_t threshold = 0;
  int error = snd_pcm_sw_params_current(device, parameters);
  if (error >= 0) error = snd_pcm_sw_params_get_start_threshold(parameters, &threshold);
  if (error < 0 || threshold <= wantedSamples) return error;
  snd_pcm_sw_params_set_start_threshold(device, parameters, wantedSamples);
  return snd_pcm_sw_params(device, parameters);
}

// Returns what each channel of an open device is for, which few devices order as our audio does. Those that don't say
// it have ALSA's order; behind a plugin that converts, most have two speakers.
std::vector<AVChannel> SpeakersOf(snd_pcm_t* device, uint32_t channels) {
  constexpr unsigned Names[] = {SND_CHMAP_FL,  SND_CHMAP_FR,  SND_CHMAP_FC, SND_CHMAP_LFE, SND_CHMAP_RL, SND_CHMAP_RR,
                                SND_CHMAP_FLC, SND_CHMAP_FRC, SND_CHMAP_RC, SND_CHMAP_SL,  SND_CHMAP_SR};
  constexpr unsigned Usual[] = {SND_CHMAP_FL, SND_CHMAP_FR,  SND_CHMAP_RL, SND_CHMAP_RR,
                                SND_CHMAP_FC, SND_CHMAP_LFE, SND_CHMAP_SL, SND_CHMAP_SR};
  const std::unique_ptr<snd_pcm_chmap_t, void (*)(void*)> map(snd_pcm_get_chmap(device), std::free);
  std::span<const unsigned> said = std::span(Usual).first(snd_pcm_type(device) == SND_PCM_TYPE_PLUG ? 2 : 8);
  if (map && map->pos[0] != SND_CHMAP_UNKNOWN) said = {map->pos, map->channels};
  std::vector<AVChannel> speakers(channels, AV_CHAN_NONE);
  for (size_t channel = 0; channel < std::min<size_t>(channels, said.size()); ++channel)
    if (const auto name = std::ranges::find(Names, said[channel]); name != std::end(Names))
      speakers[channel] = AVChannel(name - Names);
  return speakers;
}

snd_pcm_format_t AlsaFormat(uint32_t bitsPerSample) {
  switch (bitsPerSample) {
    case 8:
      return SND_PCM_FORMAT_U8;
    case 16:
      return SND_PCM_FORMAT_S16_LE;
    case 24:
      return SND_PCM_FORMAT_S24_3LE;
    default:
      return SND_PCM_FORMAT_S32_LE;
  }
}

// A sound server that hangs keeps ALSA waiting without end. So whatever needs its answer is done on a thread that can
// be left, and owns what it uses. Returns an error of ALSA's, or what the work does.
int RunWithTimeout(std::function<int()> work) {
  const auto result = std::make_shared<int>(-ETIMEDOUT);
  try {
    const platform::LeavableThread thread("orva-alsa", [work = std::move(work), result] {
      const Quiet quiet;
      try {
        *result = work();
      } catch (const std::bad_alloc&) {
        *result = -ENOMEM;
      }
    });
    return thread.Join() ? *result : -ETIMEDOUT;
  } catch (const std::system_error&) {
    return -EAGAIN;
  }
}

} // namespace

Quiet::Quiet() : previous(snd_lib_error_set_local(IgnoreMessage)) {}
Quiet::~Quiet() { snd_lib_error_set_local(previous); }

std::vector<Device> ListDevices(Direction direction) {
  constexpr int AllCards = -1;
  const Quiet quiet;
  void** hints = nullptr;
  if (snd_device_name_hint(AllCards, "pcm", &hints) < 0) return {};
  const std::unique_ptr<void*, int (*)(void**)> owner(hints, snd_device_name_free_hint);
  std::vector<Device> devices;
  for (void** hint = hints; *hint; ++hint) {
    const std::string id = ReadHint(*hint, "NAME"), only = ReadHint(*hint, "IOID");
    if (only.empty() || only == (direction == Direction::Capture ? "Input" : "Output"))
      devices.push_back({id, NameForPeople(id, ReadHint(*hint, "DESC")), CardOf(id)});
  }
  return devices;
}

// There are several names for each card, such as "hw:CARD=C920,DEV=0".
std::string CardOf(const std::string& id) {
  constexpr std::string_view Key = "CARD=";
  const size_t start = id.find(Key);
  if (start == std::string::npos) return {};
  const std::string name = id.substr(start + Key.size());
  const int number = snd_card_get_index(name.substr(0, name.find(',')).c_str());
  return number < 0 ? "" : std::to_string(number);
}

uint32_t InputCount(const std::string& card) {
  const Quiet quiet;
  snd_ctl_t* control = nullptr;
  snd_pcm_info_t* info = nullptr;
  if (snd_ctl_open(&control, ("hw:" + card).c_str(), SND_CTL_NONBLOCK) < 0) return 0;
  const std::unique_ptr<snd_ctl_t, FreeWith<snd_ctl_close>> owner(control);
  if (snd_pcm_info_malloc(&info) < 0) throw std::bad_alloc();
  const std::unique_ptr<snd_pcm_info_t, FreeWith<snd_pcm_info_free>> infoOwner(info);
  snd_pcm_info_set_stream(info, SND_PCM_STREAM_CAPTURE); // of the first device
  return snd_ctl_pcm_info(control, info) < 0 ? 0 : snd_pcm_info_get_subdevices_count(info);
}

bool IsPresent(const std::string& id) {
  const int error = RunWithTimeout([id] {
    snd_pcm_t* device = nullptr;
    const int result = snd_pcm_open(&device, id.c_str(), SND_PCM_STREAM_CAPTURE, SND_PCM_NONBLOCK);
    DevicePointer(device).reset();
    return result;
  });
  return error >= 0 || error == -EBUSY;
}

bool IsForbidden() {
  std::error_code error;
  for (const auto& node : std::filesystem::directory_iterator("/dev/snd", error))
    if (node.path().filename().string().starts_with("pcm") && access(node.path().c_str(), R_OK | W_OK) &&
        errno == EACCES)
      return true;
  return false;
}

void CloseDevice::operator()(snd_pcm_t* device) const { snd_pcm_close(device); }

// ---- Capture

std::string Capture::Open(const std::string& id, const PcmFormat& wanted) {
  Close();                                       // a card may not be opened twice
  const auto made = std::make_shared<Capture>(); // one that comes too late is closed by its thread
  const int error = RunWithTimeout([made, id, wanted] {
    const int result = made->Configure(id, wanted);
    return result >= 0 || made->Configure(ConvertingDevice(id), wanted) >= 0 ? 0 : result;
  });
  if (error < 0) return snd_strerror(error);
  *this = std::move(*made);
  return {};
}

int Capture::Configure(const std::string& id, const PcmFormat& wanted) {
  Close();
  snd_pcm_t* opened = nullptr;
  int error = snd_pcm_open(&opened, id.c_str(), SND_PCM_STREAM_CAPTURE, SND_PCM_NONBLOCK);
  device.reset(opened);
  if (error >= 0) error = SetFormat(wanted);
  if (error < 0) Close();
  return error;
}

int Capture::SetFormat(const PcmFormat& wanted) {
  constexpr snd_pcm_uframes_t LongestBuffer = 65536; // for a library that is late
  const std::unique_ptr<snd_pcm_hw_params_t, FreeWith<snd_pcm_hw_params_free>> owner = NewParameters();
  snd_pcm_hw_params_t* const parameters = owner.get();
  int error = snd_pcm_hw_params_any(device.get(), parameters);
  if (error >= 0) error = snd_pcm_hw_params_set_access(device.get(), parameters, SND_PCM_ACCESS_RW_INTERLEAVED);
  if (error >= 0) error = SetLayout(device.get(), parameters);
  if (error >= 0) error = SetChannels(device.get(), parameters, wanted.channels);
  unsigned rate = wanted.sampleRate;
  if (error >= 0) error = snd_pcm_hw_params_set_rate_near(device.get(), parameters, &rate, nullptr);
  snd_pcm_uframes_t period = rate / ReadsPerSecond, buffer = LongestBuffer;
  if (error >= 0) error = snd_pcm_hw_params_set_period_size_near(device.get(), parameters, &period, nullptr);
  if (error >= 0) error = snd_pcm_hw_params_set_buffer_size_near(device.get(), parameters, &buffer);
  if (error >= 0) error = snd_pcm_hw_params(device.get(), parameters);
  if (error < 0) return error;

  snd_pcm_format_t layout = SND_PCM_FORMAT_UNKNOWN;
  snd_pcm_hw_params_get_format(parameters, &layout);
  snd_pcm_hw_params_get_channels(parameters, &ownChannels);
  ownSampleBytes = uint32_t(snd_pcm_format_physical_width(layout)) / 8;
  hasEmptyTopByte = layout == SND_PCM_FORMAT_S24_LE;
  stall = {};
  // For one channel both inputs of a card count, since a microphone may be at either.
  format = {std::min(ownChannels, std::max(wanted.channels, 2u)), 32, rate};
  raw.resize(rate / ReadsPerSecond * ownChannels * ownSampleBytes);
  places.resize(format.channels);
  const std::vector<AVChannel> speakers = SpeakersOf(device.get(), ownChannels);
  for (uint32_t channel = 0; channel < format.channels; ++channel)
    places[channel] =
        size_t(std::ranges::find(speakers, SampleFormat::Of(format).SpeakerOf(channel)) - speakers.begin());
  if (std::ranges::count(places, speakers.size())) std::iota(places.begin(), places.end(), 0); // microphones, perhaps
  return 0;
}

std::span<const int32_t> Capture::Read() {
  const size_t frameBytes = size_t(ownChannels) * ownSampleBytes;
  const snd_pcm_sframes_t frames = snd_pcm_readi(device.get(), raw.data(), raw.size() / frameBytes);
  // One that has run over, or that slept with the machine, only has to start again.
  const bool canGoOn = frames >= 0 || frames == -EAGAIN ||
                       ((frames == -EPIPE || frames == -ESTRPIPE) && snd_pcm_prepare(device.get()) >= 0);
  const bool isLost = stall.IsLost(frames > 0);
  if (!canGoOn || isLost) {
    CompanionLog("Capture( %s ) HAS GONE: %s", snd_pcm_name(device.get()),
                 canGoOn ? "IT DELIVERS NOTHING" : snd_strerror(int(frames)));
    Close();
  }
  samples.clear();
  for (snd_pcm_sframes_t frame = 0; frame < frames; ++frame)
    for (const size_t place : places) {
      const int32_t sample = LoadSample(&raw[size_t(frame) * frameBytes + place * ownSampleBytes], ownSampleBytes);
      samples.push_back(hasEmptyTopByte ? int32_t(uint32_t(sample) << 8) : sample);
    }
  return samples;
}

// ---- Playback

std::string Playback::Open(const std::string& id, const PcmFormat& format) {
  const int error = Configure(id, format);
  if (error >= 0 || Configure(ConvertingDevice(id), format) >= 0) return {};
  return snd_strerror(error);
}

int Playback::Configure(const std::string& id, const PcmFormat& wanted) {
  constexpr uint32_t Stereo = 2, Surround = 6;
  Close();
  shares.clear();
  format = wanted;
  ownChannels = format.channels <= Stereo     ? format.channels
                : format.channels <= Surround ? Surround
                                              : PcmFormat::MostChannels;
  stall = {};
  snd_pcm_t* opened = nullptr;
  int error = snd_pcm_open(&opened, id.c_str(), SND_PCM_STREAM_PLAYBACK, SND_PCM_NONBLOCK);
  device.reset(opened);
  if (error >= 0)
    error = snd_pcm_set_params(opened, AlsaFormat(format.bitsPerSample), SND_PCM_ACCESS_RW_INTERLEAVED, ownChannels,
                               format.sampleRate, true, LatencyMicroseconds);
  snd_pcm_uframes_t periodSamples = 0;
  if (error >= 0) error = snd_pcm_get_params(opened, &bufferSamples, &periodSamples);
  if (error >= 0) error = StartWhenFull(opened, snd_pcm_uframes_t(PlaybackDelay * format.sampleRate));
  if (error >= 0 && ownChannels > Stereo) FindShares();
  if (error < 0) Close();
  return error;
}

// What is meant for a speaker that the device lacks is heard from those beside it.
void Playback::FindShares() {
  constexpr size_t Channels = 64; // libswresample always works on the shares of so many
  constexpr double ToNeighbours = 1 / std::numbers::sqrt2, Bass = 0, Most = PcmFormat::MostChannels, Volume = 1;
  const std::vector<AVChannel> speakers = SpeakersOf(device.get(), ownChannels);
  uint64_t present = 0;
  for (const AVChannel speaker : speakers)
    if (speaker != AV_CHAN_NONE) present |= uint64_t(1) << speaker;
  AVChannelLayout theirs = {};
  av_channel_layout_from_mask(&theirs, present);
  const AVChannelLayout ours = SampleFormat::Of(format).layout;
  std::vector<double> matrix(Channels * Channels);
  swr_build_matrix2(&ours, &theirs, ToNeighbours, ToNeighbours, Bass, Most, Volume, matrix.data(), Channels,
                    AV_MATRIX_ENCODING_NONE, nullptr);
  shares.assign(ownChannels, {});
  for (auto speaker = speakers.begin(); speaker != speakers.end(); ++speaker) // of two that are the same, one plays
    if (*speaker != AV_CHAN_NONE && std::find(speakers.begin(), speaker, *speaker) == speaker)
      std::copy_n(&matrix[size_t(av_channel_layout_index_from_channel(&theirs, *speaker)) * Channels], format.channels,
                  shares[size_t(speaker - speakers.begin())].begin());
}

const uint8_t* Playback::Mix(const uint8_t* pcm, size_t frames) {
  const uint32_t bytes = format.SampleBytes();
  mixed.resize(frames * ownChannels * bytes);
  for (uint8_t* to = mixed.data(); frames--; pcm += format.FrameBytes())
    for (const auto& share : shares) {
      double sum = 0;
      for (uint32_t channel = 0; channel < format.channels; ++channel)
        sum += share[channel] * LoadSample(pcm + channel * bytes, bytes);
      StoreSample(int32_t(std::clamp<double>(sum, INT32_MIN, INT32_MAX)), to, bytes);
      to += bytes;
    }
  return mixed.data();
}

size_t Playback::Write(const uint8_t* pcm, size_t bytes) {
  constexpr size_t MostAtOnce = 2048; // frames: the device may have no room for more
  const size_t frames = std::min(bytes / format.FrameBytes(), MostAtOnce);
  const snd_pcm_sframes_t written = snd_pcm_writei(device.get(), shares.empty() ? pcm : Mix(pcm, frames), frames);
  const bool isLost = stall.IsLost(written > 0);
  if (written > 0) return size_t(written) * format.FrameBytes();
  if ((written == 0 || written == -EAGAIN) && !isLost)
    snd_pcm_wait(device.get(), SpaceWaitMilliseconds);
  else if (written != -EPIPE || snd_pcm_prepare(device.get()) < 0) // one that has run dry only has to start again
    Close();
  return 0;
}

std::optional<size_t> Playback::HeldSamples() {
  if (!device || snd_pcm_state(device.get()) != SND_PCM_STATE_RUNNING) return std::nullopt;
  const snd_pcm_sframes_t space = snd_pcm_avail(device.get());
  if (space < 0 || size_t(space) >= bufferSamples) return std::nullopt; // run dry, or a device without a clock
  return bufferSamples - size_t(space);
}

std::optional<double> Playback::Delay() {
  const std::optional<size_t> held = HeldSamples();
  snd_pcm_sframes_t total = 0;
  if (held && snd_pcm_delay(device.get(), &total) >= 0)
    delay = std::max(0.0, double(total) - double(*held)) / format.sampleRate;
  return delay;
}

void Playback::Discard() {
  if (device && (snd_pcm_drop(device.get()) < 0 || snd_pcm_prepare(device.get()) < 0)) Close();
}

void Playback::PlayWhatIsThere() {
  snd_pcm_sframes_t held = 0;
  if (!device || snd_pcm_state(device.get()) != SND_PCM_STATE_PREPARED) return;
  if (snd_pcm_delay(device.get(), &held) < 0 || held > 0) snd_pcm_start(device.get());
}

} // namespace orva::alsa
