// A Segmenter divides a recording into files, by times and sizes. It knows no file: its Output has them.
//
// Audio and data wait here until the video that they belong to has reached their time, because an encoder may give out
// its frames seconds later, and only a key frame shows where a file begins. From such a cut on, what lies behind it
// waits, too, until every stream has come to it. Then the next file begins, so that only one is open at a time.
#pragma once

#include "core/audio/pcm.h"
#include "core/record/record_times.h"
#include "core/record/waiting_packets.h"

#include <array>
#include <bitset>
#include <optional>

namespace orva {

class SegmentOutput {
 public:
  // `isFirst`: the packet is the first of its stream in the file.
  virtual bool PutIntoFile(uint32_t index, const Packet& packet, bool isFirst) = 0;
  // The file has all of its packets, and another one begins with a packet of stream `index`, at `time` in the
  // recording. When the result is false there is none, and all stays as it is until the next key frame.
  virtual bool BeginFile(uint32_t index, int64_t time) = 0;
  virtual bool CanBeginFile() const = 0; // false: too many are unfinished, and a cut that is due waits

 protected:
  ~SegmentOutput() = default;
};

struct SegmentRules {
  bool isOneFile = false; // which is never cut
  uint64_t mostBytes = 0; // that the container holds; 0 without a limit
  uint64_t bytes = 0;     // at which the host wants a new file; 0: `duration` decides
  int64_t duration = 0;   // of each file; where both are 0, only the host asks for cuts

  struct Video {
    bool isThere = false;
    int64_t framePeriod = 0;
  };
  std::array<Video, MaxStreams> video = {};            // without any, a file begins with a packet of audio
  std::array<PcmFormat, MaxStreams> audioFormats = {}; // not set: there is no such stream
  uint32_t audioCodec = audio::Pcm;
};

class Segmenter {
 public:
  explicit Segmenter(SegmentOutput& output) : output(output) {}

  void Start(const SegmentRules& rules); // The first file begins at time 0.
  // What comes from now on doesn't fit into the file: a new one begins with the next key frame. What waits must have
  // been put.
  void Continue(const SegmentRules& rules);
  void RequestCut() { isCutRequested = true; }
  void GiveUpFile() { isGivenUp = true; } // the file takes nothing: the next key frame begins another

  // The packet's times are those in the recording. The result is false when something could not be written.
  bool Assign(uint32_t index, const Packet& packet);
  bool AssignWaiting();                        // at the end
  bool HasFailed() const { return hasFailed; } // there is no file for what comes

 private:
  using Streams = std::bitset<stream_index::Count>;
  // Each video stream changes files at a key frame of its own, and its audio and data follow it.
  struct Cut {
    uint32_t index; // of the stream whose packet has caused it
    int64_t time;
    std::array<int64_t, MaxStreams> starts; // of the video streams
    Streams hasCome = {};
    bool isRequested = false; // by the host
  };
  struct VideoState {
    int64_t fileStart = INT64_MIN; // when its first frame in the file is shown
    int64_t settled = INT64_MIN;   // every later file begins after this time
    int64_t audioTime = 0;         // of the latest audio that belongs to it
    int64_t audioLead = 0;         // so far the audio has come at most this long before the video of its time
  };
  // A Span is when the content of a packet is heard. A compressed packet is heard before its time, by the priming of
  // its encoder.
  struct Span {
    int64_t begin, end;
    int64_t Middle() const { return begin + (end - begin) / 2; }
  };

  void AssignVideo(uint32_t stream, const Packet& packet);
  void NoteArrival(uint32_t index, int64_t time);
  void FollowAudio(uint32_t index, const Packet& packet);
  void Settle(uint32_t videoStream, int64_t time);
  void ReleaseAll();
  void Release(uint32_t index, bool all);
  void PutFirst(uint32_t index, size_t length);
  void Put(uint32_t index, const Packet& packet);

  void OpenCut(uint32_t index, int64_t time);
  void BeginFile();
  void AssignVideoAgain();
  bool IsFileClosed() const { return hasNewFormats || isGivenUp || hasFailed; } // nothing that comes goes there
  bool IsCutDue(uint32_t index, int64_t time, uint32_t length) const;
  bool IsCutComplete() const;
  bool IsAwaited(uint32_t index) const;
  int64_t DurationsUntil(uint32_t index, int64_t time) const;
  bool IsDue(uint32_t index, const Packet& packet) const;
  std::optional<uint32_t> VideoOf(uint32_t index) const;
  std::optional<int64_t> CutFor(uint32_t index) const;
  size_t LengthBefore(uint32_t index, const Packet& packet, int64_t time) const;
  Span SpanOf(uint32_t index, const Packet& packet) const;
  int64_t TimestampSlack(uint32_t index, const Span& span) const;

  SegmentOutput& output;
  SegmentRules rules;
  WaitingPackets waiting;
  std::array<VideoState, MaxStreams> video;
  std::array<std::optional<int64_t>, stream_index::Count> starts; // the PTS of the streams' first packets
  struct Arrival {
    int64_t active, time; // when it came, in active time, and its own
  };
  std::array<Arrival, stream_index::Count> arrivals = {}; // of the latest packets
  int64_t activeTime = 0;                                 // that has passed without the stalls of all streams
  int64_t latestArrival = 0;                              // on the media clock
  std::array<std::optional<int64_t>, stream_index::Count> audioEnds; // of what has gone into the files
  std::optional<Cut> cut;                                            // for which some streams are still awaited
  Streams inFile;                                                    // those that have brought something for it
  Streams lost;                                                      // those of which something could not be written
  uint64_t fileBytes = 0;
  int64_t durationsBefore = 0;    // how many durations of a file have passed where this one began
  int64_t refusedCut = INT64_MIN; // the time at which no file could begin
  bool isCutRequested = false, hasNewFormats = false, hasFailed = false, isGivenUp = false;
  bool hasLoggedLateAudio = false;
};

} // namespace orva
