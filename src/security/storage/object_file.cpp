/*
 * Reads and writes the records of a stored object's file. A writer calls beginObjectFile(), writes
 * the data, and then calls endObjectFile(), which closes the object's record and adds the others.
 * Reading takes the object's record first and refuses the file if that is damaged.
 */
#include "security/storage/object_file.h"

namespace {

enum RecordCode : uint16_t { kObjectRecord = 2, kPathRecord = 3, kUnreadRecord = 4 };
constexpr std::string_view kSignature = "TCSO";
constexpr uint16_t kOldestFormat = 2, kFormat = 4;  // the last brought the server's word

}  // namespace

std::optional<ObjectFile> parseObjectFile(std::span<const uint8_t> bytes) {
    AmfDataReader in(bytes);
    const auto header = in.readRecordHeader();
    // The length is checked against what is there before anything is read by it.
    if (!header || header->code != kObjectRecord || header->length > in.remaining()) return std::nullopt;
    AmfDataReader record(in.readBytes(header->length));
    if (asText(record.readBytes(uint32_t(kSignature.size()))) != kSignature) return std::nullopt;
    const uint16_t format = record.readU16();
    if (format < kOldestFormat || format > kFormat) return std::nullopt;
    ObjectFile file;
    // Older formats lack this word, and it stays 0.
    if (format == kFormat) file.serverWord = record.readU32();
    file.name = record.readString();
    // Name and data are views, so the caller must keep `bytes` for as long as it uses them; unread
    // data are copied.
    file.data = record.readRest();
    // One test covers all reads above.
    if (record.failed()) return std::nullopt;
    while (const auto next = in.readRecordHeader()) {
        AmfDataReader unread(in.readBytes(next->length));
        // Records of other kinds, such as the path, are passed over.
        if (next->code != kUnreadRecord) continue;
        const uint32_t readMembers = unread.readU32();
        const std::span<const uint8_t> data = unread.readRest();
        if (!data.empty()) file.unread.push_back({readMembers, {data.begin(), data.end()}});
    }
    return file;
}

std::string shortenedPathIn(std::span<const uint8_t> bytes) {
    AmfDataReader in(bytes);
    while (const auto header = in.readRecordHeader()) {
        if (header->code == kPathRecord) return std::string(in.readString());
        in.skip(header->length);
    }
    return {};
}

void beginObjectFile(AmfDataWriter& out, uint32_t serverWord, const std::string& name) {
    out.beginRecord(kObjectRecord, AmfDataWriter::RecordForm::kLong);
    out.writeBytes(asBytes(kSignature));
    out.writeU16(kFormat);
    out.writeU32(serverWord);
    out.writeString(name);
}

void endObjectFile(AmfDataWriter& out, const std::string& shortenedPath, std::span<const UnreadData> unread) {
    // Closes the record that beginObjectFile() opened.
    out.endRecord();
    if (!shortenedPath.empty()) {
        out.beginRecord(kPathRecord, AmfDataWriter::RecordForm::kLong);
        out.writeString(shortenedPath);
        out.endRecord();
    }
    for (const auto& [readMembers, data] : unread) {
        out.beginRecord(kUnreadRecord, AmfDataWriter::RecordForm::kLong);
        out.writeU32(readMembers);
        out.writeBytes(data);
        out.endRecord();
    }
}
