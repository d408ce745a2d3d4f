// Sound cards with a driver of the kernel, as a host meets them.
#include "tests/device/kernel/sound_loop.h"
#include "tests/device/source.h"
#include "tests/support/library_log.h"
#include "tests/support/media_file.h"

#include <unistd.h>

namespace orva::test {
namespace {

// Runs the library against sound cards of the kernel's loop driver, while a program at the other
// end of the wire plays a tone or holds the device. Three tests wait for blocks from a source and
// check the recorded tone or the count of losses; the last one checks what the log says when
// devices can't be opened. The modules are loaded first and so unloaded last, after their users
// are closed.
TEST(SoundCards, OneOfUnusualSamplesOrManyChannelsIsRecorded) {
  const SoundLoop loop;
  const TemporaryDirectory directory;
  struct Case {
    const char* name;
    CardFormat format;
  };
  for (const auto& [name, format] : {Case{SoundLoop::Input, {SND_PCM_FORMAT_S32_LE, 8}},
                                     {"hw:Loop,1", {SND_PCM_FORMAT_S24_3LE, 2}},
                                     {SoundLoop::Input, {SND_PCM_FORMAT_FLOAT_LE, 2}}}) {
    SCOPED_TRACE(snd_pcm_format_name(format.layout));
    ORVA_SET_DEFAULT_SOUNDCARD(name, nullptr);
    const ToneAtInput tone(format, 1000);
    Source card("SOUNDCARD");
    ORVA_SET_AUDIO_VOLUME(card, ORVA_VOLUME_OFF);
    ORVA_RUN(card);
    ASSERT_TRUE(GoesOn(card.blocks, 25));
    ASSERT_TRUE(card.Record(directory.File("tone.wav"), ORVA_RECORD_AUDIO_ONLY));
    ASSERT_TRUE(GoesOn(card.blocks, 60));
    ASSERT_EQ(ORVA_STOP_RECORD(card, 0, 0, LongestWait), 0u);
    const AudioTrack audio = ReadMediaFile(directory.File("tone.wav")).audio.at(0);
    // The tone is on the first two channels and the others are silent, so the case with eight
    // channels also fails if a silent one gets into the file.
    for (const auto& channel : audio.samples) EXPECT_NEAR(AmplitudeAt(channel, 48000, 1000), 0.5, 0.05);
  }
  ORVA_SET_DEFAULT_SOUNDCARD("High", nullptr);
}

TEST(SoundCards, ThatOfATelevisionCardIsRecordedAsSoonAsItIsFree) {
  constexpr CardFormat Stereo = {SND_PCM_FORMAT_S16_LE, 2};
  const VirtualCards video("num_inputs=1 input_types=0");
  const SoundLoop loop;
  // Comes after both modules because it covers their nodes in /sys, and is destroyed before them,
  // so the nodes are uncovered when the modules are unloaded.
  const PciCard card;
  const ToneAtInput tone(Stereo, 1000, "hw:Loop,1");
  // Takes the only capture stream of the loop, so the library can't open it until call.reset().
  std::optional<OtherEnd> call(std::in_place, "hw:Loop,0", SND_PCM_STREAM_CAPTURE, Stereo);
  Source camera("CAMERA");
  ORVA_SET_AUDIO_VOLUME(camera, ORVA_VOLUME_OFF);
  ORVA_RUN(camera);
  ASSERT_TRUE(GoesOn(camera.frames, 10));
  const TemporaryDirectory directory;
  ASSERT_TRUE(camera.Record(directory.File("card.mp4")));
  ASSERT_TRUE(GoesOn(camera.frames, 30));
  EXPECT_EQ(camera.blocks, 0);
  call.reset();
  ASSERT_TRUE(GoesOn(camera.blocks, 100));
  ASSERT_EQ(ORVA_STOP_RECORD(camera, 0, 0, LongestWait), 0u);
  const AudioTrack audio = ReadMediaFile(directory.File("card.mp4")).audio.at(0);
  // The last half second, 24000 samples at 48000 Hz, since the recording began while the card was
  // still taken.
  const std::span<const int16_t> end = std::span(audio.samples.at(0)).last(24000);
  EXPECT_NEAR(AmplitudeAt(end, 48000, 1000), 0.5, 0.05);
}

TEST(SoundCards, OneIsNotLostWhileTheProcessStandsStill) {
  const SoundLoop loop;
  ORVA_SET_DEFAULT_SOUNDCARD(SoundLoop::Input, nullptr);
  const ToneAtInput tone({SND_PCM_FORMAT_S16_LE, 2}, 1000);
  Source card("SOUNDCARD");
  ORVA_SET_AUDIO_VOLUME(card, ORVA_VOLUME_OFF);
  ORVA_RUN(card);
  for (int time = 1; time <= 2; ++time) {
    ASSERT_TRUE(GoesOn(card.blocks, 25));
    StandStill(std::chrono::seconds(4));
  }
  ASSERT_TRUE(GoesOn(card.blocks, 100));
  EXPECT_EQ(card.losses, 0);
  ORVA_SET_DEFAULT_SOUNDCARD("High", nullptr);
}

TEST(SoundCards, TheLogSaysThatTheUserMayNotOpenTheDevices) {
  constexpr uid_t Nobody = 65534;
  const SoundLoop loop;
  const VirtualCards driver;
  const LibraryLog log;
  // Keeps 0 as the saved user, without which the process couldn't become root again below and
  // unload the modules.
  ASSERT_EQ(setresuid(Nobody, Nobody, 0), 0);
  for (const char* const name : {"CAMERA", "SOUNDCARD"}) {
    void* device = nullptr;
    EXPECT_EQ(ORVA_CREATE(name, 0, 0, &device, 0, 0), ORVA_STATUS_NOT_USABLE) << name;
  }
  ASSERT_EQ(setresuid(0, 0, 0), 0);
  EXPECT_TRUE(log.Has("NO PERMISSION FOR /dev/video")) << log.Text();
  EXPECT_TRUE(log.Has("NO PERMISSION FOR /dev/snd")) << log.Text();
}

} // namespace
} // namespace orva::test
