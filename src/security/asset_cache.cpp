/*
 * Keeps each component in a file named after its digest, with a record of its uses beside it under
 * the same name and another ending. Lookups and stores update the record, whose time and sharing
 * mark then decide what is evicted first. A noted total saves counting the folder on each store;
 * it is added to there and worked out anew when components go. Without a folder, or with a limit
 * of 0, nothing is found or stored.
 */
#include "security/asset_cache.h"

#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <filesystem>
#include <fstream>
#include <iterator>

#include "foundation/clock.h"
#include "foundation/noise.h"
#include "foundation/player_globals.h"
#include "platform/host/file.h"
#include "player/core/player.h"
#include "security/scoped_context.h"
#include "security/settings.h"

namespace fs = std::filesystem;

namespace {

constexpr uint64_t kBlock = 4096;
constexpr size_t kFolderLetters = 8;
constexpr size_t kNameBytes = 20;                       // of the digest
constexpr size_t kFileNameLength = kNameBytes * 2 + 4;  // with the ending
constexpr const char *kComponent = ".zmc", *kUses = ".heu", *kSizeFile = "cacheSize.txt";

// Rounds up to whole blocks and always past the size: 0 and 4095 bytes count as 4096, but 4096 as
// 8192.
uint64_t blocks(uint64_t size) {
    return (size / kBlock + 1) * kBlock;
}

std::string hexadecimal(std::string_view bytes) {
    std::string text;
    for (const char byte : bytes) {
        for (const int digit : {uint8_t(byte) >> 4, byte & 15}) text += "0123456789ABCDEF"[digit];
    }
    return text;
}

// Reads up to the first character that is no digit, so the zero byte at the end of the size file
// does no harm. Text without a number, or with one too large, gives 0.
template <class Number = uint64_t>
Number numberIn(std::string_view text) {
    Number value = 0;
    std::from_chars(text.data(), text.data() + text.size(), value);
    return value;
}

std::string readFile(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

// Nobody finds a file that is half written.
bool writeFile(const std::string& path, std::string_view bytes) {
    // The process number keeps players that share the folder from writing into the same unfinished
    // file; the rename then puts the whole file in place in one step.
    const std::string fresh = path + "." + std::to_string(getpid());
    std::ofstream file(fresh, std::ios::binary);
    file.write(bytes.data(), std::ssize(bytes));
    // Closing writes out what is still buffered, so `file` has to be tested after it: a full disk
    // may show only here.
    file.close();
    std::error_code error;
    if (file) fs::rename(fresh, path, error);
    if (file && !error) return true;
    fs::remove(fresh, error);
    return false;
}

std::string findFolder(const std::string& root) {
    std::error_code error;
    fs::create_directories(root, error);
    // An existing folder with a name of the right length is used again, so the cache outlives the
    // player. Only when there is none does a new random name get made.
    for (const fs::directory_entry& entry : fs::directory_iterator(root, error)) {
        if (entry.is_directory(error) && entry.path().filename().native().size() == kFolderLetters)
            return entry.path().native() + "/";
    }
    uint8_t random[kFolderLetters];
    if (error || !fillRandomSeed(random, sizeof random)) return {};
    std::string made = root;
    // The alphabet has 32 characters, which divides the 256 values of a byte evenly, so each is
    // equally likely.
    for (const uint8_t byte : random) made += "ABCDEFGHJKLMNPQRSTUVWXYZ23456789"[byte % 32];
    fs::create_directory(made, error);
    return error ? std::string() : made + "/";
}

}  // namespace

// Who has used a component: fields that end with a zero byte each.
struct AssetCache::Use {
    static Use read(const std::string& path) {
        const std::string text = readFile(path);
        std::vector<std::string> fields;
        for (size_t start = 0, end; (end = text.find('\0', start)) != text.npos; start = end + 1)
            fields.push_back(text.substr(start, end - start));
        // A missing or shortened file gives empty fields, which read as not shared, time 0, count
        // 0 and no digests. The fields below can then be indexed without a check.
        fields.resize(5);
        return {.isShared = fields[0] == "1",
                .time = numberIn(fields[1]),
                .count = numberIn(fields[2]),
                .digest = fields[3],
                .urlDigest = fields[4]};
    }
    std::string text() const {
        std::string all;
        for (const std::string& field : {std::string(isShared ? "1" : "0"), std::to_string(time),
                                         std::to_string(count), digest, urlDigest})
            all.append(field) += '\0';
        return all;
    }

    bool isShared = false;  // by several sites
    uint64_t time = 0;      // of the last one; milliseconds since 1970
    uint64_t count = 0;
    std::string digest, urlDigest;
};

AssetCache& AssetCache::of(Player& player) {
    if (!player.assetCache)
        player.assetCache =
            new AssetCache(host::folder(host::Folder::kData), [&player] { return limitFor(player); });
    return *player.assetCache;
}

// The first rule that applies wins: no reading of local files turns the cache off, then comes the
// configured size in megabytes, then the user's choice in kilobytes. A configured -1 becomes 0,
// which is off, while a negative choice means the default of 20 MB.
uint64_t AssetCache::limitFor(Player& player) {
    constexpr uint64_t kKilobyte = 1024, kMegabyte = 1 << 20, kDefault = 20 * kMegabyte;
    const Configuration& config = player.globals->config;
    if (config.localFileReadDisable) return 0;
    if (config.assetCacheSize) return uint64_t(std::max(*config.assetCacheSize, 0)) * kMegabyte;
    const int32_t chosen = componentCacheKilobytes(player);
    return chosen < 0 ? kDefault : uint64_t(chosen) * kKilobyte;
}

AssetCache::AssetCache(std::string dataFolder, std::function<uint64_t()> limit)
    : folder_(findFolder(std::move(dataFolder) + "/AssetCache/")), limit_(std::move(limit)) {}

// 20 bytes make 40 digits, and the ending adds 4: the 44 of kFileNameLength, by which
// removeStrangers() knows the cache's own files. An ending of another length would break that.
std::string AssetCache::pathOf(const Digest& digest, const char* ending) const {
    return folder_ + hexadecimal(digest.view().substr(0, kNameBytes)) + ending;
}

// --- Using it

std::string AssetCache::lookup(const Digest& digest, const std::string& url) {
    const std::string path = pathOf(digest, kComponent);
    std::error_code error;
    if (folder_.empty() || !limit_() || !fs::is_regular_file(path, error)) return {};
    noteUse(digest, url);
    return path;
}

void AssetCache::noteUse(const Digest& digest, const std::string& url) {
    const std::string path = pathOf(digest, kUses);
    Use use = Use::read(path);
    const std::string site = hexadecimal(Sha256::digest(url));
    // A new record has no `urlDigest`, so the first use does not count as sharing. Once a second
    // site has come the mark stays, even if all later uses are from one site.
    use.isShared |= !use.urlDigest.empty() && use.urlDigest != site;
    use.time = uint64_t(getTimeSince1970Ms());
    ++use.count;
    use.digest = hexadecimal(digest);
    use.urlDigest = site;
    writeFile(path, use.text());
}

void AssetCache::store(const Digest& digest, std::span<const uint8_t> message, const std::string& url) {
    const uint64_t limit = limit_(), size = blocks(message.size());
    if (folder_.empty() || !limit || message.empty()) return;
    const std::string path = pathOf(digest, kComponent);
    uint64_t used = usedSize();
    std::error_code error;
    // A component that is already there is neither written nor noted as used again, but the limit
    // is still enforced below.
    if (!fs::exists(path, error)) {
        if (size > limit || !writeFile(path, {reinterpret_cast<const char*>(message.data()), message.size()}))
            return;
        // A record left from an earlier copy would pass on its count and its sharing mark; without
        // it, noteUse() starts at 1.
        fs::remove(pathOf(digest, kUses), error);
        noteUse(digest, url);
        // The extra block is for the record. A message of 10000 bytes takes 3 blocks, so 12288 +
        // 4096 = 16384 are added.
        used += size + kBlock;
        writeFile(folder_ + kSizeFile, std::to_string(used) + '\0');
    }
    if (used > limit) shrink(used, limit);
}

void AssetCache::forget(const Digest& digest) {
    std::error_code error;
    if (folder_.empty() || !fs::remove(pathOf(digest, kComponent), error)) return;
    fs::remove(pathOf(digest, kUses), error);
    recount();
}

// --- Size

uint64_t AssetCache::usedSize() {
    if (folder_.empty()) return 0;
    const std::string noted = readFile(folder_ + kSizeFile);
    // The noted total is taken as it stands; the folder is counted only when there is no note.
    return noted.empty() ? recount() : numberIn(noted);
}

uint64_t AssetCache::recount() {
    uint64_t used = 0;
    std::error_code error;
    for (const fs::directory_entry& entry : fs::directory_iterator(folder_, error)) {
        const fs::path ending = entry.path().extension();
        const uint64_t size = entry.file_size(error);
        // The size file and files with other endings are left out of the total.
        if (!error && (ending == kComponent || ending == kUses)) used += blocks(size);
    }
    writeFile(folder_ + kSizeFile, std::to_string(used) + '\0');
    return used;
}

uint64_t AssetCache::enforceLimit() {
    const uint64_t limit = limit_(), used = usedSize();
    return used > limit ? shrink(used, limit) : used;
}

// Goes from the least painful step to the hardest, and on to the next only while the total is
// still above the limit itself: components of one site, then foreign files, then shared components
// too.
uint64_t AssetCache::shrink(uint64_t used, uint64_t limit) {
    used = evict(Victims::kUsedByOneSite, used, limit);
    if (used > limit) used = removeStrangers();
    return used > limit ? evict(Victims::kAll, used, limit) : used;
}

// Down to 60 per cent of the limit, the longest unused first.
uint64_t AssetCache::evict(Victims victims, uint64_t used, uint64_t limit) {
    std::vector<std::pair<uint64_t, fs::path>> candidates;
    std::error_code error;
    // Collects first and removes later, so that the folder does not change while it is being
    // walked.
    for (const fs::directory_entry& entry : fs::directory_iterator(folder_, error)) {
        if (entry.path().extension() != kUses) continue;
        const Use use = Use::read(entry.path());
        if (victims == Victims::kAll || !use.isShared) candidates.emplace_back(use.time, entry.path());
    }
    std::ranges::sort(candidates);
    // Going well below the limit keeps the next store from evicting again. With a limit of 1000000
    // and 1100000 used, 500000 must go: 31 components of 10000 bytes, at 16384 each with their
    // records. The difference is signed, as it can be negative.
    auto excess = int64_t(used) - int64_t(double(limit) * 0.6);
    for (auto& [time, path] : candidates) {
        if (excess <= 0) break;
        if (fs::remove(path, error)) excess -= kBlock;
        path.replace_extension(kComponent);
        const uint64_t size = fs::file_size(path, error);
        if (!error && fs::remove(path, error)) excess -= int64_t(blocks(size));
    }
    // Counts what is really left, since some removals may have failed and `excess` is only an
    // estimate.
    return recount();
}

// What does not have the name of a component or its record.
uint64_t AssetCache::removeStrangers() {
    std::error_code error;
    std::vector<fs::path> strangers;
    for (const fs::directory_entry& entry : fs::directory_iterator(folder_, error)) {
        // Unfinished files have a longer name, with the process number at the end. The size file,
        // with 13 letters, goes as well, and recount() writes it anew.
        if (entry.path().filename().native().size() != kFileNameLength) strangers.push_back(entry.path());
    }
    for (const fs::path& path : strangers) fs::remove(path, error);
    return recount();
}
