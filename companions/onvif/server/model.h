// The model is all that the services know about the device; a call is one request to them.
#pragma once

#include "companions/onvif/schema.h"
#include "companions/onvif/server.h"
#include "companions/onvif/soap.h"

#include <functional>
#include <map>

namespace orva::onvif {

template <class Item>
using Numbered = std::map<uint32_t, Item>;

template <class Item>
std::optional<uint32_t> LowestFreeNumber(const Numbered<Item>& items, uint32_t count) {
  for (uint32_t number = 0; number < count; ++number)
    if (!items.contains(number)) return number;
  return std::nullopt;
}

template <class Settings, class Options>
struct ServedEncoder {
  Settings settings;
  Options options;
};

struct PtzState {
  Numbered<std::string> presets;
  Numbered<Tour> tours;
  Seconds defaultTimeout{10}; // of a continuous move; its client may have gone, and never stop it

  // The host reports nothing back, so these are what was last asked for.
  PtzVector position, velocity;
  std::optional<std::chrono::steady_clock::time_point> deadline; // when the continuous move ends
  std::optional<uint32_t> activeTour;
  bool isTourPaused = false;

  void EndMovement() {
    velocity = {};
    deadline.reset();
    activeTour.reset();
  }
};

struct Model {
  Identity identity;
  std::optional<Account> account;
  std::string adapter;
  Numbered<VideoSource> videoSources;
  Numbered<AudioSource> audioSources;
  Numbered<ServedEncoder<VideoSettings, VideoOptions>> videoEncoders;
  Numbered<ServedEncoder<AudioSettings, AudioOptions>> audioEncoders;
  Numbered<AudioOptions> audioDecoders;
  Numbered<PtzLimits> ptzNodes;
  Numbered<PtzState> ptzStates;
  Numbered<ServedProfile> profiles;
  std::map<std::string, std::string> names; // the names that clients gave to configurations, by token

  Entity EntityOf(const std::string& token, uint32_t useCount) const;
  std::vector<std::string> Scopes() const;
};

// An operation throws a fault before it has changed anything.
struct Fault {
  enum class Side { Sender, Receiver } side;
  const char *subcode, *detail; // names in the namespace "ter"; the second may be null
  const char* reason;
};
Fault InvalidValue(const char* detail, const char* reason);
Fault Impossible(const char* detail, const char* reason);

using Notice = std::function<void(RequestHandler&)>;

struct Call {
  Model& model;
  const net::Endpoint& local; // where the request has arrived
  const Element request;
  const Writer response;
  std::vector<Notice> notices = {}; // run after the model is unlocked, before the response is sent

  std::string AddressOf(const char* path) const { return "http://" + local.Text() + path; }
};

struct Operation {
  std::function<void(Call&)> run;
  bool needsLogin = true;
};
using Operations = std::map<std::string, Operation, std::less<>>;

// The tables are never destroyed: a server may still run while the host exits.
const Operations& DeviceOperations();
const Operations& CustomOperations();
const Operations& MediaOperations();
const Operations& PtzOperations();

// A token is the kind's prefix and the number. It is never the number alone: "0" counts as missing in JavaScript.
struct TokenKind {
  const char* prefix;
  const char* missing;        // the detail of the fault for an unknown token
  bool acceptsNumber = false; // without the prefix, too

  std::string operator()(uint32_t number) const { return prefix + std::to_string(number); }
  bool Means(const std::string& token, uint32_t number) const {
    return token == (*this)(number) || (acceptsNumber && token == std::to_string(number));
  }
  template <class Item>
  uint32_t Find(const Numbered<Item>& items, const std::string& token) const {
    for (const auto& item : items)
      if (Means(token, item.first)) return item.first;
    throw InvalidValue(missing, "There is nothing with that token");
  }
};
inline constexpr TokenKind ProfileToken{"Profile_", "NoProfile"};

std::string ReadName(Element element); // faults if it is longer than the schema allows

// One service writes these into the responses of another.
void WriteMediaCapabilities(Writer parent, const Model& model);
void WritePtzCapabilities(Writer parent, const Model& model);
void WritePtzConfiguration(Writer element, Model& model, uint32_t node);

} // namespace orva::onvif
