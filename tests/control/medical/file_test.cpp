// This tests DICOM files: what we write, as dciodvfy and pydicom see it, and what we make of other people's files.
#include "include/orva/editing.h"
#include "include/orva/player.h"
#include "tests/control/medical/host.h"
#include "tests/recording/host.h"
#include "tests/support/faulty_disk.h"
#include "tests/support/library_log.h"

namespace orva::test {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;

// Umlauts beside Japanese, so a value comes back right only if the character set named in the file
// holds both.
const std::string Patient = "PatientName=Müller^Jürgen\nPatientID=4711\nPatientSex=M\nStudyDescription=胃カメラ\n";

// The helpers turn names into paths in a directory of the test's own, and those that import hold
// the settings just for their call. They return the library's status, so a test can expect a
// failure as well. percent starts at -1, which is no progress, and then belongs to the last import
// of a video or folder.
class DicomFile : public testing::Test {
 protected:
  std::string In(const std::string& name) const { return directory.File(name); }
  std::string Ffmpeg(const std::string& arguments, const std::string& name) const {
    OutputOf("ffmpeg -v error -y " + arguments + " " + In(name));
    return In(name);
  }
  // Each call overwrites the same file, so its content has to be read before the next call.
  std::string StreamOf(const std::string& path) const {
    OutputOf(Python + "read_dicom.py stream " + path + " " + In("stream"));
    return In("stream");
  }
  uint32_t Import(const std::string& image, const std::string& name, const std::string& settings = Patient) const {
    const Settings held(settings);
    return ORVA_DICOM_JPG_TO_DCM(image.c_str(), In(name).c_str());
  }
  uint32_t ImportVideo(const std::string& mp4, const std::string& name) {
    const Settings held(Patient);
    return ORVA_DICOM_MP4_TO_DCM(mp4.c_str(), In(name).c_str(), &percent);
  }
  uint32_t ImportAll(const std::string& source, const std::string& name, bool isMultiFrame) {
    const Settings held(Patient);
    return ORVA_DICOM_FOLDER_TO_DCM(source.c_str(), In(name).c_str(), &percent, isMultiFrame);
  }

  // dciodvfy knows H.264, but neither the syntaxes of H.265 nor its 10 bits.
  testing::AssertionResult IsValidVideo(const std::string& path) const {
    const std::vector<uint8_t> bytes = ReadFile(path);
    std::string file(bytes.begin(), bytes.end());
    const std::string h265 = "1.2.840.10008.1.2.4.107";
    // Passes H.265 off as H.264. Both UIDs have 23 characters, so the lengths in the header still
    // hold, and it is a copy that gets changed and validated. The UID ending in 108, for 10 bits,
    // isn't replaced, which is why callers skip such files.
    if (const size_t at = file.find(h265); at != file.npos) file.replace(at, h265.size(), "1.2.840.10008.1.2.4.102");
    return IsValidDicom(directory.Write("validated", file));
  }

  // The newer syntaxes, for several fragments, have two more characters.
  std::string InNewerSyntax(const std::string& path) const {
    // 128 bytes of preamble, 4 of DICM and 8 of the first element's head come before the length of
    // the header group.
    constexpr size_t GroupLengthAt = 140;
    const std::vector<uint8_t> bytes = ReadFile(path);
    std::string file(bytes.begin(), bytes.end());
    const std::string uid = "1.2.840.10008.1.2.4.102", newer = uid + ".1" + '\0';
    // The two bytes of length, the UID's 23 characters and its padding make 26 bytes. They become
    // 28: the length 26, a zero as its high byte, and 26 characters with the padding. The
    // parentheses keep two chars from being added as numbers. The UID must be found, so this is
    // for files whose syntax ends in 102.
    file.replace(file.find(uid) - 2, uid.size() + 3, char(newer.size()) + ('\0' + newer));
    // The group has grown by the same 2 bytes, and a reader would otherwise look for the data set
    // 2 bytes too early.
    file.at(GroupLengthAt) += 2;
    return directory.Write("newer", file);
  }

  // Frame by frame, and by the player.
  void ExpectReadable(const std::string& path) const {
    // Expects a recording of 45 frames, numbered from 0: this takes the first, one in between and
    // the last. At 30 a second they make the 1.5 s that the player has to report.
    for (const uint32_t number : {0u, 17u, 44u}) {
      const RgbFrame frame = FrameOf(path, number);
      EXPECT_EQ(ReadNumber(frame), int(number));
      EXPECT_TRUE(HasBars(frame));
    }
    EXPECT_EQ(ORVA_DICOM_DCM_TO_JPG(path.c_str(), In("frame.jpg").c_str(), 90, 30), 0u);
    EXPECT_EQ(ReadNumber(ReadMediaFile(In("frame.jpg")).video.at(0).first), 30);
    EXPECT_EQ(ORVA_DICOM_DCM_TO_BMP(path.c_str(), In("frame.bmp").c_str(), 45), ORVA_STATUS_INVALID_ARGUMENT);
    void* player = nullptr;
    uint32_t width = 0, packets = 0, audioPackets = 0;
    double seconds = 0;
    ASSERT_EQ(ORVA_OPEN_FILE(path.c_str(), &player, 0, nullptr, &width, nullptr, nullptr, nullptr, nullptr, nullptr,
                             nullptr, &seconds, &packets, &audioPackets, nullptr, 0, 0, 0, 0),
              0u);
    EXPECT_EQ(std::pair(width, packets), std::pair(128u, 45u));
    EXPECT_NEAR(seconds, 1.5, 0.06);
    EXPECT_GT(audioPackets, 0u);
    ORVA_DESTROY_FILE(player);
  }

  const TemporaryDirectory directory;
  double percent = -1;
};

// DICOM stores an even number of bytes, so an odd JPEG or MP4 comes out with a zero at its end.
std::vector<uint8_t> Padded(std::vector<uint8_t> bytes) {
  if (bytes.size() % 2) bytes.push_back(0);
  return bytes;
}

TEST_F(DicomFile, ImagesGoInAndComeOutUpright) {
  // An odd size shows what even ones hide: a BMP pads each row of 3 * 129 = 387 bytes to 388, and
  // the 387 * 65 = 25155 bytes of pixels are odd in number.
  ASSERT_EQ(Snap(In("odd.bmp"), 5, 129, 65), 0u);
  const std::string from = "-i " + In("odd.bmp") + " -q 2 -pix_fmt ";
  // The expected photometric interpretation tells how an image went in: bitmaps and the
  // progressive JPEG as RGB pixels, the other JPEGs as they are, the grey one with a single
  // component. The comma in the last two cases runs cjpeg first and then yields the path of its
  // output.
  const struct {
    std::string image, photometric;
  } cases[] = {
      {In("odd.bmp"), "RGB"},
      {Ffmpeg(from + "bgra", "alpha.bmp"), "RGB"},
      {Ffmpeg(from + "yuvj420p", "420.jpg"), "YBR_FULL_422"},
      {Ffmpeg(from + "yuvj444p", "444.jpg"), "YBR_FULL_422"},
      {(OutputOf("cjpeg -progressive -outfile " + In("p.jpg") + " " + In("odd.bmp")), In("p.jpg")), "RGB"},
      {(OutputOf("cjpeg -grayscale -outfile " + In("g.jpg") + " " + In("odd.bmp")), In("g.jpg")), "MONOCHROME2"}};
  for (const auto& [image, photometric] : cases) {
    SCOPED_TRACE(image);
    ASSERT_EQ(Import(image, "a.dcm", Patient + "METADATA=a.1.2.3.4"), 0u);
    EXPECT_TRUE(IsValidDicom(In("a.dcm")));
    EXPECT_TRUE(IsValidDicom(In("a_GSPS.DCM")));
    const std::string attributes = AttributesOf(In("a.dcm"));
    ExpectLines(attributes,
                {"PatientName=Müller^Jürgen", "StudyDescription=胃カメラ", "PhotometricInterpretation=" + photometric});
    EXPECT_EQ(attributes.find("LossyImageCompression=01") != attributes.npos, image.ends_with("jpg"));
    if (photometric != "RGB") {
      EXPECT_EQ(ReadFile(StreamOf(In("a.dcm"))), Padded(ReadFile(image)));
    }

    OutputOf("dcmj2pnm +ob " + In("a.dcm") + " " + In("theirs.bmp"));
    ASSERT_EQ(ORVA_DICOM_DCM_TO_BMP(In("a.dcm").c_str(), In("dcm.bmp").c_str(), 0), 0u);
    ASSERT_EQ(ORVA_DICOM_DCM_TO_JPG(In("a.dcm").c_str(), In("png.jpg").c_str(), 90, 0), 0u);
    for (const RgbFrame& frame :
         {FrameOf(In("a.dcm")), ReadMediaFile(In("theirs.bmp")).video.at(0).first,
          ReadMediaFile(In("dcm.bmp")).video.at(0).first, ReadMediaFile(In("png.jpg")).video.at(0).first}) {
      ASSERT_EQ(std::pair(frame.width, frame.height), std::pair(129, 65));
      EXPECT_EQ(ReadNumber(frame), 5);
      EXPECT_EQ(HasBars(frame), photometric != "MONOCHROME2");
    }
    if (!image.ends_with("p.jpg")) continue; // the only JPEG that is decoded on the way in
    OutputOf("djpeg -bmp -outfile " + In("djpeg.bmp") + " " + image);
    EXPECT_EQ(FrameOf(In("a.dcm")).pixels, ReadMediaFile(In("djpeg.bmp")).video.at(0).first.pixels);
  }
}

// Few viewers heed what a phone says of it beside the pixels.
TEST_F(DicomFile, APhotoIsStoredAsThePhoneWasHeld) {
  ASSERT_EQ(Snap(In("upright.bmp"), 5), 0u);
  fs::create_directory(In("photos"));
  // The pixels lie on their side, and a mark in the JPEG says so. The upright picture has to come
  // out of the import of one image and of a folder alike.
  SetQuarterTurn(Ffmpeg("-i " + In("upright.bmp") + " -vf transpose=2 -q 2", "photos/a.jpg"));
  ASSERT_EQ(Import(In("photos/a.jpg"), "single.dcm"), 0u);
  ASSERT_EQ(ImportAll(In("photos"), "frames.dcm", /*isMultiFrame=*/true), 0u);
  for (const char* name : {"single.dcm", "frames.dcm"}) {
    const RgbFrame frame = FrameOf(In(name));
    EXPECT_EQ(ReadNumber(frame), 5) << name;
    EXPECT_TRUE(HasBars(frame)) << name;
  }
}

TEST_F(DicomFile, TheVideoBehindAPhotoIsLeftOut) {
  ASSERT_EQ(Snap(In("a.bmp"), 5), 0u);
  const std::vector<uint8_t> bytes = ReadFile(Ffmpeg("-i " + In("a.bmp"), "a.jpg"));
  std::string photo(bytes.begin(), bytes.end());
  // Goes in behind the two bytes that start a JPEG. The segment's length of 4 counts its own two
  // bytes and the two of the false end, so a search for the first end would stop here. The 6 is
  // needed because the text contains a zero.
  photo.insert(2, "\xFF\xE1\0\x04\xFF\xD9", 6); // a thumbnail has an end, too
  ASSERT_EQ(Import(directory.Write("photo.jpg", photo + "a short video"), "a.dcm"), 0u);
  EXPECT_EQ(ReadFile(StreamOf(In("a.dcm"))), Padded({photo.begin(), photo.end()}));
}

TEST_F(DicomFile, AnnotationsGoIntoAPresentationStateBesideTheImage) {
  ASSERT_EQ(Snap(In("a.bmp"), 1), 0u);
  // A label and four numbers make an annotation: Polyp spans 10, 20 to 110, 40. The third has just
  // two numbers and is left out.
  ASSERT_EQ(Import(In("a.bmp"), "IMG1.DCM", Patient + "METADATA=Polyp.10.20.110.40.Größe.1.2.3.4.cut.1.2"), 0u);
  const char *json = nullptr, *annotations = nullptr;
  uint32_t length = 0, annotationsLength = 0;
  ASSERT_EQ(ORVA_GET_DICOM_FILE_INFO_100(In("IMG1.DCM").c_str(), &json, &length, &annotations, &annotationsLength), 0u);
  std::thread([&] { // another thread's call leaves our results alone
    const char* other;
    uint32_t otherLength;
    ORVA_GET_DICOM_FILE_INFO_100((Samples + "test_files/CT_small.dcm").c_str(), &other, &otherLength, nullptr, nullptr);
  })
      .join();
  EXPECT_THAT(std::string(json, length), HasSubstr(R"("Alphabetic":"M\u00fcller^J\u00fcrgen")"));
  EXPECT_THAT(std::string(annotations, annotationsLength),
              testing::AllOf(HasSubstr("Polyp"), HasSubstr("Gr\\u00f6"), Not(HasSubstr("cut"))));
  fs::copy(In("IMG1_GSPS.DCM"), In("state.dcm")); // in small letters, it is asked for its own
  ASSERT_EQ(ORVA_GET_DICOM_FILE_INFO_100(In("state.dcm").c_str(), &json, &length, &annotations, &annotationsLength),
            0u);
  EXPECT_THAT(std::string(annotations, annotationsLength), HasSubstr("Polyp"));
  fs::remove(In("state.dcm"));
  const std::string image = AttributesOf(In("IMG1.DCM"));
  // Returns the whole line, keyword and value, by finding it behind a line break. Put after
  // Referenced, the image's SOPInstanceUID line becomes the one that the state must contain.
  const auto line = [&](const std::string& key) {
    const size_t start = image.find("\n" + key) + 1;
    return image.substr(start, image.find('\n', start) - start);
  };
  ExpectLines(
      AttributesOf(In("IMG1_GSPS.DCM")),
      {"Referenced" + line("SOPInstanceUID"), line("StudyInstanceUID"), "PatientID=4711", "UnformattedTextValue=Größe",
       "BoundingBoxTopLeftHandCorner=[10.0, 20.0]", "BoundingBoxBottomRightHandCorner=[110.0, 40.0]"});

  EXPECT_EQ(Import(In("a.bmp"), "bare", "METADATA=a.1.2.3.4."), 0u);
  EXPECT_EQ(Import(In("a.bmp"), "plain.DCM"), 0u);
  EXPECT_EQ(Import(In("a.bmp"), "wrong.DCM", "METADATA=a.b.c.d.e"), ORVA_STATUS_INVALID_ARGUMENT);
  // Annotations that can't be parsed fail the call, yet the image wrong.DCM is there, without a
  // state.
  EXPECT_THAT(directory.Names(),
              ElementsAre("IMG1.DCM", "IMG1_GSPS.DCM", "a.bmp", "bare", "bare_GSPS.DCM", "plain.DCM", "wrong.DCM"));
  ASSERT_EQ(Import(In("a.bmp"), "IMG1.DCM"), 0u); // the annotations beside it belong to another image
  for (const char* name : {"plain.DCM", "IMG1.DCM"}) {
    // The pointer must be left as it was if an image has no annotations. IMG1.DCM now has another
    // SOPInstanceUID, to which the state still beside it does not refer.
    annotations = "untouched";
    ASSERT_EQ(ORVA_GET_DICOM_FILE_INFO_100(In(name).c_str(), &json, &length, &annotations, nullptr), 0u);
    EXPECT_STREQ(annotations, "untouched") << name;
  }
}

// They come from worklists and insurance cards, and archives take them.
TEST_F(DicomFile, IrregularValuesAreWrittenAsTheyAre) {
  const LibraryLog log;
  ASSERT_EQ(Snap(In("a.bmp"), 1), 0u);
  const std::string values[] = {"PatientBirthDate=19500000",
                                "PatientBirthDate=1.1.1970",
                                "PatientBirthTime=noon",
                                "PatientSex=U",
                                "PatientSex=male",
                                "PatientAge=45",
                                "PatientSize=1,80",
                                "PatientWeight=80 kg",
                                "PatientID=ü" + std::string(64, 'x'),
                                "PatientName=" + std::string(70, 'n') + "^Jane^^^^^",
                                "AccessionNumber=2024-0110-ENDO-000042",
                                "StudyInstanceUID=1.2.03.4",
                                "StudyDate=2024-01-10",
                                "StudyID=" + std::string(17, '7'),
                                "SeriesNumber=first",
                                "Modality=endoscopy",
                                "Laterality=both"};
  for (size_t i = 0; i < std::size(values); ++i) {
    const std::string name = std::to_string(i) + ".dcm";
    ASSERT_EQ(Import(In("a.bmp"), name, values[i]), 0u) << values[i];
    EXPECT_EQ(ReadNumber(FrameOf(In(name))), 1) << values[i];
  }
  const std::string attributes = AttributesOf(In("*.dcm"));
  for (const std::string& value : values) ExpectLines(attributes, {value});
  EXPECT_TRUE(log.Has("PatientBirthDate is written as it is"));
  EXPECT_TRUE(log.Has("/DICOM.INI names no patient"));
  // The backslash separates two operators. In the name the escape sequence is dropped, because the
  // text is Unicode already, and the tab in the description becomes a space.
  ASSERT_EQ(Import(In("a.bmp"), "a.dcm",
                   "OperatorsName=Doe^Jane\\Roe^Rick\nPatientName=Hong=\x1B$)C洪\nStudyDescription=Colon,\tpolyps"),
            0u);
  ExpectLines(AttributesOf(In("a.dcm")),
              {"OperatorsName=[Doe^Jane, Roe^Rick]", "PatientName=Hong=洪", "StudyDescription=Colon, polyps"});
}

TEST_F(DicomFile, AFailedConversionSaysSoAndLeavesNothing) {
  ASSERT_EQ(Snap(In("a.bmp"), 1), 0u);
  directory.Write("old.dcm", "kept");
  // Unlike merely irregular values, these are refused: letters in a UID, one of 2 + 63 = 65
  // characters where 64 are allowed, a second value where there is one patient ID, and 65536
  // bytes, one more than a 16-bit length can state.
  for (const std::string& setting :
       std::vector<std::string>{"StudyInstanceUID=abc", "SeriesInstanceUID=1." + std::string(63, '2'), "PatientID=a\\b",
                                "StudyDescription=" + std::string(1 << 16, 'x')})
    EXPECT_EQ(Import(In("a.bmp"), "old.dcm", setting), ORVA_STATUS_INVALID_ARGUMENT) << setting;
  EXPECT_EQ(Import(In("a.bmp"), "a.bmp"), ORVA_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(Import(In("a.bmp"), "missing/a.dcm"), ORVA_STATUS_FAILED);
  EXPECT_EQ(Import(In("old.dcm"), "new.dcm"), ORVA_STATUS_FAILED);
  EXPECT_EQ(ImportVideo(In("a.bmp"), "old.dcm"), ORVA_STATUS_FAILED);
  EXPECT_EQ(ORVA_DICOM_DCM_TO_BMP(In("a.bmp").c_str(), In("old.dcm").c_str(), 0), ORVA_STATUS_FAILED);
  const std::string sample = Samples + "test_files/SC_rgb_rle_2frame.dcm";
  EXPECT_EQ(ORVA_DICOM_DCM_TO_BMP(sample.c_str(), In("old.dcm").c_str(), 2), ORVA_STATUS_INVALID_ARGUMENT);
  EXPECT_THAT(directory.Names(), ElementsAre("a.bmp", "old.dcm"));
  EXPECT_EQ(fs::file_size(In("old.dcm")), 4u);

  // One byte less than the frame needs. The call must say so and put the needed 30000 into size.
  uint32_t size = 100 * 100 * 3 - 1;
  std::vector<uint8_t> small(size);
  EXPECT_EQ(ORVA_DICOM_DCM_TO_BUF(sample.c_str(), small.data(), &size, nullptr, nullptr, 0),
            ORVA_STATUS_BUFFER_TOO_SMALL);
  EXPECT_EQ(size, small.size() + 1);
  EXPECT_EQ(ORVA_DICOM_DCM_TO_BUF(sample.c_str(), nullptr, &size, nullptr, nullptr, 0), ORVA_STATUS_INVALID_ARGUMENT);

  // Mutation has found these: an RLE segment far outside its frame crashed the decoder, and a TEM marker hung it.
  for (const auto& [name, position, value] :
       {std::tuple("rtdose_rle.dcm", 1810, '\xFF'), {"SC_jpeg_no_color_transform.dcm", 827, '\x01'}}) {
    const std::vector<uint8_t> intact = ReadFile(Samples + "test_files/" + name);
    std::string damaged(intact.begin(), intact.end());
    damaged.at(position) = value;
    EXPECT_EQ(ORVA_DICOM_DCM_TO_BMP(directory.Write(name, damaged).c_str(), In("b.bmp").c_str(), 0),
              ORVA_STATUS_FAILED);
  }

  std::string nested;
  // Each round opens a level within the last and none is closed, so 3.2 MB hold 200000 levels, too
  // deep for a parser that calls itself for each. The count of 16 is needed because the bytes
  // contain zeros.
  for (int i = 0; i < 200000; ++i)
    nested.append("\x08\x00\x10\x11\xFF\xFF\xFF\xFF\xFE\xFF\x00\xE0\xFF\xFF\xFF\xFF", 16);
  const char* json = "";
  OutputOf(Python + "read_dicom.py bomb " + Samples + "test_files/image_dfl.dcm " + In("bomb"));
  EXPECT_EQ(ORVA_GET_DICOM_FILE_INFO_100(In("bomb").c_str(), &json, &size, nullptr, nullptr), ORVA_STATUS_FAILED);
  EXPECT_EQ(ORVA_GET_DICOM_FILE_INFO_100(directory.Write("deep", nested).c_str(), &json, &size, nullptr, nullptr),
            ORVA_STATUS_FAILED);
  EXPECT_EQ(json, nullptr);
}

TEST_F(DicomFile, ASuccessIsOnTheDiskAndReplacesNoRecording) {
  ASSERT_EQ(Snap(In("a.bmp"), 1), 0u);
  FaultyDisk disk;
  if (!disk.IsMounted()) GTEST_SKIP() << "a file system can't be mounted here";
  const Settings held(Patient);
  const std::string path = disk.File("a.dcm");
  ASSERT_EQ(ORVA_DICOM_BMP_TO_DCM(In("a.bmp").c_str(), In("a.dcm").c_str()), 0u);
  const auto pack = [&] {
    return ORVA_DICOM_DCM_TO_DICOMDIR(directory.Path().c_str(), disk.File("set").c_str(), "SET");
  };
  // The first round has syncing fail: the calls must report it, and no a.dcm may be left. The
  // second, with the disk healed, must succeed at the same paths.
  for (const uint32_t status : {uint32_t(ORVA_STATUS_FAILED), 0u}) {
    if (status) disk.Fail(disk::Sync, EIO);
    EXPECT_EQ(ORVA_DICOM_BMP_TO_DCM(In("a.bmp").c_str(), path.c_str()), status);
    EXPECT_EQ(fs::exists(path), !status);
    EXPECT_EQ(pack(), status);
    disk.Heal();
  }

  Recorder recorder;
  // While the recording is under way, its name is taken, and the refused conversion must not have
  // harmed it.
  ASSERT_EQ(recorder.Start(In("b.dcm")), 0u);
  recorder.Feed(0, 25);
  EXPECT_EQ(ORVA_DICOM_BMP_TO_DCM(In("a.bmp").c_str(), In("b.dcm").c_str()), ORVA_STATUS_FAILED);
  recorder.Stop();
  EXPECT_TRUE(IsValidVideo(In("b.dcm")));
}

TEST_F(DicomFile, ADirectoryBecomesASeriesOrFrames) {
  const TemporaryDirectory images;
  // An empty folder makes an empty series, which is a success, but a file of frames needs at least
  // one.
  EXPECT_EQ(ImportAll(images.Path(), "series", false), 0u);
  EXPECT_EQ(percent, 100);
  EXPECT_EQ(ImportAll(images.Path(), "frames.dcm", true), ORVA_STATUS_FAILED);
  // Names and numbers rise together, so the numbers in the frames show that the files are taken in
  // the order of their names.
  for (const auto& [name, number] : {std::pair("a.bmp", 1), {"a.jpg", 2}, {"b.bmp", 3}})
    ASSERT_EQ(Snap(images.File(name), number, 129, 65), 0u);
  images.Write("notes.txt", "no image");
  EXPECT_EQ(ORVA_DICOM_FOLDER_TO_DCM(images.Path().c_str(), images.File("b.bmp").c_str(), &percent, 1),
            ORVA_STATUS_INVALID_ARGUMENT);

  ASSERT_EQ(ImportAll(images.Path(), "frames.dcm", true), 0u);
  ASSERT_EQ(ImportAll(images.Path(), "series", false), 0u);
  EXPECT_EQ(percent, 100);
  EXPECT_TRUE(IsValidDicom(In("frames.dcm")));
  int number = 0;
  // a.bmp has taken a.DCM, so a.jpg keeps its extension within the new name.
  for (const std::string name : {"a.DCM", "a.jpg.DCM", "b.DCM"}) {
    EXPECT_EQ(ReadNumber(FrameOf(In("frames.dcm"), number)), number + 1);
    // Counts on only here, so the line before sees the frame's index, from 0, and this one the
    // picture's number, from 1.
    EXPECT_EQ(ReadNumber(FrameOf(In("series/" + name))), ++number);
    EXPECT_TRUE(IsValidDicom(In("series/" + name)));
  }
  const auto distinct = [&](const std::string& key) {
    return OutputOf("sh -c 'dcmdump +P " + key + " " + In("series") + "/* | sort -u | grep -c UID'");
  };
  EXPECT_EQ(distinct("SeriesInstanceUID") + distinct("SOPInstanceUID"), "1\n3\n");

  ASSERT_EQ(Snap(images.File("c.bmp"), 4), 0u); // has another size
  // Comes first in the order of names. The whole must fail, and the images after it must be
  // converted all the same, which c.DCM shows.
  images.Write("0.jpg", "damaged");
  EXPECT_EQ(ImportAll(images.Path(), "series", false), ORVA_STATUS_FAILED);
  EXPECT_TRUE(fs::exists(In("series/c.DCM")));
  fs::remove(images.File("0.jpg"));
  EXPECT_EQ(ImportAll(images.Path(), "mixed.dcm", true), ORVA_STATUS_NOT_SUPPORTED);
  EXPECT_EQ(percent, 100); // or a thread that watches it would never end
  EXPECT_THAT(directory.Names(), ElementsAre("frames.dcm", "series"));
}

TEST_F(DicomFile, AVideoIsWrappedUnchanged) {
  const std::string h265 = "-c:v libx265 -preset ultrafast -x265-params log-level=none -pix_fmt ";
  // Frames 5 to 9 come 5 s later, as floor(N/5) is 1 for them. FrameTime must still be the 40 ms
  // of 25 frames a second.
  const std::string pause = " -fps_mode vfr -vf 'setpts=PTS+5*floor(N/5)/TB'"; // it slows none of the frames down
  // An empty syntax stands for a video that must be refused: H.264 of 3840x2160 or of 10 bits,
  // H.265 with full color resolution, and MPEG-4 Part 2.
  const struct {
    std::string options, syntax, size = "128x96", bits = "8";
  } cases[] = {{"-f lavfi -i sine=duration=0.4 -aspect 16:9 -pix_fmt yuv420p", "102"},
               {"-pix_fmt yuv420p -level 4.2 -movflags empty_moov" + pause, "104"},
               {h265 + "yuv420p", "107", "3840x2160"},
               {h265 + "yuv420p10le", "108", "128x96", "10"},
               {"-pix_fmt yuv420p -preset ultrafast", "", "3840x2160"},
               {"-pix_fmt yuv420p10le", ""},
               {h265 + "yuv444p", ""},
               {"-c:v mpeg4", ""}};
  for (const auto& [options, syntax, size, bits] : cases) {
    SCOPED_TRACE(options);
    const std::string mp4 = Ffmpeg("-f lavfi -i testsrc=size=" + size + ":rate=25:duration=0.4 " + options, "a.mp4");
    ASSERT_EQ(ImportVideo(mp4, "a.dcm"), syntax.empty() ? ORVA_STATUS_NOT_SUPPORTED : 0);
    EXPECT_EQ(percent, syntax.empty() ? 0 : 100);
    if (syntax.empty()) continue;
    EXPECT_TRUE(bits != "8" || IsValidVideo(In("a.dcm")));
    ExpectLines(AttributesOf(In("a.dcm")),
                {"TransferSyntaxUID=1.2.840.10008.1.2.4." + syntax, "NumberOfFrames=10", "FrameTime=40",
                 "Rows=" + size.substr(size.find('x') + 1), "BitsStored=" + bits});
    // Just the first case has pixels that aren't square: 128x96 shown as 16:9 makes them (16/9) /
    // (128/96) = 4/3 as wide as high. DICOM puts the height first, hence 3, 4.
    EXPECT_EQ(AttributesOf(In("a.dcm")).find("PixelAspectRatio=[3, 4]") != std::string::npos, syntax == "102");
    EXPECT_EQ(ReadFile(StreamOf(In("a.dcm"))), Padded(ReadFile(mp4)));
    if (syntax != "102") continue;
    const RgbFrame last = FrameOf(In("a.dcm"), 9);
    ASSERT_FALSE(last.pixels.empty());
    EXPECT_EQ(FrameOf(InNewerSyntax(In("a.dcm")), 9).pixels, last.pixels);
  }
}

TEST_F(DicomFile, TheVideoOfAPhoneIsUprightAndAsBrightAsOthers) {
  ASSERT_EQ(Snap(In("upright.bmp"), 5), 0u);
  const std::string lying =
      Ffmpeg("-loop 1 -i " + In("upright.bmp") + " -frames:v 5 -vf transpose=2 -pix_fmt yuv420p", "lying.mp4");
  // Tells players to undo what transpose did to the pixels. The frames in the DICOM file must be
  // upright themselves, 128x64 again rather than 64x128.
  SetRotation(lying, 90);
  ASSERT_EQ(ImportVideo(lying, "phone.dcm"), 0u);
  const RgbFrame frame = FrameOf(In("phone.dcm"), 4);
  EXPECT_EQ(std::pair(frame.width, frame.height), std::pair(128, 64));
  EXPECT_EQ(ReadNumber(frame), 5);
  EXPECT_TRUE(HasBars(frame));

  // A luma of 721 in 10 bits is (721 - 64) / 876 = 75% of the signal, where HLG has its reference
  // white.
  const std::string hdr = "setparams=colorspace=bt2020nc:color_primaries=bt2020:color_trc=arib-std-b67,lutyuv=y=721";
  ASSERT_EQ(ImportVideo(Ffmpeg("-f lavfi -i color=gray:s=128x96:d=0.2 -c:v libx265 -x265-params log-level=none -vf "
                               "format=yuv420p10," +
                                   hdr,
                               "hdr.mp4"),
                        "hdr.dcm"),
            0u);
  EXPECT_TRUE(IsNear(FrameOf(In("hdr.dcm")).AtShare(0.5, 0.5), {194, 194, 194}, 4)); // white paper
}

TEST_F(DicomFile, RecordingsAndSnapshots) {
  // Each round replaces video.DCM and still.dcm. The formats cover frames stored out of order,
  // mono sound, H.265, and H.265 with 10 bits.
  for (const Formats& formats : {Formats{.bFrames = 2}, Formats{.channels = 1}, Formats{.video = ORVA_VIDEO_H265},
                                 Formats{.colorSpace = ORVA_COLOR_P010, .video = ORVA_VIDEO_H265}}) {
    Recorder recorder(7, formats);
    {
      const Settings held(Patient);
      ASSERT_EQ(recorder.Start(In("video.DCM"), Direct | ORVA_RECORD_DISPLAY), 0u);
      ASSERT_EQ(ORVA_SNAPSHOT_SHARE_RECORD_BMP(7, In("still.dcm").c_str(), 1, 0), 0u);
      recorder.Feed(0, 45);
      recorder.Stop();
    }
    EXPECT_TRUE(IsValidDicom(In("still.dcm")));
    EXPECT_EQ(ReadNumber(FrameOf(In("still.dcm"))), 0);
    EXPECT_TRUE(HasBars(FrameOf(In("still.dcm"))));
    const bool isDeep = formats.colorSpace == ORVA_COLOR_P010;
    EXPECT_TRUE(isDeep || IsValidVideo(In("video.DCM")));
    ExpectLines(AttributesOf(In("video.DCM")),
                {"PatientID=4711", "NumberOfFrames=45", "Columns=128", isDeep ? "BitsStored=10" : "BitsStored=8"});
    // The stream within is a whole MP4, so it is read like one: frames 0 to 44 without a gap, and
    // sound that keeps to the picture.
    const MediaFile file = ReadMediaFile(StreamOf(In("video.DCM")));
    ASSERT_TRUE(Plays(file, 1, 1));
    EXPECT_EQ(file.video[0].Numbers(), Counting(0, 45));
    EXPECT_EQ(file.audio[0].codec, "aac");
    EXPECT_NEAR(file.audio[0].Seconds(), 1.5, 0.06);
    EXPECT_NEAR(ToneLag(file.video[0], file.audio[0], recorder.toneFrame), 0, 0.01);
    ExpectReadable(In("video.DCM"));
  }

  const Settings held;
  for (const Formats& formats : {Formats{.video = ORVA_VIDEO_MPEG2}, Formats{.width = 2560, .height = 1440}})
    EXPECT_NE(Recorder(7, formats).Start(In("refused.dcm")), 0u);
  EXPECT_FALSE(fs::exists(In("refused.dcm")));
}

TEST_F(DicomFile, AFileSetListsAllThatWasPackedIntoIt) {
  fs::create_directories(In("first/below"));
  ASSERT_EQ(Snap(In("a.jpg"), 1), 0u);
  // Writes two files, as the annotations get a state of their own. With the anonymous image, one
  // folder deeper, and the video, that makes the 4 members; the MP4 isn't counted.
  ASSERT_EQ(Import(In("a.jpg"), "first/a.b.dcm", Patient + "METADATA=a.1.2.3.4"), 0u);
  ASSERT_EQ(Import(In("a.jpg"), "first/below/anonymous.dcm", ""), 0u);
  ASSERT_EQ(ImportVideo(Ffmpeg("-f lavfi -i testsrc=duration=0.1 -pix_fmt yuv420p", "first/a.mp4"), "first/video.dcm"),
            0u);
  fs::create_directory(In("second"));
  fs::copy(Samples + "test_files/CT_small.dcm", In("second"));
  const auto pack = [&](const char* source, const char* id = "Exam_1") {
    return ORVA_DICOM_DCM_TO_DICOMDIR(In(source).c_str(), In("disc").c_str(), id);
  };
  const auto members = [&] {
    return std::ranges::count(OutputOf(Python + "read_dicom.py members " + In("disc/DICOMDIR")), '\n');
  };

  // A file-set ID takes capitals, digits and underscores, at most 16 of them, and the last of
  // these has 17 characters. Small letters are not refused but written as capitals, so Exam_1
  // becomes EXAM_1.
  for (const char* noId : {"no-dashes", "WARD 3", "SEVENTEEN_LETTERS"})
    EXPECT_EQ(pack("first", noId), ORVA_STATUS_INVALID_ARGUMENT);
  EXPECT_FALSE(fs::exists(In("disc")));
  ASSERT_EQ(pack("first"), 0u);
  EXPECT_EQ(members(), 4);
  EXPECT_TRUE(IsValidDicom(In("disc/DICOMDIR")));
  ExpectLines(AttributesOf(In("disc/DICOMDIR")), {"FileSetID=EXAM_1", "PatientName=Müller^Jürgen"});
  fs::copy(In("second/CT_small.dcm"), In("second/private.dcm")); // of the device's maker
  // The option -nb leaves no backup, which would lie in the folder to be packed, and -gin gives a
  // new instance UID, so the file is left out for its class and not as a copy of the other.
  OutputOf("dcmodify -nb -gin -m SOPClassUID=1.3.12.2.1107.5.9.1 " + In("second/private.dcm"));
  ASSERT_EQ(pack("second"), 0u);
  EXPECT_EQ(members(), 5);
  fs::copy(In("second/private.dcm"), In("disc/DICOM/PRIVATE")); // in a set from elsewhere
  // This folder is packed for the second time, and the set now also holds a file that isn't in its
  // index. Neither may change the count of 5 that is checked below.
  ASSERT_EQ(pack("first"), 0u);
  fs::copy(Samples + "test_files/MR_truncated.dcm", In("second"));
  EXPECT_EQ(pack("second"), ORVA_STATUS_FAILED);
  EXPECT_EQ(members(), 5);

  fs::create_directory(In("third")); // the patient's name was misspelt before
  // The same PatientID with another name. The index must then have the new name and no longer the
  // old one.
  ASSERT_EQ(Import(In("a.jpg"), "third/corrected.dcm", "PatientName=Mueller^Juergen\nPatientID=4711"), 0u);
  ASSERT_EQ(pack("third"), 0u);
  EXPECT_EQ(members(), 6);
  const std::string index = AttributesOf(In("disc/DICOMDIR"));
  ExpectLines(index, {"PatientName=Mueller^Juergen", "PatientID=4711"});
  EXPECT_THAT(index, Not(HasSubstr("PatientName=Müller^Jürgen")));
}

TEST_F(DicomFile, PicturesWithoutAPatientHaveOneForEachStudy) {
  for (const char* study : {"1.2.3", "1.2.4"}) {
    fs::create_directories(In("set"));
    for (const int number : {1, 2}) {
      const std::string name = study + std::to_string(number);
      ASSERT_EQ(Snap(In(name + ".jpg"), uint32_t(number)), 0u);
      ASSERT_EQ(Import(In(name + ".jpg"), "set/" + name + ".dcm", std::string("StudyInstanceUID=") + study), 0u);
    }
  }
  // One picture of the first study loses its patient attributes and its modality. It must still be
  // listed, without adding a third patient.
  OutputOf("dcmodify -nb -ea PatientName -ea PatientID -ea Modality " + In("set/1.2.31.dcm")); // by an anonymizer
  ASSERT_EQ(ORVA_DICOM_DCM_TO_DICOMDIR(In("set").c_str(), In("disc").c_str(), "EXAM"), 0u);
  const std::string index = AttributesOf(In("disc/DICOMDIR"));
  const auto count = [&](const std::string& line) {
    size_t lines = 0;
    // The line break after the text keeps a longer value from matching, and the step of 1 moves on
    // past each hit.
    for (size_t at = 0; (at = index.find(line + '\n', at)) != index.npos; ++at) ++lines;
    return lines;
  };
  EXPECT_EQ(count("DirectoryRecordType=PATIENT"), 2u);
  EXPECT_EQ(count("DirectoryRecordType=IMAGE"), 4u);
  EXPECT_EQ(count("ReferencedTransferSyntaxUIDInFile=1.2.840.10008.1.2.4.50"), 4u);
  ExpectLines(index, {"PatientID=1.2.3", "PatientID=1.2.4"});
}

// What a file says of them is often wrong, but the JPEG has marks of its own. One of the samples has none.
TEST_F(DicomFile, AJpegHasItsOwnColors) {
  constexpr Color Red = {254, 0, 0}, Paper = {245, 245, 245};
  const struct {
    std::string sample;
    Color top;
    // The sample is relabelled with each of these in turn, and its color must not change with
    // them. Two samples are tried as RGB alone.
    std::vector<std::string> labels = {"RGB", "YBR_FULL_422"};
  } cases[] = {{"SC_rgb_jpeg_lossy_gdcm", Red},
               {"SC_rgb_dcmtk_+eb+cy+s4", Red},
               {"SC_rgb_dcmtk_+eb+cr", Red},
               {"SC_jpeg_no_color_transform_2", Paper},
               {"SC_jpeg_no_color_transform", Paper, {"RGB"}},
               {"SC_rgb_jpeg_gdcm", Red, {"RGB"}}};
  for (const auto& [sample, top, labels] : cases)
    for (const std::string& label : labels) {
      fs::copy(Samples + "test_files/" + sample + ".dcm", In("a.dcm"), fs::copy_options::overwrite_existing);
      OutputOf("dcmodify -nb -m PhotometricInterpretation=" + label + " " + In("a.dcm"));
      EXPECT_TRUE(IsNear(FrameOf(In("a.dcm")).AtShare(0.5, 0), top)) << sample << ", " << label;
    }
}

TEST_F(DicomFile, FramesInPiecesAreFoundWithoutTheirOffsets) {
  const TemporaryDirectory images;
  for (const uint32_t number : {1u, 2u, 3u}) ASSERT_EQ(Snap(images.File(std::to_string(number) + ".bmp"), number), 0u);
  ASSERT_EQ(ImportAll(images.Path(), "frames.dcm", /*isMultiFrame=*/true), 0u);
  // JPEG and JPEG-LS, each cut into pieces by the script. The frames are asked for out of order,
  // so finding one can't depend on having read those before it.
  for (const std::string encoder : {"dcmcjpeg +eb", "dcmcjpls"}) {
    OutputOf(encoder + " " + In("frames.dcm") + " " + In("whole.dcm"));
    OutputOf(Python + "read_dicom.py split " + In("whole.dcm") + " " + In("split.dcm"));
    for (const int frame : {2, 0, 1}) EXPECT_EQ(ReadNumber(FrameOf(In("split.dcm"), frame)), frame + 1) << encoder;
    uint32_t diagnosis = ORVA_DIAGNOSIS_INTACT;
    EXPECT_EQ(ORVA_DIAGNOSE_FILE(In("whole.dcm").c_str(), &diagnosis), 0u);
    EXPECT_EQ(diagnosis, ORVA_DIAGNOSIS_UNREADABLE) << "the frames are no film"; // an image has its own speed
  }
}

TEST_F(DicomFile, OtherPeoplesImagesConvertOrGiveAStatus) {
  int converted = 0;
  for (const fs::directory_entry& sample : fs::directory_iterator(Samples + "test_files")) {
    const uint32_t status = ORVA_DICOM_DCM_TO_BMP(sample.path().c_str(), In("a.bmp").c_str(), 0);
    // The function remove returns whether the file was there, so this checks that a bitmap exists
    // just when the call succeeded, and clears it for the next sample.
    EXPECT_EQ(status == 0, fs::remove(In("a.bmp"))) << sample;
    converted += status == 0;
    const char* json = nullptr;
    uint32_t length = 0;
    const uint32_t infoStatus = ORVA_GET_DICOM_FILE_INFO_100(sample.path().c_str(), &json, &length, nullptr, nullptr);
    // Where the attributes can't be read, the image must have failed, too, and json must be null.
    // Otherwise there is more than the two characters of an empty object.
    EXPECT_TRUE(infoStatus ? status && !json : length > 2) << sample;
  }
  EXPECT_GE(converted, 48);

  OutputOf("dcm2pnm +ob +Wi 1 " + Samples + "test_files/MR_small.dcm " + In("theirs.bmp"));
  // The same picture in five encodings, which must match DCMTK's rendering with the file's first
  // window to the last pixel.
  for (const std::string name :
       {"MR_small", "MR_small_RLE", "MR_small_bigendian", "MR_small_implicit", "MR_small_jp2klossless"})
    EXPECT_EQ(FrameOf(Samples + "test_files/" + name + ".dcm").pixels,
              ReadMediaFile(In("theirs.bmp")).video.at(0).first.pixels)
        << name;
  const std::vector<uint8_t> ct = FrameOf(Samples + "test_files/CT_small.dcm").pixels; // it has no window
  ASSERT_FALSE(ct.empty());
  // Without a window, the values that occur are spread over the whole range, so 0 and 255 are both
  // reached.
  EXPECT_EQ(std::ranges::max(ct) - std::ranges::min(ct), 255);
  const std::vector<uint8_t> mask = FrameOf(Samples + "test_files/liver_1frame.dcm").pixels; // of one bit
  EXPECT_EQ(std::set(mask.begin(), mask.end()), (std::set<uint8_t>{0, 255}));
}

TEST_F(DicomFile, InformationReadsAsPydicomReadsIt) {
  std::vector<fs::path> samples;
  for (const char* name : {"CT_small", "rtplan", "rtdose_1frame", "test-SR"})
    samples.push_back(Samples + "test_files/" + name + ".dcm");
  for (const fs::directory_entry& sample : fs::directory_iterator(Samples + "charset_files"))
    if (sample.path().extension() == ".dcm") samples.push_back(sample);
  for (const fs::path& sample : samples) {
    const fs::path copy = In("ü" + sample.filename().string());
    fs::copy(sample, copy);
    const char16_t* json = nullptr;
    uint32_t length = 0;
    ASSERT_EQ(ORVA_GET_DICOM_FILE_INFO_192(copy.u16string().c_str(), &json, &length), 0u) << sample;
    // The path converts UTF-16 to UTF-8. The ending .json keeps these files out of the pattern
    // *.dcm that the script is given, which prints nothing if all agree.
    std::ofstream(copy.string() + ".json") << fs::path(std::u16string(json, length)).string();
  }
  EXPECT_EQ(OutputOf(Python + "read_dicom.py compare " + In("*.dcm")), "");
}

// pydicom's samples have Japanese only beside ASCII.
TEST_F(DicomFile, NamesMixCharacterSets) {
  // Explicit VR, little endian: tag, type, 16-bit length, value. The length goes into its low
  // byte, so a value must be short. It must also be of even length, which is why some end in a
  // space. The 6 is needed because the tags contain zeros.
  const auto element = [](const char* tagAndVr, const std::string& value) {
    return std::string(tagAndVr, 6) + char(value.size()) + '\0' + value;
  };
  // Some names don't keep to the set that is declared: 0x92 under IR 100 is read as the apostrophe
  // of Windows-1252, and bytes that are valid UTF-8 as UTF-8. The last two cases declare Unicode
  // but keep Korean escape sequences, followed by UTF-8 in one and by Korean bytes in the other,
  // and both have to give the same name.
  const struct {
    std::string sets, name, json;
  } cases[] = {
      {"ISO 2022 IR 100\\ISO 2022 IR 87", "M\xFCller=\x1B$B;3\x1B(B^\xFC ", R"("Müller","Ideographic":"山^ü")"},
      {"\\ISO 2022 IR 87\\ISO 2022 IR 149 ", "A=\x1B$B;3\x1B(B=\x1B$)C\xC8\xAB",
       R"("Ideographic":"山","Phonetic":"홍")"},
      {"ISO_IR 203", "\xA6\xBD\xA4 ", R"("Šœ€")"},
      {"ISO_IR 100", "O\x92Neill^Zo\xEB", R"("O’Neill^Zoë")"},
      {"ISO_IR 100", "Zo\xC3\xAB", R"("Zoë")"},
      {"ISO_IR 192", "Hong=\x1B$)C洪^\x1B$)C吉", R"("Ideographic":"洪^吉")"},
      {"ISO_IR 192", "Hong=\x1B$)C\xFB\xF3^\x1B$)C\xD1\xCE", R"("Ideographic":"洪^吉")"}};
  for (const auto& [sets, name, expected] : cases) {
    const std::string path =
        directory.Write("mixed", element("\x08\0\x05\0CS", sets) + element("\x10\0\x10\0PN", name));
    const char16_t* json = nullptr;
    uint32_t length = 0;
    ASSERT_EQ(ORVA_GET_DICOM_FILE_INFO_192(fs::path(path).u16string().c_str(), &json, &length), 0u) << sets;
    EXPECT_THAT(fs::path(std::u16string(json, length)).string(), HasSubstr(expected)) << sets;
  }
}

} // namespace
} // namespace orva::test
