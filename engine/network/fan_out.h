// A FanOut is one session in the form of one protocol, shared by any number of viewers. A viewer that falls behind
// loses frames up to a key frame, and audio only where that is too much by itself; it never holds up the others.
#pragma once

#include "engine/network/stream.h"

#include <chrono>

namespace orva::network {

// A Backlog has the chunks that wait for one viewer, for some seconds at most. It is not thread-safe.
class Backlog {
 public:
  static constexpr size_t MaxBytes = 3 << 20;

  explicit Backlog(Session& session);

  void Add(const SharedChunk& chunk);
  // Takes the next chunk to send, which may be a preamble, or null when none waits.
  SharedChunk Take();
  // Drops the chunks that wait, counts them, and goes on with the next start point.
  void Drop();
  void CountAsDropped(const Chunk& taken); // the network has refused it
  void BeginWithNewPeer() {                // which has no preamble, and needs a start point
    preamble = nullptr;
    session.keyFrameRequest.Make();
  }
  // A viewer needn't take all tracks; it still starts where the others do.
  void SetTracks(uint32_t mask) { tracks = mask; }

 private:
  using Clock = std::chrono::steady_clock;
  struct Entry {
    SharedChunk chunk;
    Clock::time_point added;
  };
  using Entries = std::vector<Entry>;

  void MakeRoom(Clock::time_point now);
  bool IsFrame(const Chunk& chunk) const { return (chunk.track == 0 || chunk.isMixed) && session.HasVideo(); }
  Entries::iterator FirstFrame();
  void DropFrames(Entries::iterator first); // up to the next key frame

  Session& session;
  const Clock::duration maxAge; // of frames
  Entries entries;              // from `next` on; a deque would allocate as it moves along
  size_t next = 0, bytes = 0;
  int64_t startTime = 0; // late packets from before it are left out
  SharedChunk preamble;  // the last that was taken
  uint32_t tracks = ~0u;
  enum class State { New, Dropping, OnlyAudio, Flowing } state = State::New;
};

class Viewer;

class FanOut {
 public:
  FanOut(Session& session, std::unique_ptr<Packager> packager) : session(session), packager(std::move(packager)) {}

  void Send(const StreamPacket& packet) { Send(packager->Package(packet)); }
  void SendHeld() { Send(packager->TakeHeld()); } // call this every second
  // Returns the time at which a viewer that joins now begins, or one shortly before.
  int64_t StartTime(bool fromCache) const;

  Session& session;

 private:
  friend Viewer;
  void Send(const SharedChunk& chunk);
  void Cache(const SharedChunk& chunk);
  void KeepKeyFrame(); // to be shown if the picture stands still before the next one comes
  bool IsAway() const;
  bool HasStart() const { return !cache.empty() && (standsStill || !cache[0]->isAlone); } // for viewers that join now
  bool CanMove() const { return session.HasVideo() && packager->framesToBegin; }
  // While the picture stands still, the frames in the cache follow the sound. Returns the chunk as it goes with them.
  SharedChunk InStep(const SharedChunk& chunk);
  void MovePicture(int64_t end);
  SharedChunk Moved(const Chunk& frame, int64_t time, size_t copies = 0) const; // see Packager::Move

  const std::unique_ptr<Packager> packager;
  std::vector<Viewer*> viewers;
  std::vector<SharedChunk> cache; // from the last start point on, or only that when it is too much
  size_t cachedBytes = 0;
  int64_t frameTime = 0, soundTime = 0; // of the last frame in the cache, and of the newest sound
  int64_t soundLead = 0;                // the most that the sound was ahead of a frame since the last start point
  bool standsStill = false;             // the picture, while the sound goes on
  int64_t newestTime = TicksPerSecond;
  std::chrono::steady_clock::time_point newestArrival;
  std::chrono::steady_clock::duration latestStep = {}; // between the newest two; after the first one, very long
};

// A viewer must end before its fan-out.
class Viewer {
 public:
  explicit Viewer(FanOut& source) : source(source) {}
  virtual ~Viewer() { Leave(); }
  Viewer(const Viewer&) = delete;
  Viewer& operator=(const Viewer&) = delete;

  // With `fromCache` it begins at the last start point, else at the next. That one is asked for where the cache is
  // empty. A viewer of a source that is away gets its last picture with what comes next: new frames, or only sound.
  void Join(bool fromCache);
  void Leave();

 protected:
  friend FanOut;
  // This must not make any viewer join or leave.
  virtual void Offer(const SharedChunk& chunk) = 0;

  FanOut& source;

 private:
  void OfferCache();

  bool awaitsReturn = false; // of a source that is away
};

} // namespace orva::network
