// Takes vertices out of the mesh of a scan, so that edges grow long where it is flat and stay short where it is curved.
//
// How flat it is at a vertex is told by score 3 of its ScanningScoreVertexExtraData: 255 allows edges of the maximum
// length, 0 none. Around a vertex without scores, edges may grow to the maximum, too. No triangle turns by more than 45
// degrees, and vertices stay where triangles would come to cross each other, as in thin walls. Where other surface is
// near, it takes several times as long. Both sides of a sheet without a thickness hold each other, and stay finer.
#pragma once

#include "kyl/algo/deformation/reduction/ReduceDeviation.h"

namespace kyl::Algo::Deformation {

class ReduceCurvature {
public:
    struct Input {  // see ReduceDeviation
        double MaxEdgeLength = 0.0;
        bool RemeshLocally = false;
        bool AvoidFlatTriangle = false;
        bool MoveVertices = false;
        bool ReduceOnFreeEdges = false;
        bool UseSelection = false;
        std::optional<double> FreeEdgeDeviation = {};  // else the absolute accuracy
        General::Thermometer* ProgressBar = nullptr;
    };
    using InOut = ReduceDeviation::InOut;
    using ExitCode = ReduceDeviation::ExitCode;

    static ExitCode Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::Deformation
