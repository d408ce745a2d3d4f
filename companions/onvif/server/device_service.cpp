// Implements the device service, and our custom properties.
#include "companions/net/adapters.h"
#include "companions/onvif/server/model.h"

namespace orva::onvif {
namespace {

// Answers requests about the device itself, and passes custom properties between clients and the
// host. The tables at the end map the name of an operation to a handler, which reads the request
// in its Call and writes elements into the response. The descriptive handlers draw on the model,
// the clock, the host name, the adapters or fixed values, and change nothing. The custom property
// handlers check their input and queue a notice, as the host is called only once the model is
// unlocked. GetCapabilities and GetServices describe the same services in two formats, so a change
// to one usually concerns the other.
constexpr const char *MediaServicePath = "/onvif/media_service", *PtzServicePath = "/onvif/ptz_service";

void WriteVersion(Writer element) { element.Put("tt:Major", 2).Put("tt:Minor", 40); }

void PutFalse(Writer element, std::initializer_list<const char*> names) {
  for (const char* name : names) element.Put(ns::Schema(name), false);
}

void WriteDateTime(Writer element, UtcTime time) {
  // Rounding down to midnight leaves a time of day that is never negative, even before 1970. For
  // example, 90123 s after the epoch gives day 1 and a rest of 3723 s, which is 01:02:03 on 2
  // January 1970.
  const auto day = std::chrono::floor<std::chrono::days>(time);
  const std::chrono::year_month_day date(day);
  const std::chrono::hh_mm_ss clock(time - day);
  element.Add("tt:Time")
      .Put("tt:Hour", clock.hours().count())
      .Put("tt:Minute", clock.minutes().count())
      .Put("tt:Second", clock.seconds().count());
  element.Add("tt:Date")
      .Put("tt:Year", int(date.year()))
      .Put("tt:Month", unsigned(date.month()))
      .Put("tt:Day", unsigned(date.day()));
}

void GetSystemDateAndTime(Call& call) {
  const Writer time = call.response.Add("tds:SystemDateAndTime");
  // Put stays on the same element while Add steps into the new child, so TZ lands inside TimeZone.
  // The zone is UTC itself, which is why the local time below equals the UTC time.
  time.Put("tt:DateTimeType", "Manual").Put("tt:DaylightSavings", false).Add("tt:TimeZone").Put("tt:TZ", "UTC0");
  // The clock is read once, so that the two times cannot differ by a second.
  const UtcTime now = UtcNow();
  WriteDateTime(time.Add("tt:UTCDateTime"), now);
  WriteDateTime(time.Add("tt:LocalDateTime"), now);
}

void WriteDeviceCategory(Writer device) {
  PutFalse(device.Add("tt:Network"), {"IPFilter", "ZeroConfiguration", "IPVersion6", "DynDNS"});
  // The schema fixes the order of these elements. DiscoveryBye, the one that is true, therefore
  // has to come before the run of false ones.
  const Writer system = device.Add("tt:System").Put("tt:DiscoveryResolve", false).Put("tt:DiscoveryBye", true);
  PutFalse(system, {"RemoteDiscovery", "SystemBackup", "SystemLogging", "FirmwareUpgrade"});
  WriteVersion(system.Add("tt:SupportedVersions"));
  PutFalse(device.Add("tt:Security"), {"TLS1.1", "TLS1.2", "OnboardKeyGeneration", "AccessPolicyConfig", "X.509Token",
                                       "SAMLToken", "KerberosToken", "RELToken"});
}

void GetCapabilities(Call& call) {
  const std::vector<Element> categories = call.request.All("Category");
  // A request without categories asks for everything, as does one that lists "All".
  const auto isAsked = [&](std::string_view name) {
    return categories.empty() ||
           std::ranges::any_of(categories, [&](Element each) { return each.Text() == name || each.Text() == "All"; });
  };
  const bool wantsPtz = isAsked("PTZ") && !call.model.ptzNodes.empty();
  // Faults only if nothing at all can be answered, such as for "PTZ" alone on a device without PTZ
  // nodes. A request for "Media" and an unknown category still gets the media part.
  if (!isAsked("Device") && !isAsked("Media") && !wantsPtz)
    throw Fault{Fault::Side::Receiver, "ActionNotSupported", "NoSuchService", "The device has no such service"};
  const Writer capabilities = call.response.Add("tds:Capabilities");
  const auto add = [&](const char* name, const char* path) {
    // The address is the one the request arrived at, so a client is sent back to an address that
    // it has already reached.
    return capabilities.Add(name).Put("tt:XAddr", call.AddressOf(path));
  };
  if (isAsked("Device")) WriteDeviceCategory(add("tt:Device", DeviceServicePath));
  if (isAsked("Media"))
    add("tt:Media", MediaServicePath)
        .Add("tt:StreamingCapabilities")
        .Put("tt:RTPMulticast", false)
        .Put("tt:RTP_TCP", false)
        .Put("tt:RTP_RTSP_TCP", true);
  if (wantsPtz) add("tt:PTZ", PtzServicePath);
}

// The unused model keeps the signature equal to that of the other services' writers, which
// GetServices calls through one pointer type.
void WriteDeviceCapabilities(Writer parent, const Model&) {
  const Writer capabilities = parent.Add("tds:Capabilities");
  capabilities.Add("tds:Network");
  capabilities.Add("tds:Security").Set("UsernameToken", true).Set("HttpDigest", true);
  capabilities.Add("tds:System")
      .Set("DiscoveryBye", true)
      .Set("NetworkConfigNotSupported", true)
      .Set("UserConfigNotSupported", true);
}

void GetServices(Call& call) {
  const auto add = [&](XmlNamespace name, const char* path, void (*writeCapabilities)(Writer, const Model&)) {
    const Writer service = call.response.Add("tds:Service");
    service.Put("tds:Namespace", name.uri).Put("tds:XAddr", call.AddressOf(path));
    // Without the element, capabilities are left out. The writer adds its own Capabilities element
    // inside this one, so the two levels are intended.
    if (call.request["IncludeCapability"].Or(false)) writeCapabilities(service.Add("tds:Capabilities"), call.model);
    WriteVersion(service.Add("tds:Version"));
  };
  add(ns::Device, DeviceServicePath, WriteDeviceCapabilities);
  add(ns::Media, MediaServicePath, WriteMediaCapabilities);
  // The PTZ service is listed under the same condition as in GetCapabilities.
  if (!call.model.ptzNodes.empty()) add(ns::Ptz, PtzServicePath, WritePtzCapabilities);
}

void GetServiceCapabilities(Call& call) { WriteDeviceCapabilities(call.response, call.model); }

void GetHostname(Call& call) {
  call.response.Add("tds:HostnameInformation").Put("tt:FromDHCP", false).Put("tt:Name", net::HostName());
}

void GetDeviceInformation(Call& call) {
  const Identity& identity = call.model.identity;
  call.response.Put("tds:Manufacturer", identity.manufacturer)
      .Put("tds:Model", identity.model)
      .Put("tds:FirmwareVersion", identity.firmwareVersion)
      .Put("tds:SerialNumber", identity.serialNumber)
      .Put("tds:HardwareId", identity.hardwareId);
}

void GetScopes(Call& call) {
  for (const std::string& scope : call.model.Scopes())
    call.response.Add("tds:Scopes").Put("tt:ScopeDef", "Fixed").Put("tt:ScopeItem", scope);
}

// The response has only the adapter that the request reached: recorders identify a camera by the first hardware
// address, and the host's other networks are none of their business.
void GetNetworkInterfaces(Call& call) {
  const std::vector<net::Adapter> adapters = net::ListAdapters();
  // Must come before the fallback below, as front() of an empty vector is undefined.
  if (adapters.empty()) throw Impossible(nullptr, "The adapters are not known");
  const auto reached = std::ranges::find(adapters, call.local.address, &net::Adapter::address);
  // The local address may match no listed adapter; the first one then stands in for it.
  const net::Adapter& adapter = reached == adapters.end() ? adapters.front() : *reached;
  const Writer element = call.response.Add("tds:NetworkInterfaces").Set("token", adapter.name).Put("tt:Enabled", true);
  element.Add("tt:Info").Put("tt:Name", adapter.name).Put("tt:HwAddress", adapter.hardwareAddress);
  const Writer configuration = element.Add("tt:IPv4").Put("tt:Enabled", true).Add("tt:Config");
  configuration.Add("tt:Manual").Put("tt:Address", adapter.address).Put("tt:PrefixLength", adapter.prefixLength);
  configuration.Put("tt:DHCP", false);
}

std::string ReadPropertyText(Element element) {
  // Only a missing element faults here; one that is present but empty gets past this check.
  if (!element) throw InvalidValue(nullptr, "The name or value is missing");
  return CutText(element.ExactText());
}

void GetCustomProperty(Call& call) {
  // The name is read while the notice is being built, so a missing one faults before anything is
  // queued. The value is written when the notice runs, which is still before the response is sent.
  // The lambda holds its own Writer and does not refer to the Call.
  call.notices.push_back([name = ReadPropertyText(call.request["Name"]), response = call.response](
                             RequestHandler& host) { response.PutExact("orva:Value", host.GetCustomProperty(name)); });
}

void SetCustomProperty(Call& call) {
  // Both are read before the notice is queued, so a request without a value never reaches the
  // host.
  const std::string name = ReadPropertyText(call.request["Name"]), value = ReadPropertyText(call.request["Value"]);
  call.notices.push_back([=](RequestHandler& host) { host.SetCustomProperty(name, value); });
}

} // namespace

const Operations& DeviceOperations() {
  // Built once, on the first call. The entries that need no login are what a client asks before it
  // can authenticate: it needs the device's clock, for instance, to make a valid time stamp for a
  // UsernameToken. Entries with just a function keep the default and need a login.
  static const auto& operations = *new Operations{
      {"GetSystemDateAndTime", {.run = GetSystemDateAndTime, .needsLogin = false}},
      {"GetCapabilities", {.run = GetCapabilities, .needsLogin = false}},
      {"GetServices", {.run = GetServices, .needsLogin = false}},
      {"GetServiceCapabilities", {.run = GetServiceCapabilities, .needsLogin = false}},
      {"GetHostname", {.run = GetHostname, .needsLogin = false}},
      {"GetDeviceInformation", {GetDeviceInformation}},
      {"GetScopes", {GetScopes}},
      {"GetNetworkInterfaces", {GetNetworkInterfaces}},
  };
  return operations;
}

const Operations& CustomOperations() {
  static const auto& operations =
      *new Operations{{"GetCustomProperty", {GetCustomProperty}}, {"SetCustomProperty", {SetCustomProperty}}};
  return operations;
}

} // namespace orva::onvif
