/*
 * Builds, joins, inverts and applies affine matrices whose four factors are 16.16 integers or
 * floats, as isFloat says, while the translation is in whole units in both forms. A new x comes
 * from a and c, a new y from b and d. A matrix may also keep a rest, the part of its translation
 * below a unit in 1/65536, which joins carry on. Joins and inverses are built in a local matrix
 * and stored last, so the output may be an operand.
 */
#include "foundation/geometry/matrix.h"

#include <algorithm>
#include <cmath>

#include "foundation/geometry/fixed_math.h"

namespace {

// In 16.16 this is 16 of the smallest steps.
constexpr double kNearly = 1 / 4096.0;

// Rounded in 64 bits first, so that a factor too large for 16.16 ends at the limit and does not
// wrap.
int32_t toFixedFactor(double v) {
    return saturateToInt32(roundToInt64(v * 65536));
}

void setFactor(bool isFloat, double v, int32_t* fixed, float* real) {
    if (isFloat) {
        *real = float(v);
    } else {
        *fixed = toFixedFactor(v);
    }
}

}  // namespace

// Starts the rest anew; one kept before is lost. The push is 1/512 of a unit.
void Matrix::keepRest() {
    constexpr int16_t kPush = 128;  // so that errors of the last bit do not part what lies halfway
    keepsRest = true;
    restX = restY = kPush;
}

void Matrix::setIdentity(bool floatForm) {
    *this = Matrix();
    if (floatForm) toFloat();
}

void Matrix::setScale(int32_t sx, int32_t sy) {
    *this = Matrix();
    a = sx;
    d = sy;
}

void Matrix::setScaleFloat(float sx, float sy) {
    setIdentity(true);
    fa = sx;
    fd = sy;
}

void Matrix::set(double newA, double newB, double newC, double newD, double newTx, double newTy,
                 bool floatForm) {
    *this = Matrix();
    // Must come before the setters, which choose the form by it. No conversion is needed, as all
    // four factors are written next.
    isFloat = floatForm;
    setA(newA);
    setB(newB);
    setC(newC);
    setD(newD);
    tx = roundToInt(newTx);
    ty = roundToInt(newTy);
}

void Matrix::setA(double v) {
    setFactor(isFloat, v, &a, &fa);
}
void Matrix::setB(double v) {
    setFactor(isFloat, v, &b, &fb);
}
void Matrix::setC(double v) {
    setFactor(isFloat, v, &c, &fc);
}
void Matrix::setD(double v) {
    setFactor(isFloat, v, &d, &fd);
}

// A float holds 24 bits, so factors of 256 and more can lose their lowest ones.
void Matrix::toFloat() {
    if (isFloat) return;
    isFloat = true;
    fa = a / 65536.0f;
    fb = b / 65536.0f;
    fc = c / 65536.0f;
    fd = d / 65536.0f;
}

// Loses more than toFloat: factors outside the 16.16 range are clipped, and those below half its
// smallest step become 0.
void Matrix::toFixed() {
    if (!isFloat) return;
    isFloat = false;
    a = toFixedFactor(fa);
    b = toFixedFactor(fb);
    c = toFixedFactor(fc);
    d = toFixedFactor(fd);
}

// Of a matrix that is followed by `next` and had the translation (x, y) and the present rest.
void Matrix::followTranslation(const Matrix& next, int32_t x, int32_t y) {
    const int64_t movedX = next.placeX(x, y), movedY = next.placeY(x, y);
    const double ownX = x + restX * 0x1p-16, ownY = y + restY * 0x1p-16;
    // Read here, like ownX and ownY above, because the lines below overwrite the flag and the rest
    // that they depend on.
    const bool hasOwnRest = keepsRest;
    tx = saturateToInt32(movedX + next.tx);
    ty = saturateToInt32(movedY + next.ty);
    // The next matrix alone decides whether the result keeps a rest.
    keepsRest = next.keepsRest;
    restX = restY = 0;
    if (!keepsRest) return;
    const auto split = [hasOwnRest](double left, int32_t* whole) {
        if (hasOwnRest) {  // enlarged, it can be more than a unit
            // An own rest of 0.25 under a scale of 10 leaves 2.5: 3 units go to the translation
            // and -0.5 stays as the rest.
            const double units = std::round(left);
            *whole = saturateToInt32(*whole + int64_t(units));
            left -= units;
        }
        // A left of 0.5 would be 32768, one more than int16_t holds.
        return int16_t(std::clamp(left * 65536, -32768.0, 32767.0));
    };
    restX = split(next.getA() * ownX + next.getC() * ownY + next.restX * 0x1p-16 - double(movedX), &tx);
    restY = split(next.getB() * ownX + next.getD() * ownY + next.restY * 0x1p-16 - double(movedY), &ty);
}

// Applies this matrix first, then the next. If either is in float form, both operands are
// themselves converted and stay so; concatFloat works on copies instead.
void Matrix::concat(Matrix& next, Matrix* out) {
    if (isFloat || next.isFloat) {
        toFloat();
        next.toFloat();
        concatFloat(next, out, true);
        return;
    }
    // The columns of the product are this matrix's columns mapped by the next one.
    Matrix m = *this;
    m.a = saturateToInt32(next.mapX(a, b));
    m.b = saturateToInt32(next.mapY(a, b));
    m.c = saturateToInt32(next.mapX(c, d));
    m.d = saturateToInt32(next.mapY(c, d));
    // Needs m to be a copy of this matrix, for it takes the present rest from there.
    m.followTranslation(next, tx, ty);
    *out = m;
}

void Matrix::concatFloat(const Matrix& next, Matrix* out, bool keepFloat) const {
    Matrix p = *this, q = next, m = *this;
    p.toFloat();
    q.toFloat();
    m.isFloat = true;
    m.fa = p.fa * q.fa + p.fb * q.fc;
    m.fb = p.fa * q.fb + p.fb * q.fd;
    m.fc = p.fc * q.fa + p.fd * q.fc;
    m.fd = p.fc * q.fb + p.fd * q.fd;
    m.followTranslation(q, tx, ty);
    // Only now, so that the product and the translation are both computed with float factors.
    if (!keepFloat) m.toFixed();
    *out = m;
}

bool Matrix::invert(Matrix* out) const {
    Matrix m;
    m.isFloat = isFloat;
    bool regular;
    if (isFloat) {
        double determinant = double(fa) * fd - double(fb) * fc;
        m.fa = float(fd / determinant);
        m.fb = float(-fb / determinant);
        m.fc = float(-fc / determinant);
        m.fd = float(fa / determinant);
        // A determinant close to 0 can still push a quotient beyond the range of a float, which
        // counts as singular, too.
        regular = determinant != 0 && std::isfinite(m.fa) && std::isfinite(m.fb) && std::isfinite(m.fc) &&
                  std::isfinite(m.fd);
    } else {
        int64_t determinant = int64_t(a) * d - int64_t(b) * c;  // 32.32; cannot overflow
        regular = determinant != 0;
        // For a scale of 2, a and d are 131072 and the determinant is 2^34. The scale is then
        // 2^-18, d * scale is 0.5, and setA stores 32768.
        double scale = 65536.0 / double(determinant);  // setA and its fellows multiply by 65536 once more
        if (regular) {
            m.setA(d * scale);
            m.setB(b * -scale);
            m.setC(c * -scale);
            m.setD(a * scale);
        }
    }
    // The output is set even on failure, to the identity in this matrix's form, so a caller that
    // ignores the result still has a usable matrix.
    if (!regular) {
        out->setIdentity(isFloat);
        return false;
    }
    // From the rounded factors, so that the image of the origin goes back to the origin exactly.
    m.tx = saturateToInt32(-m.mapX(tx, ty));
    m.ty = saturateToInt32(-m.mapY(tx, ty));
    *out = m;
    return true;
}

// Adds the rest to the translation. Both coordinates are computed before the output is written, so
// it may be the input.
void Matrix::transformPointFloat(const FloatPoint& in, FloatPoint* out) const {
    double x = getA() * in.x + getC() * in.y + restX * 0x1p-16 + tx,
           y = getB() * in.x + getD() * in.y + restY * 0x1p-16 + ty;
    *out = {float(x), float(y)};
}

// Scales by the mean length of the two mapped axes, which a rotation does not change. With scales
// of 2 and 4, a distance of 10 becomes 30.
int32_t Matrix::transformDistance(int32_t distance) const {
    double p = getA(), q = getB(), r = getC(), s = getD();
    double scale = (std::sqrt(p * p + q * q) + std::sqrt(r * r + s * s)) / 2;
    return saturateToInt32(roundToInt64(distance * scale));
}

void Matrix::transformRect(const Rect& in, Rect* out) const {
    if (in.isEmpty()) return out->setEmpty();
    // The signs of the factors tell which corner maps to which side. The sign bit is the same in both forms.
    int32_t xForA[2] = {in.xmin, in.xmax}, yForC[2] = {in.ymin, in.ymax};
    // A negative factor swaps the sides: with a = -1 and the others but d at 0, x from 10 to 30
    // takes xmax first and gives -30 to -10.
    bool na = a < 0, nb = b < 0, nc = c < 0, nd = d < 0;
    *out = {saturateToInt32(placeX(xForA[na], yForC[nc]) + tx),
            saturateToInt32(placeX(xForA[!na], yForC[!nc]) + tx),
            saturateToInt32(placeY(xForA[nb], yForC[nd]) + ty),
            saturateToInt32(placeY(xForA[!nb], yForC[!nd]) + ty)};
}

void Matrix::mapRectToRect(const Rect& from, const Rect& to, Matrix* out, bool floatForm) {
    Matrix m;
    m.setIdentity(floatForm);
    if (!from.isEmpty() && !to.isEmpty()) {
        auto scale = [](int32_t fromSide, int32_t toSide) {
            // A side of length 0 counts as 1, which avoids a division by zero.
            return toSide / double(fromSide ? fromSide : 1);
        };
        m.setA(scale(from.width(), to.width()));
        m.setD(scale(from.height(), to.height()));
        // Set after the factors, from what they make of the corner, so the minimum corners meet
        // despite rounding. The opposite ones may miss by it.
        m.tx = saturateToInt32(to.xmin - m.mapX(from.xmin, from.ymin));
        m.ty = saturateToInt32(to.ymin - m.mapY(from.xmin, from.ymin));
    }
    *out = m;
}

// Translation does not matter here, and a mirrored or collapsed axis fails.
bool Matrix::isPositiveScaleOnly() const {
    return std::abs(getB()) <= kNearly && std::abs(getC()) <= kNearly && getA() > 0 && getD() > 0;
}

// One tolerance serves factors and whole units alike: below 1 the translations must be equal. The
// rest is not compared.
bool Matrix::nearlyEqualFloat(const Matrix& other, double tolerance) const {
    auto near = [tolerance](double p, double q) { return std::abs(p - q) <= tolerance; };
    return near(getA(), other.getA()) && near(getB(), other.getB()) && near(getC(), other.getC()) &&
           near(getD(), other.getD()) && near(tx, other.tx) && near(ty, other.ty);
}

Matrix::Parts Matrix::decompose() const {
    constexpr int32_t kTolerance = 65536 / 16;
    Matrix m = *this;
    m.toFixed();
    Parts parts;
    parts.xScale = Point{m.a, m.b}.length();
    parts.yScale = Point{m.c, m.d}.length();
    // A negative determinant means a mirror image, which is put on the y axis. A flip of x alone
    // thus becomes a turn of 180 degrees with a yScale of -1.
    if (int64_t(m.a) * m.d < int64_t(m.b) * m.c) parts.yScale = -parts.yScale;
    parts.rotation = fixedAtan2(m.b, m.a);

    int32_t cosine = fixedCos(parts.rotation), sine = fixedSin(parts.rotation);
    int32_t rebuilt[4] = {fixedMul(parts.xScale, cosine), fixedMul(parts.xScale, sine),
                          -fixedMul(parts.yScale, sine), fixedMul(parts.yScale, cosine)};
    // Compares a, b, c and d as four integers in a row, hence toFixed above and the order of
    // rebuilt. What scales and a rotation cannot reproduce within 1/16 is skew.
    parts.skewed = !Rect::nearlyEqualRaw(&m.a, rebuilt, kTolerance, 4);
    return parts;
}
