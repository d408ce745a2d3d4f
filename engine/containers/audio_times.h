// AudioTimes makes the audio of one track continuous before it is sorted among the others: audio timestamps jitter,
// while the audio itself does not.
#pragma once

#include "engine/containers/track.h"

namespace orva::containers {

class AudioTimes {
 public:
  // What the file tells about its other tracks.
  struct Surroundings {
    bool isOffline;
    bool hasBegun; // else the start can still be corrected
    bool hasVideo;
  };

  // Returns what belongs into the file of a block or packet: whole samples of PCM, and AAC without its header.
  // `hasHeaders`: each frame of AAC has one in this file, so its format may change.
  Bytes TakeContent(Track& track, Bytes data, bool hasHeaders);
  // Returns whether a second or more of the audio has another rate or number of channels than the file says, so that
  // players can't decode it.
  bool HasOtherFormat() const { return otherSeconds >= 1; }
  // Lets a packet follow the one before seamlessly, unless its time is clearly elsewhere. Of PCM that begins long
  // before the end of what the file has, only the rest is left, which may be nothing.
  void Retime(const Track& track, TrackPacket& packet, const Surroundings& file);
  // Returns by how much the packets so far are to be shifted, once several of them have come.
  int64_t CorrectStart();

 private:
  Bytes TakeAacFrame(Track& track, Bytes frame, bool hasHeaders);

  bool hasBegun = false;
  int64_t origin = 0, samples = 0; // the audio has run without a break since this time, for so many samples
  int64_t leastLateness = 0, latestLateness = 0; // of its stamps since then
  double otherSeconds = 0;
};

} // namespace orva::containers
