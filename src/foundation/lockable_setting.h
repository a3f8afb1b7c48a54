#pragma once

#include <cstdint>

// A setting that can be changed until somebody has relied on its value.
struct LockableSetting {
    uint8_t value = 0;
    uint8_t isSet = 0;
    uint8_t locked = 0;

    void set(uint8_t newValue) {
        isSet = 1;
        if (!locked) {
            value = newValue;
        }
    }
    uint8_t lock() {
        locked = isSet = 1;
        return value;
    }
};
