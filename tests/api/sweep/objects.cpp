/*
 * Brings each kind of object into the state in which its functions can be swept, and tells which
 * functions belong to which kind. A row's `create` makes the handle, its `start` sets the object
 * going and its `destroy` ends it; KindOf picks the row by a function's first parameter and name.
 * File names are relative, so the sweep needs a fresh working directory, and WriteSourceFiles must
 * run there before a Player, Transcoder or Clip is created. The peers of WebRtcChatter and
 * OnvifClient are made on first use and kept until the program ends.
 */
#include "include/orva.h"
#include "tests/api/sweep/sweep.h"
#include "tests/broadcast/sip/peers.h"
#include "tests/support/wait.h"

#include <filesystem>

namespace orva::test {
namespace {

// Each listener has a port of its own: 20001 for the lasting room, 20002 for the RTSP server,
// 20003 (RoomPort + 2) for the swept room and 20004 for the ONVIF server. The kinds given
// ClosedPort must be created without a peer.
constexpr uint32_t Side = 64, Software = ORVA_ENCODER_SOFTWARE, ClosedPort = 9, RoomPort = 20001, Patience = 60000;
constexpr uint32_t Encoding = ORVA_RECORD_FILE | ORVA_RECORD_ENCODE | ORVA_RECORD_ON_FEEDING_THREAD;

// Makes a kind's `create` and `start` from a call that has `handle` among its arguments.
#define CREATE(call)        \
  [] {                      \
    void* handle = nullptr; \
    EXPECT_EQ(call, 0u);    \
    return handle;          \
  }
#define START(call) [](void* handle) { EXPECT_EQ(call, 0u); }

// The properties have to match what WriteSourceFiles feeds: 64x64 YUY2 pictures at 25 a second and
// 16-bit stereo at 48000 Hz.
void StartRecorder(const char* fileName) {
  EXPECT_EQ(ORVA_SET_VIDEO_SHARE_RECORD_PROPERTY(0, Software, ORVA_VIDEO_H264, ORVA_COLOR_YUY2, Side, Side, 25, 0, 8000,
                                                 500000, 5, 0, 0, 0, 0, 0),
            0u);
  EXPECT_EQ(ORVA_SET_AUDIO_SHARE_RECORD_PROPERTY(0, Software, ORVA_AUDIO_AAC, 2, 16, 48000), 0u);
  EXPECT_EQ(ORVA_START_SHARE_RECORD(0, fileName, Encoding, 0, 0, 0, 0, nullptr), 0u);
}

// The recorder is addressed by its number 0, not by a handle; the argument is there only to fit
// the `destroy` of a row.
uint32_t StopRecorder(void*) { return ORVA_STOP_SHARE_RECORD(0, 0, Patience); }

void StartServer(void* server) {
  EXPECT_EQ(
      ORVA_SET_VIDEO_BROADCAST_SERVER_PROPERTY(server, 0, Software, ORVA_VIDEO_H264, ORVA_COLOR_YUY2, Side, Side, 25, 0,
                                               8000, 500000, 5, 0, 0, 0, 0, 0, ORVA_RECORD_FILE | ORVA_RECORD_ENCODE),
      0u);
  EXPECT_EQ(ORVA_SET_AUDIO_BROADCAST_SERVER_PROPERTY(server, 0, Software, ORVA_AUDIO_AAC, 2, 16, 48000), 0u);
  EXPECT_EQ(ORVA_START_BROADCAST_SERVER(server, nullptr), 0u);
}

void StartCamera(void* camera) {
  EXPECT_EQ(ORVA_SET_VIDEO_VIRTUAL_CAMERA_PROPERTY(camera, ORVA_COLOR_YUY2, Side, Side, 25), 0u);
  EXPECT_EQ(ORVA_SET_AUDIO_VIRTUAL_CAMERA_PROPERTY(camera, 2, 16, 48000), 0u);
  EXPECT_EQ(ORVA_START_VIRTUAL_CAMERA(camera), 0u);
}

void* CreateWebRtcChatter() {
  // The chatter needs a room to join. The first call creates it and later chatters share it.
  [[maybe_unused]] static void* const room = CREATE(ORVA_CREATE_WEBRTC_CHATROOM(RoomPort, &handle, 10))();
  // Static, because the lambda made by CREATE captures nothing and could not use an ordinary
  // local.
  static int32_t id;
  return CREATE(ORVA_CREATE_WEBRTC_CHATTER("127.0.0.1", RoomPort, "Ann", &handle, &id, Patience, nullptr, nullptr,
                                           nullptr, nullptr))();
}

void* CreateClip() {
  static uint32_t unread;
  return CREATE(ORVA_CREATE_ANIMATION_CLIP("clip.ini", &handle, &unread, &unread, &unread, &unread, &unread))();
}

constexpr auto No = nullptr; // stands for the many optional arguments

void* CreateOnvifServer() {
  return CREATE(
      ORVA_CREATE_COMMUNICATION_ONVIF_SERVER(1, 1, 1, 1, 1, &handle, No, No, No, No, No, No, No, "a", Secret, No))();
}

void ConnectOnvifClient(void* client) {
  // The first call starts a separate server at 20004, the port in the client's URL; later calls
  // find it running.
  [[maybe_unused]] static const uint32_t started = ORVA_START_COMMUNICATION_SERVER(CreateOnvifServer(), 20004);
  EXPECT_EQ(ORVA_START_COMMUNICATION_CLIENT(client), 0u);
  // Waits until profile 0 can be read, so that the sweep meets a connected client.
  EXPECT_TRUE(
      WaitUntil([&] { return ORVA_GET_COMMUNICATION_CLIENT_PROFILE_INFO(client, 0, No, No, No, No, No) == 0; }));
}

// KindOf takes the first row that fits, so narrower rows stand first: OnvifServer and Server both
// take a "server", but only function names with COMMUNICATION stop at the former. A row without
// `create` is for functions that take no handle. NoObject asks for nothing else and has to be
// last.
const Kind kinds[] = {
    {"Device", "device", "", CREATE(ORVA_CREATE("GU3925 PCI", 0, 0, &handle, 0, 0)), RunDevice, ORVA_DESTROY},
    {"Recorder", "record", "", nullptr, [](void*) { StartRecorder("recorder.mp4"); }, StopRecorder},
    {"Group", "group", "",
     CREATE(ORVA_CREATE_SYNCHRONIZED_RECORD(&handle, 2, "a.ts", ORVA_MEMBER_SHARE_RECORD, 1u, "b.ts",
                                            ORVA_MEMBER_SHARE_RECORD, 2u)),
     nullptr, ORVA_DESTROY_SYNCHRONIZED_RECORD},
    {"OnvifServer", "server", "COMMUNICATION", CreateOnvifServer, nullptr, ORVA_DESTROY_COMMUNICATION_SERVER},
    {"OnvifClient", "client", "COMMUNICATION",
     CREATE(
         ORVA_CREATE_COMMUNICATION_ONVIF_CLIENT("http://127.0.0.1:20004/onvif/device_service", &handle, "a", Secret)),
     ConnectOnvifClient, ORVA_DESTROY_COMMUNICATION_CLIENT},
    {"Scanner", "scanner", "", CREATE(ORVA_CREATE_COMMUNICATION_ONVIF_EMULATOR(&handle, 0)), nullptr,
     ORVA_DESTROY_COMMUNICATION_EMULATOR},
    {"Server", "server", "", CREATE(ORVA_CREATE_BROADCAST_RTSP_SERVER(0, 1, &handle, "a", Secret, 20002, 0, 0, "", "")),
     StartServer, ORVA_DESTROY_BROADCAST_SERVER},
    {"Client", "client", "",
     CREATE(ORVA_CREATE_BROADCAST_CLIENT(0, "rtsp://127.0.0.1:9/0", &handle, Software, 0, 0, 0)),
     START(ORVA_START_BROADCAST_CLIENT(handle, 0, 1000, 0)), ORVA_DESTROY_BROADCAST_CLIENT},
    {"SipChatter", "chatter", "SIP",
     CREATE(
         ORVA_CREATE_SIP_CHATTER(HomeAddress.c_str(), No, 0, "Alice", "alice", Password, &handle, No, 0, Patience, 0)),
     nullptr, ORVA_DESTROY_SIP_CHATTER},
    {"WebRtcChatter", "chatter", "", CreateWebRtcChatter, nullptr, ORVA_DESTROY_WEBRTC_CHATTER},
    {"Room", "room", "", CREATE(ORVA_CREATE_WEBRTC_CHATROOM(RoomPort + 2, &handle, 10)), nullptr,
     ORVA_DESTROY_WEBRTC_CHATROOM},
    {"Player", "file", "",
     CREATE(
         ORVA_OPEN_FILE("played.mp4", &handle, Software, No, No, No, No, No, No, No, No, No, No, No, No, 0, 0, 0, 0)),
     START(ORVA_PLAY_FILE(handle)), ORVA_DESTROY_FILE},
    {"Transcoder", "transcoder", "",
     CREATE(
         ORVA_CREATE_FILE_TRANSCODER("played.mp4", &handle, Software, No, No, No, No, No, No, No, No, No, No, No, No)),
     nullptr, ORVA_DESTROY_FILE_TRANSCODER},
    {"Clip", "clip", "", CreateClip, nullptr, ORVA_DESTROY_ANIMATION_CLIP},
    {"Camera", "camera", "", CREATE(ORVA_CREATE_VIRTUAL_CAMERA(0, &handle)), StartCamera, ORVA_DESTROY_VIRTUAL_CAMERA},
    {"Workstation", "workstation", "",
     CREATE(ORVA_CREATE_DICOM_WORKSTATION("127.0.0.1", ClosedPort, "A", "B", &handle)), nullptr,
     ORVA_DESTROY_DICOM_WORKSTATION},
    {"Worklist", "worklist", "",
     CREATE(ORVA_CREATE_DICOM_WORKLIST_CONNECTION("127.0.0.1", ClosedPort, "A", "B", &handle)), nullptr,
     ORVA_DESTROY_DICOM_WORKLIST_CONNECTION},
    {"Hl7", "connection", "", CREATE(ORVA_CREATE_HL7_CONNECTION("127.0.0.1", ClosedPort, "A", "B", &handle, 0)),
     nullptr, ORVA_DESTROY_HL7_CONNECTION},
    {"SerialPort", "port", "SERIAL", CREATE(ORVA_CREATE_SERIAL_PORT(1, &handle, 9600, 8, 0, 0, 0, 0)), nullptr,
     ORVA_DESTROY_SERIAL_PORT},
    {"Drive", "drive", "", CREATE(ORVA_CREATE_BURNING_DRIVE('e', ".", &handle)), nullptr, ORVA_DESTROY_BURNING_DRIVE},
    {"Timer", "timer", "", CREATE(ORVA_CREATE_MEDIA_TIMER(1, 100, &handle)), nullptr, ORVA_DESTROY_MEDIA_TIMER},
    {"NoObject", "", "", nullptr, nullptr, [](void*) { return 0u; }}};

} // namespace

void RunDevice(void* device) {
  EXPECT_EQ(ORVA_RUN(device), 0u);
  // Any status other than ORVA_STATUS_NO_FORMAT ends the wait, even an error, as only the format
  // is waited for.
  EXPECT_TRUE(WaitUntil([&] { return ORVA_SNAPSHOT_JPG(device, nullptr, 0, 0, 0) != ORVA_STATUS_NO_FORMAT; }));
}

std::span<const Kind> AllKinds() { return kinds; }

const Kind* KindOf(const Export& function) {
  // A function without parameters is treated like one that takes an unnamed number, so it ends at
  // NoObject.
  const Parameter first = function.parameters.empty() ? Parameter{"", Type::Integer} : function.parameters[0];
  // physicalObject is a void* as well, but does not count as a handle, so its functions go to the
  // rows without `create`.
  const bool takesHandle = first.type == Type::Untyped && first.name != "physicalObject";
  for (const Kind& kind : kinds)
    if (takesHandle == (kind.create != nullptr) && first.name.starts_with(kind.parameter) &&
        function.Has(kind.inTheName))
      return &kind;
  // Reached when the name of a handle fits no row; without a handle, NoObject fits at the latest.
  return nullptr;
}

void WriteSourceFiles() {
  // These 8192 zeros serve for both: a 64x64 YUY2 picture takes them all, and 1/25 second of sound
  // takes 48000 * 4 / 25 = 7680 bytes.
  const std::vector<uint8_t> zeros(Side * Side * 2);
  StartRecorder("played.mp4");
  for (int frame = 0; frame < 5; ++frame) {
    const double time = 1 + frame / 25.0;
    ORVA_SET_VIDEO_SHARE_RECORD_UNCOMPRESSION_BUFFER(0, ORVA_COLOR_YUY2, Side, Side, zeros.data(), Side * Side * 2,
                                                     time);
    ORVA_SET_AUDIO_SHARE_RECORD_UNCOMPRESSION_BUFFER(0, zeros.data(), 48000 * 4 / 25, time);
  }
  ASSERT_EQ(ORVA_STOP_SHARE_RECORD(0, 0, Patience), 0u);
  // Copied after the stop, when the recording is complete. source.mp4 is among the texts that
  // functions are given and may be overwritten, while played.mp4 is kept for Player and
  // Transcoder. copy_file throws if the target already exists.
  std::filesystem::copy_file("played.mp4", "source.mp4");
  ASSERT_EQ(ORVA_SNAPSHOT_BUFFER_TO_BMP_EX("image.bmp", ORVA_COLOR_YUY2, zeros.data(), Side, Side, 0, 0, 0, 0, 0, 0, 0,
                                           0, 0, No, No, No, No),
            0u);
  ASSERT_EQ(ORVA_DICOM_BMP_TO_DCM("image.bmp", "image.dcm"), 0u);
  // A picture by its ending only, so that readers meet content they cannot parse. Each temporary
  // stream closes at the end of its statement, so both files are complete on return.
  std::ofstream("source.bmp") << "not an image";
  std::ofstream("clip.ini") << "[STAGE]\nWIDTH=64\nHEIGHT=64\nCOLOR.SPACE=BGR24\nFRAMES=3\nSPRITES=1\n";
}

} // namespace orva::test
