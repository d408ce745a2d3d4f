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

// A null handle is refused silently: hosts pass it routinely while they clean up.
Status Address::Refuse() const noexcept try {
  if (hasOwner)
    WriteLog("%08X has no part number %d", handle, number.value_or(0));
  else if (handle)
    WriteLog("%08X is destroyed, or not the kind of handle that the call takes", handle);
  return failure;
} catch (const std::bad_alloc&) {
  return failure;
}

} // namespace orva
