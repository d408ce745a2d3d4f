// Scans for ONVIF cameras, and keeps what the last scan has found.
#pragma once

#include "companions/onvif/discovery.h"
#include "control/running_part.h"
#include "core/api/export.h"
#include "include/orva/onvif.h"

namespace orva {

class CAVCommunicationEmulator : public HandleObject, public std::enable_shared_from_this<CAVCommunicationEmulator> {
 public:
  struct Callbacks : HostCaller<void*> {
    using HostCaller::HostCaller;
    HostCallback<ORVA_ONVIF_SCAN_DONE_CALLBACK> scanDone;
  };

  Status Start();
  void Stop();
  void Destroy();
  Status GetDevice(int32_t index, const char*& serviceUrl, uint32_t& port, const char*& name) const;

  Callbacks callbacks{Handle()};

 private:
  void OnScanDone(uint64_t ofRun, std::vector<onvif::FoundDevice> found);

  mutable std::mutex lock;                                // guards the next two
  std::optional<std::vector<onvif::FoundDevice>> devices; // empty until a scan has finished
  uint64_t run = 0;                                       // tells a late result of an earlier start
  RunningPart<onvif::Scan> scan;
};

} // namespace orva
