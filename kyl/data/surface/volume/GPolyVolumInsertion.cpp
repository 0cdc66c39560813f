// Incremental Delaunay insertion after Bowyer and Watson:
//
//   1. Locate the point: a visibility walk from a vertex nearby, which an octree of the vertices gives.
//   2. Find its cavity: the tetrahedra whose circumspheres hold it, by a flood from the one around it.
//   3. Replace them by new tetrahedra, one from the point to each face around the cavity.
//
// Step 3 needs a star-shaped cavity: the point must see all those faces from inside. Exact sphere tests would guarantee
// that. Those in doubles don't, when points lie on a common sphere or plane. So each face is checked, by the exact
// orientation predicate where doubles can't tell, and if the point doesn't see it, the tetrahedron behind joins the
// cavity. The check is nearly free, as its determinant is needed for the new circumsphere anyway. Nothing is changed
// before all faces have passed.
//
// The vertex opposite to face f of a tetrahedron is (f + 3) % 4, and the face opposite to vertex v is (v + 1) % 4.
#include <algorithm>
#include <array>
#include <bit>
#include <cassert>
#include <cmath>
#include <limits>
#include <utility>

#include "kyl/data/surface/volume/ContourMirror_internal.h"
#include "kyl/data/surface/volume/GPolyVolum.h"
#include "kyl/data/surface/volume/GPolyVolumCavity_internal.h"
#include "kyl/math/GPointSimple.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/math/Vectors_internal.h"
#include "kyl/partition/NodeAt_internal.h"
#include "kyl/partition/VoxBaseMulti.h"

namespace kyl::Data::Surface {

using Primitive::GContTri;
using Primitive::GTetInfo;
using namespace Math::Utility;

namespace {

using GTetrah = Primitive::GTetrah;
using TetraVertex = Primitive::TetraVertex;

constexpr int NearVertexDepth = 100;  // tetrahedra that the search for a near vertex goes through; only a bound

}  // namespace

// ---- Where a point lies ----

// For points outside, and volumes with gaps.
GTetrah* GPolyVolum::FindBySphere(const GPointDouble& p) const {
    const auto found = std::find_if(Tetras.begin(), Tetras.end(),
                                    [&](const GTetrah* t) { return t->IsInside(p, GTetrah::Region::Sphere); });
    return found == Tetras.end() ? nullptr : *found;
}

namespace {

const TetraVertex* NearestCorner(const GTetrah& t, const GPointDouble& p) {
    return *std::ranges::min_element(t.Vertex, {},
                                     [&](const TetraVertex* v) { return (v->Position - p).SquareLength(); });
}

// Starts from any vertex. In a Delaunay tetrahedrization, each one is linked to another that is nearer to p, but for
// the nearest.
const TetraVertex* FindNearest(const GPointDouble& p, const TetraVertex* start) {
    const auto squareDistance = [&](const TetraVertex* v) { return (v->Position - p).SquareLength(); };
    const TetraVertex* nearest = start;
    std::vector<GTetrah*> tetras;
    for (const TetraVertex* last = nullptr; last != nearest;) {
        last = nearest;
        tetras.clear();
        GTetrah::TetraAroundVrtx(last, tetras);
        for (const GTetrah* const t : tetras) {
            const TetraVertex* const corner = NearestCorner(*t, p);
            if (squareDistance(corner) < squareDistance(nearest)) nearest = corner;
        }
    }
    return nearest;
}

}  // namespace

GTetrah* GPolyVolum::GetTetraContainingPoint(const GPointDouble& p, const GVector3* direction, int* location,
                                             double minSquareVertexDistance, double tolerance,
                                             double& squareFaceDistance, int& face) const {
    const double squareTolerance = SquareToleranceOf(tolerance);
    if (Tetras.empty() || !IsFinite(p)) return nullptr;
    const auto isAtVertex = [&](const TetraVertex& v, const GTetrah& around) {
        const double squareDistance = (v.Position - p).SquareLength();
        if (squareDistance < squareTolerance) {
            squareFaceDistance = 0.0;
            face = 0;
            if (location) *location = int(around.FindVertexIndex(&v)) + GTetrah::Location::FirstVertex;
            return true;
        }
        if (squareDistance >= minSquareVertexDistance || (direction && v.IsScanningDirectionSet())) return false;
        if (location) *location = GTetrah::Location::NearVertex;
        return true;
    };
    GTetrah* start = Tetras[0];
    if (const TetraVertex* const near = FindNear(p); near && near->Tetrah) {
        start = near->Tetrah;
        if (isAtVertex(*near, *start)) return start;
    }

    FlagMarks marks;
    GTetrah* const t = WalkTo(p, start, marks);
    if (!t) {
        GTetrah* const found = location ? FindBySphere(p) : nullptr;
        if (found) *location = found->WhereIsPoint(p, tolerance, squareFaceDistance, face);
        return found;
    }

    // The octree gave some vertex nearby, which need not be the nearest. When it is complete, that does for the least
    // distance: an insertion looks around once more.
    const double squareReach =
        m_IsOctreeComplete ? squareTolerance : std::max(squareTolerance, minSquareVertexDistance);
    const TetraVertex* nearest = NearestCorner(*t, p);
    if (squareReach > s_AbsoluteAccuracySquare) nearest = FindNearest(p, nearest);
    GTetrah* const around = t->FindVertexIndex(nearest) == GTetrah::NoVertex ? nearest->Tetrah : t;
    if (around && !nearest->GetAttribInternal() && isAtVertex(*nearest, *around)) return around;

    const int place = LocateIn(*t, p, squareTolerance, squareFaceDistance, face);
    if (location) *location = place;
    return t;
}

int LocateIn(const GTetrah& t, const GPointDouble& p, double squareTolerance, double& squareFaceDistance, int& face) {
    // The GTetrah::Location, by the set of faces that the point is on, bit f for face f: two faces meet in an edge,
    // three in a vertex.
    constexpr std::int8_t places[] = {0, 11, 12, 6, 13, 7, 9, 3, 14, 5, 8, 2, 10, 1, 4, 0};
    unsigned on = 0;
    squareFaceDistance = NoLimit;
    for (int f : {0, 2, 3, 1}) {
        const GVector3 normal = t.GetNormal(f);
        const double height = Dot(normal, p - Corner(t, f, 0));
        const double squareDistance = height * height / normal.SquareLength();
        if (squareDistance <= squareTolerance) on |= 1u << f;
        if (squareDistance < squareFaceDistance) {
            squareFaceDistance = squareDistance;
            face = f;
        }
    }
    if (std::popcount(on) <= 2) return places[on];
    // Near a vertex, or just in a tetrahedron that is thin there.
    for (int i = 0; i < 4; ++i)
        if ((t.Vertex[i]->Position - p).SquareLength() <= squareTolerance) return GTetrah::Location::FirstVertex + i;
    return GTetrah::Location::FirstFace + face;
}

// ---- The cavity ----

namespace {

using FivePoints = std::array<const GPointDouble*, 5>;  // the corners of a tetrahedron, and one more

// The in-sphere determinant, relative to the last point. It equals (|p - centre|² - radius²) times "Volume", which is
// six times that of the tetrahedron; so it is negative inside.
template <class Real>
struct SphereDeterminant {
    Real Value, Volume;
    Real Scale;  // the sum of its products without their signs

    explicit SphereDeterminant(const FivePoints& points) {
        Real x[4], y[4], z[4], square[4];
#pragma GCC unroll 4
        for (int i = 0; i < 4; ++i) {
            x[i] = Real(points[i]->x) - points[4]->x;
            y[i] = Real(points[i]->y) - points[4]->y;
            z[i] = Real(points[i]->z) - points[4]->z;
            square[i] = x[i] * x[i] + y[i] * y[i] + z[i] * z[i];
        }
        struct Sum {
            Real Value, Scale;
        };
        const auto area = [&](int i, int j) -> Sum {
            const Real left = x[i] * y[j], right = x[j] * y[i];
            return {left - right, std::abs(left) + std::abs(right)};
        };
        const auto volume = [&](int i, const Sum& jk, int j, const Sum& ik, int k, const Sum& ij) -> Sum {
            return {z[i] * jk.Value - z[j] * ik.Value + z[k] * ij.Value,
                    std::abs(z[i]) * jk.Scale + std::abs(z[j]) * ik.Scale + std::abs(z[k]) * ij.Scale};
        };
        const Sum ab = area(0, 1), ac = area(0, 2), ad = area(0, 3), bc = area(1, 2), bd = area(1, 3), cd = area(2, 3);
        const Sum bcd = volume(1, cd, 2, bd, 3, bc), acd = volume(0, cd, 2, ad, 3, ac),
                  abd = volume(0, bd, 1, ad, 3, ab), abc = volume(0, bc, 1, ac, 2, ab);
        Value = square[0] * bcd.Value - square[1] * acd.Value + square[2] * abd.Value - square[3] * abc.Value;
        Volume = bcd.Value - acd.Value + abd.Value - abc.Value;
        Scale = square[0] * bcd.Scale + square[1] * acd.Scale + square[2] * abd.Scale + square[3] * abc.Scale;
    }
    // No product goes through more than 17 roundings of half an epsilon each.
    Real GetError() const { return 10 * std::numeric_limits<Real>::epsilon() * Scale; }
};

// The value is the same relative to any of the points, but for its sign. Relative to one that has others nearby it is
// the most exact.
SphereDeterminant<long double> FindLongDeterminant(FivePoints points) {
    const auto crowding = [&](const GPointDouble* p) {
        double product = 1.0;
        for (const GPointDouble* other : points)
            if (other != p) product *= (*other - *p).SquareLength();
        return product;
    };
    const auto origin = std::ranges::min_element(points, {}, crowding);
    const bool isTurned = origin != points.end() - 1;
    std::swap(*origin, points.back());
    SphereDeterminant<long double> determinant(points);
    if (isTurned) determinant.Value = -determinant.Value;
    return determinant;
}

// A point is on the sphere when corners that are moved by that part of their distances from it could put it there, and
// when it isn't deeper than that part of the squared radius. With 1e-10 ties still add up; with 0 the rounding of their
// coordinates decides among the points of a grid or a sphere, which takes up to three times as long.
constexpr double TieDepth = 1e-12;

}  // namespace

// The margin is the least depth in the sphere that counts, as a part of the squared radius.
bool GPolyVolum::IsInSphereUpClose(const GTetrah& t, const GPointDouble& p, double margin) {
    const FivePoints points = {&t.Vertex[0]->Position, &t.Vertex[1]->Position, &t.Vertex[2]->Position,
                               &t.Vertex[3]->Position, &p};
    const SphereDeterminant<double> determinant(points);
    const double unit = t.SquareRadius * std::abs(determinant.Volume), error = determinant.GetError();
    const auto findTie = [&](double scale) { return std::max(TieDepth * std::min(scale, unit), margin * unit); };
    const double tie = findTie(determinant.Scale);
    // In a sliver, the error is a noticeable part of the radius. Ties of that size would add up from one insertion to
    // the next, as they do inside the tube of a torus.
    if (std::abs(determinant.Value) > error || error <= tie) return determinant.Value < -tie;
    const SphereDeterminant<long double> longer = FindLongDeterminant(points);
    return longer.Value < -std::max<long double>(longer.GetError(), findTie(double(longer.Scale)));
}

int GPolyVolum::VoronoiAnalysis(const TetraVertex& v, GTetrah* start, Cavity& cavity) const {
    FlagMarks marks;
    assert(!marks.Has(*start));  // the last insertion left no marks
    return FindCavity(v.Position, start, cavity, marks);
}

namespace {

[[maybe_unused]] bool NeighborsLinkBack(const GPolyVolum::Cavity::Face& face) {
    const GTetrah& t = *face.New;
    for (int f = 0; f < 4; ++f)
        if (t.Neighbor[f] && t.Neighbor[f]->Neighbor[t.Info[f].GetMatch()] != &t) return false;
    return true;
}

// Takes the marks off the cavity that a refusal or a failure has left.
class MarksEnd {
public:
    explicit MarksEnd(const GPolyVolum::Cavity& cavity) : m_Cavity(cavity) {}
    MarksEnd(const MarksEnd&) = delete;
    ~MarksEnd() {
        for (const GPolyVolum::Cavity::Member& member : m_Cavity.Members) FlagMarks::GiveBack(*member.Tetra);
    }

private:
    const GPolyVolum::Cavity& m_Cavity;
};

template <class Table>
void MakeRoomIn(Table& table, std::size_t more) {  // new slots make it grow in large steps
    const std::size_t count = table.size();
    table.Reallocate(count + more, true);
    table.Reallocate(count, true);
}

}  // namespace

void GPolyVolum::RemeshRegion(TetraVertex* v, Cavity& cavity) {
    const Cavity::List<Cavity::Face>& border = cavity.Border;
    // Whatever needs memory comes first, so that a failure leaves the tetrahedra as they were.
    MakeRoomIn(Vertices, 1);
    if (border.Count > cavity.Members.Count) MakeRoomIn(Tetras, border.Count - cavity.Members.Count);
    const std::size_t mostFree = FreeTetras.size() + border.Count + cavity.Members.Count;
    if (FreeTetras.capacity() < mostFree) FreeTetras.reserve(2 * mostFree);
    std::uint32_t taken = 0;
    const auto take = [&] {
        GTetrah* const t = NewTetra();
        ++taken;
        return t;
    };
    try {
        FillCavity(v, cavity, FlagMarks(), take, [](TetraVertex& corner, GTetrah& t) { corner.Tetrah = &t; });
    } catch (...) {
        while (taken > 0) FreeTetras.push_back(border[--taken].New);
        throw;
    }
    for (const Cavity::Face& face : border)
        for (const std::uint32_t corner : face.Corners) cavity.Corners[corner].Vertex->Hold();
    assert(std::ranges::all_of(border, NeighborsLinkBack));
    v->HolderCount += std::uint32_t(border.Count);

    // New tetrahedra take the places of old ones in the table.
    std::size_t placed = 0;
    for (const Cavity::Member& member : cavity.Members) {
        GTetrah* const old = member.Tetra;
        if (placed < border.Count)
            Tetras.SetElm(old->TableIndex, border[placed++].New);
        else
            Tetras.RemoveElm(old->TableIndex, 0);
        old->Forget();
        FreeTetras.push_back(old);
    }
    for (; placed < border.Count; ++placed) Tetras.RecordNewElm(border[placed].New);
    cavity.Members.Count = 0;
    Vertices.RecordNewElm(v);
}

int GPolyVolum::MeshPoint(TetraVertex* v, GTetrah* start) {
    const MarksEnd marksEnd(m_Cavity);
    if (VoronoiAnalysis(*v, start, m_Cavity) == 0) return 1;
    RemeshRegion(v, m_Cavity);
    m_Octree.Insert(v);
    return 0;
}

int GPolyVolum::MeshPointAndUpdateContour(TetraVertex* v, GTetrah* start, GPolyCont* contour,
                                          std::set<GContTri*>& removed) {
    const MarksEnd marksEnd(m_Cavity);
    if (!ContourMirror::Of(*contour) || VoronoiAnalysis(*v, start, m_Cavity) == 0) return 1;
    for (const Cavity::Member& member : m_Cavity.Members) {
        GTetrah* const t = member.Tetra;
        for (int f = 0; f < 4; ++f) {
            GContTri* const triangle = t->GetContTri(f);
            if (!triangle) continue;
            removed.insert(triangle);
            triangle->Tetrah = nullptr;
        }
    }
    // The faces around the cavity stay, and the surface may need them again.
    for (const Cavity::Face& face : m_Cavity.Border)
        if (face.Outside) face.Outside->Info[face.OutsideFace].Set(GTetInfo::Excluded, false);
    RemeshRegion(v, m_Cavity);
    m_Octree.Insert(v);
    return 0;
}

int GPolyVolum::MeshPointLocally(TetraVertex* v, GTetrah* t) {
    for (int f = 0; f < 4; ++f)
        if (SideOfFace(*t, f, v->Position) >= 0 || !GTetFace(t, f).ValidTetra(*v, true)) return 1;
    m_IsDelaunay = false;
    const MarksEnd marksEnd(m_Cavity);
    m_Cavity.Begin(t);
    m_Cavity.Sides.MakeRoom(4);
    for (std::uint32_t f = 0; f < 4; ++f) m_Cavity.Sides[m_Cavity.Sides.Count++] = f;
    t->Info[0].Set(GTetInfo::InCavity);
    FindCorners(m_Cavity, 0, v->Position);
    FindFaces(m_Cavity);
    FindSpheres(m_Cavity, 0, v->Position);
    RemeshRegion(v, m_Cavity);
    return 0;
}

// ---- Insertion ----

TetraVertex* GPolyVolum::NewVertex(const GPointDouble& p, const GVector3* direction, const VoxBaseMulti* cloudOctree,
                                   const GPointDouble* lookupPoint) {
    auto* const v = new TetraVertex(p, direction);
    if (!cloudOctree) return v;
    if (const auto found = NodeAt(*cloudOctree, lookupPoint ? *lookupPoint : p); found.Node) {
        v->VoxelLevel = found.Level;
        // An octree with one point in each leaf splits by the distance of neighbours: its cells tell no spacing.
        v->VoxelSize = cloudOctree->maximumCount == 1 && cloudOctree->minimumCount == 0 ? 1e15 : found.Side;
    }
    return v;
}

int GPolyVolum::InsertNewPoint(const GPointDouble& p, double minSquareFaceDistance, double tolerance,
                               double minSquareVertexDistance, const GVector3* direction,
                               const VoxBaseMulti* cloudOctree, const GPointDouble* lookupPoint) {
    return InsertNewPointUpdateGPolyCont(p, minSquareFaceDistance, tolerance, minSquareVertexDistance, direction,
                                         cloudOctree, lookupPoint, nullptr, nullptr);
}

namespace {

void TakeOffSurface(const std::set<GContTri*>& removed, GPolyCont& contour, std::set<GContTri*>* touched) {
    std::vector<GContTri*> ordered(removed.begin(), removed.end());
    std::ranges::sort(ordered, {}, &GContTri::TableIndex);
    for (GContTri* const t : ordered) {
        if (touched) {
            for (unsigned k = 0; k < 3; ++k)
                if (GContTri* const neighbour = t->GetElm(k)->Twin->GetParentTriangle()) touched->insert(neighbour);
            touched->erase(t);
        }
        Primitive::GContHole::RemoveTriangle(t, contour);
    }
}

}  // namespace

int GPolyVolum::InsertNewPointUpdateGPolyCont(const GPointDouble& p, double minSquareFaceDistance, double tolerance,
                                              double minSquareVertexDistance, const GVector3* direction,
                                              const VoxBaseMulti* cloudOctree, const GPointDouble* lookupPoint,
                                              GPolyCont* contour, std::set<GContTri*>* touched) {
    int location = 0, face = 0;
    double squareFaceDistance = 0.0;
    GTetrah* const t =
        GetTetraContainingPoint(p, direction, &location, minSquareVertexDistance, tolerance, squareFaceDistance, face);
    if (!t) return NotInsertable;
    if (IsOnVertex(location) || location >= GTetrah::Location::Outside) return Refused;

    const bool isFree = (minSquareFaceDistance == 0.0 || squareFaceDistance >= minSquareFaceDistance) &&
                        (minSquareVertexDistance == 0.0 ||
                         !t->GetVrtxInsideSphere(NearVertexDepth, -1, p, direction, minSquareVertexDistance));

    GVector3 normal;
    if (direction) {
        normal = *direction;
    } else if (TellsNormal(location)) {  // also where the point is refused
        normal = DirectionOf(*t, face);
        for (int k = 0; k < 3; ++k) t->GetVertex2(face, k)->UpdateNormal(normal);
    }
    if (!isFree) return Refused;

    TetraVertex* const v = NewVertex(p, direction, cloudOctree, lookupPoint);
    v->UpdateNormal(normal);
    std::set<GContTri*> removed;
    if ((contour ? MeshPointAndUpdateContour(v, t, contour, removed) : MeshPoint(v, t)) != 0) {
        delete v;
        return NotInsertable;
    }
    if (contour) TakeOffSurface(removed, *contour, touched);
    return Inserted;
}

unsigned GPolyVolum::InsertNewPointLocally(const GPointDouble& p, double tolerance, double minSquareVertexDistance,
                                           const VoxBaseMulti* cloudOctree, const GPointDouble* lookupPoint) {
    int location = 0, face = 0;
    double squareFaceDistance = 0.0;
    GTetrah* const t =
        GetTetraContainingPoint(p, nullptr, &location, minSquareVertexDistance, tolerance, squareFaceDistance, face);
    if (!t || location == GTetrah::Location::Outside) return LocalInsertion::NotInsertable;
    if (location == GTetrah::Location::NearVertex || IsOnVertex(location)) return LocalInsertion::Refused;
    if (location != GTetrah::Location::Inside) return LocalInsertion::OnEdgeOrFace;
    if (minSquareVertexDistance < s_AbsoluteAccuracy &&
        t->GetVrtxInsideSphere(NearVertexDepth, -1, p, nullptr, minSquareVertexDistance))
        return LocalInsertion::Refused;

    TetraVertex* const v = NewVertex(p, nullptr, cloudOctree, lookupPoint);
    if (MeshPointLocally(v, t) != 0) {
        delete v;
        return LocalInsertion::NotInsertable;
    }
    m_Octree.Insert(v);
    return LocalInsertion::Inserted;
}

}  // namespace kyl::Data::Surface
