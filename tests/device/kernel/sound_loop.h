// A sound card of the kernel whose output is its own input, and a program at the other end of that wire. What the
// program chooses is all that the card has, as with cards that have one format.
#pragma once

#include "tests/device/kernel/modules.h"
#include "tests/support/patterns.h"
#include "tests/support/temporary_directory.h"

#include <alsa/asoundlib.h>
#include <gtest/gtest.h>

#include <atomic>
#include <cstring>
#include <thread>

namespace orva::test {

class SoundLoop : public Module {
 public:
  explicit SoundLoop(int inputs = 1)
      : Module("snd-aloop", "index=0 id=Loop pcm_substreams=" + std::to_string(inputs)) {}
  static constexpr char Output[] = "hw:CARD=Loop,DEV=0", Input[] = "hw:CARD=Loop,DEV=1"; // for the library
};

// Says of the first camera and the first sound card that they are on one card of the PCI bus, where each is a function
// of its own. The camera may be the second one of that card.
class PciCard {
 public:
  explicit PciCard(int cameraNumber = 0) {
    Place("/sys/class/video4linux/video0", "0000:05:00.0", cameraNumber);
    Place("/sys/class/sound/card0", "0000:05:00.1", 0);
  }
  ~PciCard() {
    for (const std::string& node : nodes) Output("umount " + node);
  }

 private:
  void Place(const std::string& node, const std::string& function, int number) {
    const std::string device = directory.File(function), shown = directory.File(function + ".node");
    for (const std::string& path : {device, shown}) std::filesystem::create_directory(path);
    std::filesystem::create_symlink("/sys/bus/pci", device + "/subsystem");
    std::filesystem::create_symlink(device, shown + "/device");
    directory.Write(function + ".node/index", std::to_string(number));
    Output("cp " + node + "/uevent " + shown); // v4l2-ctl needs it
    nodes.push_back(std::filesystem::canonical(node));
    Output("mount --bind " + shown + " " + nodes.back());
  }

  const TemporaryDirectory directory;
  std::vector<std::string> nodes;
};

struct CardFormat {
  snd_pcm_format_t layout;
  unsigned channels;
};

class OtherEnd {
 public:
  static constexpr unsigned Rate = 48000, BlockFrames = Rate / 200;
  OtherEnd(const char* device, snd_pcm_stream_t direction, CardFormat format) : format(format) {
    constexpr unsigned Latency = 50'000; // microseconds
    int error = snd_pcm_open(&card, device, direction, 0);
    if (error >= 0)
      error = snd_pcm_set_params(card, format.layout, SND_PCM_ACCESS_RW_INTERLEAVED, format.channels, Rate, 0, Latency);
    if (error < 0) throw std::runtime_error(std::string(device) + ": " + snd_strerror(error));
  }
  OtherEnd(const OtherEnd&) = delete;
  ~OtherEnd() {
    thread = {};
    snd_pcm_close(card);
  }

 protected:
  size_t SampleBytes() const { return size_t(snd_pcm_format_physical_width(format.layout)) / 8; }
  // Each call moves one block of frames.
  void Start(std::function<void(std::vector<uint8_t>&)> move) {
    thread = std::jthread([this, move = std::move(move)](const std::stop_token& end) {
      std::vector<uint8_t> block(BlockFrames * format.channels * SampleBytes());
      while (!end.stop_requested()) move(block);
    });
  }

  const CardFormat format;
  snd_pcm_t* card = nullptr;

 private:
  std::jthread thread;
};

// Plays a tone on the first two channels, and silence on the others.
class ToneAtInput : public OtherEnd {
 public:
  ToneAtInput(CardFormat wanted, double hertz, const std::string& device = "hw:Loop,0")
      : OtherEnd(device.c_str(), SND_PCM_STREAM_PLAYBACK, wanted) {
    Start([this, hertz, played = uint64_t(0)](std::vector<uint8_t>& block) mutable {
      const std::vector<int16_t> tone = Tone(hertz, Rate, 1, played, BlockFrames);
      for (size_t sample = 0; sample < BlockFrames * format.channels; ++sample) {
        const int16_t value = sample % format.channels < 2 ? tone[sample / format.channels] : 0;
        const float share = float(value) / 32768;
        if (format.layout == SND_PCM_FORMAT_FLOAT_LE)
          std::memcpy(&block[sample * sizeof share], &share, sizeof share);
        else
          std::memcpy(&block[(sample + 1) * SampleBytes() - 2], &value, 2); // the upper bytes
      }
      if (snd_pcm_writei(card, block.data(), BlockFrames) < 0) snd_pcm_prepare(card);
      played += BlockFrames;
    });
  }
};

// Notes when something is heard on the first channel, and how much.
class EarAtOutput : public OtherEnd {
 public:
  using Clock = std::chrono::steady_clock;
  explicit EarAtOutput(CardFormat wanted) : OtherEnd("hw:Loop,1", SND_PCM_STREAM_CAPTURE, wanted) {
    snd_pcm_start(card);
    Start([this](std::vector<uint8_t>& block) {
      const snd_pcm_sframes_t frames = snd_pcm_readi(card, block.data(), BlockFrames);
      const Clock::time_point now = Clock::now();
      if (frames < 0 && snd_pcm_prepare(card) == 0) snd_pcm_start(card);
      for (snd_pcm_sframes_t frame = 0; frame < frames; ++frame) {
        int16_t value;
        std::memcpy(&value, &block[(size_t(frame) * format.channels + 1) * SampleBytes() - 2], 2);
        if (std::abs(value) < 4000) continue;
        if (!loudFrames++) firstLoud = now - std::chrono::microseconds(1'000'000 * (frames - frame) / Rate);
      }
    });
  }
  std::atomic<uint64_t> loudFrames = 0;
  std::atomic<Clock::time_point> firstLoud;
};

} // namespace orva::test
