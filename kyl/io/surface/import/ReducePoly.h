// Reduces a mesh that is too large to be reduced at once: piece by piece, as its pieces come.
//
//     std::unique_ptr<GPolyhedron> mesh;
//     while (...) ReducePoly({.Deviation = 0.01}, nextPieces, mesh, min, max);
//
// The pieces may be linked with each other. Select the triangles that have all their neighbours in their own piece: the
// others stay as they are, and so do the seams.
#pragma once

#include <memory>
#include <vector>

#include "kyl/Fwd.h"

namespace kyl::Data::Surface::Helper::PolyLoadHelper {

struct ReduceOptions {  // those of ReduceDeviation::Input; added up
    enum : unsigned {
        RemeshLocally = 1,
        MoveVertices = 2,
        ReduceOnFreeEdges = 4,
        AvoidFlatTriangle = 16,
        UseSelection = 32,
    };
};

struct ReduceInput {
    double Deviation = 0.0;  // 0: for each piece its diagonal divided by the next
    double DeviationDivisor = 10000.0;
    const double* SharpEdgeDeviation = nullptr;
    const double* SharpEdgeAngle = nullptr;  // in degrees
    bool CheckInversion = false;             // first orients the triangles of each piece alike
    unsigned Options = ReduceOptions::UseSelection;
    Thermometer* ProgressBar = nullptr;  // only asked for a stop, which throws Exception::E_Escape
};

struct ReduceTmpData {
    std::vector<std::unique_ptr<GPolyhedron>> Pieces;
};

// Moves what is left of the pieces into the target, which is made if it is null; there are no pieces afterwards. A
// triangle that wasn't selected takes the selection from all that touch it. With the automatic deviation, the two
// corners take in the boxes of the pieces.
void ReducePoly(const ReduceInput& input, ReduceTmpData& data, std::unique_ptr<GPolyhedron>& target,
                Math::Algebra::GPointDouble& min, Math::Algebra::GPointDouble& max);

}  // namespace kyl::Data::Surface::Helper::PolyLoadHelper
