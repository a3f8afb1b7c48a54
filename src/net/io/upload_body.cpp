#include "net/io/upload_body.h"

#include <algorithm>
#include <string_view>

#include "foundation/clock.h"
#include "foundation/file_system.h"
#include "foundation/noise.h"

namespace {

std::string makeBoundary() {
    constexpr int kGroups = 10;
    std::string boundary(kGroups, '-');
    int32_t noise = int32_t(noiseHash(uint32_t(Moment::now().timestamp())));
    for (int i = 0; i < kGroups; ++i, noise >>= 3) {
        const int k = noise & 7;
        boundary += {char((k & 1 ? 'D' : 'a') + k), char((k & 2 ? 'F' : 'e') + k), char('0' + k)};
    }
    return boundary;
}

// A name must not end its place in the part's header.
std::string quoted(const std::string& name) {
    std::string text = "\"";
    for (const char c : name) {
        if (c == '"') {
            text += "%22";
        } else if (c == '\r') {
            text += "%0D";
        } else if (c == '\n') {
            text += "%0A";
        } else {
            text += c;
        }
    }
    return text + '"';
}

int copyFrom(std::string_view text, int64_t at, void* buffer, int size) {
    return int(text.copy(static_cast<char*>(buffer), size_t(size), size_t(at)));
}

}  // namespace

UploadBody::UploadBody(std::unique_ptr<PlatformFileStream> file, int64_t size, const std::string& name,
                       const std::string& field, const std::vector<Variable>& variables)
    : file_(std::move(file)), fileSize_(size), boundary_(makeBoundary()) {
    const std::string start = "--" + boundary_ + "\r\nContent-Disposition: form-data; name=";
    before_ = start + "\"Filename\"\r\n\r\n" + name + "\r\n";
    for (const auto& [key, value] : variables) before_ += start + quoted(key) + "\r\n\r\n" + value + "\r\n";
    before_ += start + quoted(field) + "; filename=" + quoted(name) +
               "\r\nContent-Type: application/octet-stream\r\n\r\n";
    behind_ = "\r\n" + start + "\"Upload\"\r\n\r\nSubmit Query\r\n--" + boundary_ + "--";
}

UploadBody::~UploadBody() = default;

int64_t UploadBody::size() const {
    return int64_t(before_.size()) + fileSize_ + int64_t(behind_.size());
}

int UploadBody::read(int64_t at, void* buffer, int size) {
    const int64_t fileStart = int64_t(before_.size()), fileEnd = fileStart + fileSize_;
    if (at < fileStart) return copyFrom(before_, at, buffer, size);
    if (at >= fileEnd) return copyFrom(behind_, at - fileEnd, buffer, size);
    int64_t position;
    uint32_t count = 0;
    const auto wanted = uint32_t(std::min<int64_t>(size, fileEnd - at));
    const bool isRead =
        file_->seek(at - fileStart, PlatformFile::kFromStart, position) && file_->read(buffer, wanted, count);
    return isRead && count ? int(count) : -1;  // it has become shorter: what is promised cannot be kept
}
