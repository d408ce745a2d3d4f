// Reads and writes XML elements. Numbers never depend on the host's locale.
#pragma once

#include <chrono>
#include <concepts>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include <pugixml.hpp>

namespace orva::onvif {

using Seconds = std::chrono::duration<double>;
using UtcTime = std::chrono::sys_time<std::chrono::milliseconds>;

UtcTime UtcNow();
std::optional<UtcTime> ParseDateTime(std::string_view text); // xs:dateTime; without a zone it counts as UTC
std::vector<std::string> SplitList(std::string_view text);   // xs:list

// A value is the text of an element or attribute, or the absence of one.
class Value {
 public:
  explicit Value(const char* text) : text(text) {}

  std::string Text() const; // without the white space around it
  // Each leaves `value` alone unless the text is valid, and returns false if there is a text that is not valid.
  bool Read(double& value) const; // finite
  bool Read(float& value) const;
  bool Read(uint32_t& value) const; // rounds: cameras write "25.000000" where the schema has an integer
  bool Read(bool& value) const;
  bool Read(Seconds& value) const; // xs:duration, not negative

  template <class Type>
  Type Or(Type fallback) const {
    Read(fallback);
    return fallback;
  }

 private:
  const char* text;
};

// Children are found by local name, since every device picks its own prefixes. A missing element has no children and no
// value, so that paths need no checks on the way. An element is valid while its document lives.
class Element : public Value {
 public:
  explicit Element(pugi::xml_node node = {}) : Value(node ? node.text().get() : nullptr), node(node) {}

  explicit operator bool() const { return !node.empty(); }
  std::string_view Name() const;
  std::string_view Namespace() const { return NamespaceOf(node.name()); }
  std::string_view NamespaceOf(std::string_view prefixedName) const; // by the declarations in force here
  std::string ExactText() const; // as Writer::PutExact has written it, or just with the white space around it
  Value Attribute(std::string_view name) const;
  std::string Token() const { return Attribute("token").Text(); }
  Element operator[](const char* name) const;
  Element FirstChild() const;
  std::vector<Element> All(std::string_view name) const;

 private:
  pugi::xml_node node;
};

// These return a value as the text that the schema wants. Bytes that are no UTF-8 count as Latin-1.
std::string ToXmlText(std::string_view text);
std::string ToXmlText(float value);
std::string ToXmlText(Seconds duration);
std::string ToXmlText(UtcTime time);
template <std::integral Integer>
std::string ToXmlText(Integer value) {
  if constexpr (std::same_as<Integer, bool>) return value ? "true" : "false";
  return std::to_string(value);
}

// A writer adds to an element. Names carry the prefixes of soap.h.
class Writer {
 public:
  explicit Writer(pugi::xml_node node) : node(node) {}

  Writer Add(const std::string& name) const { return Writer(node.append_child(name.c_str())); } // returns the child
  // These two return the element itself.
  Writer Put(const std::string& name, const auto& value) const {
    Add(name).node.text().set(ToXmlText(value).c_str());
    return *this;
  }
  // XML has no way for bytes that are no text. Where there are any, an attribute has them all, in Base64.
  Writer PutExact(const std::string& name, const std::string& value) const;
  Writer Set(const std::string& attribute, const auto& value) const {
    node.append_attribute(attribute.c_str()).set_value(ToXmlText(value).c_str());
    return *this;
  }
  Writer LastChild() const { return Writer(node.last_child()); }

 private:
  mutable pugi::xml_node node;
};

} // namespace orva::onvif
