/*
 * Serves each session to RTMP players and, if an HTTP port is set, as FLV over HTTP too. Open
 * builds the fan-outs in the order of the sessions and then listens; Send picks them by the
 * session's index, so it needs an Open that succeeded. For RTMP, a packet becomes FLV tags first,
 * and these become messages. Players get to a fan-out through Find, by application and session
 * name.
 */
#include "companions/net/encoding.h"
#include "engine/network/http_streams.h"
#include "engine/network/rtmp/flv_packager.h"
#include "engine/network/rtmp/rtmp.h"
#include "engine/network/rtmp/rtmp_client.h"

namespace orva::network {
namespace {

// This packager makes RTMP messages of the FLV tags.
class RtmpPackager : public Packager {
 public:
  explicit RtmpPackager(std::unique_ptr<Packager> flv) : flv(std::move(flv)) { framesToBegin = MostToBegin; }

  SharedChunk Package(const StreamPacket& packet) override { return ToRtmp(flv->Package(packet)); }
  SharedChunk TakeHeld() override { return ToRtmp(flv->TakeHeld()); }

  // The cast lets the time wrap after 2^32 milliseconds, about 49.7 days.
  void Move(Chunk& frame, int64_t time, size_t /*copies*/) const override {
    MoveRtmpFrame(frame.bytes, uint32_t(time / TicksPerMillisecond));
  }

 private:
  // Null from the FLV packager is passed on as null.
  SharedChunk ToRtmp(const SharedChunk& tags) {
    if (!tags) return nullptr;
    // The preamble is converted again only when the FLV packager hands out another one. Keeping
    // the old pointer also keeps its address from being reused, so comparing pointers is enough.
    if (tags->preamble != flvPreamble) {
      flvPreamble = tags->preamble;
      preamble = std::make_shared<const Chunk>(Chunk{ToMessages(flvPreamble->bytes)});
    }
    return MakeChunk({.track = tags->track, .dts = tags->time, .isStartPoint = tags->isStartPoint},
                     ToMessages(tags->bytes), preamble);
  }

  // The result refers to the shared buffer and holds only until the next call, which clears it.
  const std::string& ToMessages(std::string_view tags) {
    messages.clear();
    while (!tags.empty()) {
      const FlvTag tag = NextFlvTag(tags);
      AppendRtmpMessage(messages, RtmpType(tag.type), MediaStream, tag.milliseconds, tag.body);
    }
    return messages;
  }

  const std::unique_ptr<Packager> flv;
  SharedChunk flvPreamble, preamble;
  std::string messages;
};

class RtmpServer : public Sender {
 public:
  explicit RtmpServer(const SenderContext& context)
      : context(context),
        clients(context.loop),
        http(context, "video/x-flv", [this](const std::string& path) { return Find(flvStreams, path); }) {
    service.findStream = [this](const std::string& path) { return Find(rtmpStreams, net::PercentDecode(path)); };
    if (context.settings.HasLogin()) service.login.emplace(context.settings.account);
  }

  void Send(size_t sessionIndex, const StreamPacket& packet) override {
    rtmpStreams[sessionIndex].Send(packet);
    // Without an HTTP port, Open leaves this deque empty, and indexing it would be out of range.
    if (!flvStreams.empty()) flvStreams[sessionIndex].Send(packet);
  }

  void SendHeld() override {
    for (FanOut& stream : rtmpStreams) stream.SendHeld();
    for (FanOut& stream : flvStreams) stream.SendHeld();
  }

 private:
  bool Open() override {
    const SenderSettings& settings = context.settings;
    for (Session& session : context.sessions) {
      auto packager = CreateFlvPackager(session);
      if (!packager) return false;
      rtmpStreams.emplace_back(session, std::make_unique<RtmpPackager>(std::move(packager)));
      if (!settings.httpPort) continue;
      // RTMP and HTTP each get an FLV packager of their own, since the first one has been moved
      // into the RtmpPackager.
      if (!(packager = CreateFlvPackager(session))) return false;
      flvStreams.emplace_back(session, std::move(packager));
    }
    listener = net::TcpListener::Open(
        context.loop, {settings.adapter, settings.port},
        [this](auto connection) { clients.Add(std::make_shared<RtmpClient>(service, std::move(connection))); },
        MaxViewers);
    return listener && (!settings.httpPort || http.Listen({settings.adapter, settings.httpPort}));
  }

  FanOut* Find(std::deque<FanOut>& streams, const std::string& path) const {
    const SenderSettings& settings = context.settings;
    const std::string application = !settings.location.empty()     ? settings.location
                                    : !settings.serverName.empty() ? settings.serverName
                                                                   : "live";
    // The plain names of all streams are tried before any with the extension. With "live" and a
    // session "cam", "live/cam.flv" finds it in the second round, unless a session is really named
    // "cam.flv".
    for (const char* extension : {"", ".flv"})
      for (FanOut& stream : streams)
        if (net::Split(path, '/') == net::Split(application + "/" + stream.session.name + extension, '/'))
          return &stream;
    return nullptr;
  }

  const SenderContext context;
  // A deque leaves its elements in place as it grows at the end, so the pointers from Find stay
  // valid.
  std::deque<FanOut> rtmpStreams, flvStreams; // by index of the session
  RtmpService service;
  ClientList clients;
  HttpStreams http;
  // Members end in reverse order: the listener before the clients that its callback adds to, and
  // both before the streams.
  std::unique_ptr<net::TcpListener> listener;
};

} // namespace

std::unique_ptr<Sender> CreateRtmpServer(const SenderContext& context) { return std::make_unique<RtmpServer>(context); }

} // namespace orva::network
