/*
 * Plays a USB webcam, with a microphone if a rate is given, to the kernel's virtual USB host
 * through a socket. The constructor builds the descriptors, paints the frames, starts the thread
 * that serves one end of a socket pair and then hands the other end to the driver. That thread
 * answers requests for settings at once, but queues those for pictures and sound until their time
 * has come. What the driver negotiates decides the layout and pace of the frames. Picture and
 * sound read the same clock, so the white frames, which the H.264 stream lacks, fall together with
 * the tone.
 */
#include "tests/device/kernel/usb_webcam.h"

#include "engine/api/color_space.h"
#include "tests/support/patterns.h"

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavutil/imgutils.h>
#include <libavutil/opt.h>
}

#include <arpa/inet.h>
#include <cerrno>
#include <chrono>
#include <cmath>
#include <cstring>
#include <fstream>
#include <initializer_list>
#include <numbers>
#include <poll.h>
#include <pthread.h>
#include <sched.h>
#include <stdexcept>
#include <sys/socket.h>
#include <unistd.h>

namespace orva::test {
namespace {

using Bytes = std::vector<uint8_t>;

constexpr uint32_t Submit = 1, Unlink = 2, Submitted = 3, Unlinked = 4; // commands of USB over IP
constexpr uint32_t VideoEndpoint = 1, SoundEndpoint = 2;
constexpr size_t HeaderBytes = 2; // before each piece of a frame
constexpr double FlashSeconds = 0.1;

double Now() { return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count(); }
// Holds for the first tenth of each second: 7.05 is in a flash and 7.25 isn't.
bool IsFlash(double time) { return time - std::floor(time) < FlashSeconds; }

// ---- Descriptors

struct Number { // little-endian
  uint32_t value;
  int bytes;
};
Number Word(uint32_t value) { return {value, 2}; }
Number Long(uint32_t value) { return {value, 4}; }
Number Byte(uint32_t value) { return {value, 1}; }

// Writes the low byte first and drops what doesn't fit: Word(0x201) gives 01 02, and a negative
// sample cast to unsigned keeps its low two bytes.
void Append(Bytes& to, std::initializer_list<Number> numbers) {
  for (const Number& number : numbers)
    for (int i = 0; i < number.bytes; ++i) to.push_back(uint8_t(number.value >> 8 * i));
}
// The first byte of a descriptor is its length.
void Describe(Bytes& to, std::initializer_list<Number> numbers) {
  // The vector may already hold other descriptors, so the length is counted from here. It has one
  // byte, which limits a descriptor to 255 bytes.
  const size_t start = to.size();
  to.push_back(0);
  Append(to, numbers);
  to[start] = uint8_t(to.size() - start);
}

struct Mode {
  uint32_t layout, index, width, height;
};
constexpr uint32_t Jpeg = 1, Yuy2 = 2;
constexpr Mode modes[] = {{Jpeg, 1, 640, 480}, {Yuy2, 1, 320, 240}};
constexpr uint32_t Interval30 = 333333, Interval15 = 666666, Interval10 = 1000000; // in units of 100 ns
// 320 x 240 pixels of YUY2 take 153600 bytes. For the JPEG mode this is just the largest size that
// is announced.
constexpr uint32_t FrameBytesOf(const Mode& mode) { return mode.width * mode.height * 2; }

void DescribeFrame(Bytes& to, const Mode& mode) {
  constexpr uint32_t JpegFrame = 7, RawFrame = 5, Class = 0x24;
  const uint32_t bits = FrameBytesOf(mode) * 8;
  Describe(to, {Byte(Class), Byte(mode.layout == Jpeg ? JpegFrame : RawFrame), Byte(mode.index), Byte(0),
                Word(mode.width), Word(mode.height), Long(bits * 10), Long(bits * 30), Long(FrameBytesOf(mode)),
                Long(Interval30), Byte(3), Long(Interval30), Long(Interval15), Long(Interval10)});
}

// It takes the place of the JPEG mode.
void DescribeH264(Bytes& to) {
  constexpr uint32_t Class = 0x24, FrameBasedFormat = 16, FrameBasedFrame = 17;
  const Mode& mode = modes[0];
  // Keeps the format and frame numbers of modes[0], so Negotiate needs no case of its own for
  // H.264.
  Describe(to, {Byte(Class), Byte(FrameBasedFormat), Byte(mode.layout), Byte(1), Long(FourCc("H264")), Long(0x00100000),
                Long(0xAA000080), Long(0x719B3800), Byte(16), Byte(1), Long(0), Byte(1)});
  Describe(to, {Byte(Class), Byte(FrameBasedFrame), Byte(mode.index), Byte(0), Word(mode.width), Word(mode.height),
                Long(1000000), Long(8000000), Long(Interval30), Byte(1), Long(0), Long(Interval30)});
}

void DescribeVideo(Bytes& to, bool isH264) {
  constexpr uint32_t Interface = 4, Endpoint = 5, Association = 11, Video = 14, Class = 0x24, Camera = 0x201;
  // The header announces the sum, 51, before the descriptors it covers are written, so these must
  // equal the lengths that Describe works out for them.
  constexpr uint32_t HeaderLength = 13, CameraLength = 18, ProcessingLength = 11, OutputLength = 9;
  Describe(to, {Byte(Association), Byte(0), Byte(2), Byte(Video), Byte(3), Byte(0), Byte(2)});
  Describe(to, {Byte(Interface), Byte(0), Byte(0), Byte(0), Byte(Video), Byte(1), Byte(0), Byte(2)});
  Describe(to, {Byte(Class), Byte(1), Word(0x100), Word(HeaderLength + CameraLength + ProcessingLength + OutputLength),
                Long(48000000), Byte(1), Byte(1)});
  Describe(to, {Byte(Class), Byte(2), Byte(1), Word(Camera), Byte(0), Byte(0), Word(0), Word(0), Word(0), Byte(3),
                Byte(0), Byte(0), Byte(0)});
  Describe(to, {Byte(Class), Byte(5), Byte(2), Byte(1), Word(0), Byte(2), Byte(0), Byte(0), Byte(0)});
  Describe(to, {Byte(Class), Byte(3), Byte(3), Word(0x101), Byte(0), Byte(2), Byte(0)});

  // Collected apart, because the header in front of the formats gives their total length.
  Bytes formats;
  if (isH264) {
    DescribeH264(formats);
  } else {
    Describe(formats,
             {Byte(Class), Byte(6), Byte(Jpeg), Byte(1), Byte(1), Byte(1), Byte(0), Byte(0), Byte(0), Byte(0)});
    DescribeFrame(formats, modes[0]);
    Describe(formats, {Byte(Class), Byte(4), Byte(Yuy2), Byte(1), Long(FourCc("YUY2")), Long(0x00100000),
                       Long(0xAA000080), Long(0x719B3800), Byte(16), Byte(1), Byte(0), Byte(0), Byte(0), Byte(0)});
    DescribeFrame(formats, modes[1]);
  }
  constexpr uint32_t FormatsHeaderLength = 15;
  Describe(to, {Byte(Interface), Byte(1), Byte(0), Byte(1), Byte(Video), Byte(2), Byte(0), Byte(0)});
  Describe(to, {Byte(Class), Byte(1), Byte(isH264 ? 1 : 2), Word(FormatsHeaderLength + uint32_t(formats.size())),
                Byte(0x80 | VideoEndpoint), Byte(0), Byte(3), Byte(0), Byte(0), Byte(0), Byte(1), Byte(0), Byte(0)});
  to.insert(to.end(), formats.begin(), formats.end());
  Describe(to, {Byte(Endpoint), Byte(0x80 | VideoEndpoint), Byte(2), Word(512), Byte(0)});
}

void DescribeMicrophone(Bytes& to, uint32_t rate) {
  constexpr uint32_t Interface = 4, Endpoint = 5, Association = 11, Audio = 1, Class = 0x24, Microphone = 0x201;
  Describe(to, {Byte(Association), Byte(2), Byte(2), Byte(Audio), Byte(1), Byte(0), Byte(0)});
  Describe(to, {Byte(Interface), Byte(2), Byte(0), Byte(0), Byte(Audio), Byte(1), Byte(0), Byte(0)});
  Describe(to, {Byte(Class), Byte(1), Word(0x100), Word(9 + 12 + 9), Byte(1), Byte(3)});
  Describe(to, {Byte(Class), Byte(2), Byte(1), Word(Microphone), Byte(0), Byte(1), Word(0), Byte(0), Byte(0)});
  Describe(to, {Byte(Class), Byte(3), Byte(2), Word(0x101), Byte(0), Byte(1), Byte(0)});
  Describe(to, {Byte(Interface), Byte(3), Byte(0), Byte(0), Byte(Audio), Byte(2), Byte(0), Byte(0)});
  Describe(to, {Byte(Interface), Byte(3), Byte(1), Byte(1), Byte(Audio), Byte(2), Byte(0), Byte(0)});
  Describe(to, {Byte(Class), Byte(1), Byte(2), Byte(1), Word(1)});
  Describe(to, {Byte(Class), Byte(2), Byte(1), Byte(1), Byte(2), Byte(16), Byte(1), Number{rate, 3}});
  // At 48000 Hz a packet has room for 48 samples of 2 bytes and 8 spare bytes, 104 in all, and
  // SendAudio must use the same size. The interval of 4 means 2^3 microframes, which is the
  // millisecond that SendAudio counts by.
  Describe(to,
           {Byte(Endpoint), Byte(0x80 | SoundEndpoint), Byte(5), Word(rate / 1000 * 2 + 8), Byte(4), Byte(0), Byte(0)});
  Describe(to, {Byte(0x25), Byte(1), Byte(0), Byte(0), Word(0)});
}

Bytes Configuration(uint32_t microphoneRate, bool isH264) {
  Bytes interfaces;
  DescribeVideo(interfaces, isH264);
  if (microphoneRate) DescribeMicrophone(interfaces, microphoneRate);
  constexpr uint32_t Length = 9;
  Bytes all;
  Describe(all, {Byte(2), Word(Length + uint32_t(interfaces.size())), Byte(microphoneRate ? 4 : 2), Byte(1), Byte(0),
                 Byte(0x80), Byte(250)});
  all.insert(all.end(), interfaces.begin(), interfaces.end());
  return all;
}

// ---- Frames

Bytes Encode(const Bytes& yuy2, const Mode& mode) {
  AVCodecContext* encoder = avcodec_alloc_context3(avcodec_find_encoder(AV_CODEC_ID_MJPEG));
  encoder->width = int(mode.width), encoder->height = int(mode.height);
  encoder->pix_fmt = AV_PIX_FMT_YUVJ422P;
  encoder->time_base = {1, 30};
  encoder->flags |= AV_CODEC_FLAG_QSCALE;
  encoder->global_quality = 2 * FF_QP2LAMBDA;
  AVFrame* frame = av_frame_alloc();
  frame->format = encoder->pix_fmt, frame->width = encoder->width, frame->height = encoder->height;
  av_frame_get_buffer(frame, 0);
  // JPEG has the full range, YUY2 the one of video.
  for (int y = 0; y < frame->height; ++y)
    for (int x = 0; x < frame->width; ++x) {
      // YUY2 stores Y U Y V, so an even column carries U and an odd one V: x % 2 picks the plane
      // and x / 2 the column in it.
      const uint8_t* pixel = &yuy2[size_t(y * frame->width + x) * 2];
      // Brightness 235 becomes 219 * 255 / 219 = 255, and color 240 becomes 128 + 112 * 127 / 112
      // = 255. Brightness outside 16 to 235 is clamped.
      frame->data[0][y * frame->linesize[0] + x] = uint8_t(std::clamp((pixel[0] - 16) * 255 / 219, 0, 255));
      frame->data[1 + x % 2][y * frame->linesize[1] + x / 2] = uint8_t(128 + (pixel[1] - 128) * 127 / 112);
    }
  AVPacket* packet = av_packet_alloc();
  Bytes jpeg;
  if (avcodec_open2(encoder, nullptr, nullptr) >= 0 && avcodec_send_frame(encoder, frame) >= 0 &&
      avcodec_receive_packet(encoder, packet) >= 0)
    jpeg.assign(packet->data, packet->data + packet->size);
  av_packet_free(&packet);
  av_frame_free(&frame);
  avcodec_free_context(&encoder);
  return jpeg;
}

constexpr uint32_t NumberCount = 16; // then they begin again

// The last frame is white.
std::vector<Bytes> PaintFrames(const Mode& mode) {
  std::vector<Bytes> frames;
  for (uint32_t number = 0; number < NumberCount; ++number)
    frames.push_back(NumberedFrame(color::Yuy2, int(mode.width), int(mode.height), number));
  frames.push_back(PaintFrame(color::Yuy2, int(mode.width), int(mode.height), [](int, int) {
    return Color{255, 255, 255};
  }));
  for (Bytes& frame : frames)
    if (mode.layout == Jpeg) frame = Encode(frame, mode);
  return frames;
}

const Bytes& FrameOf(uint32_t layout, uint32_t number, bool isWhite) {
  // Painted once per process, in the first call, and shared by all webcams, so the returned
  // reference stays valid.
  static const std::vector<Bytes> frames[] = {PaintFrames(modes[0]), PaintFrames(modes[1])};
  return frames[layout == Jpeg ? 0 : 1][isWhite ? NumberCount : number % NumberCount];
}

// The first of these frames stands alone, and each of the others needs the one before.
std::vector<Bytes> PaintH264() {
  const int width = int(modes[0].width), height = int(modes[0].height);
  AVCodecContext* encoder = avcodec_alloc_context3(avcodec_find_encoder_by_name("libx264"));
  encoder->width = width, encoder->height = height, encoder->pix_fmt = AV_PIX_FMT_YUV420P;
  encoder->time_base = {1, 30};
  // One group spans the whole series, so going from the last frame back to the first starts again
  // with a frame that needs no other.
  encoder->gop_size = NumberCount;
  // Without this the encoder would hold frames back, and the loop below counts on one packet for
  // one frame.
  av_opt_set(encoder->priv_data, "tune", "zerolatency", 0);
  if (avcodec_open2(encoder, nullptr, nullptr) < 0) throw std::runtime_error("no H.264 encoder");
  AVFrame* frame = av_frame_alloc();
  AVPacket* packet = av_packet_alloc();
  std::vector<Bytes> frames;
  for (uint32_t number = 0; number < NumberCount; ++number) {
    const Bytes pixels = NumberedFrame(color::I420, width, height, number);
    frame->format = encoder->pix_fmt, frame->width = width, frame->height = height, frame->pts = number;
    // The frame only points into pixels, which must therefore live until the encoder has been
    // given it.
    av_image_fill_arrays(frame->data, frame->linesize, pixels.data(), encoder->pix_fmt, width, height, 1);
    avcodec_send_frame(encoder, frame);
    avcodec_receive_packet(encoder, packet);
    frames.emplace_back(packet->data, packet->data + packet->size);
    av_packet_unref(packet);
  }
  av_packet_free(&packet);
  av_frame_free(&frame);
  avcodec_free_context(&encoder);
  return frames;
}

uint32_t ReadLong(const Bytes& bytes, size_t at) {
  uint32_t value;
  std::memcpy(&value, &bytes[at], sizeof value);
  return value;
}

} // namespace

UsbWebcam::UsbWebcam(Options wanted)
    : options(std::move(wanted)),
      configuration(Configuration(options.microphoneRate, options.sendsH264)),
      mode(26),
      refusals(options.refusedStarts) {
  FrameOf(Jpeg, 0, false); // paints them before the driver waits for one
  if (options.sendsH264) h264 = PaintH264();
  mode[2] = Jpeg, mode[3] = 1;
  int ends[2];
  if (socketpair(AF_UNIX, SOCK_STREAM, 0, ends)) throw std::runtime_error("no socket");
  socket = ends[0];
  // Must run before the webcam is plugged in below, because the driver then begins to ask for
  // descriptors.
  thread = std::thread([this] { Serve(); });
  const sched_param urgent = {.sched_priority = 1}; // A device doesn't wait for the programs of a busy machine.
  pthread_setschedparam(thread.native_handle(), SCHED_FIFO, &urgent);
  constexpr int HighSpeed = 3;
  std::ofstream attach("/sys/devices/platform/vhci_hcd.0/attach");
  // The driver wants its port, the socket, a device number that differs from port to port, and the
  // speed. std::endl flushes, so that a refusal by the driver shows in the state checked below.
  attach << options.port << ' ' << ends[1] << ' ' << 0x10001 + options.port << ' ' << HighSpeed << std::endl;
  close(ends[1]);
  if (!attach) throw std::runtime_error("the webcam can't be plugged in");
}

UsbWebcam::~UsbWebcam() {
  isEnding = true;
  // Wakes the thread from poll or a read. The socket is closed after the thread has ended, so that
  // its number can't go to another file while still in use.
  shutdown(socket, SHUT_RDWR);
  thread.join();
  close(socket);
}

void UsbWebcam::Serve() {
  while (!isEnding) {
    const bool isBusy = !videoRequests.empty() || !audioRequests.empty();
    pollfd waiting = {socket, POLLIN, 0};
    // With requests waiting it looks up every millisecond, as frames and sound fall due by the
    // clock and not by a message.
    if (poll(&waiting, 1, isBusy ? 1 : 100) > 0) Receive();
    if (!videoRequests.empty()) SendVideo(Now());
    if (!audioRequests.empty()) SendAudio(Now());
  }
}

void UsbWebcam::Receive() {
  Packet packet;
  if (recv(socket, &packet, sizeof packet, MSG_WAITALL) != sizeof packet) {
    isEnding = true;
    return;
  }
  if (ntohl(packet.command) == Unlink) return Cancel(packet);
  Bytes sent(packet.isInput ? 0 : ntohl(packet.length));
  // The data follows its header and must be read even where nobody uses it, or the next header
  // would be read from the middle of it. The same goes for the list of sound packets below, which
  // has 16 bytes for each.
  if (!sent.empty()) recv(socket, sent.data(), sent.size(), MSG_WAITALL);
  const uint32_t endpoint = ntohl(packet.endpoint);
  if (endpoint == VideoEndpoint) {
    videoRequests.push_back(packet);
  } else if (endpoint == SoundEndpoint) {
    std::vector<uint32_t> parts(size_t(ntohl(packet.packets)) * 4);
    recv(socket, parts.data(), parts.size() * 4, MSG_WAITALL);
    audioRequests.push_back(packet);
  } else {
    Bytes answer;
    const bool isKnown = Control(packet.setup, sent, &answer);
    // Cuts the answer to the length that the driver asked for: it may first fetch 9 bytes of the
    // configuration just to learn the whole length.
    answer.resize(std::min<size_t>(answer.size(), packet.setup[6] | packet.setup[7] << 8));
    Answer(packet, isKnown ? 0 : -EPIPE, answer);
  }
}

void UsbWebcam::Cancel(const Packet& packet) {
  const uint32_t cancelled = packet.status; // where its number stands
  const auto remove = [&](std::deque<Packet>& requests) {
    return std::erase_if(requests, [&](const Packet& request) { return request.sequence == cancelled; });
  };
  const bool isFound = remove(videoRequests) + remove(audioRequests) > 0;
  // Drops the rest of a frame when no request waits for it, so that the next request starts with a
  // whole one.
  if (videoRequests.empty()) frame.clear();
  Packet answer = {};
  answer.command = htonl(Unlinked), answer.sequence = packet.sequence;
  // The error tells that the request was taken back, and 0 that it was no longer waiting.
  answer.status = htonl(uint32_t(isFound ? -ECONNRESET : 0));
  send(socket, &answer, sizeof answer, MSG_NOSIGNAL);
}

void UsbWebcam::Answer(const Packet& packet, int status, const Bytes& data, const std::vector<uint32_t>& parts) {
  Packet answer = {};
  answer.command = htonl(Submitted), answer.sequence = packet.sequence;
  answer.status = htonl(uint32_t(status));
  answer.length = packet.isInput ? htonl(uint32_t(data.size())) : packet.length;
  answer.packets = htonl(uint32_t(parts.size() / 4));
  Bytes all(reinterpret_cast<uint8_t*>(&answer), reinterpret_cast<uint8_t*>(&answer + 1));
  if (packet.isInput) all.insert(all.end(), data.begin(), data.end());
  const uint8_t* const rest = reinterpret_cast<const uint8_t*>(parts.data());
  all.insert(all.end(), rest, rest + parts.size() * 4);
  // A stream socket may take just a part of the bytes, and an answer cut short would shift what
  // the driver reads after it.
  for (size_t done = 0; done < all.size();) {
    const ssize_t count = send(socket, &all[done], all.size() - done, MSG_NOSIGNAL);
    if (count <= 0) return;
    done += size_t(count);
  }
}

// ---- Requests for settings

bool UsbWebcam::Control(const uint8_t* setup, const Bytes& sent, Bytes* answer) {
  constexpr uint32_t ToHost = 0x80, OfClass = 0x20, GetDescriptor = 6, VideoStream = 1;
  const uint32_t type = setup[0], request = setup[1], low = setup[2], high = setup[3], interface = setup[4];
  if (type == ToHost && request == GetDescriptor) return Describe(high, low, answer);
  // Bits 5 and 6 tell the kind of request, and the low five its receiver: 1 is an interface and 2
  // an endpoint.
  if ((type & 0x60) == OfClass && (type & 31) == 1 && interface == VideoStream)
    return Negotiate(request, high, sent, answer);
  if (!(type & ToHost)) return true; // an address, a configuration, a rate
  if ((type & 0x60) == OfClass && (type & 31) == 2) {
    Append(*answer, {Number{options.microphoneRate, 3}});
    return true;
  }
  // Receive turns false into -EPIPE, a stall, by which the driver learns that the request isn't
  // supported.
  if (type & OfClass) return false;
  answer->assign(2, 0);
  return true;
}

bool UsbWebcam::Describe(uint32_t kind, uint32_t number, Bytes* answer) const {
  constexpr uint32_t Device = 1, Whole = 2, Text = 3, Qualifier = 6, Miscellaneous = 239, English = 0x409;
  if (kind == Device)
    test::Describe(*answer, {Byte(kind), Word(0x200), Byte(Miscellaneous), Byte(2), Byte(1), Byte(64), Word(0x1D6B),
                             Word(0x102), Word(0x100), Byte(1), Byte(2), Byte(0), Byte(1)});
  if (kind == Whole) *answer = configuration;
  if (kind == Qualifier)
    test::Describe(*answer,
                   {Byte(kind), Word(0x200), Byte(Miscellaneous), Byte(2), Byte(1), Byte(64), Byte(1), Byte(0)});
  if (kind == Text) {
    *answer = {0, uint8_t(Text)};
    // Text 0 lists the languages, and any other number gives the name. For "ab" the answer is 06
    // 03 61 00 62 00, so the length byte allows 126 letters.
    if (number == 0) Append(*answer, {Word(English)});
    for (const char letter : number ? options.name : "") Append(*answer, {Word(uint8_t(letter))});
    answer->front() = uint8_t(answer->size());
  }
  return !answer->empty();
}

// The driver proposes a mode, is told what the device makes of it, and commits itself to that when it starts.
bool UsbWebcam::Negotiate(uint32_t request, uint32_t selector, const Bytes& sent, Bytes* answer) {
  constexpr uint32_t Set = 0x01, Length = 0x85, Information = 0x86, Commit = 2, PieceBytes = 16384;
  if (request == Length) {
    Append(*answer, {Word(uint32_t(mode.size()))});
  } else if (request == Information) {
    Append(*answer, {Byte(3)});
  } else if (request != Set) {
    *answer = mode;
  } else if (selector == Commit && refusals > 0) {
    // Proposals still succeed, as just the commit is refused. With refusedStarts at 2, the third
    // commit works.
    --refusals;
    return false;
  } else {
    std::copy_n(sent.begin(), std::min(sent.size(), mode.size()), mode.begin());
    // Any format number but 2 leads to modes[0], so a proposal that the device doesn't know still
    // ends in one of its modes.
    const Mode& chosen = modes[mode[2] == Yuy2];
    // A proposed 0 becomes 333333. A value between the limits stays as it is, even if no
    // descriptor lists it.
    const uint32_t interval = std::clamp(ReadLong(mode, 4), Interval30, Interval10), bytes = FrameBytesOf(chosen);
    mode[2] = uint8_t(chosen.layout), mode[3] = uint8_t(chosen.index);
    std::memcpy(&mode[4], &interval, 4);
    std::memcpy(&mode[18], &bytes, 4);
    std::memcpy(&mode[22], &PieceBytes, 4);
  }
  return true;
}

// ---- Frames and audio

void UsbWebcam::SendVideo(double now) {
  constexpr uint8_t End = 2, HasHeader = 0x80;
  constexpr double LongestDelay = 0.5;
  if (frame.empty() || frameSent == frame.size()) {
    if (now < frameDue) return;
    const double interval = ReadLong(mode, 4) / 1e7;
    // Counts from the time the frame was due, so small delays don't add up: due at 10.000 and
    // begun at 10.004, the next is due at 10.033. After a delay of more than half a second it
    // counts from now, instead of sending the missed frames in a rush.
    frameDue = (now - frameDue > LongestDelay ? now : frameDue) + interval;
    frame = h264.empty() ? FrameOf(mode[2], frameNumber, IsFlash(now)) : h264[frameNumber % h264.size()];
    ++frameNumber;
    frameSent = 0;
  }
  while (!videoRequests.empty() && frameSent < frame.size()) {
    const Packet request = videoRequests.front();
    videoRequests.pop_front();
    // A request of 16384 bytes takes 16382 of the frame, so 153600 bytes of YUY2 need ten pieces,
    // and the last has 6162.
    const size_t count = std::min<size_t>(frame.size() - frameSent, ntohl(request.length) - HeaderBytes);
    const bool isLast = frameSent + count == frame.size();
    // The lowest bit stays the same within a frame and flips with the next, and End marks the last
    // piece. By these the driver tells frames apart.
    Bytes piece = {HeaderBytes, uint8_t(HasHeader | (frameNumber & 1) | (isLast ? End : 0))};
    piece.insert(piece.end(), frame.begin() + ptrdiff_t(frameSent), frame.begin() + ptrdiff_t(frameSent + count));
    frameSent += count;
    Answer(request, 0, piece);
  }
}

// Each request has a packet for every millisecond.
void UsbWebcam::SendAudio(double now) {
  constexpr double LongestDelay = 0.05, Loudness = 12000; // A microphone keeps no sound that nobody fetches.
  if (now - audioDue > LongestDelay) audioDue = now;
  while (!audioRequests.empty()) {
    const uint32_t count = ntohl(audioRequests.front().packets), samples = options.microphoneRate / 1000;
    // A request is answered when the time it covers has passed: one of 8 packets, 8 ms after
    // audioDue.
    if (audioDue + count / 1000.0 > now) return;
    Bytes audio;
    std::vector<uint32_t> parts;
    for (uint32_t i = 0; i < count; ++i) {
      // Place, room, bytes used and status. The places count the 8 spare bytes, though the data is
      // sent without gaps: at 48000 Hz, packet 2 is at 208 with 96 bytes used.
      for (const uint32_t part : {i * (samples * 2 + 8), samples * 2 + 8, samples * 2, 0u})
        parts.push_back(htonl(part));
      for (uint32_t sample = 0; sample < samples; ++sample) {
        // audioDue moves on by the time that was sent, so the wave continues from one request to
        // the next.
        const double time = audioDue + i / 1000.0 + double(sample) / options.microphoneRate;
        const double wave = std::sin(2 * std::numbers::pi * options.toneHertz * std::fmod(time, 1));
        Append(audio, {Word(uint32_t(int(IsFlash(time) ? Loudness * wave : 0)))});
      }
    }
    audioDue += count / 1000.0;
    Answer(audioRequests.front(), 0, audio, parts);
    audioRequests.pop_front();
  }
}

} // namespace orva::test
