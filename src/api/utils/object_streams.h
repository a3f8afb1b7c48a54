// What a serializer hands to scripts that take part in its work.
//
// It sets the pointer for one call and clears it afterwards, for the script may keep the object. Without one,
// as in an object that a script has made, every member throws IllegalOperationError 2037.
#pragma once

#include "api/integration/abstract_class.h"
#include "api/utils/data_io.h"

namespace ork2 {

class ObjectInputObject final : public ScriptObject {
  public:
    using ScriptObject::ScriptObject;

    AmfReader* reader = nullptr;
};

class ObjectOutputObject final : public ScriptObject {
  public:
    using ScriptObject::ScriptObject;

    AmfWriter* writer = nullptr;
};

class DynamicPropertySink {
  public:
    virtual void writeDynamicProperty(String* name, Atom value) = 0;

  protected:
    ~DynamicPropertySink() = default;
};

class DynamicPropertyOutputObject final : public ScriptObject {
  public:
    using ScriptObject::ScriptObject;

    DynamicPropertySink* writer = nullptr;
};

class ObjectEncodingClass final : public AbstractClass {
  public:
    using AbstractClass::AbstractClass;

    Member<ScriptObject> dynamicPropertyWriter;
};

}  // namespace ork2
