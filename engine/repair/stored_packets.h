// These read the packets of a damaged file, as far as that leads to them. A file is read twice, once to find the damage
// and once to copy the rest, and gives the same packets each time.
#pragma once

#include "engine/containers/track.h"
#include "engine/file/file_bytes.h"

namespace orva::repair {

class StoredPackets {
 public:
  struct Packet : containers::TrackPacket {
    bool isDamaged = false;    // whatever a decoder makes of it
    bool isBehindLoss = false; // something is missing before it, maybe of another track
    uint64_t place = 0;        // in the file; see `gaps`
    bool hasJumped = false;    // and was brought behind the packets before it
    // Some packets may have a wrong time: they step ahead of their track, which then goes back.
    bool stepsAhead = false, isBehindStrays = false;
  };

  virtual ~StoredPackets() = default;

  // Returns the next packet in the library's form and with the times of a file, from which priming is taken off. It is
  // valid until the next call.
  virtual std::optional<Packet> Next() = 0;

  containers::Tracks tracks;
  containers::FileTags tags;
  bool hasVideo = false;      // maybe none that can be read
  bool lacksTrack = false;    // It has video or audio that can't be copied.
  std::vector<uint64_t> gaps; // places in the file before which something is missing, in rising order
  // These are known at the end.
  bool isIncomplete = false;  // It breaks off.
  bool changesTracks = false; // From some place on, it has video or audio that none of the tracks can hold.
  uint64_t mediaEnd = 0;      // of the last packet that has a track, in the file
};

// Each returns null for a file that it can do nothing with.

// This reads an MP4 or QuickTime file with the notes of our own muxer: every sample that reached the disk.
std::unique_ptr<StoredPackets> ReadNotedPackets(std::shared_ptr<const source::FileBytes> bytes);
// This reads whatever the player reads, but all of its tracks.
std::unique_ptr<StoredPackets> ReadDemuxedPackets(std::shared_ptr<source::FileBytes> bytes);

} // namespace orva::repair
