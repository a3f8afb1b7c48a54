/*
 * Multiplies, inverts and applies 4x4 float matrices, and takes them apart into translation,
 * rotation, scale and shear. Products run through append(), to which prepend(), set() and the
 * rotation methods lead. decompose() makes the first three rows perpendicular one after the other;
 * canScale(), decomposeEuler() and decomposeShear() build on its result, and pointAt() reassembles
 * the parts with a new rotation. interpolate() goes by way of quaternions instead. invert() and
 * pointAt() finish every test that can fail before they write to the matrix.
 */
#include "raster/matrix4.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "foundation/geometry/matrix.h"
#include "foundation/numbers.h"

namespace {

// Serves canScale() twice: as the least factor it accepts and as the least scale the matrix itself
// must have.
constexpr float kSmallestScale = 1e-5f;

// 1 / the length over three components, or 0 for a vector without length.
float inverseLength3(const Vector4& v) {
    const float squared = dot3(v, v);
    return squared == 0 ? 0 : static_cast<float>(1.0 / std::sqrt(static_cast<double>(squared)));
}

// w is multiplied too, which quaternions need: negating one must change all four components.
Vector4 scaled(const Vector4& v, float s) {
    return {v.x * s, v.y * s, v.z * s, v.w * s};
}

// v + s * direction, over all four components.
Vector4 along(const Vector4& v, const Vector4& direction, float s) {
    return {v.x + direction.x * s, v.y + direction.y * s, v.z + direction.z * s, v.w + direction.w * s};
}

// Divides a row by its length over three components and returns that length; one that is nearly 1 counts
// as 1.
float normalizeRow(Vector4* row) {
    // The row must have some length, since it is divided by it; decompose() rules out dependent
    // rows before it comes here.
    const float squared = dot3(*row, *row);
    const float length = squared > 0 ? std::sqrt(squared) : 0;
    *row = {row->x / length, row->y / length, row->z / length, row->w / length};
    // The row has been divided by its true length even when 1 is returned. {1.0005, 0, 0} becomes
    // {1, 0, 0} with length 1, so small rounding does not show up as a scale.
    return std::fabs(length - 1) < 0.001f ? 1 : length;
}

// The axis must be 0 to 2. The other two follow it cyclically, which gives all three rotations the
// same sense: for axis 2, i is 0 and j is 1, so m[1] is s, m[4] is -s, and the point (1, 0, 0)
// goes to (c, s, 0).
Matrix4 rotationAbout(int axis, double radians) {
    const float c = static_cast<float>(std::cos(radians)), s = static_cast<float>(std::sin(radians));
    Matrix4 r;
    const int i = (axis + 1) % 3, j = (axis + 2) % 3;
    r.m[5 * i] = r.m[5 * j] = c;
    r.m[4 * i + j] = s;
    r.m[4 * j + i] = -s;
    return r;
}

// The identity plus the products a[j] * b[i] * k.
Matrix4 shear(const Vector4& a, const Vector4& b, float k) {
    // A row vector p times the result is p + k * (p · a) * b: points move along b in proportion to
    // how far they lie along a.
    const float u[3] = {a.x, a.y, a.z}, v[3] = {b.x, b.y, b.z};
    Matrix4 out;
    for (int j = 0; j < 3; ++j) {
        for (int i = 0; i < 3; ++i) out.m[4 * j + i] = (u[j] * v[i]) * k + (i == j ? 1.0f : 0.0f);
    }
    return out;
}

}  // namespace

float dot3(const Vector4& a, const Vector4& b) {
    return a.x * b.x + a.y * b.y + a.z * b.z;
}

float dot4(const Vector4& a, const Vector4& b) {
    return a.x * b.x + a.y * b.y + a.z * b.z + a.w * b.w;
}

Vector4 cross3(const Vector4& a, const Vector4& b) {
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x, 0};
}

// A vector without length gets the inverse 0, which fails the condition.
void Vector4::normalize3() {
    if (const float inverse = inverseLength3(*this)) *this = scaled(*this, inverse);
}

Quaternion quaternionSlerp(const Quaternion& from, Quaternion to, float t) {
    float d = dot4(from, to);
    // A quaternion and its negative are the same rotation. Turning one around when the product is
    // negative takes the shorter way between them.
    if (d < 0) {
        to = scaled(to, -1);
        d = -d;
    }
    float fromWeight = 1 - t, toWeight = t;
    // From a product of 0.99 on, the sine is too small to divide by comfortably and plain linear
    // weights are used. This also keeps acos() from a product that rounding has pushed above 1,
    // where it would give NaN.
    if (1 - d > 0.01f) {
        const float angle = std::acos(d), sine = std::sin(angle);
        fromWeight = std::sin((1 - t) * angle) / sine;
        toWeight = std::sin(t * angle) / sine;
    }
    return along(scaled(from, fromWeight), to, toWeight);
}

// w is the cosine of half the angle and must lie within -1 and 1; the angle comes out between 0
// and 2 pi. Without a rotation the sine is 0 and the axis is left without length.
void quaternionToAxisAngle(const Quaternion& q, Vector4* axis, double* angle) {
    *angle = 2 * std::acos(static_cast<double>(q.w));
    const float s = static_cast<float>(std::sin(*angle / 2));
    *axis = s == 0 ? Vector4{0, 0, 0, 1} : Vector4{q.x / s, q.y / s, q.z / s, 1};
}

void Matrix4::setRow(int i, const Vector4& v) {
    // Relies on Vector4 being exactly four floats in the order x, y, z, w. Another field there
    // would make this write into the next row.
    std::memcpy(m + 4 * i, &v, sizeof v);
}

void Matrix4::setDiagonal(float value) {
    std::fill(m, m + 16, 0.0f);
    for (int i = 0; i < 4; ++i) m[5 * i] = value;
}

void Matrix4::set(const float values[16], bool replace) {
    Matrix4 other;
    std::copy(values, values + 16, other.m);
    if (replace) {
        *this = other;
    } else {
        append(other);
    }
}

void Matrix4::append(const Matrix4& other) {
    Matrix4 product;
    // Row i of the product is row i of this matrix sent through `other`. Since the result is
    // gathered in a local, `other` may be this very matrix.
    for (int i = 0; i < 4; ++i) product.setRow(i, other.transformVector(row(i)));
    *this = product;
}

void Matrix4::prepend(const Matrix4& other) {
    Matrix4 product = other;
    product.append(*this);
    *this = product;
}

void Matrix4::transpose() {
    for (int i = 0; i < 4; ++i) {
        // Starts right of the diagonal, as visiting both halves would swap each pair back.
        for (int j = i + 1; j < 4; ++j) std::swap(m[4 * i + j], m[4 * j + i]);
    }
}

float Matrix4::determinant() const {
    // Along the last column; the other three rows in order give each minor, expanded along its third column.
    static constexpr int kOthers[4][3] = {{1, 2, 3}, {0, 2, 3}, {0, 1, 3}, {0, 1, 2}};
    // The 2x2 determinant of rows i and j in the first two columns.
    auto minor2 = [this](int i, int j) { return m[4 * i] * m[4 * j + 1] - m[4 * i + 1] * m[4 * j]; };
    float sum = 0;
    for (int i = 0; i < 4; ++i) {
        const float entry = m[4 * i + 3];
        // With a last column of 0, 0, 0, 1, as in matrices without perspective, only the last
        // row's minor is computed.
        if (entry == 0) continue;
        const auto [a, b, c] = kOthers[i];
        const float minor3 =
            m[4 * a + 2] * minor2(b, c) - m[4 * b + 2] * minor2(a, c) + m[4 * c + 2] * minor2(a, b);
        // The last column's cofactor signs are -, +, -, +.
        sum += i & 1 ? entry * minor3 : -(entry * minor3);
    }
    return sum;
}

bool Matrix4::invert() {
    // Gauss elimination on this matrix with the identity to its right: what turns the left half
    // into the identity turns the right half into the inverse. Rows are exchanged by their
    // pointers, not copied.
    float storage[4][8];
    float* rows[4];
    for (int i = 0; i < 4; ++i) {
        rows[i] = storage[i];
        for (int j = 0; j < 4; ++j) {
            storage[i][j] = m[4 * i + j];
            storage[i][4 + j] = i == j ? 1.0f : 0.0f;
        }
    }
    for (int column = 0; column < 4; ++column) {
        // The largest entry in the column becomes the pivot. That limits rounding errors and lets
        // a matrix with 0 in its corner be inverted.
        int pivot = column;
        for (int i = column + 1; i < 4; ++i) {
            if (std::fabs(rows[i][column]) > std::fabs(rows[pivot][column])) pivot = i;
        }
        std::swap(rows[column], rows[pivot]);
        // Only an exact 0 counts as singular. `m` has not been written yet, so it keeps its
        // values.
        if (rows[column][column] == 0) return false;
        for (int i = column + 1; i < 4; ++i) {
            if (rows[i][column] == 0) continue;
            const float factor = rows[i][column] / rows[column][column];
            for (int j = column; j < 8; ++j) rows[i][j] -= factor * rows[column][j];
        }
    }
    // Works upwards from the last column. Only the right half is updated: the left entries still
    // to be read as factors would not change, because the row being subtracted has nothing but its
    // pivot left there.
    for (int column = 3; column >= 0; --column) {
        const float inverse = 1 / rows[column][column];
        for (int j = 4; j < 8; ++j) rows[column][j] *= inverse;
        for (int i = 0; i < column; ++i) {
            const float factor = rows[i][column];
            if (factor == 0) continue;
            for (int j = 4; j < 8; ++j) rows[i][j] -= factor * rows[column][j];
        }
    }
    for (int i = 0; i < 4; ++i) std::copy(rows[i] + 4, rows[i] + 8, m + 4 * i);
    return true;
}

// The point counts as having w = 1, so the translation is added in full. transformVector() takes w
// from its argument, and with 0 there the translation drops out.
Vector4 Matrix4::transformPoint(float x, float y, float z) const {
    return {x * m[0] + y * m[4] + z * m[8] + m[12], x * m[1] + y * m[5] + z * m[9] + m[13],
            x * m[2] + y * m[6] + z * m[10] + m[14], x * m[3] + y * m[7] + z * m[11] + m[15]};
}

Vector4 Matrix4::transformPointDivide(float x, float y, float z) const {
    Vector4 p = transformPoint(x, y, z);
    if (p.w != 0) {
        // z and w stay undivided.
        const float inverse = 1 / p.w;
        p.x *= inverse;
        p.y *= inverse;
    }
    return p;
}

Vector4 Matrix4::transformVector(const Vector4& v) const {
    return {v.x * m[0] + v.y * m[4] + v.z * m[8] + v.w * m[12],
            v.x * m[1] + v.y * m[5] + v.z * m[9] + v.w * m[13],
            v.x * m[2] + v.y * m[6] + v.z * m[10] + v.w * m[14],
            v.x * m[3] + v.y * m[7] + v.z * m[11] + v.w * m[15]};
}

void Matrix4::projectPoint2D(const int32_t in[2], int32_t out[2], const Matrix4& projection) const {
    Matrix4 whole = *this;
    whole.append(projection);
    const Vector4 p = whole.transformPoint(static_cast<float>(in[0]), static_cast<float>(in[1]), 0);
    // A w of 0 leaves the coordinates undivided.
    const float scale = p.w != 0 ? p.w : 1;
    out[0] = roundToInt(p.x / scale);
    out[1] = roundToInt(p.y / scale);
}

void Matrix4::fromMatrix2D(const Matrix& matrix, float z) {
    // This is 1/65536: a stored 65536 becomes 1 and 32768 becomes 0.5. The translation below is
    // taken over without this factor.
    constexpr float kFixedOne = 1.5258789e-5f;
    *this = Matrix4();
    if (matrix.isFloat) {
        setRow(0, {matrix.fa, matrix.fb, 0, 0});
        setRow(1, {matrix.fc, matrix.fd, 0, 0});
    } else {
        setRow(0, {matrix.a * kFixedOne, matrix.b * kFixedOne, 0, 0});
        setRow(1, {matrix.c * kFixedOne, matrix.d * kFixedOne, 0, 0});
    }
    m[10] = z;
    setRow(3, {static_cast<float>(matrix.tx), static_cast<float>(matrix.ty), 0, 1});
}

void Matrix4::appendScale(float sx, float sy, float sz) {
    Matrix4 scale;
    scale.m[0] = sx;
    scale.m[5] = sy;
    scale.m[10] = sz;
    // Scales the translation as well: a place at x = 10 moves to 20 with sx = 2. prependScale()
    // multiplies just the first three rows and leaves it at 10.
    append(scale);
}

void Matrix4::appendTranslation(float tx, float ty, float tz, bool replace) {
    Matrix4 translation;
    translation.setRow(3, {tx, ty, tz, 1});
    set(translation.m, replace);
}

bool Matrix4::canScale(float sx, float sy, float sz) const {
    auto [low, high] = std::minmax({std::fabs(sx), std::fabs(sy), std::fabs(sz)});
    if (low < kSmallestScale) return false;
    // Factors that are all above 1 pass without a decomposition. Otherwise this matrix, as it
    // stands before scaling, must come apart with no scale below the limit.
    if (low > 1) return true;
    Vector4 translation, scale;
    Matrix4 rotation;
    return decompose(&translation, &rotation, &scale) && std::fabs(scale.x) >= kSmallestScale &&
           std::fabs(scale.y) >= kSmallestScale && std::fabs(scale.z) >= kSmallestScale;
}

void Matrix4::prependScale(float sx, float sy, float sz) {
    setRow(0, scaled(row(0), sx));
    setRow(1, scaled(row(1), sy));
    setRow(2, scaled(row(2), sz));
}

void Matrix4::axisRotation(int axis, double radians) {
    // Appended, the rotation turns about the outer origin and carries the translation along;
    // prepended, it turns the object about its own origin and the translation stays.
    if (axis >= 0 && axis <= 2) append(rotationAbout(axis, radians));
}

void Matrix4::prependAxisRotation(int axis, double radians) {
    if (axis >= 0 && axis <= 2) prepend(rotationAbout(axis, radians));
}

// The axis must have length 1, or the result is no pure rotation. For (0, 0, 1) the rows are (c,
// s, 0), (-s, c, 0) and (0, 0, 1), the same as rotationAbout() gives for axis 2.
void Matrix4::axisAngleRotation(double radians, const Vector4& unitAxis) {
    const double c = std::cos(radians), s = std::sin(radians), t = 1 - c;
    const double x = unitAxis.x, y = unitAxis.y, z = unitAxis.z;
    auto f = [](double v) { return static_cast<float>(v); };
    Matrix4 r;
    r.setRow(0, {f(x * x + (1 - x * x) * c), f(x * y * t + z * s), f(x * z * t - y * s), 0});
    r.setRow(1, {f(x * y * t - z * s), f(y * y + (1 - y * y) * c), f(y * z * t + x * s), 0});
    r.setRow(2, {f(x * z * t + y * s), f(y * z * t - x * s), f(z * z + (1 - z * z) * c), 0});
    append(r);
}

// Expects a quaternion of length 1 and does not normalize it.
void Matrix4::fromQuaternion(const Quaternion& q, bool replace) {
    const auto [x, y, z, w] = q;
    Matrix4 r;
    r.setRow(0, {1 - 2 * (y * y + z * z), 2 * (x * y + w * z), 2 * (x * z - w * y), 0});
    r.setRow(1, {2 * (x * y - w * z), 1 - 2 * (x * x + z * z), 2 * (y * z + w * x), 0});
    r.setRow(2, {2 * (x * z + w * y), 2 * (y * z - w * x), 1 - 2 * (x * x + y * y), 0});
    set(r.m, replace);
}

Quaternion Matrix4::toQuaternion() const {
    auto at = [this](int i, int j) { return m[4 * i + j]; };
    float q[4];
    const float trace = m[0] + m[5] + m[10];
    if (trace > 0) {
        // r is twice w, and each difference below is 4w times one component. A quarter turn about
        // z has trace 1, so r = 1.414, w = 0.707 and z = 2 * 0.354 = 0.707.
        const float r = std::sqrt(trace + 1), f = 0.5f / r;
        q[0] = (at(1, 2) - at(2, 1)) * f;
        q[1] = (at(2, 0) - at(0, 2)) * f;
        q[2] = (at(0, 1) - at(1, 0)) * f;
        q[3] = r / 2;
    } else {
        // The largest diagonal element gives the most exact root.
        int i = m[5] > m[0] ? 1 : 0;
        if (m[10] > at(i, i)) i = 2;
        const int j = (i + 1) % 3, k = (i + 2) % 3;
        // Here r is twice component i. A half turn about x has the diagonal 1, -1, -1, so r = 2
        // and the quaternion is (1, 0, 0, 0). If r is 0, so is f, and nothing is divided by it.
        const float r = std::sqrt(at(i, i) - (at(j, j) + at(k, k)) + 1), f = r != 0 ? 0.5f / r : r;
        q[i] = r / 2;
        q[j] = (at(i, j) + at(j, i)) * f;
        q[k] = (at(i, k) + at(k, i)) * f;
        q[3] = (at(j, k) - at(k, j)) * f;
    }
    Quaternion out{q[0], q[1], q[2], q[3]};
    const float squared = dot4(out, out);
    if (squared != 0 && squared != 1) {
        const float length = std::sqrt(squared);
        out = {out.x / length, out.y / length, out.z / length, out.w / length};
    }
    return out;
}

// The angles belong to a rotation about x, then y, then z. In that product m[2] is -sin(y), while
// m[6] and m[10] share the factor cos(y), as do m[1] and m[0], so atan2() needs no division by it.
Vector4 Matrix4::eulerFromRotation() const {
    Vector4 e;
    e.y = -std::asin(m[2]);
    if (!std::isnan(e.y)) {
        e.x = std::atan2(m[6], m[10]);
        e.z = std::atan2(m[1], m[0]);
    } else {
        e.x = std::atan2(m[4], m[5]);
    }
    return e;
}

bool Matrix4::decompose(Vector4* translation, Matrix4* rotation, Vector4* scale) const {
    // The triple product is 0 when the three rows lie in one plane. The outputs are still
    // untouched then.
    if (dot3(cross3(row(1), row(2)), row(0)) == 0) return false;
    *translation = {m[12], m[13], m[14], 0};

    Vector4 r0 = row(0);
    scale->x = normalizeRow(&r0);
    // Takes away what row 1 has along r0, and only the rest counts as scale. With r0 = (1, 0, 0),
    // a row (3, 2, 0) leaves (0, 2, 0) and scale 2; decomposeShear() recovers the 3 as a shear of
    // 3 / 2.
    Vector4 r1 = along(row(1), r0, -dot4(row(1), r0));
    scale->y = normalizeRow(&r1);
    Vector4 r2 = along(along(row(2), r0, -dot4(row(2), r0)), r1, -dot4(row(2), r1));
    scale->z = normalizeRow(&r2);

    // Three perpendicular unit rows have a triple product of 1, or -1 if they mirror. Negating
    // both r2 and its scale keeps their product and leaves a true rotation. A mirroring in x thus
    // comes out as z scale -1 with a half turn about y.
    const bool mirrored = std::fabs(dot3(cross3(r1, r2), r0) + 1) < 1e-5f;
    if (mirrored) {
        r2 = {-r2.x, -r2.y, -r2.z, r2.w};
        scale->z = -scale->z;
    }
    *rotation = Matrix4();
    rotation->setRow(0, r0);
    rotation->setRow(1, r1);
    rotation->setRow(2, r2);
    return true;
}

bool Matrix4::decomposeEuler(Vector4* translation, Vector4* euler, Vector4* scale) const {
    Matrix4 rotation;
    if (!decompose(translation, &rotation, scale)) return false;
    *euler = rotation.eulerFromRotation();
    return true;
}

bool Matrix4::decomposeShear(Vector4* translation, Matrix4* shearA, Matrix4* shearB, Matrix4* rotation,
                             Vector4* scale) const {
    if (!decompose(translation, rotation, scale)) return false;
    const Vector4 r0 = rotation->row(0), r1 = rotation->row(1), r2 = rotation->row(2);
    *shearB = shear(r1, r0, dot4(row(1), r0) / scale->y);

    // What row 2 has along r0 and r1 becomes a single shear. With a = 3, b = 4 and z scale 2, the
    // length is 5, k is 2.5 and f is 0.2, so r2 is moved along 0.6 r0 + 0.8 r1.
    const float a = dot4(row(2), r0), b = dot4(row(2), r1);
    const float length = static_cast<float>(std::sqrt(double{a} * a + double{b} * b));
    const float k = length / scale->z;
    // Without a shear there is no direction to divide out.
    if (k == 0) {
        *shearA = Matrix4();
    } else {
        const float f = 1 / (scale->z * k);
        *shearA = shear(r2, scaled(along(scaled(r0, a), r1, b), f), k);
    }
    return true;
}

void Matrix4::interpolate(const Matrix4& other, float t) {
    // Both matrices are read as pure rotations, and everything is computed before this one is
    // overwritten.
    const Quaternion q = quaternionSlerp(toQuaternion(), other.toQuaternion(), t);
    const Vector4 place = along(scaled(row(3), 1 - t), other.row(3), t);
    fromQuaternion(q, true);
    // Has to follow fromQuaternion(), which replaces the whole matrix and so clears the
    // translation.
    setRow(3, {place.x, place.y, place.z, 1});
}

bool Matrix4::pointAt(const Vector4& target, const Vector4& up) {
    Vector4 place, scale;
    Matrix4 shearA, shearB, rotation;
    if (!decomposeShear(&place, &shearA, &shearB, &rotation, &scale)) return false;
    if (place.x == target.x && place.y == target.y && place.z == target.z) return false;

    auto divideByLength = [](Vector4* v) {
        const float length = std::sqrt(dot3(*v, *v));
        if (length != 0) *v = {v->x / length, v->y / length, v->z / length, v->w / length};
    };
    // Runs from the target to the place, so the z row of the new rotation points away from the
    // target. From (0, 0, 5) to a target at the origin with up (0, 1, 0), the rotation is the
    // identity.
    Vector4 direction = along(place, target, -1);
    divideByLength(&direction);
    Vector4 right = cross3(up, direction);
    divideByLength(&right);
    // `right` has length 1 unless `up` is zero or parallel to the direction, which leaves no way
    // to tell the roll.
    if (dot3(right, right) < 1e-5f) return false;
    // The subtraction brought in the target's w, which would otherwise end up in the rotation's
    // last column.
    direction.w = 0;
    rotation = Matrix4();
    rotation.setRow(0, right);
    rotation.setRow(1, cross3(direction, right));
    rotation.setRow(2, direction);

    // Each part is put in front of the ones before, so the order is the reverse of the product
    // that decomposeShear() describes.
    appendTranslation(place.x, place.y, place.z, true);
    prepend(shearA);
    prepend(shearB);
    prepend(rotation);
    prependScale(scale.x, scale.y, scale.z);
    return true;
}

double Matrix4::perspective(float a, float b, double fieldOfView) {
    // The cotangent of half the horizontal angle, which must not be 0. At 90 degrees f is 1, and a
    // = 200 gives a focal length of 200.
    const double f = std::cos(fieldOfView / 2) / std::sin(fieldOfView / 2);
    setDiagonal(0);
    m[0] = static_cast<float>(f);
    m[5] = static_cast<float>(a / b * f);
    // m[11] makes w equal to z, so dividing by w shrinks things with distance. Points at the edge
    // of the view land on 1 or -1 both ways: with a = 200, b = 100 and f = 1, a y of 100 at z =
    // 200 gives 2 * 100 / 200 = 1.
    m[10] = m[11] = 1;
    return a * f;
}
