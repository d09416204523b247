#pragma once

#include <cstring>

#include "zemfilesdk/export.h"
#include "zemfilesdk/math/componentwise.h"
#include "zemfilesdk/math/euler.h"

// Matrices, vectors, quaternions and colors for the functions in `kernels.h`, `euler.h` and `geometry.h`.
// Most of these types convert to `double*`, which many of the functions expect.
//
// Assignments copy only the values that a type uses. For example, assigning to a `KgeRMatrix` copies the
// block, and assigning to a `KgeTMatrix` copies the translation.
namespace zemsdk_vq_infra {

class KgeAMatrix;
class KgeRMatrix;
class KgeTMatrix;
class KgeSMatrix;
class KgeQuaternion;

using kDouble44 = double[4][4];

/// A translation or a point. Also used to access a row of a matrix.
class ZEMSDK_VIEW ZEMSDK_API KgeTVector {
public:
    double x = 0;
    double y = 0;
    double z = 0;
    double w = 1;

    KgeTVector() = default;
    KgeTVector(double xValue, double yValue, double zValue) : x(xValue), y(yValue), z(zValue) {}
    KgeTVector(const KgeTVector& other) : KgeTVector(other.x, other.y, other.z) {}
    KgeTVector(const double* values) : KgeTVector(values[0], values[1], values[2]) {}
    KgeTVector(const float* values) : KgeTVector(values[0], values[1], values[2]) {}
    /// Copies the translation, which is in row 3.
    KgeTVector(const KgeAMatrix& m);
    KgeTVector(const KgeTMatrix& m);

    KgeTVector& operator=(const KgeTVector& other) { return Set(other.x, other.y, other.z); }
    KgeTVector& operator=(const double* values) { return Set(values[0], values[1], values[2]); }
    KgeTVector& operator=(const float* values) { return Set(values[0], values[1], values[2]); }

    void Init() { Set(0, 0, 0); }

    operator double*() { return reinterpret_cast<double*>(this); }
    operator const double*() const { return reinterpret_cast<const double*>(this); }
    double& operator[](int index) { return reinterpret_cast<double*>(this)[index]; }
    const double& operator[](int index) const { return reinterpret_cast<const double*>(this)[index]; }

    /// Whether x, y and z are equal, within a tolerance of 1e-6.
    bool operator==(const KgeTVector& other) const { return KgeNear(*this, other, 3); }
    bool operator!=(const KgeTVector& other) const { return !(*this == other); }

private:
    KgeTVector& Set(double xValue, double yValue, double zValue)
    {
        x = xValue;
        y = yValue;
        z = zValue;
        return *this;
    }
};

/// Three angles in degrees, in the sequence of the rotations. The rotation order is XYZ, unless you pass
/// another `EKgeOrder` to the functions that use the angles.
class ZEMSDK_API KgeRVector {
public:
    double x = 0;
    double y = 0;
    double z = 0;

    KgeRVector() = default;
    KgeRVector(double xValue, double yValue, double zValue) : x(xValue), y(yValue), z(zValue) {}
    KgeRVector(const double* values) : KgeRVector(values[0], values[1], values[2]) {}
    /// Converts the rotation of `m`, and ignores its scaling. The other constructors expect a matrix without
    /// scaling.
    KgeRVector(const KgeAMatrix& m);
    KgeRVector(const KgeRMatrix& m);
    KgeRVector(const KgeQuaternion& q);
    KgeRVector(const KgeAMatrix& m, int order);
    KgeRVector(const KgeRMatrix& m, int order);
    KgeRVector(const KgeQuaternion& q, int order);

    KgeRVector& operator=(const double* values)
    {
        x = values[0];
        y = values[1];
        z = values[2];
        return *this;
    }

    void Init() { x = y = z = 0; }

    operator double*() { return reinterpret_cast<double*>(this); }
    operator const double*() const { return reinterpret_cast<const double*>(this); }

    /// Whether the angles are equal, within a tolerance of 1e-6. Each rotation has a second set of XYZ
    /// angles, (x + 180, 180 - y, z + 180), which counts as equal too.
    bool operator==(const KgeRVector& other) const;
    bool operator!=(const KgeRVector& other) const { return !(*this == other); }
};

/// Scale factors along the three axes.
class ZEMSDK_API KgeSVector {
public:
    double x = 1;
    double y = 1;
    double z = 1;

    KgeSVector() = default;
    explicit KgeSVector(double scale) : x(scale), y(scale), z(scale) {}
    KgeSVector(double xValue, double yValue, double zValue) : x(xValue), y(yValue), z(zValue) {}
    KgeSVector(const double* values) : KgeSVector(values[0], values[1], values[2]) {}
    /// Gets the scale factors, which are the lengths of the rows of the block. All three are negative if the
    /// matrix mirrors objects.
    KgeSVector(const KgeAMatrix& m);
    /// Copies the scale factors, which are on the diagonal.
    KgeSVector(const KgeSMatrix& m);

    KgeSVector& operator=(const double* values)
    {
        x = values[0];
        y = values[1];
        z = values[2];
        return *this;
    }

    void Init() { x = y = z = 1; }

    operator double*() { return reinterpret_cast<double*>(this); }
    operator const double*() const { return reinterpret_cast<const double*>(this); }

    /// Whether x, y and z are equal, within a tolerance of 1e-6.
    bool operator==(const KgeSVector& other) const { return KgeNear(*this, other, 3); }
    bool operator!=(const KgeSVector& other) const { return !(*this == other); }
};

/// A rotation as a quaternion.
class ZEMSDK_API KgeQuaternion {
public:
    double x = 0;
    double y = 0;
    double z = 0;
    double w = 1;

    KgeQuaternion() = default;
    KgeQuaternion(double xValue, double yValue, double zValue, double wValue)
        : x(xValue), y(yValue), z(zValue), w(wValue)
    {
    }
    KgeQuaternion(const double* values) : KgeQuaternion(values[0], values[1], values[2], values[3]) {}
    /// Converts the rotation of a matrix, which must not have scaling.
    KgeQuaternion(const KgeAMatrix& m);
    KgeQuaternion(const KgeRMatrix& m);
    KgeQuaternion(const KgeRVector& angles);
    KgeQuaternion(const KgeRVector& angles, int order);

    void Init() { *this = KgeQuaternion(); }

    operator double*() { return reinterpret_cast<double*>(this); }
    operator const double*() const { return reinterpret_cast<const double*>(this); }
};

/// A 4 x 4 matrix of any kind.
class ZEMSDK_API KgeMatrix {
public:
    double m[4][4] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}};

    KgeMatrix() = default;
    KgeMatrix(const kDouble44& values) { std::memcpy(m, values, sizeof(m)); }

    void Init() { KgeSetIdentity(*this); }

    operator double*() { return m[0]; }
    operator const double*() const { return m[0]; }
};

/// An affine transform. Also used to access the elements of a `KZemXMatrix`.
class ZEMSDK_VIEW ZEMSDK_API KgeAMatrix {
public:
    double m[4][4] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}};

    KgeAMatrix() = default;
    KgeAMatrix(const KgeAMatrix& other) { *this = other; }
    KgeAMatrix(const kDouble44& values) { *this = values; }
    KgeAMatrix(const KgeTVector& translation) { SetT(translation); }
    KgeAMatrix(const KgeSVector& scale)
    {
        for (int i = 0; i < 3; ++i) m[i][i] = scale[i];
    }
    KgeAMatrix(const KgeRVector& angles) { SetR(angles, eKgeXYZ); }
    KgeAMatrix(const KgeRVector& angles, int order) { SetR(angles, order); }
    KgeAMatrix(const KgeTVector& translation, const KgeQuaternion& q) : KgeAMatrix(translation)
    {
        KgeQuaternionToMatrix(*this, q);
    }
    KgeAMatrix(const KgeTVector& translation, const KgeQuaternion& q, const KgeSVector& scale)
        : KgeAMatrix(translation, q)
    {
        ScaleRows(scale);
    }
    KgeAMatrix(const KgeTVector& translation, const KgeRVector& angles, int order = eKgeXYZ)
        : KgeAMatrix(translation)
    {
        SetR(angles, order);
    }
    KgeAMatrix(const KgeTVector& translation, const KgeRVector& angles, const KgeSVector& scale,
               int order = eKgeXYZ)
        : KgeAMatrix(translation, angles, order)
    {
        ScaleRows(scale);
    }

    /// Copies the block and row 3.
    KgeAMatrix& operator=(const KgeAMatrix& other) { return *this = other.m; }
    KgeAMatrix& operator=(const kDouble44& values)
    {
        if (&m != &values) {
            for (int r = 0; r < 3; ++r) std::memcpy(m[r], values[r], 3 * sizeof(double));
            std::memcpy(m[3], values[3], sizeof(m[3]));
        }
        return *this;
    }

    void Init() { KgeSetIdentity(*this); }

    operator double*() { return reinterpret_cast<double*>(this); }
    operator const double*() const { return reinterpret_cast<const double*>(this); }

private:
    void SetT(const KgeTVector& translation)
    {
        for (int c = 0; c < 3; ++c) m[3][c] = translation[c];
    }
    void SetR(const KgeRVector& angles, int order)
    {
        KgeEulerToMatrix(*this, angles.x, angles.y, angles.z, order);
    }
    void ScaleRows(const KgeSVector& scale)
    {
        for (int c = 0; c < 3; ++c) {
            m[0][c] *= scale.x;
            m[1][c] *= scale.y;
            m[2][c] *= scale.z;
        }
    }
};

/// A rotation matrix. Only its block is used, which is the upper left 3 x 3 part.
class ZEMSDK_API KgeRMatrix {
public:
    double m[4][4] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}};

    KgeRMatrix() = default;
    KgeRMatrix(const KgeRMatrix& other) { *this = other; }
    KgeRMatrix(const kDouble44& values) { *this = values; }
    KgeRMatrix(const KgeQuaternion& q) { KgeQuaternionToMatrix(*this, q); }
    KgeRMatrix(const KgeRVector& angles, int order = eKgeXYZ)
        : KgeRMatrix(angles.x, angles.y, angles.z, order)
    {
    }
    KgeRMatrix(double first, double second, double third, int order = eKgeXYZ)
    {
        KgeEulerToMatrix(*this, first, second, third, order);
    }

    /// Copies only the block.
    KgeRMatrix& operator=(const KgeRMatrix& other) { return *this = other.m; }
    KgeRMatrix& operator=(const kDouble44& values)
    {
        if (&m != &values) {
            for (int r = 0; r < 3; ++r) std::memcpy(m[r], values[r], 3 * sizeof(double));
        }
        return *this;
    }

    void Init() { KgeSetIdentity(*this); }

    operator double*() { return m[0]; }
    operator const double*() const { return m[0]; }
};

/// A translation matrix. The translation is in row 3.
class ZEMSDK_API KgeTMatrix {
public:
    double m[4][4] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}};

    KgeTMatrix() = default;
    KgeTMatrix(const KgeTMatrix& other) { *this = other; }
    KgeTMatrix(const kDouble44& values) { *this = values; }
    KgeTMatrix(double x, double y, double z)
    {
        m[3][0] = x;
        m[3][1] = y;
        m[3][2] = z;
    }

    /// Copies only the translation.
    KgeTMatrix& operator=(const KgeTMatrix& other) { return *this = other.m; }
    KgeTMatrix& operator=(const kDouble44& values)
    {
        for (int c = 0; c < 3; ++c) m[3][c] = values[3][c];
        return *this;
    }

    void Init() { KgeSetIdentity(*this); }

    operator double*() { return m[0]; }
    operator const double*() const { return m[0]; }
};

/// A scaling matrix. The scale factors are on the diagonal.
class ZEMSDK_API KgeSMatrix {
public:
    double m[4][4] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}};

    KgeSMatrix() = default;
    explicit KgeSMatrix(double scale) : KgeSMatrix(scale, scale, scale) {}
    KgeSMatrix(double x, double y, double z)
    {
        m[0][0] = x;
        m[1][1] = y;
        m[2][2] = z;
    }
    /// Uses the lengths of the rows of the block as scale factors. These factors are never negative, even if
    /// the matrix mirrors objects.
    KgeSMatrix(const kDouble44& values)
        : KgeSMatrix(KgeLength(values[0]), KgeLength(values[1]), KgeLength(values[2]))
    {
    }

    /// Copies only the scale factors, which are on the diagonal.
    KgeSMatrix& operator=(const kDouble44& values)
    {
        for (int i = 0; i < 3; ++i) m[i][i] = values[i][i];
        return *this;
    }
    KgeSMatrix& operator=(const KgeTMatrix& other) { return *this = other.m; }

    void Init() { KgeSetIdentity(*this); }

    operator double*() { return m[0]; }
    operator const double*() const { return m[0]; }
};

/// The LU decomposition of a matrix, which `KgeLUSolve` uses to solve equations.
class ZEMSDK_API KgeLUMatrix {
public:
    double m[4][4] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}};
    double permutation[4] = {0, 1, 2, 3};  ///< The index of the pivot column for each row.

    KgeLUMatrix() = default;
    /// Decomposes a matrix. If the matrix can be singular, use `KgeLUDecompose` instead, which reports this.
    KgeLUMatrix(const KgeMatrix& other);

    /// Sets `m` to the identity. Doesn't change `permutation`.
    void Init() { KgeSetIdentity(*this); }

    operator double*() { return m[0]; }
    operator const double*() const { return m[0]; }
};

/// Replaces the matrix in `lu` by its LU decomposition. Returns false if the matrix is singular.
ZEMSDK_API bool KgeLUDecompose(KgeLUMatrix& lu);

/// Solves the equation out * M = rhs, where M is the decomposed matrix. `out` and `rhs` have 16 elements
/// each, and can be the same array.
ZEMSDK_API void KgeLUSolve(double* out, const KgeLUMatrix& lu, const double* rhs);

inline KgeLUMatrix::KgeLUMatrix(const KgeMatrix& other)
{
    std::memcpy(m, other.m, sizeof(m));
    KgeLUDecompose(*this);
}

/// A color with alpha.
class ZEMSDK_API KgeRGBAVector : public KComponentwise<KgeRGBAVector, 4> {
public:
    double red = 0;
    double green = 0;
    double blue = 0;
    double alpha = 0;

    KgeRGBAVector() = default;
    KgeRGBAVector(double r, double g, double b, double a) : red(r), green(g), blue(b), alpha(a) {}
    KgeRGBAVector(const double* values) : KgeRGBAVector(values[0], values[1], values[2], values[3]) {}

    void Init() { *this = KgeRGBAVector(); }

    operator double*() { return reinterpret_cast<double*>(this); }
    operator const double*() const { return reinterpret_cast<const double*>(this); }

    bool operator==(const KgeRGBAVector& other) const
    {
        return red == other.red && green == other.green && blue == other.blue && alpha == other.alpha;
    }
    bool operator!=(const KgeRGBAVector& other) const { return !(*this == other); }

    /// Returns the dot product.
    double operator^(const KgeRGBAVector& other) const
    {
        return red * other.red + green * other.green + blue * other.blue + alpha * other.alpha;
    }
};

/// A color without alpha. An unused component gives it the size of a `KgeRGBAVector`.
class ZEMSDK_API KgeRGBVector : public KComponentwise<KgeRGBVector, 3> {
public:
    double red = 0;
    double green = 0;
    double blue = 0;
    double unused = 1;

    KgeRGBVector() = default;
    KgeRGBVector(double r, double g, double b) : red(r), green(g), blue(b) {}
    KgeRGBVector(const double* values) : KgeRGBVector(values[0], values[1], values[2]) {}
    KgeRGBVector(const KgeRGBAVector& other) : KgeRGBVector(other.red, other.green, other.blue) {}
    KgeRGBVector(const KgeRGBVector& other) = default;

    KgeRGBVector& operator=(const double* values)
    {
        red = values[0];
        green = values[1];
        blue = values[2];
        return *this;
    }
    KgeRGBVector& operator=(const KgeRGBVector& other) { return *this = static_cast<const double*>(other); }
    KgeRGBVector& operator=(const KgeRGBAVector& other) { return *this = static_cast<const double*>(other); }

    void Init()
    {
        red = green = blue = 0;
        unused = 1;
    }

    operator double*() { return reinterpret_cast<double*>(this); }
    operator const double*() const { return reinterpret_cast<const double*>(this); }

    /// Whether all bits of red, green and blue are equal. So 0 and -0 are different, and a NaN is equal to
    /// itself.
    bool operator==(const KgeRGBVector& other) const
    {
        const double* values = *this;
        return std::memcmp(values, static_cast<const double*>(other), 3 * sizeof(double)) == 0;
    }
    bool operator!=(const KgeRGBVector& other) const { return !(*this == other); }

    /// Returns the dot product.
    double operator^(const KgeRGBVector& other) const
    {
        return red * other.red + green * other.green + blue * other.blue;
    }
};

/// A point in single precision.
class ZEMSDK_API KgeVertex {
public:
    float x = 0;
    float y = 0;
    float z = 0;
    float w = 1;

    KgeVertex() = default;
    KgeVertex(float xValue, float yValue, float zValue, float wValue)
        : x(xValue), y(yValue), z(zValue), w(wValue)
    {
    }

    void Init() { *this = KgeVertex(); }
};

/// A point or direction with geometric operators. These operators use only x, y and z, and return vectors
/// with a w of 1. The copy constructor sets w to 1 too, but assigning a `KgVector` copies w.
class ZEMSDK_API KgVector {
public:
    double x = 0;
    double y = 0;
    double z = 0;
    double w = 1;

    KgVector() = default;
    KgVector(double xValue, double yValue, double zValue, double wValue = 1)
        : x(xValue), y(yValue), z(zValue), w(wValue)
    {
    }
    KgVector(const double (&values)[3]) : KgVector(values[0], values[1], values[2]) {}
    KgVector(const KgeTVector& other) : KgVector(other.x, other.y, other.z) {}
    KgVector(const KgVector& other) : KgVector(other.x, other.y, other.z) {}

    KgVector& operator=(const KgVector& other) = default;
    KgVector& operator=(const double* values)
    {
        x = values[0];
        y = values[1];
        z = values[2];
        return *this;
    }

    void Init() { *this = KgVector(); }

    double& operator[](int index) { return reinterpret_cast<double*>(this)[index]; }
    double operator[](int index) const { return reinterpret_cast<const double*>(this)[index]; }

    /// `Vector3` returns x, y and z as an array, and `Vector4` returns x, y, z and w.
    double (&Vector3())[3] { return reinterpret_cast<double(&)[3]>(*this); }
    const double (&Vector3() const)[3] { return reinterpret_cast<const double(&)[3]>(*this); }
    double (&Vector4())[4] { return reinterpret_cast<double(&)[4]>(*this); }
    const double (&Vector4() const)[4] { return reinterpret_cast<const double(&)[4]>(*this); }

    int operator==(const KgVector& other) const { return x == other.x && y == other.y && z == other.z; }
    int operator!=(const KgVector& other) const { return !(*this == other); }

    KgVector operator+(const KgVector& other) const { return {x + other.x, y + other.y, z + other.z}; }
    KgVector operator-(const KgVector& other) const { return {x - other.x, y - other.y, z - other.z}; }
    KgVector operator*(double factor) const { return {x * factor, y * factor, z * factor}; }
    KgVector operator/(double divisor) const { return {x / divisor, y / divisor, z / divisor}; }
    /// Returns the cross product.
    KgVector operator*(const KgVector& other) const
    {
        return {y * other.z - z * other.y, z * other.x - x * other.z, x * other.y - y * other.x};
    }
    /// Returns the dot product.
    double operator^(const KgVector& other) const { return x * other.x + y * other.y + z * other.z; }

    // Compound assignments. They don't change w.
    KgVector& operator+=(const KgVector& other) { return *this = (*this + other).Vector3(); }
    KgVector& operator-=(const KgVector& other) { return *this = (*this - other).Vector3(); }
    KgVector& operator*=(const KgVector& other) { return *this = (*this * other).Vector3(); }
    KgVector& operator*=(double factor) { return *this = (*this * factor).Vector3(); }
    KgVector& operator/=(double divisor) { return *this = (*this / divisor).Vector3(); }

    double Length() const { return std::sqrt(*this ^ *this); }
    /// Scales x, y and z to length 1. Doesn't change a zero vector.
    void Normalize()
    {
        const double length = Length();
        if (length > 0) {
            *this /= length;
        }
    }
    KgVector GetNormalizedVector() const
    {
        KgVector result(*this);
        result.Normalize();
        return result;
    }
};

inline KgeTVector::KgeTVector(const KgeAMatrix& m) : KgeTVector(m.m[3]) {}
inline KgeTVector::KgeTVector(const KgeTMatrix& m) : KgeTVector(m.m[3]) {}

inline KgeRVector::KgeRVector(const KgeAMatrix& m)
{
    KgeMatrixToEulerXYZScaled(*this, m);
}
inline KgeRVector::KgeRVector(const KgeRMatrix& m)
{
    KgeMatrixToEulerXYZ(*this, m);
}
inline KgeRVector::KgeRVector(const KgeQuaternion& q) : KgeRVector(KgeRMatrix(q)) {}
inline KgeRVector::KgeRVector(const KgeAMatrix& m, int order)
{
    KgeMatrixToEuler(*this, m, order);
}
inline KgeRVector::KgeRVector(const KgeRMatrix& m, int order)
{
    KgeMatrixToEuler(*this, m, order);
}
inline KgeRVector::KgeRVector(const KgeQuaternion& q, int order) : KgeRVector(KgeRMatrix(q), order) {}

inline KgeSVector::KgeSVector(const KgeAMatrix& m)
{
    KgeMatrixGetScale(*this, m);
}
inline KgeSVector::KgeSVector(const KgeSMatrix& m) : KgeSVector(m.m[0][0], m.m[1][1], m.m[2][2]) {}

inline KgeQuaternion::KgeQuaternion(const KgeAMatrix& m)
{
    KgeMatrixToQuaternion(*this, m);
}
inline KgeQuaternion::KgeQuaternion(const KgeRMatrix& m)
{
    KgeMatrixToQuaternion(*this, m);
}
inline KgeQuaternion::KgeQuaternion(const KgeRVector& angles) : KgeQuaternion(KgeRMatrix(angles)) {}
inline KgeQuaternion::KgeQuaternion(const KgeRVector& angles, int order)
    : KgeQuaternion(KgeRMatrix(angles, order))
{
}

}  // namespace zemsdk_vq_infra
