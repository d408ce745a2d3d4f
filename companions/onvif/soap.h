// Reads and writes SOAP 1.2 envelopes, and has the namespaces of the services.
#pragma once

#include "companions/onvif/xml.h"

#include <initializer_list>
#include <memory>

namespace orva::onvif {

struct XmlNamespace {
  const char* prefix;
  const char* uri;

  std::string operator()(std::string_view name) const { return prefix + (":" + std::string(name)); }
};

namespace ns {
inline constexpr XmlNamespace Schema{"tt", "http://www.onvif.org/ver10/schema"};
inline constexpr XmlNamespace Errors{"ter", "http://www.onvif.org/ver10/error"};
inline constexpr XmlNamespace Device{"tds", "http://www.onvif.org/ver10/device/wsdl"};
inline constexpr XmlNamespace Media{"trt", "http://www.onvif.org/ver10/media/wsdl"};
inline constexpr XmlNamespace Media2{"tr2", "http://www.onvif.org/ver20/media/wsdl"};
inline constexpr XmlNamespace Ptz{"tptz", "http://www.onvif.org/ver20/ptz/wsdl"};
// This namespace has our own two operations, GetCustomProperty and SetCustomProperty, at the address of the device
// service. Their texts are exact.
inline constexpr XmlNamespace Custom{"orva", "urn:orva:onvif:custom-properties:1"};
} // namespace ns

inline constexpr const char* SoapContentType = "application/soap+xml; charset=utf-8";
inline constexpr const char* DeviceServicePath = "/onvif/device_service";

class IncomingMessage {
 public:
  // Returns nothing for what is not a well-formed envelope, has a DOCTYPE or is nested too deeply.
  static std::optional<IncomingMessage> Parse(std::string_view text);

  Element Header() const { return Envelope()["Header"]; }
  Element Payload() const { return Envelope()["Body"].FirstChild(); }

 private:
  Element Envelope() const { return Element(document->document_element()); }

  std::unique_ptr<pugi::xml_document> document = std::make_unique<pugi::xml_document>();
};

class OutgoingMessage {
 public:
  explicit OutgoingMessage(std::initializer_list<XmlNamespace> namespaces);

  Writer Header(); // made at the first call
  Writer Body() { return Writer(document.document_element().last_child()); }
  std::string Text() const;

 private:
  pugi::xml_document document;
};

} // namespace orva::onvif
