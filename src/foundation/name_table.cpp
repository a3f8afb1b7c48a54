#include "foundation/name_table.h"

#include "foundation/byte_text.h"

void NameTable::addObject(const char* name, NamedObject* object) {
    char* key = copyString(name);
    if (!key) return;
    object->nextOfName = find(name);
    insert(Word(key), Word(object));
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
        if (next) insert(Word(copyString(name)), Word(next));
    }
}
