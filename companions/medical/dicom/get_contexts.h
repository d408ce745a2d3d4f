// With C-GET the receiver must name beforehand what may come, and the archive picks one transfer syntax for each
// context. Most archives send a file only in its own syntax or uncompressed, so every syntax needs a context of its
// own.
#pragma once

#include "companions/medical/dicom/association.h"

#include <set>

namespace orva::medical {

inline constexpr char GetService[] = UID_GETStudyRootQueryRetrieveInformationModel;

using Classes = std::set<std::string>;

// With more of them, the rarer syntaxes share a context.
inline constexpr size_t MostClassesWithEverySyntax = 6;

// No classes: the archive doesn't tell them, and the contexts are for the usual ones.
std::vector<Context> ContextsForGet(const Classes& classes);

} // namespace orva::medical
