// This tests the link by itself, and GStreamer as a guest.
#include "engine/api/color_space.h"
#include "engine/network/call/tracks.h"
#include "tests/support/process.h"
#include "tests/support/wait.h"

#include <atomic>
#include <clocale>
#include <cmath>
#include <csignal>

#include <gtest/gtest.h>

namespace orva::call {
namespace {

using namespace std::chrono_literals;
using Result = CallInbox::Result;

const std::vector<SessionFormat> oneSession = {{VideoFormat{color::H264}, AudioFormat{}}};

TEST(CallLink, ThinsOutRequestsForKeyFramesButForgetsNone) {
  struct Idle : CallOutlet {
    void OnSessions(const std::vector<SessionFormat>&) override {}
    void OnPacket(const MediaPacket&) override {}
  } outlet;
  const auto link = MakeCallLink();
  ASSERT_TRUE(link->StartSending(oneSession));
  link->Connect(&outlet);
  EXPECT_EQ(link->Send({.isVideo = true, .data = {}}), CallLink::Outcome::Dropped);
  const auto start = std::chrono::steady_clock::now();
  int granted = 0;
  for (int request = 0; request < 1000; ++request) {
    // Taking comes before requesting, so the last request of the loop is still open afterwards and
    // has to be granted later.
    granted += link->TakeKeyFrameRequest(0);
    link->RequestKeyFrame(0);
  }
  EXPECT_GE(granted, 1);
  // The division drops the remainder: if the loop took 600 ms, at most 1 + 2 = 3 requests may have
  // been granted.
  EXPECT_LE(granted, 1 + (std::chrono::steady_clock::now() - start) / 250ms);
  EXPECT_TRUE(test::WaitUntil([&] { return link->TakeKeyFrameRequest(0); }));
  link->Connect(nullptr);
}

TEST(CallLink, BoundsWhatWaitsForAStuckReceiver) {
  const auto link = MakeCallLink();
  const auto inbox = link->OpenInbox();
  int requests = 0;
  link->SetKeyFrameNeeded([&](uint32_t) { ++requests; });
  link->SetIncomingSessions(oneSession);
  const std::vector<uint8_t> megabyte(1 << 20);
  // Nothing is taken during these 100 frames of 1 MiB. Afterwards the backlog is gone, the key
  // frame included, and it has led to one request for a key frame, not to one for each lost frame.
  for (int64_t frame = 0; frame < 100; ++frame) link->Deliver({0, /*isVideo=*/true, frame == 0, frame, megabyte});
  link->Deliver({.session = 7, .data = megabyte}); // belongs to no track
  CallInbox::Arrival arrival;
  EXPECT_EQ(inbox->Take(0ms, &arrival), Result::NothingYet);
  EXPECT_EQ(requests, 1);

  link->Deliver({0, /*isVideo=*/true, /*isKeyFrame=*/true, 100, megabyte});
  // The call ends and the next one begins while packet 100 still waits. The receiver must get that
  // packet, and then CallEnded before anything of the new call.
  link->SetIncomingSessions({});
  link->SetIncomingSessions(oneSession);
  link->Deliver({.time = 200, .data = megabyte}); // belongs to the next call
  ASSERT_EQ(inbox->Take(0ms, &arrival), Result::Taken);
  EXPECT_EQ(arrival.packet.time, 100);
  EXPECT_EQ(inbox->Take(0ms, &arrival), Result::CallEnded);
}

// A link that is looped to itself would not notice a wrong order.
TEST(OutgoingTrack, SendsSamplesInTheOrderOfRfc3551) {
  ASSERT_TRUE(StartGStreamer());
  // The samples begin with the bytes 12 34. PCM goes out with these two swapped, as 34 12; G726
  // with the halves of each byte swapped, as 21 43; and G722 unchanged.
  for (const auto& [code, expected] : {std::pair(audio::Pcm, 0x3412), {audio::G726, 0x2143}, {audio::G722, 0x1234}}) {
    std::atomic<int> sent = 0;
    Pipeline pipeline;
    const Ref<GstPad> wire(gst_element_get_static_pad(pipeline.Add("fakesink"), "sink"));
    AddProbe(wire.get(), GST_PAD_PROBE_TYPE_BUFFER, [&](GstPad*, GstPadProbeInfo* info) {
      constexpr size_t RtpHeaderBytes = 12;
      uint8_t first[2] = {};
      gst_buffer_extract(GST_PAD_PROBE_INFO_BUFFER(info), RtpHeaderBytes, first, sizeof first);
      sent = first[0] << 8 | first[1];
      return GST_PAD_PROBE_OK;
    });
    const auto track =
        OutgoingTrack::Make(pipeline, MakeCallLink(), {0, FindRtpAudioCodec(code), {1, 16, 8000}, 96, 1}, wire.get());
    ASSERT_TRUE(track && pipeline.Play());
    const uint8_t samples[80] = {0x12, 0x34};
    track->Push({.data = samples});
    EXPECT_TRUE(test::WaitUntil([&] { return sent != 0; }));
    EXPECT_EQ(sent, expected) << code;
  }
}

// The test writes H.264 in RTP packets itself.
class ScriptedVideo : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_TRUE(StartGStreamer());
    link->SetIncomingSessions({{.video = VideoFormat{.fourCc = color::H264}, .audio = {}}});
    const RtpCodec& codec = *FindRtpCodec("H264");
    GstElement* const wire = pipeline.emplace().Add("identity");
    entry.reset(gst_element_get_static_pad(wire, "sink"));
    ASSERT_TRUE(pipeline->Play());
    track = IncomingTrack::Make(*pipeline, link, 0, codec, Ref<GstPad>(gst_element_get_static_pad(wire, "src")).get());
    GstSegment segment;
    gst_segment_init(&segment, GST_FORMAT_TIME);
    for (GstEvent* event : {gst_event_new_stream_start("peer"), gst_event_new_caps(MakeRtpCaps(codec, 96).get()),
                            gst_event_new_segment(&segment)})
      ASSERT_TRUE(gst_pad_send_event(entry.get(), event));
  }

  // Pushes one RTP packet into the pipeline on the calling thread. Packets with the same seconds
  // have the same RTP time and so belong to one frame; isLast sets the marker bit, which makes the
  // second byte E0 and not 60. For 2 seconds the RTP time is 180000, sent as 00 02 BF 20. A test
  // loses a packet by advancing number between two calls.
  bool Send(const std::string& payload, uint8_t seconds, bool isLast = false) {
    ++number;
    const uint32_t rtpTime = seconds * 90000u;
    std::string packet = {'\x80',
                          char(isLast << 7 | 96),
                          char(number >> 8),
                          char(number),
                          char(rtpTime >> 24),
                          char(rtpTime >> 16),
                          char(rtpTime >> 8),
                          char(rtpTime),
                          0,
                          0,
                          0,
                          1};
    packet += payload;
    GstBuffer* const buffer = gst_buffer_new_memdup(packet.data(), packet.size());
    GST_BUFFER_PTS(buffer) = seconds * GST_SECOND + estimateError;
    estimateError = 3 * GST_MSECOND - estimateError; // a packet that was sent again gets a slightly other time
    return gst_pad_chain(entry.get(), buffer) == GST_FLOW_OK;
  }

  // The low five bits of the first byte are the H.264 unit type: 67 gives 7, 68 gives 8 and 65
  // gives 5. The start code is a list, since a string made from a literal would end at the first
  // zero.
  const std::string sps = "\x67\x42\xE0\x1F\xFF", pps = "\x68\xCE\xFF", keySlice = "\x65\x88\xFF",
                    startCode = {0, 0, 0, 1};
  const std::shared_ptr<CallLink> link = MakeCallLink();
  const std::unique_ptr<CallInbox> inbox = link->OpenInbox();
  std::optional<Pipeline> pipeline;
  Ref<GstPad> entry;
  std::unique_ptr<IncomingTrack> track;
  uint16_t number = 0;
  GstClockTime estimateError = 0;
};

// Frame 2 has no end and frame 3 lacks its SPS, so frame 4 has nothing to build on. Frame 5 is
// whole, but has to get its parameter sets from earlier frames.
TEST_F(ScriptedVideo, OnlyAWholeKeyFrameEndsTheFreeze) {
  const std::string slice = "\x41\x9A\xFF";
  ASSERT_TRUE(Send(sps, 1) && Send(pps, 1) && Send(keySlice, 1, /*isLast=*/true) && Send(slice, 2));
  number += 2; // skips the end of this frame, and the SPS of the next
  ASSERT_TRUE(Send(pps, 3) && Send(keySlice, 3, /*isLast=*/true) && Send(slice, 4, /*isLast=*/true));
  ASSERT_TRUE(Send(keySlice, 5, /*isLast=*/true));

  std::vector<double> times;
  CallInbox::Arrival arrival;
  // The rounding removes the few milliseconds that Send adds. After the loop, arrival still holds
  // the last frame taken, in which the check below looks for the SPS.
  while (times.size() < 2 && inbox->Take(10s, &arrival) == CallInbox::Result::Taken)
    times.push_back(std::round(TicksToSeconds(arrival.packet.time)));
  ASSERT_EQ(times, std::vector<double>({1, 5}));
  EXPECT_NE(std::string(arrival.packet.data.begin(), arrival.packet.data.end()).find(sps), std::string::npos);
}

// GStreamer's senders do this when they are told to repeat their parameter sets. Not every peer marks a frame's end.
TEST_F(ScriptedVideo, ParameterSetsBeforeEachSliceDoNotCutTheFrame) {
  const std::string secondSlice = "\x65\x42\xFF", laterSlice = "\x41\x9A\xFF";
  // No packet of second 1 has the marker, so only the new RTP time of laterSlice shows that the
  // first frame is over. The repeated sets must appear in it just once.
  for (const std::string& unit : {sps, pps, keySlice, sps, pps}) ASSERT_TRUE(Send(unit, 1));
  ASSERT_TRUE(Send(secondSlice, 1) && Send(laterSlice, 2, /*isLast=*/true));
  CallInbox::Arrival arrival;
  std::vector<std::string> frames;
  while (frames.size() < 2 && inbox->Take(10s, &arrival) == CallInbox::Result::Taken) {
    EXPECT_EQ(arrival.packet.isKeyFrame, frames.empty());
    frames.emplace_back(arrival.packet.data.begin(), arrival.packet.data.end());
  }
  EXPECT_EQ(frames, (std::vector{startCode + sps + startCode + pps + startCode + keySlice + startCode + secondSlice,
                                 startCode + laterSlice}));
}

TEST_F(ScriptedVideo, AFrameThatNeverEndsIsDropped) {
  const size_t before = test::HeapBytes();
  const std::string filling(50'000, 'x');
  // 7C marks a fragment of a larger unit. 85 begins a key slice and 05 continues it, and neither
  // has the bit that ends the unit.
  const std::string firstFragment = "\x7C\x85" + filling, fragment = "\x7C\x05" + filling, slice = "\x41\x01" + filling;
  ASSERT_TRUE(Send(firstFragment, 0));
  for (const std::string& piece : {fragment, slice}) {
    // Each round sends 75 MB within the same second and without a marker. First a single unit goes
    // on without end, then a single frame; the heap must stay within 25 MB of where it began.
    for (int count = 0; count < 1500; ++count) ASSERT_TRUE(Send(piece, 0));
    EXPECT_LT(test::HeapBytes(), before + 25'000'000);
  }

  ASSERT_TRUE(Send(sps, 1) && Send(pps, 1) && Send(keySlice, 1, /*isLast=*/true));
  CallInbox::Arrival arrival;
  ASSERT_EQ(inbox->Take(10s, &arrival), CallInbox::Result::Taken);
  EXPECT_TRUE(arrival.packet.isKeyFrame);
}

// Some phones send their parameter sets in the description alone, and GStreamer passes these on with the first frame.
TEST_F(ScriptedVideo, BeginsThoughTheFrameWithTheOnlyParameterSetsIsDamaged) {
  const CapsRef caps = MakeRtpCaps(*FindRtpCodec("H264"), 96);
  gst_caps_set_simple(caps.get(), "sprop-parameter-sets", G_TYPE_STRING, "Z0LgH/8=,aM7/", nullptr);
  ASSERT_TRUE(gst_pad_send_event(entry.get(), gst_event_new_caps(caps.get())));
  // The frame of second 1 loses a packet between its two slices. No packet carries parameter sets,
  // so those found in the frame below can come only from the caps.
  ASSERT_TRUE(Send(keySlice, 1));
  ++number;
  ASSERT_TRUE(Send(keySlice, 1, /*isLast=*/true) && Send(keySlice, 2, /*isLast=*/true));
  CallInbox::Arrival arrival;
  ASSERT_EQ(inbox->Take(10s, &arrival), CallInbox::Result::Taken);
  EXPECT_NE(std::string(arrival.packet.data.begin(), arrival.packet.data.end()).find(sps + startCode + pps),
            std::string::npos);
}

TEST_F(ScriptedVideo, ALostParameterSetLeavesTheOneFromBefore) {
  // Second 2 loses its PPS. The test leaves open whether that frame or the next one is taken
  // second; either must have both sets.
  ASSERT_TRUE(Send(sps, 1) && Send(pps, 1) && Send(keySlice, 1, /*isLast=*/true) && Send(sps, 2));
  ++number;
  ASSERT_TRUE(Send(keySlice, 2, /*isLast=*/true) && Send(keySlice, 3, /*isLast=*/true));
  CallInbox::Arrival arrival;
  for (int frame = 0; frame < 2; ++frame) {
    ASSERT_EQ(inbox->Take(10s, &arrival), CallInbox::Result::Taken);
    EXPECT_NE(std::string(arrival.packet.data.begin(), arrival.packet.data.end()).find(sps + startCode + pps),
              std::string::npos);
  }
}

// This runs in a process of its own, where nothing of GLib has run before.
[[noreturn]] void StartAsGuest(bool hasHostStarted) {
  if (hasHostStarted) gst_init(nullptr, nullptr);
  const auto handlers = [] {
    std::vector<void (*)(int)> all;
    for (int number = 1; number < SIGRTMIN; ++number)
      if (struct sigaction action; !sigaction(number, nullptr, &action)) all.push_back(action.sa_handler);
    return all;
  };
  // The process itself still has the C locale. If anything adopted the locale of the environment,
  // the check at the end would find another name.
  setenv("LC_ALL", "C.UTF-8", /*overwrite=*/1);
  const auto before = handlers();
  bool isWell = StartGStreamer({"rtpbin"}) && !StartGStreamer({"no-such-element"});
  {
    Pipeline pipeline;
    GstElement* socket = pipeline.Add("udpsrc");
    g_object_set(socket, "address", "127.0.0.1", "port", 0, nullptr);
    isWell &= gst_element_link(socket, pipeline.Add("fakesink")) && pipeline.Play() && !pipeline.Add("no-such-element");
    // When the host has not started GStreamer itself, this warning must not reach stderr, which
    // the death test requires to be empty.
    if (!hasHostStarted) g_log("GStreamer", G_LOG_LEVEL_WARNING, "as from an element");
  }
  isWell &= handlers() == before && std::string(std::setlocale(LC_ALL, nullptr)) == "C";
  // Leaves without running exit handlers or static destructors. Anything pending in GLib's default
  // main context counts as a failure, since it would be left to the host.
  std::_Exit(isWell && !g_main_context_pending(nullptr) ? 0 : 1);
}

TEST(GStreamer, LeavesTheHostsProcessAsItWas) {
  // This style runs the test binary anew for each death test, so the child doesn't inherit the
  // GLib state of earlier tests.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  for (const bool hasHostStarted : {false, true})
    EXPECT_EXIT(StartAsGuest(hasHostStarted), testing::ExitedWithCode(0), testing::Eq(""));
}

} // namespace
} // namespace orva::call
