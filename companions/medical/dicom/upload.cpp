/*
 * Sends DICOM files to an archive with C-STORE and reports their outcome to the host. The files
 * are identified first; then Run takes them from the front in groups whose contexts fit one
 * association, sends a group, and drops those that are settled. A file whose connection broke may
 * stay at the front for one more try on a new association. So files are settled strictly in order,
 * and Settle is the one place that counts and reports them.
 */
#include "companions/medical/dicom/association.h"
#include "companions/medical/dicom/compressed_pixels.h"
#include "companions/medical/dicom/toolkit_version.h"
#include "companions/medical/dicom_network.h"
#include "companions/medical/new_file.h"

#include <optional>
#include <set>
#include <span>
#include <utility>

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
  // A file of 1 GiB adds 128 seconds to the peer's time-out, and one below 8 MiB adds none. On
  // failure file_size returns its largest value, so `error` must be looked at before dividing.
  return PeerTimeout() + std::chrono::seconds(error ? 0 : bytes / SlowestBytesPerSecond);
}

// Serves one Run, since `done` and `isOver` are never reset, and keeps references to the
// constructor's arguments, which must outlive it.
class Upload {
 public:
  Upload(const Peer& peer, const UploadOptions& options, const TransferProgress& progress, size_t total)
      : peer(peer), options(options), progress(progress), total(uint32_t(total)) {}

  Result Run(Files files) {
    while (!files.empty() && !isOver) {
      // After giving up, the files left are still reported, one by one and with the same result,
      // but without a connection.
      if (whyGivenUp != Result::Done) {
        Settle(files[0], whyGivenUp);
        files = files.subspan(1);
        continue;
      }
      std::vector<Context> contexts;
      const size_t count = Propose(files, &contexts);
      // This may drop no file, but then `isOver`, `whyGivenUp` or `isSecondTry` has been set, each
      // of which keeps the loop from repeating the same step for ever.
      files = files.subspan(SendOnOneAssociation(files.first(count), contexts));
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
    // A file may need three contexts and is added only while that many are free, so none is
    // proposed in part. Files of one class and syntax share theirs: 500 such slices take three at
    // most. Each context names a single syntax, so the archive accepts or refuses every one by
    // itself.
    for (; count < files.size() && contexts->size() + 1 + std::size(plainSyntaxes) <= MaxContexts; ++count)
      for (const E_TransferSyntax syntax : SyntaxesFor(files[count]))
        if (proposed.emplace(files[count].classUid, syntax).second)
          contexts->push_back({files[count].classUid, {DcmXfer(syntax).getXferID()}});
    return count;
  }

  // Returns how many of the files are settled. The others need another association.
  size_t SendOnOneAssociation(Files files, const std::vector<Context>& contexts) {
    std::optional<Association> association(std::in_place, peer);
    // No contexts means that none of these files is an instance. Send fails such files before it
    // looks for a context, so no connection is opened.
    const Result opened = contexts.empty() ? Result::Done : Open(contexts, association);
    if (opened != Result::Done && opened != Result::NotSupported) {
      if (!options.goesOnAfterFailure || opened == Result::Cancelled) End(opened);
      whyGivenUp = opened;
      return 0;
    }
    for (size_t i = 0; i < files.size() && !isOver; ++i) {
      const Result result = Send(*association, files[i]);
      const bool isBroken = !association->IsUsable();
      if (isBroken && BeginSecondTry(*association, result)) return i;
      isSecondTry = false;
      Settle(files[i], result);
      if (isBroken) return i + 1;
    }
    return files.size();
  }

  Result Open(const std::vector<Context>& contexts, std::optional<Association>& association) {
    const auto open = [&] { return association.emplace(peer).Request(contexts); };
    const Result result = wasThere && options.goesOnAfterFailure ? RetryOpening(open) : open();
    wasThere = wasThere || result == Result::Done || result == Result::NotSupported;
    return result;
  }

  // The file may be to blame for a connection that breaks, and for an archive that falls silent, but not three times in
  // a row.
  bool BeginSecondTry(const Association& association, Result result) {
    // Time-outs count across files. If file A times out twice, it is settled as failed with
    // `stalls` at 2. When B then times out, 3 exceeds the limit and `whyGivenUp` is set. B is
    // still due for its second try, so it goes back to Run, which settles it with that result
    // instead of sending it.
    constexpr int MostStalls = 2;
    if (!options.goesOnAfterFailure || result == Result::Cancelled) return false;
    stalls = association.HasTimedOut() ? stalls + 1 : 0;
    if (stalls > MostStalls) whyGivenUp = result;
    return !std::exchange(isSecondTry, true);
  }

  // Must be called once per file, since it advances `done`. The first failure remains the result
  // even if later files succeed. A wish to cancel after the last file is ignored, as nothing is
  // left to stop.
  void Settle(const FileIdentity& file, Result result) {
    const bool goesOn = progress({file.path, file.instanceUid, ++done, total, result != Result::Done});
    if (firstFailure == Result::Done) firstFailure = result;
    if (result == Result::Done) stalls = 0;
    if (result == Result::Cancelled || (result != Result::Done && !options.goesOnAfterFailure))
      End(result);
    else if (!goesOn && done < total)
      End(Fail(Result::Cancelled, peer, "the host has cancelled the upload"));
  }

  void End(Result result) {
    firstFailure = result; // it outweighs the faults of single files
    isOver = true;
  }

  Result Send(Association& association, const FileIdentity& identity) const {
    if (identity.kind != FileIdentity::Kind::Instance)
      return Fail(Result::Unreadable, identity.path, "missing, damaged or no DICOM instance");
    // Follows the order of the proposal, so a file is decompressed only when the archive has
    // refused its own syntax.
    for (const E_TransferSyntax syntax : SyntaxesFor(identity)) {
      const T_ASC_PresentationContextID context = association.FindContext(identity.classUid, syntax);
      if (!context) continue;
      DcmFileFormat file;
      if (const OFCondition read = LoadFile(identity.path, file); read.bad())
        return Fail(Result::Unreadable, identity.path, read.text());
      DcmDataset& dataset = *file.getDataset();
      // Only the way from an encapsulated syntax to a plain one needs decoding; the plain ones
      // differ just in how elements are written. Whether it succeeded shows in canWriteXfer below.
      if (syntax != identity.syntax && IsEncapsulated(identity.syntax) && PrepareToDecode(dataset))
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
    // The kind of message is checked first, since `msg` is a union and this ID has a meaning only
    // in a C-STORE response.
    if (response.CommandField != DIMSE_C_STORE_RSP || answer.MessageIDBeingRespondedTo != store.MessageID)
      return association.Break("the response is not to our C-STORE");
    association.EndRequest();
    // After a warning the archive has the file, perhaps with attributes changed. It also has one that it calls a
    // duplicate, as after a connection that broke before its answer.
    const bool isStored = answer.DimseStatus == STATUS_Success || DICOM_WARNING_STATUS(answer.DimseStatus) ||
                          answer.DimseStatus == STATUS_N_DuplicateSOPInstance;
    return isStored ? Result::Done : association.Refusal("C-STORE", answer.DimseStatus);
  }

  const Peer& peer;
  const UploadOptions& options;
  const TransferProgress& progress;
  const uint32_t total;
  uint32_t done = 0;
  Result firstFailure = Result::Done;
  bool isOver = false;
  // ---- These are for an upload that goes on after a failure
  bool wasThere = false;            // the archive has taken an association
  Result whyGivenUp = Result::Done; // unless it is Done, nothing more is sent
  bool isSecondTry = false;         // for the file that is next
  int stalls = 0;                   // in a row
};

} // namespace

Result UploadFile(const Peer& peer, const std::string& path, const UploadOptions& options,
                  const TransferProgress& progress) {
  // A file of kind Other isn't dropped here, as it is from a directory, so the host hears that it
  // is Unreadable.
  const FileIdentity files[] = {IdentifyFile(path)};
  return Upload(peer, options, progress, 1).Run(files);
}

Result UploadDirectory(const Peer& peer, const std::string& directory, const UploadOptions& options,
                       const TransferProgress& progress) {
  std::vector<std::filesystem::path> paths;
  if (const Result result = ListFiles(directory, options.isRecursive, &paths); result != Result::Done) return result;
  std::vector<FileIdentity> files;
  // Damaged files stay in, to be reported as failures. Of ten files with two plain texts and one
  // damaged instance, `total` becomes 8.
  for (const std::filesystem::path& path : paths)
    if (FileIdentity file = IdentifyFile(path); file.kind != FileIdentity::Kind::Other)
      files.push_back(std::move(file));
  if (files.empty()) return Fail(Result::NothingFound, directory, "no DICOM files");
  return Upload(peer, options, progress, files.size()).Run(files);
}

} // namespace orva::medical
