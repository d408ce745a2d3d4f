// Tests ask these questions about a file that has been read.
#pragma once

#include "tests/support/media_file.h"

#include <algorithm>
#include <cmath>
#include <gtest/gtest.h>

namespace orva::test {

// Returns whether the file opens, decodes without an error and has so many tracks.
inline testing::AssertionResult Plays(const MediaFile& file, size_t videoTracks, size_t audioTracks) {
  if (!file.errors.empty()) return testing::AssertionFailure() << file.errors[0];
  if (file.video.size() == videoTracks && file.audio.size() == audioTracks) return testing::AssertionSuccess();
  return testing::AssertionFailure() << file.video.size() << " video and " << file.audio.size() << " audio tracks";
}

// Returns when the tone begins, by the file's times.
inline double ToneStart(const AudioTrack& track) {
  const std::vector<int16_t>& samples = track.samples.at(0);
  const auto loud = std::ranges::find_if(samples, [](int16_t sample) { return std::abs(sample) > 8000; });
  return track.startTime + double(loud - samples.begin()) / track.sampleRate;
}

// Returns the seconds by which the tone comes after the frame with this number, for a player that goes by the count of
// samples.
inline double ToneLag(const VideoTrack& video, const AudioTrack& audio, int number) {
  const auto frame = std::ranges::find(video.frames, number, &DecodedFrame::number);
  return frame == video.frames.end() ? NAN : ToneStart(audio) - frame->time;
}

} // namespace orva::test
