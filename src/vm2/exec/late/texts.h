// The library's methods of strings, for its natives and for compiled code, which calls them without a
// native's frame. Places are ints or Numbers.
#pragma once

#include <algorithm>

#include "vm2/core/math_utils.h"
#include "vm2/core/value.h"
#include "vm2/exec/env.h"

namespace ork2::late {

// --- Joining. The result is a string of its own, which only the caller knows. It is `left` itself when that
// is `own`, which the caller alone has known before.

String* join(String* left, Value stringOrNumber, String* own);
String* joinBoth(String* left, Value stringOrNumber, Value more, String* own);
Value joinAny(MethodEnv* env, Value left, Value right, String* own);  // `left + right` of any two values

// --- Parts

String* fromCharCode(MethodEnv* env, int32_t code);
String* substringOf(MethodEnv* env, String* text, int64_t start, int64_t end);
String* sliceOf(MethodEnv* env, String* text, int64_t start, int64_t end);
String* substrOf(MethodEnv* env, String* text, int64_t start, int64_t count);

// Toward zero. No text is long enough for the limits to show, and the sum of two such positions cannot
// overflow.
constexpr int64_t placeOf(int32_t place) {
    return place;
}
inline int64_t placeOf(double place) {
    constexpr double kFar = 0x1p40;
    return isNaN(place) ? 0 : static_cast<int64_t>(std::clamp(place, -kFar, kFar));
}

template <class Place>
String* substring(MethodEnv* env, String* text, Place start, Place end) {
    return substringOf(env, text, placeOf(start), placeOf(end));
}

template <class Place>
String* slice(MethodEnv* env, String* text, Place start, Place end) {
    return sliceOf(env, text, placeOf(start), placeOf(end));
}

template <class Place>
String* substr(MethodEnv* env, String* text, Place start, Place count) {
    constexpr int64_t kToTheEnd = 0x7FFFFFF;  // of an int
    const int64_t wanted = placeOf(count);
    return substrOf(env, text, placeOf(start),
                    std::is_same_v<Place, int32_t> && wanted == kToTheEnd ? INT32_MAX : wanted);
}

// --- Searches

template <class Place>
int32_t indexOf(String* text, String* wanted, Place start) {
    return wanted ? text->indexOf(wanted->view(), saturateToInt32(placeOf(start))) : -1;
}

template <class Place>
int32_t lastIndexOf(String* text, String* wanted, Place start) {
    const bool isEverywhere = std::is_same_v<Place, double> && isNaN(start);
    return wanted
               ? text->lastIndexOf(wanted->view(), isEverywhere ? INT32_MAX : saturateToInt32(placeOf(start)))
               : -1;
}

}  // namespace ork2::late
