/*
 * This is what a child process runs: it cuts a clip into frames and feeds them at their frame rate
 * to the server under test. StartOrva and StartGStreamer each start a server and return a function
 * that takes one frame, so the loop in Serve is the same for both. Serve puts a fresh stamp into
 * each frame, from which the viewers compute their delay. Servers are never taken down, since the
 * loop ends with the process.
 */
#include "bench/broadcast/servers.h"

#include "bench/broadcast/audience.h"
#include "include/orva/broadcast_server.h"
#include "tests/support/temporary_directory.h"

#include <functional>

#include <gst/app/gstappsrc.h>
#include <gst/rtsp-server/rtsp-server.h>

namespace orva::bench {
namespace {

using namespace std::literals;
using Feed = std::function<void(const std::string& frame, bool isKeyFrame, double time)>;

// Start codes with the headers of an access unit delimiter and of a sequence parameter set.
const std::string Delimiter = "\0\0\0\1\x09"s, SequenceSet = "\0\0\0\1\x67"s;

std::vector<std::string> ReadFrames(const std::string& clip) {
  const std::vector<uint8_t> bytes = test::ReadFile(clip);
  const std::string all(bytes.begin(), bytes.end());
  std::vector<std::string> frames;
  // Each frame runs from one delimiter to the next. For the last one next is npos, so the count
  // goes past the end and substr cuts it there; then the loop ends.
  for (size_t at = all.find(Delimiter), next; at != all.npos; at = next)
    frames.push_back(all.substr(at, (next = all.find(Delimiter, at + 1)) - at));
  return frames;
}

Feed StartOrva(const std::string& kind, uint16_t port) {
  void* server = nullptr;
  const std::string url = "rtmp://127.0.0.1:" + std::to_string(port) + "/live/0";
  if (kind == "rtsp") Check(ORVA_CREATE_BROADCAST_RTSP_SERVER(0, 1, &server, "", "", port, 0, 0, "", "127.0.0.1"));
  if (kind == "rtmp") Check(ORVA_CREATE_BROADCAST_RTMP_SERVER(0, 1, &server, "", "", port, 0, "", ""));
  if (kind == "publish") Check(ORVA_CREATE_BROADCAST_RTMP_WEB_PORTAL_SERVER(0, url.c_str(), &server, "", "", 0));
  // Without the encode flag the server gets the clip's frames as they are.
  StartVideo(server, 0, 0);
  return [server](const std::string& frame, bool isKeyFrame, double time) {
    ORVA_SET_VIDEO_BROADCAST_SERVER_COMPRESSION_BUFFER(server, 0, reinterpret_cast<const uint8_t*>(frame.data()),
                                                       uint32_t(frame.size()), isKeyFrame, time);
  };
}

// All clients share one pipeline.
Feed StartGStreamer(uint16_t port) {
  // The main loop's thread sets this and the feeding thread reads it. It is static because the
  // callbacks capture nothing.
  static std::atomic<GstElement*> input = nullptr;
  gst_init(nullptr, nullptr);
  GstRTSPServer* server = gst_rtsp_server_new();
  gst_rtsp_server_set_address(server, "127.0.0.1");
  gst_rtsp_server_set_service(server, std::to_string(port).c_str());
  gst_rtsp_server_set_backlog(server, 256);
  GstRTSPMediaFactory* factory = gst_rtsp_media_factory_new();
  gst_rtsp_media_factory_set_launch(
      factory,
      "( appsrc name=in is-live=true format=time do-timestamp=true "
      "caps=video/x-h264,stream-format=byte-stream,alignment=au ! rtph264pay name=pay0 mtu=1400 )");
  gst_rtsp_media_factory_set_shared(factory, true);
  const auto onMedia = +[](GstRTSPMediaFactory*, GstRTSPMedia* media, void*) {
    input = gst_bin_get_by_name(GST_BIN(gst_rtsp_media_get_element(media)), "in");
  };
  g_signal_connect(factory, "media-configure", G_CALLBACK(onMedia), nullptr);
  gst_rtsp_mount_points_add_factory(gst_rtsp_server_get_mount_points(server), "/0", factory);
  gst_rtsp_server_attach(server, nullptr);
  // The main loop needs its own thread, as the caller goes on to feed frames.
  std::thread(g_main_loop_run, g_main_loop_new(nullptr, false)).detach();
  return [](const std::string& frame, bool, double) {
    // The source exists once a client has asked for the stream; frames before that are dropped.
    // The buffer is a copy because the frame changes with the next call, and the push takes
    // ownership of it.
    if (GstElement* source = input)
      gst_app_src_push_buffer(GST_APP_SRC(source), gst_buffer_new_memdup(frame.data(), frame.size()));
  };
}

} // namespace

void StartVideo(void* server, uint32_t bitRate, uint32_t flags) {
  constexpr uint32_t ConstantRate = 1;
  Check(ORVA_SET_VIDEO_BROADCAST_SERVER_PROPERTY(
      server, 0, ORVA_ENCODER_SOFTWARE, ORVA_VIDEO_H264, ORVA_COLOR_YV12, Width, Height, FrameRate, ConstantRate, 0,
      bitRate, FrameRate, 0, 0, 0, 0, 0, flags | ORVA_BROADCAST_FLAG_NETWORK | ORVA_BROADCAST_FLAG_VIDEO_ONLY));
  Check(ORVA_START_BROADCAST_SERVER(server, nullptr));
}

void Serve(const std::string& kind, uint16_t port, const std::string& clip) {
  const std::vector<std::string> frames = ReadFrames(clip);
  const Feed feed = kind == "gst-rtsp" ? StartGStreamer(port) : StartOrva(kind, port);
  const auto begun = std::chrono::steady_clock::now();
  for (uint32_t number = 0;; ++number) {
    // Times are counted from the start, so delays don't add up: frame 45 is due at 1.5 seconds.
    std::this_thread::sleep_until(begun + number * 1'000'000us / FrameRate);
    std::string frame = frames.at(number % frames.size());
    // The delimiter has one byte after its header, so the next unit starts at offset 6. The test
    // comes before the insertion, which puts the stamp at that very place.
    const bool isKeyFrame = frame.compare(Delimiter.size() + 1, SequenceSet.size(), SequenceSet) == 0;
    feed(frame.insert(Delimiter.size() + 1, MakeStamp(number)), isKeyFrame, 1 + double(number) / FrameRate);
  }
}

} // namespace orva::bench
