#include "companions/onvif/discovery/messages.h"

#include "companions/net/adapters.h"
#include "companions/net/encoding.h"
#include "companions/net/url.h"
#include "companions/onvif/schema.h"
#include "companions/onvif/security.h"

namespace orva::onvif {
namespace {

constexpr XmlNamespace Addressing{"wsa", "http://schemas.xmlsoap.org/ws/2004/08/addressing"};
constexpr XmlNamespace Discovery{"d", "http://schemas.xmlsoap.org/ws/2005/04/discovery"};
constexpr XmlNamespace Network{"tdn", "http://www.onvif.org/ver10/network/wsdl"};
constexpr const char* Everybody = "urn:schemas-xmlsoap-org:ws:2005:04:discovery";
constexpr const char* Anonymous = "http://schemas.xmlsoap.org/ws/2004/08/addressing/role/anonymous";
constexpr size_t LongestMessageId = 256; // it is echoed, and the sender's address may be forged

struct Message : OutgoingMessage {
  Message(const char* action, const std::string& id, const char* to)
      : OutgoingMessage({Addressing, Discovery, Network, ns::Device}), payload(Body().Add(Discovery(action))) {
    Header().Put("wsa:MessageID", id).Put("wsa:To", to).Put("wsa:Action", std::string(Discovery.uri) + "/" + action);
  }

  void Number(Sequence sequence) {
    Header().Add("d:AppSequence").Set("InstanceId", sequence.instance).Set("MessageNumber", sequence.message);
  }

  const Writer payload;
};

void WriteDevice(Writer element, const Announcement& device) {
  std::string scopes;
  for (const std::string& scope : device.scopes) scopes.append(scopes.empty() ? "" : " ").append(scope);
  element.Add("wsa:EndpointReference").Put("wsa:Address", device.uuid);
  element.Put("d:Types", "tdn:NetworkVideoTransmitter tds:Device")
      .Put("d:Scopes", scopes)
      .Put("d:XAddrs", "http://" + device.service.Text() + DeviceServicePath)
      .Put("d:MetadataVersion", 1);
}

std::string MakeNotice(const char* action, const Announcement& device, Sequence sequence) {
  Message message(action, RandomUuid(), Everybody);
  message.Number(sequence);
  WriteDevice(message.payload, device);
  return message.Text();
}

// "Device" is also a type of the printers and file servers that share the group, so there the namespace counts. With
// the other name it must not: clients get it wrong.
bool HasType(const std::string& type, Element context) {
  const std::string name = type.substr(type.find(':') + 1);
  return name == "NetworkVideoTransmitter" || (name == "Device" && context.NamespaceOf(type) == ns::Device.uri);
}

// Printers and computers answer, too, when all devices are asked, and say what they are. Some cameras don't.
bool IsOnvifDevice(Element match) {
  constexpr std::string_view Scheme = "onvif://", Namespaces = "http://www.onvif.org/";
  const std::vector<std::string> types = SplitList(match["Types"].Text()), scopes = SplitList(match["Scopes"].Text());
  const auto isOnvifType = [&](const std::string& type) {
    return HasType(type, match["Types"]) || std::string(match["Types"].NamespaceOf(type)).starts_with(Namespaces);
  };
  const auto isOnvifScope = [&](const std::string& scope) {
    return net::EqualsIgnoringCase(scope.substr(0, Scheme.size()), Scheme);
  };
  return (types.empty() && scopes.empty()) || std::ranges::any_of(types, isOnvifType) ||
         std::ranges::any_of(scopes, isOnvifScope);
}

bool HasScope(const Announcement& device, std::string asked) {
  if (!asked.ends_with('/')) asked += '/';
  return std::ranges::any_of(device.scopes, [&](const std::string& scope) {
    return (net::PercentDecode(scope) + "/").starts_with(net::PercentDecode(asked));
  });
}

// A device lists the addresses of all its adapters, some of which can't be reached from here: that of another network,
// 127.0.0.1, or a name that no server knows. Where it has none in the network that it answers from, the sender's does.
std::optional<net::Url> ChooseAddress(const std::string& list, const std::string& sender) {
  const auto isNear = [&, adapters = net::ListAdapters()](const std::string& host) {
    return std::ranges::any_of(adapters,
                               [&](const net::Adapter& each) { return each.IsOnLink(sender) && each.IsOnLink(host); });
  };
  std::optional<net::Url> chosen;
  for (const std::string& text : SplitList(list)) {
    const auto url = net::ParseUrl(text);
    if (!url || (url->scheme != "http" && url->scheme != "https")) continue;
    if (url->host == sender) return url;
    if (!chosen || (isNear(url->host) && !isNear(chosen->host))) chosen = url;
  }
  if (chosen && !isNear(chosen->host)) chosen->host = sender;
  return chosen;
}

} // namespace

std::string MakeProbe(const std::string& type) {
  Message message("Probe", RandomUuid(), Everybody);
  message.Header().Add("wsa:ReplyTo").Put("wsa:Address", Anonymous);
  if (!type.empty()) message.payload.Put("d:Types", type);
  return message.Text();
}

std::string MakeHello(const Announcement& device, Sequence sequence) { return MakeNotice("Hello", device, sequence); }

std::string MakeBye(const Announcement& device, Sequence sequence) { return MakeNotice("Bye", device, sequence); }

std::optional<std::string> AnswerProbe(std::string_view datagram, const Announcement& device, Sequence sequence) {
  const auto request = IncomingMessage::Parse(datagram);
  if (!request) return std::nullopt;
  const Element probe = request->Payload();
  const std::string id = request->Header()["MessageID"].Text();
  if (probe.Name() != "Probe" || probe.Namespace() != Discovery.uri || id.empty() || id.size() > LongestMessageId)
    return std::nullopt;
  for (const std::string& type : SplitList(probe["Types"].Text()))
    if (!HasType(type, probe["Types"])) return std::nullopt;
  for (const std::string& scope : SplitList(probe["Scopes"].Text()))
    if (!HasScope(device, scope)) return std::nullopt;

  Message message("ProbeMatches", RandomUuid(), Anonymous);
  message.Header().Put("wsa:RelatesTo", id);
  message.Number(sequence);
  WriteDevice(message.payload.Add("d:ProbeMatch"), device);
  return message.Text();
}

std::vector<FoundDevice> ReadProbeMatches(std::string_view datagram, const std::string& senderAddress) {
  const auto message = IncomingMessage::Parse(datagram);
  if (!message) return {};
  std::vector<FoundDevice> devices;
  for (const Element match : message->Payload().All("ProbeMatch")) {
    if (!IsOnvifDevice(match)) continue;
    const auto url = ChooseAddress(match["XAddrs"].Text(), senderAddress);
    if (!url) continue;
    const std::string id = match["EndpointReference"]["Address"].Text(),
                      name = ScopeValue(SplitList(match["Scopes"].Text()), "name");
    // Cameras of a series may share one ID, and only their owner tells them apart.
    devices.push_back({.id = (id.empty() ? url->WithoutLogin() : id) + name,
                       .serviceUrl = url->WithoutLogin(),
                       .port = url->HttpPort(),
                       .name = name});
  }
  return devices;
}

} // namespace orva::onvif
