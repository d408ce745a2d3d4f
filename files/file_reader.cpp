/*
 * Describes the files of a set once, when it is created, and answers later questions from the
 * stored descriptions. The set's format and length can be asked for only when at least one file is
 * stored.
 */
#include "files/file_reader.h"

#include "core/api/status.h"
#include "core/encoder.h"
#include "core/runtime/log.h"

#include <algorithm>

namespace orva {

Status CAVFileReader::CreateSynchronized(const std::vector<std::string>& fileNames, uint32_t decoderType) {
  if (decoderType > uint32_t(EncoderType::NvidiaNvEnc)) return status::InvalidArgument;
  for (const std::string& name : fileNames) {
    const std::optional<FileDescription> file = DescribeFile(name);
    if (!file) {
      WriteLog("CAVFileReader::Create( %08X ) FAIL!!", NoComponent);
      // The files before this one stay in the list, so a reader that failed must be dropped, not
      // used again.
      return status::End;
    }
    files.push_back(*file);
  }
  WriteLog("CAVFileReader::Create() SUCCESS!!");
  return status::Success;
}

const FileDescription* CAVFileReader::GetSynchronizedFileInfo(uint32_t index) const {
  return index < files.size() ? &files[index] : nullptr;
}

uint32_t CAVFileReader::VideoFormat() const {
  constexpr std::pair<uint32_t, uint32_t> formats[] = {
      {color::Av01, video::Av1}, {color::H265, video::H265}, {color::Mpg2, video::Mpeg2}};
  for (const auto& [fourCc, format] : formats)
    if (fourCc == files[0].videoFourCc) return format;
  // A FourCC that isn't in the table counts as H.264.
  return video::H264;
}

double CAVFileReader::Seconds() const { return std::ranges::max(files, {}, &FileDescription::seconds).seconds; }

} // namespace orva
