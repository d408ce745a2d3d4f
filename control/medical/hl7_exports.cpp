#include "control/medical/hl7_communication.h"
#include "control/medical/result_memory.h"
#include "include/orva/hl7.h"

using namespace orva;

namespace {

using Connection = CAVHL7Communication;

template <class Record, class... Texts>
Record RecordOf(Texts... texts) {
  return {TrimmedText(texts)...};
}

// Each message has a connection of its own, so there is nothing to start or stop.
void DoNothing(const Connection&) {}

} // namespace

uint32_t ORVA_CREATE_HL7_CONNECTION(const char* host, uint32_t port, const char* receiver, const char* sender,
                                    void** connection, uint32_t version) {
  if (const Status failure = CreatePartner<Connection>({host, port, receiver, sender}, connection, version))
    return failure;
  return Logged(status::Success, "ORVA_CREATE_HL7_CONNECTION( %s, %d, %s, %s, %d, %08X )", host, port, receiver, sender,
                version, *connection);
}

uint32_t ORVA_DESTROY_HL7_CONNECTION(void* connection) {
  return LoggedExport(__func__, Withdraw<Connection>(connection), &Connection::Destroy);
}

uint32_t ORVA_START_HL7_CONNECTION(void* connection) {
  return LoggedExport(__func__, Locate<Connection>(connection), DoNothing);
}

uint32_t ORVA_STOP_HL7_CONNECTION(void* connection) {
  return LoggedExport(__func__, Locate<Connection>(connection), DoNothing);
}

uint32_t ORVA_SET_HL7_PATIENT_CONDITION(void* connection, const char* id, const char* name, const char* birthDate,
                                        const char* sex, const char* address, const char* phone,
                                        const char* patientClass, const char* location, const char* visitNumber) {
  return LoggedExport(__func__, Locate<Connection>(connection), [&](Connection& found) {
    found.SetPatient(
        RecordOf<medical::hl7::Patient>(id, name, birthDate, sex, address, phone, patientClass, location, visitNumber));
  });
}

uint32_t ORVA_SET_HL7_PATIENT_ADT_MANAGEMENT_SERVICE(void* connection, uint32_t event) {
  return LoggedExport(__func__, Locate<Connection>(connection),
                      [&](Connection& found) { return found.SendAdmissionEvent(event); });
}

uint32_t ORVA_GET_HL7_PATIENT_INFO(void* connection, const char* patientId, const char** reply, uint32_t* size) {
  const auto target = Locate<Connection>(connection);
  target.Log("ORVA_QUERY_HL7_PATIENT_INFO", "%s", patientId);
  bool isAnswered = false;
  const Status failure = Export(target, [&](Connection& found) {
    const auto results = ResultsOfThisThread();
    isAnswered = found.QueryPatient(patientId, &results->patientInfo);
    if (!isAnswered || results->patientInfo.empty()) return;
    Put(reply, results->patientInfo.c_str());
    Put(size, uint32_t(results->patientInfo.size()));
  });
  if (failure || isAnswered) return failure;
  return Fail(Status(ORVA_HL7_QUERY_FAILED),
              "the patient ID is not valid, or the HL7 partner has not answered the query");
}

uint32_t ORVA_SEND_HL7_CLINICAL_ORDER(void* connection, const char* attendingDoctor, const char* orderControl,
                                      const char* placerNumber, const char* fillerNumber, const char* service,
                                      const char* observationTime) {
  return LoggedExport(__func__, Locate<Connection>(connection), [&](Connection& found) {
    return found.SendOrder(RecordOf<medical::hl7::Order>(attendingDoctor, orderControl, placerNumber, fillerNumber,
                                                         service, observationTime));
  });
}

uint32_t ORVA_UPLOAD_HL7_PATIENT_FILE(void* connection, const char* path) {
  if (!AreSet(path)) return status::InvalidArgument;
  return LoggedExport(__func__, Locate<Connection>(connection),
                      [&](Connection& found) { return found.SendFile(path); });
}

uint32_t ORVA_START_HL7_UPLOAD_PATIENT_REPORT_OPERATION(void* connection) {
  return LoggedExport(__func__, Locate<Connection>(connection), &Connection::OpenReport);
}

uint32_t ORVA_SEND_HL7_UPLOAD_PATIENT_REPORT_DATA(void* connection, const char* text, uint32_t length) {
  if (length && !AreSet(text)) return status::InvalidArgument;
  return Export(Locate<Connection>(connection), [&](Connection& found) { return found.AddToReport({text, length}); });
}

uint32_t ORVA_STOP_HL7_UPLOAD_PATIENT_REPORT_OPERATION(void* connection) {
  return LoggedExport(__func__, Locate<Connection>(connection), &Connection::SendReport);
}
