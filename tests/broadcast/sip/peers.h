// These are the other side in the SIP tests: a registrar, a standard phone, and one that is scripted by hand.
#pragma once

#include "tests/support/private_network.h"
#include "tests/support/temporary_directory.h"

#include <gtest/gtest.h>

#include <memory>

namespace orva::test {

// Phones pass over loopback, so the private network has two ordinary addresses.
inline const std::string HomeAddress = "10.77.0.1", OtherAddress = "10.77.0.2";
inline const std::string HomeAddressAsAName = "0x0a4d0001"; // only the system's resolver knows it
inline constexpr char Password[] = "op:en \\ sesame";
inline constexpr uint16_t RegistrarPort = 5060;

// Kamailio is registrar and proxy. All our users have the same password, and "script" needs none. For calls it has
// another realm than for registrations, and "alice" also has the number +4930123.
class Registrar {
 public:
  // `seconds` is how long a registration lasts. With another hash than MD5, a digest that nobody knows is offered
  // first.
  explicit Registrar(int seconds = 60, const std::string& hash = "MD5");
  ~Registrar();

 private:
  const TemporaryDirectory directory;
  ChildProcess process;
};

// Each test has a network of its own, with a registrar.
class SipTest : public testing::Test {
 protected:
  void SetUp() override;

  PrivateNetwork network;
  std::unique_ptr<Registrar> registrar;
};

class UdpPeer {
 public:
  explicit UdpPeer(const std::string& address = HomeAddress, uint16_t port = 0);
  ~UdpPeer();
  UdpPeer(const UdpPeer&) = delete;
  UdpPeer& operator=(const UdpPeer&) = delete;

  uint16_t Port() const { return port; }
  void BeMoved() const; // From now on it sends from another port, as with a NAT that has forgotten it.
  void Send(uint16_t toPort, std::string_view datagram) const; // to a port at the home address
  std::string Receive(std::chrono::milliseconds limit = std::chrono::seconds(30)) const; // empty: nothing came

 private:
  const int descriptor;
  uint16_t port;
};

// This is baresip as the user "phone". It answers every call, plays a tone, and sends back the video that it has
// decoded.
class Baresip {
 public:
  static constexpr double Hertz = 440;

  // The account file has these names of codecs. "H264" alone is packetization mode 0; an empty name means all codecs.
  Baresip(const std::string& audioCodec, const std::string& videoCodec);
  void Command(const std::string& command) const;
  bool Says(const std::string& text, size_t times = 1) const; // waits for the text
  bool Hears(double hertz) const;                             // listens to the latest call, and waits for the tone

  const TemporaryDirectory directory;
  ChildProcess process;
};

// The test writes every message of this phone. It talks to ours directly, in one dialog at a time. Like some door
// stations it sends its name without the quotes that this name needs.
class ScriptedPhone {
 public:
  explicit ScriptedPhone(uint16_t phonePort, const std::string& address = OtherAddress, uint16_t port = 0)
      : signalling(address, port), host(address), phonePort(phonePort) {}

  std::string Uri() const;
  // Puts the session's lines before these, and its own RTP port in place of "PORT".
  std::string Sdp(std::string media) const;

  void NewCall(const std::string& user);
  void Send(const std::string& method, const std::string& body = "", const std::string& type = "application/sdp");
  std::string FinalResponse(); // responds to the last request
  std::string Expect(const std::string& method);
  void Reply(const std::string& request, int status, const std::string& sdp = "", const std::string& headers = "");

  const UdpPeer signalling, media{OtherAddress};
  std::string host; // as its URI names it

 private:
  const uint16_t phonePort;
  std::string user, remoteTag, lastMethod;
  int call = 0, sequence = 0, branch = 0;
  bool wasRefused = false;
};

int StatusOf(const std::string& response);
std::string HeaderOf(const std::string& message, const std::string& name);
uint16_t MediaPortOf(const std::string& message, const std::string& kind);

} // namespace orva::test
