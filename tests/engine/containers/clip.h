// The tests of files write these numbered frames, and audio that is silent until frame 30 is shown. Both come from the
// engine's own encoders.
#pragma once

#include "engine/api/codec.h"
#include "engine/api/file_writer.h"
#include "engine/api/frame_view.h"
#include "engine/engine.h"
#include "tests/support/playing.h"

#include <algorithm>
#include <cmath>
#include <gtest/gtest.h>

namespace orva::test {

// With 15 frames to a key frame and 30 frames a second, a key frame comes every half second. The
// default clip of 60 frames lasts two seconds.
inline constexpr uint32_t ClipWidth = 128, ClipHeight = 64, ClipRate = 30, ClipGop = 15, ClipPacketRate = 48000;
inline constexpr uint32_t NoVideo = ~0u, NoAudio = ~0u;
inline constexpr int64_t OneSecond = 10'000'000;

// Times are in units of 100 ns. Each packet owns a copy of its bytes, so a test may drop, reorder
// or retime packets without touching the encoder.
struct ClipPacket {
  bool isVideo, isKeyFrame;
  int64_t dts, pts;
  std::vector<uint8_t> data;
};

// The constructor does all the work: it makes the video packets, then the audio packets, and at
// last sorts them by decoding time. The sort is stable, so at equal times a frame stays ahead of
// the sound.
class Clip {
 public:
  // `video` is a FourCC or a raw color space, and `audio` an audio code.
  Clip(uint32_t video, uint32_t audio, int frames = 60, uint32_t bFrames = 0)
      : video(video), audio(audio), frames(frames) {
    if (video != NoVideo) {
      if (FindColorSpace(video))
        AddRawFrames();
      else
        AddEncodedFrames(bFrames);
    }
    if (audio != NoAudio) AddAudio();
    std::ranges::stable_sort(packets, {}, &ClipPacket::dts);
  }

  const uint32_t video, audio;
  const int frames;
  std::vector<ClipPacket> packets; // in the order of time

 private:
  static EngineHandle OpenEncoder(const std::string& codec) {
    return LUMSDK_CREATE(("Tolvek Brisan Encoder (" + codec + ")").c_str(), 0, EncoderRecord());
  }

  // An encoder can take input without giving a packet yet, which shows as length 0 and is skipped.
  // Audio is not reordered, so its dts is simply its pts.
  void Keep(bool isVideo, const Packet& out) {
    if (!out.length) return;
    const int64_t time = int64_t(out.pts);
    packets.push_back(
        {isVideo, out.keyFrame != 0, isVideo ? int64_t(out.dts) : time, time, {out.data, out.data + out.length}});
  }

  // Packets that the encoder still holds after the last input come out only here. Without this the
  // clip would end early, above all with B-frames.
  void DrainAndClose(bool isVideo, EngineHandle encoder) {
    for (Packet out; LUMSDK_CODEC_DRAIN(encoder, &out);) Keep(isVideo, out);
    LUMSDK_DESTROY(encoder);
  }

  void AddRawFrames() {
    for (int i = 0; i < frames; ++i) {
      // Multiplying before dividing keeps rounding errors from adding up: frame 1 is at 333333 and
      // frame 3 at exactly 1000000.
      const int64_t time = i * OneSecond / ClipRate;
      packets.push_back({true, true, time, time, NumberedFrame(video, ClipWidth, ClipHeight, i)});
    }
  }

  void AddEncodedFrames(uint32_t bFrames) {
    const std::map<uint32_t, std::string> names = {
        {color::H264, "H.264"}, {color::H265, "H.265"}, {color::Mpg2, "MPEG2"}, {color::Av01, "AV1"}};
    const EngineHandle encoder = OpenEncoder(names.at(video));
    VideoEncoderSettings settings = {color::Yv12, ClipWidth, ClipHeight, ClipRate};
    settings.bitRate = 400000, settings.quality = 8000, settings.gop = ClipGop, settings.bFrames = bFrames;
    ASSERT_TRUE(LUMSDK_SET_FORMAT_EX(encoder, settings));
    LUMSDK_RUN(encoder);
    for (int i = 0; i < frames; ++i) {
      const std::vector<uint8_t> frame = NumberedFrame(color::Yv12, ClipWidth, ClipHeight, i);
      Packet out;
      ASSERT_TRUE(LUMSDK_CODEC_ENCODE_EX(encoder, PlanesInMemory(color::Yv12, ClipWidth, ClipHeight, frame.data()), 0,
                                         i * OneSecond / ClipRate, &out));
      Keep(true, out);
    }
    DrainAndClose(true, encoder);
  }

  void AddAudio() {
    // A block of 800 samples lasts 1/60 s, so each frame has two and the sound is as long as the
    // picture: 60 frames need 96000 samples, or 120 blocks.
    constexpr size_t BlockFrames = 800, BlockBytes = BlockFrames * 2 * sizeof(int16_t);
    const std::map<uint32_t, std::string> names = {
        {audio::Aac, "AAC"}, {audio::AacAdts, "AAC.ADTS"}, {audio::Mp2, "MP2"}, {audio::Mp3, "MP3"}};
    const EngineHandle encoder = audio == audio::Pcm ? NoComponent : OpenEncoder(names.at(audio));
    LUMSDK_SET_FORMAT(encoder, 2u, 16u, ClipPacketRate, 0u);
    for (size_t first = 0; first < frames * ClipPacketRate / ClipRate; first += BlockFrames) {
      std::vector<int16_t> block = Tone(1000, ClipPacketRate, 2, first, BlockFrames, first < ClipPacketRate ? 0 : 0.5);
      const uint64_t time = first * OneSecond / ClipPacketRate;
      // PCM is kept just as it is here. For the other codes the encoder puts its own output into
      // the same variable.
      Packet out = {reinterpret_cast<uint8_t*>(block.data()), BlockBytes, 1, time, time};
      ASSERT_TRUE(audio == audio::Pcm || LUMSDK_CODEC_ENCODE(encoder, out.data, BlockBytes, time, &out));
      Keep(false, out);
    }
    DrainAndClose(false, encoder);
  }
};

// Returns the seconds by which the tone comes after the frame that belongs to it.
inline double AudioLag(const VideoTrack& video, const AudioTrack& audio) { return ToneLag(video, audio, ClipRate); }

} // namespace orva::test
