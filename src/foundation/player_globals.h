#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "foundation/configuration.h"
#include "foundation/lockable_setting.h"
#include "foundation/noise.h"
#include "foundation/platform_path.h"
#include "foundation/platform_thread.h"
#include "foundation/stream_registry.h"
#include "foundation/strings/byte_text.h"

class CameraRegistry;
class FileSystem;
class GlyphRenderContext;
class MicrophoneRegistry;
class PlatformFileWriter;
class SoundMixer;
class WorkerPool;

// What all players of the process share: configuration, trusted folders, logs, locks, streams and workers.
// The program's entry makes one before any player and calls `init`; the file system lives as long as the
// globals. `release` is called when the last player has gone; after another `init` new players may come.
// Without `init` the defaults hold, nothing is trusted and no log is written.
//
// Script thread only, but for the locks, `streams` and `writeTrace`.
class PlayerGlobals {
  public:
    PlayerGlobals();
    ~PlayerGlobals();

    void init(FileSystem& files);
    void release();
    // Has `release` call the hook once, the newest first: for what a subsystem keeps in the slots
    // below.
    void onRelease(void (*hook)(PlayerGlobals& globals));

    FileSystem& files() const { return *fileSystem_; }  // only after `init`

    Configuration config;
    // Why nobody knows what the administrator forbids: his file is there, but cannot be read. Then nothing
    // may play. Empty: all is known.
    std::string configProblem;
    StreamRegistry streams;
    RandomState random;
    RecursiveMutex lock;
    RecursiveMutex soundLock;
    int processors = 0;  // 0: unknown

    WorkerPool& workerPool();  // made on first use
    // Are local movies held to their sandbox? On, unless the shell has set it otherwise before `init`.
    LockableSetting& getOptionFlags() { return optionFlags_; }

    // Trust files list local paths; what lies at or below one of them may do what the user may.
    bool hasTrustEntries();
    int32_t trustLevelOfUrl(const char* url);  // 3: trusted, else 0

    // Is the host in the administrator's list? Compared without case.
    bool isAVHardwareEnabledDomain(const char* host) const;
    bool isFileUploadEnabledDomain(const char* host) const;
    bool isFileDownloadEnabledDomain(const char* host) const;
    // The base URL for a product, or the one for all others, or null.
    OwnedText getProductDownloadBaseUrl(const char* product) const;

    // Logs lie in one folder of the user's data. A log that cannot be written is dropped silently.
    bool getLogsFolder(PlatformPath& path);  // made when it is missing
    // Appends to the trace log when the user wants one. `format` is one of ours with a "%s" for the text,
    // which never serves as a format itself.
    void writeTrace(const char* format, const char* text);
    void writeLogFile(const char* name, const char* text, int32_t mode);  // FileSystem::WriteMode
    void (*traceSink)(void* context, const char* text) = nullptr;         // for tests: gets the texts instead
    void* traceSinkContext = nullptr;

    std::string internalUrlPrefix = "https://settings.zindo.invalid/support/vovadidevid/sys/";
    std::string settingsSiteUrl;  // site with the settings pages for a browser
    std::string language = "en";  // of the user

    // What subsystems share between players. Whoever fills a slot registers a hook to empty it.
    SoundMixer* soundMixer = nullptr;
    MicrophoneRegistry* microphones = nullptr;
    CameraRegistry* cameras = nullptr;
    GlyphRenderContext* glyphRenderContext = nullptr;

  private:
    // Local paths without "." segments and without a "/" at the end.
    struct TrustedPaths {
        std::vector<std::string> administrator, user;
    };

    const TrustedPaths& trustedPaths();

    FileSystem* fileSystem_ = nullptr;
    LockableSetting optionFlags_;
    std::unique_ptr<WorkerPool> workers_;
    std::unique_ptr<TrustedPaths> trusted_;  // null until somebody asks
    std::vector<void (*)(PlayerGlobals&)> releaseHooks_;

    std::mutex traceLock_;
    std::unique_ptr<PlatformFileWriter> traceFile_;
    bool traceStarted_ = false;
};

// Says on stderr how much collected memory is still in use: none, once all players have gone.
void writeLeakReport();

// Text files of any name in these folders list the movies, and the folders of movies, that are trusted: one
// absolute path a line. PlayerGlobals reads them once.
PlatformPath userTrustFolder(FileSystem& files);
PlatformPath administratorTrustFolder(FileSystem& files);
