// A Rendition is the thread that loads one media playlist, and takes its segments apart into packets.
#pragma once

#include "engine/network/source/hls/packet_buffer.h"
#include "engine/network/source/intake_guard.h"
#include "engine/source/demuxer.h"
#include "platform/leavable_thread.h"

namespace orva::source::hls {

class Rendition : public std::enable_shared_from_this<Rendition> {
 public:
  Rendition(std::shared_ptr<PacketBuffer> buffer, size_t index, const std::string& url,
            std::function<std::string()> findUrl, std::shared_ptr<http_client::DownloadSession> session,
            std::shared_ptr<NetworkMemory> memory, size_t mostPlaylistBytes);

  void UsePlaylist(std::string text, std::string loadedFrom) {
    feed.UsePlaylist(std::move(text), std::move(loadedFrom));
  }
  platform::LeavableThread Start(); // it ends when the buffer is closed

 private:
  struct Track {
    TrackInfo info;
    bool needsKeyFrame = true;
    int64_t firstShown = NoTime; // while frames before the run's first may come: the PTS of that one
  };
  void Run();
  bool PlayRun();
  int Read(std::span<uint8_t> out);
  bool TakeNewPmt(Bytes start);
  void Deliver(const Demuxer& demuxer, SourcePacket packet, int64_t startTime);
  size_t NoteTrack(const std::vector<StreamInfo>& streams, size_t stream);
  static bool IsOfUse(Track& track, const SourcePacket& packet);

  const std::shared_ptr<PacketBuffer> buffer;
  const size_t index;
  SegmentFeed feed;
  IntakeGuard intake;
  std::vector<Track> tracks;
  int64_t ownClocks = 0;
  std::string pmt;

  // These are about the run, which is all that one demuxer reads.
  bool hasBytes = false, isInSegment = false, isTransportStream = false;
  bool isOver = false, isBroken = false;
  std::optional<bool> hasNext; // the feed stands at the next run, or at the end
};

} // namespace orva::source::hls
