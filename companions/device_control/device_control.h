// Switches USB devices on and off through the kernel's device authorisation, which takes the right to write in sysfs.
#pragma once

#include <cstdint>
#include <string>

namespace orva {

inline std::string usbDeviceDirectory = "/sys/bus/usb/devices"; // tests point it elsewhere

// These four switch every device with this product name, or with these two numbers. They fail when there is none.
bool TYUVC_ENABLE_DEVICE(const char* name);
bool TYUVC_DISABLE_DEVICE(const char* name);
bool TYUVC_ENABLE_UVC_DEVICE(uint32_t vendor, uint32_t product);
bool TYUVC_DISABLE_UVC_DEVICE(uint32_t vendor, uint32_t product);

// This always fails: going back to a device's spare firmware takes a protocol of its maker.
bool TYUVC_RECOVER_GOOD_FIRMWARE(uint32_t vendor, uint32_t product, uint32_t first, uint32_t second);

} // namespace orva
