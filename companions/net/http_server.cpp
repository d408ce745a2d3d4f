/*
 * Serves HTTP with one Client for each connection, on the loop's thread. OnData collects bytes for
 * Parse, which has http_parser pause at the end of the head and of the message, and Dispatch then
 * gives the handler an HttpExchange. The answer is posted back to the loop and finds the Client
 * through a weak pointer; once it is sent, OnDrained turns to the next request or closes. The
 * server's list owns the clients until Drop removes them, so OnData and OnDrained first take a
 * share of their own.
 */
#include "companions/net/http_server.h"

#include "companions/net/encoding.h"
#include "companions/net/places.h"

#include <algorithm>
#include <list>
#include <utility>

#include <http_parser.h>

namespace orva::net {
namespace {

class Client;

} // namespace

struct HttpServer::State {
  EventLoop& loop;
  const Handler handler;
  const HttpOptions options;
  std::unique_ptr<TcpListener> listener = {};
  // This stays 0 if listening fails, which Open takes as the sign to return null.
  uint16_t port = 0;
  std::list<std::shared_ptr<Client>> clients = {};
};

struct HttpExchange::State {
  HttpRequest request;
  EventLoop::Poster poster;
  std::weak_ptr<Client> client; // used on the loop's thread only; the answer resets it
};

namespace {

class Client : public std::enable_shared_from_this<Client> {
 public:
  // The parameter `server` has been moved from by the time `deadline` is made, so that reads the
  // member, which has to stay declared before it.
  Client(std::shared_ptr<HttpServer::State> server, std::unique_ptr<TcpConnection> accepted)
      : server(std::move(server)), connection(std::move(accepted)), deadline(this->server->loop) {
    http_parser_init(&parser, HTTP_REQUEST);
    parser.data = this;
    connection->SetHandlers({.onData = [this](std::string_view bytes) { OnData(bytes); },
                             .onClosed = [this] { Drop(); },
                             .onDrained = [this] { OnDrained(); }});
    Enter(Phase::Idle, Options().idleLimit);
  }

  void Drop() {
    // The list may hold the last other share, and removing it would destroy the client in the
    // middle of this method.
    const auto self = shared_from_this();
    connection.reset();
    deadline.Cancel();
    server->clients.remove(self);
  }

  void Respond(HttpResponse response) {
    if (!connection) return;
    // For a HEAD the length is told if the handler gave a body, but the body itself isn't sent.
    const bool hasLength = wantsBody || !response.body.empty(); // else it is a HEAD, maybe for a stream without an end
    if (response.status != HTTP_STATUS_NO_CONTENT && hasLength)
      response.headers.push_back({"Content-Length", std::to_string(response.body.size())});
    response.headers.push_back({"Connection", keepsAlive ? "keep-alive" : "close"});
    connection->Send(FormatHead("HTTP/1.1", response.status, response.headers) + (wantsBody ? response.body : ""));
    // Enter isn't used here, so the deadline that is running goes on. After Dispatch that is
    // answerLimit, which therefore covers the sending too.
    phase = Phase::Sending;
    // If nothing is left to send, the next step is taken from here.
    if (connection->UnsentBytes() == 0) OnDrained();
  }

  HttpExchange::TakenConnection TakeOver() {
    // The handlers point to this client, which is about to go. Bytes that are already read go
    // along with the connection, or its new owner would miss them.
    if (connection) connection->SetHandlers({});
    HttpExchange::TakenConnection taken{std::move(connection), std::move(input)};
    Drop();
    return taken;
  }

 private:
  // The order counts: Parse goes on up to Body, and from Answering on the input waits.
  enum class Phase { Idle, Head, Body, Answering, Sending, Closing };

  const HttpOptions& Options() const { return server->options; }

  void Enter(Phase next, Milliseconds limit) {
    phase = next;
    deadline.Start(limit, [this] { Drop(); });
  }

  void OnData(std::string_view bytes) {
    const auto self = shared_from_this();
    input += bytes;
    Parse();
    // Requests sent ahead wait here until the one before is answered.
    if (input.size() > Options().maxHeadBytes + Options().maxBodyBytes) Drop();
  }

  void OnDrained() {
    // An interim "100 Continue" can drain as well, while the phase is still Body, and must not end
    // the request.
    if (phase != Phase::Sending) return;
    const auto self = shared_from_this();
    if (!keepsAlive) {
      phase = Phase::Closing;
      return connection->Finish();
    }
    Enter(Phase::Idle, Options().idleLimit);
    // The next request may be in `input` already, and no new data need come to set it off.
    Parse();
  }

  void Parse() {
    const http_parser_settings callbacks = Callbacks();
    // A handler may take the connection over, or it may be dropped, within a turn, so it is tested
    // each time.
    while (connection && !input.empty() && phase <= Phase::Body) {
      // A request begins with its first byte, so requestLimit doesn't count the idle time before
      // it.
      if (phase == Phase::Idle) BeginRequest();
      const bool wasInHead = phase == Phase::Head;
      // The callbacks leave the parser paused, and it would take nothing more without this.
      http_parser_pause(&parser, 0);
      const size_t used = http_parser_execute(&parser, &callbacks, input.data(), input.size());
      input.erase(0, used);
      requestBytes += used;
      if (wasInHead && requestBytes > Options().maxHeadBytes)
        return Refuse(HTTP_STATUS_REQUEST_HEADER_FIELDS_TOO_LARGE);
      if (parser.http_errno != HPE_OK && parser.http_errno != HPE_PAUSED) return Refuse(HTTP_STATUS_BAD_REQUEST);
      // The second bound limits what chunked coding and trailers add around the body. With 1000
      // bytes for the body and 100 for the head, it is 2100.
      if (request.body.size() > Options().maxBodyBytes ||
          requestBytes > 2 * Options().maxBodyBytes + Options().maxHeadBytes)
        return Refuse(HTTP_STATUS_PAYLOAD_TOO_LARGE);
      // The callbacks have set the phase by now. After OnHead the loop goes round again, and for a
      // request without a body the line feed that is left completes the message.
      if (phase == Phase::Answering)
        Dispatch();
      else if (wasInHead && phase == Phase::Body)
        OnHead();
    }
  }

  void BeginRequest() {
    Enter(Phase::Head, Options().requestLimit);
    request = {};
    request.local = connection->Local();
    request.remote = connection->Remote();
    requestBytes = 0;
    // As if a value had just ended, so that the first piece of a name opens a field.
    isInValue = wantsBody = true;
  }

  void OnHead() {
    request.method = http_method_str(http_method(parser.method));
    wantsBody = parser.method != HTTP_HEAD;
    keepsAlive = http_should_keep_alive(&parser) && !parser.upgrade;
    // Values come in pieces, so they can be trimmed only now that they are whole.
    for (HeaderField& field : request.headers) field.value = std::string(Trim(field.value));
    if (Options().hasEndlessBody && Options().hasEndlessBody(request)) {
      input.erase(0, 1); // the parser pauses before the head's last line feed
      // The handler gets this request before its message ends, which leaves the parser in the
      // middle of it, unfit for another one.
      keepsAlive = false;
      return Dispatch();
    }
    // A length that is announced is refused before the body comes; a chunked body is measured in
    // Parse. Without the flag, content_length isn't a length from the request.
    if ((parser.flags & F_CONTENTLENGTH) && parser.content_length > Options().maxBodyBytes)
      return Refuse(HTTP_STATUS_PAYLOAD_TOO_LARGE);
    // Such a client holds its body back until told to go on, so this comes after the check of the
    // length.
    if (EqualsIgnoringCase(request.Header("Expect"), "100-continue"))
      connection->Send(FormatHead("HTTP/1.1", HTTP_STATUS_CONTINUE, {}));
  }

  void Dispatch() {
    Enter(Phase::Answering, Options().answerLimit);
    server->handler(HttpExchange(std::make_shared<HttpExchange::State>(
        HttpExchange::State{std::move(request), server->loop.MakePoster(), weak_from_this()})));
  }

  void Refuse(int status) {
    keepsAlive = false;
    // What follows a refused request can't be told apart from its remains, so it is thrown away,
    // and this also ends the loop in Parse.
    input.clear();
    Respond({.status = status});
  }

  static Client& Of(http_parser* parser) { return *static_cast<Client*>(parser->data); }

  // The pause makes http_parser_execute return right after the callback, so Parse can act outside
  // the parser.
  static int PauseIn(http_parser* parser, Phase next) {
    Of(parser).phase = next;
    http_parser_pause(parser, 1);
    return 0;
  }

  static int OnFieldPiece(http_parser* parser, std::string_view piece, bool isValue) {
    Client& client = Of(parser);
    if (client.phase != Phase::Head) return 0; // a trailer
    // A name or value may come in several pieces. "Ho" after a value opens a field, "st" after
    // "Ho" is added to it. A value without any field makes the parser fail.
    if (std::exchange(client.isInValue, isValue) && !isValue) client.request.headers.emplace_back();
    if (client.request.headers.empty()) return 1;
    HeaderField& field = client.request.headers.back();
    (isValue ? field.value : field.name) += piece;
    return 0;
  }

  static int Append(std::string& text, std::string_view piece) {
    text += piece;
    return 0;
  }

  static http_parser_settings Callbacks() {
    http_parser_settings on{};
    on.on_url = [](http_parser* from, const char* at, size_t size) {
      return Append(Of(from).request.target, {at, size});
    };
    on.on_header_field = [](http_parser* from, const char* at, size_t size) {
      return OnFieldPiece(from, {at, size}, /*isValue=*/false);
    };
    on.on_header_value = [](http_parser* from, const char* at, size_t size) {
      return OnFieldPiece(from, {at, size}, /*isValue=*/true);
    };
    on.on_headers_complete = [](http_parser* from) { return PauseIn(from, Phase::Body); };
    on.on_body = [](http_parser* from, const char* at, size_t size) {
      return Append(Of(from).request.body, {at, size});
    };
    on.on_message_complete = [](http_parser* from) { return PauseIn(from, Phase::Answering); };
    return on;
  }

  // The client and the server's list hold each other, until Drop breaks the circle.
  const std::shared_ptr<HttpServer::State> server;
  std::unique_ptr<TcpConnection> connection; // null once dropped or taken over
  Timer deadline;
  Phase phase = Phase::Idle;
  http_parser parser;
  std::string input; // not yet parsed
  HttpRequest request;
  size_t requestBytes = 0;
  bool isInValue = true, wantsBody = true, keepsAlive = false;
};

} // namespace

const HttpRequest& HttpExchange::Request() const { return state->request; }

void HttpExchange::Respond(HttpResponse response) const {
  state->poster.Post([state = state, response = std::move(response)]() mutable {
    // The first answer takes the pointer out, so a second does nothing, nor does one for a client
    // that has gone.
    if (const auto client = std::exchange(state->client, {}).lock()) client->Respond(std::move(response));
  });
}

HttpExchange::TakenConnection HttpExchange::TakeOver() const {
  // Unlike Respond, this acts at once, so it has to be called on the loop's thread. It returns an
  // empty connection after an answer.
  const auto client = std::exchange(state->client, {}).lock();
  return client ? client->TakeOver() : TakenConnection();
}

std::unique_ptr<HttpServer> HttpServer::Open(EventLoop& loop, const Endpoint& local, Handler handler,
                                             HttpOptions options) {
  const auto state = std::make_shared<State>(State{loop, std::move(handler), std::move(options)});
  loop.Call([&] {
    // The state owns the listener and thereby this handler, so a strong pointer here would keep
    // the state alive for good. For the same reason lock() finds it whenever the handler runs.
    const std::weak_ptr<State> server = state;
    state->listener = TcpListener::Open(
        loop, local,
        [server](auto connection) {
          const std::shared_ptr<State> self = server.lock();
          self->clients.push_back(std::make_shared<Client>(self, std::move(connection)));
        },
        state->options.maxConnections);
    if (state->listener) state->port = state->listener->Port();
  });
  return state->port ? std::make_unique<HttpServer>(state) : nullptr;
}

HttpServer::~HttpServer() {
  // The listener goes first, so that no client joins while the list is emptied. Each Drop takes
  // the front one out, and answers that come later find no client.
  state->loop.Call([this] {
    state->listener.reset();
    while (!state->clients.empty()) state->clients.front()->Drop();
  });
}

uint16_t HttpServer::Port() const { return state->port; }

} // namespace orva::net
