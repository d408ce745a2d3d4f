// This tests clips as the editors of phones store them: the packets stay, and an edit list of several pieces says what
// is shown of them.
#include "tests/files/editing_host.h"

namespace orva::test {
namespace {

// Writes clips of 8 seconds whose edit lists show only some pieces, and checks that playing,
// stepping, repairing, merging and exporting give the frames of those pieces. EditedClip holds the
// encoder options and the pieces; EditedClips::Write encodes the clip, and SetPieces then rewrites
// the edit lists in the file. NumbersOf works out from the same pieces which frames are due, and
// RangesOf shortens both sides of a comparison.
struct Piece {
  double from, to; // seconds, in the clip as it was recorded; before 0 it shows nothing
};

// Lets the edit list of each track show these pieces.
void SetPieces(const std::string& path, const std::vector<Piece>& pieces) {
  const std::vector<uint8_t> whole = ReadFile(path);
  std::string bytes(whole.begin(), whole.end());
  const auto read = [&](size_t at) {
    uint32_t value = 0;
    for (size_t i = 0; i < 4; ++i) value = value << 8 | uint8_t(bytes[at + i]);
    return value;
  };
  const auto write = [&](size_t at, uint32_t value) {
    for (size_t i = 4; i-- > 0; value >>= 8) bytes[at + i] = char(value);
  };
  constexpr size_t CountAt = 8, EntryAt = 12, EntryBytes = 12, TimescaleAt = 16; // from the name of the box
  // The movie box has to be behind the media data: it grows here, and the packet positions stored
  // in it would otherwise be wrong. Searching from the end passes over the same letters in the
  // media data.
  const size_t movie = bytes.rfind("moov");
  for (size_t list = movie; (list = bytes.find("elst", list + 1)) != bytes.npos;) {
    // The media header follows the edit list within a track, so searching forward finds the
    // timescale of the same track. The new pieces count from the start of the old entry, which
    // isn't 0 where the encoder adds a delay.
    const uint32_t timescale = read(bytes.find("mdhd", list) + TimescaleAt), start = read(list + EntryAt + 4);
    write(list + CountAt, uint32_t(pieces.size()));
    const std::string entry = bytes.substr(list + EntryAt, EntryBytes);
    for (size_t i = 1; i < pieces.size(); ++i) bytes.insert(list + EntryAt, entry);
    for (size_t i = 0; i < pieces.size(); ++i) {
      const size_t at = list + EntryAt + i * EntryBytes;
      // Durations are in units of 1/1000 s, but starts are in the track's timescale. {0.4, 2.2}
      // lasts 1800 and, with a timescale of 12,800, begins 5120 after the old start.
      write(at, uint32_t(std::lround((pieces[i].to - pieces[i].from) * 1000)));
      constexpr uint32_t Nothing = ~0u;
      write(at + 4, pieces[i].from < 0 ? Nothing : start + uint32_t(std::lround(pieces[i].from * timescale)));
    }
    // The size of a box stands before its name. Each box around the new entries grows with them:
    // two pieces add 12 bytes to all four.
    for (const size_t box : {list, bytes.rfind("edts", list), bytes.rfind("trak", list), movie})
      write(box - 4, read(box - 4) + uint32_t(EntryBytes * (pieces.size() - 1)));
  }
  std::ofstream(path, std::ios::binary) << bytes;
}

std::vector<int> NumbersOf(const std::vector<Piece>& pieces) {
  std::vector<int> numbers;
  // Both ends are rounded to the nearest frame and the last is left out: {4.64, 6.84} gives 116 to
  // 170, and 0.865 begins with 22. {-1, 0} gives no number.
  for (const Piece& piece : pieces)
    for (int number = std::max(int(std::lround(piece.from * Rate)), 0); number < int(std::lround(piece.to * Rate));
         ++number)
      numbers.push_back(number);
  return numbers;
}

// Returns the numbers as ranges, which shows a difference anywhere in them.
std::string RangesOf(const std::vector<int>& numbers) {
  std::string ranges;
  for (size_t i = 0; i < numbers.size(); ++i) {
    // Numbers inside a run are passed over: 0 1 2 3 7 8 becomes 0 3 7 8.
    if (i && numbers[i] == numbers[i - 1] + 1 && i + 1 < numbers.size() && numbers[i + 1] == numbers[i] + 1) continue;
    ranges += std::to_string(numbers[i]) + ' ';
  }
  return ranges;
}

struct EditedClip {
  const char* name;
  std::string options;
  std::vector<Piece> pieces;
};
// The test names are made with this, so a clip's name has to be fit for a part of one, without
// spaces or dashes.
void PrintTo(const EditedClip& clip, std::ostream* stream) { *stream << clip.name; }

class EditedClips : public Editing, public testing::WithParamInterface<EditedClip> {
 protected:
  std::string Write() const {
    const std::string path = Clip("a.mp4", GetParam().options + "-c:a aac", 8);
    SetPieces(path, GetParam().pieces);
    return path;
  }
};

TEST_P(EditedClips, ArePlayedAndStepped) {
  const std::string path = Write();
  const std::vector<int> numbers = NumbersOf(GetParam().pieces);
  Player player(path);
  // An empty start adds nothing to the length: {-1, 0}, {2.2, 5.2} has 75 frames and lasts 3 s.
  EXPECT_NEAR(player.seconds, double(numbers.size()) / Rate, 0.05);
  ASSERT_TRUE(player.PlayToEnd());
  EXPECT_EQ(RangesOf(player.Numbers()), RangesOf(numbers));
  ORVA_PAUSE_FILE(player);
  for (size_t place = 0; place < numbers.size(); place += 3) {
    // Places count the frames shown, not those recorded: with {0, 2.2}, {4.64, 6.84} place 55 is
    // frame 116. Just that frame may arrive, and none that is decoded on the way to it.
    const size_t before = player.frames.Count();
    ASSERT_EQ(ORVA_SET_FILE_POSITION_EX(player, double(place), ORVA_POSITION_FRAMES), 0u);
    ASSERT_TRUE(player.AwaitFrames(before + 1));
    EXPECT_EQ(player.Numbers(before), std::vector{numbers[place]}) << "at " << place;
    EXPECT_EQ(player.Position(ORVA_POSITION_FRAMES), double(place));
  }
}

TEST_P(EditedClips, AreMergedAndRepaired) {
  constexpr double APacketAndAHalf = 0.035; // the cut lies within one of the source
  const std::string path = Write();
  const std::vector<int> numbers = NumbersOf(GetParam().pieces);
  EXPECT_EQ(Diagnose(path), ORVA_DIAGNOSIS_INTACT);
  ASSERT_EQ(ORVA_REPAIR_FILE(path.c_str(), out.c_str()), 0u);
  const MediaFile repaired = WithoutInstants(ReadMediaFile(out));
  ASSERT_TRUE(Plays(repaired, 1, 1));
  EXPECT_EQ(RangesOf(repaired.video[0].Numbers()), RangesOf(numbers));
  ExpectInSync(repaired, APacketAndAHalf);
  const std::string stream = directory.File("out.ts"); // which can't hide a frame
  ASSERT_EQ(ORVA_REPAIR_FILE(path.c_str(), stream.c_str()), 0u);
  EXPECT_EQ(RangesOf(WithoutInstants(ReadMediaFile(stream)).video.at(0).Numbers()), RangesOf(numbers));
  ASSERT_EQ(ORVA_MERGE_FILES(path.c_str(), path.c_str(), out.c_str(), nullptr), 0u);
  const MediaFile merged = WithoutInstants(ReadMediaFile(out));
  EXPECT_EQ(RangesOf(merged.video.at(0).Numbers()), RangesOf(Joined({numbers, numbers})));
  ExpectInSync(merged, APacketAndAHalf);
}

// A range begins with its first key frame, or where a piece does: the hidden frames before that lead to it.
TEST_P(EditedClips, AreCutWhereAPlayerShowsThem) {
  const std::string path = Write();
  Player player(path);
  ASSERT_TRUE(player.PlayToEnd());
  const std::vector<PlayedFrame> played = player.frames.All();
  // The end counts as a beginning too, which keeps a look at first + 1 from reading past the last
  // frame.
  const auto beginsPiece = [&](size_t place) {
    return !place || place == played.size() || played[place].number != played[place - 1].number + 1;
  };
  for (size_t first = 0; first < played.size(); first += beginsPiece(first + 1) ? 1 : 7) {
    // With {0, 2.2}, {4.64, 6.84} a range from place 7 begins with key frame 25, and one from
    // place 56, which is frame 117, with frame 125. From place 105 no such beginning follows, so
    // that range is skipped.
    size_t start = first;
    while (start < played.size() && played[start].number % Rate && !beginsPiece(start)) ++start;
    const size_t stop = std::min(first + 40, played.size());
    if (start >= stop) continue;
    SCOPED_TRACE("from " + std::to_string(played[first].number));
    const double end = stop < played.size() ? played[stop].time : player.seconds + 1;
    ASSERT_EQ(ORVA_EXPORT_FILE(player, played[first].time, end, out.c_str(), 0), 0u);
    std::vector<int> expected, found = WithoutInstants(ReadMediaFile(out)).video.at(0).Numbers();
    for (size_t place = start; place < stop; ++place) expected.push_back(played[place].number);
    // Checked before the resize, which would fill a short list with zeros.
    ASSERT_GE(found.size(), expected.size());
    found.resize(expected.size()); // B-frames at the end may need another frame.
    EXPECT_EQ(RangesOf(found), RangesOf(expected));
  }
}

// A piece from 4.64 begins at frame 116, between the key frames 100 and 125, so it needs hidden
// frames to be decoded. Rearranged pieces can overlap: {1.04, 3.2} and {2.04, 4.36} both show 51
// to 79.
INSTANTIATE_TEST_SUITE_P(
    Files, EditedClips,
    testing::Values(EditedClip{"H264", H264, {{0, 2.2}, {4.64, 6.84}}},
                    EditedClip{"OpenH264", H264 + "-x264-params open-gop=1 ", {{0, 2.2}, {4.64, 6.84}}},
                    EditedClip{"RearrangedOpenH264",
                               H264 + "-x264-params open-gop=1:min-keyint=25 ",
                               {{6, 7}, {1.04, 3.2}, {2.04, 4}}},
                    EditedClip{"OpenH265", OpenGopH265, {{0, 2.2}, {4.64, 6.84}}},
                    EditedClip{"ThreePieces", H264, {{0.4, 2.2}, {3.08, 4.2}, {6.04, 7.36}}},
                    EditedClip{"ShortPieces", H264, {{0.4, 1.12}, {1.96, 3.36}}},
                    EditedClip{"Rearranged", H264, {{5.2, 6.2}, {1.04, 3.2}, {2.04, 4.36}}},
                    EditedClip{"RearrangedH265", OpenGopH265, {{5.2, 6.2}, {1.04, 3.2}, {2.04, 4.24}}},
                    EditedClip{"BetweenFrames", OpenGopH265, {{3.56, 5.56}, {0.865, 3.28}, {5.72, 7.24}}},
                    EditedClip{"BehindKeyFrame", Baseline, {{0, 1.04}, {3.2, 4.2}}},
                    EditedClip{"EmptyStart", H264, {{-1, 0}, {2.2, 5.2}}},
                    EditedClip{"EmptyStartOfPieces", H264, {{-1, 0}, {0.4, 2.2}, {4.64, 6.36}}}),
    testing::PrintToStringParamName());

} // namespace
} // namespace orva::test
