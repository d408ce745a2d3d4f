// This file loads and unloads the library in the host's process.
#include "companions/log.h"
#include "core/runtime/configuration.h"
#include "core/runtime/host_access.h"
#include "core/runtime/log.h"
#include "core/runtime/services.h"
#include "platform/exit_order.h"
#include "platform/interpreter.h"
#include "platform/program.h"
#include "platform/staged_file.h"
#include "platform/thread.h"
#include "primitives/prim.h"

#include <cstdlib>
#include <exception>
#include <utility>

namespace orva {

void EndLibraryServices(); // defined in services.cpp

namespace {

constexpr char VersionLine[] = "ORVA.X86.DLL - DLL_PROCESS_%s, 1.1.0.203.3, 2024.07.22\n";
constexpr size_t SharedBlockBytes = 196;

LoadStep* firstStep = nullptr; // It is constant-initialized, because modules add their steps while the library loads.
bool isLoaded = false;

// The exit comes through here when a library that we use frees its data, and again when ours is unloaded.
void RunDetachSteps() {
  // The child of a fork shares the parent's files, and its locks may be held by threads that it doesn't have.
  static bool haveRun = false;
  if (platform::AreThreadsInOtherProcess() || std::exchange(haveRun, true)) return;
  HostAccess::End();
  WriteLog(VersionLine, "DETACH");
  for (LoadStep* step = firstStep; step; step = step->next) try {
      if (step->detach) step->detach();
    } catch (const std::exception& error) { // the others still have files to finish
      WriteLog("DLL_PROCESS_DETACH FAIL!! %s", error.what());
    }
}

void EndProgram() {
  if (platform::AreThreadsInOtherProcess()) return;
  RunDetachSteps();
  platform::StagedFile::RemoveAllAtExit();
}

// The one Library object exists as long as the library is loaded. Steps of modules that are initialized after it run as
// they are declared.
struct Library {
  Library() {
    companionLogReceiver = [](const char* message) { WriteLog("%s", message); };
    WriteLog(VersionLine, "ATTACH");
    InitCpuDispatch();
    OpenSharedBlock();
    isLoaded = true;
    platform::SetExitWork(RunDetachSteps);
    platform::RunAtEndOfProgram(EndProgram);
    (void)std::at_quick_exit(EndProgram); // a quick exit destroys nothing, but the files are still to be finished
    for (LoadStep* step = firstStep; step; step = step->next)
      if (step->attach) step->attach();
  }
  void Unload() {
    if (platform::AreThreadsInOtherProcess()) return;
    EndProgram();
    shared.Close();
    EndLibraryServices();
    configuration.SetTexts(nullptr, nullptr, nullptr);
  }
  // Another program shares this block with us, under either name. Nothing here reads it, and the library runs without
  // it.
  void OpenSharedBlock() {
    for (const bool mustExist : {true, false})
      for (const char* name : {"Global\\ORVA.KNOLL.SHARE.MEMORY", "ORVA.KNOLL.SHARE.MEMORY"})
        if (shared.Open(name, SharedBlockBytes, mustExist)) return;
  }

  // The block is never freed, because a child must not close it.
  platform::SharedBlock& shared = *new platform::SharedBlock;
};
Library library;
[[maybe_unused]] const int isRegistered = std::atexit([] { library.Unload(); });

} // namespace

LoadStep::LoadStep(int order, void (*attach)(), void (*detach)())
    : order(order), attach(attach), detach(detach), next(nullptr) {
  LoadStep** place = &firstStep;
  while (*place && (*place)->order <= order) place = &(*place)->next;
  next = *place;
  *place = this;
  if (isLoaded && attach) attach();
}

} // namespace orva
