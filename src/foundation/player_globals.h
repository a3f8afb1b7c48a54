#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "foundation/configuration.h"
#include "foundation/lockable_setting.h"
#include "foundation/platform_path.h"
#include "foundation/platform_thread.h"
#include "foundation/stream_registry.h"

class CameraRegistry;
class FileSystem;
class GlyphRenderContext;
class MicrophoneRegistry;
class ProxySettingsMonitor;
class RegisteredCache;
class SoundMixer;
class TextEngineContext;
class WorkerPool;

// What all players of the process share: configuration, trusted folders, logs, locks, streams and workers.
// The program's entry makes one before any player and calls `init`, and `release` after the last player.
class PlayerGlobals {
  public:
    PlayerGlobals();
    ~PlayerGlobals();

    void init(FileSystem& fileSystem);
    void release();
    // Called by `release`, the newest hook first: for what a later subsystem keeps in the slots below.
    void onRelease(void (*hook)(PlayerGlobals& globals));

    Configuration config;
    StreamRegistry streams;
    RecursiveMutex lock;
    RecursiveMutex soundLock;
    std::mutex surfaceLock;  // around every change of a surface's lock count
    int processors = 0;      // 0: unknown

    WorkerPool& workerPool();  // made on first use
    // Whether local movies are held to their sandbox.
    LockableSetting& getOptionFlags() { return optionFlags; }

    // Trust files: local paths under which a movie may do what the user may.
    bool hasTrustEntries(FileSystem& fileSystem);
    int32_t trustLevelOfUrl(FileSystem& fileSystem, const char* url);  // 3: trusted, else 0

    // Is the host in the administrator's list? Compared without case.
    bool isAVHardwareEnabledDomain(const char* host) const;
    bool isFileUploadEnabledDomain(const char* host) const;
    bool isFileDownloadEnabledDomain(const char* host) const;
    char* getProductDownloadBaseUrl(const char* product) const;  // new text or null

    // A whole file with two zero bytes behind it, for `operator delete[]`; null when it cannot be read.
    static char* readFile(FileSystem& fileSystem, const PlatformPath& path, uint32_t& size);

    // Logs lie in one folder of the user's data. A log that cannot be written is dropped silently.
    bool getLogsFolder(PlatformPath& path);
    // Appends one text to the trace log when the user wants one. `format` is one of ours and has one "%s" for
    // the text, which never serves as a format itself.
    void writeTrace(const char* format, const char* text);
    void (*traceSink)(void* context, const char* text) = nullptr;  // gets the text instead
    void* traceSinkContext = nullptr;
    void writeLogFile(FileSystem& fileSystem, const char* name, const char* text,
                      int32_t mode);  // FileSystem::WriteMode

    // Pages that serve the settings panels, and the site with the settings pages for browsers.
    std::string internalUrlPrefix = "https://settings.zindo.invalid/support/vovadidevid/sys/";
    std::string settingsSiteUrl;
    int32_t liveSettingsRequests = 0;
    uint32_t httpHeaderState = 0;  // of the last response; bit 0: had headers, bit 1: had none

    // Slots of later subsystems: null until the owner fills one and registers a release hook.
    SoundMixer* soundMixer = nullptr;
    MicrophoneRegistry* microphones = nullptr;
    CameraRegistry* cameras = nullptr;
    ProxySettingsMonitor* proxyMonitor = nullptr;
    GlyphRenderContext* glyphRenderContext = nullptr;
    TextEngineContext* textEngineContext = nullptr;
    RegisteredCache* blitPrograms = nullptr;
    RegisteredCache* textPrograms = nullptr;

  private:
    struct TrustFolders;

    FileSystem* fileSystem = nullptr;
    LockableSetting optionFlags;
    std::once_flag poolMade;
    std::unique_ptr<WorkerPool> pool;
    std::unique_ptr<TrustFolders> trust;
    std::vector<void (*)(PlayerGlobals&)> releaseHooks;
    std::mutex traceLock;
    bool traceStarted = false;
};

// Small files in one go. Reading stops at `room` bytes; writing replaces the file. False unless all went
// well.
bool readFileData(FileSystem& fileSystem, const PlatformPath& path, void* data, uint32_t room,
                  uint32_t& length);
bool writeFileData(FileSystem& fileSystem, const PlatformPath& path, const void* data, uint32_t length);

// The characters that a text in HTML must escape; ends with code 0.
struct HtmlEntity {
    uint8_t code;
    const char* name;
};
extern const HtmlEntity htmlEntities[];
