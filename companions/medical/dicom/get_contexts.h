// With C-GET the receiver must name beforehand what may come, and the archive picks one transfer syntax for each
// context. Most archives send a file only in its own syntax or uncompressed, so every syntax needs a context of its
// own.
#pragma once

#include "companions/medical/dicom/association.h"

#include <set>

namespace orva::medical {

inline constexpr char GetService[] = UID_GETStudyRootQueryRetrieveInformationModel;

inline constexpr size_t MostClassesWithEverySyntax = 5;

struct Classes {
  std::set<std::string> uids;
  bool areAll = true; // false: the archive doesn't tell them, these are likely, and others may come as well

  bool Cover(const Classes& others) const; // one association will do for both
  // Adds the others, unless the rarer syntaxes would then have to share a context.
  bool Join(const Classes& others);
};
Classes LikelyClasses(const std::set<std::string>& modalities);

// Without all classes there is no place for every syntax of each. Then an archive that can't send a file in the syntax
// that it has picked needs a second try, with more contexts for the likely classes.
std::vector<Context> ContextsForGet(const Classes& classes, bool isSecondTry = false);

} // namespace orva::medical
