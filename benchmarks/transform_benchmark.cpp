/*
 * Sets the SDK's matrix product, inverse and Euler conversion against Eigen's. The first two
 * benchmarks take their input from KTransforms, which holds the same thousand transforms in both
 * libraries' types, and the third starts from the angles themselves. In each closure,
 * DoNotOptimize and ClobberMemory force the results to be really written, so that the loops can't
 * be removed.
 */
#include <Eigen/Geometry>
#include <random>
#include <vector>

#include "benchmarks/compare.h"
#include "zemfilesdk/math/affine_matrix.h"

using namespace zemsdk_vq_infra;

constexpr size_t kCount = 1000;

static std::vector<KZemVector4> Angles()
{
    std::mt19937 random(1);
    std::uniform_real_distribution<> angle(-170, 170);
    std::vector<KZemVector4> result;
    // The middle angle is halved to at most 85 degrees. At 90 degrees the other two would turn
    // about the same axis and couldn't be told apart.
    for (size_t i = 0; i < kCount; ++i) result.emplace_back(angle(random), angle(random) / 2, angle(random));
    return result;
}

struct KTransforms {
    std::vector<KZemXMatrix> ours;
    std::vector<Eigen::Affine3d> eigens;

    KTransforms()
    {
        for (const KZemVector4& angles : Angles()) {
            ours.emplace_back(KZemVector4(1, 2, 3), angles, KZemVector4(1, 2, 3));
            // Eigen reads the doubles of our matrix in place, column by column, and copies them
            // into the new transform. The copy is needed because `ours` may move its elements when
            // it grows.
            eigens.emplace_back(Eigen::Map<const Eigen::Matrix4d>(ours.back()));
        }
    }
};

static void Product(benchmark::State& state)
{
    KTransforms in;
    // Filled like the input only to have elements that can be assigned to, so no allocation is
    // timed.
    KTransforms out;
    Compare(
        state,
        [&] {
            // Starts at 1 because each product takes the element before it, which makes 999
            // products. Factors come from `in` and not from `out`, so the numbers don't grow from
            // one to the next.
            for (size_t i = 1; i < kCount; ++i) out.ours[i] = in.ours[i - 1] * in.ours[i];
            benchmark::DoNotOptimize(out.ours.data());
            benchmark::ClobberMemory();
        },
        [&] {
            for (size_t i = 1; i < kCount; ++i) out.eigens[i] = in.eigens[i - 1] * in.eigens[i];
            benchmark::DoNotOptimize(out.eigens.data());
            benchmark::ClobberMemory();
        });
}
BENCHMARK(Product)->UseManualTime();

static void Inverse(benchmark::State& state)
{
    KTransforms in;
    KTransforms out;
    Compare(
        state,
        [&] {
            for (size_t i = 0; i < kCount; ++i) out.ours[i] = in.ours[i].Inverse();
            benchmark::DoNotOptimize(out.ours.data());
            benchmark::ClobberMemory();
        },
        [&] {
            for (size_t i = 0; i < kCount; ++i) out.eigens[i] = in.eigens[i].inverse();
            benchmark::DoNotOptimize(out.eigens.data());
            benchmark::ClobberMemory();
        });
}
BENCHMARK(Inverse)->UseManualTime();

static void EulerToMatrixAndBack(benchmark::State& state)
{
    const std::vector<KZemVector4> angles = Angles();
    std::vector<KZemVector4> back(kCount);
    Compare(
        state,
        [&] {
            for (size_t i = 0; i < kCount; ++i) {
                KgeRMatrix m;
                KgeEulerXYZToMatrix(m, angles[i].x, angles[i].y, angles[i].z);
                KgeMatrixToEulerXYZ(back[i], m);
            }
            benchmark::DoNotOptimize(back.data());
            benchmark::ClobberMemory();
        },
        [&] {
            for (size_t i = 0; i < kCount; ++i) {
                // The SDK functions take degrees while Eigen takes radians. The map reads just the
                // first three of the vector's doubles.
                const Eigen::Vector3d radians = Eigen::Map<const Eigen::Vector3d>(angles[i]) * kKgeRadians;
                // The rotation about x is rightmost, so it is applied first, then y, then z.
                const Eigen::Matrix3d m = (Eigen::AngleAxisd(radians.z(), Eigen::Vector3d::UnitZ()) *
                                           Eigen::AngleAxisd(radians.y(), Eigen::Vector3d::UnitY()) *
                                           Eigen::AngleAxisd(radians.x(), Eigen::Vector3d::UnitX()))
                                              .toRotationMatrix();
                const Eigen::Vector3d result = m.eulerAngles(2, 1, 0) * kKgeDegrees;
                // eulerAngles(2, 1, 0) returns the angle about z first, so the order is reversed
                // to store x, y, z.
                back[i].Set(result.z(), result.y(), result.x(), 0);
            }
            benchmark::DoNotOptimize(back.data());
            benchmark::ClobberMemory();
        });
}
BENCHMARK(EulerToMatrixAndBack)->UseManualTime();

BENCHMARK_MAIN();
