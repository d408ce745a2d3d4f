// These tests record every container with every codec, in each way that the library has of writing a file.
#include "tests/broadcast/client/host.h"
#include "tests/device/host.h"
#include "tests/recording/host.h"
#include "tests/support/numbered_clip.h"

#include <map>

namespace orva::test {
namespace {

// Crosses a table of containers with a list of codec pairs and records them through a recorder and
// through a capture card, then sends prepared clips through a broadcast client into the same
// containers. `StoredCodecs` predicts for the first two what a file will hold or that the start
// must fail, and the clips bring their own expectations. Pictures carry numbers, so a finished
// file is checked for its codecs, its exact frames and the length of its audio. The position in
// `containers` is also the client's stream number.
constexpr uint32_t H264 = ORVA_VIDEO_H264, H265 = ORVA_VIDEO_H265, Av1 = ORVA_VIDEO_AV1, Mpeg2 = ORVA_VIDEO_MPEG2;
constexpr uint32_t Pcm = ORVA_AUDIO_PCM, Aac = ORVA_AUDIO_AAC, Adts = ORVA_AUDIO_AAC_ADTS, Mp2 = ORVA_AUDIO_MP2,
                   Mp3 = ORVA_AUDIO_MP3, Ac3 = ORVA_AUDIO_AC3;

// The keys are the library's constants, the values the names that `ReadMediaFile` reports.
const std::map<uint32_t, std::string> videoNames = {
    {H264, "h264"}, {H265, "hevc"}, {Av1, "av1"}, {Mpeg2, "mpeg2video"}};
const std::map<uint32_t, std::string> audioNames = {{Pcm, "pcm_s16le"}, {Aac, "aac"}, {Adts, "aac"},
                                                    {Mp2, "mp2"},       {Mp3, "mp3"}, {Ac3, "ac3"}};

struct Container {
  const char* extension;
  std::set<uint32_t> video, audio;
  uint32_t inPlaceOfPcm = Aac; // where it doesn't hold that
  // `~0u` means that no codec is forced.
  uint32_t encodedTo = ~0u;    // all audio, if set
  // Chooses the containers that `OfARecorder` also receives through the callback.
  bool isStreamed = false;     // to the media callback
  // Changes two expectations: MP2 is reported as "mp3", and AV1 is never accompanied by PCM.
  bool isMp4 = false;
};
// Must stand above `containers`, whose entries copy these sets while the globals are initialized
// in order.
const std::set<uint32_t> allVideo = {H264, H265, Av1, Mpeg2}, allAudio = {Pcm, Aac, Adts, Mp2, Mp3, Ac3};
// GoogleTest finds this by its name and prints the extension in place of the object's raw bytes.
void PrintTo(const Container& container, std::ostream* out) { *out << container.extension; }

const Container containers[] = {
    {.extension = "mp4", .video = allVideo, .audio = allAudio, .isStreamed = true, .isMp4 = true},
    {.extension = "fmp4", .video = allVideo, .audio = allAudio, .isStreamed = true, .isMp4 = true},
    {.extension = "jux", .video = allVideo, .audio = allAudio, .isMp4 = true},
    {.extension = "mov", .video = {H264, H265, Mpeg2}, .audio = allAudio},
    {.extension = "ts", .video = {H264, H265, Mpeg2}, .audio = {Aac, Adts, Mp2, Mp3, Ac3}, .isStreamed = true},
    {.extension = "m3u8", .video = {H264, H265, Mpeg2}, .audio = {Aac, Adts, Mp2, Mp3, Ac3}, .isStreamed = true},
    {.extension = "flv", .video = {H264}, .audio = {Aac, Adts, Mp3}, .isStreamed = true},
    {.extension = "wmv", .video = {H264, Av1, Mpeg2}, .audio = {Pcm, Aac, Adts, Mp2, Mp3}},
    {.extension = "avi", .video = allVideo, .audio = allAudio, .encodedTo = Pcm},
};

struct Codecs {
  uint32_t video, audio;
};
// One of the two is the usual one, since they hardly meet.
const Codecs combinations[] = {{H264, Pcm}, {H264, Aac}, {H264, Adts}, {H264, Mp2}, {H264, Mp3},  {H264, Ac3},
                               {H265, Pcm}, {H265, Aac}, {Av1, Pcm},   {Av1, Aac},  {Mpeg2, Pcm}, {Mpeg2, Aac}};

// MP4 has one name for all layers of MPEG audio.
std::string AudioNameIn(const Container& container, const std::string& name) {
  return container.isMp4 && name == "mp2" ? "mp3" : name;
}

// Returns what a file has when these codecs were asked for. It is empty where the start must fail.
std::optional<std::pair<std::string, std::string>> StoredCodecs(const Container& container, const Codecs& codecs) {
  uint32_t audio = container.encodedTo == ~0u ? codecs.audio : container.encodedTo;
  const bool hasNoRoom = codecs.video == Av1 && container.isMp4;
  // The replacement comes before the test of what is held, so PCM in TS becomes AAC and succeeds,
  // as does PCM beside AV1 in MP4. Other codecs are not replaced: MP2 in FLV gives no value, and
  // the start must fail. For AVI the audio is already PCM by now, whatever was asked for.
  if (audio == Pcm && (hasNoRoom || !container.audio.contains(Pcm))) audio = Aac;
  if (!container.video.contains(codecs.video) || !container.audio.contains(audio)) return std::nullopt;
  return std::pair(videoNames.at(codecs.video), AudioNameIn(container, audioNames.at(audio)));
}

void ExpectFile(const std::string& path, const std::pair<std::string, std::string>& codecs, int firstNumber,
                int frames) {
  SCOPED_TRACE(path);
  const MediaFile file = ReadMediaFile(path);
  EXPECT_TRUE(Plays(file, 1, 1));
  // The lines below index the first tracks. If one is missing, `Plays` has already reported it.
  if (file.video.empty() || file.audio.empty()) return;
  EXPECT_EQ(std::pair(file.video[0].codec, file.audio[0].codec), codecs);
  EXPECT_EQ(file.video[0].Numbers(), Counting(firstNumber, frames));
  EXPECT_NEAR(file.audio[0].Seconds(), frames / 30.0, 0.1);
}

class Combinations : public testing::TestWithParam<Container> {
 protected:
  // Comes before `extension`, which is initialized from it.
  const Container& container = GetParam();
  const std::string extension = container.extension;
  TemporaryDirectory directory;
};

// Records each pair in up to three ways: into files that are split, into one growing file, and to
// the callback.
TEST_P(Combinations, OfARecorder) {
  constexpr int Frames = 30;
  Recorder recorder;
  std::string streamed;
  for (const Codecs& codecs : combinations) {
    SCOPED_TRACE(videoNames.at(codecs.video) + " " + std::to_string(codecs.audio));
    const auto stored = StoredCodecs(container, codecs);
    recorder.Set({.video = codecs.video, .audio = codecs.audio});
    const std::string path = directory.File("a." + extension), growingPath = directory.File("growing." + extension);
    // Half a second at 30 frames a second ends the first file after 15 frames. Frames 0 to 14
    // belong in "a" and 15 to 29 in "a.1".
    EXPECT_EQ(recorder.Start(path, Direct, 0.5), uint32_t(stored ? 0 : ORVA_STATUS_NO_WRITER));
    if (!stored) continue;
    recorder.Feed(0, Frames);
    recorder.Stop();
    ExpectFile(path, *stored, 0, Frames / 2);
    ExpectFile(directory.File("a.1." + extension), *stored, Frames / 2, Frames / 2);
    // Left in place, this file could pass for the next pair's second one if that was never
    // written.
    std::filesystem::remove(directory.File("a.1." + extension));

    void* growing = nullptr;
    // No limit is given here, so all 30 frames must be in the one file.
    EXPECT_EQ(ORVA_START_TIMESHIFT_SHARE_RECORD(recorder.number, growingPath.c_str(), &growing, Direct, 0, 0, nullptr),
              0u);
    recorder.Feed(0, Frames);
    recorder.Stop();
    ExpectFile(growingPath, *stored, 0, Frames);
    if (!container.isStreamed) continue;

    // The callback only appends, and the string still holds the stream of the pair before.
    streamed.clear();
    recorder.On(ORVA_REGISTER_MEDIA_SHARE_RECORD_CALLBACK,
                [&](double, uint8_t* data, uint32_t length) { streamed.append(data, data + length); });
    // The name only selects the container by its extension. The bytes that are checked come
    // through the callback.
    EXPECT_EQ(recorder.Start("a." + extension, ORVA_RECORD_ENCODE | ORVA_RECORD_ON_FEEDING_THREAD), 0u);
    recorder.Feed(0, Frames);
    recorder.Stop();
    // What arrives for a playlist is the transport stream itself, so it is stored under that
    // extension for reading.
    ExpectFile(directory.Write("streamed." + (extension == "m3u8" ? "ts" : extension), streamed), *stored, 0, Frames);
    // Otherwise the file recordings of the next pair would be appended to the string too.
    ORVA_REGISTER_MEDIA_SHARE_RECORD_CALLBACK(recorder.number, nullptr, nullptr);
  }
}

// Records four pairs at a time, one on each channel of the same running card, and so needs three
// rounds for the twelve pairs.
TEST_P(Combinations, OfADevice) {
  constexpr int Frames = 20;
  constexpr uint32_t K = ORVA_KEEP;
  Card card(Counted);
  card.Run();
  card.Send(1);
  // Frame 0 went out before any recording began. The rounds therefore hold 1 to 20, 21 to 40 and
  // 41 to 60.
  int sent = 1;
  // The inner loops read four entries from here without checking, so the number of combinations
  // must remain a multiple of four.
  for (size_t first = 0; first < std::size(combinations); first += 4) {
    std::string names[4];
    for (uint32_t channel = 0; channel < 4; ++channel) {
      const Codecs& codecs = combinations[first + channel];
      SCOPED_TRACE(videoNames.at(codecs.video) + " " + std::to_string(codecs.audio));
      names[channel] = directory.File(std::to_string(channel) + "." + extension);
      EXPECT_EQ(ORVA_SET_VIDEO_RECORD_PROPERTY(card, channel, ORVA_ENCODER_SOFTWARE, codecs.video, K, K, K, K, K, K, K),
                0u);
      EXPECT_EQ(ORVA_SET_AUDIO_RECORD_PROPERTY(card, channel, 0, codecs.audio), 0u);
      EXPECT_EQ(card.Record(channel, names[channel]),
                uint32_t(StoredCodecs(container, codecs) ? 0 : ORVA_STATUS_NO_WRITER));
    }
    card.Send(Frames);
    // Audio arrives apart from the video, with five blocks to six frames. In the first round 21 *
    // 50 / 60 is 17, so 15 blocks are enough. Finishing earlier could leave the files short of
    // sound.
    ASSERT_TRUE(WaitUntil([&] { return card.blocks >= (sent + Frames) * 50 / 60 - 2; }));
    for (uint32_t channel = 0; channel < 4; ++channel) {
      const auto stored = StoredCodecs(container, combinations[first + channel]);
      // Such a channel was refused at its start and has nothing to finish.
      if (!stored) continue;
      const MediaFile file = card.Finish(channel, names[channel]);
      SCOPED_TRACE(stored->first + " " + stored->second);
      EXPECT_TRUE(Plays(file, 1, 1));
      if (file.video.empty() || file.audio.empty()) continue;
      EXPECT_EQ(std::pair(file.video[0].codec, file.audio[0].codec), *stored);
      EXPECT_EQ(file.video[0].Numbers(), Counting(sent, Frames));
    }
    // The card keeps counting between the rounds, also for channels that recorded nothing.
    sent += Frames;
  }
}

// The extension becomes part of the test's name, so it has to be unique and purely alphanumeric.
INSTANTIATE_TEST_SUITE_P(, Combinations, testing::ValuesIn(containers),
                         [](const auto& info) { return info.param.extension; });

// Each of the client's streams records the same sender into another container.
struct Sender {
  // The extension in `name` decides the container of the clip, and `options` are passed on for its
  // encoding.
  const char *name, *options;
  uint32_t video;
  // the codec of the recorded audio by container; AVI always has PCM
  const char *inMp4, *inTs, *inFlv, *inWmv;
};
void PrintTo(const Sender& sender, std::ostream* out) { *out << sender.name; }

// These are macros because the compiler joins adjacent literals only, not constants. Both ask for
// a key frame at least every 10 frames.
#define X264 "-c:v libx264 -preset veryfast -bf 2 -g 10 "
#define AV1 "-c:v libaom-av1 -cpu-used 8 -usage realtime -g 10 "
const Sender senders[] = {
    {"aac.ts", X264 "-c:a aac", H264, "aac", "aac", "aac", "aac"},
    {"he_aac.mp4", X264 "-ar 24000 -c:a aac", H264, "aac", "aac", "aac", "aac"},
    {"latm.ts", X264 "-c:a aac -mpegts_flags latm", H264, "aac", "aac", "aac", "aac"},
    {"mp2.ts", X264 "-c:a mp2", H264, "mp2", "mp2", "aac", "mp2"},
    {"mp3.ts", X264 "-c:a libmp3lame -ar 32000", H264, "mp3", "mp3", "aac", "mp3"},
    {"ac3.ts", X264 "-c:a ac3", H264, "ac3", "ac3", "aac", "aac"},
    {"eac3.ts", X264 "-c:a eac3", H264, "aac", "aac", "aac", "aac"},
    {"opus.mkv", X264 "-c:a libopus", H264, "aac", "aac", "aac", "aac"},
    {"mulaw.mkv", X264 "-c:a pcm_mulaw", H264, "aac", "aac", "aac", "aac"},
    {"pcm.mkv", X264 "-c:a pcm_s16le", H264, "pcm_s16le", "aac", "aac", "pcm_s16le"},
    {"h265.ts", "-c:v libx265 -preset ultrafast -x265-params log-level=none:pools=none:keyint=10:open-gop=0 -c:a aac",
     H265, "aac", "aac", "", ""},
    {"mpeg2.ts", "-c:v mpeg2video -q:v 3 -bf 2 -g 10 -c:a ac3", Mpeg2, "ac3", "ac3", "", "aac"},
    {"av1.mkv", AV1 "-c:a libopus", Av1, "aac", "", "", "aac"},
    {"av1_pcm.mkv", AV1 "-c:a pcm_s16le", Av1, "aac", "", "", "pcm_s16le"},
};
#undef X264
#undef AV1

// Holds one recording for each stream, in the container at the same position of the table.
class Received : public testing::TestWithParam<Sender> {
 protected:
  std::string Path(uint32_t stream) const {
    return directory.File(std::string("record.") + containers[stream].extension);
  }
  static std::string StoredAudio(const Sender& sender, const Container& container) {
    const std::map<std::string, const char*> names = {
        {"avi", "pcm_s16le"}, {"ts", sender.inTs}, {"m3u8", sender.inTs}, {"flv", sender.inFlv}, {"wmv", sender.inWmv}};
    const auto found = names.find(container.extension);
    // The MP4 family and MOV aren't in the map and share `inMp4`. An "mp2" there is then expected
    // as "mp3" in MP4 but stays "mp2" in MOV, which isn't marked as MP4.
    return AudioNameIn(container, found == names.end() ? sender.inMp4 : found->second);
  }

  TemporaryDirectory directory;
};

// Debian has no encoder for HE-AAC, so plain AAC is declared to be its lower half.
void DeclareHeAac(const std::string& path) {
  std::string bytes;
  for (const uint8_t byte : ReadFile(path)) bytes += char(byte);
  // The length is given because the pattern ends in a zero byte, where a plain literal would be
  // cut off.
  const size_t extension = bytes.find(std::string("\x56\xE5\x00", 3)); // it says that there is no upper half
  ASSERT_NE(extension, bytes.npos);
  // One byte is replaced and none inserted, so the offsets stored in the file still fit.
  bytes[extension + 2] = char(0x98); // there is one, up to 48 kHz
  std::ofstream(path, std::ios::binary) << bytes;
}

TEST_P(Received, IsRecordedInEveryContainer) {
  const Sender& sender = GetParam();
  constexpr int Frames = 30;
  const std::string clip = directory.File(sender.name);
  NumberedClip{.options = sender.options, .frames = Frames}.Write(clip);
  if (std::string_view(sender.name).starts_with("he_aac")) DeclareHeAac(clip);
  client::Client client("url=" + clip);
  std::map<uint32_t, int32_t> ids; // by ORVA_CLIENT_MEDIA_...
  // A C callback can't capture anything, so the map travels through the user pointer.
  const auto select = [](void* handle, uint32_t, uint32_t type, int32_t id, int32_t, uint32_t, uint32_t, uint32_t,
                         double, uint32_t, uint32_t, uint32_t, void* user) {
    auto& known = *static_cast<std::map<uint32_t, int32_t>*>(user);
    known[type] = id;
    // The streams can be set up only when the ids of both media are known, which takes two calls.
    // The map is sorted by type, so the order in which the media are announced doesn't matter.
    // Stream 0 is not set here.
    for (uint32_t stream = 1; known.size() == 2 && stream < std::size(containers); ++stream)
      ORVA_SET_BROADCAST_CLIENT_OUTPUT_STREAMS(handle, stream, known.begin()->second, known.rbegin()->second, 0, 0, 0);
    return 0u;
  };
  ORVA_REGISTER_BROADCAST_CLIENT_MEDIAINFO_CALLBACK(client, select, &ids);
  const auto isHeld = [&](uint32_t stream) { return containers[stream].video.contains(sender.video); };
  // Each stream begins its recording as soon as it is connected. Where the container can't hold
  // the sender's video, the call itself must fail.
  client.onConnected = [&](uint32_t stream) {
    EXPECT_EQ(client.Record(Path(stream), stream), uint32_t(isHeld(stream) ? 0 : ORVA_STATUS_FAILED)) << Path(stream);
  };
  client.Start();
  // The clip is finite, and the failure that follows its end is the sign that it has been read
  // completely. Finishing the recordings before could cut off the last frames.
  ASSERT_TRUE(client.WaitForFailure());
  for (uint32_t stream = 0; stream < std::size(containers); ++stream) {
    if (!isHeld(stream)) continue;
    SCOPED_TRACE(containers[stream].extension);
    const MediaFile file = client.FinishRecording(Path(stream), stream);
    EXPECT_TRUE(Plays(file, 1, 1));
    if (file.video.empty() || file.audio.empty()) continue;
    EXPECT_EQ(file.video[0].codec, videoNames.at(sender.video));
    EXPECT_EQ(file.audio[0].codec, StoredAudio(sender, containers[stream]));
    EXPECT_EQ(file.video[0].Numbers(), Counting(0, Frames));
    // ASF has DTS only, and libav takes the first of MPEG-2 for a PTS.
    const bool hasFirstTime = sender.video != Mpeg2 || std::string_view(containers[stream].extension) != "wmv";
    EXPECT_TRUE(!hasFirstTime || IsEvenlySpaced(file.video[0], NumberedClip::FrameRate));
    EXPECT_NEAR(file.audio[0].Seconds(), double(Frames) / NumberedClip::FrameRate, 0.15);
  }
}

INSTANTIATE_TEST_SUITE_P(, Received, testing::ValuesIn(senders), [](const auto& info) {
  // GoogleTest accepts only letters, digits and underscores in these names, so "aac.ts" becomes
  // "aac_ts".
  std::string name = info.param.name;
  return name.replace(name.find('.'), 1, "_");
});

} // namespace
} // namespace orva::test
