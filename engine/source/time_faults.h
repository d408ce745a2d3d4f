// Some muxers give the frames of a video wrong times. That shows in its first packets, so a file is opened once to find
// the faults, and again with them, for its demuxer to correct them.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

struct AVPacket;

namespace orva::source {

class Demuxer;
struct SourcePacket;

struct TimeFaults {
  // They store the DTS in place of the PTS, although the frames are reordered. The first frame may really be shown
  // `lead` later, and then an edit list hides it and maybe others.
  bool lacksOrder = false;
  int64_t lead = 0, period = 0; // the latter: from one frame to the next
  // They give the first frame, and maybe some of the next ones, the time of a later one.
  struct LateFrame {
    int stream;
    int64_t position, stated, shown;
  };
  std::vector<LateFrame> lateFrames = {}; // in the order of presentation

  int64_t StartOf(int64_t stated) const; // of the file
  void Correct(AVPacket& packet) const;  // of a late frame
};

// `first` are the first packets of the file. `isEdited`: the pieces of the video have times of their own, and no late
// frames.
TimeFaults FindTimeFaults(const Demuxer& demuxer, int videoStream, std::span<const SourcePacket> first,
                          double frameRate, bool isEdited);

} // namespace orva::source
