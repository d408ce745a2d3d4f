#include "core/api/locator.h"

#include <cinttypes>
#include <cstdio>

namespace orva {

std::string Address::Text() const {
  char text[64];
  const int shownNumber = int(number.value_or(0));
  if (!number)
    std::snprintf(text, sizeof text, "%08" PRIXPTR, uintptr_t(handle));
  else if (!handle)
    std::snprintf(text, sizeof text, "%d", shownNumber);
  else
    std::snprintf(text, sizeof text, "%08" PRIXPTR ", %0*d", uintptr_t(handle), numberDigits, shownNumber);
  return text;
}

Status Address::Refuse() const noexcept {
  if (reason) return Fail(failure, reason, number.value_or(0));
  if (!handle) return Fail(failure, "the handle is null");
  return Fail(failure, "%08X is destroyed, or not the kind of handle that the call takes", handle);
}

} // namespace orva
