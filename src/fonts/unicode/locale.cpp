/*
 * Finds language records by name, going from language and region to the language alone and then to
 * the root. The results are references into kLocales, so they stay valid and can be compared by
 * address.
 */
#include "fonts/unicode/locale.h"

#include <algorithm>

namespace fonts {
namespace {

using enum Locale::Trait;

// root() relies on this entry being the first.
constexpr Locale kLocales[] = {
    {"", "", kDefaultLanguage},
#include "fonts/unicode/locales.inc"
};

const Locale& find(std::string_view language, std::string_view region) {
    for (const Locale& locale : kLocales)
        if (locale.language == language && locale.region == region) return locale;
    // The second call has no region, so it goes no deeper.
    return region.empty() ? Locale::root() : find(language, {});
}

std::string_view takeSubtag(std::string_view& name) {
    const std::string_view subtag = name.substr(0, name.find_first_of("_-"));
    name.remove_prefix(std::min(name.size(), subtag.size() + 1));
    return subtag;
}

}  // namespace

const Locale& Locale::root() {
    return kLocales[0];
}

const Locale& Locale::parse(std::string_view name) {
    constexpr size_t kScriptSubtagLength = 4;
    const std::string_view language = takeSubtag(name), second = takeSubtag(name);
    // In zh-Hant-TW the second part has four letters and is passed over for TW; in pt_BR it is the
    // region itself.
    return find(language, second.size() == kScriptSubtagLength ? takeSubtag(name) : second);
}

const Locale* Locale::parent() const {
    if (this == &root()) return nullptr;
    return region.empty() ? &root() : &find(language, {});
}

}  // namespace fonts
