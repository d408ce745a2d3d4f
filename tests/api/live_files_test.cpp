// Devices and clients write the kinds of file that other modules read: numbered, time-shift and DICOM files.
#include "include/orva/broadcast_client.h"
#include "include/orva/dicom.h"
#include "include/orva/jux.h"
#include "include/orva/player.h"
#include "tests/broadcast/server/host.h"

namespace orva::test {
namespace {

// What the tests need of anything that records live: calls that return a status, and a count of
// packets to wait on. LiveFiles runs each test once with Device and once with Client.
struct LiveSource {
  virtual ~LiveSource() = default;
  virtual uint32_t Record(const std::string& path) = 0;
  virtual uint32_t RecordGrowing(const std::string& path, void** growing) = 0;
  virtual uint32_t Stop() = 0;
  virtual uint32_t Snapshot(const std::string& path) = 0;
  virtual int Packets() const = 0;

  // The goal is counted from the moment of the call, so this can be used repeatedly: with 40
  // packets so far it waits for 40 + 3 * Gop. It is false if they do not come in WaitUntil's time.
  [[nodiscard]] bool GoesOn() const {
    const int goal = Packets() + 3 * Gop;
    return WaitUntil([&] { return Packets() >= goal; });
  }
};

struct Device : LiveSource {
  explicit Device(const Configuration& configuration) : card("format 160x96 30", PlainCard, 0, configuration) {
    card.Run();
  }
  uint32_t Record(const std::string& path) override { return card.Record(0, path); }
  uint32_t RecordGrowing(const std::string& path, void** growing) override {
    return ORVA_START_TIMESHIFT_RECORD(card, 0, path.c_str(), growing, ORVA_CHANNEL_DEFAULT, 0, 0, nullptr);
  }
  uint32_t Stop() override { return ORVA_STOP_RECORD(card, 0, 0, LongestWait); }
  uint32_t Snapshot(const std::string& path) override { return ORVA_SNAPSHOT_BMP(card, path.c_str(), 0, LongestWait); }
  int Packets() const override { return card.channels[0].frames; }

  Card card;
};

struct Client : LiveSource {
  explicit Client(const Configuration& configuration)
      : server([&](Server& server) {
          configuration.Apply();
          return Server::Rtsp(server);
        }) {
    // GoogleTest's ASSERT macros cannot be used in a constructor, so the steps go on after a
    // failure. The callback is registered before the start, so that the first packet is counted
    // too, and the last step waits until the stream flows.
    EXPECT_EQ(server.Start(), 0u);
    server.FeedLive();
    const std::string url = server.Expand("rtsp://127.0.0.1:PORT/0");
    EXPECT_EQ(ORVA_CREATE_BROADCAST_CLIENT(0, url.c_str(), &client, ORVA_ENCODER_SOFTWARE, 0, 0, 0), 0u);
    ORVA_REGISTER_VIDEO_BROADCAST_CLIENT_CALLBACK(client, OnPacket, this);
    EXPECT_EQ(ORVA_START_BROADCAST_CLIENT(client, ORVA_RTSP_TCP, 0, 0), 0u);
    EXPECT_TRUE(GoesOn());
  }
  // The client goes before the members are destroyed, because OnPacket writes to `packets` through
  // `self`.
  ~Client() override { ORVA_DESTROY_BROADCAST_CLIENT(client); }
  uint32_t Record(const std::string& path) override {
    return ORVA_START_BROADCAST_CLIENT_RECORD(client, 0, path.c_str(), 0, 0, 0, 0, 0, 0, nullptr);
  }
  uint32_t RecordGrowing(const std::string& path, void** growing) override {
    return ORVA_START_BROADCAST_CLIENT_TIMESHIFT_RECORD(client, 0, path.c_str(), growing, 0, 0, 0, 0, nullptr);
  }
  uint32_t Stop() override { return ORVA_STOP_BROADCAST_CLIENT_RECORD(client, 0, 0, LongestWait); }
  uint32_t Snapshot(const std::string& path) override {
    return ORVA_SNAPSHOT_BROADCAST_CLIENT_BMP(client, 0, path.c_str(), 0, LongestWait);
  }
  int Packets() const override { return packets; }

  static uint32_t OnPacket(void*, uint32_t, double, uint8_t* data, uint32_t, uint32_t, void* self) {
    static_cast<Client*>(self)->packets += data != nullptr;
    return 0;
  }

  Server server;
  void* client = nullptr;
  std::atomic<int> packets = 0;
};

// Plays an open file until it has given so many frames of the sources' size, and destroys it.
bool PlaysFrames(void* file, int count) {
  std::atomic<int> frames = 0;
  // Captures nothing, so that it converts to a plain C callback; the counter comes in through the
  // last argument. A 4:2:0 frame takes 3/2 bytes per pixel, 23040 for 160x96, and a frame of
  // another length adds 0.
  const auto onFrame = [](void*, double, uint8_t*, uint32_t length, void* frames) {
    *static_cast<std::atomic<int>*>(frames) += length == Width * Height * 3 / 2;
    return 0u;
  };
  const bool hasPlayed = ORVA_REGISTER_VIDEO_DECODER_FILE_CALLBACK(file, onFrame, &frames) == 0 &&
                         ORVA_PLAY_FILE(file) == 0 && WaitUntil([&] { return frames >= count; });
  // The destroy stands first in the expression, so it happens even if playing has failed, and
  // before `frames`, to which the callback's pointer leads, goes out of scope.
  return ORVA_DESTROY_FILE(file) == 0 && hasPlayed;
}

template <class Source>
class LiveFiles : public testing::Test {
 protected:
  void Record(const std::string& path) {
    ASSERT_EQ(source.Record(path), 0u);
    ASSERT_TRUE(source.GoesOn());
    ASSERT_EQ(source.Stop(), 0u);
  }

  const TemporaryDirectory directory;
  // `source` is given a pointer into this string, so the string is declared first and outlives it.
  const std::string database = directory.File("list.db3");
  Source source{{.database = database.c_str()}};
};
using Sources = testing::Types<Device, Client>;
TYPED_TEST_SUITE(LiveFiles, Sources);

TYPED_TEST(LiveFiles, ANumberedFileIsListedAndPlayed) {
  this->Record(this->directory.File("live.jux"));
  uint32_t number = 0, width = 0;
  // The database lies in the test's own new directory, so the entry listed is the file just
  // recorded. Its number, not its path, opens it below.
  ASSERT_EQ(ORVA_JUX_FILE_ENUMERATION(0, 0, 0, &number, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                                      nullptr, &width, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                                      nullptr, nullptr, nullptr, 0),
            0u);
  EXPECT_EQ(width, Width);
  void* file = nullptr;
  ASSERT_EQ(ORVA_OPEN_JUX_FILE(number, &file, ORVA_ENCODER_SOFTWARE, 0, 0, 0, 0, 0), 0u);
  EXPECT_TRUE(PlaysFrames(file, Gop));
}

TYPED_TEST(LiveFiles, ATimeShiftIsPlayedBeyondWhatItHeldAtTheOpen) {
  void *growing = nullptr, *file = nullptr;
  ASSERT_EQ(this->source.RecordGrowing(this->directory.File("live.ts"), &growing), 0u);
  const int before = this->source.Packets();
  // The recording has only just begun, so the open is repeated until it succeeds. `number` and
  // `real` take results that are not read.
  ASSERT_TRUE(WaitUntil([&] {
    uint32_t number;
    double real;
    return ORVA_OPEN_TIMESHIFT_FILE_EX(growing, &file, ORVA_ENCODER_SOFTWARE, &number, &number, &number, &real, &number,
                                       &number, &number, &number, &real, &number, &number, &number, 0, 0, 0, nullptr,
                                       0) == 0;
  }));
  // With 40 packets at `before` and 55 now, 15 + Gop frames must play. That is a Gop more than
  // arrived while the open was awaited, so playing has to go on into what is written later. The
  // stop comes afterwards, so the file still grows meanwhile.
  EXPECT_TRUE(PlaysFrames(file, this->source.Packets() - before + Gop));
  EXPECT_EQ(this->source.Stop(), 0u);
}

TYPED_TEST(LiveFiles, DicomFilesAreValid) {
  const std::string video = this->directory.File("video.dcm"), still = this->directory.File("still.dcm");
  this->Record(video);
  ASSERT_EQ(this->source.Snapshot(still), 0u);
  for (const std::string& path : {video, still}) {
    ChildProcess validator("dciodvfy " + path);
    // Needs the external validator dciodvfy. Its output is searched too, so a reported error fails
    // the test even if the exit status is 0.
    EXPECT_TRUE(validator.Wait() == 0 && validator.Output().find("Error") == std::string::npos) << validator.Output();
  }
  const std::string bitmap = this->directory.File("still.bmp");
  ASSERT_EQ(ORVA_DICOM_DCM_TO_BMP(still.c_str(), bitmap.c_str(), 0), 0u);
  EXPECT_EQ(SizeOf(ReadMediaFile(bitmap).video.at(0)), (std::pair<int, int>(Width, Height)));
}

} // namespace
} // namespace orva::test
