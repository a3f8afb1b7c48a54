#include "security/product.h"

#include <zlib.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <sstream>
#include <vector>

#include "foundation/big_endian.h"
#include "foundation/player_globals.h"
#include "foundation/sha256.h"
#include "foundation/strings/base64.h"
#include "foundation/strings/byte_text.h"
#include "platform/host/file.h"
#include "platform/host/system.h"
#include "player/core/capabilities.h"
#include "player/core/devices.h"
#include "player/core/player.h"
#include "security/asker.h"
#include "security/context.h"
#include "security/signed_message.h"

namespace fs = std::filesystem;

namespace {

constexpr size_t kLongestName = 31;
constexpr const char* kMakersHost = "www.zindo.invalid";
constexpr const char* kDigestFile = "digest.s";

// What stands in a line between these two; nothing for any other line.
std::optional<std::string> between(std::string_view line, std::string_view start, std::string_view end) {
    if (line.size() < start.size() + end.size() || !line.starts_with(start) || !line.ends_with(end))
        return std::nullopt;
    return std::string(line.substr(start.size(), line.size() - start.size() - end.size()));
}

// The list has the names of files, the program among them, and the digest of all of them in that order.
bool matchesDigest(const std::string& folder, const std::string& program, const std::string& list) {
    Sha256 digest;
    std::string wanted;
    bool hasProgram = false;
    std::istringstream lines(list);
    for (std::string line; std::getline(lines, line);) {
        if (const auto value = between(line, "<DigestValue>", "</DigestValue>")) wanted = *value;
        const auto name = between(line, "<Reference URI=\"", "\" />");
        if (!name) continue;
        hasProgram |= *name == program;
        std::ifstream file(folder + *name, std::ios::binary);
        if (!file) return false;
        for (char block[65536]; file.read(block, sizeof block), file.gcount();)
            digest.update({block, size_t(file.gcount())});
    }
    const Digest found = digest.finish();
    return hasProgram && wanted == base64({found.bytes.data(), found.kSize});
}

std::vector<std::string> words(const std::string& text) {
    std::vector<std::string> found;
    bool isQuoted = false, isInWord = false;
    for (const char c : text) {
        if (c == '"') {
            isQuoted = !isQuoted;
            if (isQuoted && !isInWord) found.emplace_back();
            isInWord = true;
        } else if (!isQuoted && (c == ' ' || c == '\t')) {
            isInWord = false;
        } else {
            if (!isInWord) found.emplace_back();
            isInWord = true;
            found.back() += c;
        }
    }
    return found;
}

// What the program is told of the movie that starts it, then the movie's own words.
std::vector<std::string> describeCaller(const SecurityContext* caller, const char* arguments) {
    std::vector<std::string> all{std::string("-playerVersion=") + kPlayerVersion};
    if (caller) {
        all.push_back(std::string("-sandboxType=") + caller->sandboxTypeName());
        if (caller->sandboxType() == DomainRecord::kRemote) {
            const bool isSecure = matchPrefixNoCase(caller->url().text.text(), "https:");
            all.push_back(std::string("-securityDomain=") + caller->url().host.text());
            all.push_back(std::string("-https=") + (isSecure ? "true" : "false"));
        }
    }
    all.insert(all.end(), {"-fromUserEvent=true", "--"});
    std::ranges::move(words(arguments), std::back_inserter(all));
    return all;
}

// Sections follow each other: a name, the size of its content, and that content compressed.
std::optional<std::vector<uint8_t>> expandSection(std::span<const uint8_t> archive, uint32_t wanted) {
    constexpr uint32_t kMostBytes = 1 << 30;
    BigEndianReader in(archive);
    while (in.remaining()) {
        const uint32_t name = in.readU32(), size = in.readU32();
        if (in.failed() || size > kMostBytes) return std::nullopt;
        const std::span<const uint8_t> rest = in.readRest();
        std::vector<uint8_t> content(size);
        uLongf expanded = size;
        uLong used = rest.size();
        if (uncompress2(content.data(), &expanded, rest.data(), &used) != Z_OK || expanded != size)
            return std::nullopt;
        if (name == wanted) return content;
        in = BigEndianReader(rest.subspan(used));
    }
    return std::nullopt;
}

// Beside the old file, then in its place.
bool replaceFile(const std::string& path, std::span<const uint8_t> bytes, fs::perms mode) {
    const std::string fresh = path + "_temp";
    std::ofstream file(fresh, std::ios::binary);
    file.write(reinterpret_cast<const char*>(bytes.data()), std::ssize(bytes));
    file.close();
    std::error_code error;
    if (file) fs::permissions(fresh, mode, error);
    if (file && !error) fs::rename(fresh, path, error);
    if (file && !error) return true;
    fs::remove(fresh, error);
    return false;
}

}  // namespace

std::optional<Product> Product::named(std::string_view name) {
    const auto isAllowed = [](char c) {
        return (c >= '0' && c <= '9') || (lowerAscii(c) >= 'a' && lowerAscii(c) <= 'z');
    };
    if (name.empty() || name.size() > kLongestName || !std::ranges::all_of(name, isAllowed))
        return std::nullopt;
    std::string lower(name);
    std::ranges::transform(lower, lower.begin(), lowerAscii);
    return Product(std::move(lower));
}

std::string Product::folder() const {
    return host::folder(host::Folder::kData) + "/" + kMakersHost + "/bin/" + name_ + "/";
}

bool Product::isInstalled(PlayerGlobals& globals) const {
    std::ifstream file(folder() + kDigestFile, std::ios::binary);
    const std::vector<char> message{std::istreambuf_iterator<char>(file), {}};
    const auto list =
        verifySignedMessage(globals, {reinterpret_cast<const uint8_t*>(message.data()), message.size()});
    return list && matchesDigest(folder(), name_, {list->begin(), list->end()});
}

bool Product::isRunning(PlayerGlobals& globals) const {
    std::error_code error;
    return fs::exists(folder() + name_, error) && host::isRunning(name_) && isInstalled(globals);
}

bool Product::launch(Player& player, const SecurityContext* asker, const char* arguments) const {
    if (!mayActNow(asker, player.devices.currentAction()) || !isInstalled(*player.globals)) return false;
    std::vector<std::string> command{folder() + name_};
    if (arguments) std::ranges::move(describeCaller(asker, arguments), std::back_inserter(command));
    return host::launch(command);
}

Product::Installed Product::install(PlayerGlobals& globals, std::span<const uint8_t> archive,
                                    std::span<const uint8_t> digests) const {
    constexpr uint32_t kProgramSection = 0x54726F79;  // "Troy"
    const auto sections = verifySignedMessage(globals, archive);
    const auto program = sections ? expandSection(*sections, kProgramSection) : std::nullopt;
    if (!program) return Installed::kNotSigned;
    std::error_code error;
    fs::create_directories(folder(), error);
    const bool isWritten =
        !error && replaceFile(folder() + name_, *program, fs::perms::owner_all) &&
        replaceFile(folder() + kDigestFile, digests, fs::perms::owner_read | fs::perms::owner_write);
    return isWritten ? Installed::kYes : Installed::kNotWritten;
}
