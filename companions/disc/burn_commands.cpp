/*
 * Runs xorriso commands inside the process, through a library opened at run time, and returns what
 * they print. RunBurnCommands puts fixed options before the caller's commands and hands them to a
 * Session that lives for that one call. The results go back to the caller, the messages to the log
 * and only after a failure. A Session calls the entry points without testing them, so the library
 * has to be there first, which HasBurnLibrary tells.
 */
#include "companions/disc/burn_commands.h"

#include "companions/log.h"
#include "platform/loaded_library.h"

#include <memory>
#include <mutex>

#include <libisoburn/xorriso.h>

namespace orva::optical {
namespace {

struct BurnLibrary {
  // Stays the first member: the entry points below are initialised from it, in the order of
  // declaration.
  const platform::LoadedLibrary module{"libisoburn.so.1"};

  // The functions are called by their names in the header.
  template <class Function>
  Function* Find(const char* name) const {
    return reinterpret_cast<Function*>(module.Find(name));
  }
#define ENTRY_POINT(name) decltype(::name)* const name = module ? Find<decltype(::name)>(#name) : nullptr
  ENTRY_POINT(Xorriso__preset_signal_behavior);
  ENTRY_POINT(Xorriso_new);
  ENTRY_POINT(Xorriso_startup_libraries);
  ENTRY_POINT(Xorriso_push_outlists);
  ENTRY_POINT(Xorriso_interpreter);
  ENTRY_POINT(Xorriso_pull_outlists);
  ENTRY_POINT(Xorriso_lst_get_text);
  ENTRY_POINT(Xorriso_lst_get_next);
  ENTRY_POINT(Xorriso_lst_destroy_all);
  ENTRY_POINT(Xorriso_destroy);
#undef ENTRY_POINT
};

const BurnLibrary& Library() {
  // Never deleted, so the pointers into the library stay valid while the host exits.
  static const auto& library = *new BurnLibrary;
  return library;
}

// Takes over the list and frees it. Nothing is put between the lines, and a null list gives an
// empty text.
std::string TakeText(Xorriso_lsT* list) {
  const BurnLibrary& library = Library();
  std::string text;
  for (Xorriso_lsT* line = list; line; line = library.Xorriso_lst_get_next(line, 0))
    text += library.Xorriso_lst_get_text(line, 0);
  library.Xorriso_lst_destroy_all(&list, 0);
  return text;
}

class Session {
 public:
  Session() {
    library.Xorriso__preset_signal_behavior(0, 0); // the handlers are the host's
    if (library.Xorriso_new(&session, const_cast<char*>("orva"), 0) <= 0) session = nullptr;
    if (session) library.Xorriso_push_outlists(session, &output, 0); // else it writes to the host's standard output
  }
  ~Session() {
    constexpr int ReleasesDrives = 1;
    if (session) library.Xorriso_destroy(&session, ReleasesDrives);
  }
  Session(const Session&) = delete;
  Session& operator=(const Session&) = delete;

  BurnResult Run(std::vector<std::string>& commands) {
    std::vector<char*> arguments;
    // These pointers lead into the strings, so the commands must stay unchanged until the
    // interpreter returns.
    for (std::string& command : commands) arguments.push_back(command.data());
    // Argument 0 is the program's name, so reading starts behind it.
    int next = 1;
    BurnResult result;
    result.isDone = session && library.Xorriso_startup_libraries(session, 0) > 0 &&
                    library.Xorriso_interpreter(session, int(arguments.size()), arguments.data(), &next, 0) > 0;
    Xorriso_lsT *results = nullptr, *messages = nullptr;
    // Fetched after a failure too, because the messages hold the reason.
    if (session) library.Xorriso_pull_outlists(session, output, &results, &messages, 0);
    result.output = TakeText(results);
    // The messages are taken even after success, since that is what frees them.
    if (const std::string reason = TakeText(messages); !result.isDone) CompanionLog("[Disc] %s", reason.c_str());
    return result;
  }

 private:
  const BurnLibrary& library = Library();
  XorrisO* session = nullptr;
  int output = 0;
};

} // namespace

bool HasBurnLibrary() { return Library().Xorriso_interpreter != nullptr; }

BurnResult RunBurnCommands(std::vector<std::string> commands) {
  static std::mutex oneAtATime;
  const std::lock_guard guard(oneAtATime);
  const std::string preparation[] = {"orva", "-report_about",  "SORRY", "-abort_on", "FAILURE", "-joliet",
                                     "on",   "-local_charset", "UTF-8"};
  commands.insert(commands.begin(), std::begin(preparation), std::end(preparation));
  return Session().Run(commands);
}

} // namespace orva::optical
