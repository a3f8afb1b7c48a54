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

}  // namespace

bool AtomFinder::beginsWith(std::optional<char32_t> code) {
    using enum GraphemeClass;
    const GraphemeClass current = code ? Unicode::graphemeClass(*code) : kControl;
    const bool conjunct =
        before_ == kVirama && current == kConsonant && Unicode::script(*code) == viramaScript_;
    const bool begins = !conjunct && !continuesAtom(before_, current);
    if (current == kVirama) viramaScript_ = Unicode::script(*code);
    // A joiner after a virama does not end the syllable.
    if (before_ != kVirama || current != kExtend) before_ = current;
    return begins;
}

}  // namespace fonts
