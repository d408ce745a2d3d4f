/*
 * Sends a transport stream over SRT, either to callers that a listener accepts or to a host that
 * it calls itself. Both ways check the settings first and apply them with Configure before their
 * socket is bound. The listener shares one packager among its viewers through a FanOut, and a
 * timer on the event loop accepts callers, drops viewers that have gone and resumes unfinished
 * chunks. The uplink instead waits in Connect and Write until libsrt is done, the connection ends
 * or the caller aborts.
 */
#include "engine/network/srt/srt_senders.h"

#include "companions/log.h"
#include "companions/net/resolve.h"
#include "engine/network/publisher.h"
#include "engine/network/srt/srt_socket.h"
#include "engine/network/ts/ts_packager.h"
#include "engine/network/viewers.h"

#include <cerrno>
#include <cstring>
#include <thread>

namespace orva::network {
namespace {

constexpr size_t MinPassphrase = 10, MaxPassphrase = 79;
constexpr uint32_t MinOverheadPercent = 5, MaxOverheadPercent = 100, MaxLatencyMs = 60'000;
constexpr size_t MaxCallers = 128; // libsrt keeps buffers of megabytes for each
constexpr net::Milliseconds PollPeriod{20};
// With an overhead set, libsrt paces by the input rate that it measures, but at first it assumes full packets. A stream
// of small packets would fall behind and lose some, so it gets at least this rate, in bytes a second.
constexpr int64_t LeastPacedRate = 500'000;
// Data from peers is not read, and libsrt would buffer 12 MB of it for each. This is the smallest buffer that it
// allows.
constexpr int ReceiveBufferBytes = 32 * 1456;

// An empty key means no encryption and passes. An overhead out of range isn't refused here,
// because Configure clamps it.
bool HasValidSettings(const SenderSettings& settings) {
  const char* obstacle = nullptr;
  if (!settings.key.empty() && (settings.key.size() < MinPassphrase || settings.key.size() > MaxPassphrase))
    obstacle = "a passphrase has 10 to 79 characters";
  if (settings.srtLatencyMs > MaxLatencyMs) obstacle = "the latency is above a minute";
  if (obstacle) CompanionLog("[NETWORK] SRT: %s", obstacle);
  return !obstacle;
}

// Callers that are accepted inherit this from their listener.
bool Configure(SrtSocket& socket, const SenderSettings& settings) {
  constexpr int64_t RelativeToInput = 0;
  // An overhead of 3 becomes 5, and 250 becomes 100. With 0 the pacing options below aren't set at
  // all. At 25 percent, the least input rate of 500,000 bytes a second lets libsrt send 625,000.
  const auto overhead = int(std::clamp(settings.srtOverheadPercent, MinOverheadPercent, MaxOverheadPercent));
  return socket.Set(SRTO_SNDBUF, int(Backlog::MaxBytes)) && socket.Set(SRTO_RCVBUF, ReceiveBufferBytes) &&
         (!settings.srtLatencyMs || socket.Set(SRTO_LATENCY, int(settings.srtLatencyMs))) &&
         (!settings.srtOverheadPercent ||
          (socket.Set(SRTO_MAXBW, RelativeToInput) && socket.Set(SRTO_MININPUTBW, LeastPacedRate) &&
           socket.Set(SRTO_OHEADBW, overhead))) &&
         (settings.key.empty() || socket.Set(SRTO_PASSPHRASE, std::string_view(settings.key)));
}

// One accepted caller. Write hands libsrt as much of a chunk as it takes and keeps the remainder
// in `rest`, which Resume continues at the next poll.
class SrtViewer : public SocketViewer {
 public:
  SrtViewer(FanOut& source, SRTSOCKET socket, net::Place place)
      : SocketViewer(source), place(std::move(place)), socket(socket), catchUp(source) {}

  bool HasGone() const { return !socket.IsConnected(); }
  void Resume() {
    socket.Send(rest);
    Flush();
  }

 private:
  // Write replaces `rest`, so a new chunk before the old one is finished would cut that off in the
  // middle.
  bool IsReady() const override { return rest.empty() && Clock::now() >= nextWrite; }

  void Write(const SharedChunk& chunk) override {
    current = chunk;
    rest = chunk->bytes;
    socket.Send(rest);
    nextWrite = Clock::now() + catchUp.PauseAfter(*chunk);
  }

  using Clock = std::chrono::steady_clock;

  const net::Place place;
  SrtSocket socket;
  CatchUp catchUp;
  // This begins at the clock's epoch, so the first chunk needn't wait.
  Clock::time_point nextWrite;
  SharedChunk current;
  std::string_view rest; // of `current`
};

// libsrt has threads of its own. The event loop only polls its sockets, which don't block.
class SrtListener : public Sender {
 public:
  explicit SrtListener(const SenderContext& context) : context(context), poll(context.loop) {
    // PrepareSrt throws while the process exits. It comes before srt_startup, because the
    // destructor, which has the matching srt_cleanup, doesn't run then.
    PrepareSrt();
    srt_startup();
    readiness = srt_epoll_create();
  }

  ~SrtListener() override {
    // The sockets of viewers and listener must close before srt_cleanup. Left to the members' own
    // destruction, they would close after it.
    viewers.clear();
    srt_epoll_release(readiness);
    listener.reset();
    srt_cleanup();
  }

  void Send(size_t /*sessionIndex*/, const StreamPacket& packet) override { fanOut->Send(packet); }

 private:
  bool Open() override {
    auto packager = CreateTsPackager(context.sessions[0], context.settings.pids);
    if (!packager) return false;
    fanOut.emplace(context.sessions[0], std::move(packager));
    const net::Endpoint local = context.settings.ListeningEndpoint();
    listener.emplace();
    if (!Configure(*listener, context.settings) || !listener->Listen(local.address, local.port, MaxCallers)) {
      CompanionLog("[NETWORK] SRT: can't listen on %s: %s", local.Text().c_str(), std::strerror(errno));
      return false;
    }
    constexpr int Callers = SRT_EPOLL_IN;
    srt_epoll_add_usock(readiness, *listener, &Callers);
    poll.Repeat(PollPeriod, [this] { Poll(); });
    return true;
  }

  void Poll() {
    // Viewers that have gone leave first, so that their places are free for the callers accepted
    // below.
    viewers.remove_if([](const SrtViewer& viewer) { return viewer.HasGone(); });
    for (SrtViewer& viewer : viewers) viewer.Resume();
    while (HasCaller()) {
      sockaddr_storage from{};
      auto* const peer = reinterpret_cast<sockaddr*>(&from);
      int size = sizeof from;
      const SRTSOCKET caller = srt_accept(*listener, peer, &size);
      if (caller == SRT_INVALID_SOCK) return;
      // Without a place no SrtViewer takes over the socket, so it has to be closed here.
      if (net::Place place = places.Take(net::NumericAddress(peer, socklen_t(size)).value_or("")))
        viewers.emplace_back(*fanOut, caller, std::move(place)).Join(/*fromCache=*/true);
      else
        srt_close(caller);
    }
  }

  // libsrt logs an error when no caller is waiting to be accepted.
  bool HasCaller() const {
    SRT_EPOLL_EVENT event;
    return srt_epoll_uwait(readiness, &event, 1, /*milliseconds=*/0) > 0;
  }

  const SenderContext context;
  std::optional<FanOut> fanOut;
  net::Places places{MaxCallers};
  std::list<SrtViewer> viewers;
  std::optional<SrtSocket> listener;
  int readiness = -1;
  net::Timer poll;
};

class SrtUplink : public Uplink {
 public:
  explicit SrtUplink(const UplinkSettings& settings) : settings(settings) {}

  bool Connect() override {
    const char* reason = "the host is unknown";
    for (const std::string& address : net::ResolveAddresses(settings.url.host)) {
      // Each address gets a new socket, since one that has failed to connect can't be used again.
      socket.emplace();
      // The URL's query comes second, so its "latency" replaces the one in the settings. A refusal
      // ends the attempt, as other addresses would get the same options.
      if (!Configure(*socket, settings) || !socket->SetFrom(settings.url.query))
        return Fail("libsrt refuses the settings");
      if (socket->Call(address, settings.url.port, settings.isAborted)) return true;
      reason = srt_rejectreason_str(srt_getrejectreason(*socket));
    }
    return Fail(reason);
  }

  bool Write(const Chunk& chunk) override {
    constexpr std::chrono::milliseconds Pause{5};
    std::string_view rest = chunk.bytes;
    // Send shortens `rest` by what libsrt took. An abort returns without a message, while a lost
    // connection leaves the loop for Idle, which logs it.
    for (socket->Send(rest); !rest.empty(); socket->Send(rest)) {
      if (settings.isAborted()) return false;
      if (!socket->IsConnected()) break;
      std::this_thread::sleep_for(Pause);
    }
    return Idle();
  }

  bool Idle() override { return socket->IsConnected() || Fail("the connection is lost"); }

 private:
  bool Fail(const char* reason) const {
    CompanionLog("[NETWORK] can't publish to %s, port %u: %s", settings.url.host.c_str(), settings.url.port, reason);
    return false;
  }

  // The settings must outlive the uplink, which keeps no copy.
  const UplinkSettings& settings;
  const SrtCall call;
  std::optional<SrtSocket> socket; // ends before the call
};

} // namespace

std::unique_ptr<Sender> CreateSrtListener(const SenderContext& context) {
  return HasValidSettings(context.settings) ? std::make_unique<SrtListener>(context) : nullptr;
}

std::unique_ptr<Sender> CreateSrtCaller(const SenderContext& context) {
  if (!HasValidSettings(context.settings)) return nullptr;
  // A URL without a mode counts as "caller". Another mode is logged and otherwise ignored.
  if (net::QueryValue(context.settings.url.query, "mode").value_or("caller") != "caller")
    CompanionLog("[NETWORK] SRT: this sender calls the URL's host, whatever mode the URL has");
  return CreatePublisher(context,
                         {CreateTsPackager(context.sessions[0], context.settings.pids),
                          [](const UplinkSettings& settings) { return std::make_unique<SrtUplink>(settings); }});
}

} // namespace orva::network
