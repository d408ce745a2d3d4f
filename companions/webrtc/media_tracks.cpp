/*
 * Joins the call link to the media tracks of one connection. Packets from the link go through
 * OnPacket to the outgoing track of their session and kind, which Update makes or pauses as the
 * peer's description asks. In the other direction AddIncoming makes a track for a pad and holds
 * the pad back, until Announce has told the link of the sessions. The lock guards the outgoing
 * tracks, because packets don't wait for the loop.
 */
#include "companions/webrtc/media_tracks.h"

#include <utility>

namespace orva::webrtc {
namespace {

// A description promises tracks that may never come, such as those of a sender that has not started. So a track is
// announced to the receiver when its packets arrive, after this long a wait for the others.
constexpr net::Milliseconds WaitForOtherTracks{500};

const call::RtpCodec& CodecOf(bool isVideo) { return *call::FindRtpCodec(isVideo ? "H264" : "OPUS"); }

} // namespace

MediaTracks::MediaTracks(net::EventLoop& loop, Connection& connection, std::shared_ptr<call::CallLink> link,
                         net::Task onSenderChanged)
    : connection(connection),
      link(std::move(link)),
      onSenderChanged(std::move(onSenderChanged)),
      mailbox(loop),
      announceTimer(loop) {
  // The tracks are made before the link is connected, so the first packets already find them.
  Update();
  // Plain `link` would be the parameter here, which has been moved from.
  this->link->SetKeyFrameNeeded([this](uint32_t session) {
    mailbox.Post([this, session] {
      for (const auto& [id, track] : incoming)
        if (id.session == session) track->RequestKeyFrame();
    });
  });
  this->link->Connect(this);
}

MediaTracks::~MediaTracks() {
  // The link is detached first, so that it brings no packets to tracks that are being destroyed.
  link->Connect(nullptr);
  link->SetKeyFrameNeeded(nullptr);
  link->SetIncomingSessions({});
}

void MediaTracks::OnSessions(const std::vector<call::SessionFormat>&) { mailbox.Post(onSenderChanged); }

void MediaTracks::OnPacket(const call::MediaPacket& packet) {
  const std::lock_guard guard(lock);
  const auto found = outgoing.find({packet.session, packet.isVideo});
  // Packets are dropped where the peer has no such track or has paused it.
  if (found == outgoing.end() || !found->second.isWanted) return;
  found->second.track->Push(packet);
  if (packet.isVideo) videoBytesSent += packet.data.size();
}

MediaTracks::TrackId MediaTracks::IdOf(size_t section) const {
  const Description& remote = connection.Remote();
  return {remote.SessionOf(section), remote.sections[section].kind == MediaKind::Video};
}

void MediaTracks::Update() {
  const std::vector<Section>& sections = connection.Remote().sections;
  for (size_t section = 0; section < sections.size(); ++section)
    if (sections[section].kind != MediaKind::Data) UpdateOutgoing(section);
}

void MediaTracks::UpdateOutgoing(size_t section) {
  const TrackId id = IdOf(section);
  const bool isWanted = connection.Remote().sections[section].receives;
  // A known track is only paused or resumed, not made again. OnPacket just reads the map, so the
  // lock is needed for changes and not for this lookup.
  if (const auto found = outgoing.find(id); found != outgoing.end()) {
    const std::lock_guard guard(lock);
    found->second.isWanted = isWanted;
  } else if (isWanted) {
    const Section& ours = connection.Local().sections[section];
    const call::RtpCodec& codec = CodecOf(id.isVideo);
    // Made outside the lock, so packets of other tracks don't wait for it. A track that can't be
    // made isn't entered, and the next Update tries again.
    auto track = call::OutgoingTrack::Make(
        connection.GetPipeline(), link,
        {.session = id.session, .codec = &codec, .pcm = codec.pcm, .payloadType = ours.payloadType, .ssrc = *ours.ssrc},
        connection.Internals().SinkPad(section).get());
    const std::lock_guard guard(lock);
    if (track) outgoing[id] = {std::move(track), isWanted};
  }
}

void MediaTracks::AddIncoming(size_t section, GstPad* pad, net::Task release) {
  const std::vector<Section>& sections = connection.Remote().sections;
  std::unique_ptr<call::IncomingTrack> track;
  if (section < sections.size() && sections[section].kind != MediaKind::Data && sections[section].isUsable)
    track = call::IncomingTrack::Make(connection.GetPipeline(), link, IdOf(section).session,
                                      CodecOf(IdOf(section).isVideo), pad);
  if (!track) {
    // An unlinked pad would return an error upstream, so unwanted packets are taken and thrown
    // away.
    call::DiscardPackets(connection.GetPipeline(), pad);
    release();
    return;
  }
  incoming.emplace(IdOf(section), std::move(track));
  heldPads.push_back(std::move(release));
  // Only the first held pad starts the timer. With audio at 0 ms and video at 300 ms, both are
  // announced at 300. If the video never comes, the audio is announced at 500.
  if (HasAllIncoming())
    Announce();
  else if (heldPads.size() == 1)
    announceTimer.Start(WaitForOtherTracks, [this] { Announce(); });
}

bool MediaTracks::HasAllIncoming() const {
  const std::vector<Section>& sections = connection.Remote().sections;
  for (size_t section = 0; section < sections.size(); ++section)
    if (sections[section].kind != MediaKind::Data && sections[section].sends && !incoming.contains(IdOf(section)))
      return false;
  return true;
}

void MediaTracks::Announce() {
  announceTimer.Cancel();
  // The highest session sets the length, so sessions 0 and 2 give three entries, and entry 1 stays
  // empty. There is at least one track, as Announce follows an AddIncoming that has entered one.
  std::vector<call::SessionFormat> sessions(incoming.rbegin()->first.session + 1);
  for (const auto& [id, track] : incoming) {
    const call::RtpCodec& codec = CodecOf(id.isVideo);
    if (id.isVideo)
      sessions[id.session].video = {.fourCc = codec.code};
    else
      sessions[id.session].audio = {.code = codec.code, .pcm = codec.pcm};
  }
  link->SetIncomingSessions(sessions);
  // The pads are released after the link knows the formats. Emptying the list lets a later track
  // start a wait of its own.
  for (const net::Task& release : std::exchange(heldPads, {})) release();
}

} // namespace orva::webrtc
