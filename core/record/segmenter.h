// A Segmenter divides a recording into files. For each packet it decides whether that goes into the current file or the
// one before, waits, or begins a new file. It goes by times and sizes alone and knows no file: its Output has them.
//
// Each video stream changes files at a key frame of its own. Audio and data follow the video that they belong to. Both
// wait here until that has reached their time, because an encoder may give out its frames seconds later, and only a key
// frame shows where a file begins. So the file before stays open until all streams have come to the cut.
#pragma once

#include "core/audio/pcm.h"
#include "core/record/record_times.h"
#include "core/record/waiting_packets.h"

#include <array>
#include <bitset>
#include <optional>

namespace orva {

enum class SegmentPlace { Previous, Current };

class SegmentOutput {
 public:
  // `isFirst`: the packet is the first of its stream in that file.
  virtual bool PutIntoFile(SegmentPlace place, uint32_t index, const WaitingPackets::Entry& entry, bool isFirst) = 0;
  // From now on the current file is the previous one, and a new one begins with a packet of stream `index`, at `time`
  // in the recording. When the result is false there is none, and all stays as it is until the next key frame.
  virtual bool BeginFile(uint32_t index, int64_t time) = 0;
  virtual void EndPrevious() = 0;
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
  // What comes from now on doesn't fit into the current file: a new one begins as soon as one can. What waits must have
  // been put.
  void Continue(const SegmentRules& rules);
  void RequestCut() { isCutRequested = true; }
  void GiveUpFile() { isGivenUp = true; } // the current file takes nothing: the next key frame begins another

  // The packet's times are those in the recording. The result is false when something could not be written.
  bool Assign(uint32_t index, const Packet& packet);
  bool AssignWaiting();                        // at the end
  bool HasFailed() const { return hasFailed; } // there is no file for what comes

 private:
  struct File {
    bool isOpen = false;
    std::bitset<stream_index::Count> hasStream = {}; // set once a stream has brought something for it
    uint64_t bytes = 0;
  };
  struct VideoState {
    int64_t fileStart = 0;       // when its first frame in the current file is shown
    int64_t settled = INT64_MIN; // every later file begins after this time
    int64_t audioTime = 0;       // of the latest audio that belongs to it
    int64_t audioLead = 0;       // so far the audio has come at most this long before the video of its time
    int64_t audioLag = 0;        // and at most this long behind it
  };
  // A Span is when the content of a packet is heard. A compressed packet is heard before its time, by the priming of
  // its encoder.
  struct Span {
    int64_t begin, end;
    int64_t Middle() const { return begin + (end - begin) / 2; }
  };

  bool AssignVideo(uint32_t stream, const Packet& packet);
  void FollowAudio(uint32_t index, const Packet& packet);
  bool ReleaseBefore(uint32_t videoStream, int64_t time);
  bool Release(uint32_t index, bool all);
  bool AssignFollower(uint32_t index, const WaitingPackets::Entry& entry);
  bool AssignAudio(uint32_t index, const Packet& packet);
  bool AssignData(const WaitingPackets::Entry& block);
  bool PutAndCount(SegmentPlace place, uint32_t index, const Packet& packet);
  bool Cut(uint32_t index, int64_t time);

  bool IsCutDue(uint32_t index, int64_t time, uint32_t length) const;
  int64_t DurationsUntil(uint32_t index, int64_t time) const;
  bool IsDue(uint32_t index, const Packet& packet) const;
  bool IsBehind(uint32_t index) const;
  bool MayBegin(uint32_t index, int64_t time) const;
  bool IsPreviousNeeded(int64_t time, uint32_t streamsEnd) const;
  bool AwaitsAudio(int64_t time) const;
  std::optional<uint32_t> VideoOf(uint32_t index) const;
  int64_t StartOfFileFor(uint32_t index) const;
  Span SpanOf(uint32_t index, const Packet& packet) const;
  int64_t Earliness(uint32_t index, const Span& span) const;

  SegmentOutput& output;
  SegmentRules rules;
  File current, previous; // the previous one stays open for the streams that have not come to the cut
  WaitingPackets waiting;
  std::array<VideoState, MaxStreams> video;
  std::array<std::optional<int64_t>, stream_index::Count> starts;    // the DTS of the streams' first packets
  std::array<std::optional<int64_t>, stream_index::Count> audioEnds; // of what has gone into the files
  int64_t cutTime = 0;                                               // where in the recording the current file begins
  int64_t durationsBefore = 0;                                       // how many durations of a file have passed there
  bool hasCut = false, isCutRequested = false, hasNewFormats = false, hasFailed = false, isGivenUp = false;
};

} // namespace orva
