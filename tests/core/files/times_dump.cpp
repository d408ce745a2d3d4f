// TEMPORARY: writes many files, to compare packet times before and after a change.
#include "tests/core/files/clip_writer.h"

#include <iostream>
#include <random>

using namespace orva;
using namespace orva::test;

namespace {

// One variation of how the same clip is fed. The request goes to the writer, the other fields
// steer the feeding loop in main and the order and times that Sequence gives.
struct Setup {
  std::string what;
  FileRequest request;
  // This is added to the clock of audio packets only, so it sets the two media clocks apart and
  // leaves the packet times alone.
  int64_t audioClock = 0;
  int64_t clock = 987654 * OneSecond;
  int disorder = 0; // 1: small, 2: leaps
  bool cuts = false, metadata = false, lateAudio = false, emptyFirst = false;
  bool reference = false;
};

std::vector<ClipPacket> Sequence(const Clip& clip, const Setup& setup, std::minstd_rand& random) {
  std::vector<ClipPacket> packets = clip.packets;
  // Audio is sorted as if it were a fifth of a second later, so it arrives behind the video while
  // its times stay the same. The sort is stable to keep packets with equal keys in their order.
  if (setup.lateAudio)
    std::ranges::stable_sort(packets, {},
                             [](const ClipPacket& s) { return s.decodeTime + !s.isVideo * OneSecond / 5; });
  if (!setup.disorder) return packets;
  const int64_t longest = setup.disorder == 1 ? OneSecond / 10 : 8 * OneSecond;
  // Index 0 is for audio and 1 for video. An offset stays in force for all later packets of its
  // kind and the next leap adds to it.
  int64_t offsets[2] = {};
  for (ClipPacket& packet : packets) {
    const auto leap = [&] {
      // The shift by 0 to 11 bits makes small leaps common and long ones rare: 8 seconds shifted
      // by 11 are about 4 ms. Each call of random() moves the generator on, so one call more or
      // less changes all leaps that follow.
      const int64_t size = int64_t(random() % uint64_t(longest + 1)) >> random() % 12;
      // Two leaps out of three go forward and one goes back.
      return random() % 3 ? size : -size;
    };
    if (random() % 12 == 0) offsets[packet.isVideo] += leap();
    // Both times move by the same amount, so the distance between decoding and presentation is
    // kept.
    packet.decodeTime += offsets[packet.isVideo];
    packet.presentationTime += offsets[packet.isVideo];
  }
  return packets;
}

} // namespace

int main(int, char** arguments) {
  const std::string root = arguments[1];
  const uint32_t counts = record_flag::VideoTimesFromCount | record_flag::AudioTimesFromBytes;
  // The name becomes part of the directory, so it must differ from setup to setup, or two of them
  // would write to the same place.
  const Setup setups[] = {
      {.what = "plain"},
      {.what = "audiolater", .audioClock = OneSecond / 4},
      {.what = "audioearlier", .audioClock = -OneSecond / 10},
      {.what = "ownclock", .audioClock = -900000 * OneSecond},
      {.what = "zero", .clock = 0},
      {.what = "reference", .reference = true},
      {.what = "offsets", .request = {.segmentSeconds = 0.7, .videoOffset = 0.2, .audioOffset = 0.5}},
      {.what = "negative", .request = {.videoOffset = 0, .audioOffset = -0.2}},
      {.what = "negativecut", .request = {.segmentSeconds = 0.5, .videoOffset = -0.3, .audioOffset = 0.1}, .metadata = true},
      {.what = "segments", .request = {.segmentSeconds = 0.7}, .metadata = true},
      {.what = "size", .request = {.segmentKilobytes = 20}},
      {.what = "counts", .request = {.segmentSeconds = 0.7, .flags = counts}, .metadata = true},
      {.what = "countsdisorder", .request = {.segmentSeconds = 0.7, .flags = counts}, .disorder = 1},
      {.what = "audiodecides", .request = {.segmentSeconds = 0.7, .flags = record_flag::AudioDecidesSegments}},
      {.what = "lateaudio", .request = {}, .cuts = true, .lateAudio = true},
      {.what = "lateaudiometa", .request = {}, .cuts = true, .metadata = true, .lateAudio = true},
      {.what = "passthrough", .request = {.flags = record_flag::PassThrough}, .metadata = true},
      {.what = "empty", .emptyFirst = true},
      {.what = "jitter", .request = {.segmentSeconds = 0.7}, .disorder = 1, .metadata = true},
      {.what = "jitter2", .disorder = 1},
      {.what = "leaps", .request = {.segmentSeconds = 3}, .disorder = 2, .metadata = true},
      {.what = "leaps2", .disorder = 2},
      {.what = "two", .request = {.videoStreams = 2, .audioStreams = 2, .segmentSeconds = 0.7}, .metadata = true},
  };
  const std::tuple<const char*, std::vector<uint32_t>> containers[] = {
      {"avi", {audio::Pcm}},          {"mp4", {audio::Aac, audio::Pcm, NoAudio, audio::Mp3}},
      {"fmp4", {audio::Aac}},         {"mov", {audio::Aac, audio::Pcm}},
      {"flv", {audio::AacAdts}},      {"ts", {audio::AacAdts, audio::Mp2, NoAudio}},
      {"m3u8", {audio::AacAdts}},     {"asf", {audio::Aac, audio::Pcm}},
      {"wmv", {audio::Aac}},          {"wav", {audio::Pcm}},
      {"mp3", {audio::Mp3}},          {"dcm", {audio::Pcm}}};
  for (const auto& [extension, sounds] : containers)
    for (const uint32_t sound : sounds)
      for (const uint32_t bFrames : {0, 2, 4}) {
        // Files with sound alone run once, without the variants for B frames.
        const bool isSound = std::string(extension) == "wav" || std::string(extension) == "mp3";
        if (isSound && bFrames) continue;
        const Clip clip(color::H264, sound, 90, bFrames);
        for (const Setup& setup : setups) {
          // The generator starts anew for each setup with a seed that depends only on bFrames. Two
          // runs of the program therefore feed the same leaps, and jitter and jitter2 get the same
          // packets.
          std::minstd_rand random(bFrames + 7);
          const std::string directory = root + "/" + extension + "_" + std::to_string(int(sound)) + "_b" +
                                        std::to_string(bFrames) + "_" + setup.what;
          std::filesystem::create_directories(directory);
          ClipWriter writer;
          FileRequest request = setup.request;
          request.name = directory + "/a." + extension;
          // A refusal is part of the output and not an error, so the remaining combinations still
          // run.
          if (!writer.Start(clip, request)) {
            std::cout << directory << " refused\n";
            continue;
          }
          const int64_t clock = setup.clock;
          if (setup.reference) { // far in the past: the media clock has no part in it
            writer.SetStartReference(0, clock - OneSecond / 3);
          }
          size_t fed = 0, refused = 0;
          // Two packets without data, one of each kind, go in before the clip. Their results are
          // not counted as refused.
          if (setup.emptyFirst) {
            writer.Feed({true, true, 0, 0, {}}, clock);
            writer.Feed({false, true, 0, 0, {}}, clock);
          }
          for (const ClipPacket& packet : Sequence(clip, setup, random)) {
            if (setup.cuts && packet.isVideo && fed % 50 == 3) writer.RequestSegment();
            // Audio packets also go to as many streams as there are video streams, so a setup
            // needs equal numbers of both. The second stream runs a ninth of a second ahead on the
            // clock.
            for (uint32_t stream = 0; stream < request.videoStreams; ++stream)
              refused += !writer.Feed(packet, clock + stream * OneSecond / 9 + (packet.isVideo ? 0 : setup.audioClock), stream);
            // The counter goes up here when there is metadata and at the end of the loop when
            // there is none, so it rises once per packet either way. A note follows packets 15,
            // 35, 55 and so on, and those at 15, 55 and 95 are dated a twentieth of a second
            // before their packet.
            if (setup.metadata && ++fed % 20 == 15)
              writer.SetMetadata(reinterpret_cast<const uint8_t*>("note"), 4,
                                 clock + packet.decodeTime - (fed % 40 == 15 ? OneSecond / 20 : 0), 0);
            fed += !setup.metadata;
          }
          const bool stopped = writer.Stop();
          // The root is cut off, so the output of two runs into different roots can be compared
          // line by line.
          std::cout << directory.substr(root.size()) << " refused " << refused << " stopped " << stopped << "\n";
        }
      }
  return 0;
}
