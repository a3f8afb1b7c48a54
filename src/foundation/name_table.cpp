#include "foundation/name_table.h"

#include <cstring>

namespace {

HashTable::Word ownKey(const char* name) {
    size_t size = strlen(name) + 1;
    return HashTable::Word(memcpy(new char[size], name, size));
}

}  // namespace

void NameTable::addObject(const char* name, NamedObject* object) {
    object->nextOfName = find(name);
    insert(ownKey(name), Word(object));
}

NamedObject* NameTable::find(const char* name) const {
    Word first;
    return name && lookup(Word(name), &first) ? reinterpret_cast<NamedObject*>(first) : nullptr;
}

void NameTable::removeObject(const char* name, NamedObject* object) {
    NamedObject* first = find(name);
    if (first != object) {
        while (first && first->nextOfName != object) first = first->nextOfName;
        if (first) first->nextOfName = object->nextOfName;
    } else if (object) {
        NamedObject* next = object->nextOfName;
        remove(Word(name));
        if (next) insert(ownKey(name), Word(next));
    }
}
