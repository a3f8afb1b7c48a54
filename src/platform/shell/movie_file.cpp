/*
 * Judges whether a path can be played as a movie, and turns a pipe into a file that can.
 * problemOfFile goes from cheap questions to dearer ones and answers with the first obstacle as a
 * sentence for the user. copyOfPipe drains the pipe into a temporary file and answers its path, or
 * an empty string once it has deleted a copy that could not be written.
 */
#include "platform/shell/movie_file.h"

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <memory>
#include <vector>

#include "foundation/platform_path.h"
#include "platform/host/file.h"
#include "platform/shell/file_system.h"
#include "player/movie/content_kind.h"
#include "vm1/object/ork1_object.h"

using File = std::unique_ptr<std::FILE, int (*)(std::FILE*)>;

std::string problemOfFile(const std::string& path) {
    std::error_code error;  // no path, or a start folder that has been deleted
    const std::filesystem::path absolute = std::filesystem::absolute(path, error);
    const std::string found = error ? "" : host::existingPath(absolute);
    if (found.empty()) return "There is no such file.";
    if (std::filesystem::is_directory(found, error)) return "It is a folder.";
    // This has to come before fopen, which would wait on a pipe until somebody writes to it.
    if (!std::filesystem::is_regular_file(found, error)) return "It is a pipe or device. Save it as a file.";
    const File file(std::fopen(found.c_str(), "rb"), std::fclose);
    if (!file) return errno == EACCES ? "You may not read it." : std::strerror(errno);
    uint8_t head[8];
    const size_t count = std::fread(head, 1, sizeof head, file.get());
    if (std::ferror(file.get())) return "It cannot be read: " + std::string(std::strerror(errno)) + ".";
    // A file shorter than eight bytes is no read error; only the bytes that came are judged.
    return contentKindOf(head, uint32_t(count)) == Movie::kNothing ? "It is no movie." : "";
}

bool isPipe(const std::string& path) {
    std::error_code error;
    return std::filesystem::is_fifo(path, error);
}

std::string copyOfPipe(const std::string& path, PlatformFileSystem& files) {
    PlatformPath copy;
    if (!files.makeTempFilePath(copy, ".zmv")) return "";
    const File pipe(std::fopen(path.c_str(), "rb"), std::fclose);
    const File file(std::fopen(copy.native(), "wb"), std::fclose);
    std::vector<uint8_t> piece(1 << 16);
    uint64_t size = 0;
    while (pipe && file && size < MovieBytes::kMaxSize) {
        const size_t count = std::fread(piece.data(), 1, piece.size(), pipe.get());
        // Only the first piece is tested, while `size` is still 0. What does not begin like a
        // movie is given up after that piece.
        const bool isMovie = size || contentKindOf(piece.data(), uint32_t(count)) != Movie::kNothing;
        // fread waits for a full piece, so fewer than 65536 bytes mean the end of the pipe or an
        // error.
        if (std::fwrite(piece.data(), 1, count, file.get()) < count || count < piece.size() || !isMovie)
            break;
        size += count;
    }
    // Buffered bytes may fail only when flushed, as on a full disk, so success is known only after
    // this.
    if (file && std::fflush(file.get()) == 0 && !std::ferror(file.get())) return copy.native();
    files.deleteFile(copy);
    return "";
}
