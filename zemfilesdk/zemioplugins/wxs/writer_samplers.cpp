// Creates the keys of WXS tracks by sampling animation curves at each frame.

#include <cmath>

#include "zemfilesdk/animation/curve.h"
#include "zemfilesdk/math/affine_matrix.h"
#include "zemfilesdk/math/euler.h"
#include "zemfilesdk/zemioplugins/wxs/writer_wxs.h"
#include "zemfilesdk/zemioplugins/wxs/writer_wxs_p.h"

namespace zemsdk_vq_infra {

namespace {

/// If the sine of half the rotation angle isn't larger than this, the rotation axis of a quaternion consists
/// only of rounding errors.
constexpr double kMaxRoundingError = 1e-14;

template <class... Numbers>
bool AreVanishing(Numbers... numbers)
{
    return ((std::fabs(numbers) < wxs::kZeroTolerance) && ...);
}

/// Creates a key for each frame. Calls `getValue(time)` in the order of the frames, so that its result can
/// depend on the previous frame.
template <class Value, class GetValue>
bool Sample(const KZemWriterWXSPrivate& state, keyheaderwxs* keys, Value* values, ulongwxs count,
            GetValue getValue)
{
    for (ulongwxs i = 0; i < count; ++i) {
        keys[i] = {};
        keys[i].time = i;
        keys[i].rflags = WXS_KEY_TENSION | WXS_KEY_CONTINUITY | WXS_KEY_BIAS;
        values[i] = getValue(state.GetTime(i));
    }
    return true;
}

kfrotkeywxs ToKey(const KZemQuaternion& turn)
{
    const double sine = std::sqrt(turn.x * turn.x + turn.y * turn.y + turn.z * turn.z);
    // `atan2` is also exact for the small rotations between two frames, unlike the arc cosine of `turn.w`.
    const double angle = -2 * std::atan2(sine, turn.w);
    const KZemVector4 axis = sine > kMaxRoundingError
                                 ? wxs::VectorToFile({turn.x / sine, turn.y / sine, turn.z / sine})
                                 : KZemVector4(0, 0, 0);
    kfrotkeywxs key = {float(angle), float(axis.x), float(axis.y), float(axis.z)};
    if (AreVanishing(key.angle, key.x, key.y, key.z)) {
        key.angle = 0;
        key.x = -1;
    }
    return key;
}

}  // namespace

bool KZemWriterWXS::CreateWXSTransDataFromTCB(keyheaderwxs* keys, pointwxs* values, KFCurve* x, KFCurve* y,
                                              KFCurve* z, ulongwxs count)
{
    return Sample(*mPrivate, keys, values, count, [&](KTime time) {
        return wxs::PointToFile({x->Evaluate(time), y->Evaluate(time), z->Evaluate(time)});
    });
}

bool KZemWriterWXS::CreateWXSScaleDataFromTCB(keyheaderwxs* keys, pointwxs* values, KFCurve* x, KFCurve* y,
                                              KFCurve* z, ulongwxs count)
{
    return Sample(*mPrivate, keys, values, count, [&](KTime time) {
        const pointwxs scale = {x->Evaluate(time), z->Evaluate(time), y->Evaluate(time)};
        // Replace the scaling only if it is exactly 0. A very small scaling can be correct, since it can be
        // the product of several scalings.
        return scale.x == 0 && scale.y == 0 && scale.z == 0 ? pointwxs{1, 1, 1} : scale;
    });
}

/// The rotation in each key is relative to the previous key.
bool KZemWriterWXS::CreateWXSRotDataFromTCB(keyheaderwxs* keys, kfrotkeywxs* values, KFCurve* x, KFCurve* y,
                                            KFCurve* z, ulongwxs count)
{
    KZemXMatrix previous;
    return Sample(*mPrivate, keys, values, count, [&](KTime time) {
        KZemXMatrix rotation;
        KgeEulerXYZToMatrix(rotation, x->Evaluate(time), y->Evaluate(time), z->Evaluate(time));
        KZemQuaternion turn;
        KgeMatrixToQuaternion(turn, rotation * previous.Inverse());
        previous = rotation;
        return ToKey(turn);
    });
}

bool KZemWriterWXS::CreateWXSColorDataFromTCB(keyheaderwxs* keys, fcolorwxs* values, KFCurve* r, KFCurve* g,
                                              KFCurve* b, ulongwxs count)
{
    return Sample(*mPrivate, keys, values, count, [&](KTime time) {
        return fcolorwxs{r->Evaluate(time), g->Evaluate(time), b->Evaluate(time)};
    });
}

bool KZemWriterWXS::CreateWXSScalarDataFromTCB(keyheaderwxs* keys, float* values, KFCurve* curve,
                                               ulongwxs count)
{
    return Sample(*mPrivate, keys, values, count, [&](KTime time) { return curve->Evaluate(time); });
}

}  // namespace zemsdk_vq_infra
