// Speaks HL7 2.4 to 2.8 over MLLP. Each call opens a connection, sends one message and is done only when the receiver
// has accepted that very message. In names, identifiers and codes '^' separates components; all other delimiters, and
// control characters, are escaped.
#pragma once

#include "companions/medical/medical.h"

#include <vector>

namespace orva::medical::hl7 {

struct Receiver {
  Peer peer;
  std::string version; // "2.4"
};

struct Patient {
  std::string id, name, birthDate, sex, address, phone; // PID-3, -5, -7, -8, -11, -13
  std::string patientClass, location, visitNumber;      // PV1-2, -3, -19
};

struct Order {
  std::string attendingDoctor;                     // PV1-7
  std::string control, placerNumber, fillerNumber; // ORC-1, -2, -3
  std::string service, observationTime;            // OBR-4, -7
};

inline constexpr size_t MaxContentBytes = 64 << 20; // limits a file or a report

Result SendAdmissionEvent(const Receiver& receiver, const Patient& patient, uint32_t event);
Result SendOrder(const Receiver& receiver, const Patient& patient, const Order& order);
Result SendFile(const Receiver& receiver, const Patient& patient, const std::string& path); // JPEG, PDF or BMP
Result SendReport(const Receiver& receiver, const Patient& patient, const std::vector<std::string>& lines);

// `reply` becomes the whole reply, or empty when no patient has this ID.
Result QueryPatient(const Receiver& receiver, const std::string& patientId, std::string* reply);

} // namespace orva::medical::hl7
