// This tests a sound card that a sound server stands behind, as on a desktop.
#include "tests/support/sound_server.h"
#include "tests/device/source.h"
#include "tests/support/media_file.h"

#include <gtest/gtest.h>

namespace orva::test {
namespace {

TEST(SoundServer, ThatRestartsCostsAGapAndNotTheRecording) {
  if (!std::filesystem::exists("/usr/share/alsa/alsa.conf.d/50-pipewire.conf"))
    GTEST_SKIP() << "ALSA doesn't reach PipeWire: pipewire-alsa is missing, which can't stand beside PulseAudio";
  SoundServer server;
  const TemporaryDirectory directory;
  Source card("SOUNDCARD");
  ORVA_SET_AUDIO_VOLUME(card, ORVA_VOLUME_OFF);
  ORVA_RUN(card);
  ASSERT_TRUE(GoesOn(card.blocks, 10));
  ASSERT_TRUE(card.Record(directory.File("sound.wav"), ORVA_RECORD_AUDIO_ONLY));
  for (int time = 1; time <= 2; ++time) {
    ASSERT_TRUE(GoesOn(card.blocks, 50));
    const size_t returns = card.formats.Get().size();
    server.End();
    server.Start();
    // On a busy machine the new server may fall silent, too.
    ASSERT_TRUE(WaitUntil([&] { return card.losses >= time && card.formats.Get().size() > returns; }));
  }
  ASSERT_TRUE(GoesOn(card.blocks, 50));
  EXPECT_EQ(card.files, 0);
  ASSERT_EQ(ORVA_STOP_RECORD(card, 0, 0, LongestWait), 0u);
  EXPECT_GE(ReadMediaFile(directory.File("sound.wav")).audio.at(0).Seconds(), 3);
}

} // namespace
} // namespace orva::test
