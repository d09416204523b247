#include "zemfilesdk/math/kernels.h"

#include <algorithm>

namespace zemsdk_vq_infra {

void KgeCompleteRotation(double* m)
{
    int count = 0;
    int left = 0;
    int empty = 0;
    for (int r = 0; r < 3; ++r) {
        if (KgeDot(m + 4 * r, m + 4 * r) > 0) {
            left = r;
            ++count;
        } else {
            empty = r;
        }
    }
    if (count == 3) {
        return;
    }

    double rows[3][3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
    if (count == 2) {
        const int next = (empty + 1) % 3;
        const int last = (empty + 2) % 3;
        KgeCross(rows[empty], m + 4 * next, m + 4 * last);
        const double length = KgeLength(rows[empty]);
        // If the matrix flattens objects along two directions, the two rows can be parallel. Then keep only
        // the first of them.
        constexpr double kParallel = 1e-10;
        if (length > kParallel) {
            for (int c = 0; c < 3; ++c) m[4 * empty + c] = rows[empty][c] / length;
            return;
        }
        left = std::min(next, last);
    }
    if (count > 0) {
        const int next = (left + 1) % 3;
        const int last = (left + 2) % 3;
        std::copy_n(m + 4 * left, 3, rows[left]);
        // Choose the missing row whose coordinate axis is closer to perpendicular to the existing row. Set
        // this row to the axis, and make it exactly perpendicular. The other missing row is the cross
        // product.
        const int kept = std::fabs(rows[left][next]) <= std::fabs(rows[left][last]) ? next : last;
        const double along = rows[left][kept];
        for (int c = 0; c < 3; ++c) rows[kept][c] = (c == kept) - along * rows[left][c];
        const double length = KgeLength(rows[kept]);
        for (int c = 0; c < 3; ++c) rows[kept][c] /= length;
        if (kept == next) {
            KgeCross(rows[last], rows[left], rows[next]);
        } else {
            KgeCross(rows[next], rows[last], rows[left]);
        }
    }
    for (int r = 0; r < 3; ++r) std::copy_n(rows[r], 3, m + 4 * r);
}

}  // namespace zemsdk_vq_infra
