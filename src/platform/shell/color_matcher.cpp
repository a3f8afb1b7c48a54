/*
 * Builds an lcms transform from sRGB to the display's profile and sends parts of pictures through
 * it into one buffer, which is reused by each call.
 */
#include "platform/shell/color_matcher.h"

#include <lcms2.h>

std::unique_ptr<ColorMatcher> ColorMatcher::make(const std::string& displayProfile) {
    if (displayProfile.empty()) return nullptr;
    const cmsHPROFILE screen =
        cmsOpenProfileFromMem(displayProfile.data(), cmsUInt32Number(displayProfile.size()));
    if (!screen) return nullptr;
    const cmsHPROFILE movie = cmsCreate_sRGBProfile();
    const cmsHTRANSFORM transform =
        cmsCreateTransform(movie, TYPE_BGRA_8, screen, TYPE_BGRA_8, INTENT_PERCEPTUAL, cmsFLAGS_COPY_ALPHA);
    // A transform does not need its profiles once it is made, so both are closed whether that
    // succeeded or not.
    cmsCloseProfile(movie);
    cmsCloseProfile(screen);
    return transform ? std::unique_ptr<ColorMatcher>(new ColorMatcher(transform)) : nullptr;
}

ColorMatcher::~ColorMatcher() {
    cmsDeleteTransform(transform_);
}

host::Pixels ColorMatcher::match(const host::Pixels& picture, host::Box part) {
    const int rowBytes = part.w * int(sizeof(uint32_t));
    // The part must lie inside the picture. The result is packed without gaps, while the source
    // keeps its own row length: a part at x 2, y 3 in rows of 400 bytes is read from byte 3 * 400
    // + 2 * 4 = 1208.
    matched_.resize(size_t(part.w) * size_t(part.h));
    const auto* first = reinterpret_cast<const uint8_t*>(picture.data) +
                        ptrdiff_t(part.y) * picture.rowBytes + part.x * int(sizeof(uint32_t));
    cmsDoTransformLineStride(transform_, first, matched_.data(), cmsUInt32Number(part.w),
                             cmsUInt32Number(part.h), cmsUInt32Number(picture.rowBytes),
                             cmsUInt32Number(rowBytes), 0, 0);
    return {matched_.data(), part.w, part.h, rowBytes, picture.alpha};
}
