#pragma once

#include <cstdint>

namespace ork2 {

enum class Amf3Marker : uint8_t {
    kUndefined = 0,
    kNull = 1,
    kFalse = 2,
    kTrue = 3,
    kInteger = 4,
    kDouble = 5,
    kString = 6,
    kXmlDocument = 7,
    kDate = 8,
    kArray = 9,
    kObject = 10,
    kXml = 11,
    kByteArray = 12,
    // Those below are for movies from version 10 on.
    kIntVector = 13,
    kUintVector = 14,
    kDoubleVector = 15,
    kObjectVector = 16,
    kDictionary = 17,
};

}  // namespace ork2
