// This record-file writer is fed with clips, as its owners feed it.
#pragma once

#include "core/record/file_writer.h"
#include "core/video_format.h"
#include "tests/engine/containers/engine_writer.h"

namespace orva::test {

class ClipWriter : public CAVFileWriter {
 public:
  // Starts with H.264 and the clip's audio, on as many streams as the request has.
  bool Start(const Clip& clip, FileRequest request) {
    for (uint32_t i = 0; i < request.videoStreams; ++i) {
      if (clip.video != NoVideo) streams[i] = {color::Yv12, ClipWidth, ClipHeight, 0, ClipRate};
      if (clip.audio == NoAudio) continue;
      streams[i].channels = 2, streams[i].bitsPerSample = 16, streams[i].sampleRate = ClipPacketRate;
    }
    request.audioFormat = clip.audio;
    return Create(request);
  }

  // `clock` is what the owner's clock shows when the clip begins.
  bool Feed(const ClipPacket& sample, int64_t clock = 0, uint32_t stream = 0) {
    const Packet packet = PacketOf(sample, clock);
    return sample.isVideo ? SetVideoStreamBuffer(stream, packet) : SetAudioStreamBuffer(stream, packet);
  }
  bool Feed(const Clip& clip, int64_t clock = 0) {
    return std::ranges::all_of(clip.packets, [&](const ClipPacket& sample) { return Feed(sample, clock); });
  }

  bool Stop() {
    const std::shared_ptr<FileClose> close = Close(false);
    return !close || close->Wait(FileClose::NoTimeLimit);
  }
};

} // namespace orva::test
