// These exports concern the machine's devices and need no device object. Two more are helpers for hosts.
#include "companions/device_control/device_control.h"
#include "companions/quad_mapping/quad_mapping.h"
#include "core/api/export.h"
#include "engine/api/display.h"
#include "include/orva/utilities.h"

#include <algorithm>
#include <memory>

using namespace orva;

namespace {

// Letter is char or char16_t, so both enumerations share the log line and the status.
template <class Letter>
Status ReportRenderer(const char* exportName, const Letter* name) {
  if (name)
    WriteLog("%s( \"%s\" )", exportName, name);
  else
    WriteLog("%s( NIL )", exportName);
  // A null name marks the end of the list, which tells the host to stop counting up.
  return name ? status::Success : status::End;
}

// The call is logged whether it worked or not. Without a name the two numbers appear as at least
// four hexadecimal digits, so 26 is written as 001A.
Status ReportDevice(const char* exportName, bool isDone, uint32_t vendor, uint32_t product, const char* name) {
  if (name)
    WriteLog("%s( %s )", exportName, name);
  else
    WriteLog("%s( %04X, %04X )", exportName, vendor, product);
  return SuccessIf(isDone, "there is no such device, or the system does not let it be switched");
}

} // namespace

uint32_t ORVA_SOUNDRENDERER_ENUMERATION(const char** name, uint32_t index) {
  return Export([&] {
    if (!AreSet(name)) return status::InvalidArgument;
    // The pointer is cleared on failure, because ReportRenderer takes null as the end and would
    // otherwise report whatever the host had left there.
    if (!LUMSDK_SOUNDRENDERER_ENUMERATION(nullptr, name, index)) *name = nullptr;
    return ReportRenderer("ORVA_SOUNDRENDERER_ENUMERATION", *name);
  });
}

uint32_t ORVA_SOUNDRENDERER_ENUMERATION_W(const char16_t** name, uint32_t index) {
  return Export([&] {
    if (!AreSet(name)) return status::InvalidArgument;
    // The engine function has one place for each kind of string. The wide name goes first, and the
    // unused one is null.
    if (!LUMSDK_SOUNDRENDERER_ENUMERATION(name, nullptr, index)) *name = nullptr;
    return ReportRenderer("ORVA_SOUNDRENDERER_ENUMERATION_W", *name);
  });
}

uint32_t ORVA_SYSTEM_ENABLE_HARDWARE_DEVICE(uint32_t vendor, uint32_t product, const char* name) {
  return Export([&] {
    // A name takes precedence, and the vendor and product are then ignored in the call as well as
    // in the log.
    const bool isDone = name ? TYUVC_ENABLE_DEVICE(name) : TYUVC_ENABLE_UVC_DEVICE(vendor, product);
    return ReportDevice("ORVA_SYSTEM_ENABLE_HARDWARE_DEVICE", isDone, vendor, product, name);
  });
}

uint32_t ORVA_SYSTEM_DISABLE_HARDWARE_DEVICE(uint32_t vendor, uint32_t product, const char* name) {
  return Export([&] {
    // The device is chosen in the same way as for enabling, so the same arguments address the same
    // device in both exports.
    const bool isDone = name ? TYUVC_DISABLE_DEVICE(name) : TYUVC_DISABLE_UVC_DEVICE(vendor, product);
    return ReportDevice("ORVA_SYSTEM_DISABLE_HARDWARE_DEVICE", isDone, vendor, product, name);
  });
}

uint32_t ORVA_SYSTEM_RECOVER_HARDWARE_DEVICE(uint32_t vendor, uint32_t product, uint32_t reserved1,
                                             uint32_t reserved2) {
  return Export([&] {
    // Recovery knows a device only by its numbers, so null goes to ReportDevice as the name and
    // the numbers are logged.
    const bool isDone = TYUVC_RECOVER_GOOD_FIRMWARE(vendor, product, reserved1, reserved2);
    return ReportDevice("ORVA_SYSTEM_RECOVER_HARDWARE_DEVICE", isDone, vendor, product, nullptr);
  });
}

// The point is mapped by the transformation that takes quadA to quadB. On failure, mapped is not
// written.
uint32_t ORVA_MATRIX_QUAD_MAPPING(const double quadA[8], const double quadB[8], const double point[2],
                                  double mapped[2]) {
  if (!AreSet(quadA, quadB, point, mapped)) return status::InvalidArgument;
  // The release function is the deleter, so the mapping is freed on every way out. It isn't called
  // for null.
  const std::unique_ptr<QuadMapping, void (*)(QuadMapping*)> mapping(qvmf_quadmapping_new(), qvmf_quadmapping_release);
  if (!mapping) return Fail(status::NoMemory, "out of memory");
  // The mapping works in float, so the host's doubles lose precision on the way in. For example,
  // 16777217 becomes 16777216.
  float a[8], b[8], from[2], to[2];
  std::copy_n(quadA, 8, a);
  std::copy_n(quadB, 8, b);
  std::copy_n(point, 2, from);
  // The mapping must be initialized with both quadrilaterals before a point goes through it. The
  // || keeps that order and skips the point if the first step fails.
  if (!qvmf_quadmapping_init(mapping.get(), a, b) || !qvmf_quadmapping_A2B(mapping.get(), from, to))
    return Fail(status::Failed, "a quadrilateral is degenerate, or the point has no image");
  std::copy_n(to, 2, mapped);
  return status::Success;
}

// The handle passes through a signed type, so on a 32-bit system an address from 0x80000000
// upwards becomes a negative number.
int64_t ORVA_HELPER_OBJPTR(void* handle) { return reinterpret_cast<intptr_t>(handle); }
