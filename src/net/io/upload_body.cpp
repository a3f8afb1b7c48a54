/*
 * Presents a form as one run of bytes whose length is known before the file is opened: the text
 * before it, the file, and the closing text. read() picks the part by the offset and stops at its
 * end, so a caller gets less than it asked for at each seam and comes again. A FileJob brings the
 * file in pieces, of which only the latest is kept.
 */
#include "net/io/upload_body.h"

#include <algorithm>
#include <optional>
#include <string_view>

#include "foundation/clock.h"
#include "foundation/noise.h"

namespace {

// Ten hyphens and ten groups of three characters, 40 in all. Each group uses three bits of the
// noise, 30 of its 32: for k = 5 it is 'D' + 5, 'e' + 5 and '0' + 5, so "Ij5".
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
    // The copy is cut at the end of the text. An offset just at the end gives 0, but one beyond it
    // would throw.
    return int(text.copy(static_cast<char*>(buffer), size_t(size), size_t(at)));
}

}  // namespace

UploadBody::UploadBody(FileJob::Open open, int64_t size, const std::string& name, const std::string& field,
                       const std::vector<Variable>& variables)
    : open_(std::move(open)), fileSize_(size), boundary_(makeBoundary()) {
    const std::string start = "--" + boundary_ + "\r\nContent-Disposition: form-data; name=";
    before_ = start + "\"Filename\"\r\n\r\n" + name + "\r\n";
    for (const auto& [key, value] : variables) before_ += start + quoted(key) + "\r\n\r\n" + value + "\r\n";
    before_ += start + quoted(field) + "; filename=" + quoted(name) +
               "\r\nContent-Type: application/octet-stream\r\n\r\n";
    // The variables' parts end with their own line break, the file's bytes do not: the break that
    // the next boundary needs stands here.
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
    // Cut at the size given at the start, so a file that has grown meanwhile does not push more
    // into the body than size() has told.
    return readFile(at - fileStart, buffer, int(std::min<int64_t>(size, fileEnd - at)));
}

int UploadBody::readFile(int64_t at, void* buffer, int size) {
    constexpr uint32_t kPiece = 512 * 1024;
    if (!file_) file_ = FileJob::load(open_, kPiece);
    if (at == pieceStart_ + int64_t(piece_.size())) {
        // Asked before the piece is taken. If the job ended between the two calls the other way
        // round, a piece that was only late would look like a failure; this way the answer is 0,
        // nothing yet, and the caller tries again.
        const FileJob::State state = file_->state();
        std::optional<std::vector<uint8_t>> next = file_->takePiece();
        // It has become shorter: what is promised cannot be kept.
        if (!next) return state == FileJob::kRunning ? 0 : -1;
        pieceStart_ = at;
        piece_ = std::move(*next);
    }
    // Earlier pieces are gone, so the file cannot be read again from the start.
    if (at < pieceStart_) return -1;
    const auto from = piece_.begin() + (at - pieceStart_);
    const auto count = std::min<int64_t>(size, piece_.end() - from);
    std::copy_n(from, count, static_cast<uint8_t*>(buffer));
    return int(count);
}
