#include "control/medical/partner.h"

#include <algorithm>
#include <cstring>

namespace orva {

bool PartnerAddress::IsValid() const {
  constexpr size_t LongestText = 2047;
  const auto isValid = [](const char* text) { return strnlen(text, LongestText + 1) <= LongestText; };
  if (!AreSet(host, theirName, ourName)) return false;
  return (isValid(host) && isValid(theirName) && isValid(ourName)) ||
         Reject("the host or a name is longer than %d bytes", LongestText);
}

MedicalPartner::MedicalPartner(const PartnerAddress& address)
    : peer{TrimmedText(address.host), address.port, TrimmedText(address.theirName), TrimmedText(address.ourName),
           [this] { return isDestroyed.load(); }} {}

void MedicalPartner::Destroy() {
  isDestroyed = true;
  host.calls.Close();
  host.WaitForCallbacks();
}

void MedicalPartner::Abandon() { isDestroyed = true; }

medical::Peer MedicalPartner::PeerFor(const char* ourName) const {
  medical::Peer result = peer;
  result.ourName = TrimmedText(OurName(ourName));
  return result;
}

// The companion has logged the file or the partner, and the details.
Status StatusOfTransfer(medical::Result result) {
  using enum medical::Result;
  switch (result) {
    case NothingFound:
      return Fail(status::NotUsable, "there is nothing to transfer");
    case Unreadable:
      return Fail(status::InvalidArgument, "a file or directory can't be read");
    case Unreachable:
      return Fail(status::WrongState, "the partner can't be reached");
    case Unwritable:
      return Fail(status::NoWriter, "a file or directory can't be written");
    case Refused:
      return Fail(status::Refused, "the partner has refused");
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
      return Fail(status::InvalidArgument, "a file or a value is not valid");
    case NotSupported:
      return Fail(status::NotSupported, "the file's format is not supported");
    default:
      return Fail(status::Failed, "the DICOM or HL7 operation has failed");
  }
}

} // namespace orva
