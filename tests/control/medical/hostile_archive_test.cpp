// This tests an archive that refuses, lies, breaks off or stalls.
#include "tests/control/medical/host.h"
#include "tests/support/process.h"

#include <future>

#include <netinet/in.h>
#include <sys/socket.h>

namespace orva::test {
namespace {

Server Hostile(const std::string& behaviour) { return Server(Python + "hostile_archive.py PORT '" + behaviour + "'"); }

// A port whose kernel answers nobody any more: its queue is full.
struct UnansweredPort {
  UnansweredPort() {
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_port = htons(number);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    EXPECT_EQ(bind(listener, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
    EXPECT_EQ(listen(listener, 0), 0);
    first.emplace(number);
  }
  ~UnansweredPort() { close(listener); }

  const uint16_t number = FreePort();
  const int listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  std::optional<TcpPeer> first;
};

const std::string Sample = Samples + "test_files/CT_small.dcm";

TEST(HostileArchive, EveryOperationEndsWithAStatus) {
  constexpr uint32_t Broken = ORVA_STATUS_WRONG_STATE, Refused = ORVA_STATUS_REFUSED, Failed = ORVA_STATUS_FAILED;
  const struct {
    const char* behaviour;
    uint32_t query, upload;
    bool stalls = false;
  } cases[] = {{"split", 0, 0},
               {"warning", 0, 0},
               {"reject", Refused, Refused},
               {"failure", Refused, Refused},
               {"mismatch", Failed, Failed},
               {"nested", Failed, 0},
               {"nested command", Broken, Broken},
               {"garbage", Broken, Broken},
               {"abort", Broken, Broken},
               {"close", Broken, Broken},
               {"silent", Broken, Broken, true},
               {"stall", Broken, Broken, true},
               {"trickle", Broken, Broken, true}};
  const TemporaryDirectory downloads;
  for (const auto& [behaviour, query, upload, stalls] : cases) {
    SCOPED_TRACE(behaviour);
    const Server archive = Hostile(behaviour);
    const ShortTimeout timeout(stalls);
    const size_t openFiles = OpenFileCount();
    Workstation station(archive.port);
    station.WantPatient("1");
    EXPECT_EQ(station.Query(), query);
    EXPECT_EQ(station.latin1.size(), query ? 0u : 1u);
    EXPECT_EQ(station.Upload(Sample), upload);
    // Where the query works, the archive claims to have sent a file, and hasn't.
    EXPECT_EQ(station.Download(downloads.Path()), query ? query : Failed);
    EXPECT_EQ(OpenFileCount(), openFiles);
  }
}

TEST(HostileArchive, ChoosesNoPathAndForgesNoLine) {
  const Server archive = Hostile("path in UID");
  const TemporaryDirectory directory;
  Workstation station(archive.port);
  station.WantPatient("1");
  ASSERT_EQ(station.Query(), 0u);
  EXPECT_THAT(station.latin1.at(0), HasSubstr("PatientName=A PatientID=forged\n"));
  ASSERT_EQ(station.Download(directory.File("in")), 0u);
  EXPECT_THAT(station.files.at(0).path, testing::MatchesRegex(directory.Path() + "/in/[0-9a-f]+\\.dcm"));
  EXPECT_EQ(directory.Names(), std::vector<std::string>{"in"});
}

TEST(HostileArchive, ADownloadOfFewerFilesThanItListsHasFailed) {
  const Server archive = Hostile("fewer");
  const TemporaryDirectory directory;
  Workstation station(archive.port);
  station.WantPatient("1");
  EXPECT_EQ(station.Download(directory.Path()), ORVA_STATUS_FAILED);
  EXPECT_EQ(station.files.size(), 1u);
}

TEST(HostileArchive, StrangersNeitherFillTheDiskNorProlongADownload) {
  const Server archive = Hostile("stalled move");
  const uint16_t receivePort = FreePort();
  const ChildProcess stranger(Python + "hostile_sender.py " + std::to_string(receivePort) + " endless");
  const TemporaryDirectory directory;
  const ShortTimeout timeout(true);
  Workstation station(archive.port);
  station.WantPatient("1");
  EXPECT_EQ(station.Download(directory.Path(), receivePort), ORVA_STATUS_WRONG_STATE);
  EXPECT_THAT(stranger.Output(), HasSubstr("cut off"));
}

TEST(HostileArchive, TheTimeToAnswerBeginsWhenASlowLineHasTakenTheFile) {
  const Server archive = Hostile("slow"); // it needs four seconds for the file
  const TemporaryDirectory directory;
  const std::string file = directory.File("a.dcm");
  {
    const Settings held;
    ASSERT_EQ(Snap(file, 1, 800, 500), 0u);
  }
  const ShortTimeout timeout(true, "1500");
  EXPECT_EQ(Workstation(archive.port).Upload(file), 0u);
}

TEST(HostileArchive, ADestroyEndsTheWait) {
  const Server archive = Hostile("stall");
  Workstation station(archive.port);
  auto query = std::async(std::launch::async, [&] { return station.Query(); });
  EXPECT_TRUE(WaitUntil([&] { return !archive.process.Output().empty(); }));
  EXPECT_EQ(ORVA_DESTROY_DICOM_WORKSTATION(station.handle), 0u);
  EXPECT_EQ(query.get(), ORVA_STATUS_FAILED); // a time-out would have another status
}

TEST(HostileArchive, ADestroyEndsAConnectThatNobodyAnswers) {
  const UnansweredPort port;
  Workstation station(port.number);
  auto query = std::async(std::launch::async, [&] { return station.Query(); });
  const std::string connecting = "ss -Htn state syn-sent dport = " + std::to_string(port.number);
  EXPECT_TRUE(WaitUntil([&] { return !OutputOf(connecting).empty(); }));
  EXPECT_EQ(ORVA_DESTROY_DICOM_WORKSTATION(station.handle), 0u);
  EXPECT_EQ(query.wait_for(std::chrono::seconds(15)), std::future_status::ready); // the time-out is twice as long
  EXPECT_EQ(query.get(), ORVA_STATUS_FAILED);
}

TEST(Workstation, RefusesWhatCannotBeAnAddress) {
  void* handle = nullptr;
  EXPECT_EQ(ORVA_CREATE_DICOM_WORKSTATION(nullptr, 104, "A", "B", &handle), ORVA_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(ORVA_CREATE_DICOM_WORKSTATION("a", 104, "A", std::string(2048, 'B').c_str(), &handle),
            ORVA_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(handle, nullptr);
  EXPECT_EQ(Workstation(FreePort(), "SEVENTEEN_LETTERS").Query(), ORVA_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(Workstation(0).Query(), ORVA_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(Workstation(FreePort()).Query(), ORVA_STATUS_WRONG_STATE);
}

} // namespace
} // namespace orva::test
