#include "engine/network/viewers.h"

#include "engine/ticks.h"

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
  connection.LimitKernelBacklog();
}

void TcpAudience::Add(FanOut& source, std::unique_ptr<net::TcpConnection> connection) {
  const auto member = members.emplace(members.end(), source, std::move(connection));
  member->connection->SetHandlers(
      {.onClosed = [this, member] { members.erase(member); }, .onDrained = [member] { member->viewer.Flush(); }});
  member->viewer.Join(/*fromCache=*/true);
}

net::Milliseconds CatchUp::PauseAfter(const Chunk& chunk) {
  constexpr int64_t LeastLag = TicksPerSecond / 5, LongestCatchUp = 2 * TicksPerSecond, LeastSpeed = 4;
  if (chunk.track != 0) return {}; // audio may come long before its frame
  const int64_t lag = source.StartTime(/*fromCache=*/false) - chunk.time;
  const Clock::time_point now = Clock::now();
  if (!start) {
    start = now;
    firstTime = chunk.time;
    speed = std::max(LeastSpeed, lag / LongestCatchUp + 1); // new media come meanwhile
  }
  const int64_t elapsed = (chunk.time - firstTime) / speed;
  // If the host feeds faster than real time, the viewer would never catch up.
  isDone |= lag < LeastLag || elapsed > LongestCatchUp;
  if (isDone) return {};
  // A delay by a busy machine is not made up for, since that would cause another burst.
  start = std::max(*start, now - Ticks(elapsed));
  return std::chrono::duration_cast<net::Milliseconds>(*start + Ticks(elapsed) - now);
}

void DatagramViewer::Write(const SharedChunk& chunk) {
  current = chunk;
  datagrams.clear();
  sent = 0;
  isRefused = false;
  Split(*chunk, datagrams);
  SendBurst();
}

void DatagramViewer::SendBurst() {
  sent +=
      Send(*current, std::span(datagrams).subspan(sent, std::min(BurstDatagrams, datagrams.size() - sent)), isRefused);
  if (sent < datagrams.size())
    return pause.Start(BurstPause, [this] {
      SendBurst();
      Flush();
    });
  if (isRefused) backlog.CountAsDropped(*current);
  const net::Milliseconds rest = catchUp.PauseAfter(*current);
  if (!rest.count()) return current.reset();
  pause.Start(rest, [this] {
    current.reset();
    Flush();
  });
}

} // namespace orva::network
