// Archives often refuse to retrieve by anything but UIDs, so a download first asks what matches and then retrieves
// that.
#include "companions/medical/dicom/query.h"
#include "companions/medical/dicom/retrieval.h"
#include "companions/medical/new_file.h"
#include "companions/net/encoding.h"

#include <algorithm>
#include <map>
#include <span>
#include <utility>

namespace orva::medical {
namespace {

// ---- What to retrieve

bool MatchesEverything(const StudyCondition& condition) {
  const std::string all = condition.patientId + condition.patientName + condition.accessionNumber +
                          condition.studyDate + condition.modality + condition.studyUid + condition.seriesUid;
  return all.find_first_not_of("* -") == std::string::npos;
}

uint32_t NumberOf(DcmItem& match, const DcmTagKey& tag) {
  return net::ParseNumber<uint32_t>(net::Trim(TextOf(match, tag))).value_or(0);
}

// Not every archive takes the question for the classes.
Result FindImages(Association& association, const std::string& studyUid, const std::string& seriesUid, bool withClasses,
                  Matches* images) {
  DcmDataset keys;
  Put(keys, {{DCM_QueryRetrieveLevel, "IMAGE"},
             {DCM_StudyInstanceUID, studyUid},
             {DCM_SeriesInstanceUID, seriesUid},
             {DCM_SOPInstanceUID}});
  if (withClasses) Put(keys, {{DCM_SOPClassUID}});
  return Find(association, StudyQueryClass, keys, images);
}

// An archive need not state its counts, nor answer for single images: then the total grows with the download.
uint32_t CountFiles(Association& association, const std::string& studyUid, DcmItem& series) {
  if (const uint32_t stated = NumberOf(series, DCM_NumberOfSeriesRelatedInstances)) return stated;
  Matches images;
  const Result result = FindImages(association, studyUid, TextOf(series, DCM_SeriesInstanceUID), false, &images);
  return result == Result::Done ? uint32_t(images.size()) : 0;
}

Result AddTargets(Association& association, DcmItem& study, const std::string& seriesUid,
                  std::vector<Target>* targets) {
  const std::string studyUid = TextOf(study, DCM_StudyInstanceUID);
  if (studyUid.empty()) return association.Break("a study has no UID"); // it would stand for all of them
  const bool isWhole = seriesUid.empty();
  if (isWhole) targets->push_back({studyUid, "", NumberOf(study, DCM_NumberOfStudyRelatedInstances)});
  if (isWhole && targets->back().files) return Result::Done;
  Matches matches;
  const Result result = FindSeries(association, studyUid, seriesUid, "", &matches);
  for (DcmDataset& series : matches) {
    const std::string found = TextOf(series, DCM_SeriesInstanceUID);
    if (!isWhole) targets->push_back({studyUid, found.empty() ? seriesUid : found, 0});
    targets->back().files += CountFiles(association, studyUid, series);
  }
  return isWhole && result == Result::Refused ? Result::Done : result;
}

// Archives know them for the whole study, or for each image, or not at all.
Classes FindClasses(Association& association, const Target& target) {
  Classes classes;
  Matches studies, series, images;
  DcmDataset keys;
  Put(keys, {{DCM_QueryRetrieveLevel, "STUDY"}, {DCM_StudyInstanceUID, target.studyUid}, {DCM_SOPClassesInStudy}});
  if (Find(association, StudyQueryClass, keys, &studies) != Result::Done) return LikelyClasses({});
  for (DcmDataset& study : studies) {
    const std::string uids = TextOf(study, DCM_SOPClassesInStudy);
    for (const std::string_view uid : net::Split(uids, '\\')) classes.uids.emplace(uid);
  }
  if (!classes.uids.empty()) return classes;
  if (FindSeries(association, target.studyUid, target.seriesUid, "", &series) != Result::Done) return LikelyClasses({});
  std::set<std::string> modalities;
  for (DcmDataset& match : series) {
    modalities.emplace(net::Trim(TextOf(match, DCM_Modality)));
    classes.areAll = classes.areAll && FindImages(association, target.studyUid, TextOf(match, DCM_SeriesInstanceUID),
                                                  true, &images) == Result::Done;
  }
  for (DcmDataset& image : images) classes.uids.insert(TextOf(image, DCM_SOPClassUID));
  const bool areKnown = classes.areAll && !classes.uids.empty() && !classes.uids.contains("");
  return areKnown ? classes : LikelyClasses(modalities);
}

Result FindTargets(const Peer& peer, const StudyCondition& condition, CharacterSet characterSet, bool needsClasses,
                   std::vector<Target>* targets) {
  Association association(peer);
  Matches studies;
  Result result = association.Request({{StudyQueryClass}});
  if (result == Result::Done) result = FindStudies(association, condition, characterSet, &studies);
  for (DcmDataset& study : studies)
    if (result == Result::Done) result = AddTargets(association, study, condition.seriesUid, targets);
  for (Target& target : *targets)
    if (result == Result::Done && needsClasses) target.classes = FindClasses(association, target);
  return result == Result::Done && targets->empty() ? Fail(Result::NothingFound, peer, "nothing matches") : result;
}

// Missing has the images of a target that the archive lists one by one and has not sent.
class Missing {
 public:
  Missing(const Peer& peer, const Target& target, const std::set<std::string>& arrived) : arrived(arrived) {
    Association association(peer);
    Matches series;
    if (association.Request({{StudyQueryClass}}) != Result::Done ||
        FindSeries(association, target.studyUid, target.seriesUid, "", &series) != Result::Done)
      return;
    for (DcmDataset& match : series) {
      const std::string seriesUid = TextOf(match, DCM_SeriesInstanceUID);
      Matches found;
      if (FindImages(association, target.studyUid, seriesUid, true, &found) != Result::Done || found.empty())
        if (FindImages(association, target.studyUid, seriesUid, false, &found) != Result::Done) return;
      for (DcmDataset& image : found)
        images[TextOf(image, DCM_SOPInstanceUID)] = {seriesUid, TextOf(image, DCM_SOPClassUID)};
    }
    isKnown = !images.empty();
  }

  bool HasList() const { return isKnown || !images.empty(); } // even if that isn't whole

  bool IsNothing() {
    std::erase_if(images, [&](const auto& image) { return arrived.contains(image.first); });
    return isKnown && images.empty();
  }

  // Returns as many other classes as one association has contexts for, with all their syntaxes. There are none where
  // the archive doesn't tell them.
  std::set<std::string> ClassesBeside(const std::set<std::string>& tried) const {
    std::set<std::string> classes;
    for (const auto& [uid, image] : images)
      if (classes.size() < MostClassesWithEverySyntax && !image.classUid.empty() && !tried.contains(image.classUid))
        classes.insert(image.classUid);
    return classes;
  }

  // Without any class, these are all images.
  std::vector<Target> AsTargets(const std::string& studyUid, const std::set<std::string>& classes = {}) const {
    constexpr size_t MostUidBytes = 16 << 10; // of one request
    std::map<std::string, std::string> uidsBySeries;
    std::vector<Target> targets;
    const auto add = [&](const std::string& seriesUid, std::string& uids) {
      if (!uids.empty()) targets.push_back({studyUid, seriesUid, 0, std::exchange(uids, "")});
    };
    for (const auto& [uid, image] : images) {
      if (!classes.empty() && !classes.contains(image.classUid)) continue;
      std::string& uids = uidsBySeries[image.seriesUid];
      uids += (uids.empty() ? "" : "\\") + uid;
      if (uids.size() > MostUidBytes) add(image.seriesUid, uids);
    }
    for (auto& [seriesUid, uids] : uidsBySeries) add(seriesUid, uids);
    return targets;
  }

 private:
  struct Image {
    std::string seriesUid, classUid;
  };

  const std::set<std::string>& arrived;
  std::map<std::string, Image> images; // by their UIDs
  bool isKnown = false;
};

class Session {
 public:
  Session(const Peer& peer, uint16_t receivePort, const std::string& directory, const TransferProgress& report)
      : peer(peer), receivePort(receivePort), directory(directory), progress{report} {}

  // A study that fails costs the others nothing. The result is that of the first one.
  Result Run(std::span<const Target> targets) {
    for (const Target& target : targets) progress.total += target.files;
    Result first = Result::Done;
    for (int breaks = 0; !targets.empty() && breaks < MostBreaks;) {
      const Result opened = PrepareFor(targets);
      if (opened != Result::Done) return first == Result::Done ? opened : first;
      const Result result = RetrieveWhole(targets[0]);
      if (EndsDownload(result)) return result;
      const bool isBroken = retrieval && !retrieval->IsUsable();
      breaks = isBroken ? breaks + (retrieval->HasTimedOut() ? LongBreak : 1) : 0;
      if (isBroken) retrieval.reset();
      if (breaks == 1) continue; // the archive may have been restarted
      if (first == Result::Done) first = result;
      progress.instances.clear();
      targets = targets.subspan(1);
    }
    return first;
  }

 private:
  // After so many in a row the studies are not to blame. One that has cost minutes counts more.
  static constexpr int MostBreaks = 3, LongBreak = 2;

  // Opens an association unless there is one that can take the first target's files.
  Result PrepareFor(std::span<const Target> targets) {
    if (retrieval && (receivePort || classes.Cover(targets[0].classes))) return Result::Done;
    classes = targets[0].classes;
    for (const Target& target : targets.subspan(1))
      if (!classes.Join(target.classes)) break;
    return Open(receivePort ? std::vector<Context>{{MoveService}} : ContextsForGet(classes));
  }

  Result Open(const std::vector<Context>& contexts) {
    return RetryOpening([&] {
      retrieval.reset(); // the next one needs its port
      retrieval = std::make_unique<Retrieval>(peer, receivePort, directory, progress);
      return retrieval->Open(contexts);
    });
  }

  void Close() {
    classes = {};
    retrieval.reset();
  }

  // What has not come in the first attempt gets others, in which the archive can send it in its own syntax.
  Result RetrieveWhole(const Target& target) {
    const Result first = retrieval->Retrieve(target);
    const bool isShort = progress.instances.size() < target.files;
    if (first != Result::Refused && !(first == Result::Done && isShort)) return first;
    if (!receivePort) Close(); // the archive may take one association at a time
    Missing missing(peer, target, progress.instances);
    const bool isRefusedWhole = first == Result::Refused && !missing.HasList();
    const Result last = !receivePort     ? GetMissing(target, missing)
                        : isRefusedWhole ? MoveAgain(target)
                                         : MoveMissing(target, missing);
    if (EndsDownload(last) || last == Result::Done) return last;
    if (first != Result::Done) return first;
    return Fail(Result::Failed, peer,
                std::to_string(progress.instances.size()) + " files have come of " + std::to_string(target.files) +
                    " that the archive lists");
  }
  static bool EndsDownload(Result result) { return result == Result::Cancelled || result == Result::Unwritable; }

  // What has failed in the last of several attempts may have come in another.
  Result ResultOfAll(Result last, const Target& target) const {
    if (EndsDownload(last)) return last;
    const bool isWhole = retrieval->HasAll() && progress.instances.size() >= target.files;
    return isWhole ? Result::Done : Result::Refused;
  }

  // These return Done when nothing is missing any more.

  // Some archives end a C-GET at the first file that has no context.
  Result GetMissing(const Target& target, Missing& missing) {
    std::set<std::string> tried;
    while (!missing.IsNothing()) {
      const std::set<std::string> some = missing.ClassesBeside(tried);
      if (some.empty()) return tried.empty() ? GetAgain(target) : Result::Refused;
      tried.insert(some.begin(), some.end());
      Result result = Open(ContextsForGet({.uids = some}));
      for (const Target& part : missing.AsTargets(target.studyUid, some))
        if (result == Result::Done || (result == Result::Refused && retrieval->IsUsable()))
          result = retrieval->Retrieve(part);
      Close(); // its contexts were only for this target
      if (EndsDownload(result)) return result;
    }
    return Result::Done;
  }

  // The archive has not told the classes, and couldn't send every file in the syntax that it had picked for its class.
  Result GetAgain(const Target& target) {
    Result result = Open(ContextsForGet(target.classes, /*isSecondTry=*/true));
    if (result == Result::Done) result = retrieval->Retrieve(target);
    result = ResultOfAll(result, target);
    Close();
    return result;
  }

  // The archive has not told the images. It sends them all for each syntax, so there is only one more attempt.
  Result MoveAgain(const Target& target) {
    SyntaxChoice& syntax = retrieval->SyntaxOfSenders();
    if (syntax.offered < 2 || !retrieval->IsUsable()) return Result::Refused;
    syntax.wanted = 1;
    const Result result = retrieval->Retrieve(target);
    syntax.wanted = 0;
    return ResultOfAll(result, target);
  }

  Result MoveMissing(const Target& target, Missing& missing) {
    SyntaxChoice& syntax = retrieval->SyntaxOfSenders();
    while (++syntax.wanted < syntax.offered && !missing.IsNothing())
      for (const Target& part : missing.AsTargets(target.studyUid)) {
        const Result result = retrieval->Retrieve(part);
        if (EndsDownload(result) || !retrieval->IsUsable()) return result;
      }
    syntax.wanted = 0;
    return missing.IsNothing() ? Result::Done : Result::Refused;
  }

  const Peer& peer;
  const uint16_t receivePort;
  const std::string& directory;
  Retrieval::Progress progress;
  Classes classes; // the association takes these
  std::unique_ptr<Retrieval> retrieval;
};

} // namespace

Result Download(const Peer& peer, const StudyCondition& condition, CharacterSet characterSet, uint32_t receivePort,
                const std::string& directory, const TransferProgress& progress) {
  if (MatchesEverything(condition)) return Fail(Result::InvalidArgument, peer, "a download needs a condition");
  if (receivePort > UINT16_MAX) return Fail(Result::InvalidArgument, peer, "no such port to receive at");
  std::vector<Target> targets;
  Result result = FindTargets(peer, condition, characterSet, /*needsClasses=*/!receivePort, &targets);
  if (result == Result::Done) result = MakeDirectory(directory);
  if (result != Result::Done) return result;
  return Session(peer, uint16_t(receivePort), directory, progress).Run(targets);
}

} // namespace orva::medical
