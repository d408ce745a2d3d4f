// These exports create, destroy, start and stop a server. Creating one never touches the network.
#include "broadcast/server/server.h"
#include "companions/net/encoding.h"
#include "companions/publish_url/publish_url.h"
#include "companions/redact.h"
#include "include/orva/broadcast_server.h"
#include "include/orva/ndi.h"

using namespace orva;
using namespace orva::broadcast;

namespace {

// One flag for each server number, indexed without a check, so a number must have passed the range
// check first. AddServer sets it, the destroy export clears it and the status export reads it.
// These calls take no common lock here, so the flags are atomic.
std::atomic<bool> isNumberInUse[ORVA_BROADCAST_SERVERS];

// The log line has the handle that the call is about to hand out, so it is read only when the line is written.
struct NewHandle {
  // This is the address of the caller's variable and not its value. The exports build a NewHandle
  // before CreateServer has filled that variable, so a copy of the value would log whatever stood
  // there before.
  void* const* place;
  // The conversion runs while the arguments of the log call are made, which CreateServer does
  // after storing the handle. The place can't be null by then, because CreateServer has refused a
  // null `handle`.
  operator log_detail::Argument() const { return *place; }
};

// `build` returns the settings, or logs why the arguments make no server. The log line has the server number, then the
// values.
template <class Build, class... Values>
Status CreateServer(const char* name, uint32_t number, void** handle, Build build, const char* format,
                    const Values&... values) {
  // The steps are in a fixed order: check the number and the handle place, build the settings,
  // check the sessions, add the server, write the log line. The caller's handle is assigned only
  // after the checks have passed.
  return Export([&] {
    // This comes before `build`, so a wrong number leaves no log line of a server kind. It also
    // protects the array index in AddServer, which has no check of its own.
    if (!IsBelow("the server number", number, ORVA_BROADCAST_SERVERS) || !AreSet(handle))
      return status::InvalidArgument;
    // The checks of each kind of server live in `build`. An empty result means that they failed,
    // and the caller gets InvalidArgument whatever the cause was.
    const std::optional<ServerSettings> settings = build();
    // The session count is checked here for every kind. Kinds that don't set it bring the default
    // of ServerSettings. Because `build` has run already, a call with 0 sessions can leave the
    // Create line in the log and still fail.
    if (!settings || !IsInRange("sessions", settings->sessions, 1, ORVA_BROADCAST_SESSIONS))
      return status::InvalidArgument;
    *handle = AddServer(number, *settings);
    // The pieces are joined to one format: "%08X, %d" becomes "%s( %d, %08X, %d )". The name and
    // the number fill the first two places, so `format` must have its conversions in the order of
    // `values`. The temporary string lives until the end of the statement, which covers the call.
    return Logged(status::Success, (std::string("%s( %d, ") + format + " )").c_str(), name, number, values...);
  });
}

using Settings = std::optional<ServerSettings>;

// ---- The kinds of server, each with its checks and its log line

Settings Create(uint32_t number, const ServerSettings& settings) {
  // These checks serve the kinds that listen on a port given as a number of its own and have no
  // URL: RTSP, RTSP over raw UDP, and the two RTMP servers.
  constexpr uint32_t LastPort = 65535;
  // Port 0 is refused for the server but accepted for HTTP. That also lets a kind without an HTTP
  // port leave the field at zero. If the first port is wrong, the second isn't looked at.
  if (!IsInRange("the port", settings.port, 1, LastPort) || !IsInRange("the HTTP port", settings.httpPort, 0, LastPort))
    return std::nullopt;
  // The line is written after the checks, so it shows accepted ports only. The account and the
  // password are left out of it on purpose of keeping them from the log; keep it so when fields
  // are added.
  WriteLog("CAVShareBroadcastManager::Create( %d, %d, %d, %d )", number, settings.sessions, settings.port,
           settings.httpPort);
  // The settings go back as they came: this function checks and logs, and changes nothing.
  return settings;
}

// The settings come by value because the URL is added to them here. The portals use this directly,
// the transport stream kinds come through CreateTs, and NDI, which has a name in place of a URL,
// passes an empty one.
Settings CreateWebPortal(uint32_t number, const char* url, ServerSettings settings) {
  // A null URL ends the creation here, so the exports that hand over the host's `url` don't need a
  // check of their own.
  if (!AreSet(url)) return std::nullopt;
  settings.url = url;
  // Only the number is logged. The URL stays out, since that of a publishing service ends with the
  // stream key.
  WriteLog("CAVShareBroadcastManager::Create( %d )", number);
  return settings;
}

// Wrong PIDs are corrected and not refused. In MPEG-TS the PIDs 0 to 15 are reserved and 8191
// marks null packets, so 5 becomes 16, 8191 becomes 8190, and 256 stays.
Settings CreateTs(uint32_t number, const char* url, ServerSettings settings) {
  constexpr uint32_t LowestPid = 16, HighestPid = 8190;
  // The loop goes over pointers, so that it changes the fields of `settings` and not copies of
  // them. Each PID is limited for itself, without regard to the other two.
  for (uint32_t* pid : {&settings.pids.programMap, &settings.pids.video, &settings.pids.audio})
    *pid = std::clamp(*pid, LowestPid, HighestPid);
  return CreateWebPortal(number, url, std::move(settings));
}

// The listening kinds get an address and a port from the host. This turns them into the URL form
// that the other transport stream kinds are given, so that both take the same way through
// CreateTs.
Settings CreateTsListener(uint32_t number, const char* scheme, const Text& address, uint32_t port,
                          ServerSettings settings) {
  // An IPv6 address has colons itself, so the port after it could not be told apart without
  // brackets. An address that already begins with a bracket is left alone.
  const bool isBareIpv6 = address.find(':') != std::string::npos && !address.starts_with('[');
  // An empty address stands for all IPv4 interfaces. With port 9000, "::1" gives "[::1]:9000", and
  // "[::1]" gives the same without a second pair of brackets.
  const std::string host = address.empty() ? "0.0.0.0" : isBareIpv6 ? "[" + address + "]" : std::string(address);
  // The inner parentheses matter: they make a std::string first. Without them the expression would
  // begin by adding two character pointers, which doesn't compile.
  return CreateTs(number, (scheme + ("://" + host) + ":" + std::to_string(port)).c_str(), std::move(settings));
}

// There are three sources, in this order: the PTZ capabilities, the host's own metadata, and a
// product description made here. With PTZ the host's metadata is not used, even if it is given.
std::string NdiDescription(ServerType type, bool hasPtz, const char* metadata) {
  if (hasPtz) return R"(<ndi_capabilities ntk_ptz="true" web_control="http://localhost/"/>)";
  // The host's text is returned as it is, without a check that it is well-formed XML.
  if (metadata) return metadata;
  // The type is visible in the names alone: for Ndi the long name is "Custom NDI Server", and for
  // NdiHx it is "Custom NDI-HX Server".
  const std::string custom = type == ServerType::Ndi ? "Custom NDI" : "Custom NDI-HX";
  // The order of this list is the order of the attributes in the result. The values are written
  // without escaping, so a new one must not hold a quote, an ampersand or an angle bracket.
  const std::pair<const char*, std::string> attributes[] = {{"long_name", custom + " Server"},
                                                            {"short_name", custom + " Server"},
                                                            {"manufacturer", "Manufacturer"},
                                                            {"version", "4, 5, 2, 0"},
                                                            {"session_name", custom + " Session"},
                                                            {"model_name", custom + " Model"},
                                                            {"serial", "00000000"}};
  // `text` is empty for the first attribute only, so that one gets a single space after the
  // element name, and the later ones are set apart by two.
  std::string text;
  for (const auto& [name, value] : attributes)
    text += std::string(text.empty() ? " " : "  ") + name + "=\"" + value + '"';
  return "<ndi_product" + text + "/>";
}

// The name of the export is a parameter because `__func__` would give "CreateNdi" here. The log
// line has the flag and the PTZ value, but neither the name nor the group.
Status CreateNdi(const char* exportName, ServerType type, uint32_t number, const char* name, const char* group,
                 void** server, uint32_t flag, uint32_t hasPtz, const char* metadata) {
  // The return type is written out because the two returns differ: std::nullopt and Settings would
  // not agree on one deduced type. The same holds for the other lambdas that can return
  // std::nullopt directly.
  const auto build = [&]() -> Settings {
    // The name is required. The group is not tested, so a missing one is no reason to refuse the
    // call.
    if (!AreSet(name)) return std::nullopt;
    // NDI has no fields of its own for its texts: the name travels as the account, the group as
    // the password, and the description as the server name. Code that reads these fields must look
    // at the type first. Two sessions need both NdiHx and a flag that isn't zero; Ndi stays at
    // one, whatever the flag is.
    return CreateWebPortal(number, "",
                           {.type = type,
                            .sessions = type == ServerType::NdiHx && flag ? 2u : 1u,
                            .account = name,
                            .password = group,
                            .hasNdiFlag = flag != 0,
                            .serverName = NdiDescription(type, hasPtz, metadata)});
  };
  return CreateServer(exportName, number, server, build, "%08X, %d, %d", NewHandle{server}, flag, hasPtz);
}

// ---- Named services

struct Service {
  // This is the tag in the log line of the publish URL, where it stands before ".URL=".
  const char* logName;
  // It joins the ingest URL and the key in `url`, and returns false if they make no valid URL. A
  // service that fits this signature needs just one more constant below.
  bool (*publishUrl)(const char* ingestUrl, const char* streamKey, std::string* url);
};
// Youku is not among them, because its functions also yield a URL for playing. CreateForYouku
// handles it.
constexpr Service Facebook = {"FACEBOOK", TyGetFacebookRtmpPubilshUrl},
                  Youtube = {"YOUTUBE", TyGetYoutubeRtmpPubilshUrl}, Twitch = {"TWITCH", TyGetTwitchRtmpPubilshUrl},
                  Kuaishou = {"KUAISHOU", TyGetKuaishouRtmpPubilshUrl};

// The key may hold slashes, so it is masked as a whole.
void LogPublishUrl(const char* service, const std::string& url, std::string_view streamKey) {
  // The URL must end with the trimmed key, for the cut goes by length and not by a search. The key
  // " ab/cd " has 5 characters after trimming, so the last 5 of the URL give way to "***". A cut
  // at the last slash would leave "ab" in the log. RedactUrls then works on what remains.
  WriteLog("[%s.URL=%s]", service, RedactUrls(url.substr(0, url.size() - net::Trim(streamKey).size()) + "***"));
}

// It returns the empty settings itself, so that a `build` can log the reason and leave in one
// statement. CreateServer makes InvalidArgument of it.
Settings RejectPublishUrl() {
  Reject("the ingest URL and the stream key make no RTMP URL: one is empty, too long or malformed");
  return std::nullopt;
}

// The exports for Facebook, YouTube, Twitch and Kuaishou differ only in the service, the type and
// the log format, so they all end here. The default format has a place for the handle alone; the
// YouTube exports bring a longer one that also shows `logged`.
Status CreateForService(const char* name, const Service& service, ServerType type, uint32_t number,
                        const char* ingestUrl, const char* streamKey, void** server, uint32_t timeoutMs,
                        const char* format = "%08X", uint32_t logged = 0) {
  const auto build = [&]() -> Settings {
    std::string url;
    // Both texts are tested before they are joined, since the joining function gets them as plain
    // pointers.
    if (!AreSet(ingestUrl, streamKey)) return std::nullopt;
    if (!service.publishUrl(ingestUrl, streamKey, &url)) return RejectPublishUrl();
    // The URL is logged once it is known to be valid, but before the server exists. The line can
    // therefore appear even if adding the server fails afterwards.
    LogPublishUrl(service.logName, url, streamKey);
    return CreateWebPortal(number, url.c_str(), {.type = type, .timeoutMs = timeoutMs});
  };
  // `logged` is passed in any case, after the handle. A format with a second conversion must
  // therefore expect it in that place.
  return CreateServer(name, number, server, build, format, NewHandle{server}, logged);
}

// Without `playBaseUrl` the stream is played where it is published.
Status CreateForYouku(const char* name, uint32_t number, const char* ingestUrl, const char* streamKey,
                      const char* playBaseUrl, void** server, const char** playUrl) {
  // The result is cleared before anything can fail, so that after a failure further down the host
  // finds null and not an old pointer.
  Put(playUrl, nullptr);
  // These checks stand before CreateServer, because `playUrl` is filled only after the server has
  // been made. Found missing at that point, it would leave a server behind a failed call.
  if (!AreSet(ingestUrl, streamKey, playUrl)) return status::InvalidArgument;
  const auto build = [&]() -> Settings {
    std::string url, play;
    // The choice hangs on the pointer alone: null means that the play URL is derived from the
    // ingest URL. Both functions fill both strings.
    const bool isJoined = playBaseUrl ? TyGetYouKuRtmpPubilshUrl(ingestUrl, playBaseUrl, streamKey, &url, &play)
                                      : TyGetYouKuRtmpPubilshUrlEx(ingestUrl, streamKey, &url, &play);
    if (!isJoined) return RejectPublishUrl();
    LogPublishUrl("YOUKU", url, streamKey);
    // The play URL is stored in the settings, since the local string ends with this lambda while
    // the host's pointer has to outlast the call.
    return CreateWebPortal(number, url.c_str(), {.type = ServerType::RtmpPortalEx, .playUrl = play});
  };
  // Any status other than zero is a failure and is returned at once. After it `*server` can't be
  // relied on, so the lookup below must not run.
  if (const Status failure = CreateServer(name, number, server, build, "%08X", NewHandle{server})) return failure;
  // The host gets a pointer into the settings that the server holds, and no copy. It must not free
  // the text, nor use it after the server has been destroyed.
  return Export(ServerOf(*server),
                [&](CAVShareBroadcastManager& created) { *playUrl = created.settings.playUrl.c_str(); });
}

} // namespace

// The name is qualified, so this is the one function here besides the exports that other files can
// call. Such a caller must check the number against ORVA_BROADCAST_SERVERS itself. The flag is set
// last: if making or adding the server throws, the number isn't marked.
void* broadcast::AddServer(uint32_t number, const ServerSettings& settings) {
  void* handle = Handles<CAVShareBroadcastManager>().Add(std::make_shared<CAVShareBroadcastManager>(number, settings));
  isNumberInUse[number] = true;
  return handle;
}

// The multicast address travels in `folder`, which holds a real folder for RTMP, so its meaning
// depends on the type. The designated initializers must keep the order in which ServerSettings
// declares its fields, or this doesn't compile.
uint32_t ORVA_CREATE_BROADCAST_RTSP_SERVER(uint32_t number, uint32_t sessions, void** server, const char* account,
                                           const char* password, uint32_t port, uint32_t httpPort, uint32_t lowLatency,
                                           const char* multicastAddress, const char* adapter) {
  const auto build = [&] {
    return Create(number, {.type = ServerType::Rtsp,
                           .sessions = sessions,
                           .account = account,
                           .password = password,
                           .port = port,
                           .httpPort = httpPort,
                           .folder = multicastAddress,
                           .adapter = adapter,
                           .isLowLatency = lowLatency != 0});
  };
  // `__func__` is used out here and not in the lambda, where it would name the lambda's own
  // operator. The seven conversions match the seven values after the format, and `lowLatency` is
  // logged as the number that the host gave.
  return CreateServer(__func__, number, server, build, "%d, %08X, %d, HP:%d, UL:%d, MC:%s, NA:%s", sessions,
                      NewHandle{server}, port, httpPort, lowLatency, multicastAddress, adapter);
}

// There is no HTTP port among the parameters, so the default of ServerSettings goes through the
// check in Create.
uint32_t ORVA_CREATE_BROADCAST_RTSP_RAW_UDP_SERVER(uint32_t number, uint32_t sessions, void** server,
                                                   const char* account, const char* password, uint32_t port) {
  const auto build = [&] {
    return Create(
        number,
        {.type = ServerType::RtspRawUdp, .sessions = sessions, .account = account, .password = password, .port = port});
  };
  return CreateServer(__func__, number, server, build, "%d, %08X, %d", sessions, NewHandle{server}, port);
}

// `serverName` and `folder` go into the settings but not into the log line, and Create doesn't
// test them.
uint32_t ORVA_CREATE_BROADCAST_RTMP_SERVER(uint32_t number, uint32_t sessions, void** server, const char* account,
                                           const char* password, uint32_t port, uint32_t httpPort,
                                           const char* serverName, const char* folder) {
  const auto build = [&] {
    return Create(number, {.type = ServerType::Rtmp,
                           .sessions = sessions,
                           .account = account,
                           .password = password,
                           .port = port,
                           .httpPort = httpPort,
                           .serverName = serverName,
                           .folder = folder});
  };
  return CreateServer(__func__, number, server, build, "%d, %08X, %d, %d", sessions, NewHandle{server}, port, httpPort);
}

// This differs from the export above in the type alone. A change to the parameters or the log line
// of one usually belongs in the other too.
uint32_t ORVA_CREATE_BROADCAST_RTMP_SERVER_EX(uint32_t number, uint32_t sessions, void** server, const char* account,
                                              const char* password, uint32_t port, uint32_t httpPort,
                                              const char* serverName, const char* folder) {
  const auto build = [&] {
    return Create(number, {.type = ServerType::RtmpEx,
                           .sessions = sessions,
                           .account = account,
                           .password = password,
                           .port = port,
                           .httpPort = httpPort,
                           .serverName = serverName,
                           .folder = folder});
  };
  return CreateServer(__func__, number, server, build, "%d, %08X, %d, %d", sessions, NewHandle{server}, port, httpPort);
}

// HLS writes to a directory and has neither a port nor a URL, so it uses neither Create nor
// CreateWebPortal and does its checks and its Create line itself. The reserved values are only
// logged.
uint32_t ORVA_CREATE_BROADCAST_HLS_SERVER(uint32_t number, uint32_t sessions, void** server, const char* directory,
                                          const char* baseName, uint32_t segmentMs, uint32_t reserved1,
                                          uint32_t playlistSegments, uint32_t reserved2, const char* /*adapter*/,
                                          uint32_t reserved3, uint32_t reserved4) {
  const auto build = [&]() -> Settings {
    constexpr uint32_t ShortestSegmentMs = 1000;
    if (!AreSet(directory, baseName)) return std::nullopt;
    // Zero is kept as it is, and other lengths are raised to at least a second: 500 becomes 1000,
    // and 4000 stays.
    const uint32_t length = segmentMs ? std::max(segmentMs, ShortestSegmentMs) : 0;
    // This line shows the corrected length, while the one from CreateServer shows the value of the
    // host. For 500 the log has 1000 here and 500 there.
    WriteLog("CAVShareBroadcastManager::Create( %d, %s, %s, %d, %d, %d, %d, %d, %d )", number, directory, baseName,
             length, reserved1, playlistSegments, reserved2, reserved3, reserved4);
    return ServerSettings{.type = ServerType::Hls,
                          .sessions = sessions,
                          .folder = directory,
                          .playlistName = baseName,
                          .segmentMs = length,
                          .playlistSegments = playlistSegments};
  };
  return CreateServer(__func__, number, server, build, "%d, %08X, %s, %s, %d, %d, %d, %d, %d, %d", sessions,
                      NewHandle{server}, directory, baseName, segmentMs, reserved1, playlistSegments, reserved2,
                      reserved3, reserved4);
}

// The URL is tested in CreateWebPortal. The log line has the timeout but neither the URL nor the
// account.
uint32_t ORVA_CREATE_BROADCAST_RTMP_WEB_PORTAL_SERVER(uint32_t number, const char* url, void** server,
                                                      const char* account, const char* password, uint32_t timeoutMs) {
  const auto build = [&] {
    return CreateWebPortal(
        number, url,
        {.type = ServerType::RtmpPortal, .account = account, .password = password, .timeoutMs = timeoutMs});
  };
  return CreateServer(__func__, number, server, build, "%08X, %d", NewHandle{server}, timeoutMs);
}

// Beside the other type, this one takes an adapter, which goes into the settings and not into the
// log line.
uint32_t ORVA_CREATE_BROADCAST_RTMP_WEB_PORTAL_SERVER_EX(uint32_t number, const char* url, void** server,
                                                         const char* account, const char* password, uint32_t timeoutMs,
                                                         const char* adapter) {
  const auto build = [&] {
    return CreateWebPortal(number, url,
                           {.type = ServerType::RtmpPortalEx,
                            .account = account,
                            .password = password,
                            .adapter = adapter,
                            .timeoutMs = timeoutMs});
  };
  return CreateServer(__func__, number, server, build, "%08X, %d", NewHandle{server}, timeoutMs);
}

uint32_t ORVA_CREATE_BROADCAST_RTSP_WEB_PORTAL_SERVER(uint32_t number, const char* url, void** server,
                                                      const char* account, const char* password) {
  const auto build = [&] {
    return CreateWebPortal(number, url, {.type = ServerType::RtspPortal, .account = account, .password = password});
  };
  return CreateServer(__func__, number, server, build, "%08X", NewHandle{server});
}

uint32_t ORVA_CREATE_BROADCAST_MMS_WEB_PORTAL_SERVER(uint32_t number, const char* url, void** server,
                                                     const char* account, const char* password) {
  const auto build = [&] {
    return CreateWebPortal(number, url, {.type = ServerType::MmsPortal, .account = account, .password = password});
  };
  return CreateServer(__func__, number, server, build, "%08X", NewHandle{server});
}

uint32_t ORVA_CREATE_BROADCAST_FACEBOOK_RTMP_WEB_PORTAL_SERVER(uint32_t number, const char* ingestUrl,
                                                               const char* streamKey, void** server,
                                                               uint32_t timeoutMs) {
  return CreateForService(__func__, Facebook, ServerType::RtmpPortal, number, ingestUrl, streamKey, server, timeoutMs);
}

uint32_t ORVA_CREATE_BROADCAST_FACEBOOK_RTMP_WEB_PORTAL_SERVER_EX(uint32_t number, const char* ingestUrl,
                                                                  const char* streamKey, void** server,
                                                                  uint32_t timeoutMs) {
  return CreateForService(__func__, Facebook, ServerType::RtmpPortalEx, number, ingestUrl, streamKey, server,
                          timeoutMs);
}

// `reserved` has no effect on the settings. It is handed on for the log line, which is why the
// format has a second conversion.
uint32_t ORVA_CREATE_BROADCAST_YOUTUBE_RTMP_WEB_PORTAL_SERVER(uint32_t number, const char* ingestUrl,
                                                              const char* streamKey, void** server, uint32_t timeoutMs,
                                                              uint32_t reserved) {
  return CreateForService(__func__, Youtube, ServerType::RtmpPortal, number, ingestUrl, streamKey, server, timeoutMs,
                          "%08X, %d", reserved);
}

uint32_t ORVA_CREATE_BROADCAST_YOUTUBE_RTMP_WEB_PORTAL_SERVER_EX(uint32_t number, const char* ingestUrl,
                                                                 const char* streamKey, void** server,
                                                                 uint32_t timeoutMs, uint32_t reserved) {
  return CreateForService(__func__, Youtube, ServerType::RtmpPortalEx, number, ingestUrl, streamKey, server, timeoutMs,
                          "%08X, %d", reserved);
}

uint32_t ORVA_CREATE_BROADCAST_TWITCH_RTMP_WEB_PORTAL_SERVER(uint32_t number, const char* ingestUrl,
                                                             const char* streamKey, void** server, uint32_t timeoutMs) {
  return CreateForService(__func__, Twitch, ServerType::RtmpPortal, number, ingestUrl, streamKey, server, timeoutMs);
}

uint32_t ORVA_CREATE_BROADCAST_TWITCH_RTMP_WEB_PORTAL_SERVER_EX(uint32_t number, const char* ingestUrl,
                                                                const char* streamKey, void** server,
                                                                uint32_t timeoutMs) {
  return CreateForService(__func__, Twitch, ServerType::RtmpPortalEx, number, ingestUrl, streamKey, server, timeoutMs);
}

uint32_t ORVA_CREATE_BROADCAST_KUAISHOU_RTMP_WEB_PORTAL_SERVER(uint32_t number, const char* ingestUrl,
                                                               const char* streamKey, void** server,
                                                               uint32_t timeoutMs) {
  return CreateForService(__func__, Kuaishou, ServerType::RtmpPortal, number, ingestUrl, streamKey, server, timeoutMs);
}

uint32_t ORVA_CREATE_BROADCAST_KUAISHOU_RTMP_WEB_PORTAL_SERVER_EX(uint32_t number, const char* ingestUrl,
                                                                  const char* streamKey, void** server,
                                                                  uint32_t timeoutMs) {
  return CreateForService(__func__, Kuaishou, ServerType::RtmpPortalEx, number, ingestUrl, streamKey, server,
                          timeoutMs);
}

// The null is the missing `playBaseUrl`, which makes CreateForYouku derive the play URL from the
// ingest URL.
uint32_t ORVA_CREATE_BROADCAST_YOUKU_RTMP_WEB_PORTAL_SERVER(uint32_t number, const char* ingestUrl,
                                                            const char* streamKey, void** server,
                                                            const char** playUrl) {
  return CreateForYouku(__func__, number, ingestUrl, streamKey, nullptr, server, playUrl);
}

uint32_t ORVA_CREATE_BROADCAST_YOUKU_RTMP_WEB_PORTAL_SERVER_EX(uint32_t number, const char* ingestUrl,
                                                               const char* streamKey, const char* playBaseUrl,
                                                               void** server, const char** playUrl) {
  // Null must be refused here, because CreateForYouku would take it as the choice of the other
  // export and succeed without the host's base URL.
  if (!AreSet(playBaseUrl)) return status::InvalidArgument;
  return CreateForYouku(__func__, number, ingestUrl, streamKey, playBaseUrl, server, playUrl);
}

// The unnamed parameters keep the positions of the C interface: without one of them, the arguments
// of existing callers would shift. The three PIDs are given by position and must stay in the order
// program map, video, audio.
uint32_t ORVA_CREATE_BROADCAST_TS_OVER_UDP_SERVER(uint32_t number, const char* url, void** server, const char* adapter,
                                                  uint32_t /*reserved1*/, const char* account, const char* password,
                                                  uint32_t /*reserved2*/, uint32_t /*reserved3*/,
                                                  uint32_t /*reserved4*/, uint32_t /*reserved5*/, uint32_t pmtPid,
                                                  uint32_t /*reserved6*/, uint32_t videoPid, uint32_t audioPid,
                                                  uint32_t /*reserved7*/, uint32_t /*reserved8*/,
                                                  uint32_t /*reserved9*/) {
  const auto build = [&] {
    return CreateTs(number, url,
                    {.type = ServerType::TsOverUdp,
                     .account = account,
                     .password = password,
                     .adapter = adapter,
                     .pids = {pmtPid, videoPid, audioPid}});
  };
  return CreateServer(__func__, number, server, build, "%08X", NewHandle{server});
}

// The parameters are the same as for UDP, and only the type tells the two apart.
uint32_t ORVA_CREATE_BROADCAST_TS_OVER_RTP_SERVER(uint32_t number, const char* url, void** server, const char* adapter,
                                                  uint32_t /*reserved1*/, const char* account, const char* password,
                                                  uint32_t /*reserved2*/, uint32_t /*reserved3*/,
                                                  uint32_t /*reserved4*/, uint32_t /*reserved5*/, uint32_t pmtPid,
                                                  uint32_t /*reserved6*/, uint32_t videoPid, uint32_t audioPid,
                                                  uint32_t /*reserved7*/, uint32_t /*reserved8*/,
                                                  uint32_t /*reserved9*/) {
  const auto build = [&] {
    return CreateTs(number, url,
                    {.type = ServerType::TsOverRtp,
                     .account = account,
                     .password = password,
                     .adapter = adapter,
                     .pids = {pmtPid, videoPid, audioPid}});
  };
  return CreateServer(__func__, number, server, build, "%08X", NewHandle{server});
}

// Unlike the TCP export below, this one gets a whole URL from the host, and so it goes straight to
// CreateTs.
uint32_t ORVA_CREATE_BROADCAST_TS_OVER_TCP_PASSIVE_SERVER(
    uint32_t number, const char* url, void** server, uint32_t /*reserved1*/, const char* account, const char* password,
    uint32_t /*reserved2*/, uint32_t /*reserved3*/, uint32_t /*reserved4*/, uint32_t pmtPid, uint32_t /*reserved5*/,
    uint32_t videoPid, uint32_t audioPid, uint32_t /*reserved6*/, uint32_t /*reserved7*/, uint32_t /*reserved8*/) {
  const auto build = [&] {
    return CreateTs(number, url,
                    {.type = ServerType::TsOverTcpPassive,
                     .account = account,
                     .password = password,
                     .pids = {pmtPid, videoPid, audioPid}});
  };
  return CreateServer(__func__, number, server, build, "%08X", NewHandle{server});
}

// The host gives an address and a port, and CreateTsListener makes the URL from them. The port is
// logged, the address is not.
uint32_t ORVA_CREATE_BROADCAST_TS_OVER_TCP_SERVER(uint32_t number, void** server, uint32_t port,
                                                  const char* bindAddress, uint32_t /*reserved1*/, const char* account,
                                                  const char* password, uint32_t /*reserved2*/, uint32_t /*reserved3*/,
                                                  uint32_t /*reserved4*/, uint32_t pmtPid, uint32_t /*reserved5*/,
                                                  uint32_t videoPid, uint32_t audioPid, uint32_t /*reserved6*/,
                                                  uint32_t /*reserved7*/, uint32_t /*reserved8*/) {
  const auto build = [&] {
    return CreateTsListener(number, "tcp", bindAddress, port,
                            {.type = ServerType::TsOverTcp,
                             .account = account,
                             .password = password,
                             .pids = {pmtPid, videoPid, audioPid}});
  };
  return CreateServer(__func__, number, server, build, "%08X, %d", NewHandle{server}, port);
}

// Apart from the type, the scheme is the one difference from the TCP export.
uint32_t ORVA_CREATE_BROADCAST_TS_OVER_HTTP_SERVER(uint32_t number, void** server, uint32_t port,
                                                   const char* bindAddress, uint32_t /*reserved1*/, const char* account,
                                                   const char* password, uint32_t /*reserved2*/, uint32_t /*reserved3*/,
                                                   uint32_t /*reserved4*/, uint32_t pmtPid, uint32_t /*reserved5*/,
                                                   uint32_t videoPid, uint32_t audioPid, uint32_t /*reserved6*/,
                                                   uint32_t /*reserved7*/, uint32_t /*reserved8*/) {
  const auto build = [&] {
    return CreateTsListener(number, "http", bindAddress, port,
                            {.type = ServerType::TsOverHttp,
                             .account = account,
                             .password = password,
                             .pids = {pmtPid, videoPid, audioPid}});
  };
  return CreateServer(__func__, number, server, build, "%08X, %d", NewHandle{server}, port);
}

// The latency and the overhead are stored and logged as they come, with no limits here. The
// passphrase goes into the settings only and must stay out of the log line.
uint32_t ORVA_CREATE_BROADCAST_TS_OVER_SRT_SERVER(uint32_t number, void** server, uint32_t port,
                                                  const char* bindAddress, uint32_t /*reserved1*/, const char* account,
                                                  const char* password, uint32_t /*reserved2*/, uint32_t /*reserved3*/,
                                                  uint32_t /*reserved4*/, uint32_t pmtPid, uint32_t /*reserved5*/,
                                                  uint32_t videoPid, uint32_t audioPid, uint32_t /*reserved6*/,
                                                  uint32_t /*reserved7*/, uint32_t /*reserved8*/, uint32_t latencyMs,
                                                  uint32_t overheadPercent, const char* passphrase) {
  const auto build = [&] {
    return CreateTsListener(number, "srt", bindAddress, port,
                            {.type = ServerType::TsOverSrt,
                             .account = account,
                             .password = password,
                             .pids = {pmtPid, videoPid, audioPid},
                             .srtLatencyMs = latencyMs,
                             .srtOverheadPercent = overheadPercent,
                             .srtPassphrase = passphrase});
  };
  return CreateServer(__func__, number, server, build, "%08X, %d, L:%d, B:%d", NewHandle{server}, port, latencyMs,
                      overheadPercent);
}

// This kind takes a URL in place of an address and a port. It has no parameter for a passphrase,
// so that field keeps its default.
uint32_t ORVA_CREATE_BROADCAST_TS_OVER_SRT_WEB_PORTAL_SERVER(
    uint32_t number, const char* url, void** server, uint32_t /*reserved1*/, const char* /*reserved2*/,
    uint32_t /*reserved3*/, const char* account, const char* password, uint32_t /*reserved4*/, uint32_t /*reserved5*/,
    uint32_t /*reserved6*/, uint32_t pmtPid, uint32_t /*reserved7*/, uint32_t videoPid, uint32_t audioPid,
    uint32_t /*reserved8*/, uint32_t /*reserved9*/, uint32_t /*reserved10*/, uint32_t latencyMs,
    uint32_t overheadPercent) {
  const auto build = [&] {
    return CreateTs(number, url,
                    {.type = ServerType::SrtPortal,
                     .account = account,
                     .password = password,
                     .pids = {pmtPid, videoPid, audioPid},
                     .srtLatencyMs = latencyMs,
                     .srtOverheadPercent = overheadPercent});
  };
  return CreateServer(__func__, number, server, build, "%08X, L:%d, B:%d", NewHandle{server}, latencyMs,
                      overheadPercent);
}

// In spite of its name, `reserved` is passed on: it sets `hasNdiFlag` and appears in the log line.
// The number of sessions stays at one.
uint32_t ORVA_CREATE_BROADCAST_NDI_SERVER(uint32_t number, const char* name, const char* group, void** server,
                                          uint32_t reserved, uint32_t hasPtz, const char* description) {
  return CreateNdi(__func__, ServerType::Ndi, number, name, group, server, reserved, hasPtz, description);
}

// The same place in the call carries `hasSecondSession` here, and for this type it raises the
// number of sessions to two.
uint32_t ORVA_CREATE_BROADCAST_NDI_HX_SERVER(uint32_t number, const char* name, const char* group, void** server,
                                             uint32_t hasSecondSession, uint32_t hasPtz, const char* description) {
  return CreateNdi(__func__, ServerType::NdiHx, number, name, group, server, hasSecondSession, hasPtz, description);
}

// Withdraw stands here where the other exports use ServerOf, as the handle is given up with this
// call. The number comes from the server itself, which got it after the range check.
uint32_t ORVA_DESTROY_BROADCAST_SERVER(void* server) {
  return LoggedExport(__func__, Withdraw<CAVShareBroadcastManager>(server), [](CAVShareBroadcastManager& manager) {
    // The flag is cleared before Destroy runs, so that an exception from there can't leave the
    // number marked for good.
    isNumberInUse[manager.number] = false;
    manager.Destroy();
  });
}

// This asks by number and needs no handle, so it also answers for a number that never had a
// server: the result is 0. The answer holds for the moment of reading, and another thread may
// change it right after.
uint32_t ORVA_GET_BROADCAST_SERVER_STATUS(uint32_t number, uint32_t* isInUse) {
  if (!IsBelow("the server number", number, ORVA_BROADCAST_SERVERS) || !AreSet(isInUse)) return status::InvalidArgument;
  *isInUse = isNumberInUse[number];
  // The answer has been stored before this, so only the writing of the log line runs inside
  // Export.
  return Export([&] { WriteLog("ORVA_GET_BROADCAST_SERVER_STATUS( %d, %d )", number, *isInUse); });
}

uint32_t ORVA_START_BROADCAST_SERVER(void* server, const char* key) {
  const auto target = ServerOf(server);
  // The line is written before the start, so it is there even if the start fails. It gets the
  // result of KeyAddress and not the text of the key.
  target.Log(__func__, "%08X", KeyAddress(key));
  // The status of StartBroadcast is what the host gets back. The locator made above serves both
  // the log line and this call.
  return Export(target, [&](CAVShareBroadcastManager& manager) { return manager.StartBroadcast(KeyOrNull(key)); });
}

// Stopping keeps the server and its handle, and the number stays marked as in use until the server
// is destroyed.
uint32_t ORVA_STOP_BROADCAST_SERVER(void* server) {
  return LoggedExport(__func__, ServerOf(server), &CAVShareBroadcastManager::StopBroadcast);
}
