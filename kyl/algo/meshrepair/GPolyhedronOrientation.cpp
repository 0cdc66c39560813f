// Meshes are oriented alike one after the other, that with the most evidence first. Once a mesh is settled, each of its
// free edges looks for the nearest triangle of another mesh, and votes on that mesh: with its length where two borders
// run side by side, and a tenth as strongly by the normals elsewhere.
#include <set>
#include <unordered_map>

#include "kyl/algo/polish/reorganize/iS3_ReorgInfoTri.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/primitive/TriangleParts_internal.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/partition/selection/SelectInto_internal.h"
#include "kyl/partition/selection/triangle/SelPrcTriLin.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"
#include "kyl/platform/Progress.h"

namespace kyl::Data::Surface {

using Multithread::TBBHelper::MakeBlockedRange;
using Multithread::TBBHelper::ParallelForEach;
using Primitive::NextCorner;
using Primitive::PreviousCorner;

namespace {

constexpr double ParallelEdges = 0.9999, ParallelFaces = 0.999;  // cosines
constexpr double Slanted = 0.7;          // 45 degrees: of faces that meet at more, borders tell though they are ragged
constexpr double WeightOfNormals = 0.1;  // against the votes of borders that run side by side

// The edge nearest to a segment; among equals a free one that is parallel to it.
int NearestEdge(const Triangle& t, const GPointDouble& a, const GPointDouble& b) {
    // Squared like the distances. Edges that meet in the nearest corner are equally far but for
    // rounding, which must not choose between them.
    const double margin = Math::Utility::s_AbsoluteAccuracySquare;
    int nearest = 0;
    double bestSquare = NoLimit, bestCosine = 0.0;
    for (int k = 0; k < 3; ++k) {
        const double square = Math::Distance::SquareDistLine3D(a, b, t.Corner(k), t.Corner(NextCorner(k)));
        // An edge with a neighbour gets 0 and so can't win a tie against an earlier one; it has to
        // be clearly nearer.
        const double cosine = t.Neighbor[k] ? 0.0 : std::abs(Dot(EdgeOf(t, k).Normalized(), (b - a).Normalized()));
        if (square <= bestSquare - margin ||
            (square < bestSquare + margin && cosine > std::max(ParallelEdges, bestCosine)))
            nearest = k, bestSquare = square, bestCosine = cosine;
    }
    return nearest;
}

// What a free edge says about a triangle near it: above 0 when they are oriented alike.
double Vote(const Triangle& t, int edge, const Triangle& other) {
    const GPointDouble& a = t.Corner(edge);
    const GVector3 direction = EdgeOf(t, edge).Normalized(), normal = t.GetNormal(1);
    const double facing = Dot(normal, other.GetNormal(1));
    const int near = NearestEdge(other, a, t.Corner(NextCorner(edge)));
    if (!other.Neighbor[near]) {
        // Normal cross direction points into the triangle, as z cross x is y. A positive product
        // puts the far corner of the other triangle on this side of the border, so the two lie
        // over each other instead of continuing one another.
        const bool overlaps = Dot(other.Corner(PreviousCorner(near)) - a, Cross(normal, direction)) > 0.0;
        if (overlaps && std::abs(facing) > ParallelFaces) return WeightOfNormals * facing;
        GVector3 border = EdgeOf(other, near);
        const double length = border.Normalize(), cosine = Dot(border, direction);
        // Faces at 90 degrees have a facing of 0, and 0.7 is enough for their borders; faces in
        // one plane need 0.9999.
        if (std::abs(cosine) > (std::abs(facing) < Slanted ? Slanted : ParallelEdges))
            return cosine < 0.0 ? length : -length;
    }
    // An edge of length 2 near a face turned by 60 degrees votes 0.1 * 2 * 0.5 = 0.1; at a right
    // angle the vote is 0 and adds no evidence.
    return WeightOfNormals * EdgeOf(t, edge).Length() * facing;
}

struct Evidence {
    double agreement = 0.0, disagreement = 0.0;  // with the orientation that the mesh came with
    bool isInverted = false;

    double Total() const { return agreement + disagreement; }
    // Votes are cast on the mesh as it is now. Once it is inverted, a vote of +2 agrees with the
    // inverted state and is booked as disagreement 2.
    void Add(double vote) { ((vote >= 0.0) != isInverted ? agreement : disagreement) += std::abs(vote); }
};

// The triangles of several meshes in one octree, which is built when the first edge asks.
class JointSearch {
public:
    // Null meshes are skipped. The box must hold all corners before the tolerance is taken from
    // it: a diagonal of 10 gives 0.02.
    JointSearch(const std::vector<GPolyhedron*>& meshes, double tolerance) {
        for (const GPolyhedron* const mesh : meshes)
            if (mesh) m_Triangles.insert(m_Triangles.end(), mesh->Triangles.begin(), mesh->Triangles.end());
        for (const Triangle* const t : m_Triangles)
            for (int k = 0; k < 3; ++k) m_Box.Update(t->Corner(k));
        m_Tolerance = tolerance > 0.0 ? tolerance : m_Box.GetDiagonalLength() / 500.0;
    }
    std::size_t GetTriangleCount() const { return m_Triangles.size(); }

    const Triangle* OfAnotherMeshNear(const Triangle& t, int edge) {
        if (!m_Octree.GetFirstVoxel()) m_Octree.Init(m_Triangles, m_Box, nullptr, nullptr);
        Partition::Selection::SelPrcTriLin search(t.Corner(edge), t.Corner(NextCorner(edge)), false, nullptr, 0,
                                                  t.Owner, m_Tolerance);
        Partition::Selection::SelectedComp best;
        Select({m_Octree.GetSize(), 0.0, m_Octree.GetCenter(), m_Octree.GetFirstVoxel()}, search, {.Best = &best});
        return static_cast<const Triangle*>(best.m_Comp);
    }

private:
    std::vector<Triangle*> m_Triangles;
    Primitive::GBBox m_Box;
    double m_Tolerance;
    Primitive::TriangleSearchOctree m_Octree;
};

}  // namespace

void MeshCore::Invert(short what) {
    EndBuilding(/*cancel=*/false);
    ParallelForEach(MakeBlockedRange(Triangles), [what](Triangle* t) {
        // Just the bit for normals is passed on from the caller; texture coordinates are included
        // even when the argument is 0.
        if (t) t->Invert(static_cast<short>((what & InvertTriangleNormals) | Triangle::InvertPart::TextureCoordinates));
    });
    if (!(what & (InvertVertexNormals | InvertScanningDirections))) return;
    ParallelForEach(MakeBlockedRange(Vertices), [what](MeshVertex* v) {
        if (v && what & InvertVertexNormals) v->InvertCompressedNormal();
        if (v && what & InvertScanningDirections) v->ScanningDirectionReverse();
    });
}

// The first mesh, unless null, is the reference: with all evidence at 0 it is taken first and
// keeps its orientation. The results may be null; with fewer than two meshes they are left
// unwritten.
int GPolyhedron::Orient_Private(std::vector<GPolyhedron*>& meshes, short* results, Thermometer* progress,
                                double tolerance) {
    if (meshes.size() < 2) return 0;
    JointSearch search(meshes, tolerance);
    General::ThermProgress steps(progress, double(search.GetTriangleCount()));
    std::vector<Evidence> evidence(meshes.size());
    std::unordered_map<const GPolyhedron*, std::size_t> positions;
    // Totals of 3 and 5 are held as -3 and -5, so begin() has the most evidence, and among equals
    // the lowest position.
    std::set<std::pair<double, std::size_t>> waiting;  // the negated evidence, and the position
    for (std::size_t i = 0; i < meshes.size(); ++i)
        if (meshes[i] && positions.try_emplace(meshes[i], i).second) waiting.emplace(0.0, i);

    bool isAnyGuessed = false;
    while (!waiting.empty()) {
        const std::size_t i = waiting.extract(waiting.begin()).value().second;
        isAnyGuessed |= i != 0 && evidence[i].Total() == 0.0;
        // On a tie the mesh stays as it is. The turn has to come before its edges vote, since they
        // vote with its normals and edge directions.
        evidence[i].isInverted = evidence[i].disagreement > evidence[i].agreement;
        if (evidence[i].isInverted)
            meshes[i]->Invert(InvertTriangleNormals | InvertVertexNormals | InvertScanningDirections);
        for (const Triangle* const t : meshes[i]->Triangles) {
            steps.Progress(1.0, ProgressMode::Increment);
            for (int k = 0; k < 3; ++k) {
                const Triangle* const other = t->Neighbor[k] ? nullptr : search.OfAnotherMeshNear(*t, k);
                if (!other) continue;
                // Throws when the Owner of a triangle isn't one of the listed meshes.
                const std::size_t j = positions.at(other->Owner);
                // The key holds the evidence, so the entry must leave the set before the sum
                // changes, or it couldn't be found again. A settled mesh isn't put back, which
                // lets the loop end, but its evidence still grows and can become contested.
                const bool isWaiting = waiting.erase({-evidence[j].Total(), j}) > 0;
                evidence[j].Add(Vote(*t, k, *other));
                if (isWaiting) waiting.emplace(-evidence[j].Total(), j);
            }
        }
    }

    int overall = 0;
    for (std::size_t i = 0; i < meshes.size(); ++i) {
        const Evidence& e = evidence[i];
        const int code = (e.isInverted ? OrientResult::Inverted : 0) |
                         (e.agreement > 0.0 && e.disagreement > 0.0 ? OrientResult::Contested : 0);
        overall |= code;
        if (results) results[i] = short(i != 0 && e.Total() == 0.0 ? OrientResult::NoEvidence : code);
    }
    // One mesh settled without a vote makes the whole answer NoEvidence; the other bits are then
    // found just in the results.
    return isAnyGuessed ? OrientResult::NoEvidence : overall;
}

// Unfolds a triangle that faces against all three neighbours, by switching the edge to a neighbour
// that it lies on. The records, when given, must point to a Record::Table, as they are cast
// without a check.
int GPolyhedron::CorrectFacetOrientation(Triangle& t, void* records, short option) {
    using Record = Algo::Polish::iS3_ReorgInfoTri;
    using Flag = GPolyhedron2::SwitchFlag;
    constexpr unsigned short KeepOctree = Flag::KeepOctree,
                             KeepOctreeOutsideRecords = KeepOctree | Flag::UnlessWithScratch;
    const auto normalOf = [records](const Triangle* of) {
        return records && Record::Of(of) ? Record::Of(of)->Normal : of->GetNormal(0);
    };
    // Just the sign counts, so the normals may have any length. Past this loop all three
    // neighbours exist, which the search for the edge relies on.
    for (const Triangle* const n : t.Neighbor)
        if (!n || Dot(normalOf(n), normalOf(&t)) > 0.0) return FacetCorrection::NotFolded;

    // Edge k joins corner k to the next one, so the corner tested is the one opposite to it.
    int edge = 0;
    while (edge < 3 && !t.Neighbor[edge]->ContainsPoint(t.Corner(PreviousCorner(edge)))) ++edge;
    Triangle* const under = edge < 3 ? t.Neighbor[edge] : nullptr;
    const unsigned short flags = option == 0 ? 0 : records ? KeepOctreeOutsideRecords : KeepOctree;
    if (!under || GPolyhedron2::SwitchEdge(&t, under, flags) != GPolyhedron2::SwitchResult::Done)
        return FacetCorrection::Impossible;
    if (!records) return FacetCorrection::Switched;

    // Triangles take part in the caller's work, and are out of the octree, as long as one of their corners does.
    for (Triangle* const changed : {&t, under}) {
        if (std::none_of(changed->Vertex, changed->Vertex + 3, [](const MeshVertex* v) { return v->Scratch; })) {
            changed->Scratch = nullptr;
            continue;
        }
        if (!Record::Of(changed)) {
            Record::NewInTable(*static_cast<Record::Table*>(records), changed);
            auto* const octree = changed->Owner ? changed->Owner->OptimStruct(Operation::Get, WaitMode::Wait) : nullptr;
            if (octree) octree->RemoveTriangle(changed);
        }
        // The switch has changed the corners, so a record that was there before is out of date
        // too.
        Record::Of(changed)->RecomputeFromTriangle(*changed, true);
    }
    return FacetCorrection::Switched;
}

}  // namespace kyl::Data::Surface
