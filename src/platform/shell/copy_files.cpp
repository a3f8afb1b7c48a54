/*
 * Copies a file or a whole folder tree into a folder. copyFileSystemObject checks the request,
 * settles a clash of names and calls copyWhole, which runs the recursive copyItem and turns its
 * exceptions into an error code after removing what was copied so far. An object to be replaced is
 * first renamed out of the way, then deleted when the copy succeeds or renamed back when it fails.
 */
#include "platform/shell/copy_files.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>
#include <cstdio>
#include <fstream>

namespace {

namespace fs = std::filesystem;

// Looks at a link itself, so that one whose target is gone still counts as taking the name.
bool isThere(const fs::path& path) {
    std::error_code error;
    return fs::exists(fs::symlink_status(path, error));
}

// A free name in the same folder; the path itself when nine are taken.
fs::path numbered(const fs::path& path) {
    // For "a.txt" this tries "a 1.txt", then "a 2.txt", up to 9.
    for (int number = 1; number <= 9; ++number) {
        fs::path next = path.parent_path() /
                        (path.stem().string() + " " + std::to_string(number) + path.extension().string());
        if (!isThere(next)) return next;
    }
    return path;
}

// Climbs from the real path of the folder to the root. Copying /a into /a/b is noticed when the
// climb reaches /a; without this the copy would keep descending into itself.
bool isInside(fs::path folder, const fs::path& top) {
    std::error_code error;
    for (folder = fs::canonical(folder, error); !error; folder = folder.parent_path()) {
        if (fs::equivalent(folder, top, error)) return true;
        if (folder == folder.root_path()) return false;
    }
    return false;
}

void copyTimes(const fs::path& from, const fs::path& to) {
    struct stat status;
    if (lstat(from.c_str(), &status) != 0) return;
    const timespec times[] = {status.st_atim, status.st_mtim};
    utimensat(AT_FDCWD, to.c_str(), times, AT_SYMLINK_NOFOLLOW);
}

// For disks that know no permissions, like most USB sticks: there the library copies nothing.
std::error_code copyBytes(const fs::path& from, const fs::path& to) {
    std::ifstream source(from, std::ios::binary);
    std::ofstream copy(to, std::ios::binary);
    // Streams tell only that they failed. The reason is what a system call leaves in errno, or EIO
    // when none sets it.
    errno = EIO;
    // Inserting an empty buffer counts as a failure, so an empty file must skip it.
    if (source.peek() != EOF) copy << source.rdbuf();
    // Writes out what is still buffered, so a full disk may show only here.
    copy.close();
    return copy ? std::error_code() : std::error_code(errno, std::generic_category());
}

// The library calls a full disk a broken one, and leaves the system's own word.
void copyFile(const fs::path& from, const fs::path& to) {
    std::error_code error;
    errno = EIO;
    fs::copy_file(from, to, error);
    if (error == std::errc::io_error) error.assign(errno, std::generic_category());
    if (error == std::errc::operation_not_permitted) error = copyBytes(from, to);
    if (error) throw fs::filesystem_error("", error);
}

void copyItem(const fs::path& from, const fs::path& to, const fs::file_status& status) {
    if (fs::is_symlink(status)) {
        fs::copy_symlink(from, to);
    } else if (fs::is_directory(status)) {
        fs::create_directory(to);
        for (const fs::directory_entry& entry : fs::directory_iterator(from))
            copyItem(entry.path(), to / entry.path().filename(), entry.symlink_status());
        fs::permissions(to, status.permissions());  // last: it may forbid to write
    } else if (fs::is_regular_file(status)) {
        copyFile(from, to);
    }  // pipes and devices hold nothing to copy
    // After the content, because each new entry changes a folder's time.
    copyTimes(from, to);
}

std::error_code copyWhole(const fs::path& from, const fs::path& to) {
    try {
        // The status here follows links: a link given as the source is copied as what it points
        // to, while links inside a folder stay links.
        copyItem(from, to, fs::status(from));
        return {};
    } catch (const fs::filesystem_error& failure) {
        std::error_code ignored;
        // The target must be a free name on entry, or this would delete something that was there
        // before.
        fs::remove_all(to, ignored);
        return failure.code();
    }
}

}  // namespace

std::error_code copyFileSystemObject(const fs::path& source, const fs::path& folder, OnClash onClash,
                                     const std::string& newName, fs::path* copy) {
    std::error_code error;
    if (!fs::is_directory(folder, error)) return std::make_error_code(std::errc::not_a_directory);
    if (!isThere(source)) return std::make_error_code(std::errc::no_such_file_or_directory);
    if (fs::is_directory(source, error) && isInside(folder, source))
        return std::make_error_code(std::errc::invalid_argument);

    fs::path target = folder / (newName.empty() ? source.filename() : fs::path(newName)), old;
    if (isThere(target)) {
        // Source and target are one object. Replacing would move it away before it could be read.
        if (fs::equivalent(source, target, error)) return std::make_error_code(std::errc::file_exists);
        if (onClash == OnClash::kNumber) target = numbered(target);
        if (onClash == OnClash::kReplace) {
            // In the same folder, so that the rename moves no data. The cut keeps the name to 210
            // bytes with its prefix, below the usual limit of 255.
            old = folder / (".DeleteMe " + target.filename().string().substr(0, 200));
            fs::rename(target, old, error);
            if (error) return error;
        }
        // Still taken when all nine numbers are, or when onClash asks neither to number nor to
        // replace.
        if (isThere(target)) return std::make_error_code(std::errc::file_exists);
    }
    const std::error_code result = copyWhole(source, target);
    if (!old.empty()) result ? fs::rename(old, target, error) : void(fs::remove_all(old, error));
    if (!result && copy) *copy = target;
    return result;
}
