// Where textures, values and the like lie is told by barycentric weights.
//
// New triangles are linked and added before the old ones are deleted. So no vertex is ever without a triangle, and the
// slot that an old triangle leaves in the table goes to a new one.
#include "kyl/data/surface/edit/LocalEdits_internal.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <cmath>

#include "kyl/data/extradata/ExtraDataRegistry.h"
#include "kyl/data/extradata/TriangleUVCoords.h"
#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"
#include "kyl/partition/triangle/TriangleTree_internal.h"

namespace kyl::Data::Surface {

using ExtraData::TriangleUVCoords;
using Math::Algebra::Point2D;
using Primitive::ColorValue;
using Primitive::NextCorner;
using Primitive::PreviousCorner;

namespace {

constexpr double SeamWidth = 1e-5;  // texture coordinates are floats; this is still far less than a pixel

std::array<double, 3> WeightsBetween(const std::array<GPointDouble, 3>& corners, const GPointDouble& p) {
    const GVector3 u = corners[1] - corners[0], v = corners[2] - corners[0], way = p - corners[0], normal = Cross(u, v);
    if (const double square = normal.SquareLength(); square > 0.0) {
        const double second = Dot(Cross(way, v), normal) / square, third = Dot(Cross(u, way), normal) / square;
        return {1.0 - second - third, second, third};
    }
    std::size_t longest = 0;
    const auto squareOf = [&](std::size_t k) { return (corners[(k + 1) % 3] - corners[k]).SquareLength(); };
    for (const std::size_t k : {1u, 2u})
        if (squareOf(k) > squareOf(longest)) longest = k;
    std::array<double, 3> weights{};
    const double share = ShareAt(corners[longest], corners[(longest + 1) % 3], p);
    weights[longest] = 1.0 - share;
    weights[(longest + 1) % 3] = share;
    return weights;
}

std::array<double, 3> WithoutNegatives(std::array<double, 3> weights) {
    double sum = 0.0;
    for (double& weight : weights) sum += weight = std::max(weight, 0.0);
    for (double& weight : weights) weight /= sum;
    return weights;
}

}  // namespace

// ---- What a vertex carries

namespace {

// Vertices and their shares of a place, which add up to 1.
template <std::size_t N>
struct Mix {
    std::array<const MeshVertex*, N> Of;
    std::array<double, N> Shares;

    const MeshVertex& Nearest() const { return *Of[std::size_t(std::ranges::max_element(Shares) - Shares.begin())]; }
    template <class Get>
    auto Sum(const Get& get) const {
        auto sum = get(*Of[0]) * Shares[0];
        for (std::size_t i = 1; i < N; ++i) sum += get(*Of[i]) * Shares[i];
        return sum;
    }
    template <class Test>
    bool All(const Test& test) const {
        return std::ranges::all_of(Of, [&](const MeshVertex* v) { return test(*v); });
    }
};

template <std::size_t N>
ColorValue MixedColour(const Mix<N>& mix, int valueType) {
    const ColorValue nearest = mix.Nearest().Colour;
    if (mix.All([&](const MeshVertex& v) { return v.Colour == nearest; })) return nearest;
    ColorValue mixed = nearest;
    if (valueType == GPolyhedron::FloatValue) {
        if (mix.All([](const MeshVertex& v) { return std::abs(v.Colour.GetValueFloat()) < ColorValue::NoValue; }))
            mixed.SetValueFloat(float(mix.Sum([](const MeshVertex& v) { return double(v.Colour.GetValueFloat()); })));
        return mixed;
    }
    if (valueType == GPolyhedron::NoValue || !mix.All([](const MeshVertex& v) { return v.Colour.IsColour(); }))
        return nearest;
    const auto byteAt = [&](int bit) {
        return std::uint8_t(
            std::lround(mix.Sum([bit](const MeshVertex& v) { return double(v.Colour.Word >> bit & 255u); })));
    };
    mixed.SetRGB(byteAt(8), byteAt(16), byteAt(24));
    if (mix.All([](const MeshVertex& v) { return v.Colour.GetValueComp127() != ColorValue::NoCode; }))
        mixed.SetCompressedValue(
            std::uint8_t(std::lround(mix.Sum([](const MeshVertex& v) { return double(v.Colour.GetValueComp127()); }))));
    return mixed;
}

// None where the vertices have none that would outlast the next averaging.
template <std::size_t N>
void MixNormal(MeshVertex& v, const Mix<N>& mix) {
    using Kind = MeshVertex::NormalKind;
    const auto isGiven = [](const MeshVertex& each) {
        const int kind = each.GetCompressedNormalType();
        return kind == Kind::Exact || kind == Kind::Measured;
    };
    if (!mix.All(isGiven)) return;
    const bool areMeasured =
        mix.All([](const MeshVertex& each) { return each.GetCompressedNormalType() == Kind::Measured; });
    const GVector3 sum = mix.Sum([](const MeshVertex& each) { return each.GetCompressedNormal(); });
    if (sum.SquareLength() > 0.0)  // between exact ones it isn't exact
        v.SetCompressedNormal(sum.Normalized(), unsigned(areMeasured ? Kind::Measured : Kind::FromTriangles));
}

// Those that files hold, in the place of v's own.
void CopyStoredData(const MeshVertex& from, MeshVertex& v) {
    for (const auto* datum = from.ExtraData.GetFirst(); datum; datum = ExtraData::PrimitiveExtraData::GetNext(*datum)) {
        const auto policy = ExtraData::Details::GetMeshExtraDataPolicy(datum->GetPID());
        auto* const copy = policy && policy->IsSerializable() ? policy->Copy(*datum) : nullptr;
        if (!copy) continue;
        v.ExtraData.DeleteExtraData(datum->GetPID());
        v.ExtraData.AddExtraData(*copy);
    }
}

// Null where a vertex has none, or where they cancel out.
template <std::size_t N>
GVector3 MixedScanningDirection(const Mix<N>& mix) {
    if (!mix.All([](const MeshVertex& each) { return each.ScanningDirectionExist(); })) return {};
    return mix.Sum([](const MeshVertex& each) {
        GVector3 direction;
        each.ScanningDirectionGet(direction);
        return direction;
    });
}

// What is read first is written last: v may be one of the mixed.
template <std::size_t N>
void Carry(MeshVertex& v, const GPolyhedron& mesh, const Mix<N>& mix) {
    const MeshVertex& nearest = mix.Nearest();
    const ColorValue colour = MixedColour(mix, mesh.GetType());
    const GVector3 direction = MixedScanningDirection(mix);
    MixNormal(v, mix);
    v.Colour = colour;
    if (&nearest != &v) CopyStoredData(nearest, v);
    if (direction.SquareLength() > 0.0) v.ScanningDirectionSet(direction.Normalized());
}

}  // namespace

void CarryToEdge(MeshVertex& v, const GPolyhedron& mesh, const MeshVertex& a, const MeshVertex& b, double share) {
    Carry<2>(v, mesh, {{&a, &b}, {1.0 - share, share}});
}

void CarryIntoTriangle(MeshVertex& v, const GPolyhedron& mesh, const Triangle& t,
                       const std::array<double, 3>& weights) {
    Carry<3>(v, mesh, {{t.Vertex[0], t.Vertex[1], t.Vertex[2]}, WithoutNegatives(weights)});
}

std::array<double, 3> WeightsAt(const Triangle& t, const GPointDouble& p) {
    return WeightsBetween({t.Corner(0), t.Corner(1), t.Corner(2)}, p);
}

double ShareAt(const GPointDouble& a, const GPointDouble& b, const GPointDouble& p) {
    const double square = (b - a).SquareLength();
    return square > 0.0 ? std::clamp(Dot(p - a, b - a) / square, 0.0, 1.0) : 0.0;
}

// ---- What a triangle carries

const TriangleUVCoords* TextureCoordinatesOf(const Triangle& t) {
    if (t.ExtraData.IsEmpty()) return nullptr;
    return static_cast<const TriangleUVCoords*>(
        t.ExtraData.GetExtraData(General::GetFactoryTypeId<TriangleUVCoords>()));
}

TriangleUVCoords* TextureCoordinatesOf(Triangle& t) {
    return const_cast<TriangleUVCoords*>(TextureCoordinatesOf(std::as_const(t)));
}

std::optional<Point2D> TextureAt(const Triangle& t, const GPointDouble& p) {
    const auto* const given = TextureCoordinatesOf(t);
    if (!given || !(t.GetNormal(0).SquareLength() > 0.0)) return std::nullopt;
    const std::array<double, 3> weights = WeightsAt(t, p);
    return given->GetCoords(0) * weights[0] + given->GetCoords(1) * weights[1] + given->GetCoords(2) * weights[2];
}

TriangleHeritage::TriangleHeritage(const Triangle& t) : m_From(t) {
    const auto* const coordinates = TextureCoordinatesOf(t);
    m_HasCoordinates = coordinates != nullptr;
    for (unsigned short k = 0; m_HasCoordinates && k < 3; ++k) {
        m_Corners[k] = t.Corner(k);
        m_Placed[k] = {t.Vertex[k], coordinates->GetCoords(k)};
    }
}

void TriangleHeritage::Place(const MeshVertex& v, const std::array<double, 3>& weights) {
    if (!m_HasCoordinates) return;
    const auto free = std::ranges::find(m_Placed, nullptr, &Placed::Vertex);
    assert(free != m_Placed.end());
    *free = {&v, Mixed(weights)};
}

void TriangleHeritage::PlaceOnEdge(const MeshVertex& v, int edge, double share) {
    std::array<double, 3> weights{};
    weights[std::size_t(edge)] = 1.0 - share;
    weights[std::size_t(NextCorner(edge))] = share;
    Place(v, weights);
}

void TriangleHeritage::GiveTo(Triangle& part) const {
    if (&part != &m_From) {
        part.Texture = m_From.Texture;
        part.ExtraData = m_From.ExtraData;
    }
    if (!m_HasCoordinates) return;
    TriangleUVCoords& coordinates = *TextureCoordinatesOf(part);
    for (unsigned short k = 0; k < 3; ++k) coordinates.SetCoords(k, CoordinatesOf(*part.Vertex[k]));
}

Point2D TriangleHeritage::CoordinatesOf(const MeshVertex& v) const {
    const auto placed = std::ranges::find(m_Placed, &v, &Placed::Vertex);
    return placed != m_Placed.end() ? placed->Coordinates
                                    : Mixed(WithoutNegatives(WeightsBetween(m_Corners, v.Position)));
}

Point2D TriangleHeritage::Mixed(const std::array<double, 3>& weights) const {
    return m_Placed[0].Coordinates * weights[0] + m_Placed[1].Coordinates * weights[1] +
           m_Placed[2].Coordinates * weights[2];
}

void ContinueTexture(const Triangle& from, Triangle& t) {
    t.Texture = from.Texture;
    t.ExtraData = from.ExtraData;
    for (unsigned short k = 0; k < 3; ++k)
        if (const auto continued = TextureAt(from, t.Corner(k))) TextureCoordinatesOf(t)->SetCoords(k, *continued);
}

bool IsSeam(const Triangle& t, int edge) {
    const Triangle* const n = t.Neighbor[edge];
    const auto *const here = TextureCoordinatesOf(t), *const there = n ? TextureCoordinatesOf(*n) : nullptr;
    if (!here || !there) return false;
    if (t.Texture != n->Texture) return true;
    const auto gapAt = [&](int corner) {
        const int other = n->FindVertexIndex(t.Vertex[corner]);
        return other < 0
                   ? 0.0
                   : (here->GetCoords((unsigned short)(corner)) - there->GetCoords((unsigned short)(other))).Length();
    };
    return gapAt(edge) + gapAt(NextCorner(edge)) > SeamWidth;
}

void FlipTextureCoordinates(Triangle& t1, int edge1, Triangle& t2, int edge2) {
    auto *const uv1 = TextureCoordinatesOf(t1), *const uv2 = uv1 ? TextureCoordinatesOf(t2) : nullptr;
    if (!uv2) return;
    if (IsSeam(t1, edge1)) {
        const auto [small, large] = t1.GetArea() < t2.GetArea() ? std::pair(&t1, &t2) : std::pair(&t2, &t1);
        small->Texture = large->Texture;
        for (unsigned short k = 0; k < 3; ++k)
            if (const auto continued = TextureAt(*large, small->Corner(k)))
                TextureCoordinatesOf(*small)->SetCoords(k, *continued);
    }
    const auto at = [](const auto* uv, int corner) { return uv->GetCoords(static_cast<unsigned short>(corner)); };
    uv1->SetCoords(static_cast<unsigned short>(NextCorner(edge1)), at(uv2, PreviousCorner(edge2)));
    uv2->SetCoords(static_cast<unsigned short>(NextCorner(edge2)), at(uv1, PreviousCorner(edge1)));
}

// ---- Edits

TrackedMesh::TrackedMesh(GPolyhedron& m, Primitive::TriangleSearch* search) : mesh(m), m_Search(search) {
    // The tables see to that one. Asked for without a search too, so that no build in the background outlasts this.
    if (search == m.OptimStruct(GPolyhedron::Operation::Get, GPolyhedron::WaitMode::Wait)) m_Search = nullptr;
}

void TrackedMesh::Add(Triangle* t) {
    mesh.InsertInTable(t);
    if (m_Search) m_Search->InsertTriangle(t);
}

void TrackedMesh::Remove(Triangle* t) {
    if (m_Search) m_Search->RemoveTriangle(t);
    mesh.RemoveTriFromTable(t);
}

void TrackedMesh::BeginChange(Triangle* t) {
    if (m_Search) m_Search->RemoveTriangle(t);
    if (auto* const own = mesh.OptimStruct(GPolyhedron::Operation::Get, GPolyhedron::WaitMode::Wait))
        own->RemoveTriangle(t);
}

void TrackedMesh::EndChange(Triangle* t) {
    if (m_Search) m_Search->InsertTriangle(t);
    if (auto* const own = mesh.OptimStruct(GPolyhedron::Operation::Get, GPolyhedron::WaitMode::Wait))
        own->InsertTriangle(t);
}

void Link(Triangle* t, int edge, Triangle* other, int otherEdge) {
    if (t) t->Neighbor[edge] = other;
    if (other) other->Neighbor[otherEdge] = t;
    if (!t || !other) return;
    const int mark = t->GetAttribEdge(edge) | other->GetAttribEdge(otherEdge);
    t->SetAttribEdge(edge, mark);
    other->SetAttribEdge(otherEdge, mark);
}

void Inherit(Triangle& heir, int edge, const Triangle& t, int oldEdge) {
    heir.SetNeighbor(edge, t.Neighbor[oldEdge], true, Triangle::MarkTransfer::None);
    heir.SetAttribEdge(edge, t.GetAttribEdge(oldEdge));
}

std::vector<Triangle*> FanFromCorners(TrackedMesh& tracked, Triangle* t, MeshVertex& v, int skipped) {
    std::vector<Triangle*> fan;
    TriangleHeritage heritage(*t);
    if (skipped >= 0)
        heritage.PlaceOnEdge(v, skipped, ShareAt(t->Corner(skipped), t->Corner(NextCorner(skipped)), v.Position));
    const int first = skipped < 0 ? 0 : NextCorner(skipped);
    for (int i = 0; i < (skipped < 0 ? 3 : 2); ++i) {
        const int edge = (first + i) % 3;
        auto* const part = new Triangle(t->Vertex[edge], t->Vertex[NextCorner(edge)], &v);
        part->Flags |= t->Flags & Triangle::InternalFlag;
        Inherit(*part, 0, *t, edge);
        heritage.GiveTo(*part);
        if (!fan.empty()) Link(fan.back(), 1, part, 2);
        fan.push_back(part);
        for (MeshVertex* const corner : part->Vertex) corner->TriUsing = part;
    }
    if (skipped < 0) Link(fan.back(), 1, fan.front(), 2);
    for (Triangle* const part : fan) tracked.Add(part);
    tracked.Delete(t);
    return fan;
}

Triangle* CutTriangle(TrackedMesh& tracked, Triangle* t, int keptEdge, int givenEdge, MeshVertex& v) {
    const int cutEdge = 3 - keptEdge - givenEdge, cutMark = t->GetAttribEdge(cutEdge);
    TriangleHeritage heritage(*t);
    heritage.PlaceOnEdge(v, cutEdge, ShareAt(t->Corner(cutEdge), t->Corner(NextCorner(cutEdge)), v.Position));
    auto* const part = new Triangle(t->Vertex[givenEdge], t->Vertex[NextCorner(givenEdge)], &v);
    part->Flags |= t->Flags & Triangle::InternalFlag;
    Inherit(*part, 0, *t, givenEdge);
    heritage.GiveTo(*part);

    tracked.BeginChange(t);
    MeshVertex* const lost = t->Vertex[PreviousCorner(keptEdge)];
    if (lost->TriUsing == t) lost->TriUsing = part;
    std::rotate(t->Vertex, t->Vertex + keptEdge, t->Vertex + 3);
    t->Vertex[2] = &v;
    t->Neighbor[0] = t->Neighbor[keptEdge];
    t->SetAttribEdge(0, t->GetAttribEdge(keptEdge));

    // Edge 1 of the part that comes first around t is edge 2 of the other one.
    const auto [first, second] = givenEdge == NextCorner(keptEdge) ? std::pair(t, part) : std::pair(part, t);
    first->SetAttribEdge(1, 0);
    second->SetAttribEdge(2, 0);
    Link(first, 1, second, 2);
    first->Neighbor[2] = second->Neighbor[1] = nullptr;
    first->SetAttribEdge(2, cutMark);
    second->SetAttribEdge(1, cutMark);
    heritage.GiveTo(*t);
    tracked.EndChange(t);
    tracked.Add(part);
    return part;
}

std::pair<Triangle*, Triangle*> SplitEdge(TrackedMesh& tracked, Triangle* t, int edge, MeshVertex& v) {
    Triangle* const n = t->Neighbor[edge];
    const int back = n ? n->FindVertexIndex(t->Vertex[NextCorner(edge)]) : -1;
    Triangle* const near = CutTriangle(tracked, t, PreviousCorner(edge), NextCorner(edge), v);
    if (!n) return {near, nullptr};
    Triangle* const far = CutTriangle(tracked, n, NextCorner(back), PreviousCorner(back), v);
    Link(t, 1, n, 2);
    Link(near, 2, far, 1);
    return {near, far};
}

void PartDoubleEdges(TrackedMesh& tracked, std::vector<Triangle*>& patch) {
    for (std::size_t i = 0; i < patch.size(); ++i) {
        for (int k = 0; k < 3; ++k) {
            Triangle *const t = patch[i], *const n = t->Neighbor[k];
            int count = 0;
            Primitive::WalkFan(t, t->Vertex[k], [&](const Triangle& each, int) {
                count += each.FindVertexIndex(t->Vertex[NextCorner(k)]) >= 0;
            });
            if (count <= 2 || EdgeBack(*t, k) < 0 || std::find(patch.begin(), patch.end(), n) == patch.end()) continue;

            auto* const middle = new MeshVertex((t->Corner(k) + t->Corner(NextCorner(k))) * 0.5);
            tracked.mesh.Vertices.RecordNewElm(middle);
            const auto [near, far] = SplitEdge(tracked, t, k, *middle);
            patch.insert(patch.end(), {near, far});
            k = -1;  // the part has old edges, too
        }
    }
}

std::vector<Triangle*> CollectTriangleNeighbourhood(Triangle* t, int steps) {
    const std::uint32_t search = Triangle::SearchNumInit();
    t->SearchNumber = search;
    std::vector<Triangle*> found{t};
    for (std::size_t begin = 0; steps > 0; --steps) {
        const std::size_t end = found.size();
        for (; begin < end; ++begin) {
            for (Triangle* const n : std::to_array(found[begin]->Neighbor)) {
                if (!n || n->SearchNumber == search) continue;
                n->SearchNumber = search;
                found.push_back(n);
            }
        }
    }
    return found;
}

std::vector<Triangle*> FindUsers(const GPolyhedron& mesh, Primitive::TriangleSearchOctree* search,
                                 const MeshVertex& v) {
    std::span<Triangle* const> candidates(mesh.Triangles.begin(), mesh.Triangles.end());
    auto* const own = mesh.OptimStruct(GPolyhedron::Operation::Get, GPolyhedron::WaitMode::Wait);
    if (auto* const octree = own ? own : search) {
        double quarter = 0.0;
        GPointDouble centre;
        unsigned char octant = 0;
        const auto* const leaf = octree->WhichVoxel(v.Position, 1, 0, nullptr, quarter, centre, octant, nullptr);
        if (!leaf || leaf->IsInternal()) return {};
        candidates = Partition::Octree3D::TriangleTree::TrianglesOf(*leaf);
    }
    std::vector<Triangle*> users;
    for (Triangle* const t : candidates)
        if (t->FindVertexIndex(&v) >= 0) users.push_back(t);
    return users;
}

}  // namespace kyl::Data::Surface
