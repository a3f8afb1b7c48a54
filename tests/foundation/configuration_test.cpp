#include "foundation/configuration.h"

#include <gtest/gtest.h>

namespace {

using C = Configuration;

struct Flag {
    const char* key;
    bool C::*field;
    bool administratorOnly;
};

const Flag flags[] = {
    {"TraceOutputFileEnable", &C::traceOutputFileEnable, false},
    {"ErrorReportingEnable", &C::errorReportingEnable, false},
    {"PolicyFileLog", &C::policyFileLog, false},
    {"PolicyFileLogAppend", &C::policyFileLogAppend, false},
    {"SuppressDebuggerExceptionDialogs", &C::suppressDebuggerExceptionDialogs, false},
    {"OD3MIR", &C::od3Mir, false},
    {"OD3CSE", &C::od3Cse, false},
    {"OD3DCE", &C::od3Dce, false},
    {"OD3SSE", &C::od3Sse, false},
    {"OD3StaticProfile", &C::od3StaticProfile, false},
    {"OD3DynamicProfile", &C::od3DynamicProfile, false},
    {"OD3Verbose", &C::od3Verbose, false},
    {"OD3Sampling", &C::od3Sampling, false},
    {"OD3AutoStartSampling", &C::od3AutoStartSampling, false},
    {"ProfilingOutputFileEnable", &C::profilingOutputFileEnable, false},
    {"ProfileFunctionEnable", &C::profileFunctionEnable, false},
    {"FrameProfilingEnable", &C::frameProfilingEnable, false},
    {"RendererProfilingEnable", &C::rendererProfilingEnable, false},
    {"DisableMulticoreRenderer", &C::disableMulticoreRenderer, false},
    {"ForceGPUBlend", &C::forceGpuBlend, false},
    {"OverrideGPUValidation", &C::overrideGpuValidation, false},
    {"LogGPU", &C::logGpu, false},
    {"DisplayGPUBlend", &C::displayGpuBlend, false},
    {"AllowUserLocalTrust", &C::allowUserLocalTrust, true},
    {"LocalFileReadDisable", &C::localFileReadDisable, true},
    {"FileUploadDisable", &C::fileUploadDisable, true},
    {"FileDownloadDisable", &C::fileDownloadDisable, true},
    {"DisableSockets", &C::disableSockets, true},
    {"AVHardwareDisable", &C::avHardwareDisable, true},
    {"FullScreenDisable", &C::fullScreenDisable, true},
    {"Convert8kAnd16kAudio", &C::convert8kAnd16kAudio, true},
    {"DisableProductDownload", &C::disableProductDownload, true},
    {"CodeSignLogFile", &C::codeSignLogFile, true},
};

TEST(Configuration, EachFlagHasItsKeyAndItsOwner) {
    const Configuration defaults;
    for (const Flag& flag : flags) {
        std::string line = std::string(flag.key) + " = " + (defaults.*flag.field ? "0" : "1");
        Configuration user, administrator;
        user.read(line, false);
        administrator.read(line, true);
        for (const Flag& other : flags) {
            bool isSame = &other == &flag;
            EXPECT_EQ(administrator.*other.field != defaults.*other.field, isSame)
                << flag.key << ", " << other.key;
            EXPECT_EQ(user.*other.field != defaults.*other.field, isSame && !flag.administratorOnly)
                << flag.key << " in the user's file, " << other.key;
        }
    }
}

TEST(Configuration, LinesThatMakeNoSenseAreSkipped) {
    Configuration c;
    c.read(
        "\xEF\xBB\xBF  maxwarnings\t=  7  \r\n"
        "MaxWarnings = many\n"
        "MaxWarnings = -3\n"
        "MaxWarnings = 99999999999\n"
        "MaxWarnings\n"
        "# MaxWarnings = 8\n"
        " # MaxWarnings = 8\n"
        "= 9\n"
        "Unknown = 9\n"
        "ScriptStuckTimeout = 10\nScriptStuckTimeout = 20 \n"
        "GPULogOutputFileName = my log = 1.txt\n"
        "OD3MIR = nonsense\n"
        "LogGPU = Yes",
        false);
    EXPECT_EQ(c.maxWarnings, 7);
    EXPECT_EQ(c.scriptStuckTimeout, 20);
    EXPECT_EQ(c.gpuLogOutputFileName, "my log = 1.txt");
    EXPECT_FALSE(c.od3Mir);
    EXPECT_TRUE(c.logGpu);
    c.read(std::string("\0=\0\n=", 5) + std::string(100000, '='), true);
    EXPECT_EQ(c.maxWarnings, 7);
}

TEST(Configuration, AdministratorsTextsListsAndNumbers) {
    const char* text =
        "EnableSocketsTo = a.test, b.test\n"
        "EnableSocketsTo = c.test\n"
        "PreloadMovies = ,, /p/1.zmv\t/p/2.zmv ,\n"
        "LocalStorageLimit = 3\nLocalStorageLimit = 6\n"
        "AssetCacheSize = 0\n"
        "LocalFileLegacyAction = Deny\n"
        "LegacyDomainMatching = 1\n"
        "CodeSignRootCert = /etc/my root.der\n"
        "PeerHandshakeKey = too short\n"
        "RTMFPTURNProxy = turn.test\n";
    using Texts = Configuration::Texts;
    Configuration user, c;
    user.read(text, false);
    EXPECT_EQ(user.enableSocketsTo, Texts());
    EXPECT_EQ(user.localStorageLimit, 0);
    EXPECT_FALSE(user.assetCacheSize);
    EXPECT_EQ(user.codeSignRootCert, "");

    c.read(text, true);
    EXPECT_EQ(c.enableSocketsTo, (Texts{"a.test", "b.test", "c.test"}));
    EXPECT_EQ(c.preloadMovies, (Texts{"/p/1.zmv", "/p/2.zmv"}));
    EXPECT_EQ(c.localStorageLimit, 3);
    EXPECT_EQ(c.assetCacheSize, 0);
    EXPECT_EQ(c.localFileLegacyAction, Configuration::kDeny);
    EXPECT_EQ(c.legacyDomainMatching, Configuration::kAllow);
    EXPECT_EQ(c.codeSignRootCert, "/etc/my root.der");
    EXPECT_EQ(c.peerHandshakeKey, "Zindo peer key 1");
    EXPECT_EQ(c.rtmfpTurnProxy, "turn.test");
    c.read("LocalFileLegacyAction = allow\nLegacyDomainMatching = 0\nPeerHandshakeKey = 0123456789abcdef",
           true);
    EXPECT_EQ(c.localFileLegacyAction, Configuration::kAllow);
    EXPECT_EQ(c.legacyDomainMatching, Configuration::kDeny);
    EXPECT_EQ(c.peerHandshakeKey, "0123456789abcdef");
    c.read("LocalFileLegacyAction = perhaps\nLegacyDomainMatching = 2", true);
    EXPECT_EQ(c.localFileLegacyAction, Configuration::kAsk);
    EXPECT_EQ(c.legacyDomainMatching, Configuration::kAsk);
}

}  // namespace
