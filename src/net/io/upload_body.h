#pragma once

#include <memory>
#include <string>
#include <vector>

#include "player/core/url_request.h"

class PlatformFileStream;

// A file and some variables as a form that a browser would send. The file is read as it goes out.
class UploadBody : public SentBody {
  public:
    using Variable = std::pair<std::string, std::string>;

    // `file` is not empty, and has `size` bytes.
    UploadBody(std::unique_ptr<PlatformFileStream> file, int64_t size, const std::string& name,
               const std::string& field, const std::vector<Variable>& variables);
    ~UploadBody() override;

    std::string contentType() const { return "multipart/form-data; boundary=" + boundary_; }

    int64_t size() const override;
    int read(int64_t at, void* buffer, int size) override;

  private:
    const std::unique_ptr<PlatformFileStream> file_;
    const int64_t fileSize_;
    const std::string boundary_;
    std::string before_, behind_;
};
