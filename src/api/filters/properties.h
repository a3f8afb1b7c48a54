// How the properties of the filter classes are written down: one line for each.
#pragma once

#include <span>
#include <vector>

#include "api/filters/filter.h"
#include "api/integration/toplevel.h"
#include "bitmap/filters/filter_settings.h"
#include "vm2/classes/arrays/array.h"
#include "vm2/exec/exception.h"

// `get` and `set` are expressions in `f`, the native filter, `value` and `call`. The classes are final, so
// `f` is of its type.
#define FILTER_PROPERTY(Class, Filter, Type, name, get, set)                                       \
    Type Class##Natives::get_##name([[maybe_unused]] NativeCall& call, BitmapFilterObject* self) { \
        const auto& f = static_cast<const Filter&>(*self->filter);                                 \
        return get;                                                                                \
    }                                                                                              \
    void Class##Natives::set_##name([[maybe_unused]] NativeCall& call, BitmapFilterObject* self,   \
                                    Type value) {                                                  \
        auto& f = static_cast<Filter&>(*self->filter);                                             \
        set;                                                                                       \
    }

// One that reads as it is stored; `stored` is an expression in `value`.
#define FILTER_FIELD(Class, Filter, Type, name, stored) \
    FILTER_PROPERTY(Class, Filter, Type, name, f.name, f.name = stored)

#define FILTER_BLUR(Class, Filter)                                           \
    FILTER_FIELD(Class, Filter, double, blurX, filter_settings::blur(value)) \
    FILTER_FIELD(Class, Filter, double, blurY, filter_settings::blur(value)) \
    FILTER_FIELD(Class, Filter, int32_t, quality, filter_settings::quality(value))

#define FILTER_COLOR(Class, Filter, field, colorName, alphaName)                         \
    FILTER_PROPERTY(Class, Filter, uint32_t, colorName, filter_settings::rgbOf(f.field), \
                    filter_settings::setRgb(&f.field, value))                            \
    FILTER_PROPERTY(Class, Filter, double, alphaName, filter_settings::alphaOf(f.field), \
                    filter_settings::setAlpha(&f.field, value))

namespace ork2 {

template <class Values, class ToNumber = std::identity>
ArrayObject* numbersToArray(NativeCall& call, const Values& values, ToNumber toNumber = {}) {
    ArrayObject* array = ArrayObject::make(call.toplevel());
    for (const auto value : values) array->push(call.core.doubleToAtom(toNumber(value)));
    return array;
}

// Gives use(numbers) the first `most` elements, none for null. They are converted first, for that may run
// scripts.
template <class Use>
void withNumbers(NativeCall& call, ArrayObject* array, size_t most, Use use) {
    Unwound<std::vector<double>> numbers(array ? std::min<size_t>(array->length(), most) : 0);
    for (uint32_t i = 0; i < numbers->size(); ++i)
        (*numbers)[i] = call.core.number(array->getUintProperty(i));
    use(std::span<const double>(*numbers));
}

}  // namespace ork2
