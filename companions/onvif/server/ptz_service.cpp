// Implements the PTZ service's nodes, configurations, status and moves.
#include "companions/onvif/server/ptz_call.h"

#include <array>
#include <limits>

namespace orva::onvif {
namespace {

constexpr TokenKind NodeToken{"PtzNode_", "NoEntity"}, ConfigurationToken{"PtzConfiguration_", "NoConfig"};
constexpr Range<float> Unit{-1, 1}; // for velocities and distances; a negative zoom zooms out
// GetConfigurationOptions offers this range and ReadTimeout enforces it, so clients are told the
// limits that apply. The lower end is 0 because ReadTimeout has to let 0 through before it
// replaces it.
constexpr Range<Seconds> Timeouts{Seconds(0), Seconds(3600)};

// SpaceUri("Zoom", Positions) ends in ZoomSpaces/PositionGenericSpace. ReadMove compares a
// client's space with the text made here, so the spaces on offer and the spaces accepted cannot
// drift apart.
std::string SpaceUri(const char* kind, const char* name) {
  return std::string("http://www.onvif.org/ver10/tptz/") + kind + "Spaces/" + name;
}

void WritePanTiltSpace(Writer element, const char* name, Range<float> pan, Range<float> tilt) {
  element.Put("tt:URI", SpaceUri("PanTilt", name));
  Write(element.Add("tt:XRange"), pan);
  Write(element.Add("tt:YRange"), tilt);
}

void WriteLineSpace(Writer element, const char* kind, const char* name, Range<float> range) {
  Write(element.Put("tt:URI", SpaceUri(kind, name)).Add("tt:XRange"), range);
}

constexpr const char *Positions = "PositionGenericSpace", *Distances = "TranslationGenericSpace",
                     *Velocities = "VelocityGenericSpace";

// Nodes and configuration options both get their spaces here, in the order of the schema's
// sequence. Positions and speeds carry the host's own limits, while distances and velocities use
// Unit whatever those limits are.
void WriteSpaces(Writer spaces, const PtzLimits& limits) {
  WritePanTiltSpace(spaces.Add("tt:AbsolutePanTiltPositionSpace"), Positions, limits.pan, limits.tilt);
  WriteLineSpace(spaces.Add("tt:AbsoluteZoomPositionSpace"), "Zoom", Positions, limits.zoom);
  WritePanTiltSpace(spaces.Add("tt:RelativePanTiltTranslationSpace"), Distances, Unit, Unit);
  WriteLineSpace(spaces.Add("tt:RelativeZoomTranslationSpace"), "Zoom", Distances, Unit);
  WritePanTiltSpace(spaces.Add("tt:ContinuousPanTiltVelocitySpace"), Velocities, Unit, Unit);
  WriteLineSpace(spaces.Add("tt:ContinuousZoomVelocitySpace"), "Zoom", Velocities, Unit);
  WriteLineSpace(spaces.Add("tt:PanTiltSpeedSpace"), "PanTilt", "GenericSpeedSpace", limits.panTiltSpeed);
  WriteLineSpace(spaces.Add("tt:ZoomSpeedSpace"), "Zoom", "ZoomGenericSpeedSpace", limits.zoomSpeed);
}

void WriteNode(Writer element, uint32_t node, const PtzLimits& limits) {
  element.Set("token", NodeToken(node)).Set("FixedHomePosition", false).Put("tt:Name", NodeToken(node));
  WriteSpaces(element.Add("tt:SupportedPTZSpaces"), limits);
  element.Put("tt:MaximumNumberOfPresets", MostPresets).Put("tt:HomeSupported", true);
  const Writer tours = element.Add("tt:Extension").Add("tt:SupportedPresetTour");
  tours.Put("tt:MaximumNumberOfPresetTours", MostTours);
  for (const char* operation : TourOperationNames) tours.Put("tt:PTZPresetTourOperation", operation);
}

PtzVector ReadSpeed(Element element, const PtzLimits& limits) {
  // The default speed fills in what the client leaves out. A number outside the range is clamped,
  // not refused: with a range of 0 to 1, a speed of 5 becomes 1.
  PtzVector speed = limits.defaultSpeed;
  if (!Read(element, speed)) throw InvalidValue("InvalidSpeed", "The speed is not a number");
  // Clients often send a speed of their own without asking for the range.
  return {limits.panTiltSpeed.Clamp(speed.pan), limits.panTiltSpeed.Clamp(speed.tilt),
          limits.zoomSpeed.Clamp(speed.zoom)};
}

// Some clients send 0 where they mean none.
Seconds ReadTimeout(Element element, Seconds fallback) {
  // A missing element leaves the 0 and still counts as read, so it takes the fallback just as a
  // sent PT0S does. PT10S gives 10 seconds; PT2H is 7200 seconds, over the limit of 3600, and
  // throws.
  Seconds timeout(0);
  if (!element.Read(timeout) || !Timeouts.Contains(timeout))
    throw InvalidValue("TimeoutNotSupported", "The time-out is outside the options");
  return timeout > Seconds(0) ? timeout : fallback;
}

// Axes that the element leaves out keep the value of `vector`. Values in other spaces, such as degrees, must not reach
// the host as generic ones.
PtzVector ReadMove(Element element, PtzVector vector, const char* space, const char* detail,
                   const std::array<Range<float>, 3>& ranges) {
  for (const char* axes : {"PanTilt", "Zoom"}) {
    const std::string named = element[axes].Attribute("space").Text();
    if (!named.empty() && named != SpaceUri(axes, space))
      throw InvalidValue("SpaceNotSupported", "The space is not supported");
  }
  // The ranges are those of pan, tilt and zoom, in that order. They are tested just for the axes
  // that were sent, because the others may hold the NaN that AbsoluteMove starts from.
  const bool isRead = element && Read(element, vector);
  if (!isRead || (element["PanTilt"] && !(ranges[0].Contains(vector.pan) && ranges[1].Contains(vector.tilt))) ||
      (element["Zoom"] && !ranges[2].Contains(vector.zoom)))
    throw InvalidValue(detail, "The move is missing or outside the limits");
  return vector;
}

PtzVector WithinLimits(PtzVector position, const PtzLimits& limits) {
  return {limits.pan.Clamp(position.pan), limits.tilt.Clamp(position.tilt), limits.zoom.Clamp(position.zoom)};
}

// Throws when the profile has no PTZ node, so a PtzCall cannot be built without one.
uint32_t NodeOfProfile(const Call& call) {
  const uint32_t profile = ProfileToken.Find(call.model.profiles, call.request["ProfileToken"].Text());
  const std::optional<uint32_t> node = call.model.profiles.at(profile).ptzNode;
  if (!node) throw InvalidValue("NoPTZProfile", "The profile has no PTZ");
  return *node;
}

void GetServiceCapabilities(Call& call) { WritePtzCapabilities(call.response, call.model); }

void GetNodes(Call& call) {
  for (const auto& [node, limits] : call.model.ptzNodes) WriteNode(call.response.Add("tptz:PTZNode"), node, limits);
}

void GetNode(Call& call) {
  const uint32_t node = NodeToken.Find(call.model.ptzNodes, call.request["NodeToken"].Text());
  WriteNode(call.response.Add("tptz:PTZNode"), node, call.model.ptzNodes.at(node));
}

void GetConfigurations(Call& call) {
  for (const auto& node : call.model.ptzNodes)
    WritePtzConfiguration(call.response.Add("tptz:PTZConfiguration"), call.model, node.first);
}

void GetConfiguration(Call& call) {
  // The schema names this element PTZConfigurationToken here but ConfigurationToken in
  // GetConfigurationOptions, so the two lookups must stay different.
  const uint32_t node = ConfigurationToken.Find(call.model.ptzNodes, call.request["PTZConfigurationToken"].Text());
  WritePtzConfiguration(call.response.Add("tptz:PTZConfiguration"), call.model, node);
}

void GetConfigurationOptions(Call& call) {
  const uint32_t node = ConfigurationToken.Find(call.model.ptzNodes, call.request["ConfigurationToken"].Text());
  const Writer options = call.response.Add("tptz:PTZConfigurationOptions");
  WriteSpaces(options.Add("tt:Spaces"), call.model.ptzNodes.at(node));
  Write(options.Add("tt:PTZTimeout"), Timeouts);
}

// The name, the default speed and the default time-out are a client's to change; the limits are the host's.
void SetConfiguration(Call& call) {
  const Element element = call.request["PTZConfiguration"];
  const uint32_t node = ConfigurationToken.Find(call.model.ptzNodes, element.Token());
  PtzLimits& limits = call.model.ptzNodes.at(node);
  PtzState& state = call.model.ptzStates[node];
  // Whatever can refuse the request is read before the first change. The last read stands inside
  // an assignment, but a throw there comes before the value is stored, so a refused request leaves
  // the name, speed and time-out as they were.
  const std::string name = ReadName(element["Name"]);
  const PtzVector speed = ReadSpeed(element["DefaultPTZSpeed"], limits);
  state.defaultTimeout = ReadTimeout(element["DefaultPTZTimeout"], state.defaultTimeout);
  limits.defaultSpeed = speed;
  call.model.names[ConfigurationToken(node)] = name;
}

void GetStatus(const PtzCall& call) {
  const PtzState& state = call.state;
  // A tour that is active and not paused makes both axes count as moving. Otherwise the velocity
  // decides for each: pan 0.5 and zoom 0 give MOVING for PanTilt and IDLE for Zoom.
  const bool isTouring = state.activeTour && !state.isTourPaused;
  const auto word = [&](bool isMoving) { return isMoving || isTouring ? "MOVING" : "IDLE"; };
  const Writer status = call.response.Add("tptz:PTZStatus");
  Write(status.Add("tt:Position"), WithinLimits(state.position, call.limits));
  status.Add("tt:MoveStatus")
      .Put("tt:PanTilt", word(state.velocity.pan != 0 || state.velocity.tilt != 0))
      .Put("tt:Zoom", word(state.velocity.zoom != 0));
  status.Put("tt:UtcTime", UtcNow());
}

void ContinuousMove(const PtzCall& call) {
  PtzState& state = call.state;
  // Starts from the present velocity, so a client can change the zoom while the pan goes on. This
  // and the time-out must be read before EndMovement: if either throws, the move under way is left
  // alone.
  const PtzVector velocity =
      ReadMove(call.request["Velocity"], state.velocity, Velocities, "InvalidVelocity", {Unit, Unit, Unit});
  const Seconds timeout = ReadTimeout(call.request["Timeout"], state.defaultTimeout);
  state.EndMovement();
  state.velocity = velocity;
  // A velocity of zero on all axes needs no deadline. Otherwise the time-out is rounded up to
  // whole milliseconds, so 0.0004 seconds becomes 1 ms rather than 0.
  if (velocity != PtzVector{})
    state.deadline = std::chrono::steady_clock::now() + std::chrono::ceil<std::chrono::milliseconds>(timeout);
  call.Notify([node = call.node, velocity](RequestHandler& host) { host.MoveContinuously(node, velocity); });
}

void RelativeMove(const PtzCall& call) {
  const PtzVector by = ReadMove(call.request["Translation"], {}, Distances, "InvalidTranslation", {Unit, Unit, Unit});
  // The speed is read before the position changes, because reading it can throw.
  const PtzVector speed = call.Speed(), from = WithinLimits(call.state.position, call.limits);
  // This is reckoned, not reported by the host: with a pan limit of 1, a move of 0.5 from 0.9
  // gives 1.4 and is stored as 1. The host still gets the full 0.5.
  call.state.position = WithinLimits({from.pan + by.pan, from.tilt + by.tilt, from.zoom + by.zoom}, call.limits);
  call.Move([node = call.node, by, speed](RequestHandler& host) { host.MoveBy(node, by, speed); });
}

void AbsoluteMove(const PtzCall& call) {
  const PtzLimits& limits = call.limits;
  const Element position = call.request["Position"];
  // Only the host knows where the other axes are: it may have moved them itself.
  constexpr float Stays = std::numeric_limits<float>::quiet_NaN();
  // An axis that the client leaves out reaches the host as NaN, which tells it to leave that axis
  // where it is.
  const PtzVector to =
      ReadMove(position, {Stays, Stays, Stays}, Positions, "InvalidPosition", {limits.pan, limits.tilt, limits.zoom});
  const PtzVector speed = call.Speed();
  // Reads the same element again over the stored position, so that just the axes sent are replaced
  // and no NaN gets into the state. By now the request has passed the checks that can throw.
  Read(position, call.state.position);
  call.Move([node = call.node, to, speed](RequestHandler& host) { host.MoveTo(node, to, speed); });
}

void Stop(const PtzCall& call) {
  // A flag that is left out counts as true, so a request with neither flag stops the head. Nothing
  // happens only if both are false.
  if (call.request["PanTilt"].Or(true) || call.request["Zoom"].Or(true)) call.StopMoving();
}

Operations MakeOperations() {
  Operations operations = {
      {"GetServiceCapabilities", {.run = GetServiceCapabilities, .needsLogin = false}},
      {"GetNodes", {GetNodes}},
      {"GetNode", {GetNode}},
      {"GetConfigurations", {GetConfigurations}},
      {"GetConfiguration", {GetConfiguration}},
      {"GetConfigurationOptions", {GetConfigurationOptions}},
      {"SetConfiguration", {SetConfiguration}},
      {"GetStatus", ForNode(GetStatus)},
      {"ContinuousMove", ForNode(ContinuousMove)},
      {"RelativeMove", ForNode(RelativeMove)},
      {"AbsoluteMove", ForNode(AbsoluteMove)},
      {"Stop", ForNode(Stop)},
  };
  operations.merge(PresetOperations());
  return operations;
}

} // namespace

// The profile is resolved first: limits and state are both looked up by node, so node must also be
// declared before them in the class. A node without a state gets one here, whereas a node missing
// from ptzNodes makes at() throw.
PtzCall::PtzCall(Call& call)
    : call(call),
      request(call.request),
      response(call.response),
      node(NodeOfProfile(call)),
      limits(call.model.ptzNodes.at(node)),
      state(call.model.ptzStates[node]) {}

PtzVector PtzCall::Speed() const { return ReadSpeed(request["Speed"], limits); }

void PtzCall::StopMoving() const {
  state.EndMovement();
  // The notice copies node instead of capturing this, so it does not depend on the PtzCall still
  // being there.
  Notify([node = node](RequestHandler& host) { host.StopMoving(node); });
}

// A head that turns goes on until it is told to stop, and the host may have no callback for the new move.
void PtzCall::Move(Notice notice) const {
  // ContinuousMove sets a deadline while the head turns, so in that case the host is told to stop
  // before it hears of the new move. EndMovement below covers the case without a deadline.
  if (state.deadline) StopMoving();
  state.EndMovement();
  Notify(std::move(notice));
}

void WritePtzCapabilities(Writer parent, const Model&) {
  parent.Add("tptz:Capabilities").Set("MoveStatus", false).Set("StatusPosition", false);
}

void WritePtzConfiguration(Writer element, Model& model, uint32_t node) {
  const PtzLimits& limits = model.ptzNodes.at(node);
  Write(element, model.EntityOf(ConfigurationToken(node), /*useCount=*/1));
  element.Put("tt:NodeToken", NodeToken(node))
      .Put("tt:DefaultAbsolutePantTiltPositionSpace", SpaceUri("PanTilt", Positions)) // the schema's own spelling
      .Put("tt:DefaultAbsoluteZoomPositionSpace", SpaceUri("Zoom", Positions))
      .Put("tt:DefaultRelativePanTiltTranslationSpace", SpaceUri("PanTilt", Distances))
      .Put("tt:DefaultRelativeZoomTranslationSpace", SpaceUri("Zoom", Distances))
      .Put("tt:DefaultContinuousPanTiltVelocitySpace", SpaceUri("PanTilt", Velocities))
      .Put("tt:DefaultContinuousZoomVelocitySpace", SpaceUri("Zoom", Velocities));
  Write(element.Add("tt:DefaultPTZSpeed"), limits.defaultSpeed);
  // A node that has no state yet gets one here, which needs a model that is not const.
  element.Put("tt:DefaultPTZTimeout", model.ptzStates[node].defaultTimeout);
  WritePanTiltSpace(element.Add("tt:PanTiltLimits").Add("tt:Range"), Positions, limits.pan, limits.tilt);
  WriteLineSpace(element.Add("tt:ZoomLimits").Add("tt:Range"), "Zoom", Positions, limits.zoom);
}

const Operations& PtzOperations() {
  // Made once, at the first call, and never deleted, so the table stays valid for threads that
  // still run while the program's static objects are destroyed.
  static const auto& operations = *new Operations(MakeOperations());
  return operations;
}

} // namespace orva::onvif
