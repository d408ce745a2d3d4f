#include "device/hardware/data_upload.h"

#include "device/hardware/properties.h"
#include "platform/whole_file.h"

namespace orva::device {
namespace {

constexpr std::string_view Header("\x00\x11\x22\x33\x44\x55\x66\x77\x88\x99\xAA\xBB\xCC\xDD\xEE\xFF", 16);
constexpr size_t LongestFile = 64 << 20;
constexpr Status BadFile = status::NoWriter; // Hosts get this code for all trouble with files.

} // namespace

bool IsUpload(const Hardware& parts, uint32_t id) {
  if (!parts.model.Is(UploadsFiles)) return false;
  return id == property::Upload ||
         (id == property::SecondUpload && ReadProperty(parts.video, property::SubIdentity) == NineInputsSubIdentity);
}

Status UploadDataFile(EngineHandle video, uint32_t id, const char* path) {
  std::string file;
  if (platform::ReadWholeFile(path, LongestFile, &file) != platform::FileRead::Done || !file.starts_with(Header))
    return Fail(BadFile, "%s can't be uploaded: %s", path, WhyUnreadable(path));
  const std::string_view payload = std::string_view(file).substr(Header.size());
  const size_t firstPartBytes = (payload.size() + 1) / 2;

  bool isTaken = LUMSDK_SET_CUSTOM_PROPERTY(video, id, uint32_t(payload.size()));
  for (uint32_t index = 0; isTaken && index < payload.size(); ++index) {
    const size_t place = (firstPartBytes + index) % payload.size();
    const uint8_t byte = uint8_t(payload[place]) ^ (place < firstPartBytes ? FirstPartMask : SecondPartMask);
    isTaken = LUMSDK_SET_CUSTOM_PROPERTY(video, property::UploadIndex, index) &&
              LUMSDK_SET_CUSTOM_PROPERTY(video, property::UploadByte, byte);
  }
  return SuccessIf(LUMSDK_SET_CUSTOM_PROPERTY(video, id, 0) && isTaken, "the device has refused the data of %s", path);
}

} // namespace orva::device
