// DCMTK's own JSON writer copies malformed numbers and bytes into its output, which then is no JSON; and its conversion
// of character sets gives up on a whole dataset at the first value that it can't read.
#include "companions/medical/dicom/dataset_text.h"

#include "companions/ascii.h"
#include "companions/medical/text.h"
#include "companions/net/encoding.h"

#include <cmath>

#include <dcmtk/dcmdata/dcsequen.h>
#include <dcmtk/dcmdata/dcspchrs.h>
#include <nlohmann/json.hpp>

namespace orva::medical {
namespace {

using Json = nlohmann::json;

constexpr Uint32 LongestBinaryValue = 1024; // longer ones are bulk data

// A decoder knows the character set of an item: its own, or else that of the item around it.
class Decoder {
 public:
  // An inherited name is passed on in turn, so an item several levels down still gets the set of
  // the nearest item around it that names one.
  Decoder(DcmItem& item, const Decoder* outer) : name(TextOf(item, DCM_SpecificCharacterSet)) {
    if (name.empty() && outer) name = outer->name;
  }

  std::string Decode(const std::string& text, const DcmVR& vr) {
    // Printable ASCII needs no conversion. An escape character fails this test, so ISO 2022 text,
    // whose bytes may all be below 128, goes on to the converter.
    if (std::ranges::all_of(text, [](char letter) { return letter >= ' ' && letter <= '~'; })) return text;
    KeepEncodingsLoaded();
    // The set is selected at most once for an item, at its first value that needs it, and a failed
    // selection is remembered as false. An empty name and ISO_IR 100 go straight to ReadHere, as
    // does a single value that the converter rejects.
    if (!isSelected) isSelected = !name.empty() && name != "ISO_IR 100" && converter.selectCharacterSet(name).good();
    // Orthanc converts the names of its worklist to UTF-8, but leaves the escape sequences of their old sets in them.
    if (OFString utf8; *isSelected && converter.convertString(text, utf8, vr.getDelimiterChars()).good())
      return WithoutEscapes(utf8);
    return ReadHere(text, vr.getDelimiterChars());
  }

 private:
  // DCMTK reads neither Japanese, nor what is combined with it, nor Latin-9, nor Latin-1 as Windows has it.
  std::string ReadHere(const std::string& text, const std::string& delimiters) const {
    // Only the first of several sets counts here: "ISO 2022 IR 13\ISO 2022 IR 87" gives 13. An
    // empty first one gives 0.
    const std::string_view first = std::string_view(name).substr(0, name.find('\\'));
    const auto number = net::ParseNumber<uint32_t>(first.substr(first.find_last_of(" _") + 1));
    return FromIso2022(text, EncodingOfRegistered(number.value_or(0)), delimiters);
  }

  std::string name;
  DcmSpecificCharacterSet converter;
  std::optional<bool> isSelected;
};

// There is always one part more than there are separators, so even an empty text gives one empty
// part. Callers rely on the positions.
std::vector<std::string> SplitKeepingEmpty(std::string_view text, char separator) {
  std::vector<std::string> parts(1);
  for (const char letter : text)
    if (letter == separator)
      parts.emplace_back();
    else
      parts.back() += letter;
  return parts;
}

// DCMTK has internal VRs, such as one for "US or SS", that mean nothing outside it. This turns
// them into standard ones.
DcmVR VrOf(DcmElement& element) { return DcmVR(element.getVR()).getValidEVR(); }

bool IsAmong(const DcmVR& vr, std::string_view names) { return names.find(vr.getVRName()) != names.npos; }
bool IsBinary(const DcmVR& vr) { return IsAmong(vr, "OB OD OF OL OV OW UN"); }

std::string TagText(const DcmTagKey& tag) {
  char text[9];
  std::snprintf(text, sizeof text, "%04X%04X", tag.getGroup(), tag.getElement());
  return text;
}

// The element must be neither binary nor a sequence.
std::vector<std::string> ValuesOf(DcmElement& element, Decoder& decoder) {
  const DcmVR vr = VrOf(element);
  if (element.getTag() == DCM_SpecificCharacterSet) return {"ISO_IR 192"}; // what the values have become
  OFString raw;
  if (element.getOFStringArray(raw, false).bad() || raw.empty()) return {};
  // Decoding has to come before splitting: in multi-byte sets such as GB18030, the second byte of
  // a letter can equal a backslash. In UTF-8 that byte is only ever a backslash. The four VRs
  // named below hold a single value, where a backslash is plain text.
  const std::string text = decoder.Decode(raw, vr);
  std::vector values = IsAmong(vr, "LT ST UT UR") ? std::vector{text} : SplitKeepingEmpty(text, '\\');
  for (std::string& value : values) {
    // Removes the padding at the end, spaces or zero bytes. In a value of nothing else the search
    // returns npos, and npos + 1 is 0, so all of it goes.
    value.erase(value.find_last_not_of(std::string_view(" \0", 2)) + 1);
    if (vr.getEVR() != EVR_AT) continue;
    // Gives a tag as a value the form that TagText gives to names: "(0010,0020)" becomes
    // "00100020".
    std::erase_if(value, [](char letter) { return letter == '(' || letter == ',' || letter == ')'; });
    value = UpperCase(value);
  }
  return values;
}

template <class Visit>
void ForEachElement(DcmItem& item, Visit visit) {
  for (DcmObject* object = nullptr; (object = item.nextInContainer(object));)
    if (object->getETag() != 0) visit(static_cast<DcmElement&>(*object)); // group lengths belong to the encoding
}

template <class Visit>
void ForEachItem(DcmElement& sequence, Visit visit) {
  for (DcmObject* object = nullptr; (object = sequence.nextInContainer(object));) visit(static_cast<DcmItem&>(*object));
}

// The position of a part decides its group, so "A==C" gives Alphabetic and Phonetic without
// Ideographic. Parts after the third are dropped.
Json PersonName(const std::string& value) {
  constexpr const char* Groups[] = {"Alphabetic", "Ideographic", "Phonetic"};
  const std::vector<std::string> parts = SplitKeepingEmpty(value, '=');
  Json name = Json::object();
  for (size_t i = 0; i < std::min(parts.size(), std::size(Groups)); ++i)
    if (!parts[i].empty()) name[Groups[i]] = parts[i];
  return name;
}

// A number that is none stays the text that it is.
Json Number(const std::string& value) {
  std::string_view text = net::Trim(value);
  // std::from_chars takes no plus sign, which DICOM allows in its decimal and integer strings.
  if (text.starts_with('+')) text.remove_prefix(1);
  if (const auto whole = net::ParseNumber<int64_t>(text)) return *whole;
  double real = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), real);
  // The whole text must be used up, so "12abc" stays text. The check for finite values is needed
  // since from_chars also reads "inf" and "nan", which JSON can't express.
  return error == std::errc() && end == text.data() + text.size() && std::isfinite(real) ? Json(real) : Json(value);
}

// An empty value becomes null to keep its place among the others: the numbers "1\\3" give [1,
// null, 3].
Json JsonValue(const DcmVR& vr, const std::string& value) {
  if (value.empty()) return nullptr;
  if (vr.getEVR() == EVR_PN) return PersonName(value);
  return IsAmong(vr, "DS FD FL IS SL SS SV UL US UV") ? Number(value) : Json(value);
}

// Pixel data, long, empty and unreadable values all give an empty string, for which JsonOf writes
// the VR alone.
std::string ShortBinaryValue(DcmElement& element) {
  if (element.getTag() == DCM_PixelData || element.getLengthField() > LongestBinaryValue) return {};
  std::string bytes(element.getLengthField(), '\0');
  if (bytes.empty()) return {};
  // The byte order is fixed, so that the result depends neither on the machine nor on the transfer
  // syntax.
  return element.getPartialValue(bytes.data(), 0, Uint32(bytes.size()), nullptr, EBO_LittleEndian).good() ? bytes : "";
}

Json JsonOf(DcmItem& item, const Decoder* outer) {
  Decoder decoder(item, outer);
  Json object = Json::object();
  ForEachElement(item, [&](DcmElement& element) {
    const DcmVR vr = VrOf(element);
    Json& attribute = object[TagText(element.getTag())];
    attribute["vr"] = vr.getVRName();
    if (element.ident() == EVR_SQ) {
      // The inner call gets this decoder as its outer one, which lives on until the recursion
      // returns. The first push_back turns null into an array, so an empty sequence has no "Value"
      // at all.
      ForEachItem(element, [&](DcmItem& inner) { attribute["Value"].push_back(JsonOf(inner, &decoder)); });
    } else if (!IsBinary(vr)) {
      for (const std::string& value : ValuesOf(element, decoder)) attribute["Value"].push_back(JsonValue(vr, value));
    } else if (const std::string bytes = ShortBinaryValue(element); !bytes.empty()) {
      attribute["InlineBinary"] = net::ToBase64(bytes);
    }
  });
  return object;
}

void AddLines(DcmItem& item, const Decoder* outer, const std::string& prefix, bool namesByTag, std::string& lines) {
  Decoder decoder(item, outer);
  ForEachElement(item, [&](DcmElement& element) {
    // A copy, because getTagName looks the name up and stores it in the tag.
    DcmTag tag = element.getTag();
    // Private tags, and those that the dictionary of DCMTK doesn't know, are written as
    // hexadecimal digits even where keywords are wanted.
    const bool hasKeyword =
        !namesByTag && !tag.isPrivate() && tag.getTagName() != std::string_view(DcmTag_ERROR_TagName);
    const std::string name = prefix + (hasKeyword ? tag.getTagName() : TagText(tag));
    if (element.ident() == EVR_SQ) {
      size_t index = 0;
      ForEachItem(element, [&](DcmItem& inner) {
        AddLines(inner, &decoder, name + "[" + std::to_string(index++) + "].", namesByTag, lines);
      });
    } else if (!IsBinary(VrOf(element)) && tag != DCM_SpecificCharacterSet) {
      std::string text;
      // Each value gets a backslash after it and the last one is removed again, so empty values in
      // between survive. An element without values still gets its line, with nothing after the
      // equals sign.
      for (const std::string& value : ValuesOf(element, decoder)) text.append(value).append("\\");
      if (!text.empty()) text.pop_back();
      lines += name + "=" + OnOneLine(text) + "\n";
    }
  });
}

} // namespace

std::string ToJson(DcmItem& dataset, CharacterSet characterSet) {
  constexpr int OneLine = -1;
  const bool isAscii = characterSet == CharacterSet::Latin1;
  return JsonOf(dataset, nullptr).dump(OneLine, ' ', isAscii, Json::error_handler_t::replace);
}

std::string ToLines(DcmItem& dataset, bool namesByTag) {
  std::string lines;
  AddLines(dataset, nullptr, "", namesByTag, lines);
  return lines;
}

// Leaves *json as it was when the file can't be loaded.
Result ReadAttributes(const std::string& path, CharacterSet characterSet, std::string* json) {
  DcmFileFormat file;
  if (const OFCondition read = LoadFile(path, file); read.bad()) return Fail(Result::Unreadable, path, read.text());
  *json = ToJson(*file.getDataset(), characterSet);
  return Result::Done;
}

} // namespace orva::medical
