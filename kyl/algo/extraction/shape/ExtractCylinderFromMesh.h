// The cylinder on which picked points of a mesh lie, with its triangles.
//
//     const auto [bore, code] = ExtractCylinderFromMesh::Compute({.Mesh = part, .SeedPoints = {picked}, .Tolerance =
//     0.05});
//
// It is first fitted to up to 8 smooth triangles at each seed, so on a fine or noisy mesh give several seeds around it.
// A bore of 13 facets or fewer wants three. Then it spreads across edges, to triangles that lean by up to 60 degrees,
// but not to flat ends. The mesh is only read.
//
// Where the wall passes into the next face at less than 26 degrees, as a rounded edge does, pick its middle: at its two
// outermost facets, these first triangles may lie on both. Then the fit fails, or gives a wrong cylinder.
// MeshSegmentation finds such walls, too.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/feature/fitted/FCylinder.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Extraction {

struct ExtractCylinderFromMesh {
    enum class ConstraintMode : int {
        None = 0,
        Fixed = 1,
        Approximate = 2,  // the fit starts from the value
    };
    struct Input {
        const Data::Surface::Mesh& Mesh;
        const std::vector<GPointDouble>& SeedPoints;
        double Tolerance = 0.0;  // vertices lie nearer than this to the wall; 0 or less: the absolute accuracy
        std::optional<GPointDouble> FirstPoint = {};  // of the axis
        std::optional<GPointDouble> SecondPoint = {};
        double Radius = 0.0;
        ConstraintMode PointMode = ConstraintMode::None;  // the axis passes through the first point
        ConstraintMode AxisMode = ConstraintMode::None;   // its direction is that from the first point to the second
        ConstraintMode RadiusMode = ConstraintMode::None;
        bool WithExtractedCloud = false;
        bool WithCylinderMultiline = false;
        bool WithTriangles = false;
        Thermometer* Thermo = nullptr;
    };
    struct Output {
        double DistWorstPoint = 0.0;
        double StandardDeviation = 0.0;     // the root of the mean square
        Data::Feature::FCylinder Cylinder;  // as long as its vertices reach
        PointCloud ExtractedCloud;          // these, with their signed deviations as values
        Multiline CylinderMultiline;        // a drawing: both rims and the axis
        std::vector<Triangle*> Triangles;   // of the mesh
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        SeedRegionTooSmall = 1,  // fewer than two triangles
        MissingFirstPoint = 2,   // these three: that a mode asks for
        MissingAxisPoints = 3,
        ZeroRadius = 4,
        ExceptionRaised = 5,  // or a requested stop
        // The vertices tell no cylinder, as flat ones don't; their standard deviation exceeds a tolerance that is
        // given; or the triangles cut through the cylinder on which they lie.
        FitFailed = 6,
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Extraction
