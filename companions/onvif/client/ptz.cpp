// Sends the client's PTZ requests.
#include "companions/log.h"
#include "companions/onvif/client/client_state.h"
#include "companions/onvif/schema.h"

namespace orva::onvif {
namespace {

Reply Send(Client& client, const char* operation, const std::string& profile, const Connection::Fill& fill = {}) {
  return client.Send(ns::Ptz, operation, [&](Writer request) {
    request.Put("tptz:ProfileToken", profile);
    if (fill) fill(request);
  });
}

Result NoSuch(const char* what, uint32_t number) {
  CompanionLog("[ONVIF] the profile has no %s %u", what, number);
  return Result::NoSuchNumber;
}

RemoteTour ReadTour(Element element, const std::vector<RemotePreset>& presets) {
  RemoteTour remote{element.Token(), {element["Name"].Text(), {}}};
  for (const Element each : element.All("TourSpot")) {
    if (remote.tour.spots.size() == MostTourSpots) break;
    TourSpot& spot = remote.tour.spots.emplace_back();
    Read(each, spot);
    const auto preset = std::ranges::find(presets, each["PresetDetail"]["PresetToken"].Text(), &RemotePreset::token);
    if (preset != presets.end()) spot.preset = uint32_t(preset - presets.begin());
  }
  return remote;
}

// Presets and tours are both optional, and a fault means that there are none. Any other failure must not leave an empty
// list behind: the next preset would be added under a number that is in use.
std::optional<PtzLists> ReadLists(Client& client, const std::string& profile) {
  PtzLists lists;
  const Reply presets = Send(client, "GetPresets", profile);
  if (!presets && presets.outcome != Reply::Outcome::Fault) return std::nullopt;
  for (const Element preset : presets.Payload().All("Preset"))
    lists.presets.push_back({preset.Token(), preset["Name"].Text()});
  // Cameras without tours refuse in every way, down to closing the connection.
  const Reply tours = Send(client, "GetPresetTours", profile);
  if (tours.outcome == Reply::Outcome::NoContact) return std::nullopt;
  for (const Element tour : tours.Payload().All("PresetTour")) lists.tours.push_back(ReadTour(tour, lists.presets));

  const std::lock_guard guard(client.listsLock);
  PtzLists& kept = client.ptzLists[profile];
  lists.currentTour = kept.currentTour < lists.tours.size() ? kept.currentTour : 0;
  return kept = lists;
}

std::optional<PtzLists> ListsOf(Client& client, const std::string& profile) {
  std::unique_lock guard(client.listsLock);
  if (const auto found = client.ptzLists.find(profile); found != client.ptzLists.end()) return found->second;
  guard.unlock();
  return ReadLists(client, profile);
}

void UpdateLists(Client& client, const std::string& profile, const std::function<void(PtzLists&)>& update) {
  const std::lock_guard guard(client.listsLock);
  if (const auto found = client.ptzLists.find(profile); found != client.ptzLists.end()) update(found->second);
}

// Returns the item's place.
template <class Item>
uint32_t Store(std::vector<Item>& items, const Item& item) {
  auto place = std::ranges::find(items, item.token, &Item::token);
  if (place == items.end()) place = items.emplace(place);
  *place = item;
  return uint32_t(place - items.begin());
}

Element WithToken(const std::vector<Element>& elements, const std::string& token) {
  const auto found = std::ranges::find(elements, token, &Element::Token);
  return found == elements.end() ? Element() : *found;
}

// Our moves name no space. So the configuration's default counts, and where it tells none, the generic one.
Element SpaceOfMoves(Element node, const char* name, const std::string& defaultUri = "") {
  const Element spaces = node["SupportedPTZSpaces"];
  for (const Element space : spaces.All(name))
    if (space["URI"].Text().find(defaultUri.empty() ? "Generic" : defaultUri) != std::string::npos) return space;
  return spaces[name];
}

void ReadLimits(Element configuration, Element node, PtzDescription& description) {
  const Element panTilt =
      SpaceOfMoves(node, "AbsolutePanTiltPositionSpace", configuration["DefaultAbsolutePantTiltPositionSpace"].Text());
  const Element zoom =
      SpaceOfMoves(node, "AbsoluteZoomPositionSpace", configuration["DefaultAbsoluteZoomPositionSpace"].Text());
  description.hasAbsoluteMoves = panTilt || zoom;
  // A configuration may narrow the space. Its limits are infinite while they are off.
  const auto range = [&](const char* limits, Element space, const char* axis) {
    return ReadRange(configuration[limits]["Range"][axis], ReadRange<float>(space[axis]));
  };
  description.limits = {.pan = range("PanTiltLimits", panTilt, "XRange"),
                        .tilt = range("PanTiltLimits", panTilt, "YRange"),
                        .zoom = range("ZoomLimits", zoom, "XRange"),
                        .panTiltSpeed = ReadRange<float>(SpaceOfMoves(node, "PanTiltSpeedSpace")["XRange"]),
                        .zoomSpeed = ReadRange<float>(SpaceOfMoves(node, "ZoomSpeedSpace")["XRange"]),
                        .defaultSpeed = {}};
  Read(configuration["DefaultPTZSpeed"], description.limits.defaultSpeed);
}

std::optional<std::string> TokenIn(const Reply& reply, const char* name) {
  const std::string token = reply.Payload()[name].Text();
  if (reply && token.empty()) CompanionLog("[ONVIF] the reply has no %s", name);
  return token.empty() ? std::nullopt : std::optional(token);
}

bool IsFault(const Reply& reply) { return reply.outcome == Reply::Outcome::Fault; }

// Cameras without zoom, or with zoom alone, refuse what names a missing axis, if only with 0. So after a fault an
// axis that has nothing to do is left out, with its speed.
Result Move(Client& client, const char* operation, const std::string& profile, const char* name, PtzVector target,
            PtzVector speed = {}, const std::string& preset = {}) {
  const auto send = [&](Axes axes) {
    return Send(client, operation, profile, [&](Writer request) {
      if (!preset.empty()) request.Put("tptz:PresetToken", preset);
      if (name) Write(request.Add(name), target, axes);
      WriteSpeed(request, "tptz:Speed", speed, axes);
    });
  };
  Reply reply = send({});
  if (IsFault(reply) && target.zoom == 0) reply = send({.zoom = false});
  if (IsFault(reply) && target.pan == 0 && target.tilt == 0) reply = send({.panTilt = false});
  return ResultOf(reply);
}

} // namespace

std::optional<PtzDescription> EKONVIF_PTZ_GET_CONFIGURE(Client& client, const RemoteProfile& profile) {
  const auto lists = ReadLists(client, profile.token);
  if (!lists) return std::nullopt;
  const Reply configurations = client.Send(ns::Ptz, "GetConfigurations"), nodes = client.Send(ns::Ptz, "GetNodes");
  const Element configuration = WithToken(configurations.Payload().All("PTZConfiguration"), profile.ptzConfiguration);
  const Element node = WithToken(nodes.Payload().All("PTZNode"), configuration["NodeToken"].Text());
  if (!node && lists->presets.empty()) { // a camera with presets may keep its limits to itself
    CompanionLog("[ONVIF] the profile has no PTZ node");
    return std::nullopt;
  }
  PtzDescription description;
  description.presetCount = uint32_t(lists->presets.size());
  description.tourCount = uint32_t(lists->tours.size());
  ReadLimits(configuration, node, description);
  return description;
}

Result EKONVIF_PTZ_GET_PRESET(Client& client, const std::string& profile, uint32_t number, std::string& name) {
  const auto lists = ListsOf(client, profile);
  if (!lists) return Result::Failed;
  if (number >= lists->presets.size()) return NoSuch("preset", number);
  name = lists->presets[number].name;
  return Result::Success;
}

Result EKONVIF_PTZ_SET_PRESET(Client& client, const std::string& profile, uint32_t number, const std::string& name) {
  const auto lists = ListsOf(client, profile);
  if (!lists) return Result::Failed;
  if (number > lists->presets.size()) return NoSuch("preset", number);
  const bool isNew = number == lists->presets.size();
  const std::string sent = ToXmlText(name); // what the camera will say, too
  const Reply reply = Send(client, "SetPreset", profile, [&](Writer request) {
    request.Put("tptz:PresetName", sent);
    if (!isNew) request.Put("tptz:PresetToken", lists->presets[number].token);
  });
  const auto token = isNew ? TokenIn(reply, "PresetToken") : lists->presets[number].token;
  if (!reply || !token) return Result::Failed;
  UpdateLists(client, profile, [&](PtzLists& kept) { Store(kept.presets, {*token, sent}); });
  return Result::Success;
}

Result EKONVIF_PTZ_GOTO_PRESET(Client& client, const std::string& profile, uint32_t number, PtzVector speed) {
  const auto lists = ListsOf(client, profile);
  if (!lists) return Result::Failed;
  if (number >= lists->presets.size()) return NoSuch("preset", number);
  return Move(client, "GotoPreset", profile, nullptr, {}, speed, lists->presets[number].token);
}

Result EKONVIF_PTZ_GET_PRESET_TOUR(Client& client, const std::string& profile, uint32_t number, Tour& tour) {
  const auto lists = ListsOf(client, profile);
  if (!lists) return Result::Failed;
  if (number >= lists->tours.size()) return NoSuch("tour", number);
  tour = lists->tours[number].tour;
  UpdateLists(client, profile, [&](PtzLists& kept) { kept.currentTour = number; });
  return Result::Success;
}

Result EKONVIF_PTZ_SET_PRESET_TOUR(Client& client, const std::string& profile, uint32_t number, const Tour& tour) {
  const auto lists = ListsOf(client, profile);
  if (!lists) return Result::Failed;
  if (number > lists->tours.size()) return NoSuch("tour", number);
  for (const TourSpot& spot : tour.spots)
    if (spot.preset >= lists->presets.size()) return NoSuch("preset", spot.preset);
  const bool isNew = number == lists->tours.size();
  const auto token =
      isNew ? TokenIn(Send(client, "CreatePresetTour", profile), "PresetTourToken") : lists->tours[number].token;
  if (!token) return Result::Failed;
  const Reply reply = Send(client, "ModifyPresetTour", profile, [&](Writer request) {
    const Writer element = request.Add("tptz:PresetTour");
    WriteTourHead(element, *token, tour.name, "Idle");
    for (const TourSpot& spot : tour.spots) Write(element.Add("tt:TourSpot"), spot, lists->presets[spot.preset].token);
  });
  if (reply)
    UpdateLists(client, profile, [&](PtzLists& kept) {
      kept.currentTour = Store(kept.tours, {*token, {ToXmlText(tour.name), tour.spots}});
    });
  else if (isNew)
    Send(client, "RemovePresetTour", profile, [&](Writer request) { request.Put("tptz:PresetTourToken", *token); });
  return ResultOf(reply);
}

Result EKONVIF_PTZ_OPERATOR_PRESET_TOUR(Client& client, const std::string& profile, TourOperation operation) {
  const auto lists = ListsOf(client, profile);
  if (!lists) return Result::Failed;
  if (lists->currentTour >= lists->tours.size()) return NoSuch("tour", lists->currentTour);
  return ResultOf(Send(client, "OperatePresetTour", profile, [&](Writer request) {
    request.Put("tptz:PresetTourToken", lists->tours[lists->currentTour].token)
        .Put("tptz:Operation", TourOperationNames[size_t(operation)]);
  }));
}

Result EKONVIF_PTZ_SET_HOME_POSITION(Client& client, const std::string& profile) {
  return ResultOf(Send(client, "SetHomePosition", profile));
}

Result EKONVIF_PTZ_GOTO_HOME_POSITION(Client& client, const std::string& profile, PtzVector speed) {
  return Move(client, "GotoHomePosition", profile, nullptr, {}, speed);
}

Result EKONVIF_PTZ_CONTINUOUS_MOVE(Client& client, const std::string& profile, PtzVector velocity) {
  return Move(client, "ContinuousMove", profile, "tptz:Velocity", velocity);
}

Result EKONVIF_PTZ_RELATIVE_MOVE(Client& client, const std::string& profile, PtzVector distance, PtzVector speed) {
  return Move(client, "RelativeMove", profile, "tptz:Translation", distance, speed);
}

Result EKONVIF_PTZ_ABSOLUTE_MOVE(Client& client, const std::string& profile, PtzVector position, PtzVector speed) {
  return Move(client, "AbsoluteMove", profile, "tptz:Position", position, speed);
}

Result EKONVIF_PTZ_STOP(Client& client, const std::string& profile) {
  const Reply reply =
      Send(client, "Stop", profile, [](Writer request) { request.Put("tptz:PanTilt", true).Put("tptz:Zoom", true); });
  // Some cameras have no Stop, or none for the axes that they lack. There a move without velocity ends the last one.
  const bool isRefused = IsFault(reply) || reply.outcome == Reply::Outcome::Broken;
  return isRefused ? EKONVIF_PTZ_CONTINUOUS_MOVE(client, profile, {}) : ResultOf(reply);
}

} // namespace orva::onvif
