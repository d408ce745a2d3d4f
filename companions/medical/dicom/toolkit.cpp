#include "companions/medical/dicom/toolkit.h"

#include "companions/log.h"
#include "companions/medical/dicom/jpeg2000.h"
#include "platform/exit_order.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <mutex>
#include <optional>
#include <system_error>

#include <dcmtk/dcmdata/dcdict.h>
#include <dcmtk/dcmdata/dcistrmb.h>
#include <dcmtk/dcmdata/dcistrmf.h>
#include <dcmtk/dcmdata/dcmetinf.h>
#include <dcmtk/dcmdata/dcrledrg.h>
#include <dcmtk/dcmjpeg/djdecode.h>
#include <dcmtk/dcmjpls/djdecode.h>
#include <dcmtk/oflog/oflog.h>

namespace orva::medical {
namespace {

// Keeps the parser from what a few kilobytes of input could do.
// - It recurses into nested sequences without a limit, which would overflow the host's stack. It asks its stream
//   for the status at every level, and this one fails when that is too far down.
// - A deflated dataset may grow a thousandfold, and one of many small elements takes another twenty times that. So what
//   comes out of the filter is limited, and so is the number of reads, of which each element needs a few. Of what a
//   peer answers, those count from the start.
template <class Stream>
class Limited final : public Stream {
 public:
  template <class... Arguments>
  explicit Limited(uint64_t mostInflated, Arguments... arguments) : Stream(arguments...), mostInflated(mostInflated) {}
  void CountReads(uint64_t most) { readsLeft = most; }
  uint64_t ReadsLeft() const { return *readsLeft; }

  OFBool good() const override { return status().good(); }
  OFCondition status() const override {
    constexpr uintptr_t MaxStackBytes = 128 << 10; // more than a hundred levels
    isBeyond = isBeyond || start > uintptr_t(__builtin_frame_address(0)) + MaxStackBytes;
    return isBeyond ? OFCondition(EC_CorruptedData) : Stream::status();
  }
  OFCondition installCompressionFilter(E_StreamCompression type) override {
    constexpr uint64_t MostReads = 2'000'000;
    isInflating = true;
    readsLeft = readsLeft.value_or(MostReads);
    return Stream::installCompressionFilter(type);
  }
  offile_off_t read(void* to, offile_off_t count) override { return Admit(count) ? Stream::read(to, count) : 0; }
  offile_off_t skip(offile_off_t count) override { return Admit(count) ? Stream::skip(count) : 0; }

 private:
  bool Admit(offile_off_t count) {
    isBeyond = isBeyond || (isInflating && uint64_t(Stream::tell()) + uint64_t(count) > mostInflated) ||
               (readsLeft && !*readsLeft);
    if (readsLeft && !isBeyond) --*readsLeft;
    return !isBeyond;
  }

  const uintptr_t start = uintptr_t(__builtin_frame_address(0));
  const uint64_t mostInflated;
  std::optional<uint64_t> readsLeft;
  bool isInflating = false;
  mutable bool isBeyond = false;
};

// Masks of few colors shrink a lot. What comes before the UIDs and the pixels is never long.
uint64_t MostInflatedBytes(uint64_t storedBytes, const DcmTagKey& end) {
  constexpr uint64_t MostOfHeader = 16 << 20, AlwaysAllowed = 128 << 20, MostRatio = 20;
  return end == DCM_UndefinedTagKey ? AlwaysAllowed + MostRatio * storedBytes : MostOfHeader;
}

template <class Object>
OFCondition Parse(Object& object, DcmInputStream& stream, E_TransferSyntax syntax, const DcmTagKey& end) {
  if (!stream.good()) return stream.status();
  object.transferInit();
  const OFCondition result = object.readUntilTag(stream, syntax, EGL_noChange, DCM_MaxReadLength, end);
  object.transferEnd();
  return stream.good() ? result : stream.status();
}

bool HasFileMagic(const std::string& path) {
  char start[DCM_PreambleLen + DCM_MagicLen] = {};
  std::error_code ignored;
  if (std::filesystem::is_other(path, ignored)) return false; // a pipe would block
  std::ifstream file(path, std::ios::binary);
  if (!file) return true; // it may well have: a file that can't be read must not be passed over in silence
  file.read(start, sizeof start);
  return std::string_view(start + DCM_PreambleLen, DCM_MagicLen) == DCM_Magic;
}

std::string Write(DcmItem& item) {
  std::string bytes;
  OutputStream stream([&](std::string_view more) { bytes += more; });
  item.transferInit();
  const OFCondition result = item.write(stream, EXS_LittleEndianExplicit, EET_ExplicitLength, nullptr);
  item.transferEnd();
  Require(result);
  return bytes;
}

// DCMTK reads it from a file at its first use. Where that finds the process at its limit of open files, the dictionary
// would be missing for good.
void LoadDictionary() {
  if (dcmDataDict.isDictionaryLoaded()) return;
  dcmDataDict.wrlock().reloadDictionaries(/*loadBuiltin=*/true, /*loadExternal=*/true); // only one of them exists
  dcmDataDict.wrunlock();
  if (dcmDataDict.isDictionaryLoaded()) return;
  throw std::system_error(std::make_error_code(std::errc::resource_unavailable_try_again),
                          "the data dictionary of DCMTK can't be read");
}

} // namespace

void StartToolkit() {
  static std::once_flag once;
  std::call_once(once, [] {
    // DCMTK's log would go to standard error, with patient data in it.
    OFLog::getLogger("dcmtk").setLogLevel(OFLogger::OFF_LOG_LEVEL);
    DcmRLEDecoderRegistration::registerCodecs();
    DJDecoderRegistration::registerCodecs();
    DJLSDecoderRegistration::registerCodecs();
    RegisterJpeg2000Decoder();
    platform::ExitBeforeUsedLibraries();
  });
  LoadDictionary();
}

void Require(const OFCondition& result) {
  if (result.good()) return;
  CompanionLog("Medical: DCMTK: %s", result.text());
  throw std::runtime_error(result.text());
}

OFCondition LoadFile(const std::string& path, DcmFileFormat& file, const DcmTagKey& end, uint64_t* valueStart) {
  StartToolkit();
  std::error_code error;
  if (!std::filesystem::is_regular_file(path, error)) return EC_InvalidFilename;
  const uint64_t size = std::filesystem::file_size(path, error);
  if (error) return EC_InvalidFilename;
  Limited<DcmInputFileStream> stream(MostInflatedBytes(size, end), path.c_str());
  const OFCondition result = Parse(file, stream, EXS_Unknown, end);
  if (valueStart) *valueStart = uint64_t(stream.tell());
  return result.good() && file.getDataset()->isEmpty() ? EC_CorruptedData : result;
}

OFCondition ParseDataset(std::string_view bytes, E_TransferSyntax syntax, DcmDataset& dataset, AnswerBudget& budget) {
  Limited<DcmInputBufferStream> stream(MostInflatedBytes(bytes.size(), DCM_UndefinedTagKey));
  if (!bytes.empty()) stream.setBuffer(bytes.data(), offile_off_t(bytes.size()));
  stream.setEos();
  stream.CountReads(budget.readsAndValues - std::min<uint64_t>(std::ranges::count(bytes, '\\'), budget.readsAndValues));
  const OFCondition result = Parse(dataset, stream, syntax, DCM_UndefinedTagKey);
  budget.readsAndValues = stream.ReadsLeft();
  return result;
}

FileIdentity IdentifyFile(const std::string& path) {
  using enum FileIdentity::Kind;
  DcmFileFormat file;
  const bool isRead = LoadFile(path, file, DCM_StudyDate).good(); // the UIDs come before it
  DcmDataset& dataset = *file.getDataset();
  const std::string classUid = TextOf(dataset, DCM_SOPClassUID), instanceUid = TextOf(dataset, DCM_SOPInstanceUID);
  constexpr size_t LongestUid = 64;
  const auto isUid = [](const std::string& text) { return !text.empty() && text.size() <= LongestUid; };
  if (isRead && isUid(classUid) && isUid(instanceUid))
    return {Instance, path, classUid, instanceUid, dataset.getOriginalXfer()};
  const bool isDirectory = TextOf(*file.getMetaInfo(), DCM_MediaStorageSOPClassUID) == UID_MediaStorageDirectoryStorage;
  return {!isDirectory && HasFileMagic(path) ? Damaged : Other, path};
}

offile_off_t OutputStream::write(const void* bytes, offile_off_t count) {
  sink({static_cast<const char*>(bytes), size_t(count)});
  return count;
}

std::string FileHeader(const std::string& classUid, const std::string& instanceUid, const char* syntaxUid) {
  DcmMetaInfo meta;
  Put(meta, {{DCM_FileMetaInformationVersion, "00\\01"},
             {DCM_MediaStorageSOPClassUID, classUid},
             {DCM_MediaStorageSOPInstanceUID, instanceUid},
             {DCM_TransferSyntaxUID, syntaxUid},
             {DCM_ImplementationClassUID, OFFIS_IMPLEMENTATION_CLASS_UID},
             {DCM_ImplementationVersionName, OFFIS_DTK_IMPLEMENTATION_VERSION_NAME}});
  const Uint32 length = meta.getLength(EXS_LittleEndianExplicit, EET_ExplicitLength);
  Put(meta, {{DCM_FileMetaInformationGroupLength, std::to_string(length)}});
  return Write(meta);
}

std::string Serialize(DcmDataset& dataset) { return Write(dataset); }

std::string TextOf(DcmItem& item, const DcmTagKey& tag) {
  OFString text;
  return item.findAndGetOFStringArray(tag, text).good() ? text : "";
}

void Put(DcmItem& item, std::initializer_list<Attribute> attributes) {
  for (const auto& [tag, value] : attributes)
    Require(value.empty() ? item.insertEmptyElement(tag) : item.putAndInsertString(tag, value.c_str()));
}

DcmItem& AddItem(DcmItem& parent, const DcmTagKey& sequence, std::initializer_list<Attribute> attributes) {
  constexpr long Append = -2;
  DcmItem* item = nullptr;
  Require(parent.findOrCreateSequenceItem(sequence, item, Append));
  Put(*item, attributes);
  return *item;
}

} // namespace orva::medical
