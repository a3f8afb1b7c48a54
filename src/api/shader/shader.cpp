/*
 * Turns shader bytecode into the objects that scripts see, and holds the accessors of those
 * objects. Parsing yields the program's code and a list of declarations; the declarations become
 * properties of the ShaderDataObject, while its parameters and inputs are also kept in lists for
 * makeShaderProgram to walk. The setters for values, inputs and sizes store what they are given
 * without checking it. Faults in these come out when a program is made from the shader.
 */
#include "api/shader/shader.h"

#include "api/shader/shader.natives.h"
#include "api/utils/byte_array.h"
#include "vm2/classes/arrays/array.h"
#include "vm2/exec/exception.h"

namespace ork2 {

namespace {

// Used in both directions: the getter finds the name for isFast, the setter the flag for a name.
constexpr Choice<bool> kPrecisions[] = {{"full", false}, {"fast", true}};

// By number.
constexpr const char* kTypeNames[kShaderTypeCount] = {
    nullptr, "float", "float2", "float3", "float4", "matrix2x2", "matrix3x3", "matrix4x4", "int",
    "int2",  "int3",  "int4",   nullptr,  "bool",   "bool2",     "bool3",     "bool4"};

// A single integer or text becomes a plain value, while lists of floats or integers become an
// Array, even when they have one element.
Atom toAtom(PlayerToplevel& top, const ShaderDeclaration::Value& value) {
    if (const auto* number = std::get_if<int32_t>(&value)) return top.toAtom(*number);
    if (const auto* text = std::get_if<std::string>(&value)) return top.toAtom(std::string_view(*text));
    ArrayObject* array = ArrayObject::make(top);
    if (const auto* numbers = std::get_if<std::vector<float>>(&value))
        for (float each : *numbers) array->push(top.toAtom(double{each}));
    if (const auto* numbers = std::get_if<std::vector<int32_t>>(&value))
        for (int32_t each : *numbers) array->push(top.toAtom(each));
    return array->atom();
}

}  // namespace

// Both lists are tied to the collector that owns this object.
ShaderDataObject::ShaderDataObject(VTable* vtable, ScriptObject* prototype)
    : ScriptObject(vtable, prototype), parameters(gc()), inputs(gc()) {}

void ShaderDataObject::parse(ByteArrayObject& bytecode) {
    PlayerToplevel& top = PlayerToplevel::of(this);
    // This stays set on the script's own ByteArray after the call.
    bytecode.dataFormat().order = std::endian::big;
    Unwound<ShaderOpList> program;
    Unwound<std::vector<ShaderDeclaration>> declarations;
    const ShaderParseResult result = parseShaderBytecode(bytecode.bytes(), &*program, &*declarations);
    // Moved to the end before the result is looked at, so the script finds the position there
    // after a failure as well.
    bytecode.position = bytecode.length();
    if (result == ShaderParseResult::kEndOfData) top.throwEOFError();
    if (result == ShaderParseResult::kRefused) top.throwArgumentError(ErrorId::kInvalidParameter);
    // The code is set last. If a declaration throws, `code` is what it was before, though
    // properties made up to then remain.
    for (const ShaderDeclaration& each : *declarations) declare(each);
    code = std::make_shared<const ShaderCode>(std::move(*program));
}

// The property of that name; anything else there is an error.
template <class T>
T* ShaderDataObject::member(const std::string& name, ApiClass type, CollectedList<Member<T>>* list) {
    // Several declarations may concern one name, so the first of them makes the object and later
    // ones find it again through its property. A name already taken by something of another type,
    // such as an input named like a parameter, is refused.
    PlayerToplevel& top = PlayerToplevel::of(this);
    String* const key = core().internStringUTF8(name);
    if (hasAtomProperty(key->atom())) {
        T* known = top.as<T>(getAtomProperty(key->atom()), type);
        if (!known) top.throwArgumentError(ErrorId::kInvalidParameter);
        return known;
    }
    T* made = static_cast<T*>(top.playerClass(type)->newInstance());
    // The object gets its name and property before it enters the list, so a later lookup by name
    // finds what the list holds.
    made->name = key;
    setAtomProperty(key->atom(), made->atom());
    if (!list->add(made)) top.throwMemoryError();
    return made;
}

// Properties are set past the accessors of the same names, which say what the program has.
void ShaderDataObject::declare(const ShaderDeclaration& d) {
    PlayerToplevel& top = PlayerToplevel::of(this);
    // Being a lambda, this creates the parameter only in the cases that call it. Metadata or a
    // default value may thus come before the parameter's own declaration, which then fills in type
    // and index.
    const auto parameter = [&] { return member(d.name, ShaderParameterNatives::kClass, &parameters); };
    const auto key = [&] { return core().internStringUTF8(d.key)->atom(); };
    switch (d.kind) {
        case ShaderDeclaration::kKernelName:
            return setAtomProperty(core().internStringUTF8("name")->atom(), toAtom(top, d.value));
        case ShaderDeclaration::kKernelMetadata:
            return setAtomProperty(key(), toAtom(top, d.value));
        case ShaderDeclaration::kParameter: {
            ShaderParameterObject* object = parameter();
            object->type = d.type;
            object->index = d.index;
            object->firstValue = d.firstValue;
            return;
        }
        case ShaderDeclaration::kParameterMetadata:
            // Metadata of a parameter become properties of the parameter object itself, those of
            // the kernel properties of the data object.
            return parameter()->setAtomProperty(key(), toAtom(top, d.value));
        case ShaderDeclaration::kDefaultValue:
            // The cast is unchecked: a default value must be one of the two list kinds, for which
            // toAtom makes an Array.
            parameter()->value = static_cast<ArrayObject*>(toAtom(top, d.value).object());
            return;
        case ShaderDeclaration::kTexture: {
            ShaderInputObject* object = member(d.name, ShaderInputNatives::kClass, &inputs);
            object->index = d.index;
            object->channels = d.channels;
            return;
        }
    }
}

// --- Shader, ShaderData

ShaderDataObject* ShaderNatives::get_data(NativeCall&, ShaderObject* self) {
    return self->data;
}
void ShaderNatives::setData(NativeCall&, ShaderObject* self, ShaderDataObject* data) {
    self->data = data;
}

String* ShaderNatives::get_precisionHint(NativeCall& call, ShaderObject* self) {
    return PlayerToplevel::of(call).enumName(kPrecisions, "precisionHint", self->isFast);
}
void ShaderNatives::set_precisionHint(NativeCall& call, ShaderObject* self, String* value) {
    // Null and unknown names match nothing and end in the error, with the flag left as it was.
    for (const auto& precision : kPrecisions) {
        if (value && value->equalsLatin1(precision.name)) return void(self->isFast = precision.value);
    }
    call.toplevel().throwArgumentError(ErrorId::kInvalidParameter);
}

void ShaderDataNatives::_setByteCode(NativeCall& call, ShaderDataObject* self, ByteArrayObject* byteCode) {
    // Must come first, as the next line dereferences the argument.
    PlayerToplevel::of(call).checkNullArgument(byteCode, "byteCode");
    self->parse(*byteCode);
}

// --- ShaderParameter, ShaderInput

String* ShaderParameterNatives::get_name(NativeCall&, ShaderParameterObject* self) {
    return self->name;
}
int32_t ShaderParameterNatives::get_index(NativeCall&, ShaderParameterObject* self) {
    return self->index;
}
String* ShaderParameterNatives::get_type(NativeCall& call, ShaderParameterObject* self) {
    // The type must be below kShaderTypeCount. Numbers without a name, such as the 0 of a
    // parameter not yet declared, give null.
    const char* name = kTypeNames[self->type];
    return name ? call.core.internStringUTF8(name) : nullptr;
}
ArrayObject* ShaderParameterNatives::get_value(NativeCall&, ShaderParameterObject* self) {
    return self->value;
}
void ShaderParameterNatives::set_value(NativeCall&, ShaderParameterObject* self, ArrayObject* value) {
    // The array itself is kept and read when a program is made, so elements changed after this
    // call still count.
    self->value = value;
}

String* ShaderInputNatives::get_name(NativeCall&, ShaderInputObject* self) {
    return self->name;
}
int32_t ShaderInputNatives::get_index(NativeCall&, ShaderInputObject* self) {
    return self->index;
}
int32_t ShaderInputNatives::get_channels(NativeCall&, ShaderInputObject* self) {
    return self->channels;
}
Atom ShaderInputNatives::get_input(NativeCall&, ShaderInputObject* self) {
    return self->input;
}
void ShaderInputNatives::set_input(NativeCall&, ShaderInputObject* self, Atom value) {
    // Any value is accepted here; makeTexture later decides whether it is a bitmap, numbers or an
    // error.
    self->input = value;
}
int32_t ShaderInputNatives::get_width(NativeCall&, ShaderInputObject* self) {
    return self->width;
}
void ShaderInputNatives::set_width(NativeCall&, ShaderInputObject* self, int32_t value) {
    // Zero and negative sizes are stored too, and refused by makeTexture if the input holds
    // numbers.
    self->width = value;
}
int32_t ShaderInputNatives::get_height(NativeCall&, ShaderInputObject* self) {
    return self->height;
}
void ShaderInputNatives::set_height(NativeCall&, ShaderInputObject* self, int32_t value) {
    self->height = value;
}

}  // namespace ork2
