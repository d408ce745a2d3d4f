// This tests discovery between two network namespaces, so that no multicast reaches a real network.
#include "include/orva/onvif.h"
#include "tests/broadcast/server/host.h"
#include "tests/control/onvif/hosts.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <sched.h>
#include <set>
#include <unistd.h>

namespace orva::test {
namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;

// Returns the text after the first tag whose name ends in the given one, up to the next '<', so
// "Types" also finds d:Types: in <d:Types>tds:Device</d:Types> it gives tds:Device. The name must
// occur in the message, since a failed search isn't told apart from a hit.
std::string TextOf(const std::string& message, const std::string& name) {
  const size_t start = message.find(name + ">") + name.size() + 1;
  return message.substr(start, message.find('<', start) - start);
}

// This socket is a member of the discovery group, in the namespace that this thread is in.
class GroupSocket {
 public:
  // Port 3702 hears what is sent to the group, while port 0 lets the system pick a free port, to
  // which answers to a probe come back.
  explicit GroupSocket(uint16_t port) {
    const sockaddr_in any{AF_INET, htons(port), {}, {}};
    // The empty interface field makes the system choose the adapter by its route to the group, so
    // the multicast route from Configure must exist before a socket is made.
    const ip_mreq membership{group.sin_addr, {}};
    const timeval patience{30, 0};
    EXPECT_EQ(bind(descriptor, reinterpret_cast<const sockaddr*>(&any), sizeof any), 0);
    EXPECT_EQ(setsockopt(descriptor, IPPROTO_IP, IP_ADD_MEMBERSHIP, &membership, sizeof membership), 0);
    setsockopt(descriptor, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
  }
  ~GroupSocket() { close(descriptor); }

  // Remembers who sent the datagram, for Reply. A timeout makes recvfrom return -1, which is
  // raised to 0 and so gives an empty string.
  std::string Receive() {
    char buffer[8192];
    socklen_t size = sizeof sender;
    return {buffer, size_t(std::max<ssize_t>(0, recvfrom(descriptor, buffer, sizeof buffer, 0,
                                                         reinterpret_cast<sockaddr*>(&sender), &size)))};
  }
  void Multicast(const std::string& message) const { Send(message, group); }
  void Reply(const std::string& message) const { Send(message, sender); }

 private:
  void Send(const std::string& message, const sockaddr_in& to) const {
    EXPECT_GT(sendto(descriptor, message.data(), message.size(), 0, reinterpret_cast<const sockaddr*>(&to), sizeof to),
              0);
  }

  const int descriptor = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
  const sockaddr_in group{AF_INET, htons(3702), {inet_addr("239.255.255.250")}, {}};
  sockaddr_in sender{};
};

// The camera's host is 198.51.100.1 and the viewer's 198.51.100.2. Sockets, threads and programs stay in the namespace
// that this thread was in when it made them.
class OnvifDiscovery : public testing::Test {
 protected:
  // Each unshare moves this thread into a fresh namespace, and the descriptor opened there keeps
  // that namespace reachable after the thread leaves. TearDown runs after a skip too, when both
  // hosts are still -1 and closing them does nothing.
  void SetUp() override {
    if (unshare(CLONE_NEWNET) != 0) GTEST_SKIP() << "no right to make a network namespace";
    viewerHost = ThisNamespace();
    ASSERT_EQ(unshare(CLONE_NEWNET), 0);
    cameraHost = ThisNamespace();
    Plug();
  }

  // Connects the hosts, which then have new adapters.
  void Plug() const {
    Enter(cameraHost);
    // The new pair starts in the camera's namespace and its far end goes to the viewer's. The path
    // names this process by its number because the descriptor is closed on exec, so the ip program
    // has none of its own.
    Run(Words("ip link add near type veth peer name far netns",
              "/proc/" + std::to_string(getpid()) + "/fd/" + std::to_string(viewerHost)));
    Configure("near", "198.51.100.1");
    Enter(viewerHost);
    Configure("far", "198.51.100.2");
    // An end of the pair is up only once both are, so the wait comes after both were configured;
    // the loopback adapter reports UNKNOWN and can't match. The camera's host comes last because
    // tests rely on starting there.
    for (const int host : {viewerHost, cameraHost}) {
      Enter(host);
      ASSERT_TRUE(WaitUntil([] { return !OutputOf("ip link show | grep 'state UP'").empty(); }));
    }
  }

  void TearDown() override {
    // The namespace belongs to the thread, not to the test, so without this step later tests would
    // run in the camera's host.
    setns(home, CLONE_NEWNET);
    for (const int descriptor : {home, viewerHost, cameraHost}) close(descriptor);
  }

  // After unshare only the calling thread has moved, so the path must go through thread-self; self
  // would name the main thread's namespace.
  static int ThisNamespace() { return open("/proc/thread-self/ns/net", O_RDONLY | O_CLOEXEC); }
  // A failed ASSERT in these helpers leaves only the helper: the failure is recorded, but the
  // caller goes on.
  static void Enter(int host) { ASSERT_EQ(setns(host, CLONE_NEWNET), 0); }
  static void Run(const std::string& command) { ASSERT_EQ(system(command.c_str()), 0) << command; }
  static void Configure(const std::string& adapter, const std::string& address) {
    Run(Words("ip link set lo up && ip address add", address + "/24 dev", adapter, "&& ip link set", adapter,
              "up && ip route add 224.0.0.0/4 dev", adapter));
  }

  const int home = ThisNamespace();
  int viewerHost = -1, cameraHost = -1;
};

TEST_F(OnvifDiscovery, OnvifUtilFindsTheCameraGetsAStreamThatPlaysAndChangesTheBitrate) {
  if (system("command -v onvif-util >/dev/null") != 0) GTEST_SKIP() << "onvif-util is a program of Debian 12 only";
  Server stream(Server::Rtsp);
  ASSERT_EQ(stream.Start(), 0u);
  HostCamera camera(/*adapter=*/nullptr, stream.Expand("rtsp://198.51.100.1:PORT/0"));
  Enter(viewerHost);
  // Feeds four commands to one run of the program and returns what it prints, errors included.
  const auto session = [](const char* password) {
    return OutputOf(
        Words("printf 'get rtsp\\nset bitrate 2500\\nget video\\nquit\\n' | timeout 60 onvif-util -u admin -p",
              password, "198.51.100.1 2>&1"));
  };
  EXPECT_THAT(session("wrong"), testing::Not(HasSubstr("rtsp://")));
  std::string output;
  // The session listens for half a second only, which a busy machine can miss.
  ASSERT_TRUE(WaitUntil([&] { return (output = session("secret")).find("rtsp://") != output.npos; })) << output;
  EXPECT_THAT(output, HasSubstr("Bit Rate:   2500"));
  // The program gives the bitrate in kilobits, so its 2500 must arrive here as 2500000 bits.
  // Exactly one change is expected, so the session with the wrong password must not have caused
  // one.
  EXPECT_THAT(camera.events.Take(), ElementsAre("video 0 0 1920 1080 30 2 80 2500000 50"));

  const size_t start = output.find("rtsp://");
  const std::string address = output.substr(start, output.find('\n', start) - start);
  stream.FeedLive();
  // framecrc prints the picture size in its header and then a line for each frame that begins with
  // the stream's index, so a line starting with "0, " shows that a frame was decoded.
  EXPECT_THAT(OutputOf(Words("timeout 60 ffmpeg -nostdin -v error -rtsp_transport tcp -i", address,
                             "-an -frames:v 1 -f framecrc -")),
              AllOf(HasSubstr("160x96"), HasSubstr("\n0, ")));
}

TEST_F(OnvifDiscovery, TheCameraGreetsAnswersMatchingProbesAndSaysByeUnderOneName) {
  Enter(viewerHost);
  // Both sockets stay in the viewer's host after the thread moves on. The listener has to join
  // before the camera is made, or it would miss the first Hello.
  GroupSocket listener(3702), prober(0);
  Enter(cameraHost);
  HostCamera camera(/*adapter=*/nullptr);
  const std::string hello = listener.Receive(), uuid = TextOf(hello, "wsa:Address");
  EXPECT_THAT(hello, AllOf(HasSubstr("<d:Hello>"),
                           HasSubstr("XAddrs>http://198.51.100.1:" + std::to_string(camera.port) + "/onvif/")));
  ASSERT_EQ(ORVA_STOP_COMMUNICATION_SERVER(camera.server), 0u);
  EXPECT_THAT(listener.Receive(), AllOf(HasSubstr("<d:Bye>"), HasSubstr(uuid)));
  ASSERT_EQ(ORVA_START_COMMUNICATION_SERVER(camera.server, camera.port), 0u);
  EXPECT_THAT(listener.Receive(), AllOf(HasSubstr("<d:Hello>"), HasSubstr(uuid)));

  // Types are compared by namespace, not by prefix: w:Device and o:Device differ only in what
  // their prefixes stand for. If several scopes are listed, all must fit, and an empty probe fits
  // every camera.
  const std::pair<std::string, bool> probes[] = {
      {"<Types xmlns:w='http://schemas.xmlsoap.org/ws/2006/02/devprof'>w:Device</Types>", false},
      {"<Types xmlns:o='http://www.onvif.org/ver10/device/wsdl'>o:Device</Types>", true},
      {"<Scopes>onvif://www.onvif.org/name/Front</Scopes>", false},
      {"<Scopes>onvif://www.onvif.org/location/Z%C3%BCrich onvif://www.onvif.org/type</Scopes>", true},
      {"<Types>NetworkVideoDisplay</Types>", false},
      {"", true}};
  // Only probes 2, 4 and 6 are awaited. A wrong answer to probe 1 would be read first when 2 is
  // awaited, and fail there; so the list must end with a matching probe.
  for (int id = 0; const auto& [content, matches] : probes) {
    prober.Multicast("<Envelope><Header><MessageID>" + std::to_string(++id) +
                     "</MessageID></Header><Body>"
                     "<Probe xmlns='http://schemas.xmlsoap.org/ws/2005/04/discovery'>" +
                     content + "</Probe></Body></Envelope>");
    if (!matches) continue; // an answer would stand in the way of the next one
    EXPECT_THAT(prober.Receive(), AllOf(HasSubstr("RelatesTo>" + std::to_string(id) + "<"), HasSubstr(uuid)));
  }
}

TEST_F(OnvifDiscovery, ACameraWhoseAdapterWasAwayIsFoundAgain) {
  HostCamera camera(/*adapter=*/nullptr);
  // Deleting one end of the pair removes the other too, along with addresses, routes and group
  // memberships.
  Run("ip link delete near");
  Plug();
  Enter(viewerHost);
  GroupSocket listener(3702), prober(0);
  // The listener was made after Plug, so this Hello came over the new adapters. The probe is sent
  // only once and therefore waits for it.
  ASSERT_THAT(listener.Receive(), HasSubstr("<d:Hello>"));
  prober.Multicast(
      "<Envelope><Header><MessageID>1</MessageID></Header><Body>"
      "<Probe xmlns='http://schemas.xmlsoap.org/ws/2005/04/discovery'/></Body></Envelope>");
  EXPECT_THAT(prober.Receive(), HasSubstr("RelatesTo>1<"));
}

// The foreign socket stays in the camera's host and plays several cameras there, while the scanner
// runs in the viewer's host beside a real one.
TEST_F(OnvifDiscovery, TheScannerReportsEachCameraOnce) {
  GroupSocket foreign(3702);
  Enter(viewerHost);
  HostCamera local(/*adapter=*/nullptr), hidden("lo");
  void* scanner = nullptr;
  Events done;
  const char *url = nullptr, *name = nullptr;
  uint32_t port = 0;
  const auto device = [&](int32_t index) {
    const uint32_t status = ORVA_GET_COMMUNICATION_EMULATOR_SERVER_INFO(scanner, index, &url, &port, &name);
    return status ? Words(status) : Words(url, port, name);
  };
  const auto onDone = [](void*, int32_t count, void* user) { static_cast<Events*>(user)->Add(Words(count)); };
  ASSERT_EQ(ORVA_CREATE_COMMUNICATION_ONVIF_EMULATOR(&scanner, 3702), 0u);
  ASSERT_EQ(ORVA_REGISTER_COMMUNICATION_EMULATOR_SCAN_DONE_CALLBACK(scanner, onDone, &done), 0u);
  EXPECT_EQ(device(0), Words(ORVA_STATUS_WRONG_STATE));
  ASSERT_EQ(ORVA_START_COMMUNICATION_EMULATOR(scanner), 0u);

  std::string probe;
  std::set<std::string> askedTypes; // some cameras answer only one of these
  // Ends after three different kinds of probe, or on the empty string of a timeout; Hellos are
  // passed over. The last probe read stays in probe, and its sender is where the replies below go,
  // so nothing may be received in between.
  while (askedTypes.size() < 3 && !(probe = foreign.Receive()).empty())
    if (probe.find("<d:Probe") != probe.npos)
      askedTypes.insert(probe.find("<d:Types>") == probe.npos ? "" : TextOf(probe, "Types"));
  EXPECT_THAT(askedTypes, ElementsAre("", "tdn:NetworkVideoTransmitter", "tds:Device"));
  const auto named = [](const std::string& name) {
    return "<Scopes>\nonvif://www.onvif.org/name/" + name + "</Scopes>";
  };
  const auto match = [oldCam = named("Old%20Cam")](const std::string& relatesTo, const std::string& id,
                                                   const std::string& addresses, std::string description = "") {
    if (description.empty()) description = oldCam;
    return "<e:Envelope><e:Header><a:RelatesTo>" + relatesTo +
           "</a:RelatesTo></e:Header><e:Body><ProbeMatches><ProbeMatch>"
           "<EndpointReference><Address>" +
           id + "</Address></EndpointReference>" + description + "<XAddrs>" + addresses +
           "</XAddrs></ProbeMatch></ProbeMatches></e:Body></e:Envelope>";
  };
  const std::string id = TextOf(probe, "MessageID");
  const std::string good = match(id, "a", "http://[fe80::1]/x http://169.254.1.1/x http://198.51.100.1/x");
  for (const std::string& reply :
       {std::string("junk"), good, good, match("another probe", "b", "http://192.168.1.10:82/y http://cam:83/z"),
        match(id, "a", "http://198.51.100.1/x", named("Its%20Twin")), match(id, "c", "file:///etc/passwd"),
        match(id, "d", "http://127.0.0.1:81/x"),
        match(id, "e", "http://198.51.100.1:84/x",
              "<Types xmlns:t='http://www.onvif.org/ver10/device/wsdl'>t:Device</Types>"),
        match(id, "printer", "http://198.51.100.1:85/x",
              "<Types xmlns:w='http://schemas.xmlsoap.org/ws/2006/02/devprof'>w:Device w:Print</Types>")})
    foreign.Reply(reply);

  // Five entries from the replies and the local camera make six; the camera on the loopback
  // adapter isn't reported.
  EXPECT_THAT(done.Await(), ElementsAre("6"));
  const std::string localUrl = "http://198.51.100.2:" + std::to_string(local.port) + "/onvif/device_service";
  // The order of entries is left open. A URL without a port gives 80, %20 in a name becomes a
  // space, and the reply without a name scope leaves the name empty after the last space.
  EXPECT_THAT(
      (std::vector{device(0), device(1), device(2), device(3), device(4), device(5)}),
      testing::UnorderedElementsAre("http://198.51.100.1/x 80 Old Cam", "http://198.51.100.1:81/x 81 Old Cam",
                                    "http://198.51.100.1:82/y 82 Old Cam", "http://198.51.100.1/x 80 Its Twin",
                                    "http://198.51.100.1:84/x 84 ", Words(localUrl, local.port, "Front.door.cam")));
  EXPECT_EQ(device(6), Words(ORVA_STATUS_INVALID_ARGUMENT));
  EXPECT_THAT(HostClient(localUrl).Connect(), HasSubstr("Front.door.cam"));
  ASSERT_EQ(ORVA_STOP_COMMUNICATION_EMULATOR(scanner), 0u);
  EXPECT_EQ(device(0), Words(ORVA_STATUS_WRONG_STATE));
  // The scanner is destroyed while a new scan is running, which must succeed without a stop first.
  ASSERT_EQ(ORVA_START_COMMUNICATION_EMULATOR(scanner), 0u);
  EXPECT_EQ(ORVA_DESTROY_COMMUNICATION_EMULATOR(scanner), 0u);
}

} // namespace
} // namespace orva::test
