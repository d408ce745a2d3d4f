#include "tests/broadcast/webrtc/host.h"
#include "tests/support/library_log.h"
#include "tests/support/process.h"

#include <regex>

namespace orva::test::webrtc {
namespace {

struct Holdings {
  size_t heap = HeapBytes(), threads = ThreadCount(), files = OpenFileCount();
};

bool StaysFlat(const Holdings& before, size_t moreBytes) {
  Holdings now;
  const bool isFlat = WaitUntil([&] {
    now = {};
    return now.threads <= before.threads && now.files <= before.files && now.heap < before.heap + moreBytes;
  });
  std::cout << "heap " << before.heap << " -> " << now.heap << ", threads " << before.threads << " -> " << now.threads
            << ", descriptors " << before.files << " -> " << now.files << "\n";
  return isFlat;
}

// This receiver only counts, so that the test itself does not grow.
class FrameCounter {
 public:
  explicit FrameCounter(void* chatter) {
    const auto count = [](void*, uint32_t, double, uint8_t*, uint32_t, void* user) {
      ++static_cast<FrameCounter*>(user)->frames;
      return 0u;
    };
    ORVA_CREATE_WEBRTC_RECEIVER(chatter, 0, &handle, ORVA_ENCODER_SOFTWARE, 0, 0, 0);
    ORVA_REGISTER_VIDEO_DECODER_BROADCAST_CLIENT_CALLBACK(handle, count, this);
    ORVA_START_BROADCAST_CLIENT(handle, 0, 0, 0);
  }
  ~FrameCounter() { ORVA_DESTROY_BROADCAST_CLIENT(handle); }
  bool Advances() const {
    return WaitUntil([&, goal = frames + 5] { return frames >= goal; });
  }

 private:
  void* handle = nullptr;
  std::atomic<int> frames = 0;
};

TEST_F(WebRtcCall, StaysFlatOverAHundredCalls) {
  Chatter ann(*room, "Ann"), bob(*room, "Bob");
  const Sender annSends(ann), bobSends(bob);
  const FrameCounter annSees(ann), bobSees(bob);
  const std::string path = ann.directory.Write("file", Noise(100'000));
  size_t call = 0;
  const auto makeCalls = [&](size_t more) {
    for (const size_t end = call + more; call < end;) {
      ++call;
      ASSERT_TRUE(call % 2 ? ann.Call(bob) : bob.Call(ann)) << call;
      ORVA_SEND_WEBRTC_DATA(bob, "hello");
      ORVA_SEND_WEBRTC_FILE(ann, path.c_str());
      ASSERT_TRUE(annSees.Advances() && bobSees.Advances()) << call;
      ASSERT_TRUE(ann.WaitFor("data 2 hello", call));
      ASSERT_TRUE(ann.WaitFor("file-sent 2 0", call));
      ASSERT_TRUE(call % 3 ? ann.HangUp(bob) : bob.HangUp(ann));
    }
  };
  testing::internal::CaptureStderr();
  makeCalls(10);
  // On a busy machine a few buffers grow late, but not in every hundred calls, as a leak does.
  bool isFlat = false;
  for (int attempt = 0; attempt < 3 && !isFlat && !HasFatalFailure(); ++attempt) {
    std::this_thread::sleep_for(1s); // the last call may still be ending
    const Holdings before;
    makeCalls(100);
    isFlat = StaysFlat(before, 600'000); // 200 KB on a quiet machine, with the events that the test has noted
  }
  EXPECT_TRUE(isFlat);
  // While GStreamer's rtpsession goes through its sources for the first report, it may let another one in. GLib then
  // says so, and the report lacks a source.
  const std::regex knownRace("\n.*GLib-CRITICAL.*g_hash_table_foreach: assertion 'version == .*\n");
  EXPECT_EQ(std::regex_replace(testing::internal::GetCapturedStderr(), knownRace, ""), "");
}

// There are more files than a connection has channel numbers.
TEST_F(WebRtcCall, StaysFlatOverAThousandFiles) {
  const LibraryLog log;
  Chatter ann(*room, "Ann"), bob(*room, "Bob");
  ASSERT_TRUE(ann.Call(bob));
  std::optional<Holdings> before;
  for (size_t file = 1; file <= 1200; ++file) {
    ORVA_SEND_WEBRTC_FILE(ann, ann.directory.Write(std::to_string(file), Noise(1000)).c_str());
    ASSERT_TRUE(ann.WaitFor("file-sent", file));
    ASSERT_EQ(ann.Of("file-sent").back(), "file-sent 2 0") << file << log.Text();
    if (file == 20) before.emplace();
  }
  EXPECT_TRUE(StaysFlat(*before, 3'000'000));
}

} // namespace
} // namespace orva::test::webrtc
