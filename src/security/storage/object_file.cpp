#include "security/storage/object_file.h"

namespace {

enum RecordCode : uint16_t { kObjectRecord = 2, kPathRecord = 3 };
constexpr std::string_view kSignature = "TCSO";
constexpr uint16_t kOldestFormat = 2, kFormat = 4;  // the last brought the server's word

}  // namespace

std::optional<ObjectFile> parseObjectFile(std::span<const uint8_t> bytes) {
    AmfDataReader in(bytes);
    const auto header = in.readRecordHeader();
    if (!header || header->code != kObjectRecord || header->length > in.remaining()) return std::nullopt;
    AmfDataReader record(in.readBytes(header->length));
    if (asText(record.readBytes(uint32_t(kSignature.size()))) != kSignature) return std::nullopt;
    const uint16_t format = record.readU16();
    if (format < kOldestFormat || format > kFormat) return std::nullopt;
    ObjectFile file;
    if (format == kFormat) file.serverWord = record.readU32();
    file.name = record.readString();
    file.data = record.readRest();
    return record.failed() ? std::nullopt : std::optional(file);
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

void endObjectFile(AmfDataWriter& out, const std::string& shortenedPath) {
    out.endRecord();
    if (shortenedPath.empty()) return;
    out.beginRecord(kPathRecord, AmfDataWriter::RecordForm::kLong);
    out.writeString(shortenedPath);
    out.endRecord();
}
