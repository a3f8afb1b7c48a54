#pragma once

#include <cstddef>
#include <cstdint>

// 4x4 matrices of 3D display objects, of perspective drawing and of the scripts' 3D classes.
//
// Points are row vectors on the left: p' = p * M, so the translation stands in elements 12 to 14. Everything
// is single precision, and sums run in a fixed order, because scripts can read every element back. "Append"
// means this * other, "prepend" other * this; `replace` writes the operand itself in place of the product.
//
// What depends on a matrix being invertible answers false when it is not, and then leaves this matrix alone.

struct Matrix;

struct Vector4 {
    float x = 0, y = 0, z = 0, w = 0;

    bool operator==(const Vector4&) const = default;

    void normalize3();  // all four times 1 / length of the first three; unchanged when that is 0
};

float dot3(const Vector4& a, const Vector4& b);
float dot4(const Vector4& a, const Vector4& b);
Vector4 cross3(const Vector4& a, const Vector4& b);  // w is 0

using Quaternion = Vector4;

Quaternion quaternionSlerp(const Quaternion& from, Quaternion to, float t);
void quaternionToAxisAngle(const Quaternion& q, Vector4* axis, double* angle);

class Matrix4 {
  public:
    float m[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};  // row by row

    bool operator==(const Matrix4&) const = default;

    Vector4 row(int i) const { return {m[4 * i], m[4 * i + 1], m[4 * i + 2], m[4 * i + 3]}; }
    void setRow(int i, const Vector4& v);

    void setDiagonal(float value);
    void set(const float values[16], bool replace);
    void append(const Matrix4& other);
    void prepend(const Matrix4& other);
    void transpose();
    float determinant() const;
    bool invert();

    Vector4 transformPoint(float x, float y, float z) const;
    Vector4 transformPointDivide(float x, float y, float z) const;  // x and y divided by w, unless that is 0
    Vector4 transformVector(const Vector4& v) const;

    // The point times this matrix and then `projection`, divided by w and rounded.
    void projectPoint2D(const int32_t in[2], int32_t out[2], const Matrix4& projection) const;

    void fromMatrix2D(const Matrix& matrix, float z);
    void fromMatrix2DUnitZ(const Matrix& matrix) { fromMatrix2D(matrix, 1); }

    void appendScale(float sx, float sy, float sz);
    void appendTranslation(float tx, float ty, float tz, bool replace = false);
    void prependScale(float sx, float sy, float sz);
    bool canScale(float sx, float sy, float sz) const;  // the result can still be decomposed

    void axisRotation(int axis, double radians);  // 0 x, 1 y, 2 z; others do nothing
    void prependAxisRotation(int axis, double radians);
    void axisAngleRotation(double radians, const Vector4& unitAxis);
    void fromQuaternion(const Quaternion& q, bool replace = false);

    // Of a pure rotation.
    Quaternion toQuaternion() const;
    Vector4 eulerFromRotation() const;

    bool decompose(Vector4* translation, Matrix4* rotation, Vector4* scale) const;
    bool decomposeEuler(Vector4* translation, Vector4* euler, Vector4* scale) const;
    // scale * rotation * shearB * shearA * translation gives this matrix again.
    bool decomposeShear(Vector4* translation, Matrix4* shearA, Matrix4* shearB, Matrix4* rotation,
                        Vector4* scale) const;

    void interpolate(const Matrix4& other, float t);  // place and rotation; the result has unit scale

    // Turns the object so that it faces `target`, keeping its place, scale and shear.
    bool pointAt(const Vector4& target, const Vector4& up);

    // Becomes a projection. Half the width is `a`, half the height b. Returns the focal length in their
    // units.
    double perspective(float a, float b, double fieldOfView);
};
