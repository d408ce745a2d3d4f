/*
 * Drives simulated cards, whose signal, speed and number of pictures are set by text commands, and
 * checks what comes out of their video, audio and encoder outputs. ScriptedDevices names the cards
 * first, then components are opened by name, given a format and run, and Receivers collect the
 * samples. With "speed max" and a fixed number of pictures, the tests can expect exact counts,
 * times and frame numbers. More pictures can be ordered later through Command.
 */
#include "engine/engine.h"
#include "tests/engine/capture/rig.h"
#include "tests/support/media_file.h"
#include "tests/support/temporary_directory.h"

namespace orva::test {
namespace {

using namespace std::chrono_literals;

MediaFile Decode(const std::vector<Delivery>& samples) {
  std::string stream;
  for (const Delivery& sample : samples) stream.append(sample.bytes.begin(), sample.bytes.end());
  // The temporary directory lives until the end of this statement, so the file is there while it
  // is read.
  return ReadMediaFile(TemporaryDirectory().Write("stream.h264", stream));
}

TEST(ScriptedCard, ExistsOnlyWhenItIsNamedAndHasOnlyItsParts) {
  const ScriptedDevices devices("Card=parts sound;Missing=card out");
  // A part opens under the card's name with a suffix. A card that is out is in the list but can't
  // be opened, and names that aren't in it don't exist at all.
  const std::pair<const char*, bool> cases[] = {{"Card", true},
                                                {"Card, Brisan WaveIn", true},
                                                {"Card, Brisan Encoder", false},
                                                {"Other", false},
                                                {"Missing", false},
                                                {"Tolvek Brisan Video Capture (KVM)", false}};
  for (const auto& [name, exists] : cases) EXPECT_EQ(Opened(name, CapturePin{}) >= 0, exists) << name;
}

TEST(ScriptedCard, SendsNumberedFramesInEveryLayout) {
  const ScriptedDevices devices("Card=speed max,pictures 3");
  struct Case {
    uint32_t set, bits, delivered;
  };
  // Colour space 0 means RGB of the given bit count, and a card set to Mjpg delivers decoded Yv12.
  // The other layouts arrive as they were set.
  std::vector<Case> cases = {{0, 24, color::Bgr24}, {0, 32, color::Bgra32}, {color::Mjpg, 24, color::Yv12}};
  for (const uint32_t same :
       {color::Yuy2, color::Yv12, color::I420, color::Nv12, color::Yv24, color::P010, color::P210, color::Y416})
    cases.push_back({same, 0, same});
  for (const auto& [set, bits, delivered] : cases) {
    SCOPED_TRACE(delivered);
    Receiver video;
    const Opened card("Card", video.Pin());
    // A width of 180 is no multiple of 16, so padded rows would show in the number of bytes.
    ASSERT_TRUE(LUMSDK_SET_FORMAT(card, set, 180, 100, bits, 30.0));
    LUMSDK_RUN(card);
    const Delivery third = video.Await(3)[2];
    ASSERT_EQ(third.bytes.size(), FrameBytes(delivered, 180, 100));
    const RgbFrame frame = ReadFrame(delivered, 180, 100, third.bytes);
    // Numbering starts at 0, so the third frame has number 2.
    EXPECT_EQ(ReadNumber(frame), 2);
    EXPECT_TRUE(HasBars(frame, 6));
  }
}

TEST(ScriptedCard, RefusesFormatsThatNoFrameHas) {
  const ScriptedDevices devices("Card");
  const Opened card("Card", CapturePin{});
  // An odd width can't be halved for chroma. Each of the next calls likewise spoils one thing: the
  // size, the rate, or the layout, as this output sends no H.264.
  EXPECT_FALSE(LUMSDK_SET_FORMAT(card, color::Yv12, 321, 240, 12, 30.0));
  EXPECT_FALSE(LUMSDK_SET_FORMAT(card, color::Yv12, 0, 0, 12, 30.0));
  EXPECT_FALSE(LUMSDK_SET_FORMAT(card, color::Yv12, 320, 240, 12, 0.0));
  EXPECT_FALSE(LUMSDK_SET_FORMAT(card, color::H264, 320, 240, 24, 30.0));
}

TEST(ScriptedCard, ReportsItsSignalAsCardsDo) {
  const ScriptedDevices devices("Card");
  struct Case {
    const char* commands;
    uint32_t input;
    // Size is width << 16 | height. An interlaced signal reports the height of one field, 540 for
    // 1080i, and 59.94 is reported as 60 with isFractional set. In inputsWithSignal, input 1
    // counts as 2 and input 3 as 4; it covers inputs that aren't selected too, while the other
    // values are 0 if the selected input has no signal.
    uint32_t locked, size, rate, isFractional, sampleRate, inputsWithSignal;
  } const cases[] = {
      {"", 0, 1, 1920 << 16 | 1080, 60, 0, 48000, 7},
      {"format 1920x1080i 59.94,audio 44100", 0, 1, 1920 << 16 | 540, 60, 1, 44100, 7},
      {"audio off", 0, 1, 1920 << 16 | 1080, 60, 0, 0, 7},
      {"signal off,input 1 signal on", 0, 0, 0, 0, 0, 0, 2},
      {"signal off,input 3 signal on,input 3 format 1280x720 50", 3, 1, 1280 << 16 | 720, 50, 0, 48000, 4},
      {"at 0 signal off,at 1000 signal on", 0, 0, 0, 0, 0, 0, 0},
      {"card out", 0, 0, 0, 0, 0, 0, 0},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.commands);
    // A new card for each case, so that commands don't add up.
    const Opened card("Card", CapturePin{});
    LUMSDK_SET_INPUT(card, c.input);
    ASSERT_TRUE(card.Command(c.commands));
    EXPECT_EQ(std::tuple(uint32_t(card.IsLocked()), card.Property(210), card.Property(208), card.Property(241),
                         card.Property(253), card.Property(239)),
              std::tuple(c.locked, c.size, c.rate, c.isFractional, c.sampleRate, c.inputsWithSignal));
  }
  // These lack a value, have an impossible size or are no commands at all.
  for (const char* wrong : {"signal", "format 0x0 30", "format 320x240", "property 1", "dance"})
    EXPECT_FALSE(Opened("Card", CapturePin{}).Command(wrong)) << wrong;
}

TEST(ScriptedCard, LocksAnAnalogueSignalOnlyAtItsStandardAndReadsScriptFiles) {
  const TemporaryDirectory directory;
  // A path stands in place of the commands here. In the file, lines separate commands and # begins
  // a comment.
  const ScriptedDevices devices("Card=" +
                                directory.Write("script", "standard 0x10 # 50 Hz, please\nproperty 0 0x1234\n"));
  const Opened card("Card", CapturePin{}), second("Card", CaptureRecord{}, 1);
  EXPECT_EQ(card.Property(0), 0x1234u);
  EXPECT_FALSE(card.IsLocked());
  LUMSDK_SET_STANDARD(card, 0x10);
  EXPECT_TRUE(card.IsLocked());
  EXPECT_FALSE(second.IsLocked()) << "every index is a card of its own";
  uint32_t standard = 0;
  // Detection finds the standard of the signal even on a card that isn't locked because another
  // standard is set.
  LUMSDK_AUTO_STANDARD_DETECTION(second, &standard);
  EXPECT_EQ(standard, 0x10u);
}

TEST(ScriptedCard, SendsNothingWithoutASignalWhileTimeGoesOn) {
  const ScriptedDevices devices("Card=format 64x32 100,signal off");
  Receiver video;
  const Opened card("Card", video.Pin());
  LUMSDK_RUN(card);
  std::this_thread::sleep_for(800ms);
  EXPECT_EQ(video.Count(), 0u);
  card.Command("signal on");
  // About 0.8 seconds have passed by now. If the clock stood still without a signal, the first
  // frame would have a time near 0; the low limit leaves room for delays.
  EXPECT_GE(video.Await(1)[0].time, 0.25);
}

TEST(ScriptedCard, PutsAncillaryLinesInFrontAndStacksFields) {
  const ScriptedDevices devices("Card=format 128x64i 60,speed max,pictures 1");
  Receiver video;
  const Opened card("Card", video.Pin());
  // Bytes in a row of Yuy2, two for each pixel.
  constexpr size_t Row = 128 * 2;
  LUMSDK_SET_CUSTOM_PROPERTY(card, 237, 3);
  LUMSDK_SET_CUSTOM_PROPERTY(card, 236, 1);
  // 67 rows are 3 ancillary lines and 64 rows of picture. The bytes checked below lie in the
  // first, second and third of these lines.
  LUMSDK_SET_FORMAT(card, color::Yuy2, 128, 67, 16, 30.0);
  LUMSDK_RUN(card);
  const std::vector<uint8_t> withLines = video.Await(1)[0].bytes;
  EXPECT_EQ(std::tuple(withLines[0], withLines[Row], withLines[3 * Row - 1]), std::tuple(1, 2, 3));
  // This is a view into withLines, which has to live until the comparison at the end.
  const auto woven = std::span(withLines).subspan(3 * Row);
  EXPECT_TRUE(HasBars(ReadFrame(color::Yuy2, 128, 64, woven)));

  LUMSDK_STOP(card);
  card.Command("fields stacked,pictures 1");
  LUMSDK_SET_FORMAT(card, color::Yuy2, 128, 64, 16, 30.0);
  LUMSDK_RUN(card);
  const std::vector<uint8_t> stacked = video.Await(1)[0].bytes;
  // Stacking puts the odd rows in the upper half and the even ones below: row 0 is found at 32,
  // row 1 at 0, row 2 at 33 and row 63 at 31.
  for (size_t y = 0; y < 64; ++y)
    EXPECT_EQ(std::memcmp(&woven[y * Row], &stacked[((y % 2 ? 0 : 32) + y / 2) * Row], Row), 0) << y;
}

TEST(ScriptedCard, KeepsItsAudioInSyncWithItsFramesAtFullSpeed) {
  const ScriptedDevices devices("Card=format 64x32 50,speed max,pictures 100");
  Receiver video, audio;
  const Opened card("Card", video.Pin()), tone("Card, Brisan WaveIn", audio.Pin());
  ASSERT_TRUE(LUMSDK_SET_FORMAT(tone, 1u, 16u, 16000u));
  // The volume must not reach the delivered samples, whose amplitudes are checked below.
  LUMSDK_SET_VOLUME(tone, 0, 0);
  LUMSDK_RUN(card), LUMSDK_RUN(tone);
  const auto blocks = audio.Await(100);
  const std::vector<int16_t> samples = Channel(blocks, 1);
  // At 50 frames a second each block has 16000 / 50 = 320 samples, so 100 blocks are 32000 samples
  // or two seconds, and block 50 begins at 1.
  ASSERT_EQ(samples.size(), 32000u);
  EXPECT_DOUBLE_EQ(blocks[50].time, 1);
  // The second second starts with a loud tone of 1000 Hz for 1600 samples, or 0.1 seconds; the
  // rest is a quiet one of 250 Hz.
  EXPECT_NEAR(AmplitudeAt(std::span(samples).subspan(16000, 1600), 16000, 1000), 0.5, 0.01);
  EXPECT_NEAR(AmplitudeAt(std::span(samples).subspan(17600), 16000, 250), 0.05, 0.01);
  // Time for surplus samples to show up. Exactly 100 pictures must have come, and no audio beyond
  // the 100 blocks taken.
  std::this_thread::sleep_for(30ms);
  EXPECT_EQ(std::tuple(video.Count(), audio.Count(), card.Property(60001)), std::tuple(100u, 0u, 100u));
}

TEST(ScriptedCard, EncodesAsItsCompressionPropertiesSay) {
  const ScriptedDevices devices("Card=format 320x240 30,speed max,pictures 40");
  Receiver video, stream;
  const Opened card("Card", video.Pin()), encoder("Card, Brisan Encoder", stream.Pin());
  ASSERT_TRUE(LUMSDK_SET_FORMAT(encoder, color::H264, 320, 240, 24, 30.0));
  // The checks below show what these three do: a key frame after every 15 samples, a size of 160 x
  // 120 packed as width << 12 | height, and one frame left out after each that is encoded. So 40
  // pictures give 20 samples with the numbers 0, 2, 4 up to 38.
  LUMSDK_SET_VIDEOCOMPRESSION_PROPERTY(encoder, 0, 15);
  LUMSDK_SET_VIDEOCOMPRESSION_PROPERTY(encoder, 8, 160 << 12 | 120);
  LUMSDK_SET_VIDEOCOMPRESSION_PROPERTY(encoder, 9, 1);
  LUMSDK_RUN(card), LUMSDK_RUN(encoder);
  const auto samples = stream.Await(20);
  const MediaFile file = Decode(samples);
  ASSERT_EQ(file.video.size(), 1u);
  EXPECT_EQ(std::tuple(file.video[0].width, file.video[0].height), std::tuple(160, 120));
  EXPECT_TRUE(HasBars(file.video[0].last));
  for (int i = 0; i < 20; ++i) {
    EXPECT_EQ(file.video[0].Numbers().at(i), 2 * i);
    EXPECT_EQ(samples[i].flags, uint32_t(i % 15 == 0)) << i;
  }
  LUMSDK_SET_VIDEOCOMPRESSION_PROPERTY(encoder, 2, 1);
  // Two pictures yield one sample, as every other one is left out. It is sample 20, which would be
  // no key frame by the interval of 15.
  card.Command("pictures 2");
  EXPECT_EQ(stream.Await(1)[0].flags, 1u) << "a key frame was asked for";
}

TEST(ScriptedCard, LeavesTheFramesToAnEncoderWithAPreviewOutput) {
  const ScriptedDevices devices("Card=format 128x64 100");
  Receiver ofCard, ofEncoder, stream;
  const Opened card("Card", ofCard.Pin());
  const Opened encoder("Card, Brisan Encoder", CaptureRecord{{stream.Pin(), ofEncoder.Pin()}});
  LUMSDK_SET_FORMAT(encoder, color::H264, 128, 64, 24, 100.0);
  // The card runs first and still delivers nothing, so the encoder's preview output has to take
  // effect before the encoder itself runs.
  LUMSDK_RUN(card), LUMSDK_RUN(encoder);
  EXPECT_TRUE(HasBars(ReadFrame(color::Yv12, 128, 64, ofEncoder.Await(5)[4].bytes)));
  // Both outputs of the encoder have delivered by now, so the 0 for the card isn't merely a matter
  // of being early.
  stream.Await(1);
  EXPECT_EQ(ofCard.Count(), 0u);
}

TEST(ScriptedCard, WithThreeOutputsSendsItsStreamInPiecesBehindDelimiters) {
  const ScriptedDevices devices("Card=format 320x240 30,speed max,pictures 6");
  Receiver video, audio, stream;
  const Opened card("Card", CaptureRecord{{video.Pin(), audio.Pin(), stream.Pin()}});
  LUMSDK_SET_VOLUME(card, 0, 0);
  LUMSDK_SET_CUSTOM_PROPERTY(card, 405, 4);
  LUMSDK_RUN(card);
  audio.Await(1);
  std::vector<Delivery> pieces;
  std::vector<int> kinds;
  while (kinds.size() < 6) {
    const Delivery& piece = pieces.emplace_back(stream.Await(1)[0]);
    // An H.264 access unit delimiter has type 9 and opens a picture. The top three bits of the
    // byte after it tell the slice types allowed: 0x10 is 0, intra only, and 0x30 is 1, which also
    // permits predicted slices.
    if (piece.bytes.size() > 5 && !std::memcmp(piece.bytes.data(), "\0\0\0\1\x09", 5)) kinds.push_back(piece.bytes[5]);
  }
  // Property 405 was set to 4, so the fifth picture is a key frame again.
  EXPECT_EQ(kinds, (std::vector{0x10, 0x30, 0x30, 0x30, 0x10, 0x30}));
  EXPECT_GT(pieces.size(), kinds.size());
  // The last piece begins the sixth picture, whose remainder hasn't been awaited. Without it five
  // whole pictures are left, numbered 0 to 4.
  pieces.pop_back();
  EXPECT_EQ(Decode(pieces).video.at(0).Numbers(), Counting(0, 5));
}

TEST(Enumeration, ListsScriptedDevicesUnderNamesThatOpen) {
  const ScriptedDevices devices("Card=parts encoder;Missing=card out;KVM;CAMERA:Tür;SOUNDCARD");
  const auto list = [](auto enumerate) {
    const char* names[4][8] = {};
    // Each count goes in as the capacity of its array and comes back as the number of devices.
    uint32_t counts[4] = {8, 8, 8, 8};
    enumerate(names[0], counts, names[1], counts + 1, names[2], counts + 2, names[3], counts + 3);
    std::string text;
    for (int kind = 0; kind < 4; ++kind, text += "|")
      for (uint32_t i = 0; i < counts[kind]; ++i)
        if (std::string name = names[kind][i]; name != "DESKTOP") text += name + " ";
    return text;
  };
  // The first function also lists a device that is out, while the second leaves it out.
  EXPECT_EQ(list(LUMSDK_CAPTURE_DEVICE_NAME_ENUMERATION), "Card Missing CAMERA |SOUNDCARD |Card |KVM |");
  EXPECT_EQ(list(LUMSDK_CAPTURE_DEVICE_ENUMERATION), "Card CAMERA |SOUNDCARD |Card |KVM |");

  const char* capacity[2] = {};
  // There is room for one name, but the count still tells how many there are. Kinds that aren't
  // wanted are passed as null.
  uint32_t count = 1;
  LUMSDK_CAPTURE_DEVICE_ENUMERATION(capacity, &count, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
  EXPECT_GE(count, 2u);
  EXPECT_EQ(capacity[1], nullptr) << "nothing is written beyond the capacity";

  const char16_t* wideName = nullptr;
  // A last argument of 1 starts the list and 0 goes on with it; at the end the call returns false
  // and sets the name to null.
  ASSERT_TRUE(LUMSDK_CAMERA_ENUMERATION(&wideName, nullptr, 1));
  EXPECT_EQ(std::u16string(wideName), u"Tür");
  while (LUMSDK_CAMERA_ENUMERATION(&wideName, nullptr, 0)) continue;
  EXPECT_EQ(wideName, nullptr);
  EXPECT_GE(Opened("Tolvek Brisan Video Capture (Tür)", CapturePin{}), 0);
}

} // namespace
} // namespace orva::test
