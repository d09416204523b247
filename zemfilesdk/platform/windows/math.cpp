// Replaces functions of the C library that are less exact than those on Linux. For example, its sine of 180
// degrees is wrong after the fifth digit. With these functions, both systems calculate the same numbers,
// apart from the last bit of about one number in a thousand, and write the same files.
//
// The linker option `--wrap=sin` replaces each call of `sin` in this library by one of `__wrap_sin`. These
// functions need a `long double` of 80 bits, which Microsoft's compiler doesn't have.

#if defined(__MINGW32__) && defined(__x86_64__)

#include <cmath>

namespace {

using Wide = long double;

/// Calls a function while the processor calculates a `long double` with all of its 64 bits. Windows starts
/// threads with 53 bits.
template <typename Result, typename... Arguments>
Result CallWithFullPrecision(Result (*function)(Arguments...), Arguments... arguments)
{
    constexpr unsigned short kFullPrecision = 0x300;
    // The pointer is volatile so that the compiler can't move a part of the function out of this scope.
    Result (*volatile const opaque)(Arguments...) = function;
    unsigned short previous = 0;
    __asm__ volatile("fnstcw %0" : "=m"(previous));
    const unsigned short full = previous | kFullPrecision;
    __asm__ volatile("fldcw %0" : : "m"(full) : "memory");
    const Result result = opaque(arguments...);
    __asm__ volatile("fldcw %0" : : "m"(previous) : "memory");
    return result;
}

struct SineAndCosine {
    Wide sine;
    Wide cosine;
};

SineAndCosine CalculateSineAndCosine(double angle)
{
    // Subtract the nearest multiple of pi / 2. Its three parts together have 130 bits, and the products of
    // the first two parts are exact up to this limit.
    constexpr Wide kFirst = 0x1921fb544p-32L, kSecond = 0x10b4611a6p-66L, kThird = 0x98cc51701b839a25p-132L;
    constexpr Wide kMaxQuarters = 0x1p31L;
    const Wide quarters = nearbyintl(angle / (kFirst + kSecond));
    // Subtracting 0 would change -0 to 0.
    if (quarters == 0 || !(fabsl(quarters) < kMaxQuarters)) return {sinl(angle), cosl(angle)};
    const Wide rest = ((angle - quarters * kFirst) - quarters * kSecond) - quarters * kThird;
    const Wide sine = sinl(rest), cosine = cosl(rest);
    switch (static_cast<long long>(quarters) & 3) {
        case 0:
            return {sine, cosine};
        case 1:
            return {cosine, -sine};
        case 2:
            return {-sine, -cosine};
        default:
            return {-cosine, sine};
    }
}

double CalculateTangent(double angle)
{
    const SineAndCosine both = CalculateSineAndCosine(angle);
    return static_cast<double>(both.sine / both.cosine);
}

/// Returns the length of the other leg of a right triangle whose hypotenuse is 1.
Wide GetOtherLeg(Wide leg)
{
    return sqrtl((1 - leg) * (1 + leg));
}

double CalculateArcSine(double sine)
{
    return static_cast<double>(atan2l(sine, GetOtherLeg(sine)));
}

double CalculateArcCosine(double cosine)
{
    return static_cast<double>(atan2l(GetOtherLeg(cosine), cosine));
}

double CalculateArcTangent(double tangent)
{
    return static_cast<double>(atanl(tangent));
}

double CalculateHypotenuse(double x, double y)
{
    if (std::isinf(x) || std::isinf(y)) return HUGE_VAL;
    return static_cast<double>(sqrtl(Wide(x) * x + Wide(y) * y));
}

}  // namespace

extern "C" {

double __wrap_sin(double angle)
{
    return static_cast<double>(CallWithFullPrecision(CalculateSineAndCosine, angle).sine);
}

double __wrap_cos(double angle)
{
    return static_cast<double>(CallWithFullPrecision(CalculateSineAndCosine, angle).cosine);
}

void __wrap_sincos(double angle, double* sine, double* cosine)
{
    const SineAndCosine both = CallWithFullPrecision(CalculateSineAndCosine, angle);
    *sine = static_cast<double>(both.sine);
    *cosine = static_cast<double>(both.cosine);
}

double __wrap_tan(double angle)
{
    return CallWithFullPrecision(CalculateTangent, angle);
}

double __wrap_asin(double sine)
{
    return CallWithFullPrecision(CalculateArcSine, sine);
}

double __wrap_acos(double cosine)
{
    return CallWithFullPrecision(CalculateArcCosine, cosine);
}

double __wrap_atan(double tangent)
{
    return CallWithFullPrecision(CalculateArcTangent, tangent);
}

double __wrap_hypot(double x, double y)
{
    return CallWithFullPrecision(CalculateHypotenuse, x, y);
}

}  // extern "C"

#endif
