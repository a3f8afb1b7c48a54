#pragma once

class GCRefCounted;

namespace ork2 {

// Of an object without a C++ class of its own: what ScriptObject::finalize does, in one step.
void finalizePlain(GCRefCounted& object);
// Of a FunctionObject, whose scope chain goes with it.
void finalizeFunction(GCRefCounted& object);

}  // namespace ork2
