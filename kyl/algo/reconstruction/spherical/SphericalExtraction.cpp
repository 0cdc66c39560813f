// Triangles are rejected by the alpha-shape test and by their length. A single outlier, or a sliver among sound
// triangles, then leaves a hole of three or four edges: these are noted while the links of the whole mesh still tell
// them, count as surface when small pieces are sought, and are closed in the copy.
#include "kyl/algo/reconstruction/spherical/SphericalExtraction_internal.h"

#include <algorithm>
#include <array>
#include <optional>

#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/FloodTriangles.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/volume/KylContTriExtList.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/math/geometry/Circles.h"
#include "kyl/math/GSolidAngle.h"
#include "kyl/math/Matrix3x3.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Reconstruction::Details {

using Data::Primitive::NextCorner;
using Data::Surface::FloodTriangles;
using Data::Surface::KylContTriExtCell;
using Data::Surface::KylContTriExtList;
using Selection::Details::iS3_AlphaShapeTri;
using Records = iS3_AlphaShapeTri::Records;

namespace {

constexpr std::size_t LargestHole = 4;  // edges; with more, it stays open

struct Hole {
    KylContTriExtList Contour;      // runs as the rejected triangles do; each cell has the kept one across its edge
    std::vector<Triangle*> Region;  // the rejected triangles
};

void Reject(const GPolyhedron& mesh, Records& records, const SphericalCriteria& criteria, Thermometer* progress) {
    if (criteria.Alpha != 0.0) iS3_AlphaShapeTri::ComputeAlphaShape(mesh, criteria.Alpha, records, progress);
    for (iS3_AlphaShapeTri& record : records) {
        const bool isLong = criteria.MaxLength > 0.0 && record.MaxEdgeLength > criteria.MaxLength;
        const bool isShort = record.MaxEdgeLength < criteria.KeepLength;
        record.Rejected = !isShort && (isLong || (criteria.Alpha != 0.0 && record.Rejected));
    }
}

// ---- Holes

// False when the region is no hole to fill: it reaches a border of the mesh, or its edges are too many, too long or not
// one ring.
bool TraceContour(Hole& hole, const Records& records, double maxLength) {
    struct Edge {
        MeshVertex *From, *To;
        Triangle* Kept;
    };
    std::vector<Edge> edges;
    for (const Triangle* const t : hole.Region) {
        for (int k = 0; k < 3; ++k) {
            if (!t->Neighbor[k]) return false;
            if (records[t->Neighbor[k]->TableIndex].Rejected) continue;
            const bool isLong = maxLength > 0.0 && (t->Corner(NextCorner(k)) - t->Corner(k)).Length() > maxLength;
            if (isLong || edges.size() == LargestHole) return false;
            edges.push_back({t->Vertex[k], t->Vertex[NextCorner(k)], t->Neighbor[k]});
        }
    }
    if (edges.size() < 3) return false;
    for (const MeshVertex* at = edges.front().From; !edges.empty();) {
        const auto next = std::ranges::find(edges, at, &Edge::From);
        if (next == edges.end()) return false;
        hole.Contour.InsertLast(next->From, next->Kept);
        at = next->To;
        edges.erase(next);
    }
    return true;
}

std::vector<Hole> BuildHoleContours(const Records& records, double maxLength) {
    const auto isRejected = [&](const Triangle& from, int edge) {
        return records[from.Neighbor[edge]->TableIndex].Rejected;
    };
    std::vector<Hole> holes;
    std::vector<bool> isReached(records.size());
    for (std::size_t i = 0; i < records.size(); ++i) {
        if (!records[i].Rejected || isReached[i]) continue;
        Hole hole{{}, FloodTriangles(records[i].Triangle, isRejected, isReached)};
        if (TraceContour(hole, records, maxLength)) holes.push_back(std::move(hole));
    }
    return holes;
}

// Pieces hang together across their holes, each of which counts as the triangles that will fill it.
void RemoveSmallComponents(Records& records, const std::vector<Hole>& holes, std::uint32_t minComponentSize) {
    std::vector<bool> isSurface(records.size());
    std::vector<std::uint8_t> weights(records.size());
    for (std::size_t i = 0; i < records.size(); ++i) weights[i] = isSurface[i] = !records[i].Rejected;
    for (const Hole& hole : holes) {
        for (const Triangle* const t : hole.Region) isSurface[t->TableIndex] = true;
        weights[hole.Region.front()->TableIndex] = std::uint8_t(hole.Contour.Count - 2);
    }
    const auto leadsOn = [&](const Triangle& from, int edge) {
        return bool(isSurface[from.Neighbor[edge]->TableIndex]);
    };
    std::vector<bool> isReached(records.size());
    for (std::size_t i = 0; i < records.size(); ++i) {
        if (records[i].Rejected || isReached[i]) continue;
        const std::vector<Triangle*> piece = FloodTriangles(records[i].Triangle, leadsOn, isReached);
        std::uint64_t size = 0;
        for (const Triangle* const t : piece) size += weights[t->TableIndex];
        if (size - 1 > minComponentSize) continue;  // the first triangle doesn't count
        for (const Triangle* const t : piece) records[t->TableIndex].Rejected = true;
    }
}

// ---- Filling

// Closes holes in a copy whose elements have the table indices of the whole mesh.
class Filler {
public:
    Filler(GPolyhedron& copy, const GPointDouble& center) : m_Copy(copy), m_Center(center) {}

    void Fill(const KylContTriExtList& contour) {
        m_Count = contour.Count;
        const KylContTriExtCell* cell = contour.First;
        for (unsigned i = 0; i < m_Count; ++i, cell = cell->Next) {
            m_Vertices[i] = m_Copy.Vertices[cell->BorderVertex->TableIndex];
            m_Around[i] = m_Copy.Triangles[cell->BorderTriangle->TableIndex];
            if (!m_Around[i]) return;  // it went with a small piece
        }
        if (m_Count == 3) {
            if (FacesCenter(0)) Link(*Add(0), 2, m_Around[2]);
            return;
        }
        const Matrix3x3 frame = FrameOfSurroundings();
        const std::optional<double> ac = BadnessOfDiagonal(0, frame), bd = BadnessOfDiagonal(1, frame);
        if (!ac && !bd) return;
        const unsigned start = bd && (!ac || *bd <= *ac) ? 1 : 0;
        Triangle* const first = Add(start);
        Link(*Add(start + 2), 2, first);
    }

private:
    // An "ear" is the triangle of corner i and the two that follow.
    MeshVertex* Corner(unsigned i) const { return m_Vertices[i % m_Count]; }
    const GPointDouble& Place(unsigned i) const { return Corner(i)->Position; }
    GVector3 NormalOf(unsigned ear) const { return Cross(Place(ear + 1) - Place(ear), Place(ear + 2) - Place(ear)); }
    bool FacesCenter(unsigned ear) const { return Dot(NormalOf(ear), m_Center - Place(ear)) > 0.0; }

    Matrix3x3 FrameOfSurroundings() const {
        std::array<GVector3, LargestHole> normals;
        GVector3 axis;
        for (std::size_t i = 0; i < LargestHole; ++i) axis += normals[i] = std::as_const(*m_Around[i]).GetNormal(1);
        if (std::ranges::any_of(normals, [&](const GVector3& normal) { return Dot(normal, axis) < 0.0; })) {
            Math::Algebra::GSolidAngle cone;
            for (const GVector3& normal : normals) cone.Insert(normal);
            axis = cone.GetNormal();
        }
        Matrix3x3 frame;
        if (frame.InitLandmarkZ(axis) != 0) frame.InitIdentity();
        return frame;
    }

    // The square of the circumradius, as seen in the frame, over that of the area.
    double BadnessOf(unsigned ear, const Matrix3x3& frame) const {
        const auto seen = [&](unsigned i) {
            const GVector3 offset = Place(i) - Place(ear);
            return GPointDouble(Dot(frame.Row(0), offset), Dot(frame.Row(1), offset), 0.0);
        };
        GPointDouble middle;
        double squareRadius = 0.0;
        Math::Extraction::Circle3Points2D(middle, squareRadius, seen(ear), seen(ear + 1), seen(ear + 2));
        return squareRadius / NormalOf(ear).SquareLength();
    }

    // Of the worse triangle. Nothing when one looks away from the centre, or the diagonal is an edge already.
    std::optional<double> BadnessOfDiagonal(unsigned from, const Matrix3x3& frame) const {
        if (!FacesCenter(from) || !FacesCenter(from + 2)) return {};
        bool isEdge = false;
        for (const Triangle* const start : {m_Around[from], m_Around[(from + 3) % LargestHole]})
            Data::Primitive::WalkFan(start, Corner(from), [&](const Triangle& t, int) {
                isEdge |= t.FindVertexIndex(Corner(from + 2)) >= 0;
            });
        if (isEdge) return {};
        return std::max(BadnessOf(from, frame), BadnessOf(from + 2, frame));
    }

    static void Link(Triangle& t, int edge, Triangle* neighbour) {
        t.SetNeighbor(edge, neighbour, true, Triangle::MarkTransfer::None);
    }

    Triangle* Add(unsigned ear) {  // its edge 2 stays free
        auto* const t = new Triangle(Corner(ear), Corner(ear + 1), Corner(ear + 2));
        m_Copy.InsertInTable(t);
        Link(*t, 0, m_Around[ear % m_Count]);
        Link(*t, 1, m_Around[(ear + 1) % m_Count]);
        return t;
    }

    GPolyhedron& m_Copy;
    const GPointDouble m_Center;
    // Of the hole under way: its corners, and the triangles across the edges that start there.
    unsigned m_Count = 0;
    std::array<MeshVertex*, LargestHole> m_Vertices = {};
    std::array<Triangle*, LargestHole> m_Around = {};
};

}  // namespace

std::unique_ptr<GPolyhedron> ExtractMesh(const GPolyhedron& mesh, const GPointDouble& center, Records& records,
                                         const SphericalCriteria& criteria, Thermometer* gauge) {
    ProgressStages progress(gauge, {criteria.Alpha < 0.0 ? 5.0 : 1.0, 3.0});
    Reject(mesh, records, criteria, progress.Next());
    progress.Next();
    const std::vector<Hole> holes = BuildHoleContours(records, criteria.MaxLength);
    if (criteria.MinComponentSize != 0) RemoveSmallComponents(records, holes, criteria.MinComponentSize);

    Collection::TableSimpleOf<const Triangle> kept;
    for (const iS3_AlphaShapeTri& record : records)
        if (!record.Rejected) kept.Add(record.Triangle);
    ThrowIfStopped(gauge);
    std::unique_ptr<GPolyhedron> copy = mesh.GetSubPolyUncompacted(kept, false);
    if (!copy) throw Exception::E_Exception("The triangles could not be copied.");
    Filler filler(*copy, center);
    for (const Hole& hole : holes) filler.Fill(hole.Contour);
    copy->CompactTables();
    return copy;
}

}  // namespace kyl::Algo::Reconstruction::Details
