// This tests the server as other people's clients see it: hand-written SOAP, sent and signed by curl.
#include "tests/control/onvif/hosts.h"
#include "tests/support/process.h"

#include <future>

namespace orva::test {
namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

// `request` is "d:Operation", "m:Operation" or "p:Operation", then the content. The prefixes are not the server's own.
std::string Envelope(const std::string& request) {
  // "d:GetCapabilities <x/>" splits at the first blank; the name goes into both tags and the rest
  // between them. Without a blank the name is the whole request and the content is empty.
  const std::string name = request.substr(0, request.find(' '));
  return R"(<Envelope xmlns="http://www.w3.org/2003/05/soap-envelope" xmlns:d="http://www.onvif.org/ver10/device/wsdl" )"
         R"(xmlns:m="http://www.onvif.org/ver10/media/wsdl" xmlns:p="http://www.onvif.org/ver20/ptz/wsdl" )"
         R"(xmlns:t="http://www.onvif.org/ver10/schema"><Body><)" +
         name + ">" + request.substr(name.size()) + "</" + name + "></Body></Envelope>";
}

std::string Tag(const std::string& name, const std::string& content) {
  // Attributes may follow the name and are left out of the closing tag: `a b="1"` closes as `a`.
  return "<" + name + ">" + content + "</" + name.substr(0, name.find(' ')) + ">";
}

class OnvifServer : public testing::Test {
 protected:
  // Returns the body, a blank and the HTTP status.
  std::string Post(const std::string& body, const std::string& login = "--digest -u admin:secret") const {
    // The shell sees the body in single quotes, so the body must not contain one. The -w option
    // appends the blank and the status after the body, which is why tests compare the end of the
    // string. --noproxy keeps a proxy from the environment out of the loopback request.
    return OutputOf(Words("curl -s --noproxy '*' -w ' %{http_code}'", login, "--data-binary '" + body + "'",
                          "http://127.0.0.1:" + std::to_string(camera.port) + "/onvif/device_service"));
  }

  std::string Ask(const std::string& request) const {
    const std::string reply = Post(Envelope(request));
    // The last blank is the one that curl appended, so the validator gets the bare XML.
    KeepForValidation(reply.substr(0, reply.rfind(' ')));
    return reply;
  }

  std::string AskPtz(const std::string& operation, const std::string& content = "") const {
    return Ask("p:" + operation + " " + Tag("p:ProfileToken", "Profile_0") + content);
  }

  // Expects success, and returns what the host was told.
  std::vector<std::string> Steer(const std::string& operation, const std::string& content = "") {
    EXPECT_THAT(AskPtz(operation, content), EndsWith(" 200")) << operation;
    // Take does not wait, so this relies on the server having called the host before it answers
    // the client.
    return camera.events.Take();
  }

  HostCamera camera;
};

TEST_F(OnvifServer, DescribesTheHostsCamera) {
  const std::string origin = "http://127.0.0.1:" + std::to_string(camera.port);
  const auto configuration = [](const char* token) { return " " + Tag("m:ConfigurationToken", token); };
  // Some expected texts differ from what HostCamera set. Bit rates are in kbit/s, rounded to the
  // nearest: 4'194'304 becomes 4194 and 8'388'608 becomes 8389. Blanks in the camera's name become
  // dots in its scope, and ampersands are escaped. Audio source configuration 0 has a use count of
  // 2 because both profiles use it.
  const std::pair<std::string, std::string> cases[] = {
      {"d:GetSystemDateAndTime", "<tt:UTCDateTime><tt:Time><tt:Hour>"},
      {"d:GetCapabilities", "<tt:PTZ><tt:XAddr>" + origin + "/onvif/ptz_service<"},
      {"d:GetCapabilities " + Tag("d:Category", "Media"), "<tds:Capabilities><tt:Media><tt:XAddr>" + origin},
      {"d:GetServices " + Tag("d:IncludeCapability", "true"), "media_service</tds:XAddr><tds:Capabilities><trt:Capa"},
      {"d:GetServiceCapabilities", R"(UsernameToken="true" HttpDigest="true")"},
      {"d:GetHostname", "<tt:Name>"},
      {"d:GetDeviceInformation", "<tds:Manufacturer>Maker&amp;Co<"},
      {"d:GetScopes", ">onvif://www.onvif.org/name/Front.door.cam<"},
      {"d:GetNetworkInterfaces", "<tt:Address>127.0.0.1</tt:Address><tt:PrefixLength>8<"},
      {"m:GetServiceCapabilities", R"(MaximumNumberOfProfiles="2")"},
      {"m:GetProfile " + Tag("m:ProfileToken", "Profile_1"),
       R"(<tt:VideoEncoderConfiguration token="VideoEncoder_2">)"},
      {"m:GetStreamUri " + Tag("m:ProfileToken", "Profile_0"), "<tt:Uri>rtsp://camera/main?a=1&amp;b=2<"},
      {"m:GetVideoSourceConfigurations", R"(<tt:Bounds x="0" y="0" width="640" height="360"/>)"},
      {"m:GetVideoSourceConfigurationOptions " + Tag("m:ProfileToken", "Profile_1"), "<tt:WidthRange><tt:Min>640<"},
      {"m:GetAudioSourceConfiguration" + configuration("AudioSourceConfiguration_0"), "<tt:UseCount>2<"},
      {"m:GetAudioSourceConfigurationOptions", "<tt:InputTokensAvailable>AudioSource_0<"},
      {"m:GetVideoEncoderConfiguration" + configuration("VideoEncoder_0"), "<tt:BitrateLimit>4194<"},
      {"m:GetVideoEncoderConfigurationOptions", "<tt:BitrateRange><tt:Min>500</tt:Min><tt:Max>8389<"},
      {"m:GetAudioEncoderConfiguration" + configuration("AudioEncoder_1"), ">G711</tt:Encoding><tt:Bitrate>64<"},
      {"m:GetAudioDecoderConfigurations", R"(token="AudioDecoder_0")"},
      {"m:GetAudioDecoderConfigurationOptions", "<tt:G711DecOptions><tt:Bitrate><tt:Items>64<"},
      {"p:GetServiceCapabilities", "<tptz:Capabilities"},
      {"p:GetNode " + Tag("p:NodeToken", "PtzNode_0"),
       "ZoomSpaces/VelocityGenericSpace</tt:URI><tt:XRange><tt:Min>-1<"},
      {"p:GetConfiguration " + Tag("p:PTZConfigurationToken", "PtzConfiguration_0"), R"(<tt:Zoom x="0.25"/>)"},
      {"p:GetConfigurationOptions " + Tag("p:ConfigurationToken", "PtzConfiguration_0"), "<tt:Max>PT3600S<"},
  };
  for (const auto& [request, expected] : cases)
    EXPECT_THAT(Ask(request), AllOf(HasSubstr(expected), EndsWith(" 200"))) << request;
}

TEST_F(OnvifServer, RefusesWhatItDidNotAnnounceWithoutTellingTheHost) {
  const auto video = [](const char* token, const std::string& content) {
    return "m:SetVideoEncoderConfiguration " + Tag(std::string("m:Configuration token=\"") + token + "\"", content);
  };
  const auto bitrate = [](const char* text) { return Tag("t:RateControl", Tag("t:BitrateLimit", text)); };
  const std::string profile = " " + Tag("p:ProfileToken", "Profile_0");
  // Several values lie just outside a limit. 8390 is one above the announced 8389, a GovLength of
  // 121 is one above 120, a tilt of 0.8 exceeds 0.75, and PT2H exceeds the longest time-out,
  // PT3600S. Encoder 4294967296 is 2 to the 32nd and would become the existing encoder 0 if cut to
  // 32 bits. 4295468 times 1000 would wrap to 500'704, which is within 500'000 to 8'388'608.
  const std::pair<std::string, std::string> cases[] = {
      {"d:SystemReboot", "ter:ActionNotSupported"},
      {"d:GetProfiles", "ter:ActionNotSupported"},
      {"d:GetCapabilities " + Tag("d:Category", "Events"), "ter:NoSuchService"},
      {"m:GetStreamUri " + Tag("m:ProfileToken", "Profile_2"), "ter:NoProfile"},
      {video("VideoEncoder_1", ""), "ter:NoConfig"},
      {video("VideoEncoder_4294967296", ""), "ter:NoConfig"},
      {video("VideoEncoder_0", bitrate("8390")), "ter:ConfigModify"},
      {video("VideoEncoder_0", bitrate("-1")), "ter:ConfigModify"},
      {video("VideoEncoder_0", bitrate("4295468")), "ter:ConfigModify"}, // 1000 times this wraps into the range
      {video("VideoEncoder_0", Tag("t:Encoding", "JPEG")), "ter:ConfigModify"},
      {video("VideoEncoder_0", Tag("t:Resolution", Tag("t:Width", "640"))), "ter:ConfigModify"},
      {video("VideoEncoder_0", Tag("t:H264", Tag("t:GovLength", "121"))), "ter:ConfigModify"},
      {R"(m:SetVideoSourceConfiguration <m:Configuration token="VideoSourceConfiguration_0"/>)", "ter:ConfigModify"},
      {"p:Stop " + Tag("p:ProfileToken", "Profile_1"), "ter:NoPTZProfile"},
      {"p:ContinuousMove" + profile, "ter:InvalidVelocity"},
      {"p:ContinuousMove" + profile + Tag("p:Velocity", R"(<t:Zoom x="NaN"/>)"), "ter:InvalidVelocity"},
      {"p:ContinuousMove" + profile + "<p:Velocity/>" + Tag("p:Timeout", "PT2H"), "ter:TimeoutNotSupported"},
      {"p:AbsoluteMove" + profile + Tag("p:Position", R"(<t:PanTilt x="0" y="0.8"/>)"), "ter:InvalidPosition"},
      {"p:RelativeMove" + profile + Tag("p:Translation", R"(<t:Zoom x="1" space="urn:mm"/>)"), "ter:SpaceNotSupported"},
      {"p:GotoPreset" + profile + Tag("p:PresetToken", "Preset_0"), "ter:NoToken"},
      {"p:SetPreset" + profile + Tag("p:PresetToken", "Preset_16"), "ter:NoToken"},
      {"p:SetPreset" + profile + Tag("p:PresetToken", "16"), "ter:NoToken"},
      {"p:SetPreset" + profile + Tag("p:PresetName", std::string(65, 'n')), "ter:InvalidArgVal"},
  };
  for (const auto& [request, fault] : cases)
    EXPECT_THAT(Ask(request), AllOf(HasSubstr(fault), Not(EndsWith(" 200")))) << request;
  // One check after the loop covers all cases, since nothing has taken events before.
  EXPECT_THAT(camera.events.Take(), IsEmpty());
}

TEST_F(OnvifServer, TakesBackEveryConfigurationThatItGave) {
  const std::pair<std::string, std::string> kinds[] = {{"VideoSource", "VideoSourceConfiguration_1"},
                                                       {"AudioSource", "AudioSourceConfiguration_0"},
                                                       {"VideoEncoder", "VideoEncoder_0"},
                                                       {"AudioEncoder", "AudioEncoder_1"},
                                                       {"AudioDecoder", "AudioDecoder_0"}};
  // Each kind is read, renamed, sent back and read again. The host hears of the two encoders; the
  // changes to sources and decoder bring no callback.
  for (const auto& [kind, token] : kinds) {
    const std::string getter = "m:Get" + kind + "Configuration " + Tag("m:ConfigurationToken", token);
    std::string given = Ask(getter);
    // The tail is cut off first. The offset of the opening tag, found in the full reply, therefore
    // still fits the shortened text.
    given = given.substr(0, given.find("</trt:Get")).substr(given.find("<trt:Configuration "));
    // The new name proves that the second reading returns what was stored and not the first
    // description. The rest of the element has to come back unchanged.
    given.insert(given.find("</tt:Name>"), " renamed");
    EXPECT_THAT(Ask("m:Set" + kind + "Configuration " + given), EndsWith(" 200")) << kind;
    EXPECT_THAT(Ask(getter), HasSubstr(given));
  }
  // The bit rate has not been rounded by its trip in kbit/s. Audio encoder 1 has no source of its index.
  EXPECT_THAT(camera.events.Take(), ElementsAre("video 0 0 1920 1080 30 2 80 4194304 50", "audio 1 1 1 8 8 64000"));
}

TEST_F(OnvifServer, OnlyTheFirstStepsNeedNoLogin) {
  // The empty login makes curl send no credentials at all.
  for (const char* open : {"d:GetSystemDateAndTime", "d:GetCapabilities", "d:GetServices", "d:GetHostname"})
    EXPECT_THAT(Post(Envelope(open), ""), EndsWith(" 200")) << open;
  // Setting the home position would leave "set home 0" among the events, so the empty list at the
  // end shows that no refused request reached the host.
  const std::string home = Envelope("p:SetHomePosition " + Tag("p:ProfileToken", "Profile_0"));
  // The four logins are none, a wrong password, an unknown user, and the right password sent by
  // the basic scheme.
  for (const char* login : {"", "--digest -u admin:wrong", "--digest -u kiwi:kiwi", "--basic -u admin:secret"})
    for (const std::string& request : {home, Envelope("d:GetDeviceInformation"), Envelope("m:GetProfiles")})
      EXPECT_THAT(Post(request, login), AllOf(HasSubstr("ter:NotAuthorized"), EndsWith(" 401"))) << login;
  // Here the right name and password stand as plain text in the SOAP header. The answer is a SOAP
  // fault with status 400, not the 401 that asks for an HTTP login.
  std::string inTheClear = home;
  inTheClear.insert(
      home.find("<Body>"),
      Tag("Header", Tag("Security", Tag("UsernameToken", Tag("Username", "admin") + Tag("Password", "secret")))));
  EXPECT_THAT(Post(inTheClear, ""), AllOf(HasSubstr("ter:NotAuthorized"), EndsWith(" 400")));
  EXPECT_THAT(camera.events.Take(), IsEmpty());
}

TEST_F(OnvifServer, HostileRequestsCostOnlyTheirOwnConnection) {
  const std::string request = Envelope("d:GetHostname");
  std::string deep;
  // Each round wraps the last result, which gives 40 nested elements around nothing.
  for (int i = 0; i < 40; ++i) deep = Tag("a", deep);
  // The four bodies are no XML at all, an envelope cut off after 200 characters, one nested too
  // deeply, and one with a document type that declares an external entity.
  for (const std::string& body : {std::string("junk"), request.substr(0, 200), Envelope("d:GetHostname " + deep),
                                  R"(<!DOCTYPE a [<!ENTITY e SYSTEM "file:///etc/passwd">]>)" + request})
    EXPECT_THAT(Post(body), AllOf(HasSubstr("ter:WellFormed"), EndsWith(" 400")));
  // The blanks after the envelope leave it well formed, and this operation needs no login, so the
  // length alone explains the 413.
  EXPECT_THAT(Post(request + std::string(70'000, ' '), ""), EndsWith(" 413"));
  std::vector<std::unique_ptr<TcpPeer>> idlers;
  // Each peer sends the start of a request line and then nothing more. The vector keeps all
  // hundred until the end of the test, so the last request has to be answered beside them.
  for (int i = 0; i < 100; ++i) idlers.emplace_back(std::make_unique<TcpPeer>(camera.port))->Send("POST / HTT");
  EXPECT_THAT(Post(request), EndsWith(" 200"));
}

TEST_F(OnvifServer, MovesKeepTheAxesThatARequestLeavesOut) {
  EXPECT_THAT(Steer("ContinuousMove", Tag("p:Velocity", R"(<t:PanTilt x="0.5" y="-1"/>)")),
              ElementsAre("move 0 0.5 -1 0"));
  // The request names the zoom alone, so pan 0.5 and tilt -1 are repeated from the move before.
  EXPECT_THAT(Steer("ContinuousMove", Tag("p:Velocity", R"(<t:Zoom x="-1"/>)")), ElementsAre("move 0 0.5 -1 -1"));
  EXPECT_THAT(AskPtz("GetStatus"), HasSubstr("<tt:PanTilt>MOVING<"));
  // An absolute move of the zoom says nothing about pan and tilt, which are still in continuous
  // motion, so the host is told to stop first. The axes left out arrive as nan, and the last three
  // numbers are the default speeds.
  EXPECT_THAT(Steer("AbsoluteMove", Tag("p:Position", R"(<t:Zoom x="0.5"/>)")),
              ElementsAre("stop 0", "to 0 nan nan 0.5 0.5 0.5 0.25")); // else the head turns for ever
  // No stop comes this time, because the move before has already ended the continuous one. The
  // requested zoom speed of 1 reaches the host as 0.75, while pan and tilt fall back on their
  // default of 0.5.
  EXPECT_THAT(
      Steer("AbsoluteMove", Tag("p:Position", R"(<t:PanTilt x="1" y="0.25"/>)") + Tag("p:Speed", R"(<t:Zoom x="1"/>)")),
      ElementsAre("to 0 1 0.25 nan 0.5 0.5 0.75"));
  // The position is put together from both moves: pan and tilt from the second, zoom from the
  // first.
  EXPECT_THAT(AskPtz("GetStatus"),
              AllOf(HasSubstr(R"(<tt:PanTilt x="1" y="0.25"/><tt:Zoom x="0.5"/>)"), HasSubstr("<tt:PanTilt>IDLE<")));
}

TEST_F(OnvifServer, StopsAContinuousMoveWhenItsTimeIsUp) {
  const std::string velocity = Tag("p:Velocity", R"(<t:Zoom x="1"/>)");
  const auto movesAndStops = [&](const std::string& timeout) {
    std::vector<std::string> told = Steer("ContinuousMove", velocity + timeout);
    // With a time-out of 50 ms the stop may come before or after Steer takes the events. If the
    // move is alone in the list, the stop is still to come and is awaited.
    if (told.size() == 1) told.push_back(camera.events.Await().at(0));
    EXPECT_THAT(told, ElementsAre("move 0 0 0 1", "stop 0"));
  };
  movesAndStops(Tag("p:Timeout", "PT0H0M0.05S"));
  EXPECT_THAT(AskPtz("GetConfigurations"), HasSubstr("<tt:DefaultPTZTimeout>PT10S<"));
  // Shortens the default from 10 s to 50 ms, so that the next move, which carries no time-out of
  // its own, shows that the default is applied.
  ASSERT_THAT(Ask("p:SetConfiguration " +
                  Tag(R"(p:PTZConfiguration token="PtzConfiguration_0")", Tag("t:DefaultPTZTimeout", "PT0.05S"))),
              EndsWith(" 200"));
  movesAndStops("");

  // The end of the server brings every time-out forward, and so shows which are still pending.
  Steer("ContinuousMove", velocity + Tag("p:Timeout", "PT1H"));
  ASSERT_EQ(ORVA_STOP_COMMUNICATION_SERVER(camera.server), 0u);
  EXPECT_THAT(camera.events.Take(), ElementsAre("stop 0"));
  // Going home and a continuous move at zero speed both end the earlier move. Its time-out must go
  // with it, or stopping the server would bring a late "stop 0". Steer has already taken the
  // events of the requests themselves, so the list has to be empty.
  for (const auto& [end, argument] :
       {std::pair("GotoHomePosition", ""), {"ContinuousMove", R"(<p:Velocity><t:Zoom x="0"/></p:Velocity>)"}}) {
    // The server was stopped before the loop and is stopped again in each round, so each round has
    // to start it.
    ASSERT_EQ(ORVA_START_COMMUNICATION_SERVER(camera.server, camera.port), 0u);
    Steer("ContinuousMove", velocity + Tag("p:Timeout", "PT1H"));
    Steer(end, argument);
    ASSERT_EQ(ORVA_STOP_COMMUNICATION_SERVER(camera.server), 0u);
    EXPECT_THAT(camera.events.Take(), IsEmpty()) << end;
  }
}

TEST_F(OnvifServer, PresetsAndToursKeepTheirNumbersWhenTheHostLoadsThem) {
  const uint32_t preset = 5;
  // The single value serves as pan/tilt speed, zoom speed and stay of the one spot.
  const double values[] = {0.5};
  const auto load = [&](uint32_t number, const char* name) {
    return ORVA_LOAD_COMMUNICATION_SERVER_PTZ_LOCAL_PRESET(camera.server, 0, number, name);
  };
  EXPECT_EQ(load(5, "Gate") + load(1, "Yard") + load(1, "In use"), 0u);
  EXPECT_EQ(
      ORVA_LOAD_COMMUNICATION_SERVER_PTZ_LOCAL_TOUR(camera.server, 0, 3, "Round", &preset, values, values, values, 1),
      0u);
  // Two presets asked for number 1. "Yard" has it, and "In use" was given the free number 0
  // instead of replacing the first.
  EXPECT_THAT(AskPtz("GetPresets"),
              AllOf(HasSubstr(R"(token="Preset_0"><tt:Name>In use<)"), HasSubstr(R"(token="Preset_1"><tt:Name>Yard<)"),
                    HasSubstr(R"(token="Preset_5"><tt:Name>Gate<)")));
  // The request carries no name, so the preset keeps the one it was loaded with.
  for (const char* token : {"Preset_5", "5"}) // the number was the token once, and clients may have kept it
    EXPECT_THAT(Steer("SetPreset", Tag("p:PresetToken", token)), ElementsAre("set preset 0 5 Gate")) << token;
  EXPECT_THAT(Steer("OperatePresetTour", Tag("p:PresetTourToken", "Tour_3") + Tag("p:Operation", "Start")),
              ElementsAre("tour 0 3"));
}

TEST_F(OnvifServer, RemovingIsNotSettingAndStoppingIsNotStarting) {
  const uint32_t presets[] = {0, 1};
  const double speeds[] = {0.5, 0.25}, stays[] = {2, 3};
  // No preset can have number 99, so the two get the first free numbers, 0 and 1, which the tour
  // below relies on. The second name is not valid UTF-8.
  for (const char* name : {"Gate", "Yard \xFF\x01"})
    ASSERT_EQ(ORVA_LOAD_COMMUNICATION_SERVER_PTZ_LOCAL_PRESET(camera.server, 0, 99, name), 0u);
  ASSERT_EQ(
      ORVA_LOAD_COMMUNICATION_SERVER_PTZ_LOCAL_TOUR(camera.server, 0, 99, "Round", presets, speeds, speeds, stays, 2),
      0u);
  // Byte 0xFF is taken as Latin-1 and becomes ÿ. Byte 0x01 may not occur in XML and becomes a
  // question mark.
  EXPECT_THAT(AskPtz("GetPresets"), HasSubstr(R"(token="Preset_1"><tt:Name>Yard ÿ?<)"));
  EXPECT_THAT(AskPtz("GetPresetTourOptions"), HasSubstr("<tt:PresetToken>Preset_1<"));

  const std::string tour = Tag("p:PresetTourToken", "0");
  const auto operate = [&](const char* operation) {
    return Steer("OperatePresetTour", tour + Tag("p:Operation", operation));
  };
  // No tour is running yet, so there is nothing to tell the host.
  EXPECT_THAT(operate("Stop"), IsEmpty());
  EXPECT_THAT(operate("Start"), ElementsAre("tour 0 0"));
  // The host has no callback for a pause. It is told to stop, and the server remembers that the
  // tour is paused.
  EXPECT_THAT(operate("Pause"), ElementsAre("stop 0"));
  EXPECT_THAT(AskPtz("GetPresetTour", tour), HasSubstr("<tt:State>Paused<"));
  EXPECT_THAT(operate("Start"), ElementsAre("tour 0 0"));
  // Removing preset 0 also takes it out of the tour. The host gets the tour again with the spot
  // that is left: preset 1, speeds 0.25 and 0.25, stay 3.
  EXPECT_THAT(Steer("RemovePreset", Tag("p:PresetToken", "0")), ElementsAre("set tour 0 0 Round [1 0.25 0.25 3]"));
  // The tour is running, so removing it has to stop the head.
  EXPECT_THAT(Steer("RemovePresetTour", tour), ElementsAre("stop 0"));
  // Number 0 is free again after the removal. With neither token nor name, the server picks that
  // number and makes up the name "Preset 0".
  EXPECT_THAT(Steer("SetPreset"), ElementsAre("set preset 0 0 Preset 0"));

  // Presets 0 and 1 exist, so the loop starts at 2 to fill the list exactly. After that the host
  // and a client are both refused one more.
  for (int i = 2; i < ORVA_ONVIF_MAX_PRESETS; ++i)
    ASSERT_EQ(ORVA_LOAD_COMMUNICATION_SERVER_PTZ_LOCAL_PRESET(camera.server, 0, 0, "p"), 0u);
  EXPECT_EQ(ORVA_LOAD_COMMUNICATION_SERVER_PTZ_LOCAL_PRESET(camera.server, 0, 0, "p"), ORVA_STATUS_FAILED);
  EXPECT_THAT(AskPtz("SetPreset"), HasSubstr("ter:TooManyPresets"));
}

TEST_F(OnvifServer, ChecksAndKeepsWhatTheHostSets) {
  void* const server = camera.server;
  void* other = nullptr;
  const char* const none = nullptr;
  // Most calls break one rule, such as a video source index of 2 where there are two, a codec that
  // is not accepted, a tour of one spot without lists, or a client function called on a server.
  // Several aim at parts that HostCamera has already set, so the readings below also show that a
  // refused call changes nothing.
  const uint32_t refusals[] = {
      ORVA_CREATE_COMMUNICATION_ONVIF_SERVER(1, 0, 1, 1, 1, &other, none, none, none, none, none, none, none, none,
                                             none, none),
      ORVA_SET_COMMUNICATION_SERVER_VIDEO_SOURCE(server, 2, 1, 1, 1),
      ORVA_SET_COMMUNICATION_SERVER_VIDEO_ENCODER(server, 0, ORVA_VIDEO_H265, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1,
                                                  1, 1, 1),
      ORVA_SET_COMMUNICATION_SERVER_AUDIO_ENCODER(server, 0, ORVA_AUDIO_G726, 1, 1, 1, 1, 1, 1),
      ORVA_SET_COMMUNICATION_SERVER_AUDIO_DECODER(server, 0, ORVA_AUDIO_G711_ALAW, 1, 1, 1, 1, 1, 1),
      ORVA_SET_COMMUNICATION_SERVER_AUDIO_DECODER(server, 1, ORVA_AUDIO_G711_ULAW, 1, 1, 1, 1, 1, 1),
      ORVA_SET_COMMUNICATION_SERVER_PROFILE(server, 1, "rtsp://x", 0, 1, 0, 0),
      ORVA_SET_COMMUNICATION_SERVER_PTZ(server, 0, 0, 1e300, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0),
      ORVA_LOAD_COMMUNICATION_SERVER_PTZ_LOCAL_TOUR(server, 0, 0, "no lists", nullptr, nullptr, nullptr, nullptr, 1),
      ORVA_START_COMMUNICATION_CLIENT(server)};
  EXPECT_THAT(refusals, testing::Each(ORVA_STATUS_INVALID_ARGUMENT));

  uint32_t v[18] = {};
  double d[12] = {};
  const char* uri = nullptr;
  ASSERT_EQ(ORVA_GET_COMMUNICATION_SERVER_VIDEO_ENCODER(server, 2, v, v + 1, v + 2, v + 3, v + 4, v + 5, v + 6, v + 7,
                                                        v + 8, v + 9, v + 10, v + 11, v + 12, v + 13, v + 14, v + 15,
                                                        v + 16, v + 17),
            0u);
  // The leading 3 is the codec's number, ORVA_VIDEO_H264_VC. Writing it out pins the value that
  // hosts in other languages would pass.
  EXPECT_THAT(v, ElementsAre(3, 640, 360, 2, 15, 12, 0, 2, 0, 1, 9, 5, 100'000, 900'000, 400'000, 1, 30, 24));
  // Five readings share the array, each behind the last: audio encoder in 0 to 6, video source in
  // 7 to 9, audio source in 10 to 12, profile in 13 to 16, and the decoder's codec in 17.
  ASSERT_EQ(ORVA_GET_COMMUNICATION_SERVER_AUDIO_ENCODER(server, 0, v, v + 1, v + 2, v + 3, v + 4, v + 5, v + 6), 0u);
  ASSERT_EQ(ORVA_GET_COMMUNICATION_SERVER_VIDEO_SOURCE(server, 1, v + 7, v + 8, v + 9), 0u);
  ASSERT_EQ(ORVA_GET_COMMUNICATION_SERVER_AUDIO_SOURCE(server, 0, v + 10, v + 11, v + 12), 0u);
  ASSERT_EQ(ORVA_GET_COMMUNICATION_SERVER_PROFILE(server, 1, &uri, v + 13, v + 14, v + 15, v + 16), 0u);
  // Null stands for a value that the caller does not want, and the call still succeeds.
  ASSERT_EQ(ORVA_GET_COMMUNICATION_SERVER_AUDIO_DECODER(server, 0, v + 17, nullptr, nullptr, nullptr, nullptr, nullptr,
                                                        nullptr),
            0u);
  EXPECT_THAT(v, ElementsAre(2, 2, 16, 48, 64'000, 192'000, 128'000, 640, 360, 15, 2, 24, 48, 1, 0, 2, 1, 11));
  EXPECT_STREQ(uri, "rtsp://camera/sub");
  ASSERT_EQ(ORVA_GET_COMMUNICATION_SERVER_PTZ(server, 0, d, d + 1, d + 2, d + 3, d + 4, d + 5, d + 6, d + 7, d + 8,
                                              d + 9, d + 10, d + 11),
            0u);
  EXPECT_THAT(d, ElementsAre(-1, 1, -0.5, 0.75, 0, 0.875, 0.125, 1, 0.5, 0.0625, 0.75, 0.25));
}

TEST_F(OnvifServer, RestartsWithTheFirstDescriptionAndLeavesNothingBehind) {
  HostCamera rival;
  // Starting a server that already runs on this port succeeds.
  EXPECT_EQ(ORVA_START_COMMUNICATION_SERVER(camera.server, camera.port), 0u);
  ASSERT_EQ(ORVA_STOP_COMMUNICATION_SERVER(camera.server), 0u);
  // Counted while the server is stopped but the rival still runs, so later counts compare like
  // with like.
  const size_t threads = ThreadCount(), files = OpenFileCount();
  EXPECT_FALSE(TcpPeer(camera.port).IsConnected());
  // The three ports are one in use, zero, and one that would equal the camera's own port if cut to
  // 16 bits. All are refused, and the server can still be started afterwards.
  for (const uint32_t port : {uint32_t(rival.port), 0u, 65536u + camera.port})
    EXPECT_EQ(ORVA_START_COMMUNICATION_SERVER(camera.server, port), ORVA_STATUS_END);
  // The call succeeds, but the description was fixed by the first start, so clients go on seeing a
  // width of 640 and not 777.
  ASSERT_EQ(ORVA_SET_COMMUNICATION_SERVER_VIDEO_SOURCE(camera.server, 1, 777, 777, 7), 0u);
  for (int round = 0; round < 5; ++round) {
    ASSERT_EQ(ORVA_START_COMMUNICATION_SERVER(camera.server, camera.port), 0u);
    // Two sources have the indexes 0 and 1. A VideoSource_2 would mean that a restart had added
    // them again.
    EXPECT_THAT(Ask("m:GetVideoSources"), AllOf(HasSubstr(">640<"), Not(HasSubstr("VideoSource_2"))));
    ASSERT_EQ(ORVA_STOP_COMMUNICATION_SERVER(camera.server), 0u);
  }
  // Waits because threads and descriptors may take a moment to go after the last stop.
  EXPECT_TRUE(WaitUntil([&] { return ThreadCount() <= threads && OpenFileCount() <= files; }));
}

TEST(OnvifServerStart, ThatFailsLeavesTheDescriptionOpen) {
  const HostCamera rival;
  void* server = nullptr;
  ASSERT_EQ(ORVA_CREATE_COMMUNICATION_ONVIF_SERVER(1, 1, 1, 1, 1, &server, "", "", "", "", "", "", "", "admin",
                                                   "secret", "lo"),
            0u);
  const uint16_t port = FreePort();
  // The first round fails on the rival's port and the second succeeds on a free one. The address
  // set between them has to be the one that clients see, so a failed start must not fix the
  // description.
  for (const auto& [uri, wanted, status] :
       {std::tuple("rtsp://old", rival.port, uint32_t(ORVA_STATUS_END)), {"rtsp://new", port, 0u}}) {
    ASSERT_EQ(ORVA_SET_COMMUNICATION_SERVER_PROFILE(server, 0, uri, 0, 0, 0, 0), 0u);
    ASSERT_EQ(ORVA_START_COMMUNICATION_SERVER(server, wanted), status);
  }
  HostClient client(port);
  client.Connect();
  const char* uri = nullptr;
  // One variable receives the four indexes, which do not matter here.
  uint32_t part = 0;
  EXPECT_EQ(ORVA_GET_COMMUNICATION_CLIENT_PROFILE_INFO(client, 0, &uri, &part, &part, &part, &part), 0u);
  EXPECT_STREQ(uri, "rtsp://new");
  ORVA_DESTROY_COMMUNICATION_SERVER(server);
}

TEST_F(OnvifServer, AStopOrDestroyInsideACallbackStillAnswersTheClient) {
  // The stop comes first, because after the destroy no further round could use the server.
  for (const auto end : {ORVA_STOP_COMMUNICATION_SERVER, ORVA_DESTROY_COMMUNICATION_SERVER}) {
    ASSERT_EQ(ORVA_STOP_COMMUNICATION_SERVER(camera.server), 0u);
    // The hook is replaced while the server is stopped, so no callback can be reading it.
    camera.insideSetHome = [&, end] { EXPECT_EQ(end(camera.server), 0u); };
    ASSERT_EQ(ORVA_START_COMMUNICATION_SERVER(camera.server, camera.port), 0u);
    // The hook ends the server while this request is still being handled, yet the client has to
    // get its 200.
    EXPECT_THAT(Steer("SetHomePosition"), ElementsAre("set home 0"));
    // Each probe opens a new connection. The port may close a little after the reply, so this
    // waits until it no longer accepts one.
    EXPECT_TRUE(WaitUntil([&] { return !TcpPeer(camera.port).IsConnected(); }));
  }
}

TEST_F(OnvifServer, AStopDoesNotWaitForEverForACallbackThatWaitsForIt) {
  std::promise<void> stopped;
  // The hook is kept in a std::function, which needs something it can copy. A shared_future can be
  // copied and a plain future cannot.
  const std::shared_future<void> isStopped = stopped.get_future();
  ASSERT_EQ(ORVA_STOP_COMMUNICATION_SERVER(camera.server), 0u);
  camera.insideSetHome = [isStopped] { isStopped.wait(); };
  ASSERT_EQ(ORVA_START_COMMUNICATION_SERVER(camera.server, camera.port), 0u);
  // The request gets no answer before the hook is released, so it has to run on a thread of its
  // own.
  auto reply = std::async(std::launch::async, [&] { return AskPtz("SetHomePosition"); });
  // Returns once "set home" has been noted, so the stop below meets a callback that has begun and
  // cannot finish.
  camera.events.Await();
  EXPECT_EQ(ORVA_STOP_COMMUNICATION_SERVER(camera.server), 0u);
  // While the old callback is still running, a new start is refused even on a free port.
  EXPECT_EQ(ORVA_START_COMMUNICATION_SERVER(camera.server, FreePort()), ORVA_STATUS_END);
  // Releases the callback. The client still gets its answer, although the server was stopped in
  // the meantime.
  stopped.set_value();
  EXPECT_THAT(reply.get(), EndsWith(" 200"));
  // The start succeeds once the callback has finished, which may be shortly after the client has
  // its reply, so it is tried repeatedly.
  EXPECT_TRUE(WaitUntil([&] { return ORVA_START_COMMUNICATION_SERVER(camera.server, camera.port) == 0; }));
}

} // namespace
} // namespace orva::test
