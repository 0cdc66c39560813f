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

#include "kyl/data/surface/volume/ContourMirror_internal.h"
#include "kyl/data/surface/volume/GPolyVolum.h"
#include "kyl/math/geometry/Predicates.h"
#include "kyl/math/GPointSimple.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/math/Vectors_internal.h"
#include "kyl/partition/VoxBaseMulti.h"
#include "kyl/platform/LargePages.h"

namespace kyl::Data::Surface {

using Primitive::GContTri;
using Primitive::GTetInfo;
using Primitive::TetraSphere;
using namespace Math::Utility;

namespace {

using GTetrah = Primitive::GTetrah;
using TetraVertex = Primitive::TetraVertex;

constexpr int NearVertexDepth = 100;  // tetrahedra that the search for a near vertex goes through; only a bound

bool IsInCavity(const GTetrah& t) { return t.Info[0].Has(GTetInfo::InCavity); }

const GPointDouble& Corner(const GTetrah& t, int face, int k) { return t.GetVertex2(face, k)->Position; }

int SideOfFace(const GTetrah& t, int face, const GPointDouble& p) {  // 1: outside
    return Predicates::Orient(Corner(t, face, 0), Corner(t, face, 1), Corner(t, face, 2), p);
}

bool IsOnVertex(int location) {
    return location >= GTetrah::Location::FirstVertex && location < GTetrah::Location::FirstEdge;
}

}  // namespace

// ---- Where a point lies ----

// Visibility walk: crosses any face that has the point on its outer side. In a Delaunay tetrahedrization that can't go
// in circles. In others it can, so the face that is tried first changes from step to step.
GTetrah* GPolyVolum::Walk(const GPointDouble& p, GTetrah* t) const {
    constexpr int longest = 20000;  // steps; a straight way across a billion tetrahedra takes some thousand
    int from = -1;
    for (unsigned step = 0; step < longest; ++step) {
        int exit = -1;
        for (unsigned k = 0; k < 4; ++k) {
            const int f = int((k + step) % 4);
            if (f != from && SideOfFace(*t, f, p) > 0) {
                exit = f;
                break;
            }
        }
        if (exit < 0) return t;
        if (!t->Neighbor[exit]) return nullptr;
        from = t->Info[exit].GetMatch();
        t = t->Neighbor[exit];
    }
    return nullptr;
}

// For points outside, and volumes with gaps.
GTetrah* GPolyVolum::FindBySphere(const GPointDouble& p) const {
    const auto found = std::find_if(Tetras.begin(), Tetras.end(),
                                    [&](const GTetrah* t) { return t->IsInside(p, GTetrah::Region::Sphere); });
    return found == Tetras.end() ? nullptr : *found;
}

GTetrah* GPolyVolum::GetTetraContainingPoint(const GPointDouble& p, const GVector3* direction, int* location,
                                             double minSquareVertexDistance, double tolerance,
                                             double& squareFaceDistance, int& face) const {
    // The GTetrah::Location, by the set of faces that the point is on, bit f for face f: two faces meet in an edge,
    // three in a vertex.
    constexpr std::int8_t places[] = {0, 11, 12, 6, 13, 7, 9, 3, 14, 5, 8, 2, 10, 1, 4, 0};
    const double squareTolerance = tolerance == 0.0 ? s_AbsoluteAccuracySquare : tolerance * tolerance;

    if (Tetras.empty() || !IsFinite(p)) return nullptr;
    GTetrah* start = Tetras[0];
    if (const TetraVertex* const near = m_Octree.FindNear(p); near && near->Tetrah) {
        start = near->Tetrah;
        const double squareDistance = (near->Position - p).SquareLength();
        if (squareDistance < squareTolerance) {
            squareFaceDistance = 0.0;
            face = 0;
            if (location) *location = int(start->FindVertexIndex(near)) + GTetrah::Location::FirstVertex;
            return start;
        }
        if (squareDistance < minSquareVertexDistance && (!direction || !near->IsScanningDirectionSet())) {
            if (location) *location = GTetrah::Location::NearVertex;
            return start;
        }
    }

    GTetrah* const t = Walk(p, start);
    if (!t) {
        GTetrah* const found = location ? FindBySphere(p) : nullptr;
        if (found) *location = found->WhereIsPoint(p, tolerance, squareFaceDistance, face);
        return found;
    }

    unsigned on = 0;
    squareFaceDistance = 1e100;
    for (int f : {0, 2, 3, 1}) {
        const GVector3 normal = t->GetNormal(f);
        const double height = Dot(normal, p - Corner(*t, f, 0));
        const double squareDistance = height * height / normal.SquareLength();
        if (squareDistance <= squareTolerance) on |= 1u << f;
        if (squareDistance < squareFaceDistance) {
            squareFaceDistance = squareDistance;
            face = f;
        }
    }
    if (location) {
        *location = places[on];
        if (std::popcount(on) > 2) {  // near a vertex, or just in a tetrahedron that is thin there
            *location = GTetrah::Location::FirstFace + face;
            for (int i = 3; i >= 0; --i)
                if ((t->Vertex[i]->Position - p).SquareLength() <= squareTolerance)
                    *location = GTetrah::Location::FirstVertex + i;
        }
    }
    return t;
}

// ---- The cavity ----

namespace {

// A point less deep in a sphere, as a part of the squared radius, is on it. With 1e-10 ties still add up; with 0 the
// rounding of their coordinates decides among the points of a grid or a sphere, which takes up to three times as long.
constexpr double TieDepth = 1e-12;
constexpr double LongRounding = std::numeric_limits<long double>::epsilon() / std::numeric_limits<double>::epsilon();

// The determinant of IsInSphereUpClose, with errors that are smaller by that factor.
long double LongSphereDeterminant(const GTetrah& t, const GPointDouble& p) {
    long double x[4], y[4], z[4], square[4];
    for (int i = 0; i < 4; ++i) {
        const GPointDouble& corner = t.Vertex[i]->Position;
        x[i] = static_cast<long double>(corner.x) - p.x;
        y[i] = static_cast<long double>(corner.y) - p.y;
        z[i] = static_cast<long double>(corner.z) - p.z;
        square[i] = x[i] * x[i] + y[i] * y[i] + z[i] * z[i];
    }
    const auto area = [&](int i, int j) { return x[i] * y[j] - x[j] * y[i]; };
    const auto volume = [&](int i, int j, int k) { return z[i] * area(j, k) - z[j] * area(i, k) + z[k] * area(i, j); };
    return square[0] * volume(1, 2, 3) - square[1] * volume(0, 2, 3) + square[2] * volume(0, 1, 3) -
           square[3] * volume(0, 1, 2);
}

}  // namespace

// The in-sphere determinant, relative to p, with a forward error bound. It equals (|p - centre|² - radius²) times
// "volume", which is six times that of the tetrahedron; so it is negative inside. The margin is the least depth in the
// sphere that counts, as a part of the squared radius.
bool GPolyVolum::IsInSphereUpClose(const GTetrah& t, const GPointDouble& p, double margin) {
    const GVector3 a = t.Vertex[0]->Position - p, b = t.Vertex[1]->Position - p, c = t.Vertex[2]->Position - p,
                   d = t.Vertex[3]->Position - p;
    const GVector3 ab = Cross(a, b), cd = Cross(c, d);
    const double abc = Dot(ab, c), abd = Dot(ab, d), acd = Dot(a, cd), bcd = Dot(b, cd);
    const double determinant =
        a.SquareLength() * bcd - b.SquareLength() * acd + c.SquareLength() * abd - d.SquareLength() * abc;
    const double volume = std::abs(bcd - acd + abd - abc);
    const auto largest = [](double i, double j, double k, double l) {
        return std::max(std::max(std::abs(i), std::abs(j)), std::max(std::abs(k), std::abs(l)));
    };
    const double x = largest(a.x, b.x, c.x, d.x), y = largest(a.y, b.y, c.y, d.y), z = largest(a.z, b.z, c.z, d.z);
    // 24 products of at most (x^2 + y^2 + z^2) * x * y * z, with 13 roundings each.
    const double error = 4e-14 * (x * x + y * y + z * z) * (x * y * z);
    const double unit = t.SquareRadius * volume;
    // In a sliver, that error is a noticeable part of the radius. Ties of that size would add up from one insertion to
    // the next, as they do inside the tube of a torus.
    if (margin == 0.0 && std::abs(determinant) <= error && error > TieDepth * unit)
        return LongSphereDeterminant(t, p) < -std::max(error * LongRounding, TieDepth * unit);
    return determinant < -std::max(error, margin * unit);
}

int GPolyVolum::VoronoiAnalysis(const TetraVertex& v, GTetrah* start, Cavity& cavity) const {
    const GPointDouble& p = v.Position;
    auto& [tetras, border] = cavity;
    tetras.clear();
    border.clear();
    const auto take = [&](GTetrah* t) {
        t->Info[0].Set(GTetInfo::InCavity);
        tetras.push_back(t);
        for (const GTetrah* neighbour : t->Neighbor) __builtin_prefetch(neighbour);
    };
    const auto refuse = [&] {
        for (GTetrah* t : tetras) t->Info[0].Set(GTetInfo::InCavity, false);
        return 0;
    };

    assert(!IsInCavity(*start));  // the last insertion left no marks
    // A true Delaunay cavity has all its vertices on its border. One that was enlarged may have swallowed some.
    bool mayEnclose = !m_IsDelaunay;
    take(start);
    for (std::size_t i = 0; i < tetras.size(); ++i) {
        GTetrah* const t = tetras[i];
        for (int f = 0; f < 4; ++f) {
            GTetrah* const neighbour = t->Neighbor[f];
            if (neighbour) {
                if (IsInCavity(*neighbour)) continue;
                if (IsInSphere(*neighbour, p)) {
                    take(neighbour);
                    continue;
                }
            }
            const TetraSphere sphere(Corner(*t, f, 0), Corner(*t, f, 1), Corner(*t, f, 2), p);
            // Rounding changes the determinant by less than 1e-15 times the root of its bound.
            const bool isClear = sphere.Determinant * sphere.Determinant > 1e-22 * sphere.SquareBound;
            if (isClear ? sphere.Determinant > 0.0 : SideOfFace(*t, f, p) < 0) {
                border.push_back({t, neighbour, nullptr, f, t->Info[f].GetMatch(), sphere});
            } else {
                // On the outer boundary the point divides the face.
                if (!neighbour && SideOfFace(*t, f, p) > 0) return refuse();
                if (neighbour) take(neighbour);
                mayEnclose = true;
            }
        }
    }
    if (mayEnclose) {
        // Faces may have ended up between two tetrahedra of the cavity, and vertices among them: those would be lost.
        std::erase_if(border, [](const Cavity::Face& f) { return f.Outside && IsInCavity(*f.Outside); });
        std::vector<const TetraVertex*> outer;
        for (const Cavity::Face& face : border)
            for (int k = 0; k < 3; ++k) outer.push_back(face.Inside->GetVertex2(face.InsideFace, k));
        std::sort(outer.begin(), outer.end());
        for (const GTetrah* t : tetras)
            for (const TetraVertex* corner : t->Vertex)
                if (!std::binary_search(outer.begin(), outer.end(), corner)) return refuse();
    }
    return border.empty() ? refuse() : int(border.size());
}

namespace {

// In a tetrahedron with the new vertex as number 3 and a face of the border as face 0: the faces behind the edges 01,
// 12 and 20.
constexpr std::array<int, 3> FaceOfEdge = {3, 1, 2};

// Two new tetrahedra meet where their faces of the border do. Each edge of a closed border runs both ways, once in each
// of two faces: a table by its ends finds the other one.
class EdgeTable {
public:
    void Add(const GTetrah& t) {  // in the order of the border
        if (m_VertexCount > Most || m_FaceCount == MostFaces) return void(m_VertexCount = Most + 1);
        std::uint8_t* const numbers = m_Numbers[m_FaceCount];
        for (int k = 0; k < 3; ++k) numbers[k] = GetNumber(t.Vertex[k]);
        for (unsigned e = 0; e < 3; ++e)  // what isn't written is never read
            m_Edges[numbers[e]][numbers[NextOf[e]]] = std::uint16_t(m_FaceCount << 2 | e);
        ++m_FaceCount;
    }
    bool Link(const std::vector<GPolyVolum::Cavity::Face>& border) const {
        // By Euler's formula, a closed border without handles has 2 V - 4 triangles.
        if (m_VertexCount > Most || border.size() != 2 * m_VertexCount - 4) return false;
        for (std::size_t i = 0; i < border.size(); ++i)
            for (int e = 0; e < 3; ++e) {
                const unsigned other = m_Edges[m_Numbers[i][NextOf[e]]][m_Numbers[i][e]];
                border[i].New->Neighbor[FaceOfEdge[e]] = border[other >> 2].New;
                border[i].New->Info[FaceOfEdge[e]].SetMatch(FaceOfEdge[other & 3]);
            }
        return true;
    }

private:
    static constexpr unsigned Most = 64, MostFaces = 2 * Most - 4;  // seldom are there more than 40 vertices
    static constexpr std::array<std::uint8_t, 3> NextOf = {1, 2, 0};

    std::uint8_t GetNumber(TetraVertex* v) {
        if (m_VertexCount <= Most && v->CavityIndex < m_VertexCount && m_Vertices[v->CavityIndex] == v)
            return std::uint8_t(v->CavityIndex);
        if (m_VertexCount >= Most) {
            m_VertexCount = Most + 1;
            return 0;
        }
        m_Vertices[m_VertexCount] = v;
        return std::uint8_t(v->CavityIndex = m_VertexCount++);
    }

    unsigned m_VertexCount = 0, m_FaceCount = 0;
    const TetraVertex* m_Vertices[Most];
    std::uint8_t m_Numbers[MostFaces][3];
    std::uint16_t m_Edges[Most][Most];  // position of the face << 2 | number of the edge
};

// The slower way, for large borders and open ones: turns around the edge, through the cavity, whose faces at the border
// lead to the new tetrahedra.
void LinkByTurning(const std::vector<GPolyVolum::Cavity::Face>& border) {
    for (const auto& face : border) face.Inside->Neighbor[face.InsideFace] = face.New;
    for (const auto& face : border)
        for (int e = 0; e < 3; ++e) {
            GTetrah* const t = face.New;
            const TetraVertex *const a = t->Vertex[e], *const b = t->Vertex[(e + 1) % 3];
            const GTetrah* inside = face.Inside;
            unsigned f = unsigned(face.InsideFace);
            GTetrah* next;
            do {
                const unsigned opposite = (f + 3) % 4;
                // The four vertex numbers add up to 6. The way on leads through the other face at the edge.
                const unsigned third = 6 - opposite - inside->FindVertexIndex(a) - inside->FindVertexIndex(b);
                const unsigned out = (third + 1) % 4;
                next = inside->Neighbor[out];
                f = unsigned(inside->Info[out].GetMatch());
                inside = next;
            } while (next && IsInCavity(*next));
            if (!next) continue;  // on the outer boundary
            const int k = next->Vertex[0] == b ? 0 : next->Vertex[1] == b ? 1 : 2;
            t->Link(FaceOfEdge[e], *next, FaceOfEdge[k]);
        }
}

[[maybe_unused]] bool NeighboursLinkBack(const GPolyVolum::Cavity::Face& face) {
    const GTetrah& t = *face.New;
    for (int f = 0; f < 4; ++f)
        if (t.Neighbor[f] && t.Neighbor[f]->Neighbor[t.Info[f].GetMatch()] != &t) return false;
    return true;
}

}  // namespace

void GPolyVolum::RemeshRegion(TetraVertex* v, Cavity& cavity) {
    auto& [tetras, border] = cavity;

    EdgeTable edges;
    for (Cavity::Face& face : border) {
        GTetrah* const t = face.New = NewTetra();
        for (int k = 0; k < 3; ++k) {
            TetraVertex* const corner = t->Vertex[k] = face.Inside->GetVertex2(face.InsideFace, k);
            corner->Hold();
            corner->Tetrah = t;
        }
        t->Vertex[3] = v;
        v->Hold();
        t->Centre = face.Sphere.Centre;
        t->SquareRadius = face.Sphere.SquareRadius;
        t->Info[1].Set(GTetInfo::Flattish, face.Sphere.IsCoarse());
        if (face.Outside) t->Link(0, *face.Outside, face.OutsideFace);
        edges.Add(*t);
    }
    v->Tetrah = border.front().New;
    if (!edges.Link(border)) LinkByTurning(border);
    assert(std::ranges::all_of(border, NeighboursLinkBack));

    // New tetrahedra take the places of old ones in the table.
    std::size_t placed = 0;
    for (GTetrah* old : tetras) {
        if (placed < border.size())
            Tetras.SetElm(old->TableIndex, border[placed++].New);
        else
            Tetras.RemoveElm(old->TableIndex, 0);
        old->Forget();
        FreeTetras.push_back(old);
    }
    for (; placed < border.size(); ++placed) Tetras.RecordNewElm(border[placed].New);
    tetras.clear();
    Vertices.RecordNewElm(v);
}

int GPolyVolum::MeshPoint(TetraVertex* v, GTetrah* start) {
    if (VoronoiAnalysis(*v, start, m_Cavity) == 0) return 1;
    RemeshRegion(v, m_Cavity);
    m_Octree.Insert(v);
    return 0;
}

int GPolyVolum::MeshPointAndUpdateContour(TetraVertex* v, GTetrah* start, GPolyCont* contour,
                                          std::set<GContTri*>& removed) {
    if (!ContourMirror::Of(*contour) || VoronoiAnalysis(*v, start, m_Cavity) == 0) return 1;
    for (GTetrah* const t : m_Cavity.Tetras) {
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
    m_Cavity.Tetras.assign(1, t);
    m_Cavity.Border.clear();
    t->Info[0].Set(GTetInfo::InCavity);
    for (int f = 0; f < 4; ++f)
        m_Cavity.Border.push_back({t, t->Neighbor[f], nullptr, f, t->Info[f].GetMatch(),
                                   TetraSphere(Corner(*t, f, 0), Corner(*t, f, 1), Corner(*t, f, 2), v->Position)});
    RemeshRegion(v, m_Cavity);
    return 0;
}

// ---- Insertion ----

TetraVertex* GPolyVolum::NewVertex(const GPointDouble& p, const GVector3* direction, const VoxBaseMulti* cloudOctree,
                                   const GPointDouble* lookupPoint) {
    auto* const v = new TetraVertex(p, direction);
    if (!cloudOctree) return v;
    // As the origin of a frame, the point keeps its digits.
    const GPointSimple origin(0.0f, 0.0f, 0.0f);
    const Matrix3x4 frame(Matrix3x3(), GVector3(lookupPoint ? *lookupPoint : p));
    GPointDouble centre;
    double side = 0.0;
    std::uint16_t level = 0;
    std::uint8_t octant = 0;
    if (cloudOctree->WhichVoxel(nullptr, &origin, centre, side, level, octant, nullptr, frame)) {
        v->VoxelLevel = level;
        // An octree with one point in each leaf splits by the distance of neighbours: its cells tell no spacing.
        v->VoxelSize = cloudOctree->maximumCount == 1 && cloudOctree->minimumCount == 0 ? 1e15 : side;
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
    } else if (location == GTetrah::Location::Inside ||
               location >= GTetrah::Location::FirstFace) {  // a refused point still tells how the surface turns
        normal = t->GetNormal(face);
        normal /= normal.MaxAbs();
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

// ---- Many points ----
//
// A biased randomized insertion order (BRIO). Neighbours should come one after another, so that memory is near; but
// early points should be spread over the whole, so that few tetrahedra are built in vain. So the points are dealt at
// random into rounds, each eight times as large as the one before, and within a round they follow the Morton curve.

namespace {

// The lower 16 bits of a number with two zeros between one and the next.
std::uint64_t Spread(std::uint64_t bits) {
    bits = (bits | bits << 16) & 0x0000ff0000ff;
    bits = (bits | bits << 8) & 0x00f00f00f00f;
    bits = (bits | bits << 4) & 0x0c30c30c30c3;
    return (bits | bits << 2) & 0x249249249249;
}

std::vector<std::uint32_t> OrderOfInsertion(std::span<const GPointDouble> points) {
    GPointDouble low(1e300, 1e300, 1e300), high(-1e300, -1e300, -1e300);
    for (const GPointDouble& p : points) {
        if (!IsFinite(p)) continue;
        low = {std::min(low.x, p.x), std::min(low.y, p.y), std::min(low.z, p.z)};
        high = {std::max(high.x, p.x), std::max(high.y, p.y), std::max(high.z, p.z)};
    }
    const double scale = 65535.0 / std::max((high - low).MaxAbs(), 1e-300);
    const auto cell = [&](double d) { return std::uint32_t(std::clamp(d * scale, 0.0, 65535.0)); };

    struct Entry {
        std::uint64_t place;
        std::uint32_t point, round;
    };
    std::vector<Entry> entries;
    entries.reserve(points.size());
    AdviseLargePages(entries.data(), points.size() * sizeof entries[0]);
    for (std::size_t i = 0; i < points.size(); ++i) {
        const GVector3 d = IsFinite(points[i]) ? points[i] - low : GVector3();
        // The steps of SplitMix64 make a random number of the index. Each three leading zeros, with a chance of an
        // eighth, move the point to an earlier round.
        const std::uint64_t random = (i + 1) * 0x9e3779b97f4a7c15u;
        entries.push_back({Spread(cell(d.x)) << 2 | Spread(cell(d.y)) << 1 | Spread(cell(d.z)), std::uint32_t(i),
                           std::uint32_t(std::countl_zero((random ^ random >> 29) * 0xbf58476d1ce4e5b9u) / 3)});
    }
    std::sort(entries.begin(), entries.end(), [](const Entry& a, const Entry& b) {
        return a.round != b.round ? a.round > b.round : a.place != b.place ? a.place < b.place : a.point < b.point;
    });
    std::vector<std::uint32_t> order(points.size());
    std::transform(entries.begin(), entries.end(), order.begin(), [](const Entry& e) { return e.point; });
    return order;
}

}  // namespace

std::vector<std::uint32_t> GPolyVolum::PrepareInsertion(std::span<const GPointDouble> points) {
    const auto makeRoom = [](auto& table, std::size_t count) {
        table.Reallocate(table.size() + count, false);
        AdviseLargePages(table.end(), count * sizeof table[0]);
    };
    makeRoom(Vertices, points.size());
    makeRoom(Tetras, 8 * points.size());  // as many as most surfaces need
    return OrderOfInsertion(points);
}

std::vector<std::uint32_t> GPolyVolum::InsertNewPoints(std::span<const GPointDouble> points) {
    std::vector<std::uint32_t> refused;
    for (const std::uint32_t i : PrepareInsertion(points))
        if (InsertNewPoint(points[i], 0.0, 0.0, 0.0, nullptr, nullptr, nullptr) != Inserted) refused.push_back(i);
    std::sort(refused.begin(), refused.end());
    return refused;
}

}  // namespace kyl::Data::Surface
