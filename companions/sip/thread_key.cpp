// At exit sofia-sip deletes the thread-specific key of its random numbers, even if it never made one. It then deletes
// key 0, which is the host's or GLib's, and GLib aborts the process if one of its threads still uses it. One random
// number gives sofia-sip a key of its own. Our destructors run before those of the libraries that we link.
#include <sofia-sip/su_uniqueid.h>

namespace {

[[gnu::destructor]] void GiveSofiaItsOwnKey() { su_random(); }

} // namespace
