#include "platform/host/site_name.h"

#include <libpsl.h>
#include <unicode/uidna.h>
#include <unicode/uspoof.h>

#include <algorithm>
#include <array>
#include <memory>

namespace host {
namespace {

bool isAscii(const std::string& text) {
    return std::ranges::all_of(text, [](unsigned char c) { return c < 0x80; });
}

// Looks the same as a name in plain letters, as "аррӏе" does.
bool looksPlain(const USpoofChecker* checker, const std::string& label) {
    std::array<char, 256> skeleton;
    UErrorCode error = U_ZERO_ERROR;
    const int32_t length = uspoof_getSkeletonUTF8(checker, 0, label.data(), int32_t(label.size()),
                                                  skeleton.data(), int32_t(skeleton.size()), &error);
    return U_FAILURE(error) || isAscii({skeleton.data(), size_t(length)});
}

bool isDeceptive(const std::string& name) {
    UErrorCode error = U_ZERO_ERROR;
    const std::unique_ptr<USpoofChecker, decltype(&uspoof_close)> checker(uspoof_open(&error), uspoof_close);
    uspoof_setAllowedChars(checker.get(), uspoof_getRecommendedSet(&error), &error);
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

std::string inPlainLetters(const std::string& name) {
    std::array<char, 1024> plain;
    UErrorCode error = U_ZERO_ERROR;
    UIDNAInfo info = UIDNA_INFO_INITIALIZER;
    const std::unique_ptr<UIDNA, decltype(&uidna_close)> names(
        uidna_openUTS46(UIDNA_NONTRANSITIONAL_TO_ASCII, &error), uidna_close);
    const int32_t length = uidna_nameToASCII_UTF8(names.get(), name.data(), int32_t(name.size()),
                                                  plain.data(), int32_t(plain.size()), &info, &error);
    return U_SUCCESS(error) && !info.errors ? std::string(plain.data(), size_t(length)) : "?";
}

}  // namespace

bool isPublicSuffix(const std::string& name) {
    return psl_is_public_suffix(psl_builtin(), name.c_str());
}

std::string shownSiteName(const std::string& name) {
    return isAscii(name) || !isDeceptive(name) ? name : inPlainLetters(name);
}

}  // namespace host
