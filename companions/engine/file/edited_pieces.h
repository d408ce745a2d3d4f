// An edit list may cut out the middle of a file, as the editors of phones do. libavformat returns each piece from the
// key frame before it, with the hidden packets marked, and so the times step back at every seam. EditedPieces makes one
// stream of them that a file without an edit list can hold: it leaves out the hidden frames that no visible one needs,
// and lets the others pass within an instant, just before their piece. All that follows moves with it, audio too.
#pragma once

#include "companions/engine/file/file_input.h"
#include "companions/engine/syntax/h264_restart.h"

#include <map>
#include <tuple>

namespace orva::source {

class EditedPieces {
 public:
  // Whether an open MP4 or QuickTime file has several pieces.
  static bool IsIn(const Demuxer& demuxer);

  // `origin` is taken off all times, as it is off those of the packets that come here.
  EditedPieces(const std::shared_ptr<FileBytes>& bytes, const std::string& format, int64_t origin);

  // Returns false for a packet that is to be left out. The packets of a track come here in their order.
  bool Place(SourcePacket& packet);

 private:
  struct Entry {
    int64_t decodeTime, presentationTime, duration, position;
    bool isHidden, isKeyFrame;
    bool isNeeded = false, beginsAnew = false;
    int64_t newDecodeTime = 0, newPresentationTime = 0;
  };
  struct Seam {
    int64_t time, shift; // of what comes from this time on
  };

  static size_t PieceEnd(std::span<const Entry> track, size_t start);
  static std::vector<Entry*> FindNeeded(std::span<Entry> piece, bool isFirst);
  static std::vector<Seam> PlaceVideo(std::span<Entry> track);
  static void SetDecodeTimes(std::span<Entry> track);
  void PlaceOther(std::span<Entry> track) const;

  std::vector<Seam> seams; // of the first video, in rising order
  struct Track {
    AVCodecID codec;
    // Several pieces may have the same packet, at other times.
    using Key = std::tuple<int64_t, bool, int64_t>; // position in the file, whether it is hidden, decode time
    std::multimap<Key, Entry> entries = {};
    std::optional<h264::Restart> restart = std::nullopt; // at a piece that begins with an open GOP

    const Entry* Find(const SourcePacket& packet) const;
  };
  static void JoinToPieceBefore(Track& track, const Entry& entry, SourcePacket& packet);

  std::vector<Track> tracks;
};

} // namespace orva::source
