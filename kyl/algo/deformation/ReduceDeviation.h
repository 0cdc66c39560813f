// Takes vertices out of a mesh, as many as go without moving its surface by more than a deviation.
#pragma once

#include <cstdint>
#include <optional>

#include "kyl/platform/Result.h"
#include "kyl/platform/Small.h"

namespace kyl::Data::Surface {
class Mesh;
}
namespace kyl::General {
class Thermometer;
}

namespace kyl::Algo::Deformation {

class ReduceDeviation {
public:
    struct Input {
        double Deviation = 0.0;
        bool RemeshLocally = false;  // flips edges afterwards
        bool AvoidFlatTriangle = false;
        bool MoveVertices = false;       // those that stay may move, too
        bool ReduceOnFreeEdges = false;  // else their vertices stay
        bool UseSelection = false;       // only selected triangles take part
        bool ComputeStat = false;
        std::optional<double> FreeEdgeDeviation = {};  // else the deviation
        std::optional<double> SharpEdgeDeviation = {};
        std::optional<Unit::Radian> SharpEdgeAngle = {};
        std::optional<double> MaxEdgeLength = {};
        General::Thermometer* ProgressBar = nullptr;
    };
    struct InOut {
        Data::Surface::Mesh& Mesh;
    };
    struct Output {
        double AverageDeviation = -1.0;
        double MaximumDeviation = -1.0;
    };
    enum class ExitCode : std::uint32_t { Success = 0, EmptyMesh = 1, UnexpectedError = 2 };

    static Container::Result<Output, ExitCode> Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::Deformation
