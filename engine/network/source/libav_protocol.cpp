#include "engine/network/source/libav_protocol.h"

#include "companions/net/blocking_udp.h"
#include "engine/network/rtmp/rtmp.h"
#include "engine/network/rtmp/rtmp_login.h"
#include "engine/network/source/srt_source.h"
#include "platform/leavable_thread.h"

extern "C" {
#include <libavutil/error.h>
}

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <tuple>

#include <poll.h>

namespace orva::source {
namespace {

using namespace std::chrono_literals;

// libavformat would join a group on one adapter alone, and mix what several senders send there. Where two adapters lead
// to the same network, everything comes twice. So this takes one sender on one adapter at a time. It has a thread that
// does nothing else, because the kernel keeps only some milliseconds of a fast stream.
class Udp : public LibavProtocol {
 public:
  using LibavProtocol::LibavProtocol;
  ~Udp() override {
    isEnding = true;
    thread.Join(platform::WithoutLimit);
  }

  ByteSource* Bytes() override { return &bytes; }
  int32_t FindRefusal(int /*error*/) override { return url && url->port ? 0 : network_status::NotSupported; }
  bool IsListener() const override { return true; }
  bool HasDatagrams() const override { return true; }

 private:
  static constexpr std::chrono::milliseconds AbortCheckPeriod{100};

  int Read(std::span<uint8_t> out, const ByteSource::Interrupt& isInterrupted) {
    if (!thread && !Open()) return AVERROR(EADDRINUSE);
    std::unique_lock guard(lock);
    while (received.empty()) {
      if (isInterrupted()) return AVERROR_EXIT;
      changed.wait_for(guard, AbortCheckPeriod);
    }
    const size_t count = std::min(out.size(), received.size());
    std::copy_n(received.begin(), count, out.begin());
    received.erase(received.begin(), received.begin() + ptrdiff_t(count));
    return int(count);
  }

  bool Open() {
    if (!url || !url->port) return false;
    socket = net::BlockingUdp::Listen(*url, request.adapter);
    if (socket)
      thread = platform::LeavableThread("orva-net-udp", [this] {
        while (!isEnding) TakeDatagram();
      });
    return socket != nullptr;
  }

  void TakeDatagram() try {
    constexpr size_t MostBytes = 8 << 20; // wait for the reader
    pollfd wanted = {socket->Descriptor(), POLLIN, 0};
    const std::optional<net::BlockingUdp::Datagram> next = socket->Receive();
    if (!next) poll(&wanted, 1, int(AbortCheckPeriod.count()));
    if (!next || !AdmitSender(*next)) return;
    const std::lock_guard guard(lock);
    if (received.size() < MostBytes) received.insert(received.end(), next->bytes.begin(), next->bytes.end());
    changed.notify_one();
  } catch (const std::bad_alloc&) { // the datagram is lost
  }

  bool AdmitSender(const net::BlockingUdp::Datagram& datagram) {
    constexpr auto Pause = 200ms; // after which another may take over; the stream's clock comes twice as often
    const Clock::time_point now = Clock::now();
    std::tuple from(std::string(datagram.sender), datagram.port, datagram.adapter);
    if (from != sender && now - lastArrival < Pause) return false;
    sender = std::move(from);
    lastArrival = now;
    return true;
  }

  const std::optional<net::Url> url = net::ParseUrl(request.url);
  ByteSource bytes{[this](std::span<uint8_t> out, const auto& isInterrupted) { return Read(out, isInterrupted); }};

  std::mutex lock; // guards what is received
  std::condition_variable changed;
  std::deque<uint8_t> received;

  std::unique_ptr<net::BlockingUdp> socket; // the thread's, like the next two
  std::tuple<std::string, uint16_t, uint32_t> sender;
  Clock::time_point lastArrival = {};
  std::atomic<bool> isEnding = false;
  platform::LeavableThread thread;
};

class TcpListener : public LibavProtocol {
 public:
  using LibavProtocol::LibavProtocol;
  std::string Url() const override { return "tcp" + request.url.substr(SchemeOf(request.url).size()); }
  // A listener accepts one connection at a time, and a port scanner or a load balancer may never send anything.
  void AddOptions(LibavOptions& options) const override {
    options["listen"] = "1";
    options["timeout"] = std::to_string(std::chrono::microseconds(LongestSilence).count());
  }
  bool IsListener() const override { return true; }
  // A listener has no watchdog, and a sender that loses its power or its cable never closes the connection.
  std::optional<Clock::duration> SilenceLimit() const override { return LongestSilence; }

 private:
  static constexpr auto LongestSilence = 10s;
};

class Srt : public LibavProtocol {
 public:
  explicit Srt(const InputRequest& request)
      : LibavProtocol(request),
        source(request, request.srt.latency ? request.srt.latency : request.memory->srtLatency.load()) {}

  ByteSource* Bytes() override { return &source.Bytes(); }
  int32_t FindRefusal(int /*error*/) override { return source.Refusal(); }
  bool HasDatagrams() const override { return true; }

  // Packets are sent again only within the latency, which should be a few round trips.
  void NoteLoss() override {
    constexpr uint32_t First = 600, Last = 4 * First;
    constexpr int Many = 3;
    constexpr auto Period = 20s, OneLoss = 1s;
    const Clock::time_point now = Clock::now();
    const bool isLatencyGiven = request.srt.latency || request.url.find("latency=") != request.url.npos;
    if (isLatencyGiven || now - lastLoss < OneLoss) return;
    losses = now - lastLoss < Period ? losses + 1 : 1;
    lastLoss = now;
    std::atomic<uint32_t>& latency = request.memory->srtLatency;
    if (losses < Many || latency >= Last) return;
    latency = latency ? Last : First;
    needsLatency = true;
  }

  bool IsOutdated() const override { return needsLatency; }

 private:
  SrtSource source;
  int losses = 0;
  Clock::time_point lastLoss = {};
  bool needsLatency = false;
};

class Tcp : public LibavProtocol {
 public:
  using LibavProtocol::LibavProtocol;
  std::optional<Clock::duration> SilenceLimit() const override { return TcpSilenceLimit; }
  bool NeedsReopeningAfterSilence() const override { return true; }
};

class Rtmp : public Tcp {
 public:
  using Tcp::Tcp;

  std::string Url() const override { return network::RtmpUrl(server); }

  void AddOptions(LibavOptions& options) const override {
    options.merge(network::RtmpOptions(server, request.isClosed));
  }

  std::string Secret() const override { // the stream key
    const std::string name = network::RtmpNamesIn(server).stream;
    return name.substr(0, name.find('?'));
  }

  // This is libavformat's error for every refusal of a connection, which a full server means, too. A missing stream may
  // be about to begin.
  int32_t FindRefusal(int error) override {
    return error == AVERROR_UNKNOWN && !server.user.empty() ? network_status::Unauthorized : 0;
  }

 private:
  const net::Url server = net::ParseUrl(request.url).value_or(net::Url());
};

template <class Protocol>
std::unique_ptr<LibavProtocol> Make(const InputRequest& request) {
  return std::make_unique<Protocol>(request);
}

struct ProtocolRow {
  std::string_view scheme;
  std::unique_ptr<LibavProtocol> (*make)(const InputRequest& request);
};
constexpr ProtocolRow protocols[] = {{"udp", Make<Udp>},    {"srt", Make<Srt>},    {"tcpps", Make<TcpListener>},
                                     {"tcp", Make<Tcp>},    {"rtmp", Make<Rtmp>},  {"rtmps", Make<Rtmp>},
                                     {"rtmpt", Make<Rtmp>}, {"rtmpts", Make<Rtmp>}};

} // namespace

std::string_view SchemeOf(std::string_view url) {
  const size_t end = url.find("://");
  return end == url.npos ? "file" : url.substr(0, end);
}

std::string LibavProtocol::Url() const {
  const std::optional<net::Url> url = net::ParseUrl(request.url);
  if (!url || url->user.empty()) return request.url;
  return url->WithLogin(net::PercentEncode(url->user) + ":" + net::PercentEncode(url->password));
}

std::unique_ptr<LibavProtocol> LibavProtocol::Of(const InputRequest& request) {
  const auto row = std::ranges::find(protocols, SchemeOf(request.url), &ProtocolRow::scheme);
  return (row == std::end(protocols) ? Make<LibavProtocol> : row->make)(request);
}

} // namespace orva::source
