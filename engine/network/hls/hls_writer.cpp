#include "engine/network/hls/hls_writer.h"

#include "companions/log.h"
#include "engine/containers/interleaver.h"
#include "engine/network/hls/sliding_playlist.h"
#include "engine/network/ts/ts_packager.h"
#include "platform/output_file.h"

#include <algorithm>
#include <utility>

namespace orva::network {
namespace {

constexpr uint32_t DefaultSegmentMs = 1000, DefaultPlaylistSegments = 3;
// The stamps of key frames jitter, so one that is due for a new segment may be a little early.
constexpr int64_t Tolerance = 50 * TicksPerMillisecond;
constexpr int64_t LongestStep = 2 * TicksPerSecond;     // of a source that is there
constexpr int64_t LongestWaitForFirst = TicksPerSecond; // of a track that may never bring anything

uint32_t SlotOf(const Session& session, uint32_t track) {
  return session.HasVideo() && !track ? 0 : containers::FirstAudioTrack + track - session.HasVideo();
}

containers::Tracks SlotsFor(const Session& session) {
  containers::Tracks slots;
  for (uint32_t track = 0; track < session.tracks.size(); ++track) slots[SlotOf(session, track)].emplace();
  return slots;
}

// A segment has the audio of its frames: an encoder may give out frames long after their audio, and the host may feed
// either late.
class SegmentWriter {
 public:
  SegmentWriter(Session& session, const SenderSettings& settings, const std::filesystem::path& directory,
                std::string stem)
      : session(session),
        settings(settings),
        segmentMs(settings.segmentMs ? settings.segmentMs : DefaultSegmentMs),
        framePeriod(session.HasVideo() ? int64_t(TicksPerSecond / session.tracks[0].frameRate) : 0),
        interleaver(SlotsFor(session), LongestWaitForFirst, /*leastWait=*/0, /*adaptsWait=*/true),
        packager(CreateTsPackager(session, settings.pids)),
        playlist(directory, std::move(stem),
                 settings.playlistSegments ? settings.playlistSegments : DefaultPlaylistSegments, segmentMs) {}

  ~SegmentWriter() {
    WriteDue(/*all=*/true);
    if (file.IsOpen()) EndSegment(std::max(lastTime + lastStep, newestTime));
    playlist.Finish();
  }

  bool Begin() { return packager && playlist.Begin(settings.key); }
  bool IsFailing() const { return isFailing; }

  void Add(const StreamPacket& packet) {
    interleaver.Add({SlotOf(session, packet.track), packet.isStartPoint, packet.dts, packet.pts, 0, packet.data});
    WriteDue(/*all=*/false);
  }

 private:
  void WriteDue(bool all) {
    while (const containers::TrackPacket* due = interleaver.Next(all)) {
      const uint32_t slot = due->track, track = slot ? slot - containers::FirstAudioTrack + session.HasVideo() : 0;
      hasBegun |= due->isKeyFrame;
      EndBeforeGap(due->dts);
      const bool isDueWithoutVideo = track && IsDueWithoutVideo(due->dts);
      if (isDueWithoutVideo) session.keyFrameRequest.Make(); // who joins from now on lacks the last one
      if (hasBegun) WritePacket({track, due->data, due->pts, due->dts, due->isKeyFrame || isDueWithoutVideo});
      interleaver.Pop(slot);
    }
  }

  void WritePacket(const StreamPacket& packet) {
    const SharedChunk chunk = packager->Package(packet);
    if (!chunk) return;
    if (chunk->isStartPoint) {
      if (file.IsOpen() && chunk->time - startTime + Tolerance >= segmentMs * TicksPerMillisecond)
        EndSegment(chunk->time);
      if (!file.IsOpen()) BeginSegment(chunk->time);
    }
    if (file.IsOpen() && !Write(AsBytes(chunk->bytes))) Abandon();
    Traffic& traffic = session.TrafficOf(chunk->track);
    if (!file.IsOpen()) return void(++traffic.droppedPackets);
    traffic.sentBytes += chunk->bytes.size();
    if (chunk->track != 0) return;
    lastStep = chunk->isStartPoint ? std::min(lastStep, chunk->time - lastTime) : chunk->time - lastTime;
    lastTime = chunk->time;
  }

  bool IsGap(int64_t step) const { return step > std::max(LongestStep, 3 * framePeriod); }

  // The source may be away for hours. Players look at the list again only after the length of its longest segment, so
  // none may have such a gap.
  void EndBeforeGap(int64_t time) {
    const int64_t newest = std::exchange(newestTime, std::max(newestTime, time));
    if (!file.IsOpen() || !IsGap(time - newest)) return;
    EndSegment(newest + framePeriod);
    playlist.MarkGap();
    session.keyFrameRequest.Make();
  }

  // While only the video is away, there is no key frame to begin a segment. Its audio does, so that the list goes on.
  bool IsDueWithoutVideo(int64_t time) const {
    return file.IsOpen() && IsGap(time - lastTime) && time - startTime >= segmentMs * TicksPerMillisecond;
  }

  bool Write(Bytes bytes) {
    if (cipher) {
      encrypted.clear();
      bytes.empty() ? cipher->Finish(encrypted) : cipher->Encrypt(bytes, encrypted);
      bytes = encrypted;
    }
    const bool isWritten = file.Write(size, bytes);
    size += bytes.size();
    return isWritten;
  }

  void BeginSegment(int64_t time) {
    startTime = time;
    size = 0;
    cipher = playlist.BeginCipher();
    if (!file.Open(playlist.NextSegment()) || !file.Empty()) Abandon();
  }

  void EndSegment(int64_t time) {
    constexpr Bytes End;
    if (!Write(End) || !file.Close()) return Abandon();
    isFailing =
        !playlist.List(std::max<int64_t>((time - startTime + TicksPerMillisecond / 2) / TicksPerMillisecond, 1));
  }

  // The disk is full, or the directory has gone. The next start point tries again.
  void Abandon() {
    if (!isFailing)
      CompanionLog("[NETWORK] HLS: can't write %s: %s", playlist.NextSegment().c_str(), file.ErrorText().c_str());
    isFailing = true;
    file.Close();
    std::error_code ignored;
    remove(playlist.NextSegment(), ignored);
    playlist.MarkGap();
  }

  Session& session;
  const SenderSettings& settings;
  const int64_t segmentMs, framePeriod;
  containers::Interleaver interleaver;
  bool hasBegun = false;
  const std::unique_ptr<Packager> packager;
  SlidingPlaylist playlist;
  platform::OutputFile file;
  containers::SegmentCipher* cipher = nullptr;
  std::vector<uint8_t> encrypted;
  uint64_t size = 0;                                 // of the file
  int64_t newestTime = 0;                            // of all packets
  int64_t startTime = 0, lastTime = 0, lastStep = 0; // the last two of the first track
  bool isFailing = false;
};

// The disk is written on the loop, which has nothing else to do.
class HlsWriter : public Sender {
 public:
  explicit HlsWriter(const SenderContext& context) : context(context) {}

  void Send(size_t sessionIndex, const StreamPacket& packet) override {
    writers[sessionIndex].Add(packet);
    context.isFailing = std::ranges::any_of(writers, &SegmentWriter::IsFailing);
  }

 private:
  bool Open() override {
    std::error_code ignored;
    const SenderSettings& settings = context.settings;
    const auto directory = std::filesystem::absolute(settings.location.empty() ? "." : settings.location, ignored);
    for (Session& session : context.sessions)
      if (!writers.emplace_back(session, settings, directory, StemOf(session)).Begin()) return false;
    return true;
  }

  std::string StemOf(const Session& session) const {
    std::string stem = context.settings.baseName.empty() ? "index" : context.settings.baseName;
    if (stem.ends_with(".m3u8")) stem.resize(stem.rfind('.'));
    if (context.settings.sessionCount > 1) stem += "_" + session.name;
    std::ranges::replace(stem, '/', '_');
    return stem;
  }

  const SenderContext context;
  std::deque<SegmentWriter> writers; // by index of the session
};

} // namespace

std::unique_ptr<Sender> CreateHlsWriter(const SenderContext& context) { return std::make_unique<HlsWriter>(context); }

} // namespace orva::network
