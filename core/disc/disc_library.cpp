#include "core/disc/disc_library.h"

#include "companions/disc/burn_commands.h"
#include "companions/disc/disc_recorder.h"
#include "core/runtime/log.h"
#include "platform/program.h"

#include <mutex>

namespace orva::disc {
namespace {

// The names lack their prefix "Vup_". A library without one of them is not the one we know, even if we never call that
// entry point.
constexpr const char* entryPoints[] = {"SetDevice",
                                       "SetDriver",
                                       "EraseDisc",
                                       "GetDiscInfo",
                                       "GetDiscInfoEx",
                                       "SetCdSpeeds",
                                       "GetCdSpeeds",
                                       "Unload",
                                       "Load",
                                       "RealTimeWrite_Begin",
                                       "RealTimeWrite_CreateFile",
                                       "RealTimeWrite_WriteFile",
                                       "RealTimeWrite_CloseFile",
                                       "RealTimeWrite_End",
                                       "RealTimeWriteMulti_Begin",
                                       "RealTimeWriteMulti_CreateFile",
                                       "RealTimeWriteMulti_WriteFile",
                                       "RealTimeWriteMulti_CloseFile",
                                       "RealTimeWriteMulti_End",
                                       "RealTimeDVD_Begin",
                                       "RealTimeDVD_Write",
                                       "RealTimeDVD_End",
                                       "RealTimeDVD_GetDiscRemainCapacity"};

void* FindEntryPoint(const platform::LoadedLibrary& module, const char* name) {
  return module.Find((std::string("Vup_") + name).c_str());
}

// The result names what is missing, and is null when the library is complete.
const char* FindMissing(const platform::LoadedLibrary& module) {
  if (!module) return "LoadLibrary";
  for (const char* name : entryPoints)
    if (!FindEntryPoint(module, name)) return name;
  return nullptr;
}

std::shared_ptr<const DiscLibrary> OwnLibrary() {
  return std::make_shared<DiscLibrary>(DiscLibrary{.setDriver = optical::SelectDrive,
                                                   .unload = optical::Eject,
                                                   .load = optical::DrawIn,
                                                   .eraseDisc = optical::Erase,
                                                   .getDiscInfo = optical::Describe,
                                                   .begin = optical::Begin,
                                                   .createFile = optical::CreateFile,
                                                   .writeFile = optical::WriteFile,
                                                   .closeFile = optical::CloseFile,
                                                   .end = optical::End,
                                                   .module = {}});
}

std::shared_ptr<const DiscLibrary> Load() {
  auto library = std::make_shared<DiscLibrary>();
  platform::LoadedLibrary& module = library->module;
  module = platform::LoadedLibrary("VUPLIB.DLL");
  if (!module) module = platform::LoadedLibrary(platform::ProgramDirectory() + "/BURNDRIVE/VUPLIB.DLL");
  if (!module && optical::HasBurnLibrary()) return OwnLibrary();
  if (const char* missing = FindMissing(module)) {
    WriteLog("CAVBurningDriver::Create( %s ) FAIL!!", missing);
    return nullptr;
  }
  const auto bind = [&]<class Function>(Function& function, const char* name) {
    function = reinterpret_cast<Function>(FindEntryPoint(module, name));
  };
  bind(library->setDriver, "SetDriver");
  bind(library->unload, "Unload");
  bind(library->load, "Load");
  bind(library->eraseDisc, "EraseDisc");
  bind(library->getDiscInfo, "GetDiscInfoEx");
  bind(library->begin, "RealTimeWrite_Begin");
  bind(library->createFile, "RealTimeWrite_CreateFile");
  bind(library->writeFile, "RealTimeWrite_WriteFile");
  bind(library->closeFile, "RealTimeWrite_CloseFile");
  bind(library->end, "RealTimeWrite_End");
  return library;
}

} // namespace

std::shared_ptr<const DiscLibrary> LoadDiscLibrary() {
  static std::mutex lock;                            // It guards `library`.
  static std::shared_ptr<const DiscLibrary> library; // The library stays loaded until Orva is unloaded.
  const std::lock_guard guard(lock);
  if (!library) library = Load();
  return library;
}

} // namespace orva::disc
