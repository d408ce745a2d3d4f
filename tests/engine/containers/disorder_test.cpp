// libavformat's muxers abort the process on some orders of packets. None of those may get through to them.
#include "engine/engine.h"
#include "tests/engine/containers/engine_writer.h"

#include <random>

namespace orva::test {
namespace {

// Each track runs on a clock of its own that stalls, goes back and leaps, and the tracks take turns at random.
void WriteInDisorder(EngineWriter& writer, const Clip& clip, int64_t longestLeap, std::minstd_rand& random) {
  std::vector<ClipPacket> tracks[2];
  for (const ClipPacket& packet : clip.packets) tracks[packet.isVideo].push_back(packet);
  size_t next[2] = {};
  int64_t offsets[2] = {};
  const auto leap = [&] {
    const int64_t size = std::uniform_int_distribution<int64_t>(0, longestLeap)(random) >> random() % 12;
    return random() % 3 ? size : -size;
  };
  for (size_t track = 0, turns = 0; turns < 2 * clip.packets.size(); ++turns) {
    if (random() % 8 == 0) track = !track;
    if (next[track] == tracks[track].size()) continue;
    ClipPacket packet = tracks[track][next[track]++];
    if (random() % 12 == 0) offsets[track] += leap();
    packet.dts += offsets[track];
    packet.pts += offsets[track] + (random() % 30 ? 0 : leap());
    writer.Write(packet);
    if (random() % 20 == 0) LUMSDK_FILE_SET_METADATA(writer.handle, packet.data.data(), 1, packet.dts + leap());
  }
}

class Disorder : public testing::TestWithParam<const char*> {};
INSTANTIATE_TEST_SUITE_P(, Disorder, testing::Values("wmv", "mp4", "fmp4", "mov", "flv", "ts", "m3u8", "avi"));

TEST_P(Disorder, NoTimingEndsTheProcessOrTheFile) {
  const char* const wanted = std::getenv("ORVA_DISORDER_ROUNDS");
  const int rounds = wanted ? std::atoi(wanted) : 24;
  const std::string name = std::string("a.") + GetParam();
  for (const uint32_t audio : {audio::Aac, audio::Pcm}) {
    const Clip clip(color::H264, audio, 45, audio == audio::Aac ? 2 : 0);
    const bool fillsGaps = audio == audio::Pcm || name == "a.avi";
    for (int round = 1; round <= rounds; ++round) {
      const TemporaryDirectory directory;
      EngineWriter writer(directory.File(name));
      if (!writer.Declare(clip)) break;
      std::minstd_rand random(round);
      WriteInDisorder(writer, clip, (fillsGaps || round % 2 ? 8 : 1'000'000) * OneSecond, random);
      EXPECT_TRUE(LUMSDK_DESTROY(writer.handle)) << "audio " << audio << ", round " << round;
    }
  }
}

} // namespace
} // namespace orva::test
