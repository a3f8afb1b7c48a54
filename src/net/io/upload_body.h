#pragma once

#include <memory>
#include <string>
#include <vector>

#include "player/core/url_request.h"

class FileJob;

// A file and some variables as a form that a browser would send. The file is read as it goes out.
class UploadBody : public SentBody {
  public:
    using Variable = std::pair<std::string, std::string>;

    // The length of `file` is known, and not 0.
    UploadBody(std::unique_ptr<FileJob> file, const std::string& name, const std::string& field,
               const std::vector<Variable>& variables);
    ~UploadBody() override;

    std::string contentType() const { return "multipart/form-data; boundary=" + boundary_; }

    int64_t size() const override;
    int read(int64_t at, void* buffer, int size) override;  // from the start to the end

  private:
    int readFile(int64_t at, void* buffer, int size);

    const std::unique_ptr<FileJob> file_;
    std::vector<uint8_t> piece_;  // of it, and where it begins
    int64_t pieceStart_ = 0;
    const std::string boundary_;
    std::string before_, behind_;
};
