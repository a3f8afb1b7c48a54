#pragma once

#include <cstdint>
#include <span>
#include <string_view>

class DropShadowFilter;
class GradientFilter;

// The properties of filters as the scripts of both machines know them: x(value) is what a filter stores for a
// script's value, xOf(stored) what the script reads back.
namespace filter_settings {

constexpr int32_t kMostWeights = 255 * 255;  // of a convolution, as in movies

double blur(double pixels);
int32_t quality(int32_t passes);
int32_t matrixSide(int32_t count);
float mapScale(double pixels);

int32_t strength(double factor);
double strengthOf(int32_t stored);
double angle(double degrees);
double degreesOf(double radians);

// Each leaves the other part of the colour as it is.
void setRgb(uint32_t* color, uint32_t rgb);
void setAlpha(uint32_t* color, double alpha);
uint32_t rgbOf(uint32_t color);
double alphaOf(uint32_t color);

// "inner" or "outer"; any other name is "full".
void setType(DropShadowFilter& filter, std::string_view name);
const char* typeOf(const DropShadowFilter& filter);

// The colours say how many stops there are, and fewer ratios cut them down. A missing alpha is 1.
void setColors(GradientFilter& filter, std::span<const double> colors);
void setAlphas(GradientFilter& filter, std::span<const double> alphas);
void setRatios(GradientFilter& filter, std::span<const double> ratios);

}  // namespace filter_settings
