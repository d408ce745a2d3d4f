/** @file
 * HL7 version 2 messages to a hospital's information system, over MLLP.
 *
 * A function that sends opens a connection, without TLS, and waits on the calling thread. It returns 0 only when
 * the receiver has acknowledged that very message with AA or CA. It is not acknowledged when there is no
 * connection, no reply within 30 s (or the milliseconds in the environment variable `ORVA_MEDICAL_TIMEOUT_MS`), or
 * another reply. When the message was sent, but got no reply, a call that repeats it within an hour, on this connection
 * or another one to the same receiver, sends it with the same times and control ID, so that a receiver that had it
 * already doesn't store it twice. Another process, or yours after a restart, sends it as a new message.
 *
 * Texts are UTF-8, and those of a message may be null. White space around them doesn't count. In names, addresses,
 * identifiers and codes '^' separates components ("Doe^Jane"); every other delimiter and control character is escaped
 * for your program. */
#ifndef ORVA_HL7_H
#define ORVA_HL7_H

#include "common.h"

#ifdef __cplusplus
extern "C" {
#endif

/** The version that messages declare. */
enum {
  ORVA_HL7_V2_4 = 0, /**< 2.4 */
  ORVA_HL7_V2_5 = 1, /**< 2.5 */
  ORVA_HL7_V2_6 = 2, /**< 2.6 */
  ORVA_HL7_V2_7 = 3, /**< 2.7 */
  ORVA_HL7_V2_8 = 4  /**< 2.8 */
};

/** The events of patient administration. */
enum {
  ORVA_HL7_ADMIT = 1,            /**< ADT^A01 */
  ORVA_HL7_TRANSFER = 2,         /**< ADT^A02 */
  ORVA_HL7_DISCHARGE = 3,        /**< ADT^A03 */
  ORVA_HL7_REGISTER = 4,         /**< ADT^A04 */
  ORVA_HL7_PRE_ADMIT = 5,        /**< ADT^A05 */
  ORVA_HL7_UPDATE = 8,           /**< ADT^A08 */
  ORVA_HL7_CANCEL_ADMIT = 11,    /**< ADT^A11 */
  ORVA_HL7_CANCEL_DISCHARGE = 13 /**< ADT^A13 */
};

#define ORVA_HL7_QUERY_FAILED 0x80000000u /**< The status of a query that fails. */

/** @name The connection
 * @{ */

/** Creates your side of a receiver. It connects to nothing yet, and the functions that send check the port.
 * @param host,port The receiver's name or address, and its TCP port, 1..65535.
 * @param receiver,sender The other side and your program, each as "application^facility".
 * @param[out] connection The new handle, for ORVA_DESTROY_HL7_CONNECTION().
 * @param version #ORVA_HL7_V2_4 or another of that list; an unknown one is 2.4.
 * @return #ORVA_STATUS_INVALID_ARGUMENT also for a text that is null or has more than 2,047 bytes. */
ORVA_API uint32_t ORVA_CREATE_HL7_CONNECTION(const char* host, uint32_t port, const char* receiver, const char* sender,
                                             void** connection, uint32_t version);

/** Frees a connection. It discards an open report, and makes calls that wait on other threads fail.
 * @param connection From ORVA_CREATE_HL7_CONNECTION().
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_DESTROY_HL7_CONNECTION(void* connection);

/** Only checks the handle: each message has a TCP connection of its own.
 * @param connection From ORVA_CREATE_HL7_CONNECTION().
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_START_HL7_CONNECTION(void* connection);

/** Only checks the handle: each message has a TCP connection of its own.
 * @param connection From ORVA_CREATE_HL7_CONNECTION().
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_STOP_HL7_CONNECTION(void* connection);

/** @} */

/** @name Messages
 * @{ */

/** Sets the patient of the messages that follow. It sends nothing.
 * @param connection From ORVA_CREATE_HL7_CONNECTION().
 * @param id,name PID-3 and PID-5.
 * @param birthDate PID-7, as YYYYMMDD.
 * @param sex,address,phone PID-8, PID-11 and PID-13.
 * @param patientClass PV1-2; "U" if empty.
 * @param location,visitNumber PV1-3 and PV1-19.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_SET_HL7_PATIENT_CONDITION(void* connection, const char* id, const char* name,
                                                 const char* birthDate, const char* sex, const char* address,
                                                 const char* phone, const char* patientClass, const char* location,
                                                 const char* visitNumber);

/** Sends an ADT message about the patient.
 * @param connection From ORVA_CREATE_HL7_CONNECTION().
 * @param event #ORVA_HL7_ADMIT or another of that list.
 * @return #ORVA_STATUS_FAILED when it is not acknowledged; #ORVA_STATUS_INVALID_ARGUMENT also for another event. */
ORVA_API uint32_t ORVA_SET_HL7_PATIENT_ADT_MANAGEMENT_SERVICE(void* connection, uint32_t event);

/** Asks for a patient with QBP^Q22. Without a match the status is 0 and neither result is written, so set `*size` to
 * 0 before.
 * @param connection From ORVA_CREATE_HL7_CONNECTION().
 * @param patientId The identifier alone: here '^' separates nothing.
 * @param[out] reply The whole reply, converted to UTF-8 from the character set that its MSH-18 names, with carriage
 *   returns between segments; valid until this thread's next query. May be null.
 * @param[out] size Its bytes; may be null.
 * @return #ORVA_HL7_QUERY_FAILED when the query fails. */
ORVA_API uint32_t ORVA_GET_HL7_PATIENT_INFO(void* connection, const char* patientId, const char** reply,
                                            uint32_t* size);

/** Sends an order for the patient as OMG^O19.
 * @param connection From ORVA_CREATE_HL7_CONNECTION().
 * @param attendingDoctor PV1-7.
 * @param orderControl ORC-1; "NW" if empty.
 * @param placerNumber,fillerNumber ORC-2 and ORC-3.
 * @param service OBR-4.
 * @param observationTime OBR-7, as YYYYMMDDHHMMSS.
 * @return #ORVA_STATUS_FAILED when it is not acknowledged. */
ORVA_API uint32_t ORVA_SEND_HL7_CLINICAL_ORDER(void* connection, const char* attendingDoctor, const char* orderControl,
                                               const char* placerNumber, const char* fillerNumber, const char* service,
                                               const char* observationTime);

/** Sends a file about the patient as ORU^R01, in Base64. From 2.6 on its type is a MIME type.
 * @param connection From ORVA_CREATE_HL7_CONNECTION().
 * @param path Ends in ".jpg", ".jpeg", ".pdf" or ".bmp", in any case; up to 64 MiB.
 * @return #ORVA_STATUS_NOT_SUPPORTED for another extension; #ORVA_STATUS_FAILED when the file is missing, empty or
 *   too long, or is not acknowledged. */
ORVA_API uint32_t ORVA_UPLOAD_HL7_PATIENT_FILE(void* connection, const char* path);

/** @} */

/** @name Reports
 * A report is collected, and sent by the stop as one ORU^R01.
 * @{ */

/** Opens a report on the patient that is set now. It discards a report that is open.
 * @param connection From ORVA_CREATE_HL7_CONNECTION().
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_START_HL7_UPLOAD_PATIENT_REPORT_OPERATION(void* connection);

/** Adds a text to the open report, as one OBX of type TX. It sends nothing yet.
 * @param connection From ORVA_CREATE_HL7_CONNECTION().
 * @param text,length The text and its bytes; it needs no terminator. Pass each line of a report by itself: many
 *   receivers show the escape sequence of a line break as it is.
 * @return #ORVA_STATUS_NOT_USABLE without an open report; #ORVA_STATUS_INVALID_ARGUMENT also when the report would
 *   exceed 64 MiB, in which each text counts 32 bytes more than it has. */
ORVA_API uint32_t ORVA_SEND_HL7_UPLOAD_PATIENT_REPORT_DATA(void* connection, const char* text, uint32_t length);

/** Sends the open report and closes it.
 * @param connection From ORVA_CREATE_HL7_CONNECTION().
 * @return #ORVA_STATUS_NOT_USABLE without an open report; #ORVA_STATUS_FAILED when it is not acknowledged: it then
 *   stays open, for another try. */
ORVA_API uint32_t ORVA_STOP_HL7_UPLOAD_PATIENT_REPORT_OPERATION(void* connection);

/** @} */

#ifdef __cplusplus
}
#endif

#endif
