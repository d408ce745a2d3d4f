// CAVFileReader is the player. It has an engine file source with one DecodedView for each file, and the host's
// callbacks. The engine keeps the clock, the range and the loops. All functions are safe from any thread once Create
// has returned.
#pragma once

#include "core/api/host_callback.h"
#include "core/api/locator.h"
#include "core/runtime/services.h"
#include "core/view/decoded_view.h"
#include "engine/api/file_source.h"
#include "files/overlay_owner.h"
#include "include/orva/media.h"
#include "include/orva/player.h"

namespace orva {

struct PlayerCallbacks : HostCaller<void*> {
  using HostCaller::HostCaller;

  HostCallback<ORVA_FILE_DECODER_CALLBACK> video, audio;
  HostCallback<ORVA_FILE_DECODER_CALLBACK_EX> videoEx, audioEx;
  HostCallback<ORVA_FILE_3D_DECODER_CALLBACK> stereo;
  HostCallback<ORVA_FILE_3D_DECODER_CALLBACK_EX> stereoEx;
  HostCallback<ORVA_FILE_SNAPSHOT_DONE_CALLBACK> snapshotDone;
  HostCallback<ORVA_FILE_SNAPSHOT_STREAM_CALLBACK> snapshotStream;
};

struct PlayerStereoMode {
  uint32_t layout = ORVA_STEREO_ALTERNATE_ROWS, swapsEyes = 0;
};

struct PlayerRequest {
  struct File {
    FileLocation location;
    ViewWindow window = {};
  };
  std::vector<File> files; // Several files are a synchronized set.
  uint32_t decoderType = ORVA_ENCODER_SOFTWARE;
  bool isStereo = false;
  ViewWindow rightEyeWindow = {};
};

class CAVFileReader : public OverlayOwner, public std::enable_shared_from_this<CAVFileReader> {
 public:
  static constexpr uint32_t MostFiles = 16;

  // This opens the player and adds it to the handle tables.
  static Status Create(const PlayerRequest& request, std::shared_ptr<CAVFileReader>* player);
  void Destroy(); // The player must have been withdrawn from its table before.

  EngineHandle Source() const { return source; }
  const FileDescription* GetSynchronizedFileInfo(uint32_t index) const; // null for an index past the set
  const FileDescription& Description() const { return descriptions[0]; }
  uint32_t VideoFormat() const; // format of the first file, numbered as for encoders
  bool IsStereo() const { return isStereo; }
  bool IsHdr() const { return isHdr; }
  // Each pointer may be null. A count that is not asked for costs nothing.
  void RefreshFileInfo(double* seconds, uint32_t* videoPackets, uint32_t* audioPackets,
                       uint32_t* metadataPackets) const;

  Status Play();
  Status PlayRange(double start, double stop);
  Status Pause();
  Status Stop();
  Status GetPosition(uint32_t unit, double* position) const;
  Status SetPosition(uint32_t unit, double position);
  int32_t LoopCount() const { return loopCount; }
  Status SetLoopCount(int32_t count);

  // The first file's view holds the settings that the host reads back. Those of the audio and of deinterlacing apply to
  // all files.
  DecodedView& View() { return *views[0]; }
  template <class Change>
  void ChangeViews(Change change) {
    for (const auto& view : views) change(*view);
  }
  PlayerStereoMode GetStereoMode() const { return stereoMode; }
  Status SetStereoMode(PlayerStereoMode mode);

  Status SnapshotBmp(const SnapshotJob& job) { return Snapshot(job); }
  Status SnapshotJpg(const SnapshotJob& job) { return Snapshot(job); }

  // The tags exist in both text forms, and live as long as the player.
  const FileHeader& Header() const { return header; }
  const std::u16string& WideHeaderText(size_t index) const { return wideTexts[index]; }

  PlayerCallbacks callbacks{Handle()};

 private:
  Status Open(const PlayerRequest& request);
  void AddView();
  void Connect(DecodedView& view, EngineHandle to, uint32_t file) const;
  void Close();
  Status Snapshot(SnapshotJob job);
  Status SnapshotNow(const SnapshotJob& job);
  Status SnapshotAhead(const SnapshotJob& job);
  bool WaitForSeek(std::chrono::milliseconds limit) const;
  void OfferFrame(uint32_t stream, double time, std::span<uint8_t> frame) const;
  uint32_t OfferAudio(uint32_t file, double time, std::span<uint8_t> pcm) const;
  static int on_process_file_reader_video_buffer(double time, uint8_t* data, uint32_t length, uint32_t stream,
                                                 void* context);
  static int on_process_file_reader_audio_buffer(double time, uint8_t* data, uint32_t length, uint32_t file,
                                                 void* context);

  const LibraryServices services;
  // Only the first file's frames serve requests, so the views of the others get `noSnapshots`.
  SnapshotQueue snapshots{callbacks}, noSnapshots{callbacks};

  // The members below don't change once the player is open.
  std::string sourceName;
  EngineHandle source = NoComponent;
  bool isStereo = false, isHdr = false, isTimeShift = false;
  std::vector<FileDescription> descriptions;
  std::vector<std::unique_ptr<DecodedView>> views;
  std::shared_ptr<medical::Examination> examination; // of a DICOM video, else null
  FileHeader header;
  std::u16string wideTexts[std::extent_v<decltype(FileHeader::texts)>];

  std::atomic<int32_t> loopCount = 0;
  std::atomic<PlayerStereoMode> stereoMode;
  std::atomic<uint32_t> snappedFrame = 0; // count of frames at the last asynchronous snapshot
};

inline Locator<CAVFileReader> PlayerOf(void* handle) { return Locate<CAVFileReader>(handle); }

// The extension begins at the last dot, and may be in any case.
bool HasExtension(std::string_view fileName, std::string_view lowerCaseExtension);
bool TsIs3D(const char* fileName); // The result is true when the transport stream lists a second view.

} // namespace orva
