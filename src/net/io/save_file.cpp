#include "net/io/save_file.h"

#include "foundation/file_system.h"
#include "foundation/platform_path.h"

SaveFile::SaveFile(FileSystem& files, const std::string& path) : files_(files) {
    PlatformPath place(path.c_str());
    files.resolve(place);  // a link keeps leading to its file
    path_ = place.utf8();
}

SaveFile::~SaveFile() {
    writer_.reset();
    if (!temporary_.empty()) files_.deleteFile(PlatformPath(temporary_.c_str()));
}

// Beside the other file, so that it can take its place in one step.
bool SaveFile::open() {
    constexpr int kTries = 1000;
    if (failed_ || writer_) return !failed_;
    const std::string folder = path_.substr(0, path_.rfind('/') + 1);
    for (int i = 0; i < kTries && !writer_; ++i) {
        const std::string name = folder + ".zindo-" + std::to_string(i) + ".part";
        if (files_.exists(PlatformPath(name.c_str()))) continue;
        writer_.reset(files_.openForWrite(PlatformPath(name.c_str()), FileSystem::kReplace));
        if (!writer_) break;
        temporary_ = name;
    }
    failed_ = !writer_;
    return !failed_;
}

bool SaveFile::write(const void* bytes, uint32_t count) {
    if (open()) failed_ = !writer_->write(bytes, count);
    return !failed_;
}

bool SaveFile::commit(const std::string& dataUrl, const std::string& originUrl) {
    if (!open()) return false;
    writer_.reset();
    const PlatformPath temporary(temporary_.c_str()), place(path_.c_str());
    files_.setQuarantine(temporary, PlatformPath(dataUrl.c_str()), PlatformPath(originUrl.c_str()));
    if (!files_.rename(place, temporary)) return false;
    temporary_.clear();
    return true;
}
