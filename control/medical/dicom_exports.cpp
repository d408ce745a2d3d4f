// These are the exports of the DICOM archive and the worklist.
#include "companions/medical/text.h"
#include "control/medical/dicom_objects.h"
#include "include/orva/dicom.h"
#include "platform/program.h"

using namespace orva;

namespace {

using Workstation = CAVDicomWorkstation;
using Worklist = CAVDicomWorklist;

// Both overloads return trimmed UTF-8. This one trims the Latin-1 bytes and then converts them.
std::string ToUtf8(const char* latin1) { return medical::FromLatin1(TrimmedText(latin1)); }
// Here the conversion comes first, and the trimming works on its UTF-8. A null becomes an empty
// text before that, so a host may leave out a wide text.
std::string ToUtf8(const char16_t* text) { return TrimmedText(platform::Utf8(text ? text : u"").c_str()); }

template <class T>
Status Create(const char* name, const PartnerAddress& address, void** handle) {
  // A status other than Success counts as true, so a failure leaves before the next line reads
  // *handle, which a failed creation may not have set.
  if (const Status failure = CreatePartner<T>(address, handle)) return failure;
  return Logged(status::Success, "%s( %s:%d, %s, %s, %08X )", name, address.host, address.port, address.theirName,
                address.ourName, *handle);
}

// The texts are the members of the condition, in their order.
template <class Letter, class T, class Setter, class... Texts>
Status SetCondition(const char* name, const Locator<T>& target, Setter setter, const Texts&... texts) {
  // The caller has to name Letter, since it can't be deduced: some arguments are a bare nullptr.
  // It picks the character set, and the cast below makes each nullptr a pointer that fits just one
  // overload of ToUtf8. The texts are UTF-8 in either case, so the set goes along to tell the
  // object which kind of host it serves.
  constexpr CharacterSet Set = std::is_same_v<Letter, char> ? CharacterSet::Latin1 : CharacterSet::Unicode;
  return LoggedExport(name, target,
                      [&](T& object) { (object.*setter)(Set, {ToUtf8(static_cast<const Letter*>(texts))...}); });
}

template <class T, class Slot, class Function>
Status Register(const char* name, const Locator<T>& target, Slot slot, Function callback, void* user) {
  // The slot is a pointer to a data member, so this one function serves the result and status
  // callbacks of both object types. The callback and its user pointer go in with a single Set, as
  // they belong together.
  return LoggedExport(name, target, [&](T& object) { (object.*slot).Set(callback, user); });
}

// An operation runs inside its start, so there is nothing left for its stop.
void DoNothing(const DicomPartner&) {}

} // namespace

// ---- The archive

uint32_t ORVA_CREATE_DICOM_WORKSTATION(const char* host, uint32_t port, const char* theirAeTitle,
                                       const char* ourAeTitle, void** workstation) {
  // The braces build the PartnerAddress by position. __func__ has to be taken here: inside Create
  // it would put the helper's name into the log.
  return Create<Workstation>(__func__, {host, port, theirAeTitle, ourAeTitle}, workstation);
}

uint32_t ORVA_DESTROY_DICOM_WORKSTATION(void* workstation) {
  // The two destroying exports get their object from Withdraw. Those that leave it in use get it
  // from Locate.
  return LoggedExport(__func__, Withdraw<Workstation>(workstation), &Workstation::Destroy);
}

uint32_t ORVA_START_DICOM_WORKSTATION(void* workstation) {
  // Starting is no more than a connection test that runs within this call, and the host gets the
  // outcome as the status.
  return LoggedExport(__func__, Locate<Workstation>(workstation), &Workstation::TestConnection);
}

uint32_t ORVA_STOP_DICOM_WORKSTATION(void* workstation) {
  // The handle is still looked up and the call still logged, though the object is left as it is.
  // DoNothing takes the DicomPartner that both object types can be passed as, so it serves the
  // worklist's stops too.
  return LoggedExport(__func__, Locate<Workstation>(workstation), DoNothing);
}

uint32_t ORVA_STOP_DICOM_QUERY_OPERATION(void* workstation) {
  // This doesn't cut short a query that runs on another thread, nor do the three stops below end
  // their operations: DoNothing sets nothing that a running operation could notice.
  return LoggedExport(__func__, Locate<Workstation>(workstation), DoNothing);
}

uint32_t ORVA_STOP_DICOM_DOWNLOAD_OPERATION(void* workstation) {
  return LoggedExport(__func__, Locate<Workstation>(workstation), DoNothing);
}

uint32_t ORVA_STOP_DICOM_UPLOAD_FOLDER_OPERATION(void* workstation) {
  return LoggedExport(__func__, Locate<Workstation>(workstation), DoNothing);
}

uint32_t ORVA_STOP_DICOM_UPLOAD_FILE_OPERATION(void* workstation) {
  return LoggedExport(__func__, Locate<Workstation>(workstation), DoNothing);
}

uint32_t ORVA_SET_DICOM_QUERY_OPERATION_CONDITION_100(void* workstation, const char* patientId, const char* patientName,
                                                      const char* accessionNumber, const char* studyDate,
                                                      const char* modality, const char* birthDate,
                                                      const char* studyUid) {
  // The setter takes eight texts by position. A query condition has no series, so a null fills the
  // eighth place.
  return SetCondition<char>(__func__, Locate<Workstation>(workstation), &Workstation::SetQueryCondition, patientId,
                            patientName, accessionNumber, studyDate, modality, birthDate, studyUid,
                            /*seriesUid=*/nullptr);
}

uint32_t ORVA_SET_DICOM_QUERY_OPERATION_CONDITION_192(void* workstation, const char16_t* patientId,
                                                      const char16_t* patientName, const char16_t* accessionNumber,
                                                      const char16_t* studyDate, const char16_t* modality,
                                                      const char16_t* birthDate, const char16_t* studyUid) {
  // The order must stay that of the Latin-1 export above. All of these are pointers of one type,
  // so the compiler would accept two swapped texts.
  return SetCondition<char16_t>(__func__, Locate<Workstation>(workstation), &Workstation::SetQueryCondition, patientId,
                                patientName, accessionNumber, studyDate, modality, birthDate, studyUid,
                                /*seriesUid=*/nullptr);
}

uint32_t ORVA_SET_DICOM_DOWNLOAD_OPERATION_CONDITION_100(void* workstation, const char* patientId,
                                                         const char* patientName, const char* accessionNumber,
                                                         const char* studyDate, const char* modality,
                                                         const char* studyUid, const char* seriesUid) {
  // The null keeps the sixth place for the birth date, which this export doesn't take. Without it
  // the study's UID would move from place seven to six and be taken for a birth date, and the
  // series' UID would be taken for the study's.
  return SetCondition<char>(__func__, Locate<Workstation>(workstation), &Workstation::SetDownloadCondition, patientId,
                            patientName, accessionNumber, studyDate, modality, /*birthDate=*/nullptr, studyUid,
                            seriesUid);
}

uint32_t ORVA_SET_DICOM_DOWNLOAD_OPERATION_CONDITION_192(void* workstation, const char16_t* patientId,
                                                         const char16_t* patientName, const char16_t* accessionNumber,
                                                         const char16_t* studyDate, const char16_t* modality,
                                                         const char16_t* studyUid, const char16_t* seriesUid) {
  // As in the Latin-1 export, the sixth place is held by a null, which ToUtf8 turns into an empty
  // text.
  return SetCondition<char16_t>(__func__, Locate<Workstation>(workstation), &Workstation::SetDownloadCondition,
                                patientId, patientName, accessionNumber, studyDate, modality, /*birthDate=*/nullptr,
                                studyUid, seriesUid);
}

uint32_t ORVA_REGISTER_DICOM_QUERY_RESULT_CALLBACK_100(void* workstation, ORVA_DICOM_RESULT_CALLBACK_100 callback,
                                                       void* user) {
  // Latin-1 and Unicode results have a slot each, so registering one kind of callback leaves the
  // other in place.
  return Register(__func__, Locate<Workstation>(workstation), &Workstation::latin1Result, callback, user);
}

uint32_t ORVA_REGISTER_DICOM_QUERY_RESULT_CALLBACK_192(void* workstation, ORVA_DICOM_RESULT_CALLBACK_192 callback,
                                                       void* user) {
  return Register(__func__, Locate<Workstation>(workstation), &Workstation::unicodeResult, callback, user);
}

uint32_t ORVA_REGISTER_DICOM_DOWNLOAD_STATUS_CALLBACK(void* workstation, ORVA_DICOM_STATUS_CALLBACK callback,
                                                      void* user) {
  // The download and upload callbacks have the same type, so only the slot named here keeps them
  // apart; the compiler wouldn't notice the wrong one.
  return Register(__func__, Locate<Workstation>(workstation), &Workstation::downloadStatus, callback, user);
}

uint32_t ORVA_REGISTER_DICOM_UPLOAD_STATUS_CALLBACK(void* workstation, ORVA_DICOM_STATUS_CALLBACK callback,
                                                    void* user) {
  return Register(__func__, Locate<Workstation>(workstation), &Workstation::uploadStatus, callback, user);
}

uint32_t ORVA_START_DICOM_QUERY_OPERATION(void* workstation, const char* ourAeTitle, uint32_t namesByTag,
                                          uint32_t allInOne, uint32_t asJson) {
  // The query runs inside this call, so its condition and callbacks have to be set before it. A
  // callback that is registered after the return comes too late for these results.
  const auto target = Locate<Workstation>(workstation);
  // OurName belongs to the object, so this line needs one that was found. That is also why the
  // export logs by hand and then uses Export: LoggedExport is given no more than the name and the
  // target.
  if (target) target.Log(__func__, "%s, %d, %d, %d", target->OurName(ourAeTitle), namesByTag, allInOne, asJson);
  return Export(target, [&](Workstation& found) {
    // Any value but 0 switches an option on, so 2 works like 1, while the log shows the number as
    // the host gave it. The options are filled by position and must keep this order.
    return found.Query(ourAeTitle, {namesByTag != 0, allInOne != 0, asJson != 0});
  });
}

uint32_t ORVA_START_DICOM_DOWNLOAD_OPERATION(void* workstation, const char* ourAeTitle, uint32_t receivePort,
                                             const char* directory) {
  // This comes first because the directory is later formatted with "%s", which must not get a
  // null. The title is not checked here; it goes to OurName and Download as the host gave it.
  if (!AreSet(directory)) return status::InvalidArgument;
  const auto target = Locate<Workstation>(workstation);
  if (target) target.Log(__func__, "%s, %d", target->OurName(ourAeTitle), receivePort);
  // This is a method of the locator and not of the object, so it needs no check that the object
  // was found. The directory gets a log line of its own.
  target.Log(__func__, "%s", directory);
  return Export(target, [&](Workstation& found) { return found.Download(ourAeTitle, receivePort, directory); });
}

uint32_t ORVA_START_DICOM_UPLOAD_FOLDER_OPERATION(void* workstation, const char* ourAeTitle, const char* directory,
                                                  uint32_t isRecursive, uint32_t mayDecompress,
                                                  uint32_t goesOnAfterFailure) {
  // As for a download, the directory is checked before it is formatted for the log and before the
  // handle is looked up.
  if (!AreSet(directory)) return status::InvalidArgument;
  const auto target = Locate<Workstation>(workstation);
  if (target)
    target.Log(__func__, "%s, %d, %d, %d", target->OurName(ourAeTitle), isRecursive, mayDecompress, goesOnAfterFailure);
  target.Log(__func__, "%s", directory);
  return Export(target, [&](Workstation& found) {
    // The title and the directory go first, then the three options by position. Swapping two of
    // them would compile, since all are bool: a host that allows decompression might then get a
    // recursive upload instead.
    return found.UploadDirectory(ourAeTitle, directory,
                                 {isRecursive != 0, mayDecompress != 0, goesOnAfterFailure != 0});
  });
}

uint32_t ORVA_START_DICOM_UPLOAD_FILE_OPERATION(void* workstation, const char* ourAeTitle, const char* path,
                                                uint32_t mayDecompress) {
  // Both log lines of this export bear this name, which lacks the "FILE" of the export's own.
  // Whoever searches a log for single-file uploads has to look for this one, so __func__ can't
  // replace it without changing the log.
  constexpr char LoggedName[] = "ORVA_START_DICOM_UPLOAD_OPERATION";
  if (!AreSet(path)) return status::InvalidArgument;
  const auto target = Locate<Workstation>(workstation);
  if (target) target.Log(LoggedName, "%s, %d", target->OurName(ourAeTitle), mayDecompress);
  target.Log(LoggedName, "%s", path);
  return Export(target, [&](Workstation& found) {
    // A single file has no use for recursion or for going on after a failure. The option is set by
    // its name, and any other member keeps its default.
    return found.UploadFile(ourAeTitle, path, {.mayDecompress = mayDecompress != 0});
  });
}

// ---- The worklist

uint32_t ORVA_CREATE_DICOM_WORKLIST_CONNECTION(const char* host, uint32_t port, const char* theirAeTitle,
                                               const char* ourAeTitle, void** worklist) {
  // The template argument decides the type behind the handle, so the exports below have to look it
  // up as a Worklist too.
  return Create<Worklist>(__func__, {host, port, theirAeTitle, ourAeTitle}, worklist);
}

uint32_t ORVA_DESTROY_DICOM_WORKLIST_CONNECTION(void* worklist) {
  return LoggedExport(__func__, Withdraw<Worklist>(worklist), &Worklist::Destroy);
}

uint32_t ORVA_START_DICOM_WORKLIST_CONNECTION(void* worklist) {
  return LoggedExport(__func__, Locate<Worklist>(worklist), &Worklist::TestConnection);
}

uint32_t ORVA_STOP_DICOM_WORKLIST_CONNECTION(void* worklist) {
  return LoggedExport(__func__, Locate<Worklist>(worklist), DoNothing);
}

uint32_t ORVA_SET_DICOM_WORKLIST_QUERY_OPERATION_CONDITION_100(void* worklist, const char* patientId,
                                                               const char* patientName, const char* accessionNumber,
                                                               const char* date, const char* modality,
                                                               const char* stationAeTitle, const char* time,
                                                               const char* physician,
                                                               const char* requestedProcedureId) {
  // These nine texts follow the worklist's own condition, which differs from the archive's: the
  // sixth is the station's title, where the archive has the birth date. Each place has an
  // argument, so no null is needed as a filler.
  return SetCondition<char>(__func__, Locate<Worklist>(worklist), &Worklist::SetCondition, patientId, patientName,
                            accessionNumber, date, modality, stationAeTitle, time, physician, requestedProcedureId);
}

uint32_t ORVA_SET_DICOM_WORKLIST_QUERY_OPERATION_CONDITION_192(void* worklist, const char16_t* patientId,
                                                               const char16_t* patientName,
                                                               const char16_t* accessionNumber, const char16_t* date,
                                                               const char16_t* modality, const char16_t* stationAeTitle,
                                                               const char16_t* time, const char16_t* physician,
                                                               const char16_t* requestedProcedureId) {
  // The order has to match the Latin-1 export above, as both fill the same condition by position.
  return SetCondition<char16_t>(__func__, Locate<Worklist>(worklist), &Worklist::SetCondition, patientId, patientName,
                                accessionNumber, date, modality, stationAeTitle, time, physician, requestedProcedureId);
}

uint32_t ORVA_REGISTER_DICOM_WORKLIST_QUERY_RESULT_CALLBACK_100(void* worklist, ORVA_DICOM_RESULT_CALLBACK_100 callback,
                                                                void* user) {
  // As with the archive, this slot is separate from the Unicode one below.
  return Register(__func__, Locate<Worklist>(worklist), &Worklist::latin1Result, callback, user);
}

uint32_t ORVA_REGISTER_DICOM_WORKLIST_QUERY_RESULT_CALLBACK_192(void* worklist, ORVA_DICOM_RESULT_CALLBACK_192 callback,
                                                                void* user) {
  return Register(__func__, Locate<Worklist>(worklist), &Worklist::unicodeResult, callback, user);
}

uint32_t ORVA_START_DICOM_WORKLIST_QUERY_OPERATION(void* worklist, uint32_t namesByTag, uint32_t allInOne,
                                                   uint32_t asJson) {
  // No title is passed here, so nothing has to be asked of the object for the log line, and
  // LoggedExport can do it all. It isn't given the three flags, so they are missing from its line.
  return LoggedExport(__func__, Locate<Worklist>(worklist), [&](Worklist& found) {
    return found.Query({namesByTag != 0, allInOne != 0, asJson != 0});
  });
}

uint32_t ORVA_STOP_DICOM_WORKLIST_QUERY_OPERATION(void* worklist) {
  // The query has ended by the time its start returns, so there is nothing to stop.
  return LoggedExport(__func__, Locate<Worklist>(worklist), DoNothing);
}
