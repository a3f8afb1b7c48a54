#pragma once

#include <cstdint>

#include "foundation/geometry/point.h"
#include "foundation/geometry/rect.h"
#include "foundation/numbers.h"

// A transform of the plane: x' = a*x + c*y + tx, y' = b*x + d*y + ty.
//
// The factors a to d have one of two forms: signed 16.16 (fields a to d) or single floats (fields fa to fd,
// in the same places); `isFloat` tells which, and code that reads the fields looks at it first. Movies from
// version 8 on use floats. The translation is always in whole units. Results are rounded to the nearest and
// saturate, so that a point far outside never comes back in on the other side. Every output may be an input.
//
// What has one place in a movie must have one in the window, or light lines show between boxes that touch.
// But each matrix on the way there rounds its translation, and the point is rounded again. Where a window
// enlarges its movie, its matrix therefore keeps what rounding takes, and so do all that are followed by it.
struct Matrix {
    union {
        int32_t a = 0x10000;
        float fa;
    };
    union {
        int32_t b = 0;
        float fb;
    };
    union {
        int32_t c = 0;
        float fc;
    };
    union {
        int32_t d = 0x10000;
        float fd;
    };
    int32_t tx = 0, ty = 0;
    bool isFloat = false;
    bool keepsRest = false;
    int16_t restX = 0, restY = 0;  // of the translation, in 1/65536

    void keepRest();  // from here on: the translation is exact

    // Each of these sets the whole matrix, form included.
    void setIdentity(bool floatForm);
    void setScale(int32_t sx, int32_t sy);  // 16.16, fixed form
    void setScaleFloat(float sx, float sy);
    void set(double a, double b, double c, double d, double tx, double ty, bool floatForm);

    // One factor, whatever the form.
    double getA() const { return isFloat ? fa : a / 65536.0; }
    double getB() const { return isFloat ? fb : b / 65536.0; }
    double getC() const { return isFloat ? fc : c / 65536.0; }
    double getD() const { return isFloat ? fd : d / 65536.0; }
    void setA(double v);
    void setB(double v);
    void setC(double v);
    void setD(double v);

    void toFloat();
    void toFixed();

    // out = this first, then `next`. When one of the two is in float form the other is converted in place
    // too.
    void concat(Matrix& next, Matrix* out);
    // Computes in floats whatever the inputs' forms, which stay; out gets the float form or the fixed one.
    void concatFloat(const Matrix& next, Matrix* out, bool keepFloat) const;

    // False for a singular matrix; out is then the identity. Keeps the form.
    bool invert(Matrix* out) const;

    void transformPoint(const Point& in, Point* out) const;
    void transformPointFloat(const FloatPoint& in, FloatPoint* out) const;
    void deltaTransformPoint(const Point& in, Point* out) const;  // without the translation
    int32_t transformDistance(int32_t d) const;                   // by the mean scale of the two axes
    void transformRect(const Rect& in, Rect* out) const;          // bounds of the four mapped corners

    // Scale and translation that take one rectangle onto the other; a side of 0 in `from` counts as 1.
    static void mapRectToRect(const Rect& from, const Rect& to, Matrix* out, bool floatForm);

    // Upright rectangles do not stay upright. (A turn by 90 degrees keeps them.)
    bool isNotAxisAligned() const { return (getB() != 0 || getC() != 0) && (getA() != 0 || getD() != 0); }
    bool isPositiveScaleOnly() const;                                    // translation aside
    bool nearlyEqualFloat(const Matrix& other, double tolerance) const;  // all six values

    struct Parts {
        int32_t xScale, yScale;  // 16.16; yScale is negative for a mirrored matrix
        int32_t rotation;        // 16.16 degrees
        bool skewed;             // the three do not describe the matrix
    };
    Parts decompose() const;

  private:
    int64_t mapX(int32_t x, int32_t y) const;
    int64_t mapY(int32_t x, int32_t y) const;
    // The same with the rest, but still without the translation itself.
    int64_t placeX(int32_t x, int32_t y) const;
    int64_t placeY(int32_t x, int32_t y) const;
    void followTranslation(const Matrix& next, int32_t x, int32_t y);
};

inline int64_t Matrix::mapX(int32_t x, int32_t y) const {
    if (isFloat) return roundToInt64(double(fa) * x + double(fc) * y);
    return (int64_t(a) * x + int64_t(c) * y + 0x8000) >> 16;
}

inline int64_t Matrix::mapY(int32_t x, int32_t y) const {
    if (isFloat) return roundToInt64(double(fb) * x + double(fd) * y);
    return (int64_t(b) * x + int64_t(d) * y + 0x8000) >> 16;
}

inline int64_t Matrix::placeX(int32_t x, int32_t y) const {
    if (isFloat) return roundToInt64(double(fa) * x + double(fc) * y + restX * 0x1p-16);
    return (int64_t(a) * x + int64_t(c) * y + restX + 0x8000) >> 16;
}

inline int64_t Matrix::placeY(int32_t x, int32_t y) const {
    if (isFloat) return roundToInt64(double(fb) * x + double(fd) * y + restY * 0x1p-16);
    return (int64_t(b) * x + int64_t(d) * y + restY + 0x8000) >> 16;
}

inline void Matrix::transformPoint(const Point& in, Point* out) const {
    *out = {saturateToInt32(placeX(in.x, in.y) + tx), saturateToInt32(placeY(in.x, in.y) + ty)};
}

inline void Matrix::deltaTransformPoint(const Point& in, Point* out) const {
    *out = {saturateToInt32(mapX(in.x, in.y)), saturateToInt32(mapY(in.x, in.y))};
}
