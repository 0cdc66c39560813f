#include "kyl/algo/meshhealing/AlignFaces_internal.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <vector>

#include "kyl/data/primitive/MeshVertex.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshEdit.h"

namespace kyl::Algo::MeshHealing::Details {
namespace {

// The places on an axis where faces are square to it. For all within the tolerance of each other there is one, where
// most of their corners are.
std::vector<double> FindPlanes(const GPolyhedron& mesh, unsigned axis, double tolerance) {
    std::vector<double> corners;
    for (const Triangle* const t : mesh.Triangles) {
        const std::array own{t->Corner(0)[axis], t->Corner(1)[axis], t->Corner(2)[axis]};
        const double low = std::ranges::min(own);
        if (std::ranges::all_of(own, [=](double c) { return c - low <= tolerance; }))  // none that isn't a number
            corners.insert(corners.end(), own.begin(), own.end());
    }
    std::ranges::sort(corners);
    std::vector<double> planes;
    for (auto first = corners.begin(); first != corners.end();) {
        const auto last = std::upper_bound(first, corners.end(), *first + tolerance);
        planes.push_back(first[(last - first) / 2]);
        first = last;
    }
    return planes;
}

double NearestOf(const std::vector<double>& planes, double place) {
    const auto above = std::ranges::lower_bound(planes, place);
    if (above == planes.end()) return planes.back();
    if (above == planes.begin()) return *above;
    return *above - place < place - above[-1] ? *above : above[-1];
}

}  // namespace

Mesh WithAlignedFaces(const Mesh& mesh, double tolerance) {
    std::vector<GPointDouble> places;
    for (const MeshVertex* const v : mesh.GetVertices()) places.push_back(v->Position);
    bool hasMoved = false;
    for (const unsigned axis : {0u, 1u, 2u}) {
        const std::vector<double> planes = FindPlanes(mesh.Convert(), axis, tolerance);
        if (planes.empty()) continue;
        for (GPointDouble& p : places) {
            const double plane = NearestOf(planes, p[axis]);
            if (p[axis] == plane || !(std::abs(p[axis] - plane) <= tolerance)) continue;
            p[axis] = plane;
            hasMoved = true;
        }
    }
    if (!hasMoved) return mesh;
    Mesh aligned = mesh.Clone();
    const Data::Surface::MeshEdit edit(aligned.Convert(), Data::Surface::MeshEdit::Octree::Drop);
    for (MeshVertex* const v : aligned.GetVertices()) v->Position = places[v->TableIndex];
    return aligned;
}

}  // namespace kyl::Algo::MeshHealing::Details
