// Sorted by their sorted corners, doubles stand side by side.
#include "kyl/algo/meshhealing/SuppressDoubleTriangles.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <utility>

#include "kyl/algo/meshhealing/Healing_internal.h"
#include "kyl/algo/reconstruction/CreateMesh.h"
#include "kyl/data/surface/attribute/CarriedData_internal.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::MeshHealing::Details {

using ExitCode = SuppressDoubleTriangles::ExitCode;
using Reconstruction::CreateMesh;

namespace {

// Turns each triangle into a Key that is equal for doubles, sorts the keys and rebuilds the mesh
// from the first of each run. KeyOf makes the keys, Run sorts and filters them, and Compute wraps
// Run. Vertices are passed on whole and in order, so the corner numbers in the keys stay valid in
// the new mesh.
struct Key {
    std::array<unsigned, 3> corners;  // ascending
    bool isReversed;                  // the triangle runs through them the other way
    std::uint32_t triangle;
};

// Rotating keeps the sense of the triangle, so the order of the last two corners tells it. (7,2,5)
// becomes (2,5,7), not reversed; (5,2,7) becomes (2,7,5), is reversed and is stored as (2,5,7).
Key KeyOf(const Triangle& t) {
    Key key{{t.Vertex[0]->TableIndex, t.Vertex[1]->TableIndex, t.Vertex[2]->TableIndex}, false, t.TableIndex};
    std::ranges::rotate(key.corners, std::ranges::min_element(key.corners));
    key.isReversed = key.corners[1] > key.corners[2];
    if (key.isReversed) std::swap(key.corners[1], key.corners[2]);
    return key;
}

std::vector<Key> KeysOf(const Mesh& mesh) {
    std::vector<Key> keys;
    keys.reserve(mesh.GetTriangleCount());
    for (const Triangle* const t : mesh.GetTriangles()) keys.push_back(KeyOf(*t));
    return keys;
}

Result<SuppressDoubleTriangles::Output, ExitCode> Run(const SuppressDoubleTriangles::Input& iParam) {
    const Mesh& mesh = *iParam.Mesh;
    if (mesh.IsEmpty()) return {{}, ExitCode::EmptyMesh};
    ProgressStages progress(iParam.ProgressBar, {1, 1});

    ThrowIfStopped(progress.Next());
    std::vector<Key> keys = KeysOf(mesh);
    const auto identity = [&](const Key& key) {
        return std::pair(key.corners, iParam.ConsiderOrientation && key.isReversed);
    };
    // Stable, so that of several doubles the first in the mesh leads its run and is the one that
    // stays.
    std::ranges::stable_sort(keys, {}, identity);

    ThrowIfStopped(progress.Next());
    std::vector<std::uint32_t> removed;
    std::vector<unsigned> indices;
    std::vector<const Triangle*> origins;
    const bool hasData = Data::Surface::HasCarriedData(mesh.Convert());
    for (std::size_t i = 0; i < keys.size(); ++i) {
        const auto [a, b, c] = keys[i].corners;
        if (i > 0 && identity(keys[i]) == identity(keys[i - 1])) {
            removed.push_back(keys[i].triangle);
            continue;
        }
        // Undoes the swap of KeyOf, so the triangle faces as before: (2,5,7) reversed is written
        // as 2,7,5.
        indices.insert(indices.end(), {a, keys[i].isReversed ? c : b, keys[i].isReversed ? b : c});
        if (hasData) origins.push_back(&mesh.GetTriangle(keys[i].triangle));
    }
    std::vector<GPointDouble> points;
    for (const MeshVertex* const v : mesh.GetVertices()) points.push_back(v->Position);
    auto [rebuilt, built] = CreateMesh::Compute({points, indices, true});
    if (built != CreateMesh::ExitCode::Success) return {{}, ExitCode::Error};
    assert(!hasData || origins.size() == rebuilt.GetTriangleCount());
    Data::Surface::CarryOver(origins, rebuilt.Convert());

    // Taken before the list may be cleared, as the code depends on it even when the caller doesn't
    // want the indices.
    const ExitCode code = removed.empty() ? ExitCode::NoDoubleTriangleFound : ExitCode::Success;
    if (!iParam.ReturnRemovedTriangles) removed.clear();
    // They were gathered in the order of the keys, not of the triangles.
    std::ranges::sort(removed);
    return {{rebuilt, std::move(removed)}, code};
}

}  // namespace

Result<SuppressDoubleTriangles::Output, ExitCode> SuppressDoubleTriangles::Compute(const Input& iParam) {
    return RunAlgorithm(ExitCode::Error, Run, iParam);
}

}  // namespace kyl::Algo::MeshHealing::Details
