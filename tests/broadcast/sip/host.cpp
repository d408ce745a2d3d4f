#include "tests/broadcast/sip/host.h"

#include "include/orva/broadcast_client.h"
#include "include/orva/broadcast_server.h"
#include "tests/support/patterns.h"

namespace orva::test {
namespace {

constexpr uint32_t Width = 160, Height = 96, Rate = SyncMeter::Rate;
constexpr uint32_t Gop = 100000; // every key frame but the first has been asked for
constexpr size_t BlocksInSecond = 5;

Phone& Self(void* user) { return *static_cast<Phone*>(user); }

} // namespace

Phone::Phone(PhoneSettings wanted) : settings(std::move(wanted)) {
  if (ORVA_CREATE_SIP_CHATTER(settings.registrar.c_str(), nullptr, 0, "A \"test\"", settings.user.c_str(), Password,
                              &chatter, nullptr, settings.localPort, 60000, settings.transport))
    throw std::runtime_error("the phone can't register");
  ORVA_REGISTER_SIP_INCOMING_CALL_CALLBACK(
      chatter, [](void*, uint32_t format, void* user) { Self(user).Note("incoming", std::to_string(format)); }, this);
  ORVA_REGISTER_SIP_PEER_CONNECTED_CALLBACK(
      chatter, [](void*, const char* peer, void* user) { Self(user).Note("connected", peer); }, this);
  ORVA_REGISTER_SIP_PEER_DISCONNECTED_CALLBACK(
      chatter, [](void*, const char* peer, void* user) { Self(user).Note("disconnected", peer); }, this);
  EXPECT_EQ(ORVA_CREATE_SIP_SENDER(chatter, 3, &sender), 0u);
  EXPECT_EQ(ORVA_SET_VIDEO_BROADCAST_SERVER_PROPERTY(sender, 0, ORVA_ENCODER_SOFTWARE, settings.video, ORVA_COLOR_YV12,
                                                     Width, Height, Rate, 1, 8000, 300000, Gop, 0, 0, 0, 0, 0,
                                                     ORVA_BROADCAST_FLAG_NETWORK | ORVA_BROADCAST_FLAG_ENCODE),
            0u);
  StartSender(settings.audio);
  StartReceiver();
  feeder = std::jthread(std::bind_front(&Phone::Feed, this));
}

Phone::~Phone() {
  feeder = {};
  ORVA_DESTROY_BROADCAST_CLIENT(receiver);
  ORVA_DESTROY_BROADCAST_SERVER(sender);
  ORVA_DESTROY_SIP_CHATTER(chatter);
}

void Phone::StartSender(uint32_t audioFormat) {
  EXPECT_EQ(ORVA_SET_AUDIO_BROADCAST_SERVER_PROPERTY(sender, 0, ORVA_ENCODER_SOFTWARE, audioFormat, settings.channels,
                                                     16, settings.sampleRate),
            0u);
  EXPECT_EQ(ORVA_START_BROADCAST_SERVER(sender, nullptr), 0u);
}

void Phone::SetAudio(uint32_t format) {
  EXPECT_EQ(ORVA_STOP_BROADCAST_SERVER(sender), 0u);
  StartSender(format);
}

void Phone::StartReceiver() {
  EXPECT_EQ(ORVA_CREATE_SIP_RECEIVER(chatter, 4, &receiver, ORVA_ENCODER_SOFTWARE, 0, 0, 0), 0u);
  const auto onFormat = [](void*, uint32_t, uint32_t, uint32_t width, uint32_t height, uint32_t, double, uint32_t,
                           uint32_t channels, uint32_t, uint32_t sampleRate, void* user) {
    Phone& self = Self(user);
    const std::lock_guard guard(self.lock);
    std::tie(self.width, self.height, self.channels) = std::tuple(width, height, channels);
    if (std::exchange(self.sampleRate, sampleRate) != sampleRate) self.heard.clear();
  };
  const auto onFrame = [](void*, uint32_t, double time, uint8_t* frame, uint32_t length, void* user) {
    Phone& self = Self(user);
    const std::lock_guard guard(self.lock);
    if (!length || length != self.width * self.height * 3 / 2) return 0u;
    const RgbFrame image = ReadFrame(ORVA_COLOR_YV12, int(self.width), int(self.height), {frame, length});
    self.numbers.push_back(HasBars(image) ? ReadNumber(image) : -1);
    self.sync.TakeFrame(self.numbers.back(), time);
    return 0u;
  };
  const auto onAudio = [](void*, uint32_t, double time, uint8_t* pcm, uint32_t length, void* user) {
    Phone& self = Self(user);
    const std::lock_guard guard(self.lock);
    const size_t before = self.heard.size();
    for (size_t at = 0; self.channels && at + 1 < length; at += 2 * self.channels)
      self.heard.push_back(int16_t(pcm[at] | pcm[at + 1] << 8));
    self.sync.TakeAudio(std::span(self.heard).subspan(before), self.sampleRate, time);
    return uint32_t(ORVA_CLIENT_NO_DISPLAY);
  };
  ORVA_REGISTER_BROADCAST_CLIENT_CONNECTED_CALLBACK(receiver, onFormat, this);
  ORVA_REGISTER_VIDEO_DECODER_BROADCAST_CLIENT_CALLBACK(receiver, onFrame, this);
  ORVA_REGISTER_AUDIO_DECODER_BROADCAST_CLIENT_CALLBACK(receiver, onAudio, this);
  EXPECT_EQ(ORVA_START_BROADCAST_CLIENT(receiver, 0, 0, 0), 0u);
}

void Phone::Feed(std::stop_token stop) {
  const auto start = std::chrono::steady_clock::now();
  for (uint32_t number = 0; !stop.stop_requested(); ++number) {
    const auto timeOf = [](uint32_t of) { return 1 + double(of) / Rate; };
    const auto frame = NumberedFrame(ORVA_COLOR_YV12, Width, Height, number);
    ORVA_SET_VIDEO_BROADCAST_SERVER_UNCOMPRESSION_BUFFER(sender, 0, ORVA_COLOR_YV12, Width, Height, frame.data(),
                                                         uint32_t(frame.size()), timeOf(number));
    std::this_thread::sleep_until(start + std::chrono::microseconds(1'000'000ll * (number + 1) / Rate));
    if (number < settings.framesOfAudioLag) continue;
    const uint32_t heard = number - settings.framesOfAudioLag;
    const uint64_t first = uint64_t(heard) * settings.sampleRate / Rate,
                   end = (heard + 1ull) * settings.sampleRate / Rate;
    const auto block = Tone(settings.hertz, settings.sampleRate, settings.channels, first, end - first,
                            SyncMeter::AmplitudeOf(int(heard)));
    ORVA_SET_AUDIO_BROADCAST_SERVER_UNCOMPRESSION_BUFFER(sender, 0, reinterpret_cast<const uint8_t*>(block.data()),
                                                         uint32_t(2 * block.size()), timeOf(heard));
  }
}

void Phone::On(const std::string& kind, Action action) {
  const std::lock_guard guard(lock);
  actions[kind] = std::move(action);
}

void Phone::AnswerAll() {
  On("incoming", [](Phone& phone) { EXPECT_EQ(phone.Accept(), 0u); });
}

void Phone::Note(const std::string& kind, const std::string& value) {
  std::unique_lock guard(lock);
  const Action action = actions[kind];
  guard.unlock();
  if (action) action(*this);
  guard.lock();
  events.push_back(kind + " " + value);
}

Phone::Events Phone::Untold() const {
  const std::lock_guard guard(lock);
  return events;
}

testing::AssertionResult Phone::Told(const Events& expected) {
  const bool hasAll = WaitUntil([&] { return Untold().size() >= expected.size(); }, std::chrono::seconds(60));
  const std::lock_guard guard(lock);
  if (!hasAll || !std::equal(expected.begin(), expected.end(), events.begin(),
                             [](auto& start, auto& event) { return event.starts_with(start); }))
    return testing::AssertionFailure() << settings.user << " was told " << testing::PrintToString(events);
  events.erase(events.begin(), events.begin() + std::ssize(expected));
  return testing::AssertionSuccess();
}

testing::AssertionResult Phone::Sees() {
  constexpr ptrdiff_t Frames = 10;
  std::unique_lock guard(lock);
  numbers.clear();
  guard.unlock();
  const bool hasSeen = WaitUntil([&] {
    const std::lock_guard guard(lock);
    if (std::ssize(numbers) < Frames) return false;
    const auto first = numbers.end() - Frames;
    return *first >= 0 && std::adjacent_find(first, numbers.end(), std::greater_equal()) == numbers.end();
  });
  guard.lock();
  return testing::AssertionResult(hasSeen) << settings.user << " saw " << testing::PrintToString(numbers);
}

std::vector<int> Phone::FramesSeen() const {
  const std::lock_guard guard(lock);
  return numbers;
}

testing::AssertionResult Phone::IsInSync() const {
  return StaysInSync([this] {
    const std::lock_guard guard(lock);
    return sync.Lags();
  });
}

void Phone::Forget() {
  const std::lock_guard guard(lock);
  numbers = std::vector<int>();
  heard = std::vector<int16_t>();
}

std::span<const int16_t> Phone::Block(size_t index) const {
  const size_t size = sampleRate / BlocksInSecond;
  return (index + 1) * size <= heard.size() ? std::span(heard).subspan(index * size, size) : std::span<const int16_t>();
}

double Phone::Loudest(double hertz) const {
  const std::lock_guard guard(lock);
  double loudest = 0;
  for (size_t index = 0; !Block(index).empty(); ++index)
    loudest = std::max(loudest, AmplitudeAt(Block(index), sampleRate, hertz));
  return loudest;
}

testing::AssertionResult Phone::Hears(double hertz) {
  constexpr double Audible = 0.15; // baresip's tone has a quarter of full scale
  std::unique_lock guard(lock);
  heard.clear();
  guard.unlock();
  const bool hasHeard = WaitUntil([&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    return Loudest(hertz) > Audible;
  });
  const double loudest = Loudest(hertz);
  guard.lock();
  return testing::AssertionResult(hasHeard)
         << settings.user << " heard " << loudest << " in " << heard.size() << " samples";
}

} // namespace orva::test
