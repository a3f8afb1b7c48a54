/*
 * Turns configuration text into the fields of a Configuration. The text is split into trimmed
 * lines, each line is cut at its equals sign, and the name is looked up in a constant table whose
 * row holds the function that converts the value and stores it in one field. An accepted line
 * overwrites a single value but adds to a list, so the order in which files are read decides the
 * outcome. Lines that are skipped leave no report.
 */
#include "foundation/configuration.h"

#include <charconv>
#include <string_view>

#include "foundation/strings/byte_text.h"
#include "foundation/strings/number_text.h"

namespace {

// Decimal, not negative. Nothing for every other text, which then counts as if the line were not there.
std::optional<int32_t> parseCount(const std::string& value) {
    int32_t number = 0;
    const char* end = value.data() + value.size();
    auto [stop, error] = std::from_chars(value.data(), end, number);
    // from_chars takes no plus sign and no leading blank, and reports a number beyond int32_t as
    // an error. The test of stop refuses trailing text, so "12 MB" counts as nothing and not as
    // 12.
    if (error != std::errc() || stop != end || number < 0) {
        return {};
    }
    return number;
}

// The field is a template argument, so each instantiation is a plain function whose address fits
// the read column of the table.
template <auto field>
void readFlag(Configuration& c, const std::string& value) {
    c.*field = parseBoolString(value.c_str());
}

// A number above the largest is dropped, not clipped: LocalStorageLimit = 6 leaves the value that
// was there before.
template <auto field, int32_t largest = INT32_MAX>
void readCount(Configuration& c, const std::string& value) {
    if (auto number = parseCount(value); number && *number <= largest) {
        c.*field = *number;
    }
}

// An empty value is stored as well, so a key with nothing behind its equals sign clears a default
// such as gpu.txt.
template <auto field>
void readText(Configuration& c, const std::string& value) {
    c.*field = value;
}

// Appends and never clears, which lets several lines of one key add up. Reading the same text
// twice doubles the entries.
template <auto field>
void readList(Configuration& c, const std::string& value) {
    constexpr const char* kSeparators = ", \t";
    for (size_t at = 0; (at = value.find_first_not_of(kSeparators, at)) != value.npos;) {
        // In "a.com, b.com" the first entry runs from 0 to 5. The next search skips the comma and
        // the blank to 7, and as no separator follows, the size 12 ends the second entry.
        size_t end = std::min(value.find_first_of(kSeparators, at), value.size());
        (c.*field).push_back(value.substr(at, end - at));
        at = end;
    }
}

// Unlike a count that does not parse, an unknown word is an answer here: it stores kAsk and so
// undoes an earlier allow or deny.
void readLegacyAction(Configuration& c, const std::string& value) {
    c.localFileLegacyAction = equalsNoCase(value.c_str(), "allow")  ? Configuration::kAllow
                              : equalsNoCase(value.c_str(), "deny") ? Configuration::kDeny
                                                                    : Configuration::kAsk;
}

void readLegacyMatching(Configuration& c, const std::string& value) {
    auto number = parseCount(value);
    // An empty optional equals neither 1 nor 0, so text that is no count ends in kAsk, just as 2
    // does.
    c.legacyDomainMatching = number == 1   ? Configuration::kAllow
                             : number == 0 ? Configuration::kDeny
                                           : Configuration::kAsk;
}

void readHandshakeKey(Configuration& c, const std::string& value) {
    // Counted in bytes after trimming. A value of another length leaves the former key in place,
    // so the field keeps its 16 bytes.
    if (value.size() == 16) {
        c.peerHandshakeKey = value;
    }
}

struct Key {
    const char* name;
    // Tested only in Configuration::read. The read functions do not learn which file a value comes
    // from, so this flag alone keeps a key out of the user's file.
    bool administratorOnly;
    void (*read)(Configuration& c, const std::string& value);
};

using C = Configuration;

// Names must stay unique: the search does not stop at a match, so two rows with one name would
// both run.
constexpr Key kKeys[] = {
    {"TraceOutputFileEnable", false, readFlag<&C::traceOutputFileEnable>},
    {"ErrorReportingEnable", false, readFlag<&C::errorReportingEnable>},
    {"MaxWarnings", false, readCount<&C::maxWarnings>},
    {"PolicyFileLog", false, readFlag<&C::policyFileLog>},
    {"PolicyFileLogAppend", false, readFlag<&C::policyFileLogAppend>},
    {"ScriptStuckTimeout", false, readCount<&C::scriptStuckTimeout>},
    {"SuppressDebuggerExceptionDialogs", false, readFlag<&C::suppressDebuggerExceptionDialogs>},
    {"OD3MIR", false, readFlag<&C::od3Mir>},
    {"OD3CSE", false, readFlag<&C::od3Cse>},
    {"OD3DCE", false, readFlag<&C::od3Dce>},
    {"OD3SSE", false, readFlag<&C::od3Sse>},
    {"OD3StaticProfile", false, readFlag<&C::od3StaticProfile>},
    {"OD3DynamicProfile", false, readFlag<&C::od3DynamicProfile>},
    {"OD3Verbose", false, readFlag<&C::od3Verbose>},
    {"OD3Sampling", false, readFlag<&C::od3Sampling>},
    {"OD3AutoStartSampling", false, readFlag<&C::od3AutoStartSampling>},
    {"ProfilingOutputFileEnable", false, readFlag<&C::profilingOutputFileEnable>},
    {"ProfileFunctionEnable", false, readFlag<&C::profileFunctionEnable>},
    {"FrameProfilingEnable", false, readFlag<&C::frameProfilingEnable>},
    {"RendererProfilingEnable", false, readFlag<&C::rendererProfilingEnable>},
    {"DisableMulticoreRenderer", false, readFlag<&C::disableMulticoreRenderer>},
    {"ForceGPUBlend", false, readFlag<&C::forceGpuBlend>},
    {"OverrideGPUValidation", false, readFlag<&C::overrideGpuValidation>},
    {"LogGPU", false, readFlag<&C::logGpu>},
    {"DisplayGPUBlend", false, readFlag<&C::displayGpuBlend>},
    {"GPULogOutputFileName", false, readText<&C::gpuLogOutputFileName>},

    {"PreloadMovies", true, readList<&C::preloadMovies>},
    {"AllowUserLocalTrust", true, readFlag<&C::allowUserLocalTrust>},
    {"LocalFileLegacyAction", true, readLegacyAction},
    {"LegacyDomainMatching", true, readLegacyMatching},
    {"LocalFileReadDisable", true, readFlag<&C::localFileReadDisable>},
    {"FileUploadDisable", true, readFlag<&C::fileUploadDisable>},
    {"FileDownloadDisable", true, readFlag<&C::fileDownloadDisable>},
    {"FileUploadEnabledDomain", true, readList<&C::fileUploadEnabledDomain>},
    {"FileDownloadEnabledDomain", true, readList<&C::fileDownloadEnabledDomain>},
    {"DisableSockets", true, readFlag<&C::disableSockets>},
    {"EnableSocketsTo", true, readList<&C::enableSocketsTo>},
    {"AVHardwareDisable", true, readFlag<&C::avHardwareDisable>},
    {"AVHardwareEnabledDomain", true, readList<&C::avHardwareEnabledDomain>},
    {"LocalStorageLimit", true, readCount<&C::localStorageLimit, 5>},
    {"FullScreenDisable", true, readFlag<&C::fullScreenDisable>},
    {"Convert8kAnd16kAudio", true, readFlag<&C::convert8kAnd16kAudio>},
    {"AssetCacheSize", true, readCount<&C::assetCacheSize>},
    {"DisableProductDownload", true, readFlag<&C::disableProductDownload>},
    {"ProductDownloadBaseUrl", true, readList<&C::productDownloadBaseUrl>},
    {"CodeSignRootCert", true, readText<&C::codeSignRootCert>},
    {"CodeSignLogFile", true, readFlag<&C::codeSignLogFile>},
    {"SettingsSubdomain", true, readText<&C::settingsSubdomain>},
    {"RTMFPTURNProxy", true, readText<&C::rtmfpTurnProxy>},
    {"PeerHandshakeKey", true, readHandshakeKey},
};

std::string trimmed(std::string_view text) {
    // The carriage return is among them because textLines splits at the line feed only. Without
    // it, values from files with CR LF line ends would carry one at their end.
    constexpr const char* kBlanks = " \t\r";
    size_t first = text.find_first_not_of(kBlanks);
    if (first == text.npos) {
        return "";
    }
    return std::string(text.substr(first, text.find_last_not_of(kBlanks) - first + 1));
}

}  // namespace

void Configuration::read(const std::string& text, bool fromAdministrator) {
    for (const std::string& line : textLines(text)) {
        size_t equals = line.find('=');
        // textLines drops empty lines, so line[0] is there. A "#" further on belongs to the value.
        if (line[0] == '#' || equals == line.npos) {
            continue;
        }
        // Cut at the first equals sign, so a value may hold more of them: "a = b=c" has the name a
        // and the value b=c.
        std::string name = trimmed(line.substr(0, equals));
        for (const Key& key : kKeys) {
            if (equalsNoCase(name.c_str(), key.name) && (fromAdministrator || !key.administratorOnly)) {
                key.read(*this, trimmed(line.substr(equals + 1)));
            }
        }
    }
}

std::vector<std::string> textLines(const std::string& text) {
    constexpr const char* kByteOrderMark = "\xEF\xBB\xBF";
    std::vector<std::string> lines;
    // Left in, the mark would become part of the first line's name, and that key would match no
    // row.
    size_t at = text.compare(0, 3, kByteOrderMark) == 0 ? 3 : 0;
    while (at < text.size()) {
        // A last line without a line feed ends with the text. The next start is then size + 1,
        // which ends the loop.
        size_t end = std::min(text.find('\n', at), text.size());
        if (std::string line = trimmed(std::string_view(text).substr(at, end - at)); !line.empty()) {
            lines.push_back(line);
        }
        at = end + 1;
    }
    return lines;
}
