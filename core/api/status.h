// A Status is the result of an operation that can fail in more than one way. Exports return it to the host. Success is
// 0, so `if (const Status failure = Open()) return failure;` passes a failure on. Yes-or-no results are bool.
#pragma once

#include "include/orva/common.h"

namespace orva {
namespace status {

enum [[nodiscard]] Status : uint32_t{Success = ORVA_STATUS_SUCCESS,
                                     Failed = ORVA_STATUS_FAILED,
                                     NoMemory = ORVA_STATUS_NO_MEMORY,
                                     End = ORVA_STATUS_END,
                                     NotUsable = ORVA_STATUS_NOT_USABLE,
                                     InvalidArgument = ORVA_STATUS_INVALID_ARGUMENT,
                                     NotSupported = ORVA_STATUS_NOT_SUPPORTED,
                                     TimedOut = ORVA_STATUS_TIMED_OUT,
                                     ClipRejected = ORVA_STATUS_CLIP_REJECTED,
                                     NoFormat = ORVA_STATUS_NO_FORMAT,
                                     BufferTooSmall = ORVA_STATUS_BUFFER_TOO_SMALL,
                                     WrongState = ORVA_STATUS_WRONG_STATE,
                                     NoWriter = ORVA_STATUS_NO_WRITER,
                                     Refused = ORVA_STATUS_REFUSED,
                                     AlreadyDone = ORVA_STATUS_ALREADY_DONE,
                                     AlreadyLocked = ORVA_STATUS_ALREADY_LOCKED,
                                     NoEncoder = ORVA_STATUS_NO_ENCODER};

} // namespace status

using status::Status;

// This is for a failure whose reason has been logged already. failure.h has the form that logs it.
constexpr Status SuccessIf(bool isDone, Status failure = status::Failed) { return isDone ? status::Success : failure; }

} // namespace orva
