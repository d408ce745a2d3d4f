/*
 * Gives the host a scanner behind an opaque handle. The host creates one, registers its callback,
 * starts the scan and, once called back, reads the devices by index. The callback should be set
 * before the start, or a quick scan may end without the host hearing of it.
 */
#include "control/onvif/scanner.h"
#include "include/orva/onvif.h"

using namespace orva;

using Scanner = CAVCommunicationEmulator;

uint32_t ORVA_CREATE_COMMUNICATION_ONVIF_EMULATOR(void** scanner, uint32_t reserved) {
  if (!AreSet(scanner)) return status::InvalidArgument;
  return Export([&] {
    *scanner = Handles<Scanner>().Add(std::make_shared<Scanner>());
    // `reserved` is only logged; the scanner does not get it.
    WriteLog("ORVA_CREATE_COMMUNICATION_ONVIF_EMULATOR( %08X, %d )", *scanner, reserved);
  });
}

uint32_t ORVA_DESTROY_COMMUNICATION_EMULATOR(void* scanner) {
  return LoggedExport(__func__, Withdraw<Scanner>(scanner), &Scanner::Destroy);
}

uint32_t ORVA_START_COMMUNICATION_EMULATOR(void* scanner) {
  return LoggedExport(__func__, Locate<Scanner>(scanner), &Scanner::Start);
}

uint32_t ORVA_STOP_COMMUNICATION_EMULATOR(void* scanner) {
  return LoggedExport(__func__, Locate<Scanner>(scanner), &Scanner::Stop);
}

uint32_t ORVA_REGISTER_COMMUNICATION_EMULATOR_SCAN_DONE_CALLBACK(void* scanner, ORVA_ONVIF_SCAN_DONE_CALLBACK callback,
                                                                 void* user) {
  return LoggedExport(__func__, Locate<Scanner>(scanner),
                      [&](Scanner& object) { object.callbacks.scanDone.Set(callback, user); });
}

// Valid indexes run from 0 to the callback's count less one; until a scan has finished, the call
// gives WrongState.
uint32_t ORVA_GET_COMMUNICATION_EMULATOR_SERVER_INFO(void* scanner, int32_t index, const char** serviceUrl,
                                                     uint32_t* port, const char** name) {
  if (!AreSet(serviceUrl, port, name)) return status::InvalidArgument;
  return LoggedExport(__func__, Locate<Scanner>(scanner),
                      [&](const Scanner& object) { return object.GetDevice(index, *serviceUrl, *port, *name); });
}
