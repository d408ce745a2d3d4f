// Implements the PTZ service's home, presets and tours. The server keeps their names; the positions are the host's.
#include "companions/onvif/server/ptz_call.h"

namespace orva::onvif {
namespace {

// The keypads of recorders send bare numbers, and clients may have kept them from when these were the tokens.
constexpr TokenKind PresetToken{"Preset_", "NoToken", /*acceptsNumber=*/true},
    TourToken{"Tour_", "NoToken", /*acceptsNumber=*/true};
// From nothing to one day. GetPresetTourOptions announces this range and ReadSpot enforces it, so
// both use the one constant.
constexpr Range<Seconds> StayTimes{Seconds(0), Seconds(86400)};

// The parent is the request itself for operations on a preset, and the PresetDetail element for a
// spot of a tour. Only presets that are stored are found.
uint32_t PresetOf(const PtzCall& call, Element parent) {
  return PresetToken.Find(call.state.presets, parent["PresetToken"].Text());
}

uint32_t TourOf(const PtzCall& call) {
  return TourToken.Find(call.state.tours, call.request["PresetTourToken"].Text());
}

void NotifyTour(const PtzCall& call, uint32_t number) {
  // The notice holds a copy of the whole tour, as it runs after the model is unlocked, when the
  // stored one may have changed or gone.
  call.Notify([node = call.node, number, tour = call.state.tours.at(number)](RequestHandler& host) {
    host.SetTour(node, number, tour);
  });
}

void SetHomePosition(const PtzCall& call) {
  call.Notify([node = call.node](RequestHandler& host) { host.SetHome(node); });
}

void GotoHomePosition(const PtzCall& call) {
  // The speed is worked out while the lambda is made, so the notice needs neither the request nor
  // the limits later.
  call.Move([node = call.node, speed = call.Speed()](RequestHandler& host) { host.GotoHome(node, speed); });
}

void GetPresets(const PtzCall& call) {
  for (const auto& [number, name] : call.state.presets)
    call.response.Add("tptz:Preset").Set("token", PresetToken(number)).Put("tt:Name", name);
}

// Like most cameras, it also takes the token of a preset that has not been set yet.
uint32_t PresetToSet(const PtzCall& call) {
  const std::string token = call.request["PresetToken"].Text();
  if (token.empty()) {
    // Gaps are filled first: with presets 0, 1 and 3 stored, the new one is number 2.
    if (const auto number = LowestFreeNumber(call.state.presets, MostPresets)) return *number;
    throw Impossible("TooManyPresets", "All presets are in use");
  }
  // Tries every possible number and not just the stored ones. Both "Preset_5" and "5" give 5,
  // provided that 5 is below MostPresets.
  for (uint32_t number = 0; number < MostPresets; ++number)
    if (PresetToken.Means(token, number)) return number;
  throw InvalidValue("NoToken", "There is no such preset");
}

void SetPreset(const PtzCall& call) {
  const uint32_t number = PresetToSet(call);
  // Must precede the next line, which creates the preset if it is new: a fault over the name would
  // otherwise leave a nameless preset behind.
  const std::string given = ReadName(call.request["PresetName"]);
  std::string& name = call.state.presets[number];
  // A given name replaces the old one, while setting a preset again without a name keeps it. Only
  // a preset that is still nameless gets a default such as "Preset 2".
  if (!given.empty()) name = given;
  if (name.empty()) name = "Preset " + std::to_string(number);
  call.response.Put("tptz:PresetToken", PresetToken(number));
  // Though "name" is a reference into the model, the capture copies the string.
  call.Notify([node = call.node, number, name](RequestHandler& host) { host.SetPreset(node, number, name); });
}

// The host has no callback for a removal. It learns only of the tours that lose a spot.
void RemovePreset(const PtzCall& call) {
  const uint32_t preset = PresetOf(call, call.request);
  call.state.presets.erase(preset);
  // erase_if returns how many spots it removed, so tours that did not use the preset cause no
  // notice. A tour may lose its last spot this way; it stays stored, but cannot be started until
  // it has spots again.
  for (auto& [number, tour] : call.state.tours)
    if (std::erase_if(tour.spots, [&](const TourSpot& spot) { return spot.preset == preset; }))
      NotifyTour(call, number);
}

void GotoPreset(const PtzCall& call) {
  const uint32_t preset = PresetOf(call, call.request);
  call.Move(
      [node = call.node, preset, speed = call.Speed()](RequestHandler& host) { host.GotoPreset(node, preset, speed); });
}

void WriteTour(const PtzCall& call, uint32_t number) {
  const Writer element = call.response.Add("tptz:PresetTour");
  const Tour& tour = call.state.tours.at(number);
  // Without an active tour the optional differs from every number, so all tours are idle. The
  // paused flag matters for the active tour only.
  const char* const state = call.state.activeTour != number ? "Idle" : call.state.isTourPaused ? "Paused" : "Touring";
  WriteTourHead(element, TourToken(number), tour.name, state);
  for (const TourSpot& spot : tour.spots) Write(element.Add("tt:TourSpot"), spot, PresetToken(spot.preset));
}

void GetPresetTours(const PtzCall& call) {
  for (const auto& tour : call.state.tours) WriteTour(call, tour.first);
}

void GetPresetTour(const PtzCall& call) { WriteTour(call, TourOf(call)); }

void GetPresetTourOptions(const PtzCall& call) {
  // The token is optional, but must be valid if given. The call is made just for its fault, and
  // the options are the same for all tours.
  if (call.request["PresetTourToken"]) TourOf(call);
  const Writer options = call.response.Add("tptz:Options").Put("tt:AutoStart", false);
  options.Add("tt:StartingCondition");
  const Writer spot = options.Add("tt:TourSpot"), detail = spot.Add("tt:PresetDetail");
  for (const auto& preset : call.state.presets) detail.Put("tt:PresetToken", PresetToken(preset.first));
  Write(spot.Add("tt:StayTime"), StayTimes);
}

void CreatePresetTour(const PtzCall& call) {
  const auto number = LowestFreeNumber(call.state.tours, MostTours);
  if (!number) throw Impossible("TooManyPresetTours", "All tours are in use");
  // Indexing creates the tour, without spots. No notice is queued; the host hears of it through
  // ModifyPresetTour.
  call.state.tours[*number].name = "Tour " + std::to_string(*number);
  call.response.Put("tptz:PresetTourToken", TourToken(*number));
}

TourSpot ReadSpot(const PtzCall& call, Element element) {
  const PtzLimits& limits = call.limits;
  // The default speeds are filled in before reading, to stand where the client gives none. An
  // unknown preset faults here.
  TourSpot spot{PresetOf(call, element["PresetDetail"]), limits.defaultSpeed.pan, limits.defaultSpeed.zoom};
  // A stay time out of range faults, whereas speeds out of range are only clamped below.
  if (!Read(element, spot) || !StayTimes.Contains(Seconds(spot.staySeconds)))
    throw InvalidValue("InvalidPresetTour", "A spot of the tour is not valid");
  const auto clamp = [](double speed, Range<float> range) {
    // The limits are floats and the spot's speeds doubles, so the range is widened first. With
    // limits of 0 to 1, a speed of 1.5 becomes 1.
    return Range<double>{range.minimum, range.maximum}.Clamp(speed);
  };
  spot.panTiltSpeed = clamp(spot.panTiltSpeed, limits.panTiltSpeed);
  spot.zoomSpeed = clamp(spot.zoomSpeed, limits.zoomSpeed);
  return spot;
}

void ModifyPresetTour(const PtzCall& call) {
  const Element element = call.request["PresetTour"];
  const uint32_t number = TourToken.Find(call.state.tours, element.Token());
  // The new tour is built aside and replaces the old one only when all of it is valid. The old
  // name stays if the request has none, but the old spots never do: a request without spots
  // empties the tour.
  Tour tour{element["Name"] ? ReadName(element["Name"]) : call.state.tours.at(number).name, {}};
  for (const Element spot : element.All("TourSpot")) tour.spots.push_back(ReadSpot(call, spot));
  if (tour.spots.size() > MostTourSpots) throw InvalidValue("TooManyPresets", "The tour has too many spots");
  call.state.tours.at(number) = std::move(tour);
  NotifyTour(call, number);
}

void OperatePresetTour(const PtzCall& call) {
  const uint32_t number = TourOf(call);
  const auto operation = Named<TourOperation>(TourOperationNames, call.request["Operation"].Text());
  PtzState& state = call.state;
  // Relies on the order of the enumeration: whatever comes after Pause is refused.
  if (operation > TourOperation::Pause) throw InvalidValue("InvalidPresetTour", "The operation is not supported");
  if (operation == TourOperation::Start) {
    // The host has not heard of a tour that was only created, and may still know an older one of that number.
    if (state.tours.at(number).spots.empty()) throw InvalidValue("InvalidPresetTour", "The tour is empty");
    call.Move([node = call.node, number](RequestHandler& host) { host.StartTour(node, number); });
  } else if (state.activeTour == number) {
    // Reached for both Stop and Pause. Either one for a tour that is not active succeeds without
    // doing anything.
    call.StopMoving();
  } else {
    return;
  }
  // Set after Move or StopMoving, since ending a movement resets the active tour. Pausing tour 2
  // stops the camera but keeps 2 active with the flag set, so it is reported as "Paused" and a
  // later Stop still finds it.
  if (operation != TourOperation::Stop) state.activeTour = number;
  state.isTourPaused = operation == TourOperation::Pause;
}

void RemovePresetTour(const PtzCall& call) {
  const uint32_t number = TourOf(call);
  // Done before the tour is erased, so that activeTour is not left with the number of a removed
  // tour, which CreatePresetTour may hand out again.
  if (call.state.activeTour == number) call.StopMoving();
  call.state.tours.erase(number);
}

} // namespace

// ForNode builds the PtzCall first, so a request without a valid profile and node faults before
// its handler runs. All of these need a login.
Operations PresetOperations() {
  return {
      {"SetHomePosition", ForNode(SetHomePosition)},
      {"GotoHomePosition", ForNode(GotoHomePosition)},
      {"GetPresets", ForNode(GetPresets)},
      {"SetPreset", ForNode(SetPreset)},
      {"RemovePreset", ForNode(RemovePreset)},
      {"GotoPreset", ForNode(GotoPreset)},
      {"GetPresetTours", ForNode(GetPresetTours)},
      {"GetPresetTour", ForNode(GetPresetTour)},
      {"GetPresetTourOptions", ForNode(GetPresetTourOptions)},
      {"CreatePresetTour", ForNode(CreatePresetTour)},
      {"ModifyPresetTour", ForNode(ModifyPresetTour)},
      {"OperatePresetTour", ForNode(OperatePresetTour)},
      {"RemovePresetTour", ForNode(RemovePresetTour)},
  };
}

} // namespace orva::onvif
