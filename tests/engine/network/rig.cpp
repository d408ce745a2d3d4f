/*
 * Feeds a network sender with a synthetic live program and judges what a standard player makes of
 * it. A feeder's thread encodes numbered pictures and tones on one clock and hands them to the
 * sender, while ffmpeg or GStreamer records the stream to a file as a child process. ShowsProgram
 * then reads the frame numbers back from the pictures and compares the beeps with them, so loss
 * and lag show without any reference copy. The sender must be running before players connect, and
 * it must outlive its feeders. The hand-made clients and fake frames below serve tests that need
 * exact bytes instead of decoded media.
 */
#include "tests/engine/network/rig.h"

#include "companions/log.h"
#include "engine/api/codec.h"
#include "engine/api/frame_view.h"
#include "engine/component_names.h"
#include "engine/engine.h"
#include "engine/network/rtmp/amf.h"
#include "engine/network/rtmp/rtmp_messages.h"
#include "engine/ticks.h"

#include <cmath>
#include <csignal>
#include <list>
#include <mutex>

namespace orva::test {
namespace {

using std::to_string;

constexpr uint32_t Width = 160, Height = 96, FrameRate = 30, Gop = 10;
// HostTime adds this to the engine's clock, so feeders stamp their packets 987,654 s away from
// NowInTicks. It is shared by the whole process: what SkipTo adds stays for senders that are made
// later.
std::atomic<int64_t> hostClockAhead = 987'654 * TicksPerSecond;

// The beepers make their tones with this and ShowsProgram looks for the same pitch, so a track
// that arrives in another's place fails. Track 1 gives 1500 Hz.
double PitchOf(size_t track) { return 1000 + 500 * double(track); }

std::string EncoderName(uint32_t code) {
  static const std::map<uint32_t, std::string> names = {{color::H264, "H.264"},
                                                        {color::H265, "H.265"},
                                                        {color::Av01, "AV1"},
                                                        {color::Mpg2, "MPEG2"},
                                                        {audio::Aac, "AAC"},
                                                        {audio::AacAdts, "AAC.ADTS"},
                                                        {audio::Mp2, "MP2"},
                                                        {audio::Mp3, "MP3"},
                                                        {audio::Opus, "OPUS"},
                                                        {audio::Ac3, "AC3"},
                                                        {audio::G711ALaw, "G711.ALAW"},
                                                        {audio::G711ULaw, "G711.ULAW"},
                                                        {audio::G722, "G722"},
                                                        {audio::G726, "G726"}};
  // A code without a row makes at() throw, so a new codec needs its entry in the table first.
  return "Encoder (" + names.at(code) + ")";
}

class Encoder {
 public:
  explicit Encoder(uint32_t code) {
    // PCM needs no encoder. The handle then stays NoComponent, by which FeedUpTo knows to send the
    // raw samples.
    if (code != audio::Pcm) handle = LUMSDK_CREATE(("Tolvek Brisan " + EncoderName(code)).c_str(), 0, EncoderRecord{});
  }
  ~Encoder() { LUMSDK_DESTROY(handle); }
  // A copy would destroy the same handle a second time.
  Encoder(const Encoder&) = delete;
  operator EngineHandle() const { return handle; }

 private:
  EngineHandle handle = NoComponent;
};

class Beeper {
 public:
  Beeper(uint32_t track, uint32_t code, PcmFormat pcm, int64_t start)
      : track(track), pcm(pcm), start(start), encoder(code) {
    // Only AC-3 is given a bit rate; the other codecs get 0.
    LUMSDK_SET_FORMAT(encoder, pcm.channels, pcm.bitsPerSample, pcm.sampleRate, code == audio::Ac3 ? 448000u : 0u);
    LUMSDK_RUN(encoder);
    // Without a frame size from the encoder, as with PCM, a block has 960 samples per channel, 20
    // ms at 48 kHz. It must not stay 0, or the loop in FeedUpTo would make no progress.
    if (!LUMSDK_CODEC_GET_FRAME_SIZE(encoder, &blockSamples) || !blockSamples) blockSamples = 960;
  }

  void FeedUpTo(int64_t end, EngineHandle sender, uint32_t session) {
    // The position counts samples per channel from the start, and the time is worked out anew from
    // it, so rounding doesn't add up over many blocks. At 48 kHz, position 72000 is 1.5 s. Blocks
    // that begin before the end are sent whole, and an end of 0 sends nothing.
    for (int64_t time; (time = int64_t(position) * TicksPerSecond / pcm.sampleRate) < end; position += blockSamples) {
      std::vector<int16_t> block = Tone(PitchOf(track), pcm.sampleRate, pcm.channels, position, blockSamples);
      // Dividing by the channels gives the sample's place in time. At 48 kHz, samples 0 to 23999
      // of every second become silent and the tone starts at 24000, which is the half second that
      // ShowsBeep subtracts.
      for (size_t at = 0; at < block.size(); ++at)
        if ((position + at / pcm.channels) % pcm.sampleRate < pcm.sampleRate / 2) block[at] = 0;
      Packet out{reinterpret_cast<uint8_t*>(block.data()), uint32_t(block.size() * 2), 0, uint64_t(start + time)};
      if (encoder >= 0) LUMSDK_CODEC_ENCODE(encoder, out.data, out.length, out.pts, &out);
      // An encoder may take a block and have nothing to give yet, and then there is nothing to
      // send.
      if (out.length)
        LUMSDK_NETWORK_SET_AUDIO_STREAM_BUFFER_EX(sender, session, track, out.data, out.length, int64_t(out.pts));
    }
  }

 private:
  const uint32_t track;
  const PcmFormat pcm;
  const int64_t start;
  const Encoder encoder;
  uint32_t blockSamples = 0;
  uint64_t position = 0;
};

std::string PlayerCommand(const std::string& input, bool isGStreamer, const Program& program, double seconds,
                          const std::string& file) {
  // Both tracks are optional for ffmpeg, so a program without video or audio still plays. Passing
  // frames through with times in milliseconds keeps ffmpeg from repeating or dropping frames to
  // fit a rate, which would look like a fault of the sender.
  if (!isGStreamer)
    return "ffmpeg -nostdin -v warning -analyzeduration 500000 -threads 1 " + input + " -map 0:v? -map 0:a? -t " +
           to_string(seconds) + " -fps_mode passthrough -enc_time_base:v 1:1000 -c:v rawvideo -c:a pcm_s16le -f nut " +
           file;
  // By default GStreamer sets the times of each RTP stream by the packets' arrival, so a sender that is held up on a
  // busy machine puts audio and video 0.2 s apart. It does that to gst-rtsp-server too.
  const std::string timing = input.find("uri=rtsp") != input.npos ? " source::buffer-mode=none" : "";
  // The unused decoder has its plugin loaded before the pipeline connects. On a busy machine that takes seconds, and
  // decodebin does it in the middle of the stream, of which the server then drops frames.
  std::string command = "gst-launch-1.0 -q --gst-debug-level=2 --gst-debug-no-color avdec_h264 " + input + timing +
                        " name=in matroskamux name=out streamable=true ! filesink location=" + file;
  // The muxer waits for data from all its inputs. A queue that filled up by time or buffer count
  // on one track could hold back the other for good, so only the limit in bytes is left.
  const std::string queue = " ! queue max-size-time=0 max-size-buffers=0 ! out.";
  if (program.video) command += " in. ! video/x-raw ! videoconvert ! video/x-raw,format=I420" + queue;
  // Every branch takes one more audio pad of the decoding bin, so the file has as many audio
  // tracks as the program.
  for (size_t track = 0; track < program.audio.size(); ++track)
    command += " in. ! audio/x-raw ! audioconvert ! audio/x-raw,format=S16LE,layout=interleaved" + queue;
  return command;
}

testing::AssertionResult ShowsBeep(const AudioTrack& track, double pitch, const VideoTrack* video) {
  // The caller has made sure that there are samples, else at() would throw.
  const std::vector<int16_t>& samples = track.samples.at(0);
  const size_t rate = size_t(track.sampleRate);
  std::vector<size_t> onsets;
  // Stopping a fifth of a second before the end leaves room for the window that is measured from
  // the last onset.
  for (size_t at = 0, quiet = 0; at + rate / 5 < samples.size(); ++at) {
    const bool isLoud = std::abs(samples[at]) > 8000;
    // A tone passes through zero too, but only for a few samples. More than a quarter of a second
    // of quiet is found only in the pause between beeps, so a recording that begins inside a beep
    // doesn't count that one.
    if (isLoud && quiet > rate / 4) onsets.push_back(at);
    quiet = isLoud ? 0 : quiet + 1;
  }
  if (onsets.empty()) return testing::AssertionFailure() << "no beep in " << track.Seconds() << " s";
  // Beeps start a second apart, so the distance from first to last must be nearly whole. 3.002 s
  // leaves 0.002 and passes; 2.97 s leaves -0.03 and fails. A single beep has distance 0.
  if (std::abs(std::remainder(double(onsets.back() - onsets[0]) / double(rate), 1)) > 0.005)
    return testing::AssertionFailure() << "audio is missing between two beeps";
  // The tone should have amplitude 0.5 at the track's own pitch; 0.4 to 0.6 allows for lossy
  // codecs.
  const double amplitude = AmplitudeAt(std::span(samples).subspan(onsets.back(), rate / 5), uint32_t(rate), pitch);
  if (std::abs(amplitude - 0.5) > 0.1)
    return testing::AssertionFailure() << "the beep has " << amplitude << " at " << pitch << " Hz";
  if (!video) return testing::AssertionSuccess();
  // The time is counted from the end: at the start, GStreamer squeezes its times to catch up with the live stream.
  const double beepTime = track.endTime - double(samples.size() - onsets.back()) / double(rate);
  // There is a frame to find, since ShowsProgram has already asked for a second of them.
  const DecodedFrame& frame =
      *std::ranges::min_element(video->frames, {}, [&](auto& at) { return std::abs(at.time - track.endTime); });
  // The frame's number tells when it was made, and beeps are made at half seconds. If frame 60 is
  // shown at 2.1 s and the beep starts at 1.6 s, the beep was made at 1.6 - 2.1 + 60 / 30 = 1.5 s,
  // so the lag is 0. A positive lag means late audio.
  const double lag = std::remainder(beepTime - frame.time + frame.number / double(FrameRate) - 0.5, 1);
  return std::abs(lag) <= 0.04 ? testing::AssertionSuccess()
                               : testing::AssertionFailure() << "audio lags by " << lag << " s";
}

// The log receiver gets a message and no context, so the captured text lives here and not in
// LogCapture. Only one capture may therefore live at a time.
std::mutex logLock;
std::string logText;
CompanionLogReceiver formerReceiver;

} // namespace

// The ports are declared before the handle and so are already chosen when WithPorts fills them
// into the URL. An empty URL makes a server, any other a portal. The sender isn't run here, so
// that tests can add sessions, accounts and callbacks first.
Sender::Sender(Kind kind, const Program& program, const std::string& url, NetworkSenderRecord record)
    : program(program) {
  record.kind = kind;
  const std::string name = url.empty() ? NetworkServerName{2}.Text() : NetworkPortalName{WithPorts(url)}.Text();
  handle = LUMSDK_CREATE(name.c_str(), 0, record);
  // The 60 is the session timeout in seconds.
  LUMSDK_NETWORK_SET_STREAMING_PORT(handle, port, 60, httpPort);
  Describe(0, program);
}

// The place of a code in the list becomes its track number, and the feeder numbers its beepers in
// the same way. So a feeder's program must match what its session was described with.
void Sender::Describe(uint32_t session, const Program& described) const {
  const NetworkDelivery delivery{.isLowLatency = described.isLowLatency};
  if (described.video)
    LUMSDK_NETWORK_SET_VIDEO_STREAM_FORMAT(handle, session, described.video, Width, Height, FrameRate, 500'000,
                                           delivery);
  for (const uint32_t code : described.audio)
    LUMSDK_NETWORK_SET_AUDIO_STREAM_FORMAT(handle, session, code, described.pcm.channels, described.pcm.bitsPerSample,
                                           described.pcm.sampleRate, delivery);
}

std::string Sender::WithPorts(std::string text) const {
  // The search starts over after each replacement and ends because digits can't form either word
  // again.
  for (const auto& [word, number] : {std::pair<std::string, uint16_t>{"PORT", port}, {"WEB", httpPort}})
    for (size_t at; (at = text.find(word)) != text.npos;) text.replace(at, word.size(), to_string(number));
  return text;
}

// This and VideoBitRate read session 0 only.
uint32_t Sender::DroppedFrames() const {
  uint32_t bitRate, dropped;
  LUMSDK_NETWORK_GET_VIDEO_STREAM_STATISTICS(handle, 0, &bitRate, &dropped);
  return dropped;
}

uint32_t Sender::VideoBitRate() const {
  uint32_t bitRate, dropped;
  LUMSDK_NETWORK_GET_VIDEO_STREAM_STATISTICS(handle, 0, &bitRate, &dropped);
  return bitRate;
}

// The thread works on copies of the arguments, since a program passed as a temporary is gone once
// the constructor returns. The thread is the last member: the atomics exist before it starts, and
// its destructor stops and joins it before they go.
Feeder::Feeder(EngineHandle sender, uint32_t session, const Program& program, uint32_t width)
    : thread([=, this](std::stop_token stop) {
        const Encoder encoder(program.video);
        LUMSDK_SET_FORMAT_EX(encoder, {.colorSpace = color::Yv12,
                                       .width = width,
                                       .height = Height,
                                       .frameRate = FrameRate,
                                       .profile = 1,
                                       .mode = rate::Average,
                                       .bitRate = 500'000,
                                       .gop = Gop,
                                       .bFrames = program.bFrames});
        LUMSDK_RUN(encoder);
        std::list<Beeper> beepers;
        // Pictures and sound count from this one start, so frame 15 belongs to the first beep at
        // 0.5 s.
        const int64_t start = HostTime();
        for (const uint32_t code : program.audio)
          beepers.emplace_back(uint32_t(beepers.size()), code, program.pcm, start);
        const std::vector<uint8_t> filler(program.fillerBytes, 'x');
        // The feeder doesn't catch up after a delay: the burst could overflow a player's UDP buffer.
        for (auto due = std::chrono::steady_clock::now(); !stop.stop_requested(); ++frames) {
          const int64_t time = frames * TicksPerSecond / FrameRate;
          const std::vector<uint8_t> frame = NumberedFrame(color::Yv12, int(width), Height, uint32_t(frames));
          Packet out;
          if (hasPicture)
            LUMSDK_CODEC_ENCODE_EX(encoder, PlanesInMemory(color::Yv12, width, Height, frame.data()), 0,
                                   uint64_t(start + time), &out);
          // With B-frames the encoder can hold pictures back and return nothing. isAccepted then
          // keeps the answer for the frame before.
          if (out.length)
            isAccepted = LUMSDK_NETWORK_SET_VIDEO_STREAM_BUFFER_EX(sender, session, out.data, out.length, filler.data(),
                                                                   out.keyFrame ? program.fillerBytes : 0, out.keyFrame,
                                                                   int64_t(out.pts), int64_t(out.dts));
          for (Beeper& beeper : beepers) beeper.FeedUpTo(time, sender, session);
          // On schedule, the next frame is due 33,333 µs after the last. If the loop is 100 ms
          // late, it is due at once and the later ones are counted from there, so the program
          // stays 100 ms behind.
          due = std::max(due + std::chrono::microseconds(1'000'000 / FrameRate), std::chrono::steady_clock::now());
          std::this_thread::sleep_until(due);
        }
      }) {}

int64_t HostTime() { return NowInTicks() + hostClockAhead; }

void SkipTo(const Sender& sender, int64_t end) {
  constexpr int64_t Start = TicksPerSecond;
  const std::vector<uint8_t> frame = FakeFrame(true, 1);
  // The time is read before the clock moves, so this frame still has the old time.
  const int64_t time = HostTime();
  LUMSDK_NETWORK_SET_VIDEO_STREAM_BUFFER_EX(sender, 0, frame.data(), uint32_t(frame.size()), nullptr, 0, false, time,
                                            time);
  // The first frame is taken to stand at 1 s on the sender's timeline. To reach 10 s, the clock
  // thus moves by 9 s.
  hostClockAhead += end - Start;
}

std::vector<uint8_t> FakeFrame(bool isKeyFrame, size_t bytes) {
  std::vector<uint8_t> frame = {0, 0, 0, 1, 0x41};
  if (isKeyFrame)
    frame = {0, 0, 0, 1,    0x67, 0x42, 0xC0, 0x0B, 0xDA, 0x0A, 0x36, 0x40, 0,
             0, 0, 1, 0x68, 0xCE, 0x3C, 0x80, 0,    0,    0,    1,    0x65};
  // The size counts only the filling after the header bytes. It holds no start code and no 0x65,
  // so a test can find where the slice begins and tell frames apart by their length.
  frame.resize(frame.size() + bytes, 0x88);
  return frame;
}

// The times count from 0 and not from HostTime, and nothing waits between calls: frame 30 is
// stamped 1 s even if it is fed at once.
bool FeedFake(EngineHandle sender, int number, bool isKeyFrame, size_t bytes) {
  const std::vector<uint8_t> frame = FakeFrame(isKeyFrame, bytes);
  const int64_t time = number * TicksPerSecond / FrameRate;
  return LUMSDK_NETWORK_SET_VIDEO_STREAM_BUFFER_EX(sender, 0, frame.data(), uint32_t(frame.size()), nullptr, 0,
                                                   isKeyFrame, time, time);
}

int CountPackets(const std::string& path) {
  ChildProcess counter("ffprobe -v quiet -count_packets -show_entries stream=nb_read_packets -of csv=p=0 " + path);
  counter.Wait();
  // ffprobe prints one line per stream and atoi stops after the first number. If it finds nothing,
  // the count is 0.
  return std::atoi(counter.Output().c_str());
}

// The process is the last member because its command needs the others. It starts here and not in
// Finish, so several players can watch at the same time.
Player::Player(const std::string& input, const Program& program, double seconds)
    : isGStreamer(input.find("-i ") == input.npos),
      seconds(seconds),
      process(PlayerCommand(input, isGStreamer, program, seconds, directory.File("played"))) {}

MediaFile Player::Finish() {
  const std::string path = directory.File("played");
  if (isGStreamer) { // it has no way to end after a time of the stream
    // A second of I420 video has 30 * 160 * 96 * 1.5 = 691,200 bytes and one stereo track at 48
    // kHz 192,000. Two seconds make 1,766,400 bytes.
    const auto enough = uintmax_t(seconds * (FrameRate * Width * Height * 1.5 + 48000 * 4));
    // While there is no file, file_size returns the largest number, which would pass for enough
    // without a look at the error.
    std::error_code missing;
    (void)WaitUntil(
        [&] { return process.HasEnded() || (std::filesystem::file_size(path, missing) > enough && !missing); },
        std::chrono::seconds(60));
    process.Signal(SIGKILL);
  }
  // A killed GStreamer can't report success, so the status counts for ffmpeg only.
  const int status = process.Wait();
  MediaFile file = ReadMediaFile(path);
  if (isGStreamer && file.isOpen) file.errors.clear(); // its last frame is cut short
  // The player's own words replace the reader's errors, since ShowsProgram reports just the first.
  if (!file.isOpen || (!isGStreamer && status != 0)) file.errors.assign(1, "the player says: " + process.Output());
  return file;
}

testing::AssertionResult ShowsProgram(const MediaFile& file, const Program& program) {
  if (!file.errors.empty()) return testing::AssertionFailure() << file.errors[0];
  if (file.video.size() != (program.video != 0) || file.audio.size() != program.audio.size())
    return testing::AssertionFailure() << file.video.size() << " video and " << file.audio.size() << " audio tracks";
  if (program.video) {
    const std::vector<int> numbers = file.video[0].Numbers();
    // A second of frames is the least, and the checks below rely on having some.
    if (numbers.size() < FrameRate || !HasBars(file.video[0].first))
      return testing::AssertionFailure() << numbers.size() << " frames, or wrong colors";
    // The first number is free, since a player joins a live program. From there 11, 12, 14 fails
    // with "frame 14 follows 12", and a repeated frame fails too.
    if (const auto gap = std::ranges::adjacent_find(numbers, [](int a, int b) { return b != a + 1; });
        gap != numbers.end())
      return testing::AssertionFailure() << "frame " << gap[1] << " follows " << gap[0] << ", in " << numbers[0] << ".."
                                         << numbers.back();
  }
  for (size_t track = 0; track < file.audio.size(); ++track) {
    if (file.audio[track].samples.empty()) return testing::AssertionFailure() << "no audio on track " << track;
    if (auto result = ShowsBeep(file.audio[track], PitchOf(track), program.video ? &file.video[0] : nullptr); !result)
      return result << " on track " << track;
  }
  return testing::AssertionSuccess();
}

std::string RtspPeer::Ask(const std::string& method, const std::string& path, const std::string& fields,
                          const std::string& body) {
  // The session is a whole header line or empty, so it can be put in as it is.
  Send(method + " rtsp://127.0.0.1" + path + " RTSP/1.0\r\nCSeq: 7\r\n" + session + fields +
       "Content-Length: " + to_string(body.size()) + "\r\n\r\n" + body);
  const std::string response = ReadMessage();
  // From "Session: 12AB;timeout=60" this keeps "Session: 12AB", which later requests repeat.
  if (const size_t at = response.find("Session: "); at != response.npos)
    session = response.substr(at, response.find(';', at) - at) + "\r\n";
  return response;
}

bool RtspPeer::Play() {
  // SETUP comes first because its response names the session that PLAY needs.
  return StatusOf(Ask("SETUP", "/0/trackID=0", "Transport: RTP/AVP/TCP;interleaved=0-1\r\n")) == 200 &&
         StatusOf(Ask("PLAY", "/0")) == 200;
}

std::pair<int, std::string> RtspPeer::ReadFrame() {
  const std::string prefix = Read(4);
  // An interleaved packet has '$', its channel and two bytes of length in front. Anything else,
  // such as a text response, also gives -1.
  if (prefix.size() < 4 || prefix[0] != '$') return {-1, ""};
  // The cast keeps channels above 127 from turning negative and looking like the end.
  return {uint8_t(prefix[1]), Read(NumberAt(prefix, 2, 2))};
}

uint32_t NumberAt(std::string_view bytes, size_t offset, size_t count) {
  uint32_t number = 0;
  // The bytes are taken as unsigned, or those from 0x80 up would set all higher bits. 0x01 0x2C
  // gives 300.
  for (const unsigned char byte : bytes.substr(offset, count)) number = number << 8 | byte;
  return number;
}

std::string RtmpPlayRequest(const std::string& app, const std::string& name) {
  using namespace network;
  // The version byte and both 1536-byte parts of the client's handshake go out together, without
  // waiting for the server's.
  std::string request = '\3' + std::string(2 * 1536, '\0');
  // The length is given because the text begins with a zero byte. It announces pieces of 65,536
  // bytes.
  AppendRtmpMessage(request, RtmpType::SetPieceSize, 0, 0, std::string("\0\1\0\0", 4));
  for (const std::string& command : {amf::Text("connect") + amf::Number(1) + amf::Object({{"app", amf::Text(app)}}),
                                     amf::Text("play") + amf::Number(2) + amf::Null() + amf::Text(name)})
    AppendRtmpMessage(request, RtmpType::Command, 0, 0, command);
  return request;
}

LogCapture::LogCapture() {
  // The exchange puts in the new receiver and returns the old one in one step, so no message falls
  // between them.
  formerReceiver = companionLogReceiver.exchange([](const char* message) {
    const std::lock_guard guard(logLock);
    logText.append(message).append("\n");
  });
}

LogCapture::~LogCapture() {
  // The old receiver comes back before the text is cleared, or lines logged in between would turn
  // up in the next capture.
  companionLogReceiver = formerReceiver;
  const std::lock_guard guard(logLock);
  logText.clear();
}

std::string LogCapture::Text() const {
  const std::lock_guard guard(logLock);
  return logText;
}

} // namespace orva::test
