#include "companions/medical/dicom/instance.h"

#include "companions/bytes.h"
#include "companions/medical/text.h"
#include "companions/net/encoding.h"
#include "platform/ini_file.h"
#include "platform/program.h"

#include <algorithm>
#include <span>

namespace orva::medical {
namespace {

constexpr char SettingsSection[] = "DCM_INFO";

struct Setting {
  const char* keyword;
  bool isRequired = false;       // it must be there, if only empty
  const char* choices = nullptr; // the values that are allowed, a letter each
};
constexpr Setting patientAndStudy[] = {
    {"PatientName", true},
    {"PatientID", true},
    {"PatientBirthDate", true},
    {"PatientSex", true, "MFO"},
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
    {"Laterality", true, "LR"},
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

platform::IniFile ReadSettings() {
  return platform::IniFile::Read(platform::ProgramDirectory() + "/DICOM.INI").value_or(platform::IniFile());
}

// DCMTK checks neither the length nor the characters of a value in UTF-8.
bool FitsText(const DcmVR& vr, std::string_view value) {
  const bool isName = vr.getEVR() == EVR_PN, isFreeText = vr.getEVR() == EVR_LT || vr.getEVR() == EVR_ST;
  if (!isFreeText && std::ranges::any_of(value, [](char letter) { return uint8_t(letter) < ' ' || letter == '\\'; }))
    return false;
  constexpr size_t LongestNameGroup = 64;
  return std::ranges::all_of(net::Split(value, isName ? '=' : '\0'), [&](std::string_view part) {
    return platform::Utf16(part).size() <= (isName ? LongestNameGroup : vr.getMaxValueLength());
  });
}

// A value that archives would refuse, or that would file the image under another patient if it were cut, is an error.
Result Apply(const platform::IniFile& settings, std::span<const Setting> rows, DcmDataset& dataset) {
  for (const Setting& row : rows) {
    const std::string value = GuessUtf8(settings.Text(SettingsSection, row.keyword));
    const DcmTag tag = TagOf(row);
    if (!value.empty() || row.isRequired) Put(dataset, {{tag, value}});
    if (value.empty()) continue;
    DcmElement* element = nullptr;
    const bool isChoice = !row.choices || (value.size() == 1 && std::strchr(row.choices, value[0]));
    if (!isChoice || !FitsText(tag.getVR(), value) || dataset.findAndGetElement(tag, element).bad() ||
        element->checkValue().bad())
      return Fail(Result::InvalidArgument, "DICOM.INI", std::string(row.keyword) + " has a value that DICOM forbids");
  }
  return Result::Done;
}

std::string Element(const DcmTagKey& tag, std::string_view vrAndReserved, uint32_t length) {
  const auto littleEndian = [](uint32_t value) { return std::string{char(value), char(value >> 8)}; };
  return (littleEndian(tag.getGroup()) + littleEndian(tag.getElement())).append(vrAndReserved) + littleEndian(length) +
         littleEndian(length >> 16);
}

constexpr std::string_view OtherBytes("OB\0\0", 4);

uint32_t Even(uint64_t bytes) { return uint32_t(bytes + bytes % 2); }

} // namespace

// A UID is made of a random UUID, which needs no registered root. All have the same length.
std::string NewUid() {
  std::string bytes = net::RandomBytes(16);
  bytes[0] = char(bytes[0] | 0x80);
  bytes[6] = char((bytes[6] & 0x0F) | 0x40);
  bytes[8] = char((bytes[8] & 0x3F) | 0x80);
  auto number = ReadBigEndian<unsigned __int128>(bytes);
  std::string digits;
  for (; number; number /= 10) digits.insert(digits.begin(), char('0' + number % 10));
  return "2.25." + digits;
}

std::string ReadSetting(const char* key) { return GuessUtf8(ReadSettings().Text(SettingsSection, key)); }

void CopyPatientAndStudy(DcmItem& from, DcmItem& to) {
  from.findAndInsertCopyOfElement(DCM_SpecificCharacterSet, &to);
  for (const Setting& row : patientAndStudy) from.findAndInsertCopyOfElement(TagOf(row), &to);
}

Result Instance::Open(const char* modality) {
  StartToolkit();
  const std::string now = LocalTimeText("%Y%m%d %H%M%S"), date = now.substr(0, now.find(' ')),
                    time = now.substr(date.size() + 1);
  Put(dataset, {{DCM_SpecificCharacterSet, "ISO_IR 192"},
                {DCM_StudyInstanceUID, NewUid()},
                {DCM_StudyDate, date},
                {DCM_StudyTime, time},
                {DCM_StudyID, "1"},
                {DCM_SeriesInstanceUID, NewUid()},
                {DCM_SeriesNumber, "1"},
                {DCM_Modality, modality},
                {DCM_ContentDate, date},
                {DCM_ContentTime, time},
                {DCM_PatientOrientation}});
  BecomeNext();
  const platform::IniFile settings = ReadSettings();
  const Result result = Apply(settings, patientAndStudy, dataset);
  return result == Result::Done ? Apply(settings, seriesAndEquipment, dataset) : result;
}

void Instance::BecomeNext() {
  Put(dataset, {{DCM_SOPInstanceUID, NewUid()}, {DCM_InstanceNumber, std::to_string(++number)}});
  for (const DcmTagKey& tag : {DCM_LossyImageCompression, DCM_LossyImageCompressionMethod, DCM_PlanarConfiguration})
    dataset.findAndDeleteElement(tag);
}

void Instance::Describe(const char* classUid, uint32_t width, uint32_t height, const char* photometric) {
  const bool isGray = std::string_view(photometric).starts_with("MONOCHROME");
  Put(dataset, {{DCM_SOPClassUID, classUid},
                {DCM_Columns, std::to_string(width)},
                {DCM_Rows, std::to_string(height)},
                {DCM_PhotometricInterpretation, photometric},
                {DCM_SamplesPerPixel, isGray ? "1" : "3"},
                {DCM_BitsAllocated, "8"},
                {DCM_BitsStored, "8"},
                {DCM_HighBit, "7"},
                {DCM_PixelRepresentation, "0"}});
  if (!isGray) Put(dataset, {{DCM_PlanarConfiguration, "0"}});
}

void Instance::MarkLossy(const char* method) {
  Put(dataset, {{DCM_LossyImageCompression, "01"}, {DCM_LossyImageCompressionMethod, method}});
}

std::string Instance::Header(const char* syntaxUid) {
  return FileHeader(TextOf(dataset, DCM_SOPClassUID), TextOf(dataset, DCM_SOPInstanceUID), syntaxUid) +
         Serialize(dataset);
}

std::string NativePixelsStart(uint64_t bytes) { return Element(DCM_PixelData, OtherBytes, Even(bytes)); }
std::string NativePixelsEnd(uint64_t bytes) { return std::string(bytes % 2, '\0'); }

std::string FragmentStart(uint64_t bytes) {
  const std::string emptyOffsetTable = Element(DCM_Item, "", 0);
  return Element(DCM_PixelData, OtherBytes, DCM_UndefinedLength) + emptyOffsetTable +
         Element(DCM_Item, "", Even(bytes));
}

std::string FragmentEnd(uint64_t bytes) {
  return NativePixelsEnd(bytes) + Element(DCM_SequenceDelimitationItem, "", 0);
}

} // namespace orva::medical
