/*
 * Uses the library from a small program of its own, which measures two segments and reports by its
 * exit code.
 */
#include <cmath>
#include <cstdio>

#include "kyl/math/geometry/Distance.h"
#include "kyl/math/GPointDouble.h"

using kyl::Math::Algebra::GPointDouble;

int main() {
    const GPointDouble a0(0, 0, 0), a1(4, 0, 0), b0(2, -1, 3), b1(2, 1, 3);
    const double distance = std::sqrt(kyl::Math::Distance::SquareDistLine3D(a0, a1, b0, b1));
    std::printf("The segments are %g apart.\n", distance);
    // The segments cross at (2, 0) seen from above, one at z = 0 and one at z = 3; the root of 9
    // is exact, so no tolerance is needed.
    return distance == 3.0 ? 0 : 1;
}
