// A data channel is reliable and ordered, and its events arrive on an event loop.
#pragma once

#include "companions/webrtc/gst_webrtc.h"
#include "companions/webrtc/mailbox.h"
#include "engine/network/call/gstreamer.h"

#include <atomic>
#include <span>
#include <string>

namespace orva::webrtc {

// The channels of one connection share an inbox. SCTP's flow control ends inside webrtcbin, which takes whatever comes:
// so the messages that wait for the loop are counted here.
struct ChannelInbox {
  Mailbox::Address loop;
  net::Task onOverflow; // runs on the loop's thread
  std::atomic<size_t> waitingBytes = 0;
  std::atomic<bool> hasOverflowed = false;
};

// A channel may be made on any thread, and is then used on the loop's. It may be released inside its handlers.
class DataChannel {
 public:
  struct Handlers {
    net::Task onOpen = {};
    std::function<void(const std::string& bytes, bool isText)> onMessage = {};
    net::Task onClosed = {}; // the peer has closed it, or it has failed
  };

  // Call it before the channel's first event; set the handlers before the loop runs its next task.
  static std::shared_ptr<DataChannel> Watch(call::Ref<GstWebRTCDataChannel> channel,
                                            const std::shared_ptr<ChannelInbox>& inbox);
  explicit DataChannel(call::Ref<GstWebRTCDataChannel> channel) : channel(std::move(channel)) {}

  void SetHandlers(Handlers next) { handlers = std::make_shared<const Handlers>(std::move(next)); }
  std::string Label() const;
  bool IsOpen() const;
  uint64_t UnsentBytes() const;
  bool SendText(const std::string& text);
  bool SendBytes(std::span<const uint8_t> bytes);
  void Close(); // what was sent before still arrives

 private:
  const call::Ref<GstWebRTCDataChannel> channel;
  std::shared_ptr<const Handlers> handlers = std::make_shared<const Handlers>();
};

} // namespace orva::webrtc
