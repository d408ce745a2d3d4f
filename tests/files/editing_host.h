// The tests of editing share these sources, made by the ffmpeg program, and the questions that they ask of an output.
#pragma once

#include "include/orva/editing.h"
#include "tests/files/player/player.h"
#include "tests/support/child_process.h"

namespace orva::test {

inline constexpr int Rate = NumberedClip::FrameRate;

// There is a key frame every second, with and without B-frames.
inline const std::string H264 = "-c:v libx264 -preset veryfast -g 25 -sc_threshold 0 -bf 3 -b_strategy 0 ";
inline const std::string Baseline = "-c:v libx264 -preset ultrafast -g 25 ";
inline const std::string OpenGopH265 =
    "-c:v libx265 -preset ultrafast -x265-params log-level=none:keyint=25:min-keyint=25:bframes=4:pools=none ";
inline const std::string CopyProtection =
    "-encryption_scheme cenc-aes-ctr -encryption_key 00112233445566778899aabbccddeeff "
    "-encryption_kid 00112233445566778899aabbccddeeff ";

class Editing : public testing::Test {
 protected:
  // The tone sounds in the second half of every second.
  std::string Clip(const std::string& name, const std::string& options, int seconds = 4, int firstNumber = 0) const {
    // Where the options want other channels, they have to come of a filter behind: ffmpeg 7 would crash in aeval.
    const std::string beeps = "-af \"aeval='val(ch)*gte(mod(t,1),0.5)':c=same,aformat=channel_layouts=stereo\" ";
    return NumberedClip{beeps + options, seconds * Rate, 128, 96, firstNumber}.Write(directory.File(name));
  }

  // Runs `operation` on a directory that has an older output, and expects that nothing in it changes.
  template <class Operation>
  void ExpectRefusal(uint32_t status, Operation operation) const {
    directory.Write("out.mp4", "older");
    const std::vector<std::string> before = directory.Names();
    EXPECT_EQ(operation(), status);
    EXPECT_EQ(directory.Names(), before);
    EXPECT_EQ(ReadFile(out).size(), 5u);
  }

  const TemporaryDirectory directory;
  const std::string out = directory.File("out.mp4");
};

inline uint32_t Diagnose(const std::string& path) {
  uint32_t diagnosis = 99;
  EXPECT_EQ(ORVA_DIAGNOSE_FILE(path.c_str(), &diagnosis), 0u);
  return diagnosis;
}

inline std::string Content(const std::string& path) {
  const std::vector<uint8_t> bytes = ReadFile(path);
  return {bytes.begin(), bytes.end()};
}

inline void Ffmpeg(const std::string& arguments) {
  ChildProcess ffmpeg("ffmpeg -v error -nostdin -y " + arguments);
  ASSERT_EQ(ffmpeg.Wait(std::chrono::minutes(10)), 0) << ffmpeg.Output();
}

// Calls `visit` with the number of each frame of the video, and with the place and the size of its packet.
template <class Visitor>
void ForEachFrame(const std::string& path, const Visitor& visit) {
  ChildProcess probe("ffprobe -v error -select_streams v -of csv=p=0 -show_entries packet=pos,size " + path);
  EXPECT_EQ(probe.Wait(), 0);
  std::istringstream packets(probe.Output());
  size_t size, position;
  int frame = 0;
  for (std::string line; std::getline(packets, line);)
    if (std::sscanf(line.c_str(), "%zu,%zu", &size, &position) == 2) visit(frame++, position, size);
}

// Returns the numbers of the ranges [first, last) in turn.
inline std::vector<int> Frames(std::initializer_list<std::pair<int, int>> ranges) {
  std::vector<int> numbers;
  for (const auto& [first, last] : ranges)
    for (int number = first; number < last; ++number) numbers.push_back(number);
  return numbers;
}

inline void ExpectConstantRate(const VideoTrack& video, double rate = Rate) {
  for (size_t i = 0; i < video.frames.size(); ++i)
    ASSERT_NEAR(video.frames[i].time - video.frames[0].time, double(i) / rate, 0.002) << "frame " << i;
}

// Each beep begins half a frame before the 14th frame of a second, for a player that counts samples.
inline void ExpectInSync(const MediaFile& file, double tolerance = 0.013) {
  const AudioTrack& audio = file.audio.at(0);
  const std::vector<int16_t>& samples = audio.samples.at(0);
  int beeps = 0;
  for (const DecodedFrame& frame : file.video.at(0).frames) {
    if (frame.number % Rate != 13) continue;
    const size_t from = size_t(std::max(frame.time - 0.25 - audio.startTime, 0.0) * audio.sampleRate);
    const auto loud = std::find_if(samples.begin() + std::min(from, samples.size()), samples.end(),
                                   [](int16_t sample) { return std::abs(sample) > 8000; });
    ASSERT_NEAR(audio.startTime + double(loud - samples.begin()) / audio.sampleRate, frame.time - 0.02, tolerance)
        << "beep " << beeps;
    ++beeps;
  }
  EXPECT_GT(beeps, 0);
}

// Leaves out the frames that no viewer can see.
inline MediaFile WithoutInstants(MediaFile file) {
  for (VideoTrack& video : file.video) {
    const std::vector<DecodedFrame> all = std::exchange(video.frames, {});
    for (size_t i = 0; i < all.size(); ++i)
      if (i + 1 == all.size() || all[i + 1].time - all[i].time > 0.01) video.frames.push_back(all[i]);
  }
  return file;
}

inline void ExpectNoComplaint(const std::string& path) {
  ChildProcess ffmpeg("ffmpeg -v error -nostdin -threads 1 -i '" + path + "' -f null -");
  EXPECT_EQ(ffmpeg.Wait(std::chrono::minutes(10)), 0);
  EXPECT_EQ(ffmpeg.Output(), "");
}

// Expects that the file has exactly these frames, at a constant rate and with their audio.
inline void ExpectSeamless(const std::string& path, const std::vector<int>& numbers, double tolerance = 0.013) {
  const MediaFile file = ReadMediaFile(path);
  ASSERT_TRUE(Plays(file, 1, 1));
  EXPECT_EQ(file.video[0].Numbers(), numbers);
  ExpectConstantRate(file.video[0]);
  ExpectInSync(file, tolerance);
  EXPECT_NEAR(file.audio[0].Seconds(), double(numbers.size()) / Rate, 0.1);
  ExpectNoComplaint(path);
}

} // namespace orva::test
