#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "shader/engine/op_list.h"
#include "shader/engine/strips.h"

class StripCode;

// How programs are run. Tests hold all the ways against each other.
struct ShaderEngine {
    const StripKernels* kernels = &stripKernels();
    bool generatesCode = true;  // else the steps are interpreted
};

// The steps of a shader, ready to run: what all programs of the shader share, whatever their parameters are.
class ShaderCode {
  public:
    // What a cell holds before a pixel begins. Parameters are known by their record.
    struct StartValue {
        static constexpr uint32_t kNoRecord = UINT32_MAX;

        uint32_t cell, value, record;
    };

    explicit ShaderCode(ShaderOpList list, ShaderEngine engine = {});
    ~ShaderCode();
    ShaderCode(const ShaderCode&) = delete;
    ShaderCode& operator=(const ShaderCode&) = delete;

    const ShaderOpList& list() const { return list_; }
    const StripKernels& kernels() const { return *engine_.kernels; }
    const std::vector<StartValue>& constants() const { return constants_; }
    const std::vector<StartValue>& startValues() const { return startValues_; }
    uint32_t deepestBlock() const { return deepestBlock_; }
    int stripLanes() const { return stripLanes_; }

    void run(Strip& strip) const;  // whose cells hold the start values

  private:
    void findStartValues();
    void findBlockEnds();

    ShaderOpList list_;
    const ShaderEngine engine_;
    const std::unique_ptr<StripCode> generated_;
    uint32_t deepestBlock_ = 0;
    int stripLanes_;
    std::vector<StartValue> constants_;    // no step changes these cells
    std::vector<StartValue> startValues_;  // steps may change these, so they start anew with every pixel
};
