#include "tests/broadcast/sip/host.h"
#include "tests/support/forked_worker.h"
#include "tests/support/library_log.h"
#include "tests/support/no_threads.h"
#include "tests/support/process.h"

#include <future>

#include <arpa/inet.h>
#include <signal.h>
#include <unistd.h>

namespace orva::test {
namespace {

struct Login {
  const char *registrar = HomeAddress.c_str(), *domain = nullptr;
  uint32_t port = 0;
  const char *displayName = "Alice", *account = "alice", *password = Password, *localAddress = nullptr;
  uint32_t localPort = 0, timeout = 60000, transport = ORVA_SIP_UDP;

  uint32_t Create(void** chatter) const {
    return ORVA_CREATE_SIP_CHATTER(registrar, domain, port, displayName, account, password, chatter, localAddress,
                                   localPort, timeout, transport);
  }
};

class SipTransport : public SipTest, public testing::WithParamInterface<uint32_t> {};
INSTANTIATE_TEST_SUITE_P(, SipTransport, testing::Values(ORVA_SIP_UDP, ORVA_SIP_TCP),
                         [](const auto& info) { return info.param == ORVA_SIP_UDP ? "Udp" : "Tcp"; });

TEST_P(SipTransport, RegistersWithADigestAndKeepsThePasswordOutOfTheLog) {
  const LibraryLog log;
  void* chatter = nullptr;
  EXPECT_EQ((Login{.password = "not sesame", .transport = GetParam()}.Create(&chatter)), ORVA_STATUS_REFUSED);
  EXPECT_EQ(chatter, nullptr);
  EXPECT_EQ(log.Count(".alice] event: 0, status: 401, ip: 10.77.0.1:0, name: Alice )"), 1u);

  ASSERT_EQ((Login{.transport = GetParam()}.Create(&chatter)), 0u);
  EXPECT_EQ(log.Count("[LOCAL.IP: 10.77.0.1]"), 2u);
  EXPECT_EQ(ORVA_START_SIP_CHAT(chatter, "sip:bob:sesame@10.77.0.1"), ORVA_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(ORVA_DESTROY_SIP_CHATTER(chatter), 0u);
  EXPECT_EQ(ORVA_DESTROY_SIP_CHATTER(chatter), ORVA_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(log.Count("sesame"), 0u);
  EXPECT_EQ(NamedThreadCount("orva-sip"), 0u);

  Phone bob({.user = "bob"}); // the registration is gone
  ASSERT_EQ(bob.Call("alice"), 0u);
  EXPECT_TRUE(bob.Told({"disconnected alice"}));
  EXPECT_EQ(log.Count("event: 5, status: 404"), 1u);
}

TEST_P(SipTransport, OutlivesARestartOfTheRegistrar) {
  constexpr int ShortRegistration = 4;
  registrar.reset();
  registrar = std::make_unique<Registrar>(ShortRegistration);
  const LibraryLog log;
  Phone alice({.user = "alice", .transport = GetParam()});
  EXPECT_EQ(ChildProcess("ip address add 10.78.0.1/24 dev far").Wait(), 0); // comes first, but leads nowhere
  registrar.reset();
  ASSERT_TRUE(WaitUntil([&] { return log.Count(".alice] event: 0") >= 2; }, std::chrono::seconds(60)));
  EXPECT_EQ(alice.Call("bob"), ORVA_STATUS_WRONG_STATE);

  registrar = std::make_unique<Registrar>();
  ASSERT_TRUE(WaitUntil([&] { return log.Count(".alice] event: 0, status: 200") == 2; }, std::chrono::seconds(60)));
  EXPECT_EQ(log.Count("moved to"), 0u);
  EXPECT_EQ(ChildProcess("ip address del 10.78.0.1/24 dev far").Wait(), 0);
  Phone bob({.user = "bob"});
  alice.AnswerAll();
  ASSERT_EQ(bob.Call("alice"), 0u);
  ASSERT_TRUE(bob.Told({"connected alice"}));
  EXPECT_TRUE(bob.Sees());
}

// A router that has forgotten a connection drops what is sent there, and tells neither side.
TEST_F(SipTest, RegistersOverAnotherConnectionWhereTheLastOneIsDead) {
  constexpr uint16_t Port = 5090;
  const int listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  const sockaddr_in address{AF_INET, htons(Port), {inet_addr(HomeAddress.c_str())}, {}};
  ASSERT_EQ(bind(listener, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
  ASSERT_EQ(listen(listener, 2), 0);
  const auto take = [&] { return accept4(listener, nullptr, nullptr, SOCK_CLOEXEC); };
  std::future<bool> comesAgain = std::async(std::launch::async, [&] {
    const int first = take();
    std::string message(4096, 0);
    message.resize(size_t(std::max<ssize_t>(recv(first, message.data(), message.size(), 0), 0)));
    message.replace(0, message.find('\r'), "SIP/2.0 200 OK"); // which repeats the request's headers
    message.replace(message.find("Expires: ") + 9, 2, "2");
    send(first, message.data(), message.size(), MSG_NOSIGNAL);
    const int second = take();
    close(first);
    close(second);
    return second >= 0;
  });
  void* chatter = nullptr;
  EXPECT_EQ((Login{.port = Port, .transport = ORVA_SIP_TCP}.Create(&chatter)), 0u);
  comesAgain.wait_for(std::chrono::seconds(60));
  shutdown(listener, SHUT_RDWR);
  EXPECT_TRUE(comesAgain.get());
  EXPECT_EQ(ORVA_DESTROY_SIP_CHATTER(chatter), 0u);
  close(listener);
}

TEST_P(SipTransport, HasItsPortAgainWhileAForkedWorkerLives) {
  const Login login = {.localPort = 5062, .transport = GetParam()};
  void* chatter = nullptr;
  ASSERT_EQ(login.Create(&chatter), 0u);
  const ForkedWorker worker;
  EXPECT_EQ(ORVA_DESTROY_SIP_CHATTER(chatter), 0u);
  ASSERT_EQ(login.Create(&chatter), 0u);
  EXPECT_EQ(ORVA_DESTROY_SIP_CHATTER(chatter), 0u);
}

TEST_F(SipTest, StaysRegisteredWhereNoThreadCanLookUpTheRegistrar) {
  registrar.reset();
  registrar = std::make_unique<Registrar>(2);
  const LibraryLog log;
  void* chatter = nullptr;
  ASSERT_EQ((Login{.registrar = HomeAddressAsAName.c_str(), .domain = HomeAddress.c_str()}.Create(&chatter)), 0u);
  {
    const NoThreads limit;
    EXPECT_TRUE(WaitUntil([&] { return log.Count("orva-sip-dns FAIL!!") >= 3; }));
  }
  EXPECT_EQ(log.Count(".alice] event: 0"), 1u);
  EXPECT_EQ(ORVA_DESTROY_SIP_CHATTER(chatter), 0u);
}

TEST_F(SipTest, FollowsItsAdapterToAnotherAddress) {
  const auto change = [](const std::string& what, const std::string& address) {
    EXPECT_EQ(ChildProcess("ip address " + what + " " + address + "/24 dev near").Wait(), 0);
  };
  const LibraryLog log;
  Phone alice({.user = "alice"}), bob({.user = "bob"});
  alice.AnswerAll();
  ASSERT_EQ(bob.Call("alice"), 0u);
  ASSERT_TRUE(alice.Told({"incoming", "connected"}));
  // A bridge for containers stays, but leads to no registrar.
  ASSERT_EQ(
      ChildProcess("sh -ec 'ip link add bridge type veth peer name inside; ip address add 172.17.0.1/16 dev bridge;"
                   "ip link set bridge up'")
          .Wait(),
      0);
  change("del", HomeAddress);
  EXPECT_FALSE(WaitUntil([&] { return log.Has("moved to"); }, std::chrono::seconds(8)));
  EXPECT_TRUE(log.Has("Network is unreachable")); // the phones look for each other
  change("add", HomeAddress);
  EXPECT_TRUE(alice.Sees() && bob.Sees());
  change("del", HomeAddress);
  change("add", OtherAddress);
  ASSERT_TRUE(WaitUntil([&] { return log.Count("moved to " + OtherAddress) == 2; }));
  change("add", HomeAddress); // the registrar's
  EXPECT_TRUE(alice.Told({"disconnected"}) && bob.Told({"connected", "disconnected"}));
  ASSERT_TRUE(WaitUntil(
      [&] { return log.Count(".alice] event: 0, status: 200") > 1 && log.Count(".bob] event: 0, status: 200") > 1; }));
  ASSERT_EQ(bob.Call("alice"), 0u);
  EXPECT_TRUE(alice.Told({"incoming", "connected"}));
}

TEST_P(SipTransport, IsCalledByANumberThatIsNotItsLogin) {
  Phone alice({.user = "alice", .transport = GetParam()}), bob({.user = "bob"});
  alice.AnswerAll();
  for (const std::string written : {"+4930123", "+49 (0)30 / 12-3", "+49\u00A030.123"}) {
    ASSERT_EQ(bob.Call(written), 0u);
    EXPECT_TRUE(bob.Told({"connected " + written}) && alice.Told({"incoming", "connected"}));
    EXPECT_EQ(bob.Stop(), 0u);
    EXPECT_TRUE(bob.Told({"disconnected"}) && alice.Told({"disconnected"}));
  }
}

TEST_F(SipTest, SpeaksSha256) {
  registrar.reset();
  registrar = std::make_unique<Registrar>(60, "SHA-256");
  Phone alice({.user = "alice"}), bob({.user = "bob"});
  bob.AnswerAll();
  ASSERT_EQ(alice.Call("bob"), 0u);
  EXPECT_TRUE(alice.Told({"connected bob"}));
}

TEST_F(SipTest, ACallGoesOnWhileTheRegistrarIsAway) {
  registrar.reset();
  registrar = std::make_unique<Registrar>(2);
  const LibraryLog log;
  Phone alice({.user = "alice"}), bob({.user = "bob", .localPort = 5062});
  ASSERT_EQ(alice.Call("sip:bob@10.77.0.1:5062"), 0u);
  ASSERT_TRUE(bob.Told({"incoming"}));
  registrar.reset();
  ASSERT_TRUE(WaitUntil([&] { return log.Count(".alice] event: 0") > 1 && log.Count(".bob] event: 0") > 1; }));
  EXPECT_EQ(bob.Accept(), 0u);
  ASSERT_TRUE(alice.Told({"connected"}));
  EXPECT_EQ(alice.Stop(), 0u);
  EXPECT_TRUE(bob.Told({"connected", "disconnected"}));
  EXPECT_EQ(alice.Stop(), ORVA_STATUS_WRONG_STATE);
}

TEST_F(SipTest, CreateTellsWhyItFails) {
  const UdpPeer silent;
  const std::string tooLong(ORVA_SIP_LONGEST_TEXT + 1, 'a');
  const struct {
    const char* name;
    Login login;
    uint32_t status;
  } cases[] = {
      {"the domain stands in for the registrar", {.registrar = nullptr, .domain = "10.77.0.1"}, 0},
      {"a domain that is no host", {.domain = "example.test", .account = "a b@c"}, 0},
      {"a login that is not the number", {.account = "101:desk"}, 0},
      {"the number as login", {.account = "101"}, ORVA_STATUS_REFUSED},
      {"neither", {.registrar = nullptr}, ORVA_STATUS_REFUSED},
      {"no answer", {.port = silent.Port(), .timeout = 300}, ORVA_STATUS_REFUSED},
      {"nobody there", {.registrar = "localhost", .timeout = 0, .transport = ORVA_SIP_TCP}, ORVA_STATUS_REFUSED},
      {"local port taken", {.localPort = silent.Port()}, ORVA_STATUS_END},
      {"not our address", {.localAddress = "192.0.2.1"}, ORVA_STATUS_END},
      {"port out of range", {.port = 65536 + 5060}, ORVA_STATUS_END},
      {"a header in the name", {.displayName = "Alice\r\nExpires: 0"}, ORVA_STATUS_END},
      {"a header in the login", {.account = "101:desk\r\nSubject: x"}, ORVA_STATUS_END},
      {"a parameter in the domain", {.domain = "10.77.0.1;maddr=10.77.0.2"}, ORVA_STATUS_END},
      {"no password", {.password = nullptr}, ORVA_STATUS_INVALID_ARGUMENT},
      {"too long", {.account = tooLong.c_str()}, ORVA_STATUS_INVALID_ARGUMENT},
  };
  for (const auto& [name, login, status] : cases) {
    void* chatter = nullptr;
    EXPECT_EQ(login.Create(&chatter), status) << name;
    EXPECT_EQ(chatter != nullptr, status == 0) << name;
    ORVA_DESTROY_SIP_CHATTER(chatter);
  }
  EXPECT_EQ(NamedThreadCount("orva-sip"), 0u);
}

TEST_F(SipTest, LeavesSignalHandlersAndStandardErrorAlone) {
  const auto handlers = [] {
    std::vector<sighandler_t> all;
    struct sigaction action = {};
    for (int number = 1; number < 32; ++number) all.push_back((sigaction(number, nullptr, &action), action.sa_handler));
    return all;
  };
  const auto before = handlers();
  testing::internal::CaptureStderr();
  {
    Phone alice({.user = "alice", .localPort = 5062}), bob({.user = "bob", .transport = ORVA_SIP_TCP});
    void* chatter = nullptr;
    EXPECT_EQ(Login{.localPort = 5062}.Create(&chatter), ORVA_STATUS_END);
    for (const std::string& junk : {std::string("INVITE nonsense\r\n\r\n"), std::string(30, 0)})
      UdpPeer().Send(5062, junk);
    bob.AnswerAll();
    EXPECT_EQ(alice.Call("bob"), 0u);
    EXPECT_TRUE(alice.Sees());
    registrar.reset(); // the farewells go to a closed port and a broken connection
  }
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
  EXPECT_EQ(handlers(), before);
}

// Nobody but this program owns the first key: libraries are initialized later. On Debian 13 one of them would take it,
// and rightly delete it at the exit.
[[gnu::section(".preinit_array"), gnu::used]] void (*const takeFirstThreadKey)() = [] {
  pthread_key_t key;
  pthread_key_create(&key, nullptr);
};

// Streams are flushed at the very end of an exit, after the destructors of all libraries.
[[noreturn]] void ExitAndUseFirstThreadKey() {
  const auto write = [](void*, const char*, size_t) -> ssize_t {
    _exit(pthread_setspecific(0, pthread_getspecific(0)));
  };
  std::fputc('x', fopencookie(nullptr, "w", {nullptr, write, nullptr, nullptr}));
  std::exit(1);
}

TEST(SipHost, ThatMakesNoCallKeepsItsThreadKeysAtExit) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(ExitAndUseFirstThreadKey(), testing::ExitedWithCode(0), "");
}

} // namespace
} // namespace orva::test
