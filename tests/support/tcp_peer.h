// This is a plain blocking TCP client on loopback, for tests that speak a protocol by hand.
#pragma once

#include <chrono>
#include <cstdint>
#include <string>
#include <string_view>

namespace orva::test {

// Returns a port that is free for TCP and UDP, as is the next one. No other test of a parallel run gets it, and the
// kernel doesn't hand it out.
uint16_t FreePort();

class TcpPeer {
 public:
  // `receiveBuffer`, in bytes, makes a peer that fills up quickly once it stops reading. With `host` it comes from
  // 127.0.0.host.
  explicit TcpPeer(uint16_t port, int receiveBuffer = 0, uint8_t host = 1);
  ~TcpPeer();
  TcpPeer(const TcpPeer&) = delete;
  TcpPeer& operator=(const TcpPeer&) = delete;

  bool IsConnected() const { return isConnected; }
  bool Send(std::string_view bytes);
  void EndSending();
  // These return less when the connection ends or stays silent for 30 s.
  std::string Read(size_t count);
  std::string ReadUntil(std::string_view mark);
  std::string ReadMessage(); // reads an HTTP or RTSP head, and the body that its Content-Length announces
  // Discards what comes. Returns false when the connection is still open after the limit.
  bool WaitForClose(std::chrono::milliseconds limit = std::chrono::seconds(30));

 private:
  bool Fill();

  int descriptor;
  bool isConnected = false;
  std::string input;
};

} // namespace orva::test
