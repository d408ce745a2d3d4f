// This tests the room and the login, and what a hostile member can do to them.
#include "tests/broadcast/webrtc/host.h"
#include "tests/support/flood.h"
#include "tests/support/library_log.h"
#include "tests/support/process.h"

#include <list>

#include <sys/resource.h>

namespace orva::test::webrtc {
namespace {

using Lines = std::vector<std::string>;

uint32_t TryLogin(const char* address, uint32_t port, const char* name, uint32_t milliseconds = 0) {
  void* chatter = nullptr;
  int32_t id = 0;
  const uint32_t status = ORVA_CREATE_WEBRTC_CHATTER(address, port, name, &chatter, &id, milliseconds, "stun.invalid",
                                                     "user", "hunter2", "turn.invalid");
  EXPECT_EQ(chatter != nullptr, status == 0);
  if (name) {
    EXPECT_EQ(id > 0, status == 0);
  }
  ORVA_DESTROY_WEBRTC_CHATTER(chatter);
  return status;
}

Lines Enumerate(void* chatter) {
  Lines members;
  int32_t id = 0;
  const char* name = nullptr;
  for (uint32_t next = ORVA_WEBRTC_FIRST_USER; !ORVA_ENUM_WEBRTC_USER_IN_CHATROOM(chatter, &id, &name, next); next = 1)
    members.push_back(Line(name, id));
  EXPECT_EQ(id, ORVA_WEBRTC_NO_PEER);
  EXPECT_STREQ(name, "");
  return members;
}

TEST(WebRtcRoom, TellsEverybodyWhoComesAndGoes) {
  const LibraryLog log;
  Room room;
  Chatter ann(room, "Ann"), bob(room, "Böb \"B\""), cat(room, "Cat");
  ASSERT_TRUE(ann.WaitFor("login 3"));
  EXPECT_EQ(Enumerate(ann), (Lines{"Böb \"B\" 2", "Cat 3"}));
  EXPECT_EQ(Enumerate(cat), (Lines{"Ann 1", "Böb \"B\" 2"}));
  EXPECT_EQ(ORVA_SET_WEBRTC_PRIVATE_SDP_PROPERTY(cat, ann.id, "v=0\r\n"), 0u);
  ASSERT_TRUE(ann.WaitFor("sdp"));
  EXPECT_EQ(ORVA_DESTROY_WEBRTC_CHATTER(bob), 0u);
  ASSERT_TRUE(ann.WaitFor("logout 2") && room.WaitFor("logout 2"));
  EXPECT_EQ(Enumerate(ann), Lines{"Cat 3"});
  EXPECT_EQ(ORVA_SET_WEBRTC_PRIVATE_SDP_PROPERTY(ann, bob.id, "v=0"), ORVA_STATUS_INVALID_ARGUMENT);

  EXPECT_EQ(ORVA_DESTROY_WEBRTC_CHATROOM(room), 0u);
  ASSERT_TRUE(WaitUntil([&] { return ORVA_STOP_WEBRTC_CHAT(ann) == ORVA_STATUS_WRONG_STATE; }));
  EXPECT_EQ(ORVA_SEND_WEBRTC_DATA(ann, "late"), ORVA_STATUS_WRONG_STATE);
  EXPECT_EQ(ORVA_REGISTER_WEBRTC_PRIVATE_SDP_PROPERTY_CALLBACK(ann, nullptr, nullptr), ORVA_STATUS_WRONG_STATE);
  EXPECT_EQ(ann.Of(""), (Lines{"login 2 Böb \"B\"", "login 3 Cat", "sdp 3 private v=0\r\n", "logout 2", "logout 3"}));
  EXPECT_EQ(room.Of(""), (Lines{"login 1 Ann", "login 2 Böb \"B\"", "login 3 Cat", "logout 2"}));
  EXPECT_TRUE(bob.Of("sdp").empty());
  EXPECT_EQ(log.Count(", id: 1, name: Ann ) >>>>> >>>>>"), 1u);
  EXPECT_EQ(log.Count(", late )"), 1u);
}

TEST(WebRtcRoom, LetsInOnlyPagesThatItsHostKnows) {
  setenv("ORVA_ROOM_ORIGINS", "https://first.example,https://named.example:8443", /*overwrite=*/true);
  const Room room;
  const std::pair<const char*, bool> origins[] = {{"https://named.example:8443", true},
                                                  {"http://127.0.0.1:8000", true},
                                                  {"http://localhost", true},
                                                  {"null", false},
                                                  {"https://named.example", false},
                                                  {"https://other.example", false},
                                                  {"http://127.0.0.1.other.example", false},
                                                  {"http://192.0.2.1", false}};
  for (const auto& [origin, isKnown] : origins) {
    TcpPeer page(room.port);
    page.Send(
        "GET / HTTP/1.1\r\nHost: room\r\nUpgrade: websocket\r\nConnection: Upgrade\r\n"
        "Sec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\nSec-WebSocket-Version: 13\r\nOrigin: " +
        std::string(origin) + "\r\n\r\n");
    EXPECT_TRUE(page.ReadUntil("\r\n").starts_with(isKnown ? "HTTP/1.1 101" : "HTTP/1.1 403")) << origin;
  }
  unsetenv("ORVA_ROOM_ORIGINS");
}

TEST(WebRtcRoom, RefusesWhatCannotBeCreated) {
  const LibraryLog log;
  Room room(2);
  void* second = nullptr;
  for (const uint32_t port : {uint32_t(room.port), 0u, 65536u + FreePort()})
    EXPECT_EQ(ORVA_CREATE_WEBRTC_CHATROOM(port, &second, 0), ORVA_STATUS_END) << port;
  EXPECT_EQ(ORVA_CREATE_WEBRTC_CHATROOM(FreePort(), nullptr, 0), ORVA_STATUS_INVALID_ARGUMENT);

  EXPECT_EQ(TryLogin("localhost", room.port, std::string(255, 'n').c_str()), 0u);
  ASSERT_TRUE(room.WaitFor("logout 1"));
  EXPECT_EQ(TryLogin("127.0.0.1", room.port, nullptr), ORVA_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(TryLogin(nullptr, room.port, "Ann"), ORVA_STATUS_REFUSED);
  EXPECT_EQ(TryLogin("127.0.0.1", FreePort(), "Ann"), ORVA_STATUS_REFUSED);
  for (const std::string& name : {std::string(), std::string(256, 'n'), std::string("\xFF")})
    EXPECT_EQ(TryLogin("127.0.0.1", room.port, name.c_str()), ORVA_STATUS_REFUSED);
  const Chatter ann(room, "Ann"), bob(room, "Bob");
  EXPECT_EQ(TryLogin("127.0.0.1", room.port, "Cat"), ORVA_STATUS_REFUSED);
  EXPECT_EQ(log.Count("on_webrtc_login_to_server_failure("), 2u);
  EXPECT_EQ(log.Count("hunter2"), 0u);
  EXPECT_EQ(ORVA_DESTROY_WEBRTC_CHATTER(room), ORVA_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(ORVA_CREATE_WEBRTC_SENDER(ann, 64, 1, &second), ORVA_STATUS_INVALID_ARGUMENT);

  const std::string port = std::to_string(FreePort());
  const ChildProcess mute("python3 -c 'import socket, time; s = socket.create_server((\"127.0.0.1\", " + port +
                          ")); time.sleep(99)'");
  ASSERT_TRUE(WaitUntil([&] { return IsPortOpen(std::stoi(port)); }));
  EXPECT_EQ(TryLogin("127.0.0.1", std::stoi(port), "Ann", 200), ORVA_STATUS_REFUSED);
  EXPECT_EQ(log.Count("the room does not answer"), 1u);
}

TEST(WebRtcRoom, ServesPropertiesAndIsNotHeldUpByItsHost) {
  Room room;
  const Chatter ann(room, "Ann");
  std::vector<char> value(ORVA_WEBRTC_TEXT_BYTES, 'x');
  for (const std::string& text : {std::string(ORVA_WEBRTC_TEXT_BYTES - 1, '\1'), std::string("Zürich")}) {
    EXPECT_EQ(ORVA_SET_WEBRTC_CHATROOM_CUSTOM_PROPERTY(ann, "city", text.c_str()), 0u);
    EXPECT_EQ(ORVA_GET_WEBRTC_CHATROOM_CUSTOM_PROPERTY(ann, "city", value.data()), 0u);
    EXPECT_TRUE(value.data() == text);
  }
  EXPECT_EQ(room.Of("set 1 city Zürich").size(), 1u);
  EXPECT_EQ(ORVA_SET_WEBRTC_CHATROOM_CUSTOM_PROPERTY(ann, "city", "\xC3"), ORVA_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(ORVA_GET_WEBRTC_CHATROOM_CUSTOM_PROPERTY(ann, "city", nullptr), ORVA_STATUS_INVALID_ARGUMENT);

  room.On("get 1 crowd", [] { std::this_thread::sleep_for(5ms); });
  {
    std::vector<std::jthread> crowd; // more than the room takes at once
    for (int count = 0; count < 40; ++count)
      crowd.emplace_back([&ann] {
        std::vector<char> own(ORVA_WEBRTC_TEXT_BYTES);
        EXPECT_EQ(ORVA_GET_WEBRTC_CHATROOM_CUSTOM_PROPERTY(ann, "crowd", own.data()), 0u);
      });
  }

  std::atomic<bool> isStuck = true;
  room.On("get 1 slow", [&] { EXPECT_TRUE(WaitUntil([&] { return !isStuck; }, 100s)); });
  EXPECT_EQ(ORVA_GET_WEBRTC_CHATROOM_CUSTOM_PROPERTY(ann, "slow", value.data()), ORVA_STATUS_TIMED_OUT);
  EXPECT_STREQ(value.data(), "");
  EXPECT_EQ(TryLogin("127.0.0.1", room.port, "Bob"), 0u);
  EXPECT_EQ(ORVA_DESTROY_WEBRTC_CHATROOM(room), 0u);
  EXPECT_FALSE(IsPortOpen(room.port));
  isStuck = false;
  EXPECT_TRUE(WaitUntil([] { return !NamedThreadCount("orva-room-event"); }));
  EXPECT_TRUE(room.Of("login 2").empty());
}

TEST(WebRtcRoom, DropsAMemberThatBreaksTheProtocolAndNobodyElse) {
  const auto frame = &RawMember::Frame;
  const auto text = [&](const std::string& payload) { return frame(payload, 0x81); };
  const auto repeat = [](const std::string& part, int count) {
    std::string whole;
    while (count--) whole += part;
    return whole;
  };
  const std::pair<const char*, std::string> cases[] = {
      {"no JSON", text("{\"type\":")},
      {"no object", text("[1]")},
      {"no UTF-8", text("{\"type\":\"private\",\"to\":1,\"sdp\":\"\xFF\"}")},
      {"a type that is no text", text(R"({"type":7})")},
      {"the room's own message", text(R"({"type":"left","id":1,"to":1})")},
      {"a second login", text(R"({"type":"login","name":"again"})")},
      {"no addressee", text(R"({"type":"bye","to":"1"})")},
      {"a property that forges log lines", text(R"({"type":"get","name":"a\nb"})")},
      {"deep nesting", text(R"({"type":"bye","to":1,"x":)" + repeat("[", 200'000) + repeat("]", 200'000) + "}")},
      {"one that grows on the way", text(R"({"type":"bye","to":1,"x":[)" + repeat("1e14,", 90'000) + "0]}")},
      {"a huge frame", "\x81\xFF\x7F\xFF\xFF\xFF\xFF\xFF\xFF\xFFmask"},
      {"endless fragments", frame("{", 0x01) + repeat(frame(std::string(60'000, ' '), 0x00), 10)},
      {"a fragment of nothing", frame("{}", 0x80)},
      {"no mask", "\x81\x02{}"},
      {"binary", frame(R"({"type":"bye","to":1})", 0x82)},
      {"a long ping", frame(std::string(126, 'p'), 0x89)}};
  const Room room;
  const Chatter ann(room, "Ann");
  for (const auto& [name, bytes] : cases) {
    RawMember member(room);
    member.Send(bytes);
    EXPECT_TRUE(member.WaitForClose(10s)) << name; // sooner than one that is merely silent
  }
  for (const char* first :
       {R"({"type":"bye","to":1})", R"({"type":"login","name":"a\u0000b"})", R"({"type":"login"})"}) {
    RawMember stranger(room, nullptr);
    stranger.Send(text(first));
    EXPECT_TRUE(stranger.Await("welcome").is_null()) << first;
  }

  // The member can't speak in another's name. Fragments with a ping between them are in order.
  RawMember member(room);
  member.Send(frame(R"({"type":"private","to":1,"from":2,)", 0x01) + frame("", 0x89) +
              frame(R"("sdpType":"offer","sdp":"v=0"})", 0x80));
  EXPECT_TRUE(ann.WaitFor(Line("sdp", member.id, "offer v=0")));
  EXPECT_TRUE(ann.WaitFor("logout", std::size(cases)));
}

TEST(WebRtcRoom, AFloodOfMembersLeavesDescriptorsForFilesAndPlacesForOthers) {
  const Room room;
  rlimit files;
  getrlimit(RLIMIT_NOFILE, &files);
  const rlimit few{256, files.rlim_max};
  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &few), 0);
  std::string login = "\x81\x9E\1\1\1\1"; // a masked text of 30 bytes
  for (const char letter : std::string(R"({"type":"login","name":"many"})")) login += char(letter ^ 1);
  const Flood flood(room.port,
                    "GET / HTTP/1.1\r\nHost: room\r\nUpgrade: websocket\r\nConnection: Upgrade\r\n"
                    "Sec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\nSec-WebSocket-Version: 13\r\n\r\n",
                    login);
  EXPECT_TRUE(room.WaitFor("login", 20));
  EXPECT_GT(RawMember(room, "Ann").id, 0); // a chatter of this process would need more than its own connection
  EXPECT_LT(OpenFileCount(), 256 - 256 / 8 + 1);
  setrlimit(RLIMIT_NOFILE, &files);
}

TEST(WebRtcRoom, KeepsLittleForAMemberThatDoesNotRead) {
  const Room room;
  RawMember stalled(room), flooder(room);
  const std::string message =
      RawMember::Frame(Json{{"type", "private"}, {"to", stalled.id}, {"sdp", std::string(400'000, 's')}}.dump());
  const size_t heap = HeapBytes();
  for (int count = 0; count < 60; ++count) flooder.Send(message), stalled.Send(RawMember::Frame("", 0x8A));
  flooder.Say({{"type", "get"}, {"name", "done"}});
  ASSERT_FALSE(flooder.Await("property").is_null());
  EXPECT_LT(HeapBytes(), heap + 8'000'000);
  stalled.Say({{"type", "get"}, {"name", "still here"}});
  EXPECT_FALSE(stalled.Await("property").is_null());
}

constexpr char AudioOffer[] =
    "v=0\r\no=- 1 1 IN IP4 0.0.0.0\r\ns=-\r\nt=0 0\r\na=group:BUNDLE v a d\r\n"
    "a=ice-ufrag:user\r\na=ice-pwd:0123456789012345678901\r\na=setup:actpass\r\na=fingerprint:sha-256 "
    "00:01:02:03:04:05:06:07:08:09:0A:0B:0C:0D:0E:0F:10:11:12:13:14:15:16:17:18:19:1A:1B:1C:1D:1E:1F\r\n"
    "m=video 9 UDP/TLS/RTP/SAVPF 98 102 103\r\na=mid:v\r\na=rtpmap:98 VP8/90000\r\na=rtpmap:102 H264/90000\r\n"
    "a=fmtp:102 packetization-mode=1;profile-level-id=42e01f\r\na=rtpmap:103 rtx/90000\r\na=fmtp:103 apt=102\r\n"
    "a=ssrc-group:FID 11 12\r\na=ssrc:11 cname:c\r\na=candidate:1 1 udp 1 10.77.0.9 9 typ host\r\n"
    "m=audio 9 UDP/TLS/RTP/SAVPF 111\r\na=mid:a\r\na=rtpmap:111 opus/48000/2\r\na=ssrc:13 cname:c\r\n"
    "m=application 9 UDP/DTLS/SCTP webrtc-datachannel\r\na=mid:d\r\na=sctp-port:5000\r\n";

std::string Changed(std::string text, std::string_view from, std::string_view to) {
  EXPECT_NE(text.find(from), text.npos) << from;
  for (size_t at = 0; (at = text.find(from, at)) != text.npos; at += to.size()) text.replace(at, from.size(), to);
  return text;
}

TEST_F(WebRtcCall, SurvivesMalformedDescriptionsAndCandidates) {
  struct Case {
    const char *from, *to;
    const char* answered; // a part of the answer, or null when the call is refused
  };
  const Case cases[] = {{"s=-", "s=-", "m=video 9 UDP/TLS/RTP/SAVPF 102 103"},
                        {"H264", "VP9", "a=inactive\r\na=rtcp-mux\r\na=rtpmap:98 VP8"},
                        {"102", "4294967398", "a=inactive"},
                        {"opus/48000/2", "", "m=audio 0"},
                        {"m=video 9", "m=video 0", "m=video 0"},
                        {"a=mid:a", "a=mid:a\r\na=sendonly", "a=recvonly"},
                        {"a=mid:a", "a=mid:a\r\na=extmap:", "m=audio 9"},
                        {"sctp-port:5000", "sctp-port:0", "m=application 0"},
                        {"UDP/DTLS/SCTP webrtc-datachannel\r\na=mid:d",
                         "DTLS/SCTP 5000\r\na=mid:d\r\na=sctpmap:5000 webrtc-datachannel 65535", "a=sctpmap:5000"},
                        {"FID 11 12", "FID x", "m=video 9"},
                        {"v=0", "", nullptr},
                        {"m=", "x=", nullptr},
                        {"m=audio 9 UDP/TLS/RTP/SAVPF 111", "m=", nullptr},
                        {"a=mid:a", "a=mid:v", nullptr},
                        {"a=mid:a", "a=mid:", nullptr},
                        {"BUNDLE v a d", "BUNDLE", nullptr},
                        {"BUNDLE v", "BUNDLE x v", nullptr},
                        {"111", "103", nullptr},
                        {"ssrc:13", "ssrc:11", nullptr},
                        {"sha-256", "md5", nullptr},
                        {"ice-pwd:0123", "ice-pwd:", nullptr},
                        {"actpass", "holdconn", nullptr}};
  Chatter ann(*room, "Ann");
  RawMember member(*room);
  size_t call = 0;
  const auto say = [&](const char* type, Json fields = Json::object()) {
    fields.update({{"type", type}, {"to", ann.id}, {"call", call}});
    member.Say(fields);
  };
  for (const Case& each : cases) {
    SCOPED_TRACE(each.to);
    ++call;
    say("offer", {{"sdp", Changed(AudioOffer, each.from, each.to)}});
    if (each.answered) {
      EXPECT_NE(member.Await("answer").value("sdp", "").find(each.answered), std::string::npos);
      for (const Json& candidate : {Json("candidate:"), Json("candidate:1 1 udp 1 x.local 9 typ host"), Json(7), Json(),
                                    Json("candidate:1 9 udp 1 10.77.0.9 99999 typ")})
        say("candidate", {{"candidate", candidate}, {"sdpMLineIndex", 0}});
      say("answer", {{"sdp", AudioOffer}}); // no answer is due
    }
    EXPECT_EQ(member.Await("bye")["call"], call);
    ASSERT_TRUE(ann.WaitFor("connected 2 13", call));
  }

  // These answers do not fit our offer.
  for (const auto& [from, to] : {std::pair("actpass", "actpass"), {"a=mid:", "a=mid:x"}, {"m=audio", "m=video"}}) {
    ORVA_START_WEBRTC_CHAT(ann, member.id);
    const Json offer = member.Await("offer");
    std::string answer = Changed(offer["sdp"], from, to);
    if (from != std::string_view(to)) answer = Changed(answer, "actpass", "active");
    member.Say({{"type", "answer"}, {"to", ann.id}, {"sdp", answer}});
    EXPECT_EQ(member.Await("bye")["call"], offer["call"]) << to;
  }
  Chatter bob(*room, "Bob");
  EXPECT_TRUE(bob.Call(ann));
}

} // namespace
} // namespace orva::test::webrtc
