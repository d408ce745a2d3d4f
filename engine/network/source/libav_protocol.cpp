#include "engine/network/source/libav_protocol.h"

#include "engine/network/rtmp/rtmp.h"
#include "engine/network/rtmp/rtmp_login.h"
#include "engine/network/source/srt_source.h"

extern "C" {
#include <libavutil/error.h>
}

#include <algorithm>

namespace orva::source {
namespace {

using namespace std::chrono_literals;

class Udp : public LibavProtocol {
 public:
  using LibavProtocol::LibavProtocol;
  void AddOptions(LibavOptions& options) const override {
    options["buffer_size"] = "4194304"; // a key frame arrives in one burst
    options["overrun_nonfatal"] = "1";
    if (!request.adapter.empty()) options["localaddr"] = request.adapter;
  }
  bool IsListener() const override { return true; }
  bool HasDatagrams() const override { return true; }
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
    if (request.srt.latency || now - lastLoss < OneLoss) return;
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

  // libavformat decodes no escapes in a login, and looks for the path at the first of these characters.
  std::string Url() const override {
    if (!server || server->user.empty()) return request.url;
    const std::string login = server->user + ":" + server->password + "@";
    std::string url = server->WithoutLogin();
    return MustLogInBefore() ? url : url.insert(url.find("//") + 2, login);
  }

  void AddOptions(LibavOptions& options) const override {
    options["tcp_nodelay"] = "1"; // its requests are small, and each would wait until the one before is confirmed
    if (MustLogInBefore())
      options["rtmp_app"] =
          network::RtmpApplication(*server).substr(1) + network::AnswerRtmpChallenge(*server, request.isClosed);
  }

  std::string Secret() const override { // the stream key
    const std::string url = request.url.substr(0, request.url.find('?'));
    return url.substr(url.rfind('/') + 1);
  }

  // This is libavformat's error for every refusal of a connection, which a full server means, too. A missing stream may
  // be about to begin.
  int32_t FindRefusal(int error) override {
    const bool hasLogin = server && !server->user.empty();
    return error == AVERROR_UNKNOWN && hasLogin ? network_status::Unauthorized : 0;
  }

 private:
  bool MustLogInBefore() const {
    return SchemeOf(request.url) == "rtmp" && server && server->password.find_first_of("/?#") != std::string::npos;
  }

  const std::optional<net::Url> server = net::ParseUrl(request.url);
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

std::unique_ptr<LibavProtocol> LibavProtocol::Of(const InputRequest& request) {
  const auto row = std::ranges::find(protocols, SchemeOf(request.url), &ProtocolRow::scheme);
  return (row == std::end(protocols) ? Make<LibavProtocol> : row->make)(request);
}

} // namespace orva::source
