// The longest edge is halved, again and again. After each cut, Lawson flips make the triangles around the new vertex
// those of a Delaunay triangulation, as far as the surface is smooth there. All this is done on plain arrays, as most
// of the time would else go into waiting for memory: where thousands of slivers meet in a vertex, each is flipped a
// dozen times.
#include "kyl/algo/inspection/ShorterEdges_internal.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstdint>
#include <limits>
#include <numbers>
#include <vector>

#include "kyl/data/surface/attribute/CarriedData_internal.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/math/GPointSimple.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Inspection {

using Data::Primitive::MeshVertex;
using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;
using Data::Surface::GPolyhedron;
using Math::Algebra::GPointSimple;

namespace {

constexpr std::uint32_t None = std::numeric_limits<std::uint32_t>::max();
// An edge of a length L, along which the surface turns by an angle A, runs L * A / 8 below it.
constexpr double MostBulge = 0.008;  // L * A, in longest edges

struct Face {
    std::array<std::uint32_t, 3> Corners, Neighbors;  // by index; edges as those of a Triangle
    std::array<GPointSimple, 3> Normals;              // of the old surface at the corners
    std::array<bool, 3> IsFixed;                      // edges that stay
};

class EdgeHalving {
public:
    struct Parents {
        std::uint32_t First, Second;
    };

    EdgeHalving(const GPolyhedron& mesh, double longest, const std::vector<bool>& areTooLarge);
    void Run(Thermometer* progress);

    const std::vector<Face>& GetFaces() const { return m_Faces; }
    const std::vector<std::uint32_t>& GetOrigins() const { return m_Origins; }  // an old triangle near each face
    const std::vector<Parents>& GetParents() const { return m_Parents; }        // of the new vertices
    const GPointDouble& PlaceOf(std::uint32_t vertex) const { return m_Places[vertex]; }

private:
    struct Entry {
        float SquareLength;  // of the face's longest edge, or else the entry is out of date
        std::uint32_t Face;
    };
    // One for each doubling of the square, as the exponent of a float tells. That leaves fewer triangles than an exact
    // order does.
    static std::size_t ListFor(float squareLongestEdges) {
        constexpr float HalfAStep = std::numbers::sqrt2_v<float>;
        return std::bit_cast<std::uint32_t>(HalfAStep * squareLongestEdges) >> 23;
    }

    const GPointDouble& Corner(const Face& face, int i) const { return m_Places[face.Corners[std::size_t(i)]]; }
    int LongestEdge(const Face& face, float& squareLength) const;
    bool IsTooLarge(std::uint32_t face) const { return m_AreTooLarge[m_Origins[face]]; }
    void Enqueue(std::uint32_t face);
    int EdgeBack(std::uint32_t face, int edge) const;  // in the neighbour there
    void Relink(std::uint32_t face, int edge);         // tells the neighbour there

    void Halve(std::uint32_t face, int edge);
    std::uint32_t Cut(std::uint32_t face, int edge, std::uint32_t middle);
    void FlipAround();
    std::uint32_t Flip(std::uint32_t face);

    std::vector<GPointDouble> m_Places;
    std::vector<Face> m_Faces;
    std::vector<std::uint32_t> m_Origins;
    std::vector<Parents> m_Parents;
    const std::vector<bool>& m_AreTooLarge;  // of the old triangles
    const double m_SquareLongest;
    const double m_SquareBulge;
    std::vector<std::vector<Entry>> m_Lists{ListFor(std::numeric_limits<float>::infinity())};
    std::size_t m_Longest = 0;                       // list that may have entries
    std::vector<std::uint32_t> m_JoinedTo;           // for each vertex: the last new one that it was joined to
    std::vector<std::uint32_t> m_Around, m_Waiting;  // faces at the new vertex, which is the last corner of each
};

EdgeHalving::EdgeHalving(const GPolyhedron& mesh, double longest, const std::vector<bool>& areTooLarge)
    : m_AreTooLarge(areTooLarge),
      m_SquareLongest(longest * longest),
      m_SquareBulge(Square(MostBulge * longest)),
      m_JoinedTo(mesh.Vertices.size(), None) {
    m_Places.reserve(mesh.Vertices.size());
    m_Faces.reserve(mesh.Triangles.size());
    for (const MeshVertex* const v : mesh.Vertices) m_Places.push_back(v->Position);
    for (const Triangle* const t : mesh.Triangles) {
        Face& face = m_Faces.emplace_back();
        face.Normals.fill(GPointSimple(GPointDouble(t->GetNormal(1))));
        for (int k = 0; k < 3; ++k) {
            const auto i = std::size_t(k);
            face.Corners[i] = t->Vertex[k]->TableIndex;
            const int back = Data::Surface::EdgeBack(*t, k);
            const bool isSound = back >= 0 && t->Neighbor[k]->Vertex[back] != t->Vertex[k];
            face.Neighbors[i] = isSound ? t->Neighbor[k]->TableIndex : None;
            face.IsFixed[i] = !isSound || Data::Surface::IsSeam(*t, k);
        }
        m_Origins.push_back(t->TableIndex);
    }
    for (std::uint32_t i = 0; i < m_Faces.size(); ++i) Enqueue(i);
}

int EdgeHalving::LongestEdge(const Face& face, float& squareLength) const {
    int longest = 0;
    squareLength = 0.0f;
    for (int k = 0; k < 3; ++k) {
        const auto square = float((Corner(face, NextCorner(k)) - Corner(face, k)).SquareLength());
        if (square > squareLength) squareLength = square, longest = k;
    }
    return longest;
}

void EdgeHalving::Enqueue(std::uint32_t face) {
    if (!IsTooLarge(face)) return;
    float squareLength = 0.0f;
    LongestEdge(m_Faces[face], squareLength);
    if (!(squareLength > m_SquareLongest) || !std::isfinite(squareLength)) return;
    const std::size_t list = ListFor(float(squareLength / m_SquareLongest));
    m_Lists[list].push_back({squareLength, face});
    m_Longest = std::max(m_Longest, list);
}

int EdgeHalving::EdgeBack(std::uint32_t face, int edge) const {
    const std::uint32_t start = m_Faces[face].Corners[std::size_t(edge)];
    const std::uint32_t end = m_Faces[face].Corners[std::size_t(NextCorner(edge))];
    const auto& corners = m_Faces[m_Faces[face].Neighbors[std::size_t(edge)]].Corners;
    return corners[0] == end && corners[1] == start ? 0 : corners[1] == end && corners[2] == start ? 1 : 2;
}

void EdgeHalving::Relink(std::uint32_t face, int edge) {
    const std::uint32_t neighbor = m_Faces[face].Neighbors[std::size_t(edge)];
    if (neighbor != None) m_Faces[neighbor].Neighbors[std::size_t(EdgeBack(face, edge))] = face;
}

void EdgeHalving::Run(Thermometer* progress) {
    constexpr std::size_t Most = 4'000'000;  // a bound for damaged meshes: the useful edges take a million
    General::ThermProgress steps(progress, double(m_Faces.size()));
    while (m_Parents.size() < Most) {
        while (m_Longest > 0 && m_Lists[m_Longest].empty()) --m_Longest;
        if (m_Longest == 0) return;
        const Entry next = m_Lists[m_Longest].back();
        m_Lists[m_Longest].pop_back();
        float squareLength = 0.0f;
        const int edge = LongestEdge(m_Faces[next.Face], squareLength);
        if (squareLength != next.SquareLength) continue;
        steps.Progress(1.0, ProgressMode::Increment);
        Halve(next.Face, edge);
        FlipAround();
        for (const std::uint32_t face : m_Around) Enqueue(face);
    }
}

void EdgeHalving::Halve(std::uint32_t face, int edge) {
    const auto middle = std::uint32_t(m_Places.size());
    const std::uint32_t across = m_Faces[face].Neighbors[std::size_t(edge)];
    const int back = across != None ? EdgeBack(face, edge) : 0;
    const Parents ends{m_Faces[face].Corners[std::size_t(edge)], m_Faces[face].Corners[std::size_t(NextCorner(edge))]};
    m_Parents.push_back(ends);
    m_Places.push_back((m_Places[ends.First] + m_Places[ends.Second]) * 0.5);
    m_JoinedTo.push_back(middle);
    m_Around.clear();
    const std::uint32_t second = Cut(face, edge, middle);
    if (across == None) return;
    const std::uint32_t acrossSecond = Cut(across, back, middle);
    const auto link = [&](std::uint32_t a, std::uint32_t b) {  // a runs to the new vertex there, and b from it
        m_Faces[a].Neighbors[1] = b;
        m_Faces[b].Neighbors[2] = a;
    };
    link(face, acrossSecond);
    link(across, second);
}

// From (a, b, c), seen from the edge, to (c, a, middle) and (b, c, middle), whose number it gives.
std::uint32_t EdgeHalving::Cut(std::uint32_t face, int edge, std::uint32_t middle) {
    const auto second = std::uint32_t(m_Faces.size());
    const Face old = m_Faces[face];
    const auto a = std::size_t(edge), b = std::size_t(NextCorner(edge)), c = std::size_t(PreviousCorner(edge));
    const auto& normals = old.Normals;
    const GPointSimple normal = (normals[a] + normals[b]) * 0.5f;
    m_Faces[face] = {{old.Corners[c], old.Corners[a], middle},
                     {old.Neighbors[c], None, second},
                     {normals[c], normals[a], normal},
                     {old.IsFixed[c], old.IsFixed[a], false}};
    m_Faces.push_back({{old.Corners[b], old.Corners[c], middle},
                       {old.Neighbors[b], face, None},
                       {normals[b], normals[c], normal},
                       {old.IsFixed[b], false, old.IsFixed[a]}});
    m_Origins.push_back(m_Origins[face]);
    Relink(second, 0);
    for (const std::uint32_t corner : old.Corners) m_JoinedTo[corner] = middle;
    m_Around.insert(m_Around.end(), {face, second});
    return second;
}

void EdgeHalving::FlipAround() {
    m_Waiting = m_Around;
    while (!m_Waiting.empty()) {
        const std::uint32_t other = Flip(m_Waiting.back());
        if (other == None) {
            m_Waiting.pop_back();
            continue;
        }
        m_Waiting.push_back(other);
        m_Around.push_back(other);
    }
}

// Joins the new vertex to the one behind the edge across from it, if that is what a Delaunay triangulation wants. Gives
// the face there, which has become one at the new vertex, or None.
std::uint32_t EdgeHalving::Flip(std::uint32_t face) {
    constexpr double Smooth = 0.99;    // the least cosine between the faces' normals: 8 degrees
    constexpr double Rounding = 1e-9;  // of an angle near half a turn
    const Face inner = m_Faces[face];
    if (inner.IsFixed[0] || IsTooLarge(face) != IsTooLarge(inner.Neighbors[0])) return None;
    const Face outer = m_Faces[inner.Neighbors[0]];
    const int back = EdgeBack(face, 0);
    const std::uint32_t middle = inner.Corners[2], far = outer.Corners[std::size_t(PreviousCorner(back))];
    if (m_JoinedTo[far] == middle) return None;

    const GPointDouble &a = Corner(inner, 0), &b = Corner(inner, 1), &c = m_Places[middle], &d = m_Places[far];
    const GVector3 ca = a - c, cb = b - c, da = a - d, db = b - d;
    const double alongC = Dot(ca, cb), alongD = Dot(da, db);
    if (alongC >= 0.0 && alongD >= 0.0) return None;
    const GVector3 normalC = Cross(ca, cb), normalD = Cross(db, da), sum = normalC + normalD;
    const double areaC = normalC.Length(), areaD = normalD.Length(), area = sum.Length();
    const double opposite = alongC * areaD + alongD * areaC;  // has the sign of the sine of both angles' sum
    if (!(opposite < -Rounding * (std::abs(alongC) * areaD + std::abs(alongD) * areaC))) return None;
    const auto isSmooth = [&](const GVector3& normal, double length) {
        return Dot(normal, sum) > Smooth * length * area;  // also where two faces lie back to back
    };
    const GVector3 normalA = Cross(d - a, c - a), normalB = Cross(c - b, d - b);
    if (!isSmooth(normalC, areaC) || !isSmooth(normalD, areaD) || !isSmooth(normalA, normalA.Length()) ||
        !isSmooth(normalB, normalB.Length()))
        return None;
    const auto fromA = std::size_t(NextCorner(back)), fromFar = std::size_t(PreviousCorner(back));
    const GPointSimple &normal = inner.Normals[2], &farNormal = outer.Normals[fromFar];
    if (!((farNormal - normal).SquareLength() * (d - c).SquareLength() <= m_SquareBulge)) return None;

    const std::uint32_t other = inner.Neighbors[0];
    m_Faces[face] = {{inner.Corners[0], far, middle},
                     {outer.Neighbors[fromA], other, inner.Neighbors[2]},
                     {inner.Normals[0], farNormal, normal},
                     {outer.IsFixed[fromA], false, inner.IsFixed[2]}};
    m_Faces[other] = {{far, inner.Corners[1], middle},
                      {outer.Neighbors[fromFar], inner.Neighbors[1], face},
                      {farNormal, inner.Normals[1], normal},
                      {outer.IsFixed[fromFar], inner.IsFixed[1], false}};
    Relink(face, 0);
    Relink(other, 1);
    m_JoinedTo[far] = middle;
    return other;
}

// Gives the faces to the mesh that they came from.
void Write(const EdgeHalving& halving, GPolyhedron& mesh) {
    const Data::Surface::MeshEdit edit(mesh, Data::Surface::MeshEdit::Octree::Drop);
    const auto& faces = halving.GetFaces();
    const std::uint32_t oldTriangles = mesh.Triangles.size();
    for (const auto& [first, second] : halving.GetParents()) {
        auto* const v = new MeshVertex(halving.PlaceOf(mesh.Vertices.size()));
        mesh.Vertices.RecordNewElm(v);
        CarryToEdge(*v, mesh, *mesh.Vertices[first], *mesh.Vertices[second], 0.5);
    }
    for (std::size_t i = oldTriangles; i < faces.size(); ++i) {
        auto* const t = new Triangle;
        mesh.InsertInTable(t);
        t->Flags = mesh.Triangles[halving.GetOrigins()[i]]->Flags;
    }
    for (std::uint32_t i = 0; i < faces.size(); ++i) {
        Triangle& t = *mesh.Triangles[i];
        for (std::size_t k = 0; k < 3; ++k) {
            const std::uint32_t neighbor = faces[i].Neighbors[k];
            t.Vertex[k] = mesh.Vertices[faces[i].Corners[k]];
            t.Neighbor[k] = neighbor != None ? mesh.Triangles[neighbor] : nullptr;
        }
        t.Flags &= std::uint8_t(~Triangle::EdgeFlags);
        t.SetCompressedNormal(t.GetNormal(1));
    }
    mesh.UpdateTriUsing();
}

}  // namespace

std::unique_ptr<GPolyhedron> CopyWithShorterEdges(const GPolyhedron& mesh, double longest,
                                                  const std::vector<bool>& areTooLarge, Thermometer* progress) {
    auto copy = std::make_unique<GPolyhedron>(mesh, /*withOptimStruct=*/false);
    copy->UpdateTriUsing(GPolyhedron::DeleteUnused);
    EdgeHalving halving(*copy, longest, areTooLarge);
    halving.Run(progress);
    Write(halving, *copy);
    if (std::ranges::any_of(mesh.Triangles, [](const Triangle* t) { return Data::Surface::CarriesAnything(*t); })) {
        std::vector<Triangle*> near;
        for (const std::uint32_t origin : halving.GetOrigins()) near.push_back(mesh.Triangles[origin]);
        Data::Surface::CarryOver(mesh, *copy, near);
    }
    return copy;
}

}  // namespace kyl::Algo::Inspection
