// Samples meshes on a rectangular grid: the lowest and the highest height over each node, and the border of the grid.
//
//     const auto [grid, code] = ExtractGridFromMeshes::Compute({meshes, GVector3::XDir, GVector3::YDir, 0.5, 0.5});
//
// A point has the grid coordinates u and v along the two directions, and its height along their cross product, all
// measured from the origin of the world. Node (i, j) lies i first steps and j second steps from GridOrigin.
//
// The borders follow the largest outline of the meshes, anticlockwise around the height axis, through the nearest nodes
// inside it. A mesh that can't be cut is skipped. Each node takes 16 bytes.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Extraction {

struct ExtractGridFromMeshes {
    struct Input {
        const std::vector<Mesh>& Meshes;
        const GVector3& FirstDirection;   // from column to column; both of any length
        const GVector3& SecondDirection;  // from row to row
        double FirstStep = 0.0;
        double SecondStep = 0.0;
        double Tolerance = 0.0;    // two heights of a node that are nearer become their mean; 0: the absolute accuracy
        GPointDouble Origin = {};  // a column and a row pass through it
        Thermometer* ProgressBar = nullptr;
    };
    // The four clouds list the same nodes in the same order: column by column those with two heights, then those with
    // one. Nodes that have no mesh over them are in none.
    struct Output {
        int FirstCount = 0;       // of columns
        int SecondCount = 0;      // of rows
        GPointDouble GridOrigin;  // node (0, 0) at height 0
        PointCloud LowerPoints;
        PointCloud LowerGridCoordinates;  // (u, v, 0)
        PointCloud UpperPoints;
        PointCloud UpperGridCoordinates;
        Multiline LowerBorder;
        Multiline UpperBorder;
        Multiline BaseBorder;  // at height 0; only this one is made to close
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        NoMesh = 1,
        NotPerpendicular = 2,
        NoSection = 3,     // no column meets a mesh
        InvalidStep = 4,   // below the absolute accuracy, or not finite
        TooManyNodes = 5,  // more than 2^30, or more than 100,000 columns through one mesh
        NoOutline = 6,
        UnexpectedError = 7,  // or a requested stop
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Extraction
