// What DCMTK 3.6.9 of Debian 13 calls otherwise than DCMTK 3.6.7 of Debian 12.
#pragma once

#include <dcmtk/config/osconfig.h>
#include <dcmtk/dcmdata/dcxfer.h>
#include <dcmtk/dcmnet/assoc.h>

namespace orva::medical {

// Hides three DCMTK calls that differ between its versions behind one name each, with the branch
// picked at compile time by whether PACKAGE_VERSION_NUMBER reaches 368.
inline bool IsEncapsulated(E_TransferSyntax syntax) {
#if PACKAGE_VERSION_NUMBER >= 368
  return DcmXfer(syntax).usesEncapsulatedFormat();
#else
  return DcmXfer(syntax).isEncapsulated();
#endif
}

inline bool IsLossy(const char* syntax) {
#if PACKAGE_VERSION_NUMBER >= 368
  return DcmXfer(syntax).isPixelDataLossyCompressed();
#else
  return DcmXfer(syntax).isLossy();
#endif
}

inline OFCondition CreateParameters(T_ASC_Parameters** parameters, long mostPduBytes,
                                    [[maybe_unused]] int connectSeconds) {
#if PACKAGE_VERSION_NUMBER >= 368
  return ASC_createAssociationParameters(parameters, mostPduBytes, connectSeconds);
#else
  // `connectSeconds` has no effect here; the limit that Network::Open sets in dcmConnectionTimeout
  // applies to the connection instead.
  return ASC_createAssociationParameters(parameters, mostPduBytes); // has one limit for all
#endif
}

} // namespace orva::medical
