// What lies under a new triangle is found by walking over the old surface, from what lies under its neighbour: to its
// centre first, and from there to its corners. That costs little, can't end on the back of a thin wall, and shows where
// a seam of the texture lies in between. Only where there is no way, all triangles or an octree are searched.
#include "kyl/data/surface/attribute/CarriedData_internal.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <iterator>
#include <limits>
#include <memory>
#include <optional>
#include <utility>

#include "kyl/data/extradata/MeshExtraDataTypes.h"
#include "kyl/data/extradata/StoredExtraData_internal.h"
#include "kyl/data/extradata/TriangleUVCoords.h"
#include "kyl/data/primitive/TriangleParts_internal.h"
#include "kyl/data/surface/attribute/MovedData_internal.h"
#include "kyl/data/surface/attribute/PlaceBelow_internal.h"
#include "kyl/data/surface/attribute/SeamTable_internal.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/query/ClosestTriangleWalk_internal.h"
#include "kyl/data/surface/query/TriangleSearchBasic.h"
#include "kyl/foundation/IsAnyOf_internal.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"
#include "kyl/platform/Prefetch_internal.h"
#include "kyl/texture/KylTexture.h"

namespace kyl::Data::Surface {

using namespace Details;
using ExtraData::CopyStoredData;
using ExtraData::DeleteStoredData;
using ExtraData::HasStoredData;
using ExtraData::MoveStoredData;
using Math::Algebra::Point2D;
using Multithread::Indices;
using Multithread::IsAnyOf;
using Multithread::TBBHelper::MakeBlockedRange;
using Multithread::TBBHelper::ParallelForEach;
using Multithread::TBBHelper::ParallelForRange;
using Primitive::ColorValue;
using Primitive::TriangleSearchOctree;

namespace {

constexpr std::size_t SearchesPerChunk = 64;  // of a parallel loop

constexpr double GoodEnough = 0.01;  // in heights: what is as near lies on a triangle

double SquareHeight(const Triangle& t) {  // the least one
    const double longest =
        std::max({(t.Corner(1) - t.Corner(0)).SquareLength(), (t.Corner(2) - t.Corner(1)).SquareLength(),
                  (t.Corner(0) - t.Corner(2)).SquareLength()});
    return longest > 0.0 ? t.GetNormal(0).SquareLength() / longest : 0.0;
}

// Calls body(element, place) for each, with the place to which a straight way leads: from near(element), a triangle of
// the old surface, towards what lies under placeOf(element). Elements with nothing near are left out.
//
// Most of the time would go into waiting for the memory of one triangle after the other. So some elements are on their
// way side by side, and all that they need next is fetched at once.
template <class Element, class Near, class PlaceOf, class Body>
void ForEachOver(const std::vector<Element>& elements, const Near& near, const PlaceOf& placeOf, const Body& body) {
    struct OnItsWay {
        const Element* Of;
        GPointDouble To;
        StraightWalk Walk;
        const Triangle& At() const { return *Walk.GetPlace().On; }
        bool GoOn() {
            return Walk.GoOn([this](const Triangle& t) { return WeightsAt(t, To); }, IsNeverClosed);
        }
    };
    constexpr std::size_t SideBySide = 16;
    const auto walkTogether = [&](std::span<const Element> some) {
        std::array<OnItsWay, SideBySide> all;
        std::array<OnItsWay*, SideBySide> going;
        std::size_t count = 0;
        for (const Element& e : some) {
            Triangle* const start = near(e);
            if (!start) continue;
            all[count] = {&e, placeOf(e), StraightWalk(*start)};
            going[count] = &all[count];
            ++count;
        }
        const std::span known(all.data(), count);
        while (count > 0) {
            const std::span left(going.data(), count);
            for (const OnItsWay* const each : left) Prefetch(&each->At());
            for (const OnItsWay* const each : left)
                for (const MeshVertex* const v : each->At().Vertex) Prefetch(v);
            count = 0;
            for (OnItsWay* const each : left)
                if (each->GoOn()) going[count++] = each;
        }
        for (const OnItsWay& each : known) {
            Prefetch(each.At().ExtraData.GetFirst());
            for (const MeshVertex* const v : each.At().Vertex) Prefetch(v->ExtraData.GetFirst());
        }
        for (const OnItsWay& each : known) body(*each.Of, each.Walk.GetPlace());
    };
    ParallelForRange(MakeBlockedRange(elements, SearchesPerChunk), [&](const auto& chunk) {
        for (std::span<const Element> left(chunk.begin(), chunk.end()); !left.empty();) {
            const std::size_t count = std::min(SideBySide, left.size());
            walkTogether(left.first(count));
            left = left.subspan(count);
        }
    });
}

// The triangle under the centre of another one, where a straight way has led there. Any further walk ends as soon as it
// is near enough, since most of the time would go into making sure that no neighbour is nearer.
Triangle* FindUnder(const Triangle& t, Triangle* start, const PlaceBelow& straight, double& square) {
    const GPointDouble center = CenterOf(t);
    if (const auto low = SquareIfLow(center, straight)) {
        square = *low;
        return straight.On;
    }
    // Of the smaller one: beside a large triangle, a small or slender one may lie wholly behind a seam, and yet be
    // near.
    const double height = std::min(SquareHeight(*start), SquareHeight(t));
    return ClosestTriangleWalkInRegion(center, start, GoodEnough * GoodEnough * height, nullptr, square);
}

Triangle* WalkUnder(const Triangle& t, Triangle* start, double& square) {
    const auto weightsIn = [center = CenterOf(t)](const Triangle& old) { return WeightsAt(old, center); };
    return FindUnder(t, start, WalkStraight(*start, weightsIn, IsNeverClosed), square);
}

// ---- What belongs to whole meshes

// Textures and the scale of values, as the target has them and as its sources have.
class CommonTerms {
public:
    CommonTerms(const std::vector<const GPolyhedron*>& sources, GPolyhedron& target) : m_Target(target) {
        const bool hasCoordinates = HasTextureCoordinates(target);  // else there are none to take away
        for (const GPolyhedron* const source : sources) {
            std::vector<std::uint16_t>& numbers =
                m_Sources.emplace_back(*source, hasCoordinates && HasTextureCoordinates(*source)).TextureNumbers;
            for (const Texture::KylTexture* const texture : source->Textures) {
                numbers.push_back(texture ? target.GetTextureID(*texture) : Triangle::NoTexture);
                if (texture && numbers.back() == Triangle::NoTexture)
                    numbers.back() = target.AddTexture(texture->GetCopy());
            }
            if (target.GetType() == GPolyhedron::NoValue) target.SetType(source->GetType());
        }
        float low = std::numeric_limits<float>::max(), high = -low, sourceLow = 0.0f, sourceHigh = 0.0f;
        for (const GPolyhedron* const source : sources) {
            if (source->GetType() != target.GetType() || source->GetGradientRange(sourceLow, sourceHigh) != 0) continue;
            low = std::min(low, sourceLow);
            high = std::max(high, sourceHigh);
        }
        if (low <= high) target.SetGradientRange(low, high);
    }

    std::uint16_t TextureOf(const Triangle& t) const {
        const std::vector<std::uint16_t>& numbers = SourceOf(t).TextureNumbers;
        if (t.Texture < numbers.size()) return numbers[t.Texture];
        // A patch may be without its mesh's textures. Where nothing has any, the numbers are classes.
        const bool isClass = m_Sources.size() == 1 || m_Target.Textures.empty();
        return isClass ? t.Texture : Triangle::NoTexture;
    }

    // Whether the source of a triangle has texture coordinates anywhere, and the target some that it could lose.
    bool IsTextured(const Triangle& t) const { return SourceOf(t).IsTextured; }

    // What lies in a triangle of a source.
    void CarryToVertex(const Triangle& below, const std::array<double, 3>& weights, MeshVertex& v) const {
        const GPolyhedron& source = SourceOf(below).Mesh;
        CarryIntoTriangle(v, source, below, weights);
        v.Colour = Converted(v.Colour, source);
    }

private:
    struct Source {
        const GPolyhedron& Mesh;
        bool IsTextured;
        std::vector<std::uint16_t> TextureNumbers = {};  // in the target
    };

    const Source& SourceOf(const Triangle& t) const {
        if (m_Sources.size() == 1) return m_Sources.front();  // mostly: saves a look at the triangle
        const auto found = std::ranges::find(m_Sources, t.Owner, [](const Source& source) { return &source.Mesh; });
        return found != m_Sources.end() ? *found : m_Sources.front();
    }

    ColorValue Converted(ColorValue colour, const GPolyhedron& source) const {
        if (source.GetType() != m_Target.GetType()) {
            if (m_Target.GetType() == GPolyhedron::FloatValue)
                colour.SetValueFloat(ColorValue::NoValue);
            else
                colour.SetRGB(std::uint8_t(128), std::uint8_t(128), std::uint8_t(128));
        } else if (source.GetType() == GPolyhedron::CompressedValue) {
            float low = 0.0f, high = 0.0f, sourceLow = 0.0f, sourceHigh = 0.0f;
            m_Target.GetGradientRange(low, high);
            source.GetGradientRange(sourceLow, sourceHigh);
            if (low != sourceLow || high != sourceHigh)
                colour.SetCompressedValue(colour.GetValue(sourceLow, sourceHigh), low, high);
        }
        return colour;
    }

    const GPolyhedron& m_Target;
    std::vector<Source> m_Sources;
};

// ---- Elements

// To a triangle from the one under its centre. Its texture coordinates aren't its own yet.
void CarryToTriangle(const Triangle& below, const CommonTerms& terms, Triangle& t) {
    t.Texture = terms.TextureOf(below);
    if (!TextureCoordinatesOf(below) && terms.IsTextured(below))
        t.ExtraData.DeleteExtraData(General::GetFactoryTypeId<ExtraData::TriangleUVCoords>());
    CopyStoredData(below.ExtraData, t.ExtraData);
}

// What lies under a vertex, how far away, and where in the image. Null for those that stay as they are.
struct Foot {
    const Triangle* Below = nullptr;
    double Square = 0.0;
    std::uint32_t Piece = SeamTable::NoPiece;
    bool HasTexture = false;
    Point2D Texture = {};
};

// None where the triangle has no texture, or no area.
std::optional<Point2D> TextureIfAny(const Triangle& t, const std::array<double, 3>& weights) {
    if (!TextureCoordinatesOf(t) || !(t.GetNormal(0).SquareLength() > 0.0)) return std::nullopt;
    return TextureNear(t, weights);
}

Foot CarryToVertex(Triangle& near, PlaceBelow place, const CommonTerms& terms, const SeamTable* seams, MeshVertex& v) {
    Foot foot;
    if (const auto low = SquareIfLow(v.Position, place)) {
        foot.Square = *low;
    } else {
        Triangle* const nearest = ClosestTriangleWalkInRegion(v.Position, &near, 0.0, nullptr, foot.Square);
        if (!nearest) foot.Square = 0.0;
        Triangle& below = nearest ? *nearest : near;
        place = {&below, WeightsAt(below, v.Position)};
    }
    foot.Below = place.On;
    if (const auto texture = TextureIfAny(*place.On, place.Weights)) {
        if (seams) foot.Piece = seams->PieceOf(*place.On);
        foot.HasTexture = true;
        foot.Texture = *texture;
    }
    terms.CarryToVertex(*place.On, place.Weights, v);
    return foot;
}

// What lies under a corner, in the same piece of the texture as what lies under the centre. Mostly that is what lies
// under the vertex, wherever one comes from; else it takes a walk of its own, which ends where it is as near.
const Triangle& BelowCorner(Triangle& belowCenter, const Foot& ofVertex, const GPointDouble& corner,
                            std::uint32_t piece) {
    if (ofVertex.Below == &belowCenter) return belowCenter;
    if (ofVertex.Below && ofVertex.Piece == piece && piece != SeamTable::NoPiece) return *ofVertex.Below;
    for (int k = 0; k < 3 && ofVertex.Below; ++k)
        if (belowCenter.Neighbor[k] == ofVertex.Below && !IsBarrier(belowCenter, k)) return *ofVertex.Below;
    const auto weightsIn = [&corner](const Triangle& t) { return WeightsAt(t, corner); };
    const PlaceBelow place = WalkStraight(belowCenter, weightsIn, IsBarrier);
    if (SquareIfLow(corner, place)) return *place.On;
    double square = 0.0;
    const Triangle* const found = ClosestTriangleWalkInRegion(corner, &belowCenter, ofVertex.Square, IsBarrier, square);
    return found ? *found : belowCenter;
}

void CarryTextureCoordinates(Triangle& below, const std::vector<Foot>& feet, const SeamTable* seams, Triangle& t) {
    if (!TextureCoordinatesOf(below)) return;
    ExtraData::TriangleUVCoords& coordinates = *TextureCoordinatesOf(t);
    const std::uint32_t piece = seams ? seams->PieceOf(below) : SeamTable::NoPiece;
    for (unsigned short k = 0; k < 3; ++k) {
        const Foot& ofVertex = feet[t.Vertex[k]->TableIndex];
        const Triangle& there = BelowCorner(below, ofVertex, t.Corner(k), piece);
        if (&there == ofVertex.Below) {
            if (ofVertex.HasTexture) coordinates.SetCoords(k, ofVertex.Texture);
        } else if (const auto texture = TextureIfAny(there, WeightsAt(there, t.Corner(k)))) {
            coordinates.SetCoords(k, *texture);
        }
    }
}

// For each triangle of the target, "below" has what lies under its centre, or null. Those in the lists get it. The
// seams of the source may be null, where too little is new to be worth the table.
void Carry(const CommonTerms& terms, const std::vector<Triangle*>& below, const SeamTable* seams,
           const std::vector<Triangle*>& triangles, const std::vector<MeshVertex*>& vertices,
           const GPolyhedron& target) {
    std::vector<Foot> feet(target.Vertices.size());
    const auto nearVertex = [&below](const MeshVertex* v) {
        return v->TriUsing ? below[v->TriUsing->TableIndex] : nullptr;
    };
    const auto placeOf = [](const MeshVertex* v) { return v->Position; };
    ForEachOver(vertices, nearVertex, placeOf, [&](MeshVertex* v, const PlaceBelow& place) {
        feet[v->TableIndex] = CarryToVertex(*nearVertex(v), place, terms, seams, *v);
    });
    ParallelForEach(MakeBlockedRange(triangles, SearchesPerChunk), [&](Triangle* t) {
        Triangle* const old = below[t->TableIndex];
        if (!old) return;
        CarryToTriangle(*old, terms, *t);
        if (HasSamePlace(*old, *t)) return;  // as most have that a Boolean leaves
        CarryTextureCoordinates(*old, feet, seams, *t);
    });
}

// ---- What an edit has changed

bool IsUntouched(const Triangle* former, const Triangle& t) {
    return former && former->Texture == t.Texture && (former->ExtraData.IsEmpty() || !t.ExtraData.IsEmpty()) &&
           HasSamePlace(*former, t);
}

bool IsUntouched(const MeshVertex* former, const MeshVertex& v) {
    return former && former->Colour == v.Colour && (former->ExtraData.IsEmpty() || !v.ExtraData.IsEmpty()) &&
           (former->Position - v.Position).SquareLength() == 0.0;
}

template <class Element>
std::vector<Element*> FindTouched(const Collection::TableIndexOf<Element>& former,
                                  const Collection::TableIndexOf<Element>& now) {
    std::vector<std::uint8_t> isTouched(now.size());
    ParallelForEach(Indices(isTouched), [&](std::size_t i) {
        isTouched[i] = now[i] && !IsUntouched(i < former.size() ? former[i] : nullptr, *now[i]);
    });
    std::vector<Element*> touched;
    for (std::size_t i = 0; i < isTouched.size(); ++i)
        if (isTouched[i]) touched.push_back(now[i]);
    return touched;
}

class OldSurface {
public:
    explicit OldSurface(const GPolyhedron& mesh) : m_Mesh(mesh), m_All(mesh) {}

    // The triangle under the centre of a new one, by a walk from one that lies near. Null when it ends elsewhere.
    static Triangle* WalkBelow(const Triangle& t, Triangle* near, const PlaceBelow& straight) {
        constexpr double Near = 0.5, Alike = 0.3;  // in sizes; a cosine
        const GVector3 normal = t.GetNormal(1);
        const double size = t.LongestEdge();
        double square = 0.0;
        Triangle* const found = FindUnder(t, near, straight, square);
        const bool isBelow = found && square <= Near * Near * size * size && !IsBeside(CenterOf(t), *found, square) &&
                             (Dot(std::as_const(*found).GetNormal(1), normal) > Alike || normal.SquareLength() == 0.0);
        return isBelow ? found : nullptr;
    }

    // The same among all triangles: the nearest; but one that faces the same way, if there is any within the new
    // triangle's size. For the sides of a thin wall may lie as near.
    Triangle* SearchBelow(const Triangle& t) {
        const GPointDouble centre = CenterOf(t);
        const GVector3 normal = t.GetNormal(1);
        double square = 0.0;
        Triangle* const nearest = Search(centre, NoLimit, nullptr, square);
        if (!nearest || Dot(std::as_const(*nearest).GetNormal(0), normal) >= 0.0) return nearest;
        Triangle* const alike = Search(centre, std::sqrt(square) + t.LongestEdge(), &normal, square);
        return alike ? alike : nearest;
    }

private:
    // Whether a place lies rather beside a triangle than above it. A walk ends there at a step of the surface, as
    // around a pane that is set back in its frame, and sees nothing of what lies behind it. Above an edge where the
    // surface bends, a place lies beside both triangles, too, but hardly so.
    static bool IsBeside(const GPointDouble& p, const Triangle& t, double square) {
        constexpr double Hardly = 0.05;  // in edges
        const double height = Dot(p - t.Corner(0), t.GetNormal(1)), edge = (t.Corner(1) - t.Corner(0)).SquareLength();
        return height * height < 0.5 * square && square > Hardly * Hardly * edge;
    }

    Triangle* Search(const GPointDouble& p, double reach, const GVector3* normal, double& square) {
        constexpr int WorthAnOctree = 50;  // searches: it takes as long as these
        int where = 0;
        Primitive::TriangleSearch* search = m_Octree.get();
        if (!search) search = m_Mesh.OptimStruct(GPolyhedron::Operation::Get, GPolyhedron::WaitMode::Wait);
        if (!search && ++m_SearchCount > WorthAnOctree) {  // its own, for the mesh may be in use on other threads
            m_Octree = std::make_unique<TriangleSearchOctree>(m_Mesh, nullptr);
            search = m_Octree.get();
        }
        if (!search) search = &m_All;
        return search->GetTriangle(p, 0.0, where, square, reach, normal, /*minimumCosine=*/0.0);
    }

    const GPolyhedron& m_Mesh;
    Primitive::TriangleSearchBasic m_All;
    std::unique_ptr<TriangleSearchOctree> m_Octree;
    int m_SearchCount = 0;
};

// By the indices of its ends. So both lie on the same sheet, also where others cross it.
bool HaveCommonEdge(const Triangle& former, const Triangle& now) {
    return std::ranges::count_if(now.Vertex, [&former](const MeshVertex* v) {
               return std::ranges::count(former.Vertex, v->TableIndex, &MeshVertex::TableIndex) > 0;
           }) > 1;
}

// For the triangles of the target that weren't touched, "below" has what lies under them; the others get it now. They
// have where to start, if that is known, or what has the same index in the source: smoothing and flips leave triangles
// near their places. So all can be found at once. The rest is found ring after ring around what is known: each triangle
// starts from what lies under its neighbour.
void FindBelow(const GPolyhedron& source, const std::vector<Triangle*>& touched, bool isStartKnown,
               std::vector<Triangle*>& below) {
    struct Step {
        const Triangle* To;
        const Triangle* From;  // null at the start of a piece
    };
    OldSurface surface(source);
    const bool isHardlyNew = below.size() == source.Triangles.size();  // where many were split, it would be in vain
    if (!isStartKnown && !isHardlyNew)
        for (const Triangle* const t : touched) below[t->TableIndex] = nullptr;
    const auto start = [&below](const Triangle* t) { return below[t->TableIndex]; };
    const auto centerOf = [](const Triangle* t) { return CenterOf(*t); };
    ForEachOver(touched, start, centerOf, [&](const Triangle* t, const PlaceBelow& place) {
        Triangle*& found = below[t->TableIndex];
        found = isStartKnown || HaveCommonEdge(*found, *t) ? OldSurface::WalkBelow(*t, found, place) : nullptr;
    });
    std::vector<bool> isReached(below.size(), true);
    for (const Triangle* const t : touched) isReached[t->TableIndex] = below[t->TableIndex] != nullptr;
    std::vector<Step> ring, next;
    const auto reach = [&](const Triangle* t, const Triangle* from) {
        isReached[t->TableIndex] = true;
        next.push_back({t, from});
    };
    const auto findOutwards = [&] {
        while (!next.empty()) {
            ring.swap(next);
            next.clear();
            const auto near = [&below](const Step& step) { return step.From ? below[step.From->TableIndex] : nullptr; };
            const auto placeOf = [](const Step& step) { return CenterOf(*step.To); };
            ForEachOver(ring, near, placeOf, [&](const Step& step, const PlaceBelow& place) {
                below[step.To->TableIndex] = OldSurface::WalkBelow(*step.To, near(step), place);
            });
            for (const auto& [t, from] : ring) {
                if (!below[t->TableIndex]) below[t->TableIndex] = surface.SearchBelow(*t);
                for (const Triangle* const n : t->Neighbor)
                    if (n && !isReached[n->TableIndex]) reach(n, t);
            }
        }
    };
    for (const Triangle* const t : touched) {
        if (isReached[t->TableIndex]) continue;
        const auto known =
            std::ranges::find_if(t->Neighbor, [&below](const Triangle* n) { return n && below[n->TableIndex]; });
        if (known != std::end(t->Neighbor)) reach(t, *known);
    }
    findOutwards();
    for (const Triangle* const start : touched) {
        if (isReached[start->TableIndex]) continue;
        reach(start, nullptr);
        findOutwards();
    }
}

// Files may hold the labels of healing, too, but they number what an edit changes.
bool HasLastingData(const ExtraData::PrimitiveExtraData& data) {
    static const int label = General::GetFactoryTypeId<ExtraData::MeshHealingInfoExtraData>();
    const bool hasOnlyLabel = data.GetFirst() && data.GetFirst()->GetPID() == label &&
                              !ExtraData::PrimitiveExtraData::GetNext(*data.GetFirst());
    return !hasOnlyLabel && HasStoredData(data);
}

void Unload(GPolyhedron& mesh) {
    ParallelForEach(MakeBlockedRange(mesh.Triangles), [](Triangle* t) {
        t->Texture = Triangle::NoTexture;
        DeleteStoredData(t->ExtraData);
    });
}

// What the triangles of a mesh have, taken out while the mesh is copied: copying a million records, only to delete the
// others, takes longer than the rest. The mesh gets them back, unless its copy does.
class DataOnTheMove {
public:
    explicit DataOnTheMove(GPolyhedron& mesh) : m_From(mesh), m_Stored(mesh.Triangles.size()) {
        ForEachTriangle(mesh, [](Triangle& t, auto& stored) { MoveStoredData(t.ExtraData, stored); });
    }
    DataOnTheMove(const DataOnTheMove&) = delete;
    ~DataOnTheMove() {
        if (!m_Stored.empty()) GiveTo(m_From);
    }

    void GiveTo(GPolyhedron& mesh) {
        ForEachTriangle(mesh, [](Triangle& t, auto& stored) { MoveStoredData(stored, t.ExtraData); });
        m_Stored.clear();
    }

private:
    template <class Visit>
    void ForEachTriangle(GPolyhedron& mesh, const Visit& visit) {
        Multithread::TBBHelper::InvokeInIsolatedTBBContext([&] {  // no stop may end it half-way
            ParallelForEach(MakeBlockedRange(mesh.Triangles), [&](Triangle* t) { visit(*t, m_Stored[t->TableIndex]); });
        });
    }

    GPolyhedron& m_From;
    std::vector<ExtraData::PrimitiveExtraData> m_Stored;  // by the triangles' indices
};

// To triangles that are where they were.
void GiveBack(const Collection::TableIndexOf<Triangle>& former, const Collection::TableIndexOf<Triangle>& now) {
    ParallelForEach(Indices<std::uint32_t>(0, std::min(former.size(), now.size())), [&](std::uint32_t i) {
        if (!former[i] || !now[i] || !HasSamePlace(*former[i], *now[i])) return;
        now[i]->Texture = former[i]->Texture;
        CopyStoredData(former[i]->ExtraData, now[i]->ExtraData);
    });
}

}  // namespace

bool HasCarriedData(const GPolyhedron& mesh) {
    return mesh.GetType() != GPolyhedron::NoValue ||
           IsAnyOf(mesh.Triangles,
                   [](const Triangle& t) { return t.Texture != Triangle::NoTexture || HasLastingData(t.ExtraData); }) ||
           IsAnyOf(mesh.Vertices,
                   [](const MeshVertex& v) { return HasStoredData(v.ExtraData) || v.ScanningDirectionExist(); });
}

ScopeBase KeepCarriedData(GPolyhedron& mesh, DuringWork during) {
    if (!HasCarriedData(mesh)) return {};
    if (during == DuringWork::OnlyMoved)
        return ScopeBase(
            [carry = Details::RememberPlaces(mesh)] { Multithread::TBBHelper::InvokeInIsolatedTBBContext(carry); });
    const bool isRaised = during == DuringWork::Raised;
    const bool isSetAside = isRaised || (during == DuringWork::SetAside && !HasSeams(mesh));
    std::optional<DataOnTheMove> data;
    if (isSetAside) data.emplace(mesh);
    const auto before = std::make_shared<GPolyhedron>(mesh, /*withOptimStruct=*/false);
    ScopeBase kept([&mesh, isSetAside, isRaised, before] {
        Multithread::TBBHelper::InvokeInIsolatedTBBContext([&] {
            if (isSetAside) GiveBack(before->Triangles, mesh.Triangles);
            CarryOver(*before, mesh);
            if (isRaised) CarryUpwards(*before, mesh);
        });
    });
    if (isSetAside) {
        data->GiveTo(*before);
        Unload(mesh);
    }
    return kept;
}

GPolyhedron UnloadedCopy(const GPolyhedron& mesh) {
    GPolyhedron copy(mesh, /*withOptimStruct=*/false);
    if (!HasSeams(mesh)) Unload(copy);
    return copy;
}

void CarryOver(const GPolyhedron& source, GPolyhedron& target, const std::vector<Triangle*>& near,
               const SeamTable* seams) {
    const std::vector<Triangle*> triangles = FindTouched(source.Triangles, target.Triangles);
    const std::vector<MeshVertex*> vertices = FindTouched(source.Vertices, target.Vertices);
    const CommonTerms terms({&source}, target);
    if ((triangles.empty() && vertices.empty()) || source.Triangles.empty()) return;

    std::vector<Triangle*> below(target.Triangles.size());
    for (std::uint32_t i = 0; i < std::min(source.Triangles.size(), target.Triangles.size()); ++i)
        below[i] = source.Triangles[i];
    const bool isStartKnown = near.size() == below.size();
    for (const Triangle* const t : triangles)
        if (isStartKnown) below[t->TableIndex] = near[t->TableIndex];
    FindBelow(source, triangles, isStartKnown, below);
    constexpr std::size_t WorthATable = 10;  // old triangles at most, for each new one
    std::optional<SeamTable> own;
    if (!seams && source.Triangles.size() < WorthATable * triangles.size() && HasTextureCoordinates(source))
        seams = &own.emplace(source, /*withPieces=*/true);
    Carry(terms, below, seams, triangles, vertices, target);
}

void CarryOver(const std::vector<const Triangle*>& origins, GPolyhedron& target) {
    if (origins.empty()) return;
    std::vector<const GPolyhedron*> sources;
    for (const Triangle* const t : origins)
        if (t && (sources.empty() || t->Owner != sources.back()) && std::ranges::count(sources, t->Owner) == 0)
            sources.push_back(t->Owner);
    assert(origins.size() == target.Triangles.size());
    std::vector<Triangle*> below(origins.size());
    ParallelForEach(Indices(below), [&](std::size_t i) {
        auto* const origin = const_cast<Triangle*>(origins[i]);
        const Triangle& t = *target.Triangles[i];
        if (!origin) return;
        double square = 0.0;
        Triangle* const found = HasSamePlace(*origin, t) ? origin : WalkUnder(t, origin, square);
        below[i] = found ? found : origin;
    });
    Carry(CommonTerms(sources, target), below, /*seams=*/nullptr, {target.Triangles.begin(), target.Triangles.end()},
          {target.Vertices.begin(), target.Vertices.end()}, target);
}

}  // namespace kyl::Data::Surface
