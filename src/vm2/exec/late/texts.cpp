/*
 * Joins strings and cuts parts out of them. The joining functions grow `left` in place only when
 * it is `own`, and otherwise build a new string, so that no one else sees a text change. The
 * cutting functions first bring 64-bit positions into the text's range and then share
 * `textBetween`.
 */
#include "vm2/exec/late/texts.h"

#include "vm2/classes/text/string_class.h"
#include "vm2/core/number_text.h"
#include "vm2/exec/late/operators.h"

namespace ork2::late {

namespace {

uint32_t inside(const String* text, int64_t at) {
    return static_cast<uint32_t>(std::clamp<int64_t>(at, 0, text->length()));
}

// In a text of length 5, -2 becomes 3, while -9 becomes -4 and is then clamped to 0.
uint32_t fromEitherEnd(const String* text, int64_t at) {
    return inside(text, at < 0 ? at + text->length() : at);
}

// `use` gets the text of a string or a number.
template <class Use>
[[gnu::always_inline]] inline String* withText(Value part, Use use) {
    if (part.isInteger()) return use(NumberText::ofInteger(part.asInteger()));
    return part.isNumber() ? use(NumberText(part.asDouble())) : use(part.string()->view());
}

}  // namespace

// --- Joining

String* join(String* left, Value right, String* own) {
    const auto add = [&](Text tail) {
        return left == own ? String::grow(left, tail) : String::append(left, tail);
    };
    if (right.isInteger()) return add(NumberText::ofInteger(right.asInteger()));
    if (right.isNumber()) return add(NumberText(right.asDouble()));
    String* const tail = right.string();
    // An empty tail goes through `append` too, since handing back `left` itself would break the
    // promise of a string that only the caller knows.
    if (left == own || tail->empty()) return add(tail->view());
    return left->empty() ? String::append(tail, {}) : String::concat(left, tail);
}

String* joinBoth(String* left, Value middle, Value right, String* own) {
    // Where the middle part is longer than both `left` and the limit for short strings, it is
    // joined first. The result is then the caller's own, so the right part can grow it.
    const bool isPrefix = left != own && middle.isPlain() &&
                          middle.string()->length() > std::max(left->length(), String::kMaxShort);
    if (isPrefix) {
        String* const front = join(left, middle, own);  // the longer one may have room in front
        return join(front, right, front);
    }
    return withText(middle, [&](Text first) {
        return withText(right, [&](Text second) {
            return left == own ? String::grow(left, first, second) : String::append(left, first, second);
        });
    });
}

Value joinAny(MethodEnv* env, Value left, Value right, String* own) {
    if (left.isString())
        return Value::of(
            join(left.string(), right.isNumber() ? right : Value::of(toString(env, right)), own));
    // An object on the left is left to `add`, even beside a string.
    if (right.isString() && !left.isObject()) return Value::of(join(toString(env, left), right, nullptr));
    const Value sum = add(env, left, right);
    // The string from `add` may be known elsewhere, hence the copy.
    return sum.isString() ? Value::of(String::append(sum.string(), {})) : sum;
}

// --- Parts

String* fromCharCode(MethodEnv* env, int32_t code) {
    // Keeps the low 16 bits: 65601 gives 65, an "A".
    const auto unit = static_cast<char16_t>(code);
    if (unit < OrkCore::kCachedChars) return env->core->charStrings[unit];
    return env->core->internChars({&unit, 1});
}

String* substringOf(MethodEnv* env, String* text, int64_t start, int64_t end) {
    // Swapped ends are put in order: 4 and 1 cut the same part as 1 and 4.
    return textBetween(*env->core, text, inside(text, std::min(start, end)),
                       inside(text, std::max(start, end)));
}

String* sliceOf(MethodEnv* env, String* text, int64_t start, int64_t end) {
    const uint32_t first = fromEitherEnd(text, start);
    // An end before the start gives an empty part.
    return textBetween(*env->core, text, first, std::max(first, fromEitherEnd(text, end)));
}

// An end that falls before the text counts back from the text's end.
String* substrOf(MethodEnv* env, String* text, int64_t start, int64_t count) {
    // With length 5, start -3 and count 2 cut from 2 to 4. Start 1 and count -3 make the end -2,
    // which `sliceOf` reads as 3.
    return sliceOf(env, text, start, fromEitherEnd(text, start) + count);
}

}  // namespace ork2::late
