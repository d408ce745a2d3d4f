/*
 * Turns AMF0 bytes into values and builds such bytes from values. Read moves a Reader over a view
 * of the input: each step takes bytes off the front, and the first failure clears isValid for
 * good, after which Take returns nothing. So nested values need few checks on the way, and Read
 * keeps a value only if the Reader is still valid behind it. The writers return complete pieces,
 * which callers join by appending.
 */
#include "engine/network/rtmp/amf.h"

#include "engine/network/stream.h"

#include <bit>

namespace orva::network::amf {
namespace {

// The positions are the markers in the bytes, so the gaps before Null and Map must stay.
enum class Type : char { Number, Boolean, Text, Object, Null = 5, Undefined, Map = 8, End, Array, Date, LongText };

constexpr int MaxDepth = 8;
constexpr size_t MaxValues = 16;

class Reader {
 public:
  explicit Reader(std::string_view bytes) : rest(bytes) {}

  bool HasMore() const { return isValid && !rest.empty(); }
  bool IsValid() const { return isValid; }

  Value Next(int depth) {
    Value value;
    const auto type = Type(Count(1));
    // Objects, maps and arrays call Next for what they contain, so this bounds the recursion.
    if (depth > MaxDepth) isValid = false;
    if (!isValid) return value;
    switch (type) {
      case Type::Number: {
        const uint64_t high = Count(4);
        value.number = std::bit_cast<double>(high << 32 | Count(4));
        break;
      }
      case Type::Boolean:
        value.number = Count(1) != 0;
        break;
      case Type::Text:
      case Type::LongText:
        value.text = Take(Count(type == Type::Text ? 2 : 4));
        break;
      case Type::Map:
        // The count is skipped, as the properties end with a marker of their own, like an
        // object's.
        Take(4);
        [[fallthrough]];
      case Type::Object:
        ReadProperties(value, depth);
        break;
      case Type::Array:
        // The elements are dropped, but must be read to find what follows them. A count beyond the
        // input ends at the first failure.
        for (uint32_t left = Count(4); left && isValid; --left) Next(depth + 1);
        break;
      case Type::Date:
        Take(10);
        break;
      default:
        isValid = type == Type::Null || type == Type::Undefined;
    }
    return value;
  }

 private:
  std::string_view Take(size_t count) {
    if (count > rest.size()) isValid = false;
    const std::string_view taken = rest.substr(0, isValid ? count : 0);
    rest.remove_prefix(taken.size());
    return taken;
  }

  uint32_t Count(size_t bytes) { return ReadBigEndian(Take(bytes)); }

  void ReadProperties(Value& object, int depth) {
    // An empty name ends the properties, and so does a failed Take.
    for (std::string_view name; !(name = Take(Count(2))).empty();)
      if (Value property = Next(depth + 1); !property.text.empty())
        object.texts.emplace_back(name, std::move(property.text));
    if (Type(Count(1)) != Type::End) isValid = false;
  }

  std::string_view rest;
  bool isValid = true;
};

std::string Counted(std::string_view text) {
  // 65535 bytes are the most that a length of two bytes can express.
  text = text.substr(0, UINT16_MAX);
  std::string out;
  AppendBigEndian(out, text.size(), 2);
  return out.append(text);
}

} // namespace

std::string Value::Property(std::string_view name) const {
  for (const auto& [key, value] : texts)
    if (key == name) return value;
  return "";
}

std::vector<Value> Read(std::string_view bytes) {
  std::vector<Value> values;
  for (Reader reader(bytes); reader.HasMore() && values.size() < MaxValues;)
    if (Value value = reader.Next(0); reader.IsValid()) values.push_back(std::move(value));
  return values;
}

std::string Number(double number) {
  std::string out{char(Type::Number)};
  AppendBigEndian(out, std::bit_cast<uint64_t>(number), 8);
  return out;
}

std::string Text(std::string_view text) { return char(Type::Text) + Counted(text); }
std::string Null() { return {char(Type::Null)}; }

std::string Object(std::initializer_list<std::pair<std::string_view, std::string>> encodedProperties) {
  std::string out{char(Type::Object)};
  for (const auto& [name, value] : encodedProperties) out += Counted(name) + value;
  return out + Counted("") + char(Type::End);
}

} // namespace orva::network::amf
