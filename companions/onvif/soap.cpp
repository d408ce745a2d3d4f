/*
 * Parses request envelopes and builds response envelopes with pugixml. A request is parsed whole
 * and then walked by Screening, and its envelope and payload are looked at only once the tree has
 * passed. A response starts with an empty Body; a Header goes in front of it, so that Body() still
 * finds the body as the last child.
 */
#include "companions/onvif/soap.h"

namespace orva::onvif {
namespace {

constexpr int DeepestNesting = 32;
constexpr const char* HeaderName = "s:Header";

struct Screening : pugi::xml_tree_walker {
  // Returning false ends the walk and makes traverse fail. The root element has depth 0, so nodes
  // down to depth 31 pass.
  bool for_each(pugi::xml_node& node) override { return node.type() != pugi::node_doctype && depth() < DeepestNesting; }
};

struct TextOutput : pugi::xml_writer {
  std::string text = R"(<?xml version="1.0" encoding="UTF-8"?>)";

  // A parser takes a plain carriage return for part of a line's end, and drops it.
  void write(const void* data, size_t size) override {
    for (const char byte : std::string_view(static_cast<const char*>(data), size))
      byte == '\r' ? text += "&#13;" : text += byte;
  }
};

} // namespace

std::optional<IncomingMessage> IncomingMessage::Parse(std::string_view text) {
  IncomingMessage message;
  Screening screening;
  // By default pugixml drops a DOCTYPE, and Screening would not see it. It also drops text that is
  // white space alone, which may be a value.
  constexpr unsigned Options = pugi::parse_default | pugi::parse_doctype | pugi::parse_ws_pcdata_single;
  if (!message.document->load_buffer(text.data(), text.size(), Options) || !message.document->traverse(screening))
    return std::nullopt;
  if (message.Envelope().Name() != "Envelope" || !message.Payload()) return std::nullopt;
  return message;
}

OutgoingMessage::OutgoingMessage(std::initializer_list<XmlNamespace> namespaces) {
  const Writer envelope = Writer(document).Add("s:Envelope").Set("xmlns:s", "http://www.w3.org/2003/05/soap-envelope");
  for (const XmlNamespace& each : namespaces) envelope.Set(std::string("xmlns:") + each.prefix, each.uri);
  envelope.Add("s:Body");
}

Writer OutgoingMessage::Header() {
  pugi::xml_node envelope = document.document_element();
  const pugi::xml_node header = envelope.child(HeaderName);
  return Writer(header ? header : envelope.prepend_child(HeaderName));
}

std::string OutgoingMessage::Text() const {
  TextOutput output;
  // Unlike save, print writes no XML declaration, so TextOutput starts with one.
  document.print(output, "", pugi::format_raw);
  return std::move(output.text);
}

} // namespace orva::onvif
