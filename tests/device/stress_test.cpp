// This host calls exports at random, from several threads and from every callback, until it destroys the device.
#include "include/orva/overlay.h"
#include "include/orva/synchronized_recording.h"
#include "tests/device/host.h"

#include <random>
#include <set>

namespace orva::test {
namespace {

using namespace std::chrono_literals;

// One random number below Choices also serves as a channel in the deeds, so Choices must not
// exceed Channels.
constexpr uint32_t Channels = 4, Choices = 4, WithoutLimit = 0xFFFFFFFF;

// Returns a number from 0 to below - 1, so below must not be 0. Each thread has its own generator
// and needs no lock. The shared counter gives each a different seed: if it starts at 0, the first
// three threads get 1, 2 and 3.
uint32_t Random(size_t below) {
  static std::atomic<uint32_t> seed = uint32_t(testing::UnitTest::GetInstance()->random_seed());
  thread_local std::mt19937 generator(++seed);
  return uint32_t(generator() % below);
}

// Holds the device under test and the record of what it reported. Outside threads call
// DoAnything(), and the device's callbacks arrive in OnCallback(), which now and then does the
// same from inside. The lists of started and finished names are compared only after everything has
// come to rest.
class WildHost {
 public:
  WildHost(const TemporaryDirectory& directory, const char* name)
      : directory(directory), card(Small, name), device(card) {
    // The device already runs when the callbacks are registered, so registration itself meets live
    // samples.
    card.Run();
    Listen();
  }

  void DoAnything();
  void StartRecord(uint32_t channel);
  // Any other refusal is fine, because another thread may have stopped the channel or destroyed
  // the device first.
  void StopRecord(uint32_t channel) {
    EXPECT_NE(ORVA_STOP_RECORD(device, channel, Random(2), WithoutLimit), ORVA_STATUS_FAILED);
  }
  // The atomic counter makes each name unique across threads. Without that, a file reported twice
  // could not be told from two files of one name.
  std::string NewName(const char* ending) { return directory.File(std::to_string(++names) + ending); }

  std::atomic<int> frames = 0;           // counted by the record callbacks
  Shared<Texts> started, done, failures; // names of files, the last with the reason
  std::atomic<bool> destroysInCallback = false;

  // Only a reference, so the directory must outlive the host.
  const TemporaryDirectory& directory;
  Card card;
  // Copied from card, which must therefore be declared above it. It stays the same while another
  // thread destroys the card, so callers can go on using the handle.
  void* const device;

 private:
  void Listen();
  void OnCallback();

  // Serves callbacks of different signatures: the types are deduced from the parameter at each
  // registration. The user pointer is taken as the last argument, such as index 4 of the five in
  // an audio preview callback. Result() gives 0 for a number and is also valid for void.
  template <class Result, class... Arguments>
  static Result OnAnything(Arguments... arguments) {
    static_cast<WildHost*>(std::get<sizeof...(Arguments) - 1>(std::tuple(arguments...)))->OnCallback();
    return Result();
  }
  static uint32_t OnFrame(void*, uint32_t, double, uint8_t* data, uint32_t, uint32_t, void* user) {
    WildHost& host = *static_cast<WildHost*>(user);
    // Adds 1 for a call with data and 0 for one without. It must come before OnCallback(), which
    // may destroy the device.
    host.frames += data != nullptr;
    host.OnCallback();
    return 0;
  }
  static void OnDone(void*, uint32_t, const char* name, void* user) {
    WildHost& host = *static_cast<WildHost*>(user);
    // Noted first, since OnCallback() may destroy the device or start something else on this
    // channel.
    Note(host.done, name);
    host.OnCallback();
  }
  static void OnFailure(void*, uint32_t, const char* name, uint32_t reason, void* host) {
    Note(static_cast<WildHost*>(host)->failures, name + (": " + std::to_string(reason)));
  }

  std::atomic<int> names = 0;
};

void WildHost::StartRecord(uint32_t channel) {
  constexpr const char* endings[] = {".mp4", ".ts", ".flv", ".avi"};
  constexpr uint32_t flags[] = {0, ORVA_CHANNEL_KEEP, ORVA_CHANNEL_KEEP | ORVA_RECORD_VIDEO_ONLY,
                                ORVA_CHANNEL_START_PAUSED};
  const std::string name = NewName(endings[Random(std::size(endings))]);
  // Only an accepted start is noted, as only that must be reported later. The file may already be
  // done by the time its name gets here, so the two lists have no common order.
  if (card.Record(channel, name, flags[Random(std::size(flags))]) == 0) Note(started, name);
}

void StartFailsafeCopy(WildHost& host, uint32_t channel) {
  void* growing = nullptr;
  // The "-copy" in the name is what the final count of frames goes by to leave these files out.
  // They are not noted as started either, so no report is demanded for them.
  ORVA_START_FAILSAFE_RECORD(host.device, channel, host.NewName("-copy.mp4").c_str(), Random(Channels), &growing, 1,
                             nullptr);
}

void ChangeSignal(WildHost& host, uint32_t choice) {
  // Indexed by choice, so it needs an entry for each number below Choices.
  constexpr std::string_view commands[Choices] = {"signal off", "signal on", "signal on,format 160x120 50",
                                                  "signal on,format 320x180 60"};
  ORVA_SET_DEVICE_CUSTOM_PROPERTY_EX(host.device, 60000, commands[choice].data(), uint32_t(commands[choice].size()));
}

void UseCloneView(WildHost& host, uint32_t) {
  void* clone = nullptr;
  // A refusal is allowed, as the device may be gone. Once the clone exists, running and destroying
  // it must succeed whatever the other threads do to the device meanwhile.
  if (ORVA_CREATE_CLONE(host.device, 0, &clone, 0, 0)) return;
  EXPECT_EQ(ORVA_RUN(clone), 0u);
  ORVA_RESUME_RECORD(clone, Random(Channels));
  EXPECT_EQ(ORVA_DESTROY(clone), 0u);
}

void CopyPreview(WildHost& host, uint32_t) {
  // Room for 320x180 at 4 bytes a pixel, 230400 bytes. That is the largest picture among the
  // formats that this host sets.
  std::vector<uint8_t> buffer(320 * 180 * 4);
  uint32_t size = uint32_t(buffer.size());
  ORVA_COPY_VIDEO_PREVIEW_BUFFER(host.device, nullptr, ORVA_COLOR_BGRA32, buffer.data(), &size);
  ORVA_COPY_AUDIO_PREVIEW_BUFFER(host.device, nullptr, buffer.data(), &size);
}

// What stops the source is rare, or there would be no samples to meet.
struct Action {
  // From 1 to 8, the chance in eighths that this action is kept once it has been drawn.
  uint32_t weight;
  void (*call)(WildHost& host, uint32_t choice);
};
// Resuming weighs 8 against 3 for pausing, because channels may also start paused and would
// otherwise seldom deliver frames. The weights add up to 74, so a plain stop is about one deed in
// 74.
constexpr Action deeds[] = {
    {8, [](WildHost& host, uint32_t channel) { host.StartRecord(channel); }},
    {4, [](WildHost& host, uint32_t channel) { host.StopRecord(channel); }},
    {4, StartFailsafeCopy},
    {3, [](WildHost& host, uint32_t channel) { ORVA_PAUSE_RECORD(host.device, channel); }},
    {8, [](WildHost& host, uint32_t channel) { ORVA_RESUME_RECORD(host.device, channel); }},
    {4, [](WildHost& host, uint32_t channel) { ORVA_SEGMENT_RECORD(host.device, channel); }},
    {4, [](WildHost& host, uint32_t channel) { Encoding{.bFrames = Random(3)}.Apply(host.device, channel); }},
    {4, [](WildHost& host, uint32_t channel) { ORVA_SET_AUDIO_RECORD_PROPERTY(host.device, channel, 0, Random(2)); }},
    {4,
     [](WildHost& host, uint32_t channel) {
       ORVA_SET_VIDEO_RECORD_DYNAMIC_PROPERTY_EX(host.device, channel, Random(2), 5000, 500'000 * (channel + 1), 3);
     }},
    {4,
     [](WildHost& host, uint32_t channel) {
       ORVA_SET_METADATA_RECORD_HEADER(host.device, channel, "title", nullptr, nullptr, nullptr, nullptr, nullptr);
       ORVA_SET_METADATA_RECORD_DATA_BUFFER(host.device, channel, reinterpret_cast<const uint8_t*>("data"), 4, 0, 0);
     }},
    {4,
     [](WildHost& host, uint32_t choice) {
       // All snapshots share one file name, so two of them may meet on it.
       ORVA_SNAPSHOT_BMP(host.device, host.directory.File("a.bmp").c_str(), choice % 2, choice * 5);
     }},
    {4,
     [](WildHost& host, uint32_t choice) {
       ORVA_SET_OSD_TEXT(host.device, 0, 0, 60, 0, 0, "x", "", 0, 12, 0xFFFFFFFF, 0, 255, 0, 0, choice % 3, 0);
     }},
    {4, UseCloneView},
    {4, CopyPreview},
    {6, [](WildHost& host, uint32_t choice) { ORVA_RUN_EX(host.device, choice); }},
    {1, [](WildHost& host, uint32_t) { ORVA_STOP(host.device); }},
    {2, ChangeSignal},
    {1, [](WildHost& host, uint32_t choice) { ORVA_SET_VIDEO_DEINTERLACE(host.device, choice % 2); }},
    {1, [](WildHost& host, uint32_t choice) { ORVA_SET_AUDIO_INPUT(host.device, choice % 3); }},
};

// Draws an entry evenly, then keeps it with a chance of weight / 8, or draws again. Random(8) is
// at most 7, so weight 8 is always kept and weight 1 once in eight times. A weight above Heaviest
// would gain nothing, and one of 0 would never be chosen.
void WildHost::DoAnything() {
  constexpr uint32_t Heaviest = 8;
  const Action* action;
  do action = &deeds[Random(std::size(deeds))];
  while (Random(Heaviest) >= action->weight);
  action->call(*this, Random(Choices));
}

void WildHost::OnCallback() {
  // Eleven of twelve callbacks return at once. Otherwise the exports would hold up the threads
  // that deliver the samples, and actions that bring on further callbacks would pile up.
  if (Random(12)) return;
  if (destroysInCallback)
    card.Destroy();
  else
    DoAnything();
}

void WildHost::Listen() {
  ORVA_REGISTER_VIDEO_PREVIEW_CALLBACK(device, OnAnything, this);
  ORVA_REGISTER_AUDIO_PREVIEW_CALLBACK(device, OnAnything, this);
  ORVA_REGISTER_VIDEO_HARDWARE_ENCODER_CALLBACK(device, 0, OnAnything, this);
  ORVA_REGISTER_SNAPSHOT_DONE_CALLBACK(device, OnAnything, this);
  ORVA_REGISTER_SNAPSHOT_STREAM_CALLBACK(device, OnAnything, this);
  ORVA_REGISTER_SIGNAL_REMOVED_CALLBACK(device, OnAnything, this);
  ORVA_REGISTER_FORMAT_CHANGED_CALLBACK(device, OnAnything, this);
  // The media callback goes to channels 1 and 3 only, so that recording is tried both with and
  // without it. OnFrame is used for video alone, since its count is compared with the video frames
  // in the files.
  for (uint32_t channel = 0; channel < Channels; ++channel) {
    ORVA_REGISTER_VIDEO_RECORD_CALLBACK(device, channel, OnFrame, this);
    ORVA_REGISTER_AUDIO_RECORD_CALLBACK(device, channel, OnAnything, this);
    ORVA_REGISTER_RECORD_DONE_CALLBACK(device, channel, OnDone, this);
    ORVA_REGISTER_RECORD_FAIL_CALLBACK(device, channel, OnFailure, this);
    if (channel % 2) ORVA_REGISTER_MEDIA_RECORD_CALLBACK(device, channel, OnAnything, this);
  }
}

// The group takes the channels 1 and 2 from the other callers, as they take them from it.
void DriveGroup(std::stop_token stop, WildHost& host) {
  // Both channels write to this one name, and it is reused at each start.
  const std::string name = host.NewName(".ts");
  void* group = nullptr;
  ASSERT_EQ(ORVA_CREATE_SYNCHRONIZED_RECORD(&group, 2, name.c_str(), host.device, 1, name.c_str(), host.device, 2), 0u);
  while (!stop.stop_requested()) {
    ORVA_START_SYNCHRONIZED_RECORD(group, ORVA_CHANNEL_DEFAULT, 0, 0, nullptr);
    std::this_thread::sleep_for(Random(200) * 1ms);
    // Half of the time the group is left as it is, so the next start meets one that may still be
    // recording.
    if (Random(2)) ORVA_STOP_SYNCHRONIZED_RECORD(group, Random(2), WithoutLimit);
  }
  // The stop request comes when the callers are joined, after the wait for the device's
  // destruction. The group must still be destroyed without an error then.
  EXPECT_EQ(ORVA_DESTROY_SYNCHRONIZED_RECORD(group), 0u);
}

struct Round {
  const char *name, *card;
  bool destroysInCallback = false, hasGroup = false;
};
const Round rounds[] = {{"Encoded", PlainCard},
                        {"EncodedAndDestroyedInCallback", PlainCard, true},
                        {"EncodedInGroup", PlainCard, false, true},
                        {"OnBoard", "EJ2461 PCI"},
                        {"OnBoardAndDestroyedInCallback", "EJ2461 PCI", true}};
void PrintTo(const Round& round, std::ostream* out) { *out << round.name; }
class DeviceStress : public WithDirectory, public testing::WithParamInterface<Round> {};

TEST_P(DeviceStress, EveryRecordingIsReportedOnceAndHoldsTheFramesThatItsCallbackSaw) {
  // Counted before the device exists, as the measure for the threads left over at the end.
  const size_t threads = ThreadsAtRest();
  WildHost host(directory, GetParam().card);
  std::chrono::steady_clock::duration destroying{};
  {
    // Leaving this scope asks each jthread to stop and joins it. That happens after the wait for
    // the destruction, so exports are called before, during and after it.
    std::vector<std::jthread> callers;
    for (int caller = 0; caller < 3; ++caller)
      callers.emplace_back([&](std::stop_token stop) {
        for (; !stop.stop_requested(); std::this_thread::sleep_for(Random(30) * 1ms)) host.DoAnything();
      });
    if (GetParam().hasGroup) callers.emplace_back(DriveGroup, std::ref(host));
    // Both conditions must hold, so that the destruction meets a device with many recordings
    // behind it and frames flowing.
    EXPECT_TRUE(WaitUntil([&] { return host.started.Get().size() >= 20 && host.frames >= 100; }, 90s));
    // From here on, the next callback that gets past the one in twelve destroys the device instead
    // of acting.
    host.destroysInCallback = GetParam().destroysInCallback;
    const auto begun = std::chrono::steady_clock::now();
    if (!host.destroysInCallback) host.card.Destroy();
    destroying = std::chrono::steady_clock::now() - begun;
    EXPECT_TRUE(WaitUntil([&] { return host.card.isDestroyed.load(); }));
  }
  // The callers are joined by now, so a higher count would mean threads of the device that
  // outlived it.
  ASSERT_TRUE(WaitUntil([&] { return ThreadCount() <= threads; }));

  std::set<std::string> reported;
  size_t written = 0;
  for (const std::string& name : host.done.Get()) {
    // insert() gives false for a name that is already there, which means that a recording was
    // reported twice.
    EXPECT_TRUE(reported.insert(name).second) << name;
    const MediaFile file = ReadMediaFile(name);
    // A recording may end before it gets a frame, for instance one that started paused. Such a
    // file counts as reported, but its errors are not looked at.
    if (file.video.empty() || file.video[0].frames.empty()) continue;
    EXPECT_EQ(file.errors, Texts{}) << name;
    if (name.find("-copy") == std::string::npos) written += file.video[0].frames.size();
  }
  // The other direction: a start that was accepted must not vanish without a report, even if the
  // device was destroyed during it.
  for (const std::string& name : host.started.Get()) EXPECT_TRUE(reported.contains(name)) << name;
  EXPECT_EQ(host.failures.Get(), Texts{});
  if (GetParam().hasGroup) return; // its file is made anew at every start, and is not reported
  EXPECT_GE(written, size_t(host.frames));
  // A destroy inside a callback, or one that has waited two seconds for a callback to return, calls no more. What the
  // encoders still held is then written all the same.
  if (!GetParam().destroysInCallback && destroying < 2s) {
    // With the usual destroy, the files hold neither more nor fewer frames than the callbacks were
    // given.
    EXPECT_EQ(written, size_t(host.frames));
  }
}

INSTANTIATE_TEST_SUITE_P(Rounds, DeviceStress, testing::ValuesIn(rounds));

} // namespace
} // namespace orva::test
