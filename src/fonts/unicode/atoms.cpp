#include "fonts/unicode/atoms.h"

namespace fonts {
namespace {

bool continuesAtom(GraphemeClass before, GraphemeClass after) {
    using enum GraphemeClass;
    const auto isControl = [](GraphemeClass c) { return c == kCR || c == kLF || c == kControl; };
    if (isControl(before) || isControl(after)) return before == kCR && after == kLF;
    if (after == kExtend || after == kVirama || before == kPrepend) return true;
    if (before == kL) return after == kL || after == kV || after == kLV || after == kLVT;
    if (before == kLV || before == kV) return after == kV || after == kT;
    return (before == kLVT || before == kT) && after == kT;
}

bool isFlagLetter(char32_t c) {
    return c >= 0x1F1E6 && c <= 0x1F1FF;
}

// Skin colours, and the letters that spell a region's flag.
bool changesEmoji(char32_t c) {
    return (c >= 0x1F3FB && c <= 0x1F3FF) || (c >= 0xE0020 && c <= 0xE007F);
}

bool maybeEmoji(char32_t c) {
    return (c >= 0x2190 && c < 0x2C00) || (c >= 0x1F000 && c < 0x20000);
}

}  // namespace

// The emoji of today are younger than the properties of characters that movies are laid out with.
bool AtomFinder::continuesEmoji(char32_t c) {
    const bool changes = isInEmoji_ && changesEmoji(c);
    const bool continues =
        changes || (afterJoiner_ && isInEmoji_ && maybeEmoji(c)) || (flagIsOpen_ && isFlagLetter(c));
    flagIsOpen_ = isFlagLetter(c) && !flagIsOpen_;
    afterJoiner_ = c == kJoiner;
    if (!changes && Unicode::graphemeClass(c) != GraphemeClass::kExtend) isInEmoji_ = maybeEmoji(c);
    return continues;
}

bool AtomFinder::beginsWith(std::optional<char32_t> code) {
    using enum GraphemeClass;
    const GraphemeClass current = code ? Unicode::graphemeClass(*code) : kControl;
    const bool conjunct =
        before_ == kVirama && current == kConsonant && Unicode::script(*code) == viramaScript_;
    const bool joined = continuesEmoji(code.value_or(0));
    const bool begins = !conjunct && !joined && !continuesAtom(before_, current);
    if (current == kVirama) viramaScript_ = Unicode::script(*code);
    // A joiner after a virama does not end the syllable.
    if (before_ != kVirama || current != kExtend) before_ = current;
    return begins;
}

}  // namespace fonts
