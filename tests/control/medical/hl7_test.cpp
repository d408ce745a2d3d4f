// This tests HL7 messages as python-hl7 reads them, and the replies of good and bad receivers.
#include "include/orva/hl7.h"
#include "tests/control/medical/host.h"
#include "tests/support/shifted_clock.h"

#include <set>

namespace orva::test {
namespace {

// Runs the HL7 client interface against a Python receiver whose behaviour is chosen by a string,
// and checks both the returned status and the message the receiver printed. Each test builds a
// Link, which starts the receiver, connects to its port and sets a default patient, then sends
// through the handle and reads the output. The handle is destroyed before the receiver member goes
// away. Most expectations build on the default patient 4711, and on output being consumed by each
// read.
class Link {
 public:
  explicit Link(const std::string& behaviour = "accept", uint32_t version = ORVA_HL7_V2_5)
      : receiver(Python + "hl7_receiver.py PORT '" + behaviour + "'") {
    Create(version);
  }
  ~Link() { ORVA_DESTROY_HL7_CONNECTION(handle); }

  // The first call passes a null handle to the destroy function; later ones replace the connection
  // while the same receiver keeps running, so its output carries on.
  void Create(uint32_t version = ORVA_HL7_V2_5) { // anew
    ORVA_DESTROY_HL7_CONNECTION(handle);
    EXPECT_EQ(ORVA_CREATE_HL7_CONNECTION("127.0.0.1", receiver.port, "HIS^Clinic", "ORVA^Room 1", &handle, version),
              0u);
    ORVA_SET_HL7_PATIENT_CONDITION(handle, "4711", "Müller^Jürgen", "19700101", "M", "A|B~C\\D&E^^Köln", "555", "O",
                                   "W1^12", "V9");
  }

  // The process output only accumulates, so seen marks where the last read ended. With 300
  // characters seen and 420 present, this returns the last 120 and moves seen to 420.
  std::string Received() { // returns what has come since the last call
    const std::string all = receiver.process.Output();
    return all.substr(std::exchange(seen, all.size()));
  }
  uint32_t Admit() { return ORVA_SET_HL7_PATIENT_ADT_MANAGEMENT_SERVICE(handle, ORVA_HL7_ADMIT); }
  // The outputs start as a nine-character marker, so a call that leaves them alone yields
  // "untouched" in reply. That separates no match or failure from an empty reply.
  uint32_t Query(const char* id) {
    const char* text = "untouched";
    uint32_t size = 9;
    const uint32_t status = ORVA_GET_HL7_PATIENT_INFO(handle, id, &text, &size);
    reply.assign(text, size);
    return status;
  }

  void* handle = nullptr;
  std::string reply;

 private:
  Server receiver;
  size_t seen = 0;
};

// Takes the 9 characters of the label plus 20 of the ID. Without the label, substr throws, so two
// missing IDs can't compare as equal.
std::string IdOf(const std::string& message) { return message.substr(message.find("MSH-10.1="), 29); }

TEST(Hl7, AdmissionEventsCarryThePatient) {
  Link link;
  ASSERT_EQ(link.Admit(), 0u);
  ExpectLines(
      link.Received(),
      {"segments=MSH EVN PID PV1", "MSH-3.1=ORVA", "MSH-4.1=Room 1", "MSH-5.1=HIS", "MSH-6.1=Clinic", "MSH-9.1=ADT",
       "MSH-18.1=UNICODE UTF-8", "PID-3.1=4711", "PID-5.1=Müller", "PID-5.2=Jürgen", "PID-7.1=19700101", "PID-8.1=M",
       "PID-11.1=A|B~C\\D&E", "PID-11.3=Köln", "PID-13.1=555", "PV1-2.1=O", "PV1-3.2=12", "PV1-19.1=V9"});
  // Null for every value clears the patient, so the events below must carry no PID-3.
  ORVA_SET_HL7_PATIENT_CONDITION(link.handle, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                                 nullptr);
  for (const std::string event : {"02", "03", "04", "05", "08", "11", "13"}) {
    // std::stoi reads decimal despite the leading zero: "08" is sent as 8, while the text keeps
    // the zero for the expected A08.
    ASSERT_EQ(ORVA_SET_HL7_PATIENT_ADT_MANAGEMENT_SERVICE(link.handle, std::stoi(event)), 0u);
    EXPECT_THAT(link.Received(), testing::AllOf(HasSubstr("MSH-9.2=A" + event + "\n"), Not(HasSubstr("PID-3"))));
  }
  EXPECT_EQ(ORVA_SET_HL7_PATIENT_ADT_MANAGEMENT_SERVICE(link.handle, 6), ORVA_STATUS_INVALID_ARGUMENT);
}

TEST(Hl7, OrdersInEveryVersion) {
  // The last pair checks the fallback: the unknown code 9 gives 2.4, just as 0 does.
  for (const auto& [code, version] :
       {std::pair(0, "2.4"), {1, "2.5"}, {2, "2.6"}, {3, "2.7"}, {4, "2.8"}, {9, "2.4"}}) {
    Link link("accept", code);
    ASSERT_EQ(
        ORVA_SEND_HL7_CLINICAL_ORDER(link.handle, "7^House", "CA", "P1", "F1", "45378^Colonoscopy", "202401021030"),
        0u);
    ExpectLines(link.Received(), {"segments=MSH PID PV1 ORC OBR", std::string("MSH-12.1=") + version, "MSH-9.2=O19",
                                  "PV1-7.2=House", "PV1-19.1=V9", "ORC-1.1=CA", "ORC-2.1=P1", "ORC-3.1=F1",
                                  "OBR-4.2=Colonoscopy", "OBR-7.1=202401021030"});
  }
}

TEST(Hl7, FilesTravelInBase64) {
  const TemporaryDirectory directory;
  std::string content;
  // Steps of 7 run through all 256 byte values, zero included. The length leaves a remainder of 2
  // when divided by 3, so the Base64 text also ends in padding.
  for (int i = 0; i < 100001; ++i) content += char(i * 7);
  // Up to 2.5 the type is a short code with an upper-case subtype; from 2.6 it is a lower-case
  // media type. The case of the extension must not matter, and jpg counts as JPEG.
  const struct {
    uint32_t version;
    std::string name, type, subtype;
  } cases[] = {{ORVA_HL7_V2_4, "a.JPEG", "IM", "JPEG"},        {ORVA_HL7_V2_5, "a.jpg", "IM", "JPEG"},
               {ORVA_HL7_V2_5, "a.Pdf", "AP", "PDF"},          {ORVA_HL7_V2_5, "a.bmp", "IM", "BMP"},
               {ORVA_HL7_V2_6, "a.pdf", "application", "pdf"}, {ORVA_HL7_V2_7, "a.jpeg", "image", "jpeg"},
               {ORVA_HL7_V2_8, "a.BMP", "image", "bmp"}};
  for (const auto& [version, name, type, subtype] : cases) {
    Link link("accept", version);
    const std::string path = directory.Write(name, content);
    ASSERT_EQ(ORVA_UPLOAD_HL7_PATIENT_FILE(link.handle, path.c_str()), 0u);
    // One joined string proves that the fields follow each other directly. The newline after the
    // unwrapped Base64 shows that nothing trails the data.
    const std::string value = "OBX-5.2=" + type + "\nOBX-5.3=" + subtype + "\nOBX-5.4=Base64\nOBX-5.5=";
    EXPECT_NE(link.Received().find(value + OutputOf("base64 -w0 " + path) + "\n"), std::string::npos)
        << version << " " << name;
  }
  Link link;
  EXPECT_EQ(ORVA_UPLOAD_HL7_PATIENT_FILE(link.handle, directory.Write("a.png", content).c_str()),
            ORVA_STATUS_NOT_SUPPORTED);
  EXPECT_EQ(ORVA_UPLOAD_HL7_PATIENT_FILE(link.handle, directory.File("missing.pdf").c_str()), ORVA_STATUS_FAILED);
  EXPECT_EQ(link.Received(), "");
}

TEST(Hl7, AReportIsSentOnceAndNoTextBreaksOutOfItsField) {
  Link link;
  EXPECT_EQ(ORVA_SEND_HL7_UPLOAD_PATIENT_REPORT_DATA(link.handle, "early", 5), ORVA_STATUS_NOT_USABLE);
  ASSERT_EQ(ORVA_START_HL7_UPLOAD_PATIENT_REPORT_OPERATION(link.handle), 0u);
  // Changing the patient after the start must not affect the open report, which still carries
  // 4711.
  ORVA_SET_HL7_PATIENT_CONDITION(link.handle, "next patient", "", "", "", "", "", "", "", "");
  // Holds a component separator, a fake PID segment and the bytes that end and start a frame. All
  // of it must come back as the text of one OBX.
  const std::string hostile = "2^3\rPID|1||0\x1C\r\x0B";
  // The size counts bytes: ö and ß take two each, so 12 ends right after "mm".
  ASSERT_EQ(ORVA_SEND_HL7_UPLOAD_PATIENT_REPORT_DATA(link.handle, "Größe 5 mm and more", 12), 0u);
  ASSERT_EQ(ORVA_SEND_HL7_UPLOAD_PATIENT_REPORT_DATA(link.handle, hostile.data(), uint32_t(hostile.size())), 0u);
  ASSERT_EQ(ORVA_STOP_HL7_UPLOAD_PATIENT_REPORT_OPERATION(link.handle), 0u);
  ExpectLines(link.Received(), {"segments=MSH PID PV1 OBR OBX OBX", "MSH-9.2=R01", "PID-3.1=4711", "OBX-2.1=TX",
                                "OBX-5.1=Größe 5 mm", "OBX2-1.1=2", "OBX2-5.1=" + hostile});
  EXPECT_EQ(ORVA_STOP_HL7_UPLOAD_PATIENT_REPORT_OPERATION(link.handle), ORVA_STATUS_NOT_USABLE);

  Link silent("cut");
  ORVA_START_HL7_UPLOAD_PATIENT_REPORT_OPERATION(silent.handle);
  ORVA_SEND_HL7_UPLOAD_PATIENT_REPORT_DATA(silent.handle, "kept", 4);
  const auto stop = [&] {
    EXPECT_EQ(ORVA_STOP_HL7_UPLOAD_PATIENT_REPORT_OPERATION(silent.handle), ORVA_STATUS_FAILED);
    return silent.Received();
  };
  const std::string first = stop();
  ExpectLines(first, {"OBX-5.1=kept"});
  // Waiting for the next second makes a freshly built timestamp differ, so equal output means the
  // failed report was repeated unchanged.
  const std::time_t second = std::time(nullptr);
  EXPECT_TRUE(WaitUntil([&] { return std::time(nullptr) != second; }));
  EXPECT_EQ(stop(), first); // so that a receiver that has it already can tell
  // Text added after the failure makes it a different message, which therefore needs a new ID.
  ORVA_SEND_HL7_UPLOAD_PATIENT_REPORT_DATA(silent.handle, "new", 3);
  EXPECT_NE(IdOf(stop()), IdOf(first));
}

TEST(Hl7, OnlyARepetitionOfWhatMayHaveArrivedKeepsItsId) {
  for (const auto& [behaviour, isKept] : {std::pair("accept", false), {"error", false}, {"cut", true}}) {
    SCOPED_TRACE(behaviour);
    Link link(behaviour);
    // Create replaces the connection before each admission, so a kept ID has to outlive the
    // handle.
    const auto admit = [&] { return link.Create(), (void)link.Admit(), IdOf(link.Received()); };
    const std::string first = admit();
    EXPECT_EQ(admit() == first, isKept);
    // Just over an hour later, the same admission counts as a new event, even after "cut".
    ShiftWallClock(3601); // the patient is back
    EXPECT_NE(admit(), first);
    // EXPECT doesn't leave the test, so the clock is reset for the next behaviour even after a
    // mismatch.
    ShiftWallClock(0);
  }
}

TEST(Hl7, AQueryReturnsTheReplyOnlyForAMatch) {
  const std::string latin = "Dvořák^Jiří";
  for (const auto& [behaviour, name] : {std::pair("accept", latin),
                                        {"split", latin},
                                        {"commit first", latin},
                                        {"other delimiters", latin},
                                        {"8859/2", latin},
                                        {"ISO-8859-2", latin},
                                        {"GB 18030-2000", "東^榺方"},
                                        {"BIG-5", "四^吾方"},
                                        {"KS X 1001", "홍^길동"},
                                        {"ISO IR144", "Люк^ербек"},
                                        {"~ISO IR87", "万田^亨五"}}) {
    SCOPED_TRACE(behaviour);
    Link link(behaviour);
    ASSERT_EQ(link.Query("4711"), 0u);
    EXPECT_THAT(link.reply, testing::AllOf(testing::StartsWith("MSH"), testing::EndsWith(name + "\r")));
    ExpectLines(link.Received(), {"segments=MSH QPD RCP", "MSH-9.2=Q22", "QPD-3.1=@PID.3.1", "QPD-3.2=4711"});
    // An unmatched ID is no error: the status is 0 and the outputs stay as they were.
    ASSERT_EQ(link.Query("1"), 0u);
    EXPECT_EQ(link.reply, "untouched");
    EXPECT_EQ(link.Admit(), 0u);
  }
}

TEST(Hl7, AnAcknowledgementCountsInEveryForm) {
  for (const std::string habit :
       {"no carriage return", "no start", "no frame, closed", "byte order mark", "no last separator",
        "line feeds as separators", "line feed behind the frame", "no id", "padded fields", "a byte that commits",
        "an empty frame first", "its own greeting", "twice"}) {
    SCOPED_TRACE(habit);
    Link link(habit);
    EXPECT_EQ(link.Admit(), 0u);
    // Following the admission on the same handle, this also checks that the first exchange leaves
    // nothing behind that spoils the next.
    EXPECT_EQ(link.Query("4711"), 0u);
    EXPECT_THAT(link.reply, testing::AllOf(testing::StartsWith("MSH"), HasSubstr("Dvořák")));
  }
}

TEST(Hl7, NoBadReplyCountsAsSuccess) {
  // With these, an admission still succeeds, but a query must fail.
  const std::set<std::string> onlyBadForQueries = {"trickle", "no frame", "no end", "query error",
                                                   "bare acknowledgement"};
  for (const std::string behaviour :
       {"error", "reject", "mismatch", "echo", "empty", "header only", "cut", "flood", "line feeds", "changing sets",
        "stall", "trickle", "no frame", "no end", "query error", "bare acknowledgement"}) {
    SCOPED_TRACE(behaviour);
    Link link(behaviour);
    const ShortTimeout timeout(behaviour == "stall");
    EXPECT_EQ(link.Admit(), onlyBadForQueries.contains(behaviour) ? 0u : 1u);
    // Created only after the admission, so that call still runs with the normal timeout; for
    // "stall" the earlier one covers both.
    const ShortTimeout queryTimeout(behaviour == "trickle" || behaviour == "no frame");
    EXPECT_EQ(link.Query("4711"), ORVA_HL7_QUERY_FAILED);
    EXPECT_EQ(link.reply, "untouched");
  }
  void* handle = nullptr;
  // Creating the connection succeeds although no receiver was started; the failure only shows when
  // something is sent.
  ASSERT_EQ(ORVA_CREATE_HL7_CONNECTION("127.0.0.1", FreePort(), "", "", &handle, 0), 0u);
  EXPECT_EQ(ORVA_SET_HL7_PATIENT_ADT_MANAGEMENT_SERVICE(handle, ORVA_HL7_ADMIT), ORVA_STATUS_FAILED);
  EXPECT_EQ(ORVA_DESTROY_HL7_CONNECTION(handle), 0u);
}

} // namespace
} // namespace orva::test
