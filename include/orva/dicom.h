/* DICOM: an archive (PACS), a worklist server, and files.
 *
 * Every function does its work on the calling thread and returns when it is done; callbacks come on that thread, during
 * the call. Functions that end in _100 take Latin-1 texts (ISO_IR 100), those that end in _192 UTF-16 (ISO_IR 192).
 * Paths are UTF-8. Lengths count the units of their text, without the zero that ends it. A file that is being written
 * gets its name only when it is whole.
 *
 * The settings for new files, snapshots and recordings included, are read each time from DICOM.INI in the directory of
 * the host program:
 *
 *   [DCM_INFO]
 *   PatientName=Doe^Jane
 *   PatientID=4711
 *   StudyInstanceUID=1.2.3.4
 *   METADATA=Polyp.10.20.110.40.Scar.200.20.300.40
 *
 * Its keys are these DICOM keywords: PatientName, PatientID, IssuerOfPatientID, PatientBirthDate, PatientBirthTime,
 * PatientSex, OtherPatientNames, PatientComments, PatientAge, PatientSize, PatientWeight, AdmissionID;
 * StudyInstanceUID, StudyDate, StudyTime, StudyID, StudyDescription, AccessionNumber, ReferringPhysicianName,
 * PhysiciansOfRecord, NameOfPhysiciansReadingStudy; SeriesInstanceUID, SeriesNumber, SeriesDate, SeriesTime,
 * SeriesDescription, Modality, Laterality, BodyPartExamined, ProtocolName, PerformingPhysicianName, OperatorsName;
 * Manufacturer, ManufacturerModelName, DeviceSerialNumber, InstitutionName, InstitutionAddress,
 * InstitutionalDepartmentName, StationName. Without the two UIDs each call makes a study and a series of its own. A
 * value that DICOM forbids makes the call fail. METADATA is described at ORVA_DICOM_BMP_TO_DCM.
 *
 * A snapshot whose name ends in .DCM is an uncompressed Secondary Capture image. A recording with such a name is a
 * Video Endoscopic image: one video stream as for ORVA_DICOM_MP4_TO_DCM, and at most one mono or stereo stream of PCM,
 * which is stored as AAC. It can't be encrypted, is DICOM only once it is closed, and fails at 4 GiB: use segments.
 */
#ifndef ORVA_DICOM_H
#define ORVA_DICOM_H

#include "common.h"

#ifdef __cplusplus
extern "C" {
#endif

/* ---- Archive and worklist: what they have in common
 *
 * Each operation makes its own connections, over IPv4. A peer that is silent for 30 s, or for the milliseconds in the
 * environment variable ORVA_MEDICAL_TIMEOUT_MS, is given up. The statuses of operations:
 *   ORVA_STATUS_FAILED            cancelled; the peer broke the protocol; the files of a C-MOVE did not arrive
 *   ORVA_STATUS_NOT_USABLE        there is nothing to download or to upload
 *   ORVA_STATUS_INVALID_ARGUMENT  also a port or an AE title (1 to 16 characters) that is none, or a damaged file
 *   ORVA_STATUS_NOT_SUPPORTED     the peer doesn't take the service, the file's class or its transfer syntax
 *   ORVA_STATUS_WRONG_STATE       no connection, or one that broke or stalled
 *   ORVA_STATUS_NO_WRITER         a file could not be stored here
 *   ORVA_STATUS_REFUSED           the peer rejected the association, or answered with a failure
 *
 * A condition is matched by the peer, with DICOM's wildcards * and ? and its ranges (20240101-20240131). A null or
 * empty text matches everything. An object keeps one set of conditions for each character set. The last setter that was
 * called decides which set all operations use, and which result callback; at first it is 192. */

/* One match, or all of them; valid during the callback. Results come only from a query that succeeds.
 * As JSON a match is an object of the DICOM JSON model, and all matches are an array; for _100 it is plain ASCII.
 * Otherwise it has lines such as "PatientID=4711\n" and "ScheduledProcedureStepSequence[0].Modality=ES\n", with an
 * empty line between matches; for _100 a character that Latin-1 lacks is a '?'. */
typedef void (*ORVA_DICOM_RESULT_CALLBACK_100)(void* object, const char* text, uint32_t length, void* user);
typedef void (*ORVA_DICOM_RESULT_CALLBACK_192)(void* object, const char16_t* text, uint32_t length, void* user);

/* ---- The archive */

enum { ORVA_DICOM_CONTINUE = 0, ORVA_DICOM_CANCEL = 1 };
enum { ORVA_DICOM_FILE_DONE = 0, ORVA_DICOM_FILE_FAILED = 12 };
enum { ORVA_DICOM_USE_C_GET = 0 };

/* After each file; `done` includes it. `percent` is 0 to 100, `state` ORVA_DICOM_FILE_DONE or _FAILED. The total of a
 * download grows where the archive doesn't tell it beforehand. Returns ORVA_DICOM_CONTINUE or ORVA_DICOM_CANCEL. */
typedef uint32_t (*ORVA_DICOM_STATUS_CALLBACK)(void* workstation, const char* path, const char* sopInstanceUid,
                                               uint32_t done, uint32_t total, double percent, uint32_t state,
                                               void* user);

/* Connects to nothing yet. Texts have up to 2,047 bytes. */
ORVA_API uint32_t ORVA_CREATE_DICOM_WORKSTATION(const char* host, uint32_t port, const char* theirAeTitle,
                                                const char* ourAeTitle, void** workstation);
/* Also cancels the operations that are running. */
ORVA_API uint32_t ORVA_DESTROY_DICOM_WORKSTATION(void* workstation);
/* Tests the connection with C-ECHO; ORVA_STATUS_WRONG_STATE for any failure. Operations don't need it. */
ORVA_API uint32_t ORVA_START_DICOM_WORKSTATION(void* workstation);

/* These only check the handle. To end a transfer early, return ORVA_DICOM_CANCEL from its callback. */
ORVA_API uint32_t ORVA_STOP_DICOM_WORKSTATION(void* workstation);
ORVA_API uint32_t ORVA_STOP_DICOM_QUERY_OPERATION(void* workstation);
ORVA_API uint32_t ORVA_STOP_DICOM_DOWNLOAD_OPERATION(void* workstation);
ORVA_API uint32_t ORVA_STOP_DICOM_UPLOAD_FOLDER_OPERATION(void* workstation);
ORVA_API uint32_t ORVA_STOP_DICOM_UPLOAD_FILE_OPERATION(void* workstation);

/* Queries and downloads share the conditions that both have: each setter replaces them for the other as well. */
ORVA_API uint32_t ORVA_SET_DICOM_QUERY_OPERATION_CONDITION_100(void* workstation, const char* patientId,
                                                               const char* patientName, const char* accessionNumber,
                                                               const char* studyDate, const char* modality,
                                                               const char* birthDate, const char* studyUid);
ORVA_API uint32_t ORVA_SET_DICOM_QUERY_OPERATION_CONDITION_192(void* workstation, const char16_t* patientId,
                                                               const char16_t* patientName,
                                                               const char16_t* accessionNumber,
                                                               const char16_t* studyDate, const char16_t* modality,
                                                               const char16_t* birthDate, const char16_t* studyUid);
ORVA_API uint32_t ORVA_SET_DICOM_DOWNLOAD_OPERATION_CONDITION_100(void* workstation, const char* patientId,
                                                                  const char* patientName, const char* accessionNumber,
                                                                  const char* studyDate, const char* modality,
                                                                  const char* studyUid, const char* seriesUid);
ORVA_API uint32_t ORVA_SET_DICOM_DOWNLOAD_OPERATION_CONDITION_192(void* workstation, const char16_t* patientId,
                                                                  const char16_t* patientName,
                                                                  const char16_t* accessionNumber,
                                                                  const char16_t* studyDate, const char16_t* modality,
                                                                  const char16_t* studyUid, const char16_t* seriesUid);

/* A null callback removes the one before. */
ORVA_API uint32_t ORVA_REGISTER_DICOM_QUERY_RESULT_CALLBACK_100(void* workstation,
                                                                ORVA_DICOM_RESULT_CALLBACK_100 callback, void* user);
ORVA_API uint32_t ORVA_REGISTER_DICOM_QUERY_RESULT_CALLBACK_192(void* workstation,
                                                                ORVA_DICOM_RESULT_CALLBACK_192 callback, void* user);
ORVA_API uint32_t ORVA_REGISTER_DICOM_DOWNLOAD_STATUS_CALLBACK(void* workstation, ORVA_DICOM_STATUS_CALLBACK callback,
                                                               void* user);
ORVA_API uint32_t ORVA_REGISTER_DICOM_UPLOAD_STATUS_CALLBACK(void* workstation, ORVA_DICOM_STATUS_CALLBACK callback,
                                                             void* user);

/* In the four operations a null `ourAeTitle` is the one of the create. Flags are 0 or not 0. */

/* Finds studies. `namesByTag`: lines begin with tags (00100020=) in place of keywords. `allInOne`: one callback for all
 * matches, even for none. */
ORVA_API uint32_t ORVA_START_DICOM_QUERY_OPERATION(void* workstation, const char* ourAeTitle, uint32_t namesByTag,
                                                   uint32_t allInOne, uint32_t asJson);
/* Stores the matching studies, or the one series, in `directory`, which is created. The library names the files; the
 * same instance always gets the same name. `receivePort` is ORVA_DICOM_USE_C_GET, or for C-MOVE the port that the
 * archive has on file for our AE title. A condition that matches everything is ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_START_DICOM_DOWNLOAD_OPERATION(void* workstation, const char* ourAeTitle, uint32_t receivePort,
                                                      const char* directory);
/* Sends the DICOM files of a directory in the order of their paths, and passes over other files. `mayDecompress`: a
 * JPEG, JPEG-LS or RLE file whose transfer syntax the archive refuses is sent uncompressed. `goesOnAfterFailure`: a
 * file that fails doesn't end the upload; the status is still that of the first one. */
ORVA_API uint32_t ORVA_START_DICOM_UPLOAD_FOLDER_OPERATION(void* workstation, const char* ourAeTitle,
                                                           const char* directory, uint32_t isRecursive,
                                                           uint32_t mayDecompress, uint32_t goesOnAfterFailure);
ORVA_API uint32_t ORVA_START_DICOM_UPLOAD_FILE_OPERATION(void* workstation, const char* ourAeTitle, const char* path,
                                                         uint32_t mayDecompress);

/* ---- The worklist. Its functions behave like those of the archive. */

ORVA_API uint32_t ORVA_CREATE_DICOM_WORKLIST_CONNECTION(const char* host, uint32_t port, const char* theirAeTitle,
                                                        const char* ourAeTitle, void** worklist);
ORVA_API uint32_t ORVA_DESTROY_DICOM_WORKLIST_CONNECTION(void* worklist);
ORVA_API uint32_t ORVA_START_DICOM_WORKLIST_CONNECTION(void* worklist);
ORVA_API uint32_t ORVA_STOP_DICOM_WORKLIST_CONNECTION(void* worklist);

/* Date, modality, station, time and physician are those of the scheduled procedure step. */
ORVA_API uint32_t ORVA_SET_DICOM_WORKLIST_QUERY_OPERATION_CONDITION_100(
    void* worklist, const char* patientId, const char* patientName, const char* accessionNumber, const char* date,
    const char* modality, const char* stationAeTitle, const char* time, const char* physician,
    const char* requestedProcedureId);
ORVA_API uint32_t ORVA_SET_DICOM_WORKLIST_QUERY_OPERATION_CONDITION_192(
    void* worklist, const char16_t* patientId, const char16_t* patientName, const char16_t* accessionNumber,
    const char16_t* date, const char16_t* modality, const char16_t* stationAeTitle, const char16_t* time,
    const char16_t* physician, const char16_t* requestedProcedureId);
ORVA_API uint32_t ORVA_REGISTER_DICOM_WORKLIST_QUERY_RESULT_CALLBACK_100(void* worklist,
                                                                         ORVA_DICOM_RESULT_CALLBACK_100 callback,
                                                                         void* user);
ORVA_API uint32_t ORVA_REGISTER_DICOM_WORKLIST_QUERY_RESULT_CALLBACK_192(void* worklist,
                                                                         ORVA_DICOM_RESULT_CALLBACK_192 callback,
                                                                         void* user);
ORVA_API uint32_t ORVA_START_DICOM_WORKLIST_QUERY_OPERATION(void* worklist, uint32_t namesByTag, uint32_t allInOne,
                                                            uint32_t asJson);
ORVA_API uint32_t ORVA_STOP_DICOM_WORKLIST_QUERY_OPERATION(void* worklist);

/* ---- Files
 *
 *   ORVA_STATUS_FAILED            a file is missing or damaged, or can't be written
 *   ORVA_STATUS_INVALID_ARGUMENT  also a frame that the file doesn't have, a forbidden setting, or a destination that
 * is the source ORVA_STATUS_NOT_SUPPORTED     the file holds no image, or one of a kind that the function doesn't take
 */

/* The attributes in the DICOM JSON model, without pixel data and other long binary values; null and 0 after a failure.
 * The texts are valid until this thread asks for file information again.
 * The last two may be null. They are written only when a presentation state of this image lies beside the file (see
 * ORVA_DICOM_BMP_TO_DCM), and get its GraphicAnnotationSequence. */
ORVA_API uint32_t ORVA_GET_DICOM_FILE_INFO_100(const char* path, const char** json, uint32_t* length,
                                               const char** annotationsJson, uint32_t* annotationsLength);
ORVA_API uint32_t ORVA_GET_DICOM_FILE_INFO_192(const char16_t* path, const char16_t** json, uint32_t* length);

/* One frame, counted from 0, in 24 bits a pixel; gray images through their first window. Uncompressed, JPEG, JPEG-LS
 * and RLE files are decoded, JPEG 2000 and video are not. `quality` is 0 to 100. */
ORVA_API uint32_t ORVA_DICOM_DCM_TO_BMP(const char* path, const char* bmpPath, uint32_t frame);
ORVA_API uint32_t ORVA_DICOM_DCM_TO_JPG(const char* path, const char* jpegPath, uint32_t quality, uint32_t frame);
/* The same as BGR24, top row first, without padding. `size` is the capacity, and becomes the bytes of the frame; so
 * a size of 0 asks for them, with ORVA_STATUS_BUFFER_TOO_SMALL. `width` and `height` may be null. */
ORVA_API uint32_t ORVA_DICOM_DCM_TO_BUF(const char* path, uint8_t* buffer, uint32_t* size, uint32_t* width,
                                        uint32_t* height, uint32_t frame);

/* Both make a Secondary Capture image of a BMP (24 or 32 bits) or a JPEG file; a baseline JPEG is not compressed again.
 * METADATA in the settings is a list of annotations, each text.left.top.right.bottom in pixels. They go into a
 * presentation state: IMG1_GSPS.DCM for IMG1.DCM or IMG1.dcm. When only that fails, the image stays, and the status is
 * ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_DICOM_BMP_TO_DCM(const char* imagePath, const char* path);
ORVA_API uint32_t ORVA_DICOM_JPG_TO_DCM(const char* imagePath, const char* path);

/* In the next two, `percent` may be null; it is written as the work goes on, and is 100 at the end. */

/* Makes a Video Endoscopic image that holds the file unchanged: less than 4 GiB, with H.264 in 4:2:0 and 8 bits,
 * up to 1080p60. */
ORVA_API uint32_t ORVA_DICOM_MP4_TO_DCM(const char* mp4Path, const char* path, double* percent);
/* Converts the .bmp, .jpg and .jpeg files of a directory in the order of their names. With `isMultiFrame` they must be
 * of one size, and `destination` is the one file. Otherwise it is a directory, and gets one series: a.DCM for a.bmp. An
 * image that fails there gives its status, but doesn't stop the others. */
ORVA_API uint32_t ORVA_DICOM_FOLDER_TO_DCM(const char* directory, const char* destination, double* percent,
                                           uint32_t isMultiFrame);

/* Copies the DICOM files in and below `directory` into `destination`, under names fit for removable media, and writes a
 * DICOMDIR there that also lists what the set held before. The ID has up to 16 letters, digits, blanks or underscores.
 */
ORVA_API uint32_t ORVA_DICOM_DCM_TO_DICOMDIR(const char* directory, const char* destination, const char* fileSetId);

#ifdef __cplusplus
}
#endif

#endif
