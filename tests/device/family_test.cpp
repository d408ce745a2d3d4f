// This tests the rules of the family table that only rare products and formats come upon.
#include "device/hardware/family_table.h"
#include "engine/api/color_space.h"
#include "tests/device/host.h"

namespace orva::device {
namespace {

using namespace color;

// Gives pixels per second, the measure by which links and encoders are judged: 1920 x 1080 at 60
// is 124,416,000.
constexpr double Rate(double width, double height, double frames) { return width * height * frames; }

TEST(DeviceFamily, TheLastModelInANameHolds) {
  // The first name holds two models, and the one further back decides although it is introduced by
  // "once". A name without a known model gives no family.
  const std::pair<const char*, std::optional<uint32_t>> cases[] = {
      {"My GU3935 PCI, once GU3925 PCI", 20}, {"CAMERA LR4627 USB", 100}, {"HDMI Input 2", 17}, {"hdmi input", {}}};
  for (const auto& [name, family] : cases) EXPECT_EQ(FamilyOfName(name), family) << name;
  // Family 10 has the two halves of its identity swapped, so C351 and 4D2F change places. Family 9
  // keeps the same number as it is.
  EXPECT_EQ(RepairIdentity({10, 0xC3514D2F}), 0x4D2FC351u);
  EXPECT_EQ(RepairIdentity({9, 0xC3514D2F}), 0xC3514D2Fu);
}

TEST(DeviceFamily, RatesSnapUpwards) {
  // A rate goes up to the next known one, so 10 becomes 25 and 29.97 becomes 30. 7.5 is kept, and
  // 300, which has nothing above it, falls to 60.
  const std::pair<double, double> cases[] = {{7.5, 7.5},  {10, 25},      {24, 25}, {29.97, 30},
                                             {59.94, 60}, {119.88, 120}, {300, 60}};
  for (const auto& [rate, snapped] : cases) EXPECT_EQ(SnapFrameRate(rate), snapped);
}

TEST(DeviceFamily, AUsbLinkChoosesWhatItCanCarry) {
  // The choice holds the color space, whether the picture is halved in size and whether a slow
  // link halves the rate. It is empty where the table has nothing for the model.
  struct Case {
    Model model;
    double pixelRate;
    std::optional<std::tuple<uint32_t, bool, bool>> choice;
  };
  // The first three rows show one product giving way as the rate grows: Yuy2 at 124 million pixels
  // per second, Nv12 at 249 million, and at 829 million half the size as well. The last row has
  // the same identity in family 17 and gets no choice, so the family counts too.
  const Case cases[] = {
      {{15, 0x6A3CF702}, Rate(1920, 1080, 60), {{Yuy2, false, false}}},
      {{15, 0x6A3CF702}, Rate(3840, 2160, 30), {{Nv12, false, false}}},
      {{15, 0x6A3CF702}, Rate(3840, 2160, 100), {{Nv12, true, true}}},
      {{14, 0x6A3C0569}, Rate(3840, 2160, 120), {{Nv12, true, false}}},
      {{14, 0x05CA0903}, Rate(3840, 2160, 60), {{I420, false, false}}},
      {{15, 0x04BB0609}, Rate(3840, 2160, 120), {{Nv12, false, false}}},
      {{15, 0x04BB060D}, Rate(3840, 2160, 50), {{Yuy2, true, false}}},
      {{15, 0x0FD9008C}, Rate(3840, 2160, 30), {{Yuy2, false, false}}},
      {{15, 0x03F00E67}, Rate(3840, 2160, 30), {{Yuy2, true, false}}}, // of two groups the later counts
      {{15, 0x03F00E67}, Rate(1920, 1080, 85), {{I420, false, false}}},
      {{21, 0}, Rate(1920, 1080, 100), {{Mjpg, false, false}}},
      {{15, 0x12345678}, Rate(3840, 2160, 60), {}},
      {{17, 0x6A3CF702}, Rate(3840, 2160, 60), {}}};
  for (const Case& c : cases) {
    decltype(c.choice) choice;
    if (const auto made = ChooseForLink(c.model, c.pixelRate))
      choice = {made->colorSpace, made->isHalfSize, made->halvesRateOnSlowLink};
    // The difference of the pointers is the number of the row, which tells a failed case from its
    // neighbors.
    EXPECT_EQ(choice, c.choice) << &c - cases;
  }
}

TEST(DeviceFamily, SlowEncodersHalveFastFormats) {
  struct Case {
    Model model;
    bool hasSecondEncoder, halves;
  };
  // Family 13 halves only when it has a second encoder. Family 17 doesn't with identity 0 but does
  // with 4D2F1541, so the identity can decide as well.
  const Case cases[] = {{{8, 0}, false, true},  {{13, 0}, false, false},         {{13, 0}, true, true},
                        {{17, 0}, true, false}, {{17, 0x4D2F1541}, false, true}, {{11, 0x4D2F1542}, false, false}};
  for (const Case& c : cases) {
    EXPECT_EQ(HalvesFrameRate(c.model, c.hasSecondEncoder, Rate(1920, 1080, 60)), c.halves) << &c - cases;
    // 1280 x 720 at 75 is 69,120,000 pixels per second, little more than half of the rate above,
    // and no row halves it.
    EXPECT_FALSE(HalvesFrameRate(c.model, c.hasSecondEncoder, Rate(1280, 720, 75)));
  }
}

TEST(DeviceFamily, StreamsAreScaledFromWhatTheyGet) {
  struct Case {
    uint32_t family, stream, scale;
    Size destination, size;
    std::string label;
  };
  // The same scale differs between families: 1 on the second stream is a half in family 9 and two
  // thirds in family 13. A destination of 640 x 999 is held to the source's height of 576.
  const Case cases[] = {{8, 0, 0, {}, {720, 576}, "OFF"},         {8, 0, 1, {}, {480, 384}, "2/3"},
                        {8, 0, 9, {}, {176, 144}, "1/4"},         {8, 1, 0, {}, {352, 288}, "1/2"},
                        {9, 1, 1, {}, {360, 288}, "1/2"},         {13, 1, 1, {}, {480, 384}, "2/3"},
                        {9, 1, 3, {640, 200}, {360, 200}, "DST"}, {13, 1, 3, {640, 999}, {640, 576}, "DST"}};
  for (const Case& c : cases) {
    const auto [size, label] = ScaleStream({c.family}, c.stream, {720, 576}, c.scale, c.destination);
    // The expected sizes include the correction of the width. In family 8 a quarter of 720 is 180
    // and becomes 176, and a half is 360 and becomes 352, while family 9 keeps 360.
    EXPECT_EQ(CorrectStreamWidth({c.family}, size), c.size) << &c - cases;
    EXPECT_EQ(label, c.label);
  }
}

TEST(DeviceFamily, AFrameOfAnotherLengthIsRecognised) {
  // Yuy2 has two bytes per pixel, and 720 * 480 * 2 is 691,200.
  EXPECT_EQ(SizeByLength(Yuy2, 691'200), (Size{720, 480}));
  EXPECT_EQ(SizeByLength(Nv12, 960 * 540 * 3 / 2), (Size{960, 540}));
  // The known sizes depend on the color space: 960 x 540 is found for Nv12 but not for Yuy2, and
  // 720 x 480 for Yuy2 but not for Bgr24.
  EXPECT_EQ(SizeByLength(Yuy2, 960 * 540 * 2), std::nullopt);
  EXPECT_EQ(SizeByLength(Bgr24, 720 * 480 * 3), std::nullopt);
}

TEST(DeviceFamily, ProductsWithoutAnEncoderKeepWhatIsLeftOfIt) {
  struct Case {
    Model model;
    uint32_t main, second, channelsOnBoard;
  };
  // Each bit stands for a recording channel, the lowest for channel 0, so 0b0101 means channels 0
  // and 2. The fourth row has a second encoder but no channel on board, so neither value follows
  // from the other.
  const Case cases[] = {{{11, 0}, 1, 0, 0b0101},     {{11, 0x4D2F1541}, 0, 0, 0}, {{13, 0}, 1, 1, 0b1111},
                        {{13, 0x4D2F0350}, 0, 1, 0}, {{13, 0x4D2F0561}, 0, 0, 0}, {{13, 0x4D2F0540}, 1, 1, 0b1010}};
  for (const Case& c : cases) {
    uint32_t channels = 0;
    for (uint32_t channel = 0; channel < RecordChannelCount; ++channel)
      channels |= uint32_t(IsChannelOnBoard(c.model, channel)) << channel;
    EXPECT_EQ(std::tuple(CapabilitiesOf(c.model).main, CapabilitiesOf(c.model).second, channels),
              std::tuple(c.main, c.second, c.channelsOnBoard))
        << &c - cases;
  }
}

TEST(DeviceFamily, SomeProductsDeinterlaceThemselves) {
  struct Case {
    Model model;
    bool isInterlaced;
    uint32_t method;
    std::optional<uint32_t> code;
  };
  // One product answers method 2 with code 0 and method 3 with code 3 when interlaced, and gives 1
  // for a progressive picture. An identity one higher has no code at all, and 12090001 has one in
  // family 15 but not in 14.
  const Case cases[] = {{{12}, false, 2, 3},
                        {{7}, true, 2, 1},
                        {{8}, true, 2, 7},
                        {{0, 0x6A3C6524}, true, 2, 0},
                        {{0, 0x6A3C6524}, true, 3, 3},
                        {{0, 0x6A3C6524}, false, 0, 1},
                        {{0, 0x6A3C6525}, true, 0, {}},
                        {{15, 0x12090001}, true, 0, 1},
                        {{14, 0x12090001}, true, 0, {}}};
  for (const Case& c : cases) EXPECT_EQ(DeinterlaceCode(c.model, true, c.isInterlaced, c.method), c.code) << &c - cases;
}

TEST(DeviceFamily, AudioIsWhatTheCardCanDeliver) {
  const std::pair<Model, PcmFormat> cases[] = {{{3, 0x4D2F4300}, {2, 16, 48000}},
                                               {{4}, {1, 16, 44100}},
                                               {{17}, {6, 16, 44100}},
                                               {{6}, {1, 16, 8000}},
                                               {{13, 0x4D2F12A1}, {1, 16, 16000}},
                                               {{13}, {6, 16, 44100}},
                                               {{15, 0x4D2F12A1}, {2, 16, 44100}},
                                               {{2, 0x4D2F03C0}, {1, 16, 48000}}};
  for (const auto& [model, format] : cases) {
    // Six channels of 8 bits are asked for. Without the flag the card's own format wins, with 16
    // bits in each row. With it the request holds, and the missing rate is filled in from the last
    // argument.
    EXPECT_EQ(ChooseAudioFormat(model, {6, 8, 0}, false, 44100), format) << model.family;
    EXPECT_EQ(ChooseAudioFormat(model, {6, 8, 0}, true, 44100), (PcmFormat{6, 8, 44100}));
    // 64 channels are cut down to 8.
    EXPECT_EQ(ChooseAudioFormat(model, {64, 8, 0}, true, 44100), (PcmFormat{8, 8, 44100}));
    // With nothing asked for and no rate to fall back on, the format stays unset.
    EXPECT_FALSE(ChooseAudioFormat(model, {}, false, 0).IsSet());
  }
}

TEST(DeviceFamily, EverySelectableInputComesBackFromTheEngineAsItself) {
  const std::pair<Model, uint32_t> devices[] = {{{0}, 0},
                                                {{1}, 0},
                                                {{2}, 0},
                                                {{9}, 0},
                                                {{13}, 0},
                                                {{15, 0x05CA0904}, 0},
                                                {{17, 0x4D2F1711}, 0},
                                                {{17, 0x4D2F0715}, NineInputsSubIdentity},
                                                {{13, 0x4D2F0351}, 0},
                                                {{13, 0x4D2F02C1}, 0}};
  for (const auto& [model, subIdentity] : devices)
    for (uint32_t input = 0; input < input::VideoCount; ++input) {
      // The loop also tries inputs that a device lacks, so the number is first brought to one that
      // can be selected. The way to the engine and back must then end at that same number, or a
      // user would see another input than the chosen one.
      const uint32_t choice = ChooseInput(SelectableVideoInputs(model, subIdentity), input, input::VideoCount);
      EXPECT_EQ(EngineVideoInputToIndex(model, subIdentity, VideoInputIndexToEngine(model, subIdentity, choice)),
                choice)
          << model.family << " " << input;
    }
  // The two numberings differ: index 1 of this family is 6 for the engine.
  EXPECT_EQ(VideoInputIndexToEngine({2}, 0, 1), 6u);
  EXPECT_EQ(ListedVideoInputs({17, 0x4D2F171F}, 0x04019999), 0x44u);
  EXPECT_EQ(ListedVideoInputs({17, 0x4D2F0715}, NineInputsSubIdentity), 0x04u);
}

TEST(DeviceFamily, WhatACardReportsBecomesAFormat) {
  struct Case {
    const char *card, *script, *format;
  };
  // Commas separate the commands of a script. The format reads as size, rate, then channels by
  // sampling rate. The width of 1920 is halved at 240 lines, while 3840 is kept at 1080. A null
  // format marks the row whose audio is switched off.
  const Case cases[] = {{"GU3925 PCI", "format 1280x720 29.97", "1280x720 29.97 2x48000"},
                        {"GU3925 PCI", "format 1920x240 60", "960x240 60 2x48000"},
                        {"GU3925 PCI", "format 3840x1080 60", "3840x1080 60 2x48000"},
                        {"GU3925 PCI", "format 3840x2160i 60", "3840x2160i 60 2x48000"},
                        {"GU3925 PCI", "audio off", nullptr},
                        {"NM1475 PCI", "standard 0x10", "720x576i 50 1x48000"},
                        {"OY7125 PCI", "property 0 0x4D2F02C0,property 214 2", "640x480i 59.94 1x48000"},
                        {"OY7125 PCI", "property 0 0x4D2F03A0", "704x480i 59.94 1x16000"},
                        {"HID", "", "320x240 60 0x0"}}; // it has no audio
  for (const Case& c : cases) {
    SCOPED_TRACE(c.script);
    test::Card card(std::string("pictures 0,") + c.script, c.card);
    // Channels starts at 9, so a call that leaves it untouched can't pass for a card without
    // audio, which has to report 0.
    uint32_t channels = 9, bits, rate;
    ASSERT_EQ(ORVA_GET_AUDIO_CURRENT_INPUT_FORMAT(card, &channels, &bits, &rate), 0u);
    EXPECT_EQ(channels != 0, c.format && !std::string_view(c.format).ends_with(" 0x0"));
    if (!c.format) continue;
    card.Run();
    card.ListenToSignal();
    // The whole list is compared, so a second report of the format would fail too.
    EXPECT_EQ(card.events.Get(), test::Texts{c.format});
  }
}

} // namespace
} // namespace orva::device
