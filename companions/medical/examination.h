// An Examination says whose new files are: it has the patient, the study and the series that the settings named at one
// moment. Whatever is made with the same Examination belongs together, also when the host has long gone on to the next
// patient.
#pragma once

#include "companions/medical/medical.h"

#include <atomic>
#include <memory>
#include <mutex>

namespace orva::medical {

class Examination {
 public:
  Examination();
  ~Examination();

  // Returns that of a DICOM file, whose place in the series the next file takes. Null: it is none.
  static std::shared_ptr<Examination> Of(const std::string& path);
  // Returns that of a DICOM video, for pictures that are taken of it. Null: it is none.
  static std::shared_ptr<Examination> OfPicturesFrom(const std::string& video);

  // The first call reads the settings, and waits for a moment while another thread writes them. All later calls return
  // what has come of that. Any thread may call it.
  Result Settle();

  // Each file of a recording takes its number in the series as it begins.
  uint32_t TakeNumber() { return ++recordedFiles; }

 private:
  friend class Instance;
  friend Result AnnotateImage(const std::string& path, Examination& examination);
  struct Content;

  std::once_flag once;
  Result result = Result::Failed;
  std::unique_ptr<Content> content;
  std::atomic<uint32_t> recordedFiles = 0, stills = 0;
};

} // namespace orva::medical
