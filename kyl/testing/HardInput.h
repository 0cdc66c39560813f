// The input that breaks algorithms. Each is tried on all of it, and must give its stated exit code or a sound result:
// no crash, no hang, nothing lost in silence.
//
//     for (auto& [name, mesh] : HardInput::Meshes()) {
//         SCOPED_TRACE(name);
//         const std::size_t doubledEdges = CountDoubledEdges(mesh);
//         if (Smooth(mesh) == Success) ExpectSound(mesh, doubledEdges);
//     }
//
// HardTrials.h has that loop ready, with the checks that hold for every operation.
//
// All are small, and made anew for each call. Unless the name says otherwise they are a few units across and lie near
// the origin. A test that expects something particular of one case picks it by its name.
#pragma once

#include <string>
#include <vector>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/math/GPointDouble.h"

namespace kyl::Testing::HardInput {

inline const GPointDouble MapOrigin(2'600'000.0, 5'400'000.0, 400.0);  // where those in "map coordinates" lie

struct NamedPoints {
    std::string name;
    std::vector<GPointDouble> points;
};
struct NamedCloud {
    std::string name;
    PointCloud cloud;
};
struct NamedMesh {
    std::string name;
    Mesh mesh;
};
struct NamedLine {
    std::string name;
    Multiline line;
};

// "empty", "one point", "all equal", "on a line", "on a plane", "exact grid"; and 300 points on the unit sphere with
// "duplicates", "not finite", "one at 1e13", in "map coordinates", "tiny" (a thousandth) and "huge" (a million times).
std::vector<NamedPoints> PointSets();
// The same, and "some removed": a third of the sphere's points is stored, but no longer part of the cloud.
std::vector<NamedCloud> Clouds();

// "empty", "one triangle", "no area" (a lone triangle), "no area inside" (one among sound ones), "thin box", "holes",
// "several pieces", "unlinked seams", "edge of three", "pinched vertex", "turned and doubled", "map coordinates".
// All keep the invariants of a mesh; "edge of three" and "turned and doubled" have doubled edges.
std::vector<NamedMesh> Meshes();

// "empty", "one point", "one segment", "all equal", "on a line", "duplicates", "doubles back", "crosses itself",
// "touches itself", "closed without area", "not planar", "uneven", "not finite", "one at 1e13", "map coordinates",
// "tiny", "huge".
std::vector<NamedLine> Lines();

}  // namespace kyl::Testing::HardInput
