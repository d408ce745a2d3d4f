// This object is a host's view of one HL7 receiver: the version, the current patient and the report that is being
// collected. Any thread may use it.
#pragma once

#include "companions/medical/hl7.h"
#include "control/medical/partner.h"

namespace orva {

class CAVHL7Communication final : public MedicalPartner {
 public:
  CAVHL7Communication(const PartnerAddress& address, uint32_t versionCode);

  void SetPatient(medical::hl7::Patient newPatient);
  Status SendAdmissionEvent(uint32_t event) const;
  Status SendOrder(const medical::hl7::Order& order) const;
  Status SendFile(const char* path) const;
  bool QueryPatient(const char* patientId, std::string* reply) const;

  void OpenReport();
  Status AddToReport(std::string_view line);
  Status SendReport();

 private:
  struct Report {
    medical::hl7::Patient patient;
    std::vector<std::string> lines = {};
    size_t bytes = 0;
  };
  medical::hl7::Patient Patient() const;

  const medical::hl7::Receiver receiver;
  mutable std::mutex lock; // guards the rest; never held while a message is sent
  medical::hl7::Patient patient;
  std::optional<Report> report;
};

} // namespace orva
