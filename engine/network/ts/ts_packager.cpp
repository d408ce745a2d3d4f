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
