// libFuzzer calls this: each input is what a server replies to a client's request for a property. See run.sh.
#include "companions/net/tcp.h"
#include "engine/network/source/rtsp_parameters.h"

#include <list>

namespace {

using namespace orva;
using namespace orva::source;

// Sends its script to whoever connects, and nothing more.
struct ScriptedServer {
  ScriptedServer() {
    loop.Call([this] {
      listener = net::TcpListener::Open(loop, {"127.0.0.1", 0}, [this](auto accepted) {
        accepted->Send(script);
        accepted->Finish();
        connections.push_back(std::move(accepted));
      });
    });
  }

  net::EventLoop loop{"server"};
  std::string script;
  std::unique_ptr<net::TcpListener> listener;
  std::list<std::unique_ptr<net::TcpConnection>> connections;
};

void AskForProperty(Bytes replies, RtspTransport transport) {
  static ScriptedServer& server = *new ScriptedServer;
  server.loop.Call([&] {
    server.connections.clear();
    server.script = std::string(replies.begin(), replies.end());
  });
  InputRequest request;
  request.url = "rtsp://ann:secret@127.0.0.1:" + std::to_string(server.listener->Port()) + "/0";
  request.connection.transport = transport;
  request.isClosed = [] { return false; };
  if (GetRtspParameter(request, "name").value_or("").size() >= MostPropertyBytes) abort();
}

} // namespace

// The first byte chooses the transport.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  if (size) AskForProperty({data + 1, size - 1}, data[0] & 1 ? RtspTransport::HttpTunnel : RtspTransport::Tcp);
  return 0;
}
