// Where a motion would turn triangles over, their inner vertices are removed before anything moves. That leaves larger
// triangles, which may turn over in their turn, so it is done again and again.
#include <numbers>

#include "kyl/algo/polish/reorganize/ReorganizeAlgo.h"
#include "kyl/data/primitive/LargeFan_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/MeshOperations_internal.h"
#include "kyl/platform/Exception.h"
#include "kyl/platform/Progress.h"

namespace kyl::Data::Surface {

using Primitive::NextCorner;

namespace {

using Option = GPolyhedron::VertexRemovalOption;
using Motion = std::function<GPointDouble(const MeshVertex&)>;

constexpr int MostIdlePasses = 20;  // in a row that mend links but remove no vertex
constexpr unsigned Carefully = Option::FlipAfterwards | Option::AlsoOnBorders;
constexpr unsigned ByForce = Carefully | Option::ReverseNormalsIfNeeded;
constexpr General::ThermoMode OfWhatIsLeft = 1;

// The table indices of the inner vertices of the triangles that would turn over, the highest first.
std::vector<std::uint32_t> FindCandidates(const GPolyhedron& mesh, const Motion& destination) {
    struct Moved {
        GPointDouble Position;
        bool IsOnBorder = false, Turns = false;
    };
    std::vector<Moved> moved;
    moved.reserve(mesh.Vertices.size());
    for (const MeshVertex* const v : mesh.Vertices) moved.push_back({destination(*v)});
    for (const Triangle* const t : mesh.Triangles) {
        const auto at = [&](int corner) -> Moved& { return moved.at(t->Vertex[corner]->TableIndex); };
        const auto normal = Cross(at(1).Position - at(0).Position, at(2).Position - at(1).Position);
        const bool turns = Dot(normal, t->GetNormal(0)) < 0.0;
        for (int k = 0; k < 3; ++k) {
            at(k).Turns |= turns;
            if (!t->Neighbor[k]) at(k).IsOnBorder = at(NextCorner(k)).IsOnBorder = true;
        }
    }
    std::vector<std::uint32_t> candidates;
    for (std::uint32_t i = mesh.Vertices.size(); i-- > 0;)
        if (moved[i].Turns && !moved[i].IsOnBorder) candidates.push_back(i);
    return candidates;
}

// One pass. A removed vertex stays in the table, without a triangle.
class Removals {
public:
    explicit Removals(GPolyhedron& mesh) : m_Mesh(mesh) {}

    // False after an exception, which is reported. A requested stop goes to the caller.
    bool Run(const std::vector<std::uint32_t>& candidates, General::ThermProgress& progress) {
        std::vector<std::uint32_t> refused;
        for (const std::uint32_t i : candidates) {
            // One with thousands of triangles hands them over to the next vertex, which then takes as long. So it comes
            // last: once the vertices around it are gone, it has fewer.
            const bool canWait = UsedVertex(i) && Primitive::HasLargeFan(*UsedVertex(i)->TriUsing, UsedVertex(i));
            const Outcome outcome = canWait ? Outcome::Kept : Remove(i, Carefully);
            if (outcome == Outcome::Failed) return false;
            if (outcome != Outcome::Gone) refused.insert(canWait ? refused.begin() : refused.end(), i);
            progress.Progress(1, ProgressMode::Increment);
        }
        for (; !refused.empty(); refused.pop_back()) {
            const Outcome outcome = Remove(refused.back(), ByForce);
            if (outcome == Outcome::Failed) return false;
            if (outcome == Outcome::LostInRepair) break;
        }
        return true;
    }

    bool HasChangedMesh() const { return m_HasChangedMesh; }

private:
    enum class Outcome { Gone, Kept, LostInRepair, Failed };

    MeshVertex* UsedVertex(std::uint32_t i) const {
        MeshVertex* const v = i < m_Mesh.Vertices.size() ? m_Mesh.GetVertices()[i] : nullptr;
        return v && v->TriUsing ? v : nullptr;
    }

    Outcome Remove(std::uint32_t i, unsigned options) try {
        const auto remove = [options](MeshVertex& v) { return RemoveVertexForShape(v, options); };
        if (!UsedVertex(i)) return Outcome::Gone;
        int result = remove(*UsedVertex(i));
        if (result == GPolyhedron::VertexRemovalResult::BrokenLinks && m_Mesh.BadLinkRepair(true) != 0) {
            m_HasChangedMesh = true;
            m_Mesh.UpdateTriUsing();
            if (!UsedVertex(i)) return Outcome::LostInRepair;
            result = remove(*UsedVertex(i));
        }
        m_HasChangedMesh |= result == GPolyhedron::VertexRemovalResult::Removed;
        return result == GPolyhedron::VertexRemovalResult::Removed ? Outcome::Gone : Outcome::Kept;
    } catch (...) {
        HandleException();
        return Outcome::Failed;
    }

    GPolyhedron& m_Mesh;
    bool m_HasChangedMesh = false;
};

void Reorganise(GPolyhedron& mesh, Thermometer* progress) {
    using Algo = Algo::Polish::ReorganizeAlgo<IteratorDetails::MeshRangeImpl<Triangle, 0>>;
    Thermometer share(1.0, OfWhatIsLeft, progress);
    Algo::InOut all{mesh.GetTriangles()};
    Algo::Compute({.MaxIteration = 1,
                   .NeighborLevel = 0,
                   .MinTriangleAngle = Unit::Radian(std::numbers::pi / 30000.0),
                   .Thermo = &share},
                  all);
}

}  // namespace

int GPolyhedron::RemoveInvertedTriangles(GPolyhedron& mesh, const Motion& destination, bool reorganise,
                                         Thermometer* progress) {
    const MeshEdit edit(mesh, MeshEdit::Octree::Drop);
    mesh.UpdateTriUsing(DeleteUnused);
    for (int idlePasses = 0; idlePasses < MostIdlePasses;) {
        const std::uint32_t count = mesh.Vertices.size();
        Thermometer share(double(0.4f), OfWhatIsLeft, progress);
        General::ThermProgress steps(&share, count);
        Removals removals(mesh);
        if (!removals.Run(FindCandidates(mesh, destination), steps)) return 1;
        if (!removals.HasChangedMesh()) break;  // the next pass would do the same
        mesh.UpdateTriUsing(DeleteUnused);
        idlePasses = mesh.Vertices.size() == count ? idlePasses + 1 : 0;
    }
    if (reorganise) Reorganise(mesh, progress);

    for (MeshVertex* const v : mesh.Vertices) v->Position = destination(*v);
    return 0;
}

}  // namespace kyl::Data::Surface
