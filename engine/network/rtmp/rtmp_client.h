// An RtmpClient is one player's connection to the RTMP server.
#pragma once

#include "engine/network/client_list.h"
#include "engine/network/rtmp/amf.h"
#include "engine/network/rtmp/rtmp_login.h"
#include "engine/network/rtmp/rtmp_messages.h"

namespace orva::network {

// The connections of a server share this.
struct RtmpService {
  // Without a value, Connect lets everybody in.
  std::optional<RtmpLogin> login;
  std::function<FanOut*(const std::string& path)> findStream; // null: there is none
};

class RtmpClient : public Client {
 public:
  RtmpClient(RtmpService& service, std::unique_ptr<net::TcpConnection> connection);

  bool IsOverdue(Clock::time_point now) const override;

 private:
  // The order counts: OnData takes all before Connecting as part of the handshake.
  enum class Phase { Greeting, Confirming, Connecting, Connected, Closing };

  void OnData(std::string_view bytes);
  void ShakeHands(std::string_view bytes);
  void OnCommand(std::vector<amf::Value> values);
  void Connect(double transaction, const amf::Value& properties);
  void Play(const std::string& name);
  void StopPlaying();
  void Send(RtmpType type, uint32_t stream, std::string_view body);
  void SendStatus(const char* level, const char* code);
  void Close();

  // Must outlive the client.
  RtmpService& service;
  const std::unique_ptr<net::TcpConnection> connection;
  Phase phase = Phase::Greeting;
  // All that has come so far, from the version byte on; emptied once the handshake is complete.
  std::string handshake;
  RtmpReader reader;
  ReplyMeter replies;
  // Set by Connect, without the query; Play puts it before the stream's name.
  std::string application;
  // Present while playing, which exempts the client from IsOverdue. It is declared after the
  // connection it is made with, so it is destroyed first.
  std::optional<TcpViewer> viewer;
  // When the client connected or last stopped playing.
  Clock::time_point idleSince = Clock::now();
};

} // namespace orva::network
