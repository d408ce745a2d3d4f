// This tests what the settings of a device send to its card, by family.
#include "tests/device/host.h"

#include <cstdio>
#include <functional>
#include <numeric>

namespace orva::test {
namespace {

using DeviceSettings = WithDirectory;
// K goes into a setter for each parameter that a test leaves alone. Unset marks an output that
// nobody wrote: Read starts from it, and the tables below expect it from card.Property for a
// property that was not sent.
constexpr uint32_t K = ORVA_KEEP, Unset = 0xDEAD;

// Calls a getter that has a single output. A refusal is recorded without ending the test, and the
// caller then gets Unset, so its own comparison fails too instead of passing on a leftover value.
template <class Get>
uint32_t Read(Get get, void* device) {
  uint32_t value = Unset;
  EXPECT_EQ(get(device, &value), 0u);
  return value;
}

// Fetches a custom property as a block as large as Value. The block starts zeroed, so a caller
// that expects fewer words than Value holds also checks that the rest are zero.
template <class Value>
Value Block(void* device, uint32_t property) {
  Value value = {};
  EXPECT_EQ(ORVA_GET_DEVICE_CUSTOM_PROPERTY_EX(device, property, &value, sizeof value), 0u);
  return value;
}

TEST_F(DeviceSettings, EveryModelOpensWithItsPresetsAndDeliversFrames) {
  // One row for each model. The field inputs is a mask in which bit n stands for input n, so 0x38
  // means the inputs 3, 4 and 5; videoInput has to be one of these bits. The field streams is the
  // sum of main and second encoder streams, from 0 to 2.
  struct Case {
    const char* name;
    uint32_t videoInput, audioInput, inputs, streams, deinterlaces, frameBytes;
  };
  // Bytes of a frame: two for each pixel when packed, one and a half when planar. The planar
  // product has to be multiplied before it is halved, because 3 / 2 alone is 1 in integers: 320 *
  // 180 * 3 / 2 is 86400.
  constexpr uint32_t Packed = 320 * 180 * 2, Planar = 320 * 180 * 3 / 2, Television = 720 * 480 * 2;
  const Case cases[] = {
      {"LR4627 USB", 0, 1, 0x03, 0, 0, Television},     {"KE213R USB", 0, 0, 0x17, 1, 0, Planar},
      {"RO-USB3_HD", 2, 0, 0x7F, 0, 0, Packed},         {"NM1475 PCI", 0, 1, 0x01, 0, 0, Television},
      {"BJ7046 PCI", 0, 1, 0x01, 0, 0, Television},     {"WU2893 PCI", 2, 0, 0x7C, 0, 0, Packed},
      {"ZO3517 PCI", 0, 1, 0x01, 1, 0, Television / 4}, {"NM3127 PCI", 0, 1, 0x01, 2, 1, 360 * 240 * 3 / 2},
      {"EJ2461 PCI", 2, 0, 0x7C, 2, 0, Planar},         {"NM5342 PCI", 6, 0, 0x40, 2, 0, Planar},
      {"BJ6723 PCI", 0, 1, 0x03, 0, 0, Television},     {"DK5916 PCI", 3, 0, 0x38, 1, 1, Planar},
      {"DK5917 USB", 2, 0, 0x37, 1, 1, Planar},         {"DK8450 PCI", 2, 0, 0x7C, 2, 1, Planar},
      {"KE6532 USB", 2, 0, 0x7C, 0, 0, Packed},         {"KE6632 USB", 2, 0, 0x7C, 0, 0, Packed},
      {"GU3915 PCI", 2, 0, 0x7C, 0, 0, Packed},         {"HDMI Input", 2, 0, 0x7C, 0, 0, Packed},
      {"KE6732 USB", 2, 0, 0x04, 1, 1, Planar},         {"GU3615 USB", 0, 0, 0x01, 1, 0, 3840 * 2160 * 3 / 2},
      {"GU3935 PCI", 2, 0, 0x7C, 0, 0, Packed},         {"YE4261 USB", 0, 0, 0x01, 0, 0, Packed},
      {"KE5832 USB", 0, 1, 0x03, 0, 0, Television},     {"CAMERA", 0, 0, 0x01, 0, 0, Packed}};
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    // A new card for each row, so no setting of one model carries over to the next. The
    // constructor throws if the card doesn't open.
    Card card(Counted, c.name);
    EXPECT_EQ(Read(ORVA_GET_VIDEO_INPUT, card), c.videoInput);
    EXPECT_EQ(Read(ORVA_GET_AUDIO_INPUT, card), c.audioInput);
    EXPECT_EQ(Read(ORVA_GET_VIDEO_INPUT_CONFIG, card), c.inputs);
    EXPECT_EQ(Read(ORVA_GET_VIDEO_DEINTERLACE, card), c.deinterlaces);
    uint32_t main = 0, second = 0;
    // An ASSERT leaves the whole test, so a failure here also skips the models further down the
    // table.
    ASSERT_EQ(ORVA_QUERY_DEVICE_CAP(card, nullptr, nullptr, &main, &second), 0u);
    EXPECT_EQ(main + second, c.streams);
    // Indexed by the number of streams, because the call asks for stream 1, the second one. A card
    // without an encoder doesn't support the call at all, a card with one stream calls the index
    // wrong, and only two streams make it succeed. DK5916 has one stream and so expects
    // INVALID_ARGUMENT.
    constexpr uint32_t ByStreams[] = {ORVA_STATUS_NOT_SUPPORTED, ORVA_STATUS_INVALID_ARGUMENT, ORVA_STATUS_SUCCESS};
    EXPECT_EQ(ORVA_REGISTER_VIDEO_HARDWARE_ENCODER_CALLBACK(card, 1, nullptr, nullptr), ByStreams[c.streams]);
    card.Run();
    card.Send(1);
    EXPECT_EQ(card.frameBytes, c.frameBytes);
  }
}

TEST_F(DeviceSettings, ACardWithoutItsAudioOpensOnlyWhereThatIsUsual) {
  // The constructor reports a card that cannot be opened by throwing, so the temporary object is
  // the whole check.
  EXPECT_THROW(Card("parts encoder", PlainCard), std::runtime_error);
  EXPECT_THROW(Card("parts sound", "EJ2461 PCI"), std::runtime_error);
  Card camera("format 320x180 60,parts none", "CAMERA");
  camera.Run();
  // The camera opens without sound, so it is the audio call that reports the lack, as NOT_USABLE.
  EXPECT_EQ(ORVA_SET_AUDIO_SOUND_RENDERER(camera, 1), ORVA_STATUS_NOT_USABLE);
  ASSERT_EQ(camera.Record(0, directory.File("a.ts")), 0u);
  // Frames have to arrive before Finish, or the file would have nothing to play.
  ASSERT_TRUE(GoesOn(camera.channels[0].frames, 5));
  EXPECT_TRUE(Plays(camera.Finish(0, directory.File("a.ts")), 1, 0));
}

TEST_F(DeviceSettings, PropertiesFollowFromSettingsByFamily) {
  // One row: the script adds to the description of the simulated card, set is called before the
  // card runs, and properties lists pairs of a property's number and the value it must have after
  // the start.
  struct Case {
    const char *card, *script;
    void (*set)(void* device);
    std::vector<std::pair<uint32_t, uint32_t>> properties;
  };
  const auto nothing = [](void*) {};
  // The type is set first and then the switch. Several rows share this to show that property 200
  // depends on family and signal: with an interlaced signal it becomes 2 on DK5916 and 4 on
  // EJ2461, and without one it is 0 on EJ2461.
  const auto deinterlace = [](void* device) {
    ORVA_SET_VIDEO_DEINTERLACE_TYPE(device, 1), ORVA_SET_VIDEO_DEINTERLACE(device, 1);
  };
  constexpr char Interlaced[] = "format 1920x1080i 50";
  // Where a script names a property, the expected value differs from it: 236 goes from 1 to 0 and
  // 722 from 0 to 1, so those rows pass only if the start wrote to the card. An expected Unset
  // means that the property must not be sent. For the interlaced format of 320 by 90, property 233
  // holds the width in its upper half and the doubled height below: 320 << 16 | 180. In the
  // encoder rows the fifth argument after the device goes to 403 unchanged when it is 700'000, but
  // 1 ends as 8'388'608.
  const Case cases[] = {
      {"GU3925 PCI",
       "property 236 1,property 722 0",
       nothing,
       {{200, 1}, {215, 0}, {218, 1}, {12, 1}, {236, 0}, {722, 1}}},
      {"KE6532 USB", "", nothing, {{215, Unset}, {200, Unset}}},
      {"GU3925 PCI", "", [](void* device) { ORVA_SET_VIDEO_HDR(device, 1, 0); }, {{380, 3}, {394, 1}, {722, 0}}},
      {"GU3925 PCI",
       "",
       [](void* device) { ORVA_SET_VIDEO_HDR(device, 1, 0), ORVA_SET_VIDEO_HDR(device, 0, 0); },
       {{380, 2}, {394, 2}, {722, 1}}},
      {"GU3925 PCI", "property 0 0x4D2F1502,property 243 7", nothing, {{243, 0}}},
      {"GU3925 PCI",
       "property 0 0x4D2F1502",
       [](void* device) { ORVA_SET_DEVICE_CUSTOM_PROPERTY(device, 243, 5); },
       {{243, 5}}},
      {"KE6632 USB", "", [](void* device) { ORVA_SET_AUDIO_INPUT(device, 1); }, {{255, 1}}},
      {"DK5916 PCI",
       "",
       [](void* device) { ORVA_SET_VIDEO_DEFAULT_OUTPUT_FORMAT(device, 0, 320, 90, 1, 50); },
       {{233, 320 << 16 | 180}, {12, 0}, {220, Unset}}},
      {"NM3127 PCI", "", nothing, {{921, ' '}}},
      {"DK5916 PCI", Interlaced, deinterlace, {{200, 2}}},
      {"EJ2461 PCI", Interlaced, deinterlace, {{200, 4}}},
      {"EJ2461 PCI", "", deinterlace, {{200, 0}}},
      {"GU3925 PCI",
       Interlaced,
       [](void* device) {
         // The fifth argument tells whether the format is interlaced and the last is the rate, so
         // this asks for a progressive picture at 25 from a signal that is interlaced.
         ORVA_SET_VIDEO_DEFAULT_OUTPUT_FORMAT(device, 0, 320, 180, 0, 25), ORVA_SET_VIDEO_DEINTERLACE(device, 1);
       },
       {{200, 3}, {220, 1}}},
      {"KE213R USB",
       "",
       [](void* device) { ORVA_SET_VIDEO_HARDWARE_ENCODER_PROPERTY(device, 0, K, 0, 50'000, 1, 12, 16, 9, K, K, K); },
       {{407, 0}, {403, 8'388'608}, {405, 12}, {413, 2}}},
      {"KE213R USB",
       "",
       [](void* device) { ORVA_SET_VIDEO_HARDWARE_ENCODER_PROPERTY(device, 0, K, K, 0, 700'000, K, K, K, K, K, K); },
       {{403, 700'000}}},
  };
  for (const Case& c : cases) {
    // Traced by row number, since many rows have the same card name.
    SCOPED_TRACE(&c - cases);
    // An empty script leaves a comma at the end, which the reader of the description has to
    // accept.
    Card card(std::string(Counted).append(",").append(c.script), c.card);
    // Called before Run, so the properties show what the start makes of settings made earlier.
    c.set(card);
    card.Run();
    Read(ORVA_GET_VIDEO_INPUT, card); // it waits until the monitor is through with starting the card
    for (const auto& [id, value] : c.properties) EXPECT_EQ(card.Property(id), value) << id;
  }
}

TEST_F(DeviceSettings, AHostCanNarrowTheInputs) {
  Card card(Small, "DK5916 PCI"); // this card has the inputs 3, 4 and 5
  // Each row holds the configuration, the wished input and the input that results. Configuration 0
  // leaves the card's own inputs open. A wish for an input that isn't open is accepted with status
  // 0 but ends at the lowest open one: 0 and 6 give 3, and with 0x30, which opens 4 and 5, a wish
  // for 3 gives 4.
  const std::tuple<uint32_t, uint32_t, uint32_t> cases[] = {{0, 0, 3}, {0, 5, 5}, {0, 6, 3}, {0x30, 3, 4}};
  for (const auto& [configuration, wish, input] : cases) {
    ASSERT_EQ(ORVA_SET_VIDEO_INPUT_CONFIG(card, configuration), 0u);
    ASSERT_EQ(ORVA_SET_VIDEO_INPUT(card, wish), 0u);
    EXPECT_EQ(Read(ORVA_GET_VIDEO_INPUT, card), input);
  }
  // The getter returns the narrowed mask of the last row and not the card's own 0x38.
  EXPECT_EQ(Read(ORVA_GET_VIDEO_INPUT_CONFIG, card), 0x30u);
}

TEST_F(DeviceSettings, PropertiesSwitchTheSecondStreamOnAndOff) {
  Card card(Small, "OY7125 PCI");
  // Probes stream 1 by setting its compression, which succeeds only while that stream exists. A
  // successful probe also changes the setting.
  const auto hasSecondStream = [&] {
    return ORVA_SET_VIDEO_HARDWARE_ENCODER_VIDEOCOMPRESSION_PROPERTY(card, 1, 0, 15) == 0;
  };
  // The steps build on each other, since each property stays set for the next: 273 brings the
  // second stream back although 214 is still 1, and 610 removes it although 273 is still 2.
  ORVA_SET_DEVICE_CUSTOM_PROPERTY(card, 214, 1);
  EXPECT_FALSE(hasSecondStream());
  ORVA_SET_DEVICE_CUSTOM_PROPERTY(card, 273, 2);
  EXPECT_TRUE(hasSecondStream());
  ORVA_SET_DEVICE_CUSTOM_PROPERTY(card, 610, 1);
  EXPECT_FALSE(hasSecondStream());
  // With 610 set, stream 0 refuses the call as well, with FAILED.
  EXPECT_EQ(ORVA_SET_VIDEO_HARDWARE_ENCODER_VIDEOCOMPRESSION_PROPERTY(card, 0, 0, 15), ORVA_STATUS_FAILED);
}

// Sets a value that differs from its neighbours for each parameter, and reads them all back.
template <size_t Count, class Set, class Get>
void ExpectRoundTrip(void* device, Set set, Get get, const std::array<uint32_t, Count>& values) {
  // std::apply spreads the array over the parameters, so Count must equal the number of values
  // that the call takes after the device and index, or the code doesn't compile.
  std::array<uint32_t, Count> read = {};
  ASSERT_EQ(std::apply([&](auto... value) { return set(device, 0, value...); }, values), 0u);
  ASSERT_EQ(std::apply([&](auto&... value) { return get(device, 0, &value...); }, read), 0u);
  EXPECT_EQ(read, values);
  // Index 4 has to be refused. This comes after the comparison because it passes the same array as
  // output again.
  EXPECT_EQ(std::apply([&](auto&... value) { return get(device, 4, &value...); }, read), ORVA_STATUS_INVALID_ARGUMENT);
}

TEST_F(DeviceSettings, EncoderSettingsComeBackAsTheyWereSet) {
  Card card;
  // Count is written out because it cannot be deduced from a braced list. An ASSERT that fails in
  // the helper ends only the helper, and the test goes on with the next call.
  ExpectRoundTrip<9>(card, ORVA_SET_VIDEO_RECORD_PROPERTY, ORVA_GET_VIDEO_RECORD_PROPERTY,
                     {2, 5, 4, 77, 99'000, 12, 16, 9, 3});
  ExpectRoundTrip<34>(card, ORVA_SET_VIDEO_RECORD_PROPERTY_EX, ORVA_GET_VIDEO_RECORD_PROPERTY_EX,
                      {7,  3,  5,  2,  31, 1,  6,  4,  8,  9,  10, 11, 1,  13, 5,  15, 1,
                       17, 18, 19, 20, 21, 22, 23, 24, 25, 26, 27, 28, 29, 30, 31, 32, 33});
  ExpectRoundTrip<4>(card, ORVA_SET_VIDEO_RECORD_DYNAMIC_PROPERTY_EX, ORVA_GET_VIDEO_RECORD_DYNAMIC_PROPERTY_EX,
                     {2, 3, 4, 5});
  ExpectRoundTrip<3>(card, ORVA_SET_AUDIO_RECORD_PROPERTY_EX, ORVA_GET_AUDIO_RECORD_PROPERTY_EX, {0, 5, 96'000});
  EXPECT_EQ(SetScale(card, 0, 0, 1), ORVA_STATUS_INVALID_ARGUMENT) << "this card has no encoder";
  EXPECT_EQ(ORVA_SET_AUDIO_RECORD_PROPERTY(card, 0, 0, 15), ORVA_STATUS_INVALID_ARGUMENT);

  // The hardware encoder calls need a card that has an encoder. This one has a single stream, so
  // index 1 is refused further down.
  Card encoding(Small, "DK5916 PCI");
  ExpectRoundTrip<10>(encoding, ORVA_SET_VIDEO_HARDWARE_ENCODER_PROPERTY, ORVA_GET_VIDEO_HARDWARE_ENCODER_PROPERTY,
                      {0, 2, 77, 99'000, 12, 16, 9, 3, 1, 25});
  ExpectRoundTrip<31>(encoding, ORVA_SET_VIDEO_HARDWARE_ENCODER_PROPERTY_EX,
                      ORVA_GET_VIDEO_HARDWARE_ENCODER_PROPERTY_EX,
                      {0,  2,  31, 1,  4,  8,  9,  10, 11, 1,  13, 5,  15, 1,  17, 18,
                       19, 20, 21, 22, 23, 24, 25, 26, 27, 28, 29, 30, 31, 32, 33});
  uint32_t gop = 0, type = 0, other;
  ASSERT_EQ(ORVA_GET_VIDEO_HARDWARE_ENCODER_VIDEOCOMPRESSION_PROPERTY(encoding, 0, 0, &gop), 0u);
  // The short getter sees what the longer call stored: 10 is the eighth of the 31 values just set,
  // whereas the call with ten values had set 12 before.
  EXPECT_EQ(gop, 10u);
  EXPECT_EQ(ORVA_GET_VIDEO_HARDWARE_ENCODER_VIDEOCOMPRESSION_PROPERTY(encoding, 1, 0, &gop),
            ORVA_STATUS_INVALID_ARGUMENT);
  ASSERT_EQ(SetScale(encoding, 0, 0), 0u);
  // Only the type matters here, so one variable takes all the other outputs and is not read.
  ASSERT_EQ(ORVA_GET_VIDEO_RECORD_PROPERTY(encoding, 0, &type, &other, &other, &other, &other, &other, &other, &other,
                                           &other),
            0u);
  EXPECT_EQ(type, 1u) << "the channel belongs to the card's encoder";
}

TEST_F(DeviceSettings, ACloneViewHasItsOwnDisplayAndAudioAndSharesTheRest) {
  Card card;
  void* clone = nullptr;
  ASSERT_EQ(ORVA_CREATE_CLONE(card, 0, &clone, 0, 0), 0u);
  // The volume is signed, as -1 is a value that the clone must keep, so Read with its unsigned
  // output doesn't fit.
  const auto volume = [](void* handle) {
    int32_t value = 0;
    ORVA_GET_AUDIO_VOLUME(handle, &value);
    return value;
  };
  ASSERT_EQ(ORVA_SET_AUDIO_VOLUME(clone, -1), 0u);
  // The card still has its initial 50, so the clone's volume is separate.
  EXPECT_EQ(std::pair(volume(card), volume(clone)), std::pair(50, -1));
  ASSERT_EQ(ORVA_SET_AUDIO_VOLUME(card, 200), 0u);
  // A volume above the range is cut to 100, and the call still succeeds.
  EXPECT_EQ(volume(card), 100);
  // The ratio is packed with the first number above bit 12 and the second below: 4:3 is 4 << 12 |
  // 3, which is 16387.
  ASSERT_EQ(ORVA_SET_VIDEO_ASPECT_RATIO(clone, 4 << 12 | 3), 0u);
  EXPECT_EQ(Read(ORVA_GET_VIDEO_ASPECT_RATIO, clone), 4u << 12 | 3);
  EXPECT_NE(Read(ORVA_GET_VIDEO_ASPECT_RATIO, card), 4u << 12 | 3);
  ASSERT_EQ(ORVA_SET_VIDEO_INPUT(clone, 4), 0u);
  // The input was set through the clone but read from the card, so this setting is shared.
  EXPECT_EQ(Read(ORVA_GET_VIDEO_INPUT, card), 4u);
  ORVA_DESTROY(clone);

  Card audio("", "SOUNDCARD");
  EXPECT_EQ(ORVA_CREATE_CLONE(audio, 0, &clone, 0, 0), ORVA_STATUS_END);
  // A device without video answers NOT_USABLE even to 256, a value for which the hue call on a
  // camera answers INVALID_ARGUMENT.
  EXPECT_EQ(ORVA_SET_VIDEO_BRIGHTNESS(audio, 256), ORVA_STATUS_NOT_USABLE);
  uint32_t ratio = Unset;
  EXPECT_EQ(ORVA_SET_VIDEO_ASPECT_RATIO(audio, 4 << 12 | 3), ORVA_STATUS_NOT_USABLE);
  EXPECT_EQ(ORVA_GET_VIDEO_ASPECT_RATIO(audio, &ratio), ORVA_STATUS_NOT_USABLE);
  // A refused getter must leave its output as it was.
  EXPECT_EQ(ratio, Unset);
}

TEST_F(DeviceSettings, AdjustmentsAndCameraControlsAreIndependent) {
  Card camera(Small, "CAMERA");
  // All setters in this table have the type of the gain setter and all getters that of its getter,
  // so one loop can call them by pointer. A function with other parameters belongs in another
  // table, such as the one below.
  const std::pair<decltype(&ORVA_SET_CAMERA_GAIN), decltype(&ORVA_GET_CAMERA_GAIN)> pairs[] = {
      {ORVA_SET_VIDEO_BRIGHTNESS_EX, ORVA_GET_VIDEO_BRIGHTNESS_EX},
      {ORVA_SET_VIDEO_CONTRAST_EX, ORVA_GET_VIDEO_CONTRAST_EX},
      {ORVA_SET_VIDEO_HUE_EX, ORVA_GET_VIDEO_HUE_EX},
      {ORVA_SET_VIDEO_SATURATION_EX, ORVA_GET_VIDEO_SATURATION_EX},
      {ORVA_SET_VIDEO_SHARPNESS_EX, ORVA_GET_VIDEO_SHARPNESS_EX},
      {ORVA_SET_CAMERA_BACKLIGHTCOMP, ORVA_GET_CAMERA_BACKLIGHTCOMP},
      {ORVA_SET_CAMERA_GAIN, ORVA_GET_CAMERA_GAIN},
      {ORVA_SET_CAMERA_GAMMA, ORVA_GET_CAMERA_GAMMA},
      {ORVA_SET_CAMERA_WHITE_BALANCE, ORVA_GET_CAMERA_WHITE_BALANCE},
      {ORVA_SET_CAMERA_EXPOSURE, ORVA_GET_CAMERA_EXPOSURE},
      {ORVA_SET_CAMERA_FOCUS, ORVA_GET_CAMERA_FOCUS}};
  const std::pair<decltype(&ORVA_SET_CAMERA_FOV), decltype(&ORVA_GET_CAMERA_FOV)> singles[] = {
      {ORVA_SET_CAMERA_FOV, ORVA_GET_CAMERA_FOV},
      {ORVA_SET_CAMERA_ZOOM, ORVA_GET_CAMERA_ZOOM},
      {ORVA_SET_CAMERA_POWERLINE_FREQUENCY, ORVA_GET_CAMERA_POWERLINE_FREQUENCY}};
  // Everything is set before anything is read, so two controls that shared a place would show the
  // later value. Brightness gets 10 and 1, contrast 11 and 0, hue 12 and 1, and so on up to focus
  // with 20 and 0.
  for (uint32_t n = 0; n < std::size(pairs); ++n) ASSERT_EQ(pairs[n].first(camera, 10 + n, n % 2 == 0), 0u);
  for (uint32_t n = 0; n < std::size(singles); ++n) ASSERT_EQ(singles[n].first(camera, 50 + n), 0u);
  for (uint32_t n = 0; n < std::size(pairs); ++n) {
    uint32_t value = Unset, second = Unset;
    ASSERT_EQ(pairs[n].second(camera, &value, &second), 0u);
    EXPECT_EQ(std::pair(value, second), std::pair(10 + n, uint32_t(n % 2 == 0)));
  }
  for (uint32_t n = 0; n < std::size(singles); ++n) EXPECT_EQ(Read(singles[n].second, camera), 50 + n);
  EXPECT_EQ(ORVA_SET_VIDEO_HUE(camera, 256), ORVA_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(ORVA_SET_VIDEO_HUE_EX(camera, 256, 1), ORVA_STATUS_INVALID_ARGUMENT);
  // These calls don't take K as a wish to keep the value.
  EXPECT_EQ(ORVA_SET_VIDEO_HUE_EX(camera, K, K), ORVA_STATUS_INVALID_ARGUMENT);
  // Hue is the third pair, so it was set to 12. The three refused calls must not have changed it,
  // and the plain getter reads the same value as the extended one.
  EXPECT_EQ(Read(ORVA_GET_VIDEO_HUE, camera), 12u);
}

TEST_F(DeviceSettings, CamerasAreListedAndChosenByName) {
  setenv("ORVA_SIMULATED_DEVICES", "CAMERA:Tür", 1);
  std::vector<std::u16string> names;
  // The second argument is true only while the list is empty, so the first call starts the
  // enumeration and later ones go on with it. Each name is copied at once into a string of the
  // test's own, and the first status other than 0 ends the loop.
  for (const char16_t* name; ORVA_CAMERA_ENUMERATION_W(&name, names.empty()) == 0;) names.push_back(name);
  EXPECT_TRUE(std::ranges::count(names, u"Tür"));
  void* camera = nullptr;
  ASSERT_EQ(ORVA_SET_DEFAULT_CAMERA("Tür"), 0u);
  ASSERT_EQ(ORVA_SET_DEFAULT_CAMERA(""), 0u);
  EXPECT_EQ(ORVA_CREATE("CAMERA", 0, 0, &camera, 0, 0), 0u);
  EXPECT_GT(Read(ORVA_GET_CAMERA_COUNT_OF_SUPPORT_OUTPUT_FORMATS, camera), 0u);
  ORVA_DESTROY(camera);
  // The default camera is set without a device handle, so destroying the camera doesn't undo it;
  // this names another one for the tests that follow.
  ORVA_SET_DEFAULT_CAMERA("Camera");
}

TEST_F(DeviceSettings, TheLastFormatThatACameraOffersCanBeChosen) {
  Card camera("", "CAMERA");
  const uint32_t count = Read(ORVA_GET_VIDEO_COUNT_OF_SUPPORT_OUTPUT_FORMATS, camera);
  struct Format {
    uint32_t colorSpace = 0, width = 0, height = 0, interlaced = 0;
    double rate = 0;
    // Rates are compared exactly, which works because the same number is only passed through and
    // not calculated anew.
    bool operator==(const Format&) const = default;
  } offered, chosen;
  // This call returns the rate before the interlaced flag, while the setter and getter of the
  // default format have them the other way round.
  const auto list = [&](uint32_t index) {
    return ORVA_GET_VIDEO_SUPPORT_OUTPUT_FORMAT(camera, index, &offered.colorSpace, &offered.width, &offered.height,
                                                &offered.rate, &offered.interlaced);
  };
  // Indices run from 0 to count - 1, so count itself is the first that must fail.
  EXPECT_EQ(list(count), ORVA_STATUS_FAILED);
  ASSERT_EQ(list(count - 1), 0u);
  ASSERT_EQ(
      ORVA_SET_VIDEO_DEFAULT_OUTPUT_FORMAT(camera, offered.colorSpace, offered.width, offered.height, 0, offered.rate),
      0u);
  // Each pair spoils one value: 683 is an odd width, which doesn't fit the halved chroma of NV12,
  // and 640 comes with a rate of 0.3.
  for (const auto& [width, rate] : {std::pair{683u, 30.0}, {640u, 0.3}})
    EXPECT_EQ(ORVA_SET_VIDEO_DEFAULT_OUTPUT_FORMAT(camera, ORVA_COLOR_NV12, width, 384, 0, rate),
              ORVA_STATUS_INVALID_ARGUMENT);
  ASSERT_EQ(ORVA_GET_VIDEO_DEFAULT_OUTPUT_FORMAT(camera, &chosen.colorSpace, &chosen.width, &chosen.height,
                                                 &chosen.interlaced, &chosen.rate),
            0u);
  // Read after the two refusals, so it also shows that they left the earlier choice in place.
  EXPECT_EQ(chosen, offered);

  Shared<Format> reported;
  // The lambda captures nothing, as it has to serve as a plain function pointer; the place for the
  // result comes in through the last parameter. Colour space and interlacing stay 0 in the report,
  // so the wanted format leaves them out too.
  const auto onFormat = [](void*, uint32_t, uint32_t, uint32_t width, uint32_t height, uint32_t, double,
                           double effectiveRate, uint32_t, uint32_t, uint32_t, void* format) {
    static_cast<Shared<Format>*>(format)->Set({.width = width, .height = height, .rate = effectiveRate});
  };
  ASSERT_EQ(ORVA_REGISTER_FORMAT_CHANGED_CALLBACK_EX(camera, onFormat, &reported), 0u);
  camera.Run();
  const Format wanted = {.width = offered.width, .height = offered.height, .rate = offered.rate};
  EXPECT_TRUE(WaitUntil([&] { return reported.Get() == wanted; }));
  // The camera has to go before the end of the scope. There, reported would be destroyed first,
  // being declared later, and the callback could still write to it.
  camera.Destroy();
}

TEST_F(DeviceSettings, KeysTouchesAndBuffersReachTheCardAsBlocks) {
  Card kvm("", "KVM");
  // The arrays have 17 elements so that the refused call with 17 touches still points at valid
  // memory.
  const uint32_t x[17] = {1, 2}, y[17] = {3, 4}, isDown[17] = {0, 9};
  ASSERT_EQ(ORVA_SET_KVM_KEYBOARD(kvm, 5, 6), 0u);
  ASSERT_EQ(ORVA_SET_KVM_MOUSE(kvm, 1, 2, 3, 4), 0u);
  ASSERT_EQ(ORVA_SET_KVM_TOUCH(kvm, 2, x, y, isDown), 0u);
  EXPECT_EQ(ORVA_SET_KVM_TOUCH(kvm, 17, x, y, isDown), ORVA_STATUS_INVALID_ARGUMENT);
  using Words = std::array<uint32_t, 6>;
  EXPECT_EQ(Block<Words>(kvm, 1000), (Words{5, 6}));
  EXPECT_EQ(Block<Words>(kvm, 1001), (Words{1, 2, 3, 4}));
  // Two touches arrive as both x, then both y, then both states, without the unused elements. The
  // state 9 is sent as 1.
  EXPECT_EQ(Block<Words>(kvm, 1002), (Words{1, 2, 3, 4, 0, 1}));

  uint8_t* pages = nullptr;
  ASSERT_EQ(ORVA_ALLOC_VIDEO_GPUDIRECT_PREVIEW_BUFFER(nullptr, &pages, 5000), 0u);
  const uintptr_t address = uintptr_t(pages);
  EXPECT_EQ(address % 4096, 0u);
  ASSERT_EQ(ORVA_BIND_VIDEO_GPUDIRECT_PREVIEW_BUFFER(kvm, 3, pages, 5000), 0u);
  // The address is split into its lower and upper 32 bits, between the index and the size. The
  // shift by 32 needs a 64-bit uintptr_t.
  EXPECT_EQ(Block<Words>(kvm, 734), (Words{3, uint32_t(address), uint32_t(address >> 32), 5000}));
  ASSERT_EQ(ORVA_UNBIND_VIDEO_GPUDIRECT_PREVIEW_BUFFER(kvm, 3, pages, 5000), 0u);
  // Unbinding sends the same property with the index alone; address and size are 0. It comes
  // before the memory is freed.
  EXPECT_EQ(Block<Words>(kvm, 734), Words{3});
  ORVA_FREE_VIDEO_GPUDIRECT_PREVIEW_BUFFER(kvm, pages, 5000);
}

TEST_F(DeviceSettings, ADataFileIsUploadedWithItsHalvesExchanged) {
  Card card;
  // The length is given because the first byte is zero, which would otherwise end the string at
  // once.
  const std::string header("\x00\x11\x22\x33\x44\x55\x66\x77\x88\x99\xAA\xBB\xCC\xDD\xEE\xFF", 16);
  const auto upload = [&](const std::string& file) {
    // The block is the name of a file here, passed as a C string with size 0.
    return ORVA_SET_DEVICE_CUSTOM_PROPERTY_EX(card, 985, file.c_str(), 0);
  };
  EXPECT_EQ(upload(directory.File("missing")), ORVA_STATUS_NO_WRITER);
  // One byte short of the 16 bytes of the header, this file is refused like a missing one, and the
  // next check shows that nothing reached the card.
  EXPECT_EQ(upload(directory.Write("short", header.substr(0, 15))), ORVA_STATUS_NO_WRITER);
  EXPECT_EQ(card.Property(985), Unset);
  ASSERT_EQ(upload(directory.Write("data", header + "abcde")), 0u);
  // After the five letters behind the header, 987 holds the middle one, changed by XOR: 0x63 ^
  // 0x5A is 0x39.
  EXPECT_EQ(std::tuple(card.Property(985), card.Property(986), card.Property(987)),
            std::tuple(0u, 4u, uint32_t('c' ^ 0x5A)));
}

TEST_F(DeviceSettings, ARefusedGetterIsLoggedUnlessItsArgumentsAreWrong) {
  // Static, so that the log function can use it without a capture, which a plain function pointer
  // doesn't allow.
  static Shared<Texts> lines;
  Card audio("", "SOUNDCARD"), card(Small, "DK5916 PCI");
  uint32_t v = 0;
  double rate = 0;
  struct Case {
    // Only a part of the call's name, which is looked for in each line of the log.
    std::string name;
    std::function<uint32_t()> call;
    uint32_t status;
    bool isLogged;
  };
  const auto getStream = [&](uint32_t stream) {
    return ORVA_GET_VIDEO_HARDWARE_ENCODER_PROPERTY(card, stream, &v, &v, &v, &v, &v, &v, &v, &v, &v, &v);
  };
  const auto setStream = [&](uint32_t stream) {
    return ORVA_SET_VIDEO_HARDWARE_ENCODER_PROPERTY(card, stream, K, K, K, K, K, K, K, K, K, K);
  };
  constexpr uint32_t Lacking = ORVA_STATUS_NOT_USABLE, Wrong = ORVA_STATUS_INVALID_ARGUMENT;
  const Case cases[] = {
      {"GET_VIDEO_STANDARD", [&] { return ORVA_GET_VIDEO_STANDARD(audio, &v); }, Lacking, true},
      {"GET_VIDEO_STANDARD", [&] { return ORVA_GET_VIDEO_STANDARD(card, nullptr); }, Wrong, false},
      {"GET_VIDEO_CURRENT", [&] { return ORVA_GET_VIDEO_CURRENT_INPUT_FORMAT(audio, &v, &v, &v, &v, &rate); }, Lacking,
       true},
      {"GET_AUDIO_CURRENT", [&] { return ORVA_GET_AUDIO_CURRENT_INPUT_FORMAT(audio, &v, &v, &v); }, Lacking, true},
      {"GET_VIDEO_HARDWARE", [&] { return getStream(1); }, Wrong, true}, // other cards have this one
      {"GET_VIDEO_HARDWARE", [&] { return getStream(2); }, Wrong, false},
      {"SET_VIDEO_HARDWARE", [&] { return setStream(1); }, Wrong, true},
      {"SET_VIDEO_HARDWARE", [&] { return setStream(2); }, Wrong, false}};
  ORVA_REGISTER_EXTERNAL_DEBUG_FUNCTION([](const char* line) { Note(lines, line); });
  for (const Case& c : cases) {
    // Emptied before each call, so the count below belongs to this call alone.
    lines.Set({});
    EXPECT_EQ(c.call(), c.status) << &c - cases;
    const auto namesCall = [&](const std::string& line) { return line.find(c.name) != line.npos; };
    // The flag is compared as a number: exactly one line has to name the call if it is logged, and
    // none if not.
    EXPECT_EQ(std::ranges::count_if(lines.Get(), namesCall), c.isLogged) << &c - cases;
  }
  ORVA_REGISTER_EXTERNAL_DEBUG_FUNCTION(nullptr);
}

TEST_F(DeviceSettings, TheLogShowsCallsButNoKey) {
  static Shared<Texts> lines;
  constexpr const char* Key = "sesame";
  char address[20];
  // The log is expected to show the key as an address, so the same text is built here: upper-case
  // hexadecimal with at least 8 digits. Even 16 digits and the final zero fit into 20 characters.
  std::snprintf(address, sizeof address, "%08llX", (unsigned long long)uintptr_t(Key));
  Card card(Counted);
  card.Run();
  ORVA_REGISTER_EXTERNAL_DEBUG_FUNCTION([](const char* line) { Note(lines, line); });
  ORVA_START_RECORD(card, 0, path.c_str(), ORVA_CHANNEL_DEFAULT, 0, 0, 0, 0, Key);
  Read(ORVA_GET_VIDEO_INPUT_CONFIG, card);
  // Destroyed while the log function is still registered, so the lines of the shutdown are
  // searched for the key as well.
  card.Destroy();
  ORVA_REGISTER_EXTERNAL_DEBUG_FUNCTION(nullptr);
  const Texts all = lines.Get();
  const std::string log = std::accumulate(all.begin(), all.end(), std::string());
  // These are the last arguments of the recording call in order: the channel flags in hexadecimal,
  // three zeros as floating-point numbers, a whole 0 and the address of the key.
  EXPECT_NE(log.find(std::string(", 00000003, 0.000000, 0.000000, 0.000000, 0, ") + address + " )"), log.npos) << log;
  EXPECT_NE(log.find(", 0000007C )"), log.npos) << "a getter shows what it has read";
  EXPECT_EQ(log.find(Key), log.npos);
}

} // namespace
} // namespace orva::test
