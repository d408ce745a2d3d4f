/*
 * Runs a scan for cameras and keeps its result under a lock. Start and Stop both raise `run`, and
 * a scan carries the number of its start, so OnScanDone drops a result that a later call has
 * overtaken. The host's callback runs with the lock released, so it can call GetDevice.
 */
#include "control/onvif/scanner.h"

#include "control/onvif/arguments.h"

namespace orva {

using Scanner = CAVCommunicationEmulator;

Status Scanner::Start() {
  Stop();
  const std::lock_guard guard(lock);
  const auto onDone = [this, ofRun = ++run](auto found) { OnScanDone(ofRun, std::move(found)); };
  scan.Replace(onvif::EKONVIF_START_EMULATOR(onDone), shared_from_this());
  return SuccessIf(scan.Get() != nullptr, "the scan could not be started");
}

void Scanner::Stop() {
  std::unique_lock guard(lock);
  ++run;
  devices.reset();
  scan.Replace(nullptr, shared_from_this());
  // Unlocked before the wait, because a result on its way through OnScanDone needs this lock to
  // finish.
  guard.unlock();
  scan.WaitForRelease(callbacks);
}

void Scanner::Destroy() {
  callbacks.Destroy([self = shared_from_this()] { self->Stop(); });
}

Status Scanner::GetDevice(int32_t index, const char*& serviceUrl, uint32_t& port, const char*& name) const {
  const std::lock_guard guard(lock);
  if (!devices) return Fail(status::WrongState, "no scan has finished");
  if (!IsBelow("index", index, devices->size())) return status::InvalidArgument;
  const onvif::FoundDevice& device = (*devices)[size_t(index)];
  serviceUrl = device.serviceUrl.c_str();
  port = device.port;
  name = device.name.c_str();
  return status::Success;
}

void Scanner::OnScanDone(uint64_t ofRun, std::vector<onvif::FoundDevice> found) {
  const auto count = int32_t(found.size());
  std::unique_lock guard(lock);
  if (ofRun != run) return;
  devices = std::move(found);
  guard.unlock();
  WriteLog("on_emulator_scan_done( %d )", count);
  callbacks.Call(callbacks.scanDone, count);
}

} // namespace orva
