// A cloud made point by point, and written to a file: something to try mesh_cloud on when no scan is at hand. The
// points lie at random on a rope of five strands that is tied into a trefoil knot.
//
//     make_cloud knot.pts [POINTS]
#include <cmath>
#include <cstdlib>
#include <iostream>
#include <numbers>
#include <random>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/PointCloud.h"

using kyl::Data::Cloud::PointCloud;
using kyl::Math::Algebra::GPointDouble;
using kyl::Math::Algebra::GVector3;

namespace {

GPointDouble MiddleOfRope(double t) {  // t goes once around
    const double radius = 20.0 + 9.0 * std::cos(3.0 * t);
    return {radius * std::cos(2.0 * t), radius * std::sin(2.0 * t), 11.0 * std::sin(3.0 * t)};
}

GPointDouble OnRope(double along, double around) {
    const GVector3 forward = MiddleOfRope(along + 1e-4) - MiddleOfRope(along - 1e-4);
    const GVector3 side = Cross(forward, GVector3(0, 0, 1)).Normalized(), up = Cross(side, forward).Normalized();
    const double thickness = 5.0 + 0.55 * std::cos(5.0 * around - 36.0 * along);
    return MiddleOfRope(along) + (side * std::cos(around) + up * std::sin(around)) * thickness;
}

}  // namespace

int main(int argc, char** argv) {
    const int count = argc == 3 ? std::atoi(argv[2]) : 200'000;
    if (argc < 2 || argc > 3 || count <= 0) {
        std::cerr << "usage: make_cloud OUTPUT.pts [POINTS]\n";
        return 2;
    }

    std::mt19937 random;
    std::uniform_real_distribution angle(0.0, 2.0 * std::numbers::pi);
    PointCloud cloud;
    for (int i = 0; i < count; ++i) {
        const double along = angle(random), around = angle(random);
        cloud.AddPoint(OnRope(along, around));
    }

    if (cloud.Convert().SavePts(argv[1], false, nullptr) != 0) {
        std::cerr << "make_cloud: " << argv[1] << " can't be written\n";
        return 1;
    }
    std::cout << count << " points on a knot: " << argv[1] << "\n";
    return 0;
}
