// A client asks and controls one ONVIF device. Requests go to the host that it was given and to no other, block for a
// bounded time, may come from any thread, and log why they fail.
#pragma once

#include "companions/onvif/description.h"

#include <functional>
#include <memory>
#include <optional>

namespace orva::onvif {

template <class Item>
using Reported = std::optional<std::vector<Item>>; // nothing: the device did not tell

template <class Source>
struct RemoteSource {
  std::string token;
  Source source;
};

template <class Settings, class Options>
struct RemoteEncoder {
  std::string token;
  Settings settings;
  Reported<Options> options;
};

struct RemoteProfile {
  std::string token;
  std::string videoSource, audioSource, videoEncoder, audioEncoder, ptzConfiguration; // tokens; empty: it has none
  std::optional<std::string> streamUri;
};

// The inventory of a device that can't be reached, or refuses the login, has nothing reported.
struct Inventory {
  Identity identity;
  Reported<RemoteSource<VideoSource>> videoSources;
  Reported<RemoteSource<AudioSource>> audioSources;
  Reported<RemoteEncoder<VideoSettings, VideoOptions>> videoEncoders;
  Reported<RemoteEncoder<AudioSettings, AudioOptions>> audioEncoders;
  Reported<RemoteProfile> profiles;
};

struct PtzDescription {
  uint32_t presetCount = 0, tourCount = 0;
  bool hasAbsoluteMoves = false;
  PtzLimits limits;
};

enum class [[nodiscard]] Result{Success, Failed, NoSuchNumber};

class Client;
// Reads the inventory on a thread of its own. Releasing the query cancels that, and waits for a running handler, so the
// handler must not release it.
class InventoryQuery;

// `address` is a host, a host and port, or the URL of the device service. Returns null if it is none of them.
std::shared_ptr<Client> EKONVIF_CREATE_CLIENT(const std::string& address, Account account);
std::shared_ptr<InventoryQuery> EKONVIF_START_CLINET(std::shared_ptr<Client> client,
                                                     std::function<void(Inventory)> onDone);
void EKONVIF_STOP_CLINET(Client& client); // cancels the requests in progress, and forgets presets and tours

// Encoders and profiles are named by their tokens.
std::optional<VideoSettings> EKONVIF_GET_VIDEO_ENCODE(Client& client, const std::string& encoder);
std::optional<AudioSettings> EKONVIF_GET_AUDIO_ENCODE(Client& client, const std::string& encoder);
Result EKONVIF_SET_VIDEO_ENCODE(Client& client, const std::string& encoder, const VideoSettings& settings);
Result EKONVIF_SET_AUDIO_ENCODE(Client& client, const std::string& encoder, const AudioSettings& settings);
std::optional<std::string> EKONVIF_GET_CUSTOM_PROPERTY(Client& client, const std::string& name);
Result EKONVIF_SET_CUSTOM_PROPERTY(Client& client, const std::string& name, const std::string& value);

// A preset's or tour's number is its place in the profile's list. The lists are read by this query, or else at first
// use; setting the number after the last adds to them.
std::optional<PtzDescription> EKONVIF_PTZ_GET_CONFIGURE(Client& client, const RemoteProfile& profile);
Result EKONVIF_PTZ_GET_PRESET(Client& client, const std::string& profile, uint32_t number, std::string& name);
Result EKONVIF_PTZ_SET_PRESET(Client& client, const std::string& profile, uint32_t number, const std::string& name);
Result EKONVIF_PTZ_GOTO_PRESET(Client& client, const std::string& profile, uint32_t number, PtzVector speed);
Result EKONVIF_PTZ_GET_PRESET_TOUR(Client& client, const std::string& profile, uint32_t number, Tour& tour);
Result EKONVIF_PTZ_SET_PRESET_TOUR(Client& client, const std::string& profile, uint32_t number, const Tour& tour);
// The operation is for the tour that was last read or set, or else for the first.
Result EKONVIF_PTZ_OPERATOR_PRESET_TOUR(Client& client, const std::string& profile, TourOperation operation);

Result EKONVIF_PTZ_SET_HOME_POSITION(Client& client, const std::string& profile);
Result EKONVIF_PTZ_GOTO_HOME_POSITION(Client& client, const std::string& profile, PtzVector speed);
Result EKONVIF_PTZ_CONTINUOUS_MOVE(Client& client, const std::string& profile, PtzVector velocity);
Result EKONVIF_PTZ_RELATIVE_MOVE(Client& client, const std::string& profile, PtzVector distance, PtzVector speed);
Result EKONVIF_PTZ_ABSOLUTE_MOVE(Client& client, const std::string& profile, PtzVector position, PtzVector speed);
Result EKONVIF_PTZ_STOP(Client& client, const std::string& profile);

} // namespace orva::onvif
