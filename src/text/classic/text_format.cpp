/*
 * Fills and compares format records. The setters cut names to their longest allowed length and
 * drop the cached metrics, and the two comparisons serve different ends: one for equal values, one
 * for letters that are set alike.
 */
#include "text/classic/text_format.h"

#include "foundation/strings/byte_text.h"

namespace {

constexpr size_t kLongestName = 128, kLongestShortUrl = 128, kLongestTarget = 31;

}  // namespace

void TextFormatRecord::init(std::string_view name, int32_t newSize, uint32_t newStyleFlags, uint32_t newColor,
                            int movieVersion) {
    setFontName(name, movieVersion);
    size = newSize;
    styleFlags = newStyleFlags;
    color = newColor;
    target.clear();
    setUrl("", true);
    imageMarkup.clear();
}

// Just one of the two names is filled, and the other is emptied, so that records with the same
// font compare equal.
void TextFormatRecord::setFontName(std::string_view name, int movieVersion) {
    (movieVersion > 5 ? fontName : legacyFontName) = name.substr(0, kLongestName);
    (movieVersion > 5 ? legacyFontName : fontName).clear();
    // This was found for the old name.
    platformFont = kNoPlatformFont;
    clearExtras();
}

void TextFormatRecord::setUrl(std::string_view newUrl, bool keepLong) {
    url = keepLong ? newUrl : newUrl.substr(0, kLongestShortUrl);
    // The old writer does not answer for the new address, so a caller that knows the writer sets
    // it after this call.
    linkWriter = 0;
    clearExtras();
}

void TextFormatRecord::setTarget(std::string_view name) {
    target = name.substr(0, kLongestTarget);
    clearExtras();
}

// Cached metrics and platformFont are left out, and the target is compared without regard to case.
bool TextFormatRecord::operator==(const TextFormatRecord& other) const {
    return color == other.color && size == other.size && styleFlags == other.styleFlags &&
           letterSpacing == other.letterSpacing && fontName == other.fontName &&
           legacyFontName == other.legacyFontName && url == other.url && linkWriter == other.linkWriter &&
           imageMarkup == other.imageMarkup && equalsNoCase(target.c_str(), other.target.c_str());
}

bool TextFormatRecord::isSetLike(const TextFormatRecord& other) const {
    // Setting the bit on both sides hides a difference in it: 0x1 and 0x9 count as the same style.
    return size == other.size && (styleFlags | kUnderline) == (other.styleFlags | kUnderline) &&
           letterSpacing == other.letterSpacing && fontName == other.fontName &&
           legacyFontName == other.legacyFontName;
}
