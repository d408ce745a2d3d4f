#include "companions/medical/dicom/association.h"
#include "companions/medical/dicom/toolkit_version.h"
#include "companions/medical/dicom_network.h"
#include "companions/medical/new_file.h"

#include <set>
#include <span>

namespace orva::medical {
namespace {

using Files = std::span<const FileIdentity>;

// Every archive takes the second; the first keeps the types of private attributes.
constexpr E_TransferSyntax plainSyntaxes[] = {EXS_LittleEndianExplicit, EXS_LittleEndianImplicit};

// An archive answers when it has stored the file, which takes a while for gigabytes.
std::chrono::milliseconds StorageTimeout(const std::string& path) {
  constexpr uintmax_t SlowestBytesPerSecond = 8 << 20;
  std::error_code error;
  const uintmax_t bytes = std::filesystem::file_size(path, error);
  return PeerTimeout() + std::chrono::seconds(error ? 0 : bytes / SlowestBytesPerSecond);
}

class Upload {
 public:
  Upload(const Peer& peer, const UploadOptions& options, const TransferProgress& progress, size_t total)
      : peer(peer), options(options), progress(progress), total(uint32_t(total)) {}

  Result Run(Files files) {
    while (!files.empty() && !isOver) {
      std::vector<Context> contexts;
      const size_t count = Propose(files, &contexts);
      SendOnOneAssociation(files.first(count), contexts);
      files = files.subspan(count);
    }
    return firstFailure;
  }

 private:
  // The file's own syntax comes first.
  std::vector<E_TransferSyntax> SyntaxesFor(const FileIdentity& file) const {
    if (file.kind != FileIdentity::Kind::Instance) return {};
    if (IsEncapsulated(file.syntax) && !options.mayDecompress) return {file.syntax};
    return {file.syntax, plainSyntaxes[0], plainSyntaxes[1]};
  }

  // Returns how many of the files fit the contexts of one association.
  size_t Propose(Files files, std::vector<Context>* contexts) const {
    std::set<std::pair<std::string, E_TransferSyntax>> proposed;
    size_t count = 0;
    for (; count < files.size() && contexts->size() + 1 + std::size(plainSyntaxes) <= MaxContexts; ++count)
      for (const E_TransferSyntax syntax : SyntaxesFor(files[count]))
        if (proposed.emplace(files[count].classUid, syntax).second)
          contexts->push_back({files[count].classUid, {DcmXfer(syntax).getXferID()}});
    return count;
  }

  void SendOnOneAssociation(Files files, const std::vector<Context>& contexts) {
    Association association(peer);
    const Result opened = contexts.empty() ? Result::Done : association.Request(contexts);
    if (opened != Result::Done && opened != Result::NotSupported) return End(opened);
    for (const FileIdentity& file : files) {
      const Result result = Send(association, file);
      const bool goesOn = progress({file.path, file.instanceUid, ++done, total, result != Result::Done});
      if (firstFailure == Result::Done) firstFailure = result;
      const bool isFaultOfFile =
          result == Result::Unreadable || result == Result::NotSupported || result == Result::Refused;
      if (result != Result::Done && !(isFaultOfFile && options.goesOnAfterFailure)) return End(result);
      if (!goesOn && done < total) return End(Fail(Result::Cancelled, peer, "the host has cancelled the upload"));
    }
  }

  void End(Result result) {
    firstFailure = result; // it outweighs the faults of single files
    isOver = true;
  }

  Result Send(Association& association, const FileIdentity& identity) const {
    if (identity.kind != FileIdentity::Kind::Instance)
      return Fail(Result::Unreadable, identity.path, "missing, damaged or no DICOM instance");
    for (const E_TransferSyntax syntax : SyntaxesFor(identity)) {
      const T_ASC_PresentationContextID context = association.FindContext(identity.classUid, syntax);
      if (!context) continue;
      DcmFileFormat file;
      if (const OFCondition read = LoadFile(identity.path, file); read.bad())
        return Fail(Result::Unreadable, identity.path, read.text());
      DcmDataset& dataset = *file.getDataset();
      if (syntax != identity.syntax && IsEncapsulated(identity.syntax) && IsSafeToDecode(dataset))
        dataset.chooseRepresentation(syntax, nullptr);
      if (!dataset.canWriteXfer(syntax))
        return Fail(Result::NotSupported, identity.path, "the archive refuses its compression, which can't be undone");
      return Store(association, context, identity, dataset);
    }
    return Fail(Result::NotSupported, identity.path, "the archive refuses its class or its transfer syntax");
  }

  static Result Store(Association& association, T_ASC_PresentationContextID context, const FileIdentity& identity,
                      DcmDataset& dataset) {
    Message request(DIMSE_C_STORE_RQ), response;
    request.context = context;
    T_DIMSE_C_StoreRQ& store = request.msg.CStoreRQ;
    store.MessageID = association.BeginRequest();
    store.DataSetType = DIMSE_DATASET_PRESENT;
    CopyText(store.AffectedSOPClassUID, identity.classUid);
    CopyText(store.AffectedSOPInstanceUID, identity.instanceUid);
    if (const Result result = association.Send(request, &dataset); result != Result::Done) return result;
    if (const Result result = association.Receive(&response, StorageTimeout(identity.path)); result != Result::Done)
      return result;
    const T_DIMSE_C_StoreRSP& answer = response.msg.CStoreRSP;
    if (response.CommandField != DIMSE_C_STORE_RSP || answer.MessageIDBeingRespondedTo != store.MessageID)
      return association.Break("the response is not to our C-STORE");
    association.EndRequest();
    // After a warning the archive has the file, perhaps with attributes changed.
    const bool isStored = answer.DimseStatus == STATUS_Success || DICOM_WARNING_STATUS(answer.DimseStatus);
    return isStored ? Result::Done : association.Refusal("C-STORE", answer.DimseStatus);
  }

  const Peer& peer;
  const UploadOptions& options;
  const TransferProgress& progress;
  const uint32_t total;
  uint32_t done = 0;
  Result firstFailure = Result::Done;
  bool isOver = false;
};

} // namespace

Result UploadFile(const Peer& peer, const std::string& path, const UploadOptions& options,
                  const TransferProgress& progress) {
  const FileIdentity files[] = {IdentifyFile(path)};
  return Upload(peer, options, progress, 1).Run(files);
}

Result UploadDirectory(const Peer& peer, const std::string& directory, const UploadOptions& options,
                       const TransferProgress& progress) {
  std::vector<std::filesystem::path> paths;
  if (const Result result = ListFiles(directory, options.isRecursive, &paths); result != Result::Done) return result;
  std::vector<FileIdentity> files;
  for (const std::filesystem::path& path : paths)
    if (FileIdentity file = IdentifyFile(path); file.kind != FileIdentity::Kind::Other)
      files.push_back(std::move(file));
  if (files.empty()) return Fail(Result::NothingFound, directory, "no DICOM files");
  return Upload(peer, options, progress, files.size()).Run(files);
}

} // namespace orva::medical
