// This is a file writer of the engine that is fed with clips.
#pragma once

#include "engine/engine.h"
#include "tests/engine/containers/clip.h"
#include "tests/support/temporary_directory.h"

namespace orva::test {

// A packet as an encoder hands it out, `delay` after its time in the clip.
inline Packet PacketOf(const ClipPacket& sample, int64_t delay = 0) {
  // The sum is made in unsigned arithmetic, which wraps instead of overflowing, so that a test may
  // pass a delay as large as INT64_MAX.
  const uint64_t dts = uint64_t(sample.dts) + uint64_t(delay);
  // The packet borrows the bytes of `sample`, which must outlive it. Audio gets its DTS for both
  // times, so the PTS of an audio sample has no effect.
  return {const_cast<uint8_t*>(sample.data.data()), uint32_t(sample.data.size()), sample.isKeyFrame,
          sample.isVideo ? uint64_t(sample.pts) + uint64_t(delay) : dts, dts};
}

// Owns one handle of the engine. Tests declare the streams first, then write, then finish. Copying
// is ruled out because two owners would destroy the same handle.
class EngineWriter {
 public:
  explicit EngineWriter(const std::string& path, const FileWriterRecord& record = {})
      : handle(LUMSDK_CREATE(("Tolvek Brisan File Renderer " + path).c_str(), 0, record)) {}
  EngineWriter(const EngineWriter&) = delete;
  ~EngineWriter() { Finish(); }
  // `handle` keeps its value, so the destructor passes the same one again after an explicit call.
  void Finish() { LUMSDK_DESTROY(handle); }

  bool DeclareVideo(uint32_t fourCc, uint32_t stream = 0, uint32_t width = ClipWidth, uint32_t height = ClipHeight) {
    return LUMSDK_FILE_SET_VIDEO_STREAM_FORMAT_EX(handle, stream, fourCc, width, height, ClipRate);
  }
  bool DeclareAudio(uint32_t format, uint32_t stream = 0, uint32_t sampleRate = ClipPacketRate) {
    return LUMSDK_FILE_SET_AUDIO_STREAM_FORMAT_EX(handle, stream, format, 2, 16, sampleRate);
  }
  // A track that the clip lacks counts as declared. If the video is refused, the audio is not
  // declared at all.
  bool Declare(const Clip& clip, uint32_t stream = 0) {
    return (clip.video == NoVideo || DeclareVideo(clip.video, stream)) &&
           (clip.audio == NoAudio || DeclareAudio(clip.audio, stream));
  }

  bool Write(const ClipPacket& sample, uint32_t stream = 0, int64_t delay = 0) {
    const Packet packet = PacketOf(sample, delay);
    return sample.isVideo ? LUMSDK_FILE_SET_VIDEO_STREAM_BUFFER_EX(handle, stream, packet)
                          : LUMSDK_FILE_SET_AUDIO_STREAM_BUFFER_EX(handle, stream, packet);
  }
  // Stops at the first refused packet, so after a false result the rest of the clip has not been
  // fed.
  bool Write(const Clip& clip) {
    return std::ranges::all_of(clip.packets, [&](const ClipPacket& sample) { return Write(sample); });
  }

  const EngineHandle handle;
};

// Gathers what a writer calls back.
struct Receiver {
  // The record points to this receiver, which must therefore be declared before its writer and
  // stay where it is.
  FileWriterRecord Record() { return {.callback = Take, .context = this}; }
  static int Take(double, uint8_t* data, uint32_t length, uint32_t, void* receiver) {
    static_cast<Receiver*>(receiver)->bytes.append(data, data + length);
    return 1;
  }
  std::string bytes;
};

inline std::string ReadText(const std::string& path) {
  const std::vector<uint8_t> bytes = ReadFile(path);
  return {bytes.begin(), bytes.end()};
}

// GoogleTest takes only letters and digits in the name of a case.
inline std::string CaseName(std::string text) {
  std::ranges::replace_if(
      text, [](char letter) { return !std::isalnum(letter); }, '_');
  return text;
}

} // namespace orva::test
