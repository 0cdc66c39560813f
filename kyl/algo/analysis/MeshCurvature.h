// The principal curvatures of a mesh and their directions, at each vertex.
//
//     mesh.UpdateNormals();  // a mesh from a file may have none
//     const auto [output, exitCode] = MeshCurvature::Compute({.Mesh = mesh, .SelectionRadius = 2.0});
//
// They are those of a quadric fitted to the vertices around, so a wider neighbourhood evens out more noise, and more
// detail. The vertices' own normals are used; a neighbourhood ends where they turn away by a right angle. Within a
// radius, the time grows with the vertices there: around the far ends of thousands of slivers that meet in a vertex,
// these lie far closer than on even triangles.
#pragma once

#include <cstdint>
#include <deque>

#include "kyl/Fwd.h"
#include "kyl/math/GVector3.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Analysis {

struct MeshCurvature {
    static constexpr std::uint32_t SmallestRingSize = 5;

    struct Input {
        const Data::Surface::Mesh& Mesh;
        std::uint32_t RingSize = SmallestRingSize;  // the neighbourhood in edges; only without a radius
        double SelectionRadius = 0.0;               // the neighbourhood as a straight distance; 0: none
        General::Thermometer* ProgressBar = nullptr;
    };
    // Positive where the surface bends towards its normal: a ball of radius R has -1 / R.
    struct VertexCurvature {
        // Of a vertex without a normal, with fewer than five neighbours, or with some that fix no quadric.
        static constexpr double Undefined = double(2e37f);

        double MaxCurvature = Undefined;  // by value, not by magnitude
        double MinCurvature = Undefined;
        // Of length 1, and with the normal a right-handed frame. Null where the curvatures are equal or undefined.
        Math::Algebra::GVector3 MaxDirection = {};
        Math::Algebra::GVector3 MinDirection = {};

        bool IsDefined() const { return MaxCurvature != Undefined && MinCurvature != Undefined; }
    };
    struct Output {
        std::deque<VertexCurvature> Curvatures;  // by the table index of the vertex
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        NoNeighborhood = 1,  // both radius and ring size are 0
        RingSizeTooSmall = 2,
        NegativeSelectionRadius = 3,
        InvalidMesh = 4,      // a vertex has no triangle
        UnexpectedError = 5,  // also when the user stops it
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Analysis
