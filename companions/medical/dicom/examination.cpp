#include "companions/log.h"
#include "companions/medical/dicom/examination_content.h"
#include "companions/medical/dicom/instance.h"
#include "companions/medical/dicom_video.h"
#include "companions/medical/text.h"
#include "companions/net/encoding.h"
#include "platform/ini_file.h"
#include "platform/input_file.h"
#include "platform/leavable_thread.h"
#include "platform/program.h"
#include "platform/whole_file.h"

#include <algorithm>
#include <chrono>
#include <map>
#include <span>
#include <thread>

#include <dcmtk/dcmdata/dcdicent.h>
#include <dcmtk/dcmdata/dcdict.h>
#include <sys/stat.h>

namespace orva::medical {
namespace {

using namespace std::chrono_literals;

constexpr char FileName[] = "DICOM.INI", SettingsSection[] = "DCM_INFO";

struct Setting {
  const char* keyword;
  bool isRequired = false; // it must be there, if only empty
};
constexpr Setting patientAndStudy[] = {
    {"PatientName", true},
    {"PatientID", true},
    {"PatientBirthDate", true},
    {"PatientSex", true},
    {"IssuerOfPatientID"},
    {"PatientBirthTime"},
    {"OtherPatientNames"},
    {"PatientComments"},
    {"PatientAge"},
    {"PatientSize"},
    {"PatientWeight"},
    {"AdmissionID"},
    {"StudyInstanceUID"},
    {"StudyDate"},
    {"StudyTime"},
    {"StudyID"},
    {"StudyDescription"},
    {"AccessionNumber", true},
    {"ReferringPhysicianName", true},
    {"PhysiciansOfRecord"},
    {"NameOfPhysiciansReadingStudy"},
};
constexpr Setting seriesAndEquipment[] = {
    {"SeriesInstanceUID"},
    {"SeriesNumber"},
    {"SeriesDate"},
    {"SeriesTime"},
    {"SeriesDescription"},
    {"Modality"},
    {"Laterality", true},
    {"BodyPartExamined"},
    {"ProtocolName"},
    {"PerformingPhysicianName"},
    {"OperatorsName"},
    {"Manufacturer", true},
    {"ManufacturerModelName"},
    {"DeviceSerialNumber"},
    {"InstitutionName"},
    {"InstitutionAddress"},
    {"InstitutionalDepartmentName"},
    {"StationName"},
};

DcmTag TagOf(const Setting& setting) {
  DcmTag tag;
  Require(DcmTag::findTagFromName(setting.keyword, tag));
  return tag;
}

// ---- Reading the file

std::string SettingsPath() { return platform::ProgramDirectory() + "/" + FileName; }

// Says whether a file has changed.
struct Version {
  explicit Version(const std::string& path) { exists = stat(path.c_str(), &state) == 0; }
  bool operator==(const Version& other) const {
    return exists == other.exists && state.st_ino == other.state.st_ino && state.st_size == other.state.st_size &&
           state.st_mtim.tv_sec == other.state.st_mtim.tv_sec && state.st_mtim.tv_nsec == other.state.st_mtim.tv_nsec;
  }
  std::chrono::nanoseconds Age() const { // negative once the clock was set back
    const auto written = std::chrono::seconds(state.st_mtim.tv_sec) + std::chrono::nanoseconds(state.st_mtim.tv_nsec);
    return std::chrono::system_clock::now().time_since_epoch() - written;
  }

  struct stat state = {};
  bool exists = false;
};

struct Settings {
  platform::IniFile values;
  std::chrono::nanoseconds age = {}; // of the file
};

// Most programs empty the file or delete it, and then write it in one piece or in several. Half of it would be another
// patient, or nobody. So it must have been left alone for a moment, and for longer when it ends in the middle of a
// line, is empty or has gone.
std::chrono::milliseconds RestOf(std::string_view contents) {
  if (contents.empty()) return 1000ms;
  const bool isComplete = contents.ends_with('\n') || contents.ends_with(std::string_view("\n\0", 2)); // UTF-16
  return isComplete ? 20ms : 300ms;
}

Result ReadSettings(Settings* settings) {
  constexpr auto Longest = platform::Patience - 200ms, Pause = 5ms; // so long the start of a recording waits
  static std::atomic<bool> wasThere = false;                        // a host without settings never waits for any
  const std::string path = SettingsPath();
  const auto start = std::chrono::steady_clock::now();
  auto changed = start;
  for (Version seen(path); seen.exists || wasThere;) {
    wasThere = true;
    std::string contents;
    const platform::FileRead read = platform::ReadWholeFile(path, platform::IniFile::MaxBytes, &contents);
    const Version now(path);
    const auto time = std::chrono::steady_clock::now();
    const bool isUnchanged = now == seen;
    if (!isUnchanged) changed = time;
    seen = now;
    const std::chrono::milliseconds rest = RestOf(contents);
    const bool isOld = now.exists && std::chrono::abs(now.Age()) >= rest;
    if (isUnchanged && (isOld || time - changed >= rest)) {
      wasThere = now.exists;
      if (!now.exists) break;
      *settings = {platform::IniFile(contents), now.Age()};
      return read == platform::FileRead::Done ? Result::Done : Fail(Result::Unreadable, path, "it can't be read");
    }
    if (time - start > Longest) return Fail(Result::Unreadable, path, "it is being written all the time");
    std::this_thread::sleep_for(Pause);
  }
  return Result::Done; // there are no settings
}

// ---- Checking the values

// Returns whether the attribute would have more values than it may. A patient's ID that is cut at a backslash is that
// of another patient.
bool FallsApart(const DcmTag& tag, DcmElement& element) {
  const DcmDictEntry* const entry = dcmDataDict.rdlock().findEntry(tag, nullptr);
  const bool isSingle = entry && entry->getVMMax() == 1;
  dcmDataDict.rdunlock();
  return isSingle && element.getVM() > 1;
}

bool BreaksFile(const DcmTag& tag, const std::string& value, DcmElement& element) {
  constexpr size_t LongestUid = 64, LongestValue = UINT16_MAX - 1;
  if (tag.getEVR() == EVR_UI) return value.size() > LongestUid || value.find_first_not_of("0123456789.") != value.npos;
  return value.size() > LongestValue || FallsApart(tag, element);
}

// DCMTK doesn't check the length of a value in UTF-8.
bool IsRegular(const DcmTag& tag, const std::string& value, DcmElement& element) {
  return element.checkValue().good() && platform::Utf16(value).size() <= tag.getVR().getMaxValueLength();
}

// Worklists and insurance cards hold values that DICOM forbids, and archives take them. Only one that would damage the
// file, or put it under another patient or study, is an error.
Result Apply(const platform::IniFile& settings, std::span<const Setting> rows, DcmDataset& dataset) {
  for (const Setting& row : rows) {
    const std::string value = OnOneLine(GuessUtf8(settings.Text(SettingsSection, row.keyword)));
    const DcmTag tag = TagOf(row);
    if (!value.empty() || row.isRequired) Put(dataset, {{tag, value}});
    DcmElement* element = nullptr;
    if (value.empty() || dataset.findAndGetElement(tag, element).bad()) continue;
    if (BreaksFile(tag, value, *element))
      return Fail(Result::InvalidArgument, FileName, std::string(row.keyword) + " has a value that no file can hold");
    if (!IsRegular(tag, value, *element))
      CompanionLog("Medical: %s: %s is written as it is, though DICOM forbids that value", FileName, row.keyword);
  }
  return Result::Done;
}

// ---- What the files of a study have in common, which the host may make one by one

struct Moment {
  std::string date, time;
};

Moment Before(std::chrono::nanoseconds age) {
  using std::chrono::system_clock;
  const std::time_t time =
      system_clock::to_time_t(system_clock::now() - std::chrono::duration_cast<system_clock::duration>(age));
  const std::tm local = platform::LocalTimeAt(time);
  char date[16], clock[16];
  return {{date, std::strftime(date, sizeof date, "%Y%m%d", &local)},
          {clock, std::strftime(clock, sizeof clock, "%H%M%S", &local)}};
}

std::mutex namedLock; // guards the others
std::map<std::string, Moment> startsOfNamed;
std::map<std::string, uint32_t> countsOfNamed;

// A study has one date and one time, also past midnight. It began when the settings first named it, which a host that
// is started again may still find there.
Moment StartOf(const std::string& studyUid, std::chrono::nanoseconds ageOfSettings) {
  const bool isOfToday = ageOfSettings >= 0s && ageOfSettings < 24h;
  const std::lock_guard guard(namedLock);
  return startsOfNamed.try_emplace(studyUid, Before(isOfToday ? ageOfSettings : 0s)).first->second;
}

} // namespace

uint32_t NextIn(const std::string& uid) {
  const std::lock_guard guard(namedLock);
  return ++countsOfNamed[uid];
}

void CopyPatientAndStudy(DcmItem& from, DcmItem& to) {
  from.findAndInsertCopyOfElement(DCM_SpecificCharacterSet, &to);
  for (const Setting& row : patientAndStudy) from.findAndInsertCopyOfElement(TagOf(row), &to);
}

Examination::Examination() = default;
Examination::~Examination() = default;

std::shared_ptr<Examination> Examination::Of(const std::string& path) {
  DcmFileFormat file;
  if (LoadFile(path, file, DCM_PixelData).bad()) return nullptr;
  DcmDataset& dataset = *file.getDataset();
  const auto examination = std::make_shared<Examination>();
  std::call_once(examination->once, [&] {
    examination->content = std::make_unique<Content>();
    DcmDataset& attributes = examination->content->attributes;
    CopyPatientAndStudy(dataset, attributes);
    for (const Setting& row : seriesAndEquipment) dataset.findAndInsertCopyOfElement(TagOf(row), &attributes);
    for (const DcmTagKey& tag : {DCM_ContentDate, DCM_ContentTime})
      dataset.findAndInsertCopyOfElement(tag, &attributes);
    examination->content->stillsSeriesUid = NewUid();
    examination->result = Result::Done;
  });
  const uint32_t number = net::ParseNumber<uint32_t>(net::Trim(TextOf(dataset, DCM_InstanceNumber))).value_or(1);
  examination->recordedFiles = std::max(number, 1u) - 1;
  return examination;
}

std::shared_ptr<Examination> Examination::OfPicturesFrom(const std::string& video) {
  platform::InputFile file;
  if (!file.Open(video) || FindVideo(video, file).empty()) return nullptr;
  auto examination = Of(video);
  if (examination) examination->TakeNumber(); // the pictures come after it, in a series beside its own
  return examination;
}

Result Examination::Settle() {
  std::call_once(once, [&] {
    StartToolkit();
    Settings file;
    result = ReadSettings(&file);
    const platform::IniFile& settings = file.values;
    if (result != Result::Done) return;
    content = std::make_unique<Content>();
    const std::string study = settings.Text(SettingsSection, "StudyInstanceUID");
    content->hasNamedSeries = !settings.Text(SettingsSection, "SeriesInstanceUID").empty();
    const bool isAmongOthers = !study.empty() && !content->hasNamedSeries;
    DcmDataset& attributes = content->attributes;
    Put(attributes, {{DCM_SpecificCharacterSet, "ISO_IR 192"},
                     {DCM_StudyInstanceUID, NewUid()},
                     {DCM_StudyID, "1"},
                     {DCM_SeriesInstanceUID, NewUid()},
                     {DCM_SeriesNumber,
                      std::to_string(isAmongOthers ? 2 * NextIn(study) - 1 : 1)}}); // snapshots have the even ones
    result = Apply(settings, patientAndStudy, attributes);
    if (result == Result::Done) result = Apply(settings, seriesAndEquipment, attributes);
    if (result != Result::Done) return;
    if (TextOf(attributes, DCM_PatientName).empty() && TextOf(attributes, DCM_PatientID).empty())
      CompanionLog("Medical: %s names no patient", SettingsPath().c_str());
    const auto [date, time] = study.empty() ? Before(/*age=*/0ns) : StartOf(study, file.age);
    if (!attributes.tagExists(DCM_StudyDate)) Put(attributes, {{DCM_StudyDate, date}});
    if (!attributes.tagExists(DCM_StudyTime)) Put(attributes, {{DCM_StudyTime, time}});
    content->stillsSeriesUid = NewUid();
    content->annotations = GuessUtf8(settings.Text(SettingsSection, "METADATA"));
  });
  return result;
}

} // namespace orva::medical
