/*
 * Carries out what RTSP clients ask of the host application. GetParameters and SetParameters go
 * through a text body line by line, call the host's callbacks directly and answer 451 at the first
 * line that fails. BackChannel decodes a talker's G.711 packets and posts the samples to the host
 * thread, with a time that it counts from the RTP timestamps.
 */
#include "engine/network/rtsp/host_requests.h"

#include "companions/net/encoding.h"
#include "engine/network/ptz_command.h"
#include "engine/network/rtsp/rtsp_reader.h"

#include <cstring>

namespace orva::network {
namespace {

constexpr int NotUnderstood = 451;
constexpr size_t MaxParameters = 16; // in one request
constexpr uint32_t BackChannelRate = 8000;

// The code comes with its bits inverted. 0xFF becomes 0, so the magnitude is 132 and the sample
// 132 - 132 = 0; 0x00 becomes 0xFF, so the magnitude is (120 + 132) << 7 = 32256 and the sample
// 132 - 32256 = -32124.
int16_t ExpandULaw(uint8_t code) {
  constexpr int Bias = 0x84;
  code = uint8_t(~code);
  const int magnitude = (((code & 15) << 3) + Bias) << (code >> 4 & 7);
  return int16_t(code & 0x80 ? Bias - magnitude : magnitude - Bias);
}

} // namespace

net::HttpResponse GetParameters(const NetworkServerCallbacks& host, uint32_t session, std::string_view body) {
  const std::vector<std::string_view> names = net::Split(body, '\n');
  if (!host.getProperty || names.size() > MaxParameters) return {NotUnderstood};
  net::HttpResponse response{.headers = {{"Content-Type", "text/parameters"}}};
  for (const std::string_view name : names) {
    const char* value = host.getProperty(session, std::string(name).c_str(), host.context);
    if (!value) return {NotUnderstood};
    // The length is bounded, so a value without a terminator is cut off rather than read on.
    response.body.append(name).append(": ").append(value, strnlen(value, MaxNetworkPropertyBytes - 1)).append("\r\n");
  }
  return response;
}

// Lines take effect one after another: those before a failing line stay set although the response
// is 451. Line ends in a row count as one, and a seventeenth line is refused.
net::HttpResponse SetParameters(const NetworkServerCallbacks& host, uint32_t session, std::string_view body) {
  for (size_t count = 0; !net::Trim(body).empty(); ++count) {
    const std::string_view line = body.substr(0, body.find_first_of("\r\n"));
    body.remove_prefix(std::min(body.find_first_not_of("\r\n", line.size()), body.size()));
    const size_t colon = line.find(':');
    if (colon == line.npos || count == MaxParameters) return {NotUnderstood};
    const std::string name(net::Trim(line.substr(0, colon)));
    // One blank after the colon is a separator; further ones belong to the value.
    const std::string value(line.substr(colon + (line.substr(colon).starts_with(": ") ? 2 : 1)));
    // A PTZ command that the host doesn't take is still offered as a plain property.
    if (const auto ptz = PtzCommand::FromProperty(name, value); ptz && ptz->PassTo(host, session)) continue;
    if (!host.setProperty || !host.setProperty(session, name.c_str(), value.c_str(), host.context))
      return {NotUnderstood};
  }
  return {};
}

void BackChannel::Receive(std::string_view rtpPacket) {
  const auto payload = RtpPayloadOf(rtpPacket);
  // Payload type 0 is PCMU, with a byte per sample, so a packet may hold one second at most.
  if (!payload || payload->empty() || payload->size() > BackChannelRate || (rtpPacket[1] & 0x7F) != 0) return;
  const uint32_t timestamp = ReadBigEndian(rtpPacket.substr(4, 4));
  // The signed difference survives the wrap of the timestamp: from 0xFFFFFFF0 to 0x90 it is 160. A
  // packet that comes late counts backwards, and the first adds 0.
  samples += int32_t(timestamp - lastTimestamp.value_or(timestamp));
  lastTimestamp = timestamp;
  std::vector<int16_t> pcm;
  for (const char code : *payload) pcm.push_back(ExpandULaw(uint8_t(code)));
  // The samples move into the task and the numbers are copied, so it needs nothing of this object
  // when it runs later.
  host.Post([session = session, client = client, time = double(samples) / BackChannelRate,
             pcm = std::move(pcm)](const NetworkServerCallbacks& callbacks) mutable {
    if (callbacks.backChannel)
      callbacks.backChannel(session, client, audio::Pcm, /*channels=*/1, /*bitsPerSample=*/16, BackChannelRate, time,
                            reinterpret_cast<uint8_t*>(pcm.data()), uint32_t(pcm.size() * 2), callbacks.context);
  });
}

} // namespace orva::network
