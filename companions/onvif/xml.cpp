/*
 * Converts between XML text and typed values, and finds elements and attributes in a pugixml tree
 * by local name, so that a sender's choice of prefix does not matter. The Read methods share one
 * rule: an absent value succeeds and leaves the caller's variable as it was, while text that is
 * present but wrong fails and leaves it too. Callers can therefore put a default in the variable
 * first. On the way out, the ToXmlText functions make the text that goes into a message.
 */
#include "companions/onvif/xml.h"

#include "companions/net/encoding.h"

#include <algorithm>
#include <bit>
#include <charconv>
#include <cmath>
#include <cstdio>
#include <limits>

namespace orva::onvif {
namespace {

namespace chrono = std::chrono;

constexpr std::string_view WhiteSpace = " \t\r\n";
constexpr const char* ExactBytes = "bytes"; // an attribute
constexpr double LongestDuration = 1e9;     // seconds; far from where a clock's ticks overflow

std::string_view LocalName(std::string_view name) { return name.substr(name.find(':') + 1); }

bool Skip(std::string_view& text, char expected) {
  if (!text.starts_with(expected)) return false;
  text.remove_prefix(1);
  return true;
}

// Takes a number without a sign or exponent off the front of the text.
template <class Number>
bool Take(std::string_view& text, Number& number) {
  // The text is cut at the first character that is neither a digit nor a point, so from_chars
  // cannot take a minus sign or an exponent: of "5E3" it gets just "5".
  const std::string_view digits = text.substr(0, text.find_first_not_of("0123456789."));
  const auto [end, error] = std::from_chars(digits.begin(), digits.end(), number);
  text.remove_prefix(size_t(end - digits.begin()));
  return error == std::errc();
}

std::optional<Seconds> ParseDuration(std::string_view text) {
  constexpr double Day = 86400;
  constexpr struct {
    bool isTime;
    char letter;
    double seconds;
  } Units[] = {{false, 'Y', 365 * Day}, {false, 'M', 30 * Day}, {false, 'D', Day},
               {true, 'H', 3600},       {true, 'M', 60},        {true, 'S', 1}};
  if (!Skip(text, 'P') || text.empty()) return std::nullopt;
  double total = 0;
  for (bool isTime = false; !text.empty();) {
    // After the T, an M stands for minutes and no longer for months: P1M is 30 days and PT1M is 60
    // seconds. PT1H30M adds up to 5400.
    isTime |= Skip(text, 'T');
    double count = 0;
    if (!Take(text, count)) return std::nullopt;
    // Skip runs only for units of the current part, before or after the T, so the letter is taken
    // off once, by the unit that matches.
    const auto unit =
        std::ranges::find_if(Units, [&](const auto& each) { return each.isTime == isTime && Skip(text, each.letter); });
    if (unit == std::end(Units)) return std::nullopt;
    total += count * unit->seconds;
  }
  return total <= LongestDuration ? std::optional(Seconds(total)) : std::nullopt;
}

// Returns the size of the UTF-8 character at the start, or 0 if it is none that XML allows.
size_t XmlCharacterSize(std::string_view text) {
  const uint8_t first = uint8_t(text[0]);
  if (first < 0x80) return first >= ' ' || WhiteSpace.find(text[0]) != WhiteSpace.npos;
  // The leading one bits of the first byte give the size: 0xE2 has three, so two more bytes
  // follow. In E2 82 AC the bits 0x2, 0x02 and 0x2C join to 0x20AC.
  const size_t size = size_t(std::countl_one(first));
  if (size < 2 || size > 4 || size > text.size()) return 0;
  uint32_t code = first & (0x7F >> size);
  for (const char next : text.substr(1, size - 1)) {
    if ((next & 0xC0) != 0x80) return 0;
    code = code << 6 | (next & 0x3F);
  }
  // The smallest code for each size, so that a form longer than needed is refused: C0 80 would
  // give 0, which is below 0x80.
  constexpr uint32_t Smallest[] = {0, 0, 0x80, 0x800, 0x10000};
  const bool isExcluded = (code >= 0xD800 && code <= 0xDFFF) || code == 0xFFFE || code == 0xFFFF || code > 0x10FFFF;
  return code < Smallest[size] || isExcluded ? 0 : size;
}

} // namespace

UtcTime UtcNow() { return chrono::floor<chrono::milliseconds>(chrono::system_clock::now()); }

std::optional<UtcTime> ParseDateTime(std::string_view text) {
  uint16_t year = 0;
  uint8_t month = 0, day = 0, hour = 0, minute = 0, zoneHours = 0, zoneMinutes = 0;
  double second = 0;
  const auto field = [&](auto& number, char separator) { return Take(text, number) && Skip(text, separator); };
  if (!(field(year, '-') && field(month, '-') && field(day, 'T') && field(hour, ':') && field(minute, ':') &&
        Take(text, second)))
    return std::nullopt;
  const int zoneSign = Skip(text, '+') ? 1 : Skip(text, '-') ? -1 : 0;
  if (zoneSign && !(field(zoneHours, ':') && Take(text, zoneMinutes))) return std::nullopt;
  if (!zoneSign) Skip(text, 'Z');
  const chrono::year_month_day date{chrono::year(year), chrono::month(month), chrono::day(day)};
  // Hour 24 runs over into the next day, and a second of 60 is let through for leap seconds.
  if (!text.empty() || year > 9999 || !date.ok() || hour > 24 || minute > 59 || second >= 61) return std::nullopt;
  // The offset is subtracted to get UTC: 12:00+02:00 is 720 - 120 = 600 minutes, or 10:00. Text
  // without a zone is taken as UTC.
  return chrono::sys_days(date) + chrono::minutes(hour * 60 + minute - zoneSign * (zoneHours * 60 + zoneMinutes)) +
         chrono::round<chrono::milliseconds>(Seconds(second));
}

std::vector<std::string> SplitList(std::string_view text) {
  std::vector<std::string> items;
  for (size_t start, end = 0; (start = text.find_first_not_of(WhiteSpace, end)) != text.npos;) {
    end = text.find_first_of(WhiteSpace, start);
    items.emplace_back(text.substr(start, end - start));
  }
  return items;
}

std::string Value::Text() const {
  const std::string_view whole = text ? text : "";
  const size_t start = whole.find_first_not_of(WhiteSpace);
  return start == whole.npos ? "" : std::string(whole.substr(start, whole.find_last_not_of(WhiteSpace) + 1 - start));
}

bool Value::Read(double& value) const {
  const std::string trimmed = Text();
  std::string_view digits = trimmed;
  Skip(digits, '+');
  double number = 0;
  const auto [end, error] = std::from_chars(digits.begin(), digits.end(), number);
  if (error != std::errc() || end != digits.end() || !std::isfinite(number)) return !text;
  value = number;
  return true;
}

bool Value::Read(float& value) const {
  // Starting from the present value lets an absent one come back unchanged, even if it is NaN.
  double number = value;
  if (!Read(number) || std::abs(number) > std::numeric_limits<float>::max()) return false;
  value = float(number);
  return true;
}

bool Value::Read(uint32_t& value) const {
  double number = value;
  if (!Read(number) || number < 0 || number > UINT32_MAX) return false;
  // Fractions are rounded, so 29.97 becomes 30.
  value = uint32_t(std::llround(number));
  return true;
}

bool Value::Read(bool& value) const {
  const std::string word = Text();
  if (word != "true" && word != "1" && word != "false" && word != "0") return !text;
  value = word == "true" || word == "1";
  return true;
}

bool Value::Read(Seconds& value) const {
  const auto duration = ParseDuration(Text());
  value = duration.value_or(value);
  return duration || !text;
}

std::string_view Element::Name() const { return LocalName(node.name()); }

std::string_view Element::NamespaceOf(std::string_view name) const {
  const size_t colon = name.find(':');
  const std::string declaration = colon == name.npos ? "xmlns" : "xmlns:" + std::string(name.substr(0, colon));
  // The nearest declaration counts, so the search goes from this element outwards.
  for (pugi::xml_node scope = node; scope; scope = scope.parent())
    if (const pugi::xml_attribute found = scope.attribute(declaration.c_str())) return found.value();
  return {};
}

std::string Element::ExactText() const {
  const pugi::xml_attribute exact = node.attribute(ExactBytes);
  // The attribute wins over the text, because PutExact sets it where the text alone would not
  // bring the value back.
  const std::optional<std::string> bytes = exact ? net::FromBase64(exact.value()) : std::nullopt;
  return bytes.value_or(node.text().get());
}

Writer Writer::PutExact(const std::string& name, const std::string& value) const {
  Put(name, value);
  // A lone byte 0x01 would become a question mark as text; the attribute keeps it as AQ==.
  if (ToXmlText(value) != value) LastChild().Set(ExactBytes, net::ToBase64(value));
  return *this;
}

Value Element::Attribute(std::string_view name) const {
  // Declarations are passed over, or xmlns:token would be taken for an attribute named token.
  for (const pugi::xml_attribute attribute : node.attributes())
    if (LocalName(attribute.name()) == name && !std::string_view(attribute.name()).starts_with("xmlns:"))
      return Value(attribute.value());
  return Value(nullptr);
}

Element Element::operator[](const char* name) const {
  // Without a match this holds pugixml's null node, on which further lookups are null again, so a
  // path of names needs no test at each step.
  return Element(node.find_child([&](pugi::xml_node child) { return LocalName(child.name()) == name; }));
}

Element Element::FirstChild() const {
  return Element(node.find_child([](pugi::xml_node child) { return child.type() == pugi::node_element; }));
}

std::vector<Element> Element::All(std::string_view name) const {
  std::vector<Element> found;
  for (const pugi::xml_node child : node.children())
    if (LocalName(child.name()) == name) found.emplace_back(child);
  return found;
}

std::string ToXmlText(std::string_view text) {
  constexpr uint8_t FirstLatin1Letter = 0xA0; // those below control a terminal
  std::string clean;
  while (!text.empty()) {
    const size_t size = XmlCharacterSize(text);
    const uint8_t byte = uint8_t(text[0]);
    // Bytes that are not valid UTF-8 are read as Latin-1 from 0xA0 on: a lone 0xE9 becomes C3 A9.
    // Other characters that XML does not allow lose their first byte to a question mark.
    if (size)
      clean += text.substr(0, size);
    else if (byte < FirstLatin1Letter)
      clean += '?';
    else
      clean.append({char(0xC0 | byte >> 6), char(0x80 | (byte & 0x3F))});
    text.remove_prefix(std::max<size_t>(size, 1));
  }
  return clean;
}

// The text has no exponent, which the schema allows but small devices do not read.
std::string ToXmlText(float value) {
  // Enough even for the largest float, which has 39 digits without an exponent.
  char digits[64];
  return {digits, std::to_chars(digits, std::end(digits), value, std::chars_format::fixed).ptr};
}

std::string ToXmlText(Seconds duration) {
  // A negative duration becomes 0. 90 seconds become PT90S, which ParseDuration reads back.
  return "PT" + ToXmlText(float(std::clamp(duration.count(), 0.0, LongestDuration))) + "S";
}

std::string ToXmlText(UtcTime time) {
  // Rounding down, unlike a cast, also finds the right day before 1970, so the time left for
  // hh_mm_ss is not negative.
  const auto day = chrono::floor<chrono::days>(time);
  const chrono::year_month_day date(day);
  const chrono::hh_mm_ss clock(time - day);
  char text[96];
  std::snprintf(text, sizeof text, "%04d-%02u-%02uT%02d:%02d:%02d.%03dZ", int(date.year()), unsigned(date.month()),
                unsigned(date.day()), int(clock.hours().count()), int(clock.minutes().count()),
                int(clock.seconds().count()), int(clock.subseconds().count()));
  return text;
}

} // namespace orva::onvif
