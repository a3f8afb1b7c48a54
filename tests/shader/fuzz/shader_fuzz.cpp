// Any bytes are refused, or become a program that stays inside its images, however it is run. The first bytes
// choose the images.

#include <cstdint>
#include <memory>

#include "memory/region.h"
#include "odc/shader.h"
#include "shader/engine/parser.h"
#include "shader/engine/program.h"

namespace {

// Pixels with nothing around them, so that the address sanitizer sees each read beside them.
struct Picture {
    Picture(ShaderImage::Format format, int channels, int width, int height)
        : image{.width = width, .height = height, .format = format, .channels = channels} {
        image.rowBytes = width * image.pixelBytes();
        memory = std::make_unique<uint8_t[]>(size_t(image.rowBytes) * height);
        for (int i = 0; i < image.rowBytes * height; ++i) memory[i] = uint8_t(i * 37);
        image.pixels = memory.get();
    }

    ShaderImage image;
    std::unique_ptr<uint8_t[]> memory;
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    static const bool isReady = (region::reserve(), true);  // for the generated code
    constexpr size_t kChoices = 4;
    if (!isReady || size < kChoices) return 0;
    const auto format = ShaderImage::Format(data[0] % 3);
    const int channels = 1 + data[0] / 3 % 4, count = 1 + data[1] % 80, rows = 1 + data[2] % 3;

    // Without an output every program is refused, which takes long to find out.
    static const odc::Bytes output = odc::assembleShader("out float4 f1 dst");
    odc::Bytes bytes(data + kChoices, data + size);
    if (data[3] % 8) bytes.insert(bytes.end(), output.begin(), output.end());
    ShaderOpList code;
    std::vector<ShaderDeclaration> declarations;
    if (parseShaderBytecode(bytes, &code, &declarations) != ShaderParseResult::kAccepted) return 0;
    if (code.records.size() > 2000) return 0;  // only slow

    const Picture first(ShaderImage::kBytes, 4, 5, 3), second(ShaderImage::kFloats, channels, 3, 4);
    Picture third(ShaderImage::kWords, 4, count, rows);
    third.image.inStep = data[3] & 8;
    third.image.single = data[3] & 16;
    const ShaderImage inputs[kMostShaderTextures] = {first.image, second.image, third.image};
    const StripKernels* const sets[] = {&sse2Strips, &stripKernels()};
    for (const StripKernels* kernels : sets) {
        for (bool generates : {false, true}) {
            const Picture target(format, channels, count, rows);
            ShaderProgram(std::make_shared<ShaderCode>(code, ShaderEngine{kernels, generates}), data[3] & 32)
                .renderSpan(target.image, inputs, 0.5f, 0.5f, 1, 0, count, rows);
        }
    }
    return 0;
}
