// This tests the sender and the receiver of a call, as a host uses them, on a link that is looped to itself.
#include "broadcast/signalling/call_media.h"
#include "engine/api/color_space.h"
#include "engine/bitstream.h"
#include "tests/broadcast/call/looped_call.h"
#include "tests/broadcast/client/host.h"
#include "tests/broadcast/server/host.h"
#include "tests/support/library_log.h"
#include "tests/support/process.h"
#include "tests/support/virtual_display.h"

#include <filesystem>
#include <random>

namespace orva::test::client {
namespace {

using broadcast::CallProtocol;
using Link = std::shared_ptr<call::CallLink>;
constexpr CallProtocol WebRtc = CallProtocol::WebRtc, Sip = CallProtocol::Sip;
// With this GOP the encoder's own key frames are frame 0 and then frame 255 at the earliest. A
// client whose first number is below 255, though it missed frame 0, must have got a key frame that
// was asked for.
constexpr uint32_t LongGop = 255;

// The lambda copies the shared pointer, so the returned factory holds a share of the link until it
// is destroyed itself.
Server::Create SenderOf(const Link& link, CallProtocol protocol = WebRtc, uint32_t sessions = 1) {
  return [=](Server& server) { return broadcast::CreateCallSender(protocol, link, 5, sessions, &server.handle); };
}

void* ReceiverOf(const Link& link) {
  void* handle = nullptr;
  EXPECT_EQ(broadcast::CreateCallReceiver(WebRtc, link, 3, ORVA_ENCODER_SOFTWARE, {}, &handle), 0u);
  return handle;
}

// A failed ASSERT in here leaves only this helper, and the calling test goes on.
void UseVideo(Server& server, uint32_t format, uint32_t gop = Gop, uint32_t width = Width, uint32_t height = Height) {
  ASSERT_EQ(ORVA_SET_VIDEO_BROADCAST_SERVER_PROPERTY(server, 0, 0, format, Yv12, width, height, Rate, 0, 8000, 1000000,
                                                     gop, 0, 0, 0, 0, 0, Lossless),
            0u);
}

// The receiver's thread has begun to listen once it asks for a key frame.
void StartAndWait(Client& client, const Link& link) {
  // The callback refers to this local, so it has to be taken off the link before the function
  // returns. LoopedCall sets a callback of its own in the same place, so a test must create its
  // LoopedCall after this function, or the call could no longer pass on requests for key frames.
  std::atomic<bool> hasAsked = false;
  link->SetIncomingSessions({{.video = call::VideoFormat{color::H264}, .audio = {}}});
  link->SetKeyFrameNeeded([&](uint32_t) { hasAsked = true; });
  client.Start();
  EXPECT_TRUE(WaitUntil([&] { return hasAsked.load(); }));
  link->SetKeyFrameNeeded(nullptr);
}

// Each frame is fed when the one before it has had some time to arrive. Returns the next number.
template <class Condition>
int FeedUntil(Server& server, int number, Condition isMet) {
  // The condition is checked before each feed, so nothing is fed and the number comes back
  // unchanged if it holds already. A timeout is only recorded as a failure, and the test
  // continues.
  EXPECT_TRUE(WaitUntil([&] {
    if (isMet()) return true;
    server.Feed(number++, 1);
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    return false;
  }));
  return number;
}

// ---- Codecs

struct Case {
  // The server is given raw audio in the format `fed` and told to send the codec `audio`. The
  // client must then report `sentAudio` in the format `sent`, which differs where the call
  // converts: SipMp3 has to arrive as PCM.
  const char* name;
  CallProtocol protocol;
  uint32_t video, audio;
  PcmFormat fed;
  uint32_t sentAudio;
  PcmFormat sent;
  // Null lets LoopedCall look the payload format up by the codec of the session.
  const char* payloadName = nullptr;
};
// GoogleTest finds this by its name and argument, and PrintToStringParamName makes the test names
// from it. The names must therefore be unique and consist of letters, digits and underscores.
void PrintTo(const Case& tried, std::ostream* out) { *out << tried.name; }

constexpr uint32_t H264 = ORVA_VIDEO_H264, H265 = ORVA_VIDEO_H265;
constexpr PcmFormat Stereo = {2, 16, 48000}, Phone = {1, 16, 8000}, Cd = {2, 16, 44100};
const Case cases[] = {
    {"WebRtc", WebRtc, H264, audio::Aac, Stereo, audio::Opus, Stereo},
    {"WebRtcFromPhone", WebRtc, H264, audio::Pcm, {1, 8, 8000}, audio::Opus, Stereo},
    {"WebRtcFromSurround", WebRtc, H264, audio::Pcm, {6, 24, 44100}, audio::Opus, Stereo},
    {"SipOpus", Sip, H265, audio::Opus, {1, 16, 16000}, audio::Opus, Stereo},
    {"SipAac", Sip, H264, audio::Aac, Cd, audio::Aac, Cd},
    {"SipAdtsAsLatm", Sip, H264, audio::AacAdts, Stereo, audio::Aac, Stereo, "mp4a-latm"},
    {"SipALaw", Sip, H264, audio::G711ALaw, Phone, audio::G711ALaw, Phone},
    {"SipULawFromStereo", Sip, H264, audio::G711ULaw, Stereo, audio::G711ULaw, Phone},
    {"SipG722", Sip, H264, audio::G722, Stereo, audio::G722, {1, 16, 16000}},
    {"SipG726", Sip, H264, audio::G726, Cd, audio::G726, Phone},
    {"SipPcm", Sip, H264, audio::Pcm, Stereo, audio::Pcm, Stereo},
    {"SipDeepPcm", Sip, H264, audio::Pcm, {2, 24, 44100}, audio::Pcm, Cd},
    {"SipSurroundPcm", Sip, H264, audio::Pcm, {6, 16, 48000}, audio::Pcm, {6, 16, 48000}},
    {"SipMp3", Sip, H264, audio::Mp3, Cd, audio::Pcm, Cd},
};

// Returns the audio of one frame. A tone begins with frame 30.
std::vector<uint8_t> AudioOf(int number, const PcmFormat& pcm) {
  // Both limits are computed from the start of the stream, so the end of frame 4 and the start of
  // frame 5 are the same sample. Rounding can't add up to a gap or a drift when the sample rate is
  // no multiple of the frame rate.
  const size_t first = size_t(number) * pcm.sampleRate / Rate, end = size_t(number + 1) * pcm.sampleRate / Rate;
  std::vector<uint8_t> bytes;
  for (const int16_t sample : Tone(1000, pcm.sampleRate, pcm.channels, first, end - first, number < 30 ? 0 : 0.5)) {
    // Samples are written with the low byte first. The sample 0x1234 becomes 00 34 12 in 24 bits,
    // 34 12 in 16 bits and 92 in 8 bits, because 8-bit audio is unsigned and has its silence at
    // 128.
    if (pcm.bitsPerSample == 24) bytes.push_back(0);
    if (pcm.bitsPerSample > 8) bytes.push_back(uint8_t(sample));
    bytes.push_back(uint8_t((sample >> 8) + (pcm.bitsPerSample == 8 ? 128 : 0)));
  }
  return bytes;
}

class Codecs : public testing::TestWithParam<Case> {};

TEST_P(Codecs, CrossTheLinkWholeAndInSync) {
  const Case& tried = GetParam();
  const Link link = call::MakeCallLink();
  Server server(SenderOf(link, tried.protocol), {.bFrames = 2});
  UseVideo(server, tried.video);
  ASSERT_EQ(ORVA_SET_AUDIO_MX_BROADCAST_SERVER_PROPERTY_EX(server, 0, 1, 0, tried.audio, tried.fed.channels,
                                                           tried.fed.bitsPerSample, tried.fed.sampleRate, 0),
            0u);
  // This is read before the server starts, and the sessions that the running sender puts on the
  // link must equal it.
  const std::optional<call::SessionFormat> promised = broadcast::ReadFirstSession(server);
  Client client(ReceiverOf(link));
  StartAndWait(client, link);
  ASSERT_EQ(server.Start(), 0u);
  EXPECT_EQ(link->OutgoingSessions(), std::vector{promised.value()});
  const LoopedCall call(link, tried.payloadName);

  for (int number = 0; number < 60; ++number) {
    const std::vector<uint8_t> pcm = AudioOf(number, tried.fed);
    ASSERT_EQ(server.FeedFrame(number, Server::TimeOf(number)), 0u);
    ASSERT_EQ(ORVA_SET_AUDIO_BROADCAST_SERVER_UNCOMPRESSION_BUFFER(server, 0, pcm.data(), uint32_t(pcm.size()),
                                                                   Server::TimeOf(number)),
              0u);
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
  }
  const auto [channels, bits, rate] = tried.sent;
  ASSERT_TRUE(client.WaitForFrame(59));
  // Samples are interleaved, so this is 1.75 seconds of sound: 168000 values for stereo at 48000
  // Hz. The loop that fills `left` reads just as far.
  ASSERT_TRUE(WaitUntil([&] { return client.Seen().samples.size() >= rate * channels * 7 / 4; }));

  const Received seen = client.Seen();
  // Only the last format counts, as the client may have seen others while the call was being set
  // up.
  EXPECT_EQ(seen.formats.back(), (Format{tried.video, Width, Height, Rate, tried.sentAudio, channels, bits, rate}));
  // This has to stop the test on a mismatch, since the next check reads the time of frame 30.
  ASSERT_EQ(seen.numbers, Counting(0, 60));
  // AudioOf starts the tone with frame 30, so the two times differ by what the call has put
  // between sound and picture.
  EXPECT_NEAR(seen.toneTime, seen.times[30], 0.04);
  std::vector<int16_t> left;
  // Takes the first channel of each sample from 1.25 to 1.75 seconds, which is frames 10000 to
  // 13999 at 8000 Hz.
  for (size_t at = rate * 5 / 4; at < rate * 7 / 4; ++at) left.push_back(seen.samples[at * channels]);
  // Feeds with six channels may end anywhere from 0.2 to 0.8, as mixing them down to stereo
  // changes the level. The others must stay between 0.44 and 0.56.
  EXPECT_NEAR(AmplitudeAt(left, rate, 1000), 0.5, tried.fed.channels > 2 ? 0.3 : 0.06);
}

INSTANTIATE_TEST_SUITE_P(Call, Codecs, testing::ValuesIn(cases), testing::PrintToStringParamName());

TEST(CallSender, RefusesWhatACallCannotDo) {
  const Link link = call::MakeCallLink();
  Server webRtc(SenderOf(link)), sip(SenderOf(link, Sip));
  // Each sender gets a codec that its protocol must refuse: H.265 for WebRTC and MPEG-2 for SIP.
  for (const auto& [server, format] : {std::pair(&webRtc, H265), {&sip, ORVA_VIDEO_MPEG2}}) {
    const LibraryLog log;
    UseVideo(*server, format);
    EXPECT_EQ(server->Start(), 13u);
    EXPECT_TRUE(log.Has("can't carry this video codec"));
    // The comma operator stops the server before its format is changed. Both senders thus leave
    // the loop stopped and set to H.264, ready for the starts below.
    UseVideo((server->Stop(), *server), H264);
  }
  EXPECT_TRUE(link->OutgoingSessions().empty());
  ASSERT_EQ(webRtc.Start(), 0u);
  EXPECT_EQ(sip.Start(), 13u) << "one link, one running sender";
  sip.Stop();
  // Neither the refused start of the second sender nor its Stop may remove the session of the one
  // that runs.
  EXPECT_EQ(link->OutgoingSessions().size(), 1u);
  webRtc.Stop();
  // The link is free again, so it is the key that causes this refusal.
  EXPECT_EQ(sip.Start("a key that is not used"), 13u);

  void* handle = nullptr;
  // These calls pass numbers that are out of range, which must give 5 at creation and not 13 at
  // the start.
  EXPECT_EQ(broadcast::CreateCallSender(Sip, link, 64, 1, &handle), 5u);
  EXPECT_EQ(broadcast::CreateCallSender(WebRtc, link, 0, UINT32_MAX, &handle), 5u);
  EXPECT_EQ(broadcast::CreateCallReceiver(Sip, link, 512, 0, {}, &handle), 5u);
  EXPECT_FALSE(broadcast::ReadFirstSession(handle));
  Client withoutChatter("webrtc://");
  withoutChatter.Start();
  EXPECT_TRUE(withoutChatter.WaitForFailure());
}

TEST(CallSender, KeepsEachSliceOfSipInOneDatagram) {
  // A Yv12 picture has a full plane of luma and two quarter planes of chroma, hence 3/2 bytes a
  // pixel. Noise hardly compresses, which makes the slices large. The generator has its default
  // seed, so each run encodes the same picture.
  std::vector<uint8_t> noise(Width * Height * 3 / 2);
  std::ranges::generate(noise, std::minstd_rand());
  for (const CallProtocol protocol : {WebRtc, Sip}) {
    const Link link = call::MakeCallLink();
    Server server(SenderOf(link, protocol));
    Client client(ReceiverOf(link));
    StartAndWait(client, link);
    ASSERT_EQ(server.Start(), 0u);
    const LoopedCall call(link);
    ASSERT_EQ(ORVA_SET_VIDEO_BROADCAST_SERVER_UNCOMPRESSION_BUFFER(server, 0, Yv12, Width, Height, noise.data(),
                                                                   uint32_t(noise.size()), 99),
              0u);
    FeedUntil(server, 0, [&] { return client.Seen().numbers.size() > 1; });
    // The noise is the first frame seen and the numbered frame 0 the second. Slices passed on as
    // frames of their own would push frame 0 further back.
    EXPECT_EQ(client.Seen().numbers[1], 0) << "the slices have made one frame";
    // The WebRTC round is the control: it shows that the picture is big enough to need fragments,
    // without which the SIP round would prove nothing.
    EXPECT_EQ(call.fragments > 0, protocol == WebRtc);
  }
}

// ---- Key frames. The sender would make none by itself for more than eight seconds of video.

class RunningCall : public testing::Test {
 protected:
  // The client is set up but not started, because the tests differ in when it joins. Its hook
  // counts the key frames that arrive.
  void SetUp() override {
    UseVideo(server, H264, LongGop);
    ASSERT_EQ(server.Start(), 0u);
    client.onVideoPacket = [this](int, bool isKeyFrame) {
      keyFrames += isKeyFrame;
      return 0;
    };
  }

  // `next` is the first number not yet fed. Waiting for `next` or more therefore waits for a frame
  // that is still to be sent.
  void FeedUntilShown(int number) {
    next = FeedUntil(server, next, [&] { return LastShown() >= number; });
  }
  int LastShown() const { return client.Seen().numbers.empty() ? -1 : client.Seen().numbers.back(); }

  // The order of these members matters. The server and the client are made from the link, and the
  // client's hook writes to `keyFrames`, so both must come after them and be destroyed first.
  const Link link = call::MakeCallLink();
  std::atomic<int> keyFrames = 0;
  Server server{SenderOf(link)};
  Client client{ReceiverOf(link)};
  int next = 0;
};

TEST_F(RunningCall, BeginsAtOnceWhoeverComesLast) {
  // Frames 0 to 9 are fed before anyone listens, so the key frame at the start is gone when the
  // client joins.
  server.Feed(0, next = 10);
  StartAndWait(client, link);
  const LoopedCall call(link);
  FeedUntilShown(10);
  EXPECT_LT(client.Seen().numbers[0], int(LongGop));

  Client late(ReceiverOf(link));
  late.Start();
  FeedUntil(server, next, [&] { return !late.Seen().numbers.empty(); });
  EXPECT_LT(late.Seen().numbers[0], int(LongGop));
}

TEST_F(RunningCall, RecoversFromALossWithoutShowingIt) {
  StartAndWait(client, link);
  LoopedCall call(link);
  FeedUntilShown(15);
  // All that was fed must have arrived first. Otherwise the dropped packet could belong to an
  // older frame, and `lost` would be shown after all.
  ASSERT_TRUE(client.WaitForFrame(next - 1));
  const int lost = next, before = keyFrames;
  call.toLose = 1;
  // Frame `lost` itself must never show, so this ends with a later one.
  FeedUntilShown(lost);
  EXPECT_GT(keyFrames, before) << "the first frame after the loss is a key frame";
  EXPECT_EQ(std::ranges::count(client.Seen().numbers, lost), 0);
  EXPECT_TRUE(std::ranges::is_sorted(client.Seen().numbers));
}

TEST_F(RunningCall, DropsWhatAStalledCallDoesNotTake) {
  StartAndWait(client, link);
  LoopedCall call(link);
  FeedUntilShown(15);
  call.isStalled = true;
  // `next` stays at the first of these 150 frames. If it is 20, frames 20 to 169 are fed, frame 50
  // must still arrive, and nothing above 120 may.
  server.Feed(next, 150);
  server.Stop(); // all that was fed has reached the track
  call.isStalled = false;
  ASSERT_TRUE(client.WaitForFrame(next + 30));
  // This wait is meant to time out, so the test takes two seconds here when it passes.
  EXPECT_FALSE(WaitUntil([&] { return LastShown() > next + 100; }, std::chrono::seconds(2)));
}

TEST_F(RunningCall, CanBeRecordedAndPhotographedAtAnyTime) {
  StartAndWait(client, link);
  const LoopedCall call(link);
  FeedUntilShown(15);
  const std::string recording = server.directory.File("call.mp4"), photo = server.directory.File("call.jpg");
  const int before = keyFrames;
  ASSERT_EQ(client.Record(recording), 0u);
  ASSERT_EQ(ORVA_SNAPSHOT_BROADCAST_CLIENT_JPG(client, 0, photo.c_str(), 80, 1, 0), 0u);
  // Feeding goes on until another key frame arrives, which the recording needs for its beginning.
  next = FeedUntil(server, next, [&] { return keyFrames > before; });
  FeedUntilShown(next + 15);
  const MediaFile file = client.FinishRecording(recording);
  ASSERT_TRUE(Plays(file, 1, 1));
  EXPECT_TRUE(IsUnbroken(file.video[0].Numbers(), 15));
  EXPECT_LT(file.video[0].Numbers()[0], int(LongGop));
  EXPECT_TRUE(WaitUntil([&] { return std::filesystem::exists(photo); }));

  uint32_t isDelivering = 0, videoRate = 0, audioRate = 0, dropped = 0;
  FeedUntil(server, next, [&] {
    ORVA_GET_AUDIO_BROADCAST_SERVER_NETWORK_QOS_STATUS(server, 0, &isDelivering, &audioRate, &dropped);
    // Both calls write to `isDelivering`, so the value returned below is the one for video.
    ORVA_GET_VIDEO_BROADCAST_SERVER_NETWORK_QOS_STATUS(server, 0, &isDelivering, &videoRate, &dropped);
    return isDelivering && videoRate && audioRate;
  });
}

// Else one patient's picture is stored under another's name.
TEST_F(RunningCall, TakesWithItWhatWasOrderedInIt) {
  const TemporaryDirectory directory;
  const auto order = [&](const char* name, uint32_t oneAFrame, uint32_t milliseconds) {
    return ORVA_SNAPSHOT_BROADCAST_CLIENT_JPG(client, 0, directory.File(name).c_str(), 80, oneAFrame, milliseconds);
  };
  const auto orderAll = [&] {
    // These are three kinds of order: one that waits 10 ms and gives up, one that returns at once
    // and stays open, and one for a picture of each frame. None may leave a file, as no frame
    // follows in the same call.
    EXPECT_EQ(order("late.jpg", 0, 10), ORVA_STATUS_TIMED_OUT);
    EXPECT_EQ(order("next.jpg", 0, 0), 0u);
    EXPECT_EQ(order("series.jpg", 1, 0), 0u);
  };
  client.Start();
  {
    const LoopedCall call(link);
    orderAll(); // The first caller's camera stays off.
  }
  EXPECT_EQ(order("between.jpg", 0, 0), ORVA_STATUS_NOT_USABLE);
  const std::string recording = directory.File("second.mp4");
  int lastOfSecond = 0;
  {
    const LoopedCall call(link);
    FeedUntilShown(next + 5);
    ASSERT_EQ(client.Record(recording), 0u);
    const int before = keyFrames;
    next = FeedUntil(server, next, [&] { return keyFrames > before; });
    FeedUntilShown(next + 15);
    // Without this wait, a frame still under way could fulfil the orders that follow, and rightly
    // so.
    ASSERT_TRUE(client.WaitForFrame(next - 1));
    orderAll(); // The second one's is turned off.
    lastOfSecond = next - 1;
  }
  ASSERT_TRUE(client.WaitForFailure());
  EXPECT_EQ(client.Record(directory.File("between.mp4")), ORVA_STATUS_WRONG_STATE);

  const LoopedCall call(link);
  FeedUntilShown(next + 15);
  EXPECT_EQ(order("third.jpg", 0, 0), 0u);
  next = FeedUntil(server, next, [&] { return std::filesystem::exists(directory.File("third.jpg")); });
  // The recording is finished only during the third call, yet it must end with the second one's
  // frames.
  const MediaFile file = client.FinishRecording(recording);
  ASSERT_TRUE(Plays(file, 1, 1));
  EXPECT_LE(file.video[0].Numbers().back(), lastOfSecond);
  EXPECT_EQ(directory.Names(), (std::vector<std::string>{"second.mp4", "third.jpg"}));
}

TEST_F(RunningCall, LeavesNobodysPictureInTheWindow) {
  const VirtualDisplay display(320, 240);
  TestWindow window(0, 0, 128, 96);
  void* handle = nullptr;
  ASSERT_EQ(broadcast::CreateCallReceiver(WebRtc, link, 4, ORVA_ENCODER_SOFTWARE, {window.Handle()}, &handle), 0u);
  Client seen(handle);
  seen.Start();
  const auto shows = [&](const Color& color) { return IsNear(window.Screenshot().AtShare(0.1, 0.7), color, 30); };
  {
    const LoopedCall call(link);
    FeedUntil(server, 0, [&] { return shows(BarColors[0]); });
  }
  // The call is over but the receiver still runs, so the window has to turn black by itself.
  EXPECT_TRUE(WaitUntil([&] { return shows({0, 0, 0}); }));
}

TEST_F(RunningCall, FollowsASenderThatRestartsWithAnotherSize) {
  StartAndWait(client, link);
  const LoopedCall call(link);
  FeedUntilShown(5);
  server.Stop();
  UseVideo(server, H264, LongGop, 2 * Width, 2 * Height);
  ASSERT_EQ(server.Start(), 0u);
  // The number is far above those fed before the restart, so the wait below can't be met by an old
  // frame.
  const auto frame = NumberedFrame(Yv12, 2 * Width, 2 * Height, 1000);
  ASSERT_EQ(ORVA_SET_VIDEO_BROADCAST_SERVER_UNCOMPRESSION_BUFFER(server, 0, Yv12, 2 * Width, 2 * Height, frame.data(),
                                                                 uint32_t(frame.size()), 1),
            0u);
  ASSERT_TRUE(client.WaitForFrame(1000));
  EXPECT_EQ(client.Seen().formats.back().width, 2 * Width);
  EXPECT_TRUE(client.Failures().empty());
}

TEST_F(RunningCall, ServesCallAfterCallAndStaysFlat) {
  constexpr size_t Calls = 12;
  client.Start();
  size_t threads = 0, files = 0;
  for (size_t count = 1; count <= Calls; ++count) {
    {
      const LoopedCall call(link);
      FeedUntilShown(next + 2);
    }
    ASSERT_TRUE(client.WaitForFailure(count));
    // What the first three calls set up once is no leak, so the counts after the third are the
    // measure for the other nine.
    if (count == 3) threads = ThreadCount(), files = OpenFileCount();
  }
  EXPECT_EQ(client.Failures(), std::vector(Calls, Failure{ORVA_CLIENT_FAIL_DISCONNECTED, -10057}));
  EXPECT_TRUE(WaitUntil([&] { return ThreadCount() <= threads && OpenFileCount() <= files; }));
}

// ---- Several sessions, and the order of things

TEST(CallReceiver, TakesEachSessionThatTheHostChooses) {
  const Link link = call::MakeCallLink();
  Server server(SenderOf(link, WebRtc, 3));
  server.Configure(2, {.flags = Lossless | ORVA_BROADCAST_FLAG_VIDEO_ONLY}); // session 1 is left out
  Client client(ReceiverOf(link));
  StartAndWait(client, link);
  ASSERT_EQ(ORVA_SET_BROADCAST_CLIENT_OUTPUT_STREAMS(client, 1, 4, -1, 0, 0, 0), 0u);
  ASSERT_EQ(server.Start(), 0u);
  const LoopedCall call(link);
  int number = 0;
  FeedUntil(server, 0, [&] {
    // Session 2 gets numbers from 1000 and session 0 those from 0, so a number tells which session
    // has reached an output.
    server.FeedFrame(1000 + number, Server::TimeOf(number), 2);
    ++number;
    return client.Seen(0).numbers.size() > 5 && client.Seen(1).numbers.size() > 5;
  });
  EXPECT_LT(client.Seen(0).numbers.back(), 1000);
  EXPECT_GE(client.Seen(1).numbers.front(), 1000);
}

TEST(CallReceiver, PlaysAudioWhileNegotiatedVideoStaysAway) {
  const Link link = call::MakeCallLink();
  Client client(ReceiverOf(link));
  StartAndWait(client, link);
  link->SetIncomingSessions({{call::VideoFormat{color::H264}, call::AudioFormat{audio::Pcm, Phone}}});
  // At 8000 Hz, 16 bits and one channel, 1600 bytes last a tenth of a second, which is the step
  // between the times below.
  const std::vector<uint8_t> silence(1600);
  for (int64_t block = 0; block < 40; ++block) // four seconds, a third of what other clients wait for video
    link->Deliver({.time = block * TicksPerSecond / 10, .data = silence});
  EXPECT_TRUE(WaitUntil([&] { return !client.Seen().samples.empty(); }));
}

// A browser leaves out frames at the start of a call, and its H.264 doesn't tell the rate.
TEST(CallReceiver, KnowsTheFrameRateThoughFramesAreMissing) {
  const TemporaryDirectory directory;
  const std::string path = directory.File("a.h264");
  ASSERT_EQ(
      ChildProcess("gst-launch-1.0 -q videotestsrc num-buffers=30 ! video/x-raw,width=160,height=96 ! openh264enc ! "
                   "video/x-h264,stream-format=byte-stream ! filesink location=" +
                   path)
          .Wait(),
      0);
  const Link link = call::MakeCallLink();
  Client client(ReceiverOf(link));
  StartAndWait(client, link);
  const std::vector<uint8_t> video = ReadFile(path);
  const uint8_t* frame = video.data();
  Bytes rest(video);
  for (int64_t time = 0, number = 0; !rest.empty();) {
    const Bytes unit = NextUnit(rest);
    constexpr uint8_t Slice = 1, KeySlice = 5;
    const uint8_t type = unit[0] & 31;
    // Parameter sets and other units are passed over while `frame` stays where it is, so they go
    // out together with the next slice. This takes one slice for one frame.
    if (type != Slice && type != KeySlice) continue;
    const uint8_t* const end = unit.data() + unit.size();
    link->Deliver({.isVideo = true, .isKeyFrame = type == KeySlice, .time = time, .data = {frame, end}});
    frame = end;
    // The steps are 2, 2, 2, 1 and 1 frame periods, so five frames cover eight. An average would
    // give 5/8 of the true rate, and the client must still find the full one.
    time += (number++ % 5 < 3 ? 2 : 1) * TicksPerSecond / Rate;
  }
  ASSERT_TRUE(WaitUntil([&] { return !client.Seen().formats.empty(); }));
  EXPECT_NEAR(client.Seen().formats[0].frameRate, Rate, 0.1);
}

TEST(CallLink, LetsItsPartsGoInAnyOrder) {
  std::array<int, 3> order = {0, 1, 2};
  do {
    Link link = call::MakeCallLink();
    const std::weak_ptr<call::CallLink> watched = link;
    auto server = std::make_unique<Server>(SenderOf(link));
    auto client = std::make_unique<Client>(ReceiverOf(link));
    auto call = std::make_unique<LoopedCall>(link);
    // From here only the parts hold the link. If two of them held each other, it would outlive
    // them and the last check would fail.
    link.reset();
    client->Start();
    ASSERT_EQ(server->Start(), 0u);
    server->FeedLive();
    ASSERT_TRUE(client->WaitForFrame(0));
    for (const int part : order) {
      if (part == 0) server.reset();
      if (part == 1) client.reset();
      if (part == 2) call.reset();
      std::this_thread::sleep_for(std::chrono::milliseconds(50));
    }
    // The array starts sorted, so the loop runs through all six orders and ends when the
    // permutation wraps around.
    EXPECT_TRUE(WaitUntil([&] { return watched.expired(); }));
  } while (std::ranges::next_permutation(order).found);
}

} // namespace
} // namespace orva::test::client
