#include "zemfilesdk/math/geometry.h"

#include "tests/math/reference.h"

using namespace zemsdk_vq_infra;

static Eigen::Vector3d Column(const double* v)
{
    return Eigen::Map<const Eigen::Vector3d>(v);
}

TEST(Geometry, RotationMatrixAndQuaternionAreCreatedFromAxisAndAngle)
{
    // `KgeMatrixRotation` expects the angle in degrees, and `QuaternionFromAngularDisplacement` in radians.
    RandomValues values;
    for (int round = 0; round < 2000; ++round) {
        const KgeTVector axis = values.Point();
        const double angle = values.Angle();
        const Eigen::Matrix3d expected =
            Eigen::AngleAxisd(angle * EIGEN_PI / 180, Column(axis).normalized()).toRotationMatrix();
        EXPECT_CLOSE(Block(KgeMatrixRotation(angle, axis)), expected, 1e-12);

        KgeQuaternion q;
        const Eigen::Vector3d unit = Column(axis).normalized();
        QuaternionFromAngularDisplacement(q, KgeTVector(unit.data()), angle * EIGEN_PI / 180);
        EXPECT_CLOSE(Block(KgeRMatrix(q)), expected, 1e-12);
    }
    // With an axis of length 0, the result is the identity.
    EXPECT_CLOSE(Block(KgeMatrixRotation(90, KgeTVector())), Eigen::Matrix3d::Identity().eval(), 0);
}

TEST(Geometry, RotationsByRightAnglesHaveTheSameRoundingErrorsOnAllSystems)
{
    // Files contain these numbers, and should be the same everywhere.
    const struct {
        double angle;
        double sine;
        double cosine;
    } cases[] = {
        {90, 1, 6.123233995736766e-17},
        {180, 1.2246467991473532e-16, -1},
        {-270, 1, -1.8369701987210297e-16},
        {3600000, -9.71364707913698e-13, 1},
    };
    for (const auto& c : cases) {
        const KgeRMatrix matrix = KgeMatrixRotation(c.angle, KgeTVector(0, 0, 1));
        EXPECT_EQ(matrix.m[0][1], c.sine) << c.angle;
        EXPECT_EQ(matrix.m[0][0], c.cosine) << c.angle;
    }
}

TEST(Geometry, RotationsAlignAxesWithGivenVectorsOrTriangle)
{
    // Tests four functions that calculate a rotation. The columns 0, 1 and 2 of `Block` are the X, Y and Z
    // axes.
    RandomValues values;
    for (int round = 0; round < 2000; ++round) {
        const KgeTVector a = values.Point();
        const KgeTVector b = values.Point();
        const KgeTVector c = values.Point();
        // `ComputeAxisRM`: the X axis points along `a`. The Y axis is perpendicular to `b`, the up vector.
        KgeRMatrix frame;
        EXPECT_NEAR(ComputeAxisRM(frame, a, b), KgeLength(a), 1e-12);
        ExpectRotation(Block(frame));
        EXPECT_CLOSE(Block(frame).col(0), Column(a).normalized(), 1e-12);
        EXPECT_NEAR(Block(frame).col(1).dot(Column(b)), 0, 1e-9);

        // `Orthogonalize` turns a matrix into a rotation. It keeps the direction of the X axis, and the plane
        // of the X and Y axes.
        for (int i = 0; i < 9; ++i) frame.m[i / 3][i % 3] = values.Number(-1, 1);
        const Eigen::Matrix3d before = Block(frame);
        Orthogonalize(frame);
        ExpectRotation(Block(frame));
        EXPECT_CLOSE(Block(frame).col(0), before.col(0).normalized(), 1e-12);
        EXPECT_NEAR(Block(frame).col(2).dot(before.col(1)), 0, 1e-9);

        // `ThreePointsTransform`: the X axis is the normal of the triangle. The Y axis points from `a` to the
        // opposite side.
        KgeAMatrix triangle;
        double twiceArea, sine;
        ThreePointsTransform(triangle, twiceArea, sine, a, b, c);
        ExpectRotation(Block(triangle));
        EXPECT_NEAR(Block(triangle).col(0).dot(Column(b) - Column(a)), 0, 1e-9);
        EXPECT_GT(Block(triangle).col(1).dot(Column(b) + Column(c) - 2 * Column(a)), 0);

        // `GetRotMatrixWith2Points` returns the rotation from the direction `a` to the direction `b`.
        const KgVector origin(1, 2, 3);
        const KgVector u(a), w(b);
        const KgeRMatrix turn = GetRotMatrixWith2Points(origin, u + origin, w + origin);
        EXPECT_CLOSE((Block(turn) * Column(a).normalized()).eval(), Column(b).normalized(), 1e-6);
    }
    // If the axis and the up vector are parallel, the result is the identity. `ComputeAxisRM` still returns
    // the length of the axis.
    KgeRMatrix frame(KgeRVector(1, 2, 3));
    EXPECT_EQ(ComputeAxisRM(frame, KgeTVector(2, 0, 0), KgeTVector(-5, 0, 0)), 2);
    EXPECT_CLOSE(Block(frame), Eigen::Matrix3d::Identity().eval(), 0);

    // The triangle has an area of 0.5 and a right angle at its first point.
    KgeAMatrix triangle;
    double twiceArea, sine;
    ThreePointsTransform(triangle, twiceArea, sine, {0, 0, 0}, {1, 0, 0}, {0, 1, 0});
    EXPECT_EQ(twiceArea, 1);
    EXPECT_EQ(sine, 1);
    // If the three points are on a line, both values are 0, and the axes aren't rotated.
    ThreePointsTransform(triangle, twiceArea, sine, {0, 0, 0}, {1, 1, 1}, {3, 3, 3});
    EXPECT_EQ(twiceArea, 0);
    EXPECT_EQ(sine, 0);
    EXPECT_CLOSE(Block(triangle), Eigen::Matrix3d::Identity().eval(), 0);
}

TEST(Geometry, GetRToHFindsRotationThatMovesPointToGivenHeight)
{
    // `GetRToH` finds the rotation about the point `a` that raises or lowers the point `b` to the Y
    // coordinate `height`.
    RandomValues values;
    for (int round = 0; round < 1000; ++round) {
        const KgeTVector a = values.Point();
        const KgeTVector b = values.Point();
        const Eigen::Vector3d d = Column(b) - Column(a);
        const double height = a.y + values.Number(-0.99, 0.99) * d.norm();
        KgeRMatrix m;
        GetRToH(m, a, b, height);
        const Eigen::Vector3d turned = Block(m) * d;
        EXPECT_NEAR(turned.y() + a.y, height, 1e-6);
        // The horizontal direction from `a` to `b` is unchanged.
        EXPECT_NEAR(turned.x() * d.z() - turned.z() * d.x(), 0, 1e-6);
    }
}

TEST(Geometry, ComposingDecomposedTransformRestoresTheMatrix)
{
    // Decomposes matrices into translation `t`, rotation `r` and scaling `s`, and composes them again. A
    // third of the matrices are flat: one of their scale factors is 0.
    RandomValues values;
    for (int round = 0; round < 3000; ++round) {
        KgeSVector original = values.Scale();
        const bool flat = round % 3 == 0;
        if (flat) {
            original[values.Below(3)] = 0;
        }
        const KgeAMatrix m(values.Point(), values.Angles(), original);
        KgeTVector t;
        KgeRMatrix r;
        KgeSVector s;
        KgeAMatrix back;

        // `KgeSetTRMS` returns no negative scale factors. So if `m` mirrors objects, `r` does too, and its
        // determinant is -1.
        KgeSetTRMS(t, r, s, m);
        EXPECT_NEAR(std::fabs(Block(r).determinant()), 1, 1e-9);
        EXPECT_EQ(IsLeftHand(m), Block(m).determinant() < 0);
        KgeSetTRMS(back, t, r, s);
        EXPECT_CLOSE(ToEigen(back), ToEigen(m), 1e-10);

        // `KgeSetRightHandTRMS` returns negative scale factors instead, so `r` never mirrors objects.
        KgeSetRightHandTRMS(t, r, s, m);
        ExpectRotation(Block(r));
        KgeSetTRMS(back, t, r, s);
        EXPECT_CLOSE(ToEigen(back), ToEigen(m), 1e-10);

        // Replacing the rotation of a matrix with its own rotation changes nothing.
        KgeSetRM(r, m);
        KgeSetRM(back, r);
        EXPECT_CLOSE(ToEigen(back), ToEigen(m), 1e-10);
    }
}

TEST(Geometry, KgeRotateScaleAproxConvertsScaleFactorsToRotatedAxes)
{
    KgeSVector s;
    KgeRotateScaleAprox(s, KgeRMatrix(KgeRVector(0, 0, 90)), KgeSVector(2, 3, 4));
    // A rotation by 90 degrees about Z exchanges the X and Y axes, and so their scale factors.
    EXPECT_EQ(s, KgeSVector(3, 2, 4));
}

TEST(Geometry, KgeLinearInterpolationUsesShortestRotationAndClampsT)
{
    // Interpolates between two rotations about the Z axis, in degrees. The shortest way from 170 to -170
    // degrees leads through 180 degrees. A `t` below 0 or above 1 counts as 0 or 1.
    const struct {
        double from, to, t, expected;
    } cases[] = {{0, 90, 0.5, 45}, {170, -170, 0.5, 180}, {0, 90, -1, 0}, {0, 90, 2, 90}};
    for (const auto& c : cases) {
        KgeRMatrix out;
        KgeLinearInterpolation(out, KgeRMatrix(0, 0, c.from), KgeRMatrix(0, 0, c.to), c.t);
        EXPECT_CLOSE(Block(out), Rotation(c.expected, 2), 1e-9);
    }
    // The function also interpolates positions.
    KgeTVector out;
    KgeLinearInterpolation(out, KgeTVector(0, 0, 0), KgeTVector(4, 8, 12), 0.25);
    EXPECT_EQ(out, KgeTVector(1, 2, 3));
}

TEST(Geometry, ConstraintQuaternionLimitsTheRotationAngle)
{
    // The quaternions rotate about the X axis. All angles are in degrees.
    const struct {
        double angle, maximum, expected;
    } cases[] = {{90, 30, 30}, {20, 30, 20}, {-90, 30, -30}, {0, 0, 0}, {90, 0, 0}};
    for (const auto& c : cases) {
        KgeQuaternion q(KgeRVector(c.angle, 0, 0));
        ConstraintQuaternion(q, c.maximum);
        EXPECT_CLOSE(Block(KgeRMatrix(q)), Rotation(c.expected, 0), 1e-9) << c.angle << ' ' << c.maximum;
    }
}

TEST(Geometry, IKSolveMovesEndOfChainToTargetAndKeepsLinkLengths)
{
    // The arguments of `IKSolve` are the points of the chain, their number, the approximate length of the
    // chain, the target and the number of iterations.

    // This chain has a single link of length 2, and can't reach its target. With 0 iterations, nothing moves.
    // With 1 iteration, the link points at the target.
    KgeTVector pair[] = {{0, 0, 0}, {2, 0, 0}};
    IKSolve(pair, 2, 2, KgeTVector(0, 5, 0), 0);
    EXPECT_EQ(pair[1], KgeTVector(2, 0, 0));
    IKSolve(pair, 2, 2, KgeTVector(0, 5, 0), 1);
    EXPECT_EQ(pair[1], KgeTVector(0, 2, 0));

    // This chain has three links and can reach its target. Its first point doesn't move.
    KgeTVector chain[] = {{0, 0, 0}, {1, 0.1, 0}, {2, 0, 0.1}, {3, 0.1, 0}};
    const KgeTVector target(0.5, 1.5, 1);
    std::vector<double> links;
    for (int i = 0; i < 3; ++i) links.push_back((Column(chain[i + 1]) - Column(chain[i])).norm());
    IKSolve(chain, 4, 3, target, 500);
    for (int i = 0; i < 3; ++i) {
        EXPECT_NEAR((Column(chain[i + 1]) - Column(chain[i])).norm(), links[static_cast<size_t>(i)], 1e-9);
    }
    EXPECT_EQ(chain[0], KgeTVector(0, 0, 0));
    EXPECT_NEAR((Column(chain[3]) - Column(target)).norm(), 0, 1e-3);
}

TEST(Geometry, RaySphereIntersectionsLieOnRayAndSphere)
{
    // The functions call the line a ray, but it extends in both directions. For `KgVector`, the operator `*`
    // is the cross product, and `^` is the dot product.
    RandomValues values;
    int hits = 0;
    for (int round = 0; round < 20'000; ++round) {
        const KgVector center(values.Point());
        const KgVector origin(values.Point());
        const KgVector direction(values.Point());
        const double radius = std::exp(values.Number(-4, 2));
        const double distance = ((origin - center) * direction).Length() / direction.Length();
        KgVector near(7, 7, 7), far;
        // The last argument selects the first intersection (true) or the second one (false). If the ray
        // misses the sphere, the output isn't changed.
        const bool meets = IntersectRayWithSphere(near, center, radius, origin, direction, true);
        ASSERT_EQ(meets, distance <= radius);
        if (meets) {
            ++hits;
            ASSERT_TRUE(IntersectRayWithSphere(far, center, radius, origin, direction, false));
            for (const KgVector& hit : {near, far}) {
                ASSERT_NEAR((hit - center).Length(), radius, 1e-6);
                ASSERT_NEAR(((hit - origin) * direction).Length(), 0, 1e-6);
            }
            ASSERT_LE((near - origin) ^ direction, (far - origin) ^ direction);
        } else {
            ASSERT_TRUE(near == KgVector(7, 7, 7));
        }
        // `IntersectRayWithWrapSphere` returns the near point, or another point of the sphere if the ray
        // misses.
        KgVector wrapped;
        ASSERT_TRUE(IntersectRayWithWrapSphere(wrapped, center, radius, origin, direction));
        ASSERT_NEAR((wrapped - center).Length(), radius, 1e-6);
        if (meets) {
            ASSERT_NEAR((wrapped - near).Length(), 0, 1e-5);
        }
    }
    EXPECT_GT(hits, 500);
    // There is no intersection if the ray has no direction, or if it misses a sphere with a radius of 0.
    KgVector hit;
    EXPECT_FALSE(IntersectRayWithSphere(hit, {}, 1, {0, 0, 0}, {0, 0, 0}, true));
    EXPECT_FALSE(IntersectRayWithWrapSphere(hit, {}, 0, {5, 5, 0}, {1, 0, 0}));
}

TEST(Geometry, IntersectRayWithWrapSphereReturnsPointEvenIfRayMisses)
{
    // The ray is parallel to the X axis. Above a height of 1, it misses the unit sphere. The function then
    // returns another point of the sphere. While the ray rises, this point moves from the top over the far
    // side and the bottom to the near side. At a height of 5, it is at the top again.
    const struct {
        double height;
        KgVector hit;
    } cases[] = {
        {0, {-1, 0, 0}}, {1, {0, 1, 0}},      {2, {1, 0, 0}}, {3, {0, -1, 0}},
        {4, {-1, 0, 0}}, {4.9999, {0, 1, 0}}, {6, {1, 0, 0}},
    };
    for (const auto& c : cases) {
        KgVector hit;
        ASSERT_TRUE(IntersectRayWithWrapSphere(hit, {}, 1, {-1e5, c.height, 0}, {1, 0, 0}));
        EXPECT_NEAR((hit - c.hit).Length(), 0, 0.1) << c.height << ": " << hit.x << ' ' << hit.y;
    }
}

TEST(Geometry, TriangleBaseAngleReturnsAngleOppositeSideA)
{
    // `a`, `b` and `c` are the lengths of the sides. The table contains the angle in degrees, but the
    // function returns radians. If the sides can't form a triangle, the result is 0 or 180 degrees.
    const struct {
        double a, b, c, angle;
    } cases[] = {{5, 3, 4, 90},  {1, 1, 1, 60},  {5, 1, 1, 180}, {0, 1, 1, 0},
                 {1, 1, 0, 180}, {0, 0, 0, 180}, {-1, 0, 1, 180}};
    for (const auto& c : cases)
        EXPECT_NEAR(TriangleBaseAngle(c.a, c.b, c.c), c.angle * EIGEN_PI / 180, 1e-12);
}

TEST(Geometry, KLookAtRoll2TransformationPointsXAxisOfCameraAtTarget)
{
    // The function creates the transform of a camera from its position, its target, its roll in degrees and
    // an up vector. In the last case, the camera is at its target, so it has no direction to check.
    const KgeTVector up(0, 1, 0);
    const struct {
        KgeTVector position, target;
    } cases[] = {
        {{0, 0, 0}, {10, 0, 0}}, {{1, 2, 3}, {-4, 7, 2}}, {{1, 2, 3}, {1, 9, 3}},
        {{1, 2, 3}, {1, -9, 3}}, {{1, 2, 3}, {1, 2, 3}},
    };
    for (const auto& c : cases) {
        for (const double roll : {0.0, 30.0, -90.0}) {
            KgeAMatrix m(KgeRVector(1, 2, 3));
            KLookAtRoll2Transformation(m, c.position, c.target, roll, up);
            ExpectRotation(Block(m));
            const Eigen::Vector3d view = Column(c.target) - Column(c.position);
            EXPECT_NEAR(Block(m).col(0).dot(view), view.norm(), 1e-9);

            // Convert the transform back. The returned target is on the X axis, at a distance of 1.
            KgeTVector target, position;
            double back;
            KTransformation2LookAtRoll(target, &back, position, m);
            EXPECT_EQ(position, c.position);
            EXPECT_CLOSE((Column(target) - Column(position)).eval(), Block(m).col(0), 1e-12);
            // For some directions of the camera, such as (-5, 5, -1), the returned roll is different.
            if (c.target.y == c.position.y) {
                EXPECT_NEAR(back, roll, 1e-9);
            }
        }
    }
}

TEST(Geometry, KFitBoxInBoxCentersAndResizesBoxDependingOnOptions)
{
    // Fits a box with the given `width` and `height` into a square with a corner at (0, 0) and sides of 100.
    // - `center`: centers the box in the square.
    // - `resize`: resizes the box to the size of the square.
    // - `keepRatio`: keeps the aspect ratio when resizing.
    // - `cover`: the resized box covers all of the square, otherwise it fits inside.
    // - `box`: the result, as x, y, width and height.
    const struct {
        double width, height;
        bool center, resize, keepRatio, cover;
        std::vector<double> box;
    } cases[] = {
        {200, 100, true, true, true, false, {0, 25, 100, 50}},
        {200, 100, true, true, true, true, {-50, 0, 200, 100}},
        {100, 200, true, true, true, false, {25, 0, 50, 100}},
        {200, 100, true, true, false, false, {0, 0, 100, 100}},
        {20, 10, true, false, true, true, {40, 45, 20, 10}},
        {20, 10, false, false, true, true, {0, 0, 20, 10}},
        // If the aspect ratio is kept, sides of length 0 aren't resized.
        {0, 10, true, true, true, false, {50, 0, 0, 100}},
        {0, 10, true, true, true, true, {50, 0, 0, 100}},
        {10, 0, true, true, true, false, {0, 50, 100, 0}},
        {10, 0, true, true, true, true, {0, 50, 100, 0}},
        {0, 0, true, true, true, false, {50, 50, 0, 0}},
    };
    for (const auto& c : cases) {
        std::vector<double> box(4);
        KFitBoxInBox(c.width, c.height, 0, 0, 100, 100, c.center, c.resize, c.keepRatio, c.cover, false,
                     &box[0], &box[1], &box[2], &box[3]);
        EXPECT_EQ(box, c.box);
    }
}

TEST(Geometry, KTriangulationDividesPolygonsIntoTriangles)
{
    // Each row contains the triangles of a polygon: the indices of their corners, three for each triangle.
    // The polygons have 3 to 7 corners, always two more than triangles.
    const std::vector<int> cases[] = {
        {0, 1, 2},
        {0, 1, 2, 2, 3, 0},
        {0, 1, 2, 2, 3, 0, 0, 3, 4},
        {0, 1, 2, 2, 3, 0, 0, 3, 5, 3, 4, 5},
        {0, 1, 2, 2, 3, 0, 0, 3, 6, 3, 4, 6, 6, 4, 5},
    };
    for (const auto& expected : cases) {
        std::vector<int> indices(expected.size());
        KTriangulation(indices.data(), static_cast<int>(expected.size()) / 3 + 2);
        EXPECT_EQ(indices, expected);
    }
}
