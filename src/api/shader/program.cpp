// How a script's shader becomes a program: with the values of its parameters and the pictures it reads.

#include <algorithm>
#include <bit>
#include <cstring>

#include "api/display/bitmaps/bitmap_data.h"
#include "api/display/bitmaps/bitmap_data.natives.h"
#include "api/shader/shader.h"
#include "api/utils/byte_array.h"
#include "bitmap/data/shown_bitmaps.h"
#include "vm2/classes/arrays/array.h"
#include "vm2/classes/arrays/vector.h"
#include "vm2/exec/exception.h"

namespace ork2 {

namespace {

// A bitmap shows what is in it whenever the shader runs.
class BitmapTexture final : public ShaderTexture {
  public:
    // Holds a share of the bitmap's data, so the data outlives the script object it came from for
    // as long as a program uses this texture.
    explicit BitmapTexture(std::shared_ptr<BitmapData> bitmap) : bitmap_(std::move(bitmap)) {}

    // The target is looked up on each call, so address and size are those of the moment. A bitmap
    // that has lost its target gives a default image instead of a stale pointer.
    ShaderImage image() const override {
        const RasterTarget* target = bitmap_->target();
        if (!target) return {};
        return {.pixels = target->pixels(),
                .width = target->width(),
                .height = target->height(),
                .rowBytes = target->rowBytes()};
    }

  private:
    const std::shared_ptr<BitmapData> bitmap_;
};

// Numbers, or the pixels that a bitmap had.
class CopiedTexture final : public ShaderTexture {
  public:
    // The pointer can be set only in the body, once the numbers lie in memory_. Whatever address
    // the given image carried is replaced.
    CopiedTexture(ShaderImage image, std::vector<float> memory) : image_(image), memory_(std::move(memory)) {
        image_.pixels = memory_.data();
    }
    ShaderImage image() const override { return image_; }

  private:
    ShaderImage image_;
    std::vector<float> memory_;
};

// Packs the rows without padding: a source 100 pixels wide at 4 bytes each gets rows of 400 bytes,
// however far apart its own rows lie. The floats are mere 32-bit storage here, and the copy keeps
// the source's format.
std::shared_ptr<const ShaderTexture> copyOf(const ShaderImage& image) {
    ShaderImage copy = image;
    copy.rowBytes = image.width * image.pixelBytes();
    std::vector<float> memory(size_t(copy.rowBytes) / sizeof(float) * image.height);
    for (int32_t y = 0; y < image.height; ++y) {
        std::memcpy(reinterpret_cast<char*>(memory.data()) + size_t(y) * copy.rowBytes,
                    static_cast<const char*>(image.pixels) + ptrdiff_t{y} * image.rowBytes, copy.rowBytes);
    }
    return std::make_shared<CopiedTexture>(copy, std::move(memory));
}

// A bitmap brings its own size, so the input's width and height matter for numbers alone. Errors
// name the input, and the checks run in a fixed order, which decides the error that a script sees
// when several things are wrong.
std::shared_ptr<const ShaderTexture> makeTexture(PlayerToplevel& top, const ShaderInputObject& input,
                                                 bool copies) {
    constexpr int32_t kFewestBitmapChannels = 3, kMostChannels = 4;
    const auto fail = [&](ErrorId id) { top.throwArgumentError(id, input.name.get()); };
    if (const auto* object = top.as<BitmapDataObject>(input.input, BitmapDataNatives::kClass)) {
        if (!object->isValid()) fail(ErrorId::kShaderInputMissing);
        if (input.channels < kFewestBitmapChannels || input.channels > kMostChannels)
            fail(ErrorId::kShaderInputType);
        auto texture = std::make_shared<BitmapTexture>(object->bitmap);
        if (copies) return copyOf(texture->image());
        return texture;
    }
    const ShaderNumbers numbers(top, input.input);
    if (!numbers.isValid()) fail(ErrorId::kShaderInputMissing);
    if (input.channels < 1 || input.channels > kMostChannels) fail(ErrorId::kShaderInputType);
    if (input.width <= 0 || input.height <= 0) fail(ErrorId::kShaderInputDimensions);
    // The row is multiplied in 64 bits and then narrowed. A width too great for that is refused by
    // the size check below before anything uses rowBytes.
    const ShaderImage image{.width = input.width,
                            .height = input.height,
                            .rowBytes = int(input.width * int64_t{4} * input.channels),
                            .format = ShaderImage::kFloats,
                            .channels = input.channels};
    if (!isShaderImageSize(image.width, image.height, image.pixelBytes()))
        fail(ErrorId::kShaderInputTooLarge);
    // A picture of 256 by 256 with 4 channels needs 262144 numbers. Fewer are an error, while
    // surplus ones are ignored, since read stops at the size of the memory.
    const size_t count = size_t(image.width) * image.height * image.channels;
    if (numbers.count() < count) fail(ErrorId::kShaderInputTooShort);
    std::vector<float> memory(count);
    numbers.read(memory);
    return std::make_shared<CopiedTexture>(image, std::move(memory));
}

// Without values a parameter keeps those of the bytecode.
void readParameter(PlayerToplevel& top, const ShaderParameterObject& parameter, ShaderProgram* program) {
    if (!parameter.value) return;
    // One 32-bit record is written per component: a float3 whose firstValue is 8 fills records 8,
    // 9 and 10. Elements beyond the type's count are not looked at.
    for (int i = 0; i < shaderValueCount(parameter.type); ++i) {
        const Atom value = parameter.value->getUintProperty(uint32_t(i));
        uint32_t bits = 0;
        // Booleans pass for int and bool types, where true becomes 1. For a float type they fall
        // through to the error below.
        if (!isShaderFloat(parameter.type) && value.isBoolean()) {
            bits = top.core().toUint32(value);
        } else if (!value.isNumber()) {
            top.throwArgumentError(ErrorId::kInvalidParameter);
        } else if (isShaderFloat(parameter.type)) {
            // Records are untyped, so a float goes in as its bit pattern: 1.0 is stored as
            // 0x3F800000.
            bits = std::bit_cast<uint32_t>(float(value.numberValue()));
        } else {
            // Conversion wraps modulo 2^32, so -1 becomes 0xFFFFFFFF, the same bits as the signed
            // integer.
            bits = top.core().toUint32(value);
        }
        program->setValue(parameter.firstValue + uint32_t(i), bits);
    }
}

}  // namespace

// The products are taken in 64 bits, so they cannot overflow before they are compared. With 65535
// pixels of 16 bytes a row has 1048560 bytes; 2048 such rows still fit into INT32_MAX, 2049 do
// not.
bool isShaderImageSize(int32_t width, int32_t height, int32_t pixelBytes) {
    return width > 0 && height > 0 && std::max(width, height) <= kMostShaderSide &&
           int64_t{width} * pixelBytes <= kMostShaderRowBytes &&
           int64_t{width} * pixelBytes * height <= INT32_MAX;
}

std::shared_ptr<const ShaderProgram> makeShaderProgram(PlayerToplevel& top, const ShaderObject* shader,
                                                       ShaderUse use) {
    // Indexed by the value of ShaderUse, so the order here must follow that enum: a fill and a job
    // are given none, a filter one, a blend two.
    constexpr uint32_t kGivenTextures[] = {0, 1, 2,
                                           0};  // by use: what lies below, and what is blended with it
    constexpr int kFewestColors = 3;
    const ShaderDataObject* data = shader ? shader->data.get() : nullptr;
    if (!data || !data->code) top.throwArgumentError(ErrorId::kShaderWithoutCode);
    // A job is exempt because it may write numbers, for which one or two channels will do. When
    // its target is a bitmap, describeTarget makes the same check.
    if (use != ShaderUse::kJob && data->code->list().outputChannels < kFewestColors)
        top.throwArgumentError(ErrorId::kShaderOutputType);
    const uint32_t given = kGivenTextures[size_t(use)];
    if (data->inputs.size() < given) top.throwArgumentError(ErrorId::kShaderInputCount);

    Unwound<ShaderTextures> textures;
    for (uint32_t i = 0; i < data->inputs.size(); ++i) {
        const ShaderInputObject& input = *data->inputs[i];
        // The first textures come from whoever draws, so what a script has put into those inputs
        // is ignored, not even checked.
        if (uint32_t(input.index) < given || input.index >= kMostShaderTextures) continue;
        // Slots without a texture stay null: for a blend whose third input has index 2, the list
        // grows to 3 and entries 0 and 1 are empty.
        if (textures->size() <= size_t(input.index)) textures->resize(input.index + 1);
        (*textures)[input.index] = makeTexture(top, input, use == ShaderUse::kJob);
    }
    Unwound<std::shared_ptr<ShaderProgram>> program(
        std::make_shared<ShaderProgram>(data->code, shader->isFast, std::move(*textures)));
    // The values come last because they are written into the finished program, over those it has
    // from the bytecode. After this it is handed out as const.
    for (uint32_t i = 0; i < data->parameters.size(); ++i)
        readParameter(top, *data->parameters[i], program->get());
    return std::move(*program);
}

// The shader must have data here; makeShaderProgram is what checks for that. Inputs that hold
// numbers, nothing or an invalid bitmap are passed over without an error.
std::vector<std::shared_ptr<DrawnBitmap>> followTextures(const ShaderObject& shader, DisplayObject& object) {
    std::vector<std::shared_ptr<DrawnBitmap>> textures;
    for (const ShaderInputObject* input : shader.data->inputs) {
        const auto* bitmap =
            PlayerToplevel::of(input).as<BitmapDataObject>(input->input, BitmapDataNatives::kClass);
        if (bitmap && bitmap->isValid())
            textures.push_back(std::make_shared<BitmapDataPaint>(bitmap->bitmap, object));
    }
    return textures;
}

// --- Numbers

ShaderNumbers::ShaderNumbers(PlayerToplevel& top, Atom value) {
    // At most one of the two pointers gets set. With neither, isValid() is false and the other
    // methods must not be called, as they take the vector for granted when there are no bytes.
    bytes_ = top.as<ByteArrayObject>(value, ByteArrayObject::classId());
    const ClassClosure* vectors = top.builtinClass(CoreClass::kDoubleVector);
    if (!bytes_ && value.isObject() && top.core().istype(value, vectors->instanceTraits()))
        vector_ = static_cast<DoubleVectorObject*>(value.object());
}

// Bytes that do not make up a whole float are left out: 10 bytes count as 2 numbers.
uint64_t ShaderNumbers::count() const {
    return bytes_ ? bytes_->length() / sizeof(float) : vector_->length();
}

// What lies in `out` beyond the available numbers keeps its contents. A job relies on the short
// read, whereas makeTexture has already refused too few.
void ShaderNumbers::read(std::span<float> out) const {
    const size_t count = std::min<uint64_t>(out.size(), this->count());
    if (count == 0) return;
    if (bytes_) return void(std::memcpy(out.data(), bytes_->bytes().data(), count * sizeof(float)));
    for (uint32_t i = 0; i < count; ++i) out[i] = float(vector_->elements[i]);
}

// Grows but never shrinks, so a longer array keeps its tail.
void ShaderNumbers::ensureCount(uint64_t count) {
    if (count <= this->count()) return;
    bytes_ ? bytes_->setLength(count * sizeof(float)) : vector_->setLength(uint32_t(count));
}

// Room must be made before the address of the bytes is taken, since growing may move them.
void ShaderNumbers::write(std::span<const float> numbers) {
    ensureCount(numbers.size());
    if (bytes_) return void(std::memcpy(bytes_->bytes().data(), numbers.data(), numbers.size_bytes()));
    for (uint32_t i = 0; i < numbers.size(); ++i) vector_->elements.set(i, double{numbers[i]});
}

}  // namespace ork2
