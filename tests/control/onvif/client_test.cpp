// This tests the client against our own server, against a camera with the habits of real ones, and against hostile
// peers.
#include "tests/control/onvif/hosts.h"
#include "tests/control/onvif/scripted_camera.h"
#include "tests/support/child_process.h"
#include "tests/support/library_log.h"
#include "tests/support/temporary_directory.h"

#include <cmath>
#include <ctime>
#include <deque>
#include <future>
#include <map>

namespace orva::test {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using Request = ScriptedCamera::Request;

// Our server is behind a forwarded port, as behind a router: it names addresses that the client must not use.
class OnvifClient : public testing::Test {
 protected:
  std::string Forward(const Request& request) {
    TcpPeer server(camera.port);
    server.Send(request.head + request.body);
    const std::string reply = server.ReadMessage();
    const std::string body = reply.substr(reply.find("\r\n\r\n") + 4);
    KeepForValidation(body);
    return HttpReply(body, reply.substr(9, reply.find('\r') - 9));
  }

  // Expects success, and returns what the camera's host was told.
  std::string Told(uint32_t status) {
    EXPECT_EQ(status, 0u);
    const std::vector<std::string> events = camera.events.Take();
    return events.size() == 1 ? events[0] : Words(events.size(), "events");
  }

  HostCamera camera;
  ScriptedCamera router{[this](const Request& request) { return Forward(request); }};
  HostClient client{router.port};
  uint32_t v[20] = {};
  int32_t counts[3] = {};
};

TEST_F(OnvifClient, ReadsWhatTheCameraOffers) {
  EXPECT_EQ(ORVA_GET_COMMUNICATION_CLIENT_VIDEO_SOURCE_INFO(client, 0, v, v, v), ORVA_STATUS_INVALID_ARGUMENT);
  ASSERT_EQ(client.Connect(), "2 1 2 2 2 1 Front.door.cam Zürich Maker&Co Model HW 2.5 0042");
  const char* uri = nullptr;
  ASSERT_EQ(ORVA_GET_COMMUNICATION_CLIENT_PROFILE_INFO(client, 1, &uri, v, v + 1, v + 2, v + 3), 0u);
  ASSERT_EQ(ORVA_GET_COMMUNICATION_CLIENT_VIDEO_SOURCE_INFO(client, 1, v + 4, v + 5, v + 6), 0u);
  ASSERT_EQ(ORVA_GET_COMMUNICATION_CLIENT_AUDIO_SOURCE_INFO(client, 0, v + 7, v + 8, v + 9), 0u);
  ASSERT_EQ(ORVA_GET_COMMUNICATION_CLIENT_AUDIO_ENCODER_OPTION_INFO(client, 0, 0, v + 10, v + 11, counts, v + 12,
                                                                    v + 13, counts + 1, v + 14, v + 15, counts + 2,
                                                                    v + 16, v + 17, v + 18, v + 19),
            0u);
  EXPECT_STREQ(uri, "rtsp://camera/sub");
  EXPECT_THAT(v,
              ElementsAre(1, 0, 1, 1, 640, 360, 15, 2, 16, 0, 1, 0, 0, 0, 0, 48'000, 48'000, 64'000, 192'000, 128'000));
  EXPECT_THAT(counts, ElementsAre(1, 1, 1));
  ASSERT_EQ(ORVA_GET_COMMUNICATION_CLIENT_VIDEO_ENCODER_OPTION_INFO(
                client, 1, 0, v, v + 1, counts, v + 2, v + 3, counts + 1, v + 4, v + 5, v + 6, v + 7, v + 8, v + 9,
                v + 10, v + 11, v + 12, v + 13, v + 14, v + 15, v + 16, v + 17, v + 18, v + 19),
            0u);
  EXPECT_THAT(v, ElementsAre(0, 640, 640, 360, 360, 2, 15, 12, 0, 2, 1, 1, 9, 5, 100'000, 900'000, 400'000, 1, 30, 24));

  for (const int32_t index : {-1, 2})
    EXPECT_EQ(ORVA_GET_COMMUNICATION_CLIENT_VIDEO_ENCODER_INFO(client, index, counts, v), ORVA_STATUS_INVALID_ARGUMENT);
  ASSERT_EQ(ORVA_STOP_COMMUNICATION_CLIENT(client), 0u);
  EXPECT_EQ(ORVA_MOVE_COMMUNICATION_CLIENT_PTZ_STOP(client, 0), ORVA_STATUS_INVALID_ARGUMENT);
}

TEST_F(OnvifClient, ChangesEncodersAndProperties) {
  char text[ORVA_ONVIF_TEXT_SIZE];
  EXPECT_EQ(Told(ORVA_SET_COMMUNICATION_CLIENT_CUSTOM_PROPERTY(client, "a<b", " \"ü\" & ")), "property a<b  \"ü\" & ");
  ASSERT_EQ(ORVA_GET_COMMUNICATION_CLIENT_CUSTOM_PROPERTY(client, "a<b", text), 0u);
  EXPECT_STREQ(text, " value of a<b");
  const std::string odd = "\r\nr\xE9sum\xE9\x01\r", whole(ORVA_ONVIF_TEXT_SIZE - 1, 'v');
  EXPECT_EQ(Told(ORVA_SET_COMMUNICATION_CLIENT_CUSTOM_PROPERTY(client, odd.c_str(), odd.c_str())),
            "property " + odd + " " + odd);
  ASSERT_EQ(ORVA_GET_COMMUNICATION_CLIENT_CUSTOM_PROPERTY(client, odd.c_str(), text), 0u);
  EXPECT_EQ(text, " value of " + odd);
  EXPECT_EQ(Told(ORVA_SET_COMMUNICATION_CLIENT_CUSTOM_PROPERTY(client, "a", whole.c_str())), "property a " + whole);
  EXPECT_EQ(Told(ORVA_SET_COMMUNICATION_CLIENT_CUSTOM_PROPERTY(client, "a", (whole + "v").c_str())),
            "property a " + whole);

  client.Connect();
  const int requestsBefore = router.requestCount;
  EXPECT_EQ(Told(ORVA_SET_COMMUNICATION_CLIENT_PROFILE_VIDEO_PROPERTY(client, 1, ORVA_VIDEO_H265, 640, 360, 10, 2, 7,
                                                                      750'000, 20)),
            "video 2 0 640 360 10 0 7 750000 20");
  EXPECT_GT(router.requestCount, requestsBefore) << "the client has gone round the router";
  EXPECT_EQ(Told(ORVA_SET_COMMUNICATION_CLIENT_PROFILE_AUDIO_PROPERTY(client, 0, 0, 0, 0, 48'999, 96'000)),
            "audio 0 1 2 24 48 96000");
  EXPECT_EQ(ORVA_SET_COMMUNICATION_CLIENT_PROFILE_VIDEO_PROPERTY(client, 1, 0, 640, 360, 16, 0, 7, 750'000, 20),
            ORVA_STATUS_FAILED);
  ASSERT_EQ(ORVA_GET_COMMUNICATION_CLIENT_PROFILE_VIDEO_PROPERTY(client, 1, v, v + 1, v + 2, v + 3, v + 4, v + 5, v + 6,
                                                                 v + 7),
            0u);
  ASSERT_EQ(ORVA_GET_COMMUNICATION_CLIENT_PROFILE_AUDIO_PROPERTY(client, 0, v + 8, v + 9, v + 10, v + 11, v + 12), 0u);
  EXPECT_THAT(std::vector(v, v + 13), ElementsAre(0, 640, 360, 10, 1, 7, 750'000, 20, 1, 2, 16, 48'000, 96'000));
}

TEST_F(OnvifClient, SteersTheCamera) {
  client.Connect();
  EXPECT_EQ(Told(ORVA_MOVE_COMMUNICATION_CLIENT_PTZ_CONTINUOUS(client, 0, 0.1, -0.2, -1)), "move 0 0.1 -0.2 -1");
  EXPECT_EQ(Told(ORVA_MOVE_COMMUNICATION_CLIENT_PTZ_STOP(client, 0)), "stop 0");
  EXPECT_EQ(Told(ORVA_MOVE_COMMUNICATION_CLIENT_PTZ_RELATIVE(client, 0, 0.1, 0.2, -0.3, 0.4, 0.5, 0.6)),
            "by 0 0.1 0.2 -0.3 0.4 0.5 0.6");
  EXPECT_EQ(Told(ORVA_MOVE_COMMUNICATION_CLIENT_PTZ_ABSOLUTE(client, 0, 0.1, 0.2, 0.3, 0.4, 0.5, 0.6)),
            "to 0 0.1 0.2 0.3 0.4 0.5 0.6");
  EXPECT_EQ(Told(ORVA_SET_COMMUNICATION_CLIENT_PTZ_HOME(client, 0)), "set home 0");
  EXPECT_EQ(Told(ORVA_GOTO_COMMUNICATION_CLIENT_PTZ_HOME(client, 0, 0.2, 0.3, 0.4)), "home 0 0.2 0.3 0.4");
  EXPECT_EQ(Told(ORVA_GOTO_COMMUNICATION_CLIENT_PTZ_HOME(client, 0, 0, 0, 0)), "home 0 0.5 0.5 0.25") << "its defaults";
  EXPECT_EQ(Told(ORVA_GOTO_COMMUNICATION_CLIENT_PTZ_HOME(client, 0, 0.2, 0.3, 0)), "home 0 0.2 0.3 0.25");
  EXPECT_EQ(ORVA_MOVE_COMMUNICATION_CLIENT_PTZ_CONTINUOUS(client, 0, NAN, 0, 0), ORVA_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(ORVA_MOVE_COMMUNICATION_CLIENT_PTZ_STOP(client, 1), ORVA_STATUS_FAILED);
}

TEST_F(OnvifClient, KeepsPresetsAndToursByTheirPlaceInTheList) {
  client.Connect();
  EXPECT_EQ(ORVA_SET_COMMUNICATION_CLIENT_PTZ_PRESET(client, 0, 1, "Gap"), ORVA_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(Told(ORVA_SET_COMMUNICATION_CLIENT_PTZ_PRESET(client, 0, 0, "Gate")), "set preset 0 0 Gate");
  EXPECT_EQ(Told(ORVA_SET_COMMUNICATION_CLIENT_PTZ_PRESET(client, 0, 1, "Yard")), "set preset 0 1 Yard");
  EXPECT_EQ(Told(ORVA_SET_COMMUNICATION_CLIENT_PTZ_PRESET(client, 0, 0, "Caf\xE9")), "set preset 0 0 Café");
  char name[ORVA_ONVIF_TEXT_SIZE];
  ASSERT_EQ(ORVA_GET_COMMUNICATION_CLIENT_PTZ_PRESET(client, 0, 0, name), 0u);
  EXPECT_STREQ(name, "Café"); // as the camera has it
  EXPECT_EQ(Told(ORVA_GOTO_COMMUNICATION_CLIENT_PTZ_PRESET(client, 0, 1, 0.2, 0.3, 0.4)), "preset 0 1 0.2 0.3 0.4");

  const uint32_t presets[] = {1, 0};
  const double panTilt[] = {0.5, 1}, zoom[] = {0.25, 0.125}, stay[] = {1.5, 90}, tooLong[] = {1e6};
  const auto setTour = [&](uint32_t number, const char* name, const double* stays, uint32_t count) {
    return ORVA_SET_COMMUNICATION_CLIENT_PTZ_TOUR(client, 0, number, name, presets, panTilt, zoom, stays, count);
  };
  EXPECT_EQ(setTour(0, "Refused", tooLong, 1), ORVA_STATUS_FAILED);
  EXPECT_EQ(Told(setTour(0, "Day", stay, 2)), "set tour 0 0 Day [1 0.5 0.25 1.5][0 1 0.125 90]");
  const double none[] = {0};
  EXPECT_EQ(Told(ORVA_SET_COMMUNICATION_CLIENT_PTZ_TOUR(client, 0, 1, "Night", presets, none, none, stay, 1)),
            "set tour 0 1 Night [1 0.5 0.25 1.5]")
      << "its default speeds";
  EXPECT_EQ(Told(ORVA_GOTO_COMMUNICATION_CLIENT_PTZ_TOUR(client, 0, ORVA_ONVIF_TOUR_START)), "tour 0 1");
  EXPECT_EQ(Told(ORVA_GOTO_COMMUNICATION_CLIENT_PTZ_TOUR(client, 0, ORVA_ONVIF_TOUR_STOP)), "stop 0");

  double d[15] = {};
  ASSERT_EQ(ORVA_GET_COMMUNICATION_CLIENT_PTZ_INFO(client, 0, counts, counts + 1, d, d + 1, d + 2, d + 3, d + 4, d + 5,
                                                   d + 6, d + 7, d + 8, d + 9, d + 10, d + 11, d + 12, d + 13, d + 14),
            0u);
  EXPECT_THAT(counts, ElementsAre(2, 2, 0));
  EXPECT_THAT(d, ElementsAre(-1, 1, -0.5, 0.75, 0, 0.875, 0.125, 1, 0.5, 0.125, 1, 0.5, 0.0625, 0.75, 0.25));
  ASSERT_EQ(ORVA_GET_COMMUNICATION_CLIENT_PTZ_TOUR(client, 0, 0, name, v, d, d + 2, d + 4, v + 2), 0u);
  EXPECT_EQ(Words(name, v[0], v[1], v[2], d[0], d[1], d[2], d[3], d[4], d[5]), "Day 1 0 2 0.5 1 0.25 0.125 1.5 90");
  EXPECT_EQ(Told(ORVA_GOTO_COMMUNICATION_CLIENT_PTZ_TOUR(client, 0, ORVA_ONVIF_TOUR_START)), "tour 0 0");
  EXPECT_EQ(ORVA_GET_COMMUNICATION_CLIENT_PTZ_TOUR(client, 9, 0, name, v, d, d + 2, d + 4, v + 2),
            ORVA_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(Words(name, v[2]), " 0"); // nothing is left of the last tour
}

TEST(OnvifAccounts, TheDefaultAccountIsASettingAndItsUseIsLogged) {
  const LibraryLog log;
  setenv("ORVA_ONVIF_PASSWORD", "from-the-environment", 1);
  void* server = nullptr;
  const char* const none = nullptr;
  const uint16_t port = FreePort();
  ASSERT_EQ(ORVA_CREATE_COMMUNICATION_ONVIF_SERVER(1, 1, 1, 1, 1, &server, none, none, none, none, none, none, none,
                                                   "user without password", none, "lo"),
            0u);
  ASSERT_EQ(ORVA_START_COMMUNICATION_SERVER(server, port), 0u);
  EXPECT_TRUE(log.Has("default account"));
  const std::string address = "127.0.0.1:" + std::to_string(port);
  EXPECT_EQ(HostClient(address, "kiwi", none).Connect(),
            "1 1 0 0 1 0 Onvif.Communication.Server ORVA ORVA Onvif.Communication.Server 1.0 1.0 00000000");
  HostClient refused(address, none, "kiwi");
  EXPECT_EQ(refused.Connect(), NotConnected);
  EXPECT_EQ(ORVA_MOVE_COMMUNICATION_CLIENT_PTZ_STOP(refused, 0), ORVA_STATUS_WRONG_STATE);
  ORVA_DESTROY_COMMUNICATION_SERVER(server);
  EXPECT_FALSE(log.Has("from-the-environment"));
  unsetenv("ORVA_ONVIF_PASSWORD");
}

std::string Soap(const std::string& payload) {
  return "<?xml version='1.0'?>\n<SOAP-ENV:Envelope xmlns:SOAP-ENV='http://www.w3.org/2003/05/soap-envelope' "
         "xmlns:x='urn:x'>"
         "<SOAP-ENV:Header/>\n<SOAP-ENV:Body>\n " +
         payload + "\n</SOAP-ENV:Body></SOAP-ENV:Envelope>";
}

std::string Fault(const std::string& code) {
  return HttpReply(
      Soap("<Fault><Code><Value>Sender</Value><Subcode><Value>" + code + "</Value></Subcode></Code></Fault>"),
      "400 Bad");
}

// This camera has no audio, capabilities, scopes or tours, and its clock stands in 2001.
std::string OldCamera(const Request& request) {
  std::string resolutions, longName = "a";
  for (int i = 0; i < 20; ++i)
    resolutions += "<ResolutionsAvailable><Width>320</Width><Height>240</Height></ResolutionsAvailable>";
  for (int i = 0; i < 600; ++i) longName += "€";
  const std::string encoder =
      " token='e2'><Name>Main</Name><Encoding>H264</Encoding><Quality>4.000000</Quality>"
      "<H264><GovLength>9</GovLength><H264Profile>High</H264Profile></H264><Multicast><Address><Type>IPv4</Type>"
      "<IPv4Address>239.1.2.3</IPv4Address></Address><Port>5000</Port></Multicast>";
  const std::map<std::string, std::string> replies = {
      {"GetSystemDateAndTime",
       "<SystemDateAndTime><UTCDateTime><Time><Hour>1</Hour><Minute>2</Minute><Second>3</Second></Time>"
       "<Date><Year>2001</Year><Month>4</Month><Day>5</Day></Date></UTCDateTime></SystemDateAndTime>"},
      {"GetServices",
       "<Service><Namespace>http://www.onvif.org/ver10/media/wsdl</Namespace><XAddr> http://192.0.2.1/cgi/media "
       "</XAddr></Service>"},
      {"GetDeviceInformation", "<x:Model>\n Old </x:Model>"},
      {"GetProfiles",
       "<Profiles token='p1'><VideoEncoderConfiguration token='e2'/></Profiles>"
       "<Profiles token='p2'><VideoEncoderConfiguration token='e2'/></Profiles>"},
      {"GetVideoEncoderConfigurations", "<Configurations token='e1'/><Configurations" + encoder + "</Configurations>"},
      {"GetVideoEncoderConfiguration", "<Configuration" + encoder + "</Configuration>"},
      {"GetVideoEncoderConfigurationOptions", "<Options><JPEG/><H264>" + resolutions + "</H264></Options>"},
      {"SetVideoEncoderConfiguration", ""},
      {"GetPresets", "<Preset token='P001'/><Preset token='Wipe'><Name>" + longName + "</Name></Preset>"},
      {"GotoPreset", ""}};
  const auto reply = replies.find(request.operation);
  const bool isMedia = request.body.find("<trt:") != std::string::npos;
  if (reply == replies.end() || request.body.find(">e1<") != std::string::npos) return Fault("ter:ActionNotSupported");
  if (isMedia != request.head.starts_with("POST /cgi/media ")) return HttpReply("", "404 Not Found");
  const std::string name = "x:" + request.operation + "Response";
  return HttpReply(Soap("<" + name + ">" + reply->second + "</" + name + ">"));
}

TEST(OnvifCameras, TheClientCopesWithAnOldCamera) {
  Events requests;
  ScriptedCamera camera([&](const Request& request) {
    requests.Add(request.body);
    const bool isInTime = request.body.find("Created>2001-04-05T01:0") != std::string::npos;
    return isInTime || request.operation == "GetSystemDateAndTime" ? OldCamera(request) : Fault("ter:NotAuthorized");
  });
  HostClient client(camera.port);
  ASSERT_EQ(client.Connect(), "-1 -1 2 -1 2 0    Old   ");

  const char* uri = "";
  uint32_t encoder = 0, widths[ORVA_ONVIF_MAX_RESOLUTIONS], quality = 0, *const none = nullptr;
  int32_t count = 0;
  ASSERT_EQ(ORVA_GET_COMMUNICATION_CLIENT_PROFILE_INFO(client, 1, &uri, none, none, &encoder, none), 0u);
  EXPECT_EQ(uri, nullptr);
  EXPECT_EQ(encoder, 1u) << "the second profile that shares the encoder";
  EXPECT_EQ(ORVA_GET_COMMUNICATION_CLIENT_AUDIO_SOURCE_INFO(client, 0, none, none, none), ORVA_STATUS_WRONG_STATE);
  EXPECT_EQ(ORVA_GET_COMMUNICATION_CLIENT_VIDEO_ENCODER_INFO(client, 0, &count, none), ORVA_STATUS_WRONG_STATE);
  EXPECT_EQ(ORVA_SET_COMMUNICATION_CLIENT_PROFILE_AUDIO_PROPERTY(client, 0, 1, 1, 16, 8000, 64'000),
            ORVA_STATUS_FAILED);
  ASSERT_EQ(ORVA_GET_COMMUNICATION_CLIENT_VIDEO_ENCODER_OPTION_INFO(
                client, 1, 1, none, widths, &count, none, none, nullptr, none, none, none, none, none, none, none, none,
                none, &quality, none, none, none, none, none, none),
            0u);
  EXPECT_EQ(Words(count, widths[15], quality), "16 320 4");

  ASSERT_EQ(ORVA_SET_COMMUNICATION_CLIENT_PROFILE_VIDEO_PROPERTY(client, 1, 0, 320, 240, 25, 1, 4, 512'000, 50), 0u);
  EXPECT_THAT(requests.Take().back(),
              testing::AllOf(HasSubstr(">Main<"), HasSubstr(">High<"), HasSubstr(">239.1.2.3<")));
  double* const limit = nullptr; // which it doesn't tell
  ASSERT_EQ(ORVA_GET_COMMUNICATION_CLIENT_PTZ_INFO(client, 0, &count, nullptr, limit, limit, limit, limit, limit, limit,
                                                   limit, limit, limit, limit, limit, limit, limit, limit, limit),
            0u);
  EXPECT_EQ(count, 2);
  char name[ORVA_ONVIF_TEXT_SIZE];
  ASSERT_EQ(ORVA_GET_COMMUNICATION_CLIENT_PTZ_PRESET(client, 0, 1, name), 0u);
  EXPECT_EQ(strlen(name), 1021u) << "cut after a whole character";
  ASSERT_EQ(ORVA_GOTO_COMMUNICATION_CLIENT_PTZ_PRESET(client, 0, 1, 1, 1, 1), 0u);
  EXPECT_THAT(requests.Take().back(), HasSubstr("PresetToken>Wipe<"));
}

bool Has(const Request& request, const std::string& word) {
  return request.operation == word || request.body.find(word) != std::string::npos;
}

// This recorder has two profiles and all that belongs to them, in the older media service and in Media2.
std::string Recorder(const Request& request) {
  const bool isMedia2 = Has(request, "<tr2:"), isMedia = Has(request, "<trt:");
  const std::string path = isMedia2 ? "/onvif/media2" : isMedia ? "/onvif/media" : "/onvif/device_service";
  if (!request.head.starts_with("POST " + path + " ")) return HttpReply("", "404 Not Found");

  const auto service = [](const std::string& space, const std::string& name) {
    return "<x:Service><x:Namespace>http://www.onvif.org/" + space +
           "/wsdl</x:Namespace><x:XAddr>http://192.0.2.1/onvif/" + name + "</x:XAddr></x:Service>";
  };
  const auto profile = [&](const std::string& token) {
    const std::string source = "<x:SourceToken>s</x:SourceToken>";
    return "<x:Profiles token='" + token + "'>" +
           (isMedia2
                ? "<x:Configurations><x:VideoSource>" + source + "</x:VideoSource><x:PTZ token='z'/></x:Configurations>"
                : "<x:VideoSourceConfiguration>" + source +
                      "</x:VideoSourceConfiguration><x:PTZConfiguration token='z'/>") +
           "</x:Profiles>";
  };
  const std::string uri = Has(request, "ProfileToken>main<") ? "<x:Uri>rtsp://192.0.2.1/main</x:Uri>"
                                                             : "<x:Uri>rtsp://192.0.2.1/sub</x:Uri>";
  const std::map<std::string, std::string> replies = {
      {"GetSystemDateAndTime", "<x:SystemDateAndTime/>"},
      {"GetCapabilities",
       "<x:Capabilities><x:Media><x:XAddr>http://192.0.2.1/onvif/media</x:XAddr></x:Media></x:Capabilities>"},
      {"GetServices", service("ver10/media", "media") + service("ver20/media", "media2")},
      {"GetProfiles", profile("main") + profile("sub")},
      {"GetStreamUri", isMedia2 ? uri : "<x:MediaUri>" + uri + "</x:MediaUri>"},
      {"GetVideoSources", "<x:VideoSources token='s'/>"},
      {"GetAudioSources", "<x:AudioSources token='a'/>"},
      {"GetVideoEncoderConfigurations", "<x:Configurations token='v'/><x:Configurations token='w'/>"},
      {"GetAudioEncoderConfigurations", "<x:Configurations token='a'/>"},
      {"GetVideoEncoderConfigurationOptions", "<x:Options><x:H264/></x:Options>"},
      {"GetAudioEncoderConfigurationOptions", "<x:Options/>"},
      {"GetDeviceInformation", "<x:Model>NVR</x:Model>"},
      {"GetScopes", "<x:Scopes><x:ScopeItem>onvif://www.onvif.org/name/Hall</x:ScopeItem></x:Scopes>"}};
  const std::string name = "x:" + request.operation + "Response";
  return HttpReply(Soap("<" + name + ">" + replies.at(request.operation) + "</" + name + ">"));
}

// Returns an answer of the recorder in other words.
ScriptedCamera::Script Reworded(const std::string& what, const std::string& with) {
  return [=](const Request& request) {
    const std::string reply = Recorder(request);
    std::string body = reply.substr(reply.find("\r\n\r\n") + 4);
    for (size_t at = 0; (at = body.find(what, at)) != body.npos; at += with.size()) body.replace(at, what.size(), with);
    return HttpReply(body);
  };
}

TEST(OnvifCameras, WhatACameraDoesNotAnswerCostsNothingElse) {
  const auto silence = [](const Request&) { return std::nullopt; };
  const auto reply = [](const std::string& text) { return [=](const Request&) { return text; }; };
  const auto late = [](const Request& request) {
    std::this_thread::sleep_for(std::chrono::seconds(12));
    return Recorder(request);
  };
  const std::string all = "1 1 2 1 2 2 Hall   NVR    main sub", onlyProfiles = "-1 -1 -1 -1 2 2 Hall   NVR    main sub",
                    noAudio = "1 -1 2 -1 2 2 Hall   NVR    main sub";
  const std::vector<std::string> addresses = {"GetCapabilities", "GetServices"};
  const struct {
    const char* habit;
    std::vector<std::string> requests; // that get the answer; the others are answered well
    ScriptedCamera::Script answer;
    std::string expected;
  } cameras[] = {
      {"none", {}, silence, all},
      {"silent about itself and its audio",
       {"GetScopes", "GetDeviceInformation", "Audio"},
       silence,
       "1 -1 2 -1 2 2        main sub"},
      {"silent about all but its streams",
       {"Sources", "EncoderConfigurations", "GetScopes", "GetDeviceInformation"},
       silence,
       "-1 -1 -1 -1 2 2        main sub"},
      {"silent about its clock", {"GetSystemDateAndTime"}, silence, all},
      {"silent about its capabilities", {"GetCapabilities"}, silence, all},
      {"silent about its profiles", {"GetProfiles"}, silence, "1 1 2 1 -1 -1 Hall   NVR    - -"},
      {"silent about one stream", {"ProfileToken>main<"}, silence, "1 1 2 1 2 2 Hall   NVR    - sub"},
      {"of an age without capabilities", {"GetCapabilities"}, reply(Fault("ter:ActionNotSupported")), all},
      {"closes the connection for encoders", {"VideoEncoder"}, reply(""), "1 1 -1 1 2 2 Hall   NVR    main sub"},
      {"no right to hear", {"Audio"}, reply(Fault("ter:NotAuthorized")), noAudio},
      {"slow to list its profiles", {"GetProfiles"}, late, all},
      {"only Media2", addresses, Reworded("http://192.0.2.1/onvif/media<", "<"), onlyProfiles},
      {"H.265 profiles, only in Media2", {"<trt:GetProfiles"}, Reworded("x:Profiles", "x:Other"), all},
      {"a broken older service", {"<trt:"}, reply(HttpReply("", "500 Error")), onlyProfiles},
      {"addresses without a host", addresses, Reworded("192.0.2.1", ""), all},
      {"two addresses for each service", addresses, Reworded("</x:XAddr>", " http://[fe80::1]/x</x:XAddr>"), all},
      {"no prefixes", {""}, Reworded("x:", ""), all}};
  std::deque<ScriptedCamera> peers;
  std::deque<HostClient> clients;
  for (const auto& camera : cameras) {
    peers.emplace_back([&](const Request& request) {
      const bool isConcerned = std::ranges::any_of(camera.requests, [&](auto& word) { return Has(request, word); });
      return isConcerned ? camera.answer(request) : Recorder(request);
    });
    clients.emplace_back(peers.back().port);
    ASSERT_EQ(ORVA_START_COMMUNICATION_CLIENT(clients.back()), 0u);
  }
  for (size_t i = 0; i < std::size(cameras); ++i) {
    std::string seen = clients[i].events.Await().at(0);
    for (int32_t profile = 0; profile < 2; ++profile) {
      const char* uri = nullptr;
      ORVA_GET_COMMUNICATION_CLIENT_PROFILE_INFO(clients[i], profile, &uri, nullptr, nullptr, nullptr, nullptr);
      seen += std::string(" ") + (uri ? strrchr(uri, '/') + 1 : "-");
    }
    EXPECT_EQ(seen, cameras[i].expected) << cameras[i].habit;
  }
}

TEST(OnvifCameras, OneWithoutAnAxisOrAStopMovesAllTheSame) {
  const struct {
    std::string refused, kept, refusal;
    double pan, zoom;
  } cameras[] = {{"<tt:Zoom", "<tt:PanTilt", Fault("ter:ActionNotSupported"), 0.5, 0},
                 {"<tt:PanTilt", "<tt:Zoom", HttpReply("", "500 Error"), 0, 0.5}};
  for (const auto& [refused, kept, refusal, pan, zoom] : cameras) {
    Events moves;
    ScriptedCamera camera([&](const Request& request) {
      if (!Has(request, "<tptz:")) return Recorder(request);
      if (Has(request, "Stop") || Has(request, refused)) return refusal;
      moves.Add(request.operation + (Has(request, kept) ? " with its axis" : ""));
      return HttpReply(
          Soap("<x:" + request.operation + "Response><Preset token='1'/></x:" + request.operation + "Response>"));
    });
    HostClient client(camera.port);
    client.Connect();
    EXPECT_EQ(ORVA_MOVE_COMMUNICATION_CLIENT_PTZ_CONTINUOUS(client, 0, pan, 0, zoom), 0u);
    EXPECT_EQ(ORVA_MOVE_COMMUNICATION_CLIENT_PTZ_STOP(client, 0), 0u);
    EXPECT_EQ(ORVA_MOVE_COMMUNICATION_CLIENT_PTZ_RELATIVE(client, 0, pan, 0, zoom, 1, 1, 1), 0u);
    EXPECT_EQ(ORVA_MOVE_COMMUNICATION_CLIENT_PTZ_ABSOLUTE(client, 0, 0, 0, 0, 1, 1, 1), 0u) << "0 is a position, too";
    EXPECT_EQ(ORVA_GOTO_COMMUNICATION_CLIENT_PTZ_HOME(client, 0, 1, 1, 1), 0u);
    EXPECT_THAT(moves.Take(), testing::AllOf(testing::SizeIs(5), testing::Each(HasSubstr("with its axis"))));
    EXPECT_EQ(ORVA_MOVE_COMMUNICATION_CLIENT_PTZ_CONTINUOUS(client, 0, 1, 0, 1), ORVA_STATUS_FAILED);
    EXPECT_THAT(moves.Take(), IsEmpty());
  }
}

TEST(OnvifCameras, PositionsHaveTheLimitsOfTheSpaceThatMovesAreIn) {
  const auto range = [](const std::string& axis, const std::string& least, const std::string& most) {
    return "<" + axis + "><Min>" + least + "</Min><Max>" + most + "</Max></" + axis + ">";
  };
  const std::map<std::string, std::string> replies = {
      {"GetPresets", ""},
      {"GetConfigurations",
       "<PTZConfiguration token='z'><NodeToken>n</NodeToken><DefaultAbsolutePantTiltPositionSpace>"
       "Degrees</DefaultAbsolutePantTiltPositionSpace><PanTiltLimits><Range>" +
           range("XRange", "-INF", "+INF") + range("YRange", "-45", "INF") +
           "</Range></PanTiltLimits><ZoomLimits/></PTZConfiguration>"},
      {"GetNodes",
       "<PTZNode token='n'><SupportedPTZSpaces><AbsolutePanTiltPositionSpace><URI>Generic</URI>"
       "</AbsolutePanTiltPositionSpace><AbsolutePanTiltPositionSpace><URI>Degrees</URI>" +
           range("XRange", "-180", "180") + range("YRange", "-90", "90") +
           "</AbsolutePanTiltPositionSpace><AbsoluteZoomPositionSpace>" + range("XRange", "0", "1") +
           "</AbsoluteZoomPositionSpace></SupportedPTZSpaces></PTZNode>"}};
  ScriptedCamera camera([&](const Request& request) {
    if (!Has(request, "<tptz:")) return Recorder(request);
    const auto reply = replies.find(request.operation);
    if (reply == replies.end()) return Fault("ter:ActionNotSupported");
    return HttpReply(Soap("<" + reply->first + "Response>" + reply->second + "</" + reply->first + "Response>"));
  });
  HostClient client(camera.port);
  client.Connect();
  double d[6] = {}, *const none = nullptr;
  ASSERT_EQ(ORVA_GET_COMMUNICATION_CLIENT_PTZ_INFO(client, 0, nullptr, nullptr, d, d + 1, d + 2, d + 3, d + 4, d + 5,
                                                   none, none, none, none, none, none, none, none, none),
            0u);
  EXPECT_THAT(d, ElementsAre(-180, 180, -45, 90, 0, 1));
}

TEST(OnvifCameras, AStreamOfTheCameraItselfIsWhereItsServicesAre) {
  const std::pair<std::string, std::string> streams[] = {
      {"rtsp://192.0.2.1/main", "rtsp://127.0.0.1/main"},
      {"rtsp://192.0.2.1:192.0.2.1@192.0.2.1:8554/192.0.2.1?", "rtsp://192.0.2.1:192.0.2.1@127.0.0.1:8554/192.0.2.1?"},
      {"rtsp://192.0.2.10/main", "rtsp://192.0.2.10/main"}};
  for (const auto& [told, expected] : streams) {
    ScriptedCamera camera(Reworded("rtsp://192.0.2.1/main", told));
    HostClient client(camera.port);
    client.Connect();
    const char* uri = nullptr;
    ASSERT_EQ(ORVA_GET_COMMUNICATION_CLIENT_PROFILE_INFO(client, 0, &uri, nullptr, nullptr, nullptr, nullptr), 0u);
    EXPECT_EQ(uri, expected);
  }
}

std::string FormatTime(const char* format, std::time_t time) {
  char text[200];
  std::tm fields;
  std::strftime(text, sizeof text, format, gmtime_r(&time, &fields));
  return text;
}

std::string ClockElement(const std::string& name, std::time_t time) {
  constexpr char Fields[] =
      "<Time><Hour>%H</Hour><Minute>%M</Minute><Second>%S</Second></Time>"
      "<Date><Year>%Y</Year><Month>%m</Month><Day>%d</Day></Date>";
  return "<" + name + ">" + FormatTime(Fields, time) + "</" + name + ">";
}

std::string ClockReply(const std::string& told) {
  return HttpReply(Soap("<GetSystemDateAndTimeResponse><SystemDateAndTime>" + told +
                        "</SystemDateAndTime></GetSystemDateAndTimeResponse>"));
}

TEST(OnvifCameras, OneThatTellsItsTimeWronglyTakesTheRightPassword) {
  constexpr std::time_t LongAgo = 986'432'523; // 2001-04-05T01:02:03
  const std::string utc = ClockElement("UTCDateTime", LongAgo), local = ClockElement("LocalDateTime", LongAgo);
  const auto zone = [](const std::string& name) { return "<TimeZone><TZ>" + name + "</TZ></TimeZone>"; };
  const char* const today = "%Y-%m-%d";
  const std::time_t now = std::time(nullptr);
  const int hoursToAnotherDate = std::gmtime(&now)->tm_hour < 12 ? -13 : 13;
  const std::pair<std::string, const char*> clocks[] = {
      {local + zone("CST-8"), "2001-04-04T17:0"},
      {local + zone("&lt;+0330&gt;-3:30"), "2001-04-04T21:3"},
      {local, "2001-04-05T01:0"},
      {utc + local + zone("EST5EDT,M3.2.0,M11.1.0") + "<DaylightSavings>true</DaylightSavings>", "2001-04-05T05:0"},
      {ClockElement("UTCDateTime", now + hoursToAnotherDate * 3600), today}};
  const std::string refusals[] = {
      Fault("ter:NotAuthorized"),
      HttpReply(Soap("<Fault><Reason><Text>Authority failure</Text></Reason></Fault>"), "400 Bad"),
      HttpReply(Soap("<Fault><faultstring>Sender not Authorized</faultstring></Fault>"), "500 Error")};
  size_t number = 0;
  for (const auto& [told, wanted] : clocks) {
    const std::string& refusal = refusals[number++ % std::size(refusals)];
    ScriptedCamera camera([&](const Request& request) {
      if (Has(request, "GetSystemDateAndTime")) return ClockReply(told);
      return Has(request, "Created>" + FormatTime(wanted, std::time(nullptr))) ? Recorder(request) : refusal;
    });
    EXPECT_THAT(HostClient(camera.port).Connect(), HasSubstr("NVR")) << told;
  }
}

TEST(OnvifCameras, AWrongPasswordIsSentOnceSinceCamerasLockAccounts) {
  constexpr std::time_t Years = 700'000'000;
  Events tokens;
  ScriptedCamera camera([&](const Request& request) {
    if (Has(request, "GetSystemDateAndTime"))
      return ClockReply(ClockElement("UTCDateTime", std::time(nullptr) - Years));
    if (Has(request, "UsernameToken")) tokens.Add(request.operation);
    return Fault("ter:NotAuthorized");
  });
  EXPECT_EQ(HostClient(camera.port).Connect(), NotConnected);
  EXPECT_THAT(tokens.Take(), testing::SizeIs(1));
}

TEST(OnvifCameras, ACameraMayInsistOnHttpDigestButNotOnBasic) {
  for (const std::string scheme : {"Digest", "Basic"}) {
    ScriptedCamera camera([&](const Request& request) {
      EXPECT_THAT(request.head, testing::Not(HasSubstr("Basic")));
      if (request.head.find("Authorization: Digest username=\"admin\"") == std::string::npos)
        return HttpReply("", "401 No\r\nWWW-Authenticate: " + scheme + R"( realm="r", nonce="n", qop="auth")");
      return request.body.find("UsernameToken") == std::string::npos ? OldCamera(request)
                                                                     : Fault("wsse:InvalidSecurity");
    });
    EXPECT_EQ(HostClient(camera.port).Connect(), scheme == "Digest" ? "-1 -1 2 -1 2 0    Old   " : NotConnected);
  }
}

TEST(OnvifCameras, ABrokenAnswerIsNeverASuccess) {
  const std::string good = Soap("<SetCustomPropertyResponse/>");
  ScriptedCamera elsewhere([&](const Request&) { return HttpReply(good); });
  const std::string replies[] = {
      "",
      "\x16\x03\x01 not HTTP",
      HttpReply(good).substr(0, HttpReply(good).size() - 1),
      HttpReply(""),
      HttpReply(good, "500 Error"),
      HttpReply(Soap("<GetHostnameResponse/>")),
      HttpReply(Soap("<Fault/>")),
      HttpReply("<!DOCTYPE a>" + good.substr(good.find("<SOAP"))),
      HttpReply(good + std::string(5 << 20, ' ')),
      HttpReply("", "307 Go\r\nLocation: http://127.0.0.1:" + std::to_string(elsewhere.port))};
  for (const std::string& reply : replies) {
    ScriptedCamera camera([&](const Request&) { return reply; });
    EXPECT_EQ(ORVA_SET_COMMUNICATION_CLIENT_CUSTOM_PROPERTY(HostClient(camera.port), "a", "b"), ORVA_STATUS_FAILED)
        << reply.substr(0, 200);
  }
  EXPECT_EQ(elsewhere.requestCount, 0);
  EXPECT_EQ(ORVA_SET_COMMUNICATION_CLIENT_CUSTOM_PROPERTY(HostClient(elsewhere.port), "a", "b"), 0u);
  void* client = nullptr;
  for (const char* address : {"", "rtsp://camera", "file:///etc/passwd", "camera:port", "front door"})
    EXPECT_EQ(ORVA_CREATE_COMMUNICATION_ONVIF_CLIENT(address, &client, "", ""), ORVA_STATUS_END) << address;
}

// Puts HTTPS in front of a camera, with a certificate that it has made itself, as a rule for another name.
class SecureFront {
 public:
  explicit SecureFront(uint16_t cameraPort, const std::string& name = "DNS:camera-0042") {
    ChildProcess("openssl req -x509 -newkey rsa:2048 -nodes -subj /CN=camera -addext subjectAltName=" + name +
                 " -keyout " + directory.File("key.pem") + " -out " + certificate)
        .Wait();
    directory.Write("nginx.conf",
                    "daemon off; master_process off; pid nginx.pid; error_log stderr; events {} http { access_log off; "
                    "client_body_temp_path .; proxy_temp_path .; fastcgi_temp_path .; uwsgi_temp_path .; "
                    "scgi_temp_path .; server { ssl_certificate certificate.pem; ssl_certificate_key key.pem; listen "
                    "127.0.0.1:" +
                        std::to_string(port) +
                        " ssl; location / { proxy_pass http://127.0.0.1:" + std::to_string(cameraPort) + "; } } }");
    proxy.emplace("/usr/sbin/nginx -e stderr -p " + directory.Path() + " -c nginx.conf");
    EXPECT_TRUE(WaitUntil([&] { return IsPortOpen(port); })) << proxy->Output();
  }

  std::string Address() const { return "https://127.0.0.1:" + std::to_string(port); }

  const TemporaryDirectory directory;
  const std::string certificate = directory.File("certificate.pem");

 private:
  const uint16_t port = FreePort();
  std::optional<ChildProcess> proxy;
};

TEST(OnvifCameras, ACertificateOfTheCamerasOwnIsTrustedOnlyWhenTheHostNamesIt) {
  const LibraryLog log;
  HostCamera host;
  ScriptedCamera neverAsked([](const Request&) { return std::nullopt; });
  const SecureFront camera(host.port), impostor(neverAsked.port);
  const std::string line =
      OutputOf("openssl x509 -noout -fingerprint -sha256 -in " + camera.certificate); // "sha256 Fingerprint=5E:0B:..."
  const std::string fingerprint = line.substr(line.find('=') + 1, 95);
  const auto connect = [](const std::string& setting, const SecureFront& front) {
    setenv("ORVA_ONVIF_CERTIFICATES", setting.c_str(), 1);
    HostClient client(front.Address());
    client.Connect();
    return ORVA_MOVE_COMMUNICATION_CLIENT_PTZ_STOP(client, 0);
  };
  const uint32_t trusted = 0, refused = ORVA_STATUS_WRONG_STATE;
  EXPECT_EQ(connect("", camera), refused);
  EXPECT_EQ(connect("/absent.pem, " + impostor.certificate, camera), refused);
  EXPECT_EQ(connect("/absent.pem, " + fingerprint, camera), trusted);
  EXPECT_EQ(connect(camera.certificate, camera), trusted);
  EXPECT_EQ(connect(camera.certificate, impostor), refused);
  const SecureFront certified(host.port, "IP:127.0.0.1");
  setenv("SSL_CERT_FILE", certified.certificate.c_str(), 1);
  EXPECT_EQ(connect("", certified), trusted) << "its authority is";
  setenv("SSL_CERT_FILE", "/absent.pem", 1);
  EXPECT_EQ(connect("", certified), refused);
  EXPECT_EQ(connect(camera.certificate, camera), trusted);
  unsetenv("SSL_CERT_FILE");
  EXPECT_EQ(neverAsked.requestCount, 0) << "it has received a login";
  unsetenv("ORVA_ONVIF_CERTIFICATES");

  std::string digits = fingerprint;
  std::erase(digits, ':');
  std::ranges::transform(digits, digits.begin(), [](char c) { return char(std::tolower(c)); });
  EXPECT_TRUE(log.Has("fingerprint is " + digits));
}

TEST(OnvifCameras, ACameraThatIsOffEndsTheSearchAtTheFirstConnect) {
  const LibraryLog log;
  EXPECT_EQ(HostClient(FreePort()).Connect(), NotConnected);
  EXPECT_EQ(log.Count("[ONVIF]"), 1u) << log.Text();
}

TEST(OnvifCameras, ASilentCameraTimesOutAndAStopCancelsTheWait) {
  ScriptedCamera camera([](const Request&) { return std::nullopt; });
  HostClient stopped(camera.port), patient(camera.port);
  ASSERT_EQ(ORVA_START_COMMUNICATION_CLIENT(stopped), 0u);
  auto call =
      std::async(std::launch::async, [&] { return ORVA_SET_COMMUNICATION_CLIENT_CUSTOM_PROPERTY(stopped, "a", "b"); });
  ASSERT_TRUE(WaitUntil([&] { return camera.requestCount == 2; }));
  ASSERT_EQ(ORVA_STOP_COMMUNICATION_CLIENT(stopped), 0u);
  EXPECT_EQ(call.get(), ORVA_STATUS_FAILED);
  EXPECT_EQ(patient.Connect(), NotConnected);
  EXPECT_LE(camera.requestCount, 2 + 4) << "it has been given up late";
  EXPECT_THAT(stopped.events.Take(), IsEmpty());
}

TEST_F(OnvifClient, ItsCallbackMayAskTheCameraRestartAndDestroy) {
  const auto onConnected = [](void* client, auto... rest) {
    Events& events = *static_cast<Events*>(std::get<sizeof...(rest) - 1>(std::tuple(rest...)));
    static std::atomic<int> calls;
    EXPECT_EQ(ORVA_MOVE_COMMUNICATION_CLIENT_PTZ_STOP(client, 0), 0u);
    if (++calls % 2) return void(ORVA_START_COMMUNICATION_CLIENT(client));
    events.Add(Words("destroyed", ORVA_DESTROY_COMMUNICATION_CLIENT(client)));
  };
  ASSERT_EQ(ORVA_REGISTER_COMMUNICATION_CLIENT_CONNECTED_CALLBACK(client, onConnected, &client.events), 0u);
  EXPECT_EQ(client.Connect(), "destroyed 0");
  EXPECT_THAT(camera.events.Take(), ElementsAre("stop 0", "stop 0"));
}

} // namespace
} // namespace orva::test
