/*
 * Sends a file in chunks and stores one that arrives, each with a small protocol of text messages
 * around the binary data. The sender opens a channel and sends a header with name and size. The
 * receiver creates a partial file and reports 0 bytes, which starts the chunks. Further reports
 * move the sender's window, until "stored" or "failed" ends the transfer. On both sides every
 * outcome goes through Finish, which stops the timer, detaches the channel's handlers and calls
 * `onDone` last.
 */
#include "companions/webrtc/file_transfer.h"

#include "companions/log.h"
#include "companions/net/encoding.h"
#include "companions/webrtc/messages.h"
#include "platform/program.h"

#include <filesystem>

namespace orva::webrtc {
namespace {

namespace fs = std::filesystem;

// The window has to exceed the distance between reports, or the sender would stop before the next
// report is due.
constexpr uint64_t ChunkBytes = 16 << 10, ReportBytes = 256 << 10, WindowBytes = 4 * ReportBytes;
constexpr net::Milliseconds AnswerLimit{5'000}, StallLimit{30'000};

// Returns the last part of a path of any system, fit to be the name of a file that is not hidden, with space for a
// number.
std::string SafeName(std::string name) {
  constexpr size_t MostBytes = 200;
  name.erase(0, name.find_last_of("/\\") + 1);
  // The cut may fall inside a UTF-8 character. The next step drops what is left of it, so it has
  // to come second.
  if (name.size() > MostBytes) name.erase(0, name.size() - MostBytes);             // the end has the file extension
  const auto isFitToBegin = [](char c) { return c != '.' && (c & 0xC0) != 0x80; }; // not inside a UTF-8 character
  // ".bashrc" becomes "bashrc", and "..." becomes empty and so ends as "file".
  name.erase(name.begin(), std::ranges::find_if(name, isFitToBegin));
  std::ranges::replace_if(
      name, [](char c) { return uint8_t(c) < ' ' || c == 0x7F; }, '_');
  return name.empty() ? "file" : name;
}

// The second file of a name becomes "name (2).txt".
std::string NumberedName(const std::string& name, int number) {
  if (number == 1) return name;
  // Without a dot, rfind gives npos and the number goes to the end: "notes" becomes "notes (2)",
  // while "a.tar.gz" becomes "a.tar (2).gz".
  const size_t dot = std::min(name.rfind('.'), name.size());
  return name.substr(0, dot) + " (" + std::to_string(number) + ")" + name.substr(dot);
}

// Any member of the room may call and send files. The host's recordings must not stop for that.
bool HasSpaceFor(uint64_t bytes, const std::string& directory) {
  constexpr uint64_t MostReserved = uint64_t(1) << 30;
  std::error_code unknown;
  const fs::space_info space = fs::space(directory, unknown);
  // A disk of 5,000 MB keeps 500 MB free, and one above 10 GiB keeps 1 GiB. Where the space can't
  // be read, the file is accepted.
  const uint64_t reserved = std::min(MostReserved, space.capacity / 10);
  return unknown || (space.available >= reserved && bytes <= space.available - reserved);
}

} // namespace

OutgoingFile::OutgoingFile(net::EventLoop& loop, std::string path, std::function<void(bool)> onDone)
    : path(std::move(path)), onDone(std::move(onDone)), stallTimer(loop) {}

void OutgoingFile::Start(std::function<std::shared_ptr<DataChannel>()> opener) {
  openChannel = std::move(opener);
  if (!file.Open(path)) return Finish("it can't be read");
  size = file.Size();
  OpenChannel();
}

// webrtcbin gives a channel the lowest free number, often that of the last file. If the peer is still closing that one,
// it loses what comes on the new one. So a second one, which is opened beside it, follows where no answer comes.
void OutgoingFile::OpenChannel() {
  // The new channel is made before the old one is closed, so the old one still occupies its
  // number.
  const std::shared_ptr<DataChannel> first = std::exchange(channel, openChannel());
  if (first) first->Close();
  if (!channel) return Finish("the call has no channel for it");
  hasSentHeader = false;
  channel->SetHandlers({.onOpen = [this] { SendHeader(); },
                        .onMessage = [this](const std::string& text, bool) { TakeReport(text); },
                        .onClosed = [this] { Finish("the peer has closed its channel"); }});
  // The first attempt has 5 seconds until this method runs again, the second has 30 until the
  // transfer fails. The first report replaces either timer.
  if (std::exchange(isSecondAttempt, true))
    stallTimer.Start(StallLimit, [this] { Finish("the peer does not answer"); });
  else
    stallTimer.Start(AnswerLimit, [this] { OpenChannel(); });
  if (channel->IsOpen()) SendHeader();
}

void OutgoingFile::SendHeader() {
  // An open channel gets its header directly from OpenChannel, and its open event may still be
  // waiting on the loop.
  if (std::exchange(hasSentHeader, true)) return;
  if (!channel->SendText(FormatMessage({{"name", fs::path(path).filename().string()}, {"size", size}})))
    Finish("its channel has failed");
}

void OutgoingFile::TakeReport(const std::string& text) {
  const Message report = ParseMessage(text);
  const std::string type = TextField(report, "type");
  // An early "stored" falls through to the check below and ends the transfer as a wrong report.
  if (type == "stored" && sent == size) return Finish(nullptr);
  if (type == "failed") return Finish("the peer can't store it");
  const std::optional<uint64_t> received = NumberField(report, "received");
  // A report may neither go back nor exceed what was sent, which keeps `sent - confirmed` from
  // wrapping. At most one window is unconfirmed, so more than two still unsent means that the peer
  // confirms data it can't have.
  if (type != "progress" || !received || *received < confirmed || *received > sent ||
      channel->UnsentBytes() > 2 * WindowBytes)
    return Finish("the peer's report is wrong");
  // The first report says 0, which equals `confirmed`, and still has to stop the second attempt.
  // After that, only progress extends the time.
  if (*received > confirmed || !std::exchange(hasAnswer, true))
    stallTimer.Start(StallLimit, [this] { Finish("the peer has stopped taking it"); });
  confirmed = *received;
  FillWindow();
}

void OutgoingFile::FillWindow() {
  uint8_t buffer[ChunkBytes];
  // At first 64 chunks go out. A report of 262,144 bytes then makes room for 16 more. A file of
  // 40,000 bytes goes as 16,384, 16,384 and 7,232.
  while (sent < size && sent - confirmed < WindowBytes) {
    const std::span chunk(buffer, std::min(ChunkBytes, size - sent));
    if (file.Read(sent, chunk) != chunk.size()) return Finish("it has become shorter");
    if (!channel->SendBytes(chunk)) return Finish("its channel has failed");
    sent += chunk.size();
  }
}

void OutgoingFile::Finish(const char* failure) {
  if (failure) CompanionLog("[WEBRTC] the file %s is not sent: %s", path.c_str(), failure);
  stallTimer.Cancel();
  if (channel) channel->Close();
  onDone(!failure);
}

IncomingFile::IncomingFile(net::EventLoop& loop, std::shared_ptr<DataChannel> opened, std::string directory,
                           Handlers handlers)
    : channel(std::move(opened)), directory(std::move(directory)), handlers(std::move(handlers)), stallTimer(loop) {
  const auto take = [this](const std::string& bytes, bool isText) {
    stallTimer.Start(StallLimit, [this] { Fail("the rest does not come"); });
    // Text is right only before the file is open, and binary only after: a second header and a
    // chunk without a header both fail.
    if (isText == file.IsOpen()) return Fail("its messages are out of order");
    if (isText)
      TakeHeader(bytes);
    else
      TakeChunk(bytes);
  };
  channel->SetHandlers({.onMessage = take, .onClosed = [this] { Fail("its channel was closed early"); }});
  stallTimer.Start(StallLimit, [this] { Fail("its header does not come"); });
}

void IncomingFile::TakeHeader(const std::string& text) {
  const Message header = ParseMessage(text);
  const std::optional<uint64_t> announced = NumberField(header, "size");
  if (!announced) return Fail("its header is malformed");
  name = SafeName(TextField(header, "name"));
  size = *announced;
  if (!platform::MakeWritableDirectory(directory)) return Fail("the directory takes no files");
  if (!HasSpaceFor(size, directory)) return Fail("the disk is too full");
  // SafeName never returns a leading dot, so no announced name can be that of a partial file.
  const std::string path = directory + "/.partial-" + net::ToHex(net::RandomBytes(8));
  if (!file.OpenNew(path)) return Fail("it can't be created");
  // Set only after the file was created, so Discard never removes one that isn't ours.
  partialPath = path;
  handlers.onProgress(0, size);
  // No chunk will come for an empty file, so nothing else would store it.
  if (!size) return Store();
  channel->SendText(FormatMessage({{"type", "progress"}, {"received", 0}}));
}

void IncomingFile::TakeChunk(const std::string& bytes) {
  if (bytes.size() > size - received) return Fail("it is longer than announced");
  if (!file.Write(received, {reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()}))
    return Fail("it can't be written");
  received += bytes.size();
  // A file of 600,000 bytes is reported at 262,144 and 524,288, and the last chunk leads to Store
  // instead.
  if (received < size && received - confirmed < ReportBytes) return;
  confirmed = received;
  handlers.onProgress(received, size);
  if (received == size) return Store();
  // Nothing reserves the space that the header asked for, so others may have used it since.
  if (!HasSpaceFor(size - received, directory)) return Fail("the disk has filled up meanwhile");
  channel->SendText(FormatMessage({{"type", "progress"}, {"received", received}}));
}

void IncomingFile::Store() {
  if (!file.Close()) return Fail("it can't be written");
  for (int number = 1;; ++number) {
    const std::string path = directory + "/" + NumberedName(name, number);
    if (platform::MoveFileWithoutReplacing(partialPath, path)) {
      partialPath.clear();
      channel->SendText(FormatMessage({{"type", "stored"}}));
      return Finish(path);
    }
    // A taken name leads to the next number. If the name is free, the move failed for another
    // reason, and trying on would never end. symlink_status also sees a link whose target is
    // missing.
    if (std::error_code unknown; !fs::exists(fs::symlink_status(path, unknown))) return Fail("it can't be renamed");
  }
}

void IncomingFile::Fail(const char* reason) {
  CompanionLog("[WEBRTC] a file from the peer is not stored in %s: %s", directory.c_str(), reason);
  Discard();
  if (channel->IsOpen()) channel->SendText(FormatMessage({{"type", "failed"}, {"reason", reason}}));
  Finish("");
}

// The destructor calls this too, so an abandoned transfer leaves no partial file. After Store has
// moved the file, the path is empty and nothing is removed.
void IncomingFile::Discard() {
  file.Close();
  if (std::error_code ignored; !partialPath.empty()) fs::remove(std::exchange(partialPath, {}), ignored);
}

// The sender closes the channel, once it has read the outcome.
void IncomingFile::Finish(const std::string& path) {
  stallTimer.Cancel();
  // Otherwise the sender's closing would count as a channel closed early, and report a second
  // outcome.
  channel->SetHandlers({});
  handlers.onDone(path);
}

} // namespace orva::webrtc
