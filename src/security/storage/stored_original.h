#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "security/storage/stored_members.h"

// A file in AMF3 that the first machine's data were read from. It has no word for byte arrays and for the
// types of vectors. So its objects are held against those that they show, and what the movie has not changed
// is written as it was stored, however deep it lies within what it has changed.
class StoredOriginal {
  public:
    explicit StoredOriginal(std::span<const uint8_t> data);

    bool isWhole() const { return stored_.isWhole; }  // the first so many members could be read
    uint32_t memberCount() const { return uint32_t(stored_.all.size()); }
    const std::vector<uint8_t>& inAmf0() const { return inAmf0_; }  // as the machine reads them

    // Data in AMF0 and the objects that its numbers name. These must stay alive as long as this.
    struct Image {
        std::span<const uint8_t> data;
        std::vector<const void*> objects;
    };
    // `read`: the objects made of inAmf0(). `image`: how the machine writes them, still unchanged.
    void setShown(std::span<const void* const> read, const Image& image);
    bool isShown() const { return shown_ != nullptr; }

    // The data as they are now. Nothing: they cannot be written so.
    std::optional<std::vector<uint8_t>> withChanges(const Image& now) const;

  private:
    class Merge;
    struct Known {
        const AmfValue* stored;
        const AmfValue* shown = nullptr;  // null: it was not
    };

    const std::vector<uint8_t> data_;
    const StoredMembers stored_;
    std::vector<uint8_t> inAmf0_;
    std::vector<const AmfValue*> readNodes_;  // of stored_, by their numbers in inAmf0_

    std::unordered_map<const void*, Known> known_;  // by the machine's objects
    std::vector<uint8_t> shownData_;
    std::unique_ptr<StoredMembers> shown_;
};
