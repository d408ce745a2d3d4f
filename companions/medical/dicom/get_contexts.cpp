#include "companions/medical/dicom/get_contexts.h"

#include <algorithm>
#include <span>

namespace orva::medical {
namespace {

constexpr const char* plainSyntaxes[] = {UID_LittleEndianExplicitTransferSyntax,
                                         UID_LittleEndianImplicitTransferSyntax};
constexpr const char* otherSyntaxes[] = {UID_JPEG2000LosslessOnlyTransferSyntax,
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
                                         UID_DeflatedExplicitVRLittleEndianTransferSyntax,
                                         UID_BigEndianExplicitTransferSyntax,
                                         UID_MPEG4HighProfileLevel4_2_For3DVideoTransferSyntax,
                                         UID_MPEG4StereoHighProfileLevel4_2TransferSyntax};
constexpr size_t ContextsOfClass = 1 + std::size(otherSyntaxes);
static_assert(MostClassesWithEverySyntax * ContextsOfClass < MaxContexts);

// With many classes, the rarer syntaxes share a context.
std::vector<Context> ContextsForClasses(const Classes& classes) {
  std::vector<Context> contexts = {{GetService}};
  const size_t share = std::clamp((MaxContexts - 1) / classes.size(), size_t(2), ContextsOfClass);
  for (const std::string& classUid : classes) {
    if (contexts.size() + share > MaxContexts) break;
    contexts.push_back({classUid, {std::begin(plainSyntaxes), std::end(plainSyntaxes)}, ASC_SC_ROLE_SCP});
    std::span<const char* const> rest(otherSyntaxes);
    for (size_t used = 2; used < share; ++used, rest = rest.subspan(1)) // these two are the first and the last
      contexts.push_back({classUid, {rest[0]}, ASC_SC_ROLE_SCP});
    contexts.push_back({classUid, {rest.begin(), rest.end()}, ASC_SC_ROLE_SCP});
  }
  return contexts;
}

// There are so many classes that all syntaxes of one share a context. Only what this library writes itself gets one for
// each of its syntaxes.
std::vector<Context> ContextsForAnything() {
  std::vector<const char*> syntaxes(std::begin(plainSyntaxes), std::end(plainSyntaxes));
  syntaxes.insert(syntaxes.end(), std::begin(otherSyntaxes), std::end(otherSyntaxes));
  std::vector<Context> contexts = {{GetService}};
  const auto add = [&](const char* classUid, const std::vector<const char*>& proposed) {
    if (contexts.size() < MaxContexts) contexts.push_back({classUid, proposed, ASC_SC_ROLE_SCP});
  };
  for (const char* syntax :
       {UID_MPEG4HighProfileLevel4_1TransferSyntax, UID_MPEG4HighProfileLevel4_2_For2DVideoTransferSyntax,
        UID_HEVCMainProfileLevel5_1TransferSyntax, UID_HEVCMain10ProfileLevel5_1TransferSyntax})
    add(UID_VideoEndoscopicImageStorage, {syntax});
  add(UID_SecondaryCaptureImageStorage, {std::begin(plainSyntaxes), std::end(plainSyntaxes)});
  add(UID_SecondaryCaptureImageStorage, {UID_JPEGProcess1TransferSyntax});
  for (const char* classUid : std::span(dcmLongSCUStorageSOPClassUIDs, size_t(numberOfDcmLongSCUStorageSOPClassUIDs)))
    add(classUid, syntaxes);
  return contexts;
}

} // namespace

std::vector<Context> ContextsForGet(const Classes& classes) {
  return classes.empty() ? ContextsForAnything() : ContextsForClasses(classes);
}

} // namespace orva::medical
