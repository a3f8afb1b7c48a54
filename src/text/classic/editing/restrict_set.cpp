/*
 * Reads a restriction text once into a table with one bit per UTF-16 code, so that a typed
 * character is checked by a single lookup.
 */
#include "text/classic/editing/restrict_set.h"

#include "text/classic/text_field.h"

RestrictSet::RestrictSet(std::u16string_view text) {
    // Only fills the table; the loop meets the same "^" again and turns to refusing.
    if (text.starts_with(u'^')) allowed_.set();
    bool escaped = false, inRange = false, include = true;
    uint32_t rangeStart = 0;
    for (const char16_t code : text) {
        if (!escaped && code == u'\\') {
            escaped = true;
        } else if (!escaped && code == u'^') {
            include = !include;
        } else if (!escaped && code == u'-') {
            inRange = true;
        } else {
            // In "a-z" the "a" is entered alone and kept as rangeStart, then "z" fills all from
            // there. A range without a start begins at 0. The counter is wider than the code, so
            // it can pass 0xFFFF and end the loop.
            for (uint32_t each = inRange ? rangeStart : code; each <= code; ++each) allowed_[each] = include;
            rangeStart = inRange ? 0 : code;
            escaped = inRange = false;
        }
    }
}

void setRestrict(TextField& field, const std::optional<std::string>& text) {
    // Before version 9 an empty text leaves an unrestricted field unrestricted.
    const bool startsEmpty = text && text->empty() && !field.restrict;
    if (!startsEmpty || field.movieVersion() >= 9) field.restrict = text;
}
