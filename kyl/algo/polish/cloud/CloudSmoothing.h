// Takes noise out of a cloud: round after round, each point goes onto the plane that fits its nearest neighbours.
//
//     CloudSmoothing::InOut inOut{cloud};
//     const auto code = CloudSmoothing::Compute({.Iterations = 3, .NeighborhoodSize = 20}, inOut);
//
// Only coordinates change, and not those of clouds that shared points with this one. Edges stay sharp where they show
// through the noise, and a point that lies farther off the surface than noise explains stays there. Planes cut across
// bends, so a curved surface shrinks a little with each round: for noise of a tenth of the spacing one round is enough,
// and ImproveCloud follows bends better. It also keeps the two sides of thin sheets apart: here those within some three
// spacings are drawn together, unless all points have scanning directions and a NormalCosineThreshold is set.
#pragma once

#include <cstdint>

#include "kyl/Fwd.h"

namespace kyl::Algo::Polish {

struct CloudSmoothing {
    static constexpr std::uint32_t SmallestNeighborhood = 8;

    struct Input {
        std::uint32_t Iterations = 1;
        std::uint32_t NeighborhoodSize = 20;  // the point itself included
        // Keeps edges sharper still, if the cloud has normals: a neighbour counts only if the cosine between its normal
        // and the point's is at least this. Normals may point either way, unless all points have scanning directions.
        // -1 is off.
        double NormalCosineThreshold = -1.0;
        Thermometer* ProgressBar = nullptr;
    };
    struct InOut {
        PointCloud& Cloud;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyCloud = 1,
        NoIteration = 2,  // also for a negative number that became unsigned
        NeighborhoodTooSmall = 3,
        UnexpectedError = 4,  // also after a stop was requested. The cloud is as the last whole round left it
    };
    static ExitCode Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::Polish
