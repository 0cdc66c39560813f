#include "kyl/algo/polish/TriangleSplit.h"

#include <algorithm>
#include <optional>

#include "kyl/algo/projection/ProjectPointOnMesh.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/data/primitive/VDoublet.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/insertion/iS3_VoroAnalyser_internal.h"
#include "kyl/data/surface/insertion/LocalRemeshing_internal.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/partition/Cells.h"
#include "kyl/partition/segment/VoxBaseSegment3D.h"
#include "kyl/partition/VoxOctree3D.h"

namespace kyl::Algo::Polish {

using Data::Primitive::NextCorner;
using Partition::Segment::Segment3D;

namespace {

constexpr double WidestFold = double(-0.996f);

bool IsInner(const Triangle& t, int edge) { return t.Neighbor[edge] && t.Neighbor[edge]->IsSelected(); }

bool HasSegmentNearer(const Partition::Octree3D::VoxOctree3D* node, const Partition::Cell<3>& cell,
                      const GPointDouble& p, double distance) {
    if (!node || (p - cell.Centre).MaxAbs() > 2.0 * cell.Quarter + distance) return false;
    if (node->IsInternal()) {
        for (int i = 0; i < 8; ++i)
            if (HasSegmentNearer(node->children[i], cell.Child(i), p, distance)) return true;
        return false;
    }
    for (std::uint32_t i = 0; i < node->tables[0].size(); ++i) {
        const auto& segment = *static_cast<const Segment3D*>(node->tables[0][i]);
        if (Math::Distance::SquareDistPtLine3D(p, segment.P0, segment.P1) < distance * distance) return true;
    }
    return false;
}

Matrix3x3 FrameAt(const Triangle& t, int edge) {
    Matrix3x3 frame;
    t.NormaleOnEdge(edge, 4, &frame, nullptr, WidestFold);
    return frame;
}

// One side of the edge that is split, and the triangles there that make way.
struct Side {
    Triangle* Tri;
    int Edge;
    Matrix3x3 Frame;
    Data::Primitive::VDoublet Region = {};
    Triangle *First = nullptr, *Last = nullptr;  // of the new ones: at the edge's end, and at its start

    bool Analyse(MeshVertex& v, int depth, double cosineLimit) {
        const GVector3 normal = std::as_const(*Tri).GetNormal(1);
        Region = Tri->Owner->AnaVoro(depth, nullptr, v, &Frame, Tri, Tri->Vertex[NextCorner(Edge)], Tri->Vertex[Edge],
                                     /*retry=*/1, &normal, cosineLimit, /*attrib=*/0,
                                     Data::Surface::ContourAttribMode::InternalFlags);
        return !Region.Records.empty();
    }

    bool Touches(const Side& other) const {
        for (const auto& own : Region.Records)
            for (const auto& record : other.Region.Records)
                if (own.Vertex == record.Vertex) return true;
        return false;
    }

    void Remesh(MeshVertex& v, bool isSharp) {
        const bool isSelected = Tri->IsSelected();
        const GVector3 normal = Frame.Row(2);
        Region.Records.push_front({Tri->Vertex[NextCorner(Edge)], 1, nullptr, Region.OuterTriangle});
        Region.Records.push_back({Tri->Vertex[Edge], 1, Tri, nullptr});
        Data::Surface::GPolyhedron2::RemeshContour(*Tri->Owner, Region.Records, v, First, Last, &normal, nullptr);
        First->SetAttribEdge(2, isSharp);
        Last->SetAttribEdge(1, isSharp);
        for (Triangle* const t : {First, Last})
            if (!isSelected) t->Flags &= ~Triangle::SelectedFlag;
    }
};

}  // namespace

TriangleSplit::TriangleSplit(double maximumLength, double cosineLimit, bool splitFree)
    : m_SquareMaximum(maximumLength * maximumLength), m_CosineLimit(cosineLimit), m_SplitFree(splitFree) {}

TriangleSplit::~TriangleSplit() = default;

void TriangleSplit::SetTargetSurface(const Mesh& mesh) {
    m_Target = mesh.Clone();
    m_Target.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
}

void TriangleSplit::SetupBordersConstraints(const Mesh& mesh, const std::vector<Data::Line::Multiline>& lines) {
    std::vector<Segment3D> segments;
    for (const Triangle* const t : mesh.GetTriangles())
        for (int k = 0; k < 3 && !m_SplitFree && t->IsSelected(); ++k)
            if (!IsInner(*t, k)) segments.emplace_back(t->Corner(k), t->Corner(NextCorner(k)));
    for (const Data::Line::Multiline& line : lines)
        for (unsigned i = 1; i < line.GetPointCount(); ++i) segments.emplace_back(line[i - 1], line[i]);

    std::vector<Segment3D*> pointers;
    for (Segment3D& segment : segments) pointers.push_back(&segment);
    if (!pointers.empty()) m_Borders = std::make_unique<Partition::Segment::VoxBaseSegment3D>(pointers);
}

bool TriangleSplit::GetEdgesSquareLengths(const Triangle& t, SquareLengths& lengths) const {
    const auto isNew = [&](int corner) {
        return m_Pass != 0 && reinterpret_cast<std::uintptr_t>(t.Vertex[corner]->Scratch) == m_Pass;
    };
    bool isWaiting = false;
    for (int k = 0; k < 3; ++k) {
        lengths[k] = m_SplitFree || IsInner(t, k) ? (t.Corner(NextCorner(k)) - t.Corner(k)).SquareLength() : 0.0;
        if (isNew(k) || isNew(NextCorner(k))) isWaiting |= std::exchange(lengths[k], 0.0) > m_SquareMaximum;
    }
    return isWaiting;
}

short TriangleSplit::GetEdgeToInvestigate(const SquareLengths& lengths) const {
    const auto longest = std::max_element(lengths.begin(), lengths.end());
    return *longest > m_SquareMaximum ? short(longest - lengths.begin()) : short(-1);
}

GPointDouble TriangleSplit::GetNewVertexCoordinates(const Triangle& t, int edge) const {
    using Projection::ProjectPointOnMesh;
    const GPointDouble middle = (t.Corner(edge) + t.Corner(NextCorner(edge))) * 0.5;
    if (m_Target.IsEmpty()) return middle;
    const auto foot = ProjectPointOnMesh::Compute({m_Target, middle});
    return foot.ExitCode == ProjectPointOnMesh::ExitCode::Success ? foot.Output.ProjectedPoint : middle;
}

bool TriangleSplit::IsNewVertexAccepted(const GPointDouble& p) const {
    if (!p.IsValid()) return false;
    return !m_Borders || !HasSegmentNearer(m_Borders->Root, {m_Borders->Centre, m_Borders->Side / 4}, p,
                                           0.5 * std::sqrt(m_SquareMaximum));
}

bool TriangleSplit::SplitTriangleEdge(Triangle* t, short edge) {
    const GPointDouble place = GetNewVertexCoordinates(*t, edge);
    Triangle* const n = t->Neighbor[edge];
    const int back = Data::Surface::EdgeBack(*t, edge);
    if (!IsNewVertexAccepted(place) || (n && back < 0)) return false;

    auto v = std::make_unique<MeshVertex>(place);
    const bool isSharp = t->GetAttribEdge(edge) != 0;
    Side near{t, edge, FrameAt(*t, edge)};
    std::optional<Side> far;
    if (n) far = {n, back, isSharp ? FrameAt(*n, back) : near.Frame};
    // Where the mesh is hardly larger than they are, the two regions may meet behind the edge's ends.
    const auto analyse = [&](int depth) {
        return near.Analyse(*v, depth, m_CosineLimit) &&
               (!far || (far->Analyse(*v, depth, m_CosineLimit) && !far->Touches(near)));
    };
    if (!analyse(GPolyhedron::UsualDepth) && !analyse(0)) return false;

    t->Owner->Vertices.RecordNewElm(v.get());
    MeshVertex& added = *v.release();
    added.Scratch = reinterpret_cast<void*>(m_Pass);
    near.Remesh(added, isSharp);
    if (!far) return true;
    far->Remesh(added, isSharp);
    Data::Surface::Link(near.First, 2, far->Last, 1);
    Data::Surface::Link(near.Last, 1, far->First, 2);
    return true;
}

}  // namespace kyl::Algo::Polish
