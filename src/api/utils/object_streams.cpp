/*
 * Passes what scripts call on the objects of a running serializer on to its reader or writer. Each
 * such call goes through atWork, which turns the pointer in the object into a reference or throws.
 * ObjectEncodingNatives only keeps the script's property writer on its class.
 */
#include "api/utils/object_streams.h"

#include "api/utils/object_streams.natives.h"
#include "net/amf/ork2_reader.h"
#include "net/amf/ork2_writer.h"

namespace ork2 {

namespace {

template <class Codec>
Codec& atWork(const ScriptObject* self, Codec* codec) {
    if (!codec) PlayerToplevel::of(self).throwIllegalOperationError(ErrorId::kWrongCallSequence);
    return *codec;
}

}  // namespace

// The last argument is an expression on self, so the pointer is checked where the macro uses it.
DATA_FORMAT_NATIVES(ObjectInputNatives, ObjectInputObject, atWork(self, self->reader).dataFormat())
DATA_INPUT_NATIVES(ObjectInputNatives, ObjectInputObject, atWork(self, self->reader))

DATA_FORMAT_NATIVES(ObjectOutputNatives, ObjectOutputObject, atWork(self, self->writer).dataFormat())
DATA_OUTPUT_NATIVES(ObjectOutputNatives, ObjectOutputObject, atWork(self, self->writer))

void DynamicPropertyOutputNatives::writeDynamicProperty(NativeCall& call, DynamicPropertyOutputObject* self,
                                                        String* name, Atom value) {
    // Checked before the writer, so a null name is reported as such even on an idle object.
    PlayerToplevel::of(call).checkNullArgument(name, "name");
    atWork(self, self->writer).writeDynamicProperty(name, value);
}

ScriptObject* ObjectEncodingNatives::get_dynamicPropertyWriter(NativeCall&, ObjectEncodingClass* self) {
    return self->dynamicPropertyWriter;
}

void ObjectEncodingNatives::set_dynamicPropertyWriter(NativeCall&, ObjectEncodingClass* self,
                                                      ScriptObject* value) {
    self->dynamicPropertyWriter = value;
}

}  // namespace ork2
