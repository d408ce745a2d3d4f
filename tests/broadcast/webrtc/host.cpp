/*
 * Drives the library's chatroom, chatters, senders and receivers in one process and turns what
 * they do into something a test can check. Callbacks of rooms and chatters become lines of text in
 * an Events list, on which tests wait by prefix and count. A Sender feeds pictures that carry
 * their own number and a tone that belongs to the session, and a Receiver reads both back from the
 * decoded media. The library's threads fill these records while the test reads them, so both sides
 * go through a lock. The fixture enters a private network before it makes the room, and the
 * chatters have to come after that.
 */
#include "tests/broadcast/webrtc/host.h"

#include "include/orva/broadcast_server.h"

#include <cstring>
#include <random>

namespace orva::test::webrtc {
namespace {

using testing::AssertionFailure;
using testing::AssertionResult;
using testing::AssertionSuccess;

// The pointer has to be registered as an Events*, because a void* may only be cast back to the
// type it came from. That is why the constructors convert "this" first.
Events& EventsOf(void* user) { return *static_cast<Events*>(user); }

void OnLogin(void*, int32_t id, const char* name, void* user) { EventsOf(user).Note("login", id, name); }
void OnLogout(void*, int32_t id, void* user) { EventsOf(user).Note("logout", id); }

// The top quarter of a frame is its number, as 16 black or white columns.
constexpr int NumberBits = 16, BitWidth = Sender::Width / NumberBits, NumberRows = Sender::Height / 4;
// YV12 has one luma byte per pixel and two chroma planes of a quarter of that size, which makes
// 3/2.
constexpr size_t FrameBytes = Sender::Width * Sender::Height * 3 / 2;
// Black and white are the ends of the video range of luma. 128 is the middle, and in the chroma
// planes it means no colour.
constexpr uint8_t Black = 16, Grey = 128, White = 235;

// The leftmost column is bit 0, so 5 shows white in columns 0 and 2. Each is sampled at its
// centre, where coding blurs least. Black and white lie 112 and 107 away from grey. A sample
// closer than 60 is too damaged to read and gives -1, as does a frame of another size.
int NumberOf(std::span<const uint8_t> yv12) {
  if (yv12.size() != FrameBytes) return -1;
  int number = 0;
  for (int bit = 0; bit < NumberBits; ++bit) {
    const int luma = yv12[NumberRows / 2 * Sender::Width + bit * BitWidth + BitWidth / 2];
    if (std::abs(luma - Grey) < 60) return -1;
    number |= (luma > Grey) << bit;
  }
  return number;
}

// Video and audio of the same tick get the same time, which is what the receiver's sync is
// measured by. Tick 0 is at 100 s, and tick Rate at 101 s.
double TimeOf(int count) { return 100 + double(count) / Sender::Rate; }

// Judges the last second of a session, so it needs at least Rate frames, which Plays makes sure
// of. Frames may be missing but not repeated or swapped. An unreadable frame counts as -1 and
// fails too. The range of the numbers and the pitch of the tone both show that the media belongs
// to this session and not to another.
AssertionResult EndsInOrder(const Receiver::Session& seen, uint32_t session) {
  const std::vector numbers(seen.numbers.end() - Sender::Rate, seen.numbers.end());
  if (numbers.front() < Sender::FirstNumber(session) || numbers.back() >= Sender::FirstNumber(session + 1) ||
      std::ranges::adjacent_find(numbers, std::greater_equal()) != numbers.end())
    return AssertionFailure() << "frames " << testing::PrintToString(numbers);
  double amplitude = 0; // measured block by block, since a gap shifts the phase
  for (const auto& block : seen.lastBlocks)
    amplitude += AmplitudeAt(block, Sender::SampleRate, Sender::Hertz(session)) / double(seen.lastBlocks.size());
  return std::abs(amplitude - 0.5) < 0.15 ? AssertionSuccess() : AssertionFailure() << "a tone of " << amplitude;
}

} // namespace

// The same size and seed give the same bytes again, so contents can be compared and runs repeated.
std::string Noise(size_t size, unsigned seed) {
  std::mt19937_64 random(seed);
  // The loop writes whole words, and the spare one takes what goes beyond the end. For 70'001
  // bytes the last word starts at 70'000 and ends at 70'008, within the 70'009 that are there. The
  // rest is cut off afterwards.
  std::string bytes(size + sizeof(uint64_t), 0);
  for (size_t at = 0; at < size; at += sizeof(uint64_t)) {
    const uint64_t word = random();
    std::memcpy(&bytes[at], &word, sizeof word);
  }
  bytes.resize(size);
  return bytes;
}

// Gives "connected 2 0" for a rest of "0", and "disconnected 2" without a trailing blank if there
// is none.
std::string Line(std::string_view kind, int32_t id, std::string_view rest) {
  return std::string(kind) + " " + std::to_string(id) + (rest.empty() ? "" : " ") + std::string(rest);
}

// Actions run without the lock and from a copy of the list, so they may read events or add actions
// themselves, or wait for another thread that notes one. The line is added last: whoever sees it
// knows that its actions are done.
void Events::Add(const std::string& line) {
  std::unique_lock guard(lock);
  const auto present = actions;
  guard.unlock();
  for (const auto& [prefix, action] : present)
    if (line.starts_with(prefix)) action();
  guard.lock();
  lines.push_back(line);
}

void Events::On(std::string prefix, std::function<void()> action) {
  const std::lock_guard guard(lock);
  actions.emplace_back(std::move(prefix), std::move(action));
}

// A blank at the end of a prefix matters: "file " leaves out the "file-sent" lines. The result is
// a copy, so events that come later don't change it.
std::vector<std::string> Events::Of(std::string_view prefix) const {
  std::vector<std::string> found;
  const std::lock_guard guard(lock);
  std::ranges::copy_if(lines, back_inserter(found), [&](const std::string& line) { return line.starts_with(prefix); });
  return found;
}

// Old lines count as well, so a test that waits for a repeated event has to raise the count.
AssertionResult Events::WaitFor(std::string_view prefix, size_t count, std::chrono::milliseconds limit) const {
  if (WaitUntil([&] { return Of(prefix).size() >= count; }, limit)) return AssertionSuccess();
  return AssertionFailure() << "no \"" << prefix.substr(0, 80) << "\" in "
                            << testing::PrintToString(Of("")).substr(0, 2000);
}

Room::Room(uint32_t memberLimit) {
  EXPECT_EQ(ORVA_CREATE_WEBRTC_CHATROOM(port, &handle, memberLimit), 0u);
  const auto get = [](void*, int32_t id, const char* name, char* value, void* user) {
    EventsOf(user).Note("get", id, name);
    static_cast<Room&>(EventsOf(user)).lastValue.copy(value, ORVA_WEBRTC_TEXT_BYTES - 1);
  };
  const auto set = [](void*, int32_t id, const char* name, const char* value, void* user) {
    // The value is stored before the event is noted, so a test that has waited for "set" finds it
    // in place.
    static_cast<Room&>(EventsOf(user)).lastValue = value;
    EventsOf(user).Note("set", id, name, value);
  };
  Events* const self = this;
  ORVA_REGISTER_WEBRTC_CHATROOM_LOGIN_CALLBACK_EX(handle, OnLogin, self);
  ORVA_REGISTER_WEBRTC_CHATROOM_LOGOUT_CALLBACK_EX(handle, OnLogout, self);
  ORVA_REGISTER_WEBRTC_CHATROOM_GET_CUSTOM_PROPERTY_CALLBACK(handle, get, self);
  ORVA_REGISTER_WEBRTC_CHATROOM_SET_CUSTOM_PROPERTY_CALLBACK(handle, set, self);
}

Chatter::Chatter(const Room& room, const char* name, const char* relay) {
  // The variable holds for the whole process and each chatter overwrites it, so it is set right
  // before the chatter that it is meant for is created.
  setenv("ORVA_RECEIVED_FILES", received.c_str(), /*overwrite=*/true);
  EXPECT_EQ(ORVA_CREATE_WEBRTC_CHATTER(room.address.c_str(), room.port, name, &handle, &id, 0, nullptr, "ann", "secret",
                                       relay),
            0u);
  Events* const self = this;
  ORVA_REGISTER_WEBRTC_CHATROOM_LOGIN_CALLBACK(handle, OnLogin, self);
  ORVA_REGISTER_WEBRTC_CHATROOM_LOGOUT_CALLBACK(handle, OnLogout, self);
  ORVA_REGISTER_WEBRTC_PRIVATE_SDP_PROPERTY_CALLBACK(
      handle,
      [](void*, int32_t id, const char* type, const char* sdp, void* to) { EventsOf(to).Note("sdp", id, type, sdp); },
      self);
  ORVA_REGISTER_WEBRTC_PEER_CONNECTED_CALLBACK(
      handle, [](void*, int32_t id, uint32_t status, void* to) { EventsOf(to).Note("connected", id, status); }, self);
  ORVA_REGISTER_WEBRTC_PEER_DISCONNECTED_CALLBACK(
      handle, [](void*, int32_t id, void* to) { EventsOf(to).Note("disconnected", id); }, self);
  ORVA_REGISTER_WEBRTC_SEND_DATA_DONE_CALLBACK(
      handle, [](void*, int32_t id, uint32_t status, void* to) { EventsOf(to).Note("data-sent", id, status); }, self);
  ORVA_REGISTER_WEBRTC_SEND_FILE_DONE_CALLBACK(
      handle, [](void*, int32_t id, uint32_t status, void* to) { EventsOf(to).Note("file-sent", id, status); }, self);
  ORVA_REGISTER_WEBRTC_RECEIVED_DATA_DONE_CALLBACK(
      handle,
      [](void*, int32_t id, const char* text, uint32_t length, void* to) {
        // The text is taken by its length and not up to a zero byte.
        EventsOf(to).Note("data", id, std::string_view(text, length));
      },
      self);
  ORVA_REGISTER_WEBRTC_RECEIVED_FILE_DONE_CALLBACK(
      handle, [](void*, int32_t id, const char* path, void* to) { EventsOf(to).Note("file", id, path); }, self);
  ORVA_REGISTER_WEBRTC_RECEIVED_FILE_STATUS_CALLBACK(
      handle,
      [](void*, int32_t id, uint64_t bytes, uint64_t total, void* to) {
        EventsOf(to).Note("progress", id, bytes, total);
      },
      self);
  ORVA_REGISTER_WEBRTC_NETWORK_QOS_STATUS_CALLBACK(
      handle,
      [](void*, uint32_t rate, uint32_t loss, uint32_t time, void* to) {
        EventsOf(to).Note("quality", rate, loss, time);
      },
      self);
}

// Succeeds when both sides have reported a connection beyond those they had before. The count is
// taken from this side only, so both must have had equally many with each other.
AssertionResult Chatter::Call(Chatter& other) {
  const std::string ours = Line("connected", other.id, "0"), theirs = Line("connected", id, "0");
  const size_t before = Of(ours).size();
  // A member is told about those who log in after it. With ids 1 and 2, the first waits for "login
  // 2" before it calls, while the second finds the other already there and would wait in vain for
  // "login 1".
  const auto isKnown = [&] { return other.id < id || !Of(Line("login", other.id)).empty(); };
  if (!WaitUntil(isKnown) || ORVA_START_WEBRTC_CHAT(handle, other.id)) return AssertionFailure() << "no start";
  const AssertionResult result = WaitFor(ours, before + 1);
  return result ? other.WaitFor(theirs, before + 1) : result;
}

// Both sides get a "disconnected", also the one that hangs up. As in Call, the two must have had
// equally many before.
AssertionResult Chatter::HangUp(Chatter& other) {
  const std::string ours = Line("disconnected", other.id), theirs = Line("disconnected", id);
  const size_t before = Of(ours).size();
  if (ORVA_STOP_WEBRTC_CHAT(handle)) return AssertionFailure() << "no stop";
  const AssertionResult result = WaitFor(ours, before + 1);
  return result ? other.WaitFor(theirs, before + 1) : result;
}

Sender::Sender(void* chatter, uint32_t sessions, Lateness late) {
  constexpr uint32_t Flags =
      ORVA_BROADCAST_FLAG_NETWORK | ORVA_BROADCAST_FLAG_ENCODE | ORVA_BROADCAST_FLAG_ON_FEEDING_THREAD;
  // Regular key frames are 9000 frames apart, so a receiver that has lost the picture can't count
  // on the next one to come soon.
  constexpr uint32_t ConstantRate = 1, Quality = 8000, BitRate = 800'000, Gop = 9000;
  EXPECT_EQ(ORVA_CREATE_WEBRTC_SENDER(chatter, 4, sessions, &handle), 0u);
  for (uint32_t session = 0; session < sessions; ++session) {
    EXPECT_EQ(ORVA_SET_VIDEO_BROADCAST_SERVER_PROPERTY(handle, session, ORVA_ENCODER_SOFTWARE, ORVA_VIDEO_H264,
                                                       ORVA_COLOR_YV12, Width, Height, Rate, ConstantRate, Quality,
                                                       BitRate, Gop, 0, 0, 0, 0, 0, Flags),
              0u);
    EXPECT_EQ(ORVA_SET_AUDIO_BROADCAST_SERVER_PROPERTY(handle, session, ORVA_ENCODER_SOFTWARE, ORVA_AUDIO_PCM, 2, 16,
                                                       SampleRate),
              0u);
  }
  EXPECT_EQ(ORVA_START_BROADCAST_SERVER(handle, nullptr), 0u);
  // Started last, since the thread uses the handle and the session properties set above.
  feeder = std::jthread([this, sessions, late](std::stop_token stop) {
    const auto start = std::chrono::steady_clock::now();
    for (int count = 0; !stop.stop_requested(); ++count) {
      for (uint32_t session = 0; session < sessions; ++session) {
        // The skipped ticks are not made up for: session 0 then starts with the number and the
        // time of the current tick. The other two delays shift the count instead, so that nothing
        // of the content is left out.
        if (!session && count < late.firstSession) continue;
        if (count >= late.video) FeedVideo(session, count - late.video);
        if (count >= late.audio) FeedAudio(session, count - late.audio);
      }
      // Each tick is timed from the start and not from the one before, so the time spent on
      // feeding doesn't add up.
      std::this_thread::sleep_until(start + 1'000'000us * count / Rate);
    }
  });
}

Sender::~Sender() {
  // Assigning an empty thread asks the old one to stop and joins it. Only then may the handle go,
  // as the feeder uses it until its last round.
  feeder = {};
  EXPECT_EQ(ORVA_DESTROY_BROADCAST_SERVER(handle), 0u);
}

void Sender::FeedVideo(uint32_t session, int count) {
  constexpr size_t NoisyBytes = Width * 16;
  const int number = FirstNumber(session) + count % FirstNumber(1);
  // Grey also fills the chroma planes, so these pictures have no colour and never count as green.
  std::vector<uint8_t> frame(FrameBytes, Grey);
  // Only the first row is drawn bit by bit. The loop below copies it to the rest of the top
  // quarter.
  for (int bit = 0; bit < NumberBits; ++bit)
    std::memset(&frame[bit * BitWidth], number >> bit & 1 ? White : Black, BitWidth);
  for (int row = 1; row < NumberRows; ++row) std::memcpy(&frame[row * Width], frame.data(), Width);
  // Noise in the last rows makes each frame take several RTP packets.
  std::memcpy(&frame[Width * Height - NoisyBytes], Noise(NoisyBytes, count).data(), NoisyBytes);
  ORVA_SET_VIDEO_BROADCAST_SERVER_UNCOMPRESSION_BUFFER(handle, session, ORVA_COLOR_YV12, Width, Height, frame.data(),
                                                       uint32_t(frame.size()), TimeOf(count));
}

// Each block starts at the sample where the one before ended, so the tone goes on without a jump
// in phase. Its amplitude depends on the tick, which ties the sound to the frame with the same
// count.
void Sender::FeedAudio(uint32_t session, int count) {
  constexpr size_t Samples = SampleRate / Rate;
  const auto block = Tone(Hertz(session), SampleRate, 2, count * Samples, Samples, SyncMeter::AmplitudeOf(count));
  // A sample takes four bytes: two channels of 16 bits.
  ORVA_SET_AUDIO_BROADCAST_SERVER_UNCOMPRESSION_BUFFER(handle, session, reinterpret_cast<const uint8_t*>(block.data()),
                                                       Samples * 4, TimeOf(count));
}

Receiver::Receiver(void* chatter) {
  // Here the pointer is the Receiver itself and not an Events, so these callbacks cast it
  // differently from those above.
  const auto video = [](void*, uint32_t stream, double time, uint8_t* bytes, uint32_t length, void* self) {
    if (length) static_cast<Receiver*>(self)->TakeFrame(stream, time, {bytes, length});
    return 0u;
  };
  const auto audio = [](void*, uint32_t stream, double time, uint8_t* bytes, uint32_t length, void* self) {
    if (length)
      static_cast<Receiver*>(self)->TakeAudio(stream, time, {reinterpret_cast<const int16_t*>(bytes), length / 2});
    return 0u;
  };
  EXPECT_EQ(ORVA_CREATE_WEBRTC_RECEIVER(chatter, 7, &handle, ORVA_ENCODER_SOFTWARE, 0, 0, 0), 0u);
  // The callbacks are registered before the start, so that not even the first frame is missed.
  ORVA_REGISTER_VIDEO_DECODER_BROADCAST_CLIENT_CALLBACK(handle, video, this);
  ORVA_REGISTER_AUDIO_DECODER_BROADCAST_CLIENT_CALLBACK(handle, audio, this);
  EXPECT_EQ(ORVA_START_BROADCAST_CLIENT(handle, 0, 0, 0), 0u);
}

void Receiver::TakeFrame(uint32_t session, double time, std::span<const uint8_t> yv12) {
  // The V plane comes before the U plane. Luma takes the first 4/6 of the bytes, V ends at 5/6 and
  // U at the end, so both samples are those of the bottom right corner.
  const uint8_t lastV = yv12[yv12.size() * 5 / 6 - 1], lastU = yv12.back();
  const int number = NumberOf(yv12);
  const std::lock_guard guard(lock);
  sessions[session].numbers.push_back(number);
  // The exchange yields the previous time while it stores the new one. A single step that doesn't
  // rise leaves the flag false for good.
  sessions[session].haveTimesRisen &= time > std::exchange(sessions[session].lastTime, time);
  sessions[session].sync.TakeFrame(number, time);
  // Green has both chroma values well below the middle of 128.
  sessions[session].greenFrames += lastV < Grey - 20 && lastU < Grey - 20;
}

void Receiver::TakeAudio(uint32_t session, double time, std::span<const int16_t> stereo) {
  constexpr size_t KeptBlocks = 25;
  std::vector<int16_t> left(stereo.size() / 2);
  // Both channels are interleaved. The left one is enough to judge the tone and the sync.
  for (size_t at = 0; at < left.size(); ++at) left[at] = stereo[2 * at];
  const std::lock_guard guard(lock);
  Session& seen = sessions[session];
  seen.samples += left.size();
  seen.hasBeenLoud = seen.hasBeenLoud || std::ranges::any_of(left, [](int16_t sample) { return sample > 8000; });
  seen.sync.TakeAudio(left, Sender::SampleRate, time);
  seen.lastBlocks.push_back(std::move(left));
  if (seen.lastBlocks.size() > KeptBlocks) seen.lastBlocks.pop_front();
}

// Returns a copy, so that the caller can look through it while the library's threads add more.
Receiver::Session Receiver::Seen(uint32_t session) const {
  const std::lock_guard guard(lock);
  return sessions[session];
}

// Asks for a second of new frames and a second of new sound since the call, so what played before
// doesn't count. A bad stretch is no failure yet: the check is repeated on the latest second until
// it passes or 60 s are over, and the last reason is what gets reported.
AssertionResult Receiver::Plays(uint32_t session) const {
  const Session before = Seen(session);
  AssertionResult result = AssertionFailure();
  const auto plays = [&] {
    std::this_thread::sleep_for(100ms);
    const Session seen = Seen(session);
    if (seen.numbers.size() >= before.numbers.size() + Sender::Rate &&
        seen.samples >= before.samples + Sender::SampleRate)
      result = EndsInOrder(seen, session);
    else
      result = AssertionFailure() << seen.numbers.size() << " frames and " << seen.samples << " samples";
    return bool(result);
  };
  return WaitUntil(plays, 60s) ? AssertionSuccess() : result;
}

AssertionResult Receiver::Hears(double hertz) const {
  constexpr double Audible = 0.05; // Firefox is quiet
  const size_t before = Seen().samples;
  double amplitude = 0;
  const auto hears = [&] {
    std::this_thread::sleep_for(100ms);
    const Session seen = Seen();
    // More than a second of new sound has to come first, so the block that is judged exists and is
    // not an old one.
    if (seen.samples > before + Sender::SampleRate)
      amplitude = AmplitudeAt(seen.lastBlocks.back(), Sender::SampleRate, hertz);
    return amplitude > Audible;
  };
  return AssertionResult(WaitUntil(hears, 60s)) << "a tone of " << amplitude;
}

// Builds a WebSocket frame as a client has to send it, with the payload masked. Lengths below 126
// fit into the second byte. Otherwise this byte says 126 or 127, and two or eight bytes follow,
// the highest first: 300 becomes 126, 0x01, 0x2C. The first byte holds the final flag and the
// opcode.
std::string RawMember::Frame(std::string_view payload, uint8_t first) {
  constexpr std::string_view Mask = "\x12\x34\x56\x78";
  const size_t size = payload.size(), lengthBytes = size < 126 ? 0 : size < 65536 ? 2 : 8;
  std::string frame = {char(first), char(0x80 | (!lengthBytes ? size : lengthBytes == 2 ? 126 : 127))};
  for (size_t left = lengthBytes; left--;) frame += char(size >> 8 * left);
  frame += Mask;
  for (size_t at = 0; at < size; ++at) frame += char(payload[at] ^ Mask[at % 4]);
  return frame;
}

RawMember::RawMember(const Room& room, const char* name) : TcpPeer(room.port) {
  // This request is the example of RFC 6455.
  Send(
      "GET / HTTP/1.1\r\nHost: room\r\nUpgrade: websocket\r\nConnection: Upgrade\r\n"
      "Sec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\nSec-WebSocket-Version: 13\r\n\r\n");
  // The server has to derive this value from the key in the request, which shows that it speaks
  // the protocol.
  EXPECT_NE(ReadUntil("\r\n\r\n").find("s3pPLMBiTxaQ9kYGzzhZRbK+xOo="), std::string::npos);
  // Without a name the member stays connected but never logs in, and a test can send what it likes
  // instead.
  if (!name) return;
  Say({{"type", "login"}, {"name", name}});
  id = Await("welcome")["id"];
}

// Reads frames until a text message of this type comes, and drops the others on the way. Returns a
// null value once no whole frame head can be read any more.
Json RawMember::Await(std::string_view type) {
  for (std::string head; (head = Read(2)).size() == 2;) {
    size_t size = uint8_t(head[1]);
    // A server doesn't mask its frames, so the second byte is the bare length. 126 and 127
    // announce two or eight more bytes. The exchange hands over that mark and sets the size to
    // zero, from which it is then put together.
    if (size >= 126)
      for (const uint8_t byte : Read(std::exchange(size, 0) == 126 ? 2 : 8)) size = size << 8 | byte;
    const std::string payload = Read(size);
    // A ping is answered by a pong with the same payload. This happens only while a test is
    // waiting in here.
    if (head[0] == '\x89') Send(Frame(payload, 0x8A));
    if (head[0] != '\x81') continue;
    if (const Json message = Json::parse(payload); message["type"] == type) return message;
  }
  return nullptr;
}

// If this skips or fails, the body of the test doesn't run, so the tests may use the room without
// asking whether it is there.
void WebRtcCall::SetUp() {
  if (!network.Enter()) GTEST_SKIP() << "no right to make a network namespace";
  // The device gives the namespace an address besides loopback, as well as a default route. The
  // tests also refer to it by its name, near.
  ASSERT_EQ(ChildProcess("sh -ec 'ip link add near type veth peer name far;"
                         "ip address add 10.77.0.1/24 dev near; ip link set near up; ip link set far up;"
                         "ip route add default via 10.77.0.254'")
                .Wait(),
            0);
  setenv("ORVA_ROOM_ORIGINS", "null", /*overwrite=*/true); // stands for the local pages of the browsers
  // Made only now and not along with the fixture, so that it listens inside the new network and
  // finds the variable set.
  room.emplace();
}

void WebRtcCall::DropUdp(int percent) { ASSERT_TRUE(PrivateNetwork::DropUdp(percent)); }

void WebRtcCall::LoseEachAdapter(const std::function<void()>& check) {
  for (const std::string address : {"10.77.0.1", "10.78.0.1"}) {
    SCOPED_TRACE(address);
    // Flushing first brings the address of the last round back to life, so only one is dead at a
    // time. Packets from and to the address are dropped silently, and the rules of the last round
    // stay in place.
    ASSERT_EQ(ChildProcess("nft 'flush ruleset; table ip dead { chain in { type filter hook input priority 0; "
                           "meta l4proto udp ip saddr " +
                           address + " drop; meta l4proto udp ip daddr " + address + " drop; }; }'")
                  .Wait(),
              0);
    check();
  }
}

} // namespace orva::test::webrtc
