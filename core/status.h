// The status codes that exported functions return.
#pragma once

#include <cstdint>

namespace orva::status {
inline constexpr uint32_t Success = 0;
inline constexpr uint32_t Failed = 1;    // an engine, companion or system call failed
inline constexpr uint32_t NoMemory = 2;  // allocation or construction failed
inline constexpr uint32_t End = 3;       // end of an enumeration, or no handle from a companion
inline constexpr uint32_t NotUsable = 4; // not open, not started, a component is missing, wrong device type
inline constexpr uint32_t InvalidArgument = 5;
inline constexpr uint32_t NotSupported = 6;
inline constexpr uint32_t TimedOut = 7; // a record file was not finished in time
inline constexpr uint32_t ClipRejected = 8;
inline constexpr uint32_t NoFormat = 9;        // not running, or no video format yet
inline constexpr uint32_t BufferTooSmall = 10; // the needed size is written back
inline constexpr uint32_t WrongState = 11;
inline constexpr uint32_t NoWriter = 12; // a record file could not be created
inline constexpr uint32_t Refused = 13;
inline constexpr uint32_t AlreadyDone = 14;
inline constexpr uint32_t AlreadyLocked = 15; // the newest frame or block was handed out before
inline constexpr uint32_t NoEncoder = 16;     // an encoder could not be created
} // namespace orva::status
