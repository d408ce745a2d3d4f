// The three medical objects share the address of the other side, and the way they are created and destroyed.
#pragma once

#include "companions/medical/medical.h"
#include "companions/net/encoding.h"
#include "core/api/export.h"
#include "core/api/host_callback.h"
#include "core/runtime/services.h"

namespace orva {

struct PartnerAddress {
  const char* host;
  uint32_t port;
  const char *theirName, *ourName;

  bool IsValid() const;
};

// Any thread may use a partner.
class MedicalPartner : public HandleObject {
 public:
  explicit MedicalPartner(const PartnerAddress& address);

  void Destroy(); // operations that are running end soon, and call back no more
  void Abandon(); // The process exits, so this asks them to end without waiting.
  const char* OurName(const char* wanted) const { return wanted ? wanted : peer.ourName.c_str(); }

 protected:
  ~MedicalPartner() = default;
  medical::Peer PeerFor(const char* ourName = nullptr) const;

  HostCaller<void*> host{Handle()};

 private:
  const LibraryServices services;
  std::atomic<bool> isDestroyed = false;
  const medical::Peer peer;
};

template <class T, class... Arguments>
Status CreatePartner(const PartnerAddress& address, void** handle, Arguments... arguments) {
  if (!AreSet(handle) || !address.IsValid()) return status::InvalidArgument;
  return Export([&] { *handle = Handles<T>().Add(std::make_shared<T>(address, arguments...)); });
}

Status StatusOfTransfer(medical::Result result); // for the archive and the worklist
Status PlainStatus(medical::Result result);      // for files and HL7

// People paste texts, and scan the codes on wristbands. So there may be blanks or a line's end around them.
inline std::string TrimmedText(const char* text) { return std::string(net::Trim(text ? text : "")); }

} // namespace orva
