// The part of the print writer that knows the machine's values.

#include "vm2/core/core.h"
#include "vm2/core/method.h"
#include "vm2/core/object.h"
#include "vm2/core/print_writer.h"

namespace ork2 {

PrintWriter& PrintWriter::writeTraits(const Traits* traits) {
    return traits ? writeString(traits->format()) : write("*");
}

PrintWriter& PrintWriter::writeTraitsName(const Traits* traits) {
    if (!traits) return write("*");
    // The type of a class object is known by two things: it has `itraits`, the type of its
    // instances, and its base is the class type. Name and namespace below are then those of the
    // instances.
    if (traits->itraits && traits->base == core_.traits.classType) {
        write("class ");
        traits = traits->itraits;
    }
    // A public name stands alone, as `name`. One of another namespace has that namespace's uri in
    // front, as `uri.name`.
    if (traits->ns && traits->ns != core_.publicNamespace) writeNamespace(traits->ns).write(".");
    return traits->name ? writeString(traits->name) : write("(null)");
}

PrintWriter& PrintWriter::writeObject(MethodInfo* method) {
    return method ? writeString(method->format()) : write("null");
}

PrintWriter& PrintWriter::writeScriptObject(const ScriptObject* object) {
    return object ? writeString(object->format(core_)) : write("null");
}

PrintWriter& PrintWriter::writeMultiname(const Multiname* name) {
    return name ? writeString(name->format(core_)) : write("null");
}

PrintWriter& PrintWriter::writeNamespace(const Namespace* ns) {
    return ns ? writeString(ns->uri()) : write("null");
}

void PrintWriter::writeArgument(char code, Argument argument) {
    // Unlike writeMultiname() this does not test for null, so %n and %N need a name.
    const auto writeName = [&](Multiname::Format part) {
        writeString(static_cast<const Multiname*>(argument.pointer)->format(core_, part));
    };
    // formatV() lets through just the codes in its own list, and each of them has a case here. A
    // new code has to be added in both places.
    switch (code) {
        case '2':
            // For values from 0 to 99: 7 gives "07", and 42 gives "42".
            writeInt(argument.integer / 10).writeInt(argument.integer % 10);
            break;
        case 'A':
            writeHexWord(uint32_t(argument.integer));
            break;
        case 'N':
            writeName(Multiname::Format::kNamespacesOnly);
            break;
        case 'S':
            writeString(static_cast<const String*>(argument.pointer));
            break;
        case 'a':
            writeString(core_.formatAtom(Atom::fromWord(uint32_t(argument.integer))));
            break;
        case 'c':
            writeChar(char(argument.integer));
            break;
        case 'd':
            writeInt(argument.integer);
            break;
        case 'f':
            writeDouble(argument.number);
            break;
        case 'm':
            writeObject(static_cast<MethodInfo*>(const_cast<void*>(argument.pointer)));
            break;
        case 'n':
            writeName(Multiname::Format::kNameOnly);
            break;
        case 'o':
            writeScriptObject(static_cast<const ScriptObject*>(argument.pointer));
            break;
        case 's':
            write(static_cast<const char*>(argument.pointer));
            break;
        case 't':
            writeTraitsName(static_cast<const Traits*>(argument.pointer));
            break;
    }
}

// The old block is left to the collector: what is being written may lie in it.
bool StringBuffer::put(std::string_view text) {
    constexpr size_t kFirstRoom = 256;
    const size_t needed = length_ + text.size();
    if (!data_ || needed > GC::blockSize(data_)) {
        // Twice what is needed, so that many small writes seldom copy the old bytes: with 200
        // bytes in a block of 256, another 100 need 300 and get 600. Beyond String::kMaxLength no
        // block is asked for, and it ends as when memory is out.
        void* block = needed <= String::kMaxLength
                          ? core_.gc->alloc(uint32_t(std::max(2 * needed, kFirstRoom)), 0)
                          : nullptr;
        if (!block) throwOutOfMemory(core_.gc);
        // bytes() still reads the old block here, so `data_` may change only after the copy.
        bytes().copy(static_cast<char*>(block), length_);
        data_ = static_cast<char*>(block);
    }
    length_ += uint32_t(text.copy(data_ + length_, text.size()));
    return true;
}

String* StringBuffer::toString() const {
    return String::fromUTF8(core_.gc, bytes());
}

}  // namespace ork2
