// This tests the workstation and the worklist against dcmqrscp, storescp and wlmscpfs.
#include "tests/control/medical/host.h"

#include <csignal>
#include <list>
#include <set>

namespace orva::test {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::Field;
using testing::SizeIs;
using File = Workstation::File;

bool Has(const std::u16string& text, const char16_t* part) { return text.find(part) != text.npos; }

// Müller has a study of two series, with the images 1 and 2, and 3. 山田 has one with image 4.
class Archive : public testing::Test {
 protected:
  void SetUp() override {
    const std::string muller =
        "PatientName=Müller^Jürgen\nPatientID=M1\nPatientBirthDate=19700101\nAccessionNumber=A1\n"
        "StudyInstanceUID=1.2.3\nStudyDate=20240110\nModality=ES\n";
    const std::string settings[] = {muller + "SeriesInstanceUID=1.2.3.1", muller + "SeriesInstanceUID=1.2.3.1",
                                    muller + "SeriesInstanceUID=1.2.3.2",
                                    "PatientName=山田^太郎\nPatientID=Y2\nStudyDate=20240220\nModality=XC"};
    for (uint32_t i = 0; i < std::size(settings); ++i) {
      // The object has a name so that it lives through the Snap call below; an unnamed temporary
      // would be gone by then. Snap gets i + 1 as the number of the image, which the tests later
      // read back from the frame.
      const Settings held(settings[i]);
      ASSERT_EQ(Snap(sources.File(std::to_string(i) + ".dcm"), i + 1), 0u);
    }
    ASSERT_EQ(station.UploadAll(sources.Path()), 0u);
  }

  // Builds the configuration and the command line of dcmqrscp. The host table ties our title ORVA
  // to receivePort, which is where the archive sends files on a C-MOVE, so a download to another
  // port or title can't work. PORT stays in the text as a placeholder for the port that the server
  // gets.
  std::string Command() const {
    const std::string configuration =
        "MaxPDUSize = 16384\nMaxAssociations = 16\nSpecificCharacterSet = fallback\n"
        "HostTable BEGIN\nus = (ORVA, localhost, " +
        std::to_string(receivePort) +
        ")\nHostTable END\n"
        "VendorTable BEGIN\nVendorTable END\nAETable BEGIN\nARCHIVE " +
        storage.Path() + " RW (200, 1024mb) ANY\nAETable END\n";
    return "env TCP_NODELAY=1 dcmqrscp -c " + storage.Write("config", configuration) + " PORT";
  }

  // Reads the numbers from the images themselves, so a file with the wrong content shows up. They
  // are sorted, so the tests don't depend on the order in which the files came.
  std::vector<int> DownloadedNumbers() const {
    std::vector<int> numbers;
    for (const File& file : station.files) numbers.push_back(ReadNumber(FrameOf(file.path)));
    std::ranges::sort(numbers);
    return numbers;
  }

  // The order of these members matters. Command() reads storage and receivePort while archive is
  // being initialized, and station needs the port of archive. Destruction runs the other way: the
  // workstation goes first, then the server, then the directories that they use.
  const TemporaryDirectory sources, storage, downloads;
  const uint16_t receivePort = FreePort();
  Server archive{Command()};
  Workstation station{archive.port};
};

TEST_F(Archive, FindsStudiesByEachCondition) {
  EXPECT_EQ(ORVA_START_DICOM_WORKSTATION(station.handle), 0u);
  ASSERT_EQ(station.Query(), 0u);
  EXPECT_THAT(station.unicode, SizeIs(2)); // a new workstation has empty UTF-16 conditions

  const struct {
    size_t slot;
    const char *text, *patient;
  } cases[] = {{0, "Y2", "Y2"}, {1, "M\xFCller*", "M1"}, {2, "A1", "M1"},   {3, "20240201-20240229", "Y2"},
               {4, "XC", "Y2"}, {5, "19700101", "M1"},   {6, "1.2.3", "M1"}};
  // Each case sets one slot and passes null for the rest. A null must clear what the case before
  // has set, or the Y2 of the first case would still shut out M1 in the second.
  for (const auto& [slot, text, patient] : cases) {
    const char* t[7] = {};
    t[slot] = text;
    ASSERT_EQ(ORVA_SET_DICOM_QUERY_OPERATION_CONDITION_100(station.handle, t[0], t[1], t[2], t[3], t[4], t[5], t[6]),
              0u);
    ASSERT_EQ(station.Query(), 0u);
    EXPECT_THAT(station.latin1, ElementsAre(HasSubstr(std::string("PatientID=") + patient + "\n"))) << text;
  }
}

TEST_F(Archive, ResultsComeInEveryFormAndCharacterSet) {
  ORVA_SET_DICOM_QUERY_OPERATION_CONDITION_100(station.handle, "", "", "", "", "", "", "");
  ASSERT_EQ(station.Query(), 0u);
  // The 8-bit form is Latin-1. It has no place for the second name's characters, so each of them
  // becomes one question mark and the ^ between the parts stays.
  EXPECT_THAT(station.latin1,
              ElementsAre(HasSubstr("PatientName=M\xFCller^J\xFCrgen\n"), HasSubstr("PatientName=??^??\n")));
  ASSERT_EQ(station.Query(/*namesByTag=*/true, /*allInOne=*/true), 0u);
  // All studies now come in a single text, with an empty line between them and tags in place of
  // names.
  EXPECT_THAT(station.latin1, ElementsAre(testing::ContainsRegex("00100020=M1\n.*\n\n.*00100020=Y2\n")));
  ASSERT_EQ(station.Query(false, /*allInOne=*/true, /*asJson=*/true), 0u);
  const std::string json = sources.Write("all.json", station.latin1.at(0));
  // pydicom reads the JSON, so an independent reader judges it. PYTHONUTF8 makes the output UTF-8
  // whatever the locale of the host is.
  EXPECT_EQ(
      OutputOf(
          "env PYTHONUTF8=1 /usr/bin/python3 -c 'import json, pydicom; print(*(pydicom.Dataset.from_json(m).PatientName"
          " for m in json.load(open(\"" +
          json + "\"))))'"),
      "Müller^Jürgen 山田^太郎\n");

  // The download's setter replaces the query's texts too, and the last setter chooses the character set.
  ORVA_SET_DICOM_DOWNLOAD_OPERATION_CONDITION_192(station.handle, nullptr, u"山田*", nullptr, nullptr, nullptr, nullptr,
                                                  nullptr);
  ASSERT_EQ(station.Query(false, false, /*asJson=*/true), 0u);
  ASSERT_THAT(station.unicode, SizeIs(1));
  EXPECT_TRUE(Has(station.unicode[0], uR"("00100010":{"Value":[{"Alphabetic":"山田^太郎"}],"vr":"PN"})"));

  station.WantPatient("nobody");
  ASSERT_EQ(station.Query(false, /*allInOne=*/true, /*asJson=*/true), 0u);
  // Without a match, the combined JSON form still delivers one result, an empty array, so that a
  // caller gets valid JSON.
  EXPECT_THAT(station.latin1, ElementsAre("[]"));
}

TEST_F(Archive, DownloadsStudiesAndSeriesInBothWays) {
  // With port 0 the files come back over the association that we open, by C-GET. With receivePort
  // the archive is told to send them by C-MOVE and calls us at that port. Both ways must give the
  // same results.
  for (const uint32_t port : {0u, uint32_t(receivePort)}) {
    SCOPED_TRACE(port);
    // Nothing here creates this directory or its parent, so the download has to make both levels.
    const std::string directory = downloads.File(std::to_string(port) + "/new");
    station.WantPatient("M1");
    ASSERT_EQ(station.Download(directory, port), 0u);
    EXPECT_THAT(DownloadedNumbers(), ElementsAre(1, 2, 3));
    // The total is known from the first file on: each report says 3, and the first stands at 1/3,
    // or 33.3 percent.
    EXPECT_THAT(station.files, testing::Each(Field(&File::total, 3u)));
    EXPECT_NEAR(station.files[0].percent, 33.3, 0.1);
    EXPECT_TRUE(IsValidDicom(station.files[0].path));
    ExpectLines(AttributesOf(station.files[0].path),
                {"PatientName=Müller^Jürgen", "SOPInstanceUID=" + station.files[0].uid});

    // The third condition picks a single series, here the one that holds image 3 alone.
    station.WantPatient(nullptr, nullptr, "1.2.3.2");
    ASSERT_EQ(station.Download(directory, port), 0u);
    EXPECT_THAT(DownloadedNumbers(), ElementsAre(3));
    station.WantPatient(nullptr, "XC");
    ASSERT_EQ(station.Download(directory, port), 0u);
    EXPECT_THAT(DownloadedNumbers(), ElementsAre(4));
    EXPECT_EQ(std::distance(fs::directory_iterator(directory), {}), 4); // image 3 has replaced itself
  }
}

TEST_F(Archive, AVideoComesBackBitForBit) {
  const std::string mp4 = sources.File("a.mp4"), video = sources.File("video.dcm");
  OutputOf("ffmpeg -v error -f lavfi -i testsrc=duration=0.2 -pix_fmt yuv420p " + mp4);
  // The comma keeps the temporary Settings alive until the end of the full expression, and so
  // through the conversion.
  ASSERT_EQ((Settings("PatientID=V"), ORVA_DICOM_MP4_TO_DCM(mp4.c_str(), video.c_str(), nullptr)), 0u);
  // This second server has its own port but shares the storage and the configuration file with the
  // fixture's archive.
  const Server videoArchive(Command() + " --prefer-mpeg4");
  Workstation videoStation(videoArchive.port);
  ASSERT_EQ(videoStation.Upload(video), 0u);
  videoStation.WantPatient("V");
  ASSERT_EQ(videoStation.Download(downloads.Path()), 0u);
  OutputOf(Python + "read_dicom.py stream " + videoStation.files.at(0).path + " " + downloads.File("stream"));
  // Compares only as many bytes as the MP4 has. DICOM values have an even length, so the stream
  // can end in a padding byte that the MP4 lacks.
  OutputOf("cmp -n " + std::to_string(fs::file_size(mp4)) + " " + mp4 + " " + downloads.File("stream"));
}

TEST_F(Archive, ADownloadThatDoesNotHappenSaysWhy) {
  // Neither text narrows the search, so the download is refused as a bad argument instead of
  // fetching the whole archive.
  for (const char* everything : {"", "*"}) {
    station.WantPatient(everything);
    EXPECT_EQ(station.Download(downloads.Path()), ORVA_STATUS_INVALID_ARGUMENT);
  }
  station.WantPatient("nobody");
  EXPECT_EQ(station.Download(downloads.Path()), ORVA_STATUS_NOT_USABLE);
  station.WantPatient("M1");
  // 0.dcm is a file, so no directory can be made below it.
  EXPECT_EQ(station.Download(sources.File("0.dcm/below")), ORVA_STATUS_NO_WRITER);
  EXPECT_EQ(station.Download(downloads.Path(), FreePort()), ORVA_STATUS_REFUSED);  // the archive has another on file
  EXPECT_EQ(station.Download(downloads.Path(), archive.port), ORVA_STATUS_FAILED); // the port is taken
  // The archive's host table has no STRANGER, so it knows no address to which it could send.
  EXPECT_EQ(ORVA_START_DICOM_DOWNLOAD_OPERATION(station.handle, "STRANGER", receivePort, downloads.Path().c_str()),
            ORVA_STATUS_REFUSED);
  // None of the failures above may leave a file behind.
  EXPECT_THAT(downloads.Names(), SizeIs(0));

  // The callback cancels after the first file, which stays. The count is still 1 after the second
  // way, so the same image must have replaced itself and nothing further may have been written.
  station.afterFile = [] { return ORVA_DICOM_CANCEL; };
  for (const uint32_t port : {0u, uint32_t(receivePort)}) {
    EXPECT_EQ(station.Download(downloads.Path(), port), ORVA_STATUS_FAILED);
    EXPECT_THAT(downloads.Names(), SizeIs(1));
  }

  // The archive serves only the title ARCHIVE, so it rejects an association that calls for
  // ELSEWHERE.
  Workstation stranger(archive.port, "ELSEWHERE");
  EXPECT_EQ(stranger.Query(), ORVA_STATUS_REFUSED);
  EXPECT_EQ(ORVA_START_DICOM_WORKSTATION(stranger.handle), ORVA_STATUS_WRONG_STATE);
}

TEST_F(Archive, OurPortTakesNoFilesMeantForOthers) {
  station.WantPatient("M1");
  std::optional<ChildProcess> intruder;
  // The callback runs between files, while our port is open for the download, so this is the
  // moment at which an intruder can reach it. The optional makes sure that it comes only once.
  station.afterFile = [&] {
    if (intruder) return ORVA_DICOM_CONTINUE;
    intruder.emplace("storescu -aec OTHER localhost " + std::to_string(receivePort) + " " + sources.File("3.dcm"));
    EXPECT_NE(intruder->Wait(), 0);
    return ORVA_DICOM_CONTINUE;
  };
  ASSERT_EQ(station.Download(downloads.Path(), receivePort), 0u);
  EXPECT_THAT(DownloadedNumbers(), ElementsAre(1, 2, 3));
  // The refusal must come with the association, by the called title OTHER, before a file is
  // offered.
  EXPECT_THAT(intruder->Output(), HasSubstr("Association Rejected"));
}

TEST_F(Archive, StrangersThatStallAtOurPortDoNotDelayADownload) {
  station.WantPatient("??"); // two studies: for the second, the archive calls after the strangers
  // The list keeps the peers, and with them their connections, open until the test ends. If they
  // closed early, they would free their places and the test would prove nothing.
  std::list<TcpPeer> strangers;
  std::optional<ChildProcess> insiders;
  station.afterFile = [&] {
    if (insiders) return ORVA_DICOM_CONTINUE;
    // More than there are places: each begins an association request.
    while (strangers.size() < 80) EXPECT_TRUE(strangers.emplace_back(receivePort).Send("\x01"));
    insiders.emplace(Python + "hostile_sender.py " + std::to_string(receivePort) + " 12");
    // Holds the download until the senders report that they stall, so that the archive's next call
    // really finds them there.
    EXPECT_TRUE(WaitUntil([&] { return insiders->Output().find("all stall") != std::string::npos; }));
    return ORVA_DICOM_CONTINUE;
  };
  ASSERT_EQ(station.Download(downloads.Path(), receivePort), 0u);
  EXPECT_THAT(DownloadedNumbers(), ElementsAre(1, 2, 3, 4));
}

TEST_F(Archive, NobodyAddsFilesToADownload) {
  station.WantPatient("M1");
  const std::string port = std::to_string(receivePort);
  for (const std::string& command :
       {"storescu -v -aet ARCHIVE -aec ORVA localhost " + port + " " + sources.File("3.dcm"), // of the other patient
        Python + "hostile_sender.py " + port + " 1.2.3"}) { // of this study, from elsewhere
    SCOPED_TRACE(command);
    std::optional<ChildProcess> intruder;
    // Waits for the intruder to finish inside the callback, so its attempt falls entirely within
    // the download and its output is complete when it is checked below.
    station.afterFile = [&] {
      if (intruder) return ORVA_DICOM_CONTINUE;
      intruder.emplace(command);
      intruder->Wait();
      return ORVA_DICOM_CONTINUE;
    };
    ASSERT_EQ(station.Download(downloads.Path(), receivePort), 0u);
    EXPECT_THAT(DownloadedNumbers(), ElementsAre(1, 2, 3));
    // Both rounds use the same directory. It still holds three files after the second, since the
    // images replace themselves and the intruder's file isn't among them.
    EXPECT_THAT(downloads.Names(), SizeIs(3));
    // With -v, storescu prints the status of each file it sends, so the word would appear if its
    // file had been taken.
    EXPECT_THAT(intruder->Output(), Not(HasSubstr("Success")));
  }
}

TEST_F(Archive, MaySendFromAnotherHostOrUnderOtherUids) {
  // We call the archive at another loopback address than the one from which it sends, so a
  // sender's address that differs must not be a reason to refuse its files.
  Workstation elsewhere(archive.port, "ARCHIVE", "127.0.0.2"); // while the files come from 127.0.0.1
  elsewhere.WantPatient("M1");
  EXPECT_EQ(elsewhere.Download(downloads.Path(), receivePort), 0u);
  EXPECT_THAT(elsewhere.files, SizeIs(3));

  // Changes the stored files behind the archive's back: its index still lists the study as 1.2.3,
  // while the files that it sends say 9.9. The shell is there to expand the *.
  OutputOf("sh -c 'dcmodify -nb -m StudyInstanceUID=9.9 " + storage.Path() + "/*.dcm'");
  station.WantPatient("M1");
  EXPECT_EQ(station.Download(downloads.Path(), receivePort), 0u);
  EXPECT_THAT(DownloadedNumbers(), ElementsAre(1, 2, 3));
}

// This archive tells no classes, and picks one syntax for all files of a class. When it sends by C-MOVE, it proposes
// all syntaxes of a class together.
TEST_F(Archive, AStudyOfSeveralSyntaxesComesWhole) {
  const struct {
    std::string syntax, patient, files[2];
  } cases[] = {{"j2k-lossless", "J", {"MR_small", "MR_small_jp2klossless"}},
               {"jpeg8", "K", {"SC_rgb_small_odd", "SC_rgb_small_odd_jpeg"}}};
  for (const auto& [syntax, patient, files] : cases) {
    SCOPED_TRACE(syntax);
    const Server other(Command() + " --prefer-" + syntax + " --propose-" + syntax);
    Workstation otherStation(other.port);
    for (const std::string& name : files) {
      fs::copy(Samples + "test_files/" + name + ".dcm", sources.File(name));
      // -gin gives each copy an instance UID of its own, so that neither replaces the other in the
      // archive. The study UID ends in the character code of the patient's letter: J gives 1.2.74
      // and K gives 1.2.75, the same for both files of a case.
      OutputOf("dcmodify -nb -imt -gin -i PatientID=" + patient + " -i StudyInstanceUID=1.2." +
               std::to_string(patient[0]) + " " + sources.File(name));
      ASSERT_EQ(otherStation.Upload(sources.File(name)), 0u);
    }
    otherStation.WantPatient(patient.c_str());
    // The directory's name holds the syntax and the way, so files from one round can't pass for
    // those of another.
    for (const uint32_t way : {uint32_t(ORVA_DICOM_USE_C_GET), uint32_t(receivePort)}) {
      EXPECT_EQ(otherStation.Download(downloads.File(syntax + std::to_string(way)), way), 0u) << other.process.Output();
      EXPECT_THAT(otherStation.files, SizeIs(2));
    }
    const Server unlisting(Python + "unlisting_archive.py PORT " + std::to_string(other.port));
    Workstation lastStation(unlisting.port);
    lastStation.WantPatient(patient.c_str());
    EXPECT_EQ(lastStation.Download(downloads.File("unlisted " + syntax), receivePort), 0u) << other.process.Output();
    EXPECT_THAT(lastStation.files, SizeIs(2));
  }
}

// Keeps every file in its own transfer syntax.
std::string OrthancIn(const TemporaryDirectory& storage, uint16_t receivePort = FreePort()) {
  // The file is written before the port is known. Orthanc therefore takes ${NUMBER} from the
  // environment, where the command sets it from PORT. Without transcoding it sends files as they
  // are stored, and without a storage cache it notices when a stored file has been deleted, which
  // a test below relies on.
  const std::string settings =
      R"({"DicomAet": "ARCHIVE", "DicomPort": ${NUMBER}, "HttpServerEnabled": false, "TranscodeDicomProtocol": false,
      "MaximumStorageCacheSize": 0,
      "DicomModalities": {"us": ["ORVA", "127.0.0.1", )" +
      std::to_string(receivePort) + R"(]}, "StorageDirectory": ")" + storage.Path() + R"(", "IndexDirectory": ")" +
      storage.Path() + "\"}";
  return "env NUMBER=PORT Orthanc " + storage.Write("settings", settings);
}

TEST(Orthanc, ADownloadBringsEverySyntaxAndGoesOnAfterAStudyThatFails) {
  const TemporaryDirectory storage, downloads, sources;
  const uint16_t receivePort = FreePort();
  const Server archive(OrthancIn(storage, receivePort));

  // A study for each; that of the first will fail.
  const std::string samples[] = {"CT_small",          "MR_small_jp2klossless", "693_J2KI", "MR_small_jpeg_ls_lossless",
                                 "SC_rgb_rle",        "SC_rgb_jpeg_dcmtk",     "test-SR",  "MR_small_implicit",
                                 "MR_small_bigendian"};
  int number = 0;
  for (const std::string& sample : samples) {
    const std::string path = sources.File(sample + ".dcm");
    fs::copy(Samples + "test_files/" + sample + ".dcm", path);
    OutputOf("dcmodify -nb -imt -gin -i PatientID=J -i StudyInstanceUID=1.2.3." + std::to_string(++number) + " " +
             path);
  }
  OutputOf("dcmcjpeg +es " + sources.File("MR_small_implicit.dcm") + " " + sources.File("retired_syntax.dcm"));
  const std::string mp4 = sources.File("a.mp4");
  OutputOf(
      "ffmpeg -v error -f lavfi -i testsrc=duration=0.2 -c:v libx265 -x265-params log-level=none -pix_fmt yuv420p " +
      mp4);
  ASSERT_EQ((Settings("PatientID=J"), ORVA_DICOM_MP4_TO_DCM(mp4.c_str(), sources.File("video.dcm").c_str(), nullptr)),
            0u);
  Workstation station(archive.port);
  ASSERT_EQ(station.UploadAll(sources.Path()), 0u);

  // Lists the transfer syntaxes of a directory's files. A multiset also counts them, so a lost or
  // doubled file shows even if its syntax occurs elsewhere. The check of the extension passes over
  // the MP4 in sources.
  const auto syntaxes = [](const std::string& directory) {
    std::multiset<std::string> found;
    for (const fs::directory_entry& file : fs::directory_iterator(directory))
      if (file.path().extension() == ".dcm")
        found.insert(OutputOf("dcmdump -s +P TransferSyntaxUID " + file.path().string()));
    return found;
  };
  station.WantPatient("J");
  for (const uint32_t way : {uint32_t(ORVA_DICOM_USE_C_GET), uint32_t(receivePort)}) {
    const std::string directory = downloads.File(std::to_string(way));
    EXPECT_EQ(station.Download(directory, way), 0u) << archive.process.Output();
    EXPECT_EQ(syntaxes(directory), syntaxes(sources.Path()));
  }

  // Deletes the stored files of the first study, which the archive goes on listing. The index lies
  // in the same directory and may hold the UID too, so only files below 100000 bytes are removed.
  for (const fs::directory_entry& file : fs::recursive_directory_iterator(storage.Path())) {
    const std::vector<uint8_t> bytes = file.is_regular_file() ? ReadFile(file.path()) : std::vector<uint8_t>();
    if (std::string(bytes.begin(), bytes.end()).find("1.2.3.1") != std::string::npos && bytes.size() < 100000)
      fs::remove(file);
  }
  for (const uint32_t way : {uint32_t(ORVA_DICOM_USE_C_GET), uint32_t(receivePort)}) {
    EXPECT_EQ(station.Download(downloads.File("rest" + std::to_string(way)), way), ORVA_STATUS_REFUSED);
    // Nine samples, the retired syntax and the video make 11 files. Without the one that is gone,
    // 10 must still come, which is the number of samples plus one, although the result is an
    // error.
    EXPECT_THAT(station.files, SizeIs(std::size(samples) + 1));
  }
}

TEST(Orthanc, ADownloadGoesOnWhenTheArchiveIsRestarted) {
  const TemporaryDirectory storage, downloads, sources;
  const uint16_t receivePort = FreePort();
  const std::string command = OrthancIn(storage, receivePort);
  std::optional<Server> archive(command);
  const uint16_t port = archive->port;
  for (const std::string study : {"1", "2", "3"}) {
    fs::copy(Samples + "test_files/CT_small.dcm", sources.File(study));
    OutputOf("dcmodify -nb -imt -gin -i PatientID=J -i StudyInstanceUID=1.2." + study + " " + sources.File(study));
  }
  Workstation station(port);
  ASSERT_EQ(station.UploadAll(sources.Path()), 0u);
  station.WantPatient("J");
  std::optional<ChildProcess> restarted;
  // Restarts the archive after the first file of each download. The old process has to end before
  // the new one starts, since both use the same port, the one that the workstation knows. The
  // command is copied before its PORT is replaced, so that it serves for the second way as well.
  station.afterFile = [&] {
    if (station.files.size() != 1) return ORVA_DICOM_CONTINUE;
    archive.reset();
    restarted.reset();
    restarted.emplace(std::string(command).replace(command.find("PORT"), 4, std::to_string(port)));
    return ORVA_DICOM_CONTINUE;
  };
  for (const uint32_t way : {uint32_t(ORVA_DICOM_USE_C_GET), uint32_t(receivePort)}) {
    SCOPED_TRACE(way);
    EXPECT_EQ(station.Download(downloads.File(std::to_string(way)), way), 0u) << restarted->Output();
    // Three files in all: an image that came before the restart must not be reported again after
    // it.
    EXPECT_THAT(station.files, SizeIs(3));
    EXPECT_THAT(station.files, testing::Each(Field(&File::total, 3u)));
  }
}

// Their syntaxes don't all fit one association.
TEST(Orthanc, AStudyOfManyClassesAndSyntaxesComesWhole) {
  const TemporaryDirectory storage, downloads, sources;
  const Server archive(OrthancIn(storage));
  const char* const samples[] = {"CT_small",   "MR_small_jp2klossless", "693_J2KI",  "MR_small_jpeg_ls_lossless",
                                 "SC_rgb_rle", "SC_rgb_jpeg_dcmtk",     "image_dfl", "MR_small_bigendian"};
  const char* const classes[] = {"1", "1.1", "1.1.1", "1.2", "1.3", "2",      "2.1",   "3.1",
                                 "4", "4.1", "6.1",   "7",   "20",  "77.1.1", "77.1.4"};
  for (size_t i = 0; i < std::size(classes); ++i) {
    const std::string path = sources.File(std::to_string(i) + ".dcm"),
                      classUid = "1.2.840.10008.5.1.4.1.1." + std::string(classes[i]);
    fs::copy(Samples + "test_files/" + samples[i % std::size(samples)] + ".dcm", path);
    OutputOf("dcmodify -nb -imt -gin -i PatientID=J -i StudyInstanceUID=1.2.9 -i SeriesInstanceUID=1.2.9." +
             std::to_string(i + 1) + " -m SOPClassUID=" + classUid + " " + path);
  }
  Workstation station(archive.port);
  ASSERT_EQ(station.UploadAll(sources.Path()), 0u);
  station.WantPatient("J");
  EXPECT_EQ(station.Download(downloads.Path()), 0u) << archive.process.Output();
  EXPECT_THAT(station.files, SizeIs(std::size(classes)));
}

// Gives each test a directory to send from and one that storescp fills. The tests start their own
// receivers, since its options decide what it accepts.
class Upload : public testing::Test {
 protected:
  void Add(const std::string& sample, const std::string& name) {
    fs::create_directories(fs::path(sources.File(name)).parent_path());
    fs::copy(Samples + "test_files/" + sample, sources.File(name));
  }
  // Writes one letter for each reported file, in the order of the reports: + for done and - for
  // everything else. Files that were never tried have no letter, so the length shows where an
  // upload stopped.
  static std::string StatesOf(const Workstation& station) {
    std::string letters;
    for (const File& file : station.files) letters += file.state == ORVA_DICOM_FILE_DONE ? '+' : '-';
    return letters;
  }
  // +uf makes storescp invent a file name for each image. The same image sent twice therefore
  // counts as two files, on which the counts below depend.
  std::string Receiver(const std::string& options) const {
    return "env TCP_NODELAY=1 storescp +uf -od " + received.Path() + " " + options + " PORT";
  }

  const TemporaryDirectory sources, received;
};

TEST_F(Upload, TheFlagsDecideWhatIsSent) {
  Add("CT_small.dcm", "a.dcm");
  Add("SC_rgb_rle.dcm", "b.dcm");
  Add("MR_truncated.dcm", "c.dcm");
  Add("MR_small_bigendian.dcm", "d");
  Add("rtplan.dcm", "below/e.dcm");
  Add("README.txt", "README.txt");
  Add("dicomdirtests/DICOMDIR", "DICOMDIR");
  const Server receiver(Receiver("+xi")); // it takes nothing but implicit little endian
  Workstation station(receiver.port);
  const auto states = [&] { return StatesOf(station); };

  EXPECT_EQ(station.UploadAll(sources.Path()), ORVA_STATUS_NOT_SUPPORTED);
  // The upload stops at the first failure: a.dcm goes through, and b.dcm can't go without being
  // decompressed. That is two of the four DICOM files at this level, hence the 50 percent below;
  // README.txt and DICOMDIR don't count.
  EXPECT_EQ(states(), "+-");
  EXPECT_EQ(station.files[1].state, ORVA_DICOM_FILE_FAILED);
  EXPECT_EQ(station.files[1].percent, 50);
  EXPECT_EQ(station.UploadAll(sources.Path(), false, /*mayDecompress=*/true), ORVA_STATUS_INVALID_ARGUMENT);
  // Now b.dcm goes too, decompressed, and the truncated c.dcm ends the upload before d is tried.
  EXPECT_EQ(states(), "++-");
  EXPECT_EQ(station.UploadAll(sources.Path(), /*isRecursive=*/true, false, /*goesOn=*/true), ORVA_STATUS_NOT_SUPPORTED);
  // The files go in the order of their paths: a.dcm, b.dcm, below/e.dcm, c.dcm, d. The upload goes
  // on after b.dcm and c.dcm have failed, and its result is that of the first failure, not of the
  // last.
  EXPECT_EQ(states(), "+-+-+");
  EXPECT_THAT(received.Names(), SizeIs(1 + 2 + 3));

  EXPECT_EQ(station.Upload(sources.File("README.txt")), ORVA_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(station.Upload(Samples + "test_files/JPEG2000.dcm", true), 0u);
  EXPECT_EQ(station.Upload(Samples + "test_files/JPEG2000.dcm"), ORVA_STATUS_NOT_SUPPORTED);
  EXPECT_EQ(station.UploadAll(sources.File("missing")), ORVA_STATUS_INVALID_ARGUMENT);
  // An empty directory has another status than a missing one. The temporary lives until the call
  // has returned.
  EXPECT_EQ(station.UploadAll(TemporaryDirectory().Path()), ORVA_STATUS_NOT_USABLE);
}

TEST_F(Upload, ACompressedFileArrivesAsItIsOrDecompressed) {
  const struct {
    std::string sample, plain, options, syntax;
  } cases[] = {{"MR_small_jpeg_ls_lossless", "MR_small", "+xa", "1.2.840.10008.1.2.4.80"},
               {"MR_small_jpeg_ls_lossless", "MR_small", "", "1.2.840.10008.1.2.1"},
               {"SC_rgb_jpeg_lossy_gdcm", "SC_rgb_jpeg_lossy_gdcm", "", "1.2.840.10008.1.2.1"}}; // it is YCbCr
  // With +xa the receiver takes each syntax, so the file arrives as it is, even though it may be
  // decompressed. Without options it takes only uncompressed ones, so it arrives as explicit
  // little endian.
  for (const auto& [sample, plain, options, syntax] : cases) {
    const Server receiver(Receiver(options));
    ASSERT_EQ(Workstation(receiver.port).Upload(Samples + "test_files/" + sample + ".dcm", /*mayDecompress=*/true), 0u);
    const std::string file = received.File(received.Names().at(0));
    ExpectLines(AttributesOf(file), {"TransferSyntaxUID=" + syntax});
    EXPECT_EQ(FrameOf(file).pixels, FrameOf(Samples + "test_files/" + plain + ".dcm").pixels) << sample;
    // Leaves the directory empty, so that the next round finds its own file at index 0.
    fs::remove(file);
  }
}

TEST_F(Upload, MoreClassesThanOneAssociationHolds) {
  const std::vector<uint8_t> sample = ReadFile(Samples + "test_files/CT_small.dcm");
  const std::string ctClass = "1.2.840.10008.5.1.4.1.1.2";
  for (int i = 100; i < 200; ++i) {
    std::string file(sample.begin(), sample.end());
    // Replaces the last occurrence, the one in the data set, and leaves the class in the file's
    // header as it was. The 7 characters 1.2.840 become, say, 1.9.100. The length must not change,
    // or the element's length field would be wrong, so the numbers start at 100.
    sources.Write(std::to_string(i), file.replace(file.rfind(ctClass), 7, "1.9." + std::to_string(i)));
  }
  // Promiscuous mode is needed because the receiver can't know these made-up classes. An
  // association holds 128 presentation contexts at most, so a hundred classes exceed it once 29 of
  // them need two.
  const Server receiver(Receiver("--promiscuous"));
  EXPECT_EQ(Workstation(receiver.port).UploadAll(sources.Path()), 0u);
  EXPECT_THAT(received.Names(), SizeIs(100));
}

TEST_F(Upload, ACallbackCanCancelOrDestroy) {
  for (const char* name : {"a", "b", "c"}) Add("CT_small.dcm", name);
  const Server receiver(Receiver(""));
  Workstation station(receiver.port);
  station.afterFile = [] { return ORVA_DICOM_CANCEL; };
  EXPECT_EQ(station.UploadAll(sources.Path()), ORVA_STATUS_FAILED);
  EXPECT_THAT(received.Names(), SizeIs(1));
  // The callback destroys the workstation in the middle of its own upload. The upload must still
  // return in good order, report no further file and leave a handle that later calls refuse.
  station.afterFile = [&] { return ORVA_DESTROY_DICOM_WORKSTATION(station.handle); };
  EXPECT_EQ(station.UploadAll(sources.Path()), ORVA_STATUS_FAILED);
  EXPECT_THAT(station.files, SizeIs(1));
  EXPECT_EQ(station.Query(), ORVA_STATUS_INVALID_ARGUMENT);
}

TEST_F(Upload, GoesOnOverABrokenConnectionAndNamesWhatHasFailed) {
  for (const char* name : {"a", "b", "c", "d"}) Add("CT_small.dcm", name);
  const struct {
    const char *breaks, *states; // the requests that break the connection, and what becomes of the files
    uint32_t status;
  } cases[] = {
      {"2", "++++", 0}, {"2 3", "+-++", ORVA_STATUS_WRONG_STATE}, {"1 2 5 6", "-++-", ORVA_STATUS_WRONG_STATE}};
  // Requests are counted over all connections, and each file gets two tries. With 2, the second
  // file succeeds as request 3. With 2 and 3, both of its tries break and it fails. With 1, 2, 5
  // and 6, the first and the last file fail, while the middle ones pass as requests 3 and 4.
  for (const auto& [breaks, states, status] : cases) {
    SCOPED_TRACE(breaks);
    const Server archive(Python + "hostile_archive.py PORT 'break at " + breaks + "'");
    Workstation station(archive.port);
    EXPECT_EQ(station.UploadAll(sources.Path(), false, false, /*goesOn=*/true), status);
    EXPECT_EQ(StatesOf(station), states);
  }
}

TEST_F(Upload, WaitsForAnArchiveThatIsRestartedAndGivesUpOneThatIsGone) {
  for (const char* name : {"a", "b", "c", "d"}) Add("CT_small.dcm", name);
  std::optional<Server> receiver(Receiver(""));
  const uint16_t port = receiver->port;
  Workstation station(port);
  std::optional<ChildProcess> restarted;
  station.afterFile = [&] {
    if (station.files.size() != 2) return ORVA_DICOM_CONTINUE;
    receiver.reset();
    // The receiver comes back on the same port after half a second, so the upload has to wait for
    // it. The exec replaces the shell with storescp, so that ending the child process ends the
    // server itself.
    restarted.emplace("sh -c 'sleep 0.5; exec storescp +uf -od " + received.Path() + " " + std::to_string(port) + "'");
    return ORVA_DICOM_CONTINUE;
  };
  EXPECT_EQ(station.UploadAll(sources.Path(), false, false, /*goesOn=*/true), 0u);
  EXPECT_EQ(StatesOf(station), "++++");

  const ShortTimeout timeout(true);
  // Stops the receiver after the first file, this time for good. Later calls find the optional
  // empty and do nothing. The files that are left must each be reported as failed.
  station.afterFile = [&] {
    restarted.reset();
    return ORVA_DICOM_CONTINUE;
  };
  EXPECT_EQ(station.UploadAll(sources.Path(), false, false, /*goesOn=*/true), ORVA_STATUS_WRONG_STATE);
  EXPECT_EQ(StatesOf(station), "+---");
}

TEST_F(Upload, LeavesTheHostsSignalsAndStandardErrorAlone) {
  ASSERT_EQ((Settings(), Snap(sources.File("large.dcm"), 1, 2048, 2048)), 0u);
  const Server receiver(Receiver("--abort-during"));
  // By default, SIGPIPE ends the process when it writes to a closed connection. The receiver
  // aborts during this large file, so the test survives only if the library keeps the signal away.
  std::signal(SIGPIPE, SIG_DFL);
  testing::internal::CaptureStderr();
  EXPECT_EQ(Workstation(receiver.port).Upload(sources.File("large.dcm")), ORVA_STATUS_WRONG_STATE);
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
  // std::signal returns the handler that was set before, which shows that the upload has left the
  // host's choice in place.
  EXPECT_EQ(std::signal(SIGPIPE, SIG_DFL), SIG_DFL);
}

TEST(Worklist, FindsStepsByEachCondition) {
  const TemporaryDirectory directory;
  fs::create_directory(directory.File("LIST"));
  // wlmscpfs serves a directory below its root for each called title, here LIST, and expects a
  // lockfile in it.
  directory.Write("LIST/lockfile", "");
  // Makes a step whose values all contain n, so that each condition can tell the steps apart: 2
  // gives the date 20240102, the time 020000 and the room ROOM2. The dump stays outside LIST,
  // where the server doesn't look for steps.
  const auto schedule = [&](const std::string& n, const std::string& name, const std::string& modality) {
    const std::string dump =
        "(0008,0005) CS [ISO_IR 100]\n(0008,0050) SH [A" + n + "]\n(0010,0010) PN [" + name + "]\n(0010,0020) LO [P" +
        n + "]\n(0020,000d) UI [1.2." + n + "]\n(0032,1060) LO [Exam]\n(0040,1001) SH [R" + n +
        "]\n(0040,0100) SQ\n(fffe,e000) -\n(0008,0060) CS [" + modality + "]\n(0040,0001) AE [ROOM" + n +
        "]\n(0040,0002) DA [2024010" + n + "]\n(0040,0003) TM [0" + n + "0000]\n(0040,0006) PN [Doctor^" + n +
        "]\n(0040,0007) LO [Step]\n(0040,0009) SH [S" + n + "]\n(fffe,e00d) -\n(fffe,e0dd) -\n";
    OutputOf("dump2dcm -q " + directory.Write("dump", dump) + " " + directory.File("LIST/" + n + ".wl"));
  };
  schedule("1", "Smith^Ann", "US");
  schedule("2", "M\xFCller^\x8Eofie", "ES");                          // as Windows writes it
  const Server server("wlmscpfs -dfp " + directory.Path() + " PORT"); // its replies name no character set
  void* worklist = nullptr;
  // The space and the line break around the host must not matter.
  ASSERT_EQ(ORVA_CREATE_DICOM_WORKLIST_CONNECTION(" 127.0.0.1\n", server.port, "LIST", "ORVA", &worklist), 0u);
  EXPECT_EQ(ORVA_START_DICOM_WORKLIST_CONNECTION(worklist), 0u);
  EXPECT_EQ(ORVA_START_DICOM_WORKLIST_QUERY_OPERATION(worklist, 0, 0, 0), 0u); // there is no callback yet
  std::vector<std::string> latin1;
  std::vector<std::u16string> unicode;
  ORVA_REGISTER_DICOM_WORKLIST_QUERY_RESULT_CALLBACK_100(worklist, Workstation::Collect<char>, &latin1);
  ORVA_REGISTER_DICOM_WORKLIST_QUERY_RESULT_CALLBACK_192(worklist, Workstation::Collect<char16_t>, &unicode);

  // Each text fits the second step but not the first. The range 20240102- leaves out 20240101, and
  // 013000-030000 contains 020000 but not 010000. The line break after P2 has to be ignored.
  const char* texts[] = {"P2\r\n", "M\xFCller*", "A2", "20240102-", "ES", "ROOM2", "013000-030000", "Doctor^2", "R2"};
  for (size_t slot = 0; slot < std::size(texts); ++slot) {
    const char* t[9] = {};
    t[slot] = texts[slot];
    ORVA_SET_DICOM_WORKLIST_QUERY_OPERATION_CONDITION_100(worklist, t[0], t[1], t[2], t[3], t[4], t[5], t[6], t[7],
                                                          t[8]);
    ASSERT_EQ(ORVA_START_DICOM_WORKLIST_QUERY_OPERATION(worklist, 0, 0, 0), 0u);
    // The results are not cleared between queries, so each query must add exactly one.
    ASSERT_THAT(latin1, SizeIs(slot + 1)) << texts[slot];
    ExpectLines(latin1[slot], {"PatientName=M\xFCller^\x8Eofie", "ScheduledProcedureStepSequence[0].Modality=ES"});
  }
  ORVA_SET_DICOM_WORKLIST_QUERY_OPERATION_CONDITION_192(worklist, u"P2", u"", u"", u"", u"", u"", u"", u"", u"");
  ASSERT_EQ(ORVA_START_DICOM_WORKLIST_QUERY_OPERATION(worklist, 0, 0, /*asJson=*/1), 0u);
  // One result in all: the nine queries with 8-bit conditions have delivered nothing to the UTF-16
  // callback, although it was registered too.
  ASSERT_THAT(unicode, SizeIs(1));
  // The byte 8E is Ž in Windows-1252 but a control character in Latin-1, so the name must have
  // been read as the former.
  EXPECT_TRUE(Has(unicode[0], uR"({"Alphabetic":"Müller^Žofie"})"));
  // A handle of the other kind is refused and stays intact, as the proper call still succeeds
  // afterwards.
  EXPECT_EQ(ORVA_DESTROY_DICOM_WORKSTATION(worklist), ORVA_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(ORVA_DESTROY_DICOM_WORKLIST_CONNECTION(worklist), 0u);
}

} // namespace
} // namespace orva::test
