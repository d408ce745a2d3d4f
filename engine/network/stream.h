// A packet takes this path on the sending side of the network:
//
//   feeding thread | SessionInput -> Packager -> FanOut -> a Backlog for each viewer -> socket
//
// Everything right of the bar runs on the sender's event loop. A packet is packaged once, into a chunk that all its
// viewers share. Publishers, whose writes block, empty their backlog on a thread of their own.
#pragma once

#include "companions/bytes.h"
#include "engine/api/network_sender.h"
#include "engine/bitstream.h"
#include "engine/network/codec_table.h"

#include <atomic>
#include <memory>
#include <optional>
#include <string_view>

namespace orva::network {

struct Track {
  bool isVideo = false;
  const StreamCodec* codec = nullptr;
  uint32_t width = 0, height = 0, bitRate = 0;
  double frameRate = 0;
  uint32_t channels = 0, sampleRate = 0, bitsPerSample = 0; // as coded; the bits are those of PCM
  std::vector<uint8_t> parameterSets = {};                  // the newest complete ones

  bool Is(AVCodecID id) const { return codec->id == id; }
  // The samples are counted for each channel; they are 0 where the size doesn't tell.
  uint32_t SamplesIn(size_t packetBytes) const;
};

// This is written on the loop or by a publisher, and read by the host.
struct Traffic {
  std::atomic<uint64_t> sentBytes = 0;
  std::atomic<uint32_t> droppedPackets = 0, bitRate = 0;
};

// A KeyFrameRequest is a viewer's wish for a key frame. A host that feeds compressed video never asks for it.
class KeyFrameRequest {
 public:
  void Make() { isMade = true; }
  // Returns true once for each request. One that comes too soon after the last is put off, not forgotten.
  bool Take();

 private:
  std::atomic<bool> isMade = false;
  std::atomic<int64_t> earliest = 0;
};

struct Session {
  uint32_t number = 0;
  std::string name;          // the last part of its address
  std::vector<Track> tracks; // video first
  NetworkDelivery delivery;
  Traffic video, audio;
  KeyFrameRequest keyFrameRequest;

  bool HasVideo() const { return !tracks.empty() && tracks[0].isVideo; }
  Traffic& TrafficOf(uint32_t track) { return tracks[track].isVideo ? video : audio; }
};

// A raw frame is copied once, when it is fed, and goes from there to every socket.
using SharedFrame = std::shared_ptr<const std::vector<uint8_t>>;

// A StreamPacket is on the session's timeline, which begins a little above 0.
struct StreamPacket {
  uint32_t track = 0;
  Bytes data = {};
  int64_t pts = 0, dts = 0;
  bool isStartPoint = false; // a viewer can begin here: a key frame, or now and then in a session without video
  // These two are for raw video. Compressed video has its side data inside the packet.
  SharedFrame frame = nullptr; // holds the data
  Bytes sideData = {};
};

// A Chunk is a packet in the form of a protocol.
struct Chunk {
  std::string bytes;
  uint32_t track = 0;
  int64_t time = 0; // the DTS
  bool isStartPoint = false;
  // It is one of a series for all tracks, which may have parts of several in one piece. Players take a gap for a loss,
  // so all can only be dropped together.
  bool isMixed = false;
  bool isAlone = false; // a key frame without those after it: a viewer needs another before it can go on
  // A viewer must get this once before the chunk: the headers of the codecs. These may have a preamble of their own, a
  // file header, for viewers that have got nothing yet.
  std::shared_ptr<const Chunk> preamble = nullptr;
  SharedFrame frame = nullptr; // follows the bytes

  size_t Size() const { return bytes.size() + (frame ? frame->size() : 0); }
};
using SharedChunk = std::shared_ptr<const Chunk>;

class Packager {
 public:
  virtual ~Packager() = default;
  // The first packet is a start point. The result is null while there is nothing to send yet.
  virtual SharedChunk Package(const StreamPacket& packet) = 0;
  // Returns what has been held back for long enough, though no other packet has come.
  virtual SharedChunk TakeHeld() { return nullptr; }
  // Puts another time into the bytes of a frame, where viewers begin in a cache. If its packets are numbered, they
  // leave room for those of so many copies, which follow before the frame itself.
  virtual void Move(Chunk& /*frame*/, int64_t /*time*/, size_t /*copies*/) const {}

  // So many frames let a player begin at once. With fewer, libavformat waits for more, in FLV for up to 90 s.
  static constexpr size_t MostToBegin = 50;
  size_t framesToBegin = 0; // 0: frames can't be moved

 protected:
  // Returns the packet's chunk, still empty, with capacity for `size` bytes. It reuses a chunk that nobody holds any
  // more, if one fits, so that a running stream allocates nothing.
  std::shared_ptr<Chunk> NewChunk(const StreamPacket& packet, size_t size);
  // Returns such a chunk with a copy of the bytes, or null when there are none.
  SharedChunk MakeChunk(const StreamPacket& packet, std::string_view bytes, SharedChunk preamble = nullptr);

 private:
  std::shared_ptr<Chunk> FindOrAllocate(size_t size);

  std::vector<std::shared_ptr<Chunk>> chunks; // in use or not
};

} // namespace orva::network
