// An OwnedComponent is an engine component that is destroyed with its owner. It converts to its handle.
#pragma once

#include "engine/api/handles.h"

#include <string>
#include <utility>

namespace orva {

class OwnedComponent {
 public:
  OwnedComponent() = default;
  template <class Record>
  OwnedComponent(const std::string& name, uint32_t index, const Record& record)
      : handle(LUMSDK_CREATE(name.c_str(), index, record)) {}
  template <class Record>
  OwnedComponent(const std::string& name, const Record& record) : OwnedComponent(name, 0, record) {}
  OwnedComponent(OwnedComponent&& other) noexcept : handle(std::exchange(other.handle, NoComponent)) {}
  OwnedComponent& operator=(OwnedComponent other) noexcept {
    std::swap(handle, other.handle);
    return *this;
  }
  ~OwnedComponent();

  bool IsOpen() const { return handle >= 0; }
  operator EngineHandle() const { return handle; }

 private:
  EngineHandle handle = NoComponent;
};

} // namespace orva
