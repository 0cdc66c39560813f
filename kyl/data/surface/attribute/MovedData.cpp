// Where vertices have moved and nothing else has changed, what lies under an element is found next to where it was.
#include "kyl/data/surface/attribute/MovedData_internal.h"

#include <algorithm>
#include <memory>
#include <utility>
#include <vector>

#include "kyl/data/extradata/StoredExtraData_internal.h"
#include "kyl/data/extradata/TriangleUVCoords.h"
#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/primitive/TriangleParts_internal.h"
#include "kyl/data/surface/attribute/PlaceBelow_internal.h"
#include "kyl/data/surface/attribute/SeamTable_internal.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/foundation/IsAnyOf_internal.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/platform/LargePages.h"

namespace kyl::Data::Surface::Details {

using ExtraData::CopyStoredData;
using ExtraData::DeleteStoredData;
using Math::Algebra::Point2D;
using Multithread::IsAnyOf;
using Multithread::TBBHelper::MakeBlockedRange;
using Multithread::TBBHelper::ParallelForEach;

namespace {

// The surface as it was: the same triangles, where their corners were.
class FormerSurface {
public:
    explicit FormerSurface(const GPolyhedron& mesh) : m_Places(MakeLarge<GPointDouble>(mesh.Vertices.size())) {
        ParallelForEach(MakeBlockedRange(mesh.Vertices),
                        [this](const MeshVertex* v) { m_Places[v->TableIndex] = v->Position; });
    }

    bool HasMoved(const MeshVertex& v) const { return (m_Places[v.TableIndex] - v.Position).SquareLength() != 0.0; }

    enum class Way { Any, WithoutSeams };

    // What lies under a place near a triangle.
    PlaceBelow Find(const GPointDouble& p, Triangle& start, Way way) const {
        std::array<GPointDouble, 3> corners;  // of the triangle where the way ends
        const PlaceBelow found = WalkStraight(
            start, [&](const Triangle& t) { return WeightsAt(corners = CornersOf(t), p); },
            [way](const Triangle& t, int edge) { return way == Way::WithoutSeams && IsBarrier(t, edge); });
        constexpr double High = 0.2;  // in edges
        const auto& [a, b, c] = corners;
        const GVector3 normal = Cross(b - a, c - a);
        const double along = Dot(p - a, normal), most = High * High * (b - a).SquareLength() * normal.SquareLength();
        const bool isLow = along * along <= most && most > 0.0;
        return isLow ? found : LowestAround(found, p, way);
    }

private:
    std::array<GPointDouble, 3> CornersOf(const Triangle& t) const {
        return {m_Places[t.Vertex[0]->TableIndex], m_Places[t.Vertex[1]->TableIndex],
                m_Places[t.Vertex[2]->TableIndex]};
    }
    std::array<double, 3> WeightsIn(const Triangle& t, const GPointDouble& p) const {
        return WeightsAt(CornersOf(t), p);
    }

    double SquareHeight(const Triangle& t, const GPointDouble& p) const {  // over its plane
        const auto [a, b, c] = CornersOf(t);
        const GVector3 normal = Cross(b - a, c - a);
        const double along = Dot(p - a, normal), square = normal.SquareLength();
        return square > 0.0 ? along * along / square : NoLimit;
    }

    // In a sharp valley, a place may lie over both sides. Looks around the nearest corner.
    PlaceBelow LowestAround(const PlaceBelow& found, const GPointDouble& p, Way way) const {
        constexpr int MostTriangles = 32;  // of thousands, asking all for each vertex around takes too long
        PlaceBelow lowest = found;
        double least = SquareHeight(*found.On, p);
        int count = 0;
        bool isCut = false;
        const auto corner = std::ranges::max_element(found.Weights) - found.Weights.begin();
        Primitive::WalkFan(found.On, found.On->Vertex[corner], [&](Triangle& t, int k) {
            isCut |= way == Way::WithoutSeams && IsBarrier(t, k);
            const PlaceBelow other{&t, WeightsIn(t, p)};
            const double square = SquareHeight(t, p);
            if (square < least && other.IsInside()) {
                lowest = other;
                least = square;
            }
            return ++count == MostTriangles;
        });
        return isCut ? found : lowest;
    }

    std::vector<GPointDouble> m_Places;
};

// What the elements of a mesh get from its former surface. All is read before anything is written, for what an element
// gets is another one's.
class MovedData {
public:
    MovedData(GPolyhedron& mesh, const FormerSurface& former)
        : m_Mesh(mesh), m_Former(former), m_Corners(MakeLarge<Corner>(mesh.Vertices.size())) {}

    void Carry() {
        if (m_Mesh.GetType() != GPolyhedron::NoValue ||
            IsAnyOf(m_Mesh.Vertices, [](const MeshVertex& v) { return !v.ExtraData.IsEmpty(); }))
            m_Vertices = std::vector<MeshVertex>(m_Mesh.Vertices.size());
        ParallelForEach(MakeBlockedRange(m_Mesh.Vertices), [this](MeshVertex* v) { Read(*v); });
        if (IsAnyOf(m_Mesh.Triangles, [](const Triangle& t) { return CarriesAnything(t); })) {
            m_Triangles.resize(m_Mesh.Triangles.size());
            ParallelForEach(MakeBlockedRange(m_Mesh.Triangles), [this](Triangle* t) { Read(*t); });
            ParallelForEach(MakeBlockedRange(m_Mesh.Triangles), [this](Triangle* t) { Write(*t); });
        }
        if (!m_Vertices.empty())
            ParallelForEach(MakeBlockedRange(m_Mesh.Vertices), [this](MeshVertex* v) { Write(*v); });
    }

private:
    using Way = FormerSurface::Way;

    // Where a vertex has come to in the piece of a texture that lies under it. Most of its triangles show that piece.
    struct Corner {
        bool HasMoved = false, HasTexture = false;
        std::uint16_t Texture = Triangle::NoTexture;
        Point2D From, To;
    };
    struct TriangleData {
        std::uint16_t Texture;
        ExtraData::PrimitiveExtraData Stored;
    };

    void Read(MeshVertex& v) {
        if (!v.TriUsing || !m_Former.HasMoved(v)) return;
        const auto [below, weights] = m_Former.Find(v.Position, *v.TriUsing, Way::Any);
        if (!m_Vertices.empty()) CarryIntoTriangle(m_Vertices[v.TableIndex], m_Mesh, *below, weights);
        Corner& corner = m_Corners[v.TableIndex];
        corner.HasMoved = true;
        const auto* const coordinates = TextureCoordinatesOf(std::as_const(*below));
        const int own = below->FindVertexIndex(&v);
        if (!coordinates || own < 0) return;
        corner.HasTexture = true;
        corner.Texture = below->Texture;
        corner.From = coordinates->GetCoords(static_cast<unsigned short>(own));
        corner.To = TextureNear(*below, weights);
    }

    void Read(Triangle& t) {
        if (std::ranges::none_of(t.Vertex, [this](const MeshVertex* v) { return m_Corners[v->TableIndex].HasMoved; }))
            return;
        Triangle& below = *m_Former.Find(CenterOf(t), t, Way::Any).On;
        if (&below == &t && FollowsItsCorners(t)) return;
        auto data = std::make_unique<TriangleData>(below.Texture);
        CopyStoredData(below.ExtraData, data->Stored);
        auto* const coordinates = static_cast<ExtraData::TriangleUVCoords*>(
            data->Stored.GetExtraData(General::GetFactoryTypeId<ExtraData::TriangleUVCoords>()));
        for (unsigned short k = 0; coordinates && k < 3; ++k) {
            const auto [there, weights] = m_Former.Find(t.Corner(k), below, Way::WithoutSeams);
            coordinates->SetCoords(k, TextureNear(*there, weights));
        }
        m_Triangles[t.TableIndex] = std::move(data);
    }

    bool FollowsItsCorners(const Triangle& t) const {
        const auto* const coordinates = TextureCoordinatesOf(t);
        for (unsigned short k = 0; coordinates && k < 3; ++k) {
            const Corner& corner = m_Corners[t.Vertex[k]->TableIndex];
            if (corner.HasMoved &&
                !(corner.HasTexture && corner.Texture == t.Texture && corner.From == coordinates->GetCoords(k)))
                return false;
        }
        return true;
    }

    void Write(Triangle& t) {
        if (const auto& data = m_Triangles[t.TableIndex]) {
            t.Texture = data->Texture;
            DeleteStoredData(t.ExtraData);
            return MoveInto(t.ExtraData, data->Stored);
        }
        auto* const coordinates = TextureCoordinatesOf(t);
        for (unsigned short k = 0; coordinates && k < 3; ++k)
            if (const Corner& corner = m_Corners[t.Vertex[k]->TableIndex]; corner.HasMoved)
                coordinates->SetCoords(k, corner.To);
    }

    void Write(MeshVertex& v) {
        if (!m_Corners[v.TableIndex].HasMoved) return;
        v.Colour = m_Vertices[v.TableIndex].Colour;
        MoveInto(v.ExtraData, m_Vertices[v.TableIndex].ExtraData);
    }

    static void MoveInto(ExtraData::PrimitiveExtraData& to, ExtraData::PrimitiveExtraData& from) {
        while (const auto* const datum = from.GetFirst()) {
            to.DeleteExtraData(datum->GetPID());
            to.AddExtraData(*from.DetachExtraData(datum->GetPID()).release());
        }
    }

    GPolyhedron& m_Mesh;
    const FormerSurface& m_Former;
    std::vector<Corner> m_Corners;                           // by the vertices' indices, as are these
    std::vector<MeshVertex> m_Vertices;                      // have what the vertices get; none when there is nothing
    std::vector<std::unique_ptr<TriangleData>> m_Triangles;  // null for those that keep all but coordinates
};

}  // namespace

std::function<void()> RememberPlaces(GPolyhedron& mesh) {
    return [&mesh, former = std::make_shared<FormerSurface>(mesh)] { MovedData(mesh, *former).Carry(); };
}

}  // namespace kyl::Data::Surface::Details
