// Writes the messages that we send. But for the types of files, they are the same in all five versions.
#include "companions/ascii.h"
#include "companions/medical/hl7.h"
#include "companions/medical/hl7/mllp.h"
#include "companions/medical/text.h"
#include "companions/net/encoding.h"
#include "platform/whole_file.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <utility>

namespace orva::medical::hl7 {
namespace {

using namespace std::chrono_literals;

struct AdmissionEvent {
  uint32_t number;
  const char* type; // with the structure, which several events share
};
// The third component names the structure: events 4, 8 and 13 share that of event 1. An event that
// isn't listed is refused before anything is sent.
constexpr AdmissionEvent admissionEvents[] = {
    {1, "ADT^A01^ADT_A01"}, {2, "ADT^A02^ADT_A02"}, {3, "ADT^A03^ADT_A03"},  {4, "ADT^A04^ADT_A01"},
    {5, "ADT^A05^ADT_A05"}, {8, "ADT^A08^ADT_A01"}, {11, "ADT^A11^ADT_A09"}, {13, "ADT^A13^ADT_A01"},
};

// A data type holds two components of the OBX-5 value, type and subtype, with their '^' already in
// place. These texts go out unescaped.
struct FileType {
  std::string_view extension;
  const char *observation, *oldDataType, *mimeType;
};
constexpr FileType fileTypes[] = {{".JPG", "IMG^Image^L", "IM^JPEG", "image^jpeg"},
                                  {".JPEG", "IMG^Image^L", "IM^JPEG", "image^jpeg"},
                                  {".BMP", "IMG^Image^L", "IM^BMP", "image^bmp"},
                                  {".PDF", "DOC^Document^L", "AP^PDF", "application^pdf"}};
// Versions are compared as text, which gives the right order as long as both numbers have one
// digit.
constexpr std::string_view firstWithMimeTypes = "2.6";
constexpr char ReportObservation[] = "REP^Report^L";

std::string Escape(std::string_view text, bool keepsComponents) {
  // The two texts run in parallel: the code at a delimiter's position replaces it, so "A&B"
  // becomes "A\T\B".
  constexpr std::string_view Delimiters = "|^~\\&", Codes = "FSRET";
  std::string escaped;
  // The first segment declares UTF-8, so the text must be in it whatever the caller passed.
  for (const char letter : GuessUtf8(text)) {
    const size_t delimiter = keepsComponents && letter == '^' ? std::string_view::npos : Delimiters.find(letter);
    if (delimiter != std::string_view::npos)
      escaped += {'\\', Codes[delimiter], '\\'};
    else if (uint8_t(letter) < ' ') // these would end the segment or the frame
      escaped.append("\\X").append(UpperCase(net::ToHex({&letter, 1}))).append("\\");
    else
      escaped += letter;
  }
  return escaped;
}

std::string Text(std::string_view text) { return Escape(text, false); }
std::string Components(std::string_view text) { return Escape(text, true); }
std::string TextOr(const std::string& text, const char* fallback) { return text.empty() ? fallback : Text(text); }

// Splits a name at its first '^': "APP^FAC^X" gives the application "APP" and the facility
// "FAC^X". Without a '^' the facility stays empty, and its field is left out.
struct Identity {
  explicit Identity(std::string_view name) : application(Text(name.substr(0, name.find('^')))) {
    if (const size_t mark = name.find('^'); mark != std::string_view::npos)
      facility = Components(name.substr(mark + 1));
  }
  std::string application, facility;
};

// What differs between two messages of the same content. An empty stamp serves to compose the text
// by which such messages are recognized.
struct Stamp {
  std::string time, controlId;
};

// Knows the messages that were sent, but got no reply. They may have arrived all the same, and one that is sent again
// must not stand in a patient's record twice: it repeats the times and the control ID of its first try. Much later, the
// same content tells of another event.
class Unacknowledged {
 public:
  // Returns a new stamp, unless this content was tried within the last hour.
  Stamp StampOf(const std::string& content) {
    constexpr size_t IdBytes = 10; // 2.4 allows 20 characters
    const auto now = Clock::now();
    const std::lock_guard guard(lock);
    // The hour runs from the latest try, not the first, so a message that is retried steadily
    // keeps its stamp. An older entry is passed over here and overwritten by the next Keep.
    if (const auto found = tries.find(content); found != tries.end() && now - found->second.last < 1h) {
      found->second.last = now;
      return found->second.stamp;
    }
    // Ten random bytes make 20 hexadecimal digits. The new stamp isn't stored yet; that happens in
    // Keep, once the outcome is known.
    return {LocalTimeText("%Y%m%d%H%M%S%z"), UpperCase(net::ToHex(net::RandomBytes(IdBytes)))};
  }

  void Keep(const std::string& content, const Stamp& stamp) {
    constexpr size_t MostTries = 10000;
    const std::lock_guard guard(lock);
    // Bounds the memory. The map is sorted by content, which is a hash here, so the entry that
    // gives way is an arbitrary one, not the oldest. Replacing an entry needs no room.
    if (tries.size() >= MostTries && !tries.contains(content)) tries.erase(tries.begin());
    tries[content] = {stamp, Clock::now()};
  }

  void Forget(const std::string& content) {
    const std::lock_guard guard(lock);
    tries.erase(content);
  }

 private:
  using Clock = std::chrono::system_clock;
  struct Try {
    Stamp stamp;
    Clock::time_point last;
  };
  std::mutex lock; // guards the tries
  std::map<std::string, Try> tries;
};

// Composes a message segment by segment, the MSH segment in the constructor. Values must be
// escaped before they come in, because fields are joined as they are.
class Message {
 public:
  struct Field {
    size_t number;
    std::string value; // escaped
  };

  Message(const Receiver& receiver, const char* type, Stamp stamp)
      : time(std::move(stamp.time)), controlId(std::move(stamp.controlId)) {
    const Identity us(receiver.peer.ourName), them(receiver.peer.theirName);
    // MSH-1 is the separator itself and MSH-2 the other delimiters, so the text already stands at
    // field 2 and the count goes on from there.
    text = "MSH|^~\\&";
    AddFields(2, {{3, us.application},
                  {4, us.facility},
                  {5, them.application},
                  {6, them.facility},
                  {7, time},
                  {9, type},
                  {10, controlId},
                  {11, "P"},
                  {12, receiver.version},
                  {18, "UNICODE UTF-8"}});
  }

  void Add(const char* segment, std::initializer_list<Field> fields) {
    text += segment;
    AddFields(0, fields);
  }

  // PID and PV1 always go together. An unknown patient class becomes "U"; other empty values just
  // leave their fields out.
  void AddPatient(const Patient& patient, const std::string& attendingDoctor = {}) {
    Add("PID", {{1, "1"},
                {3, Components(patient.id)},
                {5, Components(patient.name)},
                {7, Text(patient.birthDate)},
                {8, Text(patient.sex)},
                {11, Components(patient.address)},
                {13, Components(patient.phone)}});
    Add("PV1", {{1, "1"},
                {2, TextOr(patient.patientClass, "U")},
                {3, Components(patient.location)},
                {7, Components(attendingDoctor)},
                {19, Components(patient.visitNumber)}});
  }

  // Uses the message's own time, so that a repeated message also repeats it here.
  void AddFinalRequest(const char* service) { Add("OBR", {{1, "1"}, {4, service}, {7, time}, {22, time}, {25, "F"}}); }

  void AddObservation(size_t number, const char* type, const char* observation, std::string value) {
    Add("OBX", {{1, std::to_string(number)}, {2, type}, {3, observation}, {5, std::move(value)}, {11, "F"}});
  }

  const std::string& Bytes() const { return text; }

  // Public so that the functions that fill a message can repeat them in later segments. Both are
  // empty while the content is being hashed.
  const std::string time, controlId;

 private:
  // Writes as many separators as the numbers advance: fields 1 and 3 with "1" and "77" give
  // "|1||77". Numbers must ascend beyond `lastNumber`, or the unsigned difference wraps to a huge
  // count. Empty fields are skipped, and the next one makes up for their separators.
  void AddFields(size_t lastNumber, std::initializer_list<Field> fields) {
    for (const Field& field : fields) {
      if (field.value.empty()) continue;
      text.append(field.number - lastNumber, '|').append(field.value);
      lastNumber = field.number;
    }
    text += '\r';
  }

  std::string text;
};

// `fill` adds all segments behind the first.
Result Send(const Receiver& receiver, const char* type, const std::function<void(Message&)>& fill,
            Reply* answer = nullptr) {
  // Runs twice for each message, so `fill` must add the same segments each time and may not move
  // from what it captures.
  const auto compose = [&](Stamp stamp) {
    Message message(receiver, type, std::move(stamp));
    fill(message);
    return message;
  };
  static Unacknowledged& unacknowledged = *new Unacknowledged; // also messages that are sent during the exit need it
  const std::string address = receiver.peer.host + ":" + std::to_string(receiver.peer.port);
  // The stamp is left empty so that a second try gives the same hash. The address is included
  // because the same message to another receiver is a separate one. A hash also keeps the map
  // small when messages carry whole files.
  const std::string content = net::Sha256(address + compose({}).Bytes());
  const Stamp stamp = unacknowledged.StampOf(content);
  Delivery delivery;
  const Result result = Exchange(receiver.peer, compose(stamp).Bytes(), stamp.controlId, &delivery, answer);
  // A query isn't kept, as asking again adds nothing to a record.
  if (delivery == Delivery::Unknown && !answer) unacknowledged.Keep(content, stamp);
  // After a reply, the same content counts as a new event and gets a new stamp. Other outcomes
  // leave an earlier try in place, since that one may still have arrived.
  if (delivery == Delivery::Replied) unacknowledged.Forget(content);
  return result;
}

} // namespace

Result SendAdmissionEvent(const Receiver& receiver, const Patient& patient, uint32_t event) {
  const auto found = std::ranges::find(admissionEvents, event, &AdmissionEvent::number);
  if (found == std::end(admissionEvents)) return Fail(Result::InvalidArgument, receiver.peer, "no such ADT event");
  return Send(receiver, found->type, [&](Message& message) {
    // The time comes from the message, not from the clock, so a second try states the same one.
    message.Add("EVN", {{2, message.time}});
    message.AddPatient(patient);
  });
}

Result SendOrder(const Receiver& receiver, const Patient& patient, const Order& order) {
  // Both numbers stand in ORC and again in OBR, which ties the two segments to the same order.
  const std::string placer = Components(order.placerNumber), filler = Components(order.fillerNumber);
  return Send(receiver, "OMG^O19^OMG_O19", [&](Message& message) {
    message.AddPatient(patient, order.attendingDoctor);
    message.Add("ORC", {{1, TextOr(order.control, "NW")}, {2, placer}, {3, filler}, {9, message.time}});
    message.Add("OBR",
                {{1, "1"}, {2, placer}, {3, filler}, {4, Components(order.service)}, {7, Text(order.observationTime)}});
  });
}

Result SendFile(const Receiver& receiver, const Patient& patient, const std::string& path) {
  // Makes the extension's case irrelevant: "scan.jpg" matches ".JPG". The type rests on the name
  // alone.
  const std::string name = UpperCase(path);
  const auto type = std::ranges::find_if(fileTypes, [&](const FileType& row) { return name.ends_with(row.extension); });
  if (type == std::end(fileTypes)) return Fail(Result::NotSupported, path, "neither JPEG, PDF nor BMP");
  std::string content;
  if (platform::ReadWholeFile(path, MaxContentBytes, &content) != platform::FileRead::Done || content.empty())
    return Fail(Result::Unreadable, path, "missing, empty or too long");
  // A receiver of 2.5 gets "IM^JPEG", one of 2.6 or later "image^jpeg".
  const std::string dataType = receiver.version < firstWithMimeTypes ? type->oldDataType : type->mimeType;
  // The first component, the source application, stays empty. Base64 uses none of the delimiters
  // and needs no escaping. The exchange gives up the raw bytes here, before the message is
  // composed with its own copies of the data.
  const std::string data = "^" + dataType + "^Base64^" + net::ToBase64(std::exchange(content, ""));
  return Send(receiver, "ORU^R01^ORU_R01", [&](Message& message) {
    message.AddPatient(patient);
    message.AddFinalRequest(type->observation);
    message.AddObservation(1, "ED", type->observation, data);
  });
}

Result SendReport(const Receiver& receiver, const Patient& patient, const std::vector<std::string>& lines) {
  return Send(receiver, "ORU^R01^ORU_R01", [&](Message& message) {
    message.AddPatient(patient);
    message.AddFinalRequest(ReportObservation);
    // Each line becomes its own OBX, numbered from 1. An empty line keeps its segment and number,
    // only without a value.
    for (size_t i = 0; i < lines.size(); ++i) message.AddObservation(i + 1, "TX", ReportObservation, Text(lines[i]));
  });
}

Result QueryPatient(const Receiver& receiver, const std::string& patientId, std::string* reply) {
  if (patientId.empty()) return Fail(Result::InvalidArgument, receiver.peer, "no patient ID to ask for");
  const auto ask = [&](Message& message) {
    // The control ID also serves as the query's tag. Text escapes a '^' in the ID, which would
    // otherwise begin another component: "12345" is sent as "@PID.3.1^12345".
    message.Add("QPD",
                {{1, "Q22^Find Candidates^HL70471"}, {2, message.controlId}, {3, "@PID.3.1^" + Text(patientId)}});
    message.Add("RCP", {{1, "I"}});
  };
  Reply answer;
  // Passing `answer` marks this as a query for Send, which then doesn't keep its stamp for another
  // try.
  const Result result = Send(receiver, "QBP^Q22^QBP_Q21", ask, &answer);
  *reply = result == Result::Done && answer.answer == Reply::Answer::Match ? answer.text : "";
  return result;
}

} // namespace orva::medical::hl7
