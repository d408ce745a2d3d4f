#include "device/handles.h"

#include "core/log.h"
#include "core/services.h"
#include "device/device.h"

#include <unordered_map>

namespace orva::device {
namespace {

struct Handles {
  std::mutex lock; // guards the objects; nothing is called under it
  std::unordered_map<void*, std::shared_ptr<CAVManagerBase>> objects;
};

Handles& TheHandles() {
  static auto& handles = *new Handles; // never freed: a host may exit with devices that still run
  return handles;
}

template <class Object>
std::shared_ptr<Object> Find(void* handle, CAVManagerBase::Kind kind) {
  Handles& handles = TheHandles();
  const std::lock_guard guard(handles.lock);
  const auto found = handles.objects.find(handle);
  if (found == handles.objects.end() || found->second->kind != kind) return nullptr;
  return std::static_pointer_cast<Object>(found->second);
}

std::vector<std::shared_ptr<CAVManager>> RemoveDevices() {
  std::vector<std::shared_ptr<CAVManager>> devices;
  const std::lock_guard guard(TheHandles().lock);
  for (const auto& [handle, object] : TheHandles().objects)
    if (object->kind == CAVManagerBase::Kind::Device) devices.push_back(std::static_pointer_cast<CAVManager>(object));
  for (const auto& device : devices) TheHandles().objects.erase(device->Handle());
  return devices;
}

void CloseDevicesAtUnload() try {
  for (const auto& device : RemoveDevices()) device->Abandon();
} catch (const std::exception& error) {
  WriteLog("CloseDevicesAtUnload() FAIL!! %s", error.what());
}
const LoadStep closeAtUnload(UnloadWaitOrder - 1, nullptr, CloseDevicesAtUnload);

} // namespace

void AddHandle(std::shared_ptr<CAVManagerBase> object) {
  const std::lock_guard guard(TheHandles().lock);
  TheHandles().objects[object->Handle()] = object;
}

std::shared_ptr<CAVManagerBase> RemoveHandle(void* handle) {
  const std::lock_guard guard(TheHandles().lock);
  auto node = TheHandles().objects.extract(handle);
  return node ? std::move(node.mapped()) : nullptr;
}

std::shared_ptr<CAVManagerClone> FindClone(void* handle) {
  return Find<CAVManagerClone>(handle, CAVManagerBase::Kind::Clone);
}

std::shared_ptr<CAVManager> FindDevice(void* handle) {
  if (auto device = Find<CAVManager>(handle, CAVManagerBase::Kind::Device)) return device;
  const auto clone = FindClone(handle);
  const auto parent = clone ? clone->Parent() : nullptr;
  return parent ? Find<CAVManager>(parent->Handle(), CAVManagerBase::Kind::Device) : nullptr; // it may be closing
}

} // namespace orva::device

std::shared_ptr<orva::CAVAlphaBlender> orva::FindDeviceOverlay(void* handle) {
  const auto found = device::FindDevice(handle);
  return found ? std::shared_ptr<CAVAlphaBlender>(found, &found->live) : nullptr;
}
