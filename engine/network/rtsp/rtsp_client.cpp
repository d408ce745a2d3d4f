/*
 * Serves one RTSP connection. Bytes arrive in OnData, directly or decoded from a tunnel, and
 * Process takes messages from the reader: frames go to the playbacks, and requests go to Handle,
 * which checks version, method, access and session before it calls the method's function. An
 * Answer with a value is sent by Respond; an empty one means that the reply is already sent, will
 * come later or isn't due. The request and sessionId are shared by these functions and describe
 * one request at a time, so Process stops while the host is working on one.
 */
#include "engine/network/rtsp/rtsp_client.h"

#include "companions/log.h"
#include "companions/net/encoding.h"

namespace orva::network {
namespace {

enum Status : int {
  BadRequest = 400,
  Unauthorized = 401,
  NotFound = 404,
  TooLarge = 413,
  NotEnoughBandwidth = 453,
  SessionNotFound = 454,
  InvalidInThisState = 455,
  UnsupportedTransport = 461,
  NotImplemented = 501,
  Unavailable = 503,
  UnsupportedVersion = 505,
  UnsupportedOption = 551
};

constexpr std::chrono::seconds RequestLimit{10}; // from its first byte to its last
// The pending limit leaves room for a body of the largest size together with its head and some of
// what follows.
constexpr size_t MaxPlaybacks = 4, MaxPendingBytes = 2 * RtspReader::MaxBodyBytes;
constexpr int MaxRefusedLogins = 8;
constexpr std::string_view MediumPrefix = "/trackID=";

} // namespace

// The addresses are set once, because Handle replaces just the method, target, headers and body of
// this request.
RtspClient::RtspClient(RtspService& service, std::unique_ptr<net::TcpConnection> accepted)
    : service(service), connection(std::move(accepted)) {
  request.local = connection->Local();
  request.remote = connection->Remote();
  connection->SetHandlers({.onData = [this](std::string_view bytes) { OnData(bytes); },
                           .onClosed = [this] { Forget(); },
                           .onDrained = [this] { OnDrained(); }});
}

// The decoder starts afresh before it gets the text that came along with the new connection; a
// remainder from the former one would garble it. When the input closes, only the tunnel goes: the
// client and its playbacks stay until a new one is attached or the time runs out.
void RtspClient::AttachTunnel(std::unique_ptr<net::TcpConnection> input, std::string_view received) {
  tunnel = std::move(input);
  tunnel->SetHandlers(
      {.onData = [this](std::string_view text) { OnTunnelData(text); }, .onClosed = [this] { tunnel.reset(); }});
  decoder = {};
  OnTunnelData(received);
}

// A client is overdue when a request stays incomplete for too long, or when there is no sign of
// life. Interleaved playback counts as a sign at this very moment; other playbacks count with
// their last datagram. A time-out of 60 s thus allows 66 s.
bool RtspClient::IsOverdue(Clock::time_point now) const {
  if (incompleteSince && now - *incompleteSince > RequestLimit) return true;
  Clock::time_point lastSign = lastHeard;
  for (const auto& [id, playback] : playbacks)
    lastSign = std::max(lastSign, playback->IsPlayingInterleaved() ? now : playback->lastDatagram);
  // Some clients send their keep-alive only at the time-out, so a little more is allowed.
  return now - lastSign > net::Milliseconds(service.context.settings.sessionTimeout) * 11 / 10;
}

void RtspClient::OnTunnelData(std::string_view text) {
  const auto bytes = decoder.Decode(text);
  if (bytes)
    OnData(*bytes);
  else
    Forget();
}

void RtspClient::OnData(std::string_view bytes) {
  // After a refusal the connection may still bring bytes, which must not start new requests.
  if (isClosing) return;
  reader.Add(bytes);
  if (reader.PendingBytes() > MaxPendingBytes)
    Forget();
  else
    Process();
}

void RtspClient::OnDrained() {
  replies.OnDrained();
  for (const auto& [id, playback] : playbacks) playback->OnDrained();
}

void RtspClient::Process() {
  // Handling a message can lead to Forget, which may drop the last other reference to this client
  // while the loop still uses its members.
  const auto self = shared_from_this();
  // While the host has a request, later ones wait in the reader. This keeps the responses in order
  // and leaves the request intact for Respond; PassParameters calls Process again afterwards.
  while (!awaitsHost && !isClosing) {
    const RtspReader::Result result = reader.Next();
    if (result == RtspReader::Result::Malformed) return Refuse(BadRequest);
    if (result == RtspReader::Result::TooLarge) return Refuse(TooLarge);
    if (result == RtspReader::Result::NeedsMore) {
      // The time is that of the first incomplete piece and isn't renewed by later ones, so a
      // request that trickles in still meets its limit.
      if (!incompleteSince && reader.PendingBytes()) incompleteSince = Clock::now();
      return;
    }
    incompleteSince.reset();
    lastHeard = Clock::now();
    if (result == RtspReader::Result::Frame) {
      // The frame goes to all playbacks, since each compares the channel with its own back
      // channel.
      for (const auto& [id, playback] : playbacks) playback->OnFrame(reader.channel, reader.frame);
    } else if (Answer answer = Handle(reader.message)) {
      Respond(std::move(*answer));
    }
  }
}

// The order of the checks decides what a client learns: OPTIONS and unknown methods are answered
// without a login, while the rest need one. The fields are stored in the request first, because
// Respond takes the CSeq from there even for a refusal.
RtspClient::Answer RtspClient::Handle(RtspMessage& message) {
  static constexpr struct {
    std::string_view name;
    Answer (RtspClient::*handle)(const Target&);
  } methods[] = {{"DESCRIBE", &RtspClient::Describe},
                 {"SETUP", &RtspClient::SetUp},
                 {"PLAY", &RtspClient::Play},
                 {"PAUSE", &RtspClient::Pause},
                 {"TEARDOWN", &RtspClient::TearDown},
                 {"GET_PARAMETER", &RtspClient::PassParameters},
                 {"SET_PARAMETER", &RtspClient::PassParameters}};

  if (message.IsResponse()) return std::nullopt;
  request.method = message.words[0];
  request.target = message.words[1];
  request.headers = std::move(message.headers);
  request.body = std::move(message.body);
  const std::string_view sessionField = request.Header("Session");
  // The field may have parameters: "1F2E;timeout=60" gives "1F2E".
  sessionId = net::Trim(sessionField.substr(0, sessionField.find(';')));
  if (message.words[2] != "RTSP/1.0") {
    Refuse(message.words[2].starts_with("RTSP/") ? UnsupportedVersion : BadRequest);
    return std::nullopt;
  }
  if (request.method == "OPTIONS") {
    std::string names = "OPTIONS";
    for (const auto& method : methods) names.append(", ").append(method.name);
    return net::HttpResponse{.headers = {{"Public", names}}};
  }
  const auto method = std::ranges::find_if(methods, [&](const auto& row) { return row.name == request.method; });
  if (method == std::end(methods)) return net::HttpResponse{NotImplemented};
  // An empty result has two meanings, access granted or connection refused; isClosing tells them
  // apart.
  if (Answer refusal = CheckAccess(); refusal || isClosing) return refusal;
  const Target target = FindTarget();
  // Without this, a SETUP with an outdated identifier would quietly create a new session.
  if (!sessionId.empty() && !target.playback) return net::HttpResponse{SessionNotFound};
  return (this->*method->handle)(target);
}

// One successful login holds for the rest of the connection. A request without a login also counts
// as refused, since clients usually begin with one to get the challenge; eight are answered with
// challenges, and the ninth ends the connection.
RtspClient::Answer RtspClient::CheckAccess() {
  const SenderSettings& settings = service.context.settings;
  if (settings.HasLogin() && !isLoggedIn) {
    const net::Authenticator::Login login = authenticator.Check(request, settings.account);
    isLoggedIn = login.user.has_value();
    if (!isLoggedIn && !request.Header("Authorization").empty())
      CompanionLog("[NETWORK] RTSP: a login from %s is refused", Address().c_str());
    if (!isLoggedIn && ++refusedLogins > MaxRefusedLogins) {
      Refuse(Unauthorized);
      return std::nullopt;
    }
    if (!isLoggedIn) return net::HttpResponse{Unauthorized, login.challenges};
  }
  // A required feature that isn't known must be refused by name. WantsBackChannel relies on this
  // check and merely looks whether the field is there.
  for (const std::string_view feature : net::Split(request.Header("Require"), ','))
    if (feature != BackChannel::Feature)
      return net::HttpResponse{UnsupportedOption, {{"Unsupported", std::string(feature)}}};
  return std::nullopt;
}

// The path "/yard/trackID=1" gives medium 1 and the stream "yard"; without the suffix, the medium
// stays empty. Parts that match nothing are left null for the method to judge.
RtspClient::Target RtspClient::FindTarget() const {
  Target target;
  if (const auto playback = playbacks.find(sessionId); playback != playbacks.end())
    target.playback = playback->second.get();
  const std::string fullPath = request.Path();
  std::string_view path = fullPath;
  if (const size_t at = path.rfind(MediumPrefix); at != path.npos) {
    // A number that can't be read becomes the largest one, which SetUp answers with 404 instead of
    // taking it for medium 0.
    target.medium = net::ParseNumber<uint32_t>(path.substr(at + MediumPrefix.size())).value_or(UINT32_MAX);
    path = path.substr(0, at);
  }
  for (RtspStream& stream : service.streams)
    if (net::Split(path, '/') == net::Split(stream.fanOut.session.name, '/')) target.stream = &stream;
  return target;
}

bool RtspClient::WantsBackChannel() const { return !request.Header("Require").empty(); } // all else has been refused

// The URL has the host as the client wrote it, since a router may stand between us.
std::string RtspClient::BaseUrl(const RtspStream& stream) const {
  // A target that isn't a full URL leaves the local address as the best guess.
  net::Url url = net::ParseUrl(request.target)
                     .value_or(net::Url{"rtsp", "", "", request.local.address, request.local.port, "", ""});
  // The path ends in a slash, so that "trackID=1" can be appended to it, as RtpInfo does. The name
  // "yard/2" gives "/yard/2/".
  url.path = "/";
  for (const std::string_view part : net::Split(stream.fanOut.session.name, '/'))
    url.path += net::PercentEncode(part) + "/";
  url.query.clear();
  return url.WithoutLogin();
}

// The Session field depends on the playbacks as they are now: SetUp has just added its identifier,
// and TearDown has removed it. If the reply can't be sent, the client is given up.
void RtspClient::Respond(net::HttpResponse response) {
  net::Headers headers{{"CSeq", std::string(request.Header("CSeq"))}, {"Server", "Orva"}};
  if (playbacks.contains(sessionId))
    headers.push_back(
        {"Session", sessionId + ";timeout=" + std::to_string(service.context.settings.sessionTimeout.count())});
  headers.insert(headers.end(), response.headers.begin(), response.headers.end());
  if (!response.body.empty()) headers.push_back({"Content-Length", std::to_string(response.body.size())});
  if (replies.Send(*connection, net::FormatHead("RTSP/1.0", response.status, headers) + response.body)) return;
  isClosing = true;
  Forget();
}

// The playbacks go first, so that the last response names no session and no more media is started
// for them. isClosing is set after Respond and makes OnData and Process ignore further input.
void RtspClient::Refuse(int status) {
  playbacks.clear();
  Respond({status});
  isClosing = true;
  connection->Finish();
}

RtspClient::Answer RtspClient::Describe(const Target& target) {
  if (!target.stream || target.medium) return net::HttpResponse{NotFound};
  return net::HttpResponse{.headers = {{"Content-Type", "application/sdp"}, {"Content-Base", BaseUrl(*target.stream)}},
                           .body = service.Describe(*target.stream, request, WantsBackChannel())};
}

RtspClient::Answer RtspClient::SetUp(const Target& target) {
  // The number after the last medium is the back channel. With two media, 0 and 1 are media, 2 is
  // the back channel and 3 is not found; a URL without a number means 0.
  if (!target.stream || target.medium.value_or(0) > target.stream->MediumCount()) return net::HttpResponse{NotFound};
  // A session can get more media only while it isn't playing, and only from its own stream.
  if (target.playback && (target.playback->IsPlaying() || &target.playback->stream != target.stream))
    return net::HttpResponse{InvalidInThisState};
  if (!target.playback && playbacks.size() >= MaxPlaybacks) return net::HttpResponse{NotEnoughBandwidth};
  // A new playback stays out of the map until it accepts a transport. If it accepts none, it is
  // destroyed on return and no session remains.
  auto created = target.playback ? nullptr : std::make_unique<RtspPlayback>(service, *target.stream, *connection);
  // Transports are tried in the order the client lists them, and the first that fits is used.
  for (const Transport& transport : ParseTransports(request.Header("Transport"))) {
    const std::string accepted = (created ? *created : *target.playback).SetUp(target.medium.value_or(0), transport);
    if (accepted.empty()) continue;
    // Storing the identifier in sessionId as well lets Respond name the new session.
    if (created) playbacks[sessionId = net::ToHex(net::RandomBytes(8))] = std::move(created);
    return net::HttpResponse{.headers = {{"Transport", accepted}}};
  }
  return net::HttpResponse{UnsupportedTransport};
}

RtspClient::Answer RtspClient::Play(const Target& target) {
  if (!target.playback) return net::HttpResponse{SessionNotFound};
  net::HttpResponse response{.headers = {{"Range", "npt=0.000-"}}};
  if (const std::string info = target.playback->RtpInfo(BaseUrl(target.playback->stream)); !info.empty())
    response.headers.push_back({"RTP-Info", info});
  // Media may share this connection, and Play can start sending at once, so the response has to be
  // ahead of it.
  Respond(std::move(response)); // before the first packet
  target.playback->Play();
  return std::nullopt;
}

// The playback keeps its routes, so a later PLAY needs no new SETUP.
RtspClient::Answer RtspClient::Pause(const Target& target) {
  if (!target.playback) return net::HttpResponse{SessionNotFound};
  target.playback->Pause();
  return net::HttpResponse{};
}

RtspClient::Answer RtspClient::TearDown(const Target& target) {
  if (!target.playback) return net::HttpResponse{SessionNotFound};
  // This destroys target.playback, which must not be used from here on.
  playbacks.erase(sessionId);
  return net::HttpResponse{};
}

RtspClient::Answer RtspClient::PassParameters(const Target& target) {
  if (net::Trim(request.body).empty()) return net::HttpResponse{}; // a keep-alive
  const RtspStream* stream = target.playback ? &target.playback->stream : target.stream;
  if (!stream) return net::HttpResponse{NotFound};
  // The task runs for the host and holds copies, with a weak reference to the client, which may be
  // gone by the time the host answers. Its result is posted back to the loop, where the client's
  // members are used. If the host takes no task, awaitsHost stays false and the client gets 503.
  awaitsHost = service.context.host.Post([pass = request.method == "GET_PARAMETER" ? GetParameters : SetParameters,
                                          session = stream->fanOut.session.number, body = request.body,
                                          loop = service.context.loop.MakePoster(),
                                          client = weak_from_this()](const auto& host) {
    loop.Post([client, response = pass(host, session, body)] {
      const auto self = std::static_pointer_cast<RtspClient>(client.lock());
      if (!self) return;
      self->awaitsHost = false;
      self->Respond(response);
      // Requests that arrived in the meantime are still in the reader, and nothing else would take
      // them up before new bytes come.
      self->Process();
    });
  });
  return awaitsHost ? Answer() : net::HttpResponse{Unavailable};
}

} // namespace orva::network
