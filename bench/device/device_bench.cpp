// Runs a card at 60 frames a second with several record channels, a preview window and two clone views, and measures
// how many frames are lost, and where the CPU's time goes. Usage: device_bench [seconds]
#include "bench/checks.h"
#include "include/orva/device_recording.h"
#include "tests/support/media_file.h"
#include "tests/support/temporary_directory.h"
#include "tests/support/virtual_display.h"
#include "tests/support/wait.h"

#include <atomic>
#include <cstdio>
#include <cstring>
#include <sstream>

#include <unistd.h>

namespace orva::bench {
namespace {

// Sets up a simulated card through the environment, shows it in one preview window and two clones,
// records it on several channels, and samples the CPU time of the threads meanwhile. Texture
// paints over the lower part of each preview frame but keeps the number at the top, from which
// PrintFile later works out the losses. The order in Measure matters: the environment is set
// before the card is created, frames arrive before recording starts, the card's counter is read
// while the card exists, and the files are read after its destruction.
constexpr char CardName[] = "GU3925 PCI";
constexpr uint32_t FramesLostProperty = 60002;
constexpr int FrameRate = 60, ViewWidth = 960, ViewHeight = 540;

struct Load {
  int width, height;
  uint32_t channels, bitRate;
};

// The card's bars would cost the encoders next to nothing. This puts a textured frame that swings to and fro below
// the frame's number, at the price of one more copy of each frame.
class Texture {
 public:
  // YUY2 takes two bytes a pixel, so this is the top quarter of the frame: 1,036,800 bytes or 270
  // rows at 1920 x 1080.
  explicit Texture(const Load& load) : numberBytes(size_t(load.width) * 2 * load.height / 4) {
    constexpr int DifferentFrames = 20;
    for (int number = 0; number < DifferentFrames; ++number) {
      // The shift falls from 40 at number 0 to 0 at number 10 and is back at 36 for number 19, so
      // the cycle repeats without a jump.
      const int shift = 4 * std::abs(number - DifferentFrames / 2);
      textures.push_back(test::PaintFrame(ORVA_COLOR_YUY2, load.width, load.height, [&](int x, int y) {
        return test::Color{((x + shift) ^ y) & 0xFF, y * 255 / load.height, ((x + shift) * y >> 9) & 0xFF};
      }));
    }
  }

  static uint32_t OnFrame(void*, double, uint8_t* frame, uint32_t length, void* user) {
    if (!frame) return 0;
    Texture& texture = *static_cast<Texture*>(user);
    const std::vector<uint8_t>& next = texture.textures[texture.frames++ % texture.textures.size()];
    const size_t kept = texture.numberBytes;
    // A frame of another length is left as it is, as the copy could run past the end of either
    // buffer.
    if (length == next.size()) std::memcpy(frame + kept, &next[kept], length - kept);
    return 0;
  }

  // The callback counts here while Measure polls for the first frame, hence the atomic.
  std::atomic<size_t> frames = 0;

 private:
  const size_t numberBytes;
  std::vector<std::vector<uint8_t>> textures;
};

// Returns the CPU seconds of the threads that live now, added up by their names. Those of the encoders have the
// program's name.
std::map<std::string, double> ThreadSeconds() {
  // After the name come the state and ten more fields; the user and system times follow as fields
  // 14 and 15 of the line.
  constexpr int FieldsBeforeTimes = 11;
  std::map<std::string, double> seconds;
  for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task")) {
    std::string line, skipped;
    // A thread can end between the listing and the reading, and is then passed over.
    if (!std::getline(std::ifstream(thread.path() / "stat"), line)) continue;
    // A thread's name may contain spaces and brackets itself, so it reaches from the first opening
    // bracket to the last closing one.
    const size_t nameBegins = line.find('(') + 1, nameEnds = line.rfind(')');
    std::istringstream fields(line.substr(nameEnds + 1));
    for (int i = 0; i < FieldsBeforeTimes; ++i) fields >> skipped;
    double user = 0, system = 0;
    fields >> user >> system;
    // The times are in clock ticks: at 100 ticks a second, 250 ticks are 2.5 seconds.
    seconds[line.substr(nameBegins, nameEnds - nameBegins)] += (user + system) / double(sysconf(_SC_CLK_TCK));
  }
  return seconds;
}

void PrintCpuUse(int seconds) {
  std::map<std::string, double> before = ThreadSeconds();
  std::this_thread::sleep_for(std::chrono::seconds(seconds));
  double all = 0;
  for (const auto& [name, after] : ThreadSeconds()) {
    // A name that is new in the second sample counts from zero, as the map adds it here. Five CPU
    // seconds used over ten seconds make 50 %.
    const double share = 100 * (after - before[name]) / seconds;
    if (share >= 0.5) std::printf("  threads %-16s %5.0f %% of a core\n", name.c_str(), share);
    all += share;
  }
  std::printf("  all threads              %5.0f %% of a core\n", all);
}

void PrintFile(const std::string& path) {
  const std::vector<int> numbers = test::ReadMediaFile(path).video.at(0).Numbers();
  // Numbers from 5 to 604 mean 600 frames sent; if 597 are in the file, 3 are lost. Frames missing
  // before the first or after the last number do not show.
  const int sent = numbers.back() - numbers.front() + 1;
  std::printf("  file: %d frames sent, %d lost\n", sent, sent - int(numbers.size()));
}

void Measure(const Load& load, int seconds) {
  std::printf("%u channels of %dx%d at %d, H.264 and AAC, three views of %dx%d\n", load.channels, load.width,
              load.height, FrameRate, ViewWidth, ViewHeight);
  const std::string script = std::string(CardName) + "=format " + std::to_string(load.width) + "x" +
                             std::to_string(load.height) + " " + std::to_string(FrameRate);
  // The 1 replaces an earlier value, which the second call of Measure needs.
  setenv("ORVA_SIMULATED_DEVICES", script.c_str(), 1);
  const test::TemporaryDirectory directory;
  const auto fileOf = [&](uint32_t channel) { return directory.File(std::to_string(channel) + ".mp4"); };
  test::TestWindow windows[] = {
      {0, 0, ViewWidth, ViewHeight}, {ViewWidth, 0, ViewWidth, ViewHeight}, {0, ViewHeight, ViewWidth, ViewHeight}};
  Texture texture(load);

  void *card, *clones[2];
  Check(ORVA_CREATE(CardName, 0, windows[0].Handle(), &card, 0, 0));
  Check(ORVA_REGISTER_VIDEO_PREVIEW_CALLBACK(card, Texture::OnFrame, &texture));
  for (int i = 0; i < 2; ++i) Check(ORVA_CREATE_CLONE(card, windows[i + 1].Handle(), &clones[i], 0, 0));
  for (void* view : {card, clones[0], clones[1]}) Check(ORVA_RUN(view));
  Check(!test::WaitUntil([&] { return texture.frames > 0; }));
  for (uint32_t channel = 0; channel < load.channels; ++channel) {
    constexpr uint32_t ConstantRate = 1;
    Check(ORVA_SET_VIDEO_RECORD_PROPERTY(card, channel, ORVA_ENCODER_SOFTWARE, ORVA_VIDEO_H264, ConstantRate, ORVA_KEEP,
                                         load.bitRate, FrameRate, 0, 0, 0));
    Check(ORVA_SET_AUDIO_RECORD_PROPERTY(card, channel, ORVA_ENCODER_SOFTWARE, ORVA_AUDIO_AAC));
    Check(ORVA_START_RECORD(card, channel, fileOf(channel).c_str(), ORVA_CHANNEL_DEFAULT, 0, 0, 0, 0, nullptr));
  }
  PrintCpuUse(seconds);
  uint32_t lost = 0;
  Check(ORVA_GET_DEVICE_CUSTOM_PROPERTY(card, FramesLostProperty, &lost));
  std::printf("  card: %u frames lost because the capture thread was late\n", lost);
  // The clones go before the card they were made from. No channel is stopped by itself, so
  // destroying the card has to complete the files that are read next.
  for (void* view : {clones[0], clones[1], card}) Check(ORVA_DESTROY(view));
  for (uint32_t channel = 0; channel < load.channels; ++channel) PrintFile(fileOf(channel));
}

} // namespace
} // namespace orva::bench

int main(int count, char** arguments) {
  using namespace orva::bench;
  const int seconds = count > 1 ? std::max(1, std::atoi(arguments[1])) : 10;
  const orva::test::VirtualDisplay display(2 * ViewWidth, 2 * ViewHeight);
  Measure({1920, 1080, 2, 12'000'000}, seconds);
  Measure({1280, 720, 4, 6'000'000}, seconds);
}
