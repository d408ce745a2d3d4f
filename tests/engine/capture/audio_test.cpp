/*
 * Tests capture from sound cards and playback to them on a simulated machine, and the clock that
 * gives captured blocks their times. The fixture adds two cards whose tones differ in pitch, so
 * the frequency tells which of them was opened. Captured blocks reach a Receiver through the pin
 * that is handed over on opening, and what was played is read back from the machine by the card's
 * id. The clock is tested alone, with computed times instead of a card.
 */
#include "engine/capture/capture_clock.h"
#include "engine/engine.h"
#include "tests/engine/capture/rig.h"
#include "tests/support/virtual_audio.h"

#include <random>

namespace orva::test {
namespace {

std::string SoundCard(const std::string& name) { return "Tolvek Brisan Audio Capture (" + name + ")"; }

// The length is passed in bytes, two for each sample, so 960 samples make 1920.
bool Play(EngineHandle output, const std::vector<int16_t>& samples) {
  return LUMSDK_CODEC_DECODE(output, reinterpret_cast<const uint8_t*>(samples.data()), uint32_t(samples.size() * 2), 1);
}

class SoundCards : public testing::Test {
 protected:
  SoundCards() {
    machine.AddCard("default", "Built in", Tone(440, 48000, 2, 0, 48000));
    machine.AddCard("studio", "Studio Desk", studioTone);
  }
  // Kept as a member so that a test can compare what it gets with it, sample by sample.
  const std::vector<int16_t> studioTone = Tone(1000, 48000, 2, 0, 48000);
  VirtualAudio machine;
  Receiver audio;
};

TEST_F(SoundCards, AreListedAndOpenedByAnyPartOfTheirNames) {
  std::vector<std::string> names;
  const char* name;
  // A restart of 1 begins the list and 0 goes on with it, until the call returns false.
  for (uint32_t restart = 1; LUMSDK_SOUNDCARD_ENUMERATION(nullptr, &name, restart); restart = 0) names.push_back(name);
  EXPECT_EQ(names, (std::vector<std::string>{"Built in (default)", "Studio Desk (studio)"}));
  EXPECT_TRUE(LUMSDK_SOUNDRENDERER_ENUMERATION(nullptr, &name, 1));
  EXPECT_FALSE(LUMSDK_SOUNDRENDERER_ENUMERATION(nullptr, &name, 2));

  // "High" is in neither of the listed names and still has to open the default card, which is the
  // one at 440 Hz.
  const std::pair<std::string, double> cases[] = {
      {"High", 440}, {names[1], 1000}, {"studio", 1000}, {"Desk", 1000}, {"Studio Desk: Studio De", 1000}};
  for (const auto& [asked, hertz] : cases) {
    Receiver own;
    own.react = [](uint8_t*) { return 0; };
    const Opened card(SoundCard(asked), own.Pin());
    ASSERT_TRUE(LUMSDK_RUN(card)) << asked;
    EXPECT_NEAR(AmplitudeAt(Channel(own.Await(5), 2), 48000, hertz), 0.5, 0.02) << asked;
  }
  // A name that matches no card must not fall back to the default one, nor be passed on as a
  // device of its own.
  for (const char* unlisted : {"Kitchen", "file:FILE=/dev/null"})
    EXPECT_LT(Opened(SoundCard(unlisted), CapturePin{}), 0);
}

TEST_F(SoundCards, DeliverEverySampleWithTimesThatCountThemAndNoFasterThanTheClock) {
  const Opened card(SoundCard("studio"), audio.Pin());
  LUMSDK_SET_VOLUME(card, 0, 0);
  // The clock is started before the card, so it can't show less time than the card has had.
  const RunClock clock;
  LUMSDK_RUN(card);
  const auto blocks = audio.Await(20);
  // Twenty blocks of 960 frames at 48000 Hz are 0.4 seconds of sound, which a real card could not
  // have delivered sooner.
  EXPECT_GE(clock.Now(), 0.4);
  // From the first block to the twentieth there are 19 steps of 20 ms, which is 0.38 seconds.
  EXPECT_NEAR(blocks[19].time - blocks[0].time, 0.38, 1e-6);
  const std::vector<int16_t> samples = Channel(blocks, 1);
  EXPECT_EQ(samples, std::vector(studioTone.begin(), studioTone.begin() + 20 * 960 * 2));
  LUMSDK_STOP(card);
  // Stopping doesn't cost the card its lock, but its removal does, even while it is stopped.
  EXPECT_TRUE(card.IsLocked());
  machine.RemoveCards();
  EXPECT_TRUE(WaitUntil([&] { return !card.IsLocked(); }));
  EXPECT_LT(Opened(SoundCard("High"), CapturePin{}), 0);
}

TEST_F(SoundCards, DeliverInTheWidthThatIsSet) {
  const Opened card(SoundCard("studio"), audio.Pin());
  LUMSDK_SET_VOLUME(card, 0, 0);
  EXPECT_FALSE(LUMSDK_SET_FORMAT(card, 2u, 12u, 48000u));
  // Samples of 8 bits are unsigned around 0x80, so half is 0x80 + 0x40 = 0xC0. The wider ones are
  // signed with the lowest byte first: 0x4000 is 16384 of 32768, and the added low bytes are zero.
  const std::vector<uint8_t> peaks[] = {
      {0xC0}, {0x00, 0x40}, {0, 0x00, 0x40}, {0, 0, 0x00, 0x40}}; // each is half of full scale
  for (const std::vector<uint8_t>& peak : peaks) {
    ASSERT_TRUE(LUMSDK_SET_FORMAT(card, 2u, uint32_t(peak.size() * 8), 48000u));
    LUMSDK_RUN(card);
    const std::vector<uint8_t> block = audio.Await(1)[0].bytes;
    ASSERT_EQ(block.size(), 960 * 2 * peak.size());
    // A period of 1000 Hz has 48 frames, so its peak is at frame 12. For 16 bits that is byte 12 *
    // 2 * 2 = 48. A block holds exactly 20 periods, so each one starts at the same point of the
    // tone.
    EXPECT_EQ(std::memcmp(&block[12 * 2 * peak.size()], peak.data(), peak.size()), 0) << peak.size();
    LUMSDK_STOP(card);
    // Blocks that are left over have the old width and would be taken for those of the next one.
    audio.Take();
  }
}

TEST_F(SoundCards, AreHeardWhenTheCallbackLetsThemThrough) {
  const Opened card(SoundCard("studio"), audio.Pin());
  LUMSDK_RUN(card);
  ASSERT_TRUE(WaitUntil([&] { return machine.Played("default").size() >= 9600; }));
  const std::vector<int16_t> heard = machine.Played("default");
  // Both channels lie in one row, so the 48000 frames of a second are 96000 values, and the 9600
  // examined are a tenth of a second.
  EXPECT_NEAR(AmplitudeAt(std::span(heard).first(9600), 96000, 1000), 0.5, 0.02);
}

TEST_F(SoundCards, PlayWhatTheyAreHandedAtTheirVolume) {
  struct Case {
    uint32_t number;
    const char* id;
    uint32_t level;
    double amplitude;
  };
  // Level 75 is 40 dB below full volume, a hundredth of the amplitude: 0.5 becomes 0.005.
  for (const Case& c : {Case{0, "default", 100, 0.5}, Case{2, "studio", 75, 0.005}}) {
    const Opened output("PCM", DecoderRecord{});
    const std::vector<int16_t> tone = Tone(500, 8000, 1, 0, 8000);
    ASSERT_TRUE(LUMSDK_SET_FORMAT(output, 1u, 16u, 8000u));
    LUMSDK_SET_AUDIO_SOUND_RENDERER(output, c.number, 0);
    EXPECT_FALSE(Play(output, tone)) << "it doesn't run yet";
    LUMSDK_RUN(output);
    LUMSDK_SET_VOLUME(output, 0, 0);
    EXPECT_TRUE(Play(output, Tone(2000, 8000, 1, 0, 8000)));
    LUMSDK_SET_VOLUME(output, c.level, 0);
    EXPECT_TRUE(Play(output, tone));
    ASSERT_TRUE(WaitUntil([&] { return machine.Played(c.id).size() >= 4000; }));
    EXPECT_NEAR(AmplitudeAt(std::span<const int16_t>(machine.Played(c.id)).first(4000), 8000, 500), c.amplitude,
                c.amplitude / 20);
  }
}

TEST_F(SoundCards, PlaySoonAfterTheyAreThereAgain) {
  machine.RemoveCards();
  const Opened output("PCM", DecoderRecord{});
  LUMSDK_RUN(output);
  // Sound is accepted even though there is no card to play it.
  ASSERT_TRUE(Play(output, studioTone));
  std::this_thread::sleep_for(std::chrono::milliseconds(200)); // by now it has been looked for in vain
  machine.AddCard("default", "Built in");
  EXPECT_TRUE(WaitUntil(
      [&] {
        // Each attempt hands over 20 ms of sound after a pause of 20 ms, about as fast as it would
        // be played.
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        return Play(output, Tone(440, 48000, 2, 0, 960)) && !machine.Played("default").empty();
      },
      std::chrono::seconds(15)));
}

TEST_F(SoundCards, AreNotNeededToFeedAnOutput) {
  machine.RemoveCards();
  const Opened output("PCM", DecoderRecord{});
  LUMSDK_RUN(output);
  // Each call hands over a second of sound, an hour in all. With no card to take it, it must
  // neither be refused nor hold up the caller.
  for (int second = 0; second < 3600; ++second) ASSERT_TRUE(Play(output, studioTone));
}

// The card's crystal is off by a thousandth. It is read with up to 15 ms of delay, for a day.
TEST(FollowingClock, StaysWithTheMachineAndKeepsItsStepsEven) {
  for (const double drift : {0.999, 1.001}) {
    FollowingClock clock;
    std::minstd_rand random;
    double last = clock.Stamp(0, 0.02), worstStep = 0, worstDistance = 0;
    // A day has 86400 seconds of 50 blocks each. A clock that merely counted blocks would be 86.4
    // seconds off at the end.
    for (int block = 1; block < 50 * 86400; ++block) {
      // The delay is between 0 and 14 ms. The generator has its default seed, so every run sees
      // the same delays.
      const double truth = block * 0.02 * drift, time = clock.Stamp(truth + double(random() % 15) / 1000, 0.02);
      worstStep = std::max(worstStep, std::abs(time - last - 0.02));
      worstDistance = std::max(worstDistance, std::abs(time - truth));
      last = time;
    }
    // The drift alone calls for a change of 0.02 ms in each step, so half a millisecond leaves
    // room for correction but not for passing on the delays.
    EXPECT_LT(worstStep, 0.0005);
    EXPECT_LT(worstDistance, 0.015);
    EXPECT_DOUBLE_EQ(clock.Stamp(last + 3, 0.02), last + 3) << "a gap shows at once";
  }
}

} // namespace
} // namespace orva::test
