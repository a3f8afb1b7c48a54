/*
 * Sends each property operation one of two ways by the kind of its key: object keys go to a hash
 * table reached through withObjectKeys, all others to the ScriptObject base. Enumeration joins
 * both parts in one range of indices, with the table's shifted up by kObjectKeysStart. The choice
 * of weak keys has to come before the first use of the table, since an existing table is never
 * exchanged.
 */
#include "api/utils/dictionary.h"

#include "api/utils/dictionary.natives.h"
#include "vm2/exec/native.h"

namespace ork2 {

namespace {

// Enumeration goes through the names, then from here on through the object keys, so neither part disturbs the
// other when it grows.
constexpr int32_t kObjectKeysStart = ForIn::kEnd;

}  // namespace

template <class Operation>
auto DictionaryObject::withObjectKeys(Operation operation) {
    if (weak_) return operation(*weak_);
    // The strong table is made on first use, and a mere read or enumeration counts as one.
    if (!strong_) strong_ = gcNew<HeapHashtable>(gc(), 0);
    return operation(*strong_);
}

void DictionaryObject::holdKeysWeakly() {
    if (!strong_ && !weak_) weak_ = gcNew<WeakKeyHashtable>(gc(), 0);
}

Atom DictionaryObject::getAtomProperty(Atom name) {
    if (!name.isObject()) return ScriptObject::getAtomProperty(name);
    return withObjectKeys([&](auto& table) { return table.get(name); });
}

void DictionaryObject::setAtomProperty(Atom name, Atom value) {
    if (!name.isObject()) return ScriptObject::setAtomProperty(name, value);
    withObjectKeys([&](auto& table) { table.add(name, value); });
}

bool DictionaryObject::deleteAtomProperty(Atom name) {
    if (!name.isObject()) return ScriptObject::deleteAtomProperty(name);
    withObjectKeys([&](auto& table) { table.remove(name); });
    // True even if the key was not there.
    return true;
}

bool DictionaryObject::hasAtomProperty(Atom name) {
    if (!name.isObject()) return ScriptObject::hasAtomProperty(name);
    return withObjectKeys([&](auto& table) { return table.contains(name); });
}

int32_t DictionaryObject::nextNameIndex(int32_t index, ForInSite site) {
    if (index < kObjectKeysStart) {
        // Zero means that the names are used up; the table is then asked from its own index 0. Its
        // index 3 goes out as kObjectKeysStart + 3, and its 0 stays 0 and ends the loop.
        if (const int32_t next = ScriptObject::nextNameIndex(index, site)) return next;
        index = kObjectKeysStart;
    }
    const int32_t next =
        withObjectKeys([&](auto& table) { return table.nextIndex(index - kObjectKeysStart, site); });
    return next ? kObjectKeysStart + next : 0;
}

Atom DictionaryObject::nextName(int32_t index) {
    // The boundary itself belongs to the names, because the table's part starts at
    // kObjectKeysStart + 1.
    if (index <= kObjectKeysStart) return ScriptObject::nextName(index);
    return withObjectKeys([&](auto& table) { return table.keyAt(index - kObjectKeysStart); });
}

Atom DictionaryObject::nextValue(int32_t index) {
    if (index <= kObjectKeysStart) return ScriptObject::nextValue(index);
    return withObjectKeys([&](auto& table) { return table.valueAt(index - kObjectKeysStart); });
}

void DictionaryNatives::constructor(NativeCall&, DictionaryObject* self, bool weakKeys) {
    if (weakKeys) self->holdKeysWeakly();
}

}  // namespace ork2
