#pragma once

#include <cstring>
#include <span>

#include "api/utils/data_io.h"
#include "memory/collected_list.h"
#include "vm2/classes/arrays/bytes.h"
#include "vm2/core/domain.h"

namespace ork2 {

// Bytes and a position in them, which may lie behind their end: writing there grows them with zeros.
//
// They lie in collected memory and move when they grow. A span of them is for the script thread, and valid
// until the next change of the length, so not beyond a call of a script.
class ByteArrayObject final : public BytesObject,
                              public DataInput,
                              public DataOutput,
                              public DomainMemoryProvider {
  public:
    // An instance of a class that is linked to binary data starts with them.
    ByteArrayObject(VTable* vtable, ScriptObject* prototype);

    static ApiClass classId();
    static ByteArrayObject* make(PlayerToplevel& top, std::span<const uint8_t> bytes = {});  // at position 0

    std::span<uint8_t> bytes() { return bytes_.numbers(); }
    std::span<const uint8_t> bytes() const { return bytes_.view(); }
    uint32_t length() const { return bytes_.size(); }

    // Both throw MemoryError, or RangeError 1506 when domain memory would become too small, and pull the
    // position back to the end. `bytes` are not these.
    void setLength(uint64_t length);
    void assign(std::span<const uint8_t> bytes);

    DataFormat& dataFormat() override { return format_; }
    uint32_t bytesAvailable() const override { return position < length() ? length() - position : 0; }
    void read(std::span<uint8_t> out) override {
        if (!out.empty()) std::memmove(out.data(), bytes().data() + position, out.size());
        position += uint32_t(out.size());
    }
    std::span<const uint8_t> window() const override { return bytes().last(bytesAvailable()); }
    void skip(uint32_t count) override { position += count; }
    void write(std::span<const uint8_t> data) override {  // which may be its own
        if (data.empty()) return;
        if (data.size() > bytesAvailable()) return writeBeyondEnd(data);
        std::memmove(bytes().data() + position, data.data(), data.size());
        position += uint32_t(data.size());
    }

    bool subscribe(Domain* domain) override;
    void unsubscribe(Domain* domain) override;
    ScriptObject* scriptObject() override { return this; }

    bool hasPlainProperties() const override { return false; }
    Atom getAtomProperty(Atom name) override;
    void setAtomProperty(Atom name, Atom value) override;
    bool hasAtomProperty(Atom name) override;
    void setMultinameProperty(const Multiname& name, Atom value) override;
    bool hasMultinameProperty(const Multiname& name) override;
    Atom getUintProperty(uint32_t index) override;
    void setUintProperty(uint32_t index, Atom value) override;
    bool hasUintProperty(uint32_t index) override { return index < length(); }
    uint64_t size() const override { return ScriptObject::size() + length(); }

    uint32_t position = 0;

  private:
    void writeBeyondEnd(std::span<const uint8_t> data);
    bool namesByte(const Multiname& name) const;
    bool isDomainMemory();

    DataFormat format_;
    CollectedList<Member<GCWeakRef>> domains_;
};

}  // namespace ork2
