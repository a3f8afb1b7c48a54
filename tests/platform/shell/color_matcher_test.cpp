/*
 * Checks that a movie's colours reach the window unchanged until it asks for correction, and then
 * go through the screen's profile. The profile is built in memory with the primaries of red and
 * green exchanged, so one pixel tells the two cases apart: pure red stays FF0000 by default and
 * comes out green once a click sets colorCorrection to "on".
 */
#include "platform/shell/color_matcher.h"

#include <gtest/gtest.h>
#include <lcms2.h>

#include "tests/platform/shell/program_test.h"

namespace {

// Of a screen whose red is green and whose green is red.
std::string swappedScreen() {
    const cmsCIExyY white = {0.3127, 0.3290, 1};
    const cmsCIExyYTRIPLE primaries = {{0.30, 0.60, 1}, {0.64, 0.33, 1}, {0.15, 0.06, 1}};
    cmsToneCurve* const curve = cmsBuildGamma(nullptr, 2.2);
    cmsToneCurve* const curves[] = {curve, curve, curve};
    const cmsHPROFILE profile = cmsCreateRGBProfile(&white, &primaries, curves);
    cmsUInt32Number size = 0;
    // Without a buffer lcms just reports the size; the second call fills a string of that length.
    cmsSaveProfileToMem(profile, nullptr, &size);
    std::string bytes(size, '\0');
    cmsSaveProfileToMem(profile, bytes.data(), &size);
    cmsCloseProfile(profile);
    cmsFreeToneCurve(curve);
    return bytes;
}

TEST(ColorMatcher, AMovieThatAsksForItIsShownInTheScreensColours) {
    EXPECT_FALSE(ColorMatcher::make(""));
    EXPECT_FALSE(ColorMatcher::make("no profile"));
    host::setDisplayProfile(swappedScreen());
    Application application;
    Traces traces(application);
    const std::string source = R"(#movie 10 50x50 20
#tag 9 FF 00 00
trace(stage.colorCorrectionSupport, stage.colorCorrection);
stage.addEventListener("mouseDown", function(e:*):void { stage.colorCorrection = "on"; });
)";
    application.open(makeMovie("colours.zmv", source, odc::Language::kOd3).c_str());
    host::step(200);
    EXPECT_EQ(traces.take(), "defaultOff default ");
    const auto pixel = [] { return host::frame(host::window(0)).data[0] & 0xFFFFFF; };
    EXPECT_EQ(pixel(), 0xFF0000u);
    host::sendMouse(host::window(0), {.kind = host::MouseInput::kDown, .x = 5, .y = 5, .button = 1});
    host::step(200);
    EXPECT_GT(pixel() >> 8 & 0xFF, 0xF0u);
    EXPECT_LT(pixel() >> 16, 0x20u);
    // The profile is set on the host, not on the application, and would outlast this test.
    host::setDisplayProfile("");
}

}  // namespace
