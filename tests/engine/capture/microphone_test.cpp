// ALSA's file plugin takes any format and never keeps a reader waiting. The functions at the end stand in front
// of ALSA's and make it behave as hardware does: one channel, 44100 Hz, and whole periods only as time passes.
#include "engine/capture/capture_clock.h"
#include "engine/engine.h"
#include "tests/engine/capture/rig.h"
#include "tests/support/virtual_audio.h"

#include <alsa/asoundlib.h>
#include <dlfcn.h>

#include <atomic>
#include <map>
#include <mutex>
#include <optional>

namespace orva::test {
namespace {

using namespace std::chrono_literals;

constexpr unsigned OwnRate = 44100;
std::atomic<bool> isFailing = false, hasFailed = false;

struct Progress { // of an open card, which one thread at a time uses
  std::optional<RunClock> sinceStart;
  uint64_t framesRead = 0;
};
Progress& ProgressOf(const snd_pcm_t* card) {
  static std::mutex lock;
  static std::map<const snd_pcm_t*, Progress> cards;
  const std::lock_guard guard(lock);
  return cards[card];
}

class Microphone : public testing::Test {
 protected:
  Microphone() { machine.AddCard("default", "Microphone", Tone(1000, OwnRate, 1, 0, OwnRate * 60)); }
  VirtualAudio machine;
  Receiver audio;
};

TEST_F(Microphone, IsConvertedAndKeepsItsAudioAndTimesWholeWhenTheLibraryIsLate) {
  audio.react = [count = 0](uint8_t*) mutable {
    if (++count == 5) std::this_thread::sleep_for(600ms);
    return 0;
  };
  const Opened card("Tolvek Brisan Audio Capture (High)", audio.Pin());
  uint32_t channels, bits, rate;
  ASSERT_TRUE(LUMSDK_GET_FORMAT(card, &channels, &bits, &rate));
  EXPECT_EQ(std::tuple(channels, bits, rate), std::tuple(1u, 16u, OwnRate));
  ASSERT_TRUE(LUMSDK_SET_FORMAT(card, 2u, 16u, 48000u));
  LUMSDK_RUN(card);
  const auto blocks = audio.Await(50);
  EXPECT_NEAR(blocks[49].time - blocks[0].time, 0.98, 0.1);
  EXPECT_EQ(Channel(blocks, 2, 0), Channel(blocks, 2, 1));
  EXPECT_NEAR(AmplitudeAt(Channel(blocks, 2), 48000, 1000), 0.5, 0.01);
}

TEST_F(Microphone, IsOpenedAgainAfterAFailureAndTheGapShowsInItsTimes) {
  audio.react = [](uint8_t*) { return 0; };
  const Opened card("Tolvek Brisan Audio Capture (High)", audio.Pin());
  LUMSDK_RUN(card);
  double last = audio.Await(1)[0].time;
  isFailing = true;
  EXPECT_TRUE(WaitUntil([] { return hasFailed.load(); }));
  std::this_thread::sleep_for(700ms);
  isFailing = false;
  EXPECT_TRUE(WaitUntil([&] {
    const double before = std::exchange(last, audio.Await(1)[0].time);
    return last - before > 0.5;
  }));
}

template <class Function>
Function* OfAlsa(Function*, const char* name) {
  return reinterpret_cast<Function*>(dlsym(RTLD_NEXT, name));
}

} // namespace

#pragma GCC visibility push(default)
extern "C" {

int snd_pcm_hw_params_set_channels(snd_pcm_t* card, snd_pcm_hw_params_t* parameters, unsigned channels) {
  return channels == 1 ? OfAlsa(snd_pcm_hw_params_set_channels, __func__)(card, parameters, channels) : -EINVAL;
}

int snd_pcm_hw_params_set_rate_near(snd_pcm_t* card, snd_pcm_hw_params_t* parameters, unsigned* rate, int* direction) {
  *rate = OwnRate;
  ProgressOf(card) = {};
  return OfAlsa(snd_pcm_hw_params_set_rate_near, __func__)(card, parameters, rate, direction);
}

// libavdevice reads the smallest period there is. The plugin's is so short that a slow build can't keep up with it.
int snd_pcm_hw_params_get_period_size_min(const snd_pcm_hw_params_t*, snd_pcm_uframes_t* frames, int*) {
  *frames = OwnRate / 100;
  return 0;
}

snd_pcm_sframes_t snd_pcm_readi(snd_pcm_t* card, void* samples, snd_pcm_uframes_t frames) {
  static const auto read = OfAlsa(snd_pcm_readi, __func__);
  if (isFailing) {
    hasFailed = true;
    return -ENODEV;
  }
  Progress& progress = ProgressOf(card);
  if (!progress.sinceStart) {
    progress.sinceStart.emplace();
    return -EAGAIN;
  }
  if (double(progress.framesRead + frames) > progress.sinceStart->Now() * OwnRate) return -EAGAIN;
  progress.framesRead += frames;
  return read(card, samples, frames);
}
}
#pragma GCC visibility pop

} // namespace orva::test
