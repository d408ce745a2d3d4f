/*
 * Lets a test drive the C interface of the file transcoder as one object. Construction opens the
 * source and leaves the outcome in status; Set may change the video output before a Start, and the
 * reports of a run collect in progress. The registered callback holds the object's address, so a
 * Transcoder must stay where it was built.
 */
#pragma once

#include "include/orva/transcoder.h"
#include "tests/files/editing_host.h"

namespace orva::test {

struct Transcoder {
  explicit Transcoder(const std::string& path, uint32_t decoderType = 0) {
    status = ORVA_CREATE_FILE_TRANSCODER(path.c_str(), &handle, decoderType, &videoFormat, nullptr, nullptr, nullptr,
                                         &audioFormat, nullptr, nullptr, nullptr, &seconds, &frames, nullptr, nullptr);
    const auto report = [](void*, double percent, void* self) {
      // Stored before onProgress runs, so progress.back() is the report being handled.
      static_cast<Transcoder*>(self)->progress.push_back(percent);
      static_cast<Transcoder*>(self)->onProgress(percent);
      return 0u;
    };
    ORVA_REGISTER_FILE_TRANSCODER_CALLBACK(handle, report, this);
  }
  ~Transcoder() { ORVA_DESTROY_FILE_TRANSCODER(handle); }

  // A call without a format asks for H.264, even if the source is H.265.
  uint32_t Set(uint32_t width, uint32_t height, double rate, uint32_t scaleMode = 0, uint32_t bFrames = 0,
               uint32_t format = ORVA_VIDEO_H264, uint32_t type = 0, uint32_t interleave = ORVA_KEEP) const {
    constexpr uint32_t K = ORVA_KEEP, Main = 1, OneThread = 0;
    return ORVA_SET_VIDEO_FILE_TRANSCODER_PROPERTY_EX(handle, 0, type, format, width, height, rate, Main, K, K, K, K, K,
                                                      1000000, K, bFrames, interleave, K, K, K, OneThread, K, K, K, K,
                                                      K, K, K, K, K, scaleMode);
  }
  uint32_t Start(const std::string& path) const { return ORVA_START_FILE_TRANSCODER(handle, path.c_str()); }

  void* handle = nullptr;
  uint32_t status, videoFormat = 99, audioFormat = 99, frames = 0;
  double seconds = 0;
  std::vector<double> progress;
  std::function<void(double)> onProgress = [](double) {};
};

// The last frame stands until just beyond the source's duration.
inline void ExpectWholeClip(const std::string& path, int frames) {
  const int repeats = int(ReadMediaFile(path).video.at(0).frames.size()) - frames;
  EXPECT_TRUE(repeats >= 0 && repeats <= 2) << repeats;
  std::vector<int> numbers = Counting(0, frames);
  // With 50 source frames and 51 read back, the list runs from 0 to 49 and then has 49 again.
  numbers.resize(size_t(frames + repeats), frames - 1);
  ExpectSeamless(path, numbers, 0.003);
}

} // namespace orva::test
