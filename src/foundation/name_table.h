#pragma once

#include "foundation/hash_table.h"

// What a NameTable holds: a link in the chain of objects that share a name.
struct NamedObject {
    NamedObject* nextOfName = nullptr;
};

// Objects by name: one chain for each name (a path, without case), the newest first. An object is in at most
// one chain, and leaves it before it is destroyed.
class NameTable : private StringHashTable {
  public:
    NameTable() : StringHashTable(15, ownsKeys) {}

    void addObject(const char* name, NamedObject* object);
    NamedObject* find(const char* name) const;
    void removeObject(const char* name, NamedObject* object);
};
