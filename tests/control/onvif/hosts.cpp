/*
 * Builds the two ends of an ONVIF connection through the library's C interface and turns what
 * their callbacks report into lines of text. A HostCamera describes its server, starts it, then
 * registers callbacks that append to its Events. A HostClient registers its callback first and
 * starts later, in Connect. Callbacks write the lines and tests take them out again, so one mutex
 * guards the list. Two helpers run shell commands and store messages for a validator.
 */
#include "tests/control/onvif/hosts.h"

#include <atomic>
#include <fstream>
#include <utility>

#include <unistd.h>

namespace orva::test {
namespace {

// Recovers the camera from the user pointer and checks that the callback came with the handle of
// that camera's own server. The pointer is the object's address, so the camera has to outlive its
// server.
HostCamera& CameraOf(void* server, void* user) {
  HostCamera& camera = *static_cast<HostCamera*>(user);
  EXPECT_EQ(server, camera.server);
  return camera;
}

// Registers a callback that notes its arguments after the name.
#define NOTE(export, name, parameters, ...)                                                                        \
  EXPECT_EQ(                                                                                                       \
      ORVA_REGISTER_COMMUNICATION_SERVER_##export##_CALLBACK(                                                      \
          camera.server, [] parameters { CameraOf(server, user).events.Add(Words(name, __VA_ARGS__)); }, &camera), \
      0u)

// Joins the parallel arrays spot by spot: preset 1 with speeds 0.25 and 0.25 and a stay of 3 gives
// "[1 0.25 0.25 3]". A count of zero reads no array and gives an empty string.
std::string SpotsOf(const uint32_t* presets, const double* panTilt, const double* zoom, const double* stay,
                    uint32_t count) {
  std::string text;
  for (uint32_t i = 0; i < count; ++i) text += "[" + Words(presets[i], panTilt[i], zoom[i], stay[i]) + "]";
  return text;
}

void RegisterCallbacks(HostCamera& camera) {
  using U = uint32_t;
  using D = double;
  // The lambda in NOTE uses `server` and `user` by name, so each parameter list has to call them
  // that. The lambdas capture nothing, because they must convert to plain function pointers.
  NOTE(SET_CUSTOM_PROPERTY, "property", (void* server, const char* name, const char* value, void* user), name, value);
  NOTE(PROFILE_VIDEO_SETUP, "video",
       (void* server, U e, U code, U w, U h, U rate, U mode, U quality, U bits, U gop, void* user), e, code, w, h, rate,
       mode, quality, bits, gop);
  NOTE(PROFILE_AUDIO_SETUP, "audio", (void* server, U e, U code, U channels, U size, U rate, U bits, void* user), e,
       code, channels, size, rate, bits);
  NOTE(PTZ_SET_PRESET, "set preset", (void* server, U n, U preset, const char* name, void* user), n, preset, name);
  NOTE(PTZ_SET_TOUR, "set tour",
       (void* server, U n, U tour, const char* name, const U* presets, const D* panTilt, const D* zoom, const D* stay,
        U count, void* user),
       n, tour, name, SpotsOf(presets, panTilt, zoom, stay, count));
  NOTE(PTZ_GOTO_HOME, "home", (void* server, U n, D x, D y, D z, void* user), n, x, y, z);
  NOTE(PTZ_GOTO_PRESET, "preset", (void* server, U n, U preset, D x, D y, D z, void* user), n, preset, x, y, z);
  NOTE(PTZ_GOTO_TOUR, "tour", (void* server, U n, U tour, void* user), n, tour);
  NOTE(PTZ_MOVE_CONTINUOUS, "move", (void* server, U n, D x, D y, D z, void* user), n, x, y, z);
  NOTE(PTZ_MOVE_RELATIVE, "by", (void* server, U n, D x, D y, D z, D u, D v, D w, void* user), n, x, y, z, u, v, w);
  NOTE(PTZ_MOVE_ABSOLUTE, "to", (void* server, U n, D x, D y, D z, D u, D v, D w, void* user), n, x, y, z, u, v, w);
  NOTE(PTZ_MOVE_STOP, "stop", (void* server, U n, void* user), n);
  // Written out because it does more than note its arguments. The line is added before the hook
  // runs, so a test that awaits it knows that the callback has begun even if the hook then blocks.
  const auto setHome = [](void* server, U node, void* user) {
    HostCamera& self = CameraOf(server, user);
    self.events.Add(Words("set home", node));
    if (self.insideSetHome) self.insideSetHome();
  };
  EXPECT_EQ(ORVA_REGISTER_COMMUNICATION_SERVER_PTZ_SET_HOME_CALLBACK(camera.server, setHome, &camera), 0u);
  const auto getProperty = [](void*, const char* name, char* value, void*) {
    // snprintf cuts a long value to the buffer size and still ends it with a null.
    std::snprintf(value, ORVA_ONVIF_TEXT_SIZE, " value of %s", name);
  };
  EXPECT_EQ(ORVA_REGISTER_COMMUNICATION_SERVER_GET_CUSTOM_PROPERTY_CALLBACK(camera.server, getProperty, nullptr), 0u);
}

} // namespace

void Events::Add(std::string line) {
  const std::lock_guard guard(lock);
  lines.push_back(std::move(line));
}

std::vector<std::string> Events::Take() {
  const std::lock_guard guard(lock);
  // The exchange leaves an empty list behind, so each line is handed out once.
  return std::exchange(lines, {});
}

std::vector<std::string> Events::Await() {
  std::vector<std::string> taken;
  // The condition itself takes the lines, so checking and emptying happen under one lock. After 60
  // seconds without a line the expectation fails and the result is empty.
  EXPECT_TRUE(WaitUntil([&] { return !(taken = Take()).empty(); }, std::chrono::seconds(60)));
  return taken;
}

HostCamera::HostCamera(const char* adapter, const std::string& streamUri) {
  // A braced list is evaluated from left to right, so the create call has filled `server` before
  // the later calls read it, and the start comes last.
  const uint32_t statuses[] = {
      ORVA_CREATE_COMMUNICATION_ONVIF_SERVER(2, 1, 3, 2, 2, &server, "Front door cam", "Zürich", "Maker&Co", "Model",
                                             "HW", "2.5", "0042", "admin", "secret", adapter),
      ORVA_SET_COMMUNICATION_SERVER_VIDEO_SOURCE(server, 0, 1920, 1080, 30),
      ORVA_SET_COMMUNICATION_SERVER_VIDEO_SOURCE(server, 1, 640, 360, 15),
      ORVA_SET_COMMUNICATION_SERVER_AUDIO_SOURCE(server, 0, 2, 24, 48),
      ORVA_SET_COMMUNICATION_SERVER_VIDEO_ENCODER(server, 0, ORVA_VIDEO_H264, 1920, 1080, 1, 60, 30, 0, 2, 2, 10, 90,
                                                  80, 500'000, 8'388'608, 4'194'304, 5, 120, 50),
      ORVA_SET_COMMUNICATION_SERVER_VIDEO_ENCODER(server, 2, ORVA_VIDEO_H264_VC, 640, 360, 2, 15, 12, 0, 2, 0, 1, 9, 5,
                                                  100'000, 900'000, 400'000, 1, 30, 24),
      ORVA_SET_COMMUNICATION_SERVER_AUDIO_ENCODER(server, 0, ORVA_AUDIO_AAC_ADTS, 2, 16, 48, 64'000, 192'000, 128'000),
      ORVA_SET_COMMUNICATION_SERVER_AUDIO_ENCODER(server, 1, ORVA_AUDIO_G711_ALAW, 1, 8, 8, 64'000, 64'000, 64'000),
      ORVA_SET_COMMUNICATION_SERVER_AUDIO_DECODER(server, 0, ORVA_AUDIO_G711_ULAW, 1, 8, 8, 64'000, 64'000, 64'000),
      ORVA_SET_COMMUNICATION_SERVER_PROFILE(server, 0, streamUri.c_str(), 0, 0, 0, 0),
      ORVA_SET_COMMUNICATION_SERVER_PROFILE(server, 1, "rtsp://camera/sub", 1, 0, 2, 1),
      ORVA_SET_COMMUNICATION_SERVER_PTZ(server, 0, -1, 1, -0.5, 0.75, 0, 0.875, 0.125, 1, 0.5, 0.0625, 0.75, 0.25),
      ORVA_START_COMMUNICATION_SERVER(server, port)};
  EXPECT_THAT(statuses, testing::Each(0u));
  RegisterCallbacks(*this);
}

HostClient::HostClient(const std::string& address, const char* user, const char* password) {
  EXPECT_EQ(ORVA_CREATE_COMMUNICATION_ONVIF_CLIENT(address.c_str(), &client, user, password), 0u);
  // The user pointer is the client's Events here, not the HostClient.
  const auto onConnected = [](void*, int32_t videoSources, int32_t audioSources, int32_t videoEncoders,
                              int32_t audioEncoders, int32_t profiles, int32_t ptz, const char* name,
                              const char* location, const char* maker, const char* model, const char* hardware,
                              const char* firmware, const char* serial, void* user) {
    static_cast<Events*>(user)->Add(Words(videoSources, audioSources, videoEncoders, audioEncoders, profiles, ptz, name,
                                          location, maker, model, hardware, firmware, serial));
  };
  EXPECT_EQ(ORVA_REGISTER_COMMUNICATION_CLIENT_CONNECTED_CALLBACK(client, onConnected, &events), 0u);
}

std::string HostClient::Connect() {
  EXPECT_EQ(ORVA_START_COMMUNICATION_CLIENT(client), 0u);
  // Returns the first line and drops others taken with it. After a time-out `at` throws instead of
  // reading past the end.
  return events.Await().at(0);
}

std::string OutputOf(const std::string& command) {
  std::string output;
  FILE* const pipe = popen(command.c_str(), "re");
  // An int holds the byte so that 0xFF stays distinct from EOF. If popen fails, the result is
  // empty.
  for (int byte; pipe && (byte = fgetc(pipe)) != EOF;) output += char(byte);
  if (pipe) pclose(pipe);
  return output;
}

void KeepForValidation(const std::string& message) {
  // The process id and the counter keep names apart between processes and threads, as in
  // 1234-7.xml.
  static std::atomic<int> count;
  if (const char* const directory = getenv("ORVA_TEST_SOAP_DIRECTORY"))
    std::ofstream(directory + ("/" + std::to_string(getpid()) + "-" + std::to_string(++count) + ".xml")) << message;
}

} // namespace orva::test
