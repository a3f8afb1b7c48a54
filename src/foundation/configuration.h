#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

// The settings of the user's and the administrator's configuration files, with the values that hold while no
// file names them. Each field is named after its key.
//
// A file is UTF-8 text of "key = value" lines. Keys are compared without case, the last line of a key wins,
// lines that begin with "#" and lines that make no sense are skipped. Lists collect every line; their entries
// are separated by blanks or commas.
struct Configuration {
    // An answer that the administrator gives beforehand.
    enum Answer : int32_t { kAsk = 0, kDeny = 2, kAllow = 3 };
    using Texts = std::vector<std::string>;

    // The user's file may set these, the administrator's wins.
    bool traceOutputFileEnable = false;
    bool errorReportingEnable = false;
    int32_t maxWarnings = -1;  // -1: no limit
    bool policyFileLog = false;
    bool policyFileLogAppend = false;
    int32_t scriptStuckTimeout = 0;  // ms; 0: the player's own limit
    bool suppressDebuggerExceptionDialogs = false;
    bool od3Mir = true;
    bool od3Cse = true;
    bool od3Dce = true;
    bool od3Sse = true;
    bool od3StaticProfile = false;
    bool od3DynamicProfile = false;
    bool od3Verbose = false;
    bool od3Sampling = true;
    bool od3AutoStartSampling = false;
    bool profilingOutputFileEnable = false;
    bool profileFunctionEnable = true;
    bool frameProfilingEnable = false;
    bool rendererProfilingEnable = false;
    bool disableMulticoreRenderer = false;
    bool forceGpuBlend = false;
    bool overrideGpuValidation = false;
    bool logGpu = false;
    bool displayGpuBlend = false;
    std::string gpuLogOutputFileName = "gpu.txt";

    // Only the administrator's file may set these.
    Texts preloadMovies;
    bool allowUserLocalTrust = true;
    Answer localFileLegacyAction = kAsk;
    Answer legacyDomainMatching = kAsk;
    bool localFileReadDisable = false;
    bool fileUploadDisable = false;
    bool fileDownloadDisable = false;
    Texts fileUploadEnabledDomain;
    Texts fileDownloadEnabledDomain;
    bool disableSockets = false;
    Texts enableSocketsTo;
    bool avHardwareDisable = false;
    Texts avHardwareEnabledDomain;
    int32_t localStorageLimit = 0;  // 0 to 5
    bool fullScreenDisable = false;
    bool convert8kAnd16kAudio = false;
    std::optional<int32_t> assetCacheSize;  // megabytes
    bool disableProductDownload = false;
    Texts productDownloadBaseUrl;  // "[product]", its URL, and so on
    std::string codeSignRootCert;  // path
    bool codeSignLogFile = false;
    std::string settingsSubdomain;
    std::string rtmfpTurnProxy;                         // host; empty: none
    std::string peerHandshakeKey = "Zindo peer key 1";  // 16 characters

    // Takes over what one file sets. Read the user's file first.
    void read(const std::string& text, bool fromAdministrator);
};

// The lines of a text that a user wrote, without blanks around them and without empty ones.
std::vector<std::string> textLines(const std::string& text);
