/* HL7 version 2 messages to a hospital's information system, over MLLP.
 *
 * A function that sends opens a connection, and returns 0 only when the receiver has acknowledged that very message
 * with AA or CA. ORVA_STATUS_FAILED: no connection, no reply within 30 s (or the milliseconds in the environment
 * variable ORVA_MEDICAL_TIMEOUT_MS), or another reply. Texts are UTF-8 and may be null. In names, addresses,
 * identifiers and codes
 * '^' separates components (Doe^Jane); every other delimiter and control character is escaped for the host.
 */
#ifndef ORVA_HL7_H
#define ORVA_HL7_H

#include "common.h"

#ifdef __cplusplus
extern "C" {
#endif

enum { ORVA_HL7_V2_4 = 0, ORVA_HL7_V2_5 = 1, ORVA_HL7_V2_6 = 2, ORVA_HL7_V2_7 = 3, ORVA_HL7_V2_8 = 4 };

enum {
  ORVA_HL7_ADMIT = 1, /* ADT^A01, and so on */
  ORVA_HL7_TRANSFER = 2,
  ORVA_HL7_DISCHARGE = 3,
  ORVA_HL7_REGISTER = 4,
  ORVA_HL7_PRE_ADMIT = 5,
  ORVA_HL7_UPDATE = 8,
  ORVA_HL7_CANCEL_ADMIT = 11,
  ORVA_HL7_CANCEL_DISCHARGE = 13
};

#define ORVA_HL7_QUERY_FAILED 0x80000000u

/* Connects to nothing yet. `receiver` and `sender` (us) are "application^facility"; texts have up to 2,047 bytes. An
 * unknown version is 2.4. */
ORVA_API uint32_t ORVA_CREATE_HL7_CONNECTION(const char* host, uint32_t port, const char* receiver, const char* sender,
                                             void** connection, uint32_t version);
/* Discards an open report, and makes calls that wait on other threads fail. */
ORVA_API uint32_t ORVA_DESTROY_HL7_CONNECTION(void* connection);
/* These two only check the handle. */
ORVA_API uint32_t ORVA_START_HL7_CONNECTION(void* connection);
ORVA_API uint32_t ORVA_STOP_HL7_CONNECTION(void* connection);

/* The patient of the messages that follow: PID-3, -5, -7 (YYYYMMDD), -8, -11 and -13; PV1-2 (U if empty), -3 and -19.
 */
ORVA_API uint32_t ORVA_SET_HL7_PATIENT_CONDITION(void* connection, const char* id, const char* name,
                                                 const char* birthDate, const char* sex, const char* address,
                                                 const char* phone, const char* patientClass, const char* location,
                                                 const char* visitNumber);

/* Sends ADT. `event` is ORVA_HL7_ADMIT or another of that list; else ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_SET_HL7_PATIENT_ADT_MANAGEMENT_SERVICE(void* connection, uint32_t event);

/* Asks with QBP^Q22. `reply` becomes the whole reply in UTF-8, with '\r' between segments, valid until this thread's
 * next query; `size` its bytes. Either may be null. Without a match the status is 0 and neither is written, so set
 * `size` to 0 before. A query that fails returns ORVA_HL7_QUERY_FAILED. */
ORVA_API uint32_t ORVA_GET_HL7_PATIENT_INFO(void* connection, const char* patientId, const char** reply,
                                            uint32_t* size);

/* Sends OMG^O19 with PV1-7; ORC-1 (NW if empty), -2 and -3; OBR-4 and -7 (YYYYMMDDHHMMSS). */
ORVA_API uint32_t ORVA_SEND_HL7_CLINICAL_ORDER(void* connection, const char* attendingDoctor, const char* orderControl,
                                               const char* placerNumber, const char* fillerNumber, const char* service,
                                               const char* observationTime);

/* Sends ORU^R01 with the file, of up to 64 MiB, in Base64. ORVA_STATUS_NOT_SUPPORTED unless the path ends in .jpg,
 * .jpeg, .pdf or .bmp, in any case. */
ORVA_API uint32_t ORVA_UPLOAD_HL7_PATIENT_FILE(void* connection, const char* path);

/* A report is collected, and sent by the stop as one ORU^R01. The start takes the patient that is set then, and
 * discards an open report. Each text, of `length` bytes, becomes one OBX of type TX; all together may have 64 MiB. A
 * stop that fails leaves the report open, for another try. Without an open report: ORVA_STATUS_NOT_USABLE. */
ORVA_API uint32_t ORVA_START_HL7_UPLOAD_PATIENT_REPORT_OPERATION(void* connection);
ORVA_API uint32_t ORVA_SEND_HL7_UPLOAD_PATIENT_REPORT_DATA(void* connection, const char* text, uint32_t length);
ORVA_API uint32_t ORVA_STOP_HL7_UPLOAD_PATIENT_REPORT_OPERATION(void* connection);

#ifdef __cplusplus
}
#endif

#endif
