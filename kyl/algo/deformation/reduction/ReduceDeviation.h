// Takes vertices out of a mesh, as many as go without moving its surface by more than a deviation.
//
//     ReduceDeviation::InOut inOut{mesh};
//     ReduceDeviation::Compute({.Deviation = 0.05, .RemeshLocally = true, .AvoidFlatTriangle = true}, inOut);
//
// What is kept within the deviation of the result are all former vertices and the centres of all former triangles. No
// triangle turns by more than 45 degrees, and the topology stays; but on free edges a hole thinner than the deviation
// may close, and a triangle that hangs by a corner may go. Vertices that no triangle uses are deleted. Afterwards the
// selected vertices are those that were free to go. Textures follow, and where one is cut or ends, that line stays
// within the deviation, too. Elsewhere a texture shifts by some three deviations at most, unless vertices may move.
// Colours and values hold no vertices: those that stay keep theirs, and patterns blur where triangles grow.
//
// The bound is one-sided: places of the result may lie up to three times as far from the former surface, and in one
// mesh of thirty a few lie up to five times as far. Where they would lie farther, or triangles cross each other, as in
// thin walls, vertices stay. With such places it takes some three times as long as without, and up to thirty times
// where much of the surface crosses itself already. A million triangles take 1 GB of memory meanwhile.
#pragma once

#include <cstdint>
#include <optional>

#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"
#include "kyl/platform/Small.h"

namespace kyl::Algo::Deformation {

class ReduceDeviation {
public:
    struct Input {
        // The absolute accuracy is always allowed, or in a small mesh a millionth of its size.
        double Deviation = 0.0;
        bool RemeshLocally = false;      // flips edges afterwards, for better shapes
        bool AvoidFlatTriangle = false;  // no angle shrinks to less than 0.1 radians
        bool MoveVertices = false;       // those that stay may move, too, unless they are on free edges
        bool ReduceOnFreeEdges = false;  // else their vertices stay
        bool UseSelection = false;       // only selected triangles take part; else all are selected afterwards
        bool ComputeStat = false;
        std::optional<double> FreeEdgeDeviation = {};     // of borders from where they were; else the deviation
        std::optional<double> SharpEdgeDeviation = {};    // takes the place of the deviation at sharp edges
        std::optional<Unit::Radian> SharpEdgeAngle = {};  // between normals; without it no edge is sharp
        std::optional<double> MaxEdgeLength = {};         // of what collapses make
        General::Thermometer* ProgressBar = nullptr;
    };
    struct InOut {
        Data::Surface::Mesh& Mesh;
    };
    struct Output {  // 0 without ComputeStat, -1 on failure
        double AverageDeviation = -1.0;
        double MaximumDeviation = -1.0;  // 0 for a deviation of 0
    };
    // After an error, or a requested stop, the mesh is as it was. A length below 0, or one that isn't a number, is an
    // error.
    enum class ExitCode : std::uint32_t { Success = 0, EmptyMesh = 1, UnexpectedError = 2 };

    static Container::Result<Output, ExitCode> Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::Deformation
