// An NdiClient is a receiver's connection to an NDI sender. Its first message is its only one: a subscription, or a
// request to the host.
#pragma once

#include "engine/network/client_list.h"
#include "engine/network/ndi/messages.h"
#include "engine/network/sender.h"

namespace orva::network {

class NdiClient;

// The connections of one sender share this. It outlives them.
struct NdiService {
  // A receiver can subscribe to a program: the video of one session, with the audio of the first.
  struct Program {
    uint32_t session;
    ndi::Format format;
    FanOut* video; // null: none
  };

  const SenderContext context;
  const ndi::Form form;
  std::vector<Program> programs = {};
  FanOut* audio = nullptr;
  // Each subscriber that stalls keeps a frame or two in memory.
  net::Places rawSubscribers{64};
};

class NdiClient : public Client {
 public:
  NdiClient(NdiService& service, std::unique_ptr<net::TcpConnection> connection);

  bool IsOverdue(Clock::time_point now) const override;

 private:
  // Video and audio wait apart: on a link that is too slow for all frames, the audio still has no gaps.
  class Lane : public Viewer {
   public:
    Lane(FanOut& source, NdiClient& client) : Viewer(source), backlog(source.session), client(client) {}
    Backlog backlog;

   private:
    void Offer(const SharedChunk& chunk) override;
    NdiClient& client;
  };
  using HostRequest = std::function<std::optional<std::string>(const NetworkServerCallbacks&)>;

  // These return false to end the connection.
  bool Receive(std::string_view bytes);
  bool Handle(const ndi::Header& header, std::string_view payload);
  bool Subscribe(uint32_t session);
  bool GetProperty(uint32_t session, const std::string& name);
  bool AskHost(HostRequest request);
  bool Reply(const std::optional<std::string>& text);

  void Flush();

  NdiService& service;
  const std::unique_ptr<net::TcpConnection> connection;
  const Clock::time_point accepted = Clock::now();
  std::string input;
  bool hasAsked = false, isSubscribed = false;
  net::Place place; // among the subscribers
  std::optional<Lane> video, audio;
  net::Timer heartbeat;
};

} // namespace orva::network
