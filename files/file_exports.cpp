// Opening the files of a synchronized recording.
#include "core/api/export.h"
#include "files/file_reader.h"

#include <cstdarg>
#include <memory>

using namespace orva;

namespace {

// False when a name is missing.
bool ReadFileNames(uint32_t count, va_list arguments, std::vector<std::string>* names) {
  // Each name comes with three more values that only go to the log. They must still be taken in
  // this order and with these types, or the next name would be read from the wrong place.
  for (uint32_t index = 0; index < count; ++index) {
    const char* const name = va_arg(arguments, const char*);
    if (!name) return false;
    const uintptr_t window = va_arg(arguments, uintptr_t);
    const uint32_t stretch = va_arg(arguments, uint32_t);
    const uint32_t displayMode = va_arg(arguments, uint32_t);
    WriteLog("ORVA_OPEN_SYNCHRONIZED_FILE.BEGIN( %d, %s, %08X, %d, %d )", index, name, window, stretch, displayMode);
    names->push_back(name);
  }
  return true;
}

} // namespace

// After `seconds` come `count` groups of four arguments, so a count of 3 means twelve more.
uint32_t ORVA_OPEN_SYNCHRONIZED_FILE(void** file, uint32_t count, uint32_t decoderType, uint32_t* videoFormat,
                                     uint32_t* width, uint32_t* height, double* frameRate, uint32_t* audioFormat,
                                     uint32_t* channels, uint32_t* bits, uint32_t* sampleRate, double* seconds, ...) {
  // This check comes before va_start, so returning here leaves no argument list open.
  if (!file || count < 2 || count > CAVFileReader::MostFiles) return status::InvalidArgument;
  va_list arguments;
  va_start(arguments, seconds);
  // A return inside the lambda leaves only the lambda, so va_end below is reached after these
  // failures too.
  const Status result = Export([&] {
    std::vector<std::string> names;
    if (!ReadFileNames(count, arguments, &names)) return status::InvalidArgument;
    const auto reader = std::make_shared<CAVFileReader>();
    // Until this succeeds the reader isn't in the handle table, so a failure frees it and leaves
    // `*file` as it was.
    if (const Status failure = reader->CreateSynchronized(names, decoderType)) return failure;
    Put(videoFormat, reader->VideoFormat());
    Put(seconds, reader->Seconds());
    *file = Handles<CAVFileReader>().Add(reader);
    WriteLog("ORVA_OPEN_SYNCHRONIZED_FILE.END( %08X, %08X )", *file, decoderType);
    // The remaining values are those of the set's first file, asked for through the new handle.
    // The null stands in the place of the FourCC, because `videoFormat` already has the encoder's
    // number instead.
    return Status(ORVA_GET_SYNCHRONIZED_FILE_INFO(*file, 0, nullptr, width, height, frameRate, audioFormat, channels,
                                                  bits, sampleRate));
  });
  va_end(arguments);
  return result;
}

uint32_t ORVA_GET_SYNCHRONIZED_FILE_INFO(void* file, uint32_t index, uint32_t* videoFourCc, uint32_t* width,
                                         uint32_t* height, double* frameRate, uint32_t* audioFormat, uint32_t* channels,
                                         uint32_t* bits, uint32_t* sampleRate) {
  // An index past the set finds null instead of a description: with 2 files, only 0 and 1 lead to
  // one.
  return Export(Locate<CAVFileReader>(file).Child(index, &CAVFileReader::GetSynchronizedFileInfo),
                [&](const FileDescription& found) {
                  Put(videoFourCc, found.videoFourCc);
                  Put(width, found.width);
                  Put(height, found.height);
                  Put(frameRate, found.frameRate);
                  Put(audioFormat, found.audioFormat);
                  Put(channels, found.channels);
                  Put(bits, found.bitsPerSample);
                  Put(sampleRate, found.sampleRate);
                });
}

uint32_t ORVA_DESTROY_FILE(void* file) {
  return LoggedExport(__func__, Withdraw<CAVFileReader>(file), [](CAVFileReader&) {});
}
