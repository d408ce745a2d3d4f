/*
 * Plays a stream from an RTSP server: it negotiates the session, then hands out packets while it
 * keeps the session alive. Open goes through OPTIONS, DESCRIBE, a SETUP for each usable medium,
 * and PLAY. Read then repeats one round: give what is ready, check the peer, wait, and take what
 * the connection has brought. Connect always begins with Disconnect, so the same object can start
 * again over TCP when datagrams don't arrive or too many are lost. The deadline is shared by all
 * steps, and the connection's abort check reads it anew each time.
 */
#include "engine/network/source/rtsp_input.h"

#include "companions/ascii.h"
#include "companions/net/encoding.h"
#include "engine/network/source/rtsp_connection.h"
#include "engine/network/source/rtsp_transport.h"

#include <algorithm>

namespace orva::source {
namespace {

using namespace std::chrono_literals;

// The kernel asks a host that doesn't answer again after 1, 3, 7 and more seconds, so a new attempt finds it sooner.
constexpr auto ConnectLimit = 4s;
// Counted from the reply to PLAY, and only as long as no media have come at all.
constexpr auto UdpSilenceLimit = 3s; // then TCP is tried
constexpr auto ReportPeriod = 5s;
// Holds until a SETUP reply names another timeout. Half of it may pass without a request.
constexpr auto DefaultSessionTimeout = 60s;
// A server that is silent for so long is asked whether it is still there, and has so long to answer.
constexpr auto SilenceLimit = 4s, AnswerLimit = 6s;
constexpr auto LeftoverLimit = 1s; // for media after the connection or their sender has said goodbye

// The second is also set by SetUpRoute itself, for a reply whose transport can't be used.
enum Status : int { SessionNotFound = 454, UnsupportedTransport = 461 };

class RtspInput : public RtpInput {
 public:
  explicit RtspInput(const InputRequest& request) : RtpInput(request) {}
  ~RtspInput() override { Disconnect(); }

  // Connecting moves the deadline several times. Once it is done, a new limit begins, which
  // CheckPeer enforces during Read.
  ConnectResult Open() override {
    const ConnectResult result = Connect(request.connection.transport);
    deadline = Clock::now() + FormatLimit;
    return result;
  }

  // Packets that are ready go out first, so those received before a failure aren't lost. Without
  // the connection the loop goes on with no descriptor for it, since datagrams may still come.
  bool Read(InputPacket& packet) override {
    for (;;) {
      if (TakeReady(packet)) return true;
      if (hasHadTooMuch) return Fail("THE SENDER SENDS WITHOUT END");
      if (!CheckPeer()) return false;
      const auto descriptor = hasLostConnection ? std::nullopt : std::optional(connection->Socket().Descriptor());
      if (Wait(descriptor) && !TakeFromConnection()) return false;
    }
  }

 private:
  // ---- Signalling

  ConnectResult Refuse(const char* method, const network::RtspReply& reply) {
    // Too long a reply gets a status of its own, whatever the server answered. In the text, a
    // status from the server comes before a timeout, and that before the connection's own error.
    hasHadTooMuch = connection->Requests().HadTooLongReply();
    Fail(reply.status              ? method + std::string(" IS REFUSED WITH STATUS ") + std::to_string(reply.status)
         : Clock::now() > deadline ? "TIMED OUT"
                                   : connection->ErrorText());
    return {.status = hasHadTooMuch ? network_status::TooMuchData : reply.status};
  }

  ConnectResult Connect(RtspTransport wanted) {
    Disconnect();
    std::optional<net::Url> url = net::ParseUrl(request.url);
    if (!url) return {.status = network_status::NotSupported};
    transport = url->scheme == "rtsps" ? RtspTransport::Tcp : wanted;
    network::RtspReply description;
    if (const ConnectResult result = Describe(*url, description); !result.isConnected) return result;
    const ConnectResult result = SetUp(description);
    // The server refuses datagrams, so everything starts again over TCP. This can't repeat,
    // because the second attempt no longer has UdpThenTcp as its transport.
    if (!result.isConnected && result.status == UnsupportedTransport && transport == RtspTransport::UdpThenTcp)
      return Connect(RtspTransport::Tcp);
    return result.isConnected ? Play() : result;
  }

  // Follows the server's redirections, but neither out of TLS nor from a public server to an internal one. Any server
  // could be named, so another host may check the password but not see it.
  ConnectResult Describe(net::Url url, network::RtspReply& reply) {
    // The address of the first server decides whether later ones may be internal: a viewer may
    // name a camera at home, but a public server may not lead there.
    bool mayBeInternal = true, mayShowPassword = true;
    for (int redirections = 0; redirections < 5; ++redirections) {
      // While the session is being closed, the caller's wish to stop is ignored, or TEARDOWN could
      // never be sent. The deadline still ends the wait.
      const auto isAborted = [this] { return Clock::now() > deadline || (!isLeaving && request.isClosed()); };
      connection.emplace(url, transport, isAborted);
      connection->mayBeInternal = mayBeInternal;
      connection->Requests().mayShowPassword = mayShowPassword;
      // Over TCP, media may arrive before the reply to a request. They are taken here instead of
      // being dropped.
      connection->Requests().onFrame = [this] {
        const network::RtspReader& reader = connection->Requests().reader;
        return TakeInterleaved(reader.channel, reader.frame);
      };
      // Reaching the host has a short limit of its own. The requests that follow get a new one.
      deadline = Clock::now() + ConnectLimit;
      if (!connection->Connect()) return Fail(connection->ErrorText()), ConnectResult{};
      if (!redirections) mayBeInternal = net::IsInternal(connection->PeerAddress());
      deadline = Clock::now() + OpenLimit;
      const network::RtspReply options = Ask("OPTIONS", connection->target);
      // Any other refusal of OPTIONS is let pass, since DESCRIBE will show whether the server is
      // usable.
      if (!options.status || options.status == network_status::Unauthorized) return Refuse("OPTIONS", options);
      hasGetParameter = ContainsIgnoringCase(options.Header("Public"), "GET_PARAMETER");
      reply = Ask("DESCRIBE", connection->target, {{"Accept", "application/sdp"}});
      // Only a status from 300 to 399 leads on. If the fifth answer is still a redirection, the
      // loop ends and it is refused below like any other failure.
      if (reply.status / 100 != 3) break;
      std::optional<net::Url> next = net::ParseUrl(reply.Header("Location"));
      const bool isAllowed = next && (next->scheme == "rtsps" || (next->scheme == "rtsp" && !connection->IsSecure()));
      if (!isAllowed)
        return Fail("REDIRECTED TO WHAT IS NOT SUPPORTED"), ConnectResult{.status = network_status::NotSupported};
      // Once a redirection has led from host A to host B, the password stays hidden even if the
      // next one leads back to A. Only a login in the new URL itself lifts this.
      mayShowPassword = !next->user.empty() || (mayShowPassword && net::EqualsIgnoringCase(next->host, url.host));
      if (next->user.empty()) std::tie(next->user, next->password) = std::tie(url.user, url.password);
      if (next->scheme == "rtsps") transport = RtspTransport::Tcp;
      url = *next;
    }
    if (!reply.IsSuccess()) return Refuse("DESCRIBE", reply);
    return {.isConnected = true};
  }

  network::RtspReply Ask(const std::string& method, const std::string& url, net::Headers headers = {}) {
    // The first successful SETUP brings the session, so the SETUPs of further media join it
    // instead of opening others.
    if (!session.empty()) headers.push_back({"Session", session});
    return connection->Requests().Ask(method, url, headers);
  }

  ConnectResult SetUp(const network::RtspReply& description) {
    const SdpSession announced = ReadSdp(description.body);
    std::string base = connection->target;
    // Content-Base comes last and so wins over Content-Location. A relative value is ignored, as
    // it couldn't serve as a base.
    for (const char* name : {"Content-Location", "Content-Base"})
      if (const std::string_view given = description.Header(name); given.find("://") != given.npos) base = given;
    sessionUrl = ResolveControl(base, announced.control);
    network::RtspReply refusal;
    // One medium that can be set up is enough to play. Of the refusals the first with a status is
    // kept, and it is reported only if no route remains.
    for (const SdpMedium& medium : announced.media) {
      const bool isOrdered = transport == RtspTransport::Tcp || transport == RtspTransport::HttpTunnel;
      MediumRoute route = {.medium = OpenMedium(medium, isOrdered)};
      if (!route.medium) continue;
      route.url = ResolveControl(sessionUrl, medium.control);
      network::RtspReply reply = SetUpRoute(route, medium.address.empty() ? announced.address : medium.address);
      if (reply.IsSuccess())
        routes.push_back(std::move(route));
      else if (!refusal.status)
        refusal = std::move(reply);
    }
    BeginSession();
    if (!routes.empty()) return {.isConnected = true};
    return Refuse("SETUP", refusal);
  }

  network::RtspReply SetUpRoute(MediumRoute& route, const std::string& group) {
    const std::string server = connection->PeerAddress();
    // The count of routes grows only with a success, so a refused medium leaves its number to the
    // next one.
    const std::string wanted = OfferTransport(route, transport, routes.size(), server);
    if (wanted.empty()) return {};
    network::RtspReply reply = Ask("SETUP", route.url, {{"Transport", wanted}});
    if (!reply.IsSuccess()) return reply;
    const std::string_view given = reply.Header("Session");
    // From "12345678;timeout=30" the session is 12345678, and a keep-alive becomes due after 15 s
    // without a request. A timeout of zero is ignored, since it would make one due all the time.
    if (!given.empty()) session = net::Trim(given.substr(0, given.find(';')));
    if (const auto timeout = net::ParseNumber<int>(ParameterOf(given, "timeout")); timeout && *timeout > 0)
      sessionTimeout = std::chrono::seconds(*timeout);
    // An agreement that can't be used is treated as if the server had refused the transport, which
    // lets Connect try TCP.
    const bool isAgreed = TakeTransport(route, reply.Header("Transport"), server, group);
    return isAgreed ? reply : network::RtspReply{UnsupportedTransport};
  }

  ConnectResult Play() {
    // This must come before PLAY, as datagrams may follow the reply at once.
    OpenFirewalls(routes);
    const network::RtspReply reply = Ask("PLAY", sessionUrl, {{"Range", "npt=0.000-"}});
    if (!reply.IsSuccess()) return Refuse("PLAY", reply);
    TakeRtpInfo(routes, reply.Header("RTP-Info"));
    std::vector<uint8_t> channels;
    for (const MediumRoute& route : routes)
      if (route.channels[0] && !route.medium->Description().isRaw) channels.push_back(*route.channels[0]);
    connection->Requests().reader.SkipDamage(channels);
    // All clocks start together here. Otherwise the time spent on connecting, or on an earlier
    // session, would count as silence.
    playedAt = lastHeard = lastRequest = Clock::now();
    countedAt = NowInTicks();
    breaksBefore = 0;
    isPlaying = true;
    return {.isConnected = true};
  }

  // Says goodbye only where a session is playing and its connection still works, and doesn't look
  // at the reply. What belongs to the session is then reset for the next Connect, but
  // mayChangeToTcp isn't.
  void Disconnect() {
    if (connection && isPlaying && !hasLostConnection) {
      deadline = Clock::now() + GoodbyeLimit;
      isLeaving = true;                           // a camera that gets no TEARDOWN goes on sending
      connection->Requests().reconnect = nullptr; // many servers end the connection with their reply
      Ask("TEARDOWN", sessionUrl);
      isLeaving = false;
    }
    isPlaying = hasLostConnection = hasAskedForSign = hasRenewedLogin = false;
    connection.reset();
    routes.clear();
    session.clear();
    sessionTimeout = DefaultSessionTimeout;
  }

  // ---- Media

  // Some servers close the connection once they play over UDP.
  bool TakeFromConnection() {
    network::RtspReader& reader = connection->Requests().reader;
    std::string bytes;
    // A lost connection is only noted here. Bytes that came with it are still parsed, and
    // CheckPeer decides how long to go on.
    if (!connection->Socket().ReceiveAvailable(bytes)) {
      hasLostConnection = true;
      lostAt = Clock::now();
    }
    if (!bytes.empty()) lastHeard = Clock::now();
    reader.Add(bytes);
    // One read may bring several frames and messages, or only a part of one, so the reader is
    // emptied until it needs more.
    for (;;) {
      const network::RtspReader::Result result = reader.Next();
      if (result == network::RtspReader::Result::NeedsMore) return true;
      if (result == network::RtspReader::Result::Frame) {
        TakeInterleaved(reader.channel, reader.frame);
      } else if (result != network::RtspReader::Result::Message) {
        return Fail("NO RTSP");
      } else if (!TakeMessage(reader.message)) {
        return false;
      }
    }
  }

  bool TakeMessage(network::RtspMessage& message) {
    if (!message.IsResponse()) return Answer(message);
    const network::RtspReply reply = network::TakeReply(message);
    // Any reply is the sign of life that CheckPeer has asked for, even a refusal.
    hasAskedForSign = false;
    if (reply.status == SessionNotFound) return Fail("THE SERVER HAS ENDED THE SESSION");
    // The server has ended the login, which is renewed once: cameras lock an account after a few refusals.
    const bool mustLogIn = reply.status == network_status::Unauthorized && !std::exchange(hasRenewedLogin, true);
    // After a new login the keep-alive is repeated at once. Any other refusal makes the next one
    // an OPTIONS, which servers are more likely to know.
    if (mustLogIn && connection->Requests().LogIn(reply.headers))
      KeepAlive();
    else if (!reply.IsSuccess())
      hasGetParameter = false;
    // A success permits another renewal later on, so only refusals in a row are limited.
    if (reply.IsSuccess()) hasRenewedLogin = false;
    return true;
  }

  // The server may ask, too.
  bool Answer(const network::RtspMessage& message) {
    constexpr int Ok = 200, NotImplemented = 501;
    const std::string& method = message.words[0];
    if (method == "TEARDOWN") return Fail("THE SERVER HAS ENDED THE SESSION");
    const bool isKnown = method == "OPTIONS" || method == "GET_PARAMETER" || method == "SET_PARAMETER";
    connection->Send(net::FormatHead("RTSP/1.0", isKnown ? Ok : NotImplemented,
                                     {{"CSeq", std::string(net::FindHeader(message.headers, "CSeq"))}}));
    return true;
  }

  // Doesn't wait for the reply, which would hold up the media. TakeMessage gets it during a later
  // round of Read.
  void KeepAlive() {
    lastRequest = Clock::now();
    net::Headers headers;
    if (!session.empty()) headers.push_back({"Session", session});
    connection->Requests().Send(hasGetParameter ? "GET_PARAMETER" : "OPTIONS", sessionUrl, headers);
  }

  // Returns false when the server has gone, whether it has said so or not.
  bool CheckPeer() {
    const Clock::time_point now = Clock::now();
    if (request.isClosed()) return false;
    if (now > deadline) return Fail("TIMED OUT");
    // Comes before the check for a lost connection, because a server that has closed it may still
    // be reached again over TCP.
    if (transport == RtspTransport::UdpThenTcp && mayChangeToTcp && (AreDatagramsBlocked() || DoLossesGoOn()))
      return ChangeToTcp();
    if (now - lastReports > ReportPeriod) SendReports();
    if (hasLostConnection) return MayStillHaveMedia(now) || Fail("THE SERVER HAS GONE");
    // After 4 s without a byte the server is asked, and after 10 s it is given up.
    if (now - lastHeard > SilenceLimit && !hasAskedForSign) {
      hasAskedForSign = true;
      KeepAlive();
    }
    if (hasAskedForSign && now - lastHeard > SilenceLimit + AnswerLimit) return Fail("THE SERVER HAS FALLEN SILENT");
    if (now - lastRequest > sessionTimeout / 2) KeepAlive();
    return !HaveAllEnded() || Fail("THE STREAM HAS ENDED");
  }

  // Datagrams may still come without the connection.
  bool MayStillHaveMedia(Clock::time_point now) const {
    // Over TCP there are no such sockets, so the loss of the connection ends the input at once.
    const bool hasSockets =
        std::ranges::any_of(routes, [](const MediumRoute& route) { return route.sockets[0] != nullptr; });
    return hasSockets && now - std::max(lostAt, lastHeard) < LeftoverLimit;
  }

  // A firewall lets the RTSP connection pass and drops the datagrams.
  bool AreDatagramsBlocked() const { return !HasMedia() && Clock::now() - playedAt > UdpSilenceLimit; }

  // Each loss costs the picture until the next key frame, for which some cameras take a minute.
  bool DoLossesGoOn() {
    constexpr int MostBreaks = 2;
    constexpr Ticks Period = 20s, LongestBreak = 4s;
    const int64_t now = NowInTicks();
    int breaks = 0;
    bool isLong = false;
    for (const MediumRoute& route : routes) {
      breaks += route.medium->Breaks();
      isLong |= Ticks(now - route.medium->BrokenSince().value_or(now)) > LongestBreak;
    }
    // The breaks are counted from a mark that moves on every 20 s. If it stood at 5, a total of 8
    // within that time is one too many; after it, 8 becomes the new mark.
    if (Ticks(now - countedAt) > Period) {
      countedAt = now;
      breaksBefore = breaks;
    }
    const bool isOutage = Clock::now() - lastHeard > 1s; // TCP wouldn't get through either
    return !isOutage && (isLong || breaks - breaksBefore > MostBreaks);
  }

  // Happens once at most for each input, even where it falls back to UDP. HasMedia must be asked
  // first, since Connect clears the routes, and the deadline is put back because connecting moves
  // it.
  bool ChangeToTcp() {
    const Clock::time_point kept = deadline;
    const bool hadMedia = HasMedia();
    mayChangeToTcp = false;
    const bool isConnected = Connect(RtspTransport::Tcp).isConnected ||
                             (hadMedia && Connect(RtspTransport::UdpThenTcp).isConnected); // the server has no TCP
    deadline = kept;
    return isConnected;
  }

  bool HaveAllEnded() const {
    const int64_t now = NowInTicks();
    // Every sender must have said goodbye and then been quiet for a second, so that late packets
    // still get through and one ended medium doesn't stop the others.
    return std::ranges::all_of(routes, [&](const MediumRoute& each) {
      const RtpReceiver& receiver = each.medium->Receiver();
      return receiver.HasEnded() && now - receiver.LastArrival() > Ticks(LeftoverLimit).count();
    });
  }

  void SendReports() {
    lastReports = Clock::now();
    for (MediumRoute& route : routes) {
      const std::string report = route.medium->WriteReport(NowInTicks());
      if (report.empty()) continue;
      // A report goes the way its medium came: to the peer's second port once that is known, or as
      // a frame on the second channel.
      if (route.sockets[1] && route.peers[1].port) route.sockets[1]->Send(route.peers[1], report);
      std::string framed;
      if (route.channels[1]) network::AppendFrame(framed, *route.channels[1], report);
      if (!framed.empty()) connection->Send(framed);
    }
  }

  RtspTransport transport = RtspTransport::UdpThenTcp;
  // Built in place for each server, since its callbacks point to it and it can't be moved.
  std::optional<RtspConnection> connection;
  std::string session, sessionUrl;
  std::chrono::milliseconds sessionTimeout = DefaultSessionTimeout;
  bool isPlaying = false, isLeaving = false, hasGetParameter = false;
  bool hasLostConnection = false, hasAskedForSign = false, hasRenewedLogin = false, mayChangeToTcp = true;
  int breaksBefore = 0;
  Clock::time_point playedAt, lostAt, lastRequest, lastReports;
  // With breaksBefore, the mark from which DoLossesGoOn counts.
  int64_t countedAt = 0;
};

} // namespace

std::unique_ptr<NetworkInput> MakeRtspInput(const InputRequest& request) {
  return std::make_unique<RtspInput>(request);
}

} // namespace orva::source
