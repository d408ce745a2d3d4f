#include "control/medical/hl7_communication.h"

#include <utility>

namespace orva {
namespace hl7 = medical::hl7;
namespace {

const char* VersionOf(uint32_t code) {
  constexpr const char* Versions[] = {"2.4", "2.5", "2.6", "2.7", "2.8"};
  return Versions[code < std::size(Versions) ? code : 0];
}

Status NoReport() { return Fail(status::NotUsable, "no HL7 report is open"); }

} // namespace

CAVHL7Communication::CAVHL7Communication(const PartnerAddress& address, uint32_t versionCode)
    : MedicalPartner(address), receiver{PeerFor(), VersionOf(versionCode)} {}

void CAVHL7Communication::SetPatient(hl7::Patient newPatient) {
  const std::lock_guard guard(lock);
  patient = std::move(newPatient);
}

hl7::Patient CAVHL7Communication::Patient() const {
  const std::lock_guard guard(lock);
  return patient;
}

Status CAVHL7Communication::SendAdmissionEvent(uint32_t event) const {
  return PlainStatus(hl7::SendAdmissionEvent(receiver, Patient(), event));
}

Status CAVHL7Communication::SendOrder(const hl7::Order& order) const {
  return PlainStatus(hl7::SendOrder(receiver, Patient(), order));
}

Status CAVHL7Communication::SendFile(const char* path) const {
  return PlainStatus(hl7::SendFile(receiver, Patient(), path));
}

bool CAVHL7Communication::QueryPatient(const char* patientId, std::string* reply) const {
  return hl7::QueryPatient(receiver, TrimmedText(patientId), reply) == medical::Result::Done;
}

void CAVHL7Communication::OpenReport() {
  const std::lock_guard guard(lock);
  report = Report{patient};
}

Status CAVHL7Communication::AddToReport(std::string_view line) {
  std::unique_lock guard(lock);
  const bool isOpen = report.has_value();
  const size_t bytes = sizeof(std::string) + line.size();
  if (isOpen && report->bytes + bytes <= hl7::MaxContentBytes) {
    report->lines.emplace_back(line);
    report->bytes += bytes;
    return status::Success;
  }
  guard.unlock(); // the log may call the host
  return isOpen ? Fail(status::InvalidArgument, "the HL7 report would be longer than %u bytes", hl7::MaxContentBytes)
                : NoReport();
}

Status CAVHL7Communication::SendReport() {
  std::unique_lock guard(lock);
  std::optional<Report> taken = std::exchange(report, std::nullopt);
  guard.unlock();
  if (!taken) return NoReport();
  const Status result = PlainStatus(hl7::SendReport(receiver, taken->patient, taken->lines));
  guard.lock();
  if (result != status::Success && !report) report = std::move(taken); // it is not lost with a receiver that is down
  return result;
}

} // namespace orva
