// Starts DCMTK at its first use, and keeps it safe from what files and peers contain.
#pragma once

#include "companions/medical/medical.h"

#include <dcmtk/config/osconfig.h>
#include <dcmtk/dcmdata/dcdatset.h>
#include <dcmtk/dcmdata/dcdeftag.h>
#include <dcmtk/dcmdata/dcfilefo.h>
#include <dcmtk/dcmdata/dcostrma.h>
#include <dcmtk/dcmdata/dcuid.h>

namespace orva::medical {

void StartToolkit(); // must come before any other use; the functions here do it themselves

// Logs and throws after a failure. It is for calls that fail only without memory, or without DCMTK's data dictionary.
void Require(const OFCondition& result);

// Long values stay in the file until they are needed. Reads only what comes before `end`, if that is given, and
// `valueStart` then gets the position behind the tag and the length of that element.
OFCondition LoadFile(const std::string& path, DcmFileFormat& file, const DcmTagKey& end = DCM_UndefinedTagKey,
                     uint64_t* valueStart = nullptr);
// In memory a small element takes twenty times its bytes, and so does each of its values. So these count, too: the
// former by the reads that it takes to parse them.
struct AnswerBudget {
  size_t bytes = 32 << 20;
  uint64_t readsAndValues = 6'000'000; // 50,000 studies, the most that a query finds, take some 4,000,000
};
OFCondition ParseDataset(std::string_view bytes, E_TransferSyntax syntax, DcmDataset& dataset, AnswerBudget& budget);

// Says what a file holds, as far as a transfer or a file-set cares.
struct FileIdentity {
  enum class Kind { Instance, Damaged, Other } kind = Kind::Other; // Other: not DICOM, or a DICOMDIR
  std::string path, classUid = {}, instanceUid = {};
  E_TransferSyntax syntax = EXS_Unknown;
};
FileIdentity IdentifyFile(const std::string& path);

// Hands every byte to a function, which deals with its own failures.
class OutputStream final : private DcmConsumer, public DcmOutputStream {
 public:
  using Sink = std::function<void(std::string_view)>;
  explicit OutputStream(Sink sink) : DcmOutputStream(this), sink(std::move(sink)) {}

 private:
  OFBool good() const override { return true; }
  OFCondition status() const override { return EC_Normal; }
  OFBool isFlushed() const override { return true; }
  offile_off_t avail() const override { return INT32_MAX; }
  offile_off_t write(const void* bytes, offile_off_t count) override;
  void flush() override {}

  const Sink sink;
};

// Returns the preamble and the meta information with which a file begins.
std::string FileHeader(const std::string& classUid, const std::string& instanceUid, const char* syntaxUid);
std::string Serialize(DcmDataset& dataset); // in explicit little endian

std::string TextOf(DcmItem& item, const DcmTagKey& tag); // all values; empty when it is missing

struct Attribute {
  DcmTag tag;
  std::string value = {};
};
void Put(DcmItem& item, std::initializer_list<Attribute> attributes); // replaces
DcmItem& AddItem(DcmItem& parent, const DcmTagKey& sequence, std::initializer_list<Attribute> attributes = {});

} // namespace orva::medical
