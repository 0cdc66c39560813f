// The ridges and valleys of a mesh: the lines on which the stronger principal curvature is greatest along its own
// direction.
//
//     const auto [lines, code] = ExtractFeatureLinesFromMesh::Compute({.Mesh = mesh, .SmoothingIntensity = 0.5});
//
// All such lines are found, however faint: on a scan, most are those of its noise. To tell them apart, each vertex of a
// line has the magnitude of the curvatures' derivatives as the float of its Colour. Points that close gaps have the
// value of the line's ends or of the mesh's vertices there instead. Lines end at junctions; rings are closed.
//
// This suits even triangles, as of scans. In CAD meshes most vertices lie on the edges, and few of these are found, of
// a box none: cut the mesh along them by GPolyhedron::SeparateSharpEdges, and take its borders.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/line/Multiline.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Extraction {

struct ExtractFeatureLinesFromMesh {
    struct Input {
        // Keeps its shape. Its vertices get new links to their triangles and new normals; those that no triangle uses
        // go if one of them widens the bounding box.
        Data::Surface::Mesh& Mesh;
        // From 0 to 1. Up to 0.5, curvatures are measured on a copy that is smoothed once for each sixth. Beyond it,
        // their derivatives are smoothed too, once for each hundredth. The lines always lie on the mesh itself.
        // Smoothing gives fewer faint lines; but where the triangles are uneven, strong ones are straightest without.
        double SmoothingIntensity = 0.0;
        Thermometer* Thermo = nullptr;
    };
    struct Output {
        std::vector<Multiline> RidgeLines;   // convex, seen from where the normals point
        std::vector<Multiline> ValleyLines;  // concave
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,  // also without any line
        EmptyMesh = 1,
        InvalidSmoothingIntensity = 2,
        StepFailed = 3,       // or was stopped. Derivatives can't be smoothed where a vertex has no triangle
        UnexpectedError = 4,  // or a stop while they were smoothed
    };

    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Extraction
