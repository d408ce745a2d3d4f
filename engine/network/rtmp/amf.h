// AMF0 is the format of RTMP's commands.
#pragma once

#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace orva::network::amf {

// This has what commands need of a value. Other types are read as one that is all empty.
struct Value {
  double number = 0; // also of a boolean
  std::string text;
  std::vector<std::pair<std::string, std::string>> texts; // the properties of an object that are strings

  std::string Property(std::string_view name) const;
};

// Returns the values up to the first that is malformed.
std::vector<Value> Read(std::string_view bytes);

// Each returns the encoded value.
std::string Number(double number);
std::string Text(std::string_view text);
std::string Null();
std::string Object(std::initializer_list<std::pair<std::string_view, std::string>> encodedProperties);

} // namespace orva::network::amf
