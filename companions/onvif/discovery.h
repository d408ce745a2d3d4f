// Finds ONVIF devices on the local networks with WS-Discovery.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace orva::onvif {

struct FoundDevice {
  std::string id;
  std::string serviceUrl;
  uint16_t port = 0;
  std::string name;
};

// The handler gets each device once. It is called on the scan's thread, three seconds after the start.
using ScanHandler = std::function<void(std::vector<FoundDevice>)>;

// Releasing a scan ends it and waits for a running handler, so the handler must not release it.
class Scan;

// Returns null, with a log line, if no adapter takes the probes.
std::shared_ptr<Scan> EKONVIF_START_EMULATOR(ScanHandler onDone);

} // namespace orva::onvif
