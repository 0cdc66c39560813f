// Moves that are sound one by one may together push a surface through another that lies close. With all vertices back
// in their places nothing new would cross, so searching for crossings and stepping back from them comes to an end. Real
// meshes take two to five searches. All happens on a copy of the triangles in reach, and the mesh gets its outcome.
#include "kyl/algo/meshhealing/TakeBackCrossings_internal.h"

#include <algorithm>
#include <cstdint>
#include <iterator>
#include <stdexcept>
#include <utility>

#include "kyl/algo/toolbox/mesh/GetSubMesh.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/iS3_IntersectionTriTri.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/platform/table/TableBits.h"

namespace kyl::Algo::MeshHealing::Details {

using Data::Surface::MeshEdit;
using Places = std::vector<GPointDouble>;

namespace {

using Pair = std::pair<std::uint32_t, std::uint32_t>;  // the table indices of two triangles

std::vector<Pair> FindCrossings(GPolyhedron& mesh, Thermometer* progress) {
    const MeshEdit edit(mesh, MeshEdit::Octree::Drop);  // which is that of other places
    Collection::QuickTableOfBit isCrossing(mesh.Triangles.size());
    std::vector<Data::Surface::iS3_IntersectionTriTri> found;
    Data::Surface::iS3_IntersectionTriTri::GetIntersections(mesh, isCrossing, found, progress);
    std::vector<Pair> pairs;
    for (const auto& crossing : found) pairs.emplace_back(crossing.First->TableIndex, crossing.Second->TableIndex);
    return pairs;
}

// The indices of those that lie where some have moved.
std::vector<unsigned> FindTrianglesInReach(const GPolyhedron& mesh, const Places& former) {
    const auto isMoved = [&](const MeshVertex* v) { return v->Position != former[v->TableIndex]; };
    GBBox reach;
    for (const Triangle* const t : mesh.Triangles) {
        if (std::ranges::none_of(t->Vertex, isMoved)) continue;
        for (const MeshVertex* const v : t->Vertex) {
            reach.Update(v->Position);
            reach.Update(former[v->TableIndex]);
        }
    }
    std::vector<unsigned> found;
    for (const Triangle* const t : mesh.Triangles) {
        GBBox box;
        for (const MeshVertex* const v : t->Vertex) box.Update(v->Position);
        if (box.Intersects(reach, false)) found.push_back(t->TableIndex);
    }
    return found;
}

class Retreat {
public:
    Retreat(GPolyhedron& mesh, const Places& former) : m_Mesh(mesh), m_Former(former), m_Steps(mesh.Vertices.size()) {}

    // Whether a corner did.
    bool StepBack(const Triangle& t) {
        bool hasMoved = false;
        for (MeshVertex* const v : t.Vertex) {
            const GPointDouble& former = m_Former[v->TableIndex];
            if (v->Position == former) continue;
            const bool isLast = ++m_Steps[v->TableIndex] > HalfSteps;
            v->Position = isLast ? former : v->Position + 0.5 * (former - v->Position);
            hasMoved = true;
        }
        return hasMoved;
    }
    void UnfoldTriangles() {
        for (bool isFolded = true; isFolded;) {
            isFolded = false;
            for (const Triangle* const t : m_Mesh.Triangles) isFolded |= HasTurnedOver(*t) && StepBack(*t);
        }
    }
    bool HasSteppedBack(const MeshVertex* v) const { return m_Steps[v->TableIndex] > 0; }

private:
    static constexpr int HalfSteps = 2;

    bool HasTurnedOver(const Triangle& t) const {
        if (std::ranges::none_of(t.Vertex, [&](const MeshVertex* v) { return HasSteppedBack(v); })) return false;
        const auto former = [&](int k) { return m_Former[t.Vertex[k]->TableIndex]; };
        return Dot(GVector3(former(0), former(1), former(2), false), t.GetNormal(0)) < 0.0;
    }

    GPolyhedron& m_Mesh;
    const Places& m_Former;
    std::vector<std::uint8_t> m_Steps;  // by vertex
};

}  // namespace

void TakeBackCrossings(GPolyhedron& mesh, const Places& formerPlaces, Thermometer* progress) {
    const std::vector<unsigned> inReach = FindTrianglesInReach(mesh, formerPlaces);
    if (inReach.empty()) return;
    auto [copy, code] = MeshToolbox::GetSubMesh::Compute({Mesh(&mesh, Data::Conversion::DontTakeOwnership()), inReach});
    if (code != MeshToolbox::GetSubMesh::ExitCode::Success) throw std::runtime_error("The triangles can't be copied");
    GPolyhedron& part = copy.ExtractedMesh.Convert();
    std::vector<Pair> crossings = FindCrossings(part, progress);
    if (crossings.empty()) return;

    const auto forEachCorner = [&](const auto& visit) {
        for (std::size_t i = 0; i < inReach.size(); ++i)
            for (int k = 0; k < 3; ++k) visit(*part.Triangles[i]->Vertex[k], *mesh.Triangles[inReach[i]]->Vertex[k]);
    };
    Places former(part.Vertices.size());
    forEachCorner(
        [&](const MeshVertex& v, const MeshVertex& own) { former[v.TableIndex] = formerPlaces[own.TableIndex]; });
    const auto exchange = [&] {
        for (MeshVertex* const v : part.Vertices) std::swap(v->Position, former[v->TableIndex]);
    };
    exchange();
    const std::vector<Pair> formerCrossings = FindCrossings(part, progress);
    exchange();

    Retreat retreat(part, former);
    for (;;) {
        std::vector<Pair> made;
        std::ranges::set_difference(crossings, formerCrossings, std::back_inserter(made));
        bool hasMoved = false;
        for (const auto& [first, second] : made)
            for (const std::uint32_t t : {first, second}) hasMoved |= retreat.StepBack(*part.Triangles[t]);
        if (!hasMoved) break;
        retreat.UnfoldTriangles();
        crossings = FindCrossings(part, progress);
    }

    std::vector<Triangle*> changed;
    for (std::size_t i = 0; i < inReach.size(); ++i)
        if (std::ranges::any_of(part.Triangles[i]->Vertex, [&](auto* v) { return retreat.HasSteppedBack(v); }))
            changed.push_back(mesh.Triangles[inReach[i]]);
    {
        const MeshEdit edit(mesh, changed);
        forEachCorner([](const MeshVertex& v, MeshVertex& own) { own.Position = v.Position; });
    }
    for (const Triangle* const t : changed)
        for (MeshVertex* const v : t->Vertex) v->ResetCompressedNormal();
    mesh.UpdateCompressedNormal(GPolyhedron::NormalUpdate::MissingVertices);
}

}  // namespace kyl::Algo::MeshHealing::Details
