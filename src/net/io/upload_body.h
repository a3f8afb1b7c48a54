#pragma once

#include <memory>
#include <string>
#include <vector>

#include "net/io/file_job.h"
#include "player/core/url_request.h"

// A file and some variables as a form that a browser would send. The file is opened when its turn comes, and
// read as it goes out: hundreds may wait for a server.
class UploadBody : public SentBody {
  public:
    using Variable = std::pair<std::string, std::string>;

    // The file is not empty, and has `size` bytes.
    UploadBody(FileJob::Open open, int64_t size, const std::string& name, const std::string& field,
               const std::vector<Variable>& variables);
    ~UploadBody() override;

    std::string contentType() const { return "multipart/form-data; boundary=" + boundary_; }

    int64_t size() const override;
    int read(int64_t at, void* buffer, int size) override;  // from the start to the end

  private:
    int readFile(int64_t at, void* buffer, int size);

    const FileJob::Open open_;
    const int64_t fileSize_;
    std::unique_ptr<FileJob> file_;
    std::vector<uint8_t> piece_;  // of it, and where it begins
    int64_t pieceStart_ = 0;
    const std::string boundary_;
    std::string before_, behind_;
};
