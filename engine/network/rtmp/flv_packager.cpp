#include "engine/network/rtmp/flv_packager.h"

#include "engine/network/stream_muxer.h"
#include "engine/ticks.h"

#include <algorithm>
#include <utility>

namespace orva::network {
namespace {

constexpr size_t FileHeaderBytes = 13, TagHeaderBytes = 11, TagTrailerBytes = 4;
constexpr uint8_t VideoTag = 9;
constexpr int64_t LongestWait = TicksPerSecond; // for sound; players show nothing until all has come that is announced

// The muxer's times end after 24 days, at 31 bits. Players expect them to wrap at 32.
void SetTimes(std::string& tags, int64_t time) {
  const auto milliseconds = uint32_t((time + TicksPerMillisecond / 2) / TicksPerMillisecond);
  std::string field;
  AppendBigEndian(field, milliseconds << 8 | milliseconds >> 24, 4);
  for (std::string_view rest = tags; !rest.empty(); NextFlvTag(rest))
    field.copy(&tags[tags.size() - rest.size() + 4], 4);
}

class FlvPackager : public Packager {
 public:
  explicit FlvPackager(Session& session) : session(session) { framesToBegin = MostToBegin; }

  bool Open(int64_t time) {
    muxer.reset();
    lead = 0;
    written.clear();
    parameterSets = session.tracks[0].parameterSets;
    muxer = StreamMuxer::Open({"flv", "flvflags=no_duration_filesize+no_sequence_end"},
                              std::span(session.tracks).first(announced),
                              [this](std::string_view piece) { written += piece; });
    if (!muxer) return false;
    std::string_view rest = std::string_view(written).substr(FileHeaderBytes);
    if (time) NextFlvTag(rest); // players take metadata that has a time for a track of subtitles
    std::string tags(rest);
    SetTimes(tags, time);
    const auto fileHeader = std::make_shared<const Chunk>(Chunk{written.substr(0, FileHeaderBytes)});
    preamble = std::make_shared<const Chunk>(Chunk{.bytes = std::move(tags), .preamble = fileHeader});
    return true;
  }

  SharedChunk Package(const StreamPacket& packet) override {
    const bool isOther = packet.isStartPoint && parameterSets != session.tracks[0].parameterSets;
    if (isOther) held.clear();
    if (isOther || packet.track >= announced) Announce(std::max<size_t>(announced, packet.track + 1), packet.dts);
    if (!muxer) return nullptr;
    StreamPacket raw = packet;
    if (session.tracks[packet.track].Is(AV_CODEC_ID_AAC)) raw.data = StripAdtsHeader(packet.data);
    // The muxer refuses packets that are earlier than its first one, as the audio of the first frame may be. So all are
    // delayed; the times that it writes are replaced anyway.
    raw.dts += lead;
    raw.pts += lead;
    lead = TicksPerSecond;
    written.clear();
    if (!muxer->Write(raw)) written.clear();
    int64_t& time = times[packet.track];
    SetTimes(written, time = std::max(time, packet.dts));
    if (hasBegun) return MakeChunk(packet, written, preamble);
    // What comes until it is known whether there is sound goes out in one piece.
    if (held.empty()) {
      first = {.track = packet.track, .dts = packet.dts, .isStartPoint = packet.isStartPoint};
      heldSince = NowInTicks();
    }
    held += written;
    return packet.track + 1 == announced ? Begin() : TakeHeld();
  }

  SharedChunk TakeHeld() override {
    if (held.empty() || NowInTicks() - heldSince < LongestWait) return nullptr;
    Announce(first.track + 1, first.dts);
    return Begin();
  }

  void Move(Chunk& frame, int64_t time, size_t /*copies*/) const override {
    const std::string tags = std::exchange(frame.bytes, {});
    for (std::string_view rest = tags; !rest.empty();) {
      const std::string_view tag = rest;
      if (NextFlvTag(rest).type == VideoTag) frame.bytes += tag.substr(0, tag.size() - rest.size());
    }
    SetTimes(frame.bytes, time);
  }

 private:
  // Sound that begins later is announced with its first packet.
  void Announce(size_t tracks, int64_t time) {
    // Who joins begins at the last key frame, and is to hear the sound.
    if (hasBegun && tracks > announced) session.keyFrameRequest.Make();
    announced = tracks;
    Open(hasBegun ? time : 0);
  }

  SharedChunk Begin() {
    hasBegun = true;
    return MakeChunk(first, std::exchange(held, {}), preamble);
  }

  Session& session;
  std::vector<uint8_t> parameterSets; // in the preamble
  std::string written;
  std::unique_ptr<StreamMuxer> muxer;
  SharedChunk preamble;
  int64_t times[2] = {}; // of each track's last tag
  int64_t lead = 0;      // of the muxer's times over ours
  size_t announced = session.tracks.size();
  bool hasBegun = false;
  std::string held;   // the tags until then
  StreamPacket first; // of these
  int64_t heldSince = 0;
};

} // namespace

FlvTag NextFlvTag(std::string_view& rest) {
  const uint32_t time = ReadBigEndian(rest.substr(4, 4));
  const FlvTag tag{uint8_t(rest[0]), time >> 8 | time << 24,
                   rest.substr(TagHeaderBytes, ReadBigEndian(rest.substr(1, 3)))};
  rest.remove_prefix(std::min(TagHeaderBytes + tag.body.size() + TagTrailerBytes, rest.size()));
  return tag;
}

std::unique_ptr<Packager> CreateFlvPackager(Session& session) {
  auto packager = std::make_unique<FlvPackager>(session);
  return packager->Open(/*time=*/0) ? std::move(packager) : nullptr;
}

} // namespace orva::network
