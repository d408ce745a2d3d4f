// These tests run the example programs as their comments and the guides say, with other people's programs at the far
// end.
#include "include/orva/media.h"
#include "tests/broadcast/sip/peers.h"
#include "tests/support/media_file.h"
#include "tests/support/paths.h"
#include "tests/support/pseudo_terminal.h"
#include "tests/support/tcp_peer.h"
#include "tests/support/wait.h"

#include <gmock/gmock.h>

#include <regex>

#include <sys/stat.h>

namespace orva::test {
namespace {

using namespace std::chrono_literals;
using testing::ContainsRegex;
using testing::ElementsAre;
using testing::HasSubstr;

constexpr Color Ball = {255, 200, 40};
const std::string programs = BuildPath("examples/"), sources = SourcePath("examples/");

// Returns what a command prints. The command has to succeed.
std::string OutputOf(const std::string& command) {
  ChildProcess process(command);
  EXPECT_EQ(process.Wait(120s), 0) << command << "\n" << process.Output();
  return process.Output();
}

bool Listens(uint16_t port) {
  return WaitUntil([&] { return IsPortOpen(port); });
}

// The sky gets redder to the right and greener downwards.
bool ShowsTheSky(const RgbFrame& frame) {
  const Color left = frame.AtShare(0.1, 0.05), right = frame.AtShare(0.9, 0.05);
  return IsNear(left, {12, 47, left.blue}) && IsNear(right, {108, 47, left.blue}) && left.blue > 100;
}

RgbFrame FirstFrameOf(const std::string& path) { return ReadMediaFile(path).video.at(0).first; }

class Example : public testing::Test {
 protected:
  const TemporaryDirectory directory;
};

// These examples have fixed ports, or announce themselves.
class NetworkExample : public Example {
 protected:
  void SetUp() override {
    if (!network.Enter()) GTEST_SKIP() << "no network namespace";
  }

  PrivateNetwork network;
};

TEST_F(Example, BufferDemoTurnsTheFrameAndFindsTheTone) {
  EXPECT_THAT(OutputOf(programs + "buffer_demo " + directory.File("a.jpg")),
              ContainsRegex("-12 dB, mostly at 4[345]. Hz"));
  const RgbFrame image = FirstFrameOf(directory.File("a.jpg"));
  ASSERT_EQ(std::pair(image.width, image.height), std::pair(360, 640));
  EXPECT_TRUE(IsNear(image.At(30, 30), Ball, 30)); // the ball was at the bottom left
}

TEST_F(Example, ClipCameraIsReadByAnotherProcess) {
  constexpr size_t FrameBytes = 1280 * 720 * 2;
  const std::string frames = directory.File("frames");
  ChildProcess camera(programs + "clip_camera " + sources + "picture_in_picture.ini 57 8");
  ASSERT_TRUE(WaitUntil([&] { return ChildProcess(programs + "virtual_camera_reader 57 1 > " + frames).Wait() == 0; }))
      << camera.Output();
  const std::vector<uint8_t> bytes = ReadFile(frames);
  ASSERT_EQ(bytes.size(), FrameBytes);
  EXPECT_GT(ReadFrame(ORVA_COLOR_YUY2, 1280, 720, bytes).At(1080, 60).blue, 100); // always covered by the first sprite
  EXPECT_EQ(camera.Wait(180s), 0) << camera.Output();
}

TEST_F(Example, DicomDemoFindsTheStudyThatItHasStored) {
  const uint16_t port = FreePort();
  const std::string configuration =
      "HostTable BEGIN\nHostTable END\nVendorTable BEGIN\nVendorTable END\nAETable BEGIN\nARCHIVE " + directory.Path() +
      " RW (200, 1024mb) ANY\nAETable END\n";
  const ChildProcess archive("dcmqrscp -c " + directory.Write("archive.cfg", configuration) + " " +
                             std::to_string(port));
  ASSERT_TRUE(Listens(port)) << archive.Output();
  std::filesystem::copy(programs + "dicom_demo", directory.Path()); // it reads the DICOM.INI beside the program
  directory.Write("DICOM.INI", "[DCM_INFO]\nPatientName=Doe^Jane\nPatientID=4711\n");

  const std::string output = OutputOf("env -C " + directory.Path() + " ./dicom_demo 127.0.0.1 " + std::to_string(port) +
                                      " ARCHIVE " + sources + "../docs/demo.jpg");
  EXPECT_THAT(output, ContainsRegex("1 of 1: .* stored"));
  EXPECT_THAT(output, HasSubstr("Doe^Jane"));
}

TEST_F(NetworkExample, NdiDemoReceivesItsOtherHalf) {
  const ChildProcess sender(programs + "ndi_demo send Ball 200");
  const std::string image = directory.File("a.jpg");
  ASSERT_TRUE(WaitUntil([&] { return ChildProcess(programs + "ndi_demo receive " + image).Wait() == 0; }, 60s))
      << sender.Output();
  EXPECT_TRUE(ShowsTheSky(FirstFrameOf(image)));
}

TEST_F(NetworkExample, OnvifCameraPassesAMoveToPelcoD) {
  const PseudoTerminal line;
  const std::string input = directory.File("input");
  ASSERT_EQ(mkfifo(input.c_str(), 0600), 0);
  const ChildProcess camera("env ORVA_ONVIF_USER=admin ORVA_ONVIF_PASSWORD=secret ORVA_SERIAL_PORTS=1=" + line.Path() +
                            " " + programs + "onvif_camera 8000 rtsp://127.0.0.1/0 1 <> " + input);
  ASSERT_TRUE(Listens(8000)) << camera.Output();
  OutputOf(
      R"(curl -sS --fail-with-body --noproxy '*' --digest -u admin:secret http://127.0.0.1:8000/onvif/ptz_service -d '
    <Envelope xmlns="http://www.w3.org/2003/05/soap-envelope"><Body>
      <ContinuousMove xmlns="http://www.onvif.org/ver20/ptz/wsdl"><ProfileToken>Profile_0</ProfileToken>
        <Velocity><PanTilt xmlns="http://www.onvif.org/ver10/schema" x="0.5" y="-1"/></Velocity>
      </ContinuousMove></Body></Envelope>')");
  EXPECT_THAT(line.Receive(7), ElementsAre(0xFF, 1, 0, 0x12, 31, 63, 0x71)); // the command for right and down
}

using SipExample = SipTest;

TEST_F(SipExample, PhoneSeesItsVideoComeBackAndEndsWithTheCall) {
  const Baresip baresip("PCMU/8000/1", "");
  ChildProcess phone(std::string("env SIP_PASSWORD='") + Password + "' " + programs + "sip_phone " + HomeAddress +
                     " orva phone");
  const std::regex someFrames(", [1-9][0-9]* decoded");
  ASSERT_TRUE(WaitUntil([&] { return std::regex_search(phone.Output(), someFrames) || phone.HasEnded(); }, 120s));
  baresip.Command("/hangup");
  EXPECT_EQ(phone.Wait(), 0);
  EXPECT_TRUE(std::regex_search(phone.Output(), someFrames)) << phone.Output() << baresip.process.Output();
}

// docs/many_viewers.md describes these three ways.
struct Way {
  const char *name, *gateway, *target, *viewerUrl;
};
void PrintTo(const Way& way, std::ostream* out) { *out << way.name; }
const Way ways[] = {
    {"Rtmp", nullptr, "rtmp://127.0.0.1/live/show", "rtmp://127.0.0.1/live/show"},
    {"Srt", "ffmpeg -nostdin -i 'srt://:9000?mode=listener' -c copy -f flv rtmp://127.0.0.1/live/show",
     "srt://127.0.0.1:9000", "rtmp://127.0.0.1/live/show"},
    {"Hls", nullptr, "hls", "http://127.0.0.1:8080/hls/show.m3u8"},
};

class NginxExample : public NetworkExample {
 protected:
  void SetUp() override {
    NetworkExample::SetUp();
    if (IsSkipped()) return;
    for (const char* name : {"hls", "www"}) std::filesystem::create_directory(directory.File(name));
    std::filesystem::copy(sources + "nginx.conf", directory.Path());
    OutputOf("openssl req -x509 -nodes -newkey rsa:2048 -subj /CN=orva -keyout " + directory.File("key.pem") +
             " -out " + directory.File("certificate.pem"));
    // As root it would hand its directories to a user that a user namespace doesn't have.
    nginx.emplace("/usr/sbin/nginx -e stderr -p " + directory.Path() +
                  " -c nginx.conf -g 'daemon off; master_process off; user root root;'");
    ASSERT_TRUE(Listens(1935) && Listens(8443)) << nginx->Output();
  }

  std::optional<ChildProcess> nginx;
};

class PublishExample : public NginxExample, public testing::WithParamInterface<Way> {};
INSTANTIATE_TEST_SUITE_P(, PublishExample, testing::ValuesIn(ways), [](const auto& info) { return info.param.name; });

TEST_P(PublishExample, ReachesAViewerThroughNginx) {
  const Way& way = GetParam();
  std::optional<ChildProcess> gateway;
  if (way.gateway) {
    gateway.emplace(way.gateway);
    ASSERT_TRUE(Listens(9000)) << gateway->Output();
  }
  ChildProcess publisher("env -C " + directory.Path() + " " + programs + "publish_demo " + way.target);

  // A playlist is there only after its first segment.
  const std::string seen = directory.File("seen.ts");
  const std::string viewer =
      std::string("env -u http_proxy ffmpeg -nostdin -y -i ") + way.viewerUrl + " -t 2 -c copy " + seen;
  ASSERT_TRUE(WaitUntil([&] { return publisher.HasEnded() || ChildProcess(viewer).Wait() == 0; }, 120s));
  ASSERT_FALSE(publisher.HasEnded()) << publisher.Output();
  const MediaFile file = ReadMediaFile(seen);
  EXPECT_TRUE(ShowsTheSky(file.video.at(0).first));
  EXPECT_GT(AmplitudeAt(file.audio.at(0).samples.at(0), 48000, 440), 0.02);
}

TEST_F(NginxExample, ServesAWebPageWithStreamsAndACall) {
  for (const std::string& page : {SourcePath("tests/examples/page.html"), sources + "call.html"})
    std::filesystem::copy(page, directory.File("www"));
  directory.Write("users", OutputOf("echo \"ann:$(openssl passwd -apr1 secret)\""));
  const ChildProcess plain(programs + "publish_demo " + directory.File("hls/plain")),
      encrypted(programs + "publish_demo " + directory.File("hls") + " 600 sesame"), flv(programs + "publish_demo flv");
  const PseudoTerminal keyboard; // with one, the demo waits for calls
  const ChildProcess room("env ORVA_ROOM_ORIGINS=https://127.0.0.2:8443 " + programs + "call_demo < " +
                          keyboard.Path());

  ASSERT_TRUE(Listens(8088)) << room.Output(); // the page asks once
  ChildProcess browser(
      "env HOME=" + directory.Path() + " TMPDIR=" + directory.Path() +
      " chromium --headless --no-sandbox --disable-gpu --no-first-run --disable-background-networking"
      " --disable-component-update --disable-dev-shm-usage --remote-debugging-port=0"
      " --autoplay-policy=no-user-gesture-required --allow-loopback-in-peer-connection"
      " --use-fake-ui-for-media-stream --use-fake-device-for-media-stream" // else it hides its addresses
      " --ignore-certificate-errors --enable-logging=stderr --user-data-dir=" +
      directory.File("profile") + " https://127.0.0.2:8443/page.html");
  for (const char* report : {"plain: plays", "key without login: 401", "encrypted: plays", "flv through nginx: plays",
                             "flv from another site: plays", "call: In a call with Orva"})
    EXPECT_TRUE(WaitUntil([&] { return browser.Output().find(report) != std::string::npos; }, 120s))
        << report << "\n"
        << browser.Output() << nginx->Output() << room.Output();
  browser.Signal(SIGTERM); // its children then end before their directory is removed
  browser.Wait(10s);
}

} // namespace
} // namespace orva::test
