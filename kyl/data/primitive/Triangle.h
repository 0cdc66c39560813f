// A triangle of a mesh: 88 bytes, owned by its mesh. The topology of a mesh lives in its triangles alone.
//
// Edge i goes from vertex i to vertex (i + 1) % 3, and neighbour i lies across it; null on a free edge. Neighbours
// point to each other, and run through their common edge in opposite directions when they are oriented alike.
// The normal is (V1 - V0) x (V2 - V1): the corners turn anticlockwise, seen from the side that it points to.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/extradata/PrimitiveExtraData.h"
#include "kyl/data/primitive/MeshVertex.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Pool.h"

namespace kyl::Collection {
template <class T>
class TableSimpleOf;
}

namespace kyl::Data::Primitive {

// The corners, and the edges, of a triangle in turn.
constexpr int NextCorner(int i) { return i == 2 ? 0 : i + 1; }
constexpr int PreviousCorner(int i) { return i == 0 ? 2 : i - 1; }

class Triangle : public PooledObject {
public:
    using GPolyhedron = Surface::GPolyhedron;

    ExtraData::PrimitiveExtraData ExtraData;
    MeshVertex* Vertex[3] = {};
    Triangle* Neighbor[3] = {};
    void* Scratch = nullptr;         // for one algorithm at a time, see ScratchOf
    GPolyhedron* Owner = nullptr;    // the mesh whose table holds the triangle
    std::uint32_t SearchNumber = 0;  // the last search that met the triangle, see SearchNumInit
    std::uint32_t TableIndex = NoTableIndex;
    std::uint16_t Texture = NoTexture;
    signed char CompressedNormal[3] = {};  // a unit normal times 127, as some operations leave it
    std::uint8_t Flags = 1;                // SelectedFlag and those below

    static constexpr std::uint16_t NoTexture = 0xFFFF;
    enum : std::uint8_t {
        SelectedFlag = 0x01,
        EdgeFlags = 0x0E,  // marks of the edges 0, 1, 2
        ZoneFlag = 0x10,
        InternalFlag = 0x20,
    };

    Triangle() = default;
    // Becomes the TriUsing of each corner that has none.
    Triangle(MeshVertex* v0, MeshVertex* v1, MeshVertex* v2, GPolyhedron* owner = nullptr);
    ~Triangle();  // takes the triangle out of its neighbours' and vertices' links, not out of the mesh's table
    Triangle(const Triangle&) = delete;
    Triangle& operator=(const Triangle&) = delete;

    const Math::Algebra::GPointDouble& Corner(int i) const { return Vertex[i]->Position; }
    bool IsSelected() const { return Flags & SelectedFlag; }

    // ---- Links ----

    struct CopyPart {  // added up
        enum : unsigned {
            Attributes = 1,  // flags, search number, index, texture and normal
            Links = 2,       // vertices and neighbours
            Owner = 4,
            ExtraData = 8,  // copies of them
        };
    };
    void CopyFrom(const Triangle& source, unsigned what);

    struct MarkTransfer {
        enum : int {
            None = 0,
            Take = 1,  // the edge's mark, from the neighbour
            Give = 2,  // to it
        };
    };
    // Links neighbour i; with "reciprocal" also back, 1 when t doesn't run through the edge the other way (then neither
    // is linked).
    short SetNeighbor(int i, Triangle* t, bool reciprocal, int markTransfer);

    short GetEdge(const MeshVertex* a, const MeshVertex* b) const;  // the edge that joins them, or -1
    int FindVertexIndex(const MeshVertex* v) const {
        return v == Vertex[0] ? 0 : v == Vertex[1] ? 1 : v == Vertex[2] ? 2 : -1;
    }
    int FindVertexIndexAt(const Math::Algebra::GPointDouble& p) const;  // the corner there, or -1
    // The other edge at v; the one that starts there when "edge" is -1 or not at v. Without corner v: -1; -2 when
    // "edge" is no edge at all.
    int FindOtherEdge(const MeshVertex* v, int edge) const;
    int FindOtherEdge(const MeshVertex* v, const Triangle* t) const;  // an edge at v that doesn't lead to t, or -1
    struct CommonEdge {
        enum : int {
            None = 0,  // then e2 is -1
            SameWay = 1,
            Opposite = 2,  // as between neighbours that are oriented alike
            SameWayByPosition = 3,
            OppositeByPosition = 4,
        };
    };
    // The edge that two triangles share, compared by pointer, or also by position, and how they run through it.
    static int GetEdgeCommon(const Triangle* t1, int& e1, const Triangle* t2, int& e2, bool byPosition);

    short GetAttribEdge(int edge) const { return edge >= 0 && edge < 3 ? Flags >> (edge + 1) & 1 : 0; }
    void SetAttribEdge(int edge, int mark) {
        if (edge >= 0 && edge < 3) Flags = std::uint8_t((Flags & ~(2 << edge)) | (mark & 1) << (edge + 1));
    }

    // A number that no triangle carries yet. A search stamps the triangles it meets with its number.
    static std::uint32_t SearchNumInit();
    static std::uint32_t m_CurrentSearchNum;

    struct FanResult {
        enum : int {
            Done = 0,
            BrokenLink = 1,  // or v is no corner
            MetTwice = 2,    // a triangle
            NoWayBack = 3,   // a link doesn't lead back
            NotFound = 4,    // the vertex to stop at
            Found = 5,       // then nothing is appended
        };
    };
    // Appends the other triangles around corner v, those that "out" holds already left aside; TriangleFanCursor.h has
    // the walk without a list. Where the links around v contradict each other, mode 0 trusts the vertices and other
    // modes the links; the FanResult tells the fault, with what was found until then, or throwOnError throws
    // E_InconsistentValue. A vector only changes when the result is Done.
    int TriangleAroundVertex(const MeshVertex* v, Collection::TableSimpleOf<Triangle>& out, bool throwOnError = false,
                             int mode = 0) const;
    int TriangleAroundVertex(const MeshVertex* v, std::vector<Triangle*>& out, bool throwOnError = false,
                             int mode = 0) const;
    int TriangleAroundVertex(const MeshVertex* v, std::vector<const Triangle*>& out, bool throwOnError = false,
                             int mode = 0) const;
    // Appends the vertices joined to corner v by an edge, with the same results; or looks for "stop" among them, for
    // which "out" may be null.
    int VerticesAroundVertex(const MeshVertex* v, Collection::TableSimpleOf<MeshVertex>* out, bool throwOnError = false,
                             int mode = 0, const MeshVertex* stop = nullptr) const;
    int VerticesAroundVertex(const MeshVertex* v, std::vector<MeshVertex*>& out, bool throwOnError = false,
                             int mode = 0, const MeshVertex* stop = nullptr) const;
    int VerticesAroundVertex(const MeshVertex* v, std::vector<const MeshVertex*>& out, bool throwOnError = false,
                             int mode = 0, const MeshVertex* stop = nullptr) const;

    struct FreeBorder {  // which edges at corner e are free
        enum : unsigned {
            None = 0,
            Edge = 1,  // edge e; added up with the next
            EdgeBefore = 2,
            OtherEdge = 4,  // one of another triangle at the corner
            Unknown = 5,    // the walk around the corner failed
        };
    };
    unsigned IsOnFreeBorder(unsigned e) const;
    bool IsOnFreeBorder() const;

    struct InvertPart {  // added up
        enum : short {
            Normal = 1,                 // is negated
            CornerNormals = 2,          // are reset
            AveragedCornerNormals = 4,  // those of the kind FromTriangles are reset
            ScanningDirections = 8,     // of the corners are deleted
            TextureCoordinates = 16,    // are swapped along
        };
    };
    // Turns the triangle over; marks stay with their edges, and neighbours keep their links.
    void Invert(short what);

    // ---- Geometry ----

    struct Location {  // of a point on a triangle
        enum : int {
            Inside = -1,
            FirstEdge = 0,    // 0 to 2: on that edge
            FirstCorner = 3,  // 3 to 5: on corner 0 to 2
            Nowhere = 6,
        };
    };

    Math::Algebra::GVector3 GetNormal(int normalise) const;  // null for a degenerate triangle
    Math::Algebra::GVector3 GetNormal(int normalise);        // also stores a unit normal as the compressed one
    void GetNormal(Math::Algebra::GVector3& normal, int normalise) { normal = GetNormal(normalise); }
    void SetCompressedNormal(const Math::Algebra::GVector3& normal);
    void GetCompressedNormal(Math::Algebra::GVector3& normal, int normalise) const;
    double GetArea() const;
    double LongestEdge() const;
    double GetRadiusAspectRatio() const;  // circumradius / inradius, 2 at best; -1 for a degenerate triangle
    bool IsDegenerated(double minimumLength, double parallelTolerance) const;
    static bool IsDegenerated(const Math::Algebra::GPointDouble& p, const Math::Algebra::GPointDouble& q,
                              const Math::Algebra::GPointDouble& r, double minimumLength,
                              double parallelTolerance);  // for one that isn't made yet
    bool CheckVectorDirection(const Math::Algebra::GVector3& v, double tol);

    // Averages over the surroundings; normals beyond the minimum cosine end the gathering.
    Math::Algebra::GVector3 MeanNormal(double minimumCosine) const;
    void NormaleOnEdge(int edge, int mode, Math::Algebra::Matrix3x3* frame, Math::Algebra::GVector3* normal,
                       double minimumCosine) const;

    unsigned char ContainsPoint(const Math::Algebra::GPointDouble& p) const;  // at any height over the triangle
    unsigned char ContainsPoint(const Math::Algebra::GPointDouble& p, const Math::Algebra::Matrix3x3& frame) const;
    bool PointIn3DTriangle(const Math::Algebra::GPointDouble& p);  // on the triangle; stores the compressed normal

    // Also gives the raw normal. 1e100, and "where" unchanged, when the triangle's plane or its extent along an axis
    // shows that the distance is above the limit: what lies farther may still get its distance. 1e37 and more: no
    // limit.
    double SquareDistPtTri(const Math::Algebra::GPointDouble& p, signed char& where, Math::Algebra::GVector3& normal,
                           double maxSquareDistance) const;
    // Projects along a direction, or to the nearest point. Gives the location; bary (or null): three weights.
    int ProjPtTri(const Math::Algebra::GPointDouble& p, const Math::Algebra::GVector3* direction,
                  Math::Algebra::GPointDouble& out, double* bary) const;
    // Projects on the smooth patch over the triangle and the normals of its corners, see KylTriangleSurf.h: 0 or 1 when
    // the nearest point lies within or beyond the triangle, above 1 when there is no patch or no answer. "a" is the
    // smallest cosine between the triangle's normal and an averaged one of a corner; "inside" keeps to the triangle.
    int ProjPtTriSurf(const Math::Algebra::GPointDouble& p, double a, Math::Algebra::GPointDouble& out,
                      Math::Algebra::GVector3* normal, double* bary, bool inside) const;

    // The edge vectors from the corner at v's position to the next two corners; gives the next corner, or null.
    MeshVertex* NeighborEdgeToVector(const MeshVertex& v, Math::Algebra::GVector3& a, Math::Algebra::GVector3& b) const;
};
static_assert(sizeof(Triangle) == 88);

}  // namespace kyl::Data::Primitive
