// How the file writer behaves when it is refused something, fed too fast, killed or out of disk space.
#include "tests/engine/containers/engine_writer.h"
#include "companions/log.h"
#include "engine/containers/container.h"
#include "engine/containers/growing_files.h"
#include "engine/engine.h"
#include "tests/support/child_process.h"
#include "tests/support/file_size_limit.h"
#include "tests/support/wait.h"

#include <cerrno>
#include <csignal>
#include <cstring>
#include <future>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

namespace orva::test {
namespace {

// A refusal must come before the file is touched. The declaration returns false, no new file
// appears, and a file that already has the name keeps its content.
TEST(EngineWriter, RefusesWhatTheContainerCannotHoldAndLeavesTheDirectoryAlone) {
  // A case returns true if the writer accepts what it should refuse. Where two declarations are
  // needed, the first is negated: for two.flv, `!first || second` is false only if the first
  // stream was taken and the second was not. A first stream refused by mistake thus fails the test
  // too.
  const std::pair<const char*, bool (*)(EngineWriter&)> cases[] = {
      {"h265.flv", [](EngineWriter& r) { return r.DeclareVideo(color::H265); }},
      {"raw.mp4", [](EngineWriter& r) { return r.DeclareVideo(color::Yuy2); }},
      {"video.wav", [](EngineWriter& r) { return r.DeclareVideo(color::H264); }},
      {"huge.mp4", [](EngineWriter& r) { return r.DeclareVideo(color::H264, 0, 1 << 20, 16); }},
      {"seventeenth.mp4", [](EngineWriter& r) { return r.DeclareVideo(color::H264, 16); }},
      {"two.flv", [](EngineWriter& r) { return !r.DeclareVideo(color::H264) || r.DeclareVideo(color::H264, 1); }},
      {"av1_pcm.mp4",
       [](EngineWriter& r) { return !r.DeclareVideo(color::Av01) || r.DeclareAudio(audio::Pcm, 0, 192000); }},
      {"pcm.ts", [](EngineWriter& r) { return r.DeclareAudio(audio::Pcm); }},
      {"opus.mp4", [](EngineWriter& r) { return r.DeclareAudio(audio::Opus); }},
      {"rate.mp4", [](EngineWriter& r) { return r.DeclareAudio(audio::Aac, 0, 47000); }},
      {"rate.flv", [](EngineWriter& r) { return r.DeclareAudio(audio::Mp3, 0, 32000); }},
      {"key.dcm", [](EngineWriter& r) { return LUMSDK_FILE_SET_ENCRYPT_KEY(r.handle, "secret") != 0; }},
      {"older.flv", [](EngineWriter& r) { return r.DeclareVideo(color::Av01); }},
  };
  const TemporaryDirectory directory;
  directory.Write("older.flv", "kept");
  for (const auto& [name, declare] : cases) {
    EngineWriter writer(directory.File(name));
    // The path itself is fine, so creation succeeds and the refusal can be pinned on the
    // declaration.
    ASSERT_GE(writer.handle, 0) << name;
    EXPECT_FALSE(declare(writer)) << name;
  }
  // Checked after the loop, when the writers have been destroyed, so that a file made only at the
  // end would show as well.
  EXPECT_EQ(directory.Names(), std::vector<std::string>{"older.flv"});
  EXPECT_EQ(ReadText(directory.File("older.flv")), "kept");
}

TEST(EngineWriter, LogsTheMuxersReasonForARefusal) {
  // Static, because a lambda that is to become a plain function pointer cannot capture a local.
  static std::string log;
  // The receiver is shared by the process. The former one is kept and put back below, or later
  // tests would go on writing into `log`.
  const CompanionLogReceiver former = companionLogReceiver.exchange([](const char* line) { log += line; });
  testing::internal::CaptureStderr();
  EXPECT_FALSE(CanHoldAudio(FindContainerFormat("a.flv"), audio::Mp3, {2, 16, 32000}));
  EXPECT_EQ(testing::internal::GetCapturedStderr(), ""); // which belongs to the host, as does this thread
  const TemporaryDirectory directory;
  // The writer is a temporary and is gone at the end of this statement, before the former receiver
  // returns.
  EXPECT_FALSE(EngineWriter(directory.File("a.flv")).DeclareAudio(audio::Mp3, 0, 32000));
  companionLogReceiver = former;
  EXPECT_TRUE(log.ends_with(std::strerror(ENOSYS))) << log; // what the muxer returned for this rate
}

TEST(EngineWriter, FailsAtOnceWhereNoFileCanBeWritten) {
  const TemporaryDirectory directory;
  // Opening a FIFO for writing normally blocks until somebody reads from it. The writer has to
  // turn it down instead of hanging in its constructor.
  ASSERT_EQ(mkfifo(directory.File("pipe.ts").c_str(), 0600), 0);
  for (const char* name : {"missing/a.mp4", "missing/a.m3u8", "pipe.ts", ""})
    EXPECT_LT(EngineWriter(directory.File(name)).handle, 0) << name;
  EXPECT_LT(EngineWriter("/proc/a.mp4").handle, 0);
  // The playlist itself could be written here, but its directory would have to lie below something
  // that is no directory.
  EXPECT_LT(EngineWriter(directory.File("a.m3u8"), {.playlistDirectory = "pipe.ts/below"}).handle, 0);
  // Nothing may be left behind by the failures, neither an empty file nor the directory "missing".
  EXPECT_EQ(directory.Names(), std::vector<std::string>{"pipe.ts"});
}

TEST(EngineWriter, TakesANameOnlyAsAPath) {
  const TemporaryDirectory directory;
  const Clip clip(color::H264, NoAudio, 15);
  const std::filesystem::path before = std::filesystem::current_path();
  // The names must be relative to be mistaken for anything else: with a directory in front,
  // "pipe:" or "tee:" would no longer stand where FFmpeg looks for a protocol. The working
  // directory belongs to the whole process, so it is restored below.
  std::filesystem::current_path(directory.Path());
  for (const char* name : {"pipe:1.ts", "tee:a.ts|b.ts", "md5:%03d.mp4", "x:%d ?.m3u8"}) {
    EngineWriter writer(name);
    EXPECT_TRUE(writer.Declare(clip) && writer.Write(clip)) << name;
  }
  std::filesystem::current_path(before);
  // Percent signs are not expanded in the file names. The segment of the playlist is named more
  // carefully: in "x:%d ?" the colon, the percent sign, the space and the question mark each
  // become an underscore, which gives "x__d__", and "_0.ts" follows.
  const std::vector<std::string> names = {"md5:%03d.mp4", "pipe:1.ts", "tee:a.ts|b.ts", "x:%d ?.m3u8", "x__d___0.ts"};
  EXPECT_EQ(directory.Names(), names);
}

TEST(EngineWriter, RefusesPacketsThatDoNotFitTheirStreamAndGoesOn) {
  const TemporaryDirectory directory;
  const Clip clip(color::Yv12, audio::Pcm, 10);
  // The older file is larger than the new one will be, so a writer that overwrites without
  // truncating would leave a tail of it.
  EngineWriter writer(directory.Write("a.avi", std::string(1 << 20, 'x')));
  ASSERT_TRUE(writer.Declare(clip));
  // Taken by value, since the loop shortens the data below and the clip is used again after it.
  for (ClipPacket sample : clip.packets) {
    ASSERT_TRUE(writer.Write(sample));
    // Three refusals follow an accepted packet: a stream that was not declared, a time out of
    // range and a raw picture that is one byte short. The size is tried on video alone, where the
    // declared format fixes it.
    EXPECT_FALSE(writer.Write(sample, 1));
    EXPECT_FALSE(writer.Write(sample, 0, INT64_MAX));
    sample.data.pop_back();
    EXPECT_FALSE(sample.isVideo && writer.Write(sample));
  }
  writer.Finish();
  EXPECT_FALSE(writer.Write(clip.packets[0]));
  EXPECT_LT(std::filesystem::file_size(directory.File("a.avi")), 1u << 20) << "nothing is left of the older file";
  // Exactly the ten accepted frames are in the file, so no refused packet got in and none made the
  // writer stop.
  EXPECT_EQ(ReadMediaFile(directory.File("a.avi")).video.at(0).Numbers(), Counting(0, 10));
}

TEST(EngineWriter, SaysSoWhenATrackComesTooLateForAStream) {
  const Clip frames(color::H264, NoAudio, 90), audio(NoVideo, audio::Aac, 3);
  // Declared before the writer, so that it outlives the callbacks into it.
  Receiver receiver;
  EngineWriter writer(".FLV", receiver.Record());
  ASSERT_TRUE(writer.Declare(frames) && writer.Declare(audio) && writer.Write(frames));
  // The audio was declared, but 90 frames of video came without it. The attempt is repeated
  // because the first packets may still be taken before the output has gone ahead without the
  // track.
  EXPECT_TRUE(WaitUntil([&] { return !writer.Write(audio.packets[0]); }));
}

TEST(EngineWriter, EncryptsTheWholeFileSoThatOpenSslOpensIt) {
  const TemporaryDirectory directory;
  const Clip clip(color::H264, NoAudio, 90);
  for (const char* name : {"a.mp4", "a.avi"}) { // both go back in the file, the second to drop its empty track
    const std::string path = directory.File(name), plain = directory.File("plain");
    EngineWriter writer(path);
    // The key is set before the streams are declared, and so before anything can have been
    // written.
    ASSERT_TRUE(LUMSDK_FILE_SET_ENCRYPT_KEY(writer.handle, "sesame"));
    // The audio track is declared but gets no packet, which is why the check below expects one
    // video track and no audio.
    ASSERT_TRUE(writer.Declare(clip) && writer.DeclareAudio(audio::Pcm) && writer.Write(clip));
    writer.Finish();
    EXPECT_EQ(ReadText(path).find("x264"), std::string::npos) << "the encoder's note stands in the clear";
    // The options spell out the format that the file must have: AES-128 in counter mode, with a
    // key derived by PBKDF2 in 100000 rounds. Decrypting with the tool itself keeps the test
    // independent of the engine's own code.
    const std::string command = "openssl enc -d -aes-128-ctr -pbkdf2 -iter 100000 -pass pass:sesame";
    ASSERT_EQ(std::system((command + " -in " + path + " -out " + plain).c_str()), 0);
    const MediaFile file = ReadMediaFile(plain);
    ASSERT_TRUE(Plays(file, 1, 0));
    EXPECT_EQ(file.video[0].Numbers(), Counting(0, 90));
  }
}

// ---- The queue

TEST(EngineWriter, LosesNothingToAHostThatFeedsFasterThanTheDiskWrites) {
  // A YUY2 picture has two bytes a pixel, here 1,843,200 bytes, so 120 of them are about 221 MB.
  constexpr int Width = 1280, Height = 720, Frames = 120; // some four times what the queue holds
  const TemporaryDirectory directory;
  // Made beforehand, so that the loop does little but feed and outruns the disk.
  const std::vector<uint8_t> frames[] = {NumberedFrame(color::Yuy2, Width, Height, 0),
                                         NumberedFrame(color::Yuy2, Width, Height, 1),
                                         NumberedFrame(color::Yuy2, Width, Height, 2)};
  EngineWriter writer(directory.File("a.avi"));
  ASSERT_TRUE(writer.DeclareVideo(color::Yuy2, 0, Width, Height));
  std::vector<int> numbers;
  for (int i = 0; i < Frames; ++i) {
    // `emplace_back` returns the number it has just stored, which also selects the picture: frame
    // 4 is picture 1. The list is compared with the file at the end, where a lost or swapped frame
    // breaks the pattern 0, 1, 2.
    const std::vector<uint8_t>& frame = frames[numbers.emplace_back(i % std::size(frames))];
    // The frames are a second apart but come as fast as the loop runs. A source that is so far
    // ahead of the clock is to be held up, not refused.
    ASSERT_TRUE(writer.Write({true, true, i * OneSecond, i * OneSecond, frame}));
  }
  writer.Finish();
  EXPECT_EQ(ReadMediaFile(directory.File("a.avi")).video.at(0).Numbers(), numbers);
}

// Some files have all of their audio in one packet.
TEST(EngineWriter, TakesPacketsOfAnySizeFromAFile) {
  const TemporaryDirectory directory;
  EngineWriter writer(directory.File("a.wav"), {.isOffline = true});
  ASSERT_TRUE(writer.DeclareAudio(audio::Pcm));
  size_t written = 0;
  // Large and small packets alternate, so that the queue has to cope with a change in both
  // directions.
  for (const size_t bytes : {900'000, 4'000'000, 20'000'000, 1000, 9'000'000, 900'000}) {
    const std::vector<uint8_t> pcm(bytes, uint8_t(written));
    // Four bytes make one sample of both channels. After the first 900,000 bytes the next packet
    // therefore starts at sample 225,000.
    const int64_t time = int64_t(written) / 4 * TicksPerSecond / ClipPacketRate;
    ASSERT_TRUE(writer.Write({.isVideo = false, .isKeyFrame = true, .dts = time, .pts = time, .data = pcm}));
    written += bytes;
  }
  writer.Finish();
  // The tolerance leaves space for the header, but not for the loss of even the smallest packet of
  // 1000 bytes along with it.
  EXPECT_NEAR(double(std::filesystem::file_size(directory.File("a.wav"))), double(written), 1000);
}

TEST(EngineWriter, ReportsAFullQueueToALiveSourceAndGoesOnAtAKeyFrame) {
  struct Stall {
    std::promise<void> begun, end;
    bool isFirst = true;
  } stall;
  const auto hang = [](double, uint8_t*, uint32_t, uint32_t, void* context) {
    Stall& stall = *static_cast<Stall*>(context);
    // Only the first call hangs. It tells the test that it has begun and then waits for `end`;
    // later calls return at once.
    if (std::exchange(stall.isFirst, false)) stall.begun.set_value(), stall.end.get_future().wait();
    return 1;
  };
  const Clip clip(color::H264, audio::Aac, 30);
  const auto audio = std::ranges::find(clip.packets, false, &ClipPacket::isVideo);
  const auto keyFrame = std::ranges::find(clip.packets, true, &ClipPacket::isVideo);
  const auto frame = std::ranges::find_if(clip.packets, [](auto& one) { return one.isVideo && !one.isKeyFrame; });
  EngineWriter writer(".TS", {.callback = hang, .context = &stall});
  ASSERT_TRUE(writer.Declare(clip) && writer.Write(clip));
  // From here on the output stands still inside the callback, so what the test writes can only
  // pile up in the queue.
  stall.begun.get_future().wait();
  ClipPacket large = *frame; // always has the same time, so it is never ahead of the clock
  large.data.resize(1 << 20);
  // The bound of 100 ends the loop even if the queue never fills. More than 16 packets of 1 MiB
  // must fit, and fewer than 100.
  int taken = 0;
  while (taken < 100 && writer.Write(large)) ++taken;
  EXPECT_GT(taken, 16);
  EXPECT_LT(taken, 100);
  EXPECT_FALSE(writer.Write(*frame)) << "the queue has space, but its reference frame is lost";
  EXPECT_FALSE(writer.Write(*audio)) << "or the host would hear of each lost frame anew";
  ClipPacket lastAudio = *audio;
  lastAudio.data.resize(1 << 20);
  EXPECT_FALSE(writer.Write(lastAudio)) << "nothing follows it, and the video goes on without it";
  stall.end.set_value();
  // Repeated because the queue drains only after the callback has returned. The key frame needs no
  // earlier picture, so the video can resume with it, and the audio is taken again after it.
  EXPECT_TRUE(WaitUntil([&] { return writer.Write(*keyFrame); }));
  EXPECT_TRUE(writer.Write(*audio));
  EXPECT_FALSE(LUMSDK_DESTROY(writer.handle));
}

// ---- Ends that nobody asked for

// Returns how many frames can be read from the file as it is now, as long as they count from 0.
size_t ReadableFrames(const TemporaryDirectory& directory, const std::string& name) {
  // A player would wait for more of a playlist that has no end.
  const std::string path = name.ends_with("m3u8")
                               ? directory.Write("ended.m3u8", ReadText(directory.File(name)) + "#EXT-X-ENDLIST\n")
                               : directory.File(name);
  const MediaFile file = ReadMediaFile(path);
  if (file.video.empty()) return 0;
  const std::vector<int> numbers = file.video[0].Numbers();
  // Counts up to the first number that is out of place: 0, 1, 2, 5 gives 3.
  return std::ranges::mismatch(numbers, Counting(0, int(numbers.size()))).in1 - numbers.begin();
}

TEST(EngineWriter, AKilledHostLosesOnlyTheLastSeconds) {
  // Eight seconds are fed, and six of them must survive.
  constexpr size_t Fed = 8 * ClipRate, Kept = Fed - 2 * ClipRate;
  const TemporaryDirectory directory;
  const Clip clip(color::H264, audio::Aac, Fed);
  for (const std::string name : {"a.ts", "a.m3u8", "a.fmp4", "failsafe.mp4"}) {
    // The writer lives in a child process, so that it can be killed without ending the test.
    const pid_t host = fork();
    if (host == 0) {
      EngineWriter writer(directory.File(name), {.failSafe = name.starts_with("failsafe")});
      // Sleeping keeps the writer open. The parent must find the frames in a file that nobody has
      // finished.
      if (writer.Declare(clip) && writer.Write(clip)) sleep(60);
      // `_exit` runs no destructors, so the writer does not finish its file on this way out
      // either.
      _exit(1);
    }
    EXPECT_TRUE(WaitUntil([&] { return ReadableFrames(directory, name) >= Kept; })) << name;
    kill(host, SIGKILL);
    // The child is gone for certain once this returns, so the file is read in its final state.
    waitpid(host, nullptr, 0);
    EXPECT_GE(ReadableFrames(directory, name), Kept) << name;
  }
}

TEST(EngineWriter, ATimeShiftFileIsReadWhileItGrows) {
  const TemporaryDirectory directory;
  const Clip clip(color::H264, audio::Pcm, 90);
  EngineWriter writer(directory.File("a.mp4"), {.isReadWhileItGrows = true});
  void* object = nullptr;
  // The object stands for the growing file while the writer is open. It is the key under which a
  // reader finds the file in `GrowingFiles`.
  ASSERT_TRUE(writer.Declare(clip) && LUMSDK_FILE_GET_PHYSICAL_OBJECT(writer.handle, &object));
  ASSERT_TRUE(writer.Write(clip));
  const auto growing = containers::GrowingFiles::All().Find(object);
  ASSERT_TRUE(growing);
  EXPECT_EQ(growing->Path(), directory.File("a.mp4"));
  // Sixty frames must be readable before `Finish`. The other thirty may still be waiting in the
  // writer.
  EXPECT_TRUE(WaitUntil([&] { return ReadableFrames(directory, "a.mp4") >= 60; }));
  writer.Finish();
  // Finishing takes the file off the list, while the pointer in `growing` is still held here.
  EXPECT_FALSE(containers::GrowingFiles::All().Find(object));
  EXPECT_EQ(ReadableFrames(directory, "a.mp4"), 90u);
}

TEST(EngineWriter, AFullDiskIsAFailedWriteAndWhatWasWrittenPlays) {
  const TemporaryDirectory directory;
  const Clip clip(color::H264, audio::Mp3, 300);
  for (const char* name : {"a.mp4", "a.avi", "a.asf", "a.ts", "a.flv", "a.fmp4"}) {
    bool isReported = false;
    {
      // Declared before the writer and so lifted after it: the writer also has to close its file
      // while the disk is full.
      const FileSizeLimit limit(90000);
      EngineWriter writer(directory.File(name));
      ASSERT_TRUE(writer.Declare(clip));
      // The result is ignored, because the limit may be met during this call or later. The loop
      // below waits for the refusal that must come in the end.
      writer.Write(clip);
      isReported = WaitUntil([&] { return !writer.Write(clip.packets.back()); });
    }
    EXPECT_TRUE(isReported) << name;
    EXPECT_GE(ReadableFrames(directory, name), ClipRate) << name;
  }
}

TEST(EngineWriter, OnADiskThatStaysFullTheHeaderCountsWhatIsThere) {
  const TemporaryDirectory directory;
  const Clip clip(NoVideo, audio::Pcm, 300);
  {
    // 90001 is no multiple of the four bytes that a sample of both channels takes, so the limit
    // falls inside a sample.
    const FileSizeLimit limit(90001);
    EngineWriter writer(directory.File("a.wav"));
    ASSERT_TRUE(writer.Declare(clip));
    writer.Write(clip);
    // Finished while the limit still holds, so the header has to be corrected without any space
    // being gained.
    writer.Finish();
  }
  const std::string bytes = ReadText(directory.File("a.wav"));
  uint32_t counted = 0;
  // Bytes 4 to 7 of a RIFF file hold the size of what follows them. A file of 90,000 bytes must
  // say 89,992 here.
  std::memcpy(&counted, bytes.data() + 4, sizeof counted);
  EXPECT_EQ(counted + 8, bytes.size());
  EXPECT_GT(bytes.size(), 80000u);
}

TEST(EngineWriter, AFragmentedFileThatAFullDiskEndsHasItsIndex) {
  const TemporaryDirectory directory;
  const std::string path = directory.File("a.fmp4");
  const Clip clip(color::H264, audio::Pcm, 300);
  {
    const FileSizeLimit limit(1'200'000);
    EngineWriter writer(path);
    ASSERT_TRUE(writer.Declare(clip));
    writer.Write(clip);
    writer.Finish();
  }
  const std::string bytes = ReadText(path);
  // A missing index would make the first `find` return `npos`, the largest value, and the
  // comparison would fail.
  EXPECT_LT(bytes.find("sidx"), bytes.find("moof"));
  EXPECT_GE(ReadableFrames(directory, "a.fmp4"), 2 * ClipRate);
}

TEST(EngineWriter, AStreamThatMeetsAFullDiskAtItsEndHasOnlyWholeFrames) {
  const TemporaryDirectory directory;
  const Clip clip(color::H264, audio::Aac, 100);
  const auto record = [&](const std::string& path) {
    EngineWriter writer(path);
    ASSERT_TRUE(writer.Declare(clip));
    writer.Write(clip);
    writer.Finish();
  };
  for (const char* name : {"a.ts", "a.fmp4", "a.flv"}) {
    const std::string path = directory.File(name);
    {
      // The first run is made under a limit too, so that it has the same layout as the shorter
      // ones and its size can be compared with theirs.
      const FileSizeLimit limit(1'000'000); // with which fragments get no index, as below
      record(path);
    }
    const size_t whole = std::filesystem::file_size(path);
    // The limit falls 200, 700 or 3000 bytes short of the complete file, so the disk fills up
    // during the last packets.
    for (const size_t missing : {200, 700, 3000}) {
      SCOPED_TRACE(std::string(name) + " " + std::to_string(missing));
      {
        const FileSizeLimit limit(whole - missing);
        record(path);
      }
      ChildProcess ffmpeg("ffmpeg -nostdin -v warning -i " + path + " -f null -");
      EXPECT_EQ(ffmpeg.Wait(), 0);
      // The exit code is not enough, since ffmpeg can end with 0 after complaining about damaged
      // data. At this log level a truncated frame would show up as output.
      EXPECT_EQ(ffmpeg.Output(), "");
      EXPECT_GE(ReadableFrames(directory, name), 60u);
    }
  }
}

TEST(EngineWriter, MayBeDestroyedFromItsOwnCallback) {
  struct Host {
    // Set only after the writer exists, but before the first packet, so that the callback finds
    // the right handle.
    EngineHandle handle = NoComponent;
    std::atomic<int> calls = 0;
  } host;
  const auto destroy = [](double, uint8_t*, uint32_t, uint32_t, void* context) {
    // The writer is destroyed while it is inside its own call. The count goes up after that
    // returns, and one is the final count: no further callback comes after the destruction.
    LUMSDK_DESTROY(static_cast<Host*>(context)->handle);
    return ++static_cast<Host*>(context)->calls;
  };
  const TemporaryDirectory directory;
  const Clip clip(color::H264, NoAudio, 2);
  EngineWriter writer(directory.File("a.ts"), {.callback = destroy, .context = &host});
  host.handle = writer.handle;
  ASSERT_TRUE(writer.Declare(clip) && writer.Write(clip));
  // Both frames must still reach the file although the first callback has ended the writer.
  EXPECT_TRUE(WaitUntil([&] { return ReadableFrames(directory, "a.ts") == 2; }));
  EXPECT_EQ(host.calls, 1);
}

} // namespace
} // namespace orva::test
