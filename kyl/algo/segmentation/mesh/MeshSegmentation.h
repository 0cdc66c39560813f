// Cuts a mesh into regions of like shape, and recognises planes, cylinders, spheres and cones among them.
//
//     using enum MeshSegmentation::FeatureExtraction;
//     const auto [output, code] = MeshSegmentation::Compute(
//         {.Mesh = mesh, .FeaturesToExtract = Plane | Cylinder, .AngleThreshold = 0.2, .FittingTolerance = 0.05});
//
// Regions grow across edges while the triangles face about the same way. Neighbouring regions then merge where they
// still face alike, also by the normals of the vertices between them; a mesh without any gets them in a copy. If other
// features than planes are asked for, vertices on sharp edges have a normal for each side there, so regions may differ
// from those without. A curved face is in several regions so far: these merge when spheres or cylinders fitted to them
// agree, or one cone fits both, if such features are asked for. A bore of ten facets or fewer stays in planes, as its
// edges count as sharp. With a SmallRegionTriangleCount of 2 most of these join; but so do whole faces of two
// triangles, as of a box with leaning walls, their neighbours. Where faces pass into each other without an edge, as a
// pin into its round end, some regions lie across the border, and both faces may stay in pieces.
//
// Read a mesh from CAD with an accuracy above its rounding errors, as ReadExplodedPoly does: no region crosses a free
// edge.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "kyl/data/feature/GFeature.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Segmentation {

class MeshSegmentation {
public:
    enum class FeatureExtraction : std::uint32_t { Plane = 1, Sphere = 2, Cone = 4, Cylinder = 8 };  // joined by |
    enum class FeatureType : std::uint32_t { None = 0, Plane = 1, Sphere = 2, Cylinder = 3, Cone = 4 };

    struct Input {
        const Data::Surface::Mesh& Mesh;  // only read
        FeatureExtraction FeaturesToExtract = {};
        // In radians, between a triangle and the region that it joins. Regions merge up to about twice as much. 0.1
        // suits parts with fillets: the wider the angle, the more of a fillet goes to the walls beside it.
        double AngleThreshold = 0.0;
        // Regions merge when the centres of their spheres, or an end of each cylinder's axis, are nearer than this, and
        // points of one lie close to the shape of the other; or when a cone fits both within a hundredth of this. Else
        // 5 % of the largest side of the mesh's box. A cylinder that stays in strips wants a larger distance.
        std::optional<double> MergeMaxDistance = {};
        std::optional<double> MinRegionArea = {};  // regions no larger are left out: their triangles are in no segment
        // The root mean square deviation of a region's vertices from its feature, without the worst tenth of them, is
        // below this. For a plane, vertices count by the area around them, as a flat wall takes in strips of the
        // fillets beside it; for the others, those that only tiny triangles have don't count. Without a tolerance no
        // feature is sought. The first fit that passes counts, in the order plane, cylinder, sphere, cone; a cylinder
        // or a sphere only if the triangles follow it too.
        std::optional<double> FittingTolerance = {};
        // After each kind of merging, a region of at most so many triangles goes to the largest neighbour that faces
        // its way within a right angle.
        std::uint32_t SmallRegionTriangleCount = 0;
        General::Thermometer* ProgressBar = nullptr;
    };
    struct Segment {
        std::vector<unsigned> Triangles;  // indices, in the order in which they joined
        FeatureType Type = FeatureType::None;
        // Null, or an FPlane that faces as the triangles do, an FSphere, an FCylinder, or an FCone on its wide end.
        // OutwardNormal doesn't tell a bore from a pin: the normals of a bore's triangles point to the axis.
        std::unique_ptr<Data::Feature::GFeature> Feature;
    };
    struct Output {
        std::vector<Segment> Segments;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyMesh = 1,
        InvalidAngleThreshold = 2,    // negative
        InvalidMergeMaxDistance = 3,  // negative
        InvalidMinRegionArea = 4,     // 0 or less
        InvalidFittingTolerance = 5,  // negative
        UnexpectedError = 6,          // also a requested stop
    };

    static Container::Result<Output, ExitCode> Compute(const Input& iParam);

    friend constexpr FeatureExtraction operator|(FeatureExtraction a, FeatureExtraction b) {
        return FeatureExtraction(std::uint32_t(a) | std::uint32_t(b));
    }
    friend constexpr bool HasAny(FeatureExtraction flags, FeatureExtraction of) {
        return (std::uint32_t(flags) & std::uint32_t(of)) != 0;
    }
};

}  // namespace kyl::Algo::Segmentation
