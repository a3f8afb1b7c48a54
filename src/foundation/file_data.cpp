/*
 * Reads or writes a whole file through a FileSystem and holds the open file in a unique_ptr, so
 * that every return closes it. Both readers ask for the size first and then share one loop that
 * accepts nothing less than the full count. The length they report stays 0 unless that loop
 * succeeds.
 */
#include "foundation/file_data.h"

#include <algorithm>
#include <memory>

#include "foundation/file_system.h"
#include "memory/plain_heap.h"

namespace {

bool readAll(PlatformFile& file, char* data, uint32_t length) {
    // One read may deliver less than asked, so the next goes on behind it. A length of 0 succeeds
    // without a read.
    for (uint32_t at = 0, count = 0; at < length; at += count) {
        if (!file.read(data + at, length - at, count) || count == 0) {
            return false;
        }
    }
    return true;
}

}  // namespace

char* readFile(FileSystem& files, const PlatformPath& path, uint32_t& size) {
    size = 0;
    std::unique_ptr<PlatformFileStream> file(files.openForRead(path));
    int64_t length = 0;
    if (!file || !file->getSize(length)) {
        return nullptr;
    }
    std::unique_ptr<char[]> data(allocBytes(size_t(length) + 2));
    if (!data || !readAll(*file, data.get(), uint32_t(length))) {
        return nullptr;
    }
    size = uint32_t(length);
    data[size] = data[size + 1] = 0;
    return data.release();
}

bool readFileData(FileSystem& files, const PlatformPath& path, void* data, uint32_t room, uint32_t& length) {
    length = 0;
    std::unique_ptr<PlatformFileStream> file(files.openForRead(path));
    int64_t size = 0;
    if (!file || !file->getSize(size)) {
        return false;
    }
    // Compared in 64 bits before narrowing, so a size beyond uint32_t gives the room and does not
    // wrap.
    uint32_t wanted = uint32_t(std::min<int64_t>(size, room));
    if (!readAll(*file, static_cast<char*>(data), wanted)) {
        return false;
    }
    length = wanted;
    return true;
}

bool writeFileData(FileSystem& files, const PlatformPath& path, const void* data, uint32_t length) {
    std::unique_ptr<PlatformFileWriter> file(files.openForWrite(path, FileSystem::kReplace));
    return file && file->write(data, length);
}
