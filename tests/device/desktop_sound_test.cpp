// This tests the sound devices of a desktop, which a sound server stands behind.
#include "tests/device/source.h"
#include "tests/files/player/player.h"
#include "tests/support/library_log.h"
#include "tests/support/media_file.h"
#include "tests/support/sound_server.h"

#include <gtest/gtest.h>

namespace orva::test {
namespace {

class DesktopSound : public testing::Test {
 protected:
  ~DesktopSound() override { ORVA_SET_DEFAULT_SOUNDCARD("High", nullptr); }

  static Texts Inputs() {
    Texts names;
    const char* name;
    for (uint32_t restart = 1; !ORVA_SOUNDCARD_ENUMERATION(&name, restart); restart = 0) names.push_back(name);
    return names;
  }
  static Texts Outputs() {
    Texts names;
    const char* name;
    while (!ORVA_SOUNDRENDERER_ENUMERATION(&name, uint32_t(names.size()))) names.push_back(name);
    return names;
  }
  static std::unique_ptr<Source> Open(const std::string& name) {
    ORVA_SET_DEFAULT_SOUNDCARD(name.c_str(), nullptr);
    auto device = std::make_unique<Source>("SOUNDCARD");
    ORVA_RUN(*device);
    return device;
  }

  // A busy machine may leave gaps, and outputs follow their own clocks, so short parts are measured.
  static double LoudestTone(std::span<const int16_t> samples) {
    constexpr size_t PartSamples = 960;
    double most = 0;
    for (size_t at = 0; at + PartSamples <= samples.size(); at += PartSamples)
      most = std::max(most, AmplitudeAt(samples.subspan(at, PartSamples), 48000, NumberedClip::ToneHertz));
    return most;
  }

  SoundServer server;
  const TemporaryDirectory directory;
};

class EachSoundServer : public DesktopSound, public testing::WithParamInterface<bool> {};

TEST_P(EachSoundServer, ListsRecordsAndPlaysDevicesByTheNamesThatPeopleKnow) {
  const bool isPulseAudio = GetParam();
  if (isPulseAudio) server.SpeakAsPulseAudio();
  const Texts outputs = {"Living Room Speakers", "USB Headset"};
  EXPECT_EQ(Outputs(), outputs);
  Texts inputs = Inputs();
  std::ranges::sort(inputs);
  EXPECT_EQ(inputs, (Texts{"Monitor of Living Room Speakers", "Monitor of USB Headset", "USB Headset"}));

  std::vector<std::unique_ptr<Source>> devices;
  for (const std::string& name : inputs) devices.push_back(Open(name));
  const std::string clip = NumberedClip{.options = H264WithBFrames, .frames = 250}.Write(directory.File("clip.mp4"));
  for (uint32_t output = 0; output < outputs.size(); ++output) {
    Player player(clip, 1);
    ORVA_SET_AUDIO_FILE_SOUND_RENDERER(player, output + 1);
    ORVA_SET_AUDIO_FILE_VOLUME(player, 100);
    ASSERT_EQ(ORVA_PLAY_FILE(player), 0u);
    ASSERT_TRUE(player.AwaitPosition(1));
    const auto path = [&](size_t input) { return directory.File(std::to_string(input) + ".wav"); };
    for (size_t input = 0; input < inputs.size(); ++input)
      ASSERT_TRUE(devices[input]->Record(path(input), ORVA_RECORD_AUDIO_ONLY));
    for (const auto& device : devices) ASSERT_TRUE(GoesOn(device->blocks, 30));
    for (size_t input = 0; input < inputs.size(); ++input) {
      ASSERT_EQ(ORVA_STOP_RECORD(*devices[input], 0, 0, LongestWait), 0u);
      const AudioTrack audio = ReadMediaFile(path(input)).audio.at(0);
      EXPECT_NEAR(LoudestTone(audio.samples.at(1)), input == output ? 0.5 : 0, 0.02)
          << outputs[output] << " in " << inputs[input];
    }
  }
}

INSTANTIATE_TEST_SUITE_P(SoundServers, EachSoundServer, testing::Bool(), [](const auto& isPulseAudio) {
  return std::string(isPulseAudio.param ? "PulseAudio" : "PipeWire");
});

TEST_P(EachSoundServer, KeepsADeviceWhileTheProcessStandsStill) {
  if (GetParam()) server.SpeakAsPulseAudio();
  const std::unique_ptr<Source> microphone = Open("USB Headset");
  for (int time = 1; time <= 2; ++time) {
    ASSERT_TRUE(GoesOn(microphone->blocks, 25));
    StandStill(std::chrono::seconds(5));
  }
  ASSERT_TRUE(GoesOn(microphone->blocks, 100));
  EXPECT_EQ(microphone->losses, 0);
}

TEST_F(DesktopSound, AChosenMicrophoneThatGoesAndComesIsFoundAgain) {
  const LibraryLog log;
  const std::unique_ptr<Source> microphone = Open("USB Headset");
  ASSERT_TRUE(GoesOn(microphone->blocks, 10));
  for (int time = 1; time <= 2; ++time) {
    const size_t returns = microphone->formats.Get().size();
    server.Unplug("microphone");
    ASSERT_TRUE(WaitUntil([&] { return microphone->losses == time; })) << log.Text();
    server.PlugInMicrophone();
    ASSERT_TRUE(WaitUntil([&] { return microphone->formats.Get().size() > returns; })) << log.Text();
    ASSERT_TRUE(GoesOn(microphone->blocks, 10));
  }
}

} // namespace
} // namespace orva::test
