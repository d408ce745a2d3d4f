// Files that are heard through a sound card with a driver of the kernel.
#include "include/orva/utilities.h"
#include "tests/device/kernel/sound_loop.h"
#include "tests/files/player/player.h"

namespace orva::test {
namespace {

uint32_t RendererNumber(const std::string& id) {
  const char* name = nullptr;
  for (uint32_t index = 0; !ORVA_SOUNDRENDERER_ENUMERATION(&name, index) && name; ++index)
    if (std::string(name).find("(" + id + ")") != std::string::npos) return index + 1;
  throw std::runtime_error("not listed: " + id);
}

// Returns the seconds by which the tone is heard after the frame of its time was delivered.
double Lateness(const std::string& clip, int firstLoudFrame) {
  const EarAtOutput ear({SND_PCM_FORMAT_S32_LE, 8});
  Player player(clip, 1);
  std::atomic<EarAtOutput::Clock::time_point> shown;
  player.onFrame = [&](int number, auto) {
    if (number == firstLoudFrame) shown = EarAtOutput::Clock::now();
  };
  ORVA_SET_AUDIO_FILE_SOUND_RENDERER(player, RendererNumber(SoundLoop::Output));
  ORVA_SET_AUDIO_FILE_VOLUME(player, 100);
  EXPECT_TRUE(player.PlayToEnd());
  EXPECT_TRUE(WaitUntil([&] { return ear.loudFrames > 4800; }));
  return std::chrono::duration<double>(ear.firstLoud.load() - shown.load()).count();
}

TEST(SoundCards, AFileIsHeardWithItsPictureOnACardOfWideSamplesAndManyChannels) {
  constexpr double MostLateness = 0.04;
  constexpr int Tries = 6; // a virtual machine on a busy one stands still at times
  const SoundLoop loop;
  const TemporaryDirectory directory;
  const std::string clip = NumberedClip{.options = H264WithBFrames, .toneStart = 1}.Write(directory.File("clip.mp4"));
  double lateness = 1;
  for (int i = 0; i < Tries && std::abs(lateness) > MostLateness && !testing::Test::HasFailure(); ++i)
    lateness = Lateness(clip, NumberedClip::FrameRate);
  EXPECT_NEAR(lateness, 0, MostLateness);
}

} // namespace
} // namespace orva::test
