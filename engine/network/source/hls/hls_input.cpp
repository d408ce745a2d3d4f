/*
 * Presents the renditions of an HLS stream as one input. Open follows master playlists down to the
 * renditions, starts a thread for each, and waits until the shared PacketBuffer knows their
 * tracks. Read then takes packets from that buffer and numbers their tracks through Register,
 * which keeps `sources` and `streams` in step. SetWanted and SetEstablished only leave a note that
 * the next Read acts on; these flags have no lock, so all three belong to one thread.
 */
#include "engine/network/source/hls/hls_input.h"

#include "companions/log.h"
#include "companions/redact.h"
#include "engine/network/source/hls/rendition.h"

#include <algorithm>
#include <set>
#include <utility>

namespace orva::source {
namespace {

using namespace hls;

constexpr size_t MostRenditions = 64; // each takes a thread and connections of the host's
constexpr int MostMasters = 4;

bool IsLocal(const LoadedPlaylist& playlist) { return playlist.url.starts_with("file:"); }

// The text stays empty when there is none to be had.
void Load(LoadedPlaylist& playlist, const std::string& url, const std::function<bool()>& isCanceled) {
  http_client::Download download(playlist.session, isCanceled);
  // IsLocal still sees the URL from before this download, which is that of the master where a
  // rendition is loaded. So a playlist from the network can't lead to a local file. The URL is
  // replaced only afterwards.
  playlist.text =
      download.ReadAll({.url = url, .isText = true, .mayBeLocal = IsLocal(playlist)}, MostPlaylistBytes).value_or("");
  playlist.url = download.Url();
}

std::vector<RenditionInfo> ReadRenditions(const LoadedPlaylist& master) {
  // One more than the limit is asked for, so that a surplus shows and can be logged.
  std::vector<RenditionInfo> infos = ReadMaster(master.text, master.url, MostRenditions + 1);
  std::erase_if(infos, [&](const RenditionInfo& info) {
    return info.url.empty() || (info.url.starts_with("file:") && !IsLocal(master));
  });
  if (infos.size() <= MostRenditions) return infos;
  CompanionLog("NetworkSource( %s ) ONLY THE FIRST %zu RENDITIONS ARE LOADED", RedactUrls(master.url).c_str(),
               MostRenditions);
  infos.resize(MostRenditions);
  return infos;
}

// Leaves the playlist of the first rendition in `playlist`. Where a master playlist names another one, that counts.
std::vector<RenditionInfo> FindRenditions(LoadedPlaylist& playlist, const std::function<bool()>& isCanceled) {
  // A playlist that is no master counts as the only rendition of itself.
  std::vector<RenditionInfo> infos = {{playlist.url}};
  // The limit ends a chain of masters that name each other.
  for (int masters = 0; IsMaster(playlist.text) && masters < MostMasters; ++masters) {
    infos = ReadRenditions(playlist);
    // The text is cleared first, so that it is never left over from the master when there is no
    // rendition to load. A text that isn't empty therefore means that there is at least one
    // rendition.
    playlist.text.clear();
    if (!infos.empty()) Load(playlist, infos[0].url, isCanceled);
  }
  return infos;
}

class HlsInput : public NetworkInput {
 public:
  HlsInput(const InputRequest& request, LoadedPlaylist playlist) : request(request), playlist(std::move(playlist)) {}
  ~HlsInput() override {
    // Closing the buffer wakes the threads that wait in it. Joining them first could take forever.
    // There is no buffer if Open wasn't called.
    if (buffer) buffer->Close();
    platform::JoinAll(threads);
  }

  ConnectResult Open() override {
    // This is copied before FindRenditions overwrites `playlist`. A later search starts again from
    // the URL of the request, not from where redirects led this time.
    const LoadedPlaylist origin = {"", IsLocal(playlist) ? playlist.url : request.url, playlist.session};
    infos = FindRenditions(playlist, request.isClosed);
    buffer = std::make_shared<PacketBuffer>(infos.size());
    std::vector<std::shared_ptr<Rendition>> renditions;
    for (size_t index = 0; index < infos.size(); ++index) {
      // The callback holds copies and a share of the buffer, and FindAgain is static, so it
      // touches no member of this object.
      const auto findUrl = [index, origin, buffer = buffer] { return FindAgain(origin, index, *buffer); };
      renditions.push_back(std::make_shared<Rendition>(buffer, index, infos[index].url, findUrl, playlist.session,
                                                       request.memory, MostStreamBytes / infos.size()));
    }
    // FindRenditions has loaded the first rendition's playlist already, so it is passed on before
    // the thread starts. renditions[0] exists, because the text is empty when there are no
    // renditions.
    if (!playlist.text.empty()) renditions[0]->UsePlaylist(std::move(playlist.text), playlist.url);
    for (const auto& rendition : renditions) threads.push_back(rendition->Start());
    buffer->AwaitTracks(request.isClosed);
    // Indexes follow the order of renditions and then of tracks: with two tracks in the first and
    // one in the second, the latter becomes stream 2.
    for (size_t rendition = 0; rendition < infos.size(); ++rendition) {
      const std::vector<TrackInfo> tracks = buffer->Tracks(rendition);
      for (size_t track = 0; track < tracks.size(); ++track) Register({rendition, track}, tracks[track]);
    }
    if (streams.empty()) return {.status = buffer->Status()};
    return {.isConnected = true};
  }

  const std::vector<StreamInfo>& Streams() const override { return streams; }

  bool Read(InputPacket& packet) override {
    // The demand goes first, so that the buffer doesn't fill up with renditions that nobody wants.
    if (std::exchange(hasNewDemand, false)) ApplyDemand();
    if (std::exchange(isNewlyEstablished, false)) buffer->SetEstablished(); // by now it is known what is wanted
    std::optional<PacketBuffer::Out> out = buffer->Pop(request.isClosed);
    if (!out) return false;
    // A track may appear, or change its parameters, only with this packet, so it is registered
    // here as well.
    const int index = Register({out->rendition, out->track}, out->info);
    packet = std::move(out->packet);
    packet.libav->stream_index = index;
    packet.isOnOneLine = true;
    return true;
  }

  void SetEstablished() override { isNewlyEstablished = true; }
  void SetWanted(int stream, bool isWanted) override {
    // The flag is raised only by a real change. `stream` has to be an index that Register has
    // given out.
    hasNewDemand |= std::exchange(sources[size_t(stream)].isWanted, isWanted) != isWanted;
  }
  bool IsPacedBySender() const override { return false; }
  int32_t EndStatus() const override { return buffer ? buffer->Status() : 0; }

 private:
  struct Source {
    size_t rendition, track;
    bool isWanted = true;
  };

  // Returns where the playlist of a rendition is now, or nothing.
  static std::string FindAgain(LoadedPlaylist playlist, size_t index, const PacketBuffer& buffer) {
    const auto isCanceled = [&] { return buffer.IsCanceled(index); };
    Load(playlist, playlist.url, isCanceled);
    // Without this check, a failed download would pass for a media playlist, and its own URL would
    // be returned for index 0.
    if (!IsPlaylist(playlist.text)) return "";
    const std::vector<RenditionInfo> infos = FindRenditions(playlist, isCanceled);
    // The rendition is found by its position alone, so this counts on a master that lists its
    // renditions in the same order as before.
    return index < infos.size() ? infos[index].url : "";
  }

  // Returns the index of a track, which is a new one where it comes for the first time.
  int Register(const Source& source, const TrackInfo& info) {
    const auto isIt = [&](const Source& each) {
      return each.rendition == source.rendition && each.track == source.track;
    };
    const size_t index = size_t(std::ranges::find_if(sources, isIt) - sources.begin());
    if (index == sources.size()) {
      sources.push_back(source);
      streams.emplace_back();
    }
    // Packets with known parameters leave the stream alone. The id and the program are set after
    // the assignment, which overwrites them.
    if (streams[index].parameters != info->parameters) {
      streams[index] = *info;
      streams[index].id = int(index);
      streams[index].program = infos[source.rendition].program;
    }
    return int(index);
  }

  // Data comes with the media beside it, and is no reason to load a rendition. Where nothing is wanted, the first one
  // goes on: a change of the choice is noticed at a packet.
  void ApplyDemand() {
    // With video in rendition 0 and audio and data in rendition 1, turning the audio off drops all
    // of rendition 1, even if the data is still wanted.
    std::set<size_t> loaded;
    for (size_t index = 0; index < sources.size(); ++index)
      if (sources[index].isWanted && streams[index].kind != StreamKind::Data) loaded.insert(sources[index].rendition);
    for (const auto& [rendition, track, isWanted] : sources)
      buffer->SetWanted(rendition, track, loaded.empty() ? !rendition : isWanted && loaded.contains(rendition));
  }

  const InputRequest request;
  LoadedPlaylist playlist;
  std::vector<RenditionInfo> infos;
  std::shared_ptr<PacketBuffer> buffer;
  std::vector<platform::LeavableThread> threads;
  std::vector<Source> sources; // these two by the index that packets carry
  std::vector<StreamInfo> streams;
  bool hasNewDemand = false, isNewlyEstablished = false;
};

} // namespace

std::unique_ptr<NetworkInput> MakeHlsInput(const InputRequest& request, LoadedPlaylist playlist) {
  return std::make_unique<HlsInput>(request, std::move(playlist));
}

} // namespace orva::source
