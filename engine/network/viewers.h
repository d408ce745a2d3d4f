// The sockets of these viewers are on the event loop.
#pragma once

#include "companions/net/tcp.h"
#include "engine/network/fan_out.h"

#include <list>

namespace orva::network {

// One server has so many connections at most, for each of its ports.
inline constexpr size_t MaxViewers = 2048;

// A SocketViewer writes as fast as its socket takes it.
class SocketViewer : public Viewer {
 public:
  explicit SocketViewer(FanOut& source) : Viewer(source), backlog(source.session) {}

  void Flush(); // to be called when the socket has become ready again

 protected:
  virtual bool IsReady() const = 0;
  virtual void Write(const SharedChunk& chunk) = 0;

  Backlog backlog;

 private:
  void Offer(const SharedChunk& chunk) final;
};

// A TcpViewer sends the chunks as they are. The connection's owner calls Flush when it has drained.
class TcpViewer : public SocketViewer {
 public:
  TcpViewer(FanOut& source, net::TcpConnection& connection);

 private:
  bool IsReady() const override { return connection.UnsentBytes() == 0; }
  void Write(const SharedChunk& chunk) override { connection.Send(chunk->bytes, chunk); }

  net::TcpConnection& connection;
};

// The viewers that send nothing after their request: of plain TCP, and of endless HTTP responses.
class TcpAudience {
 public:
  void Add(FanOut& source, std::unique_ptr<net::TcpConnection> connection);

 private:
  struct Member {
    Member(FanOut& source, std::unique_ptr<net::TcpConnection> accepted)
        : connection(std::move(accepted)), viewer(source, *connection) {}
    std::unique_ptr<net::TcpConnection> connection;
    TcpViewer viewer;
  };

  std::list<Member> members;
};

// A CatchUp spreads what a viewer gets from the cache: the buffers on the way have no room for a whole GOP at once.
class CatchUp {
 public:
  explicit CatchUp(const FanOut& source) : source(source) {}
  // Returns how long to wait after this chunk.
  net::Milliseconds PauseAfter(const Chunk& chunk);

 private:
  using Clock = std::chrono::steady_clock;

  const FanOut& source;
  bool isDone = false;
  std::optional<Clock::time_point> start;
  int64_t firstTime = 0, speed = 0;
};

// A DatagramViewer sends each chunk as datagrams, in short bursts: a whole key frame at once would overflow the buffers
// of switches and receivers.
class DatagramViewer : public SocketViewer {
 public:
  DatagramViewer(FanOut& source, net::EventLoop& loop) : SocketViewer(source), catchUp(source), pause(loop) {}

  bool IsRefused() const { return isRefused; } // by the network: a part of the last chunk

 protected:
  virtual void Split(const Chunk& chunk, std::vector<std::string_view>& datagrams) = 0;
  // Returns how many were sent or given up: see UdpSocket.
  virtual size_t Send(const Chunk& chunk, std::span<const std::string_view> datagrams, bool& isRefused) = 0;

 private:
  bool IsReady() const final { return !current; }
  void Write(const SharedChunk& chunk) final;
  void SendBurst();

  CatchUp catchUp;
  net::Timer pause;
  SharedChunk current;
  std::vector<std::string_view> datagrams; // of `current`
  size_t sent = 0;
  bool isRefused = false;
};

} // namespace orva::network
