/*
 * Passes a channel's signals from whichever thread raises them to handlers on the event loop, and
 * sends in the other direction. Watch connects the signals. Each one becomes a task in the inbox,
 * and the handlers are looked up only when that task runs. Messages add to a byte count that all
 * channels of the inbox share until the loop has taken them.
 */
#include "companions/webrtc/data_channel.h"

#include "companions/log.h"
#include "companions/webrtc/properties.h"

namespace orva::webrtc {
namespace {

using call::OnSignal;

// The fixed part makes empty messages count too: 262,144 of them fill the 64 MiB exactly, and one
// more overflows.
constexpr size_t MostWaitingBytes = 64 << 20, BytesOfAnyMessage = 256;

bool IsSent(gboolean result, GError* error) {
  if (error) CompanionLog("[WEBRTC] a message is not sent: %s", call::OwnedError(error)->message);
  return result;
}

} // namespace

std::shared_ptr<DataChannel> DataChannel::Watch(call::Ref<GstWebRTCDataChannel> channel,
                                                const std::shared_ptr<ChannelInbox>& inbox) {
  GstWebRTCDataChannel* const emitter = channel.get();
  const auto watched = std::make_shared<DataChannel>(std::move(channel));
  // The signals hold the channel weakly, since an owning pointer would keep it alive through its
  // own emitter. The returned pointer keeps the handlers alive while one runs, even if that one
  // replaces them or releases the channel.
  const auto currentHandlers = [weak = std::weak_ptr(watched)] {
    const auto self = weak.lock();
    return self ? self->handlers : nullptr;
  };
  const auto report = [=](net::Task Handlers::*event) {
    inbox->loop.Post([=] {
      if (const auto handlers = currentHandlers(); handlers && (*handlers).*event) ((*handlers).*event)();
    });
  };
  const auto receive = [=](std::string bytes, bool isText) {
    const size_t cost = bytes.size() + BytesOfAnyMessage;
    if (inbox->hasOverflowed) return;
    if ((inbox->waitingBytes += cost) > MostWaitingBytes) {
      inbox->hasOverflowed = true;
      return inbox->loop.Post(inbox->onOverflow);
    }
    inbox->loop.Post([=, bytes = std::move(bytes)] {
      // This comes before the lookup, so a message for a released channel gives its bytes back
      // too.
      inbox->waitingBytes -= cost;
      if (const auto handlers = currentHandlers(); handlers && handlers->onMessage) handlers->onMessage(bytes, isText);
    });
  };

  OnSignal<void(GObject*)>(emitter, "on-open", [=](GObject*) { report(&Handlers::onOpen); });
  OnSignal<void(GObject*)>(emitter, "on-close", [=](GObject*) { report(&Handlers::onClosed); });
  OnSignal<void(GObject*, const char*)>(emitter, "on-message-string",
                                        [=](GObject*, const char* text) { receive(text ? text : "", true); });
  OnSignal<void(GObject*, GBytes*)>(emitter, "on-message-data", [=](GObject*, GBytes* bytes) {
    gsize size = 0;
    const void* data = bytes ? g_bytes_get_data(bytes, &size) : nullptr;
    receive(size ? std::string(static_cast<const char*>(data), size) : "", false);
  });
  return watched;
}

std::string DataChannel::Label() const {
  const call::OwnedText label(GetProperty<char*>(channel.get(), "label"));
  return label ? label.get() : "";
}

bool DataChannel::IsOpen() const {
  return GetProperty<GstWebRTCDataChannelState>(channel.get(), "ready-state") == GST_WEBRTC_DATA_CHANNEL_STATE_OPEN;
}

uint64_t DataChannel::UnsentBytes() const { return GetProperty<guint64>(channel.get(), "buffered-amount"); }

bool DataChannel::SendText(const std::string& text) {
  const call::CallbackFence fence;
  GError* error = nullptr;
  const gboolean result =
      gst_webrtc_data_channel_send_string_full(channel.get(), text.empty() ? nullptr : text.c_str(), &error);
  return IsSent(result, error);
}

bool DataChannel::SendBytes(std::span<const uint8_t> bytes) {
  // GLib copies the bytes here, so the caller may reuse its buffer at once, as FillWindow does.
  const call::Owned<GBytes, g_bytes_unref> copy(g_bytes_new(bytes.data(), bytes.size()));
  const call::CallbackFence fence;
  GError* error = nullptr;
  const gboolean result = gst_webrtc_data_channel_send_data_full(channel.get(), copy.get(), &error);
  return IsSent(result, error);
}

void DataChannel::Close() {
  // The handlers go first, so the owner doesn't take its own closing for a failure.
  SetHandlers({});
  if (IsOpen()) gst_webrtc_data_channel_close(channel.get());
}

} // namespace orva::webrtc
