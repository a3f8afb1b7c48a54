#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

class PlatformFileStream;

// The bytes of a media file, which may still be arriving. One thread appends while another reads; what is
// stored never changes.
class MediaDataSource {
  public:
    static constexpr uint64_t kUnknownLength = UINT64_MAX;

    virtual ~MediaDataSource() = default;

    bool append(std::span<const uint8_t> data);          // false: there is no room
    bool read(uint64_t offset, std::span<uint8_t> out);  // false unless all of it is there
    // Appends them to `out`. Asks for no memory for bytes that are not there.
    bool readOnto(uint64_t offset, uint64_t count, std::vector<uint8_t>& out);

    uint64_t size() const { return size_; }  // so far
    bool holds(uint64_t offset, uint64_t count) const { return count <= size_ && offset <= size_ - count; }

    // What the whole file will have: as declared, and in the end what has come.
    uint64_t totalLength() const { return totalLength_; }
    void declareLength(uint64_t length) { totalLength_ = length; }
    void finish() { totalLength_ = size(); }
    bool willHold(uint64_t offset, uint64_t count) const {
        const uint64_t total = totalLength_;
        return count <= total && offset <= total - count;
    }

  protected:
    void setSize(uint64_t size) { size_ = size; }

  private:
    // Under the lock; a read lies inside what is stored, a write at its end.
    virtual bool readAt(uint64_t offset, std::span<uint8_t> out) = 0;
    virtual bool writeAt(uint64_t offset, std::span<const uint8_t> data) = 0;

    std::mutex lock_;
    std::atomic<uint64_t> size_ = 0, totalLength_ = kUnknownLength;
};

// In pages, so that a long download never moves what it has stored. At most 4 GiB.
class MediaMemorySource final : public MediaDataSource {
  private:
    static constexpr uint64_t kPageSize = 256 * 1024, kMostPages = 16384;

    bool readAt(uint64_t offset, std::span<uint8_t> out) override;
    bool writeAt(uint64_t offset, std::span<const uint8_t> data) override;

    std::vector<std::unique_ptr<uint8_t[]>> pages_;
};

// A local file, or the temporary file of a download.
class MediaFileSource final : public MediaDataSource {
  public:
    explicit MediaFileSource(std::unique_ptr<PlatformFileStream> file);
    ~MediaFileSource() override;

  private:
    bool readAt(uint64_t offset, std::span<uint8_t> out) override;
    bool writeAt(uint64_t offset, std::span<const uint8_t> data) override;
    bool seekTo(uint64_t offset);

    const std::unique_ptr<PlatformFileStream> file_;
};
