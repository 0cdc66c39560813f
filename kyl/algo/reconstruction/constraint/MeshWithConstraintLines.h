// Meshes a cloud so that given polylines are edges of the mesh: sharp edges, break lines, outlines.
//
//     const auto [output, exitCode] = MeshWithConstraintLines::Compute({.Cloud = cloud, .MultilinesToInsert = edges,
//                                                                       .FillHole = true});
//
// The points are thinned out to their average distance and smoothed; those within half of it from a line give way. The
// lines get vertices at that distance. Lines that meet should do so at their own vertices. Where lines cross or stray
// from the surface, it may keep gaps, and vertices at which two borders touch.
//
// The option FillHole closes what it can of them, as FillHoleVolumic does. Others stay open, with Success, mostly
// between lines at acute angles: Mesh::IsClosed tells, and the class FillHole may close what is left. Without the
// option, a box of scattered points keeps a hole of a few edges beside a line in one case of four, and with it in one
// of thirty.
//
// The mesh faces as the normals of the points do, which must then agree on a side. Unless all points have one, it faces
// as a mesh of Mesh3D would; that takes longer.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/line/Multiline.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Reconstruction {

struct MeshWithConstraintLines {
    struct Input {
        const PointCloud& Cloud;
        const std::vector<Multiline>& MultilinesToInsert;
        double AveragePointDistance = 0.0;  // 0 or less: that which leaves one point in twenty, up to 100,000
        double TriangleSize = 0.0;          // the longest side of triangles; 0 or less: three times the distance
        bool FillHole = false;              // with triangles of that size, see FillHoleVolumic
        General::Thermometer* ProgressBar = nullptr;
    };
    struct Output {
        Data::Surface::Mesh Mesh;
        std::vector<std::uint32_t> TrianglesAroundLines;  // the first ones of the mesh, which were built at the lines
        std::vector<Multiline> NonInsertedLines;          // of two points each: the segments that aren't edges
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyMultilines = 1,  // none, or one without points
        EmptyCloud = 2,
        SelectionFailed = 3,  // also when all points lie at a line
        EmptyTetrahedrization = 4,
        EmptySurface = 5,     // no triangle at the lines is as small as TriangleSize
        UnexpectedError = 7,  // also when a stop was requested
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Reconstruction
