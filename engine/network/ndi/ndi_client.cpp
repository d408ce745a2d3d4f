/*
 * Serves one receiver, from its first bytes to its end. Receive collects a single request and
 * Handle acts on it: a subscription joins the lanes of a program, and other requests get one
 * Reply, after which the connection finishes. Calls to the host are posted to it, and their
 * results are posted back to the loop before they touch the client. The lanes put chunks into
 * backlogs, and Flush moves these to the connection, both when a chunk arrives and when the
 * connection has drained.
 */
#include "engine/network/ndi/ndi_client.h"

#include "companions/log.h"

#include <cstring>

namespace orva::network {
namespace {

using ndi::Type;

constexpr std::chrono::seconds RequestLimit{10}, HeartbeatPeriod{1};
constexpr int RawKernelBacklogBytes = 1 << 20; // a part of a frame; a smaller buffer needs many more writes

bool IsRequest(Type type) {
  return type == Type::Subscribe || type == Type::Ptz || type == Type::GetProperty || type == Type::SetProperty;
}

// An empty text means that the host has accepted, and no text that it has refused.
std::optional<std::string> EmptyIf(bool isDone) { return isDone ? std::optional(std::string()) : std::nullopt; }

} // namespace

NdiClient::NdiClient(NdiService& service, std::unique_ptr<net::TcpConnection> accepted)
    : service(service), connection(std::move(accepted)), heartbeat(service.context.loop) {
  const auto onData = [this](std::string_view bytes) {
    if (!Receive(bytes)) Forget();
  };
  connection->SetHandlers({.onData = onData, .onClosed = [this] { Forget(); }, .onDrained = [this] { Flush(); }});
}

// The limit also covers the wait for the host's answer. A subscriber is never overdue.
bool NdiClient::IsOverdue(Clock::time_point now) const { return !isSubscribed && now - accepted > RequestLimit; }

// ---- The request

bool NdiClient::Receive(std::string_view bytes) {
  // Bytes after the request end the connection, even while the host's answer is still due.
  if (hasAsked) return false;
  input += bytes;
  if (input.size() < ndi::HeaderBytes) return true;
  const std::optional<ndi::Header> header = ndi::ParseHeader(input);
  // Other types are refused on the header alone, so nobody can make the input grow by announcing a
  // frame.
  if (!header || !IsRequest(header->type)) return false;
  const std::string_view payload = std::string_view(input).substr(ndi::HeaderBytes);
  // With a size of 10, 6 bytes mean waiting for more, and 12 end the connection.
  if (payload.size() != header->size) return payload.size() < header->size;
  hasAsked = true;
  return Handle(*header, payload);
}

bool NdiClient::Handle(const ndi::Header& header, std::string_view payload) {
  const uint32_t session = header.session;
  // This comes before the check of the session, since a subscription to an unknown one falls back
  // to the first program.
  if (header.type == Type::Subscribe) return Subscribe(session);
  if (session >= service.context.settings.sessionCount) return Reply(std::nullopt);
  if (header.type == Type::Ptz) {
    const std::optional<PtzCommand> command = ndi::ParsePtz(payload);
    return command && AskHost([=](const auto& host) { return EmptyIf(command->PassTo(host, session)); });
  }
  const std::optional<ndi::Property> property = ndi::ParseProperty(payload);
  if (!property) return false;
  if (header.type == Type::GetProperty) return GetProperty(session, property->name);
  // The property is captured by value, because the host may get to it after this function has
  // returned.
  return AskHost([=](const NetworkServerCallbacks& host) {
    return EmptyIf(host.setProperty &&
                   host.setProperty(session, property->name.c_str(), property->value.c_str(), host.context));
  });
}

bool NdiClient::GetProperty(uint32_t session, const std::string& name) {
  if (name == ndi::DescriptionProperty) return Reply(service.context.settings.serverName);
  return AskHost([=](const NetworkServerCallbacks& host) -> std::optional<std::string> {
    const char* value = host.getProperty ? host.getProperty(session, name.c_str(), host.context) : nullptr;
    if (!value) return std::nullopt;
    // The text is copied while still in the host's call, and cut to the most that a reply may
    // hold.
    return std::string(value, strnlen(value, ndi::MaxTextBytes));
  });
}

// The request runs inside the host's call, and only its text travels back. The client is held
// weakly, so if it has gone by then, the answer is dropped. If the host can't take the call, the
// receiver gets a refusal at once.
bool NdiClient::AskHost(HostRequest request) {
  const auto call = [request = std::move(request), loop = service.context.loop.MakePoster(),
                     client = weak_from_this()](const NetworkServerCallbacks& host) {
    loop.Post([client, text = request(host)] {
      if (const auto self = std::static_pointer_cast<NdiClient>(client.lock())) self->Reply(text);
    });
  };
  return service.context.host.Post(call) || Reply(std::nullopt);
}

bool NdiClient::Reply(const std::optional<std::string>& text) {
  // An accepted request may have an empty text as well, so only the flag marks a refusal.
  connection->Send(ndi::MakeMessage({.type = Type::Reply, .flags = text ? 0 : ndi::RefusedFlag}, text.value_or("")));
  connection->Finish();
  return true;
}

// ---- The stream

bool NdiClient::Subscribe(uint32_t session) {
  const bool isRaw = service.form == ndi::Form::Raw;
  if (service.programs.empty()) return Reply(std::nullopt);
  if (isRaw && !(place = service.rawSubscribers.Take(connection->Remote().address))) return Reply(std::nullopt);
  // The header of the format message names the program that was really chosen, which may not be
  // the one asked for.
  const auto wanted = std::ranges::find(service.programs, session, &NdiService::Program::session);
  const NdiService::Program& program = wanted == service.programs.end() ? service.programs[0] : *wanted;
  isSubscribed = true;
  connection->LimitKernelBacklog(isRaw ? RawKernelBacklogBytes : net::KernelBacklogBytes);
  // The format has to go out before the lanes join, as joining may already bring chunks.
  connection->Send(ndi::MakeMessage({Type::Format, uint8_t(program.session)}, Encode(program.format)));
  // Each lane is in place before it joins, because an offered chunk leads to Flush, which reads
  // it. Raw video needs no cache: every frame is a start point.
  if (program.video) video.emplace(*program.video, *this).Join(/*fromCache=*/!isRaw);
  if (service.audio) audio.emplace(*service.audio, *this).Join(/*fromCache=*/false);
  // So the receiver can tell a sender that is not being fed from one that is gone.
  heartbeat.Repeat(HeartbeatPeriod, [this] {
    // While bytes are unsent, more would only pile up behind them.
    if (!connection->UnsentBytes()) connection->Send(ndi::MakeMessage({Type::Alive}));
  });
  return true;
}

void NdiClient::Lane::Offer(const SharedChunk& chunk) {
  backlog.Add(chunk);
  client.Flush();
}

void NdiClient::Flush() {
  // Chunks stay in their backlogs until all earlier bytes are gone. Audio is asked first each
  // time, so it waits for one video chunk at most.
  while (!connection->UnsentBytes()) {
    SharedChunk chunk = audio ? audio->backlog.Take() : nullptr;
    if (!chunk && video) chunk = video->backlog.Take();
    if (!chunk) return;
    connection->Send(chunk->bytes, chunk);
    // The bytes before end with the header of this frame, so nothing may be sent between the two:
    // the receiver would take it for pixels.
    if (chunk->frame) connection->Send(AsText(*chunk->frame), chunk->frame);
  }
}

} // namespace orva::network
