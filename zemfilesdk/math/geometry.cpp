#include "zemfilesdk/math/geometry.h"

#include <algorithm>
#include <cfloat>

namespace zemsdk_vq_infra {

constexpr double kHalfTurn = 3.141592653589793;

static KgeTVector Difference(const KgeTVector& a, const KgeTVector& b)
{
    return {a.x - b.x, a.y - b.y, a.z - b.z};
}

// Scales a vector to length 1, and returns its previous length. A zero vector stays zero.
static double Normalize(double* v)
{
    const double length = KgeLength(v);
    KgeVectorNormalize(v, v, 3);
    return length;
}

KgeRMatrix KgeMatrixRotation(double angle, const KgeTVector& axis)
{
    KgeRMatrix result;
    KgeTVector a(axis);
    if (!(Normalize(a) > 0)) {
        return result;
    }
    const double c = std::cos(angle * kKgeRadians);
    const double s = std::sin(angle * kKgeRadians);
    for (int i = 0; i < 3; ++i) {
        const int j = (i + 1) % 3;
        const int k = (i + 2) % 3;
        result.m[i][i] = a[i] * a[i] * (1 - c) + c;
        result.m[i][j] = a[i] * a[j] * (1 - c) + a[k] * s;
        result.m[j][i] = a[i] * a[j] * (1 - c) - a[k] * s;
    }
    return result;
}

double ComputeAxisRM(KgeRMatrix& out, const KgeTVector& axis, const KgeTVector& up)
{
    KgeTVector x(axis);
    KgeTVector y;
    const double length = Normalize(x);
    KgeCross(y, up, x);
    if (!(length > 0) || !(Normalize(y) > 0)) {
        out.Init();
        return length;
    }
    std::copy_n(&x[0], 3, out.m[0]);
    std::copy_n(&y[0], 3, out.m[1]);
    KgeCross(out.m[2], x, y);
    return length;
}

double KgeGetLeanOfRounding(double length, double reach)
{
    // Allow for several rounding errors: in keys, in interpolated values and in the positions of parents.
    constexpr double kRounding = 4 * FLT_EPSILON;
    constexpr double kMaxLean = 5e-4;
    return length > 0 ? std::min(kRounding * reach / length, kMaxLean) : 0;
}

KgeRMatrix KgeGetAimFrame(const KgeTVector& view, const KgeTVector& up, double rounding)
{
    KgeTVector x(view), line(up), side;
    KgeRMatrix frame;
    if (!(Normalize(x) > 0)) return frame;
    Normalize(line);
    KgeCross(side, x, line);
    KgeTVector y;
    if (KgeLength(side) > rounding) {
        KgeCross(y, side, x);
    } else {
        // Calculate the Y axis from `up` instead of `view`, so that rounding errors in `view` don't rotate
        // the Y axis.
        const double along = KgeDot(x, line);
        for (int i = 0; i < 3; ++i) {
            const double on = along == 0 ? x[i] : along < 0 ? -line[i] : line[i];
            frame.m[0][i] = std::fabs(on) > rounding ? on : 0;
            frame.m[1][i] = frame.m[2][i] = 0;
        }
        KgeCompleteRotation(frame);
        y = frame.m[1];
        const double lean = KgeDot(x, y);
        for (int i = 0; i < 3; ++i) y[i] -= lean * x[i];
    }
    Normalize(y);
    std::copy_n(&x[0], 3, frame.m[0]);
    std::copy_n(&y[0], 3, frame.m[1]);
    KgeCross(frame.m[2], x, y);
    return frame;
}

void Orthogonalize(KgeRMatrix& m)
{
    Normalize(m.m[0]);
    KgeCross(m.m[2], m.m[0], m.m[1]);
    Normalize(m.m[2]);
    KgeCross(m.m[1], m.m[2], m.m[0]);
}

KgeRMatrix GetRotMatrixWith2Points(const KgVector& origin, const KgVector& a, const KgVector& b)
{
    const KgVector u = a - origin;
    const KgVector w = b - origin;
    const KgVector axis = u * w;
    const double cosine = (u ^ w) / u.Length() / w.Length();
    return KgeMatrixRotation(std::acos(std::clamp(cosine, -1.0, 1.0)) * kKgeDegrees,
                             KgeTVector(axis.x, axis.y, axis.z));
}

void GetRToH(KgeRMatrix& out, const KgeTVector& a, const KgeTVector& b, double h)
{
    const KgeTVector d = Difference(b, a);
    const double square = KgeDot(d, d);
    const double rise = h - a.y;
    KgeQuaternion q;
    if (square > 0) {
        KgeTVector heading(d.x, 0, d.z);
        if (!(Normalize(heading) > 0)) {
            heading.x = 1;
        }
        // If the line is too short to reach the height, it points straight up or down.
        const double level = square > rise * rise ? std::sqrt(square - rise * rise) : 0;
        GetQuaternionFromPositionToPosition(q, d, KgeTVector(heading.x * level, rise, heading.z * level));
    }
    KgeQuaternionToMatrix(out, q);
}

void ThreePointsTransform(KgeAMatrix& out, double& twiceArea, double& sine, const KgeTVector& p0,
                          const KgeTVector& p1, const KgeTVector& p2)
{
    const KgeTVector a = Difference(p1, p0);
    const KgeTVector b = Difference(p2, p0);
    for (int c = 0; c < 3; ++c) out.m[3][c] = (p0[c] + p1[c] + p2[c]) / 3;

    KgeRMatrix frame;
    KgeTVector normal;
    KgeCross(normal, a, b);
    twiceArea = Normalize(normal);
    sine = 0;
    if (twiceArea > 0) {
        sine = twiceArea / KgeLength(a) / KgeLength(b);
        const KgeTVector middle(a.x + b.x, a.y + b.y, a.z + b.z);
        std::copy_n(&normal[0], 3, frame.m[0]);
        KgeCross(frame.m[2], normal, middle);
        Normalize(frame.m[2]);
        KgeCross(frame.m[1], frame.m[2], frame.m[0]);
    }
    for (int r = 0; r < 3; ++r) std::copy_n(frame.m[r], 3, out.m[r]);
}

void KgeRotateScaleAprox(KgeSVector& out, const KgeRMatrix& rotation, const KgeSVector& scale)
{
    KgeAMatrix m;
    KgeAffineMult(m, KgeAMatrix(scale), rotation);
    KgeAffineMultOrthoInverse(m, rotation, m);
    KgeMatrixGetScale(out, m);
}

void KgeLinearInterpolation(KgeTVector& out, const KgeTVector& a, const KgeTVector& b, double t)
{
    t = std::clamp(t, 0.0, 1.0);
    for (int c = 0; c < 3; ++c) out[c] = t == 0 ? a[c] : t == 1 ? b[c] : (1 - t) * a[c] + t * b[c];
}

void KgeLinearInterpolation(KgeRMatrix& out, const KgeRMatrix& a, const KgeRMatrix& b, double t)
{
    if (t <= 0 || t >= 1) {
        out = t <= 0 ? a : b;
        return;
    }
    const KgeQuaternion qa(a);
    const KgeQuaternion qb(b);
    const double towardsA = KgeVectorDot(qa, qb, 4) < 0 ? t - 1 : 1 - t;
    double q[4];
    for (int c = 0; c < 4; ++c) q[c] = towardsA * qa[c] + t * qb[c];
    KgeQuaternionToMatrix(out, q);
}

void GetQuaternionFromPositionToPosition(KgeQuaternion& q, const KgeVertex& from, const KgeVertex& to)
{
    const auto length = [](const KgeVertex& v) -> double {
        return std::sqrt(v.x * v.x + v.y * v.y + v.z * v.z);
    };
    q = KgeQuaternion(from.y * to.z - from.z * to.y, from.z * to.x - from.x * to.z,
                      from.x * to.y - from.y * to.x,
                      length(to) * length(from) + (from.x * to.x + from.y * to.y + from.z * to.z));
}

void QuaternionFromAngularDisplacement(KgeQuaternion& q, const KgeTVector& unitAxis, double angle)
{
    const double s = std::sin(angle / 2);
    q = KgeQuaternion(unitAxis.x * s, unitAxis.y * s, unitAxis.z * s, std::cos(angle / 2));
}

void ProjectQuaternionOnAxis(KgeQuaternion& q, const KgeTVector& axis, const KgeTVector& v)
{
    const double d = KgeDot(axis, v);
    // Rounding errors can make `d * d` larger than 1.
    q = KgeQuaternion(axis.x * d, axis.y * d, axis.z * d, std::sqrt(std::max(1 - d * d, 0.0)));
}

void ConstraintQuaternion(KgeQuaternion& q, double maximum)
{
    const double c = std::cos(maximum * 0.5 * kKgeRadians);
    const double square = KgeDot(q, q);
    if (c * c > q.w * q.w / (square + q.w * q.w)) {
        const double factor = std::sqrt(1 - c * c) / std::sqrt(square);
        q = KgeQuaternion(q.x * factor, q.y * factor, q.z * factor, q.w > 0 ? c : -c);
    }
}

void IKSolve(KgeTVector* chain, int count, double length, const KgeTVector& target, int iterations)
{
    for (int iteration = 0; iteration < iterations; ++iteration) {
        for (int joint = count - 2; joint >= 0; --joint) {
            const KgeTVector pivot = chain[joint];
            const KgeTVector end = Difference(chain[count - 1], pivot);
            const double share = length != 0 ? KgeDot(end, end) / (length * length) : 1;
            KgeQuaternion q;
            GetQuaternionFromPositionToPosition(q, end, Difference(target, pivot));
            const KgeRMatrix turn(KgeQuaternion(q.x * share, q.y * share, q.z * share, q.w));
            for (int i = joint + 1; i < count; ++i) {
                const KgeTVector v = Difference(chain[i], pivot);
                for (int c = 0; c < 3; ++c) {
                    chain[i][c] = v.x * turn.m[0][c] + v.y * turn.m[1][c] + v.z * turn.m[2][c] + pivot[c];
                }
            }
        }
    }
}

// Implements `IntersectRayWithSphere`. Set `certain` if the line is known to touch the sphere, so that
// rounding errors can't make the line miss.
static bool Intersect(KgVector& hit, const KgVector& centre, double radius, const KgVector& origin,
                      const KgVector& direction, bool first, bool certain)
{
    const KgVector offset = origin - centre;
    const double a = direction ^ direction;
    const double b = 2 * (direction ^ offset);
    const double c = (offset ^ offset) - radius * radius;
    double discriminant = b * b - 4 * a * c;
    if (certain) {
        discriminant = std::max(discriminant, 0.0);
    }
    if (!(discriminant >= 0) || a == 0) {
        return false;
    }
    const double root = std::sqrt(discriminant);
    const double t = (first ? -b - root : -b + root) / (2 * a);
    hit = (origin + direction * t).Vector3();
    return true;
}

bool IntersectRayWithSphere(KgVector& hit, const KgVector& centre, double radius, const KgVector& origin,
                            const KgVector& direction, bool first)
{
    return Intersect(hit, centre, radius, origin, direction, first, false);
}

bool IntersectRayWithWrapSphere(KgVector& hit, const KgVector& centre, double radius, const KgVector& origin,
                                const KgVector& direction)
{
    const KgVector u = direction.GetNormalizedVector();
    const KgVector aside = origin + u * ((centre - origin) ^ u) - centre;
    const double distance = aside.Length();
    if (radius >= distance) {
        return Intersect(hit, centre, radius, origin, u, true, true);
    }
    if (!(radius > 0)) {
        return false;
    }
    // The line misses the sphere, so aim at a point inside the sphere instead. The point is on the diameter
    // that, if extended, meets the line at a right angle. As the distance of the line increases, the point
    // moves from the near end of this diameter to the far end, and back.
    const double way = std::fmod(distance - radius, 4 * radius);
    const bool back = way >= 2 * radius;
    const double aim = back ? way - 3 * radius : radius - way;
    const KgVector bent = (centre + aside * (aim / distance) - origin).GetNormalizedVector();
    return Intersect(hit, centre, radius, origin, bent, back, true);
}

double TriangleBaseAngle(double a, double b, double c)
{
    if (!(std::fabs(a) < b + c)) {
        return kHalfTurn;
    }
    return std::acos(std::clamp((b * b + c * c - a * a) / (2 * c) / b, -1.0, 1.0));
}

void KLookAtRoll2Transformation(KgeAMatrix& out, const KgeTVector& position, const KgeTVector& target,
                                double roll, const KgeTVector& up)
{
    const KgeTVector way = Difference(target, position);
    const double rounding = KgeGetLeanOfRounding(KgeLength(way), KgeLength(position) + KgeLength(target));
    const KgeRMatrix level = KgeGetAimFrame(way, up, rounding);
    const double c = std::cos(roll * kKgeRadians);
    const double s = std::sin(roll * kKgeRadians);
    for (int i = 0; i < 3; ++i) {
        out.m[0][i] = level.m[0][i];
        out.m[1][i] = c * level.m[1][i] + s * level.m[2][i];
        out.m[2][i] = c * level.m[2][i] - s * level.m[1][i];
        out.m[3][i] = position[i];
        out.m[i][3] = 0;
    }
    out.m[3][3] = 1;
}

void KTransformation2LookAtRoll(KgeTVector& target, double* roll, KgeTVector& position, const KgeAMatrix& m)
{
    const KgeRVector angles = [&m] {
        KgeRVector result;
        KgeMatrixToEulerXYZ(result, m);
        return result;
    }();
    position = m.m[3];
    KgeVectorAdd(target, position, m.m[0], 3);
    *roll = angles.x;
}

void KFitBoxInBox(double sourceWidth, double sourceHeight, double x, double y, double width, double height,
                  bool centre, bool resize, bool keepRatio, bool cover, bool, double* outX, double* outY,
                  double* outWidth, double* outHeight)
{
    double w = sourceWidth;
    double h = sourceHeight;
    if (resize && !keepRatio) {
        w = width;
        h = height;
    } else if (resize && (sourceWidth != 0 || sourceHeight != 0)) {
        const double ratio = width / height;
        const double sourceRatio = sourceWidth / sourceHeight;
        const bool widthIsDue = cover ? ratio > sourceRatio : sourceRatio > ratio;
        // A side of length 0 can't be resized, so the factor then depends on the other side.
        const bool byWidth = sourceHeight == 0 || (widthIsDue && sourceWidth != 0);
        const double factor = byWidth ? width / sourceWidth : height / sourceHeight;
        w = factor * sourceWidth;
        h = factor * sourceHeight;
    }
    *outWidth = w;
    *outHeight = h;
    *outX = centre ? (width - w) * 0.5 + x : x;
    *outY = centre ? (height - h) * 0.5 + y : y;
}

void KTriangulation(int* indices, int count)
{
    const auto write = [&indices](int a, int b, int c) {
        *indices++ = a;
        *indices++ = b;
        *indices++ = c;
    };
    write(0, 1, 2);
    int left = count - 3;
    for (int low = 2, from = 0, last = count - 1; left > 0; from = last--, ++low) {
        write(low, low + 1, from);
        if (--left > 0) {
            write(from, low + 1, last);
            --left;
        }
    }
}

}  // namespace zemsdk_vq_infra
