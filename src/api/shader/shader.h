// Shaders as scripts see them, and how one becomes a program.
#pragma once

#include <memory>
#include <span>

#include "api/integration/toplevel.h"
#include "display/graphics.h"
#include "memory/collected_list.h"
#include "shader/engine/parser.h"
#include "shader/engine/program.h"
#include "vm2/core/object.h"

namespace ork2 {

class ArrayObject;
class ByteArrayObject;
class DoubleVectorObject;

class ShaderParameterObject final : public ScriptObject {
  public:
    using ScriptObject::ScriptObject;

    Member<String> name;
    Member<ArrayObject> value;
    int32_t index = 0;
    uint8_t type = 0;         // as bytecode numbers them
    uint32_t firstValue = 0;  // its first record in the program
};

class ShaderInputObject final : public ScriptObject {
  public:
    using ScriptObject::ScriptObject;

    Member<String> name;
    AtomField input = Atom::null();
    int32_t index = 0, channels = 0;
    int32_t width = 0, height = 0;  // of numbers; a bitmap has its own
};

class ShaderDataObject final : public ScriptObject {
  public:
    ShaderDataObject(VTable* vtable, ScriptObject* prototype);

    void parse(ByteArrayObject& bytecode);  // ArgumentError 2004, EOFError

    std::shared_ptr<const ShaderCode> code;  // null until that has succeeded
    CollectedList<Member<ShaderParameterObject>> parameters;
    CollectedList<Member<ShaderInputObject>> inputs;

  private:
    void declare(const ShaderDeclaration& declaration);
    template <class T>
    T* member(const std::string& name, ApiClass type, CollectedList<Member<T>>* list);
};

class ShaderObject final : public ScriptObject {
  public:
    using ScriptObject::ScriptObject;

    Member<ShaderDataObject> data;
    bool isFast = false;
};

enum class ShaderUse : uint8_t { kFill, kFilter, kBlend, kJob };

// The program with the values that its parameters have now. Every fault of the shader, its parameters or its
// textures is an ArgumentError. The textures of a job are copies: it runs beside the scripts.
std::shared_ptr<const ShaderProgram> makeShaderProgram(PlayerToplevel& top, const ShaderObject* shader,
                                                       ShaderUse use);

// The bitmaps among its textures. Whoever keeps these has `object` drawn again when one of them changes.
std::vector<std::shared_ptr<DrawnBitmap>> followTextures(const ShaderObject& shader, DisplayObject& object);

// Pictures made of numbers lie in a ByteArray, little-endian, or in a Vector.<Number>.
class ShaderNumbers {
  public:
    ShaderNumbers(PlayerToplevel& top, Atom value);

    bool isValid() const { return bytes_ || vector_; }  // else it is neither
    uint64_t count() const;
    void ensureCount(uint64_t count);
    void read(std::span<float> out) const;  // as far as there are numbers
    void write(std::span<const float> numbers);

    ByteArrayObject* bytes() const { return bytes_; }
    DoubleVectorObject* vector() const { return vector_; }

  private:
    ByteArrayObject* bytes_ = nullptr;
    DoubleVectorObject* vector_ = nullptr;
};

// What an image description holds.
constexpr int32_t kMostShaderSide = 65535, kMostShaderRowBytes = 8388607;
bool isShaderImageSize(int32_t width, int32_t height, int32_t pixelBytes);

}  // namespace ork2
