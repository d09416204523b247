#pragma once

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// A color with alpha, stored as exactly four doubles. The default is opaque white.
///
/// `Set`, `operator=` and the constructor with four values limit each component to the range from 0 to 1, but
/// don't change a NaN. `IsValid` returns false if a component is a NaN or outside this range.
class ZEMSDK_API KZemColor {
public:
    double red = 1;
    double green = 1;
    double blue = 1;
    double alpha = 1;

    KZemColor() = default;
    KZemColor(double r, double g, double b, double a) { Set(r, g, b, a); }
    KZemColor(const KZemColor& other) = default;
    KZemColor& operator=(const KZemColor& other)
    {
        Set(other.red, other.green, other.blue, other.alpha);
        return *this;
    }

    void Set(double r, double g, double b, double a)
    {
        red = Clamp(r);
        green = Clamp(g);
        blue = Clamp(b);
        alpha = Clamp(a);
    }

    bool IsValid() const { return IsValid(red) && IsValid(green) && IsValid(blue) && IsValid(alpha); }

    /// Whether all components are exactly equal.
    bool operator==(const KZemColor& other) const
    {
        return red == other.red && green == other.green && blue == other.blue && alpha == other.alpha;
    }
    bool operator!=(const KZemColor& other) const { return !(*this == other); }

private:
    static double Clamp(double value) { return value < 0 ? 0 : value > 1 ? 1 : value; }
    static bool IsValid(double value) { return value >= 0 && value <= 1; }
};

}  // namespace zemsdk_vq_infra
