/** @file
 * DICOM: an archive (PACS), a worklist server, and files.
 *
 * Every function does its work on the calling thread and returns when it is done; callbacks come on that thread,
 * during the call. While the process exits, calls that begin on its other threads fail. Functions that end in _100
 * take Latin-1 texts (ISO_IR 100) or Windows-1252, those that end in _192 UTF-16 (ISO_IR 192). Paths are UTF-8. Lengths
 * count the units of their text, without the zero that ends it. A file that these functions write gets its name only
 * when it is complete.
 *
 * @par Settings
 * The settings for new files, snapshots and recordings included, are read as each begins from DICOM.INI in the
 * directory of your program, as UTF-8. So a call waits for a moment when that file is just being written.
 * Conversions do the same: a JPEG or MP4 file doesn't say whose it is, so convert it before you write the next patient:
 *
 *     [DCM_INFO]
 *     PatientName=Doe^Jane
 *     PatientID=4711
 *     StudyInstanceUID=1.2.3.4
 *     METADATA=Polyp.10.20.110.40.Scar.200.20.300.40
 *
 * Its keys are these DICOM keywords:
 * - PatientName, PatientID, IssuerOfPatientID, PatientBirthDate, PatientBirthTime, PatientSex, OtherPatientNames,
 *   PatientComments, PatientAge, PatientSize, PatientWeight, AdmissionID
 * - StudyInstanceUID, StudyDate, StudyTime, StudyID, StudyDescription, AccessionNumber, ReferringPhysicianName,
 *   PhysiciansOfRecord, NameOfPhysiciansReadingStudy
 * - SeriesInstanceUID, SeriesNumber, SeriesDate, SeriesTime, SeriesDescription, Modality, Laterality,
 *   BodyPartExamined, ProtocolName, PerformingPhysicianName, OperatorsName
 * - Manufacturer, ManufacturerModelName, DeviceSerialNumber, InstitutionName, InstitutionAddress,
 *   InstitutionalDepartmentName, StationName
 *
 * Without the two UIDs each call makes a study and a series of its own. With them, series and instances are numbered in
 * the order in which your program makes them. Videos always have the Modality ES, which their class demands, and images
 * have yours. So a series that you name for both needs ES. Values are written as they are, since those of worklists and
 * insurance cards are often irregular; the log names one that DICOM forbids. Only control characters become blanks. A
 * call fails only for a UID that is not 1 to 64 digits and dots, and for a backslash in a single value. METADATA is
 * described at ORVA_DICOM_BMP_TO_DCM(). A study without a date and time gets those at which the settings that name it
 * were written, or, if that is a day ago, those of its first file.
 *
 * @par Snapshots and recordings
 * A snapshot whose name ends in ".DCM" is an uncompressed Secondary Capture image. Those of recorders and devices have
 * the pixels of the frame: where these aren't square, set the output size in the _EX call. A recording with such a name
 * is a Video Endoscopic image: one video stream as for ORVA_DICOM_MP4_TO_DCM(), and at most one mono or stereo stream
 * of PCM, which is stored as AAC. It can't be encrypted, and is DICOM only once it is closed. Since a file holds less
 * than 4 GiB, a longer recording goes on in another one, named like a segment. All of them, and the snapshots that are
 * taken of their source meanwhile, stay with the patient and the study of the start. A recording that gets no frame
 * leaves no file, and its stop reports a failure. The members of a synchronized group have one study. ORVA_OPEN_FILE()
 * plays the recordings. A snapshot of a DICOM video that is being played belongs to the patient and the study of that
 * video, whatever the settings say.
 *
 * @par Archive and worklist
 * Each operation makes its own connections, over IPv4 and without TLS. A peer that is silent for 30 s, or for the
 * milliseconds in the environment variable `ORVA_MEDICAL_TIMEOUT_MS`, is given up. An archive has four times as long
 * to fetch what it is to send, and a second more for every 8 MiB that it is to store. One that goes away during a
 * download, or during an upload that goes on after failures, has the 30 s to come back.
 *
 * A condition is matched by the peer, with DICOM's wildcards `*` and `?` and its ranges (20240101-20240131). White
 * space around it, an address or a name doesn't count. A null or empty text matches everything. An object keeps one set
 * of conditions for each character set. The last setter that was called decides which set all operations use, and which
 * result callback; at first it is 192.
 *
 * @anchor dicom_operation_statuses
 * The statuses of operations:
 * - #ORVA_STATUS_FAILED: cancelled; the peer broke the protocol; the port for a C-MOVE can't be had, or its files did
 *   not arrive.
 * - #ORVA_STATUS_NOT_USABLE: there is nothing to download or to upload.
 * - #ORVA_STATUS_INVALID_ARGUMENT: also a port or an AE title (1 to 16 characters) that is none, or a damaged file.
 * - #ORVA_STATUS_NOT_SUPPORTED: the peer doesn't take the service, the file's class or its transfer syntax.
 * - #ORVA_STATUS_WRONG_STATE: no connection, or one that broke or stalled.
 * - #ORVA_STATUS_NO_WRITER: a file could not be stored here.
 * - #ORVA_STATUS_REFUSED: the peer rejected the association, or answered with a failure. */
#ifndef ORVA_DICOM_H
#define ORVA_DICOM_H

#include "common.h"

#ifdef __cplusplus
extern "C" {
#endif

/** @name Results of queries
 * Results come only from a query that succeeds, on the thread that started it.
 *
 * As JSON a match is an object of the DICOM JSON model, and all matches are an array. Otherwise it has lines such
 * as `PatientID=4711` and `ScheduledProcedureStepSequence[0].Modality=ES`, each ended by a line feed, with an empty
 * line between matches.
 * @{ */

/** Gets one match, or all of them, in Latin-1. JSON is plain ASCII; in lines, a character that Latin-1 lacks is a
 * '?'.
 * @param object The workstation or the worklist.
 * @param text,length The text, valid during the call, and its bytes.
 * @param user As registered. */
typedef void (*ORVA_DICOM_RESULT_CALLBACK_100)(void* object, const char* text, uint32_t length, void* user);

/** Gets one match, or all of them, in UTF-16.
 * @param object The workstation or the worklist.
 * @param text,length The text, valid during the call, and its 16-bit units.
 * @param user As registered. */
typedef void (*ORVA_DICOM_RESULT_CALLBACK_192)(void* object, const char16_t* text, uint32_t length, void* user);

/** @} */

/** @name The archive
 * @{ */

/** The results of a status callback. */
enum {
  ORVA_DICOM_CONTINUE = 0, /**< Go on with the next file. */
  ORVA_DICOM_CANCEL = 1    /**< End the transfer, with #ORVA_STATUS_FAILED unless it was an upload's last file. */
};

/** What has become of a file. */
enum {
  ORVA_DICOM_FILE_DONE = 0,   /**< It is stored. */
  ORVA_DICOM_FILE_FAILED = 12 /**< It is not; the log says why. */
};

/** A special `receivePort` of a download. */
enum { ORVA_DICOM_USE_C_GET = 0 /**< The files come over the connection that asks for them. */ };

/** Reports the progress of a transfer after each file, on the thread that started it.
 * @param workstation Where it comes from.
 * @param path,sopInstanceUid The local file and its instance; valid during the call.
 * @param done,total Files so far, this one included, and in all. The total of a download grows where the archive
 *   doesn't tell it beforehand.
 * @param percent 0..100.
 * @param state #ORVA_DICOM_FILE_DONE or #ORVA_DICOM_FILE_FAILED.
 * @param user As registered.
 * @return #ORVA_DICOM_CONTINUE or #ORVA_DICOM_CANCEL. */
typedef uint32_t (*ORVA_DICOM_STATUS_CALLBACK)(void* workstation, const char* path, const char* sopInstanceUid,
                                               uint32_t done, uint32_t total, double percent, uint32_t state,
                                               void* user);

/** Creates your side of an archive. It connects to nothing yet, and the operations check the values.
 * @param host,port The archive's name or IPv4 address, and its TCP port, 1..65535.
 * @param theirAeTitle,ourAeTitle The archive's and yours, 1 to 16 characters each.
 * @param[out] workstation The new handle, for ORVA_DESTROY_DICOM_WORKSTATION().
 * @return #ORVA_STATUS_INVALID_ARGUMENT also for a text of more than 2,047 bytes. */
ORVA_API uint32_t ORVA_CREATE_DICOM_WORKSTATION(const char* host, uint32_t port, const char* theirAeTitle,
                                                const char* ourAeTitle, void** workstation);

/** Frees a workstation, and cancels its operations that are running.
 * @param workstation From ORVA_CREATE_DICOM_WORKSTATION().
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_DESTROY_DICOM_WORKSTATION(void* workstation);

/** Tests the connection with C-ECHO. Operations don't need it.
 * @param workstation From ORVA_CREATE_DICOM_WORKSTATION().
 * @return #ORVA_STATUS_WRONG_STATE for any failure. */
ORVA_API uint32_t ORVA_START_DICOM_WORKSTATION(void* workstation);

/** Only checks the handle: no connection stays open.
 * @param workstation From ORVA_CREATE_DICOM_WORKSTATION().
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_STOP_DICOM_WORKSTATION(void* workstation);

/** Only checks the handle: a query ends inside its start.
 * @param workstation From ORVA_CREATE_DICOM_WORKSTATION().
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_STOP_DICOM_QUERY_OPERATION(void* workstation);

/** Only checks the handle. To end a transfer early, return #ORVA_DICOM_CANCEL from its callback.
 * @param workstation From ORVA_CREATE_DICOM_WORKSTATION().
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_STOP_DICOM_DOWNLOAD_OPERATION(void* workstation);

/** Only checks the handle. To end a transfer early, return #ORVA_DICOM_CANCEL from its callback.
 * @param workstation From ORVA_CREATE_DICOM_WORKSTATION().
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_STOP_DICOM_UPLOAD_FOLDER_OPERATION(void* workstation);

/** Only checks the handle. To end a transfer early, return #ORVA_DICOM_CANCEL from its callback.
 * @param workstation From ORVA_CREATE_DICOM_WORKSTATION().
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_STOP_DICOM_UPLOAD_FILE_OPERATION(void* workstation);

/** Sets what a query matches, in Latin-1. Queries and downloads share the conditions that both have: each setter
 * replaces them for the other as well.
 * @param workstation From ORVA_CREATE_DICOM_WORKSTATION().
 * @param patientId,patientName,accessionNumber,studyUid As DICOM writes them; a name is "Doe^Jane".
 * @param studyDate,birthDate YYYYMMDD, or a range.
 * @param modality Such as "ES".
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_SET_DICOM_QUERY_OPERATION_CONDITION_100(void* workstation, const char* patientId,
                                                               const char* patientName, const char* accessionNumber,
                                                               const char* studyDate, const char* modality,
                                                               const char* birthDate, const char* studyUid);

/** ORVA_SET_DICOM_QUERY_OPERATION_CONDITION_100() in UTF-16.
 * @param workstation From ORVA_CREATE_DICOM_WORKSTATION().
 * @param patientId,patientName,accessionNumber,studyDate,modality,birthDate,studyUid As there.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_SET_DICOM_QUERY_OPERATION_CONDITION_192(void* workstation, const char16_t* patientId,
                                                               const char16_t* patientName,
                                                               const char16_t* accessionNumber,
                                                               const char16_t* studyDate, const char16_t* modality,
                                                               const char16_t* birthDate, const char16_t* studyUid);

/** Sets what a download matches, in Latin-1.
 * @param workstation From ORVA_CREATE_DICOM_WORKSTATION().
 * @param patientId,patientName,accessionNumber,studyDate,modality,studyUid As for
 *   ORVA_SET_DICOM_QUERY_OPERATION_CONDITION_100(), whose values they replace.
 * @param seriesUid Limits it to one series.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_SET_DICOM_DOWNLOAD_OPERATION_CONDITION_100(void* workstation, const char* patientId,
                                                                  const char* patientName, const char* accessionNumber,
                                                                  const char* studyDate, const char* modality,
                                                                  const char* studyUid, const char* seriesUid);

/** ORVA_SET_DICOM_DOWNLOAD_OPERATION_CONDITION_100() in UTF-16.
 * @param workstation From ORVA_CREATE_DICOM_WORKSTATION().
 * @param patientId,patientName,accessionNumber,studyDate,modality,studyUid,seriesUid As there.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_SET_DICOM_DOWNLOAD_OPERATION_CONDITION_192(void* workstation, const char16_t* patientId,
                                                                  const char16_t* patientName,
                                                                  const char16_t* accessionNumber,
                                                                  const char16_t* studyDate, const char16_t* modality,
                                                                  const char16_t* studyUid, const char16_t* seriesUid);

/** Registers for the results of queries whose conditions were last set in Latin-1.
 * @param workstation From ORVA_CREATE_DICOM_WORKSTATION().
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_DICOM_QUERY_RESULT_CALLBACK_100(void* workstation,
                                                                ORVA_DICOM_RESULT_CALLBACK_100 callback, void* user);

/** Registers for the results of all other queries.
 * @param workstation From ORVA_CREATE_DICOM_WORKSTATION().
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_DICOM_QUERY_RESULT_CALLBACK_192(void* workstation,
                                                                ORVA_DICOM_RESULT_CALLBACK_192 callback, void* user);

/** Registers for the progress of downloads.
 * @param workstation From ORVA_CREATE_DICOM_WORKSTATION().
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_DICOM_DOWNLOAD_STATUS_CALLBACK(void* workstation, ORVA_DICOM_STATUS_CALLBACK callback,
                                                               void* user);

/** Registers for the progress of uploads, of a directory or of one file.
 * @param workstation From ORVA_CREATE_DICOM_WORKSTATION().
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_DICOM_UPLOAD_STATUS_CALLBACK(void* workstation, ORVA_DICOM_STATUS_CALLBACK callback,
                                                             void* user);

/** Finds the matching studies, and passes them to the result callback.
 * @param workstation From ORVA_CREATE_DICOM_WORKSTATION().
 * @param ourAeTitle For this operation; null for that of the create.
 * @param namesByTag If not 0, lines begin with tags (`00100020=`) in place of keywords. JSON always has tags.
 * @param allInOne If not 0, there is one callback for all matches, even for none.
 * @param asJson If not 0, the result is JSON in place of lines.
 * @return The @ref dicom_operation_statuses "statuses of operations". */
ORVA_API uint32_t ORVA_START_DICOM_QUERY_OPERATION(void* workstation, const char* ourAeTitle, uint32_t namesByTag,
                                                   uint32_t allInOne, uint32_t asJson);

/** Stores the matching studies, or the one series. The library names the files; the same instance always gets the
 * same name. A study that fails doesn't stop the others; the status is that of the first one. With C-MOVE anybody can
 * call our port. A file is stored only if two of these are right: the host that it comes from, the C-MOVE that its
 * sender names, and the study or series that it belongs to.
 * @param workstation From ORVA_CREATE_DICOM_WORKSTATION().
 * @param ourAeTitle For this operation; null for that of the create.
 * @param receivePort #ORVA_DICOM_USE_C_GET, or for C-MOVE the TCP port that the archive has on file for our AE
 *   title.
 * @param directory Where the files go; it is created.
 * @return The @ref dicom_operation_statuses "statuses of operations". #ORVA_STATUS_INVALID_ARGUMENT also for a
 *   condition that matches everything. */
ORVA_API uint32_t ORVA_START_DICOM_DOWNLOAD_OPERATION(void* workstation, const char* ourAeTitle, uint32_t receivePort,
                                                      const char* directory);

/** Sends the DICOM files of a directory, in the order of their paths.
 * @param workstation From ORVA_CREATE_DICOM_WORKSTATION().
 * @param ourAeTitle For this operation; null for that of the create.
 * @param directory Its other files are passed over.
 * @param isRecursive If not 0, the directories below it count too.
 * @param mayDecompress If not 0, a compressed image whose transfer syntax the archive refuses is sent uncompressed.
 * @param goesOnAfterFailure If not 0, a file that fails doesn't end the upload; the status is still that of the
 *   first one. When a connection breaks, the rest goes over another one. If there is none, the callback names
 *   all other files as failed.
 * @return The @ref dicom_operation_statuses "statuses of operations". */
ORVA_API uint32_t ORVA_START_DICOM_UPLOAD_FOLDER_OPERATION(void* workstation, const char* ourAeTitle,
                                                           const char* directory, uint32_t isRecursive,
                                                           uint32_t mayDecompress, uint32_t goesOnAfterFailure);

/** Sends one file.
 * @param workstation From ORVA_CREATE_DICOM_WORKSTATION().
 * @param ourAeTitle For this operation; null for that of the create.
 * @param path A DICOM file.
 * @param mayDecompress If not 0, a compressed image whose transfer syntax the archive refuses is sent uncompressed.
 * @return The @ref dicom_operation_statuses "statuses of operations". */
ORVA_API uint32_t ORVA_START_DICOM_UPLOAD_FILE_OPERATION(void* workstation, const char* ourAeTitle, const char* path,
                                                         uint32_t mayDecompress);

/** @} */

/** @name The worklist
 * Its functions behave like those of the archive.
 * @{ */

/** Creates your side of a worklist server. It connects to nothing yet.
 * @param host,port,theirAeTitle,ourAeTitle As for ORVA_CREATE_DICOM_WORKSTATION().
 * @param[out] worklist The new handle, for ORVA_DESTROY_DICOM_WORKLIST_CONNECTION().
 * @return As there. */
ORVA_API uint32_t ORVA_CREATE_DICOM_WORKLIST_CONNECTION(const char* host, uint32_t port, const char* theirAeTitle,
                                                        const char* ourAeTitle, void** worklist);

/** Frees a worklist, and cancels its queries that are running.
 * @param worklist From ORVA_CREATE_DICOM_WORKLIST_CONNECTION().
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_DESTROY_DICOM_WORKLIST_CONNECTION(void* worklist);

/** Tests the connection with C-ECHO. Queries don't need it.
 * @param worklist From ORVA_CREATE_DICOM_WORKLIST_CONNECTION().
 * @return #ORVA_STATUS_WRONG_STATE for any failure. */
ORVA_API uint32_t ORVA_START_DICOM_WORKLIST_CONNECTION(void* worklist);

/** Only checks the handle: no connection stays open.
 * @param worklist From ORVA_CREATE_DICOM_WORKLIST_CONNECTION().
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_STOP_DICOM_WORKLIST_CONNECTION(void* worklist);

/** Sets what a query of the worklist matches, in Latin-1.
 * @param worklist From ORVA_CREATE_DICOM_WORKLIST_CONNECTION().
 * @param patientId,patientName,accessionNumber,requestedProcedureId As DICOM writes them; a name is "Doe^Jane".
 * @param date,time When the scheduled procedure step begins: YYYYMMDD and HHMMSS, or ranges.
 * @param modality,stationAeTitle,physician Those of the scheduled procedure step.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_SET_DICOM_WORKLIST_QUERY_OPERATION_CONDITION_100(
    void* worklist, const char* patientId, const char* patientName, const char* accessionNumber, const char* date,
    const char* modality, const char* stationAeTitle, const char* time, const char* physician,
    const char* requestedProcedureId);

/** ORVA_SET_DICOM_WORKLIST_QUERY_OPERATION_CONDITION_100() in UTF-16.
 * @param worklist From ORVA_CREATE_DICOM_WORKLIST_CONNECTION().
 * @param patientId,patientName,accessionNumber,date,modality As there.
 * @param stationAeTitle,time,physician,requestedProcedureId As there.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_SET_DICOM_WORKLIST_QUERY_OPERATION_CONDITION_192(
    void* worklist, const char16_t* patientId, const char16_t* patientName, const char16_t* accessionNumber,
    const char16_t* date, const char16_t* modality, const char16_t* stationAeTitle, const char16_t* time,
    const char16_t* physician, const char16_t* requestedProcedureId);

/** Registers for the results of queries whose conditions were last set in Latin-1.
 * @param worklist From ORVA_CREATE_DICOM_WORKLIST_CONNECTION().
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_DICOM_WORKLIST_QUERY_RESULT_CALLBACK_100(void* worklist,
                                                                         ORVA_DICOM_RESULT_CALLBACK_100 callback,
                                                                         void* user);

/** Registers for the results of all other queries.
 * @param worklist From ORVA_CREATE_DICOM_WORKLIST_CONNECTION().
 * @param callback,user The callback, or null for none, and its last argument.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_DICOM_WORKLIST_QUERY_RESULT_CALLBACK_192(void* worklist,
                                                                         ORVA_DICOM_RESULT_CALLBACK_192 callback,
                                                                         void* user);

/** Finds the matching scheduled procedures, and passes them to the result callback.
 * @param worklist From ORVA_CREATE_DICOM_WORKLIST_CONNECTION().
 * @param namesByTag,allInOne,asJson As for ORVA_START_DICOM_QUERY_OPERATION().
 * @return The @ref dicom_operation_statuses "statuses of operations". */
ORVA_API uint32_t ORVA_START_DICOM_WORKLIST_QUERY_OPERATION(void* worklist, uint32_t namesByTag, uint32_t allInOne,
                                                            uint32_t asJson);

/** Only checks the handle: a query ends inside its start.
 * @param worklist From ORVA_CREATE_DICOM_WORKLIST_CONNECTION().
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_STOP_DICOM_WORKLIST_QUERY_OPERATION(void* worklist);

/** @} */

/** @name Files
 * @anchor dicom_file_statuses
 * The statuses of the calls on files:
 * - #ORVA_STATUS_FAILED: a file is missing or damaged, or can't be written.
 * - #ORVA_STATUS_INVALID_ARGUMENT: also a frame that the file doesn't have, a forbidden setting, or a destination
 *   that is the source.
 * - #ORVA_STATUS_NOT_SUPPORTED: the file holds no image, or one of a kind that the function doesn't take.
 * @{ */

/** Reads the attributes of a file in the DICOM JSON model, without pixel data and other long binary values. The
 * texts are valid until this thread asks for file information again.
 * @param path A DICOM file.
 * @param[out] json,length The text, in ASCII, and its bytes; null and 0 after a failure.
 * @param[out] annotationsJson,annotationsLength May be null. They are written only when a presentation state of
 *   this image lies beside the file (see ORVA_DICOM_BMP_TO_DCM()), or the file is one and its name has no ".DCM" in
 *   capitals. They get the GraphicAnnotationSequence.
 * @return The @ref dicom_file_statuses "statuses of the calls on files". */
ORVA_API uint32_t ORVA_GET_DICOM_FILE_INFO_100(const char* path, const char** json, uint32_t* length,
                                               const char** annotationsJson, uint32_t* annotationsLength);

/** ORVA_GET_DICOM_FILE_INFO_100() in UTF-16, without the annotations.
 * @param path A DICOM file; this path is UTF-16 too.
 * @param[out] json,length The text and its 16-bit units; null and 0 after a failure.
 * @return The @ref dicom_file_statuses "statuses of the calls on files". */
ORVA_API uint32_t ORVA_GET_DICOM_FILE_INFO_192(const char16_t* path, const char16_t** json, uint32_t* length);

/** Saves one frame as a BMP of 24 bits a pixel. Gray images go through their first window. A video is shown as by
 * ORVA_OPEN_FILE(): upright, and HDR as ordinary video. The frame keeps its size, also where the PixelAspectRatio says
 * that its pixels aren't square.
 * @param path A DICOM file: an uncompressed, JPEG, JPEG-LS, JPEG 2000 or RLE image, or an MPEG-2, H.264 or H.265
 *   video.
 * @param bmpPath The file to write, whatever its extension.
 * @param frame From 0.
 * @return The @ref dicom_file_statuses "statuses of the calls on files". */
ORVA_API uint32_t ORVA_DICOM_DCM_TO_BMP(const char* path, const char* bmpPath, uint32_t frame);

/** Saves one frame as a JPEG.
 * @param path,frame As for ORVA_DICOM_DCM_TO_BMP().
 * @param jpegPath The file to write, whatever its extension.
 * @param quality 0..100.
 * @return The @ref dicom_file_statuses "statuses of the calls on files". */
ORVA_API uint32_t ORVA_DICOM_DCM_TO_JPG(const char* path, const char* jpegPath, uint32_t quality, uint32_t frame);

/** Decodes one frame into your memory.
 * @param path,frame As for ORVA_DICOM_DCM_TO_BMP().
 * @param[out] buffer Gets #ORVA_COLOR_BGR24, top row first, without padding.
 * @param[in,out] size The capacity; becomes the bytes of the frame. To ask for them, pass 0 and a null buffer.
 * @param[out] width,height In pixels, written only on success; each may be null.
 * @return #ORVA_STATUS_BUFFER_TOO_SMALL with the needed size, and the @ref dicom_file_statuses
 *   "statuses of the calls on files". */
ORVA_API uint32_t ORVA_DICOM_DCM_TO_BUF(const char* path, uint8_t* buffer, uint32_t* size, uint32_t* width,
                                        uint32_t* height, uint32_t frame);

/** Makes a Secondary Capture image of an image file.
 *
 * METADATA in the settings is a list of annotations, each `text.left.top.right.bottom` in pixels. They go into a
 * presentation state: IMG1_GSPS.DCM for IMG1.DCM or IMG1.dcm.
 * @param imagePath A BMP of 24 or 32 bits, or a JPEG. A baseline JPEG is not compressed again. A photo is stored
 * upright, however the phone was held; where that turns it, without compression. A short video that the phone keeps
 * behind it is left out.
 * @param path The DICOM file to write.
 * @return The @ref dicom_file_statuses "statuses of the calls on files". When only the presentation state fails,
 *   the image stays, and the status is #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_DICOM_BMP_TO_DCM(const char* imagePath, const char* path);

/** The same as ORVA_DICOM_BMP_TO_DCM(), which takes both types.
 * @param imagePath,path As there.
 * @return As there. */
ORVA_API uint32_t ORVA_DICOM_JPG_TO_DCM(const char* imagePath, const char* path);

/** Makes a Video Endoscopic image that holds an MP4 file unchanged.
 * @param mp4Path Less than 4 GiB, with video in 4:2:0: H.264 in 8 bits up to 1080p60, or H.265 in 8 or 10 bits up
 *   to 2160p60.
 * @param path The DICOM file to write.
 * @param[out] percent May be null. It is written as the work goes on, for another thread to watch; at the end it is
 *   100, or 0 after a failure.
 * @return The @ref dicom_file_statuses "statuses of the calls on files". */
ORVA_API uint32_t ORVA_DICOM_MP4_TO_DCM(const char* mp4Path, const char* path, double* percent);

/** Converts the images of a directory, in the order of their names: 10.jpg comes before 2.jpg.
 * @param directory Its files that end in ".bmp", ".jpg" and ".jpeg" count.
 * @param destination The one file of a multi-frame image. Otherwise a directory, which gets one series: a.DCM for
 *   a.bmp.
 * @param[out] percent May be null. It is written as the work goes on, for another thread to watch, and is 100 at
 *   the end, also after a failure.
 * @param isMultiFrame If not 0, the images become the frames of one file, and must be of one size.
 * @return The @ref dicom_file_statuses "statuses of the calls on files". In a series an image that fails gives its
 *   status, but doesn't stop the others. */
ORVA_API uint32_t ORVA_DICOM_FOLDER_TO_DCM(const char* directory, const char* destination, double* percent,
                                           uint32_t isMultiFrame);

/** Packs DICOM files into a file set for removable media. What a DICOMDIR can't list, such as private objects of a
 * device's maker, is left out, with a line in the log.
 * @param directory The DICOM files in and below it are copied, under names fit for such media.
 * @param destination Gets them, and a DICOMDIR that also lists what the set held before. Files with the same
 * PatientID are listed under one patient, by the name in one of them, and those with neither a name nor an ID under
 * one for each study.
 * @param fileSetId Up to 16 letters, digits or underscores.
 * @return The @ref dicom_file_statuses "statuses of the calls on files". */
ORVA_API uint32_t ORVA_DICOM_DCM_TO_DICOMDIR(const char* directory, const char* destination, const char* fileSetId);

/** @} */

#ifdef __cplusplus
}
#endif

#endif
