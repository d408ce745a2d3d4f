// Once a server runs, the way from the feeding call to a viewer's socket allocates nothing.
#include "tests/broadcast/server/host.h"
#include "tests/support/allocation_count.h"

namespace orva::test {
namespace {

uint32_t Rtmp(Server& s) { return ORVA_CREATE_BROADCAST_RTMP_SERVER(1, 1, &s.handle, "", "", s.port, 0, "", ""); }
uint32_t TsOverHttp(Server& s) {
  return ORVA_CREATE_BROADCAST_TS_OVER_HTTP_SERVER(1, &s.handle, s.port, "", 0, "", "", 0, 0, 0, 4096, 0, 256, 257, 0,
                                                   0, 0);
}
uint32_t RawUdp(Server& s) { return ORVA_CREATE_BROADCAST_RTSP_RAW_UDP_SERVER(1, 1, &s.handle, "", "", s.port); }

TEST(BroadcastAllocation, NoneOnceTheBuffersHaveGrown) {
  const struct {
    Server::Create create;
    const char* input;
    uint32_t audio;
  } cases[] = {{Server::Rtsp, "-rtsp_transport tcp -i rtsp://127.0.0.1:PORT/0", ORVA_AUDIO_AAC},
               {Server::Rtsp, "-rtsp_transport udp -i rtsp://127.0.0.1:PORT/0", ORVA_AUDIO_PCM},
               {RawUdp, "-i rtsp://127.0.0.1:PORT/0", ORVA_AUDIO_AAC},
               {Rtmp, "-i rtmp://127.0.0.1:PORT/live/0", ORVA_AUDIO_AAC},
               {TsOverHttp, "-i http://127.0.0.1:PORT", ORVA_AUDIO_AAC}};
  const auto frame = NumberedFrame(Yv12, Width, Height, 1);
  const auto audio = Tone(1000, SampleRate, 2, 0, SampleRate / Rate);
  for (const auto& [create, input, audioFormat] : cases) {
    Server server(create, {.audio = audioFormat});
    ASSERT_EQ(server.Start(), 0u);
    // ffmpeg is a process of its own, so what it allocates is not counted.
    const ChildProcess viewer(server.Expand(std::string("ffmpeg -nostdin -v error ") + input + " -c copy -f null -"));
    int number = 0;
    // This feeds Rate frames, one second of stream time, with pauses of 2 ms and returns by how
    // much the counter rose meanwhile. number is captured by reference, so the times go on rising
    // from one call to the next.
    const auto countOverASecond = [&] {
      const size_t before = allocations;
      for (const int end = number + int(Rate); number < end; ++number) {
        const double time = Server::TimeOf(number);
        ORVA_SET_VIDEO_BROADCAST_SERVER_UNCOMPRESSION_BUFFER(server, 0, Yv12, Width, Height, frame.data(),
                                                             uint32_t(frame.size()), time);
        // The size is in bytes, two for each 16-bit sample.
        ORVA_SET_AUDIO_BROADCAST_SERVER_UNCOMPRESSION_BUFFER(server, 0, reinterpret_cast<const uint8_t*>(audio.data()),
                                                             uint32_t(audio.size() * 2), time);
        std::this_thread::sleep_for(std::chrono::milliseconds(2));
      }
      return allocations - before;
    };
    // A bit rate above 0 shows that data is on its way to the viewer. Before that, a count of zero
    // would say nothing about the path to its socket.
    ASSERT_TRUE(WaitUntil([&] {
      uint32_t isDelivering, bitRate = 0, dropped;
      countOverASecond();
      ORVA_GET_VIDEO_BROADCAST_SERVER_NETWORK_QOS_STATUS(server, 0, &isDelivering, &bitRate, &dropped);
      return bitRate > 0;
    })) << input;
    // A sender report, or a viewer that has fallen further behind than ever before, does allocate.
    size_t least = SIZE_MAX;
    // Allocations for the reasons above come now and then, so one second without any, out of at
    // most 50, is proof enough that the regular path needs none.
    for (int second = 0; second < 50 && least > 0; ++second) least = std::min(least, countOverASecond());
    EXPECT_EQ(least, 0u) << input;
  }
}

} // namespace
} // namespace orva::test
