// The ffmpeg program makes these clips from numbered frames and a tone: they are what other people's software sends and
// stores.
#pragma once

#include "tests/support/patterns.h"

#include <cstdio>
#include <stdexcept>
#include <string>

namespace orva::test {

struct NumberedClip {
  static constexpr int FrameRate = 25, ToneHertz = 1000;
  std::string options; // ffmpeg's output options: codecs and container
  int frames = 50, width = 128, height = 96, firstNumber = 0;
  double toneStart = 0; // seconds of silence before the tone

  // Input 0 is the video, input 1 the tone, 48 kHz stereo. Returns the path.
  std::string Write(const std::string& path) const {
    const std::string tone = "aevalsrc='0.5*sin(2*PI*" + std::to_string(ToneHertz) + "*t)*gte(t," +
                             std::to_string(toneStart) +
                             ")':c=stereo:s=48000:d=" + std::to_string(double(frames) / FrameRate);
    const std::string command = "ffmpeg -v error -y -f rawvideo -pix_fmt yuv420p -r " + std::to_string(FrameRate) +
                                " -s " + std::to_string(width) + "x" + std::to_string(height) + " -i - -f lavfi -i \"" +
                                tone + "\" -threads 1 " + options + " '" + path + "'";
    FILE* input = popen(command.c_str(), "w");
    constexpr uint32_t I420 = 'I' | '4' << 8 | '2' << 16 | '0' << 24;
    for (int number = 0; input && number < frames; ++number) {
      const std::vector<uint8_t> frame = NumberedFrame(I420, width, height, uint32_t(firstNumber + number));
      std::fwrite(frame.data(), 1, frame.size(), input);
    }
    if (!input || pclose(input)) throw std::runtime_error("failed: " + command);
    return path;
  }
};

} // namespace orva::test
