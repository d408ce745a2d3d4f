/*
 * Builds the sending and receiving ends of a SIP or WebRTC call from the ordinary server and
 * client classes. The call link moves into the settings of the new object, and the caller gets a
 * handle to it. Given the handle of a sender, ReadFirstSession reports the formats of its first
 * session, which a chatter needs before it can set up a call.
 */
#include "broadcast/signalling/call_media.h"

#include "broadcast/client/share_receiver.h"
#include "broadcast/server/server.h"
#include "core/video_format.h"
#include "engine/network/call/rtp_codecs.h"
#include "include/orva/broadcast_client.h"

namespace orva::broadcast {
namespace {

ServerSettings CreateRtcSender(ServerType type, uint32_t number, std::shared_ptr<call::CallLink> link,
                               uint32_t sessions) {
  WriteLog("CAVShareBroadcastManager::Create( %d, %d )", number, sessions);
  // Settings that aren't named here keep their defaults, so there is no port and no URL. The link
  // takes their place.
  return {.type = type, .sessions = sessions, .call = std::move(link)};
}

} // namespace

Status CreateCallSender(CallProtocol protocol, std::shared_ptr<call::CallLink> link, uint32_t number, uint32_t sessions,
                        void** server) {
  // These checks come first, so a refused call adds no server and leaves `*server` as it was. Zero
  // sessions pass.
  if (!IsBelow("the server number", number, ORVA_BROADCAST_SERVERS) ||
      !IsInRange("sessions", sessions, 0, ORVA_BROADCAST_SESSIONS) || !AreSet(server))
    return status::InvalidArgument;
  const ServerType type = protocol == CallProtocol::Sip ? ServerType::Sip : ServerType::WebRtc;
  *server = AddServer(number, CreateRtcSender(type, number, std::move(link), sessions));
  return status::Success;
}

Status CreateCallReceiver(CallProtocol protocol, std::shared_ptr<call::CallLink> link, uint32_t number,
                          uint32_t decoderType, const ViewWindow& window, void** client) {
  using client::CAVShareReceiver;
  if (!IsBelow("the client number", number, ORVA_CLIENT_COUNT) || !AreSet(client)) return status::InvalidArgument;
  // The URL is a bare scheme without an address, because the client works on the link.
  client::ClientSetup setup = {.number = number,
                               .url = protocol == CallProtocol::Sip ? "sip://" : "webrtc://",
                               .decoderType = decoderType,
                               .window = window,
                               .call = std::move(link)};
  *client = Handles<CAVShareReceiver>().Add(std::make_shared<CAVShareReceiver>(std::move(setup)));
  return status::Success;
}

std::optional<call::SessionFormat> ReadFirstSession(void* server) {
  const std::shared_ptr<CAVShareBroadcastManager> sender = Handles<CAVShareBroadcastManager>().Find(server);
  // This plain pointer stays valid because `sender` keeps the server alive until the function
  // returns.
  const CAVShareBroadcaster* session = sender ? sender->FindSession(0) : nullptr;
  if (!session) return std::nullopt;
  const FeedSettings settings = session->SettingsInForce();
  const auto& [encoder, frames, window, flags] = settings.video;
  call::SessionFormat format;
  // Video counts only with a full size: 1280 x 0 leaves format.video empty.
  if (settings.HasVideo() && frames.width && frames.height)
    format.video = {StreamFourCc(encoder.format, frames.colorSpace), frames.width, frames.height, encoder.bitRate,
                    frames.frameRate};
  const auto asSent = sender->settings.type == ServerType::Sip ? call::SipAudioFormat : call::WebRtcAudioFormat;
  if (settings.Tracks()) format.audio = asSent({settings.audio.encoderFormat, settings.audio.format});
  return format;
}

} // namespace orva::broadcast
