/*
 * Makes a program that carries its own movie, and finds that movie again when such a program runs.
 * A projector is a copy of the running program followed by the movie, its origin and a Trailer
 * with their lengths. findOwnMovie() reads this from the end backwards, so both it and
 * writeProjector() must keep to the same order. The functions that write return an empty string on
 * success, else the reason for the failure.
 */
#include "platform/shell/projector.h"

#include <sys/stat.h>

#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <memory>
#include <vector>

#include "platform/host/file.h"
#include "platform/shell/copy_files.h"
#include "platform/shell/movie_file.h"

namespace {

namespace fs = std::filesystem;

// Stands at the very end, where it can be found without knowing the program's size. It is written
// just as it lies in memory, so with another layout the projectors made before would no longer be
// recognized.
struct Trailer {
    char mark[8];
    uint64_t length, originLength;
};
constexpr char kMark[] = "ZMVmovie", kEnding[] = ".app";
constexpr char kProgram[] = "/proc/self/exe";  // leads to it also when an update has taken its name

// For a projector that comes in the place of this new file. Whoever may read it may run it.
fs::perms permissionsFor(const fs::path& newFile, const std::string& movieFile) {
    std::error_code error;  // a file that is not there forbids nothing
    const fs::perms readers =
        fs::status(newFile, error).permissions() &
        (fs::status(host::existingPath(movieFile), error).permissions() | fs::perms::owner_all);
    // Moves each right to read onto the right to run. A new file with 0644 and a movie with 0640
    // leave 0640, and the projector gets 0750: whoever may not read the movie cannot read it here
    // either.
    return readers | fs::perms((unsigned(readers) & 0444) >> 2);
}

}  // namespace

std::string programPath() {
    std::error_code error;
    return fs::read_symlink(kProgram, error);
}

std::optional<ProjectorMovie> findOwnMovie() {
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> program(std::fopen(kProgram, "rb"), std::fclose);
    Trailer trailer;
    if (!program || std::fseek(program.get(), -long{sizeof trailer}, SEEK_END) != 0) return {};
    // This is where the trailer begins. In a file of 1000 bytes it is 976; an origin of 16 bytes
    // brings `end` down to 960, and a movie of 500 bytes then starts at 460. Each length is
    // compared before it is subtracted, as the numbers have no sign and would wrap.
    auto end = static_cast<uint64_t>(std::ftell(program.get()));
    if (std::fread(&trailer, sizeof trailer, 1, program.get()) != 1 ||
        std::memcmp(trailer.mark, kMark, sizeof trailer.mark) != 0 || trailer.originLength > end ||
        trailer.length > (end -= trailer.originLength) || trailer.length > INT32_MAX) {
        return {};
    }
    std::string origin(trailer.originLength, '\0');
    std::fseek(program.get(), long(end), SEEK_SET);
    if (std::fread(origin.data(), 1, origin.size(), program.get()) != origin.size()) return {};
    return ProjectorMovie{end - trailer.length, uint32_t(trailer.length), std::move(origin)};
}

std::string projectorPath(const std::string& path) {
    constexpr size_t kLongest = 255, kEndingLength = sizeof kEnding - 1;
    if (path.ends_with(kEnding)) return path;
    std::string name = fs::path(path).filename();
    if (name.size() > kLongest - kEndingLength) {
        // This is the first byte to be dropped. If a character of two bytes lies at 250 and 251,
        // byte 251 continues it, so the cut moves to 250 and the character goes as a whole.
        size_t end = kLongest - kEndingLength;
        while (end > 0 && (name[end] & 0xC0) == 0x80) --end;  // between characters
        name.resize(end);
    }
    return fs::path(path).parent_path() / (name + kEnding);
}

// The program is copied and completed elsewhere: a projector that is there works.
std::string writeProjector(const std::string& path, std::span<const uint8_t> movie, const std::string& origin,
                           const std::string& movieFile) {
    std::error_code error, ignored;
    const fs::path folder = host::createSuccessor(fs::absolute(path, error));
    if (folder.empty()) return std::strerror(errno);
    const fs::perms permissions = permissionsFor(folder, movieFile);
    // A closed folder takes the place of that empty file. Who has opened the mere program could else read on
    // when the movie comes into it.
    fs::remove(folder, error);
    if (mkdir(folder.c_str(), S_IRWXU) != 0) return std::strerror(errno);
    const fs::path unfinished = folder / "projector";
    error = copyFileSystemObject(kProgram, folder, OnClash::kFail, unfinished.filename());

    const std::optional<ProjectorMovie> own = findOwnMovie();
    // The running program may be a projector itself. Its own movie and trailer are cut off, so
    // that the new one carries a single movie.
    if (own && !error) fs::resize_file(unfinished, own->start, error);
    if (!error) {
        std::ofstream file(unfinished, std::ios::binary | std::ios::app);
        Trailer trailer{{}, movie.size(), origin.size()};
        std::memcpy(trailer.mark, kMark, sizeof trailer.mark);
        file.write(reinterpret_cast<const char*>(movie.data()), std::streamsize(movie.size()));
        file << origin;
        file.write(reinterpret_cast<const char*>(&trailer), sizeof trailer);
        // The last bytes may be written only now, so the stream is checked after closing.
        file.close();
        if (!file) error = std::make_error_code(std::errc::no_space_on_device);
    }
    fs::permissions(unfinished, permissions, ignored);  // some disks know none
    // Until this step a projector that was there stays untouched. The permissions are set before
    // it, so the new one appears with them.
    if (!error) fs::rename(unfinished, path, error);
    // Taken before the folder is removed; that clean-up follows success and failure alike and must
    // not change the answer.
    const std::string reason = error ? error.message() : "";
    fs::remove_all(folder, ignored);
    return reason;
}

// The name comes from the movie's: "a.swf" becomes "a.swf.prj.app". `projector` is set before
// anything is written, so it also names a projector that failed, but it is left alone when the
// movie itself has a problem.
std::string writeProjectorOf(const std::string& moviePath, std::string* projector) {
    const std::string problem = problemOfFile(moviePath);
    if (!problem.empty()) return problem;
    std::error_code error;
    const std::string absolute = fs::absolute(moviePath, error);
    std::ifstream file(host::existingPath(absolute), std::ios::binary);
    const std::vector<char> movie{std::istreambuf_iterator<char>(file), {}};
    *projector = projectorPath(moviePath + ".prj");
    return writeProjector(*projector, {reinterpret_cast<const uint8_t*>(movie.data()), movie.size()}, "",
                          absolute);
}
