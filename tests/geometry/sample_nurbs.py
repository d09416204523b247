"""Samples a NURBS surface with scipy.

Reads numbers from the standard input. First come the order, the number of control points, the closed flag, the step
and the knots in U, then the same in V, then x, y, z and the weight of each control point. Prints the position and the
normal of each sample. U changes fastest, both in the control points and in the samples.
"""
import sys

import numpy as np
from scipy.interpolate import BSpline

numbers = map(float, sys.stdin.read().split())


def read_direction():
    """Returns two matrices. Multiplied by a line of control points, they yield the samples and the derivatives."""
    order, count, closed, step = (int(next(numbers)) for _ in range(4))
    length = count + (order - 1) * closed
    knots = np.array([next(numbers) for _ in range(length + order)])
    ends = np.unique(knots[order - 1:length + 1])
    samples = [a + q * (b - a) / (step + 1e-8) for a, b in zip(ends, ends[1:])
               for q in range(step + (b == ends[-1] and not closed))]
    spline = BSpline(knots, np.eye(count)[np.arange(length) % count], order - 1)
    return spline(samples), spline(samples, 1)


(u, du), (v, dv) = read_direction(), read_direction()
grid = np.array(list(numbers)).reshape(v.shape[1], u.shape[1], 4)
grid[..., :3] *= grid[..., 3:]
value, by_u, by_v = (np.einsum("jb,ia,bac->jic", q, p, grid) for p, q in ((u, v), (du, v), (u, dv)))
points = value[..., :3] / value[..., 3:]
by_u, by_v = ((d[..., :3] - points * d[..., 3:]) / value[..., 3:] for d in (by_u, by_v))
np.savetxt(sys.stdout, np.dstack([points, np.cross(by_v, by_u)]).reshape(-1, 6))
