/*
 * Writes into a temporary file and puts it in place by a rename in commit(); until that succeeds,
 * the destructor removes it.
 */
#include "net/io/save_file.h"

#include "foundation/file_system.h"
#include "foundation/platform_path.h"
#include "platform/host/file.h"

SaveFile::SaveFile(FileSystem& files, const std::string& path) : files_(files), path_(path) {}

SaveFile::~SaveFile() {
    writer_.reset();
    if (!temporary_.empty()) files_.deleteFile(PlatformPath(temporary_.c_str()));
}

bool SaveFile::open() {
    // A failure is final: the file is not tried again.
    if (failed_ || writer_) return !failed_;
    temporary_ = host::createSuccessor(path_);
    if (!temporary_.empty())
        writer_.reset(files_.openForWrite(PlatformPath(temporary_.c_str()), FileSystem::kAppend));
    failed_ = !writer_;
    return !failed_;
}

bool SaveFile::write(const void* bytes, uint32_t count) {
    if (open()) failed_ = !writer_->write(bytes, count);
    return !failed_;
}

bool SaveFile::commit(const std::string& dataUrl, const std::string& originUrl) {
    // Also makes the file when nothing was written, so that empty content is saved too.
    if (!open()) return false;
    writer_.reset();
    const PlatformPath temporary(temporary_.c_str()), place(path_.c_str());
    files_.setQuarantine(temporary, PlatformPath(dataUrl.c_str()), PlatformPath(originUrl.c_str()));
    if (!files_.rename(place, temporary)) return false;
    // With the name gone, the destructor leaves the file alone; after a failed rename it still
    // deletes the temporary one.
    temporary_.clear();
    return true;
}
