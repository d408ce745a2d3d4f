// An edit list may cut out the middle of a file, as the editors of phones do. libavformat returns each piece from the
// key frame before it, with the hidden packets marked, and so the times step back at every seam. EditedPieces makes one
// stream of them that a file without an edit list can hold. It leaves out the hidden frames that no visible one needs.
// The others are shown for an instant just before their piece, and all that follows is delayed by that, audio too.
#pragma once

#include "engine/file/file_input.h"
#include "engine/syntax/h264_restart.h"

#include <map>
#include <tuple>

namespace orva::source {

class EditedPieces {
 public:
  // Whether an open MP4 or QuickTime file has several pieces.
  static bool IsIn(const Demuxer& demuxer);

  // `origin` is subtracted from all times. Packets must come with times from which it has been subtracted, too.
  EditedPieces(const std::shared_ptr<FileBytes>& bytes, const std::string& format, int64_t origin);

  // A reader keeps this for a track from packet to packet, and clears it when it seeks.
  using Joint = std::optional<h264::Restart>;
  // Returns false for a packet that is to be left out. Any thread may call this.
  bool Place(SourcePacket& packet, Joint& joint) const;

  // Corrects the PTS of a video packet, which libavformat gets wrong by some frames in later pieces. Returns whether a
  // later piece begins with the packet: then earlier frames say nothing about the order of those that follow.
  bool CorrectTime(SourcePacket& packet) const;
  const std::vector<int64_t>& FrameTimes() const { return frameTimes; } // of the first video, in rising order
  int64_t End() const { return end; }                                   // of its last frame

  // These convert the times of a player to those that Place gives, and back. The time at which a piece begins becomes
  // that of its first hidden frame.
  int64_t PlacedTime(int64_t time) const;
  int64_t StoredTime(int64_t placed) const;

 private:
  struct Step {
    int64_t dts = INT64_MIN, position = INT64_MIN;
    bool isHidden = false, isKeyFrame = false;
  };
  class SeamFinder;
  struct Entry : Step {
    int64_t pts, duration;
    int size;
    bool beginsPiece = false; // behind another one
    bool isNeeded = false, beginsAnew = false;
    int64_t newDts = 0, newPts = 0;
  };
  struct Seam {
    int64_t time, shift;  // of what comes from this time on
    int64_t hiddenFrames; // for which it waits

    int64_t PlacedStart() const { return time + shift - hiddenFrames * HiddenStep; }
  };

  static void FindPieces(std::span<Entry> track);
  static size_t PieceEnd(std::span<const Entry> track, size_t start);
  static void CorrectTimes(std::span<Entry> track);
  static std::vector<Entry*> FindNeeded(std::span<Entry> piece);
  static std::vector<Seam> PlaceVideo(std::span<Entry> track);
  static void SetDts(std::span<Entry> track);
  static void CheckRestarts(std::span<Entry> track, const FileBytes& bytes, const AVCodecParameters& codec);
  void PlaceOther(std::span<Entry> track) const;

  // Several pieces may have the same packet, at other times.
  using Key = std::tuple<int64_t, bool, int64_t>; // position in the file, whether it is hidden, DTS
  struct Track {
    AVCodecID codec;
    std::multimap<Key, Entry> entries = {};

    const Entry* Find(const SourcePacket& packet) const;
  };
  static void JoinToPieceBefore(const Track& track, const Entry& entry, SourcePacket& packet, Joint& joint);

  std::vector<Seam> seams; // of the first video, in rising order
  std::vector<Track> tracks;
  std::vector<int64_t> frameTimes;
  int64_t end = NoTime;
};

} // namespace orva::source
