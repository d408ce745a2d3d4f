/*
 * Asks a sender for a property, sets one or sends a PTZ command, with one request and one reply on
 * a new connection. Get and Set encode their arguments, and Ask sends them with the session of the
 * sender that SetSender stored. Failures are logged by Refuse and come back from Ask as no value.
 */
#include "engine/network/source/ndi_properties.h"

#include "companions/log.h"

namespace orva::source {
namespace {

constexpr std::chrono::seconds ReplyLimit{5};

std::nullopt_t Refuse(const std::string& reason) {
  CompanionLog("NetworkSource( NDI PROPERTY ) FAIL!! %s", reason.c_str());
  return std::nullopt;
}

} // namespace

void NdiProperties::SetSender(std::optional<Sender> connected) {
  const std::lock_guard guard(lock);
  sender = std::move(connected);
}

std::optional<std::string> NdiProperties::Get(std::string_view name) {
  return Ask(ndi::Type::GetProperty, ndi::Property{std::string(name), ""});
}

bool NdiProperties::Set(std::string_view name, std::string_view value) {
  // What PtzCommand recognizes goes out as a command, and the rest as a plain property.
  if (const auto command = network::PtzCommand::FromProperty(name, value))
    return Ask(ndi::Type::Ptz, ndi::Encode(*command)).has_value();
  return Ask(ndi::Type::SetProperty, ndi::Property{std::string(name), std::string(value)}).has_value();
}

std::optional<std::string> NdiProperties::Ask(ndi::Type type, const ndi::Property& property) {
  return property.IsValid() ? Ask(type, Encode(property)) : Refuse("THE NAME IS EMPTY, OR A TEXT IS TOO LONG");
}

std::optional<std::string> NdiProperties::Ask(ndi::Type type, const std::string& payload) {
  std::unique_lock guard(lock);
  // The copy lets the lock go before any network traffic, so SetSender needn't wait for a reply.
  const std::optional<Sender> target = sender;
  guard.unlock();
  if (!target) return Refuse("THE CONNECTION HAS ENDED");

  // The deadline counts from here, over connecting, sending and both reads, so that several slow
  // steps don't add up far beyond it.
  const Clock::time_point deadline = Clock::now() + ReplyLimit;
  net::BlockingTcp socket(ReplyLimit, [&] { return isClosed() || Clock::now() > deadline; });
  std::string head(ndi::HeaderBytes, '\0');
  if (!socket.Connect(target->endpoint.address, target->endpoint.port, "") ||
      !socket.Send(ndi::MakeMessage({type, target->session}, payload)) || !socket.ReceiveAll(head.data(), head.size()))
    return Refuse("NO REPLY: " + socket.ErrorText());
  const std::optional<ndi::Header> reply = ndi::ParseHeader(head);
  if (!reply || reply->type != ndi::Type::Reply) return Refuse("THE REPLY IS MALFORMED");
  if (reply->flags & ndi::RefusedFlag) return Refuse("THE SENDER REFUSED");
  std::string text(reply->size, '\0');
  if (!socket.ReceiveAll(text.data(), text.size())) return Refuse("NO REPLY: " + socket.ErrorText());
  return text;
}

} // namespace orva::source
