/*
 * Chooses the presentation contexts that a C-GET association proposes. Classes holds what a series
 * contains or is likely to contain, and Cover and Join tell whether one association can serve
 * several such sets. ContextsForGet goes one of two ways: known classes divide the contexts
 * evenly, while for guessed ones the long list of storage classes is proposed, with extra contexts
 * for the likely ones on a second try. Either list begins with the GET service and stays within
 * MaxContexts.
 */
#include "companions/medical/dicom/get_contexts.h"

#include <algorithm>
#include <span>

namespace orva::medical {
namespace {

// The order matters: ContextsForClasses hands the syntaxes out from the front, so the two
// uncompressed ones must stay first, and the last ones are the first to share a context.
constexpr const char* syntaxes[] = {UID_LittleEndianExplicitTransferSyntax,
                                    UID_LittleEndianImplicitTransferSyntax,
                                    UID_JPEG2000LosslessOnlyTransferSyntax,
                                    UID_JPEG2000TransferSyntax,
                                    UID_JPEGProcess1TransferSyntax,
                                    UID_JPEGProcess2_4TransferSyntax,
                                    UID_JPEGProcess14SV1TransferSyntax,
                                    UID_JPEGLSLosslessTransferSyntax,
                                    UID_JPEGLSLossyTransferSyntax,
                                    UID_RLELosslessTransferSyntax,
                                    UID_MPEG4HighProfileLevel4_1TransferSyntax,
                                    UID_MPEG4HighProfileLevel4_2_For2DVideoTransferSyntax,
                                    UID_HEVCMainProfileLevel5_1TransferSyntax,
                                    UID_HEVCMain10ProfileLevel5_1TransferSyntax,
                                    UID_MPEG4BDcompatibleHighProfileLevel4_1TransferSyntax,
                                    UID_MPEG2MainProfileAtMainLevelTransferSyntax,
                                    UID_MPEG2MainProfileAtHighLevelTransferSyntax,
                                    UID_JPEGProcess14TransferSyntax,
                                    UID_JPEGProcess6_8TransferSyntax,
                                    UID_JPEGProcess10_12TransferSyntax,
                                    UID_DeflatedExplicitVRLittleEndianTransferSyntax,
                                    UID_BigEndianExplicitTransferSyntax,
                                    UID_MPEG4HighProfileLevel4_2_For3DVideoTransferSyntax,
                                    UID_MPEG4StereoHighProfileLevel4_2TransferSyntax};
// The comparison is strict because the GET service takes a context too: 5 classes with 24 syntaxes
// need 120, and 121 with the service.
static_assert(MostClassesWithEverySyntax * std::size(syntaxes) < MaxContexts);

// The modality of a series is known to every archive.
struct LikelyClass {
  const char *modality, *classUid;
};
constexpr LikelyClass likelyClasses[] = {
    {"CR", UID_ComputedRadiographyImageStorage},
    {"CT", UID_CTImageStorage},
    {"CT", UID_EnhancedCTImageStorage},
    {"DX", UID_DigitalXRayImageStorageForPresentation},
    {"ES", UID_VLEndoscopicImageStorage},
    {"ES", UID_VideoEndoscopicImageStorage},
    {"GM", UID_VLMicroscopicImageStorage},
    {"GM", UID_VideoMicroscopicImageStorage},
    {"IO", UID_DigitalIntraOralXRayImageStorageForPresentation},
    {"IVUS", UID_UltrasoundMultiframeImageStorage},
    {"MG", UID_DigitalMammographyXRayImageStorageForPresentation},
    {"MG", UID_BreastTomosynthesisImageStorage},
    {"MR", UID_MRImageStorage},
    {"MR", UID_EnhancedMRImageStorage},
    {"NM", UID_NuclearMedicineImageStorage},
    {"OP", UID_OphthalmicPhotography8BitImageStorage},
    {"OPT", UID_OphthalmicTomographyImageStorage},
    {"OT", UID_MultiframeTrueColorSecondaryCaptureImageStorage},
    {"PT", UID_PositronEmissionTomographyImageStorage},
    {"RF", UID_XRayRadiofluoroscopicImageStorage},
    {"RTIMAGE", UID_RTImageStorage},
    {"SM", UID_VLWholeSlideMicroscopyImageStorage},
    {"US", UID_UltrasoundImageStorage},
    {"US", UID_UltrasoundMultiframeImageStorage},
    {"XA", UID_XRayAngiographicImageStorage},
    {"XC", UID_VLPhotographicImageStorage},
    {"XC", UID_VideoPhotographicImageStorage},
};

// With many classes, the rarer syntaxes share a context.
std::vector<Context> ContextsForClasses(const std::set<std::string>& classes) {
  // Each class that fits gets `share` contexts. With 24 each syntax stands alone; with 4 the first
  // three do and the other 21 share the last; with 3 the groups are 2, 1 and 21; with 2 they are 2
  // and 22.
  constexpr size_t FewContexts = 3; // then the two uncompressed syntaxes share one, and leave the other to the rest
  std::vector<Context> contexts = {{GetService}};
  // One context is set aside for the service. The number of classes is the divisor, so there must
  // be at least one. If MaxContexts is 128, 10 classes get 127 / 10 = 12 contexts each.
  const size_t share = std::clamp((MaxContexts - 1) / classes.size(), size_t(2), std::size(syntaxes));
  for (const std::string& classUid : classes) {
    // The lower bound of 2 can ask for more than there is. The classes that come last in the set
    // then get no context.
    if (contexts.size() + share > MaxContexts) break;
    std::span<const char* const> rest(syntaxes);
    const auto add = [&](size_t count) {
      // In a C-GET the files come back over the same association, so the side that asks must offer
      // itself as the provider (SCP) of the storage class.
      contexts.push_back({classUid, {rest.begin(), rest.begin() + long(count)}, ASC_SC_ROLE_SCP});
      rest = rest.subspan(count);
    };
    add(share > FewContexts ? 1 : 2);
    for (size_t used = 2; used < share; ++used) add(1); // these two are the first and the last
    add(rest.size());
  }
  return contexts;
}

// Most images and videos have one of these.
constexpr const char* usualSyntaxes[][7] = {
    {UID_LittleEndianExplicitTransferSyntax, UID_LittleEndianImplicitTransferSyntax,
     UID_JPEG2000LosslessOnlyTransferSyntax, UID_JPEGProcess1TransferSyntax, UID_JPEGProcess14SV1TransferSyntax,
     UID_JPEG2000TransferSyntax, UID_JPEGLSLosslessTransferSyntax},
    {UID_MPEG4HighProfileLevel4_1TransferSyntax, UID_MPEG4HighProfileLevel4_2_For2DVideoTransferSyntax,
     UID_HEVCMainProfileLevel5_1TransferSyntax, UID_HEVCMain10ProfileLevel5_1TransferSyntax,
     UID_MPEG2MainProfileAtMainLevelTransferSyntax, UID_MPEG2MainProfileAtHighLevelTransferSyntax,
     UID_MPEG4BDcompatibleHighProfileLevel4_1TransferSyntax}};

// There are so many classes that all syntaxes of one share a context. Only the likely ones get others before it.
std::vector<Context> ContextsForAnything(const std::set<std::string>& likely) {
  constexpr size_t Places = 21; // what the classes that are not retired leave
  std::vector<Context> contexts = {{GetService}};
  for (const std::string& classUid : likely) {
    const std::span<const char* const> usual = usualSyntaxes[IsVideoClass(classUid)];
    // The likely classes divide the places, so together they take at most 21: 3 classes get 7
    // syntaxes each, 4 get 5, and more than 21 get none. An empty set never comes to the division.
    for (const char* syntax : usual.first(std::min(usual.size(), Places / likely.size())))
      contexts.push_back({classUid, {syntax}, ASC_SC_ROLE_SCP});
  }
  for (const char* classUid : std::span(dcmLongSCUStorageSOPClassUIDs, size_t(numberOfDcmLongSCUStorageSOPClassUIDs)))
    if (contexts.size() < MaxContexts)
      contexts.push_back({classUid, {std::begin(syntaxes), std::end(syntaxes)}, ASC_SC_ROLE_SCP});
  return contexts;
}

} // namespace

// Guessed classes cover each other whatever their UIDs are, because the first try proposes the
// same contexts for all of them. Known ones must contain the others; std::ranges::includes relies
// on the sets being sorted.
bool Classes::Cover(const Classes& others) const {
  return areAll == others.areAll && (!areAll || std::ranges::includes(uids, others.uids));
}

// Works on a copy, so that a refusal leaves the object as it was. Three known classes and three
// others with one in common make 5 and are joined; with none in common they make 6 and are
// refused. Known and guessed classes never mix.
bool Classes::Join(const Classes& others) {
  std::set<std::string> joined = uids;
  joined.insert(others.uids.begin(), others.uids.end());
  if (areAll != others.areAll || (areAll && joined.size() > MostClassesWithEverySyntax)) return false;
  uids = std::move(joined);
  return true;
}

// Any series may have screenshots.
Classes LikelyClasses(const std::set<std::string>& modalities) {
  // A modality without a row adds nothing, so this class is the least that comes back. CT gives
  // three classes, and ContextsForAnything then has 7 syntaxes for each.
  Classes likely = {.uids = {UID_SecondaryCaptureImageStorage}, .areAll = false};
  for (const auto& [modality, classUid] : likelyClasses)
    if (modalities.contains(modality)) likely.uids.insert(classUid);
  return likely;
}

std::vector<Context> ContextsForGet(const Classes& classes, bool isSecondTry) {
  if (classes.areAll) return ContextsForClasses(classes.uids);
  return ContextsForAnything(isSecondTry ? classes.uids : std::set<std::string>());
}

} // namespace orva::medical
