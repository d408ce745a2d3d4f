// A component is the object behind a handle of the media engine. This class is only its life cycle. What else a
// component can do, it shows by the interfaces that it derives from; a call on a component without the interface fails.
//
// A new kind of component needs no change here. It brings a name in component_names.h and a header in api/ with its
// create record and its calls, which it defines with CreateComponent and With. engine.h lists all kinds.
#pragma once

#include "engine/api/handles.h"
#include "engine/libav_log.h"

#include <memory>
#include <string>
#include <string_view>

namespace orva {

struct FrameFormat;
struct PcmFormat;

struct ComponentRequest {
  std::string_view name;
  uint32_t index = 0;
};

class Component {
 public:
  virtual ~Component() = default;

  // Open is called once, and opens files and devices. False refuses the create call.
  virtual bool Open() { return true; }
  virtual bool Run() { return true; }
  virtual void Stop() {}
  // Close is called once by destroy, before the last reference goes. It ends threads and finishes files. No callback
  // follows it.
  virtual void Close() {}
  virtual bool HasFailed() const { return false; } // asked after Close: something that it accepted was not written
};

// These two stand behind the two forms of LUMSDK_SET_FORMAT.
class TakesVideoFormat {
 public:
  virtual ~TakesVideoFormat() = default;
  virtual bool SetVideoFormat(const FrameFormat& format) = 0;
};

class TakesAudioFormat {
 public:
  virtual ~TakesAudioFormat() = default;
  virtual bool SetAudioFormat(const PcmFormat& format) = 0;
};

// registry.cpp owns the components and their handles.
EngineHandle RegisterComponent(std::shared_ptr<Component> component);
std::shared_ptr<Component> FindComponent(EngineHandle handle);
bool DestroyComponent(EngineHandle handle); // false: there is none, or it has failed

// This is the body of a LUMSDK_CREATE. factory(request, record) reads the name and returns null, with one log line, for
// what it can't provide. It touches no file and no device: that is left to Open.
template <class Factory, class Record>
EngineHandle CreateComponent(const char* name, uint32_t index, const Record& record, Factory factory) {
  if (!name) return NoComponent;
  const OwnLibavWork work;
  RequireOwnLibav();
  try {
    return RegisterComponent(factory(ComponentRequest{name, index}, record));
  } catch (const std::bad_alloc&) {
    return NoComponent;
  }
}

// This is the body of every other call. It returns true when the component has the interface and call(interface)
// returns true. Calls come from the library's own threads too, where nobody would catch a lack of memory.
template <class Interface, class Call>
bool With(EngineHandle handle, Call call) {
  const OwnLibavWork work;
  const std::shared_ptr<Component> component = FindComponent(handle);
  Interface* const target = dynamic_cast<Interface*>(component.get());
  try {
    return target && call(*target);
  } catch (const std::bad_alloc&) {
    return false;
  }
}

} // namespace orva
