// The mesh of a fitted surface.
//
//     const auto [mesh, code] = DiscretizeToMesh::Compute({.Feature = &sphere, .Deviation = 0.01});
//
//     feature            vertices, with k the whole root of N
//     cone, cylinder     k rings of k points; a tip is one vertex. Open at the ends.
//     plane              k lines of k points
//     sphere             k - 1 rings of k + 1 points around the world's z axis, and the poles; k is at least 2
//
// Curved meshes carry the normals of the feature, and face inwards unless it has OutwardNormal. A plane's mesh faces
// its Normal.
#pragma once

#include <cstdint>
#include <variant>

#include "kyl/data/surface/Mesh.h"
#include "kyl/platform/Result.h"

namespace kyl::Data::Feature {
class FCone;
class FCylinder;
class FPlane;
class FSphere;
}  // namespace kyl::Data::Feature

namespace kyl::Algo::Feature {

struct DiscretizeToMesh {
    using Shape = std::variant<const Data::Feature::FCone*, const Data::Feature::FCylinder*,
                               const Data::Feature::FPlane*, const Data::Feature::FSphere*>;

    struct InputDiscretizeByNumberOfPoints {
        Shape Feature;
        std::uint32_t NumberOfPoints = 0;
    };
    struct InputDiscretizeByDeviation {
        Shape Feature;
        double Deviation = 0.0;  // the largest between the feature and an edge; 0 for 36 * 36 points
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,       // the mesh is empty for fewer than 4 points, and when they lie too close to be told apart
        InvalidInput = 1,  // no feature, one whose place or size isn't finite, or a negative number of points
        UnexpectedError = 2,
    };
    static Container::Result<Data::Surface::Mesh, ExitCode> Compute(const InputDiscretizeByNumberOfPoints& iParam);
    static Container::Result<Data::Surface::Mesh, ExitCode> Compute(const InputDiscretizeByDeviation& iParam);
};

}  // namespace kyl::Algo::Feature
