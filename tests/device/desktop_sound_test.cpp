// This tests the sound devices of a desktop, which a sound server stands behind.
#include "include/orva/utilities.h"
#include "tests/device/source.h"
#include "tests/files/player/player.h"
#include "tests/support/library_log.h"
#include "tests/support/media_file.h"
#include "tests/support/sound_server.h"
#include "tests/support/virtual_audio.h"

#include <gtest/gtest.h>

namespace orva::test {
namespace {

// ---- Surround sound: the first channel of a clip has a tone of 400 Hz, the second one of 800 Hz ...

constexpr int ToneStep = 400, Rate = 48000;

// Makes 30 seconds of sound with one sine per channel. Two channels give
// "0.4*sin(2*PI*t*400)|0.4*sin(2*PI*t*800)". The layout named by speakers must have as many
// channels as the count says, and the rate in the command must equal Rate.
std::string WriteTones(const std::string& path, const std::string& speakers, int channels) {
  std::string tones;
  for (int tone = 1; tone <= channels; ++tone)
    tones += (tone > 1 ? "|" : "") + std::string("0.4*sin(2*PI*t*") + std::to_string(ToneStep * tone) + ")";
  // The option -y lets a test write the same path twice, as the loop over surround layouts does.
  EXPECT_EQ(
      ChildProcess("ffmpeg -y -f lavfi -i \"aevalsrc='" + tones + "':c=" + speakers + ":s=48000:d=30\" " + path).Wait(),
      0);
  return path;
}

// Returns the numbers of the tones that each channel has. A busy machine leaves gaps.
Texts TonesIn(const std::vector<std::vector<int16_t>>& channels) {
  // 960 samples are 20 ms, in which 400 Hz makes 8 whole cycles and its multiples make whole
  // numbers of them too. That keeps the tones apart.
  constexpr size_t PartSamples = Rate / 50;
  Texts heard;
  for (const std::span<const int16_t> samples : channels) {
    heard.emplace_back();
    for (int tone = 1; tone <= 8; ++tone) {
      size_t parts = 0;
      // The tones are written at 0.4, so 0.1 leaves room for losses in volume. A rest shorter than
      // a part is dropped.
      for (size_t at = 0; at + PartSamples <= samples.size(); at += PartSamples)
        parts += AmplitudeAt(samples.subspan(at, PartSamples), Rate, ToneStep * tone) > 0.1;
      // One second has 50 parts, and 50 / 4 is 12, so a tone counts from its 13th part on. A
      // channel with the first, third and fifth tones yields "135", a silent one an empty text.
      if (parts > samples.size() / PartSamples / 4) heard.back() += std::to_string(tone);
    }
  }
  return heard;
}

std::vector<std::vector<int16_t>> Separate(std::span<const int16_t> samples, size_t channels) {
  std::vector<std::vector<int16_t>> separate(channels);
  // With six channels, sample 7 is the second one of channel 1, as 7 % 6 is 1.
  for (size_t at = 0; at < samples.size(); ++at) separate[at % channels].push_back(samples[at]);
  return separate;
}

TEST(SurroundSound, ComesFromTheRightSpeakersOfACardAndFromTheRightMicrophones) {
  const TemporaryDirectory directory;
  const std::string clip = WriteTones(directory.File("film.wav"), "5.1", 6);
  // Twenty seconds of six interleaved channels, which the card's microphones will hear.
  std::vector<int16_t> heard(size_t(Rate) * 6 * 20);
  // Sample 7 belongs to moment 1 and channel 1, so it has the tone of 800 Hz. The peak of 12000
  // out of 32768 is about 0.37, well above the limit in TonesIn.
  for (size_t at = 0; at < heard.size(); ++at)
    heard[at] = int16_t(12000 * std::sin(2 * std::numbers::pi * double(at / 6) * ToneStep * double(at % 6 + 1) / Rate));
  VirtualAudio audio;
  // Plays the clip until half a second has arrived, which is 144,000 samples for six channels, and
  // tells which tones each channel of the card got.
  const auto play = [&](const std::string& card, size_t channels) {
    Player player(clip, 1);
    ORVA_SET_AUDIO_FILE_VOLUME(player, 100);
    ORVA_PLAY_FILE(player);
    EXPECT_TRUE(WaitUntil([&] { return audio.Played(card).size() > channels * Rate / 2; }));
    return TonesIn(Separate(audio.Played(card), channels));
  };
  audio.AddCard("default", "Six speakers", heard);
  // The clip has center and bass as its third and fourth channels, the card as its fifth and
  // sixth, so tones 3 and 4 move to the end.
  EXPECT_EQ(play("default", 6), (Texts{"1", "2", "5", "6", "3", "4"})) << "front, rear, center and bass";

  Source card("SOUNDCARD");
  // With the volume off the tones are still expected in the recording.
  ORVA_SET_AUDIO_VOLUME(card, ORVA_VOLUME_OFF);
  ASSERT_EQ(ORVA_SET_AUDIO_DEFAULT_OUTPUT_FORMAT(card, 6, 16, Rate), 0u);
  ORVA_RUN(card);
  ASSERT_TRUE(GoesOn(card.blocks, 10));
  ASSERT_TRUE(card.Record(directory.File("heard.wav"), ORVA_RECORD_AUDIO_ONLY));
  ASSERT_TRUE(GoesOn(card.blocks, 50));
  ASSERT_EQ(ORVA_STOP_RECORD(card, 0, 0, LongestWait), 0u);
  // The microphones come in the card's order, with center and bass last. The file wants them third
  // and fourth, so tones 5 and 6 move forward.
  EXPECT_EQ(TonesIn(ReadMediaFile(directory.File("heard.wav")).audio.at(0).samples),
            (Texts{"1", "2", "5", "6", "3", "4"}));

  audio.RemoveCards();
  audio.AddStereoCard("default");
  // Left gets front left, center and rear left, right gets their counterparts. The bass, tone 4,
  // is in neither.
  EXPECT_EQ(play("default-itself", 2), (Texts{"135", "236"})) << "a voice in the middle comes from both";
}

class DesktopSound : public testing::Test {
 protected:
  // The chosen sound card is a setting of the library and not of one device, so it would carry
  // over into the next test.
  ~DesktopSound() override { ORVA_SET_DEFAULT_SOUNDCARD("High", nullptr); }

  // A restart of 1 begins the list anew and 0 continues it. A result other than zero ends it.
  static Texts Inputs() {
    Texts names;
    const char* name;
    for (uint32_t restart = 1; !ORVA_SOUNDCARD_ENUMERATION(&name, restart); restart = 0) names.push_back(name);
    return names;
  }
  // The number of names found so far is the index of the next one. The player's setting counts
  // from 1, so the first name here is output 1 there.
  static Texts Outputs() {
    Texts names;
    const char* name;
    while (!ORVA_SOUNDRENDERER_ENUMERATION(&name, uint32_t(names.size()))) names.push_back(name);
    return names;
  }
  // The device is only called "SOUNDCARD", so the wanted name has to be made the default before
  // the device is created. Devices opened earlier are expected to keep theirs.
  static std::unique_ptr<Source> Open(const std::string& name) {
    ORVA_SET_DEFAULT_SOUNDCARD(name.c_str(), nullptr);
    auto device = std::make_unique<Source>("SOUNDCARD");
    ORVA_RUN(*device);
    return device;
  }

  // A busy machine may leave gaps, and outputs follow their own clocks, so short parts are measured.
  static double LoudestTone(std::span<const int16_t> samples) {
    // The loudest part is taken and not the mean, so a gap doesn't lower the result. Fewer than
    // 960 samples give 0.
    constexpr size_t PartSamples = 960;
    double most = 0;
    for (size_t at = 0; at + PartSamples <= samples.size(); at += PartSamples)
      most = std::max(most, AmplitudeAt(samples.subspan(at, PartSamples), 48000, NumberedClip::ToneHertz));
    return most;
  }

  SoundServer server;
  const TemporaryDirectory directory;
};

// Each test runs once per kind of server. The parameter is true for PulseAudio, and the test
// itself must switch the server over before it lists or opens devices.
class EachSoundServer : public DesktopSound, public testing::WithParamInterface<bool> {};

TEST_P(EachSoundServer, ListsRecordsAndPlaysDevicesByTheNamesThatPeopleKnow) {
  const bool isPulseAudio = GetParam();
  if (isPulseAudio) server.SpeakAsPulseAudio();
  const Texts outputs = {"Living Room Speakers", "USB Headset"};
  EXPECT_EQ(Outputs(), outputs);
  // The inputs are sorted because their order isn't part of the promise. That of the outputs is
  // compared as it comes.
  Texts inputs = Inputs();
  std::ranges::sort(inputs);
  EXPECT_EQ(inputs, (Texts{"Monitor of Living Room Speakers", "Monitor of USB Headset", "Monitor of the default output",
                           "USB Headset"}));
  // This one would repeat whichever output is the default. Without it the sorted list starts with
  // the monitors in the order of the outputs, so input 0 hears output 0, input 1 hears output 1,
  // and input 2, the microphone, hears neither.
  std::erase(inputs, "Monitor of the default output");

  std::vector<std::unique_ptr<Source>> devices;
  for (const std::string& name : inputs) devices.push_back(Open(name));
  const std::string clip = NumberedClip{.options = H264WithBFrames, .frames = 250}.Write(directory.File("clip.mp4"));
  for (uint32_t output = 0; output < outputs.size(); ++output) {
    Player player(clip, 1);
    ORVA_SET_AUDIO_FILE_SOUND_RENDERER(player, output + 1);
    ORVA_SET_AUDIO_FILE_VOLUME(player, 100);
    ASSERT_EQ(ORVA_PLAY_FILE(player), 0u);
    // Recording starts only once the clip is under way, so the tone is there from the beginning.
    ASSERT_TRUE(player.AwaitPosition(1));
    const auto path = [&](size_t input) { return directory.File(std::to_string(input) + ".wav"); };
    // All inputs record during the same playback, so a sound that strays to a wrong device is
    // caught as well.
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

TEST_P(EachSoundServer, RecordsWhatIsHeardWhicheverOutputTheUserChooses) {
  if (GetParam()) server.SpeakAsPulseAudio();
  ASSERT_EQ(Outputs(), (Texts{"Living Room Speakers", "USB Headset"})); // their numbers go by the latest list
  const std::unique_ptr<Source> monitor = Open("Monitor of the default output");
  std::atomic<int> loud = 0, quiet = 0; // blocks, the second of them on end
  // The callback takes a single pointer, so the references to both counters travel together.
  struct Counts {
    std::atomic<int>&loud, &quiet;
  } counts = {loud, quiet};
  ORVA_REGISTER_AUDIO_PREVIEW_CALLBACK(
      *monitor,
      [](void*, double, uint8_t* pcm, uint32_t bytes, void* user) {
        const Counts& own = *static_cast<Counts*>(user);
        // A call without data becomes an empty span and counts as a quiet block. A block is loud
        // from one sample above 4000 on, about 0.12 of full scale.
        const std::span samples(reinterpret_cast<const int16_t*>(pcm), pcm ? bytes / 2 : 0);
        const bool isLoud = std::ranges::any_of(samples, [](int16_t each) { return each > 4000; });
        own.quiet = isLoud ? 0 : own.quiet + 1;
        own.loud += isLoud;
        return 0u;
      },
      &counts);
  const std::string clip = NumberedClip{.options = H264WithBFrames, .frames = 250}.Write(directory.File("clip.mp4"));
  // The speakers come twice, so the monitor has to follow a change there and back.
  const std::pair<const char*, uint32_t> outputs[] = {{"speakers", 1}, {"headset", 2}, {"speakers", 1}};
  for (const auto& [name, number] : outputs) {
    server.ChooseOutput(name);
    // The end of the previous clip may still be on its way. Only after 26 quiet blocks in a row is
    // the loud counter reset, so what it counts then comes from the new output.
    ASSERT_TRUE(WaitUntil([&] { return quiet > 25; }));
    loud = 0;
    Player player(clip, 1);
    ORVA_SET_AUDIO_FILE_SOUND_RENDERER(player, number);
    ORVA_SET_AUDIO_FILE_VOLUME(player, 100);
    ORVA_PLAY_FILE(player);
    EXPECT_TRUE(WaitUntil([&] { return loud > 25; })) << name;
  }
  // Following the user's choice must not look like a lost device.
  EXPECT_EQ(monitor->losses, 0);
  // The monitor was declared before the counters and would outlive them, so it is stopped while
  // the callback can still use them.
  ORVA_STOP(*monitor);
}

TEST_P(EachSoundServer, GivesEachMicrophoneOfAnInterfaceAChannelOfItsOwn) {
  if (GetParam()) server.SpeakAsPulseAudio();
  server.PlugInInterface();
  const std::string tones = WriteTones(directory.File("voices.wav"), "4.0", 4);
  // The AUX channels have no place in a room, which gives a mixer no reason to blend them. Without
  // PIPEWIRE_REMOTE the program looks for PipeWire at its default place, whatever the test process
  // has set.
  const ChildProcess voices("env -u PIPEWIRE_REMOTE pw-play --target interface --channel-map AUX0,AUX1,AUX2,AUX3 " +
                            tones);
  // A plugged device appears after a while, and it must be listed before it can be opened by name.
  ASSERT_TRUE(WaitUntil([] { return Outputs().size() == 3; }));
  const std::unique_ptr<Source> interface = Open("Monitor of Interface");
  // Open has already started the device, so the format changes while it runs. Thirty blocks are
  // let through before the recording.
  ASSERT_EQ(ORVA_SET_AUDIO_DEFAULT_OUTPUT_FORMAT(*interface, 4, 16, Rate), 0u);
  ASSERT_TRUE(GoesOn(interface->blocks, 30));
  ASSERT_TRUE(interface->Record(directory.File("heard.wav"), ORVA_RECORD_AUDIO_ONLY));
  ASSERT_TRUE(GoesOn(interface->blocks, 50));
  ASSERT_EQ(ORVA_STOP_RECORD(*interface, 0, 0, LongestWait), 0u);
  EXPECT_EQ(TonesIn(ReadMediaFile(directory.File("heard.wav")).audio.at(0).samples), (Texts{"1", "2", "3", "4"}));
}

TEST_P(EachSoundServer, PlaysSurroundSoundOnTheRightSpeakers) {
  if (GetParam()) server.SpeakAsPulseAudio();
  server.PlugInSurroundSpeakers();
  ASSERT_TRUE(WaitUntil([] { return Outputs().size() == 3; }));
  // A 5.0 clip has no bass: its fourth and fifth tones belong to the rear, and the fourth recorded
  // channel stays empty. With 5.1 each tone keeps its number.
  for (const auto& [speakers, channels, tones] :
       {std::tuple("5.0", 5, Texts{"1", "2", "3", "", "4", "5"}), {"5.1", 6, {"1", "2", "3", "4", "5", "6"}}}) {
    Player player(WriteTones(directory.File("film.wav"), speakers, channels), 1);
    ORVA_SET_AUDIO_FILE_SOUND_RENDERER(player, 3);
    ORVA_SET_AUDIO_FILE_VOLUME(player, 100);
    ORVA_PLAY_FILE(player);
    ASSERT_TRUE(player.AwaitPosition(1));
    const std::string path = directory.File(std::string(speakers) + ".wav");
    // The property stream.capture.sink records what the output plays instead of a microphone. The
    // channel map fixes the order in which the expected texts are written.
    ChildProcess recorder(
        "env -u PIPEWIRE_REMOTE pw-record -P '{ stream.capture.sink=true }' --target cinema "
        "--channels 6 --channel-map FL,FR,FC,LFE,RL,RR --rate 48000 --format s16 " +
        path);
    // One second has 48,000 * 6 * 2 = 576,000 bytes, so this waits for slightly more than a second
    // of sound.
    ASSERT_TRUE(WaitUntil([&] { return std::filesystem::exists(path) && std::filesystem::file_size(path) > 600'000; }))
        << recorder.Output();
    // An interrupt lets the recorder finish its file, which may be read only after it has ended.
    recorder.Signal(SIGINT);
    recorder.Wait();
    EXPECT_EQ(TonesIn(ReadMediaFile(path).audio.at(0).samples), tones) << speakers;
  }
}

TEST_P(EachSoundServer, AFileIsHeardWithItsPicturesAlsoWhereADeviceDelaysIt) {
  constexpr double ToneStart = 1;
  if (GetParam()) server.SpeakAsPulseAudio();
  server.PlugInSlowSpeakers();
  ASSERT_TRUE(WaitUntil([] { return Outputs().size() == 3; }));
  ASSERT_EQ(Outputs()[2], "Slow Speakers");
  using Clock = std::chrono::steady_clock;
  // The zero time means that nothing has been heard or seen yet.
  std::atomic<Clock::time_point> heard = Clock::time_point(), seen = heard.load();
  // The clip is sent to the slow output, but its sound is timed at the speakers, so the delay on
  // the way is included.
  const std::unique_ptr<Source> monitor = Open("Monitor of Living Room Speakers");
  ORVA_REGISTER_AUDIO_PREVIEW_CALLBACK(
      *monitor,
      [](void*, double, uint8_t* pcm, uint32_t bytes, void* user) {
        auto& time = *static_cast<std::atomic<Clock::time_point>*>(user);
        const std::span samples(reinterpret_cast<const int16_t*>(pcm), pcm ? bytes / 2 : 0);
        // Only the first loud block sets the time, later ones leave it alone.
        if (time.load() == Clock::time_point() &&
            std::ranges::any_of(samples, [](int16_t each) { return each > 4000; }))
          time = Clock::now();
        return 0u;
      },
      &heard);
  const NumberedClip clip = {.options = H264WithBFrames, .frames = 100, .toneStart = ToneStart};
  Player player(clip.Write(directory.File("clip.mp4")), 1);
  player.onFrame = [&](int number, std::span<uint8_t>) {
    // The tone begins one second into the clip, so the frame with the number of one second's
    // frames should be shown as it is heard.
    if (number == int(ToneStart * NumberedClip::FrameRate)) seen = Clock::now();
  };
  ORVA_SET_AUDIO_FILE_SOUND_RENDERER(player, 3);
  ORVA_SET_AUDIO_FILE_VOLUME(player, 100);
  ORVA_PLAY_FILE(player);
  ASSERT_TRUE(player.AwaitEnd());
  // A tone that was missed would leave the zero time and make the difference below meaningless.
  ASSERT_NE(heard.load(), Clock::time_point());
  // Otherwise it is late by half a second. On a busy machine the server leaves audio out, and what follows is early.
  EXPECT_NEAR(std::chrono::duration<double>(heard.load() - seen.load()).count(), 0, 0.35);
}

TEST_P(EachSoundServer, KeepsADeviceWhileTheProcessStandsStill) {
  if (GetParam()) server.SpeakAsPulseAudio();
  const std::unique_ptr<Source> microphone = Open("USB Headset");
  // The process rests twice for five seconds, with blocks in between to show that the sound had
  // resumed. Neither rest may count as a loss.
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
    // Each return of the microphone is expected to report a format again, so the count is taken
    // before unplugging. An equal number of losses and rounds means that one removal is reported
    // once.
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
