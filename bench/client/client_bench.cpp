// Measures the delay from the call that feeds a frame to an RTSP server until a receiver on loopback has decoded it.
// The client in low-latency mode and its rival, libavformat and libavcodec with their own low-delay options, watch at
// the same time.
#include "include/orva/broadcast_client.h"
#include "include/orva/broadcast_server.h"
#include "tests/support/patterns.h"
#include "tests/support/tcp_peer.h"

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
}

#include <algorithm>
#include <thread>

namespace {

using Clock = std::chrono::steady_clock;
// 60 frames of warm-up and 240 that count make 300, well within 16 bits.
constexpr int FrameRate = 30, WarmUpFrames = 2 * FrameRate, Frames = WarmUpFrames + 8 * FrameRate, NumberBits = 16;

struct Size {
  uint32_t width, height, bitRate;
};

// Each frame's number stands in its top rows, as blocks of luma.
void WriteNumber(uint8_t* luma, uint32_t width, int number) {
  // At a width of 640 a block is 40 pixels wide, and the number 5 lights blocks 0 and 2. Blocks
  // this large, in video white and black, stay readable after lossy coding.
  for (uint32_t y = 0; y < 16; ++y)
    for (uint32_t x = 0; x < width; ++x) luma[y * width + x] = number >> (x * NumberBits / width) & 1 ? 235 : 16;
}

// One receiver writes here while it runs. There is no lock, so the delays may be read only after
// that receiver has ended.
class Arrivals {
 public:
  explicit Arrivals(uint32_t width) : width(width) {}

  void Note(const uint8_t* luma, size_t stride) {
    // The clock is read first, so that reading the number doesn't add to the delay.
    const Clock::time_point now = Clock::now();
    int number = 0;
    // Each block is sampled at its centre in row 8: at a width of 640, x is 20 for bit 0 and 60
    // for bit 1.
    for (int bit = 0; bit < NumberBits; ++bit)
      number |= (luma[8 * stride + (2 * bit + 1) * width / NumberBits / 2] > 128) << bit;
    // The frames that Feed adds at the end have higher numbers and are ignored.
    if (number < Frames) times[number] = now;
  }

  // Returns milliseconds, sorted.
  std::vector<double> Delays(const std::vector<Clock::time_point>& fed) const {
    std::vector<double> delays;
    // A frame that never came still has the clock's zero time, which isn't later than its feeding,
    // so it is left out.
    for (int number = WarmUpFrames; number < Frames; ++number)
      if (times[number] > fed[number])
        delays.push_back(std::chrono::duration<double, std::milli>(times[number] - fed[number]).count());
    std::ranges::sort(delays);
    return delays;
  }

  const uint32_t width;

 private:
  // An int doesn't convert to a time point, so the braces give the number of elements, not a
  // single element.
  std::vector<Clock::time_point> times{Frames};
};

// Receives until the server ends the connection.
void ReceiveWithLibav(const std::string& url, Arrivals& arrivals) {
  AVDictionary* options = nullptr;
  av_dict_parse_string(&options, "rtsp_transport=tcp,fflags=nobuffer,max_delay=0", "=", ",", 0);
  AVFormatContext* input = nullptr;
  const int error = avformat_open_input(&input, url.c_str(), nullptr, &options);
  av_dict_free(&options);
  // A failed open frees the context itself. The report then says that no frame arrived.
  if (error < 0) return;
  AVCodecContext* decoder = avcodec_alloc_context3(avcodec_find_decoder(AV_CODEC_ID_H264));
  // The parameters come from the stream's description; no packets are read ahead to probe it,
  // which would cost time.
  avcodec_parameters_to_context(decoder, input->streams[0]->codecpar);
  decoder->flags |= AV_CODEC_FLAG_LOW_DELAY;
  // Zero lets libavcodec choose the number. The low-delay flag rules out threading by frame, which
  // would hold frames back.
  decoder->thread_count = 0;
  avcodec_open2(decoder, nullptr, nullptr);
  AVPacket* packet = av_packet_alloc();
  AVFrame* frame = av_frame_alloc();
  // A packet may give no frame or several, so the decoder is drained after each one. Its rows can
  // be padded, hence the stride.
  for (; av_read_frame(input, packet) >= 0; av_packet_unref(packet))
    for (avcodec_send_packet(decoder, packet); avcodec_receive_frame(decoder, frame) >= 0;)
      arrivals.Note(frame->data[0], size_t(frame->linesize[0]));
  av_frame_free(&frame);
  av_packet_free(&packet);
  avcodec_free_context(&decoder);
  avformat_close_input(&input);
}

// The caller has to destroy the client, and the arrivals must live until then, as the callback
// writes to them.
void* ReceiveWithOrva(const std::string& url, Arrivals& arrivals) {
  const auto onFrame = [](void*, uint32_t, double, uint8_t* buffer, uint32_t, void* user) {
    Arrivals& noted = *static_cast<Arrivals*>(user);
    // The rows are taken as packed, so the width is the stride. A call without a picture is
    // skipped.
    if (buffer) noted.Note(buffer, noted.width);
    return 0u;
  };
  constexpr uint32_t LowLatency = 1;
  void* client = nullptr;
  ORVA_CREATE_BROADCAST_CLIENT(0, url.c_str(), &client, ORVA_ENCODER_SOFTWARE, 0, 0, 0);
  // The callback is registered before the start, so that no frame comes too early for it.
  ORVA_REGISTER_VIDEO_DECODER_BROADCAST_CLIENT_CALLBACK(client, onFrame, &arrivals);
  ORVA_START_BROADCAST_CLIENT_EX(client, ORVA_RTSP_TCP, 0, 0, 0, LowLatency, 0, 0, nullptr);
  return client;
}

void* Serve(uint16_t port, const Size& size) {
  constexpr uint32_t LowLatency = 1, ConstantRate = 1, Quality = 8000;
  constexpr uint32_t Flags = ORVA_BROADCAST_FLAG_NETWORK | ORVA_BROADCAST_FLAG_ENCODE | ORVA_BROADCAST_FLAG_VIDEO_ONLY;
  void* server = nullptr;
  ORVA_CREATE_BROADCAST_RTSP_SERVER(0, 1, &server, "", "", port, 0, LowLatency, "", "127.0.0.1");
  ORVA_SET_VIDEO_BROADCAST_SERVER_PROPERTY(server, 0, ORVA_ENCODER_SOFTWARE, ORVA_VIDEO_H264, ORVA_COLOR_YV12,
                                           size.width, size.height, FrameRate, ConstantRate, Quality, size.bitRate,
                                           FrameRate, 0, 0, 0, 0, 0, Flags);
  ORVA_START_BROADCAST_SERVER(server, nullptr);
  return server;
}

// Feeds a pattern that scrolls down. Returns when each frame was fed.
std::vector<Clock::time_point> Feed(void* server, const Size& size) {
  // The chroma stays at 128, which is grey, because only luma is copied later. The pattern is
  // twice the frame's height, so a window that starts at any row of the upper half fits.
  std::vector<uint8_t> frame(size.width * size.height * 3 / 2, 128), pattern(size.width * size.height * 2);
  for (size_t at = 0; at < pattern.size(); ++at) pattern[at] = uint8_t(at % size.width / 3 ^ at / size.width / 2);
  std::vector<Clock::time_point> fed;
  const Clock::time_point start = Clock::now();
  // Half a second of extra frames follows, so that the last ones that count can still get through
  // before everything is destroyed.
  for (int number = 0; number < Frames + FrameRate / 2; ++number) {
    // The window moves by two rows a frame and wraps at the height: at 360 rows, frame 200 starts
    // at row 40.
    std::copy_n(&pattern[number * 2 % size.height * size.width], size.width * size.height, frame.begin());
    WriteNumber(frame.data(), size.width, number);
    std::this_thread::sleep_until(start + std::chrono::microseconds(1'000'000ll * number / FrameRate));
    // The time is taken after the wait and before the call, so encoding is part of the delay and
    // waiting isn't.
    fed.push_back(Clock::now());
    ORVA_SET_VIDEO_BROADCAST_SERVER_UNCOMPRESSION_BUFFER(server, 0, ORVA_COLOR_YV12, int(size.width), int(size.height),
                                                         frame.data(), uint32_t(frame.size()), 0);
  }
  return fed;
}

double Report(const char* name, const std::vector<double>& delays) {
  if (delays.empty()) {
    std::printf("  %-6s no frame arrived\n", name);
    // With NAN the ratio prints as nan, and the other receiver's figures still appear.
    return NAN;
  }
  const double median = delays[delays.size() / 2];
  std::printf("  %-6s median %5.1f ms = %.2f frame periods, 95 %% within %5.1f ms, %zu of %d frames\n", name, median,
              median * FrameRate / 1000, delays[delays.size() * 95 / 100], delays.size(), Frames - WarmUpFrames);
  return median;
}

void Measure(const Size& size) {
  const uint16_t port = orva::test::FreePort();
  const std::string url = "rtsp://127.0.0.1:" + std::to_string(port) + "/0";
  Arrivals ours(size.width), theirs(size.width);
  void* const server = Serve(port, size);
  void* const client = ReceiveWithOrva(url, ours);
  // Both receivers are started before the first frame is fed, and the warm-up covers the time they
  // need to connect.
  std::thread rival(ReceiveWithLibav, url, std::ref(theirs));
  const std::vector<Clock::time_point> fed = Feed(server, size);
  // The order matters: the client goes first, so that its arrivals are at rest. Destroying the
  // server then ends the rival's connection and with it its read loop; a join before that would
  // wait without end.
  ORVA_DESTROY_BROADCAST_CLIENT(client);
  ORVA_DESTROY_BROADCAST_SERVER(server);
  rival.join();
  std::printf("%u x %u at %d frames a second, from the feeding call to the decoded frame (goal: under 2 periods)\n",
              size.width, size.height, FrameRate);
  const double own = Report("Orva", ours.Delays(fed)), other = Report("libav", theirs.Delays(fed));
  std::printf("  ratio  %.2f\n", own / other);
}

} // namespace

int main() {
  av_log_set_level(AV_LOG_QUIET);
  // The sizes are measured one after the other, each with a server and receivers of its own.
  for (const Size& size : {Size{640, 360, 1'000'000}, Size{1920, 1080, 6'000'000}}) Measure(size);
}
