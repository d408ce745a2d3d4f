// This tests both ends against scripted peers, well-behaved and not. They are written from docs/formats/ndi.md and
// share no code with the library.
#include "tests/broadcast/ndi/host.h"
#include "tests/support/library_log.h"
#include "tests/support/tcp_peer.h"

#include <arpa/inet.h>
#include <deque>
#include <poll.h>

namespace orva::test::ndi {
namespace {

using namespace std::string_literals;

constexpr uint16_t DiscoveryPort = 24817;
// The values go into byte 5 of a header, so their order is part of the format. They end at 12,
// which makes the 13 used below an unknown type.
enum Type { Query = 1, Offer, Subscribe, FormatType, Frame, Audio, Metadata, Alive, Ptz, Get, Set, Reply };

// This writes the highest byte first: Number(0x1234, 2) is 12 34 in hex. The loop has already
// lowered bytes when its body shifts by it.
std::string Number(uint64_t value, int bytes) {
  std::string out;
  while (bytes--) out += char(value >> 8 * bytes);
  return out;
}

// The header has 32 bytes: five fixed ones, the type at 5, a zero at 6, the track at 7, the flags
// at 8, the payload size at 12, and the time twice, at 16 and 24. A size that differs from what
// follows makes a malformed message.
std::string Header(int type, uint32_t size, int track = 0, uint64_t time = 0, uint32_t flags = 0) {
  return "ORVN\1"s + char(type) + '\0' + char(track) + Number(flags, 4) + Number(size, 4) + Number(time, 8) +
         Number(time, 8);
}

std::string Message(int type, const std::string& payload = "", int track = 0) {
  return Header(type, uint32_t(payload.size()), track) + payload;
}

std::string FormatMessage(const std::vector<uint32_t>& words) {
  std::string payload;
  for (const uint32_t word : words) payload += Number(word, 4);
  return Message(FormatType, payload);
}

// The payload is the port, the form, the length of the name and the name; bytes beyond that length
// are the group. So 300 letters with nameBytes 1 are a name of one letter and a group of 299. With
// nameBytes 0 the true length is written.
std::string OfferMessage(uint16_t port, const std::string& name, char form = 0, size_t nameBytes = 0) {
  return Message(Offer, Number(port, 2) + form + char(nameBytes ? nameBytes : name.size()) + name);
}

class Socket {
 public:
  Socket(int type, uint16_t port) : descriptor(socket(AF_INET, type | SOCK_CLOEXEC, 0)) {
    const int on = 1;
    // SO_REUSEADDR has to be set ahead of bind, so that the next sender gets its fixed port
    // although old connections linger. SO_BROADCAST permits the query that Discover sends to a
    // broadcast address.
    for (const int option : {SO_REUSEADDR, SO_BROADCAST}) setsockopt(descriptor, SOL_SOCKET, option, &on, sizeof on);
    const sockaddr_in local = {AF_INET, htons(port), {}, {}};
    EXPECT_EQ(bind(descriptor, reinterpret_cast<const sockaddr*>(&local), sizeof local), 0);
    if (type == SOCK_STREAM) listen(descriptor, 16);
  }
  ~Socket() { close(descriptor); }

  bool IsReadable(int milliseconds) const {
    pollfd wanted = {descriptor, POLLIN, 0};
    return poll(&wanted, 1, milliseconds) > 0;
  }
  void SendTo(const sockaddr_in& to, const std::string& bytes) const {
    sendto(descriptor, bytes.data(), bytes.size(), 0, reinterpret_cast<const sockaddr*>(&to), sizeof to);
  }
  std::string ReceiveFrom(sockaddr_in& from) const {
    char bytes[2048];
    socklen_t size = sizeof from;
    return {bytes, size_t(recvfrom(descriptor, bytes, sizeof bytes, 0, reinterpret_cast<sockaddr*>(&from), &size))};
  }

  const int descriptor;
};

// Answers each query with its datagrams, and each connection with its script. It closes none before its own end.
class ScriptedSender {
 public:
  static constexpr uint16_t Port = 5000;

  explicit ScriptedSender(std::string script, std::vector<std::string> answers = {OfferMessage(Port, "camera")})
      : script(std::move(script)), answers(std::move(answers)), thread([this](std::stop_token stop) { Run(stop); }) {}

 private:
  void Run(const std::stop_token& stop) {
    std::vector<int> connections;
    while (!stop.stop_requested()) {
      if (sockaddr_in asker; udp.IsReadable(5) && udp.ReceiveFrom(asker) == Message(Query))
        for (const std::string& answer : answers) udp.SendTo(asker, answer);
      if (!tcp.IsReadable(0)) continue;
      connections.push_back(accept4(tcp.descriptor, nullptr, nullptr, SOCK_CLOEXEC));
      // The script goes out without waiting for a subscription. MSG_NOSIGNAL keeps a client that
      // has already hung up from ending the test with SIGPIPE.
      send(connections.back(), script.data(), script.size(), MSG_NOSIGNAL);
    }
    for (const int connection : connections) close(connection);
  }

  const Socket udp{SOCK_DGRAM, DiscoveryPort}, tcp{SOCK_STREAM, Port};
  const std::string script;
  const std::vector<std::string> answers;
  // As the last member it starts when the sockets, script and answers exist, and its destructor
  // stops and joins it before they go.
  std::jthread thread;
};

// The format has two by two pixels, which the host gets red first and from the top, and one track of 16-bit stereo.
const std::string goodFormat = FormatMessage({ORVA_COLOR_RGB24, 2, 2, 60000, 1001, 1, 2, 16, 48000});
const std::string goodFrame = Message(Frame, "abcdefghijkl");
// On the wire the lower row comes first and blue leads: abc def, then ghi jkl. The host gets the
// rows swapped and each pixel reversed: ihg lkj, then cba fed.
const std::string frameForHost = "ihglkjcbafed";

TEST_F(Ndi, AScriptedSenderIsReceivedAmongMalformedOffersAndOneThatLeadsNowhere) {
  const uint16_t port = ScriptedSender::Port;
  // Just the last two answers are well-formed offers, both for camera, so the list has one entry.
  // The first of them names a port where the sender does not listen, and the client has to go on
  // to the other.
  const ScriptedSender sender(
      goodFormat + Message(Metadata, "tally") + Message(Alive) + Message(Audio, "1234") + goodFrame,
      {"", "ORVN", Header(Offer, 100), OfferMessage(port, "more") + "x", OfferMessage(0, "no port"),
       OfferMessage(port, "no form", 2), OfferMessage(port, "short", 0, 200), OfferMessage(port, "line\nbreak"),
       OfferMessage(port, std::string(300, 'g'), 0, 1), OfferMessage(port, std::string(2000, 'g'), 0, 1),
       OfferMessage(port, "later").replace(4, 1, "\2"), Message(Alive), OfferMessage(port + 1, "camera"),
       OfferMessage(port, "camera")});
  EXPECT_TRUE(ComesToList({{"camera", ""}}));
  Client client;
  ASSERT_TRUE(client.Connect());
  ASSERT_TRUE(client.Gets(&Received::frames, 1) && client.Gets(&Received::metadata, 1) &&
              client.Gets(&Received::pcm, 4));
  const Received seen = client.Seen();
  EXPECT_EQ(seen.formats, (std::vector<Format>{{0, 2, 2, 60000 / 1001.0, ORVA_AUDIO_PCM, 2, 16, 48000}}));
  EXPECT_EQ(seen.frames[0], Bytes(frameForHost.begin(), frameForHost.end()));
  EXPECT_EQ(seen.metadata, (decltype(seen.metadata){{1, "tally"}}));
  // The script is no reply.
  EXPECT_EQ(ORVA_SET_BROADCAST_CLIENT_CUSTOM_PROPERTY(client, "a", "b"), ORVA_STATUS_FAILED);
}

TEST_F(Ndi, AMalformedMessageOfASenderEndsThatConnection) {
  // The faults are measured against the good format. Its frames have 2 * 2 * 3 = 12 bytes, so 13
  // and 11 are wrong; a stereo sample has 4 bytes, so 3 are wrong; its one track has number 0, so
  // 1 is wrong. A second format is a fault too.
  const std::string faults[] = {std::string(32, 'x'),
                                Message(13),
                                Message(Frame, "one too long."),
                                Message(Frame, "abcdefghijk"),
                                Header(Frame, 0xFFFFFFFF),
                                Header(Frame, 12, 0, /*time=*/~0ull) + "abcdefghijkl",
                                Message(Audio, "123"),
                                Message(Audio, "1234", /*track=*/1),
                                Message(Metadata, "a") + Message(Metadata, "b"),
                                Message(Alive, "a"),
                                Message(Subscribe),
                                goodFormat};
  for (const std::string& fault : faults) {
    SCOPED_TRACE(&fault - faults);
    // The sender keeps its connections open, so the disconnection must come from the client. The
    // frame before the fault has to arrive and the one after it must not.
    const ScriptedSender sender(goodFormat + goodFrame + fault + goodFrame);
    Client client;
    ASSERT_TRUE(client.Connect() && client.Gets(&Received::failures, 1));
    const Received seen = client.Seen();
    EXPECT_EQ(seen.failures[0], ORVA_CLIENT_FAIL_DISCONNECTED);
    EXPECT_TRUE(seen.frames.size() == 1 && seen.pcm.empty());
  }
}

TEST_F(Ndi, AnInvalidFormatIsNeverReportedToTheHost) {
  constexpr uint32_t Yv12 = ORVA_COLOR_YV12;
  // The words are the picture's format, width, height and rate as a fraction, then tracks,
  // channels, bits and sample rate. The rows have nothing at all, an odd width, no height, 1.6
  // billion bytes a picture, a zero on either side of the rate, a compressed format, and three
  // kinds of bad audio.
  const std::vector<uint32_t> formats[] = {{0, 0, 0, 0, 0, 0, 0, 0, 0},
                                           {Yv12, 3, 2, 30, 1, 0, 0, 0, 0},
                                           {Yv12, 2, 0, 30, 1, 0, 0, 0, 0},
                                           {Yv12, 32768, 32768, 30, 1, 0, 0, 0, 0},
                                           {Yv12, 2, 2, 30, 0, 0, 0, 0, 0},
                                           {Yv12, 2, 2, 0, 1, 0, 0, 0, 0},
                                           {ORVA_FOURCC('H', '2', '6', '4'), 2, 2, 30, 1, 0, 0, 0, 0},
                                           {0, 0, 0, 0, 0, 17, 2, 16, 48000},
                                           {0, 0, 0, 0, 0, 1, 0, 16, 48000},
                                           {0, 0, 0, 0, 0, 1, 2, 40, 48000}};
  for (const std::vector<uint32_t>& format : formats) {
    const LibraryLog log;
    const ScriptedSender sender(FormatMessage(format));
    Client client;
    client.Start();
    // Without this wait, an empty list could mean that nothing has arrived yet.
    ASSERT_TRUE(WaitUntil([&] { return log.Count("THE FORMAT IS INVALID") > 0; })) << &format - formats;
    EXPECT_TRUE(client.Seen().formats.empty());
  }
}

// Returns the TCP port of the one server.
uint16_t Discover(const std::string& offerAfterPort) {
  const Socket udp(SOCK_DGRAM, 0);
  const sockaddr_in everybody = {AF_INET, htons(DiscoveryPort), {inet_addr("127.255.255.255")}, {}};
  // The first three must go unanswered: empty, too long and of another type. The true query comes
  // last, and exactly one offer may come back.
  for (const std::string& datagram : {""s, Message(Query) + "x", Message(Alive), Message(Query)})
    udp.SendTo(everybody, datagram);
  sockaddr_in from;
  const std::string offer = udp.IsReadable(30000) ? udp.ReceiveFrom(from) : std::string(34, '\0');
  EXPECT_EQ(offer, Message(Offer, offer.substr(32, 2) + offerAfterPort));
  EXPECT_FALSE(udp.IsReadable(100));
  // The casts to uint8_t come first because char may be signed, and a byte over 127 would then
  // fill the upper bits.
  return uint16_t(uint8_t(offer[32]) << 8 | uint8_t(offer[33]));
}

// Returns the message without the times of its header.
std::string ReadMessage(TcpPeer& peer) {
  const std::string header = peer.Read(32);
  if (header.size() < 32) return "";
  // Alive messages may come between the others and have no payload, so the next header follows
  // directly.
  if (header[5] == Alive) return ReadMessage(peer);
  uint32_t size = 0;
  for (const unsigned char byte : header.substr(12, 4)) size = size << 8 | byte;
  return header.substr(0, 16) + std::string(16, '\0') + peer.Read(size);
}

TEST_F(Ndi, AScriptedReceiverIsServedWhileMalformedRequestsEndTheirConnections) {
  Server server({.group = "hall", .description = "<own/>"}, {ORVA_COLOR_RGB24, 2, 2});
  server.SetAudio(2, 16);
  ASSERT_EQ(server.Start(), 0u);
  const uint16_t port = Discover("\0\6camerahall"s);
  TcpPeer receiver(port);
  for (const char byte : Message(Subscribe)) receiver.Send({&byte, 1});
  EXPECT_EQ(ReadMessage(receiver), FormatMessage({ORVA_COLOR_RGB24, 2, 2, Rate, 1, 1, 2, 16, SampleRate}));

  // Two of these announce 1 MiB and send none of it, so the server must judge by the header rather
  // than wait.
  for (const std::string& fault : {"GET / HTTP/1.1\r\nHost: localhost\r\n\r\n"s, Header(Frame, 1 << 20),
                                   Header(Set, 1 << 20), Message(Ptz, "short"), Message(Get, "no end"),
                                   Message(Set, "\0no name"s), Message(Set, "a\0b\0c"s), Message(Subscribe) + "more"}) {
    TcpPeer peer(port);
    peer.Send(fault);
    EXPECT_EQ(peer.Read(1), "") << fault;
    EXPECT_TRUE(peer.WaitForClose(std::chrono::seconds(5))) << fault;
  }
  const std::pair<std::string, std::string> exchanges[] = {
      {Message(Get, "ndi:description\0"s), Message(Reply, "<own/>")},
      {Message(Ptz, std::string(28, '\1')), Message(Reply)},
      {Message(Set, "a\0b"s).replace(6, 1, "\1"), Header(Reply, 0, 0, 0, /*flags=*/2)}}; // there is no session 1
  for (const auto& [request, reply] : exchanges) {
    TcpPeer peer(port);
    peer.Send(request);
    EXPECT_EQ(ReadMessage(peer), reply);
    EXPECT_TRUE(peer.WaitForClose());
  }

  ASSERT_EQ(server.Feed(Bytes(frameForHost.begin(), frameForHost.end()), 0, "tally"), 0u);
  EXPECT_EQ(ReadMessage(receiver), Message(Metadata, "tally"));
  EXPECT_EQ(ReadMessage(receiver), Header(Frame, 12, 0, 0, /*flags=*/1) + "abcdefghijkl");
  ASSERT_EQ(server.FeedAudio({'1', '2', '3', '4'}), 0u);
  EXPECT_EQ(ReadMessage(receiver), Message(Audio, "1234"));
}

TEST_F(Ndi, RawReceiversAreLimitedAndShareTheirPlacesByAddress) {
  Server server({}, {});
  ASSERT_EQ(server.Start(), 0u);
  const uint16_t port = Discover("\0\6camera"s);
  std::deque<TcpPeer> receivers;
  const auto isServed = [&](uint8_t host = 1) {
    receivers.emplace_back(port, /*receiveBuffer=*/0, host).Send(Message(Subscribe));
    // at() throws on the empty string of a closed connection, so a refused receiver has to get a
    // message of another type.
    return ReadMessage(receivers.back()).at(5) == FormatType;
  };
  while (receivers.size() < ORVA_NDI_RECEIVERS * 3 / 4) ASSERT_TRUE(isServed());
  // Three quarters of the places are the most for one address, so a receiver from another address
  // is still served.
  EXPECT_FALSE(isServed());
  EXPECT_TRUE(isServed(/*host=*/2));
  for (int leaving = 2; leaving; --leaving) receivers.pop_front();
  EXPECT_TRUE(WaitUntil([&] { return isServed(); }));
}

} // namespace
} // namespace orva::test::ndi
