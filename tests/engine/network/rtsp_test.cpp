// These tests speak the RTSP server's dialogue by hand.
#include "companions/net/encoding.h"
#include "companions/net/udp.h"
#include "engine/engine.h"
#include "tests/engine/network/rig.h"
#include "tests/support/private_network.h"

#include <future>
#include <mutex>

namespace orva::test {
namespace {

using namespace std::literals;

// The server offers its track for the viewer's voice only to requests with this field, so SETUP
// and PLAY carry it as well as DESCRIBE.
const std::string BackChannel = "Require: www.onvif.org/ver20/backchannel\r\n";

bool Has(const std::string& text, std::string_view part) { return text.find(part) != text.npos; }

// Writes down what the server tells the host.
struct Host {
  // The server gets this object's address as its context, so a Host must stay where it was made.
  // The tests make it before they run the server.
  explicit Host(EngineHandle server) {
    LUMSDK_NETWORK_SET_CALLBACK(
        server, {[](uint32_t session, const char* name, const char* value, void* host) {
                   return Note(host, session, name, value);
                 },
                 [](uint32_t session, const char* name, void* host) {
                   Note(host, session, name);
                   // The property test expects this text in the response to GET_PARAMETER.
                   return "a value";
                 },
                 [](uint32_t session, uint32_t command, double pan, double tilt, double zoom, void* host) {
                   return Note(host, session, "PTZ", command, pan, tilt, zoom);
                 },
                 [](uint32_t session, uint32_t, uint32_t, uint32_t, uint32_t, uint32_t rate, double time, uint8_t* data,
                    uint32_t length, void* host) {
                   const auto* samples = reinterpret_cast<int16_t*>(data);
                   // Only the first three samples are written down, so a packet must decode to at
                   // least three.
                   return Note(host, session, rate, time, length, samples[0], samples[1], samples[2]);
                 },
                 this});
  }

  // Joins the values with bars and ends the line, so that a test can compare whole dialogues as
  // one text: session 0 and "x" become "0|x|".
  static int Note(void* context, const auto&... values) {
    Host& host = *static_cast<Host*>(context);
    // This runs before the lock is taken. A test can block or destroy the server in it while Notes
    // stays readable.
    if (host.onCall) host.onCall();
    const std::lock_guard guard(host.lock);
    ((host.notes << values << '|'), ...) << '\n';
    return 1;
  }

  // The lock is needed because the server's calls can come while the test reads.
  std::string Notes() {
    const std::lock_guard guard(lock);
    return notes.str();
  }

  std::function<void()> onCall;
  std::mutex lock;
  std::ostringstream notes;
};

TEST(RtspServer, AnswersEachRequestWithItsStatus) {
  const Sender sender(Kind::Rtsp);
  // Session 1 has sound only, so its description can be told from that of session 0 by its codec.
  sender.Describe(1, {.video = 0, .audio = {audio::Opus}});
  LUMSDK_NETWORK_SET_SESSION_NAME(sender, 1, "hall/left side");
  LUMSDK_NETWORK_SET_USER_ACCOUNT(sender, "ann", "");
  ASSERT_TRUE(LUMSDK_RUN(sender));
  const auto login = [](const char* text) { return "Authorization: Basic " + net::ToBase64(text) + "\r\n"; };
  const std::string tcp = "Transport: RTP/AVP/TCP;interleaved=4-5\r\n";
  // The steps share one connection and build on each other. After the right login, requests pass
  // without one. Once session 1 has a name, its number gives 404. The SETUP that succeeds names
  // the RTSP session, and RtspPeer repeats it from then on: UDP for its second track is refused as
  // it began on TCP, another SETUP while it plays gives 455, and PLAY after TEARDOWN gives 454
  // although the old name is still sent.
  const struct {
    std::string method, path, fields;
    int status;
    std::string_view part = "";
  } steps[] = {{"OPTIONS", "/0", "", 200, "SET_PARAMETER"},
               {"DESCRIBE", "/0", "", 401, "Digest"},
               {"SETUP", "/0/trackID=0", tcp, 401},
               {"GET_PARAMETER", "/0", login("ann:x"), 401},
               {"DESCRIBE", "/0", login("ann:"), 200, "H264/90000"},
               {"DESCRIBE", "/hall/left%20side?x=1", "", 200, "opus/48000/2"},
               {"DESCRIBE", "/1", "", 404},
               {"DESCRIBE", "/0", "Require: magic\r\n", 551, "Unsupported: magic"},
               {"RECORD", "/0", "", 501},
               {"PLAY", "/0", "", 454},
               {"PLAY", "/0", "Session: 1234\r\n", 454},
               {"SETUP", "/0/trackID=9", tcp, 404},
               {"SETUP", "/0/trackID=0",
                "Transport: RTP/AVP;multicast,RAW/RAW/UDP;client_port=9,RTP/AVP;client_port=0\r\n", 461},
               {"SETUP", "/0/trackID=0", tcp, 200, "interleaved=4-5"},
               {"SETUP", "/0/trackID=1", "Transport: RTP/AVP;client_port=9\r\n", 461},
               {"PLAY", "/0", "", 200, "rtptime="},
               {"SETUP", "/0/trackID=1", tcp, 455},
               {"PAUSE", "/0", "", 200},
               {"TEARDOWN", "/0", "", 200},
               {"PLAY", "/0", "", 454}};
  RtspPeer peer(sender.port);
  for (const auto& step : steps) {
    const std::string response = peer.Ask(step.method, step.path, step.fields);
    // Ask numbers all its requests 7, and every response must repeat that, errors included.
    EXPECT_TRUE(StatusOf(response) == step.status && Has(response, "CSeq: 7") && Has(response, step.part))
        << step.method << " " << step.path << "\n"
        << response;
  }
}

TEST(RtspServer, PassesPropertiesAndPtzToTheHost) {
  const Sender sender(Kind::Rtsp);
  sender.Describe(1, {});
  Host host(sender);
  ASSERT_TRUE(LUMSDK_RUN(sender));
  RtspPeer peer(sender.port);
  // The body names a property, and the response has its value on a line of the same form.
  EXPECT_TRUE(peer.Ask("GET_PARAMETER", "/1", "", "title\r\n").ends_with("\r\n\r\ntitle: a value\r\n"));
  // Only the first colon splits name from value, and one space after it is dropped, so " a: b "
  // keeps its others. Three numbers joined by dots are pan, tilt and zoom in millionths:
  // -500000.250000.1000000 gives -0.5, 0.25 and 1. "1.2" has only two and stays a property. An
  // empty body is accepted and tells the host nothing.
  for (const char* body : {"title:  a: b \r\n", "7: -500000.250000.1000000\r\n", "7: 1.2\r\n", ""})
    EXPECT_EQ(StatusOf(peer.Ask("SET_PARAMETER", "/0", "", body)), 200) << body;
  // A line without a colon is refused, and the notes below show that the host doesn't hear of it.
  EXPECT_EQ(StatusOf(peer.Ask("SET_PARAMETER", "/0", "", "no value")), 451);
  EXPECT_EQ(host.Notes(), "1|title|\n0|title| a: b |\n0|PTZ|7|-0.5|0.25|1|\n0|7|1.2|\n");
}

TEST(RtspServer, StreamsOnWhileTheHostThinksAndCanBeDestroyedInsideItsCallback) {
  const Sender sender(Kind::Rtsp);
  Host host(sender);
  std::promise<void> entered, mayReturn;
  // This may run only once, since a second set_value would throw. So the test also fails if the
  // second request still reaches the host after the server is destroyed.
  host.onCall = [&] {
    entered.set_value();
    mayReturn.get_future().wait();
    LUMSDK_DESTROY(sender);
  };
  ASSERT_TRUE(LUMSDK_RUN(sender));
  RtspPeer asker(sender.port), viewer(sender.port);
  // These are sent without waiting for a response, as Ask would wait for one that the blocked
  // callback holds back.
  for (int count = 0; count < 2; ++count) asker.Send("GET_PARAMETER /0 RTSP/1.0\r\nContent-Length: 1\r\n\r\nx");
  entered.get_future().wait();
  // The callback is still waiting here, so the viewer gets its frame only if the host's delay
  // doesn't hold up the server.
  EXPECT_TRUE(viewer.Play() && FeedFake(sender, 0, true) && viewer.ReadFrame().first >= 0);
  mayReturn.set_value();
  EXPECT_TRUE(asker.WaitForClose());
  // The note is written after onCall returns, which can be later than the close that the client
  // sees.
  EXPECT_TRUE(WaitUntil([&] { return host.Notes() == "0|x|\n"; }));
}

TEST(RtspServer, DecodesTheBackChannelOverTcpAndUdp) {
  const Sender sender(Kind::Rtsp);
  Host host(sender);
  ASSERT_TRUE(LUMSDK_RUN(sender));
  // The second comes 20 ms after the first, across the wrap of its clock, and is padded.
  const std::string packets[] = {"\x80\0\0\1\xFF\xFF\xFF\xF0ssrc\x00\x80\xFF"s,
                                 "\xA0\0\0\2\0\0\0\x90ssrc\xEF\xFF\xFF\0\2"s};
  // From 0xFFFFFFF0 to 0x90 the clock moves by 160, which is 0.02 s at 8000 Hz. Three bytes of
  // sound become three 16-bit samples, hence the length 6, and the padding adds none.
  const std::string heard = "0|8000|0|6|-32124|32124|0|\n0|8000|0.02|6|132|0|0|\n";

  RtspPeer tcp(sender.port), udp(sender.port);
  EXPECT_FALSE(Has(tcp.Ask("DESCRIBE", "/0"), "sendonly"));
  // The voice track comes after video 0 and audio 1, so it has number 2.
  EXPECT_TRUE(tcp.Ask("DESCRIBE", "/0", BackChannel).ends_with("PCMU/8000\r\na=sendonly\r\na=control:trackID=2\r\n"));
  tcp.Ask("SETUP", "/0/trackID=2", BackChannel + "Transport: RTP/AVP/TCP;interleaved=6-7\r\n");
  tcp.Ask("PLAY", "/0", BackChannel);
  // The length's high byte is fixed at zero, which is enough for these packets of 15 and 17 bytes.
  for (const std::string& packet : packets) tcp.Send("$\6\0"s + char(packet.size()) + packet);
  EXPECT_TRUE(WaitUntil([&] { return host.Notes() == heard; })) << host.Notes();

  const uint16_t port = FreePort();
  const std::string response =
      udp.Ask("SETUP", "/0/trackID=2", BackChannel + "Transport: RTP/AVP;client_port=" + std::to_string(port) + "\r\n");
  // The 12 skips "server_port=", and stoi stops at the first character that is no digit.
  const net::Endpoint server{"127.0.0.1", uint16_t(std::stoi(response.substr(response.find("server_port=") + 12)))};
  net::EventLoop loop("talker");
  loop.Call([&] {
    // Port 0 lets the system choose one that SETUP didn't name. Each packet has a socket of its
    // own, closed right after sending, so the next can bind the same port.
    for (const uint16_t from : {uint16_t(0), port}) // a stranger is not heard
      for (const std::string& packet : packets) net::UdpSocket::Open(loop, {"", from})->Send(server, packet);
  });
  // The notes of the TCP part are still there, so the text twice means that UDP added it exactly
  // once.
  EXPECT_TRUE(WaitUntil([&] { return host.Notes() == heard + heard; })) << host.Notes();
}

TEST(RtspServer, EndsASilentUdpSessionButNotAnInterleavedOne) {
  const Sender sender(Kind::Rtsp);
  // This sets the port again only to shorten the timeout from 60 s to 2 s, and comes before the
  // server runs.
  LUMSDK_NETWORK_SET_STREAMING_PORT(sender, sender.port, /*sessionTimeoutSeconds=*/2, 0);
  ASSERT_TRUE(LUMSDK_RUN(sender));
  // This viewer starts first and sends nothing more. When the silent one is dropped, it has thus
  // been quiet for even longer.
  RtspPeer interleaved(sender.port);
  ASSERT_TRUE(interleaved.Play());
  RtspPeer silent(sender.port);
  EXPECT_TRUE(Has(silent.Ask("SETUP", "/0/trackID=0", "Transport: RTP/AVP;client_port=9\r\n"), ";timeout=2\r\n"));
  silent.Ask("PLAY", "/0");
  EXPECT_TRUE(silent.WaitForClose());
  EXPECT_TRUE(FeedFake(sender, 0, true) && interleaved.ReadFrame().first >= 0);
}

// Returns the size of the first frame's slice that a viewer gets who joins in the middle of a GOP, when the source has
// been away for so long.
size_t FirstSliceBytes(bool isLowLatency, std::chrono::milliseconds outage = {}) {
  const Sender sender(Kind::Rtsp, {.isLowLatency = isLowLatency});
  RtspPeer peer(LUMSDK_RUN(sender) ? sender.port : 0);
  FeedFake(sender, 0, true, 100);
  FeedFake(sender, 1, true, 200);
  FeedFake(sender, 2, false, 300);
  std::this_thread::sleep_for(outage);
  EXPECT_TRUE(peer.Play());
  // A viewer who has to wait for the next key frame makes the server ask the source for one. One
  // who starts at a stored key frame must not.
  EXPECT_TRUE((!isLowLatency && !outage.count()) ||
              WaitUntil([&] { return LUMSDK_NETWORK_TAKE_KEY_FRAME_REQUEST(sender, 0); }));
  // Taking the request clears it, so a second look finds none.
  EXPECT_FALSE(LUMSDK_NETWORK_TAKE_KEY_FRAME_REQUEST(sender, 0));
  FeedFake(sender, 3, false, 400);
  FeedFake(sender, 4, true, 500);
  EXPECT_EQ(peer.ReadFrame().first, 1); // a sender report comes first
  const std::string packet = peer.ReadFrame().second;
  // The filling has no 0x65, so the last one in the packet is the byte before it. What follows is
  // the size given to FeedFake, as the frames are small enough for one packet.
  return packet.size() - packet.rfind('\x65') - 1;
}

TEST(RtspServer, StartsAViewerAtTheLastKeyFrameOrAtLowLatencyAndInAnOutageAtTheNext) {
  // 200 is the second key frame, the last before the viewer came. The 500 below is the first key
  // frame after it; the 400 in between needs earlier frames and must not be sent.
  EXPECT_EQ(FirstSliceBytes(/*isLowLatency=*/false), 200u);
  EXPECT_EQ(FirstSliceBytes(/*isLowLatency=*/true), 500u);
  EXPECT_EQ(FirstSliceBytes(/*isLowLatency=*/false, std::chrono::milliseconds(5500)), 500u);
}

TEST(RtspServer, WhoJoinsSeesAPictureThatWasFedOnceLongAgo) {
  const Sender sender(Kind::Rtsp);
  RtspPeer peer(LUMSDK_RUN(sender) ? sender.port : 0);
  FeedFake(sender, 0, true);
  // The same pause counts as an outage in the test above, where more than one frame was fed. A
  // lone picture must still be shown, as no other follows it.
  std::this_thread::sleep_for(std::chrono::milliseconds(5500));
  EXPECT_TRUE(peer.Play());
  EXPECT_EQ(peer.ReadFrame().first, 1); // a sender report comes first
  EXPECT_EQ(peer.ReadFrame().first, 0);
}

// Sent at once, the GOP would overflow the buffers of the socket.
TEST(RtspServer, SendsAUdpViewerTheWholeGopWithoutALoss) {
  constexpr int Frames = 200;
  const Sender sender(Kind::Rtsp);
  ASSERT_TRUE(LUMSDK_RUN(sender));
  // The frames go in before anyone watches. They make one GOP of 2 MB that the server must keep
  // and then send to the viewer at a bearable pace.
  for (int number = 0; number < Frames; ++number) FeedFake(sender, number, number == 0, 10'000);
  const uint16_t port = FreePort();
  net::EventLoop loop("viewer");
  std::unique_ptr<net::UdpSocket> socket;
  std::atomic<int> frames = 0;
  std::vector<uint32_t> numbers;
  loop.Call([&] {
    // The socket is open before SETUP names its port, so the first packets find a receiver.
    socket = net::UdpSocket::Open(loop, {"127.0.0.1", port});
    socket->Receive([&](std::string_view packet, const net::Endpoint&) {
      numbers.push_back(NumberAt(packet, 2, 2));
      // The marker is on the last packet of a frame, so this counts frames that have come to their
      // end.
      frames += packet[1] < 0; // the marker
    });
  });
  RtspPeer peer(sender.port);
  peer.Ask("SETUP", "/0/trackID=0", "Transport: RTP/AVP;client_port=" + std::to_string(port) + "\r\n");
  peer.Ask("PLAY", "/0");
  EXPECT_TRUE(WaitUntil([&] { return frames == Frames; })) << frames;
  // The socket is closed on its own loop, after which nothing writes to the numbers and they can
  // be read here.
  loop.Call([&] { socket.reset(); });
  // In 16 bits the step from 65535 to 0 is also 1. A lost, repeated or swapped packet gives
  // another number.
  for (size_t i = 1; i < numbers.size(); ++i) ASSERT_EQ(uint16_t(numbers[i] - numbers[i - 1]), 1u) << i;
}

TEST(RtspServer, PacketizesAv1AsThePayloadFormatSays) {
  const Sender sender(Kind::Rtsp, {color::Av01, {}});
  RtspPeer peer(LUMSDK_RUN(sender) ? sender.port : 0);
  ASSERT_TRUE(peer.Play());
  // The unit has a temporal delimiter, a sequence header, and a frame of 2000 bytes, each with its size.
  const std::string unit = "\x12\0\x0A\3seq\x32\xD0\x0F"s + std::string(2000, 'f');
  LUMSDK_NETWORK_SET_VIDEO_STREAM_BUFFER_EX(sender, 0, reinterpret_cast<const uint8_t*>(unit.data()),
                                            uint32_t(unit.size()), nullptr, 0, true, 0, 0);
  // This skips the sender report.
  peer.ReadFrame();
  const std::string first = peer.ReadFrame().second, second = peer.ReadFrame().second;
  // After the 12 bytes of RTP header, the delimiter is gone and the units have lost their own size
  // fields. 0xE4 0x0A is 100 + 10 * 128 = 1380, one header byte and 1379 of the frame, which fills
  // the packet to 1400 bytes.
  EXPECT_EQ(first.substr(12), "\x48\4\x08seq\xE4\x0A\x30" + std::string(1379, 'f'));
  // The other 621 bytes follow, and 0xED 0x04 is 109 + 4 * 128 = 621.
  EXPECT_EQ(second.substr(12), "\x80\xED\x04" + std::string(621, 'f'));
  // Both have payload type 96, and only the packet that ends the frame adds 128.
  EXPECT_EQ(std::pair(NumberAt(first, 1, 1), NumberAt(second, 1, 1)), std::pair(96u, 96u + 128)); // the marker
}

TEST(Multicast, RtspAndTransportStreamsReachTheGroupAndOthersBesideIt) {
  PrivateNetwork network;
  // The namespace is entered before any sender opens a socket, so the multicast stays inside it.
  if (!network.Enter()) GTEST_SKIP() << "no right to make a network namespace";
  const Sender rtsp(Kind::Rtsp), ts(Kind::TsOverUdp, {}, "udp://239.1.1.2:PORT?ttl=1", {.adapter = "lo"});
  rtsp.Describe(1, {});
  // For this server the location is the multicast group that it sends to.
  LUMSDK_NETWORK_SET_STREAMING_FOLDER(rtsp, {.location = "239.1.1.1"});
  ASSERT_TRUE(LUMSDK_RUN(rtsp) && LUMSDK_RUN(ts));
  // Each session needs its own feeder, as a feeder serves only one.
  const Feeder first(rtsp), second(rtsp, 1, {}), third(ts);
  const std::string input = rtsp.WithPorts("-rtsp_transport udp_multicast -i rtsp://127.0.0.1:PORT/");
  // Two players share session 0 in the group, while others take it over TCP and UDP at the same
  // time. All run from here on, before the first Finish waits.
  Player players[] = {Player(input + "0"),
                      Player(input + "0"),
                      Player(rtsp.WithPorts("uridecodebin uri=rtsp://127.0.0.1:PORT/1")),
                      Player(rtsp.WithPorts("uridecodebin uri=rtspt://127.0.0.1:PORT/0")), // TCP
                      Player(rtsp.WithPorts("uridecodebin uri=rtspu://127.0.0.1:PORT/0")), // UDP
                      Player(rtsp.WithPorts("-i rtsp://127.0.0.1:PORT/0")),
                      Player(ts.WithPorts("-i udp://239.1.1.2:PORT"))};
  for (Player& player : players) EXPECT_TRUE(ShowsProgram(player.Finish(), {})) << &player - players;
}

} // namespace
} // namespace orva::test
