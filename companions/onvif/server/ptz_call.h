// The two halves of the PTZ service share these.
#pragma once

#include "companions/onvif/server/model.h"

namespace orva::onvif {

// A PTZ call is a request about the PTZ node of the profile that it names.
struct PtzCall {
  explicit PtzCall(Call& call); // throws a fault without such a profile or node

  PtzVector Speed() const; // that of the request, else the default, within the limits
  void Notify(Notice notice) const { call.notices.push_back(std::move(notice)); }
  void StopMoving() const;
  void Move(Notice notice) const; // for every move but a continuous one

  Call& call;
  const Element request;
  const Writer response;
  const uint32_t node;
  const PtzLimits& limits;
  PtzState& state;
};

inline Operation ForNode(void (*run)(const PtzCall&)) {
  return {[run](Call& call) { run(PtzCall(call)); }};
}

Operations PresetOperations(); // home, presets and tours

} // namespace orva::onvif
