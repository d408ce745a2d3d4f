// A Demuxer reads a file or a network stream through libavformat. Only one thread at a time may use it.
#pragma once

#include "engine/source/field_pairs.h"
#include "engine/source/packet_form.h"
#include "engine/source/presentation_times.h"
#include "engine/source/time_faults.h"

#include <functional>
#include <map>
#include <optional>
#include <utility>

struct AVFormatContext;
struct AVIndexEntry;
struct AVIOContext;

namespace orva::source {

int64_t ToTicks(int64_t count, AVRational base); // NoTime stays NoTime

// Calls that return an int return 0 or an error of libav: AVERROR_EOF at the end, AVERROR_EXIT when interrupted.
class Demuxer {
 public:
  using Options = std::map<std::string, std::string>;
  struct Request {
    std::string url;              // "file:" and a path for a file; with `io`, only a hint at the format
    AVIOContext* io = nullptr;    // read in place of the URL; stays the caller's and must outlive the demuxer
    const char* format = nullptr; // libav's name of the demuxer; null: found by probing
    // The protocols that may be used, with commas between. It also holds for whatever a playlist or an SDP refers to.
    std::string protocols = "file,crypto"; // the latter only decrypts
    Options options = {};                  // of libavformat, its demuxer and its protocol
    Options nestedOptions = {};            // for the URLs that the container refers to, such as a playlist's segments
    std::function<bool(std::string& url)> mayOpen = nullptr; // asked for each of those, and may replace it; null: all
    std::function<bool()> isInterrupted = nullptr;           // polled while a call waits
    // Derives missing PTS after Analyze: see PresentationTimes. Such video comes some frames late.
    bool derivesTimes = false;
    TimeFaults faults = {}; // Read corrects them. To do so, it derives the times that lack order, too.
    int64_t start = NoTime; // about when it begins, where a counter may have wrapped before
    // The fragments of an MP4 file begin here, and no edit list hides what lies in them. libavformat would mark packets
    // as hidden whose DTS don't rise.
    uint64_t fragmentsFrom = UINT64_MAX;
    bool lacksMedia = false; // `io` gives zeros for the bytes of the packets: only their times and sizes count
  };

  Demuxer() = default;
  Demuxer(const Demuxer&) = delete;
  Demuxer& operator=(const Demuxer&) = delete;
  ~Demuxer() { Close(); }

  // Reads the container's header only. Some containers reveal streams and formats later, in Analyze or Read.
  int Open(Request request);
  int Analyze(); // reads ahead until the formats are known; Read still returns those packets
  // Reads further for tracks that begin late, which have no format until then. Use it in place of Analyze.
  int AnalyzePatiently();
  // While libav finds out what a stream without a known type is, such as private data, it holds back all the others,
  // for up to 5 MB. A live stream needs them sooner.
  void HoldLittleBack();
  // Gives the format of a stream that begins so late that the analysis has found only its id. Call this after the
  // analysis.
  void Describe(const StreamInfo& late);
  void Close();

  // The streams have the indexes that packets carry. Read may add and change entries.
  const std::vector<StreamInfo>& Streams() const { return infos; }
  double FrameRateOf(int videoStream) const; // as the file states it; see FramePace
  void SetWanted(int stream, bool isWanted); // all are at first; the packets of the others are skipped

  // Times are the container's own, and go on counting where its counter wraps. Every packet has a DTS.
  int Read(SourcePacket& packet);
  // Returns whether Read has skipped a packet that was nothing but zeros, since the last call.
  bool TakeHole() { return std::exchange(hasHole, false); }
  static constexpr int64_t LatestTime = INT64_MAX;
  // To the stream's last key frame at or before this time, or to a place in the file that is near it.
  int Seek(int stream, int64_t time, std::optional<uint64_t> position = std::nullopt);

  bool IsHidden(const AVIndexEntry& entry) const; // by an edit list
  bool HasFragments() const { return request.fragmentsFrom != UINT64_MAX; }

  AVFormatContext& Context() const { return *context; } // of an open demuxer, for all that is not wrapped here
  const AVIOContext* Io() const;                        // what it reads; null while it has none

 private:
  struct Track {
    PacketForm form;
    AVCodecID codec;
    int64_t lastCount = NoTime;              // unwrapped, in the stream's time base
    int64_t nextDts = NoTime;                // for packets that come without one
    std::optional<int64_t> countedTwice = 0; // see CorrectCount; not known right after a seek
    std::optional<int64_t> uncertain = {};   // so much of it comes with wrong times: see Seek
    std::unique_ptr<PresentationTimes> derived = nullptr;
    std::unique_ptr<FieldPairs> fields = nullptr;
  };
  static int OpenNested(AVFormatContext* parent, AVIOContext** io, const char* url, int flags, AVDictionary** options);
  void Describe(int stream);
  void AddNewStreams();
  void UpdateStreams();
  int ReadNext(SourcePacket& packet);
  int ReadInOrder(SourcePacket& packet);
  bool DerivesTimes(int stream) const;
  void CorrectCount(AVPacket& packet);
  void ConvertTimes(AVPacket& packet);

  Request request;
  AVFormatContext* context = nullptr;
  decltype(&OpenNested) openUrl = nullptr; // libavformat's own
  std::vector<Track> tracks;
  std::vector<StreamInfo> infos;
  bool hasHole = false;
};

} // namespace orva::source
