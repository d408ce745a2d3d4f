// This tests frames and audio on their way through a device, and what a host can fetch of them.
#include "tests/device/host.h"

namespace orva::test {
namespace {

using DeviceFrames = WithDirectory;
using Bytes = std::vector<uint8_t>;

// The first call has no buffer and learns the size from its refusal, the second fills a buffer of
// that size. The two agree because the cards that use it hold their frames until a test sends
// more. A color space of 0 asks for the layout in which the frame arrived.
Bytes Newest(void* device, uint32_t colorSpace = 0) {
  uint32_t size = 0;
  EXPECT_EQ(ORVA_COPY_VIDEO_PREVIEW_BUFFER(device, nullptr, colorSpace, nullptr, &size), ORVA_STATUS_BUFFER_TOO_SMALL);
  Bytes frame(size);
  ORVA_COPY_VIDEO_PREVIEW_BUFFER(device, nullptr, colorSpace, frame.data(), &size);
  return frame;
}

// One row of the table: the wish goes to the card before it runs, while the color space, width and
// height are what must arrive. The two layouts may differ, and the size may be smaller than the
// scripted format, as 960x540 for 1920x1080.
struct Delivery {
  const char *card, *script;
  uint32_t wish, colorSpace;
  int width, height;
};
// GoogleTest finds this through the namespace of Delivery. The constructor reads exactly six
// characters, so a card name must have at least six, as CAMERA has. A GU3925 PCI without a wish
// prints as GU3925_0.
void PrintTo(const Delivery& c, std::ostream* out) { *out << std::string(c.card, 6) << "_" << std::hex << c.wish; }
// WithDirectory is a testing::Test already, so only the parameter interface is added.
// TestWithParam would bring in a second Test base.
class DeliveredFrames : public WithDirectory, public testing::WithParamInterface<Delivery> {};

// Preview callback, preview copy, snapshot and recording all go by the layout that really arrives.
TEST_P(DeliveredFrames, AreUnderstoodByEveryConsumer) {
  const auto& [name, script, wish, colorSpace, width, height] = GetParam();
  // The row's script follows the common one, so its format comes after 320x180. The comparison
  // with a std::string compares text, not pointers, and is true for the DK5917 USB row alone.
  Card card(std::string(Counted) + "," + script, name, 0, {.opensEncoders = name == std::string("DK5917 USB")});
  ASSERT_EQ(ORVA_SET_VIDEO_DEFAULT_OUTPUT_FORMAT(card, wish, 0, 0, 0, 0), 0u);
  card.Run();
  ASSERT_EQ(SetScale(card, 3, 0), 0u);
  ASSERT_EQ(card.Record(3, path, ORVA_RECORD_VIDEO_ONLY), 0u);
  // This is ordered while no frame has been sent and doesn't wait, so the frames sent next have to
  // serve it.
  ASSERT_EQ(ORVA_SNAPSHOT_JPG(card, directory.File("a.png").c_str(), 90, 0, 0), 0u);
  // The two frames carry the numbers 0 and 1, which is why the newest one must read as 1 below.
  card.SendTo(3, 2);
  ASSERT_TRUE(WaitUntil([&] { return !ReadMediaFile(directory.File("a.png")).video.empty(); }));

  // No frame is sent between the two copies, so both show the same picture, once as it arrived and
  // once converted.
  const Bytes raw = Newest(card), rgb = Newest(card, ORVA_COLOR_BGRA32);
  // The preview callback noted frameBytes, so this compares its idea of the layout with that of
  // the copy.
  ASSERT_EQ(raw.size(), card.frameBytes);
  ASSERT_EQ(rgb.size(), size_t(width) * height * 4);
  const MediaFile record = card.Finish(3, path), snapshot = ReadMediaFile(directory.File("a.png"));
  ASSERT_TRUE(Plays(record, 1, 0) && Plays(snapshot, 1, 0));
  // The raw copy is read in the expected layout and not in the wished one. With a wrong layout,
  // the number or the bars would not be readable.
  for (const RgbFrame& frame : {ReadFrame(colorSpace, width, height, raw),
                                ReadFrame(ORVA_COLOR_BGRA32, width, height, rgb), record.video[0].last}) {
    EXPECT_EQ(std::pair(frame.width, frame.height), std::pair(width, height));
    EXPECT_EQ(ReadNumber(frame), 1);
    EXPECT_TRUE(HasBars(frame));
  }
  // The number of the snapshot is not compared with 1, since it was ordered before the first of
  // the two frames.
  EXPECT_EQ(SizeOf(snapshot.video[0]), std::pair(width, height));
  EXPECT_TRUE(HasBars(snapshot.video[0].first));
}

constexpr uint32_t MotionJpeg = ORVA_FOURCC('M', 'J', 'P', 'G');
// Rows whose wish differs from the result show that consumers can't go by the wish: the KE6532 USB
// is asked for Motion JPEG, but its frames are read as YV12.
INSTANTIATE_TEST_SUITE_P(
    Families, DeliveredFrames,
    testing::Values(Delivery{"GU3925 PCI", "", 0, ORVA_COLOR_YUY2, 320, 180},
                    Delivery{"GU3925 PCI", "", ORVA_COLOR_BGR24, ORVA_COLOR_BGR24, 320, 180},
                    Delivery{"GU3925 PCI", "", ORVA_COLOR_P010, ORVA_COLOR_P010, 320, 180},
                    Delivery{"PJ8562 USB", "", ORVA_COLOR_NV12, ORVA_COLOR_YUY2, 320, 180}, // it has no NV12
                    Delivery{"DK5916 PCI", "", ORVA_COLOR_BGRA32, ORVA_COLOR_BGRA32, 320, 180},
                    Delivery{"DK5917 USB", "", 0, ORVA_COLOR_YV12, 320, 180},
                    Delivery{"KE6532 USB", "", MotionJpeg, ORVA_COLOR_YV12, 320, 180},
                    Delivery{"KE6632 USB", "property 0 0x17EF722F,format 1920x1080 120", 0, ORVA_COLOR_YUY2, 960, 540},
                    Delivery{"ZO3517 PCI", "format 720x480 30", 0, ORVA_COLOR_YUY2, 360, 240},
                    Delivery{"NM5342 PCI", "format 1920x1080 30", 0, ORVA_COLOR_YV12, 960, 540},
                    Delivery{"CAMERA", "", ORVA_COLOR_NV12, ORVA_COLOR_NV12, 320, 180}));

TEST_F(DeviceFrames, ACardThatRefusesAFormatIsRecordedInTheOneItKeeps) {
  Card card(Counted);
  // The call succeeds although the wish of NV12 in 161x91 matches neither the layout nor the size
  // of the scripted 320x180. What counts is that the recording afterwards still has its three
  // frames with readable bars.
  ASSERT_EQ(ORVA_SET_VIDEO_DEFAULT_OUTPUT_FORMAT(card, ORVA_COLOR_NV12, 161, 91, 0, 60), 0u);
  card.Run();
  ASSERT_EQ(card.Record(0, path, ORVA_RECORD_VIDEO_ONLY), 0u);
  card.SendTo(0, 3);
  const VideoTrack track = card.Finish(0, path).video.at(0);
  EXPECT_EQ(track.Numbers(), Counting(0, 3));
  EXPECT_TRUE(HasBars(track.last));
}

TEST_F(DeviceFrames, AncillaryLinesAreSplitOffTheFrame) {
  Card card(Counted);
  Shared<Bytes> ancillary;
  // The bytes are copied within the call. A call without data and with length 0 stores an empty
  // vector, on which the check after the second run relies.
  const auto keep = [](void*, double, uint8_t* data, uint32_t length, void* user) {
    static_cast<Shared<Bytes>*>(user)->Set({data, data + length});
    return 0u;
  };
  ORVA_REGISTER_VIDEO_VERTICAL_ANCILLARY_DATA_CALLBACK(card, keep, &ancillary);
  ASSERT_EQ(ORVA_SET_VIDEO_VERTICAL_ANCILLARY_DATA_GRABBED_LINES(card, 2), 0u);
  card.Run();
  card.Send(2);
  // A row of 320 YUY2 pixels has 640 bytes. The first line is filled with 1, and growing the
  // vector to 1280 bytes fills the second with 2.
  Bytes lines(640, 1);
  lines.resize(2 * 640, 2);
  EXPECT_EQ(ancillary.Get(), lines);
  // The copy is read as 320x180, so the two lines must be gone from it. If they were still there,
  // the picture would start two rows late.
  EXPECT_EQ(ReadNumber(ReadFrame(ORVA_COLOR_YUY2, 320, 180, Newest(card))), 1);
  uint32_t x, y, width, height;
  ASSERT_EQ(ORVA_GET_VIDEO_REGION_DISPLAY(card, &x, &y, &width, &height), 0u);
  // The picture starts at row 2 because the two ancillary lines lie above it.
  EXPECT_EQ(std::tuple(x, y, width, height), std::tuple(0u, 2u, 320u, 180u));

  // A BGRA32 frame has 230,400 bytes where YUY2 has 115,200. Extra bytes alone must therefore not
  // be cut off as lines.
  ASSERT_EQ(ORVA_SET_VIDEO_DEFAULT_OUTPUT_FORMAT(card, ORVA_COLOR_BGRA32, 0, 0, 0, 0), 0u);
  card.Run();
  card.Send(1);
  // The first run left 1280 bytes here, so an empty value means that a call without data came
  // since then and none with data after it.
  EXPECT_EQ(ancillary.Get(), Bytes{}) << "a larger layout is not taken for ancillary data";
  EXPECT_EQ(card.frameBytes, 320u * 180 * 4);
  // The card holds the address of "ancillary", which is declared later and would be destroyed
  // first. Hence the card ends here, and its destructor then does nothing.
  card.Destroy();
}

// Returns how many pixels of the moving square lie in rows that differ from their neighbours on both sides.
int CombedPixels(const Bytes& yuy2, size_t rowBytes) {
  int combed = 0;
  // Steps of two bytes visit the brightness values of YUY2 and pass over the color. The first and
  // last rows lack a neighbour and are left out. A value of 200 between 100 and 150 counts, but
  // between 100 and 170 it doesn't, as 30 is not above 40.
  for (size_t at = rowBytes; at + rowBytes < yuy2.size(); at += 2)
    combed += yuy2[at] - yuy2[at - rowBytes] > 40 && yuy2[at] - yuy2[at + rowBytes] > 40;
  return combed;
}

TEST_F(DeviceFrames, StackedFieldsAreWovenAndDeinterlacedOnRequest) {
  // Each call opens a card of its own, so the third frame is the same picture each time and the
  // results can be compared byte by byte. The copy outlives the card.
  const auto thirdFrame = [](const std::string& script, uint32_t deinterlaces) {
    Card card(std::string(Counted) + ",format 720x480i 60," + script, "KE6532 USB");
    ORVA_SET_VIDEO_DEINTERLACE(card, deinterlaces);
    card.Run();
    card.Send(3);
    return Newest(card);
  };
  const Bytes woven = thirdFrame("fields woven", 0);
  // Fields that arrive one above the other must give the same bytes as a frame that arrives woven.
  EXPECT_TRUE(thirdFrame("property 0 0x4D2F0001,fields stacked", 0) == woven);
  // A row has 720 * 2 = 1440 bytes. The woven frame must show combing, or the check for its
  // absence after deinterlacing would prove nothing.
  EXPECT_GT(CombedPixels(woven, 1440), 0);
  EXPECT_EQ(CombedPixels(thirdFrame("fields woven", 1), 1440), 0);
}

TEST_F(DeviceFrames, SomeCardsPassOnlyEverySecondFrameOfFastFormats) {
  Card card(std::string(Counted) + ",property 0 0x05CA0903", "KE6632 USB");
  card.Run();
  ASSERT_EQ(card.Record(0, path, ORVA_RECORD_VIDEO_ONLY | ORVA_RECORD_VIDEO_IDEAL_TIME), 0u);
  // Card::Send would wait for as many preview frames as it orders, but here half of them are
  // dropped. So the script orders six and the wait counts the three recorded ones.
  card.Script("pictures 6");
  ASSERT_TRUE(WaitUntil([&] { return card.channels[0].frames == 3; }));
  const VideoTrack track = card.Finish(0, path).video.at(0);
  EXPECT_EQ(track.Numbers(), (std::vector{1, 3, 5}));
  // Every second frame of 60 a second leaves 30, so neighbours in the file lie 1/30 s apart.
  EXPECT_NEAR(LongestGap(track), 1 / 30.0, 0.001) << "the file knows the halved rate";
  EXPECT_EQ(card.Property(250), 0u);
}

TEST_F(DeviceFrames, AColorFixIsKeptByTheLibraryAndChangesTheFrame) {
  Card card(Counted);
  card.Run();
  // Sends a new frame and measures how much red exceeds green at a fifth of its width, near the
  // bottom. The new frame matters, as the fix is set between two calls.
  const auto redBar = [&] {
    card.Send(1);
    const Color color = ReadFrame(ORVA_COLOR_YUY2, 320, 180, Newest(card)).AtShare(0.2, 0.95);
    return color.red - color.green;
  };
  const int plain = redBar();
  ASSERT_EQ(ORVA_SET_DEVICE_CUSTOM_PROPERTY(card, 385, 1), 0u);
  // The value is read back through the same property, and the picture must change as well: red has
  // to gain more than 10 over green.
  EXPECT_EQ(card.Property(385), 1u);
  EXPECT_GT(redBar(), plain + 10);
}

TEST_F(DeviceFrames, ThePreviewScaleChangesWithoutEndingARecording) {
  Card card("format 1920x1080 25", "NM5342 PCI");
  card.Run();
  card.ListenToSignal();
  ASSERT_EQ(card.Record(1, path), 0u);
  // The recording must be under way before the scale changes, or it could simply start with the
  // new one.
  ASSERT_TRUE(GoesOn(card.channels[1].frames, 1));
  ASSERT_EQ(ORVA_SET_VIDEO_PREVIEW_PROPERTY_EX(card, 3, ORVA_KEEP, ORVA_KEEP), 0u);
  // Scale 3 makes 1920x1080 a quarter as wide and high. With one and a half bytes a pixel, 480x270
  // takes 194,400 bytes.
  EXPECT_TRUE(WaitUntil([&] { return card.frameBytes == 480 * 270 * 3 / 2; }));
  EXPECT_TRUE(GoesOn(card.channels[1].frames, 2));
  // The one event is the format noted for the running signal. A second would mean that the signal
  // was reported as removed or changed on the way.
  EXPECT_EQ(card.events.Get().size(), 1u);
  uint32_t scale = 1, unwanted = 0;
  // The scale starts at 1, so reading 3 shows that it was written. The last value isn't wanted and
  // gets a null pointer.
  ASSERT_EQ(ORVA_GET_VIDEO_PREVIEW_PROPERTY_EX(card, &scale, &unwanted, nullptr), 0u);
  EXPECT_EQ(scale, 3u);
}

TEST_F(DeviceFrames, APreviewRateIsDividedOrCappedWhetherTheDeviceRunsOrNot) {
  Card card(Counted, "OY7125 PCI", 0, {.opensEncoders = 0});
  // The rate comes from the times of two neighbouring preview frames, not from when they arrive,
  // since the card runs at full speed. Times 0.04 s apart give 25.
  const auto rate = [&] {
    card.Send(1);
    const double first = card.frameTime;
    card.Send(1);
    return std::lround(1 / (card.frameTime - first));
  };
  ASSERT_EQ(ORVA_SET_VIDEO_PREVIEW_PROPERTY_EX(card, ORVA_KEEP, ORVA_KEEP, 25), 0u);
  card.Run();
  EXPECT_EQ(rate(), 25);
  // A divider of 3 passes one frame in four, so 60 becomes 15, which is below the cap of 25.
  // Capping first would give 25 / 4, which is about 6.
  ASSERT_EQ(ORVA_SET_VIDEO_PREVIEW_PROPERTY_EX(card, ORVA_KEEP, 3, ORVA_KEEP), 0u);
  EXPECT_EQ(rate(), 15) << "the divider comes before the cap";
}

TEST_F(DeviceFrames, WallClockTimesKeepTheSpacingOfTheSource) {
  Card card(Counted, PlainCard, 0, {.usesWallClock = 1});
  card.Run();
  ASSERT_EQ(card.Record(0, path, ORVA_RECORD_VIDEO_ONLY), 0u);
  card.Send(1);
  const double first = card.frameTime;
  card.Send(30);
  EXPECT_GT(first, 400.0 * 365 * 86400) << "seconds since 1601";
  // Thirty frames at 60 a second span 0.5 s. The card sends them at full speed, so times taken on
  // arrival would lie closer together.
  EXPECT_NEAR(card.frameTime - first, 0.5, 0.001);
  // The recording isn't stopped first, so destroying the device has to finish the file. Its 31
  // frames last about 0.517 s.
  card.Destroy();
  EXPECT_NEAR(ReadMediaFile(path).seconds, 31 / 60.0, 0.02);
}

// Negative means that no time was noted yet, because 0 is a valid time.
struct FirstTimes {
  double frame = -1, block = -1;
};
// The member to fill is a template argument, so a plain function serves both the video and the
// audio callback, and the user pointer stays free for the shared times.
template <double FirstTimes::*Which>
uint32_t NoteFirst(void*, double time, uint8_t* data, uint32_t, void* user) {
  static_cast<Shared<FirstTimes>*>(user)->Update([&](FirstTimes& first) {
    // A call without data marks an end and has no picture or sound to time. Later calls find a
    // time that isn't negative and leave it alone.
    if (data && first.*Which < 0) first.*Which = time;
  });
  return 0;
}

TEST_F(DeviceFrames, WallClockTimesKeepAudioAndVideoTogether) {
  double distances[2] = {};
  for (const int32_t usesWallClock : {0, 1}) {
    Shared<FirstTimes> first;
    Card card(Counted, PlainCard, 0, {.usesWallClock = usesWallClock});
    ORVA_REGISTER_VIDEO_PREVIEW_CALLBACK(card, NoteFirst<&FirstTimes::frame>, &first);
    ORVA_REGISTER_AUDIO_PREVIEW_CALLBACK(card, NoteFirst<&FirstTimes::block>, &first);
    card.Run();
    // The script orders the frames directly, so the test doesn't rest on the counter of Card's own
    // preview callback, which was registered before these.
    card.Script("pictures 30");
    ASSERT_TRUE(WaitUntil([&] { return first.Get().frame >= 0 && first.Get().block >= 0; }));
    distances[usesWallClock] = first.Get().block - first.Get().frame;
    card.Destroy();
  }
  // The distance from first frame to first block must not depend on the clock. Wall clock times
  // exceed 12 billion seconds, where neighbouring doubles are about 2 microseconds apart, so the
  // distances can't be compared exactly.
  EXPECT_NEAR(distances[0], distances[1], 1e-5);
}

// ---- Audio

TEST_F(DeviceFrames, AudioIsCutIntoBlocksWithTheirOwnTimesAndStartsSilent) {
  struct Block {
    double time;
    bool isSilent;
  };
  // Declared before the card, so that it outlives the callbacks that write to it.
  Shared<std::vector<Block>> blocks;
  const auto note = [](void*, double time, uint8_t* pcm, uint32_t length, void* user) {
    const Block block = {time, std::all_of(pcm, pcm + length, [](uint8_t byte) { return !byte; })};
    if (pcm) static_cast<decltype(blocks)*>(user)->Update([&](auto& all) { all.push_back(block); });
    return 0u;
  };
  Card card(std::string(Counted) + ",audio 44100", "KE6532 USB");
  ORVA_REGISTER_AUDIO_PREVIEW_CALLBACK(card, note, &blocks);
  card.Run();
  // Thirty frames last 0.5 s, which is 88,200 bytes of sound or about 21 blocks, enough for the 15
  // that are checked.
  card.Send(30);
  ASSERT_TRUE(WaitUntil([&] { return blocks.Get().size() >= 15; }));
  const std::vector<Block> all = blocks.Get();
  for (size_t number = 0; number < 15; ++number) {
    // Stereo with 16 bits at 44,100 Hz makes 176,400 bytes a second, so a block of 4096 bytes
    // lasts about 23.2 ms. Block 10 must start 0.232 s after the first.
    EXPECT_NEAR(all[number].time - all[0].time, double(number) * 4096 / 176'400, 1e-6);
    // Blocks 0 to 9 are silent and 11 to 14 are not. Sound may set in anywhere within block 10, so
    // it is left open.
    if (number != 10) {
      EXPECT_EQ(all[number].isSilent, number < 10) << number;
    }
  }
}

TEST_F(DeviceFrames, AudioInAFormatThatWasRefusedIsRecordedAsItComes) {
  const std::string wave = directory.File("a.wav");
  Card card(std::string(Counted) + ",audio 500"); // no card captures so slowly
  EXPECT_EQ(ORVA_SET_AUDIO_DEFAULT_OUTPUT_FORMAT(card, 0, 0, 500), ORVA_STATUS_INVALID_ARGUMENT);
  card.Run();
  card.ListenToSignal();
  // This is compared without waiting, so the callback must come while it is being registered. It
  // names the 48,000 Hz of the signal.
  EXPECT_EQ(card.events.Get(), Texts{"320x180 60 2x48000"});
  ASSERT_EQ(card.Record(0, wave, ORVA_RECORD_AUDIO_ONLY), 0u);
  card.Send(30);
  ASSERT_TRUE(WaitUntil([&] { return card.channels[0].blocks >= 25; }));
  // The file lasts as long as the thirty frames. If it named another rate than its samples have,
  // its length would be off.
  EXPECT_NEAR(card.Finish(0, wave).seconds, 0.5, 0.05);
}

TEST_F(DeviceFrames, TheAudioCallbackKeepsBlocksFromChannels) {
  Card card(Counted);
  // Bits 0 and 2 are set, so channels 0 and 2 get no sound and channel 1 does. It is set before
  // the run so that it holds from the first block.
  card.audioSteering = ORVA_PREVIEW_SKIP_CHANNELS(0b101);
  card.Run();
  for (uint32_t channel = 0; channel < 3; ++channel)
    ASSERT_EQ(card.Record(channel, directory.File(std::to_string(channel) + ".wav"), ORVA_RECORD_AUDIO_ONLY), 0u);
  card.Send(30);
  // Channel 1 has to receive blocks first. Without that, the zeros of the other two could just
  // mean that no sound came.
  ASSERT_TRUE(WaitUntil([&] { return card.channels[1].blocks >= 20; }));
  EXPECT_EQ(card.channels[0].blocks + card.channels[2].blocks, 0);
}

// ---- Fetching

TEST_F(DeviceFrames, ALockedFrameStaysWhileTheCaptureGoesOnAndStops) {
  Card card(Counted);
  card.Run();
  // Frames 0 to 3 are sent, so the locked one is number 3.
  card.Send(4);
  double time = 0;
  uint8_t *frame = nullptr, *again = nullptr;
  uint32_t size = 0;
  ASSERT_EQ(ORVA_LOCK_VIDEO_PREVIEW_BUFFER(card, &time, &frame, &size), 0u);
  EXPECT_EQ(time, card.frameTime);
  card.Send(4);
  // The second lock is refused but still hands out the locked frame, although four newer ones have
  // arrived.
  EXPECT_EQ(ORVA_LOCK_VIDEO_PREVIEW_BUFFER(card, &time, &again, &size), ORVA_STATUS_ALREADY_LOCKED);
  // Changing the input ends the run while the frame is locked. Its memory must stay readable until
  // it is unlocked.
  ASSERT_EQ(ORVA_SET_VIDEO_INPUT(card, 3), 0u);
  EXPECT_EQ(again, frame);
  EXPECT_EQ(ReadNumber(ReadFrame(ORVA_COLOR_YUY2, 320, 180, Bytes(frame, frame + size))), 3);
  ORVA_UNLOCK_VIDEO_PREVIEW_BUFFER(card);
  // Each of the two lock calls gets its unlock. The second comes from another thread, so a lock
  // must not belong to the thread that took it.
  std::thread([&] { ORVA_UNLOCK_VIDEO_PREVIEW_BUFFER(card); }).join();

  ASSERT_EQ(ORVA_LOCK_VIDEO_PREVIEW_BUFFER(card, &time, &frame, &size), 0u);
  EXPECT_EQ(std::pair(frame, size), std::pair(static_cast<uint8_t*>(nullptr), 0u)) << "no frame outlives its run";
  ORVA_UNLOCK_VIDEO_PREVIEW_BUFFER(card);
}

TEST_F(DeviceFrames, ALockedAudioBlockStaysWhileTheCaptureGoesOn) {
  Card card;
  card.Run();
  ASSERT_TRUE(GoesOn(card.blocks, 2));
  double time = 0, laterTime = 0;
  uint8_t* block = nullptr;
  uint32_t size = 0;
  ASSERT_EQ(ORVA_LOCK_AUDIO_PREVIEW_BUFFER(card, &time, &block, &size), 0u);
  ASSERT_GT(size, 0u);
  // The copy is compared with the locked memory after five more blocks, which shows that none was
  // written over it.
  const std::vector<uint8_t> locked(block, block + size);
  ASSERT_TRUE(GoesOn(card.blocks, 5));
  EXPECT_TRUE(std::equal(locked.begin(), locked.end(), block));
  EXPECT_EQ(ORVA_UNLOCK_AUDIO_PREVIEW_BUFFER(card), 0u);
  ASSERT_EQ(ORVA_LOCK_AUDIO_PREVIEW_BUFFER(card, &laterTime, &block, &size), 0u);
  EXPECT_GT(laterTime, time);
}

TEST_F(DeviceFrames, ACopyReportsItsSizeAndWhetherItIsNew) {
  Card card(Counted);
  card.Run();
  card.Send(1);
  // Card::Send waits for the picture only, so the sound needs a wait of its own.
  ASSERT_TRUE(WaitUntil([&] { return card.blocks == 1; }));
  Bytes buffer(320 * 180 * 4);
  // One byte less than the 230,400 needed is refused, and the call writes the needed size back for
  // the next try.
  uint32_t size = uint32_t(buffer.size()) - 1;
  EXPECT_EQ(ORVA_COPY_VIDEO_PREVIEW_BUFFER(card, nullptr, ORVA_COLOR_RGBA32, buffer.data(), &size),
            ORVA_STATUS_BUFFER_TOO_SMALL);
  ASSERT_EQ(size, buffer.size());
  EXPECT_EQ(ORVA_COPY_VIDEO_PREVIEW_BUFFER(card, nullptr, ORVA_COLOR_RGBA32, buffer.data(), &size), 0u);
  EXPECT_TRUE(HasBars(ReadFrame(ORVA_COLOR_RGBA32, 320, 180, buffer)));
  // The same frame was copied just before, so the status tells that it isn't new, even in another
  // layout. The size is still reported, now for YUY2.
  EXPECT_EQ(ORVA_COPY_VIDEO_PREVIEW_BUFFER(card, nullptr, 0, buffer.data(), &size), ORVA_STATUS_ALREADY_LOCKED);
  EXPECT_EQ(size, 320u * 180 * 2);

  // Unlike the video copy, this one refuses a null buffer as an invalid argument and can't be
  // asked for the size that way.
  EXPECT_EQ(ORVA_COPY_AUDIO_PREVIEW_BUFFER(card, nullptr, nullptr, &size), ORVA_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(ORVA_COPY_AUDIO_PREVIEW_BUFFER(card, nullptr, buffer.data(), &size), 0u);
  EXPECT_EQ(size, card.blockBytes);
}

TEST_F(DeviceFrames, SnapshotsComeFromTheNextFrameOrOneAFrame) {
  Shared<Texts> done, streamed;
  Card card(Counted);
  const auto file = [&](const char* name) { return directory.File(name); };
  // Without a running device there is no format to take a picture of. Card::IsRunning tells by
  // this status whether the device runs.
  EXPECT_EQ(ORVA_SNAPSHOT_BMP(card, file("a.bmp").c_str(), 0, 0), ORVA_STATUS_NO_FORMAT);
  card.Run();
  ORVA_REGISTER_SNAPSHOT_DONE_CALLBACK(
      card, [](void*, const char* name, void* user) { Note(*static_cast<Shared<Texts>*>(user), name); }, &done);
  const auto keep = [](void*, const char*, uint8_t* bytes, uint32_t length, void* user) {
    Note(*static_cast<Shared<Texts>*>(user), {bytes, bytes + length});
  };
  ORVA_REGISTER_SNAPSHOT_STREAM_CALLBACK(card, keep, &streamed);
  EXPECT_EQ(ORVA_SNAPSHOT_JPG(card, file("a.jpg").c_str(), 101, 0, 0), ORVA_STATUS_INVALID_ARGUMENT);
  // The card holds its frames, so the 10 ms pass without one. The order must then be dropped, as
  // the list of finished files below doesn't have it.
  EXPECT_EQ(ORVA_SNAPSHOT_BMP(card, file("late.bmp").c_str(), 0, 10), ORVA_STATUS_TIMED_OUT);
  // A part of 64x32 at (120, 50) is saved in half its size, as 32x16. Its pixel (16, 2) shows the
  // place around (152, 54) of the frame.
  ASSERT_EQ(ORVA_SNAPSHOT_BMP_EX(card, file("crop.bmp").c_str(), 120, 50, 64, 32, 32, 16, 0, 0), 0u);
  // Two orders of one a frame share the frames out: 0.jpg takes the first and 1.jpg the second,
  // whose number is 1. The crop asks for just the next frame and may share the first.
  ASSERT_EQ(ORVA_SNAPSHOT_JPG(card, file("0.jpg").c_str(), 90, 1, 0), 0u);
  ASSERT_EQ(ORVA_SNAPSHOT_JPG_EX(card, file("1.jpg").c_str(), 90, 0, 0, 0, 0, 160, 90, 1, 0), 0u);
  // The preview callback answers with this for each frame, which must not keep the snapshots from
  // being taken.
  card.videoSteering = ORVA_PREVIEW_END;
  card.Send(2);
  ASSERT_TRUE(Becomes(done, {file("crop.bmp"), file("0.jpg"), file("1.jpg")}));
  const VideoTrack crop = ReadMediaFile(file("crop.bmp")).video.at(0),
                   second = ReadMediaFile(file("1.jpg")).video.at(0);
  EXPECT_EQ(SizeOf(crop), std::pair(32, 16));
  EXPECT_TRUE(IsNear(crop.first.At(16, 2), BarColors[1], 30));
  EXPECT_EQ(std::pair(second.width, second.Numbers()), std::pair(160, std::vector{1}));
  const Bytes written = ReadFile(file("crop.bmp"));
  // The crop is the first snapshot finished, and the stream callback must get the very bytes of
  // its file.
  EXPECT_TRUE(streamed.Get().at(0) == std::string(written.begin(), written.end()));

  card.Script("pictures all");
  // With a wait, the call returns once the file is saved, so it can be read at once.
  ASSERT_EQ(ORVA_SNAPSHOT_BMP(card, file("waited.bmp").c_str(), 0, LongestWait), 0u);
  EXPECT_TRUE(HasBars(ReadMediaFile(file("waited.bmp")).video.at(0).first));
}

TEST_F(DeviceFrames, ASnapshotThatWasGivenUpIsNotSavedLater) {
  std::atomic<bool> mayGoOn = false;
  Card card(Counted);
  const auto file = [&](const char* name) { return directory.File(name); };
  card.Run();
  ORVA_REGISTER_SNAPSHOT_DONE_CALLBACK(
      card,
      [](void*, const char*, void* user) {
        // The callback of the first snapshot stays here until the test lets it go, which keeps
        // later orders waiting.
        EXPECT_TRUE(WaitUntil([&] { return static_cast<std::atomic<bool>*>(user)->load(); }));
      },
      &mayGoOn);
  card.Script("pictures all");
  ASSERT_EQ(ORVA_SNAPSHOT_BMP(card, file("first.bmp").c_str(), 0, 0), 0u);
  ASSERT_TRUE(WaitUntil([&] { return std::filesystem::exists(file("first.bmp")); })); // its callback holds up the rest
  EXPECT_EQ(ORVA_SNAPSHOT_BMP(card, file("late.bmp").c_str(), 0, 300), ORVA_STATUS_TIMED_OUT);
  mayGoOn = true;
  // This was ordered after the abandoned one. Once it is saved, an order still in the queue would
  // have had its turn, so the missing file proves that it was dropped.
  EXPECT_EQ(ORVA_SNAPSHOT_BMP(card, file("last.bmp").c_str(), 0, LongestWait), 0u);
  EXPECT_FALSE(std::filesystem::exists(file("late.bmp")));
}

TEST_F(DeviceFrames, ASnapshotIsNotTakenOfWhatIsConnectedNext) {
  constexpr uint32_t FollowsSignal = 1, KeepsRunning = 0;
  Card card(Counted);
  card.ListenToSignal();
  const auto order = [&](const char* name, uint32_t oneAFrame) {
    ASSERT_EQ(ORVA_SNAPSHOT_BMP(card, directory.File(name).c_str(), oneAFrame, 0), 0u);
  };
  // The run ends or loses its signal in three ways: a lost signal in either mode, and a stop.
  for (const auto& [mode, isStopped] :
       {std::pair(FollowsSignal, false), {KeepsRunning, false}, {FollowsSignal, true}}) {
    card.Run(mode);
    // The card holds its frames, so both orders are still open when the signal goes or the device
    // stops.
    order("next.bmp", 0);
    order("series.bmp", 1);
    // The earlier events are cleared so that the wait below sees just the removal.
    card.events.Set({});
    // Script returns nothing, so the other branch is cast to void to give both the same type.
    isStopped ? void(ORVA_STOP(card)) : card.Script("signal off");
    ASSERT_TRUE(WaitUntil([&] { return isStopped ? !card.IsRunning() : card.events.Get() == Texts{"removed"}; }));
    card.Script("signal on");
    card.Run(mode);
    order("later.bmp", 0);
    // Two frames are sent so that orders left over from before would get theirs, even one that
    // takes its turn frame by frame.
    card.Send(2);
    EXPECT_TRUE(WaitUntil([&] { return directory.Names() == Texts{"later.bmp"}; }));
  }
}

TEST_F(DeviceFrames, DiagnosticsDetectAStillFrameAndTheLevel) {
  Card card(Counted);
  uint32_t isStill = 7;
  double left = 1, right = 1, shift = 9;
  ASSERT_EQ(ORVA_DIAGNOSE_VIDEO_STREAM_STATUS(card, &isStill, 1), 0u);
  ASSERT_EQ(ORVA_DIAGNOSE_AUDIO_STREAM_STATUS(card, &left, &right), 0u);
  // Both calls succeed before the first frame but leave the values as they were, so a host must
  // set them beforehand.
  EXPECT_EQ(std::pair(isStill, left), std::pair(7u, 1.0)) << "nothing to measure yet";
  const auto stillBelow = [&](uint32_t threshold) {
    ORVA_DIAGNOSE_VIDEO_STREAM_STATUS(card, &isStill, threshold);
    return isStill;
  };

  ASSERT_EQ(ORVA_SET_VIDEO_DEFAULT_OUTPUT_FORMAT(card, ORVA_COLOR_BGRA32, 0, 0, 0, 0), 0u);
  card.Run();
  card.Send(1);
  // The first call has no earlier picture to compare with. The second sees the same frame, whose
  // difference of 0 is below 1 but not below 0, so the limit itself doesn't count as still.
  EXPECT_FALSE(stillBelow(1));
  EXPECT_TRUE(stillBelow(1));
  EXPECT_FALSE(stillBelow(0));
  ASSERT_TRUE(WaitUntil([&] { return card.blocks == 1; }));
  ASSERT_EQ(ORVA_DIAGNOSE_AUDIO_STREAM_STATUS(card, &left, &right), 0u);
  const double loud = left;
  card.Send(30);
  EXPECT_FALSE(stillBelow(1));
  ASSERT_TRUE(WaitUntil([&] { return card.blocks >= 20; }));
  ASSERT_EQ(ORVA_DIAGNOSE_AUDIO_STREAM_STATUS(card, &left, &right), 0u);
  EXPECT_LT(left, loud - 6);
  EXPECT_EQ(right, left);
  // The shift starts at 9 to show that the call writes its result. The second result is left out
  // with a null pointer.
  ASSERT_EQ(ORVA_DIAGNOSE_VIDEO_STREAM_DIFF_SHIFT(card, &shift, nullptr, 0, 0), 0u);
  EXPECT_EQ(shift, 0);
}

} // namespace
} // namespace orva::test
