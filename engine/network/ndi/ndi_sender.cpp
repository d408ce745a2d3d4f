/*
 * Offers the host's sessions to receivers on the network, as raw frames or as compressed packets.
 * Open checks the settings, builds the streams and programs, and then starts to listen and to
 * answer discovery queries. After that, Send moves each packet onto a clock that all sessions
 * share and gives it to a fan-out, whose packager puts the message header in front once for all
 * viewers. Audio is taken from the first session only, and goes with the video of any.
 */
#include "engine/network/ndi/ndi_sender.h"

#include "companions/log.h"
#include "engine/network/ndi/discovery.h"
#include "engine/network/ndi/ndi_client.h"

extern "C" {
#include <libavutil/rational.h>
}

namespace orva::network {
namespace {

using ndi::Type;

class NdiPackager : public Packager {
 public:
  // The session is kept by reference, and must outlive the packager.
  explicit NdiPackager(const Session& session) : session(session) {}

  SharedChunk Package(const StreamPacket& packet) override {
    const bool isVideo = session.tracks[packet.track].isVideo;
    // A session's video is its track 0, so audio tracks are counted without it: with video, track
    // 2 becomes audio track 1. For a raw frame the size is still that of the packet's data, while
    // the client sends the frame, so both must have the same length.
    const ndi::Header header = {.type = isVideo ? Type::Video : Type::Audio,
                                .session = uint8_t(session.number),
                                .track = uint8_t(isVideo ? 0 : packet.track - session.HasVideo()),
                                .flags = isVideo && packet.isStartPoint ? ndi::KeyFrameFlag : 0,
                                .size = uint32_t(packet.data.size()),
                                .pts = packet.pts,
                                .dts = packet.dts};
    if (packet.frame) return PackageFrame(header, packet);
    const std::shared_ptr<Chunk> chunk = NewChunk(packet, ndi::HeaderBytes + packet.data.size());
    AppendHeader(chunk->bytes, header);
    chunk->bytes += AsText(packet.data);
    // A viewer can begin with any audio packet.
    chunk->isStartPoint |= !isVideo;
    return chunk;
  }

 private:
  // The chunk is not a recycled one, which would hold the frame, and keep it from its pool, until it is used again.
  static SharedChunk PackageFrame(const ndi::Header& header, const StreamPacket& packet) {
    // The side data goes ahead of its frame as a message of its own, with the same times. Both are
    // in one chunk, so a viewer gets both or neither.
    ndi::Header metadata = header;
    metadata.type = Type::Metadata;
    metadata.flags = 0;
    std::string head = packet.sideData.empty() ? "" : MakeMessage(metadata, AsText(packet.sideData));
    AppendHeader(head, header);
    return std::make_shared<const Chunk>(
        Chunk{.bytes = std::move(head), .time = packet.dts, .isStartPoint = true, .frame = packet.frame});
  }

  const Session& session;
};

ndi::Format FormatOf(const Session& videoSession, const Session& audioSession) {
  constexpr int FinestRate = 1001000;
  ndi::Format format;
  if (videoSession.HasVideo()) {
    const Track& track = videoSession.tracks[0];
    // A double becomes a fraction whose terms are at most 1001000, which leaves room for
    // 30000/1001. A rate of 0 gives a numerator of 0, which IsValid refuses.
    const AVRational rate = av_d2q(track.frameRate, FinestRate);
    format = {track.codec->code, track.width, track.height, uint32_t(rate.num), uint32_t(rate.den)};
  }
  // If there is no audio, this is the video track, but then the count below is 0 and IsValid skips
  // the PCM fields.
  const Track& last = audioSession.tracks.back(); // the audio tracks of a session have one format
  format.audioTracks = uint32_t(audioSession.tracks.size() - audioSession.HasVideo());
  format.pcm = {last.channels, last.bitsPerSample, last.sampleRate};
  return format;
}

class NdiSender : public Sender {
 public:
  NdiSender(const SenderContext& context, ndi::Form form) : service{context, form}, clients(context.loop) {}

  void Send(size_t sessionIndex, const StreamPacket& packet) override {
    Stream& stream = streams[sessionIndex];
    const Track& track = stream.video.session.tracks[packet.track];
    const bool isVideo = track.isVideo;
    if (!isVideo && sessionIndex) return;
    // If a session's first packet comes 2 seconds after the start, 2 seconds are added to all its
    // times. The offset is set once, so the distances between its packets stay as they were.
    if (!stream.timeOffset) stream.timeOffset = TimeSinceStart();
    StreamPacket moved = packet;
    // A part of a sample would make every receiver end its connection.
    const size_t unit = isVideo ? 1 : PcmFormat{track.channels, track.bitsPerSample, track.sampleRate}.FrameBytes();
    // With samples of 4 bytes over all channels, 1023 bytes are cut to 1020. Video is never cut.
    moved.data = packet.data.first(packet.data.size() - packet.data.size() % unit);
    // ParseHeader refuses video or audio without a payload.
    if (moved.data.empty()) return;
    moved.pts += *stream.timeOffset;
    moved.dts += *stream.timeOffset;
    (isVideo ? stream.video : *audio).Send(moved);
  }

 private:
  using Clock = std::chrono::steady_clock;
  // Even a session without video has a fan-out here, because Send finds the tracks through it.
  struct Stream {
    explicit Stream(Session& session) : video(session, std::make_unique<NdiPackager>(session)) {}
    FanOut video;
    // Each session's timeline begins with its own first packet, but the second's video goes with the first's audio.
    std::optional<int64_t> timeOffset;
  };

  int64_t TimeSinceStart() const {
    return std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - start).count() * TicksPerMillisecond;
  }

  static bool Refuse(const char* reason) {
    CompanionLog("[NETWORK] NDI: %s", reason);
    return false;
  }

  // The order matters. The programs must be complete before the listener lets clients in, and the
  // listener must have its port before the offer can name it.
  bool Open() override {
    const SenderContext& context = service.context;
    // The account's two fields carry the sender's name and group here.
    ndi::Offer offer = {context.settings.account.user, context.settings.account.password, service.form};
    if (!offer.HasValidNames()) return Refuse("the name is empty, or it or the group is too long or not printable");
    // The description is sent as a reply, which can't hold more.
    if (context.settings.serverName.size() > ndi::MaxTextBytes) return Refuse("the description is too long");
    if (!CreateStreams()) return Refuse("the size of the frames or the audio format can't be sent");
    listener = net::TcpListener::Open(
        context.loop, {},
        [this](auto connection) { clients.Add(std::make_shared<NdiClient>(service, std::move(connection))); },
        MaxViewers);
    if (!listener) return false;
    offer.port = listener->Port();
    announcer = ndi::Announce(context.loop, offer);
    return announcer != nullptr;
  }

  bool CreateStreams() {
    std::deque<Session>& sessions = service.context.sessions;
    // Without sessions the sender still opens. It then refuses subscriptions, but can answer the
    // other requests.
    if (sessions.empty()) return true;
    service.audio = &audio.emplace(sessions[0], std::make_unique<NdiPackager>(sessions[0]));
    for (Session& session : sessions) {
      FanOut& video = streams.emplace_back(session).video;
      // Its stream has been added all the same, to keep the indexes in step. With sessions of
      // video, audio and video, the first and third get programs. A first session without video
      // gets one too, for its audio.
      if (!session.HasVideo() && !service.programs.empty()) continue;
      service.programs.push_back(
          {session.number, FormatOf(session, sessions[0]), session.HasVideo() ? &video : nullptr});
      if (!service.programs.back().format.IsValid(service.form)) return false;
    }
    return true;
  }

  const Clock::time_point start = Clock::now();
  // The programs point into this container, and a deque doesn't move its elements when it grows at
  // the end.
  std::deque<Stream> streams; // by index of the session
  std::optional<FanOut> audio;
  NdiService service;
  // Members are destroyed from the last to the first, so the clients go before the service and the
  // fan-outs that they use.
  ClientList clients;
  std::unique_ptr<net::TcpListener> listener;
  std::unique_ptr<net::UdpSocket> announcer;
};

} // namespace

// No port is taken yet; that happens in Open.
std::unique_ptr<Sender> CreateNdiSender(const SenderContext& context) {
  return std::make_unique<NdiSender>(context, ndi::Form::Raw);
}

// The form decides which video codes are valid, whether subscribers need a place, and whether they
// start from the cache.
std::unique_ptr<Sender> CreateNdiHxSender(const SenderContext& context) {
  return std::make_unique<NdiSender>(context, ndi::Form::Compressed);
}

} // namespace orva::network
