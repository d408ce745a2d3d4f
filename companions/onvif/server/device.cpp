#include "companions/onvif/server/device.h"

#include "companions/log.h"

#include <thread>

namespace orva::onvif {
namespace {

constexpr size_t LongestName = 64; // characters

constexpr struct {
  XmlNamespace name;
  const Operations& (*operations)();
} Services[] = {{ns::Device, DeviceOperations},
                {ns::Media, MediaOperations},
                {ns::Ptz, PtzOperations},
                {ns::Custom, CustomOperations}};

constexpr Fault NotWellFormed{Fault::Side::Sender, "WellFormed", nullptr, "The request is not a SOAP message"};
constexpr Fault NotAuthorized{Fault::Side::Sender, "NotAuthorized", nullptr, "Sender not authorized"};
constexpr Fault NotSupported{Fault::Side::Receiver, "ActionNotSupported", nullptr, "The operation is not supported"};

net::HttpResponse SoapResponse(int status, std::string body) {
  return {status, {{"Content-Type", SoapContentType}}, std::move(body)};
}

net::HttpResponse FaultResponse(const Fault& fault) {
  const bool isSenders = fault.side == Fault::Side::Sender;
  OutgoingMessage message({ns::Errors});
  const Writer element = message.Body().Add("s:Fault");
  const Writer code = element.Add("s:Code").Put("s:Value", isSenders ? "s:Sender" : "s:Receiver");
  const Writer subcode = code.Add("s:Subcode").Put("s:Value", ns::Errors(fault.subcode));
  if (fault.detail) subcode.Add("s:Subcode").Put("s:Value", ns::Errors(fault.detail));
  element.Add("s:Reason").Put("s:Text", fault.reason).LastChild().Set("xml:lang", "en");
  return SoapResponse(isSenders ? 400 : 500, message.Text());
}

net::HttpResponse Challenge(const net::Headers& challenges) {
  net::HttpResponse response = FaultResponse(NotAuthorized);
  response.status = 401;
  std::ranges::copy(challenges, std::back_inserter(response.headers));
  return response;
}

} // namespace

Fault InvalidValue(const char* detail, const char* reason) {
  return {Fault::Side::Sender, "InvalidArgVal", detail, reason};
}

Fault Impossible(const char* detail, const char* reason) { return {Fault::Side::Receiver, "Action", detail, reason}; }

std::string ReadName(Element element) {
  const std::string name = ToXmlText(element.Text());
  if (size_t(std::ranges::count_if(name, [](char byte) { return (byte & 0xC0) != 0x80; })) > LongestName)
    throw InvalidValue(nullptr, "The name is too long");
  return name;
}

Entity Model::EntityOf(const std::string& token, uint32_t useCount) const {
  const auto named = names.find(token);
  return {token, named == names.end() || named->second.empty() ? token : named->second, useCount};
}

std::vector<std::string> Model::Scopes() const {
  std::vector scopes = {MakeScope("Profile", "Streaming"), MakeScope("type", "video_encoder")};
  if (!audioEncoders.empty()) scopes.push_back(MakeScope("type", "audio_encoder"));
  if (!ptzNodes.empty()) scopes.push_back(MakeScope("type", "ptz"));
  scopes.push_back(MakeScope("hardware", identity.model));
  scopes.push_back(MakeScope("name", identity.name));
  scopes.push_back(MakeScope("location", identity.location));
  return scopes;
}

Device::Device(Identity identity, RequestHandler& handler) : handler(handler) { model.identity = std::move(identity); }

net::HttpResponse Device::Answer(const net::HttpRequest& request) {
  if (request.method != "POST") return {405, {{"Allow", "POST"}}};
  // Some HTTP clients fetch the challenge with an empty body before they send the real one.
  if (request.body.empty()) return Challenge(digests.Challenges());
  const auto message = IncomingMessage::Parse(request.body);
  if (!message) return FaultResponse(NotWellFormed);
  const Element payload = message->Payload();
  // The namespace selects the service, not the path: many clients have paths of their own built in.
  for (const auto& service : Services) {
    const auto found = service.operations().find(payload.Name());
    if (payload.Namespace() != service.name.uri || found == service.operations().end()) continue;
    if (found->second.needsLogin)
      if (auto refusal = RefuseLogin(request, message->Header())) return *refusal;
    try {
      return SoapResponse(200, Run(found->second, service.name, payload, request.local));
    } catch (const Fault& fault) {
      CompanionLog("[ONVIF] %s from %s is refused: %s", found->first.c_str(), request.remote.address.c_str(),
                   fault.reason);
      return FaultResponse(fault);
    }
  }
  return FaultResponse(NotSupported);
}

std::optional<net::HttpResponse> Device::RefuseLogin(const net::HttpRequest& request, Element header) {
  const Account account = WithModel([&](const Model& model) { return model.account.value_or(defaultAccount); });
  const Element token = header["Security"]["UsernameToken"];
  if (!token) {
    const net::Authenticator::Login login = digests.Check(request, account);
    if (login.user) return std::nullopt;
    if (!request.Header("Authorization").empty())
      CompanionLog("[ONVIF] an HTTP login from %s is refused", request.remote.address.c_str());
    return Challenge(login.challenges);
  }
  const char* const reason = tokens.Refusal(token, account, UtcNow());
  if (!reason) {
    // Some clients keep their nonce for a whole second, so only the milliseconds of Created tell their tokens apart.
    // After a faster answer, their next request would look like a replay. Strangers must not hold up the server so.
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
    return std::nullopt;
  }
  CompanionLog("[ONVIF] a login from %s is refused: %s", request.remote.address.c_str(), reason);
  return FaultResponse(NotAuthorized);
}

std::string Device::Run(const Operation& operation, XmlNamespace service, Element request, const net::Endpoint& local) {
  OutgoingMessage message({ns::Schema, ns::Device, ns::Media, ns::Ptz, ns::Custom});
  Call call{model, local, request, message.Body().Add(service(request.Name()) + "Response")};
  WithModel([&](Model&) { operation.run(call); });
  for (const Notice& notice : call.notices) notice(handler);
  return message.Text();
}

std::optional<Device::Clock::time_point> Device::StopOverdueMoves(Clock::time_point now) {
  std::vector<uint32_t> overdue;
  std::optional<Clock::time_point> next;
  WithModel([&](Model& model) {
    for (auto& [node, state] : model.ptzStates) {
      if (!state.deadline) continue;
      if (*state.deadline > now) {
        next = std::min(next.value_or(*state.deadline), *state.deadline);
      } else {
        state.EndMovement();
        overdue.push_back(node);
      }
    }
  });
  for (const uint32_t node : overdue) handler.StopMoving(node);
  return next;
}

} // namespace orva::onvif
