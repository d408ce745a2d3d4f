// Text annotations are kept in a softcopy presentation state beside their image. DCMTK's own classes for these refuse
// color.
#include "companions/ascii.h"
#include "companions/bytes.h"
#include "companions/medical/dicom/dataset_text.h"
#include "companions/medical/dicom/examination_content.h"
#include "companions/medical/dicom/instance.h"
#include "companions/medical/new_file.h"
#include "companions/net/encoding.h"

#include <cmath>

namespace orva::medical {
namespace {

// AnnotateImage puts this name both in the item that declares the layer and in the one that holds
// the texts; the two must agree, or the texts belong to no declared layer.
constexpr char Layer[] = "ANNOTATIONS";
constexpr std::string_view Extension = ".DCM";

// The state of IMG1.DCM is in IMG1_GSPS.DCM. The result is never the name of the image itself.
std::string StatePathOf(const std::string& imagePath) {
  constexpr std::string_view Replacement = "_GSPS.DCM";
  std::string path = imagePath;
  // The search starts behind the last slash, so directory names stay as they are; without a slash,
  // npos + 1 wraps to 0. Comparing in capitals finds .dcm as well. The replacement itself contains
  // the extension, so without the step past it the loop would never end.
  for (size_t at = path.rfind('/') + 1; (at = UpperCase(path).find(Extension, at)) != path.npos;
       at += Replacement.size())
    path.replace(at, Extension.size(), Replacement);
  // A name without the extension is still unchanged here and gets the suffix at its end: SCAN
  // becomes SCAN_GSPS.DCM.
  return path == imagePath ? path.append(Replacement) : path;
}

// The corners are ready DICOM values, column before row with a backslash between them, such as
// 10\20.
struct Annotation {
  std::string text, topLeft, bottomRight;
};

// The setting has groups of text.left.top.right.bottom; an incomplete one at the end is left out.
std::optional<std::vector<Annotation>> ParseAnnotations(const std::string& setting) {
  constexpr size_t GroupFields = 5, LongestText = 1024;
  std::vector<std::string> fields(1);
  for (const char letter : setting)
    if (letter == '.')
      fields.emplace_back();
    else
      fields.back().push_back(letter);
  // A dot at the end opens a field that nothing fills. Without it, "Note.1.2.3." has four fields,
  // an incomplete group that is skipped, rather than an empty fifth one to check as a coordinate.
  // An empty setting ends with no fields and gives an empty list.
  if (fields.back().empty()) fields.pop_back();
  std::vector<Annotation> annotations;
  for (std::span group(fields); group.size() >= GroupFields; group = group.subspan(GroupFields)) {
    if (group[0].size() > LongestText) return std::nullopt;
    for (std::string& coordinate : group.subspan(1, GroupFields - 1)) {
      // The trimmed string is what goes into the dataset; the number is parsed just to prove that
      // it fits 0 to 65535.
      coordinate = net::Trim(coordinate);
      if (!net::ParseNumber<uint16_t>(coordinate)) return std::nullopt;
    }
    // A blank text drops its annotation, but its coordinates were checked before, so a bad one
    // still rejects the whole setting.
    if (!net::Trim(group[0]).empty())
      annotations.push_back({group[0], group[1] + "\\" + group[2], group[3] + "\\" + group[4]});
  }
  return annotations;
}

// ---- The ICC profile that a color presentation state must have: sRGB, as that of an input device

std::string Uint32(uint32_t value) { return BigEndian(value, 4); }
// The data of an ICC tag begins with a type of exactly four letters, hence the space in "XYZ ",
// and four reserved zero bytes.
std::string Typed(const char* type, const std::string& body) { return type + Uint32(0) + body; }

std::string Xyz(double x, double y, double z) {
  // ICC numbers have 16 bits behind the binary point: 0.9642 * 65536 rounds to 63190.
  const auto fixedPoint = [](double value) { return Uint32(uint32_t(std::lround(value * 65536))); };
  return fixedPoint(x) + fixedPoint(y) + fixedPoint(z);
}

std::string SrgbCurve() {
  constexpr uint32_t Points = 256;
  std::string curve = Uint32(Points);
  for (uint32_t i = 0; i < Points; ++i) {
    const double code = i / double(Points - 1);
    // The curve leads from the stored code to linear light, with a straight piece near black.
    // Entry 10 is 10 / 255 = 0.0392, so it takes the straight piece: 0.0392 / 12.92 * 65535 gives
    // 199.
    const double light = code <= 0.04045 ? code / 12.92 : std::pow((code + 0.055) / 1.055, 2.4);
    curve += BigEndian(std::lround(light * 65535), 2);
  }
  return Typed("curv", curve);
}

std::string SrgbProfile() {
  constexpr size_t HeaderBytes = 128, EntryBytes = 12, EmptyTranslationBytes = 78;
  // White goes into a tag and into the header. The three primaries below add up to it within
  // rounding, as in Y: 0.2225 + 0.7169 + 0.0606 = 1.
  const std::string white = Xyz(0.9642, 1, 0.8249), curve = SrgbCurve();
  const std::pair<const char*, std::string> tags[] = {
      {"desc", Typed("desc", Uint32(5) + "sRGB" + std::string(1 + EmptyTranslationBytes, '\0'))},
      {"cprt", Typed("text", std::string("none") + '\0')},
      {"wtpt", Typed("XYZ ", white)},
      {"rXYZ", Typed("XYZ ", Xyz(0.4361, 0.2225, 0.0139))},
      {"gXYZ", Typed("XYZ ", Xyz(0.3851, 0.7169, 0.0971))},
      {"bXYZ", Typed("XYZ ", Xyz(0.1431, 0.0606, 0.7141))},
      {"rTRC", curve},
      {"gTRC", curve},
      {"bTRC", curve}};
  std::string table = Uint32(std::size(tags)), data;
  // With nine tags the data starts at 128 + 4 + 9 * 12 = 240.
  const size_t dataStart = HeaderBytes + table.size() + std::size(tags) * EntryBytes;
  for (const auto& [signature, value] : tags) {
    // An offset counts from the start of the profile, and the size leaves out the padding. Zeros
    // then fill the data up to a multiple of four: the 13 bytes of "cprt" get three, since the
    // negation is unsigned and wraps.
    table += signature + Uint32(uint32_t(dataStart + data.size())) + Uint32(uint32_t(value.size()));
    data.append(value).append(-value.size() % 4, '\0');
  }
  const std::string version = Uint32(0x02100000), date = Uint32(2024 << 16 | 1) + Uint32(1 << 16) + Uint32(0);
  // The size comes first and includes all data, so the header can be built only after the loop.
  // The order of the fields is fixed: the 28 zeros fill offsets 40 to 67, so that white stands at
  // 68.
  std::string header = Uint32(uint32_t(dataStart + data.size())) + Uint32(0) + version + "scnrRGB XYZ " + date +
                       "acsp" + std::string(28, '\0') + white;
  // This fills the 80 bytes so far with zeros up to 128, on which the offsets in the table rely.
  header.resize(HeaderBytes);
  return header + table + data;
}

// ---- The presentation state

void DescribeState(DcmItem& image, DcmItem& state) {
  // Anything other than exactly one sample per pixel is described as color.
  const bool isGray = TextOf(image, DCM_SamplesPerPixel) == "1";
  CopyPatientAndStudy(image, state);
  Put(state, {{DCM_SOPClassUID,
               isGray ? UID_GrayscaleSoftcopyPresentationStateStorage : UID_ColorSoftcopyPresentationStateStorage},
              {DCM_SOPInstanceUID, NewUid()},
              {DCM_SeriesInstanceUID, NewUid()},
              {DCM_SeriesNumber, "9000"}, // sorts behind the images
              {DCM_Modality, "PR"},
              {DCM_Laterality, TextOf(image, DCM_Laterality)},
              {DCM_Manufacturer, TextOf(image, DCM_Manufacturer)},
              {DCM_InstanceNumber, "1"},
              {DCM_ContentLabel, Layer},
              {DCM_ContentDescription},
              {DCM_ContentCreatorName},
              {DCM_PresentationCreationDate, TextOf(image, DCM_ContentDate)},
              {DCM_PresentationCreationTime, TextOf(image, DCM_ContentTime)}});
  // The inner call returns the new series item, and the image item goes into that. RefersTo walks
  // the same two levels.
  AddItem(AddItem(state, DCM_ReferencedSeriesSequence, {{DCM_SeriesInstanceUID, TextOf(image, DCM_SeriesInstanceUID)}}),
          DCM_ReferencedImageSequence,
          {{DCM_ReferencedSOPClassUID, TextOf(image, DCM_SOPClassUID)},
           {DCM_ReferencedSOPInstanceUID, TextOf(image, DCM_SOPInstanceUID)}});
  // The displayed area is the whole image. Its pixels count from 1 and columns come first, so 512
  // columns and 256 rows give 1\1 to 512\256.
  AddItem(state, DCM_DisplayedAreaSelectionSequence,
          {{DCM_DisplayedAreaTopLeftHandCorner, "1\\1"},
           {DCM_DisplayedAreaBottomRightHandCorner, TextOf(image, DCM_Columns) + "\\" + TextOf(image, DCM_Rows)},
           {DCM_PresentationSizeMode, "SCALE TO FIT"},
           {DCM_PresentationPixelAspectRatio, "1\\1"}});
  if (isGray) return Put(state, {{DCM_PresentationLUTShape, "IDENTITY"}});
  const std::string profile = SrgbProfile();
  state.putAndInsertUint8Array(DCM_ICCProfile, reinterpret_cast<const Uint8*>(profile.data()), profile.size());
}

// The image may have been replaced since, by one of another patient.
bool RefersTo(DcmItem& state, const std::string& imagePath) {
  // If no UID can be found for the image, the loop below doesn't start and no state matches.
  const std::string imageUid = IdentifyFile(imagePath).instanceUid;
  DcmItem *series = nullptr, *image = nullptr;
  // Asking for an item past the last one fails, which ends either loop; a missing sequence ends it
  // at once.
  for (int s = 0; !imageUid.empty() && state.findAndGetSequenceItem(DCM_ReferencedSeriesSequence, series, s).good();
       ++s)
    for (int i = 0; series->findAndGetSequenceItem(DCM_ReferencedImageSequence, image, i).good(); ++i)
      if (TextOf(*image, DCM_ReferencedSOPInstanceUID) == imageUid) return true;
  return false;
}

} // namespace

Result AnnotateImage(const std::string& path, Examination& examination) {
  if (const Result result = examination.Settle(); result != Result::Done) return result;
  const std::optional<std::vector<Annotation>> annotations = ParseAnnotations(examination.content->annotations);
  if (!annotations) return Fail(Result::InvalidArgument, "DICOM.INI", "METADATA is not text.left.top.right.bottom");
  // Without annotations this succeeds before the image is even loaded, and no state is written.
  if (annotations->empty()) return Result::Done;
  DcmFileFormat image;
  if (const OFCondition read = LoadFile(path, image); read.bad()) return Fail(Result::Unreadable, path, read.text());

  Instance state;
  DescribeState(*image.getDataset(), state.dataset);
  AddItem(state.dataset, DCM_GraphicLayerSequence, {{DCM_GraphicLayer, Layer}, {DCM_GraphicLayerOrder, "1"}});
  DcmItem& layer = AddItem(state.dataset, DCM_GraphicAnnotationSequence, {{DCM_GraphicLayer, Layer}});
  for (const Annotation& annotation : *annotations)
    AddItem(layer, DCM_TextObjectSequence,
            {{DCM_UnformattedTextValue, annotation.text},
             {DCM_BoundingBoxAnnotationUnits, "PIXEL"},
             {DCM_BoundingBoxTopLeftHandCorner, annotation.topLeft},
             {DCM_BoundingBoxBottomRightHandCorner, annotation.bottomRight},
             {DCM_BoundingBoxTextHorizontalJustification, "LEFT"}});
  return WriteNewFile(StatePathOf(path), state.Header(UID_LittleEndianExplicitTransferSyntax));
}

Result ReadAnnotations(const std::string& imagePath, CharacterSet characterSet, std::string* json) {
  DcmFileFormat besideImage, itself;
  DcmFileFormat* state = &besideImage;
  // A state beside the image counts only if it names this image's UID; otherwise the file itself
  // is tried.
  if (LoadFile(StatePathOf(imagePath), besideImage).bad() || !RefersTo(*besideImage.getDataset(), imagePath)) {
    // Without capitals in its extension, the file may be the presentation state itself.
    if (imagePath.find(Extension) != imagePath.npos || LoadFile(imagePath, itself).bad()) return Result::NothingFound;
    state = &itself;
  }
  DcmDataset annotations;
  // Only the annotations are copied, so the JSON holds nothing else of the state. Without them
  // `json` stays untouched.
  if (state->getDataset()->findAndInsertCopyOfElement(DCM_GraphicAnnotationSequence, &annotations).bad())
    return Result::NothingFound;
  // The texts can be read only with the character set that they were written in. It may be absent,
  // so the outcome is not checked.
  state->getDataset()->findAndInsertCopyOfElement(DCM_SpecificCharacterSet, &annotations);
  *json = ToJson(annotations, characterSet);
  return Result::Done;
}

} // namespace orva::medical
