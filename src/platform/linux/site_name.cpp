#include "platform/host/site_name.h"

#include <glib.h>
#include <libpsl.h>
#include <unicode/ucasemap.h>
#include <unicode/uidna.h>
#include <unicode/uspoof.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <memory>

#include "foundation/strings/byte_text.h"

namespace host {
namespace {

constexpr const char* kUnknownName = "?";

bool isAscii(const std::string& text) {
    return std::ranges::all_of(text, [](unsigned char c) { return c < 0x80; });
}

// A capital I looks like a small l.
std::string inSmallLetters(std::string name) {
    UErrorCode error = U_ZERO_ERROR;
    const std::unique_ptr<UCaseMap, decltype(&ucasemap_close)> cases(
        isAscii(name) ? nullptr : ucasemap_open("", 0, &error), ucasemap_close);
    if (!cases) {
        std::ranges::transform(name, name.begin(), lowerAscii);
        return name;
    }
    std::string small(name.size() * 3, '\0');  // no letter grows further
    const int32_t length = ucasemap_utf8ToLower(cases.get(), small.data(), int32_t(small.size()), name.data(),
                                                int32_t(name.size()), &error);
    small.resize(U_SUCCESS(error) ? size_t(length) : 0);
    return small;
}

// Looks the same as a name in plain letters, as "аррӏе" does.
bool looksPlain(const USpoofChecker* checker, const std::string& label) {
    std::array<char, 256> skeleton;
    UErrorCode error = U_ZERO_ERROR;
    const int32_t length = uspoof_getSkeletonUTF8(checker, 0, label.data(), int32_t(label.size()),
                                                  skeleton.data(), int32_t(skeleton.size()), &error);
    return U_FAILURE(error) || isAscii({skeleton.data(), size_t(length)});
}

// Letters that names are written in today, and the hyphen.
const USet* lettersOfNames() {
    static const USet* const letters = [] {
        UErrorCode error = U_ZERO_ERROR;
        USet* const set = uset_cloneAsThawed(uspoof_getRecommendedSet(&error));
        uset_add(set, '-');
        return set;
    }();
    return letters;
}

// Without ICU nobody can tell.
bool mayDeceive(const std::string& name) {
    UErrorCode error = U_ZERO_ERROR;
    const std::unique_ptr<USpoofChecker, decltype(&uspoof_close)> checker(uspoof_open(&error), uspoof_close);
    if (!checker) return true;
    uspoof_setAllowedChars(checker.get(), lettersOfNames(), &error);
    uspoof_setRestrictionLevel(checker.get(), USPOOF_HIGHLY_RESTRICTIVE);
    uspoof_setChecks(checker.get(),
                     USPOOF_RESTRICTION_LEVEL | USPOOF_INVISIBLE | USPOOF_MIXED_NUMBERS | USPOOF_CHAR_LIMIT,
                     &error);
    for (size_t at = 0; at <= name.size();) {
        const size_t end = std::min(name.find('.', at), name.size());
        const std::string label = name.substr(at, end - at);
        at = end + 1;
        if (isAscii(label)) continue;
        if (uspoof_checkUTF8(checker.get(), label.data(), int32_t(label.size()), nullptr, &error) ||
            U_FAILURE(error) || looksPlain(checker.get(), label))
            return true;
    }
    return false;
}

// GLib follows older rules, which take some letters for others: the answer must lead back to the name.
std::string inPlainLettersWithoutIcu(const std::string& name) {
    using Text = std::unique_ptr<char, decltype(&g_free)>;
    const Text plain(g_hostname_to_ascii(name.c_str()), g_free);
    const Text back(plain ? g_hostname_to_unicode(plain.get()) : nullptr, g_free);
    const Text small(g_utf8_strdown(name.c_str(), -1), g_free);
    return back && std::strcmp(small.get(), back.get()) == 0 ? plain.get() : kUnknownName;
}

std::string inPlainLetters(const std::string& name) {
    std::array<char, 1024> plain;
    UErrorCode error = U_ZERO_ERROR;
    UIDNAInfo info = UIDNA_INFO_INITIALIZER;
    const std::unique_ptr<UIDNA, decltype(&uidna_close)> names(
        uidna_openUTS46(UIDNA_NONTRANSITIONAL_TO_ASCII, &error), uidna_close);
    if (!names) return inPlainLettersWithoutIcu(name);
    const int32_t length = uidna_nameToASCII_UTF8(names.get(), name.data(), int32_t(name.size()),
                                                  plain.data(), int32_t(plain.size()), &info, &error);
    return U_SUCCESS(error) && !info.errors ? std::string(plain.data(), size_t(length)) : kUnknownName;
}

// Where the part begins that its owner has registered. Other names are their owners' as a whole.
size_t registeredPart(const std::string& name) {
    const char* const part = psl_registrable_domain(psl_builtin(), name.c_str());
    return part ? name.size() - std::strlen(part) : 0;
}

}  // namespace

bool isPublicSuffix(const std::string& name) {
    return psl_is_public_suffix(psl_builtin(), name.c_str());
}

std::string shownSiteName(const std::string& name) {
    const std::string shown = inSmallLetters(name);
    return isAscii(shown) || !mayDeceive(shown) ? shown : inPlainLetters(shown);
}

std::vector<std::string> siteNamesToFit(const std::string& name) {
    static const std::string kLeftOut = "...";
    const std::string shown = shownSiteName(name);
    const size_t registered = registeredPart(shown);
    std::vector<std::string> names = {shown};
    for (size_t start = 0; start < registered;) {
        start = shown.find('.', start) + 1;
        names.push_back(kLeftOut + shown.substr(start));
    }
    const auto isWithinLetter = [&](size_t at) { return (shown[at] & 0xC0) == 0x80; };
    const std::string front = registered ? kLeftOut : "";
    const size_t end = std::min(shown.find('.', registered), shown.size());
    size_t from = registered + (end - registered) / 2;
    while (isWithinLetter(from)) --from;
    for (size_t to = from; from > registered && to < end;) {
        do --from;
        while (isWithinLetter(from));
        do ++to;
        while (to < end && isWithinLetter(to));
        names.push_back(front + shown.substr(registered, from - registered) + kLeftOut + shown.substr(to));
    }
    return names;
}

}  // namespace host
