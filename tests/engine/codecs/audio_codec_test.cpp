/*
 * Sends a tone through the engine's audio encoders and checks what comes back from its decoders or
 * from a media file. ToPcm and FirstChannel translate between 16-bit samples and the PCM of a
 * Format, and EncodeSecond turns one second of tone into packets. The format has to be set before
 * the first packet goes in, and a drain ends each second, after which the same encoder takes the
 * next one. The other tests check what encoders refuse and that a decoder respects the size of its
 * output buffer.
 */
#include "engine/api/color_space.h"
#include "tests/engine/codecs/open_component.h"
#include "tests/support/media_file.h"
#include "tests/support/temporary_directory.h"

#include <gtest/gtest.h>

#include <cstring>

namespace orva::test {
namespace {

constexpr double Hertz = 1000;
// Times count in steps of 100 nanoseconds.
constexpr uint64_t Second = 10'000'000;

struct Format {
  std::string codec;
  uint32_t channels, bits, rate;
  // Samples per channel in one packet. It stays 0 where a test doesn't calculate with packets.
  uint32_t frameSamples = 0;
  // One sample of all channels together, so 6 channels of 24 bits take 18 bytes.
  uint32_t FrameBytes() const { return channels * bits / 8; }
};
// GoogleTest finds this by the type of its argument and names the format in messages about a
// failure.
void PrintTo(const Format& f, std::ostream* out) {
  *out << f.codec << "_" << f.channels << "_" << f.bits << "_" << f.rate;
}

std::vector<uint8_t> ToPcm(const std::vector<int16_t>& samples, uint32_t bits) {
  std::vector<uint8_t> pcm(samples.size() * bits / 8);
  for (size_t i = 0; i < samples.size(); ++i) {
    // PCM of 8 bits is unsigned with silence at 128: -32768 becomes 0 and 32767 becomes 255.
    if (bits == 8) pcm[i] = uint8_t(samples[i] / 256 + 128);
    // The sample goes into the two highest bytes of its little-endian slot. With 24 bits the first
    // one is copied to offset 1, and byte 0 stays zero.
    if (bits > 8) std::memcpy(&pcm[(i + 1) * bits / 8 - 2], &samples[i], 2);
  }
  return pcm;
}

std::vector<int16_t> FirstChannel(const std::vector<uint8_t>& pcm, const Format& format) {
  std::vector<int16_t> samples(pcm.size() / format.FrameBytes());
  for (size_t i = 0; i < samples.size(); ++i) {
    const uint8_t* sample = &pcm[i * format.FrameBytes()];
    if (format.bits == 8) samples[i] = int16_t((*sample - 128) * 256);
    // Takes the two highest bytes again, so whatever a decoder puts into the lower bits is
    // dropped.
    if (format.bits > 8) std::memcpy(&samples[i], sample + format.bits / 8 - 2, 2);
  }
  return samples;
}

// Encodes one second of tone from `startTime` on, in pieces of uneven length.
Samples EncodeSecond(EngineHandle encoder, const Format& format, uint64_t startTime) {
  uint32_t longest = 0;
  EXPECT_TRUE(LUMSDK_CODEC_GET_FRAME_SIZE(encoder, &longest));
  Samples samples;
  // If the frame size could not be read, `longest` is 0 and no turn would make progress, so the
  // loop must not start.
  for (uint32_t done = 0, turn = 0; done < format.rate && longest; ++turn) {
    // Each third turn, beginning with the first, gives only a third of a frame: 341, 1024, 1024,
    // 341 and so on for 1024. The encoder has to join the pieces itself.
    const uint32_t count = std::min(turn % 3 ? longest : longest / 3, format.rate - done);
    const auto pcm = ToPcm(Tone(Hertz, format.rate, format.channels, done, count), format.bits);
    Packet out;
    EXPECT_TRUE(
        LUMSDK_CODEC_ENCODE(encoder, pcm.data(), uint32_t(pcm.size()), startTime + done * Second / format.rate, &out));
    samples.Keep(out);
    done += count;
  }
  // Fetches what the encoder still holds. Without this the end of the tone would be missing and
  // would turn up in the next second.
  samples.Drain(encoder);
  return samples;
}

class AudioCodec : public testing::TestWithParam<Format> {};
// The last number is the packet length that the times below are checked against. For OPUS and the
// G codecs it is 20 ms, such as 44100 / 50 = 882.
const Format formats[] = {
    {"AAC", 2, 16, 48000, 1024},      {"AAC", 1, 8, 22050, 1024},  {"AAC", 6, 24, 48000, 1024},
    {"AAC.ADTS", 8, 32, 44100, 1024}, {"MP2", 2, 16, 48000, 1152}, {"MP2", 1, 16, 16000, 1152},
    {"MP3", 2, 16, 44100, 1152},      {"MP3", 1, 16, 8000, 576},   {"OPUS", 2, 16, 48000, 960},
    {"OPUS", 2, 16, 44100, 882},      {"AC3", 6, 16, 48000, 1536}, {"G711.ALAW", 1, 16, 8000, 160},
    {"G711.ULAW", 2, 16, 48000, 960}, {"G722", 1, 16, 16000, 320}, {"G726", 1, 16, 8000, 160},
    {"G726", 2, 16, 48000, 960}};
INSTANTIATE_TEST_SUITE_P(, AudioCodec, testing::ValuesIn(formats));

TEST_P(AudioCodec, AllOfAToneComesBackAtItsTimeAlsoAfterADrain) {
  const Format& format = GetParam();
  const OpenComponent encoder("Encoder (" + format.codec + ")", EncoderRecord{});
  ASSERT_TRUE(LUMSDK_SET_FORMAT(encoder, format.channels, format.bits, format.rate, 0u));
  // The encoder stays open for both rounds, so the second one shows that it starts afresh after a
  // drain, at a later time. The decoder is new in each round.
  for (const uint64_t startTime : {uint64_t(0), 5 * Second}) {
    const OpenComponent decoder("Decoder (" + format.codec + ")", DecoderRecord{});
    ASSERT_TRUE(LUMSDK_SET_FORMAT(decoder, format.channels, format.bits, format.rate));
    std::vector<uint8_t> pcm, out(2 * format.frameSamples * format.FrameBytes());
    uint64_t position = 0;
    for (const Sample& sample : EncodeSecond(encoder, format, startTime)) {
      // Two steps are left for rounding. The second AAC packet at 48000 Hz is due at 1024 *
      // 10000000 / 48000 = 213333.
      EXPECT_NEAR(double(sample.shown), double(startTime + position * Second / format.rate), 2);
      position += format.frameSamples;
      uint32_t length = 0;
      ASSERT_TRUE(LUMSDK_CODEC_DECODE_EX(decoder, sample.bytes.data(), uint32_t(sample.bytes.size()), out.data(),
                                         uint32_t(out.size()), &length));
      pcm.insert(pcm.end(), out.begin(), out.begin() + length);
    }
    const std::vector<int16_t> audio = FirstChannel(pcm, format);
    // Codecs add near silence before and after the tone. The threshold cuts it off, and the tone
    // passes it in each of its periods.
    const auto isLoud = [](int16_t sample) { return std::abs(sample) > 8000; };
    const auto first = std::ranges::find_if(audio, isLoud);
    // base() points behind the last loud sample. If nothing is loud, `last` is the beginning and
    // `first` the end, so the length is not positive and the check below stops the test.
    const auto last = std::find_if(audio.rbegin(), audio.rend(), isLoud).base();
    ASSERT_NEAR(double(last - first) / format.rate, 1.0, 0.004);
    EXPECT_NEAR(AmplitudeAt({first, last}, format.rate, Hertz), 0.5, 0.05);
  }
}

TEST(AudioEncoder, StreamsWithHeadersPlayByThemselvesAtTheirBitRate) {
  for (const auto& [codec, fileName, bitRate] : {std::tuple{"AAC.ADTS", "tone.aac", 100'000u},
                                                 {"MP2", "tone.mp2", 64'000u},
                                                 {"MP3", "tone.mp3", 100'000u},
                                                 {"AC3", "tone.ac3", 100'000u}}) {
    SCOPED_TRACE(codec);
    const OpenComponent encoder(std::string("Encoder (") + codec + ")", EncoderRecord{});
    ASSERT_TRUE(LUMSDK_SET_FORMAT(encoder, 2u, 16u, 44100u, bitRate)); // only AAC has just 100 kbit/s
    const std::string stream = EncodeSecond(encoder, {codec, 2, 16, 44100}, 0).Joined();
    // The stream lasts one second, so its bits are its bit rate.
    EXPECT_LT(stream.size() * 8, bitRate * 1.15);
    const TemporaryDirectory directory;
    const MediaFile file = ReadMediaFile(directory.Write(fileName, stream));
    EXPECT_EQ(file.errors, std::vector<std::string>{});
    EXPECT_EQ(file.audio.at(0).channels, 2);
    EXPECT_NEAR(AmplitudeAt(file.audio[0].samples[1], 44100, Hertz), 0.5, 0.05);
  }
}

TEST(AudioEncoder, RefusesWhatItsCodecCannotCarry) {
  const Format refused[] = {{"AAC", 2, 16, 47000}, {"AAC", 7, 16, 48000}, {"AAC", 0, 16, 48000},
                            {"AAC", 2, 12, 48000}, {"MP3", 6, 16, 48000}, {"MP2", 2, 16, 96000},
                            {"AC3", 2, 16, 8000},  {"G722", 9, 16, 16000}};
  const std::vector<uint8_t> pcm(8192);
  Packet out;
  for (const Format& format : refused) {
    const OpenComponent encoder("Encoder (" + format.codec + ")", EncoderRecord{});
    EXPECT_FALSE(LUMSDK_SET_FORMAT(encoder, format.channels, format.bits, format.rate, 0u));
    // A refused format must leave the encoder unusable and not with some default.
    EXPECT_FALSE(LUMSDK_CODEC_ENCODE(encoder, pcm.data(), 64, 0, &out));
  }
  const OpenComponent encoder("Encoder (AAC)", EncoderRecord{});
  ASSERT_TRUE(LUMSDK_SET_FORMAT(encoder, 2u, 16u, 48000u, 0u));
  // 8192 bytes are 2048 samples of 4 bytes, where an AAC frame has 1024.
  EXPECT_FALSE(LUMSDK_CODEC_ENCODE(encoder, pcm.data(), uint32_t(pcm.size()), 0, &out)); // two frames at once
}

TEST(AudioDecoder, KeepsToItsCapacity) {
  const OpenComponent decoder("Decoder (G711.ALAW)", DecoderRecord{});
  ASSERT_TRUE(LUMSDK_SET_FORMAT(decoder, 1u, 16u, 8000u));
  // 160 codes become 160 samples of 16 bits, which is 320 bytes and one more than there is room
  // for.
  std::vector<uint8_t> codes(160), out(319);
  // Starts at 1 to show that the refusal sets it to 0.
  uint32_t length = 1;
  EXPECT_FALSE(LUMSDK_CODEC_DECODE_EX(decoder, codes.data(), 160, out.data(), 319, &length));
  EXPECT_EQ(length, 0u);
}

} // namespace
} // namespace orva::test
