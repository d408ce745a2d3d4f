// Uses GStreamer and GLib as a guest in the host's process: starts them, owns their objects, and handles their signals.
#pragma once

#include "platform/free_with.h"

#include <functional>
#include <initializer_list>
#include <memory>

#include <gst/gst.h>

namespace orva::call {

// Throws std::system_error when the process has less than a call takes. GLib would end it in the middle of the call.
void RequireRoomForCall();

// Starts GStreamer and GIO's sockets at the first call, and leaves the host's signal handlers as they were. Call it
// before anything else of GLib. It returns false, with a log line, when GStreamer can't start or an element is missing.
bool StartGStreamer(std::initializer_list<const char*> neededElements = {});

// ---- Owning pointers. Each takes over one full reference, never a floating one.

template <class T, auto Free>
using Owned = std::unique_ptr<T, FreeWith<Free>>;

template <class T>
using Ref = Owned<T, g_object_unref>; // of any GObject
// gst_caps_unref and its like are static functions, which would make a type of their own in each file.
inline void UnrefMiniObject(void* object) { gst_mini_object_unref(GST_MINI_OBJECT_CAST(object)); }
using CapsRef = Owned<GstCaps, UnrefMiniObject>;
using SampleRef = Owned<GstSample, UnrefMiniObject>;
using BufferRef = Owned<GstBuffer, UnrefMiniObject>;
using OwnedStructure = Owned<GstStructure, gst_structure_free>;
using OwnedError = Owned<GError, g_error_free>;
using OwnedText = Owned<char, g_free>;

template <class T>
Ref<T> AddRef(T* object) {
  return Ref<T>(object ? static_cast<T*>(g_object_ref(object)) : nullptr);
}

// ---- Callbacks

// The thread sanitizer can't see GLib's locks. So a thread passes through a mutex of ours before it hands something to
// GLib, and every callback from GLib has a CallbackFence. In other builds both do nothing.
void PassFence();
struct CallbackFence {
  CallbackFence() { PassFence(); }
  ~CallbackFence() { PassFence(); }
};

// A closure makes a std::function the user data of a C callback whose last argument is that data. It calls the function
// behind a fence, and lets no exception reach GLib.
template <class Signature>
struct Closure;
void LogCallbackFailure(const std::exception& error);
template <class Result, class... Arguments>
struct Closure<Result(Arguments...)> {
  using Function = std::function<Result(Arguments...)>;

  static gpointer New(Function function) {
    const CallbackFence fence;
    return new Function(std::move(function));
  }
  static Result Call(Arguments... arguments, gpointer data) {
    const CallbackFence fence;
    try {
      return (*static_cast<Function*>(data))(arguments...);
    } catch (const std::exception& error) {
      LogCallbackFailure(error);
      return Result();
    }
  }
  static void Delete(gpointer data) {
    const CallbackFence fence;
    delete static_cast<Function*>(data);
  }
};

// Connects a handler, which lives as long as the connection. The signature begins with the emitter and leaves out the
// user data:  OnSignal<void(GstElement*, GstPad*)>(element, "pad-added", [](GstElement*, GstPad* pad) { ... });
template <class Signature>
gulong OnSignal(gpointer object, const char* signal, std::function<Signature> handler) {
  using Handler = Closure<Signature>;
  const auto release = [](gpointer data, GClosure*) { Handler::Delete(data); };
  return g_signal_connect_data(object, signal, G_CALLBACK(&Handler::Call), Handler::New(std::move(handler)), release,
                               GConnectFlags{});
}

// The handler lives as long as the probe.
using PadProbe = GstPadProbeReturn(GstPad*, GstPadProbeInfo*);
gulong AddProbe(GstPad* pad, GstPadProbeType type, std::function<PadProbe> handler);

} // namespace orva::call
