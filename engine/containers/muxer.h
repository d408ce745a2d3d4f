// A Muxer is one run of a libavformat muxer over a fixed set of tracks. Its calls return libav's codes, which are
// negative for an error.
#pragma once

#include "engine/containers/byte_sink.h"
#include "engine/containers/container.h"
#include "engine/containers/fragment_index.h"
#include "engine/containers/growing_files.h"
#include "engine/containers/sample_notes.h"
#include "engine/libav.h"
#include "engine/libav_frame.h"

struct AVFormatContext;
struct AVStream;

namespace orva::containers {

// A transport stream starts its clock this much before the first packet, so times down to minus this can be written.
inline constexpr int64_t TransportLead = 7 * TicksPerSecond / 10;

class Muxer {
 public:
  // With EachPacket a killed host leaves behind all that was muxed, and a full disk shows at once.
  enum class Flushing { EachPacket, FullBuffers };
  // Those who read the file meanwhile learn of its packets through `growing`, which may be null.
  Muxer(const ContainerFormat& format, ByteSink& output, Flushing flushing = Flushing::EachPacket,
        GrowingFile* growing = nullptr);

  // Writes the header for the tracks that `chosen` names, in that order. `run` counts the muxers that wrote to the same
  // transport stream before.
  int Begin(const Tracks& tracks, std::span<const uint32_t> chosen, const FileTags& tags, uint32_t run = 0);
  bool Has(uint32_t track) const { return lanes[track].stream; }
  int Add(const TrackPacket& packet);                // each track in the order of time
  size_t HeaderBytes() const { return headerBytes; } // where the header comes first
  const std::optional<FragmentIndex>& Fragments() const { return fragments; }
  int Cut(); // what follows in a transport stream can be read without what came before
  int Finish(const FileTags& tags);
  // The video has brought other parameter sets than those in the header.
  bool HasChangedParameterSets() const { return hasChangedParameterSets; }
  uint64_t IndexStart() const { return indexStart; } // in the file, where the index comes last

 private:
  struct Lane {
    AVStream* stream = nullptr;
    uint32_t codec = 0;
    bool countsFrames = false;               // the container knows no times: the place of a frame says when it is shown
    int64_t nextTime = 0;                    // in the stream's units: no packet may lie before it
    std::optional<int64_t> beyondUnit = {};  // by which the first packet lies between two units
    std::vector<uint8_t> parameterSets = {}; // that the header promises; empty where it doesn't
    bool holdsBackHeader = false;
    std::optional<std::pair<TrackPacket, std::vector<uint8_t>>> waiting = {};
  };
  struct ContextFree {
    void operator()(AVFormatContext* context) const;
  };

  AVStream& AddStream();
  void AddTrack(uint32_t slot, const Track& track);
  void AddThumbnailStreams();
  void SetTags(const FileTags& tags);
  void SetPictureTags(AVStream& stream, const PictureTags& tags);
  Bytes InLayoutOfFile(const Lane& lane, Bytes data);
  void MarkPriming(const AVStream& stream);
  int Write(const TrackPacket& packet);
  int WriteAllWaiting();
  int WriteWaiting(Lane& lane);
  int EndFragmentIfDue(const TrackPacket& next);
  int EndFragment();
  void KeepClock(const TrackPacket& latest);
  int WriteHeaderIfDue();
  void MeasureHeader();
  int AddThumbnail(const std::string& image);
  void PadShortTransportStream();
  void Note(const TrackPacket& packet, int64_t dts, int64_t pts, int64_t duration);
  void ReportStored();
  int PassToLibav(const AVStream& stream, Bytes data, bool isKeyFrame, int64_t dts, int64_t pts, int64_t duration);

  const ContainerFormat format;
  const FileStructure* structure = format.structure; // from Begin on, the one for these tracks
  ByteSink& output;
  const Flushing flushing;
  GrowingFile* const growing;
  std::vector<GrowingFile::Packet> unstored; // not reported to it yet
  std::unique_ptr<AVFormatContext, ContextFree> context;
  const PacketPointer avPacket = Own(av_packet_alloc());
  std::array<Lane, TrackSlots> lanes;
  bool lacksHeader = false;
  size_t headerBytes = 0;
  int64_t fragmentStart = 0;
  uint32_t clockHeader = 0;         // of the latest packet that may have the clock of a transport stream; 0: none yet
  int64_t clockTime = 0;            // when it was sent
  int64_t earliestTime = INT64_MIN; // for the next packet of any track, where all tracks have one order and one unit
  AVStream *jpegThumbnail = nullptr, *pngThumbnail = nullptr;
  std::optional<NoteWriter> notes;        // where the index comes last
  std::optional<FragmentIndex> fragments; // where there are some, and their index can be written at the end
  FrameScaler scaler;
  std::vector<uint8_t> planarFrame, foundSets;
  bool hasChangedParameterSets = false;
  uint64_t indexStart = 0;
};

// Returns the reason why this container can't hold these tracks together, or nothing if it can. It writes no file.
std::string WhyNotHeld(const ContainerFormat& format, Tracks tracks);

} // namespace orva::containers
