#pragma once

#include <cstdint>

class GC;
class ManagedObject;

// Finding collected objects without a reference to them: for a debugger, never for ordinary work.
namespace heap_walk {

// Every object with a destructor that the collector holds, those included that nobody names any more. Nothing
// may be allocated or freed meanwhile.
void eachObject(GC& gc, void (*visit)(ManagedObject& object, void* context), void* context);

// The object that begins at that address; null: none does. Any number may be asked for.
ManagedObject* objectAt(GC& gc, uint32_t address);

}  // namespace heap_walk
