// An instance is a new DICOM object. DCMTK writes its attributes. The pixel data is written without DCMTK, so that it
// can be streamed.
#pragma once

#include "companions/medical/dicom/toolkit.h"
#include "companions/medical/examination.h"

namespace orva::medical {

std::string NewUid();
inline constexpr char VideoModality[] = "ES"; // the class of our videos allows no other

class Instance {
 public:
  // `modality` is for settings that name none, and `number` for a series that the host hasn't named.
  Result Open(Examination& examination, const char* modality, uint32_t number = 1);
  void JoinRecording(Examination& examination); // for a snapshot: goes beside the videos, if there are any
  void BecomeNext();                            // the next object of the same series

  void Describe(const char* classUid, uint32_t width, uint32_t height, const char* photometric);
  void MarkLossy(const char* method);

  std::string Header(const char* syntaxUid); // the file up to its pixel data

  DcmDataset dataset;

 private:
  bool isInNamedSeries = false, hasNamedModality = false;
  uint32_t nextNumber = 1;
};

inline constexpr uint64_t MaxValueBytes = 0xFFFFFFFE;

// These return what stands before and after `bytes` of pixel data: as they are, or as the only fragment of compressed
// data.
std::string NativePixelsStart(uint64_t bytes);
std::string NativePixelsEnd(uint64_t bytes);
std::string FragmentStart(uint64_t bytes);
std::string FragmentEnd(uint64_t bytes);

} // namespace orva::medical
