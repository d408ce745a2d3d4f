#include "engine/network/ts/ts_packager.h"

#include "companions/log.h"
#include "engine/network/stream_muxer.h"

#include <set>

namespace orva::network {
namespace {

// Below lie the identifiers of MPEG's and DVB's own tables, above those of ATSC's.
constexpr uint32_t LowestPid = 32, HighestPid = 8186;

class PidPool {
 public:
  int Take(uint32_t wanted, uint32_t standard) {
    uint32_t pid = wanted >= LowestPid && wanted <= HighestPid ? wanted : standard;
    while (!taken.insert(pid).second) pid = pid == HighestPid ? LowestPid : pid + 1;
    if (pid != wanted) CompanionLog("[NETWORK] PID %u is reserved or taken; %u is used in its place", wanted, pid);
    return int(pid);
  }

 private:
  std::set<uint32_t> taken;
};

// The time of a frame has 33 bits in three parts, with a mark after each.
uint64_t MoveFrameTime(uint64_t field, uint64_t by) {
  constexpr uint64_t Low = 0x7FFF, Middle = Low << 15, High = 7ull << 30;
  const uint64_t time = (field >> 3 & High) + (field >> 2 & Middle) + (field >> 1 & Low) + by;
  return (field & ~(High << 3 | Middle << 2 | Low << 1)) | (time & High) << 3 | (time & Middle) << 2 |
         (time & Low) << 1;
}

class TsPackager : public Packager {
 public:
  bool Open(const Session& session, const TransportStreamPids& wanted) {
    constexpr TransportStreamPids Standard;
    PidPool pool;
    const int programMap = pool.Take(wanted.programMap, Standard.programMap);
    std::vector<int> pids;
    uint32_t audioTracks = 0;
    for (const Track& track : session.tracks)
      pids.push_back(track.isVideo ? pool.Take(wanted.video, Standard.video)
                                   : pool.Take(wanted.audio + audioTracks++, Standard.audio));
    // The clock runs 0.1 s behind the packets, and audio is not collected into larger ones.
    framesToBegin = MostToBegin;
    const std::string options =
        "max_delay=100000:pes_payload_size=0:pcr_period=20:mpegts_pmt_start_pid=" + std::to_string(programMap);
    muxer = StreamMuxer::Open({"mpegts", options, pids}, session.tracks,
                              [this](std::string_view piece) { bytes += piece; });
    return muxer != nullptr;
  }

  SharedChunk Package(const StreamPacket& packet) override {
    if (packet.isStartPoint) muxer->SetOption("mpegts_flags", "+resend_headers");
    bytes.clear();
    muxer->Write(packet);
    return MakeChunk(packet, bytes);
  }

  void Move(Chunk& frame, int64_t time, size_t copies) const override {
    std::string& stream = frame.bytes;
    const auto by = uint64_t(av_rescale(time - frame.time, 90000, TicksPerSecond));
    const auto change = [&](size_t at, size_t size, auto to) {
      BigEndian(to(ReadBigEndian<uint64_t>(std::string_view(stream).substr(at, size))), size).copy(&stream[at], size);
    };
    const auto moveTime = [&](uint64_t field) { return MoveFrameTime(field, by); };
    size_t packets = 0; // of the frame, which follows the tables
    for (size_t at = 0; at < stream.size(); at += TransportPacketBytes) {
      const bool hasFields = stream[at + 3] & 0x20;
      const size_t content = at + 4 + (hasFields ? 1 + uint8_t(stream[at + 4]) : 0);
      const bool isFirst = !packets && stream.compare(content, 3, "\0\0\1", 3) == 0;
      if (isFirst) packets = (stream.size() - at) / TransportPacketBytes;
      if (packets)
        change(at + 3, 1, [&](uint64_t flags) { return (flags & 0xF0) | ((flags - packets * copies) & 0x0F); });
      if (hasFields && stream[at + 4] && stream[at + 5] & 0x10) // the clock
        change(at + 6, 6, [&](uint64_t clock) { return clock + (by << 15); });
      if (isFirst && stream[content + 7] & 0x80) change(content + 9, 5, moveTime);
      if (isFirst && stream[content + 7] & 0x40) change(content + 14, 5, moveTime);
    }
  }

 private:
  std::string bytes;
  std::unique_ptr<StreamMuxer> muxer;
};

class TsRtpPackager : public RtpPackager {
 public:
  explicit TsRtpPackager(std::unique_ptr<Packager> packager) : packager(std::move(packager)) {
    sources.emplace_back(/*medium=*/0, TsPayloadType, /*clock=*/90000);
  }

 private:
  void Packetize(const StreamPacket& packet, std::string& out) override {
    const SharedChunk chunk = packager->Package(packet);
    time = std::max(time, packet.dts);
    for (size_t at = 0; chunk && at < chunk->bytes.size(); at += TsDatagramBytes)
      sources[0].AppendPacket(out, time, /*marker=*/false, "",
                              std::string_view(chunk->bytes).substr(at, TsDatagramBytes));
  }

  const std::unique_ptr<Packager> packager;
  int64_t time = 0; // of sending, which never goes back
};

} // namespace

std::unique_ptr<Packager> CreateTsPackager(const Session& session, const TransportStreamPids& pids) {
  auto packager = std::make_unique<TsPackager>();
  return packager->Open(session, pids) ? std::move(packager) : nullptr;
}

std::unique_ptr<RtpPackager> CreateTsRtpPackager(const Session& session, const TransportStreamPids& pids) {
  auto packager = CreateTsPackager(session, pids);
  return packager ? std::make_unique<TsRtpPackager>(std::move(packager)) : nullptr;
}

} // namespace orva::network
