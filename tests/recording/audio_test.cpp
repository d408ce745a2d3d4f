// This tests tracks, mixing and conversion of fed audio.
#include "tests/recording/host.h"

#include <random>

namespace orva::test {
namespace {

// Feeds tones, counted samples and noise to a recorder, then examines either the finished file or
// the PCM that the display callback hands back. In the mixing tests `Add` queues PCM in a numbered
// input of a track and `Mix` then draws one mixed block from the inputs, so blocks have to be
// added before the mix that should contain them. The preview tests read `played` directly after a
// call. Conversion and noise removal are tested through the calls that bypass the mixer.
constexpr uint32_t AudioPreview = DirectPreview | ORVA_RECORD_AUDIO_ONLY;

// Nothing locks `played` or waits for it, so the tests that read it depend on the callback running
// within the feeding call. A test that starts the recorder several times has to clear it between
// the runs.
class Audio : public testing::Test {
 protected:
  Audio() {
    recorder.On(ORVA_REGISTER_AUDIO_DISPLAY_SHARE_RECORD_CALLBACK,
                [this](double, uint8_t* pcm, uint32_t length) { played.insert(played.end(), pcm, pcm + length); });
  }
  // Takes any element type, because 24-bit samples have no C++ type and are passed as plain bytes.
  template <class Sample>
  uint32_t Add(uint32_t track, uint32_t input, const std::vector<Sample>& pcm) {
    return ORVA_SET_AUDIO_MX_SHARE_RECORD_MIXING_UNCOMPRESSION_BUFFER(recorder.number, track, input, BytesOf(pcm),
                                                                      LengthOf(pcm));
  }
  uint32_t Mix(uint32_t track, double time = 0, uint32_t keepInSync = 0) {
    return ORVA_SET_AUDIO_MX_SHARE_RECORD_UNCOMPRESSION_BUFFER(recorder.number, track, time, keepInSync);
  }
  // The view points into `played`, so it is valid only until the next callback or `clear`.
  std::span<const int16_t> PlayedSamples() const {
    return {reinterpret_cast<const int16_t*>(played.data()), played.size() / 2};
  }

  TemporaryDirectory directory;
  const std::string path = directory.File("record.mp4");
  std::vector<uint8_t> played;
  // Being the last member, the recorder is destroyed first, while the buffer its callback fills
  // and the directory it writes to still exist.
  Recorder recorder;
};

TEST_F(Audio, EachTrackHasItsOwnMix) {
  recorder.Set({.tracks = 2});
  ASSERT_EQ(recorder.Start(path, Threaded), 0u);
  for (int index = 0; index < 30; ++index) {
    const auto tone = [&](double hertz) { return Tone(hertz, SampleRate, 2, index * 1600, 1600, 0.3); };
    // 800 samples at 24 kHz last as long as 1600 at 48 kHz, a thirtieth of a second. This input
    // therefore keeps pace with the others but has to be converted in rate and from mono to
    // stereo.
    const auto narrow = Tone(700, 24000, 1, index * 800, 800, 0.3);
    recorder.FeedFrame(index);
    ASSERT_EQ(Add(0, 0, tone(400)) | Add(1, 0, tone(1500)), 0u);
    ASSERT_EQ(ORVA_SET_AUDIO_MX_SHARE_RECORD_MIXING_UNCOMPRESSION_BUFFER_EX(recorder.number, 0, 15, 1, 16, 24000,
                                                                            BytesOf(narrow), LengthOf(narrow)),
              0u);
    ASSERT_EQ(Mix(0, recorder.TimeOf(index)) | Mix(1, recorder.TimeOf(index)), 0u);
  }
  // With two tracks the valid indices are 0 and 1, so 2 is the first to be refused.
  EXPECT_EQ(Add(2, 0, std::vector<int16_t>(2)), ORVA_STATUS_INVALID_ARGUMENT);
  recorder.Stop();

  const MediaFile file = ReadMediaFile(path);
  ASSERT_TRUE(Plays(file, 1, 2));
  // The zeros prove that the tracks stay apart: 1500 Hz goes only to track 1 and 400 Hz only to
  // track 0. The second channel is measured, which the mono 700 Hz must have reached as well.
  const std::tuple<int, double, double> amplitudes[] = {
      {0, 400, 0.3}, {0, 700, 0.3}, {0, 1500, 0}, {1, 400, 0}, {1, 1500, 0.3}};
  for (const auto& [track, hertz, amplitude] : amplitudes)
    EXPECT_NEAR(AmplitudeAt(file.audio[track].samples[1], SampleRate, hertz), amplitude, 0.03) << track << " " << hertz;
}

TEST_F(Audio, AMixHasNoGapsWhenItsInputsBringBlocksOfDifferentLengths) {
  constexpr int Frames = 150;
  ASSERT_EQ(recorder.Start(path), 0u);
  size_t added = 0;
  for (int index = 0; index < Frames; ++index) {
    recorder.FeedFrame(index);
    ASSERT_EQ(Add(0, 0, Tone(400, SampleRate, 2, size_t(index) * 1600, 1600, 0.3)), 0u);
    // Adds only blocks that are complete by the end of this frame: one at index 0 (1024 of 1600),
    // two at index 1 (3072 of 3200), one at index 2 (4096 of 4800). The second input thus trails
    // the first by a varying amount, always less than 1024 samples.
    for (; added + 1024 <= size_t(index + 1) * 1600; added += 1024)
      ASSERT_EQ(Add(0, 1, Tone(700, SampleRate, 2, added, 1024, 0.3)), 0u);
    ASSERT_EQ(Mix(0, recorder.TimeOf(index)), 0u);
  }
  recorder.Stop();
  const MediaFile file = ReadMediaFile(path);
  ASSERT_TRUE(Plays(file, 1, 1));
  // A hole lengthens the span between start and end but adds no samples, so the two agree only if
  // the blocks join up.
  EXPECT_NEAR(file.audio[0].endTime - file.audio[0].startTime, file.audio[0].Seconds(), 0.002) << "there are gaps";
  EXPECT_NEAR(file.audio[0].Seconds(), Frames / 30.0, 0.06);
}

TEST_F(Audio, MixClipsAtEverySampleWidthAndKeepsWhatIsLeftOver) {
  using Bytes = std::vector<uint8_t>;
  // Samples of 8 bits are unsigned around 128: 250 + 200 - 128 = 322 clips to 255, 10 + 60 - 128 =
  // -58 clips to 0, and 138 + 100 - 128 gives 110. The wider ones are signed and little-endian: in
  // 24 bits 0x700000 twice exceeds the maximum and becomes 0x7FFFFF, while 255 + 1 carries into
  // the second byte. The end of each longer block has no partner and must come out unchanged.
  const struct {
    uint32_t bits;
    Bytes shorter, longer, expected;
  } cases[] = {
      {8, {250, 10, 138}, {200, 60, 100, 7}, {255, 0, 110, 7}},
      {16, {0xFF, 0x7F, 0, 0x80, 5, 0}, {1, 0, 0xFF, 0xFF, 0xFE, 0xFF, 7, 1}, {0xFF, 0x7F, 0, 0x80, 3, 0, 7, 1}},
      {24, {0, 0, 0x70, 0xFF, 0, 0}, {0, 0, 0x70, 1, 0, 0, 7, 8, 9}, {0xFF, 0xFF, 0x7F, 0, 1, 0, 7, 8, 9}},
  };
  for (const auto& [bits, shorter, longer, expected] : cases) {
    played.clear();
    recorder.Set({.audio = ORVA_AUDIO_PCM, .channels = 1, .bits = bits});
    ASSERT_EQ(recorder.Start("", AudioPreview), 0u);
    Add(0, 3, shorter);
    Add(0, 9, longer);
    Mix(0);
    // The first mix stops where the shorter input ends. The two further calls together must
    // deliver the rest once and add nothing after it.
    EXPECT_EQ(played.size(), shorter.size());
    Mix(0);
    Mix(0);
    EXPECT_EQ(played, expected) << bits;
    recorder.Stop();
  }
}

TEST_F(Audio, AWholePieceMayBePutIntoAnInputAhead) {
  constexpr int Seconds = 90;
  recorder.Set({.audio = ORVA_AUDIO_PCM, .channels = 1});
  ASSERT_EQ(recorder.Start("", AudioPreview), 0u);
  // Each second is filled with its own number, so the mixed sample tells which second was at the
  // front of the queue. Second 0 gives 0 + 7 = 7; had the ten oldest seconds been dropped, it
  // would be 17.
  for (int16_t second = 0; second < Seconds; ++second) Add(0, 1, std::vector<int16_t>(SampleRate, second));
  Add(0, 0, std::vector<int16_t>{7});
  Mix(0);
  EXPECT_EQ(played, (std::vector<uint8_t>{7, 0}));
}

TEST_F(Audio, AWholePieceMayBeFedBeforeTheFirstFrame) {
  constexpr uint32_t Seconds = 24, Channels = 8;
  recorder.Set({.audio = ORVA_AUDIO_PCM, .channels = Channels, .bits = 32});
  // The same 24 seconds arrive once as a single block of 36,864,000 bytes and once as 96 blocks of
  // a quarter of a second, whose times advance by 0.25.
  for (const uint32_t calls : {1u, 4u * Seconds}) {
    ASSERT_EQ(recorder.Start(path), 0u);
    const std::vector<int32_t> part(Seconds * SampleRate / calls * Channels, 1 << 20);
    for (uint32_t call = 0; call < calls; ++call)
      ASSERT_EQ(ORVA_SET_AUDIO_SHARE_RECORD_UNCOMPRESSION_BUFFER(recorder.number, BytesOf(part), LengthOf(part),
                                                                 recorder.TimeOf(0) + double(call * Seconds) / calls),
                0u);
    // The only video frame comes after all the audio, at the time where the audio began.
    ASSERT_EQ(recorder.FeedFrame(0), 0u);
    recorder.Stop();
    const MediaFile file = ReadMediaFile(path);
    ASSERT_TRUE(Plays(file, 1, 1)) << calls;
    EXPECT_NEAR(file.audio[0].Seconds(), Seconds, 0.01) << calls;
  }
}

TEST_F(Audio, MusicThatIsFedAheadIsPlayedWholeAndInTime) {
  constexpr double Step = 0.02;
  constexpr size_t Block = 960, Lead = 3 * SampleRate;
  recorder.Set({.audio = ORVA_AUDIO_PCM, .channels = 1});
  ASSERT_EQ(recorder.Start("", AudioPreview), 0u);
  double time = 10000;
  const auto mix = [&](double seconds, const std::function<void()>& feed) {
    // Half a step of tolerance keeps rounding in the repeated additions from causing one call too
    // many.
    for (const double end = time + seconds; time < end - Step / 2; time += Step) {
      feed();
      ASSERT_EQ(Mix(0, time, /*keepInSync=*/1), 0u);
    }
  };
  const auto microphone = [&] { Add(0, 0, std::vector<int16_t>(Block)); };
  // Input 1 is heard briefly and then stays empty for a minute, so the music later returns to an
  // input that has been used before and gone quiet.
  Add(0, 1, std::vector<int16_t>(10 * Block, 1)); // a signal
  mix(60, microphone);

  played.clear();
  int16_t value = 0;
  const auto music = [&](size_t length) {
    std::vector<int16_t> samples(length);
    // Counts 1 to 30000 and then starts at 1 again. A skipped, repeated or altered sample breaks
    // the succession, and 0 never occurs in it.
    for (int16_t& sample : samples) sample = value = int16_t(value % 30000 + 1);
    Add(0, 1, samples);
  };
  // The music gets three seconds of lead and from then on one block for each block mixed. That
  // reserve feeds the mixes further down, where nothing is added any more.
  music(Lead);
  mix(10, [&] { microphone(), music(Block); });
  // The silent microphone adds 0, so the output must equal the music's own count. More than half a
  // second must have been played before this is called, as the span is cut there.
  const auto isWhole = [&] {
    const auto samples = PlayedSamples().subspan(SampleRate / 2); // it fades in
    return std::ranges::adjacent_find(samples, [](int a, int b) { return b != a % 30000 + 1; }) == samples.end();
  };
  EXPECT_TRUE(isWhole());
  // The microphone rests, and the host's clock is set, or stands still for a moment.
  for (const double change : {3600, -7200}) {
    time += change;
    mix(0.5, [] {});
  }
  // The time no longer advances here. A block for each of these calls would add half a second,
  // more than the tolerance of the length check allows.
  for (int i = 0; i < 25; ++i) Mix(0, time, /*keepInSync=*/1);
  EXPECT_TRUE(isWhole());
  // Ten seconds with the microphone and half a second after each of the two clock changes make 11.
  EXPECT_NEAR(double(PlayedSamples().size()) / SampleRate, 11, 0.2);
}

TEST_F(Audio, ConversionLosesNoFractionOfASample) {
  constexpr int Blocks = 441, Frames = 1000; // ten seconds, in blocks that give no whole number at the new rate
  recorder.Set({.channels = 1});
  ASSERT_EQ(recorder.Start("", AudioPreview), 0u);
  const auto feed = [&](uint32_t channels, const std::vector<int16_t>& pcm) {
    return ORVA_SET_AUDIO_SHARE_RECORD_UNCOMPRESSION_BUFFER_EX(recorder.number, channels, 16, 44100, BytesOf(pcm),
                                                               LengthOf(pcm), 0);
  };
  for (int block = 0; block < Blocks; ++block) ASSERT_EQ(feed(2, Tone(500, 44100, 2, block * Frames, Frames)), 0u);
  // A block of 1000 frames becomes 1088.4 samples at 48 kHz. Cutting each one to 1088 would give
  // 479,808 in the end, 192 fewer than the 480,000 expected.
  EXPECT_EQ(PlayedSamples().size(), 10 * SampleRate);
  EXPECT_NEAR(AmplitudeAt(PlayedSamples(), SampleRate, 500), 0.5, 0.02);
  // The same call with six channels must be refused when the recording has one.
  EXPECT_EQ(feed(6, std::vector<int16_t>(600)), ORVA_STATUS_NOT_SUPPORTED);
}

TEST_F(Audio, NoiseIsRemovedFromTheMomentOfTheSwitch) {
  std::minstd_rand random;
  const auto levelAfterTwoSeconds = [&] {
    for (int block = 0; block < 100; ++block) {
      std::vector<int16_t> noise(960);
      for (int16_t& sample : noise) sample = int16_t(int(random() % 2001) - 1000);
      // Only the last of the 100 blocks survives, so the level is taken after the noise removal
      // has had two seconds to adapt.
      played.clear();
      ORVA_SET_AUDIO_SHARE_RECORD_UNCOMPRESSION_BUFFER(recorder.number, BytesOf(noise), LengthOf(noise), 0);
    }
    return std::ranges::max(PlayedSamples());
  };
  recorder.Set({.channels = 1});
  ASSERT_EQ(recorder.Start("", AudioPreview), 0u);
  EXPECT_GT(levelAfterTwoSeconds(), 950);
  ORVA_SET_AUDIO_SHARE_RECORD_NOISE_REMOVAL(recorder.number, 1);
  EXPECT_LT(levelAfterTwoSeconds(), 600);
  ORVA_SET_AUDIO_SHARE_RECORD_NOISE_REMOVAL(recorder.number, 0);
}

// Studio interfaces deliver 24 or 32 bits, and a pipe gives blocks of 64 KB, which may end within a sample.
TEST(FedAudio, MayHaveMoreBitsAndBlocksThatEndAnywhere) {
  constexpr uint32_t PipeBytes = 65536, Second = 3;
  enum Way { Plain, Packets, Mixed };
  struct Case {
    uint32_t audio, bits, channels;
    Way way;
  };
  constexpr Case cases[] = {{ORVA_AUDIO_AAC, 24, 2, Plain}, {ORVA_AUDIO_AAC, 32, 2, Mixed},
                            {ORVA_AUDIO_MP3, 24, 2, Plain}, {ORVA_AUDIO_PCM, 24, 2, Mixed},
                            {ORVA_AUDIO_PCM, 16, 6, Plain}, {ORVA_AUDIO_PCM, 24, 2, Packets}};
  const TemporaryDirectory directory;
  const std::string path = directory.File("a.mp4");
  for (const auto& [audio, bits, channels, way] : cases) {
    SCOPED_TRACE(testing::Message() << "audio " << audio << ", " << bits << " bits, way " << way);
    // The zero bytes go in front, as the least significant ones: one for 24 bits, two for 32. The
    // 16-bit tone so fills the upper part of each sample and keeps its relative level.
    const uint32_t padding = bits / 8 - 2;
    std::vector<uint8_t> pcm;
    for (const int16_t sample : Tone(1000, SampleRate, channels, 0, Second * SampleRate)) {
      pcm.insert(pcm.end(), padding, 0);
      pcm.push_back(uint8_t(sample));
      pcm.push_back(uint8_t(sample >> 8));
    }
    Recorder recorder(7, {.audio = audio, .channels = channels, .bits = bits});
    const auto feed = [&](size_t at, size_t most) {
      const uint32_t length = uint32_t(std::min(most, pcm.size() - at));
      // The time follows from the byte position. Stereo at 24 bits has 288,000 bytes a second, so
      // the block at byte 66,536 is stamped about 1.231.
      const double time = 1 + double(at) / (SampleRate * channels * bits / 8);
      if (way == Plain) ORVA_SET_AUDIO_SHARE_RECORD_UNCOMPRESSION_BUFFER(7, &pcm[at], length, time);
      if (way == Packets) ORVA_SET_AUDIO_MX_SHARE_RECORD_COMPRESSION_BUFFER(7, 0, &pcm[at], length, time);
      if (way == Mixed) {
        ORVA_SET_AUDIO_MX_SHARE_RECORD_MIXING_UNCOMPRESSION_BUFFER(7, 0, 0, &pcm[at], length);
        ORVA_SET_AUDIO_MX_SHARE_RECORD_UNCOMPRESSION_BUFFER(7, 0, time, /*keepInSync=*/0);
      }
    };
    // The stream already runs when the recording starts. For 24-bit stereo, 1000 bytes are 166
    // frames of 6 bytes and 4 bytes more, so the first block after the start begins inside a
    // frame.
    constexpr size_t BeforeStart = 1000;
    feed(0, BeforeStart);
    ASSERT_EQ(recorder.Start(path, Direct | ORVA_RECORD_AUDIO_ONLY), 0u);
    for (size_t at = BeforeStart; at < pcm.size(); at += PipeBytes) feed(at, PipeBytes);
    recorder.Stop();
    const AudioTrack track = ReadMediaFile(path).audio.at(0);
    EXPECT_NEAR(track.Seconds(), Second, 0.1);
    // A single byte out of step would turn the tone into noise in every channel. The first half
    // second is left out, so what the encoder does at the start doesn't count.
    for (const std::vector<int16_t>& samples : track.samples)
      EXPECT_NEAR(AmplitudeAt(std::span(samples).subspan(SampleRate / 2, 2 * SampleRate), SampleRate, 1000), 0.5, 0.05);
  }
}

} // namespace
} // namespace orva::test
