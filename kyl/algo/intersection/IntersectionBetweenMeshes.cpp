// The two octrees, walked together, tell which triangles of A come near B. Each of these is intersected with the
// triangles of B in its cells. Pairs in general position simply cross or don't (ClearCrossings.cpp); the segment of any
// other pair is judged by its surroundings (ContactSegment.cpp). What counts is merged into polylines. Segments below
// the accuracy have no direction to judge by: they are set aside, and only serve to bridge what gaps remain.
#include "kyl/algo/intersection/IntersectionBetweenMeshes.h"

#include <algorithm>
#include <cassert>
#include <functional>
#include <numbers>
#include <optional>

#include "kyl/algo/intersection/ClearCrossings_internal.h"
#include "kyl/algo/intersection/IntersectionBetweenMeshes_internal.h"
#include "kyl/data/extradata/MeshMeshIntersectionTriangleExtraData.h"
#include "kyl/data/line/MergeMultilines.h"
#include "kyl/data/primitive/TriangleParts_internal.h"
#include "kyl/data/surface/boolean/SliverTree_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/OptimStruct_internal.h"
#include "kyl/data/surface/SmallMesh_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/math/geometry/ContourProjection.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/math/geometry/TriangleIntersection.h"
#include "kyl/partition/IntersectingVoxelPairs.h"
#include "kyl/partition/RemainingPoints.h"
#include "kyl/partition/selection/SelectInto_internal.h"
#include "kyl/partition/selection/triangle/SelPrcTriTri.h"
#include "kyl/partition/triangle/TriangleTree_internal.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/table/TableCluster.h"

namespace kyl::Algo::Intersection {

using namespace Details;
using Data::Primitive::NextCorner;
using Data::Surface::Details::SliverTree;
using Math::Utility::s_AbsoluteAccuracy;
using Math::Utility::s_AbsoluteAccuracySquare;
using Partition::RemainingPoints;
using Partition::Octree3D::VoxOcExplo3D;
using Input = IntersectionBetweenMeshes_internal::Input;
using Output = IntersectionBetweenMeshes::Output;
using ExitCode = IntersectionBetweenMeshes::ExitCode;
using Segments = std::vector<ContactSegment>;

namespace {

// ---- The segments

// Deletes the normals that were kept on the triangles of a mesh.
class KeptNormalsScope {
public:
    explicit KeptNormalsScope(const Mesh& mesh) : m_Mesh(mesh) {}
    ~KeptNormalsScope() {
        m_Mesh.DeleteTriangleExtraData(General::GetFactoryTypeId<MeshMeshIntersectionTriangleExtraData>());
    }

private:
    Mesh m_Mesh;
};

std::vector<Triangle*> TrianglesNear(const VoxOcExplo3D& own, const VoxOcExplo3D& other, double accuracy) {
    using namespace Partition::Octree3D;
    std::vector<Triangle*> near;
    for (const auto& cells : CollectIntersectingVoxelPairs(own, other, nullptr, 2.0 * accuracy)) {
        const auto triangles = TriangleTree::TrianglesOf(std::as_const(*cells.first.voxel));
        near.insert(near.end(), triangles.begin(), triangles.end());
    }
    std::ranges::sort(near, {}, &Triangle::TableIndex);
    near.erase(std::unique(near.begin(), near.end()), near.end());
    return near;
}

// Polylines only know the absolute accuracy. That is much in small meshes, so their segments are kept enlarged.
class SegmentCollector {
public:
    ClearCrossings Clear;
    Segments Kept, Short;  // of the other pairs

    SegmentCollector(const Input& iParam, double enlargement)
        : Clear(enlargement),
          m_IsLenient(iParam.IncludeTangentContacts),
          m_IsBoolean(iParam.IsBooleanOperation),
          m_Enlargement(enlargement) {}

    void AddPair(Triangle& a, Triangle& b) {
        using Math::Intersection::TriangleContact;
        int edgeA = 0, edgeB = 0;
        const int common = Triangle::GetEdgeCommon(&a, edgeA, &b, edgeB, false);
        if (common != Triangle::CommonEdge::None) {
            const bool isCoplanar = GVector3().VectProdParal(KeptNormal(a), KeptNormal(b));
            if (common == Triangle::CommonEdge::SameWay && m_IsBoolean && !isCoplanar) return;
            Judge(a, b, {a.Corner(edgeA) * m_Enlargement, a.Corner(NextCorner(edgeA)) * m_Enlargement});
            if (isCoplanar) AddBordersOnEachOther(a, b);
            return;
        }
        if (Clear.AddPair(a, b)) return;
        ContactSegment segment;
        const int contact = Math::Intersection::IntTriTri(EnlargedCornersOf(a), EnlargedCornersOf(b), segment.data());
        if (contact == TriangleContact::Coplanar)
            AddBordersOnEachOther(a, b);
        else if (contact != TriangleContact::None)
            Add(a, b, segment);
    }

private:
    bool KeepsContacts() const { return m_IsLenient || m_IsBoolean; }
    std::array<GPointDouble, 3> EnlargedCornersOf(const Triangle& t) const {
        return {t.Corner(0) * m_Enlargement, t.Corner(1) * m_Enlargement, t.Corner(2) * m_Enlargement};
    }

    void Add(Triangle& a, Triangle& b, const ContactSegment& segment) {
        if ((segment[1] - segment[0]).SquareLength() > s_AbsoluteAccuracySquare)
            Judge(a, b, segment);
        else if (segment[0] != segment[1])
            Short.push_back(segment);
    }

    void Judge(Triangle& a, Triangle& b, const ContactSegment& segment) {
        const Contact contact = ClassifyContactSegment(a, b, {segment[0] / m_Enlargement, segment[1] / m_Enlargement},
                                                       m_IsLenient, s_AbsoluteAccuracy / m_Enlargement);
        if (contact >= Contact::Crossing || (contact != Contact::None && KeepsContacts())) Kept.push_back(segment);
    }

    // Where surfaces lie on each other, the area ends at a triangle that leaves the plane, which gives a segment by
    // itself; or at a free edge, which is looked for here.
    void AddBordersOnEachOther(Triangle& a, Triangle& b) {
        if (!KeepsContacts()) return;
        for (const auto& [own, other] : {std::pair(&a, &b), std::pair(&b, &a)}) {
            for (int j = 0; j < 3; ++j) {
                if (own->Neighbor[j]) continue;
                if (const std::optional<ContactSegment> piece = PieceOfEdgeOn(*own, j, *other)) Add(a, b, *piece);
            }
        }
    }

    std::optional<ContactSegment> PieceOfEdgeOn(Triangle& t, int edge, const Triangle& other) const {
        const GPointDouble start = t.Corner(edge) * m_Enlargement, end = t.Corner(NextCorner(edge)) * m_Enlargement;
        ContactSegment piece;
        const int count = Math::Projection::ProjLineContour(EnlargedCornersOf(other), &KeptNormal(t), start, end, false,
                                                            piece.data());
        // A sliver lies in the plane of any triangle along it, whose edges may be far away.
        const auto isOnEdge = [&](const GPointDouble& p) {
            return Math::Distance::SquareDistPtLine3D(p, start, end) <= s_AbsoluteAccuracySquare;
        };
        return count == 2 && std::ranges::all_of(piece, isOnEdge) ? std::optional(piece) : std::nullopt;
    }

    bool m_IsLenient, m_IsBoolean;
    double m_Enlargement;
};

// Finds the triangles of B that one of A may meet.
class Partners {
public:
    Partners(const VoxOcExplo3D& treeA, const VoxOcExplo3D& treeB, double accuracy) : m_TreeB(treeB) {
        // Where thousands of triangles meet in a vertex, all stand in one leaf.
        constexpr std::size_t Many = 500;
        bool hasCrowdedLeaf = false;
        treeB.voxel->ForEachLeaf([&](const Partition::Octree3D::VoxOctree3D& leaf) {
            hasCrowdedLeaf |= Partition::Octree3D::TriangleTree::TrianglesOf(leaf).size() > Many;
        });
        if (!hasCrowdedLeaf) return;
        m_OfB = TrianglesNear(treeB, treeA, accuracy);
        std::vector<std::uint32_t> numbers(m_OfB.size());
        std::iota(numbers.begin(), numbers.end(), 0u);
        constexpr double Margin = 10.0;  // in accuracies: what touches counts, too
        m_Slivers.emplace(
            numbers, [this](std::uint32_t i) { return CornersOf(*m_OfB[i]); }, Margin * accuracy);
    }

    template <class Visit>
    void ForEachNear(const Triangle& a, const Visit& visit) {
        using namespace Partition::Selection;
        if (m_Slivers) {
            m_Near.clear();
            m_Slivers->ForEach(SliverTree::Wanted::Near, CornersOf(a), [&](std::uint32_t i) { m_Near.push_back(i); });
            std::ranges::sort(m_Near, std::greater());  // the last first, as below: that decides which way a ring runs
            for (const std::uint32_t i : m_Near)
                if (m_OfB[i] != &a && !std::ranges::count(a.Neighbor, m_OfB[i])) visit(*m_OfB[i]);
            return;
        }
        SelPrcTriTri around(&a);
        m_Candidates.Clear();
        Select(m_TreeB, around, {.Selected = &m_Candidates});
        for (auto i = m_Candidates.size(); i-- > 0;) visit(*static_cast<Triangle*>(m_Candidates[i].m_Comp));
    }

private:
    const VoxOcExplo3D& m_TreeB;
    Partition::Selection::SelectedList m_Candidates;
    std::vector<Triangle*> m_OfB;
    std::optional<SliverTree> m_Slivers;
    std::vector<std::uint32_t> m_Near;
};

SegmentCollector CollectSegments(const Input& iParam, const std::vector<Triangle*>& ofA, Partners partners,
                                 double enlargement, Thermometer* progress) {
    const auto hasArea = [](Triangle& t) { return KeptNormal(t).IsValid(); };
    General::ThermProgress steps(progress, double(ofA.size()));
    SegmentCollector collector(iParam, enlargement);
    for (Triangle* const a : ofA) {
        steps.Progress(1.0, ProgressMode::Increment);
        if (!hasArea(*a)) continue;
        partners.ForEachNear(*a, [&](Triangle& b) {
            if (hasArea(b)) collector.AddPair(*a, b);
        });
    }
    return collector;
}

// ---- The polylines

// A segment along an edge is found from the triangles on both sides.
std::vector<Multiline> WithoutRepeats(const Segments& segments) {
    std::vector<GPointDouble> middles;
    for (const auto& [p, q] : segments) middles.push_back(0.5 * (p + q));
    const RemainingPoints tree(middles);
    std::vector<Multiline> lines;
    for (std::uint32_t i = 0; i < segments.size(); ++i) {
        const GPointDouble &p = segments[i][0], &q = segments[i][1];
        bool isRepeat = false;
        tree.ForEachWithin(tree[i], s_AbsoluteAccuracySquare, [&](std::uint32_t other, double) {
            const auto& [r, s] = segments[other];
            isRepeat |= other < i && ((p.IsEqual(r) && q.IsEqual(s)) || (p.IsEqual(s) && q.IsEqual(r)));
        });
        if (!isRepeat) lines.push_back({p, q});
    }
    return lines;
}

// Short segments, each to be taken once. Segment i has the ends 2i and 2i + 1.
class Bridges {
public:
    explicit Bridges(const Segments& segments) : m_Ends(EndsOf(segments)) {}

    // The far end of the segment that starts nearest to p, within the accuracy.
    std::optional<GPointDouble> TakeFrom(const GPointDouble& p) {
        std::optional<std::uint32_t> nearest;
        double least = s_AbsoluteAccuracySquare;
        m_Ends.ForEachWithin(p, s_AbsoluteAccuracySquare, [&](std::uint32_t end, double square) {
            if (square < least) nearest = end, least = square;
        });
        if (!nearest) return std::nullopt;
        m_Ends.Remove(*nearest);
        m_Ends.Remove(*nearest ^ 1);
        return m_Ends[*nearest ^ 1];
    }

private:
    static std::vector<GPointDouble> EndsOf(const Segments& segments) {
        std::vector<GPointDouble> ends;
        for (const ContactSegment& segment : segments) ends.insert(ends.end(), segment.begin(), segment.end());
        return ends;
    }

    RemainingPoints m_Ends;
};

// Of the neighbouring points i and i + 1, the one that the polyline runs straighter without.
unsigned LessNeeded(const Multiline& line, unsigned i) {
    const unsigned count = line.GetPointCount();
    const bool endsLine = i + 2 == count;
    if (line[i] == line[i + 1] || (endsLine && !line.IsClosed())) return i;
    const GVector3 step = (line[i + 1] - line[i]).Normalized();
    const GVector3 before = (line[i] - line[i > 0 ? i - 1 : count - 2]).Normalized();
    const GVector3 after = (line[endsLine ? 1 : i + 2] - line[i + 1]).Normalized();
    return Dot(after, step) >= Dot(before, step) ? i : i + 1;
}

void RemoveTinySteps(Multiline& line) {
    for (unsigned i = line.IsClosed() ? 0 : 1; i + 1 < line.GetPointCount();)
        if (!line[i].IsEqual(line[i + 1]) || !line.RemoveAt(LessNeeded(line, i))) ++i;
}

// Where a mesh has several edges below the accuracy one after the other, a ring would stay open there.
void BridgeGaps(std::vector<Multiline>& lines, const Segments& shortOnes) {
    constexpr double RefuseNoPoint = -1.0;
    if (shortOnes.empty()) return;
    Bridges bridges(shortOnes);
    for (Multiline& line : lines) {
        if (line.IsClosed()) continue;
        const unsigned count = line.GetPointCount();
        while (const auto p = bridges.TakeFrom(line.GetFirstPoint())) line.InsertFront(*p, RefuseNoPoint);
        while (const auto p = bridges.TakeFrom(line.GetLastPoint())) line.InsertBack(*p, RefuseNoPoint);
        if (line.GetPointCount() == count) continue;
        if (!line.IsClosed() && line.GetFirstPoint().IsEqual(line.GetLastPoint())) line.Close();
        RemoveTinySteps(line);
    }
}

Result<Output, ExitCode> Run(const Input& iParam) {
    using Data::Surface::Details::EnlargementOf;
    DebugTool::Dump().Mesh("IntersectionBetweenMeshes_internal_MeshA", iParam.MeshA);
    DebugTool::Dump().Mesh("IntersectionBetweenMeshes_internal_MeshB", iParam.MeshB);
    if (iParam.MeshA.IsEmpty() || iParam.MeshB.IsEmpty()) return {{}, ExitCode::EmptyMesh};
    const double enlargement = std::max(EnlargementOf(CoreOf(iParam.MeshA)), EnlargementOf(CoreOf(iParam.MeshB)));
    const double accuracy = s_AbsoluteAccuracy / enlargement;

    ProgressStages progress(iParam.ProgressBar, {1, 8, 1});
    Thermometer* const preparing = progress.Next();
    for (const Mesh& mesh : {iParam.MeshA, iParam.MeshB})
        Data::Surface::Details::OptimStructWithProgress(CoreOf(mesh), preparing);
    const VoxOcExplo3D treeA = Partition::Octree3D::ConstructVoxOcExplo3D(iParam.MeshA);
    const VoxOcExplo3D treeB = Partition::Octree3D::ConstructVoxOcExplo3D(iParam.MeshB);
    const std::vector<Triangle*> near = TrianglesNear(treeA, treeB, accuracy);
    if (near.empty()) return {{}, ExitCode::Success};

    const KeptNormalsScope normalsA(iParam.MeshA), normalsB(iParam.MeshB);
    SegmentCollector segments =
        CollectSegments(iParam, near, Partners(treeA, treeB, accuracy), enlargement, progress.Next());

    progress.Next();
    std::vector<Multiline> lines = WithoutRepeats(segments.Kept);
    for (const std::vector<GPointDouble>& chain : segments.Clear.GetChains()) {
        assert(chain.size() > 1);
        if (!chain.front().IsEqual(chain.back()) || chain.size() > 3)
            lines.emplace_back(chain);
        else if (chain.front() != chain.back())
            segments.Short.push_back({chain.front(), chain.back()});
    }
    if (lines.size() > 1) {
        // Ends may be off by the accuracy along each axis.
        auto [merged, code] = Fusion::MergeMultilines::Compute({lines, std::numbers::sqrt3 * s_AbsoluteAccuracy});
        if (code != Fusion::MergeMultilines::ExitCode::Success) return {{}, ExitCode::ExceptionCaught};
        lines = std::move(merged.Multilines);
    }
    BridgeGaps(lines, segments.Short);
    if (enlargement != 1.0)
        for (Multiline& line : lines) line.Transform(Math::Utility::EnlargedBy(1.0 / enlargement));
    return {{std::move(lines)}, ExitCode::Success};
}

}  // namespace

Result<Output, ExitCode> IntersectionBetweenMeshes_internal::Compute(const Input& iParam) {
    KYL_TRACE(iParam.MeshA, iParam.MeshB, iParam.IncludeTangentContacts, iParam.IsBooleanOperation, iParam.ProgressBar);
    return RunAlgorithm(ExitCode::ExceptionCaught, Run, iParam);
}

Result<Output, ExitCode> IntersectionBetweenMeshes::Compute(const Input& iParam) {
    return IntersectionBetweenMeshes_internal::Compute(
        {iParam.MeshA, iParam.MeshB, iParam.IncludeTangentContacts, iParam.ProgressBar, false});
}

}  // namespace kyl::Algo::Intersection
