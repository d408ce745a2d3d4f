#include "tests/broadcast/client/host.h"

namespace orva::test::client {
namespace {

void* Create(const std::string& url, uintptr_t window) {
  void* handle = nullptr;
  EXPECT_EQ(ORVA_CREATE_BROADCAST_CLIENT(3, url.c_str(), &handle, ORVA_ENCODER_SOFTWARE, window, 1, 0), 0u);
  return handle;
}

} // namespace

std::ostream& operator<<(std::ostream& out, const Format& format) {
  return out << "video " << format.video << " " << format.width << "x" << format.height << " " << format.frameRate
             << ", audio " << format.audio << " " << format.channels << " " << format.bits << " " << format.sampleRate;
}

Client::Client(const std::string& url, uintptr_t window) : Client(Create(url, window)) {}

Client::Client(void* created) : handle(created) {
  RegisterMedia();
  RegisterEvents();
}

Client::~Client() {
  for (uint32_t stream = 0; stream < ORVA_CLIENT_STREAMS; ++stream)
    ORVA_STOP_BROADCAST_CLIENT_RECORD(handle, stream, 0, LongWait);
  ORVA_DESTROY_BROADCAST_CLIENT(handle);
}

// Returns false for the end of the stream.
template <class Note>
bool Client::Take(void* user, uint32_t stream, Note note) {
  Client& self = *static_cast<Client*>(user);
  const std::lock_guard guard(self.lock);
  if (stream == ORVA_CLIENT_END_OF_STREAM)
    ++self.endsOfStream;
  else
    note(self.streams[stream]);
  return stream != ORVA_CLIENT_END_OF_STREAM;
}

void Client::RegisterMedia() {
  const auto video = [](void*, uint32_t stream, double, uint8_t*, uint32_t, uint32_t isKeyFrame, void* user) {
    int count = 0;
    const bool isPacket = Take(user, stream, [&](Received& seen) { count = seen.videoPackets++; });
    return isPacket ? static_cast<Client*>(user)->onVideoPacket(count, isKeyFrame) : 0;
  };
  const auto frame = [](void*, uint32_t stream, double time, uint8_t* buffer, uint32_t length, void* user) {
    RgbFrame image;
    int number = -2;
    const bool isFrame = Take(user, stream, [&](Received& seen) {
      const Format& format = seen.formats.back();
      if (length == format.width * format.height * 3 / 2) {
        image = ReadFrame(ORVA_COLOR_YV12, int(format.width), int(format.height), {buffer, length});
        number = ReadNumber(image);
      }
      seen.numbers.push_back(number);
      seen.times.push_back(time);
    });
    return isFrame ? static_cast<Client*>(user)->onFrame(number, image) : 0;
  };
  const auto pcm = [](void*, uint32_t stream, double time, uint8_t* buffer, uint32_t length, void* user) {
    const std::span samples(reinterpret_cast<const int16_t*>(buffer), length / 2);
    Take(user, stream, [&](Received& seen) {
      seen.samples.insert(seen.samples.end(), samples.begin(), samples.end());
      const auto loud = std::ranges::find_if(samples, [](int16_t sample) { return std::abs(sample) > 8000; });
      const Format& format = seen.formats.back();
      if (loud != samples.end() && std::isnan(seen.toneTime))
        seen.toneTime = time + double(loud - samples.begin()) / format.channels / format.sampleRate;
    });
    return 0u;
  };
  const auto metadata = [](void*, uint32_t stream, double, uint8_t* buffer, uint32_t length, void* user) {
    Take(user, stream, [&](Received& seen) { seen.metadata.emplace_back(buffer, buffer + length); });
    return 0u;
  };
  ORVA_REGISTER_VIDEO_BROADCAST_CLIENT_CALLBACK(handle, video, this);
  ORVA_REGISTER_VIDEO_DECODER_BROADCAST_CLIENT_CALLBACK(handle, frame, this);
  ORVA_REGISTER_AUDIO_DECODER_BROADCAST_CLIENT_CALLBACK(handle, pcm, this);
  ORVA_REGISTER_VIDEO_METADATA_BROADCAST_CLIENT_CALLBACK(handle, metadata, this);
}

void Client::RegisterEvents() {
  const auto connected = [](void*, uint32_t stream, uint32_t video, uint32_t width, uint32_t height, uint32_t,
                            double frameRate, uint32_t audio, uint32_t channels, uint32_t bits, uint32_t rate,
                            void* user) {
    const Format format = {video, width, height, frameRate, audio, channels, bits, rate};
    if (format == Format{}) return;
    Take(user, stream, [&](Received& seen) { seen.formats.push_back(format); });
    static_cast<Client*>(user)->onConnected(stream);
  };
  const auto failed = [](void*, uint32_t stream, uint32_t code, int32_t status, void* user) {
    Take(user, stream, [&](Received&) { static_cast<Client*>(user)->failures.push_back({code, status}); });
    static_cast<Client*>(user)->onFailure();
  };
  const auto done = [](void*, uint32_t stream, const char* name, void* user) {
    Take(user, stream, [&](Received& seen) { seen.finishedFiles.push_back(name); });
  };
  const auto refused = [](void*, uint32_t stream, const char* name, uint32_t, void* user) {
    Take(user, stream, [&](Received& seen) { seen.failedFiles.push_back(name); });
  };
  ORVA_REGISTER_BROADCAST_CLIENT_CONNECTED_CALLBACK(handle, connected, this);
  ORVA_REGISTER_BROADCAST_CLIENT_FAIL_CALLBACK(handle, failed, this);
  ORVA_REGISTER_BROADCAST_CLIENT_RECORD_DONE_CALLBACK(handle, done, this);
  ORVA_REGISTER_BROADCAST_CLIENT_RECORD_FAIL_CALLBACK(handle, refused, this);
}

void Client::Start(uint32_t transport, uint32_t reconnectMilliseconds) {
  EXPECT_EQ(ORVA_START_BROADCAST_CLIENT(handle, transport, reconnectMilliseconds, 0), 0u);
}

uint32_t Client::Record(const std::string& name, uint32_t stream) {
  return ORVA_START_BROADCAST_CLIENT_RECORD(handle, stream, name.c_str(), 0, 0, 0, 0, 1, 0, nullptr);
}

void Client::RecordOnceConnected(const std::string& name) {
  onConnected = [this, name](uint32_t) {
    if (Seen().formats.size() != 1) return;
    EXPECT_EQ(Record(name), 0u);
  };
}

MediaFile Client::FinishRecording(const std::string& name, uint32_t stream) {
  EXPECT_EQ(ORVA_STOP_BROADCAST_CLIENT_RECORD(handle, stream, 0, LongWait), 0u);
  EXPECT_TRUE(Seen(stream).failedFiles.empty());
  return ReadMediaFile(name);
}

Received Client::Seen(uint32_t stream) const {
  const std::lock_guard guard(lock);
  return streams[stream];
}

std::vector<Failure> Client::Failures() const {
  const std::lock_guard guard(lock);
  return failures;
}

int Client::EndsOfStream() const {
  const std::lock_guard guard(lock);
  return endsOfStream;
}

bool Client::WaitForFrame(int number, uint32_t stream) const {
  return WaitUntil([&] {
    const std::lock_guard guard(lock);
    return !streams[stream].numbers.empty() && streams[stream].numbers.back() >= number;
  });
}

bool Client::WaitForFailure(size_t count) const {
  return WaitUntil([&] { return Failures().size() >= count; }, std::chrono::seconds(60));
}

testing::AssertionResult IsUnbroken(const std::vector<int>& numbers, size_t count) {
  if (numbers.size() >= count && numbers[0] >= 0 && numbers == Counting(numbers[0], int(numbers.size())))
    return testing::AssertionSuccess();
  return testing::AssertionFailure() << testing::PrintToString(numbers) << " of " << numbers.size();
}

} // namespace orva::test::client
