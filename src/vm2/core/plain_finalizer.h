#pragma once

class GCRefCounted;

namespace ork2 {

// Of an object without a C++ class of its own: what ScriptObject::finalize does, in one step.
void finalizePlain(GCRefCounted& object);
// The same of a FunctionObject.
void finalizeFunction(GCRefCounted& object);

}  // namespace ork2
