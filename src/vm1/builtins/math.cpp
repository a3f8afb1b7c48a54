/*
 * Supplies the numeric functions and the tests for NaN and finite values. Numbers converts the
 * arguments, then unary and binary wrap a plain function of doubles as a native, so most rows of
 * the table need no code of their own. The extremes, random and the two tests are written out
 * because their results or arguments work differently.
 */
#include <cmath>

#include "foundation/noise.h"
#include "foundation/numbers.h"
#include "foundation/player_globals.h"
#include "player/core/player.h"
#include "vm1/builtins/native_call.h"
#include "vm1/ork1_machine.h"

// Math, isNaN and isFinite.
namespace {

// Every function converts the first two arguments, needed or not; a script sees that by its valueOf.
struct Numbers {
    explicit Numbers(Ork1NativeCall& call) {
        if (call.argumentCount > 0) x = call.machine().toNumber(call.arguments[0]);
        if (call.argumentCount > 1) y = call.machine().toNumber(call.arguments[1]);
    }
    // A missing argument stays NaN, which carries through: a square root of nothing is NaN.
    double x = makeNaN(), y = makeNaN();
};

template <double (*function)(double)>
void unary(Ork1NativeCall& call) {
    call.result = call.machine().number(function(Numbers(call).x));
}

template <double (*function)(double, double)>
void binary(Ork1NativeCall& call) {
    const auto [x, y] = Numbers(call);
    call.result = call.machine().number(function(x, y));
}

double absolute(double x) {
    return x < 0 ? -x : x;
}

double noFunction(double) {
    return makeNaN();
}

template <bool greater>
void extreme(Ork1NativeCall& call) {
    // Without arguments the greatest is minus infinity and the least is infinity. With one, the
    // missing second is NaN and so is the result.
    double result = greater ? -makeInfinity() : makeInfinity();
    if (call.argumentCount) {
        const auto [x, y] = Numbers(call);
        result = std::isunordered(x, y) ? makeNaN() : (greater ? x > y : x < y) ? x : y;
    }
    call.result = call.machine().number(result);
}

void random(Ork1NativeCall& call) {
    // The arguments play no part in the result, but they are still converted.
    const Numbers ignored(call);
    // Scales by 2 to the power -31, so a raw 2^30 gives 0.5. The generator's state belongs to the
    // player's globals and moves on with each call.
    call.result = call.machine().number(randomNext(&call.player.globals->random) * 0x1p-31);
}

void isNotANumber(Ork1NativeCall& call) {
    call.result = Ork1Atom::boolean(isNaN(Numbers(call).x));
}

void isFiniteNumber(Ork1NativeCall& call) {
    call.result = Ork1Atom::boolean(std::isfinite(Numbers(call).x));
}

constexpr Ork1NativeMethod kMethods[] = {
    {0, unary<absolute>},    {1, extreme<false>},     {2, extreme<true>},       {3, unary<std::sin>},
    {4, unary<std::cos>},    {5, binary<std::atan2>}, {6, unary<std::tan>},     {7, unary<std::exp>},
    {8, unary<std::log>},    {9, unary<std::sqrt>},   {10, unary<roundHalfUp>}, {11, random},
    {12, unary<std::floor>}, {13, unary<std::ceil>},  {14, unary<std::atan>},   {15, unary<std::asin>},
    {16, unary<std::acos>},  {17, binary<std::pow>},  {18, isNotANumber},       {19, isFiniteNumber},
};

}  // namespace

const Ork1NativeClass mathClass{200, kMethods, unary<noFunction>};
