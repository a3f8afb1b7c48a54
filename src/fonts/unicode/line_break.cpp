/*
 * Walks the classes from `start` and stops at the first break, comparing each class with the last
 * one that was no space. The fixed rules for CR, spaces, objects and hard breaks are tried before
 * the pair table.
 */
#include "fonts/unicode/line_break.h"

namespace fonts {
namespace {

using enum LineBreakClass;

constexpr const char* kPairs[] = {
#include "fonts/unicode/line_break_pairs.inc"
};

bool mayBreak(LineBreakClass before, LineBreakClass after, bool spacesBetween) {
    // Classes numbered after kJT are looked up as kAL.
    const auto index = [](LineBreakClass c) { return size_t(c > kJT ? kAL : c); };
    const char entry = kPairs[index(before)][index(after)];
    return entry == '/' || (entry == '_' && spacesBetween);
}

}  // namespace

LineBreak findLineBreak(std::span<const LineBreakClass> classes, size_t start) {
    LineBreakClass previous = kAL;  // the last one that is no space
    for (size_t i = start; i < classes.size(); ++i) {
        const LineBreakClass current = classes[i];
        const bool inside = i > start;
        // CR LF stays whole: at 0 and 1 they give index 2.
        if (inside && previous == kCR) return {current == kLF ? i + 1 : i, current != kCB};
        // Leading spaces and an inline object are pieces of their own.
        if (inside && (previous == kCB || current == kCB)) return {i, false};
        // `previous` stays, so the classes on both sides of the spaces are compared, and a break
        // falls after the spaces.
        if (current == kSP) continue;
        if (classes[start] == kSP) return {i, false};
        if (current == kBK || current == kLF || current == kNL) return {i + 1, true};
        if (inside && current != kCR && mayBreak(previous, current, classes[i - 1] == kSP)) return {i, false};
        previous = current;
    }
    return {classes.size(), true};
}

}  // namespace fonts
