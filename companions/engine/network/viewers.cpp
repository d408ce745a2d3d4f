/*
 * Brings chunks to viewers on sockets. An offered chunk joins the backlog, and Flush writes from
 * there for as long as the viewer is ready. A TCP viewer goes on when its connection has drained,
 * a datagram viewer after the pause that follows an unfinished burst.
 */
#include "companions/engine/network/viewers.h"

namespace orva::network {
namespace {

constexpr size_t BurstDatagrams = 32;
constexpr net::Milliseconds BurstPause{1}; // together about 300 Mbit/s

} // namespace

void SocketViewer::Offer(const SharedChunk& chunk) {
  backlog.Add(chunk);
  Flush();
}

void SocketViewer::Flush() {
  for (SharedChunk chunk; IsReady() && (chunk = backlog.Take());) Write(chunk);
}

TcpViewer::TcpViewer(FanOut& source, net::TcpConnection& connection) : SocketViewer(source), connection(connection) {
  connection.LimitKernelBacklog(KernelBacklogBytes);
}

void TcpAudience::Add(FanOut& source, std::unique_ptr<net::TcpConnection> connection) {
  if (IsFull()) return;
  const auto member = members.emplace(members.end(), source, std::move(connection));
  // The handlers keep the iterator, so it must stay valid while other members come and go.
  member->connection->SetHandlers(
      {.onClosed = [this, member] { members.erase(member); }, .onDrained = [member] { member->viewer.Flush(); }});
  member->viewer.Join(/*fromCache=*/true);
}

void DatagramViewer::Write(const SharedChunk& chunk) {
  current = chunk;
  datagrams.clear();
  sent = 0;
  Split(*chunk, datagrams);
  SendBurst();
}

// With 70 datagrams that all go out, the bursts are 32, 32 and 6. What Send doesn't take is
// offered again after the pause.
void DatagramViewer::SendBurst() {
  sent += Send(*current, std::span(datagrams).subspan(sent, std::min(BurstDatagrams, datagrams.size() - sent)));
  if (sent == datagrams.size()) return current.reset();
  pause.Start(BurstPause, [this] {
    SendBurst();
    Flush();
  });
}

} // namespace orva::network
