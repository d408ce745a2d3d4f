/*
 * Keeps texts in a queue until the data channel is open, then sends them in order and reports each
 * result through onSent; once the channel has closed or none could be had, GiveUp reports what
 * still waits as failed.
 */
#include "companions/webrtc/text_channel.h"

#include "companions/log.h"

namespace orva::webrtc {
namespace {

constexpr size_t MostUnsentBytes = 16 << 20;

} // namespace

void TextChannel::Attach(std::shared_ptr<DataChannel> opened) {
  channel = std::move(opened);
  if (!channel) return GiveUp();
  hasGivenUp = false;
  channel->SetHandlers({.onOpen = [this] { Flush(); },
                        .onMessage = [this](const std::string& bytes, bool) { onReceived(bytes); },
                        .onClosed = [this] { GiveUp(); }});
  Flush();
}

void TextChannel::Send(std::string text) {
  waiting.push_back(std::move(text));
  Flush();
  // What Flush has left must fail now, as no later event may come for it.
  if (hasGivenUp) GiveUp();
}

void TextChannel::Flush() {
  if (!IsOpen()) return;
  // TakeWaiting empties the queue first, so a text that onSent adds meanwhile can't upset this
  // loop.
  for (const std::string& text : TakeWaiting()) {
    const bool isCongested = channel->UnsentBytes() > MostUnsentBytes;
    if (isCongested) CompanionLog("[WEBRTC] a text is not sent: the peer has not taken those before it");
    onSent(!isCongested && channel->SendText(text));
  }
}

void TextChannel::GiveUp() {
  hasGivenUp = true;
  if (!waiting.empty()) CompanionLog("[WEBRTC] a text is not sent: the call has no open channel for it");
  for (; !waiting.empty(); waiting.pop_front()) onSent(false);
}

} // namespace orva::webrtc
