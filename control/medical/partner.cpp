#include "control/medical/partner.h"

#include <algorithm>
#include <cstring>

namespace orva {

bool PartnerAddress::IsValid() const {
  constexpr size_t LongestText = 2047;
  const auto isValid = [](const char* text) { return text && strnlen(text, LongestText + 1) <= LongestText; };
  if (isValid(host) && isValid(theirName) && isValid(ourName)) return true;
  WriteLog("Medical: the host or a name is null or too long");
  return false;
}

MedicalPartner::MedicalPartner(const PartnerAddress& address)
    : peer{address.host, address.port, address.theirName, address.ourName, [this] { return isDestroyed.load(); }} {}

void MedicalPartner::Destroy() {
  isDestroyed = true;
  host.calls.Close();
  host.WaitForCallbacks();
}

medical::Peer MedicalPartner::PeerFor(const char* ourName) const {
  medical::Peer result = peer;
  result.ourName = OurName(ourName);
  return result;
}

Status StatusOfTransfer(medical::Result result) {
  using enum medical::Result;
  switch (result) {
    case NothingFound:
      return status::NotUsable;
    case Unreadable:
      return status::InvalidArgument;
    case Unreachable:
      return status::WrongState;
    case Unwritable:
      return status::NoWriter;
    case Refused:
      return status::Refused;
    default:
      return PlainStatus(result);
  }
}

Status PlainStatus(medical::Result result) {
  using enum medical::Result;
  switch (result) {
    case Done:
      return status::Success;
    case InvalidArgument:
      return status::InvalidArgument;
    case NotSupported:
      return status::NotSupported;
    default:
      return status::Failed;
  }
}

} // namespace orva
