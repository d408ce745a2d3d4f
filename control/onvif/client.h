// The client object is one ONVIF camera as the host sees it: the records that a start has read, and the way to the
// camera itself.
#pragma once

#include "control/onvif/arguments.h"
#include "control/running_part.h"
#include "include/orva/onvif.h"

namespace orva {

class CAVCommunicationClient final : public CAVCommunicationBase,
                                     public std::enable_shared_from_this<CAVCommunicationClient> {
 public:
  static constexpr Setting Mode{0, 2, 1}; // ONVIF has no rate-control mode, so every camera gets this one

  struct Profile : COM_PROFILE_INFO {
    onvif::RemoteProfile remote;
    uint32_t audioChannels = 0; // those of the profile's source
  };

  struct Records {
    template <class Record>
    using List = onvif::Reported<Record>;

    List<COM_VID_SRC_INFO> videoSources{std::in_place};
    List<COM_AUD_SRC_INFO> audioSources{std::in_place};
    List<COM_VID_ENC_INFO> videoEncoders{std::in_place};
    List<COM_AUD_ENC_INFO> audioEncoders{std::in_place};
    List<Profile> profiles{std::in_place};
  };

  struct Callbacks : HostCaller<void*> {
    using HostCaller::HostCaller;
    HostCallback<ORVA_ONVIF_CONNECTED_CALLBACK> connected;
  };

  explicit CAVCommunicationClient(std::shared_ptr<onvif::Client> camera) : camera(std::move(camera)) {}

  void Start();
  void Stop();
  void Destroy();

  // Calls `use` with one item of a list that the camera may not have reported.
  template <class Item, class Use>
  static Status WithItem(const onvif::Reported<Item>& items, int32_t index, Use use) {
    if (!items) return Fail(status::WrongState, "the camera has not reported that list");
    if (!IsBelow("index", index, items->size())) return status::InvalidArgument;
    return StatusOfCall(use, (*items)[size_t(index)]);
  }

  // Does the same for the records as they are now. No lock is held, so `use` may ask the camera.
  template <class Record, class Use>
  Status With(Records::List<Record> Records::*list, int32_t index, Use use) const {
    const std::shared_ptr<const Records> current = Current();
    return WithItem(*current.*list, index, use);
  }

  const std::shared_ptr<onvif::Client> camera;
  Callbacks callbacks{Handle()};

 private:
  std::shared_ptr<const Records> Current() const;
  void OnInventory(uint64_t ofRun, const onvif::Inventory& inventory);

  mutable std::mutex lock; // guards the next two
  std::shared_ptr<const Records> records = std::make_shared<Records>();
  uint64_t run = 0; // tells a late result of an earlier start
  RunningPart<onvif::InventoryQuery> query;
};

// Every export that asks the camera about a profile goes this way. `ask` gets the camera and the profile.
template <class Ask>
Status AskCamera(const Locator<CAVCommunicationClient>& client, int32_t profile, Ask ask) {
  return Export(client, [&](const CAVCommunicationClient& object) {
    return object.With(&CAVCommunicationClient::Records::profiles, profile,
                       [&](const CAVCommunicationClient::Profile& record) { return ask(*object.camera, record); });
  });
}

inline Status StatusOf(onvif::Result result) {
  if (result == onvif::Result::NoSuchNumber)
    return Fail(status::InvalidArgument, "the camera has no preset or tour of that number");
  return SuccessIf(result == onvif::Result::Success, "the camera has refused the request, or not answered");
}

} // namespace orva
