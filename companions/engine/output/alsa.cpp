/*
 * Lists ALSA's PCM devices, tells whether one can be captured from, and feeds interleaved audio to
 * a playback device opened without blocking. A successful Open records the size of a frame and of
 * the device's buffer; Write and HeldSamples calculate with both, so it has to come first. An
 * error from which the device can't recover ends in Close, and the later queries then find no
 * device.
 */
#include "companions/engine/output/alsa.h"

#include "companions/log.h"

extern "C" { // the header leaves snd_lib_error_set_local outside its own
#include <alsa/asoundlib.h>
}

#include <algorithm>
#include <cstdlib>

namespace orva::alsa {
namespace {

constexpr unsigned LatencyMicroseconds = unsigned(PlaybackDelay * 1e6);
constexpr int SpaceWaitMilliseconds = 20;

void IgnoreMessage(const char*, int, const char*, int, const char*, va_list) {}

// ALSA allocates the text with malloc, so free releases it. A hint without this key gives an empty
// string.
std::string ReadHint(const void* hint, const char* key) {
  const std::unique_ptr<char, void (*)(void*)> text(snd_device_name_get_hint(hint, key), std::free);
  return text ? text.get() : "";
}

// "USB Audio\nFront" with the id "hw:1" becomes "USB Audio, Front (hw:1)".
std::string NameForPeople(const std::string& id, std::string description) {
  for (size_t at; (at = description.find('\n')) != std::string::npos;) description.replace(at, 1, ", ");
  return description.empty() ? id : description + " (" + id + ")";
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

} // namespace

// The handler belongs to the thread, and the one before it comes back at the end, so nested
// objects unwind correctly.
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
    // A device without an IOID works in both directions and belongs in either list.
    if (only.empty() || only == (direction == Direction::Capture ? "Input" : "Output"))
      devices.push_back({id, NameForPeople(id, ReadHint(*hint, "DESC"))});
  }
  return devices;
}

bool IsPresent(const std::string& id) {
  const Quiet quiet;
  snd_pcm_t* device = nullptr;
  // Without blocking, a device in use answers -EBUSY at once instead of making the caller wait.
  const int error = snd_pcm_open(&device, id.c_str(), SND_PCM_STREAM_CAPTURE, SND_PCM_NONBLOCK);
  if (error >= 0) snd_pcm_close(device);
  return error >= 0 || error == -EBUSY;
}

void Playback::CloseDevice::operator()(snd_pcm_t* device) const { snd_pcm_close(device); }

bool Playback::Open(const std::string& id, const PcmFormat& format) {
  // The old device has to go first: it may be the same one, which would then be busy.
  Close();
  snd_pcm_t* opened = nullptr;
  int error = snd_pcm_open(&opened, id.c_str(), SND_PCM_STREAM_PLAYBACK, SND_PCM_NONBLOCK);
  if (error >= 0) {
    // Owned from here on, so that Close also releases it when the parameters are refused.
    device.reset(opened);
    error = snd_pcm_set_params(opened, AlsaFormat(format.bitsPerSample), SND_PCM_ACCESS_RW_INTERLEAVED, format.channels,
                               format.sampleRate, true, LatencyMicroseconds);
  }
  snd_pcm_uframes_t periodSamples = 0;
  // ALSA may grant another buffer than the requested latency, so the real size is read back.
  if (error >= 0) error = snd_pcm_get_params(opened, &bufferSamples, &periodSamples);
  frameBytes = format.FrameBytes();
  if (error >= 0) return true;
  CompanionLog("SoundOutput( %s ) FAIL!! %s", id.c_str(), snd_strerror(error));
  Close();
  return false;
}

size_t Playback::Write(const uint8_t* pcm, size_t bytes) {
  // Only whole frames are offered: of 10 bytes with 4 to a frame, 8 at most are taken, and the
  // caller keeps the rest.
  const snd_pcm_sframes_t written = snd_pcm_writei(device.get(), pcm, bytes / frameBytes);
  if (written > 0) return size_t(written) * frameBytes;
  if (written == 0 || written == -EAGAIN)
    snd_pcm_wait(device.get(), SpaceWaitMilliseconds);
  else if (written != -EPIPE || snd_pcm_prepare(device.get()) < 0) // one that has run dry only has to start again
    Close();
  return 0;
}

std::optional<size_t> Playback::HeldSamples() {
  if (!device || snd_pcm_state(device.get()) != SND_PCM_STATE_RUNNING) return std::nullopt;
  const snd_pcm_sframes_t space = snd_pcm_avail(device.get());
  // With a buffer of 4800 samples and space for 1200, 3600 are held.
  if (space < 0 || size_t(space) >= bufferSamples) return std::nullopt; // run dry, or a device without a clock
  return bufferSamples - size_t(space);
}

void Playback::Discard() {
  // A dropped device takes no audio until it is prepared again.
  if (device && (snd_pcm_drop(device.get()) < 0 || snd_pcm_prepare(device.get()) < 0)) Close();
}

void Playback::PlayWhatIsThere() {
  snd_pcm_sframes_t held = 0;
  if (!device || snd_pcm_state(device.get()) != SND_PCM_STATE_PREPARED) return;
  // Starting an empty device would make it run dry at once.
  if (snd_pcm_delay(device.get(), &held) < 0 || held > 0) snd_pcm_start(device.get());
}

} // namespace orva::alsa
