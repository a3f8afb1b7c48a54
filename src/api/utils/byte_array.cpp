/*
 * Gives scripts a growable block of bytes with a position, reachable by index, as a data source
 * and sink, and as the memory of domains. Changes of length go through setLength, which refuses a
 * bad size, pulls the position back and hands the new address to the subscribed domains. Spans
 * taken before such a change must not be used after it. The natives at the end are thin wrappers,
 * apart from compressing and uncompressing, which replace the whole content and then place the
 * position.
 */
#include "api/utils/byte_array.h"

#include "api/utils/byte_array.natives.h"
#include "api/utils/compression.h"
#include "vm2/classes/arrays/array.h"
#include "vm2/exec/exception.h"

namespace ork2 {

namespace {

constexpr Choice<Compression> kAlgorithms[] = {{"zlib", Compression::kZlib},
                                               {"deflate", Compression::kDeflate}};

// A negative integer is a byte far behind the end.
std::optional<uint32_t> byteIndexOf(Atom name) {
    // As an integer atom, -1 becomes 4294967295: reading there gives undefined, while writing asks
    // for 4294967296 bytes.
    return name.isInt() ? uint32_t(name.intValue()) : indexOfName(name);
}

// Nothing changes unless it works.
template <class Convert>
void convertInPlace(PlayerToplevel& top, ByteArrayObject* array, const String* algorithm, Convert convert) {
    // The name is looked up before the length, so an unknown algorithm throws even for an empty
    // array.
    const Compression format = top.enumValue(kAlgorithms, "algorithm", algorithm);
    // Empty stays empty: compressing nothing does not even produce a header.
    if (!array->length()) return;
    Unwound<ConvertedBytes> result(convert(array->bytes(), format));
    // This must come before the status checks: a conversion stopped for taking too long also
    // reports kBadData, and would pass for a broken stream.
    top.vm().checkPatience();
    if (result->status == ConvertedBytes::kBadData) top.throwIOError(ErrorId::kUncompressFailed);
    if (result->status == ConvertedBytes::kNoMemory) top.throwMemoryError();
    // This can still throw, for example when the result is too small for domain memory. setLength
    // refuses before it resizes, so the old bytes survive that too.
    array->assign(result->bytes());
}

}  // namespace

ByteArrayObject::ByteArrayObject(VTable* vtable, ScriptObject* prototype)
    : BytesObject(vtable, prototype), domains_(gc()) {
    PlayerToplevel& top = PlayerToplevel::of(this);
    // An instance of the plain class has no linked data; the search is for classes derived from
    // it.
    if (traits() == top.vm().classTraits(classId())) return;
    if (const Character* linked = top.codeContext().findCharacterForClass(traits(), kBinaryDataKind)) {
        assign({linked->data, linked->dataLength});
    }
}

ApiClass ByteArrayObject::classId() {
    return ByteArrayNatives::kClass;
}

ByteArrayObject* ByteArrayObject::make(PlayerToplevel& top, std::span<const uint8_t> bytes) {
    auto* array = static_cast<ByteArrayObject*>(top.playerClass(classId())->newInstance());
    array->assign(bytes);
    return array;
}

// --- Length

void ByteArrayObject::setLength(uint64_t newLength) {
    // The check comes before the resize, so a refused length leaves bytes and position alone. The
    // right side runs for small lengths alone and drops dead domains on the way.
    if (newLength < Domain::kMinMemorySize && isDomainMemory())
        toplevel().throwRangeError(ErrorId::kInvalidRange);
    if (!bytes_.tryResize(newLength)) PlayerToplevel::of(this).throwMemoryError();
    position = std::min(position, length());
    // Resizing may have moved the bytes, so each living domain needs the new address as well as
    // the new length. A reference whose domain has died gives null and is passed over.
    for (const Member<GCWeakRef>& subscriber : domains_) {
        if (auto* domain = static_cast<Domain*>(subscriber->get()))
            domain->resizeGlobalMemory(bytes().data(), length());
    }
}

void ByteArrayObject::assign(std::span<const uint8_t> data) {
    setLength(data.size());
    std::ranges::copy(data, bytes().begin());
}

void ByteArrayObject::writeBeyondEnd(std::span<const uint8_t> data) {
    // The subtraction is unsigned, so data lying before the buffer wraps to a huge offset and one
    // comparison tells own bytes from foreign ones. With 10 bytes and position 8, writing the own
    // bytes 2 to 5 gives offset 2. The length becomes 12, and the source is found again at offset
    // 2, since growing may have moved it.
    const uintptr_t offset = uintptr_t(data.data()) - uintptr_t(bytes().data());
    const bool isOwn = offset < length();
    setLength(position + data.size());
    write(isOwn ? bytes().subspan(offset, data.size()) : data);
}

// --- As domain memory

// Forgets the domains that have died.
bool ByteArrayObject::isDomainMemory() {
    unsubscribe(nullptr);
    return !domains_.empty();
}

bool ByteArrayObject::subscribe(Domain* domain) {
    if (length() < Domain::kMinMemorySize) return false;
    // Removing it first keeps a domain from being listed twice.
    unsubscribe(domain);
    if (!domains_.add(GC::getWeakRef(domain))) PlayerToplevel::of(this).throwMemoryError();
    domain->resizeGlobalMemory(bytes().data(), length());
    return true;
}

void ByteArrayObject::unsubscribe(Domain* domain) {
    // Going backwards keeps a removal from disturbing the entries still to be visited.
    for (uint32_t i = domains_.size(); i--;) {
        if (domains_[i]->get() == domain) domains_.removeAt(i);
    }
}

// --- Bytes by index

Atom ByteArrayObject::getUintProperty(uint32_t index) {
    return index < length() ? Atom::fromSmallInt(bytes_[index]) : Atom::undefined();
}

void ByteArrayObject::setUintProperty(uint32_t index, Atom value) {
    // Converted before the length is looked at, because converting an object may run a script that
    // changes the length. The low eight bits stay: 256 is stored as 0 and -1 as 255.
    const auto byte = uint8_t(core().integer(value));
    if (index >= length()) {
        // setLength would pull a position behind the end back to the new end. With length 0 and
        // position 10, storing at index 2 makes the length 3, and the position must still be 10.
        const uint32_t kept = position;
        setLength(uint64_t{index} + 1);
        position = kept;
    }
    bytes_.set(index, byte);
}

Atom ByteArrayObject::getAtomProperty(Atom name) {
    const std::optional<uint32_t> index = byteIndexOf(name);
    return index ? getUintProperty(*index) : ScriptObject::getAtomProperty(name);
}

void ByteArrayObject::setAtomProperty(Atom name, Atom value) {
    if (const std::optional<uint32_t> index = byteIndexOf(name)) return setUintProperty(*index, value);
    ScriptObject::setAtomProperty(name, value);
}

bool ByteArrayObject::hasAtomProperty(Atom name) {
    const std::optional<uint32_t> index = byteIndexOf(name);
    return index ? hasUintProperty(*index) : ScriptObject::hasAtomProperty(name);
}

// The class is not dynamic, so the base would not hand these names on.
bool ByteArrayObject::namesByte(const Multiname& name) const {
    return name.isBinding() && name.containsNamespace(core().publicNamespace) &&
           indexOfName(name.name->atom());
}

void ByteArrayObject::setMultinameProperty(const Multiname& name, Atom value) {
    if (namesByte(name)) return setAtomProperty(name.name->atom(), value);
    ScriptObject::setMultinameProperty(name, value);
}

bool ByteArrayObject::hasMultinameProperty(const Multiname& name) {
    return namesByte(name) ? hasAtomProperty(name.name->atom()) : ScriptObject::hasMultinameProperty(name);
}

// --- Natives

DATA_FORMAT_NATIVES(ByteArrayNatives, ByteArrayObject, self->dataFormat())
DATA_INPUT_NATIVES(ByteArrayNatives, ByteArrayObject, *self)
DATA_OUTPUT_NATIVES(ByteArrayNatives, ByteArrayObject, *self)

uint32_t ByteArrayNatives::get_length(NativeCall&, ByteArrayObject* self) {
    return self->length();
}

void ByteArrayNatives::set_length(NativeCall&, ByteArrayObject* self, uint32_t value) {
    self->setLength(value);
}

uint32_t ByteArrayNatives::get_position(NativeCall&, ByteArrayObject* self) {
    return self->position;
}

void ByteArrayNatives::set_position(NativeCall&, ByteArrayObject* self, uint32_t value) {
    // Not limited to the length: behind the end no bytes are available, and a write fills the gap.
    self->position = value;
}

void ByteArrayNatives::compress(NativeCall& call, ByteArrayObject* self, String* algorithm) {
    convertInPlace(PlayerToplevel::of(call), self, algorithm, compressBytes);
    self->position = self->length();
}

void ByteArrayNatives::uncompress(NativeCall& call, ByteArrayObject* self, String* algorithm) {
    convertInPlace(PlayerToplevel::of(call), self, algorithm, uncompressBytes);
    self->position = 0;
}

}  // namespace ork2
