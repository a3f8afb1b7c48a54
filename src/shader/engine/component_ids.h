#pragma once

#include <cstdint>
#include <vector>

#include "shader/engine/op_list.h"

// While a program is parsed, every component of every register has a number of its own, whether the program
// uses it or not. Afterwards those in use are numbered without gaps.

constexpr uint32_t componentId(uint32_t reg, int component) {
    return reg * 4 + component;
}

constexpr uint32_t kResultId = componentId(0x8000, 0);     // of comparisons: the first integer register
constexpr uint32_t kConstantId = componentId(0x10000, 0);  // the first constant; one in four is used
constexpr uint32_t kScratchId = componentId(0x18000, 0);   // for items that become several records
constexpr uint32_t kMostConstants = (kScratchId - kConstantId) / 4;
constexpr uint32_t kIdLimit = 0x80000;

// Answers how many there are. Neighbours that are used together stay neighbours.
uint32_t compactShaderIds(std::vector<ShaderOpRecord>& records);
