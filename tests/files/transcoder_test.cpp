/*
 * Transcodes short clips and checks what comes out by decoding it: frame numbers, sound, colors,
 * size and progress. Numbered frames show which source frame an output frame repeats or skips.
 * Where one Transcoder serves several runs, they write to the same out, so a result must be read
 * before the next Start.
 */
#include "tests/files/transcoder_host.h"

#include <set>

namespace orva::test {
namespace {

using Transcoding = Editing;

TEST_F(Transcoding, KeepsTheFormatsAndCanRunAgain) {
  Transcoder transcoder(Clip("a.mp4", OpenGopH265, 2));
  ASSERT_EQ(transcoder.status, 0u);
  // The formats start at 99, so equality also proves that creation wrote them.
  EXPECT_EQ(std::tuple(transcoder.videoFormat, transcoder.audioFormat, transcoder.seconds, transcoder.frames),
            std::tuple(uint32_t(ORVA_VIDEO_H265), uint32_t(ORVA_AUDIO_AAC), 2.0, 50u));
  ASSERT_EQ(transcoder.Start(out), 0u);
  ExpectWholeClip(out, 50);
  const MediaFile first = ReadMediaFile(out);
  EXPECT_EQ(first.video[0].codec, "hevc");
  // progress is never cleared, so this has to come before the second run. Index 26 lies 25 reports
  // after index 1, and 25 of 50 frames are 50 percent.
  ASSERT_EQ(transcoder.progress.size(), 1u + 51 + 2);
  EXPECT_DOUBLE_EQ(transcoder.progress[26], 50);
  EXPECT_EQ(transcoder.progress.back(), 100);

  // The same handle now makes H.264 with three B frames. New video settings must leave the decoded
  // sound exactly as it was in the first run.
  ASSERT_EQ(transcoder.Set(128, 96, Rate, 0, 3), 0u);
  ASSERT_EQ(transcoder.Start(out), 0u);
  ExpectWholeClip(out, 50);
  EXPECT_EQ(ReadMediaFile(out).audio.at(0).samples, first.audio[0].samples);
}

TEST_F(Transcoding, EveryAudioCodecStaysInSync) {
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {"a.ts", "-c:a mp2 -output_ts_offset 5000", "mp2"},
      {"a.mp4", "-c:a mp3 -ar 22050", "mp3"},
      {"a.mp4", "-c:a ac3", "ac3"},
      {"a.flv", "-c:a aac -ar 44100 -pix_fmt yuv444p10", "aac"}};
  for (const auto& [name, options, codec] : cases) {
    SCOPED_TRACE(options);
    const std::string output = directory.File(std::string_view(codec) == "mp2" ? "out.ts" : "out.mp4");
    ASSERT_EQ(Transcoder(Clip(name, H264 + options, 3)).Start(output), 0u);
    ExpectWholeClip(output, 75);
    EXPECT_EQ(ReadMediaFile(output).audio.at(0).codec, codec);
  }
}

TEST_F(Transcoding, GapsInTheSourceBecomeRepeatsAndSilence) {
  // Frames 25 to 49, at 1.00 to 1.96 seconds, go missing; the "a" put before the filter below
  // makes it aselect, which cuts the same hole into the sound.
  const std::string drop = "select='not(between(t,0.99,1.99))'";
  const std::string source =
      NumberedClip{H264 + "-vf \"" + drop + "\" -af \"a" + drop + "\" -fps_mode vfr -c:a aac", 100, 128, 96, 0, 2.5}
          .Write(directory.File("a.mkv"));
  Transcoder transcoder(source);
  ASSERT_EQ(transcoder.Set(128, 96, Rate / 5), 0u);
  ASSERT_EQ(transcoder.Start(out), 0u);
  const MediaFile file = ReadMediaFile(out);
  ASSERT_TRUE(Plays(file, 1, 1));
  ExpectConstantRate(file.video[0], Rate / 5);
  const std::vector<int> numbers = file.video[0].Numbers();
  // At 5 frames a second, the output times 1.0, 1.2, 1.4, 1.6 and 1.8 fall into the gap and show
  // frame 24, the last before it. Output frame 15 stands at 3.0 seconds, hence about frame 75.
  EXPECT_EQ(std::ranges::count(numbers, 24), 5);
  EXPECT_NEAR(numbers.at(15), 75, 1);
  // The tone would come about a second early if the gap in the sound were closed up instead of
  // filled.
  EXPECT_NEAR(ToneStart(file.audio[0]) - file.video[0].frames[0].time, 2.5, 0.005);
}

TEST_F(Transcoding, APauseOfMinutesIsNoDamage) {
  // Frame 9 stays at 0.36 seconds and frame 10 moves from 0.4 to 100.4, so at one frame a second
  // the output times 1 to 100 show frame 9. The backslash keeps ffmpeg from ending the filter at
  // the comma.
  Transcoder transcoder(Clip("a.mkv",
                             Baseline + "-vf setpts='PTS+gt(N\\,9)*100/TB' -af asetpts='PTS+gt(T\\,0.4)*100/TB' "
                                        "-fps_mode vfr -c:a aac",
                             1));
  ASSERT_EQ(transcoder.Set(128, 96, 1), 0u);
  ASSERT_EQ(transcoder.Start(out), 0u);
  const std::vector<int> numbers = ReadMediaFile(out).video.at(0).Numbers();
  EXPECT_EQ(std::ranges::count(numbers, 9), 100);
}

// Returns how many levels of gray the first frame has.
size_t ShadesOf(const std::string& path) {
  // Two rows are enough for a picture that changes only from left to right. gray10le spends two
  // bytes on a sample, so each pair below is one level.
  ChildProcess ffmpeg("ffmpeg -v error -i " + path + " -frames:v 1 -vf crop=iw:2 -pix_fmt gray10le -f rawvideo -");
  EXPECT_EQ(ffmpeg.Wait(), 0);
  const std::string samples = ffmpeg.Output();
  std::set<std::string> shades;
  for (size_t i = 0; i + 1 < samples.size(); i += 2) shades.insert(samples.substr(i, 2));
  return shades.size();
}

TEST_F(Transcoding, HdrKeepsItsShadesOrBecomesOrdinaryVideo) {
  constexpr uint32_t Width = 640, Height = 96;
  constexpr int WhitePaper = 721; // of HLG, in a ramp from 64 to 940
  const std::string source = directory.File("phone.mov");
  // Luma climbs by 876 / 640, about 1.37 a column, so each column has a 10-bit level of its own.
  // setparams only labels the stream as HLG and converts nothing.
  Ffmpeg(
      "-f lavfi -i nullsrc=s=640x96:r=25:d=0.2,format=yuv420p10,geq=lum=64+X*876/W:cb=512:cr=512 "
      "-f lavfi -i sine=d=0.2 -vf setparams=colorspace=bt2020nc:color_primaries=bt2020:color_trc=arib-std-b67 " +
      OpenGopH265 + "-crf 5 -c:a aac " + source);
  Transcoder transcoder(source);
  for (const uint32_t format : {ORVA_VIDEO_H265, ORVA_VIDEO_AV1}) {
    ASSERT_EQ(transcoder.Set(Width, Height, Rate, 0, 0, format), 0u);
    ASSERT_EQ(transcoder.Start(out), 0u);
    EXPECT_GT(ShadesOf(out), 400u) << format; // 8 bits have no more than 256
  }
  ASSERT_EQ(transcoder.Set(Width, Height, Rate), 0u);
  ASSERT_EQ(transcoder.Start(out), 0u);
  const RgbFrame frame = ReadMediaFile(out).video.at(0).last;
  // The column is 640 * 657 / 876 = 480, where the ramp reaches 64 + 657 = 721.
  EXPECT_TRUE(IsNear(frame.At(int(Width) * (WhitePaper - 64) / 876, 48), {194, 194, 194}, 6));
  ChildProcess probe("ffprobe -v error -select_streams v -show_entries stream=color_transfer -of csv=p=0 " + out);
  probe.Wait();
  EXPECT_EQ(probe.Output(), "bt709\n");
}

TEST_F(Transcoding, InterlacedVideoLosesItsCombsUnlessItIsToKeepThem) {
  const std::string source = directory.File("television.ts");
  // The 10-pixel bar moves 2 pixels per picture. The interlace filter weaves the 50 pictures into
  // 25 frames, and lowpass=off keeps the rows from being blurred together.
  Ffmpeg(
      "-f lavfi -i \"nullsrc=s=128x96:r=50:d=1,format=yuv420p,geq=lum='if(between(X,2*N,2*N+9),235,16)':cb=128:cr=128,"
      "interlace=lowpass=off\" -f lavfi -i sine=d=1 -c:v libx264 -flags +ildct+ilme -c:a aac " +
      source);
  // So many rows differ from both their neighbours, where the bar moves.
  const auto combsIn = [](const std::string& path) {
    int combs = 0;
    ReadMediaFile(path, [&](size_t, const DecodedFrame&, const RgbFrame& frame) {
      const auto isWhite = [&](int x, int y) { return frame.At(x, y).red > 128; };
      for (int x = 0; x < frame.width; ++x)
        combs += isWhite(x, 47) != isWhite(x, 48) && isWhite(x, 48) != isWhite(x, 49);
    });
    return combs;
  };
  Transcoder transcoder(source);
  ASSERT_EQ(transcoder.Start(out), 0u);
  EXPECT_EQ(combsIn(out), 0);
  ASSERT_EQ(transcoder.Set(128, 96, Rate, 0, 0, ORVA_VIDEO_H264, 0, /*interleave=*/1), 0u);
  ASSERT_EQ(transcoder.Start(out), 0u);
  // Fields 2 pixels apart comb 2 columns at either edge of the bar: 4 a frame, about 100 in 25
  // frames. Half of that leaves room for coding losses.
  EXPECT_GT(combsIn(out), 50);
  ChildProcess probe("ffprobe -v error -select_streams v -show_entries stream=field_order -of csv=p=0 " + out);
  probe.Wait();
  EXPECT_EQ(probe.Output(), "tt\n");
}

TEST_F(Transcoding, ScalesInEachMode) {
  constexpr Color Black = {0, 0, 0};
  // From 128x96, fitting into 256x96 leaves 64 black columns on each side, and fitting into 66x124
  // leaves black above and below about 50 rows. Filling 32x128 scales the width to about 171 and
  // keeps the middle 32, so even the left edge shows the second color.
  const struct {
    uint32_t mode, width, height;
    Color left, bottom; // the colors at the middle of these edges
  } cases[] = {{ORVA_SCALE_STRETCH, 256, 96, BarColors[0], BarColors[1]},
               {ORVA_SCALE_FIT, 256, 96, Black, BarColors[1]},
               {ORVA_SCALE_FIT, 66, 124, BarColors[0], Black},
               {ORVA_SCALE_FILL, 32, 128, BarColors[1], BarColors[1]}};
  Transcoder transcoder(Clip("a.mp4", Baseline, 1));
  for (const auto& [mode, width, height, left, bottom] : cases) {
    SCOPED_TRACE(width);
    ASSERT_EQ(transcoder.Set(width, height, Rate, mode), 0u);
    ASSERT_EQ(transcoder.Start(out), 0u);
    const RgbFrame frame = ReadMediaFile(out).video.at(0).last;
    EXPECT_EQ(std::pair(frame.width, frame.height), std::pair(int(width), int(height)));
    EXPECT_TRUE(IsNear(frame.AtShare(0.05, 0.5), left, 30));
    EXPECT_TRUE(IsNear(frame.AtShare(0.5, 0.95), bottom, 30));
  }
}

TEST_F(Transcoding, RefusesWhatItCannotDo) {
  const std::pair<std::string, uint32_t> sources[] = {{directory.File("missing.mp4"), 5},
                                                      {Clip("mpeg2.ts", "-c:v mpeg2video", 1), 3},
                                                      {Clip("pcm.mov", Baseline + "-c:a pcm_s16le", 1), 3},
                                                      {Clip("mpeg4.mp4", "-c:v mpeg4", 1), 6}};
  for (const auto& [source, status] : sources) EXPECT_EQ(Transcoder(source).status, status) << source;

  const std::string source = Clip("a.mp4", Baseline, 1);
  Transcoder transcoder(source);
  EXPECT_EQ(transcoder.Set(64, 48, 0), 5u);
  EXPECT_EQ(transcoder.Set(64, 48, NAN), 5u);
  EXPECT_EQ(transcoder.Set(0, 48, Rate), 5u);
  EXPECT_EQ(transcoder.Set(64, 48, Rate, 0, 0, ORVA_VIDEO_H264, 6), 5u);
  // The refused calls asked for a width of 64 or 0; finding 128 shows that they changed nothing.
  // The bit rate is 12 * 1024 * 1024, not the 1000000 that Set passes.
  uint32_t width = 0, bitRate = 0;
  ORVA_GET_VIDEO_FILE_TRANSCODER_PROPERTY(transcoder.handle, nullptr, nullptr, &width, nullptr, nullptr, nullptr,
                                          nullptr, &bitRate, nullptr, nullptr, nullptr);
  EXPECT_EQ(std::pair(width, bitRate), std::pair(128u, 12582912u));
  ExpectRefusal(5, [&] { return transcoder.Start(source); });
  // H.265 itself is accepted; only Start learns the path, so the clash with FLV shows there.
  ASSERT_EQ(transcoder.Set(128, 96, Rate, 0, 0, ORVA_VIDEO_H265), 0u);
  ExpectRefusal(6, [&] { return transcoder.Start(directory.File("out.flv")); });

  // A day lies between two frames.
  Transcoder endless(Clip("jump.mkv", Baseline + "-vf setpts='PTS+gt(N\\,9)*86400/TB' -fps_mode vfr -c:a aac", 1));
  ExpectRefusal(1, [&] { return endless.Start(out); });
}

TEST_F(Transcoding, AStopOrDestroyEndsTheRun) {
  const std::string source = Clip("a.mp4", Baseline, 2);
  for (const auto end : {ORVA_STOP_FILE_TRANSCODER, ORVA_DESTROY_FILE_TRANSCODER}) {
    Transcoder transcoder(source);
    // Runs inside Start. With 50 frames one report is exactly 50, and the run has to end there: a
    // later report would replace it in progress.back().
    transcoder.onProgress = [&](double percent) {
      if (percent < 50) return;
      EXPECT_EQ(transcoder.Start(out), uint32_t(ORVA_STATUS_WRONG_STATE));
      EXPECT_EQ(end(transcoder.handle), 0u);
    };
    ExpectRefusal(1, [&] { return transcoder.Start(out); });
    EXPECT_DOUBLE_EQ(transcoder.progress.back(), 50);
  }
}

} // namespace
} // namespace orva::test
