/*
 * Maps a client's URL to a kind of source, a number of connection attempts and a watchdog setting,
 * and builds the engine's source name from it. ClassifyUrl goes by the start of the whole URL,
 * while SourceUrl gives what is left without "url=". SourceName needs both, as the kind decides
 * what else the name carries.
 */
#include "broadcast/client/source_type.h"

#include "companions/net/url.h"
#include "engine/component_names.h"

namespace orva::client {
namespace {

constexpr uint32_t Endless = 0;
constexpr std::string_view AnyUrlMark = "url=";

// The first row that matches counts.
constexpr SourceType sourceTypes[] = {
    {.marks = {AnyUrlMark}, .kind = NetworkKind::AnyUrl, .attempts = FewAttempts, .hasWatchdog = true},
    {.marks = {"rtmp:"}, .kind = NetworkKind::Rtmp, .attempts = FewAttempts, .hasWatchdog = true},
    {.marks = {"srt:"}, .kind = NetworkKind::Srt, .attempts = Endless, .hasWatchdog = true},
    {.marks = {"udp:", "rtp:", "tcp:", "http:"},
     .kind = NetworkKind::TransportStream,
     .attempts = Endless,
     .hasWatchdog = true},
    {.marks = {"tcpps:"}, .kind = NetworkKind::TcpListener, .attempts = Endless, .hasWatchdog = false},
    {.marks = {"webrtc:"}, .kind = NetworkKind::WebRtc, .attempts = Endless, .hasWatchdog = false},
    {.marks = {"sip:"}, .kind = NetworkKind::Sip, .attempts = Endless, .hasWatchdog = false},
    {.marks = {"ndi:"}, .kind = NetworkKind::Ndi, .attempts = Endless, .hasWatchdog = true},
    {.marks = {"ndi-hx:"}, .kind = NetworkKind::NdiHx, .attempts = Endless, .hasWatchdog = true},
};
// An "rtsp:" URL, for example, matches no row and gets this type, with 10 attempts.
constexpr SourceType defaultType = {
    .marks = {}, .kind = NetworkKind::Default, .attempts = FewAttempts, .hasWatchdog = true};

SourceVariant VariantOf(const ClientSetup& setup, NetworkKind kind) {
  if (kind == NetworkKind::Ndi) return {};
  return {VendorOf(EncoderType(setup.decoderType)), setup.isStereo && kind != NetworkKind::NdiHx};
}

} // namespace

const SourceType& ClassifyUrl(std::string_view url) {
  // Rows with fewer than four marks leave the others empty. Every URL starts with an empty string,
  // so without the check the first row would match them all.
  for (const SourceType& type : sourceTypes)
    for (const std::string_view mark : type.marks)
      if (!mark.empty() && url.starts_with(mark)) return type;
  return defaultType;
}

// Elsewhere than at the start, "url=" is part of a query.
std::string_view SourceUrl(std::string_view url) {
  return url.starts_with(AnyUrlMark) ? url.substr(AnyUrlMark.size()) : url;
}

std::string TidyUrl(std::string_view pasted) {
  const std::string_view source = SourceUrl(pasted);
  return std::string(pasted.substr(0, pasted.size() - source.size())) + net::TidyUrl(source);
}

std::string SourceName(const ClientSetup& setup) {
  const NetworkKind kind = ClassifyUrl(setup.url).kind;
  NetworkSourceName name = {VariantOf(setup, kind), std::string(SourceUrl(setup.url))};
  // The whole URL counts here: "udp:..." gets the adapter, but "url=udp:..." is AnyUrl and
  // doesn't.
  if (kind == NetworkKind::TransportStream) name.adapter = setup.adapter;
  return name.Text();
}

} // namespace orva::client
