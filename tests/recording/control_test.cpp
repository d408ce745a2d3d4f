// This tests properties, bad input, failures, and calls from inside callbacks and from many threads.
#include "tests/recording/host.h"

#include <future>
#include <sys/resource.h>

namespace orva::test {
namespace {

// The order of the members matters: path is built from directory, and number is read from
// recorder, so each follows what it needs. Members are destroyed in reverse, so the recorder goes
// before the directory that its files are in.
class Control : public testing::Test {
 protected:
  TemporaryDirectory directory;
  const std::string path = directory.File("record.mp4");
  Recorder recorder;
  const uint32_t number = recorder.number;
};

TEST_F(Control, PropertiesComeBackAsTheyWereKept) {
  constexpr uint32_t Record = 41;
  ASSERT_EQ(ORVA_SET_VIDEO_SHARE_RECORD_PROPERTY_EX(Record, 3, 5, 6, ORVA_COLOR_NV12, 640, 360, 29.97, 2, 42, 1, 4, 3,
                                                    20000, 900000, 60, 7, 0, 8, 2, 9, 1, 10, 11, 12, 13, 14, 15, 16, 4,
                                                    3, 0x12345678, 1, 17),
            0u);
  // A refused call must leave the kept values alone. Had any of these zeros or the rate of 5 been
  // taken over, the comparison below would show it.
  ASSERT_EQ(ORVA_SET_VIDEO_SHARE_RECORD_PROPERTY(Record, 0, 0, 0, 0, 0, 0, 5, 0, 0, 0, 0, 0, 0, 0, 0),
            ORVA_STATUS_INVALID_ARGUMENT);
  std::array<uint32_t, 30> v = {};
  double rate = 0;
  uintptr_t window = 0;
  // The output before the last is null and the call still succeeds, so a host can leave that value
  // out. The 1 set there is therefore not compared.
  ASSERT_EQ(ORVA_GET_VIDEO_SHARE_RECORD_PROPERTY_EX(Record, &v[0], &v[1], &v[2], &v[3], &v[4], &v[5], &rate, &v[6],
                                                    &v[7], &v[8], &v[9], &v[10], &v[11], &v[12], &v[13], &v[14], &v[15],
                                                    &v[16], &v[17], &v[18], &v[19], &v[20], &v[21], &v[22], &v[23],
                                                    &v[24], &v[25], &v[26], &v[27], &v[28], &window, nullptr, &v[29]),
            0u);
  // What comes back is what was set, but for one value: 20000 is cut to 10000, the twelfth number
  // here. Most neighbours differ, so two outputs that changed places would be noticed.
  const std::array<uint32_t, 30> expected = {3,      5,   6,  ORVA_COLOR_NV12,
                                             640,    360, 2,  42,
                                             1,      4,   3,  10000,
                                             900000, 60,  7,  0,
                                             8,      2,   9,  1,
                                             10,     11,  12, 13,
                                             14,     15,  16, 4,
                                             3,      17};
  EXPECT_EQ(std::tie(v, rate, window), std::tuple(expected, 29.97, 0x12345678u));

  ASSERT_EQ(ORVA_SET_AUDIO_MX_SHARE_RECORD_PROPERTY_EX(Record, 3, 2, ORVA_AUDIO_AAC_ADTS, 2, 24, 44100, 96000), 0u);
  // This call is refused as well, so the 44100 and 24 of the line before must still be there when
  // the values are read.
  EXPECT_EQ(ORVA_SET_AUDIO_SHARE_RECORD_PROPERTY(Record, 0, 15, 1, 8, 8000), ORVA_STATUS_INVALID_ARGUMENT);
  std::array<uint32_t, 7> a = {};
  ASSERT_EQ(ORVA_GET_AUDIO_MX_SHARE_RECORD_PROPERTY_EX(Record, &a[0], &a[1], &a[2], &a[3], &a[4], &a[5], &a[6]), 0u);
  EXPECT_EQ(a, (std::array<uint32_t, 7>{3, 0, ORVA_AUDIO_AAC_ADTS, 2, 24, 44100, 96000}));
  // With a first value of 0, the codec and the bit rate given here are ignored: MP3 and 1 are
  // passed, but AAC and 96000 remain from the earlier call. The channels, sample size and sample
  // rate are taken over all the same.
  ASSERT_EQ(ORVA_SET_AUDIO_MX_SHARE_RECORD_PROPERTY_EX(Record, 0, 0, ORVA_AUDIO_MP3, 1, 16, 8000, 1), 0u);
  ASSERT_EQ(ORVA_GET_AUDIO_MX_SHARE_RECORD_PROPERTY_EX(Record, &a[0], &a[1], &a[2], &a[3], &a[4], &a[5], &a[6]), 0u);
  EXPECT_EQ(a, (std::array<uint32_t, 7>{0, 0, ORVA_AUDIO_AAC_ADTS, 1, 16, 8000, 96000})) << "no track, no encoder";

  // 150 is cut to 100, while -1 is kept as it is and not raised to 0.
  for (const auto& [given, kept] : {std::pair(150, 100), {-1, -1}, {4, 4}}) {
    int32_t volume = 0;
    ORVA_SET_AUDIO_SHARE_RECORD_VOLUME(Record, given);
    ORVA_GET_AUDIO_SHARE_RECORD_VOLUME(Record, &volume);
    EXPECT_EQ(volume, kept);
  }
}

TEST_F(Control, OnlyDynamicPropertiesChangeARunningRecording) {
  const auto setGop = [&] {
    return ORVA_SET_VIDEO_SHARE_RECORD_DYNAMIC_PROPERTY_EX(number, ORVA_KEEP, ORVA_KEEP, ORVA_KEEP, 2);
  };
  // A dynamic property can be set only while a recording runs. The same call returns 0 after the
  // start below, so it is the state that is refused here and not the value.
  EXPECT_EQ(setGop(), ORVA_STATUS_FAILED);
  ASSERT_EQ(recorder.Start(path), 0u);
  EXPECT_EQ(ORVA_SET_VIDEO_SHARE_RECORD_PROPERTY(number, 0, 0, 0, 64, 64, 30, 0, 0, 0, 0, 0, 0, 0, 0, 0),
            ORVA_STATUS_FAILED);
  recorder.Feed(0, 15);
  EXPECT_EQ(setGop(), 0u);
  recorder.Feed(15, 10);
  recorder.Stop();
  const VideoTrack video = ReadMediaFile(path).video.at(0);
  EXPECT_EQ(video.Numbers(), Counting(0, 25));
  // The first 15 frames bring one key frame, and the interval of 2 brings one for every two of the
  // ten frames that follow: 1 + 10 / 2 = 6.
  EXPECT_EQ(std::ranges::count(video.frames, true, &DecodedFrame::isKeyFrame), 6);
}

// A new bit rate needs a new encoder, which gets the next frames while they have hardly begun.
TEST_F(Control, FramesKeepTheirTimesThroughChangesRightBehindTheStart) {
  for (const uint32_t codec : {ORVA_VIDEO_H264, ORVA_VIDEO_H265}) {
    // Frames that refer to later ones leave the encoder late and out of order, so some may still
    // be inside it when a change asks for another.
    recorder.Set({.video = codec, .bFrames = 3, .complexity = 5});
    ASSERT_EQ(recorder.Start(path), 0u);
    for (int frame = 0; frame < 30; ++frame) {
      recorder.Feed(frame, 1);
      // Frames 0, 1 and 2 are each followed by a change, to 3000, 4000 and 5000. The other 27
      // frames run on with the last value.
      if (frame < 3)
        ORVA_SET_VIDEO_SHARE_RECORD_DYNAMIC_PROPERTY_EX(number, 0, 3000 + frame * 1000, ORVA_KEEP, ORVA_KEEP);
    }
    recorder.Stop();
    const VideoTrack video = ReadMediaFile(path).video.at(0);
    // The numbers show a frame that was lost, doubled or swapped at a change, and the spacing
    // shows one that was kept with a wrong time. Neither check would find both.
    EXPECT_EQ(video.Numbers(), Counting(0, 30));
    EXPECT_TRUE(IsEvenlySpaced(video, 30));
  }
}

TEST_F(Control, BadInputGetsItsStatusAndNothingElse) {
  // YV12 takes one and a half bytes a pixel, so this is exactly one frame of 128 x 64, or 12288
  // bytes. One byte less is too short, and so is the whole buffer for YUY2, which takes two bytes
  // a pixel.
  const std::vector<uint8_t> frame(128 * 64 * 3 / 2);
  const uint8_t* const data = frame.data();
  const uint32_t length = LengthOf(frame);
  // The recorders are numbered from 0, so their count is the first number that is out of range.
  constexpr uint32_t Yv12 = ORVA_COLOR_YV12, Past = ORVA_SHARE_RECORDERS;
  const auto feedVideo = ORVA_SET_VIDEO_SHARE_RECORD_UNCOMPRESSION_BUFFER;
  // The crops probe the edges: 100 + 30 is 130 and passes the width of 128, and 0xFFFFFFF0 + 32
  // wraps round to 16 in 32 bits, so a plain sum would take it for a row inside the picture.
  const auto cropped = [&](uint32_t x, uint32_t y, uint32_t width, uint32_t height, uint32_t scaleMode) {
    return ORVA_SET_VIDEO_SHARE_RECORD_UNCOMPRESSION_BUFFER_EX(number, Yv12, 128, 64, data, length, x, y, width, height,
                                                               scaleMode, 0, 0);
  };
  // Only cropX and the layout vary. Side by side, each eye has 64 of the 128 columns, so a crop
  // that starts at 66 lies outside the first eye.
  const auto stereo = [&](uint32_t cropX, uint32_t layout) {
    return ORVA_SET_VIDEO_3D_SHARE_RECORD_STEREO_UNCOMPRESSION_BUFFER_EX(number, Yv12, 128, 64, data, length, cropX, 0,
                                                                         0, 0, 0, layout);
  };
  // The recording runs during all the calls below, so that a refusal is due to the arguments and
  // not to a recorder that stands still.
  ASSERT_EQ(recorder.Start(path), 0u);
  recorder.Feed(0, 3);
  uint32_t value = 0;
  // A braced list is evaluated from left to right, so the index in the message below is the place
  // of the call in this list, counted from 0.
  const uint32_t results[] = {
      feedVideo(Past, Yv12, 128, 64, data, length, 0),
      feedVideo(number, Yv12, 128, 64, nullptr, length, 0),
      feedVideo(number, Yv12, 0, 64, data, length, 0),
      feedVideo(number, Yv12, 128, 0, data, length, 0),
      feedVideo(number, Yv12, 128, 64, data, length - 1, 0),
      feedVideo(number, Yv12, 127, 63, data, length, 0),
      feedVideo(number, Yv12, INT32_MIN, INT32_MIN, data, length, 0),
      feedVideo(number, ORVA_COLOR_YUY2, 128, 64, data, length, 0),
      feedVideo(number, ORVA_FOURCC('N', 'O', 'N', 'E'), 128, 64, data, length, 0),
      cropped(100, 0, 30, 64, 0),
      cropped(0, 0xFFFFFFF0, 128, 32, 0),
      cropped(0, 0, 1, 1, 0),
      cropped(0, 0, 0, 0, 3),
      stereo(0, ORVA_STEREO_ALTERNATE_ROWS),
      stereo(0, ORVA_STEREO_LEFT_ONLY),
      stereo(66, ORVA_STEREO_SIDE_BY_SIDE),
      ORVA_SET_VIDEO_SHARE_RECORD_COMPRESSION_BUFFER(number, data, 0, 1, 0),
      ORVA_SET_AUDIO_SHARE_RECORD_UNCOMPRESSION_BUFFER(number, nullptr, 4, 0),
      ORVA_SET_AUDIO_SHARE_RECORD_UNCOMPRESSION_BUFFER_EX(number, 0, 16, 48000, data, 4, 0),
      ORVA_SET_AUDIO_SHARE_RECORD_UNCOMPRESSION_BUFFER_EX(number, 1, 3, 48000, data, 4, 0),
      ORVA_SET_AUDIO_MX_SHARE_RECORD_MIXING_UNCOMPRESSION_BUFFER(number, 0, 16, data, 4),
      ORVA_SET_AUDIO_MX_SHARE_RECORD_UNCOMPRESSION_BUFFER(number, 16, 0, 0),
      ORVA_SET_AUDIO_MX_SHARE_RECORD_COMPRESSION_BUFFER(number, 1, data, 4, 0),
      ORVA_SET_AUDIO_MX_SHARE_RECORD_PROPERTY_EX(number, 17, 0, 0, 2, 16, 48000, 0),
      ORVA_SET_METADATA_SHARE_RECORD_DATA_BUFFER(number, nullptr, 4, 0, 0),
      ORVA_SET_VIDEO_SHARE_RECORD_HDR(number, 1, 0, nullptr),
      ORVA_GET_AUDIO_SHARE_RECORD_PROPERTY(number, &value, &value, nullptr, &value, &value),
      ORVA_GET_SHARE_RECORD_STATUS(number, nullptr),
      ORVA_GET_SHARE_RECORD_STATUS(Past, &value),
      ORVA_REGISTER_SHARE_RECORD_DONE_CALLBACK(Past, nullptr, nullptr),
      ORVA_STOP_SHARE_RECORD(Past, 0, 0),
      ORVA_START_TIMESHIFT_SHARE_RECORD(number, "a.ts", nullptr, Direct, 0, 0, nullptr),
      ORVA_START_FAILSAFE_SHARE_RECORD(number, "a.ts", number, &value, 0, nullptr),
      recorder.Start(path, Direct | ORVA_RECORD_VIDEO_ONLY | ORVA_RECORD_AUDIO_ONLY),
  };
  for (size_t i = 0; i < std::size(results); ++i) EXPECT_EQ(results[i], ORVA_STATUS_INVALID_ARGUMENT) << "call " << i;
  // Feeding goes on at frame 3 as if nothing had happened. If a refused call had left a frame or
  // moved the clock, the numbers or the spacing at the end would be off.
  recorder.Feed(3, 3);
  recorder.Stop();
  // Feeding a stopped recorder is no error, but the data goes nowhere: frame 6 isn't among the
  // numbers expected below. The two results are joined by | and are 0 only if both are.
  EXPECT_EQ(recorder.FeedFrame(6) | recorder.FeedAudio(6), 0u);
  const MediaFile file = ReadMediaFile(path);
  ASSERT_TRUE(Plays(file, 1, 1));
  EXPECT_EQ(file.video[0].Numbers(), Counting(0, 6));
  EXPECT_TRUE(IsEvenlySpaced(file.video[0], 30));
}

TEST_F(Control, AStartThatFailsSaysWhyAndLeavesNothing) {
  // Each case changes just the fields it names and leaves the others at their defaults, so the
  // status can be traced to them, to the flags or to the file name.
  const struct {
    const char* name;
    Formats formats;
    uint32_t flags, status;
  } cases[] = {
      {"a.mp4", {.width = 0}, Threaded, ORVA_STATUS_INVALID_ARGUMENT},
      {"a.mp4", {.width = 127}, Threaded, ORVA_STATUS_INVALID_ARGUMENT},
      {"a.mp4", {.colorSpace = 77}, Threaded, ORVA_STATUS_INVALID_ARGUMENT},
      {"a.mp4", {.frameRate = 0}, Threaded | ORVA_RECORD_VIDEO_TIMER, ORVA_STATUS_INVALID_ARGUMENT},
      {"a.wav", {.channels = 0}, Threaded | ORVA_RECORD_AUDIO_ONLY, ORVA_STATUS_INVALID_ARGUMENT},
      {"a.mp4", {.video = ORVA_VIDEO_H265, .vendor = ORVA_ENCODER_NVIDIA_CUDA}, Threaded, ORVA_STATUS_NO_ENCODER},
      {"a.mp4", {.vendor = ORVA_ENCODER_DEVICE}, Threaded, ORVA_STATUS_NO_ENCODER},
      {"a.mp4", {.audio = ORVA_AUDIO_MP3, .channels = 6}, Threaded, ORVA_STATUS_NO_ENCODER},
      {"no/folder.mp4", {}, Threaded, ORVA_STATUS_NO_WRITER},
      {"a.flv", {.video = ORVA_VIDEO_MPEG2}, Threaded, ORVA_STATUS_NO_WRITER},
      {"a.jux", {.video = ORVA_VIDEO_RAW}, Threaded, ORVA_STATUS_NO_WRITER},
      {"a.wav", {}, Threaded | ORVA_RECORD_VIDEO_ONLY, ORVA_STATUS_NO_WRITER},
  };
  // One recorder goes through all the cases, so a failed start must also leave it fit for the next
  // one.
  for (const auto& [name, formats, flags, status] : cases) {
    recorder.Set(formats);
    EXPECT_EQ(recorder.Start(directory.File(name), flags), status) << name;
    EXPECT_FALSE(recorder.IsStarted());
  }
  // The last case has set the default formats again, so only the null name is left to cause the
  // failure.
  EXPECT_EQ(ORVA_START_SHARE_RECORD(number, nullptr, Threaded, 0, 0, 0, 0, nullptr), ORVA_STATUS_NO_WRITER);
  // Some starts fail for want of an encoder, though their file name is good. They must not leave
  // an empty file either.
  EXPECT_EQ(directory.Names(), std::vector<std::string>());
}

TEST_F(Control, AFullDiskIsReportedAndTheHostLivesOn) {
  Collected<std::pair<std::string, uint32_t>> failures;
  recorder.On(ORVA_REGISTER_SHARE_RECORD_FAIL_CALLBACK, [&](const char* name, uint32_t failure) {
    failures.Add({name, failure});
  });
  // Raw frames aren't compressed, so the file reaches the limit soon, whatever the picture shows.
  recorder.Set({.video = ORVA_VIDEO_RAW});
  const std::string avi = directory.File("full.avi");
  rlimit before;
  getrlimit(RLIMIT_FSIZE, &before);
  // Only the soft limit is lowered. The hard one stays, as a process without privileges could not
  // raise it again. A write past the limit also sends SIGXFSZ, which ends a process by default, so
  // getting to the checks shows that the host has lived on.
  const rlimit small = {200000, before.rlim_max};
  setrlimit(RLIMIT_FSIZE, &small);
  ASSERT_EQ(recorder.Start(avi), 0u);
  int index = 0;
  // The report can come later than the write that failed, so frames are fed one by one until it is
  // there.
  const bool hasFailed = WaitUntil([&] {
    recorder.Feed(index++, 1);
    return failures.Count() > 0;
  });
  EXPECT_EQ(ORVA_STOP_SHARE_RECORD(number, 0, LongWait), ORVA_STATUS_FAILED);
  // The limit holds for the whole process, so it is lifted before the ASSERT below, which would
  // leave the test at once.
  setrlimit(RLIMIT_FSIZE, &before);
  ASSERT_TRUE(hasFailed);
  EXPECT_EQ(failures.All()[0], std::pair(avi, uint32_t(ORVA_RECORD_FAIL_WRITE)));

  // The same recorder and name are used again: the earlier failure must not stick, and the new
  // file must hold just its own 30 frames.
  ASSERT_EQ(recorder.Start(avi), 0u);
  recorder.Feed(0, 30);
  recorder.Stop();
  EXPECT_EQ(ReadMediaFile(avi).video.at(0).Numbers(), Counting(0, 30));
}

TEST_F(Control, StopReportsWhenTheFileTakesTooLong) {
  std::promise<void> release;
  // The callback holds up the end of the file until the promise is kept. A shared future can be
  // copied, and so can the lambda, and it keeps the state alive when the promise has gone out of
  // scope.
  recorder.On(ORVA_REGISTER_SHARE_RECORD_DONE_CALLBACK,
              [released = release.get_future().share()](const char*) { released.wait(); });
  ASSERT_EQ(recorder.Start(path), 0u);
  recorder.Feed(0, 2);
  // The recording itself has ended, as the next line shows, though the wait for its file has timed
  // out.
  EXPECT_EQ(ORVA_STOP_SHARE_RECORD(number, 0, 20), ORVA_STATUS_TIMED_OUT);
  EXPECT_FALSE(recorder.IsStarted());
  release.set_value();
  ASSERT_EQ(recorder.Start(directory.File("next.mp4")), 0u); // its done callback comes after the first one
}

TEST_F(Control, CallbacksVetoDataAndSeeTheEndOfStream) {
  std::vector<std::string> ends;
  std::vector<double> videoTimes;
  int displayed = 0;
  // Null data marks the end of a stream. It is noted with the name of the callback, and the result
  // tells whether there was data.
  const auto noteEnd = [&](const char* who, const uint8_t* data) {
    if (!data) ends.push_back(who);
    return data != nullptr;
  };
  // True keeps a frame out of the file. The size is 15 after frame 14 and 16 after frame 15, so
  // frames 0 to 14 are recorded and 15 to 19 are not.
  recorder.On(ORVA_REGISTER_VIDEO_SHARE_RECORD_CALLBACK, [&](double time, uint8_t* data, uint32_t, uint32_t) {
    if (noteEnd("video", data)) videoTimes.push_back(time);
    return videoTimes.size() > 15;
  });
  recorder.On(ORVA_REGISTER_AUDIO_MX_SHARE_RECORD_CALLBACK,
              [&](uint32_t, double, uint8_t* data, uint32_t) { return noteEnd("tracks", data); });
  recorder.On(ORVA_REGISTER_AUDIO_SHARE_RECORD_CALLBACK,
              [&](double, uint8_t* data, uint32_t) { noteEnd("audio", data); });
  // This turns away frames 0 to 4 from the display. The millisecond keeps a rounding error from
  // catching frame 5 as well.
  recorder.On(ORVA_REGISTER_VIDEO_DECODER_SHARE_RECORD_CALLBACK, [&](double time, uint8_t* data, uint32_t) {
    return noteEnd("decoder", data) && time < recorder.TimeOf(5) - 0.001;
  });
  recorder.On(ORVA_REGISTER_VIDEO_DISPLAY_SHARE_RECORD_CALLBACK,
              [&](double, uint8_t* data, uint32_t) { displayed += noteEnd("display", data); });
  // Nothing has been started yet, so this stop must not tell any callback of an end. Otherwise a
  // name would come twice in the list below.
  recorder.Stop();
  ASSERT_EQ(recorder.Start(path, Direct | ORVA_RECORD_DISPLAY), 0u);
  recorder.Feed(0, 20);
  recorder.Stop();

  EXPECT_EQ(ends, (std::vector<std::string>{"video", "audio", "tracks", "decoder", "display"}));
  EXPECT_NEAR(videoTimes.at(7), recorder.TimeOf(7), 1e-6);
  // Of the 20 frames, the decoder's callback takes away five. Those that the video callback keeps
  // out of the file are shown all the same, or only ten would be left.
  EXPECT_EQ(displayed, 15);
  const MediaFile file = ReadMediaFile(path);
  ASSERT_TRUE(Plays(file, 1, 1)) << "the result of the first track's callback counts";
  EXPECT_EQ(file.video[0].Numbers(), Counting(0, 15));
}

TEST_F(Control, TheMediaCallbackGetsTheStreamWithoutAFile) {
  std::string stream;
  bool hasEnded = false;
  recorder.On(ORVA_REGISTER_MEDIA_SHARE_RECORD_CALLBACK, [&](double, uint8_t* data, uint32_t length) {
    // Nothing may follow the null that ends the stream. The check comes before the flag is set, so
    // the end itself passes once and a second one would not.
    EXPECT_FALSE(hasEnded);
    stream.append(data, data + length);
    hasEnded = !data;
  });
  for (const char* name : {"live.ts", "live.flv", "live.fmp4"}) {
    stream.clear();
    hasEnded = false;
    // Without the file flag, the name only chooses the format of the stream.
    ASSERT_EQ(recorder.Start(directory.File(name), Direct & ~ORVA_RECORD_FILE), 0u);
    recorder.Feed(0, 40);
    ORVA_STOP_SHARE_RECORD(number, 1, 0);
    EXPECT_TRUE(hasEnded);
    EXPECT_FALSE(std::filesystem::exists(directory.File(name)));
    // The bytes are written under the very name that must not have existed, so this has to come
    // after the check above.
    const MediaFile file = ReadMediaFile(directory.Write(name, stream));
    ASSERT_TRUE(Plays(file, 1, 1)) << name;
    EXPECT_EQ(file.video[0].Numbers(), Counting(0, 40));
  }
}

TEST_F(Control, ACallbackMayStopItsRecordingAndStartTheNext) {
  // Each place hooks the same action into another callback, so that stopping and starting are
  // tried from each stage.
  const std::function<void(Recorder&, std::function<void()>)> places[] = {
      [](Recorder& r, auto act) { r.On(ORVA_REGISTER_VIDEO_SHARE_RECORD_CALLBACK, [=](auto...) { act(); }); },
      [](Recorder& r, auto act) { r.On(ORVA_REGISTER_AUDIO_SHARE_RECORD_CALLBACK, [=](auto...) { act(); }); },
      [](Recorder& r, auto act) { r.On(ORVA_REGISTER_MEDIA_SHARE_RECORD_CALLBACK, [=](auto...) { act(); }); },
      [](Recorder& r, auto act) { r.On(ORVA_REGISTER_SHARE_RECORD_DONE_CALLBACK, [=](auto...) { act(); }); },
  };
  constexpr uint32_t Timed = Threaded | ORVA_RECORD_VIDEO_TIMER | ORVA_RECORD_AUDIO_TIMER;
  for (const uint32_t flags : {Direct, Threaded, Timed})
    for (const auto& place : places) {
      SCOPED_TRACE(testing::Message() << std::hex << flags << " place " << &place - places);
      TemporaryDirectory own;
      // The callbacks refer to these flags and to the directory, so all three are declared before
      // the recorder and outlive it.
      std::atomic<bool> hasActed = false, hasRestarted = false;
      Recorder acting(11, {.gop = 2});
      place(acting, [&] {
        // Only the first call acts. The stop and the start below can bring further callbacks,
        // which would otherwise begin the whole action again.
        if (hasActed.exchange(true)) return;
        ORVA_PAUSE_SHARE_RECORD(acting.number);
        ORVA_SEGMENT_SHARE_RECORD(acting.number);
        ORVA_SET_METADATA_SHARE_RECORD_HEADER(acting.number, "title", nullptr, nullptr, nullptr, nullptr, nullptr);
        acting.Stop();
        EXPECT_FALSE(acting.IsStarted());
        EXPECT_EQ(acting.Start(own.File("second.ts")), 0u);
        hasRestarted = true;
      });
      // The short segments matter for the done callback: nothing stops the recording from outside
      // while the loop below waits, so a file must end by itself to set off the action.
      ASSERT_EQ(acting.Start(own.File("first.ts"), flags, 0.2), 0u);
      int index = 0;
      ASSERT_TRUE(WaitUntil([&] {
        acting.Feed(index++, 1);
        return hasRestarted.load();
      }));
      acting.Feed(index, 5);
      acting.Stop();
      EXPECT_TRUE(WaitUntil([&] { // the stop in the callback couldn't wait for it
        const MediaFile first = ReadMediaFile(own.File("first.ts"));
        return !first.video.empty() && !first.video[0].frames.empty();
      }));
      // The five frames fed after the loop are numbered from index to index + 4, so the second
      // file must run to the very last of them.
      EXPECT_EQ(ReadMediaFile(own.File("second.ts")).video.at(0).Numbers().back(), index + 4);
    }
}

TEST_F(Control, TheLastBytesOfAFileCannotStartItAnew) {
  const std::string name = directory.File("record.ts");
  // ORVA_KEEP stands for "no answer yet", so the callback tries the start just once.
  std::atomic<uint32_t> answer = ORVA_KEEP;
  recorder.On(ORVA_REGISTER_MEDIA_SHARE_RECORD_CALLBACK, [&](double, uint8_t* data, uint32_t) {
    // The recorder no longer counts as started while its last bytes are still coming out. A start
    // with the same name at that moment would overwrite the file being finished, so it has to be
    // refused.
    if (data && answer == ORVA_KEEP && !recorder.IsStarted()) answer = recorder.Start(name);
  });
  ASSERT_EQ(recorder.Start(name), 0u);
  recorder.Feed(0, 5);
  // It takes the start a moment to be refused, and on a busy machine a stop gives up meanwhile.
  EXPECT_TRUE(WaitUntil([&] { return ORVA_STOP_SHARE_RECORD(recorder.number, 0, LongWait) == 0; }));
  EXPECT_EQ(answer, ORVA_STATUS_NO_WRITER);
  EXPECT_EQ(ReadMediaFile(name).video.at(0).Numbers(), Counting(0, 5));
}

TEST_F(Control, TwoRecordersMayStopEachOtherAndACallbackCannotFeedItself) {
  Recorder other(12);
  std::atomic<int> arrived = 0, left = 0;
  const auto stop = [&](Recorder& self, Recorder& victim) {
    // Capturing a reference parameter by reference binds to the recorder itself, so the callback
    // stays valid after this lambda has returned.
    self.On(ORVA_REGISTER_VIDEO_SHARE_RECORD_CALLBACK, [&](double, uint8_t* data, uint32_t, uint32_t) {
      // The fixture's recorder outlives the two counters, so a call that only tells of the end
      // must not get as far as using them.
      if (!data) return;
      EXPECT_EQ(self.FeedFrame(9), ORVA_STATUS_WRONG_STATE);
      ++arrived;
      // Each callback waits for the other, so that both are running when the two stops are made.
      EXPECT_TRUE(WaitUntil([&] { return arrived == 2; }));
      // The victim's callback is itself busy stopping this recorder, so neither could wait for the
      // other without end. The limit of 50 lets both go on.
      ORVA_STOP_SHARE_RECORD(victim.number, 0, 50);
      ++left;
    });
  };
  stop(recorder, other);
  stop(other, recorder);
  ASSERT_EQ(recorder.Start(path) | other.Start(directory.File("other.mp4")), 0u);
  // Each recorder needs a thread of its own, as one thread could be held in the first callback and
  // never feed the second.
  std::jthread first([&] { recorder.FeedFrame(0); }), second([&] { other.FeedFrame(0); });
  EXPECT_TRUE(WaitUntil([&] { return left == 2; }));
}

TEST_F(Control, OfTwoCallbacksThatFeedEachOthersInputOneIsRefused) {
  std::atomic<int> arrived = 0;
  Collected<uint32_t> results;
  // The first two calls meet here. A feed that succeeds can bring a third, which returns at once,
  // and since it has raised the count by then, the wait asks for at least 2 and not for exactly 2.
  const auto meetAndFeed = [&](auto feed) {
    if (++arrived > 2) return;
    EXPECT_TRUE(WaitUntil([&] { return arrived >= 2; }));
    results.Add(feed());
  };
  recorder.On(ORVA_REGISTER_VIDEO_DISPLAY_SHARE_RECORD_CALLBACK,
              [&](auto...) { meetAndFeed([&] { return recorder.FeedAudio(1); }); });
  recorder.On(ORVA_REGISTER_AUDIO_DISPLAY_SHARE_RECORD_CALLBACK,
              [&](auto...) { meetAndFeed([&] { return recorder.FeedFrame(1); }); });
  ASSERT_EQ(recorder.Start("", DirectPreview), 0u);
  std::thread feeder([&] { recorder.FeedFrame(0); });
  recorder.FeedAudio(0);
  feeder.join();
  EXPECT_EQ(results.All().size(), 2u);
  // The refused feed comes back first. The status of the other is left open.
  EXPECT_EQ(results.All()[0], ORVA_STATUS_WRONG_STATE);
}

TEST_F(Control, StartsAndStopsAmidFeedingThreads) {
  std::atomic<bool> isOver = false;
  const auto keepCalling = [&](auto call) {
    // The loop looks at isOver and not at the stop token of the jthread, so its destructor would
    // wait forever if isOver were not set before.
    return std::jthread([&isOver, call] {
      for (int i = 0; !isOver; ++i) {
        call(i);
        std::this_thread::sleep_for(std::chrono::microseconds(300));
      }
    });
  };
  // Both kinds of feeding must return 0 whether the recorder is running, paused, stopped or just
  // between two states.
  const std::jthread threads[] = {
      keepCalling([&](int i) { EXPECT_EQ(recorder.FeedFrame(i % 1000, 0), 0u); }),
      keepCalling([&](int i) { EXPECT_EQ(recorder.FeedAudio(i, 0), 0u); }), keepCalling([&](int i) {
        (i % 8 ? ORVA_RESUME_SHARE_RECORD : ORVA_PAUSE_SHARE_RECORD)(number);
        ORVA_SET_AUDIO_SHARE_RECORD_VOLUME(number, i % 100);
        ORVA_SET_VIDEO_SHARE_RECORD_DYNAMIC_PROPERTY_EX(number, ORVA_KEEP, ORVA_KEEP, 500000 + i, ORVA_KEEP);
      })};
  constexpr uint32_t paces[] = {Direct, Threaded, Threaded | ORVA_RECORD_VIDEO_TIMER | ORVA_RECORD_AUDIO_TIMER};
  for (int round = 0; round < 30; ++round) {
    // Only odd rounds stop, so the start in round 1 meets the recording of round 0 and must
    // replace it, while round 2 starts from rest. This must stay an EXPECT: an ASSERT would leave
    // the test before isOver is set, and the threads would never be joined.
    EXPECT_EQ(recorder.Start(path, paces[round % 3] | ORVA_RECORD_DISPLAY), 0u);
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
    if (round % 2) ORVA_STOP_SHARE_RECORD(number, 1, 0);
  }
  isOver = true;
}

} // namespace
} // namespace orva::test
