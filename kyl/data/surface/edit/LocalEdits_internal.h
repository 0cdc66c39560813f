// The small edits that algorithms change a mesh with, and what a mesh carries from place to place when they do: values
// or colours, normals and other extra data of its vertices, and textures, classes and other extra data of its
// triangles.
#pragma once

#include <array>
#include <deque>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "kyl/data/primitive/VDoublet.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/math/Point2D.h"
#include "kyl/math/Scalars_internal.h"

namespace kyl::Data::ExtraData {
class TriangleUVCoords;
}
namespace kyl::Data::Primitive {
class TriangleSearch;
}

namespace kyl::Data::Surface {

// ---- What a vertex carries

// Gives a vertex what lies between two others: at a when the share is 0, at b when it is 1. It may be one of the two,
// which is about to move there. The mesh's type tells whether the vertices have values or colours, which are mixed. So
// are scanning directions and given normals; those averaged from triangles are left to be averaged anew. Of the other
// extra data it gets those that files hold, mixed where they are measured quantities, else from the nearer vertex; the
// rest are records of algorithms. Where one of the two has no value, that of the nearer one is taken.
void CarryToEdge(MeshVertex& v, const GPolyhedron& mesh, const MeshVertex& a, const MeshVertex& b, double share);
// The same for a place in a triangle, by the weights of its corners. Negative ones count as 0.
void CarryIntoTriangle(MeshVertex& v, const GPolyhedron& mesh, const Triangle& t, const std::array<double, 3>& weights);
// Adds a slope to what a vertex has: that of others, times their shares, which add up to 0. Colours stay within theirs,
// and compressed values within the range of the mesh.
constexpr std::size_t SlopeSize = 8;
void CarryAlongSlope(MeshVertex& v, const GPolyhedron& mesh, const std::array<const MeshVertex*, SlopeSize>& others,
                     const std::array<double, SlopeSize>& shares);
// For a vertex that no triangle uses yet: gives it what lies there, in the triangle or on one of its edges, but for
// what it has already.
void CompleteNewVertex(MeshVertex& v, const GPolyhedron& mesh, const Triangle& t);
void CompleteNewVertex(MeshVertex& v, const GPolyhedron& mesh, const Triangle& t, int edge);

// The weights of the corners, whose sum is 1, for a place in the plane of a triangle, or above it. Beyond an edge, that
// of the corner across from it is negative. For a triangle without area, the place is taken to lie on its longest edge.
std::array<double, 3> WeightsAt(const Triangle& t, const GPointDouble& p);
std::array<double, 3> WeightsAt(const std::array<GPointDouble, 3>& corners, const GPointDouble& p);
// How far p is on the way from a to b, between 0 and 1.
double ShareAt(const GPointDouble& a, const GPointDouble& b, const GPointDouble& p);

// ---- What a triangle carries

ExtraData::TriangleUVCoords* TextureCoordinatesOf(Triangle& t);  // null when it has none
const ExtraData::TriangleUVCoords* TextureCoordinatesOf(const Triangle& t);

// The texture coordinates at a place, by the triangle's affine map, which goes on beyond it. None without coordinates
// or area.
std::optional<Math::Algebra::Point2D> TextureAt(const Triangle& t, const GPointDouble& p);

// What a triangle hands down to those that take its place: the number of its texture, class and all other extra data,
// and texture coordinates as they were when this was made. The triangle must outlive this, but may change its corners.
class TriangleHeritage {
public:
    explicit TriangleHeritage(const Triangle& t);

    // Tells where a new vertex belongs in the triangle, for up to three. So both sides of a split edge agree, though
    // the vertex was moved off it. Other new vertices belong where they lie.
    void Place(const MeshVertex& v, const std::array<double, 3>& weights);
    void PlaceOnEdge(const MeshVertex& v, int edge, double share);  // 0: at the edge's start

    // To a triangle within the old one's outline. That may be the old one itself, with new corners.
    void GiveTo(Triangle& part) const;

private:
    Math::Algebra::Point2D CoordinatesOf(const MeshVertex& v) const;
    Math::Algebra::Point2D Mixed(const std::array<double, 3>& weights) const;

    struct Placed {
        const MeshVertex* Vertex = nullptr;
        Math::Algebra::Point2D Coordinates;
    };
    const Triangle& m_From;
    bool m_HasCoordinates;
    std::array<Placed, 6> m_Placed;  // the corners come first
    std::array<GPointDouble, 3> m_Corners;
};

inline bool CarriesAnything(const Triangle& t) { return t.Texture != Triangle::NoTexture || !t.ExtraData.IsEmpty(); }

// The same of a whole region, whose new triangles have its old vertices and perhaps further ones. Each new triangle
// takes after the old one under its centre, and its corners are looked up in the same piece of the texture. The old
// triangles must outlive this unchanged, but for their links.
class RegionHeritage {
public:
    explicit RegionHeritage(std::span<Triangle* const> old);

    // For a new vertex that was moved off the edge that it splits, so that both sides of the edge agree.
    void PlaceOnEdge(const MeshVertex& v, const MeshVertex& a, const MeshVertex& b) { m_OnEdge = {&v, &a, &b}; }
    void GiveTo(Triangle& made) const;

private:
    using Coordinates = Math::Algebra::Point2D;
    std::optional<Coordinates> CoordinatesAtCorner(int piece, const MeshVertex* v) const;
    Coordinates CoordinatesIn(int piece, const MeshVertex& v) const;

    std::vector<Triangle*> m_Old;  // none when they carry nothing
    // Of the texture, for each of them. Mostly there is one only: then this is empty, and the corners are listed.
    std::vector<int> m_Pieces;
    std::vector<std::pair<const MeshVertex*, Coordinates>> m_Corners;
    bool m_AreAlike = false;  // they carry one piece of texture, and nothing else
    std::array<const MeshVertex*, 3> m_OnEdge{};
};

// Before a vertex moves to a place on the triangles around it, or becomes one with a neighbour there: gives its corners
// the texture coordinates of that place. Each piece of the texture goes on in itself.
void MoveTextureCorners(std::span<Triangle* const> around, const MeshVertex& v, const MeshVertex* neighbour,
                        const GPointDouble& place);

// Moves a vertex to a place on the triangles around it: it and their corners there get what the surface carries there.
void SlideVertex(const GPolyhedron& mesh, std::span<Triangle* const> around, MeshVertex& v, const GPointDouble& place);

// Gives a triangle the texture and extra data of another one, whose texture coordinates go on in its plane.
void ContinueTexture(const Triangle& from, Triangle& t);

// Whether a texture is cut along an edge, or ends there: its two sides name different textures, or other coordinates at
// one end, or only one has any. Such edges are kept like sharp ones.
bool IsSeamOfTexture(const Triangle& t, int edge);
// The same when the texture coordinates of both sides are known. Null: a side has none.
bool IsSeamBetween(const Triangle& t, int edge, const ExtraData::TriangleUVCoords* here,
                   const ExtraData::TriangleUVCoords* there);
inline bool IsSeam(const Triangle& t, int edge) {
    const Triangle* const n = t.Neighbor[edge];
    return n && !(t.ExtraData.IsEmpty() && n->ExtraData.IsEmpty()) && IsSeamOfTexture(t, edge);
}
// Whether a corner may move to another one, and the seams stay where they are: it lies on none, or slides along one.
// Where that one bends, it cuts the bend off: then the corner's former place must stay within the limit of the seam.
bool SlidesAlongSeams(const Triangle& t, int corner, int to, double squareLimit = NoLimit);
// Whether what a triangle shows moves on the mesh by no more than a limit when its texture shifts in the image. It has
// an area in the image, and one on the mesh.
bool IsSmallShift(const Math::Algebra::Vector2D& shift, double twiceAreaInImage, double twiceArea, double squareLimit);

// Before the common edge of two triangles is flipped, so that in each the end of that edge gives way to the other's
// tip. A seam can't stay on the edge: the smaller triangle joins the piece of the larger one.
void FlipTextureCoordinates(Triangle& t1, int edge1, Triangle& t2, int edge2);

// ---- Edits
// Those that join a vertex to the triangles around it also look after what these carry. A vertex that no triangle uses
// yet gets what lies at its place, but for what it has already.

// A mesh and one more search structure that follows its edits. Null is allowed, and so is the mesh's own octree.
class TrackedMesh {
public:
    TrackedMesh(MeshCore& mesh, Primitive::TriangleSearch* search);

    MeshCore& mesh;

    Primitive::TriangleSearch* GetSearch() const { return m_Search; }  // null when the tables see to it
    void Add(Primitive::Triangle* t);
    void Remove(Primitive::Triangle* t);  // gives it back to the caller
    void Delete(Primitive::Triangle* t) {
        Remove(t);
        delete t;
    }
    // Around a change of the corners of a triangle that stays in the table: out of all searches, and in again.
    void BeginChange(Primitive::Triangle* t);
    void EndChange(Primitive::Triangle* t);

private:
    Primitive::TriangleSearch* m_Search;
};

// Lists the triangles that come into a mesh while it lives, as long as they stay there.
class WatchList {
public:
    explicit WatchList(MeshCore& mesh) : m_Mesh(mesh), m_Former(std::exchange(mesh.Inserted, &Triangles)) {}
    ~WatchList() { m_Mesh.Inserted = m_Former; }
    WatchList(const WatchList&) = delete;
    WatchList& operator=(const WatchList&) = delete;

    std::vector<Triangle*> Triangles;

private:
    MeshCore& m_Mesh;
    std::vector<Triangle*>* m_Former;
};

// The corners of the triangles that GPolyhedron2::RemeshContour would make; none when it would throw.
std::vector<std::array<MeshVertex*, 3>> ForeseeRemeshing(const std::deque<Primitive::VSommet>& contour, MeshVertex& v,
                                                         const GVector3* normal);

// Replaces a triangle by those that join v to its edges: each is (edge's start, edge's end, v), takes over what lies
// behind its edge, and is linked with the next one. Without the edge "skipped", the list starts behind that edge.
// Internal triangles are replaced by internal ones.
std::vector<Primitive::Triangle*> FanFromCorners(TrackedMesh& tracked, Primitive::Triangle* t, Primitive::MeshVertex& v,
                                                 int skipped = -1);

// Cuts a triangle in two, from v to the corner across the edge that v is taken to lie on. Each of the two other edges
// makes a part (edge's start, edge's end, v): t itself becomes that of "keptEdge", and that of "givenEdge" is new. The
// halves of the cut edge are free, and keep its mark. The vertex is in the mesh's table.
Primitive::Triangle* CutTriangle(TrackedMesh& tracked, Primitive::Triangle* t, int keptEdge, int givenEdge,
                                 Primitive::MeshVertex& v);

// Cuts both triangles at an edge of t, from a to b, whose links are sound. They keep their parts at a; the result is
// the new parts at b, that of t first. The second one is null at a free edge.
std::pair<Primitive::Triangle*, Primitive::Triangle*> SplitEdge(TrackedMesh& tracked, Primitive::Triangle* t, int edge,
                                                                Primitive::MeshVertex& v);

// Joins v, which lies on an edge of t and is in the mesh's table, to all around it: t is split as by FanFromCorners,
// and the region behind the edge is meshed anew, as AnaVoro finds it with these arguments. Gives the parts of t; none,
// and the mesh is as it was, when the region can't be found.
std::vector<Primitive::Triangle*> InsertOnEdge(TrackedMesh& tracked, Primitive::Triangle* t, int edge,
                                               Primitive::MeshVertex& v, const Math::Algebra::Matrix3x3* frame,
                                               int depth, double tolerance, int attrib);

// The flip of the edge between two triangles: from (a, b, c) and (b, a, d), seen from the edge, to (a, d, c) and
// (b, c, d). Each keeps its extra data, and the textures stay where they are. Those behind the outer edges still have
// their old links.
void TurnEdge(Triangle& t1, int edge1, Triangle& t2, int edge2);

// Only the corners and links of the two triangles.
void TurnCorners(Triangle& t1, int edge1, Triangle& t2, int edge2);

// Which mark the edge gets that two edges of a vanishing triangle become.
enum class CollapseMarks { OfKeptVertex, OfEither };

// For a triangle that is about to vanish because an edge of it collapses: links what lies behind its two other edges,
// which become one, and takes it out of its neighbours' links.
void JoinWings(Triangle& t, const MeshVertex& lost, const MeshVertex& kept, CollapseMarks marks);

// The half-edge collapse: a vertex goes to a neighbour, which stays where it is, with what it carries. The fan is all
// triangles around the lost vertex that links lead to. Those on the edge are deleted, the others get the neighbour for
// a corner. Gives the vertices of deleted triangles: they, and the lost one, may have no TriUsing when further
// triangles use them, which only a search finds.
std::vector<MeshVertex*> CollapseFan(TrackedMesh& tracked, std::span<Triangle* const> fan, MeshVertex& lost,
                                     MeshVertex& kept, CollapseMarks marks);

// A patch that was reworked apart from its mesh may join two vertices of its border that are joined outside it, too.
// Splits such edges in their middle; the list follows.
void PartDoubleEdges(TrackedMesh& tracked, std::vector<Primitive::Triangle*>& patch);

// The triangles within so many steps across edges, each once, the nearest first. Stamps them with a search number.
std::vector<Primitive::Triangle*> CollectTriangleNeighborhood(Primitive::Triangle* t, int steps);

// All triangles with a vertex, whatever the links say: also those of a second fan. They are looked up in the mesh's
// octree or else in the given one, which may be null; without any, the whole mesh is looked at.
std::vector<Triangle*> FindUsers(const GPolyhedron& mesh, Primitive::TriangleSearchOctree* search, const MeshVertex& v);

// After an edit that broke off: makes the mesh anew from its triangles. False, and it stays as it is, on failure.
bool WeldAnew(GPolyhedron& mesh, Thermometer* progress);

// Links edges of two triangles that run in opposite directions. A mark of either counts for both. Null is allowed.
void Link(Primitive::Triangle* t, int edge, Primitive::Triangle* other, int otherEdge);

// Lets "heir" take the place of a triangle that is about to go: what lies behind an edge, and the edge's mark.
void Inherit(Primitive::Triangle& heir, int edge, const Primitive::Triangle& t, int oldEdge);

}  // namespace kyl::Data::Surface
