#pragma once

#include <cstdint>
#include <random>
#include <vector>

// Bytecode of a program that does anything that programs may do, the same for the same seed. It has an output
// of `channels` and reads the textures 0 to 2.
std::vector<uint8_t> randomShader(std::mt19937& random, int channels, int items);
