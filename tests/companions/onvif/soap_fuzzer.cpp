// This libFuzzer target covers everything that reads SOAP: the server's operations, the login, discovery and the types
// that the client reads. fuzz.sh builds and runs it.
#include "companions/onvif/discovery/messages.h"
#include "companions/onvif/server/device.h"

#include <cstdlib>

using namespace orva;
using namespace orva::onvif;

namespace {

// Ends the process at once, which libFuzzer records as a crash together with the input that led to
// it. An assert would vanish in a build with NDEBUG.
void Require(bool condition) {
  if (!condition) std::abort();
}

// Checks what the server promises its handler.
struct Host final : RequestHandler {
  // A NaN also fails here, since each comparison with it is false.
  static void CheckUnit(PtzVector v) {
    Require(std::abs(v.pan) <= 1 && std::abs(v.tilt) <= 1 && std::abs(v.zoom) <= 1);
  }

  std::string GetCustomProperty(const std::string& name) override { return name; }
  void SetCustomProperty(const std::string&, const std::string& value) override {
    Require(value.size() < TextCapacity);
  }
  void SetVideoEncoder(uint32_t encoder, const VideoSettings& settings) override {
    // These limits repeat the options that Describe gives encoder 0, such as 1000 to 9'000'000 for
    // the bitrate and 120 as the longest gop, so the two places must change together.
    Require(encoder == 0 && settings.bitrate >= 1000 && settings.bitrate <= 9'000'000 && settings.gop <= 120);
  }
  void SetAudioEncoder(uint32_t encoder, const AudioSettings& settings) override {
    // Describe offers 48 as the one sample rate, so another value must not get through.
    Require(encoder == 0 && settings.sampleRate == 48);
  }
  void SetHome(uint32_t node) override { Require(node == 0); }
  void SetPreset(uint32_t, uint32_t preset, const std::string&) override { Require(preset < MostPresets); }
  void SetTour(uint32_t, uint32_t number, const Tour& tour) override {
    Require(number < MostTours && tour.spots.size() <= MostTourSpots);
  }
  void GotoHome(uint32_t, PtzVector speed) override { CheckUnit(speed); }
  void GotoPreset(uint32_t, uint32_t, PtzVector speed) override { CheckUnit(speed); }
  void StartTour(uint32_t, uint32_t tour) override { Require(tour < MostTours); }
  void MoveContinuously(uint32_t, PtzVector velocity) override { CheckUnit(velocity); }
  void MoveBy(uint32_t, PtzVector distance, PtzVector) override { CheckUnit(distance); }
  void MoveTo(uint32_t, PtzVector position, PtzVector) override { CheckUnit(position); }
  void StopMoving(uint32_t node) override { Require(node == 0); }
};

// Fills just slot 0 of each array it touches. This is why the handler above can insist on encoder
// 0 and node 0.
void Describe(Model& model) {
  constexpr Range<float> Unit{-1, 1};
  model.videoSources[0] = {{1920, 1080}, 30};
  model.audioSources[0] = {2};
  model.videoEncoders[0] = {{VideoEncoding::H264, {1920, 1080}, 30, 80, 4'000'000, 50},
                            {VideoEncoding::H264, {{1920, 1080}}, {1, 60}, {1, 90}, {1000, 9'000'000}, {1, 120}}};
  model.audioEncoders[0] = {{AudioEncoding::Aac, 128'000, 48}, {AudioEncoding::Aac, {64'000, 192'000}, {48}}};
  model.audioDecoders[0] = {AudioEncoding::G711, {64'000}, {8}};
  model.ptzNodes[0] = {Unit, Unit, Unit, Unit, Unit, {}};
  model.ptzStates[0].presets = {{0, "a"}, {1, "b"}};
  model.ptzStates[0].tours[0] = {"t", {{0, 1, 1, 1}}};
  model.profiles[0] = {"rtsp://camera", 0, 0, 0, 0, 0};
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  net::HttpRequest request{"POST", "/", {}, std::string(data, data + size), {"127.0.0.1", 80}, {}};
  Host host;
  // Host and device are new for each input, so no login or setting in them carries over to the
  // next one.
  Device device({}, host);
  device.WithModel(Describe);
  // The input can't guess a token, so it also gets a second pass without one, behind a valid HTTP login.
  device.Answer(request);
  net::Authorizer authorizer(DefaultAccount());
  // The answer to an empty request supplies the headers from which the authorizer makes the login.
  // Method and path must match those of the request sent below.
  authorizer.Accept(device.Answer({"POST", "/", {}, "", {}, {}}).headers);
  request.headers = {{"Authorization", authorizer.Authorization("POST", "/")}};
  const std::string original = request.body;
  // XML names are case-sensitive, so <Security>...</Security> becomes <security>...</security>,
  // which is still well-formed but no longer the token's header. One byte replaces one byte, so
  // offsets found in the original also fit the body.
  if (const size_t at = original.find("Security"); at != original.npos) request.body[at] = 's';
  if (const size_t at = original.rfind("Security"); at != original.npos) request.body[at] = 's';
  // Whatever the input was, the answer must itself be a message that parses.
  Require(IncomingMessage::Parse(device.Answer(request).body).has_value());

  AnswerProbe(original, {"urn:uuid:1", {MakeScope("name", "a")}, {"127.0.0.1", 80}}, {});
  ReadProbeMatches(original, "127.0.0.1");
  if (const auto message = IncomingMessage::Parse(original)) {
    VideoEncoderConfiguration configuration;
    // Nothing asks whether Read found a configuration, so Write must also cope with one that was
    // filled in part or not at all.
    Read(message->Payload().FirstChild(), configuration);
    Write(OutgoingMessage({}).Body(), configuration);
  }
  return 0;
}
