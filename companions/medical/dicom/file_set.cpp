// A file-set for removable media has DICOMDIR and DICOM/<8 characters>/<8 characters>. Its names may have neither dots
// nor small letters, so the files are copied.
#include "companions/ascii.h"
#include "companions/log.h"
#include "companions/medical/dicom/toolkit.h"
#include "companions/medical/dicom_files.h"
#include "companions/medical/new_file.h"
#include "companions/net/encoding.h"

#include <algorithm>
#include <fstream>
#include <map>

#include <dcmtk/dcmdata/dcddirif.h>
#include <dcmtk/dcmdata/dcvrcs.h>
#include <fcntl.h>
#include <unistd.h>

namespace orva::medical {
namespace {

namespace fs = std::filesystem;

constexpr char FilesDirectory[] = "DICOM";

// The same UID always gets the same name, so that packing again adds only what is new.
std::string NameOf(const std::string& uid) {
  constexpr std::string_view Letters = "0123456789ABCDEFGHIJKLMNOPQRSTUV";
  std::string name = net::Sha256(uid).substr(0, 8);
  for (char& letter : name) letter = Letters[uint8_t(letter) % Letters.size()];
  return name;
}

Result Copy(const std::string& from, const std::string& to) {
  NewFile copy(to);
  std::ifstream source(from, std::ios::binary);
  for (std::string piece(1 << 20, '\0'); source.read(piece.data(), std::streamsize(piece.size())).gcount();)
    if (!copy.Append({piece.data(), size_t(source.gcount())})) return copy.Commit();
  if (!source.eof()) return Fail(Result::Unreadable, from, "read error");
  copy.Close(); // all copies are synced together
  const Result result = copy.Commit();
  std::error_code ignored;
  if (const auto time = fs::last_write_time(from, ignored); !ignored) fs::last_write_time(to, time, ignored);
  return result;
}

// The first file of a patient gives the name for all of them, which may have been corrected since: the newest counts.
void SortByAge(std::vector<fs::path>& files) {
  std::error_code ignored;
  std::map<fs::path, fs::file_time_type> times;
  for (const fs::path& file : files) times[file] = fs::last_write_time(file, ignored);
  std::ranges::stable_sort(files, std::ranges::greater(), [&](const fs::path& file) { return times[file]; });
}

// DCMTK reads files by their names, and refuses those that lack what a DICOMDIR needs. Of these it gets a copy of the
// header that has it. There a study stands for its patient, or each of its files would have one of its own.
using ReadHeader = std::function<OFCondition(const char* name, const char* directory)>;
OFCondition WithWholeHeader(const fs::path& name, const fs::path& directory, const fs::path& root,
                            const ReadHeader& read) {
  DcmFileFormat header;
  if (const OFCondition loaded = LoadFile(directory / name, header, DCM_PixelData); loaded.bad()) return loaded;
  DcmDataset& dataset = *header.getDataset();
  bool isWhole = true;
  const auto add = [&](const DcmTagKey& tag, const std::string& value) {
    Put(dataset, {{tag, value}});
    isWhole = false;
  };
  if ((TextOf(dataset, DCM_PatientID) + TextOf(dataset, DCM_PatientName)).empty())
    add(DCM_PatientID, TextOf(dataset, DCM_StudyInstanceUID));
  if (!dataset.tagExists(DCM_PatientName)) add(DCM_PatientName, "");
  if (TextOf(dataset, DCM_Modality).empty()) add(DCM_Modality, "OT");
  if (isWhole) return read(name.c_str(), directory.c_str());
  const fs::path copies = root / ".headers", copy = copies / name; // no name of a member
  if (MakeDirectory(copy.parent_path()) != Result::Done) return EC_InvalidFilename;
  OFCondition state = header.saveFile(copy.c_str(), dataset.getOriginalXfer());
  if (state.good()) state = read(name.c_str(), copies.c_str());
  std::error_code ignored;
  fs::remove_all(copies, ignored);
  return state;
}

// A study may have private objects of the device's maker, which no DICOMDIR can list. They must not keep the pictures
// off the disc.
void LogLeftOut(const fs::path& path, const std::string& why) {
  CompanionLog("Medical: %s: left out of the file-set: %s", path.c_str(), why.c_str());
}

// All files are checked before the first is copied: one that is damaged, or that no DICOMDIR can list, must not get
// into the set.
Result CopyIntoSet(DicomDirInterface& checker, const std::string& source, const fs::path& root) {
  std::vector<fs::path> paths;
  if (const Result result = ListFiles(source, /*isRecursive=*/true, &paths); result != Result::Done) return result;
  std::vector<std::pair<fs::path, fs::path>> copies;
  for (const fs::path& path : paths) {
    const FileIdentity identity = IdentifyFile(path);
    if (identity.kind == FileIdentity::Kind::Other) continue;
    DcmFileFormat file;
    OFCondition state = LoadFile(path, file), listing = EC_Normal;
    if (state.good())
      state = WithWholeHeader(path.filename(), fs::absolute(path).parent_path(), root,
                              [&](const char* name, const char* directory) {
                                listing = checker.checkDicomFile(name, directory, /*checkFilename=*/false);
                                return EC_Normal;
                              });
    if (state.bad()) return Fail(Result::Unreadable, path, state.text());
    if (listing.bad() || identity.kind != FileIdentity::Kind::Instance) {
      LogLeftOut(path, listing.bad() ? listing.text() : "it has no UIDs");
      continue;
    }
    const std::string seriesUid = TextOf(*file.getDataset(), DCM_SeriesInstanceUID);
    copies.emplace_back(path, root / FilesDirectory / NameOf(seriesUid) / NameOf(identity.instanceUid));
  }
  if (copies.empty()) return Fail(Result::NothingFound, source, "no DICOM files for a file-set");
  for (const auto& [from, to] : copies) {
    if (const Result result = MakeDirectory(to.parent_path()); result != Result::Done) return result;
    if (const Result result = Copy(from, to); result != Result::Done) return result;
  }
  return Result::Done;
}

// The stick may be pulled out next. To sync each file takes longer than to copy it, and a study has thousands.
Result Sync(const fs::path& root) {
  const int directory = open(root.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  const bool areCopiesOnDisk = directory >= 0 && syncfs(directory) == 0;
  if (directory >= 0) close(directory);
  platform::OutputFile index; // some file systems heed only the sync of a file
  const bool isOnDisk = areCopiesOnDisk && index.Open(root / "DICOMDIR") && index.Sync();
  return isOnDisk ? Result::Done : Fail(Result::Unwritable, root, "the disk has not stored all files");
}

void Configure(DicomDirInterface& index) {
  index.disableTransferSyntaxCheck(); // no media profile has images and video together
  index.enableInventMode();           // fills in numbers and IDs that a file may leave empty, but a DICOMDIR may not
  index.enableRetiredSOPClassSupport();
}

} // namespace

Result PackFileSet(const std::string& source, const std::string& directory, const std::string& fileSetId) {
  StartToolkit();
  const std::string id = UpperCase(net::Trim(fileSetId));
  if (DcmCodeString::checkStringValue(id, "1").bad() || id.find(' ') != id.npos || directory.empty())
    return Fail(Result::InvalidArgument, directory,
                "a file-set has a directory, and an ID of up to 16 letters, digits and underscores");
  DicomDirInterface index;
  Configure(index);
  const fs::path root = fs::absolute(directory);
  std::vector<fs::path> members;
  Result result = CopyIntoSet(index, source, root);
  if (result == Result::Done) result = ListFiles(root, /*isRecursive=*/true, &members);
  if (result != Result::Done) return result;
  SortByAge(members);

  // Whatever else in the directory can be a member stays one, so that a set from elsewhere loses nothing.
  OFCondition state = index.createNewDicomDir(DicomDirInterface::AP_GeneralPurpose, (root / "DICOMDIR").c_str(), id);
  for (const fs::path& member : members) {
    const fs::path name = member.lexically_relative(root);
    if (!index.isFilenameValid(name.c_str()) || IdentifyFile(member).kind != FileIdentity::Kind::Instance) continue;
    if (state.good())
      state = WithWholeHeader(name, root, root, [&](const char* file, const char* directory) {
        const OFCondition added = index.addDicomFile(file, directory);
        if (added.good() || index.checkDicomFile(file, directory).good()) return added;
        LogLeftOut(member, added.text());
        return OFCondition(EC_Normal);
      });
  }
  if (state.good()) state = index.writeDicomDir();
  return state.good() ? Sync(root) : Fail(Result::Unwritable, root / "DICOMDIR", state.text());
}

} // namespace orva::medical
