#include "engine/file/file_input.h"

#include "companions/net/url.h"
#include "engine/containers/container.h"
#include "engine/libav_log.h"

extern "C" {
#include <libavformat/avformat.h>
}

#include <filesystem>

namespace orva::source {
namespace {

namespace fs = std::filesystem;

// These are lists of other files that libavformat would open without asking, and plain text, which it would take for
// video.
constexpr std::string_view refusedFormats[] = {"concat", "dash", "imf", "vobsub", "sdp", "tty", "bin"};
constexpr char SegmentFormats[] = "hls,mpegts,mov,aac,mp3,ac3,eac3";

// A transport stream states no length for a block of timed data above 64 KB. libavformat would divide it at 200 KB.
constexpr char LargestBlock[] = "33554432";

constexpr std::string_view FileScheme = "file:";

bool IsBelow(const fs::path& file, const fs::path& directory) {
  std::error_code error;
  const fs::path relative = file.lexically_relative(fs::canonical(directory, error));
  return !error && !relative.empty() && *relative.begin() != "..";
}

// The damaged index of an MP4 file may lead there, and to whole packets after that.
bool IsBehindEnd(const AVFormatContext& context) {
  const int64_t size = avio_size(context.pb);
  return std::string_view(context.iformat->name).starts_with("mov") && size > 0 && avio_tell(context.pb) > size;
}

} // namespace

int FileInput::Open(Request wanted) {
  const OwnLibavWork work;
  Close();
  request = std::move(wanted);
  constexpr int MostHidden = 100; // fragments
  int error = OpenOnce();
  for (int i = 0; error && i < MostHidden && HideFragment(); ++i) error = OpenOnce();
  if (error) Close();
  return error;
}

void FileInput::OpenIo() {
  position = 0;
  const ByteSource::Seek seek = [this](int64_t offset, int whence) { return Seek(offset, whence); };
  io.emplace([this](std::span<uint8_t> buffer, const auto&) { return Read(buffer); }, request.splice ? nullptr : seek);
}

int FileInput::OpenOnce() {
  OpenIo();
  const int error = request.format.empty() ? Probe() : 0;
  return error ? error : OpenDemuxer();
}

void FileInput::Close() {
  demuxer.Close();
  io.reset();
  directory.reset();
  position = nextBox = 0;
  mediaBoxes.clear();
  hidden.clear();
  broken.clear();
}

int FileInput::Probe() {
  // A wrong key gives random bytes. They must not be taken for a media file because of the name or of some similarity.
  // The name of a DICOM file says nothing about the video in it.
  const bool isEncrypted = bytes->IsEncrypted(), isNamed = !isEncrypted && !bytes->IsInDicom();
  const AVInputFormat* format = nullptr;
  const int score =
      av_probe_input_buffer2(io->Io(), &format, isNamed ? bytes->Location().path.c_str() : "", nullptr, 0, 0);
  if (score < 0 || (isEncrypted && score <= AVPROBE_SCORE_RETRY)) return AVERROR_INVALIDDATA;
  const std::string_view names = format->name;
  request.format = names.substr(0, names.find(','));
  return std::ranges::count(refusedFormats, request.format) ? AVERROR_DEMUXER_NOT_FOUND : 0;
}

// libavformat looks for segments beside this URL. In a URL, some letters of a directory's name have a meaning.
std::string FileInput::Url() {
  const fs::path path = bytes->Location().path, home = path.parent_path();
  if (request.format != "hls" || home.string().find_first_of("#?%") == std::string::npos)
    return "file:" + path.string();
  directory.emplace(home);
  return "file:" + directory->File(path.filename());
}

int FileInput::OpenDemuxer() {
  const uint64_t fragmentsFrom = request.format == "mov" ? FindFragments() : UINT64_MAX;
  if (!hidden.empty()) OpenIo(); // the probe may have read them
  Demuxer::Request opening = {.url = Url(),
                              .io = io->Io(),
                              .format = request.format.c_str(),
                              .protocols = "file,crypto,data",
                              .options = {{"pattern_type", "none"}, {"max_packet_size", LargestBlock}},
                              .mayOpen = [this](std::string& url) { return AdmitUrl(url); },
                              .isInterrupted = request.isInterrupted,
                              .derivesTimes = true,
                              .faults = request.faults,
                              .start = request.start,
                              .fragmentsFrom = fragmentsFrom,
                              .lacksMedia = request.skipsMedia};
  // It has no DTS. libavformat finds them once it knows how many frames are reordered, and at less than a
  // frame a second it would give up before.
  if (request.format == "matroska" && !request.splice) opening.options["analyzeduration"] = "60000000"; // microseconds
  if (request.format == "hls")
    opening.options = {{"format_whitelist", SegmentFormats},
                       {"allowed_extensions", "ALL"}, // AdmitUrl decides: keys and segments have names of any kind
                       {"allowed_segment_extensions", "ALL"},
                       {"extension_picky", "0"},
                       {"seg_format_options", std::string("max_packet_size=") + LargestBlock}};
  return demuxer.Open(std::move(opening));
}

// A master playlist may name streams that nobody has stored. libavformat then does without them.
bool FileInput::AdmitUrl(std::string& url) {
  // A playlist that was made for a web server has "%20" for a blank.
  const bool isThere = IsBeside(url) || IsBeside(url = net::PercentDecode(url));
  missingSegments += !isThere && !FindContainerFormat(url).isPlaylist;
  if (const std::string playlist = isThere ? PlaylistAt(url) : ""; !playlist.empty())
    url = "data:text/plain," + playlist;
  return isThere;
}

std::string FileInput::PlaylistAt(std::string_view url) {
  return url.starts_with(FileScheme) ? bytes->PlaylistAt(std::string(url.substr(FileScheme.size()))) : "";
}

bool FileInput::IsBeside(std::string_view url) const {
  constexpr std::string_view Encrypted = "crypto:";
  if (url.starts_with(Encrypted)) url.remove_prefix(Encrypted.size());
  if (request.format != "hls" || !url.starts_with(FileScheme)) return false;
  const FileLocation& location = bytes->Location();
  std::error_code error;
  const fs::path file = fs::canonical(url.substr(FileScheme.size()), error),
                 home = fs::path(location.path).parent_path();
  return !error && fs::is_regular_file(file, error) &&
         (IsBelow(file, home) || IsBelow(file, home / location.segmentDirectory));
}

int FileInput::Read(std::span<uint8_t> buffer) {
  if (request.isInterrupted && request.isInterrupted()) return AVERROR_EXIT;
  size_t count = request.splice       ? ReadGrowing(buffer)
                 : request.skipsMedia ? ReadHeaders(buffer)
                                      : bytes->Read(position, buffer);
  for (const std::vector<Patch>* boxes : {&hidden, &broken}) Apply(*boxes, position, buffer.first(count));
  if (!count && request.readsBehindEnd && request.format == "mov" && position > bytes->Size()) {
    std::ranges::fill(buffer, 0);
    count = buffer.size();
  }
  position += count;
  return count ? int(count) : AVERROR_EOF;
}

size_t FileInput::ReadGrowing(std::span<uint8_t> buffer) {
  const Splice& splice = *request.splice;
  const uint64_t at = splice.InFile(position);
  for (;;) {
    const bool mayGrow =
        request.waitForMore && bytes->IsBeingWritten(); // asked first, so that no last bytes are missed
    const uint64_t end = position < splice.headerBytes ? splice.headerBytes : bytes->StoredSize();
    if (at < end) return bytes->Read(at, buffer.first(std::min<uint64_t>(buffer.size(), end - at)));
    if (!mayGrow || !request.waitForMore()) return 0;
  }
}

void FileInput::FindMedia(uint64_t end) {
  while (nextBox < end) {
    const std::optional<mp4::Box> box = mp4::ReadBox(*bytes, nextBox);
    nextBox = box ? box->End() : UINT64_MAX;
    if (box && box->type == "mdat") mediaBoxes.push_back(*box);
  }
}

uint64_t FileInput::FindFragments() {
  if (request.splice) return 0; // A growing file of this format consists of them.
  uint64_t position = 0;
  while (const std::optional<mp4::Box> box = mp4::ReadBox(*bytes, position)) {
    position = box->End();
    if (box->type == "moof") return box->start;
    if (box->type == "sidx") hidden.push_back(ToPadding(*box)); // else libavformat reads no tables ahead
    if (box->type == "moov" && !request.hiddenTracks.empty()) HideTables(*box);
  }
  return UINT64_MAX;
}

// The large tables of the other tracks then look like padding. The one of durations stays: without it, libavformat 7.1
// takes the file for a fragmented one, and ignores its edit lists.
void FileInput::HideTables(const mp4::Box& index) {
  constexpr std::string_view tables[] = {"ctts", "stsc", "stsz", "stz2", "stco", "co64"};
  bool isHidden = false;
  mp4::VisitIndex(*bytes, index, [&](const mp4::Box& box) {
    isHidden = box.type == request.hiddenTracks || (isHidden && box.type != "trak");
    if (isHidden && std::ranges::count(tables, box.type)) hidden.push_back(ToPadding(box));
  });
}

// Where the power has failed, a file may end inside the index of a fragment, or have zeros there, and libavformat gives
// up all of it. Returns false if it has stopped elsewhere.
bool FileInput::HideFragment() {
  if (request.format != "mov" || request.splice) return false;
  const uint64_t stoppedAt = uint64_t(avio_tell(io->Io()));
  std::optional<mp4::Box> box = mp4::ReadBox(*bytes, 0);
  while (box && box->End() < stoppedAt) box = mp4::ReadBox(*bytes, box->End());
  if (!box || box->type != "moof" || std::ranges::count(broken, ToPadding(*box).start, &Patch::start)) return false;
  broken.push_back(ToPadding(*box));
  return true;
}

size_t FileInput::ReadHeaders(std::span<uint8_t> buffer) {
  FindMedia(position + buffer.size());
  const auto media = std::ranges::upper_bound(mediaBoxes, position, {}, &mp4::Box::End);
  if (media == mediaBoxes.end()) return bytes->Read(position, buffer);
  if (position < media->Content())
    return bytes->Read(position, buffer.first(std::min<uint64_t>(buffer.size(), media->Content() - position)));
  const uint64_t left = std::min(media->End(), bytes->Size()) - std::min(position, bytes->Size());
  const size_t count = std::min<uint64_t>(buffer.size(), left);
  std::fill_n(buffer.data(), count, 0);
  return count;
}

int64_t FileInput::Seek(int64_t offset, int whence) {
  if (whence == AVSEEK_SIZE) return int64_t(bytes->Size());
  if ((whence & ~AVSEEK_FORCE) != SEEK_SET || offset < 0) return AVERROR(EINVAL);
  position = uint64_t(offset);
  return offset;
}

// A damaged sector of an index leads to thousands of places behind the end.
bool ReadPastErrors(Demuxer& demuxer, SourcePacket& packet) {
  constexpr int MostErrors = 100, MostLost = 10'000;
  for (int errors = 0, lost = 0; errors < MostErrors && lost < MostLost;) {
    const int error = demuxer.Read(packet);
    const bool isLost = error == AVERROR_EOF && IsBehindEnd(demuxer.Context());
    if (!error || error == AVERROR_EXIT || (error == AVERROR_EOF && !isLost)) return !error;
    ++(isLost ? lost : errors);
  }
  return false;
}

} // namespace orva::source
